/*
 * Tests the normal distribution function at three accuracies in each precision. Quad-precision
 * erfc supplies the reference, and tables fix the values at zeros, infinities, NaN and around the
 * last argument whose result is above 0. Beyond that argument the kernels return 0 with an
 * underflow status. With subnormal results flushed by the mode, arguments up to it give 0 without
 * any report.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

constexpr double kLast = -0x1.33e21dc3f3bd7p+5;  // the last argument with a result above 0
constexpr float kLastS = -14.170185f;

// Going through erfc of the negated argument keeps the relative accuracy of small results in the
// left tail, which 1 minus a number close to 1 would lose.
Quad cdfNorm(Quad x) { return erfcq(-x * M_SQRT1_2q) / 2; }

TEST(CdfNorm, StaysWithinItsErrorBounds) {
  // The two sides are measured apart because their bounds differ: on the right the results lie
  // between 0.5 and 1, on the left they shrink down to the subnormal numbers.
  const auto left = spread(-1e-3, kLast, 60000), right = spread(1e-3, 9.0, 40000);
  const auto leftS = spread(-1e-3f, -14.16406f, 40000), rightS = spread(1e-3f, 6.0f, 40000);
  EXPECT_WITHIN(0.55, worstError<double>(_qordCdfNorm, cdfNorm, spread(-1e-18, -8.0, 40000)));
  EXPECT_WITHIN(0.75, worstError<double>(_qordCdfNorm, cdfNorm, left));
  EXPECT_WITHIN(0.51, worstError<double>(_qordCdfNorm, cdfNorm, right));
  EXPECT_WITHIN(0.502, worstError<float>(_qorsCdfNorm, cdfNorm, leftS));
  EXPECT_WITHIN(0.502, worstError<float>(_qorsCdfNorm, cdfNorm, rightS));
  // Low accuracy.
  EXPECT_WITHIN(1.7, worstError<double>(_qordCdfNorm_50, cdfNorm, left));
  EXPECT_WITHIN(1.7, worstError<double>(_qordCdfNorm_50, cdfNorm, right));
  EXPECT_WITHIN(1.7, worstError<float>(_qorsCdfNorm_21, cdfNorm, leftS));
  EXPECT_WITHIN(1.7, worstError<float>(_qorsCdfNorm_21, cdfNorm, rightS));
  // Enhanced performance: relative errors of 5e-10 and 2e-5.
  EXPECT_WITHIN(5e-10 * 0x1p53, worstError<double>(_qordCdfNorm_26, cdfNorm, left));
  // A relative error e is at most e * 2^53 units in the last place, so 5e-10 allows about 4.5
  // million of them.
  EXPECT_WITHIN(5e-10 * 0x1p53, worstError<double>(_qordCdfNorm_26, cdfNorm, right));
  // With 24 bits, 2e-5 comes to about 336 units.
  EXPECT_WITHIN(2e-5 * 0x1p24, worstError<float>(_qorsCdfNorm_11, cdfNorm, leftS));
  EXPECT_WITHIN(2e-5 * 0x1p24, worstError<float>(_qorsCdfNorm_11, cdfNorm, rightS));
}

TEST(CdfNorm, ReportsWhatLiesBelowTheLastResult) {
  // The three accuracies share one table, so each value in it is exact for all of them. The last
  // argument gives the smallest subnormal number without a status, its neighbour further out gives
  // 0 with underflow, and minus infinity gives 0 without one, being an exact limit.
  for (const auto entry : {_qordCdfNorm_50, _qordCdfNorm, _qordCdfNorm_26}) {
    expectResults({entry}, {
                               {0, {0.5}},
                               {-0.0, {0.5}},
                               {1, {0.8413447460685429}},
                               {-1, {0.15865525393145705}},
                               {9, {1}},
                               {1e300, {1}},
                               {kInf, {1}},
                               {-kInf, {0}},
                               {kLast, {5e-324}},
                               {std::nextafter(kLast, -kInf), {0, VecStatusUnderflow}},
                               {-1e300, {0, VecStatusUnderflow}},
                               {NAN, {NAN}},
                           });
  }
  EXPECT_EQ(run(_qordCdfNorm, 1.96).value, 0.9750021048517795);
  // A subnormal result, which needs the mode that keeps them.
  EXPECT_EQ(run(_qordCdfNorm, -38.0).value, 0x0.00000037b23b8p-1022);

  for (const auto entry : {_qorsCdfNorm_21, _qorsCdfNorm, _qorsCdfNorm_11}) {
    expectResults({entry}, {
                               {0, {0.5}},
                               {-0.0f, {0.5}},
                               {-1, {0.158655256f}},
                               {5.5, {1}},
                               {kInfS, {1}},
                               {-kInfS, {0}},
                               {-14.1640625f, {0x1p-149f}},
                               {kLastS, {0x1p-149f}},
                               {std::nextafter(kLastS, -kInfS), {0, VecStatusUnderflow}},
                               {-1e30f, {0, VecStatusUnderflow}},
                               {NAN, {NAN}},
                           });
  }
  // Just before the last result: 0 but for enhanced performance.
  EXPECT_EQ(run(_qorsCdfNorm, -14.167f), Result<float>{0});
  EXPECT_EQ(run(_qorsCdfNorm_11, -14.167f), Result<float>{0x1p-149f});
}

TEST(CdfNorm, ModeFlushesSubnormalResultsInSilence) {
  Reports reports;
  const FlushedDenormals mode;
  for (const auto entry : {_qordCdfNorm_50, _qordCdfNorm, _qordCdfNorm_26}) {
    double x[] = {-38, kLast, -37.5}, y[3];
    entry(3, x, y);
    // Comparing bits demands a positive zero.
    EXPECT_EQ(bits(y[0]), 0u);
    EXPECT_EQ(bits(y[1]), 0u);
    // The result for -37.5 is about 4.6e-308, still above the smallest normal number 2.2e-308, so
    // it has to survive the flushing.
    EXPECT_NEAR(y[2] / 4.605353009581954e-308, 1, 1e-9);
  }
  for (const auto entry : {_qorsCdfNorm_21, _qorsCdfNorm, _qorsCdfNorm_11}) {
    float x[] = {-13.5, kLastS}, y[2];
    entry(2, x, y);
    EXPECT_EQ(bits(y[0]), 0u);
    EXPECT_EQ(bits(y[1]), 0u);
  }
  EXPECT_TRUE(reports.list.empty());

  // A mode that a callback sets counts from the next call on.
  const Reports keeping([](ErrorContext&) { return _qorSetMode(VecModeDenormalsKept), 0; });
  // The first element lies below the last argument, about -38.49, and triggers the callback, which
  // switches to keeping subnormal numbers. The second must still be flushed, as the call goes on
  // with the mode it began with.
  double x[] = {-39, kLast};
  _qordCdfNorm(2, x, x);
  EXPECT_EQ(bits(x[1]), 0u);
}

TEST(CdfNorm, CallersControlNeitherCountsNorChanges) {
  for (const auto entry : {_qordCdfNorm_50, _qordCdfNorm, _qordCdfNorm_26}) {
    // The list reaches the ordinary path, subnormal results and, with -39, the reported underflow.
    expectControlWithoutEffect(entry, {0.3, -1, -38, kLast, -39});
  }
  for (const auto entry : {_qorsCdfNorm_21, _qorsCdfNorm, _qorsCdfNorm_11}) {
    expectControlWithoutEffect(entry, {0.3f, -1, -13.5, kLastS, -15});
  }
}

}  // namespace
}  // namespace rud
