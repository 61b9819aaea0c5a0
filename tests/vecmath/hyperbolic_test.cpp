/*
 * Checks sinh, cosh and tanh, double and single, against the quad library and against their own
 * symmetry. Tables then fix the results and statuses at zeros, denormals, infinities and the two
 * sides of the overflow limit. After that come the names in reports, the processor's overflow
 * flag, and arrays of different lengths. The last test shows that neither the floating-point
 * control nor the flushing of denormals changes a result.
 */
#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

constexpr double kLast = 0x1.633ce8fb9f87dp+9;  // the last double with finite sinh and cosh
constexpr float kLastS = 0x1.65a9f8p+6f;        // the last single
// The smallest denormal and the largest finite double.
constexpr double kTiny = 5e-324, kBig = 0x1.fffffffffffffp1023;

TEST(Hyperbolic, StaysWithinItsErrorBounds) {
  // The steps follow the size of the argument, from where sinh(x) is nearly x up to the last
  // finite result.
  const auto x = spread<double>(
      {{kTiny, 0x1p-10}, {0x1p-10, 0x1p-5}, {0x1p-5, 25}, {25, 700}, {700, kLast}}, 30000);
  EXPECT_WITHIN(0.51, worstError<double>(_qordSinh, sinhq, x));
  EXPECT_WITHIN(0.51, worstError<double>(_qordCosh, coshq, x));
  EXPECT_WITHIN(0.51, worstError<double>(_qordTanh, tanhq, x));
  const auto xs = spread<float>({{1e-45f, kLastS}, {1e-4f, kLastS}}, 100000);
  EXPECT_WITHIN(0.51, worstError<float>(_qorsSinh, sinhq, xs));
  EXPECT_WITHIN(0.51, worstError<float>(_qorsCosh, coshq, xs));
  EXPECT_WITHIN(0.51, worstError<float>(_qorsTanh, tanhq, xs));
}

TEST(Hyperbolic, SignsOfArgumentsTurnResultsOnly) {
  // The range goes past the overflow limit near 710.48, so the signs of infinite results are
  // compared too.
  for (const double x : spread(0x1p-30, 750.0, 1000)) {
    const auto s = static_cast<float>(x);
    EXPECT_EQ(run(_qordSinh, -x).value, -run(_qordSinh, x).value) << x;
    EXPECT_EQ(run(_qordCosh, -x).value, run(_qordCosh, x).value) << x;
    EXPECT_EQ(run(_qordTanh, -x).value, -run(_qordTanh, x).value) << x;
    EXPECT_EQ(run(_qorsSinh, -s).value, -run(_qorsSinh, s).value) << s;
    EXPECT_EQ(run(_qorsCosh, -s).value, run(_qorsCosh, s).value) << s;
    EXPECT_EQ(run(_qorsTanh, -s).value, -run(_qorsTanh, s).value) << s;
  }
}

TEST(Hyperbolic, ReportsOverflowOnly) {
  // The columns are sinh, cosh and tanh. Both grow like exp(x)/2, so they overflow later than exp,
  // at 709.78 + 0.69 = 710.48. The double after kLast is reported, but an infinite argument gives
  // infinity without a report, and tanh just settles at 1 or -1.
  expectResults(
      {_qordSinh, _qordCosh, _qordTanh},
      {
          {0, {0}, {1}, {0}},
          {-0.0, {-0.0}, {1}, {-0.0}},
          {-kTiny, {-kTiny}, {1}, {-kTiny}},
          {kLast, {1.7976931348621744e308}, {1.7976931348621744e308}, {1}},
          {std::nextafter(kLast, kInf), {kInf, VecStatusOverflow}, {kInf, VecStatusOverflow}, {1}},
          {-kBig, {-kInf, VecStatusOverflow}, {kInf, VecStatusOverflow}, {-1}},
          {kInf, {kInf}, {kInf}, {1}},
          {-kInf, {-kInf}, {kInf}, {-1}},
          {NAN, {NAN}, {NAN}, {NAN}},
      });

  expectResults({_qorsSinh, _qorsCosh, _qorsTanh},
                {
                    {0, {0}, {1}, {0}},
                    {-0.0f, {-0.0f}, {1}, {-0.0f}},
                    {-1e-45f, {-1e-45f}, {1}, {-1e-45f}},
                    {0.00029999999f, {0.00029999999f}, {1}, {0.00029999999f}},
                    {kLastS, {0x1.ffffd8p+127f}, {0x1.ffffd8p+127f}, {1}},
                    {std::nextafter(kLastS, kInfS),
                     {kInfS, VecStatusOverflow},
                     {kInfS, VecStatusOverflow},
                     {1}},
                    {-3e38f, {-kInfS, VecStatusOverflow}, {kInfS, VecStatusOverflow}, {-1}},
                    {kInfS, {kInfS}, {kInfS}, {1}},
                    {-kInfS, {-kInfS}, {kInfS}, {-1}},
                    {NAN, {NAN}, {NAN}, {NAN}},
                });
}

TEST(Hyperbolic, ReportsNameTheFunction) {
  // These arguments lie just past the limits of 710.48 and 89.42. Tanh is missing because it has
  // nothing to report.
  expectReportedAs("vdSinh", _qordSinh, 711);
  expectReportedAs("vdCosh", _qordCosh, 711);
  expectReportedAs("vsSinh", _qorsSinh, 90);
  expectReportedAs("vsCosh", _qorsCosh, 90);
}

TEST(Hyperbolic, InfiniteResultsRaiseTheOverflowFlag) {
  for (const auto entry : {_qordSinh, _qordCosh}) {
    // An infinite argument raises the flag as well, although its status stays VecStatusOk.
    for (const double x : {711.0, kInf}) {
      // Flags stay set until cleared, so one left by an earlier round would make the check pass by
      // itself.
      std::feclearexcept(FE_ALL_EXCEPT);
      run(entry, x);
      EXPECT_TRUE(std::fetestexcept(FE_OVERFLOW)) << x;
    }
  }
}

TEST(Hyperbolic, EveryLengthAndPlaceGivesTheSameValues) {
  for (const auto entry : {_qordSinh, _qordCosh, _qordTanh}) {
    expectSameAtEveryLength(entry, {1, 711, kInf, -711, 1e-5, NAN, -kInf, 705, 1e-310});
  }
  for (const auto entry : {_qorsSinh, _qorsCosh, _qorsTanh}) {
    // At 89 exp no longer fits a float, its limit being 88.72, but sinh and cosh still do. Such an
    // element stands next to ones that overflow at 90.
    expectSameAtEveryLength(entry, {1, 90, kInfS, -90, 1e-5f, NAN, -kInfS, 89, 1e-40f});
  }
}

TEST(Hyperbolic, NeitherControlNorModeCounts) {
  const std::vector<double> x = {1.5, -1e-300, 1e-310, 705, 711};
  const std::vector<float> xs = {1.5, -1e-30f, 1e-40f, 89, 90};
  for (const auto entry : {_qordSinh, _qordCosh, _qordTanh}) expectControlWithoutEffect(entry, x);
  for (const auto entry : {_qorsSinh, _qorsCosh, _qorsTanh}) expectControlWithoutEffect(entry, xs);

  // From here to the end of the test denormals are flushed. Sinh and tanh of so small an argument
  // are the argument itself, so zero would show that the mode was followed. Cosh gives 1 either
  // way and is left out.
  const FlushedDenormals flushed;
  for (const auto entry : {_qordSinh, _qordTanh}) {
    EXPECT_EQ(run(entry, 1e-310), Result<double>{1e-310});
  }
  for (const auto entry : {_qorsSinh, _qorsTanh}) {
    EXPECT_EQ(run(entry, -1e-40f), Result<float>{-1e-40f});
  }
}

}  // namespace
}  // namespace rud
