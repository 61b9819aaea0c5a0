/*
 * Tests the inverse trigonometric entries on arrays. Accuracy is measured by sending large sets of
 * arguments through worstError, which compares with 113-bit references, while exact cases go
 * through run(), which gives one element's value and status together. The other tests hold whole
 * arrays against such single results, or watch what a call does to its surroundings. Entries
 * ending in _21 or _11 are held to looser error bounds or checked for their treatment of NaNs and
 * errors. The mode for subnormal numbers outlasts a test, so the one that changes it must set it
 * back.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/control.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

// Arguments of both signs; the ends are among them.
template <class T>
std::vector<T> spreadBothWays(T first, T last, int count) {
  std::vector<T> values = spread(first, last, count);
  // Another seed, so that the negative arguments aren't mirror images of the positive ones. With
  // first = 0 the sign still holds, because spread takes it from the sign bit of -0.0.
  const std::vector<T> negative = spread(-first, -last, count, 2);
  values.insert(values.end(), negative.begin(), negative.end());
  return values;
}

template <class T>
std::vector<T> shuffled(std::vector<T> values) {
  // A fixed seed pairs the same numbers in each run, so a failure can be repeated.
  std::shuffle(values.begin(), values.end(), std::mt19937(3));
  return values;
}

TEST(Arc, StaysWithinItsErrorBounds) {
  // Most of a result's error arises between 1/4 and 1; the rest of the range is for the joints.
  for (const double first : {0.0, 0x1p-40, 0x1p-2}) {
    // The spread is even over bit patterns, so the start decides how dense it is: for each sign,
    // 30000 doubles from 0x1p-40 give 750 to a binade, from 0x1p-2 they give 15000, and from 0
    // only about 29.
    const std::vector<double> x = spreadBothWays(first, 1.0, 30000);
    EXPECT_WITHIN(0.655, worstError<double>(_qordAsin, asinq, x));
    EXPECT_WITHIN(0.655, worstError<double>(_qordAcos, acosq, x));
    const std::vector<float> xs = spreadBothWays(static_cast<float>(first), 1.0f, 30000);
    EXPECT_WITHIN(0.655, worstError<float>(_qorsAsin, asinq, xs));
    EXPECT_WITHIN(0.655, worstError<float>(_qorsAcos, acosq, xs));
    EXPECT_WITHIN(2.5, worstError<float>(_qorsAsin_21, asinq, xs));
    EXPECT_WITHIN(2.5, worstError<float>(_qorsAcos_21, acosq, xs));
  }
  // An arc cosine near 0 keeps its digits.
  EXPECT_WITHIN(0.51, worstError<double>(_qordAcos, acosq, spread(1 - 0x1p-30, 1.0, 10000)));

  EXPECT_WITHIN(0.53, worstError<double>(_qordAtan, atanq, spreadBothWays(0x1p-7, 0x1p7, 30000)));
  EXPECT_WITHIN(0.53, worstError<double>(_qordAtan, atanq, spreadBothWays(0.0, 0x1p1023, 30000)));
  EXPECT_WITHIN(0.6, worstError<float>(_qorsAtan, atanq, spreadBothWays(0x1p-7f, 0x1p7f, 30000)));
  EXPECT_WITHIN(0.6, worstError<float>(_qorsAtan, atanq, spreadBothWays(0.f, 0x1p127f, 30000)));

  // The worst arguments that long searches found.
  EXPECT_WITHIN(0.67, worstError<double>(_qordAsin, asinq, {0.52519979232474978}));
  EXPECT_WITHIN(0.54, worstError<double>(_qordAtan, atanq, {36.911727388527467}));
}

TEST(Arc, AnglesOfPointsStayWithinTheirErrorBounds) {
  const struct {
    double lowest, highest;
  } ranges[] = {{0x1p-4, 0x1p4}, {0x1p-40, 0x1p40}, {0, 0x1.fffffep127}};
  for (const auto& [low, high] : ranges) {
    // Since y is x in another order, the two sizes and signs are unrelated and their quotient can
    // go far beyond the range of either, up to overflow and down to underflow.
    const std::vector<float> x = spreadBothWays<float>(low, high, 30000), y = shuffled(x);
    EXPECT_WITHIN(0.6, worstError<float>(_qorsAtan2, atan2q, y, x));
    EXPECT_WITHIN(2.6, worstError<float>(_qorsAtan2_21, atan2q, y, x));
    // The last range ends at the largest float; for doubles it is stretched to the largest double.
    const double highest = high > 0x1p100 ? 0x1.fffffffffffffp1023 : high;
    const std::vector<double> xd = spreadBothWays(low, highest, 30000), yd = shuffled(xd);
    EXPECT_WITHIN(0.53, worstError<double>(_qordAtan2, atan2q, yd, xd));
  }
  // The worst arguments that long searches found.
  EXPECT_WITHIN(0.61, worstError<float>(_qorsAtan2, atan2q, {0x1.c57a18p-1}, {0x1.aac022p0}));
  EXPECT_WITHIN(
      0.54, worstError<double>(_qordAtan2, atan2q, {0x1.08e2364c7851ep-5}, {0x1.08debabe94de8p0}));
}

// Where subnormal numbers become 0, no intermediate result may be one.
template <class T>
void checkFlushedAngles(void (*entry)(std::int32_t, const T*, const T*, T*), double bound) {
  // The exponents of the smallest and the largest normal numbers: -1022 and 1023 for double, -126
  // and 127 for float.
  constexpr int kLow = std::numeric_limits<T>::min_exponent - 1, kHigh = -kLow + 1;
  std::vector<T> x, y;
  for (int exponent = kLow; exponent <= kHigh; ++exponent) {
    for (const int lead : {kLow, -90, -60, -30, -2, -1, 0, 1, 2, 30, 60, 90, kHigh}) {
      // Both arguments must be normal, or flushing them would change the expected angle. The angle
      // is normal too: with lead = kLow and x positive it is about 1.7 / 1.1 = 1.55 times the
      // smallest normal number. So any loss of digits comes from a step in between.
      if (exponent + lead < kLow || exponent + lead > kHigh) continue;
      for (const double sign : {-1.0, 1.0}) {
        x.push_back(static_cast<T>(std::ldexp(sign * 1.1, exponent)));
        y.push_back(static_cast<T>(std::ldexp(1.7, exponent + lead)));
      }
    }
  }
  EXPECT_WITHIN(bound, worstError<T>(entry, atan2q, y, x));
}

TEST(Arc, FlushedSubnormalNumbersCountAsZeroAndCostNoDigits) {
  // Stays in force through the calls of run() below, as the Reports in each puts back the mode it
  // found.
  rud_qor_kernel_SetMode(VecModeDenormalsFlushed);
  checkFlushedAngles<double>(_qordAtan2, 0.53);
  checkFlushedAngles<float>(_qorsAtan2, 0.6);
  checkFlushedAngles<float>(_qorsAtan2_21, 2.6);
  // Both arguments count as 0, and the angle of (0, 0) is 0; if they were kept it would be a
  // quarter of pi.
  EXPECT_EQ(run(_qordAtan2, 1e-310, 1e-310).value, 0);
  EXPECT_EQ(run(_qorsAtan2, 1e-40f, 1e-40f).value, 0);
  // A flushed number keeps its sign: x becomes -0, which turns the angle to pi.
  EXPECT_EQ(run(_qorsAtan2, 1e-40f, -1e-40f).value, static_cast<float>(M_PI));
  for (const auto entry : {_qorsAsin, _qorsAsin_21, _qorsAtan}) {
    EXPECT_EQ(run(entry, -1e-40f), Result<float>{-0.0f});
    // 1.5 times the smallest normal number is not flushed and must come back unchanged.
    EXPECT_EQ(run(entry, -0x1.8p-126f), Result<float>{-0x1.8p-126f});
  }
  rud_qor_kernel_SetMode(VecModeDenormalsKept);
}

TEST(Arc, ResultsAreOdd) {
  const std::vector<double> x = spread(0x1p-30, 1.0, 1000);
  for (const double y : x) {
    const float s = static_cast<float>(y);
    for (const auto entry : {_qordAsin, _qordAtan}) {
      // Bits are compared, so the results must agree to the last place and not just within the
      // error bound.
      EXPECT_EQ(bits(run(entry, -y).value), bits(-run(entry, y).value)) << y;
    }
    for (const auto entry : {_qorsAsin, _qorsAsin_21, _qorsAtan}) {
      EXPECT_EQ(bits(run(entry, -s).value), bits(-run(entry, s).value)) << s;
    }
    EXPECT_EQ(bits(run(_qordAtan2, -y, -0.3).value), bits(-run(_qordAtan2, y, -0.3).value)) << y;
  }
}

TEST(Arc, SpecialArguments) {
  constexpr int kDomain = VecStatusDomain;
  // Each row holds an argument, then the results of the three entries in the order listed. A
  // result without a status expects none to be reported, so NaN passes through silently, while the
  // first double above 1 is already a domain error for arc sine and arc cosine. The square of
  // 1e-160 is subnormal, yet the argument must come back whole.
  expectResults({_qordAsin, _qordAcos, _qordAtan},
                {
                    {0, {0}, {M_PI_2}, {0}},
                    {-0.0, {-0.0}, {M_PI_2}, {-0.0}},
                    {5e-324, {5e-324}, {M_PI_2}, {5e-324}},
                    {1e-160, {1e-160}, {M_PI_2}, {1e-160}},
                    {1, {M_PI_2}, {0}, {M_PI_4}},
                    {-1, {-M_PI_2}, {M_PI}, {-M_PI_4}},
                    {1.0000000000000002, {NAN, kDomain}, {NAN, kDomain}, {0.7853981633974484}},
                    {1e300, {NAN, kDomain}, {NAN, kDomain}, {M_PI_2}},
                    {kInf, {NAN, kDomain}, {NAN, kDomain}, {M_PI_2}},
                    {-kInf, {NAN, kDomain}, {NAN, kDomain}, {-M_PI_2}},
                    {NAN, {NAN}, {NAN}, {NAN}},
                });

  constexpr float kRight = 1.57079637f, kHalfTurn = 3.14159274f;
  // Both accuracies are held to the same table, so the looser one must be exact at these points
  // too.
  for (const auto& [asin, acos] :
       {std::pair{&_qorsAsin, &_qorsAcos}, {_qorsAsin_21, _qorsAcos_21}}) {
    expectResults({asin, acos, _qorsAtan},
                  {
                      {0, {0}, {kRight}, {0}},
                      {-0.0f, {-0.0f}, {kRight}, {-0.0f}},
                      {1e-45f, {1e-45f}, {kRight}, {1e-45f}},
                      {1e-22f, {1e-22f}, {kRight}, {1e-22f}},
                      {1, {kRight}, {0}, {0.785398185f}},
                      {-1, {-kRight}, {kHalfTurn}, {-0.785398185f}},
                      {1.0000001f, {NAN, kDomain}, {NAN, kDomain}, {0.785398245f}},
                      {kInfS, {NAN, kDomain}, {NAN, kDomain}, {kRight}},
                      {-kInfS, {NAN, kDomain}, {NAN, kDomain}, {-kRight}},
                      {NAN, {NAN}, {NAN}, {NAN}},
                  });
  }
}

TEST(Arc, LowAccuracyKeepsNansAndRaisesTheInvalidFlag) {
  for (const auto entry : {_qorsAsin_21, _qorsAcos_11}) {
    // As patterns: a float on its way through a function's result may lose its signalling.
    const std::uint32_t x[] = {0x7F800001, 0xFFC12345, 0x40000000};
    std::uint32_t y[3];
    // Clears the x87 flags, so that the invalid bit read below was raised by this call.
    asm volatile("fnclex");
    entry(3, reinterpret_cast<const float*>(x), reinterpret_cast<float*>(y));
    std::uint16_t flags;
    asm volatile("fnstsw %0" : "=m"(flags));
    // Ordinary arithmetic would quiet this NaN to 0x7FC00001; here it must come back as it was.
    EXPECT_EQ(y[0], x[0]);
    EXPECT_EQ(y[1], x[1]);
    EXPECT_EQ(y[2], 0xFFC00000);
    EXPECT_TRUE(flags & 1);
  }
}

TEST(Arc, SpecialPoints) {
  const double values[] = {0, -0.0, 1, -1, kInf, -kInf, NAN};
  for (const double y : values) {
    for (const double x : values) {
      // The angles here are zeros, multiples of a quarter of pi, or NaN. Comparing whole results
      // also demands status 0, even at the origin.
      const double angle = std::atan2(y, x);
      const float ys = static_cast<float>(y), xs = static_cast<float>(x);
      EXPECT_EQ(run(_qordAtan2, y, x), Result<double>{angle}) << y << ", " << x;
      EXPECT_EQ(run(_qorsAtan2, ys, xs), Result<float>{static_cast<float>(angle)})
          << y << ", " << x;
      const float low = run(_qorsAtan2_21, ys, xs).value;
      EXPECT_LE(ulpError(low, angle), 1) << y << ", " << x;
      // ulpError can't tell -0 from 0, so the sign is checked apart.
      EXPECT_EQ(std::signbit(low), std::signbit(angle)) << y << ", " << x;
    }
  }
}

struct Function {
  void (*entry)(std::int32_t, const float*, float*);
  const char* name;
};

TEST(Arc, EveryLengthAndPlaceGivesTheSameValuesAndReports) {
  const std::vector<float> x = {0.5, 2, 1, -kInfS, NAN, 0.3, -0.7, 1e-30, -1.5, 0.9, 7};
  for (const auto& [entry, name] :
       {Function{_qorsAsin, "sAsin_HA"}, Function{_qorsAsin_21, "vsAsin"},
        Function{_qorsAcos, "sAcos_HA"}, Function{_qorsAcos_11, "vsAcos"}}) {
    for (std::size_t n = 0; n <= x.size(); ++n) {
      std::vector<float> y(x.begin(), x.begin() + n);  // in place; sanitizers watch the ends
      std::vector<int> outside, reported;
      // Catches the reports of the array call alone: each run() below nests its own Reports, which
      // takes over until it ends.
      Reports reports;
      entry(static_cast<int>(n), y.data(), y.data());
      for (const ErrorContext& report : reports.list) {
        EXPECT_STREQ(report.functionName, name);
        EXPECT_EQ(report.code, VecStatusDomain);
        reported.push_back(report.index);
      }
      for (std::size_t i = 0; i < n; ++i) {
        // NaN fails this comparison and so expects no report. At full length the indices are 1, 3,
        // 8 and 10, and the reports must come in that order, one for each.
        if (std::abs(x[i]) > 1) outside.push_back(static_cast<int>(i));
        EXPECT_EQ(Result<float>{y[i]}, Result<float>{run(entry, x[i]).value}) << i << " of " << n;
      }
      EXPECT_EQ(reported, outside) << name << ", " << n;
    }
  }
  float untouched = 7;
  // INT32_MIN has no positive counterpart, so a length that is negated or counted down would
  // overflow here.
  for (const int n : {0, -1, -4, INT32_MIN}) _qorsAsin(n, x.data(), &untouched);
  EXPECT_EQ(untouched, 7);
}

TEST(Arc, PointsMayBeReplacedByTheirAngles) {
  const std::vector<double> y = {1, -0.0, 3, 1e-310, kInf, -2, 5},
                            x = {2, -1, NAN, 1e-310, -1, 0, -5};
  for (std::size_t n = 0; n <= y.size(); ++n) {
    std::vector<double> overY(y.begin(), y.begin() + n), overX(x.begin(), x.begin() + n);
    // The result replaces first the ordinates, then the abscissas; the other array is the
    // untouched original each time.
    _qordAtan2(static_cast<int>(n), overY.data(), x.data(), overY.data());
    _qordAtan2(static_cast<int>(n), y.data(), overX.data(), overX.data());
    for (std::size_t i = 0; i < n; ++i) {
      const Result<double> angle = run(_qordAtan2, y[i], x[i]);
      EXPECT_EQ(Result<double>{overY[i]}, angle) << i << " of " << n;
      EXPECT_EQ(Result<double>{overX[i]}, angle) << i << " of " << n;
    }
  }
}

TEST(Arc, CallersControlNeitherCountsNorChanges) {
  // The second element is outside the arc sine's domain, so the call also passes through error
  // handling.
  const double x[] = {0.6, -1.5, 5e-324}, one[] = {1, 1, 1};
  double y[3], angles[3];
  const auto call = [&] {
    _qordAsin(3, x, y);
    _qordAtan2(3, x, one, angles);
  };
  expectControlKept(call);
  for (const FloatingControl& control : kControls) {
    underControl(control, call);
    // Exact equality: a result that followed another rounding or precision of the caller would
    // differ in its last digits.
    EXPECT_EQ(y[0], 0.6435011087932844) << std::hex << control.mxcsr;
    // 5e-324 has the bit pattern 1; flushing by the caller's control would make it 0.
    EXPECT_EQ(bits(y[2]), 1u) << std::hex << control.mxcsr;
    EXPECT_EQ(angles[0], 0.5404195002705842) << std::hex << control.mxcsr;
    EXPECT_EQ(bits(angles[2]), 1u) << std::hex << control.mxcsr;
  }
}

}  // namespace
}  // namespace rud
