/*
 * Checks the vector exp in both precisions: its accuracy against the quad expq, the results and
 * statuses at the edges of the range, and its independence from array length, position and the
 * caller's floating-point control. The same few limits recur throughout, as results turn subnormal
 * below about -708.4 in double and -87.34 in single, and overflow above about 709.78 and 88.72.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

TEST(Exp, StaysWithinItsErrorBounds) {
  for (const double sign : {-1.0, 1.0}) {
    EXPECT_WITHIN(0.51,
                  worstError<double>(_qordExp, expq, spread(sign * 0x1p-60, sign * 700, 200000)));
    EXPECT_WITHIN(0.62,
                  worstError<float>(_qorsExp, expq,
                                    spread(float(sign) * 0x1p-30f, float(sign) * 87.33f, 200000)));
  }
  // Between the fast range and the ends.
  EXPECT_WITHIN(0.51, worstError<double>(_qordExp, expq, spread(699.0, 709.782712893384, 20000)));
  // The range runs from normal through subnormal results to the last argument that doesn't give 0.
  EXPECT_WITHIN(0.51,
                worstError<double>(_qordExp, expq, spread(-699.0, -745.1332191019411, 20000)));
  EXPECT_WITHIN(0.62, worstError<float>(_qorsExp, expq, spread(-87.33f, -103.97207f, 20000)));
}

TEST(Exp, ReportsWhatLeavesTheRange) {
  // The smallest results turn on a rounding tie: half of 5e-324 is 0x1p-1075, whose logarithm is
  // about -745.13321910194122. The argument ending in 411 lies just above it and rounds up to
  // 5e-324, the one ending in 412 just below it and gives 0. Infinite arguments have exact limits
  // and report nothing.
  expectResults({_qordExp}, {
                                {0, {1}},
                                {-0.0, {1}},
                                {5e-324, {1}},
                                {1, {2.718281828459045}},
                                {709.782712893384, {0x1.fffffffffff2ap+1023}},
                                {709.7827128933841, {kInf, VecStatusOverflow}},
                                {-708.3964185322641, {0x1.000000000007cp-1022}},
                                {-708.3964185322642, {0x0.ffffffffffe7cp-1022, VecStatusUnderflow}},
                                {-745.1332191019411, {5e-324, VecStatusUnderflow}},
                                {-745.1332191019412, {0, VecStatusUnderflow}},
                                {-1000, {0, VecStatusUnderflow}},
                                {kInf, {kInf}},
                                {-kInf, {0}},
                                {NAN, {NAN}},
                            });

  expectResults({_qorsExp}, {
                                {0, {1}},
                                {88.72283f, {0x1.ffff08p+127f}},
                                {88.72284f, {kInfS, VecStatusOverflow}},
                                {-87.33654f, {0x1.00004cp-126f}},
                                {-104, {0, VecStatusUnderflow}},
                                {-103.97208f, {0x1p-149f, VecStatusUnderflow}},
                                {kInfS, {kInfS}},
                                {-kInfS, {0}},
                                {NAN, {NAN}},
                            });
}

TEST(Exp, EveryLengthAndPlaceGivesTheSameValues) {
  // Ordinary arguments alternate with ones that overflow, underflow, are NaN or have subnormal
  // results, so special elements have ordinary neighbours whose values must not change.
  expectSameAtEveryLength(_qordExp, {1, 710, -2, -1000, 0.5, NAN, 3, -709, 4});
  expectSameAtEveryLength(_qorsExp, {1, 89, -2, -104, 0.5, NAN, 3, -88, 4});
}

TEST(Exp, CallersControlNeitherCountsNorChanges) {
  double x[] = {1.5, -709, 710}, y[3];
  float xs[] = {1.5, -88, 100}, ys[3];
  expectControlKept([&] { _qordExp(3, x, y); });
  expectControlKept([&] { _qorsExp(3, xs, ys); });
  for (const FloatingControl& control : kControls) {
    underControl(control, [&] {
      _qordExp(3, x, y);
      _qorsExp(3, xs, ys);
    });
    EXPECT_EQ(bits(y[0]), bits(4.4816890703380645)) << std::hex << control.mxcsr;
    // The second results are subnormal, so a caller's flush-to-zero setting would show here as 0.
    // The third arguments overflow and take the error path under each control, but their values
    // aren't compared.
    EXPECT_EQ(bits(y[1]), bits(1.216780750623423e-308)) << std::hex << control.mxcsr;
    EXPECT_EQ(bits(ys[1]), bits(0x1.07b71p-127f)) << std::hex << control.mxcsr;
  }
}

}  // namespace
}  // namespace rud
