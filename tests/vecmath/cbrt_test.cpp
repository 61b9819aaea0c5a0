/*
 * Tests the cube root, its reciprocal and the power 2/3 in both precisions against quad-precision
 * references, exact cubes and tables of special arguments. The error bounds are measured over
 * normal and subnormal ranges, first with subnormal numbers kept and then with a FlushedDenormals
 * object alive. The reciprocal reports zeros. Of the three, the power 2/3 is the one that flushes
 * subnormal arguments when the mode says so.
 */
#include <gtest/gtest.h>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

constexpr double kMax = 0x1.fffffffffffffp1023;
constexpr float kMaxS = 0x1.fffffep127f;

Quad inverseCbrt(Quad x) { return 1 / cbrtq(x); }
Quad power2o3(Quad x) { return cbrtq(x) * cbrtq(x); }

// Bounds are in units in the last place, where 0.5 is the best that rounding allows. The same
// bounds have to hold for every range passed in.
void expectErrorBounds(const std::vector<double>& x, const std::vector<float>& xs) {
  EXPECT_WITHIN(0.51, worstError<double>(_qordCbrt, cbrtq, x));
  EXPECT_WITHIN(0.51, worstError<double>(_qordInvCbrt, inverseCbrt, x));
  EXPECT_WITHIN(0.515, worstError<double>(_qordPow2o3, power2o3, x));
  EXPECT_WITHIN(0.502, worstError<float>(_qorsCbrt, cbrtq, xs));
  EXPECT_WITHIN(0.502, worstError<float>(_qorsInvCbrt, inverseCbrt, xs));
  EXPECT_WITHIN(0.502, worstError<float>(_qorsPow2o3, power2o3, xs));
}

TEST(Cbrt, StaysWithinItsErrorBounds) {
  // Since cbrt(8x) = 2 cbrt(x), the range from 1 to 8 covers the three remainders of the exponent
  // modulo 3.
  expectErrorBounds(spread(1.0, 8.0, 50000), spread(1.0f, 8.0f, 50000));
  expectErrorBounds(spread(-0x1p-1022, -kMax, 50000), spread(-0x1p-126f, -kMaxS, 50000));
  expectErrorBounds(spread(5e-324, 0x1p-1022, 10000), spread(1e-45f, 0x1p-126f, 10000));
  // From here on the arguments are normal numbers, because the power 2/3 would turn subnormal ones
  // into 0. The results stay normal: 2^-1022 gives about 2^-681.
  const FlushedDenormals flushed;
  expectErrorBounds(spread(0x1p-1022, kMax, 20000), spread(0x1p-126f, kMaxS, 20000));
}

TEST(Cbrt, CubesAreExact) {
  for (int k = 1; k < 4000; ++k) {
    // Exact, as 3999^3 is about 6.4e10, far below 2^53.
    const double cube = double(k) * k * k;
    EXPECT_EQ(run(_qordCbrt, cube), Result<double>{double(k)});
    EXPECT_EQ(run(_qordCbrt, -cube), Result<double>{-double(k)});
    EXPECT_EQ(run(_qordPow2o3, -cube), Result<double>{double(k) * k});
    // In single precision cubes are exact up to here: 255^3 = 16581375 is still below 2^24.
    if (k < 256) {
      EXPECT_EQ(run(_qorsCbrt, float(cube)), Result<float>{float(k)});
      EXPECT_EQ(run(_qorsPow2o3, float(cube)), Result<float>{float(k) * k});
    }
  }
}

TEST(Cbrt, SpecialArguments) {
  // Each row holds an argument and then one result per entry, in the order of the entries. The
  // subnormal arguments have exponents divisible by 3, so that the results are exact: 2^-1074
  // gives 2^-358 and 2^-716.
  expectResults({_qordCbrt, _qordInvCbrt, _qordPow2o3},
                {
                    {0, {0}, {kInf, VecStatusSingularity}, {0}},
                    {-0.0, {-0.0}, {-kInf, VecStatusSingularity}, {-0.0}},
                    {-0x1p-1074, {-0x1p-358}, {-0x1p358}, {0x1p-716}},
                    {kInf, {kInf}, {0}, {kInf}},
                    {-kInf, {-kInf}, {-0.0}, {kInf}},
                    {NAN, {NAN}, {NAN}, {NAN}},
                });

  expectResults({_qorsCbrt, _qorsInvCbrt, _qorsPow2o3},
                {
                    {0, {0}, {kInfS, VecStatusSingularity}, {0}},
                    {-0.0f, {-0.0f}, {-kInfS, VecStatusSingularity}, {0}},
                    {-0x1p-147f, {-0x1p-49f}, {-0x1p49f}, {0x1p-98f}},
                    {kInfS, {kInfS}, {0}, {kInfS}},
                    {-kInfS, {-kInfS}, {-0.0f}, {kInfS}},
                    {NAN, {NAN}, {NAN}, {NAN}},
                });

  // The power 2/3 follows the mode, the roots take subnormal numbers as they are.
  const FlushedDenormals flushed;
  EXPECT_EQ(run(_qordCbrt, 0x1p-1074), Result<double>{0x1p-358});
  EXPECT_EQ(run(_qorsCbrt, 0x1p-147f), Result<float>{0x1p-49f});
  EXPECT_EQ(run(_qorsInvCbrt, 0x1p-147f), Result<float>{0x1p49f});
  // With subnormal numbers kept, the same argument gave 2^-716 above.
  EXPECT_EQ(run(_qordPow2o3, -0x1p-1074), Result<double>{0});
  EXPECT_EQ(run(_qorsPow2o3, -0x1p-147f), Result<float>{0});
}

TEST(Cbrt, InverseReportsZeros) {
  const Reports reports;
  const double x[] = {1, 0, 1};
  const float xs[] = {1, 1, 1, 1, 1, 0};
  double y[3];
  float ys[6];
  _qordInvCbrt(3, x, y);
  _qorsInvCbrt(6, xs, ys);
  // One report for each array, in the order of the calls.
  ASSERT_EQ(reports.list.size(), 2u);
  EXPECT_STREQ(reports.list[0].functionName, "vdInvCbrt");
  EXPECT_EQ(reports.list[0].index, 1);
  EXPECT_STREQ(reports.list[1].functionName, "vsInvCbrt");
  EXPECT_EQ(reports.list[1].index, 5);
}

TEST(Cbrt, CallersControlNeitherCountsNorChanges) {
  // The arguments include a subnormal number, and a zero that the reciprocal reports.
  for (const auto entry : {_qordCbrt, _qordInvCbrt, _qordPow2o3}) {
    expectControlWithoutEffect(entry, {2, 5e-324, -1e300, 0});
  }
  for (const auto entry : {_qorsCbrt, _qorsInvCbrt, _qorsPow2o3}) {
    expectControlWithoutEffect(entry, {2, 1e-45f, -1e30f, 0});
  }
}

}  // namespace
}  // namespace rud
