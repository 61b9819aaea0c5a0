/*
 * Checks the sine, cosine and tangent kernels, and the reduction of large arguments beneath them.
 * The tables kFunctions give each entry its reference, its error bound and its kind, and most
 * tests loop over them, so a new row is covered by those at once. The kind decides the reference
 * function, the symmetry and the result for tiny arguments. Entries with two results join the
 * tables through resultOf, which gives them the shape of the others.
 */
#include "vecmath/real/trig.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/kernels.h"
#include "tests/support/places.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

template <class T>
constexpr T kMax = std::numeric_limits<T>::max();
template <class T>
constexpr T kLeast = std::numeric_limits<T>::min();  // the least normal number

template <class T>
using Entry = void (*)(std::int32_t, const T*, T*);

// One result of the entries with two, as a function of its own.
template <auto kEntry, int kResult, class T>
void resultOf(std::int32_t n, const T* a, T* r) {
  // A negative n would turn into a huge size and make the vector throw, so the entry gets an empty
  // buffer instead.
  std::vector<T> other(std::max(n, 0));
  // The wanted result goes to the caller's r and the other to the scratch buffer. Result 0 is the
  // sine, 1 the cosine.
  kResult == 0 ? kEntry(n, a, r, other.data()) : kEntry(n, a, other.data(), r);
}

enum Kind { kSine, kCosine, kTangent };

template <class T>
struct Function {
  const char* name;
  Entry<T> entry;
  Kind kind;
  double bound;  // of the error, in ulps

  // The argument converts to Quad exactly, so the reference belongs to the very number the kernel
  // was given.
  Quad exact(Quad x) const { return kind == kSine ? sinq(x) : kind == kCosine ? cosq(x) : tanq(x); }
};

template <class T>
const std::vector<Function<T>> kFunctions;
template <>
const std::vector<Function<double>> kFunctions<double> = {
    {"dSin", _qordSin, kSine, 0.502},
    {"dCos", _qordCos, kCosine, 0.502},
    {"dSinCos, sine", resultOf<_qordSinCos, 0>, kSine, 0.502},
    {"dSinCos, cosine", resultOf<_qordSinCos, 1>, kCosine, 0.502},
    {"dTan", _qordTan, kTangent, 0.502},
};
// The _21 entries have bounds of their own, far wider than those of their namesakes: 2.6 against
// 0.6 for the sine, 3.7 against 0.53 for the tangent.
template <>
const std::vector<Function<float>> kFunctions<float> = {
    {"sSin", _qorsSin, kSine, 0.6},
    {"sSin, low", _qorsSin_21, kSine, 2.6},
    {"sCos", _qorsCos, kCosine, 0.52},
    {"sSinCos, sine", resultOf<_qorsSinCos, 0>, kSine, 0.6},
    {"sSinCos, cosine", resultOf<_qorsSinCos, 1>, kCosine, 0.52},
    {"sTan", _qorsTan, kTangent, 0.53},
    {"sTan, low", _qorsTan_21, kTangent, 3.7},
};

// Numbers next to multiples of pi/4, where sines, cosines and the differences of tangents from
// their poles are smallest.
template <class T>
std::vector<T> nearEighthTurns(int count) {
  // The fixed seed gives the same numbers in every run, so a failure can be repeated.
  std::mt19937_64 random(1);
  std::vector<T> values;
  for (int i = 0; i < count; ++i) {
    // The random shift of 0 to 62 places spreads the multiples over magnitudes: a shift of 62
    // leaves 0 to 3, no shift leaves up to 2^64. Without it nearly all would be huge.
    const std::uint64_t multiple = random() >> (random() % 63);
    T x = static_cast<T>(M_PI_4q * multiple);
    // Goes 0 to 3 numbers from the rounded multiple towards 0, so that close neighbours are tried
    // too.
    for (int step = static_cast<int>(random() % 4); step > 0; --step) x = std::nextafter(x, T(0));
    values.push_back(i % 2 ? x : -x);
  }
  return values;
}

template <class T>
void expectErrorBounds(const std::vector<T>& x) {
  for (const Function<T>& f : kFunctions<T>) {
    SCOPED_TRACE(f.name);
    EXPECT_WITHIN(f.bound, worstError<T>(
                               f.entry, [&](Quad x) { return f.exact(x); }, x));
  }
}

TEST(Trig, StaysWithinItsErrorBounds) {
  // The first four calls share out the signs: doubles are positive in the middle range and
  // negative over the whole one, floats the other way round.
  expectErrorBounds(spread(1e-3, 1e3, 30000));
  expectErrorBounds(spread(-1e-3f, -2e4f, 30000));
  expectErrorBounds(spread(-kLeast<double>, -kMax<double>, 20000));
  expectErrorBounds(spread(kLeast<float>, kMax<float>, 20000));
  // Where the methods meet.
  expectErrorBounds(spread(2.9e6, 3.1e6, 5000));
  expectErrorBounds(spread(1.9e8, 2.1e8, 5000));
  expectErrorBounds(spread(0x1p20f, 0x1p22f, 5000));
  expectErrorBounds(nearEighthTurns<double>(20000));
  expectErrorBounds(nearEighthTurns<float>(20000));
}

TEST(Trig, HardArguments) {
  constexpr double kNearest = 6381956970095103 * 0x1p797;  // of all doubles to a multiple of pi/2
  // The argument is near 2^850 and the cosine near 2^-61, so about 910 leading bits cancel in the
  // reduction. Too few digits of pi would leave nothing right in the result.
  EXPECT_EQ(run(_qordCos, kNearest).value, -4.6871659242546277e-19);
  // This is the double nearest to pi/2. It misses the pole by about 6.1e-17, and the tangent is
  // the inverse of that distance.
  EXPECT_EQ(run(_qordTan, 1.5707963267948966).value, 16331239353195370);
  EXPECT_EQ(run(_qordTan, 1e22).value, -1.6287782256068988);
  EXPECT_EQ(run(_qorsTan, 52516.4336f).value, -61647228);
  // The last two numbers are adjacent doubles, and 10000 and 8256 are each paired with the next
  // float, so both sides of these borders are tried.
  expectErrorBounds<double>({kNearest, -kNearest, kMax<double>, 3e6, 2999999.9999999995});
  expectErrorBounds<float>({kMax<float>, 10000, 10000.001f, 8256, 8256.001f});
}

TEST(Trig, ReductionIsRightToTwiceTheDigits) {
  std::vector<double> x = spread(1.0, kMax<double>, 5000);
  for (double near : nearEighthTurns<double>(5000)) {
    // TrigReduceLarge is called here only with magnitudes from 1 on, as in the spread above.
    if (std::abs(near) >= 1) x.push_back(near);
  }
  x.push_back(-6381956970095103 * 0x1p797);
  x.push_back(0x1.003e068p+380);
  for (double value : x) {
    double remainder[2];
    const int quarters = TrigReduceLarge(value, remainder);
    const Quad sine = sinq(value), cosine = cosq(value);
    // Sine and cosine of the remainder r, by the number of quarter turns taken off. For one
    // quarter, value = pi/2 + r up to full turns, so sin r = -cos(value) and cos r = sin(value).
    // atan2q then gives r itself.
    const Quad turned[4][2] = {{sine, cosine}, {-cosine, sine}, {-sine, -cosine}, {cosine, -sine}};
    // Has to end the test before quarters is used as an index.
    ASSERT_TRUE(quarters >= 0 && quarters < 4) << value;
    const Quad exact = atan2q(turned[quarters][0], turned[quarters][1]);
    // The limit is the first double above pi/4, so a leading part that was rounded up still
    // passes.
    EXPECT_LE(std::abs(remainder[0]), 0.78539816339744842) << value;
    // The second part must be too small to change the first, which makes the first the rounded sum
    // of both.
    EXPECT_EQ(remainder[0] + remainder[1], remainder[0]) << value;
    const Quad error = (Quad(remainder[0]) + remainder[1]) / exact - 1;
    // A single double is good for a relative error of about 2^-53, so this bound can't be met
    // without the second part.
    EXPECT_LT(static_cast<double>(fabsq(error)), 0x1p-64) << value;
  }
}

template <class T>
void expectSymmetry() {
  std::vector<T> x = spread(kLeast<T>, kMax<T>, 20000), negative, results[2];
  for (T value : spread(T(0.1), T(2e4), 20000)) x.push_back(value);
  // Both signs of a number stand at the same index, among the same neighbours apart from sign.
  for (T value : x) negative.push_back(-value);
  for (std::vector<T>& r : results) r.resize(x.size());
  const auto n = static_cast<std::int32_t>(x.size());
  for (const Function<T>& f : kFunctions<T>) {
    f.entry(n, x.data(), results[0].data());
    f.entry(n, negative.data(), results[1].data());
    for (std::size_t i = 0; i < x.size(); ++i) {
      // Cosines must agree, while sines and tangents must change their sign with the argument.
      ASSERT_EQ(results[0][i], f.kind == kCosine ? results[1][i] : -results[1][i])
          << f.name << " of " << x[i];
    }
  }
}

TEST(Trig, SymmetricToTheLastBit) {
  expectSymmetry<double>();
  expectSymmetry<float>();
}

template <class T>
void expectSpecialValues(T large) {
  constexpr T kInf = kInfinity<T>, kNan = std::numeric_limits<T>::quiet_NaN();
  const T x[] = {1, -kInf, large, kNan, kInf, 0, T(-0.0), -kLeast<T> / 4, kLeast<T>, 12345};
  constexpr int kCount = 10;
  for (const Function<T>& f : kFunctions<T>) {
    SCOPED_TRACE(f.name);
    T y[kCount];
    std::copy_n(x, kCount, y);
    // The first infinity's result is replaced, the second keeps its own.
    const Reports reports([](ErrorContext& context) {
      // Both results are set, since the loop sees either the sine or the cosine of an entry with
      // two.
      if (context.index == 1) context.res1 = context.res2 = 5;
      return 0;
    });
    // The call works in place, so the checks below take the arguments from x, which stays as it
    // was.
    f.entry(kCount, y, y);
    // Only the two infinities are reported; the NaN at index 3 passes through with its bits and
    // without a report.
    ASSERT_EQ(reports.list.size(), 2u);
    EXPECT_EQ(reports.list[0].index, 1);
    EXPECT_EQ(reports.list[1].index, 4);
    EXPECT_EQ(reports.list[1].code, VecStatusDomain);
    EXPECT_TRUE(std::isnan(reports.list[1].res1) && std::isnan(reports.list[1].res2));
    EXPECT_EQ(y[1], 5);
    EXPECT_EQ(bits(y[4]), bits(kDefaultNan<T>));
    EXPECT_EQ(bits(y[3]), bits(kNan));
    // Neighbours of any kind make no difference.
    for (const int i : {0, 2, 9}) EXPECT_EQ(Result<T>{y[i]}, run(f.entry, x[i])) << x[i];
    // For arguments this small the cube term is far below half an ulp: sine and tangent return the
    // argument, the cosine 1.
    for (const int i : {5, 6, 7, 8}) {
      EXPECT_EQ(Result<T>{y[i]}, Result<T>{f.kind == kCosine ? T(1) : x[i]}) << x[i];
    }
  }
}

TEST(Trig, SpecialValuesAndTheirNeighbours) {
  expectSpecialValues<double>(1e300);
  expectSpecialValues<float>(1e30f);
}

TEST(Trig, ReportsUnderItsName) {
  Reports reports;
  const double x = kInfinity<double>;
  const float xs = kInfinity<float>;
  double y, y2;
  float ys, ys2;
  _qordSin(1, &x, &y);
  _qordCos(1, &x, &y);
  _qordTan(1, &x, &y);
  _qordSinCos(1, &x, &y, &y2);
  _qorsSin(1, &xs, &ys);
  _qorsSin_21(1, &xs, &ys);
  _qorsCos(1, &xs, &ys);
  _qorsSinCos(1, &xs, &ys, &ys2);
  _qorsTan(1, &xs, &ys);
  _qorsTan_11(1, &xs, &ys);
  std::string names;
  for (const ErrorContext& context : reports.list) names += std::string(context.functionName) + " ";
  // Names come in the order of the calls. Entries of different accuracy can share one, as the two
  // sines do, but _qorsTan reports as sTan_HA and _qorsTan_11 as vsTan.
  EXPECT_EQ(names, "vdSin vdCos vdTan vdSinCos vsSin vsSin vsCos vsSinCos sTan_HA vsTan ");
}

template <class T>
void expectFlushing() {
  const FlushedDenormals flushed;
  for (const Function<T>& f : kFunctions<T>) {
    SCOPED_TRACE(f.name);
    EXPECT_EQ(run(f.entry, -kLeast<T> / 2), Result<T>{f.kind == kCosine ? T(1) : T(-0.0)});
    // Small numbers lose nothing.
    for (const T x : spread(kLeast<T>, kLeast<T> * T(0x1p60), 1000)) {
      ASSERT_EQ(run(f.entry, x), Result<T>{f.kind == kCosine ? T(1) : x});
    }
  }
}

TEST(Trig, SubnormalsFollowTheMode) {
  expectFlushing<double>();
  expectFlushing<float>();
}

template <class T>
void expectSameEverywhere() {
  for (const Function<T>& f : kFunctions<T>) {
    // The helper passes two arguments, so the wrappers drop the second.
    expectEverywhere<T>(
        f.name, [&](int n, const T* a, const T*, T* r) { f.entry(n, a, r); },
        [&](T x, T) { return run(f.entry, x).value; });
    expectControlWithoutEffect<T>(f.entry, {T(1.5), T(-7), T(1e9), kInfinity<T>, T(1e-39)});
  }
}

TEST(Trig, PlaceAndControlMakeNoDifference) {
  expectSameEverywhere<double>();
  expectSameEverywhere<float>();
}

}  // namespace
}  // namespace rud
