/*
 * Checks the vector expm1 in both precisions: accuracy against the quad expm1q, special values and
 * the overflow edge, equal values at every length, and independence from the caller's
 * floating-point control. Unlike exp it tends to -1 on the negative side, so overflow is the only
 * status expected in the tables.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

TEST(Expm1, StaysWithinItsErrorBounds) {
  // The pieces join end to end on either side of zero, so small magnitudes, where subtracting 1
  // from exp(x) would cancel most digits, get samples of their own.
  const auto x = spread<double>({{-5e-324, -0x1p-10},
                                 {-0x1p-10, -0x1p-5},
                                 {-0x1p-5, -1000},
                                 {5e-324, 0x1p-10},
                                 {0x1p-10, 0x1p-5},
                                 {0x1p-5, 34},
                                 {34, 45},
                                 {45, 709.7}},
                                50000);
  EXPECT_WITHIN(0.52, worstError<double>(_qordExpm1, expm1q, x));
  EXPECT_WITHIN(0.51,
                worstError<double>(_qordExpm1, expm1q, spread(709.7, 709.782712893384, 5000)));
  EXPECT_WITHIN(0.51, worstError<float>(_qorsExpm1, expm1q, spread(1e-45f, 88.72283f, 100000)));
  EXPECT_WITHIN(0.51, worstError<float>(_qorsExpm1, expm1q, spread(-1e-45f, -200.f, 100000)));
}

TEST(Expm1, ReportsOverflowOnly) {
  // At 36.5 the result lies between 0x1p52 and 0x1p53, where doubles are 1 apart, so leaving out
  // the subtraction of 1 would still change the last digit. Zeros keep their sign.
  expectResults({_qordExpm1}, {
                                  {0, {0}},
                                  {-0.0, {-0.0}},
                                  {1, {1.7182818284590453}},
                                  {-1, {-0.6321205588285577}},
                                  {36.5, {7108019154642243}},
                                  {709.782712893384, {0x1.fffffffffff2ap+1023}},
                                  {709.7827128933841, {kInf, VecStatusOverflow}},
                                  {-50, {-1}},
                                  {-1e300, {-1}},
                                  {kInf, {kInf}},
                                  {-kInf, {-1}},
                                  {NAN, {NAN}},
                              });

  expectResults({_qorsExpm1}, {
                                  {0, {0}},
                                  {-0.0f, {-0.0f}},
                                  {88.72283f, {0x1.ffff08p+127f}},
                                  {88.72284f, {kInfS, VecStatusOverflow}},
                                  {-50, {-1}},
                                  {kInfS, {kInfS}},
                                  {-kInfS, {-1}},
                                  {NAN, {NAN}},
                              });
}

TEST(Expm1, EveryLengthAndPlaceGivesTheSameValues) {
  expectSameAtEveryLength(_qordExpm1, {1, 710, -2, 1e-310, 709.78, NAN, -kInf, 4, 1e3});
  expectSameAtEveryLength(_qorsExpm1, {1, 89, -2, 1e-40f, 88, NAN, -kInfS, 4, 100});
}

TEST(Expm1, CallersControlNeitherCountsNorChanges) {
  // For tiny x the result is nearly x itself. 1e-310 and 1e-40f thus have subnormal arguments and
  // results, and a caller's flushing would turn either into 0.
  expectControlWithoutEffect(_qordExpm1, {1.5, 0, -1e-300, 1e-310, 709.782, 710});
  expectControlWithoutEffect(_qorsExpm1, {1.5, 0, -1e-30f, 1e-40f, 88, 100});
}

}  // namespace
}  // namespace rud
