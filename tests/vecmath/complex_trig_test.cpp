// The circular and hyperbolic functions of complex numbers, and their inverses.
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

using Z = Complex<double>;
template <class C>
using Entry = void (*)(std::int32_t, const C*, C*);

constexpr double kInf = kInfinity<double>, kHalfPi = M_PI_2;

template <class C>
struct Function {
  const char* name;
  // Three variants of the kernel, indexed by accuracy. Entry 1 is the one measured against the
  // exact values, and 0 and 2 are required to give identical results.
  const Entry<C>* table;
  // Works in double for both precisions, so a Complex<float> argument is widened first and the
  // result narrowed.
  Z (*routine)(Z);
  ComplexQuad (*exact)(ComplexQuad);
  // Whether an infinite result from a finite argument counts as an overflow and is reported. Where
  // this is false such an infinity is a pole, and raises FE_DIVBYZERO instead.
  bool reports;

  Entry<C> entry() const { return table[1]; }
};

template <class C>
const Entry<C>* tableOf(const Entry<Complex<float>>* single, const Entry<Z>* twice) {
  // Picks the pointer by its type, so one list of functions serves both precisions. Both tables
  // have to be named, though only one is used.
  return std::get<const Entry<C>*>(std::pair{single, twice});
}

// One name makes the text, both table symbols and the scalar routine, so the spelling must fit
// them all. The text is used again below: its first letter selects the tangents, and reports must
// carry it after a prefix.
#define FUNCTION(name, exact, reports)                                                 \
  {                                                                                    \
#name, tableOf < C>(rud_qor_kernel_c##name##_ttab, rud_qor_kernel_z##name##_ttab), \
        Complex##name, exact, reports                                                  \
  }
template <class C>
const Function<C> kFunctions[] = {
    FUNCTION(Cos, ccosq, true),      FUNCTION(Sin, csinq, true),
    FUNCTION(Tan, ctanq, false),     FUNCTION(Cosh, ccoshq, true),
    FUNCTION(Sinh, csinhq, true),    FUNCTION(Tanh, ctanhq, false),
    FUNCTION(Acos, cacosq, false),   FUNCTION(Asin, casinq, false),
    FUNCTION(Atan, catanq, false),   FUNCTION(Acosh, cacoshq, false),
    FUNCTION(Asinh, casinhq, false), FUNCTION(Atanh, catanhq, false),
};

// The general ones, and those around the limits of the formulas and of single precision.
template <class C>
std::vector<C> finiteArguments(int rounds) {
  std::vector<Z> all = hardArguments(rounds);
  for (const auto& more :
       {scattered(0x1p-150, 0x1p128, rounds), scattered(0x1p-10, 0x1p-4, rounds),
        scattered(40.0, 360.0, rounds), grid({0x1p-80, 0x1.fp79, 0x1p-140, 1.0, 299.9}),
        // Nearest to multiples of pi/2.
        grid({1e-20, 45.553093477052, 321307.9594422229, 0x1.6ac5b262ca1ffp849})}) {
    all.insert(all.end(), more.begin(), more.end());
  }
  std::vector<C> result = converted<C>(all);
  // Has to follow the conversion. 0x1.6ac5b262ca1ffp849 is finite as a double but becomes an
  // infinity as a float, and the tests that use this list count on finite arguments.
  std::erase_if(result, [](C z) { return !isFinite(z); });
  return result;
}

// Whole registers of ordinary elements, then all kinds side by side.
template <class C>
std::vector<C> mixedArguments() {
  std::vector<Z> all = scattered(0.1, 3.0, 17);
  for (const Z z : {Z{1000, 1}, {0, 2}, {NAN, 1}, {1, -1000}, {1e-310, 1e-40}, {-95, 95}, {1, 0}}) {
    // The step of three moves the unusual element through the places of a register. Starting after
    // 17 elements, they stand at 17, 20, 23 and 26, which are places 1, 0, 3 and 2 of a group of
    // four.
    all.insert(all.end(), {z, {-0.7, 1e10}, {0.3, 0.4}});
  }
  return converted<C>(all);
}

template <class C>
struct ComplexTrig : testing::Test {};
using Precisions = testing::Types<Complex<float>, Z>;
TYPED_TEST_SUITE(ComplexTrig, Precisions);

TYPED_TEST(ComplexTrig, EachPartIsNearlyRoundedCorrectly) {
  const auto arguments = finiteArguments<TypeParam>(400);
  for (const auto& f : kFunctions<TypeParam>) {
    SCOPED_TRACE(f.name);
    // Tan and Tanh are the only names that begin with a T.
    const bool isTangent = f.name[0] == 'T';
    const double bound = !std::is_same_v<TypeParam, Z> ? 0.500001 : isTangent ? 0.502 : 0.501;
    EXPECT_WITHIN(bound, worstError(f.entry(), f.exact, arguments));
    const auto results = Trial(f.entry(), arguments).together();
    for (const int accuracy : {0, 2}) {
      EXPECT_TRUE(Trial(f.table[accuracy], arguments).together() == results) << accuracy;
    }
  }
}

// The formulas over lanes, left to themselves, would round these the wrong way.
TEST(ComplexTrig, ResultsNearTheMiddleBetweenTwoDoubles) {
  const struct {
    Entry<Z> entry;
    ComplexQuad (*exact)(ComplexQuad);
    Z z;
  } cases[] = {
      {_qorzCosh, ccoshq, {0x1.17e9a14ed891cp-20, 0x1.bb67eb30f33c7p+14}},
      {_qorzSinh, csinhq, {-0x1.cad4df301fafep-26, 0x1.b7b73bf53caap+6}},
      {_qorzTanh, ctanhq, {0x1.372d7c80cd5e8p-21, 0x1.c537efda97514p+3}},
      {_qorzAsin, casinq, {0x1.26f68841b64a2p-7, 0x1.ff90461f5363bp-10}},
      {_qorzAtanh, catanhq, {-0x1.1e470552b7b7ep+11, 0x1.b032328136cbfp-18}},
  };
  // A bound of 0.5 leaves no slack: the result must be the double nearest to the exact value in
  // both parts.
  for (const auto& c : cases) EXPECT_WITHIN(0.5, worstError(c.entry, c.exact, {c.z}));
}

// The scalar routines have their own tests for these.
TYPED_TEST(ComplexTrig, ZerosInfinitiesAndNansAreThoseOfTheScalarRoutines) {
  for (const auto& f : kFunctions<TypeParam>) {
    for (const TypeParam z : converted<TypeParam>(specialArguments())) {
      const Z wide = f.routine({z.re, z.im});
      const TypeParam w = elementOf<TypeParam>(wide.re, wide.im);
      // Judged by w and not by wide, because a result can be finite in double and infinite once
      // narrowed to single. An argument that is itself not finite is not expected to cause a
      // report.
      const bool reported = f.reports && isRegular(z) && hasInfinity(w);
      EXPECT_EQ(run(f.entry(), z), (Result{w, reported ? VecStatusOverflow : VecStatusOk}))
          << f.name << z;
    }
  }
}

TEST(ComplexTrig, TheSignOfZeroChoosesTheSideOfACut) {
  constexpr double kAcosh2 = 1.3169578969248168, kAtanhHalf = 0.5493061443340549;
  for (const double side : {1.0, -1.0}) {
    // Multiplying by side gives -0.0 for -1.0, which a plain negation of the integer 0 would not.
    const double zero = side * 0;
    const struct {
      Entry<Z> entry;
      Z z, result;
    } cases[] = {
        {_qorzAcos, {2, zero}, {0, -side * kAcosh2}},
        {_qorzAcos, {-0.5, zero}, {2.0943951023931957, -zero}},
        {_qorzAsin, {2, zero}, {kHalfPi, side * kAcosh2}},
        {_qorzAtan, {zero, 2}, {side * kHalfPi, kAtanhHalf}},
        {_qorzAcosh, {-2, zero}, {kAcosh2, side * M_PI}},
        {_qorzAcosh, {0.5, zero}, {0, side * 1.0471975511965979}},
        {_qorzAsinh, {zero, 2}, {side * kAcosh2, kHalfPi}},
        {_qorzAtanh, {-2, zero}, {-kAtanhHalf, side * kHalfPi}},
        {_qorzAtanh, {1, zero}, {kInf, zero}},
    };
    for (const auto& c : cases) EXPECT_EQ(run(c.entry, c.z), Result{c.result}) << &c - cases;
  }
}

TYPED_TEST(ComplexTrig, ReportsNameTheFunctionAndMayChangeTheResult) {
  for (const auto& f : kFunctions<TypeParam>) {
    if (!f.reports) continue;
    // Both parts of the two large elements are beyond 710 in size, so they overflow whether a
    // function grows with the real part, as cosh does, or with the imaginary part, as cos does.
    std::vector<TypeParam> a = {{1, 2}, {1000, 1000}, {1, 2}, {-800, 900}, {1, 2}};
    // Taken before the handler is installed and before the call below overwrites a.
    const TypeParam ordinary = run(f.entry(), a[0]).value, mended = {5, 6};
    // The handler stands in for the caller's own: what it leaves in res1 and res1Im must end up in
    // the output array in place of the infinite result.
    Reports reports([](ErrorContext& context) {
      context.res1 = 5;
      context.res1Im = 6;
      return 0;
    });
    f.entry()(5, a.data(), a.data());
    EXPECT_EQ(a, (std::vector{ordinary, mended, ordinary, mended, ordinary})) << f.name;
    // Stops here on a wrong count, since the lines below read the second report.
    ASSERT_EQ(reports.list.size(), 2u);
    EXPECT_EQ(reports.list[1].index, 3);
    EXPECT_EQ(reports.list[1].functionName,
              std::string(std::is_same_v<TypeParam, Z> ? "vz" : "vc") + f.name);
  }
}

TYPED_TEST(ComplexTrig, NeitherPlaceNorControlNorModeHasAnEffect) {
  const auto arguments = mixedArguments<TypeParam>();
  for (const auto& f : kFunctions<TypeParam>) {
    SCOPED_TRACE(f.name);
    expectSameAtEveryLength(f.entry(), arguments);
    expectControlWithoutEffect(f.entry(), arguments);
    const TypeParam tiny = {std::numeric_limits<PartOf<TypeParam>>::denorm_min(), 0.5};
    // Computed before flushing is turned on, which lasts to the end of this pass of the loop. A
    // kernel that took the real part for zero would give a different result.
    const auto usual = run(f.entry(), tiny);
    const FlushedDenormals flushed;
    EXPECT_EQ(run(f.entry(), tiny), usual);
  }
}

TYPED_TEST(ComplexTrig, FlagsGoWithTheResult) {
  auto arguments = finiteArguments<TypeParam>(100);
  for (const TypeParam z : converted<TypeParam>(specialArguments())) arguments.push_back(z);
  const auto has = [](TypeParam z, int kind) {
    return std::fpclassify(z.re) == kind || std::fpclassify(z.im) == kind;
  };
  for (const auto& f : kFunctions<TypeParam>) {
    for (const TypeParam z : arguments) {
      std::feclearexcept(FE_ALL_EXCEPT);
      // One element at a time, so that the flags raised since the clearing belong to this argument
      // alone.
      const TypeParam w = run(f.entry(), z).value;
      const int flags = std::fetestexcept(FE_ALL_EXCEPT & ~FE_INEXACT);
      int expected = 0, open = 0;
      // The kind of infinity comes from the function here, not from the size of the argument: cosh
      // can only overflow, and atanh can only reach a pole.
      if (isFinite(z) && hasInfinity(w)) expected |= f.reports ? FE_OVERFLOW : FE_DIVBYZERO;
      if (hasNan(w) && !hasNan(z)) expected |= FE_INVALID;
      if (has(w, FP_SUBNORMAL)) expected |= FE_UNDERFLOW;
      // A zero may be exact or the result of underflow, so the flag is left out of the comparison.
      if (has(w, FP_ZERO)) open |= FE_UNDERFLOW;
      if (hasNan(z) && hasInfinity(z)) open |= FE_INVALID;
      ASSERT_EQ(flags & ~open, expected & ~open) << f.name << std::hexfloat << z << " = " << w;
    }
  }
}

}  // namespace
}  // namespace rud
