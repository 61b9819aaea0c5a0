#include <gtest/gtest.h>

#include <cfenv>
#include <cmath>

#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

constexpr double kInf = kInfinity<double>;
constexpr float kInfS = kInfinity<float>;
constexpr double kLast = 0x1.633ce8fb9f87dp+9;  // the last double with finite sinh and cosh
constexpr float kLastS = 0x1.65a9f8p+6f;        // the last single
constexpr double kTiny = 5e-324, kBig = 0x1.fffffffffffffp1023;

TEST(Hyperbolic, StaysWithinItsErrorBounds) {
  const struct {
    double first, last;
  } ranges[] = {{kTiny, 0x1p-10}, {0x1p-10, 0x1p-5}, {0x1p-5, 25}, {25, 700}, {700, kLast}};
  for (const auto& [first, last] : ranges) {
    const std::vector<double> x = spread(first, last, 30000);
    EXPECT_WITHIN(0.51, worstError<double>(_qordSinh, sinhq, x));
    EXPECT_WITHIN(0.51, worstError<double>(_qordCosh, coshq, x));
    EXPECT_WITHIN(0.51, worstError<double>(_qordTanh, tanhq, x));
  }
  for (const float first : {1e-45f, 1e-4f}) {
    const std::vector<float> x = spread(first, kLastS, 100000);
    EXPECT_WITHIN(0.51, worstError<float>(_qorsSinh, sinhq, x));
    EXPECT_WITHIN(0.51, worstError<float>(_qorsCosh, coshq, x));
    EXPECT_WITHIN(0.51, worstError<float>(_qorsTanh, tanhq, x));
  }
}

TEST(Hyperbolic, SignsOfArgumentsTurnResultsOnly) {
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
  const struct {
    double x;
    Result<double> sinh, cosh, tanh;
  } cases[] = {
      {0, {0}, {1}, {0}},
      {-0.0, {-0.0}, {1}, {-0.0}},
      {-kTiny, {-kTiny}, {1}, {-kTiny}},
      {kLast, {1.7976931348621744e308}, {1.7976931348621744e308}, {1}},
      {std::nextafter(kLast, kInf), {kInf, VecStatusOverflow}, {kInf, VecStatusOverflow}, {1}},
      {-kBig, {-kInf, VecStatusOverflow}, {kInf, VecStatusOverflow}, {-1}},
      {kInf, {kInf}, {kInf}, {1}},
      {-kInf, {-kInf}, {kInf}, {-1}},
      {NAN, {NAN}, {NAN}, {NAN}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(_qordSinh, c.x), c.sinh) << c.x;
    EXPECT_EQ(run(_qordCosh, c.x), c.cosh) << c.x;
    EXPECT_EQ(run(_qordTanh, c.x), c.tanh) << c.x;
  }

  const struct {
    float x;
    Result<float> sinh, cosh, tanh;
  } singleCases[] = {
      {0, {0}, {1}, {0}},
      {-0.0f, {-0.0f}, {1}, {-0.0f}},
      {-1e-45f, {-1e-45f}, {1}, {-1e-45f}},
      {0.00029999999f, {0.00029999999f}, {1}, {0.00029999999f}},
      {kLastS, {0x1.ffffd8p+127f}, {0x1.ffffd8p+127f}, {1}},
      {std::nextafter(kLastS, kInfS), {kInfS, VecStatusOverflow}, {kInfS, VecStatusOverflow}, {1}},
      {-3e38f, {-kInfS, VecStatusOverflow}, {kInfS, VecStatusOverflow}, {-1}},
      {kInfS, {kInfS}, {kInfS}, {1}},
      {-kInfS, {-kInfS}, {kInfS}, {-1}},
      {NAN, {NAN}, {NAN}, {NAN}},
  };
  for (const auto& c : singleCases) {
    EXPECT_EQ(run(_qorsSinh, c.x), c.sinh) << c.x;
    EXPECT_EQ(run(_qorsCosh, c.x), c.cosh) << c.x;
    EXPECT_EQ(run(_qorsTanh, c.x), c.tanh) << c.x;
  }
}

TEST(Hyperbolic, ReportsNameTheFunction) {
  const double x = 711;
  const float xs = 90;
  double y;
  float ys;
  Reports reports;
  _qordSinh(1, &x, &y), _qordCosh(1, &x, &y), _qorsSinh(1, &xs, &ys), _qorsCosh(1, &xs, &ys);
  ASSERT_EQ(reports.list.size(), 4u);
  const char* const names[] = {"vdSinh", "vdCosh", "vsSinh", "vsCosh"};
  for (int i = 0; i < 4; ++i) EXPECT_STREQ(reports.list[i].functionName, names[i]);
}

TEST(Hyperbolic, InfiniteResultsRaiseTheOverflowFlag) {
  for (const auto entry : {_qordSinh, _qordCosh}) {
    for (const double x : {711.0, kInf}) {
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
    expectSameAtEveryLength(entry, {1, 90, kInfS, -90, 1e-5f, NAN, -kInfS, 89, 1e-40f});
  }
}

TEST(Hyperbolic, NeitherControlNorModeCounts) {
  const std::vector<double> x = {1.5, -1e-300, 1e-310, 705, 711};
  const std::vector<float> xs = {1.5, -1e-30f, 1e-40f, 89, 90};
  for (const auto entry : {_qordSinh, _qordCosh, _qordTanh}) expectControlWithoutEffect(entry, x);
  for (const auto entry : {_qorsSinh, _qorsCosh, _qorsTanh}) expectControlWithoutEffect(entry, xs);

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
