/*
 * Compares the gamma and log-gamma functions, double and single, with quad references. For
 * positive arguments the references come straight from the quad library; negative ones are led
 * back to positive ones by reflection or by a product. Wide ranges and the surroundings of the
 * zeros are measured for error, then tables fix exact results and statuses at poles and limits.
 * The last tests repeat mixed arguments at different lengths and under a changed floating-point
 * control.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

// |Gamma(-y)| Gamma(1 + y)
Quad reflection(Quad x) { return M_PIq / fabsq(sinq(M_PIq * (x - rintq(x)))); }

// Gives the logarithm of the absolute value of gamma, so the sign of gamma is lost here.
Quad exactLnGamma(Quad x) {
  if (x > 0) return lgammaq(x);
  // Zero and the negative integers are poles, where the logarithm grows to plus infinity from both
  // sides.
  if (x == floorq(x)) return HUGE_VALQ;
  // The product below takes one step per unit and would never finish for arguments near -4.5e15.
  // The reflection takes the distance to the nearest integer before the sine, which keeps its
  // digits.
  if (x < -20) return logq(reflection(x)) - lgammaq(1 - x);
  // Keeps its digits near the zeros.
  Quad product = 1;
  // Gamma(x) is Gamma(x + n) divided by x(x + 1)...(x + n - 1). From -2.5 the loop stops at 1.5
  // with a product of -0.9375, and 0.8862 / 0.9375 is 0.9453, whose logarithm is -0.056.
  for (; x < 1; x += 1) product *= x;
  return logq(tgammaq(x) / fabsq(product));
}

Quad exactGamma(Quad x) {
  if (x > 0) return tgammaq(x);
  // Gamma has opposite signs on the two sides of a negative integer, so no infinity would be
  // right.
  if (x == floorq(x)) return nanq("");
  const Quad size = reflection(x) / tgammaq(1 - x);
  // The sign changes at each negative integer. For -1.5 the floor is -2, even, and gamma is
  // positive; for -2.5 it is -3, and gamma is negative.
  return fmodq(floorq(x), 2) == 0 ? size : -size;
}

TEST(LnGamma, StaysWithinItsErrorBounds) {
  // The last range ends at the largest double below zero in size that still has a fraction. From
  // 2^52 = 4503599627370496 on, each double is an integer and so a pole. Upwards the ranges stop
  // just before the result itself overflows.
  const auto x = spread<double>({{5e-324, 0x1p-1022},
                                 {0x1p-1022, 0.06},
                                 {0.06, 0.99},
                                 {0.99, 1.01},
                                 {1.01, 1.99},
                                 {1.99, 2.01},
                                 {2.01, 255},
                                 {255, 300},
                                 {300, 2.559e305},
                                 {-5e-324, -0.5},
                                 {-0.5, -1.999},
                                 {-2.01, -4.99},
                                 {-5.01, -18.99},
                                 {-19.01, -254.99},
                                 {-255.1, -256.99},
                                 {-257.1, -4503599627370495.5}},
                                10000);
  EXPECT_WITHIN(0.55, worstError<double>(_qordLGamma, exactLnGamma, x));
  const auto xs = spread<float>({{1e-45f, 0.06f},
                                 {0.06f, 0.99f},
                                 {0.99f, 2.01f},
                                 {2.01f, 300},
                                 {300, 4.085e36f},
                                 {-1e-45f, -2},
                                 {-2, -5},
                                 {-5, -8388607.5f}},
                                10000);
  EXPECT_WITHIN(0.51, worstError<float>(_qorsLGamma, exactLnGamma, xs));
}

// Results there are the difference of numbers that are much larger.
TEST(LnGamma, StaysWithinItsErrorBoundsNearEveryZero) {
  // Near -n the zeros lie about 1/n! from the integer. At 17 that is 2.8e-15, already less than
  // the 3.6e-15 between doubles there, so going further would find nothing new.
  for (int integer = -2; integer >= -17; --integer) {
    for (const double side : {-0.6, 0.4}) {
      // Between -2 and -1 the absolute value of gamma stays above 2, so its logarithm has no zero
      // to find.
      if (integer == -2 && side > 0) continue;
      Quad positive = integer, negative = integer + side;
      // One end sits on the pole, where the logarithm is positive, the other where it is negative.
      // A hundred halvings shrink 0.6 to about 5e-31, far below the spacing of doubles.
      for (int step = 0; step < 100; ++step) {
        const Quad middle = (positive + negative) / 2;
        (exactLnGamma(middle) > 0 ? positive : negative) = middle;
      }
      const auto zero = static_cast<double>(positive);
      std::vector<double> x = {zero};
      // Distances start halfway to the integer and shrink by 7 percent until adding one no longer
      // changes the zero. They are negative when the zero lies below the integer, so both signs
      // are needed to cover both sides.
      for (double distance = (zero - integer) / 2; zero + distance != zero; distance *= 0.93) {
        x.push_back(zero + distance);
        x.push_back(zero - distance);
      }
      EXPECT_WITHIN(0.55, worstError<double>(_qordLGamma, exactLnGamma, x));
      EXPECT_WITHIN(0.51, worstError<float>(_qorsLGamma, exactLnGamma, {x.begin(), x.end()}));
    }
  }
}

TEST(Gamma, StaysWithinItsErrorBounds) {
  // Close to zero gamma is about 1/x, so 2^-1024 would give 2^1024, which overflows; the ranges
  // begin just outside that. They also leave out the close surroundings of most poles, and the
  // last one runs on until results vanish.
  const auto x = spread<double>({{0x1.00001p-1024, 0x1p-1020},
                                 {0x1p-1020, 0.06},
                                 {0.06, 20},
                                 {20, 171.6},
                                 {171.6, 0x1.573fae561f647p+7},
                                 {-0x1.00001p-1024, -0.5},
                                 {-0.5, -3.99},
                                 {-4.01, -20.99},
                                 {-21.01, -169.99},
                                 {-170.01, -184.99}},
                                10000);
  EXPECT_WITHIN(0.55, worstError<double>(_qordTGamma, exactGamma, x));
  const auto xs = spread<float>({{0x1.00001p-128f, 0.06f},
                                 {0.06f, 35.040096f},
                                 {-0x1.00001p-128f, -0.5f},
                                 {-0.5f, -4.99f},
                                 {-5.01f, -42.99f}},
                                10000);
  EXPECT_WITHIN(0.51, worstError<float>(_qorsTGamma, exactGamma, xs));
}

TEST(Gamma, ReportsPolesAndWhatLeavesTheRange) {
  // Each row holds the argument, then the result of gamma and that of log-gamma. Gamma keeps the
  // sign of a zero argument in its infinity, while log-gamma gives plus infinity for both. At
  // negative integers gamma has no value, a domain error, but log-gamma has a pole.
  expectResults({_qordTGamma, _qordLGamma},
                {
                    {1, {1}, {0}},
                    {2, {1}, {0}},
                    {0, {kInf, VecStatusSingularity}, {kInf, VecStatusSingularity}},
                    {-0.0, {-kInf, VecStatusSingularity}, {kInf, VecStatusSingularity}},
                    {-1, {NAN, VecStatusDomain}, {kInf, VecStatusSingularity}},
                    {-184, {NAN, VecStatusDomain}, {kInf, VecStatusSingularity}},
                    {-4503599627370497, {NAN, VecStatusDomain}, {kInf, VecStatusSingularity}},
                    {-1e300, {NAN, VecStatusDomain}, {kInf, VecStatusSingularity}},
                    {-kInf, {NAN, VecStatusDomain}, {kInf}},
                    {kInf, {kInf}, {kInf}},
                    {NAN, {NAN}, {NAN}},
                    {0x1p-1024, {kInf, VecStatusOverflow}, {709.782712893384}},
                    {-0x1p-1024, {-kInf, VecStatusOverflow}, {709.782712893384}},
                    {171.62437695630271, {0x1.ffffffffffe51p+1023}, {709.782712893384}},
                    {171.62437695630274, {kInf, VecStatusOverflow}, {709.7827128933841}},
                    {2.5599833278516383e305, {kInf, VecStatusOverflow}, {0x1.fffffffffffffp+1023}},
                    {2.5599833278516387e305, {kInf, VecStatusOverflow}, {kInf, VecStatusOverflow}},
                    // Too small for a double, without a report.
                    {-185.5, {0}, {-785.7628659440516}},
                    {-190.5, {-0.0}, {-811.9582152545231}},
                });

  // Singles differ from doubles in one respect: at -43.5 and -50.5 the vanished result is reported
  // as underflow. At -42.999996 it becomes -0 with no report.
  expectResults({_qorsTGamma, _qorsLGamma},
                {
                    {1, {1}, {0}},
                    {2, {1}, {0}},
                    {0, {kInfS, VecStatusSingularity}, {kInfS, VecStatusSingularity}},
                    {-0.0f, {-kInfS, VecStatusSingularity}, {kInfS, VecStatusSingularity}},
                    {-3, {NAN, VecStatusDomain}, {kInfS, VecStatusSingularity}},
                    {-8388609, {NAN, VecStatusDomain}, {kInfS, VecStatusSingularity}},
                    {-kInfS, {NAN, VecStatusDomain}, {kInfS}},
                    {kInfS, {kInfS}, {kInfS}},
                    {NAN, {NAN}, {NAN}},
                    {0x1p-128f, {kInfS, VecStatusOverflow}, {88.72284f}},
                    {-0x1p-128f, {-kInfS, VecStatusOverflow}, {88.72284f}},
                    {35.0401f, {kInfS, VecStatusOverflow}, {88.72285f}},
                    {0x1.895f1ap+121f, {kInfS, VecStatusOverflow}, {0x1.fffffcp+127f}},
                    {0x1.895f1cp+121f, {kInfS, VecStatusOverflow}, {kInfS, VecStatusOverflow}},
                    {-42.999996f, {-0.0f}, {-109.056419f}},
                    {-43.5f, {0, VecStatusUnderflow}, {-122.2776f}},
                    {-50.5f, {-0.0f, VecStatusUnderflow}, {-149.296494f}},
                });
}

// Neighbours in a register take each other's way through the formulas.
TEST(Gamma, EveryLengthAndPlaceGivesTheSameValues) {
  for (const auto entry : {_qordTGamma, _qordLGamma}) {
    expectSameAtEveryLength(
        entry, {3.3, 300, -2.5, 0.01, 7, NAN, 1e9, -3, 150, -2.457, 1e-320, -300.5, 1e306});
  }
  // Singles need smaller numbers for the same cases: 34 is just below the overflow of gamma at
  // about 35.04, and 1e37 is above that of log-gamma at about 4.085e36.
  for (const auto entry : {_qorsTGamma, _qorsLGamma}) {
    expectSameAtEveryLength(
        entry, {3.3f, 300, -2.5, 0.01f, 7, NAN, 1e9f, -3, 34, -2.457f, 1e-40f, -300.5f, 1e37f});
  }
}

TEST(Gamma, CallersControlNeitherCountsNorChanges) {
  for (const auto entry : {_qordTGamma, _qordLGamma}) {
    // Denormals matter most here: 5e-324 is one as an argument, and gamma of -171.5, about 2e-310,
    // is one as a result. A control that flushes them would turn both into zero if it were obeyed.
    expectControlWithoutEffect(entry, {5e-324, 1e-308, 7.7, 1000, -20.3, -2.457, -171.5});
  }
  for (const auto entry : {_qorsTGamma, _qorsLGamma}) {
    expectControlWithoutEffect(entry, {1e-45f, 1e-38f, 7.7f, 1000, -20.3f, -2.457f, -38.5f});
  }
}

}  // namespace
}  // namespace rud
