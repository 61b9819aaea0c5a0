// The extended-precision real routines under the complex functions.
#include "vecmath/complex/scalar/extended.h"

#include <gtest/gtest.h>

#include <cfenv>

#include "tests/support/ulp.h"

namespace rud {
namespace {

using Extended = long double;
using Limits = std::numeric_limits<Extended>;

constexpr Extended kInf = Limits::infinity(), kNan = Limits::quiet_NaN();
constexpr Extended kMax = Limits::max(), kLeast = Limits::denorm_min();
constexpr Extended kPi = 3.14159265358979323846264338327950288L;
constexpr int kCount = 3000;
// Correct rounding means an error of at most 0.5, so this leaves 0.003 for the routine itself.
constexpr double kBound = 0.503;

// In units of the 64th bit.
double errorOf(Extended result, Quad exact) {
  // An infinite or NaN result counts as an infinite error, so it fails whatever the bound is.
  if (!std::isfinite(result)) return std::numeric_limits<double>::infinity();
  // Below the normal range the spacing of numbers stops shrinking, so the exponent is held at that
  // of the least normal number. This also covers an exact result of zero, for which ilogbq returns
  // a huge negative number.
  const int exponent = std::max(ilogbq(exact), Limits::min_exponent - 1);
  // One unit is 2^(exponent - 63): for an exact 1.5 the exponent is 0 and the difference is scaled
  // by 0x1p63.
  return static_cast<double>(fabsq(ldexpq(result - exact, 63 - exponent)));
}

// origin + d, with every binade of d from first to last getting its share.
struct Range {
  // Both ends must be nonzero and of the same sign, since draw takes logarithms of their
  // magnitudes and the sign from first. An origin of 1 with first = -0x1p-64 gives numbers from
  // right below 1 downwards.
  Extended first, last, origin = 0;

  Extended draw(std::mt19937_64& random) const {
    const Extended share = std::uniform_real_distribution<Extended>()(random);
    const Extended low = std::log2(std::fabs(first)), high = std::log2(std::fabs(last));
    // The share is spread evenly over the logarithm. Between 0x1p-80 and 1, a share of 0.5 gives
    // 2^(-80 + 0.5 * 80) = 0x1p-40.
    return origin + std::copysign(std::exp2(low + share * (high - low)), first);
  }
};

template <class T>
void expectWithin(double bound, const char* name, Extended (*routine)(T), Quad (*exact)(Quad),
                  std::initializer_list<Range> ranges) {
  // The fixed seed makes a failure repeatable.
  std::mt19937_64 random(1);
  Worst<Extended> largest;
  for (const Range& range : ranges) {
    for (int i = 0; i < kCount; ++i) {
      // The draw is rounded to the routine's argument type first, so the routine and the reference
      // get the same number.
      const T x = static_cast<T>(range.draw(random));
      largest.take(errorOf(routine(x), exact(x)), x);
    }
  }
  EXPECT_LE(largest.error, bound) << name << " at " << std::hexfloat << largest.x;
}

TEST(Extended, ExponentialsAreNearlyRoundedCorrectly) {
  const auto ranges = {Range{0x1p-80, 1}, {-0x1p-80, -1}, {0.01, 40},
                       {-0.01, -40},      {30, 11356},    {-30, -11355}};
  expectWithin(kBound, "exp", ScalarExpL, expq, ranges);
  expectWithin(kBound, "sinh", ScalarSinhL, sinhq, ranges);
  expectWithin(kBound, "cosh", ScalarCoshL, coshq, ranges);
  expectWithin(kBound, "tanh", ScalarTanhL, tanhq, ranges);
  // From about -11355.1 down the results are subnormal, and the bound is wider there.
  expectWithin(1, "subnormal exp", ScalarExpL, expq, {{-11355, -11401}});
}

TEST(Extended, CircularFunctionsAreNearlyRoundedCorrectly) {
  const auto ranges = {Range{0x1p-80, 1}, {0.01, 10}, {-1, -0x1p20}, {0x1p14, 1e308}};
  expectWithin(kBound, "sin", ScalarSinL, sinq, ranges);
  expectWithin(kBound, "cos", ScalarCosL, cosq, ranges);
  expectWithin(kBound, "tan", ScalarTanL, tanq, ranges);
}

TEST(Extended, AnglesNextToQuarterTurnsKeepTheirDigits) {
  std::vector<double> angles = {std::ldexp(6381956970095103.0, 797)};  // the closest of all
  // The product is formed in quad and then rounded to double, so each angle misses its multiple of
  // pi/2 by no more than that rounding. Sine or cosine is then about as small as the miss: for k =
  // 1 the cosine is near 6e-17, and it needs all its digits, not just a small absolute error.
  for (int k = 1; k < 22000; ++k) angles.push_back(static_cast<double>(k * M_PI_2q));
  Worst<double> largest;
  for (const double x : angles) {
    Extended sine, cosine;
    ScalarSinCosL(x, &sine, &cosine);
    largest.take(std::max(errorOf(sine, sinq(x)), errorOf(cosine, cosq(x))), x);
  }
  EXPECT_WITHIN(kBound, largest);
}

TEST(Extended, LogarithmsAreNearlyRoundedCorrectly) {
  // 0x1p-63 and 0x1p-64 are the spacings right above and right below 1, so these two ranges begin
  // at the neighbours of 1, where the logarithm is close to 0.
  constexpr Range kAboveOne = {0x1p-63, 1, 1}, kBelowOne = {-0x1p-64, -0.9, 1};
  constexpr Range kSmall = {0x1p-80, 0.99}, kMiddle = {1, 0x1p80}, kLarge = {2, kMax / 2};
  expectWithin(
      0.51, "log", ScalarLogL, logq,
      {kAboveOne, kBelowOne, kLarge, {kLeast, 1}, {kLeast, 0x1p-16380L}, {kMax / 2, 0x1.fp16383L}});
  // The last range has its origin at -1 and approaches the pole of log1p from above.
  expectWithin(kBound, "log1p", ScalarLog1pL, log1pq,
               {kSmall, kMiddle, kLarge, {-0x1p-80, -0.99}, {0x1p-64, 1, -1}});
  expectWithin(kBound, "asinh", ScalarAsinhL, asinhq, {kSmall, kMiddle, kLarge, {-0.001, -100}});
  expectWithin(kBound, "acosh", ScalarAcoshL, acoshq, {kAboveOne, kMiddle, kLarge});
  expectWithin(kBound, "atanh", ScalarAtanhL, atanhq, {kSmall, kBelowOne, {-0.001, -0.999}});
}

TEST(Extended, ArcsAreNearlyRoundedCorrectly) {
  const auto ranges = {Range{0x1p-80, 1}, {0.005, 1},          {-0x1p-50, -1},
                       {-0.1, -1},        {-0x1p-64, -0.5, 1}, {0x1p-64, 0.5, -1}};
  expectWithin(kBound, "asin", ScalarAsinL, asinq, ranges);
  expectWithin(kBound, "acos", ScalarAcosL, acosq, ranges);
  expectWithin(kBound, "atan", ScalarAtanL, atanq, {{0x1p-80, 0x1p80}, {-0.005, -200}});

  std::mt19937_64 random(1);
  Worst<Extended> largest;
  for (const Range& range : {Range{0.01, 1},
                             {1, 0x1p90},
                             {kLeast, 0x1p-16350L},
                             {0x1p16350L, kMax / 2},
                             {0x1p-8000L, 0x1p8000L}}) {
    for (int i = 0; i < kCount; ++i) {
      // The two low bits of i choose the signs, which gives each quadrant a quarter of the
      // samples.
      const Extended x = range.draw(random) * (i & 1 ? -1 : 1);
      const Extended y = range.draw(random) * (i & 2 ? -1 : 1);
      largest.take(errorOf(ScalarAtan2L(y, x), atan2q(y, x)), x, y);
    }
  }
  EXPECT_WITHIN(kBound, largest);
}

bool same(Extended a, Extended b) {
  // Any NaN matches an expected NaN. Otherwise the sign is compared too, since == takes 0 and -0
  // as equal.
  return std::isnan(b) ? std::isnan(a) : a == b && std::signbit(a) == std::signbit(b);
}

TEST(Extended, SpecialValuesAndTheirFlags) {
  using Routine = Extended (*)(Extended);
  // The circular routines take a double, so wrappers give them the common signature. Arguments
  // meant for them have to survive the cast, as infinities and zeros do.
  const Routine sine = [](Extended x) { return ScalarSinL(static_cast<double>(x)); };
  const Routine cosine = [](Extended x) { return ScalarCosL(static_cast<double>(x)); };
  const Routine tangent = [](Extended x) { return ScalarTanL(static_cast<double>(x)); };
  // Limits are tested by neighbours: exp overflows at 0xB.17217F7D1CF79ACp10L, while the number
  // one unit below must stay finite, as checked at the end. For acosh next to 1 the result is
  // sqrt(2d), and d = 0x1p-63 gives sqrt(0x1p-62) = 0x1p-31.
  const struct {
    Routine routine;
    Extended x, result;
    int flags = 0;
  } cases[] = {
      {ScalarExpL, -0.0, 1},
      {ScalarExpL, kInf, kInf},
      {ScalarExpL, -kInf, 0},
      {ScalarExpL, 0xB.17217F7D1CF79ACp10L, kInf, FE_OVERFLOW},
      {ScalarExpL, kMax, kInf, FE_OVERFLOW},
      {ScalarExpL, -kMax, 0, FE_UNDERFLOW},
      {ScalarSinhL, -kInf, -kInf},
      {ScalarSinhL, -0xB.174DDC031AEC0EAp10L, -kInf, FE_OVERFLOW},
      {ScalarCoshL, -kInf, kInf},
      {ScalarCoshL, -kMax, kInf, FE_OVERFLOW},
      {ScalarTanhL, -kInf, -1},
      {ScalarTanhL, kMax, 1},
      {sine, kInf, kNan, FE_INVALID},
      {cosine, -kInf, kNan, FE_INVALID},
      {cosine, -0.0, 1},
      {tangent, kInf, kNan, FE_INVALID},
      {ScalarLogL, 1, 0},
      {ScalarLogL, -0.0, -kInf, FE_DIVBYZERO},
      {ScalarLogL, -kLeast, kNan, FE_INVALID},
      {ScalarLogL, kInf, kInf},
      {ScalarLog1pL, -1, -kInf, FE_DIVBYZERO},
      {ScalarLog1pL, -1 - 0x1p-63L, kNan, FE_INVALID},
      {ScalarLog1pL, -kInf, kNan, FE_INVALID},
      {ScalarLog1pL, kInf, kInf},
      {ScalarAsinhL, -kInf, -kInf},
      {ScalarAcoshL, 1, 0},
      {ScalarAcoshL, 1 + 0x1p-63L, 0x1p-31},
      {ScalarAcoshL, 0.5, kNan, FE_INVALID},
      {ScalarAcoshL, kInf, kInf},
      {ScalarAtanhL, -1, -kInf, FE_DIVBYZERO},
      {ScalarAtanhL, 1.5, kNan, FE_INVALID},
      {ScalarAtanL, -kInf, -kPi / 2},
      {ScalarAtanL, 1, kPi / 4},
      {ScalarAsinL, -1, -kPi / 2},
      {ScalarAsinL, kInf, kNan, FE_INVALID},
      {ScalarAcosL, 1, 0},
      {ScalarAcosL, -1, kPi},
      {ScalarAcosL, -0.0, kPi / 2},
      {ScalarAcosL, 1 + 0x1p-63L, kNan, FE_INVALID},
  };
  const auto expect = [](Routine routine, Extended x, Extended expected, int flags) {
    std::feclearexcept(FE_ALL_EXCEPT);
    const Extended result = routine(x);
    // The flags are read right after the call, before anything else can raise one. Inexact is left
    // out, since ordinary rounding raises it.
    EXPECT_EQ(std::fetestexcept(FE_ALL_EXCEPT & ~FE_INEXACT), flags) << x;
    EXPECT_TRUE(same(result, expected)) << x << " gives " << result;
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    expect(c.routine, c.x, c.result, c.flags);
    expect(c.routine, kNan, kNan, 0);
  }
  for (const Routine routine : {ScalarSinhL, ScalarTanhL, sine, tangent, ScalarLog1pL, ScalarAsinhL,
                                ScalarAtanhL, ScalarAtanL, ScalarAsinL}) {
    // These functions return such arguments unchanged, sign of zero included. -0x1p-1074L is the
    // least double, so it passes the casts in the wrappers, and it is still a normal number in
    // extended precision, so underflow isn't due either.
    for (const Extended x : {0.0L, -0.0L, -0x1p-1074L}) expect(routine, x, x, 0);
  }
  EXPECT_TRUE(std::isfinite(ScalarExpL(0xB.17217F7D1CF79ABp10L)));
  EXPECT_TRUE(std::isfinite(ScalarCoshL(0xB.174DDC031AEC0E9p10L)));
}

TEST(Extended, AnglesOfZerosAndInfinities) {
  const Extended values[] = {0.0, -0.0, 1, -1, kInf, -kInf, kNan};
  for (const Extended y : values) {
    for (const Extended x : values) {
      // The quad result is rounded to extended before the comparison, as angles such as pi have
      // more digits in quad.
      EXPECT_TRUE(same(ScalarAtan2L(y, x), static_cast<Extended>(atan2q(y, x)))) << y << ", " << x;
    }
  }
}

}  // namespace
}  // namespace rud
