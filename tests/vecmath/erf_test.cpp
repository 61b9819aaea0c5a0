#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/control.h"
#include "tests/support/flushing.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

constexpr double kInf = kInfinity<double>;
constexpr float kInfS = kInfinity<float>;

TEST(Erf, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.502, worstError<double>(_qordErf, erfq, spread(5e-324, 0x1p-901, 20000)));
  EXPECT_WITHIN(0.6, worstError<double>(_qordErf, erfq, spread(-0x1p-901, -0.03125, 100000)));
  EXPECT_WITHIN(0.6, worstError<double>(_qordErf, erfq, spread(0.03125, 6.5, 200000)));
  EXPECT_WITHIN(0.506, worstError<float>(_qorsErf, erfq, spread(1e-45f, 4.5f, 200000)));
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
    const Flushing mode;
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
  const std::uint64_t nan = 0xFFF4000000001234;
  std::uint64_t result = 0;
  _qordErf(1, reinterpret_cast<const double*>(&nan), reinterpret_cast<double*>(&result));
  EXPECT_EQ(result, nan);
}

TEST(Erfc, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.6, worstError<double>(_qordErfc, erfcq, spread(1e-18, 27.22602844, 300000)));
  EXPECT_WITHIN(0.6, worstError<double>(_qordErfc, erfcq, spread(-1e-18, -6.0, 100000)));
  EXPECT_WITHIN(0.503, worstError<float>(_qorsErfc, erfcq, spread(1e-9f, 10.0541945f, 200000)));
  EXPECT_WITHIN(0.503, worstError<float>(_qorsErfc, erfcq, spread(-1e-9f, -4.0f, 100000)));
  // Small terms of a normal result must not be flushed.
  const Flushing mode;
  EXPECT_WITHIN(0.6,
                worstError<double>(_qordErfc, erfcq, spread(25.5, 0x1.a8b12fc6e4891p+4, 10000)));
}

TEST(Erfc, ReportsOnlyUnderflow) {
  const struct {
    double x;
    Result<double> result;
  } cases[] = {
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
  };
  for (const auto& c : cases) EXPECT_EQ(run(_qordErfc, c.x), c.result) << c.x;

  const struct {
    float x;
    Result<float> result;
  } singleCases[] = {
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
  };
  for (const auto& c : singleCases) EXPECT_EQ(run(_qorsErfc, c.x), c.result) << c.x;

  Reports reports;
  const Flushing mode;
  double x = 27, y;
  float xs = 9.5, ys;
  _qordErfc(1, &x, &y);
  _qorsErfc(1, &xs, &ys);
  EXPECT_EQ(bits(y), 0u);
  EXPECT_EQ(bits(ys), 0u);
  EXPECT_EQ(reports.list.size(), 2u);
}

TEST(Erf, CallersControlNeitherCountsNorChanges) {
  double x[] = {0x1p-1030, 0.7, 26.6}, y[3], z[3];
  float xs[] = {0.7f, 9.5f}, ys[2], zs[2];
  const auto call = [&] {
    _qordErf(3, x, y);
    _qordErfc(3, x, z);
    _qorsErf(2, xs, ys);
    _qorsErfc(2, xs, zs);
  };
  expectControlKept(call);
  for (const FloatingControl& control : kControls) {
    underControl(control, call);
    EXPECT_EQ(bits(y[0]), bits(0x0.0120dd750429bp-1022)) << std::hex << control.mxcsr;
    EXPECT_EQ(y[1], 0.6778011938374184) << std::hex << control.mxcsr;
    EXPECT_LT(ulpError(z[2], erfcq(x[2])), 0.6) << std::hex << control.mxcsr;
    EXPECT_EQ(ys[0], 0.677801186f) << std::hex << control.mxcsr;
    EXPECT_LT(ulpError(zs[1], erfcq(xs[1])), 0.6) << std::hex << control.mxcsr;
  }
}

}  // namespace
}  // namespace rud
