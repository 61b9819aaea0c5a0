/*
 * Checks the inverses of erf, erfc and the normal distribution function in both precisions. No
 * quad routine for these inverses is called; instead the reference is made from the kernel's own
 * result, which a Newton step on the quad erf or erfc refines, and the distance between the two is
 * the error. Tables of fixed values, which don't depend on that step, cover poles, arguments
 * outside the domain and ordinary points. The remaining tests deal with callbacks that replace
 * results, with subnormal numbers under both modes and with the caller's floating-point control.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

// The z with erf(z) = x and erfc(z) = e = 1 - x, from a close one by a step of Newton's method.
Quad inverse(Quad x, Quad e, Quad z) {
  // Reflection leaves only z >= 0 to the code below: erf is odd and erfc(-z) = 2 - erfc(z). With x
  // = -0.5 and e = 1.5 the inner call gets 0.5 and 0.5.
  if (z < 0) return -inverse(-x, 2 - e, -z);
  // Both differences are the same in exact arithmetic, but each keeps its digits only on its own
  // side. For e = 5e-324 the quad x = 1 - e is exactly 1, so erfq(z) could tell nothing about z,
  // while erfcq(z) - e still can.
  const Quad miss = z < 0.5Q ? x - erfq(z) : erfcq(z) - e;
  // The slope of erf is 2/sqrt(pi) * exp(-z * z), and the miss is divided by it. A step roughly
  // squares the relative error, so a start good to 53 bits ends far beyond the digits of a double.
  return z + miss * expq(z * z) / M_2_SQRTPIq;
}
// For tiny x the subtraction rounds, but then z is below 0.5 and the complement goes unused.
Quad erfInv(Quad x, Quad near) { return inverse(x, 1 - x, near); }
Quad erfcInv(Quad e, Quad near) { return inverse(1 - e, e, near); }
// The distribution function at y is erfc(-y / sqrt(2)) / 2, so p becomes e = 2p and the start is
// scaled the same way. For p = 0.975, e is 1.95, z about -1.386 and the result about 1.96.
Quad cdfNormInv(Quad p, Quad near) { return -M_SQRT2q * erfcInv(2 * p, -near * M_SQRT1_2q); }

// As worstError, for a reference that starts from the result.
template <class T>
Worst<T> largestError(void (*entry)(std::int32_t, const T*, T*), Quad (*exact)(Quad, Quad), T first,
                      T last, int count = 30000) {
  const std::vector<T> x = spread(first, last, count);
  std::vector<T> y(x.size());
  entry(static_cast<std::int32_t>(x.size()), x.data(), y.data());
  Worst<T> worst;
  // The result y[i] doubles as the starting point, so the reference is only as good as one step
  // from there can make it. It suits results that are already close, not grossly wrong ones.
  for (std::size_t i = 0; i < x.size(); ++i) worst.take(ulpError(y[i], exact(x[i], y[i])), x[i]);
  return worst;
}

TEST(ErfInv, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.53, largestError(_qordErfInv, erfInv, 5e-324, 0.0625));
  // 1 - 0x1p-53 is the largest double below 1, and 1 - 0x1p-24f the largest float, so the sweeps
  // end right before the pole.
  EXPECT_WITHIN(0.53, largestError(_qordErfInv, erfInv, -0.0625, -(1 - 0x1p-53)));
  EXPECT_WITHIN(0.504, largestError(_qorsErfInv, erfInv, 1e-45f, 0.0625f));
  EXPECT_WITHIN(0.502, largestError(_qorsErfInv, erfInv, -0.0625f, -(1 - 0x1p-24f)));
  for (const auto entry : {_qorsErfInv_21, _qorsErfInv_11}) {
    EXPECT_WITHIN(2.2, largestError(entry, erfInv, 1e-30f, 0.0625f));
    EXPECT_WITHIN(2.2, largestError(entry, erfInv, 0.0625f, 1 - 0x1p-24f));
  }
  // Close to 1, where few numbers are.
  const auto towardsOne = [](double x) {
    // The reference gets the rounded argument, not the exact 1 - x, so this rounding doesn't count
    // as an error of the kernel.
    double near = 1 - x, y;
    _qordErfInv(1, &near, &y);
    return ulpError(y, erfInv(near, y));
  };
  for (double t = 0x1p-53; t < 0.1; t *= 1.3) EXPECT_LE(towardsOne(t), 0.53) << t;
}

// Below these limits erfinv(x) is x * sqrt(pi) / 2 to more digits than the format holds, which
// leaves a single rounding and hence a bound of barely over 0.5. The less accurate single variants
// have to meet it too, though they are allowed 2.2 elsewhere.
TEST(ErfInv, TinyArgumentsAreRoundedOnce) {
  EXPECT_EQ(run(_qordErfInv, 1.2583959800176574e-264).value, 1.1152244003731587e-264);
  EXPECT_WITHIN(0.5001, largestError(_qordErfInv, erfInv, 5e-324, 0x1.ffp-54));
  for (const auto entry : {_qorsErfInv, _qorsErfInv_21, _qorsErfInv_11}) {
    EXPECT_EQ(bits(run(entry, 1e-10f).value), 0x2EC2E224u);
    EXPECT_WITHIN(0.5001, largestError(entry, erfInv, 1e-45f, 0x1.ffp-25f));
  }
}

TEST(ErfcInv, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.53, largestError(_qordErfcInv, erfcInv, 5e-324, 0.01));
  EXPECT_WITHIN(0.53, largestError(_qordErfcInv, erfcInv, 0.01, 2 - 0x1p-52));
  EXPECT_WITHIN(0.502, largestError(_qorsErfcInv, erfcInv, 1e-45f, 0.01f));
  EXPECT_WITHIN(0.502, largestError(_qorsErfcInv, erfcInv, 0.01f, 2 - 0x1p-23f));
}

TEST(CdfNormInv, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.53, largestError(_qordCdfNormInv, cdfNormInv, 5e-324, 0.01));
  EXPECT_WITHIN(0.53, largestError(_qordCdfNormInv, cdfNormInv, 0.01, 1 - 0x1p-53));
  EXPECT_WITHIN(0.502, largestError(_qorsCdfNormInv, cdfNormInv, 1e-45f, 0.01f));
  EXPECT_WITHIN(0.502, largestError(_qorsCdfNormInv, cdfNormInv, 0.01f, 1 - 0x1p-24f));
}

// Each row carries its own entry point, so one table can mix the three inverses.
template <class T>
struct Case {
  void (*entry)(std::int32_t, const T*, T*);
  T x;
  Result<T> result;
};

TEST(ErfInv, ReportsPolesAndWhatLiesBeyond) {
  // Poles report a singularity and the next number outside the domain a domain error. A NaN
  // argument passes through without a status, unlike the NaN that a domain error yields.
  const Case<double> cases[] = {
      {_qordErfInv, 0, {0}},
      {_qordErfInv, -0.0, {-0.0}},
      {_qordErfInv, 0.5, {0.4769362762044699}},
      {_qordErfInv, 1 - 0x1p-53, {5.8635847487551676}},
      {_qordErfInv, 1, {kInf, VecStatusSingularity}},
      {_qordErfInv, -1, {-kInf, VecStatusSingularity}},
      {_qordErfInv, 1 + 0x1p-52, {NAN, VecStatusDomain}},
      {_qordErfInv, -kInf, {NAN, VecStatusDomain}},
      {_qordErfInv, NAN, {NAN}},

      {_qordErfcInv, 0, {kInf, VecStatusSingularity}},
      {_qordErfcInv, -0.0, {kInf, VecStatusSingularity}},
      {_qordErfcInv, 5e-324, {27.213293210812949}},
      {_qordErfcInv, 1, {-0.0}},
      {_qordErfcInv, 2, {-kInf, VecStatusSingularity}},
      {_qordErfcInv, -5e-324, {NAN, VecStatusDomain}},
      {_qordErfcInv, 2 + 0x1p-51, {NAN, VecStatusDomain}},
      {_qordErfcInv, kInf, {NAN, VecStatusDomain}},
      {_qordErfcInv, NAN, {NAN}},

      {_qordCdfNormInv, 0, {-kInf, VecStatusSingularity}},
      {_qordCdfNormInv, 5e-324, {-38.467405617144344}},
      {_qordCdfNormInv, 0.5, {0}},
      {_qordCdfNormInv, 0.975, {1.9599639845400538}},
      {_qordCdfNormInv, 1, {kInf, VecStatusSingularity}},
      {_qordCdfNormInv, 1 + 0x1p-52, {NAN, VecStatusDomain}},
      {_qordCdfNormInv, -5e-324, {NAN, VecStatusDomain}},
      {_qordCdfNormInv, -kInf, {NAN, VecStatusDomain}},
      {_qordCdfNormInv, NAN, {NAN}},
  };
  for (const auto& c : cases) EXPECT_EQ(run(c.entry, c.x), c.result) << c.x;

  const Case<float> singleCases[] = {
      {_qorsErfInv, -0.0f, {-0.0f}},
      {_qorsErfInv, 1, {kInfS, VecStatusSingularity}},
      {_qorsErfInv, 1 + 0x1p-23f, {NAN, VecStatusDomain}},
      {_qorsErfInv, NAN, {NAN}},
      {_qorsErfInv_21, -0.0f, {-0.0f}},
      {_qorsErfInv_21, -1, {-kInfS, VecStatusSingularity}},
      {_qorsErfInv_21, kInfS, {NAN, VecStatusDomain}},
      {_qorsErfInv_21, NAN, {NAN}},

      {_qorsErfcInv, 0, {kInfS, VecStatusSingularity}},
      {_qorsErfcInv, 0x1p-149f, {10.0198345f}},
      {_qorsErfcInv, 1, {0}},
      {_qorsErfcInv, 2, {-kInfS, VecStatusSingularity}},
      {_qorsErfcInv, -0x1p-149f, {NAN, VecStatusDomain}},
      {_qorsErfcInv, NAN, {NAN}},

      {_qorsCdfNormInv, -0.0f, {-kInfS, VecStatusSingularity}},
      {_qorsCdfNormInv, 0x1p-149f, {-14.1214266f}},
      {_qorsCdfNormInv, 0.5, {0}},
      {_qorsCdfNormInv, 1, {kInfS, VecStatusSingularity}},
      {_qorsCdfNormInv, 2, {NAN, VecStatusDomain}},
      {_qorsCdfNormInv, NAN, {NAN}},
  };
  for (const auto& c : singleCases) EXPECT_EQ(run(c.entry, c.x), c.result) << c.x;
}

// The way random variates are made: in place, a callback cutting the poles by the stored sign.
TEST(ErfInv, CallbackCutsPolesInPlace) {
  Reports reports([](ErrorContext& context) {
    // The replacement takes its sign from the argument in the report, so the pole at -1 becomes
    // -8. Zeros are no poles and stay as they are.
    context.res1 = std::copysign(8, context.arg1);
    return 0;
  });
  std::vector<double> x = {0.5, 1, -0.5, 0, -1};
  _qordErfInv(5, x.data(), x.data());
  EXPECT_EQ(x, std::vector({0.4769362762044699, 8.0, -0.4769362762044699, 0.0, -8.0}));
  for (const auto entry : {_qorsErfInv_21, _qorsErfInv}) {
    std::vector<float> xs = {0, 1, 0, -1, 1, 0};
    entry(6, xs.data(), xs.data());
    EXPECT_EQ(xs, std::vector({0.0f, 8.0f, 0.0f, -8.0f, 8.0f, 0.0f}));
  }
  std::vector<int> places;
  for (const ErrorContext& report : reports.list) places.push_back(report.index);
  // Indices count from the start of each call: 1 and 4 come from the double call, then 1, 3 and 4
  // from each of the two single ones.
  EXPECT_EQ(places, std::vector({1, 4, 1, 3, 4, 1, 3, 4}));
}

// What a subnormal number is worth: the mode decides for erfinv and the single erfcinv, nobody for
// the others, whatever control the caller runs under.
TEST(ErfInv, SubnormalArgumentsAndResults) {
  // The result for tiny is 0.886 units of the last place and rounds to one unit. The normal
  // argument small has a subnormal result, which is expected whole in both modes: flushing applies
  // to arguments here, not to results.
  const double tiny = 5e-324, small = 0x1p-1022;
  const float tinyS = 0x1p-149f;
  double a, b, c, d;
  float e, f, g;
  const auto call = [&] {
    _qordErfInv(1, &tiny, &a);
    _qordErfInv(1, &small, &b);
    _qordErfcInv(1, &tiny, &c);
    _qordCdfNormInv(1, &tiny, &d);
    _qorsErfInv(1, &tinyS, &e);
    _qorsErfcInv(1, &tinyS, &f);
    _qorsCdfNormInv(1, &tinyS, &g);
  };
  const auto check = [&](bool flush) {
    Reports reports;
    for (const FloatingControl& control : {kControls[0], kControls[1]}) {
      underControl(control, call);
      EXPECT_EQ(bits(a), flush ? 0u : 1u);
      EXPECT_EQ(bits(b), bits(0x0.e2dfc48da77b5p-1022));
      EXPECT_EQ(c, 27.213293210812949);
      EXPECT_EQ(d, -38.467405617144344);
      EXPECT_EQ(bits(e), flush ? 0u : 1u);
      EXPECT_EQ(f, flush ? kInfS : 10.0198345f);
      EXPECT_EQ(g, -14.1214266f);
    }
    // Flushed to 0, the argument of the single erfcinv lands on its pole. That gives one report
    // under each of the two controls.
    EXPECT_EQ(reports.list.size(), flush ? 2u : 0u);
  };
  check(false);
  const FlushedDenormals mode;
  check(true);
}

TEST(ErfInv, CallersControlNeitherCountsNorChanges) {
  const std::vector<double> x = {0.3, -0.9, 1e-320, 1 - 0x1p-53, 1};
  expectControlWithoutEffect(_qordErfInv, x);
  const std::vector<float> xs = {0.3f, -0.9f, 1e-42f, 1};
  expectControlWithoutEffect(_qorsErfInv, xs);
  expectControlWithoutEffect(_qorsErfInv_21, xs);
  expectControlWithoutEffect(_qorsErfcInv, xs);

  // These follow the caller's rounding.
  double y[5];
  float ys[4];
  // Only the control itself is compared, since the values may differ with the rounding direction.
  // -0.9 lies outside both domains, so the error path is taken as well.
  expectControlKept([&] { _qordErfcInv(5, x.data(), y); });
  expectControlKept([&] { _qordCdfNormInv(5, x.data(), y); });
  expectControlKept([&] { _qorsCdfNormInv(4, xs.data(), ys); });
}

}  // namespace
}  // namespace rud
