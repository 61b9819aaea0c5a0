/*
 * Checks the vector erf and erfc kernels in both precisions against quad references and tables of
 * expected results. The sweeps bound the worst error over stretches of arguments, while the tables
 * fix special values, the edges of the range and the status that goes with each. Flushing of
 * subnormals is a mode shared by all calls: a FlushedDenormals object turns it on, so the place of
 * its declaration decides which checks run under it.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

// In double each magnitude is sampled under one sign only, which relies on erf being odd. From 6
// on the result is 1, as the next table shows.
TEST(Erf, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.502, worstError<double>(_qordErf, erfq, spread(5e-324, 0x1p-901, 20000)));
  EXPECT_WITHIN(0.6, worstError<double>(_qordErf, erfq, spread(-0x1p-901, -0.03125, 50000)));
  EXPECT_WITHIN(0.6, worstError<double>(_qordErf, erfq, spread(0.03125, 6.5, 100000)));
  EXPECT_WITHIN(0.506, worstError<float>(_qorsErf, erfq, spread(1e-45f, 4.5f, 50000)));
}

TEST(Erf, AnswersEveryArgumentWithoutReports) {
  const struct {
    double x, result;
  } cases[] = {
      {0, 0},     {-0.0, -0.0}, {5e-324, 5e-324}, {-0x1p-1030, -0x0.0120dd750429bp-1022},
      {6, 1},     {-1e300, -1}, {kInf, 1},        {-kInf, -1},
      {NAN, NAN},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(_qordErf, c.x), Result<double>{c.result}) << c.x;
    // The same result is expected with flushing on, so even 5e-324 has to come back whole.
    const FlushedDenormals mode;
    EXPECT_EQ(run(_qordErf, c.x), Result<double>{c.result}) << c.x << ", flushing";
  }

  const struct {
    float x, result;
  } singleCases[] = {
      {0, 0},     {-0.0f, -0.0f},  {3.9999998f, 1}, {4, 1},
      {1e30f, 1}, {-kInfS, -1.0f}, {NAN, NAN},      {1e-45f, 1e-45f},
  };
  for (const auto& c : singleCases) EXPECT_EQ(run(_qorsErf, c.x), Result<float>{c.result}) << c.x;
}

TEST(Erf, SignallingNanComesBackAsItIs) {
  // Kept as an integer and passed through a pointer cast, since loading a signalling NaN as a
  // double could quiet it before the kernel sees it.
  const std::uint64_t nan = 0xFFF4000000001234;
  std::uint64_t result = 0;
  _qordErf(1, reinterpret_cast<const double*>(&nan), reinterpret_cast<double*>(&result));
  EXPECT_EQ(result, nan);
}

TEST(Erfc, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.6, worstError<double>(_qordErfc, erfcq, spread(1e-6, 27.22602844, 100000)));
  EXPECT_WITHIN(0.6, worstError<double>(_qordErfc, erfcq, spread(-1e-6, -6.0, 40000)));
  EXPECT_WITHIN(0.503, worstError<float>(_qorsErfc, erfcq, spread(1e-4f, 10.0541945f, 50000)));
  EXPECT_WITHIN(0.503, worstError<float>(_qorsErfc, erfcq, spread(-1e-4f, -4.0f, 40000)));
  // Small terms of a normal result must not be flushed.
  const FlushedDenormals mode;
  // The upper end is the last argument with a normal result, 0x1.0000000000332p-1022 in the table
  // below, so no result here may be flushed.
  EXPECT_WITHIN(0.6,
                worstError<double>(_qordErfc, erfcq, spread(25.5, 0x1.a8b12fc6e4891p+4, 10000)));
}

// Neighbouring arguments enclose each edge: 0x1.a8b12fc6e4891p+4 gives a normal result and no
// status, the next double a subnormal one with underflow. 1e300 underflows to 0, but at infinity 0
// is exact and nothing is reported.
TEST(Erfc, ReportsOnlyUnderflow) {
  expectResults({_qordErfc},
                {
                    {0, {1}},
                    {-0.0, {1}},
                    {1e-20, {1}},
                    {5e-324, {1}},
                    {-1e-20, {1}},
                    {0x1.a8b12fc6e4891p+4, {0x1.0000000000332p-1022}},
                    {0x1.a8b12fc6e4892p+4, {0x0.fffffffffffe0p-1022, VecStatusUnderflow}},
                    {27, {0x0.0000000019e0fp-1022, VecStatusUnderflow}},
                    {0x1.b39dcfffffff0p+4, {0, VecStatusUnderflow}},
                    {0x1.b39ddp+4, {0, VecStatusUnderflow}},
                    {1e300, {0, VecStatusUnderflow}},
                    {-30, {2}},
                    {-1e300, {2}},
                    {kInf, {0}},
                    {-kInf, {2}},
                    {NAN, {NAN}},
                });

  expectResults({_qorsErfc}, {
                                 {0, {1}},
                                 {0x1p-28f, {1}},
                                 {9.1945486f, {0x1.000106p-126f}},
                                 {9.1945496f, {0x1.ffffbcp-127f, VecStatusUnderflow}},
                                 {10.054194f, {0x1p-149f, VecStatusUnderflow}},
                                 {10.054195f, {0, VecStatusUnderflow}},
                                 {1e30f, {0, VecStatusUnderflow}},
                                 {-3.8325067f, {2}},
                                 {-1e30f, {2}},
                                 {kInfS, {0}},
                                 {-kInfS, {2}},
                                 {NAN, {NAN}},
                             });

  Reports reports;
  const FlushedDenormals mode;
  // Both arguments have subnormal results when these are kept. Flushed, they become +0 and are
  // still reported, once per call.
  double x = 27, y;
  float xs = 9.5, ys;
  _qordErfc(1, &x, &y);
  _qorsErfc(1, &xs, &ys);
  EXPECT_EQ(bits(y), 0u);
  EXPECT_EQ(bits(ys), 0u);
  EXPECT_EQ(reports.list.size(), 2u);

  // A mode that a callback sets counts from the next call on.
  const Reports keeping([](ErrorContext&) { return _qorSetMode(VecModeDenormalsKept), 0; });
  // The report for the first 27 switches the mode in the middle of the call. Had the second
  // element taken up the new mode, it would be 0x0.0000000019e0fp-1022 instead of 0.
  double two[] = {27, 27};
  _qordErfc(2, two, two);
  EXPECT_EQ(bits(two[1]), 0u);
}

TEST(Erf, CallersControlNeitherCountsNorChanges) {
  // For erfc, 26.6 and 27 have subnormal results, which a caller's own flushing would turn into 0.
  const std::vector<double> x = {0x1p-1030, -0.7, 3.3, 26.6, 27, -9};
  expectControlWithoutEffect(_qordErf, x);
  expectControlWithoutEffect(_qordErfc, x);
  const std::vector<float> xs = {0x1p-140f, -0.7f, 3.3f, 9.5f, 10, -5};
  expectControlWithoutEffect(_qorsErf, xs);
  expectControlWithoutEffect(_qorsErfc, xs);
}

}  // namespace
}  // namespace rud
