/*
 * Checks the vector natural and decimal logarithms and log1p, in double and single precision.
 * Accuracy is measured by running an entry over spread arguments and comparing with a
 * quad-precision function. Zeros, negatives, infinities and NaNs go through tables that give both
 * the value and the status expected. The remaining tests cover array length and placement, a
 * callback that replaces results, and the caller's floating-point control.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

TEST(Log, StaysWithinItsErrorBounds) {
  const struct {
    const char* name;
    void (*entry)(std::int32_t, const double*, double*);
    void (*single)(std::int32_t, const float*, float*);
    Quad (*exact)(Quad);
  } functions[] = {{"ln", _qordLn, _qorsLn, logq}, {"log10", _qordLog10, _qorsLog10, log10q}};
  for (const auto& f : functions) {
    SCOPED_TRACE(f.name);
    // The ranges cover subnormals, all normal numbers and both sides of 1, where the logarithm
    // passes through zero and relative error is hardest to keep small. They stop at 1 - 2^-53 and
    // start again at 1 + 2^-52, the doubles next to 1, so 1 itself is left to the exact tests.
    const auto x = spread<double>({{5e-324, 0x1p-1022},
                                   {0x1p-1022, 0x1.fffffffffffffp1023},
                                   {0.5, 0.99},
                                   {0.99, 1 - 0x1p-53},
                                   {1 + 0x1p-52, 1.02},
                                   {1.02, 2}},
                                  50000);
    EXPECT_WITHIN(0.59, worstError<double>(f.entry, f.exact, x));
    EXPECT_WITHIN(0.55, worstError<float>(f.single, f.exact, spread(1e-45f, 3.4e38f, 50000)));
    EXPECT_WITHIN(0.55, worstError<float>(f.single, f.exact, spread(0.98f, 1.02f, 100000)));
  }
}

TEST(Log, PowersOfTenGiveIntegers) {
  // 10^22 is the last power of ten a double holds exactly, since 5^22 is below 2^53 and 5^23 is
  // not. For float the last is 10^10, since 5^10 = 9765625 is below 2^24. Beyond these the
  // argument itself would be rounded and an integer result would prove nothing.
  for (int k = 0; k <= 22; ++k) EXPECT_EQ(run(_qordLog10, std::pow(10, k)), Result<double>{1. * k});
  for (int k = 0; k <= 10; ++k) EXPECT_EQ(run(_qorsLog10, std::pow(10, k)), Result<float>{1.f * k});
}

// One expected result serves both logarithms, because they agree at 1, at the zeros and wherever
// the answer is infinite or NaN.
TEST(Log, ReportsWhatHasNoLogarithm) {
  const struct {
    double x;
    Result<double> ln;
  } cases[] = {
      {1, {0}},
      {0, {-kInf, VecStatusSingularity}},
      {-0.0, {-kInf, VecStatusSingularity}},
      {-5e-324, {NAN, VecStatusDomain}},
      {-1, {NAN, VecStatusDomain}},
      {-kInf, {NAN, VecStatusDomain}},
      {kInf, {kInf}},
      {NAN, {NAN}},
      {-NAN, {NAN}},
  };
  for (const auto& c : cases) {
    // Cast to float, -5e-324 would become -0 and give a singularity instead of a domain error, so
    // the smallest negative float takes its place.
    const auto x = static_cast<float>(c.x == -5e-324 ? -1e-45 : c.x);
    const Result<float> single = {static_cast<float>(c.ln.value), c.ln.status};
    EXPECT_EQ(run(_qordLn, c.x), c.ln) << c.x;
    EXPECT_EQ(run(_qordLog10, c.x), c.ln) << c.x;
    EXPECT_EQ(run(_qorsLn, x), single) << x;
    EXPECT_EQ(run(_qorsLog10, x), single) << x;
  }
  // The smallest subnormals are 2^-1074 and 2^-149. The first gives -1074 * ln 2, about -744.44,
  // which shows that the argument was not taken for zero.
  EXPECT_EQ(run(_qordLn, 5e-324), Result<double>{-744.44007192138122});
  EXPECT_EQ(run(_qorsLn, 1e-45f), Result<float>{-103.27893f});
}

TEST(Log, EveryLengthAndPlaceGivesTheSameValues) {
  for (const auto entry : {_qordLn, _qordLog10}) {
    expectSameAtEveryLength(entry, {4, -1, 0, 0.999, 1e-310, kInf, 1, NAN, 1e300});
  }
  for (const auto entry : {_qorsLn, _qorsLog10}) {
    expectSameAtEveryLength(entry, {4, -1, 0, 0.999f, 1e-40f, kInfS, 1, NAN, 1e30f});
  }
}

TEST(Log, ACallbacksValueReplacesTheResult) {
  const double x[] = {1, -1, 0};
  double y[3];
  // ln 1 raises no report, so y[0] keeps its 0. The elements at index 1 and 2 fail, and the
  // callback's index + 0.5 must arrive in y as 1.5 and 2.5.
  Reports reports([](ErrorContext& context) {
    context.res1 = context.index + 0.5;
    return 0;
  });
  _qordLn(3, x, y);
  EXPECT_EQ(y[0], 0);
  EXPECT_EQ(y[1], 1.5);
  EXPECT_EQ(y[2], 2.5);
  EXPECT_STREQ(reports.list[0].functionName, "vdLn");
}

TEST(Log, CallersControlNeitherCountsNorChanges) {
  for (const auto entry : {_qordLn, _qordLog10}) {
    expectControlWithoutEffect(entry, {3, 1, 1e-310, 0, -1});
  }
  for (const auto entry : {_qorsLn, _qorsLog10}) {
    expectControlWithoutEffect(entry, {3, 1, 1e-40f, 0, -1});
  }
}

TEST(Log1p, StaysWithinItsErrorBounds) {
  // The negative side ends at -1 + 2^-53, the double next to the singularity at -1. Both signs
  // start at the smallest subnormal, where log1p(x) is practically x and computing 1 + x first
  // would lose the argument.
  const auto x = spread<double>({{-5e-324, -0x1p-7},
                                 {-0x1p-7, -0.5},
                                 {-0.5, -1 + 0x1p-53},
                                 {5e-324, 0x1p-7},
                                 {0x1p-7, 2},
                                 {2, 0x1.fffffffffffffp1023}},
                                50000);
  EXPECT_WITHIN(0.52, worstError<double>(_qordLog1p, log1pq, x));
  EXPECT_WITHIN(0.51, worstError<float>(_qorsLog1p, log1pq, spread(1e-45f, 3.4e38f, 50000)));
  EXPECT_WITHIN(0.51, worstError<float>(_qorsLog1p, log1pq, spread(-1e-45f, -0.9999999f, 50000)));
}

TEST(Log1p, ReportsWhatHasNoLogarithm) {
  const struct {
    double x;
    Result<double> result;
  } cases[] = {
      {0, {0}},
      {-0.0, {-0.0}},
      {-1, {-kInf, VecStatusSingularity}},
      {-1.5, {NAN, VecStatusDomain}},
      {-kInf, {NAN, VecStatusDomain}},
      {kInf, {kInf}},
      {NAN, {NAN}},
  };
  for (const auto& c : cases) {
    const Result<float> single = {static_cast<float>(c.result.value), c.result.status};
    EXPECT_EQ(run(_qordLog1p, c.x), c.result) << c.x;
    EXPECT_EQ(run(_qorsLog1p, static_cast<float>(c.x)), single) << c.x;
  }
  // This is the double just below -1. It stays out of the table because as a float it would round
  // to -1 and be a singularity. The parentheses keep the macro from splitting its argument at the
  // comma inside the braces.
  EXPECT_EQ(run(_qordLog1p, -1.0000000000000002), (Result<double>{NAN, VecStatusDomain}));
}

TEST(Log1p, EveryLengthAndPlaceGivesTheSameValues) {
  expectSameAtEveryLength(_qordLog1p, {3, 1e-300, -1, 1e305, -2, 0.01, kInf, NAN, -0.5});
  expectSameAtEveryLength(_qorsLog1p, {3, 1e-30f, -1, 1e35f, -2, 0.01f, kInfS, NAN, -0.5f});
}

TEST(Log1p, CallersControlNeitherCountsNorChanges) {
  expectControlWithoutEffect(_qordLog1p, {3, 0, -1e-300, 1e-310, 1e305, -1});
  expectControlWithoutEffect(_qorsLog1p, {3, 0, -1e-30f, 1e-40f, 1e35f, -1});
}

}  // namespace
}  // namespace rud
