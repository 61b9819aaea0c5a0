/*
 * Checks asinh, acosh and atanh, double and single, against the quad library, with extra arguments
 * where they are hardest: near zero and near 1. Tables fix results and statuses on both sides of
 * the domain limits, and one test fixes the bits of the NaNs. Array lengths, the floating-point
 * control and flushed denormals must not change a result, with a single exception noted at the
 * end.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

// The smallest denormal and the largest finite number of each type.
constexpr double kTiny = 5e-324, kBig = 0x1.fffffffffffffp1023;
constexpr float kTinyS = 1e-45f, kBigS = 0x1.fffffep127f;

TEST(InverseHyperbolic, StaysWithinItsErrorBounds) {
  // Starting at three sizes and ending at 1 or at the largest double puts more arguments where
  // asinh(x) leaves x.
  for (const double first : {kTiny, 0x1p-30, 0x1p-9}) {
    for (const double last : {1.0, kBig}) {
      EXPECT_WITHIN(0.51, worstError<double>(_qordAsinh, asinhq, spread(first, last, 20000)));
    }
    // The last double below 1, where atanh is still finite; at 1 it has a pole.
    EXPECT_WITHIN(0.51, worstError<double>(_qordAtanh, atanhq, spread(first, 1 - 0x1p-53, 20000)));
  }
  std::vector<double> x = spread(1.0, kBig, 20000);
  // Near 1 acosh is about the square root of 2(x - 1), so it changes quickly there. Spreading the
  // distance from 1, beginning with the very next double, fills that region.
  for (const double more : spread(0x1p-52, 4.0, 20000)) x.push_back(1 + more);
  EXPECT_WITHIN(0.51, worstError<double>(_qordAcosh, acoshq, x));

  for (const float first : {kTinyS, 0x1p-12f}) {
    EXPECT_WITHIN(0.52, worstError<float>(_qorsAsinh, asinhq, spread(first, kBigS, 50000)));
    EXPECT_WITHIN(0.52, worstError<float>(_qorsAtanh, atanhq, spread(first, 1 - 0x1p-24f, 50000)));
  }
  // The short range up to 1.1 does the same for singles, with 50000 arguments close to 1.
  for (const float last : {1.1f, kBigS}) {
    EXPECT_WITHIN(0.51, worstError<float>(_qorsAcosh, acoshq, spread(1.f, last, 50000)));
  }
}

TEST(InverseHyperbolic, ResultsAreOdd) {
  for (const double x : spread(0x1p-40, 1.0, 1000)) {
    const auto s = static_cast<float>(x);
    // Acosh has no values for negative arguments and so cannot take part.
    for (const auto entry : {_qordAsinh, _qordAtanh}) {
      EXPECT_EQ(run(entry, -x).value, -run(entry, x).value) << x;
    }
    for (const auto entry : {_qorsAsinh, _qorsAtanh}) {
      EXPECT_EQ(run(entry, -s).value, -run(entry, s).value) << s;
    }
  }
}

TEST(InverseHyperbolic, ReportsWhatLiesOutsideTheDomain) {
  constexpr int kDomain = VecStatusDomain, kPole = VecStatusSingularity;
  // The doubles next to 1 on either side. The gap below is half the gap above.
  const double above = 1 + 0x1p-52, below = 1 - 0x1p-53;
  // The columns are asinh, acosh and atanh. Acosh needs at least 1, and atanh has poles at 1 and
  // -1 and a domain error beyond them. For above, acosh is the square root of 2 * 2^-52, or
  // 2.1e-08; for below, atanh is 27 * ln 2, or 18.71. Asinh of the largest double is only 710.48,
  // so overflow does not occur.
  expectResults({_qordAsinh, _qordAcosh, _qordAtanh},
                {
                    {0, {0}, {NAN, kDomain}, {0}},
                    {-0.0, {-0.0}, {NAN, kDomain}, {-0.0}},
                    {-kTiny, {-kTiny}, {NAN, kDomain}, {-kTiny}},
                    {below, {0.88137358701954294}, {NAN, kDomain}, {18.714973875118524}},
                    {1, {0.88137358701954305}, {0}, {kInf, kPole}},
                    {-1, {-0.88137358701954305}, {NAN, kDomain}, {-kInf, kPole}},
                    {above, {0.88137358701954316}, {2.1073424255447015e-08}, {NAN, kDomain}},
                    {kBig, {710.47586007394398}, {710.47586007394398}, {NAN, kDomain}},
                    {kInf, {kInf}, {kInf}, {NAN, kDomain}},
                    {-kInf, {-kInf}, {NAN, kDomain}, {NAN, kDomain}},
                    {NAN, {NAN}, {NAN}, {NAN}},
                    {-NAN, {NAN}, {NAN}, {NAN}},
                });

  // The same limits with the spacing of floats: acosh just above 1 is the square root of 2 *
  // 2^-23, exactly 2^-11 = 0.00048828125, and atanh just below 1 is 12.5 * ln 2, or 8.66.
  expectResults({_qorsAsinh, _qorsAcosh, _qorsAtanh},
                {
                    {0, {0}, {NAN, kDomain}, {0}},
                    {-0.0f, {-0.0f}, {NAN, kDomain}, {-0.0f}},
                    {-kTinyS, {-kTinyS}, {NAN, kDomain}, {-kTinyS}},
                    {1 - 0x1p-24f, {0.88137354f}, {NAN, kDomain}, {8.6643398f}},
                    {1, {0.88137358f}, {0}, {kInfS, kPole}},
                    {-1, {-0.88137358f}, {NAN, kDomain}, {-kInfS, kPole}},
                    {1 + 0x1p-23f, {0.88137367f}, {0.00048828125f}, {NAN, kDomain}},
                    {kBigS, {89.4159851f}, {89.4159851f}, {NAN, kDomain}},
                    {kInfS, {kInfS}, {kInfS}, {NAN, kDomain}},
                    {-kInfS, {-kInfS}, {NAN, kDomain}, {NAN, kDomain}},
                    {NAN, {NAN}, {NAN}, {NAN}},
                    {-NAN, {NAN}, {NAN}, {NAN}},
                });
}

TEST(InverseHyperbolic, ReportsNameTheFunction) {
  // Minus 2 lies outside both domains. Asinh takes any number and has no error to report.
  expectReportedAs("vdAcosh", _qordAcosh, -2);
  expectReportedAs("vdAtanh", _qordAtanh, -2);
  expectReportedAs("vsAcosh", _qorsAcosh, -2);
  expectReportedAs("vsAtanh", _qorsAtanh, -2);
}

TEST(InverseHyperbolic, NansHaveTheirPatterns) {
  // One argument outside the domain and one negative NaN, to compare the NaN that is made with the
  // one that is passed in.
  const double x[] = {-2, -NAN};
  const float xs[] = {-2, -NAN};
  double y[2];
  float ys[2];
  _qordAcosh(2, x, y);
  // In double both arguments end in the same pattern, and acosh and atanh differ in its sign bit.
  EXPECT_EQ(bits(y[0]), 0x7FFFFFFFFFFFFFFF);
  EXPECT_EQ(bits(y[1]), 0x7FFFFFFFFFFFFFFF);
  _qordAtanh(2, x, y);
  EXPECT_EQ(bits(y[0]), 0xFFFFFFFFFFFFFFFF);
  EXPECT_EQ(bits(y[1]), 0xFFFFFFFFFFFFFFFF);
  _qorsAcosh(2, xs, ys);
  // In single the two can be told apart: the NaN argument comes out as 0xFFC00000, while a domain
  // error has a pattern of its own in each function.
  EXPECT_EQ(bits(ys[0]), 0x7FFFFFFFu);
  EXPECT_EQ(bits(ys[1]), 0xFFC00000u);
  _qorsAtanh(2, xs, ys);
  EXPECT_EQ(bits(ys[0]), 0xFFC00001u);
  EXPECT_EQ(bits(ys[1]), 0xFFC00000u);
}

TEST(InverseHyperbolic, EveryLengthAndPlaceGivesTheSameValues) {
  for (const auto entry : {_qordAsinh, _qordAcosh, _qordAtanh}) {
    // One list serves all three functions, because an argument that is fine for one is an error
    // for another: 5 for atanh, 0.5 for acosh. Good elements therefore stand next to reported
    // ones.
    expectSameAtEveryLength(entry, {5, 0.5, 1, 1e300, -1, NAN, kInf, 1e-310, -0.3});
  }
  for (const auto entry : {_qorsAsinh, _qorsAcosh, _qorsAtanh}) {
    expectSameAtEveryLength(entry, {5, 0.5, 1, 1e30f, -1, NAN, kInfS, 1e-40f, -0.3f});
  }
}

TEST(InverseHyperbolic, NeitherControlNorModeCounts) {
  // Denormals and very large numbers are included because a changed control would affect them
  // first.
  const std::vector<double> x = {1.5, 0.5, -1e-300, 1e-310, 1e300, 1};
  const std::vector<float> xs = {1.5, 0.5, -1e-30f, 1e-40f, 1e30f, 1};
  for (const auto entry : {_qordAsinh, _qordAcosh, _qordAtanh}) {
    expectControlWithoutEffect(entry, x);
  }
  for (const auto entry : {_qorsAsinh, _qorsAcosh, _qorsAtanh}) {
    expectControlWithoutEffect(entry, xs);
  }

  const FlushedDenormals flushed;
  // For arguments this small both functions return the argument itself, so any flushing would show
  // as zero.
  EXPECT_EQ(run(_qordAsinh, 1e-310), Result<double>{1e-310});
  EXPECT_EQ(run(_qordAtanh, 1e-310), Result<double>{1e-310});
  EXPECT_EQ(run(_qorsAtanh, -1e-40f), Result<float>{-1e-40f});
  EXPECT_EQ(run(_qorsAsinh, -1e-40f), Result<float>{-0.0f});  // the only one that follows the mode
}

}  // namespace
}  // namespace rud
