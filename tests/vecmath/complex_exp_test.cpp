// Exp, CIS, Ln, Log10, Arg, Pow, Powx and Sqrt of complex numbers.
#include <gtest/gtest.h>

#include <cfenv>
#include <string>

#include "tests/support/arguments.h"
#include "tests/support/kernels.h"
#include "tests/support/ulp.h"
#include "vecmath/complex/elements.h"
#include "vecmath/complex/scalar/routines.h"

namespace rud {
namespace {

using C = Complex<float>;
using Z = Complex<double>;
constexpr double kInf = kInfinity<double>;
constexpr float kInfS = kInfinity<float>;
constexpr int kRounds = 1000;

// Of two things the one for the test's precision.
template <class T>
constexpr auto pick(auto single, auto twice) {
  // The comparison gives the index into the pair, 0 for single and 1 for double precision. Both
  // alternatives are always formed, so both names must exist.
  return std::get<std::is_same_v<T, Z>>(std::pair{single, twice});
}
// Relies on a type called TypeParam being in scope, which is why the helper template further down
// uses that name for its parameter.
#define ENTRY(name) pick<TypeParam>(_qorc##name, _qorz##name)
#define TABLE(name) pick<TypeParam>(rud_qor_kernel_c##name##_ttab, rud_qor_kernel_z##name##_ttab)
// Indices into the kernel tables, so the order of the names has to match the order of the table
// entries.
enum Accuracy { kLow, kHigh, kFast };

// The general ones, the unit circle, the limits of the formulas and of single precision, and the
// worst that were found for Arg.
template <class T>
std::vector<T> finiteArguments(int rounds = kRounds) {
  std::vector<Z> circle;
  // Points near the unit circle, where ln|z| is close to 0 and its leading digits cancel. The
  // offset from radius 1 goes down to 2^-56, which vanishes in the sum with 1. The factor 1e17
  // stretches the smallest scattered number, 2^-56, to an angle of about 1.4, so the points go all
  // round the circle.
  for (const Z z : scattered(0x1p-56, 0.1, 2 * rounds)) {
    const double radius = 1 + z.re, angle = 1e17 * z.im;
    circle.push_back({radius * std::cos(angle), radius * std::sin(angle)});
  }
  return finiteAmong<T>(
      {hardArguments(rounds),
       circle,
       scattered(0x1p-150, 0x1p128, rounds),
       scattered(0x1p-460, 0x1p460, rounds),
       scattered(20.0, 520.0, rounds),
       grid({0x1p-450, 0x1.fp449, 0x1p-200, 0x1p-125, 0x1.fp122, 1.0, 511.99, 2.9e6}),
       scattered(0x1p-540, 0x1p-440, rounds),
       {{0x1.aac022p0, 0x1.c57a18p-1}, {0x1.08debabe94de8p0, 0x1.08e2364c7851ep-5}}});
}

// CIS takes real arguments, so it's given the imaginary parts of the complex ones.
template <class T>
std::vector<PartOf<T>> imaginaryParts(const std::vector<T>& all) {
  std::vector<PartOf<T>> parts;
  for (const T z : all) parts.push_back(z.im);
  return parts;
}

template <class T>
struct ComplexExponentials : testing::Test {};
using Precisions = testing::Types<C, Z>;
TYPED_TEST_SUITE(ComplexExponentials, Precisions);

TYPED_TEST(ComplexExponentials, EachPartIsAccurate) {
  const auto all = finiteArguments<TypeParam>();
  // Single precision gets almost no room beyond the rounding itself, while double may be off by a
  // further hundredth of a unit.
  const double bound = pick<TypeParam>(0.500001, 0.51);
  EXPECT_WITHIN(bound, worstError(ENTRY(Exp), cexpq, all));
  EXPECT_WITHIN(bound, worstError(ENTRY(Ln), clogq, all));
  EXPECT_WITHIN(bound, worstError(TABLE(Ln)[kLow], clogq, all));
  EXPECT_WITHIN(bound, worstError(ENTRY(Log10), clog10q, all));
  EXPECT_WITHIN(0.501, worstError(ENTRY(Sqrt), csqrtq, all));
  EXPECT_WITHIN(pick<TypeParam>(0.57, 0.503), worstError(ENTRY(CIS), cexpiq, imaginaryParts(all)));
  EXPECT_WITHIN(pick<TypeParam>(0.61, 0.54), worstError(ENTRY(Arg), cargq, all));
  EXPECT_WITHIN(pick<TypeParam>(2.5, 0.54), worstError(TABLE(Arg)[kLow], cargq, all));
  // Enhanced performance keeps about half of the digits: 2^12 units leave 12 of 24 bits, 2^25
  // leave 28 of 53.
  EXPECT_WITHIN(pick<TypeParam>(0x1p12, 0x1p25), worstError(TABLE(Ln)[kFast], clogq, all));
}

TYPED_TEST(ComplexExponentials, PowersAreAsAccurateAsTheirExponentAllows) {
  using T = PartOf<TypeParam>;
  const auto a = finiteArguments<TypeParam>(kRounds / 2);
  auto b = converted<TypeParam>(scattered(0x1p-6, 0x1p6, a.size()));
  // Every seventh pair gets a real exponent followed by a purely imaginary one, so these cases are
  // mixed in with the general ones.
  for (std::size_t i = 0; i + 1 < b.size(); i += 7) b[i].im = b[i + 1].re = 0;
  const auto results = Trial(ENTRY(Pow), a, b).together();
  Worst<TypeParam> largest;
  for (std::size_t i = 0; i < a.size(); ++i) {
    // Zero has no logarithm, so the reference formula can't be used for it.
    if (a[i] == TypeParam{}) continue;
    const ComplexQuad exponent = exactly(b[i]) * clogq(exactly(a[i])), exact = cexpq(exponent);
    // An infinite or NaN result is accepted only where the exact size is beyond the largest number
    // of the type.
    if (!isFinite(results[i])) {
      EXPECT_TRUE(cabsq(exact) > std::numeric_limits<T>::max()) << a[i] << b[i];
      continue;
    }
    // One rounding of the result, and three of each term of the exponent.
    const Quad allowed =
        cabsq(exact) * (0.51 * std::numeric_limits<T>::epsilon() + 0x1p-51 * cabsq(exponent)) +
        std::numeric_limits<T>::denorm_min();
    // An absolute error in the exponent becomes a relative error of the power, so the allowance
    // grows with the size of the exponent: at 64 it adds 2^-45. The smallest subnormal number
    // keeps the divisor above 0 when the exact power underflows. What is recorded is error over
    // allowance, hence the bound of 1.
    largest.take(static_cast<double>(cabsq(exactly(results[i]) - exact) / allowed), a[i], b[i]);
  }
  EXPECT_WITHIN(1, largest);

  // These are the real exponent, the imaginary one and a general one set up above. Powx with a
  // single exponent must agree with Pow given the same exponent for each element.
  for (const TypeParam exponent : {b[0], b[1], b[2]}) {
    const std::vector<TypeParam> same(a.size(), exponent);
    EXPECT_TRUE(std::ranges::equal(Trial(ENTRY(Powx), a, same).together(),
                                   Trial(ENTRY(Pow), a, same).together(), alike<TypeParam>));
  }
}

TEST(ComplexExponentials, KnownAnswers) {
  // The signs of zeros matter in this table: the logarithm of {-1, -0.0} has the imaginary part
  // -pi, and the square root of {-4, 0} changes sign with that of its imaginary part. M_PI isn't
  // exactly pi, so exp({1, M_PI}) has the small imaginary part e * 1.22e-16.
  const struct {
    void (*entry)(std::int32_t, const Z*, Z*);
    Z z, result;
  } doubles[] = {
      {_qorzExp, {-0.0, -0.0}, {1, -0.0}},
      {_qorzExp, {3, -0.0}, {20.085536923187668, -0.0}},
      {_qorzExp, {1, M_PI}, {-2.718281828459045, 3.328935140402784e-16}},
      {_qorzExp, {-30, 1e-300}, {9.357622968840175e-14, 9.357622969e-314}},
      {_qorzExp, {-745, 1}, {0, 0}},
      {_qorzLn, {-1, -0.0}, {0, -M_PI}},
      {_qorzLog10, {100, 0}, {2, 0}},
      {_qorzSqrt, {-3, -4}, {1, -2}},
      {_qorzSqrt, {DBL_MAX, 0}, {0x1.fffffffffffffp511, 0}},
      {_qorzSqrt, {-4, 0}, {0, 2}},
      {_qorzSqrt, {-4, -0.0}, {0, -2}},
      {_qorzSqrt, {1, 0x1p-1070}, {1, 0x1p-1071}},
  };
  for (const auto& c : doubles) EXPECT_EQ(run(c.entry, c.z), Result{c.result}) << c.z;

  // Since 0.6f and 0.8f are rounded, their size isn't exactly 1 and the logarithm's real part is
  // about 2.4e-8 instead of 0. The _11 variant agrees with the other to only a few digits.
  const struct {
    void (*entry)(std::int32_t, const C*, C*);
    C z, result;
  } singles[] = {
      {_qorcExp, {0, -0.0f}, {1, -0.0f}},
      {_qorcExp, {88.72f, 0}, {3.3931806e+38f, 0}},
      {_qorcExp, {-103, 0}, {1e-45f, 0}},
      {_qorcLn, {2, 3}, {1.2824746f, 0.98279375f}},
      {_qorcLn, {0.6f, 0.8f}, {2.3841858e-08f, 0.9272952f}},
      {_qorcLn_11, {2, 3}, {1.2824717f, 0.98291785f}},
      {_qorcLn_11, {0.6f, 0.8f}, {2.3845443e-08f, 0.9274168f}},
      {_qorcSqrt, {-3, 4}, {1, 2}},
      {_qorcSqrt, {1e38f, 1e-37f}, {1e19f, 0}},
  };
  for (const auto& c : singles) EXPECT_EQ(run(c.entry, c.z), Result{c.result}) << c.z;

  // This close to the unit circle the real part is roughly (x^2 + y^2 - 1) / 2, where nearly all
  // digits cancel. Even the fast variant has to get these values exactly.
  for (const auto ln : rud_qor_kernel_zLn_ttab) {
    EXPECT_EQ(run(ln, {0.6, 0.8}).value.re, 2.2204460492503132e-17);
    EXPECT_EQ(run(ln, {0x1.fffffffffc7cp-1, 0x1.dfffffffff2d1p-20}).value.re,
              2.5538664512319791e-37);
  }
  // The argument lies extremely close to an odd multiple of pi / 2, so its cosine has the right
  // digits only if the reduction carries far more of pi than a double holds.
  EXPECT_EQ(run(_qorzCIS, 6381956970095103 * 0x1p797).value.re, -4.6871659242546276e-19);
  EXPECT_EQ(run(_qorcCIS, 1.57079637f), (Result<C>{{-4.37113883e-08f, 1}}));
  EXPECT_EQ(bits(run(_qorcArg_21, {1, 1}).value), 0x3F490FDBu);
}

// The scalar routines have their own tests for these.
TYPED_TEST(ComplexExponentials, ZerosInfinitiesAndNansAreThoseOfTheScalarRoutines) {
  // Widens the arguments to double, calls the scalar routine and rounds its result to the
  // precision under test.
  const auto expected = [](auto routine, auto... z) {
    return roundedTo<PartOf<TypeParam>>(routine(widened(z)...));
  };
  const auto all = converted<TypeParam>(specialArguments());
  for (const TypeParam z : all) {
    // Ordinary numbers are left to the accuracy tests, as the kernels needn't agree with the
    // scalar routines to the last bit there.
    if (isRegular(z)) continue;
    SCOPED_TRACE(z);
    EXPECT_EQ(run(ENTRY(Exp), z), Result{expected(ComplexExp, z)});
    EXPECT_EQ(run(ENTRY(Log10), z), Result{expected(ComplexLog10, z)});
    // The table of known answers holds the kernel's own value for the root of DBL_MAX.
    if (std::fabs(z.re) != DBL_MAX || z.im != 0) {  // which the routine rounds twice
      EXPECT_EQ(run(ENTRY(Sqrt), z), Result{expected(ComplexSqrt, z)});
    }
    for (const int accuracy : {kHigh, kFast}) {
      EXPECT_EQ(run(TABLE(Ln)[accuracy], z), Result{expected(ComplexLog, z)});
      // The argument of a number is the imaginary part of its logarithm, so one routine serves
      // both checks.
      EXPECT_EQ(run(TABLE(Arg)[accuracy], z), Result{expected(ComplexLog, z).im});
    }
    for (const TypeParam other : {TypeParam{2, 0}, {-1, -1}, {0, 0}, {0.5, 2}}) {
      EXPECT_EQ(run(ENTRY(Pow), z, other), Result{expected(ComplexPow, z, other)}) << other;
      EXPECT_EQ(run(ENTRY(Powx), other, z), Result{expected(ComplexPow, other, z)}) << other;
    }
  }
}

TEST(ComplexExponentials, CisOfZerosInfinitiesAndNans) {
  EXPECT_EQ(run(_qorzCIS, -0.0), (Result<Z>{{1, -0.0}}));
  EXPECT_EQ(run(_qorcCIS, -0.0f), (Result<C>{{1, -0.0f}}));
  EXPECT_EQ(run(_qorcCIS, NAN), (Result<C>{{NAN, NAN}}));
  // Earlier calculations may have left flags set. The single kernel must give NaN for infinities
  // without raising the invalid flag, and the double one must raise it, so the flag is tested
  // between the two.
  std::feclearexcept(FE_ALL_EXCEPT);
  for (const float x : {kInfS, -kInfS}) {
    const auto [value, status] = run(_qorcCIS, x);
    EXPECT_EQ(std::tuple(bits(value.re), bits(value.im), status),
              std::tuple(0xFFC00000, 0xFFC00000, VecStatusOk));
  }
  EXPECT_FALSE(std::fetestexcept(FE_INVALID));
  EXPECT_EQ(run(_qorzCIS, kInf), (Result<Z>{{NAN, NAN}}));
  EXPECT_TRUE(std::fetestexcept(FE_INVALID));
}

TEST(ComplexExponentials, WhichOverflowsAreReported) {
  // Every case gives an infinity, but only some are reported. Exp of {800, 0} is silent where
  // {800, 1e-300} isn't, and single-precision Exp reports at 512 but not at 511.9.
  const struct {
    std::int32_t status;
    bool infinite, reported;
  } cases[] = {
#define CASE(reported, ...) {run(__VA_ARGS__).status, hasInfinity(run(__VA_ARGS__).value), reported}
      CASE(true, _qorzExp, {800, 1e-300}),
      CASE(false, _qorzExp, {800, 0}),
      CASE(true, _qorcExp, {512, 1}),
      CASE(true, _qorcExp, {100, 512}),
      CASE(false, _qorcExp, {511.9f, 1}),
      CASE(false, _qorcExp, {600, 0}),
      CASE(true, _qorcPow, {1e20f, 1e20f}, {3, 1}),
      CASE(false, _qorcPowx, {1e20f, 1e20f}, {3, 0}),
      CASE(true, _qorzPow, {2, 1}, {1000, 1}),
      CASE(false, _qorzPow, {2, 0}, {2000, 1}),
#undef CASE
  };
  // The pointer difference is the index of the failing case.
  for (const auto& c : cases) {
    EXPECT_TRUE(c.infinite) << &c - cases;
    EXPECT_EQ(c.status, c.reported ? VecStatusOverflow : VecStatusOk) << &c - cases;
  }
  // exp(709.8) alone, about 1.83e308, is above the largest double, but times cos(0.5) = 0.88 it
  // gives 1.6e308. The factors must not be multiplied out in a way that overflows in between.
  EXPECT_TRUE(isFinite(run(_qorzExp, {709.8, 0.5}).value));
}

TYPED_TEST(ComplexExponentials, ReportsShowNameAndArguments) {
  const TypeParam a[] = {{0.6f, 0.8f}, {1000, 2}}, b[] = {{1, 1}, {500, 3}};
  TypeParam r[2];
  Reports reports;
  ENTRY(Exp)(2, a, r);
  ENTRY(Pow)(2, a, b, r);
  ENTRY(Powx)(2, a, b[1], r);
  // The second argument of each report. Pow shows the exponent, while Exp and Powx repeat the
  // first argument there.
  const std::pair<const char*, Z> expected[] = {
      {"Exp", {1000, 2}}, {"Pow", {500, 3}}, {"Powx", {1000, 2}}};
  ASSERT_EQ(reports.list.size(), 3u);
  for (int k = 0; k < 3; ++k) {
    // The index is 1 in each report because the first element, of size about 1, doesn't overflow.
    const ErrorContext& c = reports.list[k];
    EXPECT_EQ(c.functionName, std::string(pick<TypeParam>("vc", "vz")) + expected[k].first);
    EXPECT_EQ(c.index, 1);
    EXPECT_EQ((Z{c.arg1, c.arg1Im}), widened(a[1]));
    EXPECT_EQ((Z{c.arg2, c.arg2Im}), expected[k].second);
  }
}

// check(entry, arguments...) for every kernel but that of Sqrt.
template <class TypeParam>
void forEachButSqrt(const std::vector<TypeParam>& a, const auto& check) {
  for (const auto entry : {ENTRY(Exp), ENTRY(Ln), TABLE(Ln)[kFast], ENTRY(Log10)}) check(entry, a);
  for (const auto entry : {ENTRY(Arg), TABLE(Arg)[kLow]}) check(entry, a);
  check(ENTRY(CIS), imaginaryParts(a));
  // Reversing the bases gives every element a different exponent from the same mixed set, special
  // values included.
  check(ENTRY(Pow), a, std::vector(a.rbegin(), a.rend()));
  for (const TypeParam b : {TypeParam{2, 0}, {300, -0.5}}) {
    check(ENTRY(Powx), a, std::vector(a.size(), b));
  }
}

TYPED_TEST(ComplexExponentials, NeitherPlaceNorControlHasAnEffect) {
  const auto a = mixedArguments<TypeParam>();
  forEachButSqrt(a, [](auto entry, const auto&... arguments) {
    expectSameAtEveryLength(entry, arguments...);
    expectControlWithoutEffect(entry, arguments...);
  });
  // The square root is compared over lengths alone, because it does compute under the caller's
  // rounding, as the next test shows.
  expectSameAtEveryLength(ENTRY(Sqrt), a);
}

TYPED_TEST(ComplexExponentials, SqrtComputesUnderTheCallersRounding) {
  // By either formula, and by the scalar routine.
  const auto a = converted<TypeParam>({{1, 2}, {2, 0}, {0, 4}});
  // The roots are irrational, so rounding down and up must give two neighbouring numbers.
  const Trial trial(ENTRY(Sqrt), a);
  std::vector<TypeParam> down, up;
  // Both control words are set, so that the rounding holds whichever of the two units does the
  // work.
  underControl({.mxcsr = 0x3F80, .x87 = 0x47F}, [&] { down = trial.together(); });
  underControl({.mxcsr = 0x5F80, .x87 = 0x87F}, [&] { up = trial.together(); });
  for (std::size_t i = 0; i < a.size(); ++i) {
    // For positive numbers, neighbours differ by one when their bits are read as integers.
    EXPECT_EQ(bits(up[i].re), bits(down[i].re) + 1) << a[i];
    EXPECT_LT(ulpError(up[i], csqrtq(exactly(a[i]))), 1) << a[i];
  }
  expectControlKept([&] { trial.together(); });
}

// Low parts must not vanish where arguments and results are normal numbers.
TYPED_TEST(ComplexExponentials, FlushingLeavesNormalNumbersAlone) {
  const auto isNormal = [](auto z) {
    return std::isnormal(partsOf(z)[0]) && std::isnormal(partsOf(z)[1]);
  };
  auto a = finiteArguments<TypeParam>(200);
  for (const TypeParam z : converted<TypeParam>({{0x1p-125, 1.49 * 0x1p-125},
                                                 {1.72 * 0x1p-499, 1.33 * 0x1p-499},
                                                 {0x1p500, 0x1p-500}})) {
    a.push_back(z);
  }
  // Has to come before the checks, which capture a by reference and step through it together with
  // the results.
  std::erase_if(a, [&](TypeParam z) { return !isNormal(z); });
  const auto check = [&](auto entry, const auto&... arguments) {
    const Trial trial(entry, arguments...);
    // The reference run, made before the mode changes, with subnormal numbers kept.
    const auto kept = trial.together();
    auto results = kept;
    const FlushedDenormals flushed;
    // Mode and caller's control flush together here, so a kernel is tested whichever one it
    // follows.
    underControl({.mxcsr = 0x9FC0}, [&] { results = trial.together(); });
    for (std::size_t i = 0; i < a.size(); ++i) {
      // A result that wasn't normal in the first place may change. Normal ones must match bit for
      // bit.
      ASSERT_TRUE(!isNormal(kept[i]) || sameBits(results[i], kept[i]))
          << std::hexfloat << a[i] << " gives " << results[i] << " for " << kept[i];
    }
  };
  forEachButSqrt(a, check);
  check(ENTRY(Sqrt), a);
}

TEST(ComplexExponentials, SubnormalsFollowTheModeOrTheCaller) {
  // The parts that flushing makes 0.
  const auto small = [] {
    // Each call yields a subnormal part, shown as x if it's there and as a dash if it was flushed.
    // Some start from normal arguments: Exp of {-30, 1e-300} gives about 9.4e-314.
    const auto isThere = [](auto x) { return isZero(x) ? '-' : 'x'; };
    return std::string{isThere(run(_qorzArg, {1, 0x1p-1040}).value),
                       isThere(run(_qorcArg, {1, 0x1p-140f}).value),
                       isThere(run(_qorzCIS, 1e-310).value.im),
                       isThere(run(_qorcCIS, 1e-40f).value.im),
                       isThere(run(_qorcLn, {1, 1e-40f}).value.im),
                       ' ',
                       isThere(run(_qorzExp, {-30, 1e-300}).value.im),
                       isThere(run(_qorcExp, {-100, 1}).value.im),
                       isThere(run(_qorcSqrt, {1, 1e-40f}).value.im),
                       ' ',
                       isThere(run(_qorcLog10, {1, 1e-40f}).value.im),
                       isThere(run(_qorcPow, {1e-20f, 1e-20f}, {2, 0}).value.im)};
  };
  // The three groups are those that follow the mode, those that follow the caller's control, and
  // those that follow neither. Setting the control therefore clears the middle group, and setting
  // the mode clears the first.
  EXPECT_EQ(small(), "xxxxx xxx xx");
  underControl({.mxcsr = 0x9FC0}, [&] { EXPECT_EQ(small(), "xxxxx --- xx"); });
  const FlushedDenormals flushed;
  EXPECT_EQ(small(), "----- xxx xx");
}

}  // namespace
}  // namespace rud
