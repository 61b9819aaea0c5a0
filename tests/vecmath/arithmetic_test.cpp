/*
 * Tests the elementwise arithmetic kernels and the linear fraction in double and single precision.
 * Most expected values come from the same operation written in C++ for the element type, or from a
 * table of exact quotients with the status that goes with them. One element at a time goes through
 * run, which yields value and status together, while whole arrays go through expectEverywhere. Two
 * settings decide what happens to subnormal numbers, the mode set through the kernel call and the
 * caller's floating-point control, and the two precisions of one function may follow different
 * ones. A test that sets the mode has to set it again before it checks the other behaviour.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/control.h"
#include "tests/support/places.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

constexpr double kInf = kInfinity<double>;
constexpr float kInfS = kInfinity<float>;

// The kernel name is pasted from the prefix, the type letter and the name, so d and Abs give
// _qordAbs and the label "dAbs". The argument list is expanded inside a lambda whose parameters
// are n, a, b and r, and the formula inside one with x and y, so callers must use exactly these
// names.
#define EXPECT_EVERYWHERE(T, t, name, arguments, formula)                                     \
  expectEverywhere<T>(                                                                        \
      #t #name,                                                                               \
      []([[maybe_unused]] auto n, [[maybe_unused]] auto a, [[maybe_unused]] auto b, auto r) { \
        _qor##t##name arguments;                                                              \
      },                                                                                      \
      []([[maybe_unused]] T x, [[maybe_unused]] T y) -> T { return formula; })
// The parenthesised argument list passes through as one macro argument. The formula is compiled
// once for each type, so x + y is rounded as T both times.
#define EXPECT_BOTH_EVERYWHERE(...)          \
  EXPECT_EVERYWHERE(double, d, __VA_ARGS__); \
  EXPECT_EVERYWHERE(float, s, __VA_ARGS__)

TEST(Arithmetic, GivesTheProcessorsResultInEveryPlace) {
  EXPECT_BOTH_EVERYWHERE(Abs, (n, a, r), std::abs(x));
  EXPECT_BOTH_EVERYWHERE(Add, (n, a, b, r), x + y);
  EXPECT_BOTH_EVERYWHERE(Sub, (n, a, b, r), x - y);
  EXPECT_BOTH_EVERYWHERE(Mul, (n, a, b, r), x * y);
  EXPECT_BOTH_EVERYWHERE(Div, (n, a, b, r), x / y);
  EXPECT_BOTH_EVERYWHERE(Sqr, (n, a, r), x * x);
  // Inv gets b rather than a, so its expected value is written with y.
  EXPECT_BOTH_EVERYWHERE(Inv, (n, b, r), 1 / y);
}

TEST(Arithmetic, ReportsDivisionsByZero) {
  // The two precisions have separate results because they differ: minus infinity over 0 carries a
  // status in single precision but none in double, and 2^100 / 2^-100 = 2^200 is finite in double
  // but infinite in single.
  const struct {
    double x, y;
    Result<double> quotient;
    Result<float> single;
  } cases[] = {
      {1, 0.0, {kInf, VecStatusSingularity}, {kInfS, VecStatusSingularity}},
      {1, -0.0, {-kInf, VecStatusSingularity}, {-kInfS, VecStatusSingularity}},
      {0, 0, {NAN, VecStatusSingularity}, {NAN, VecStatusSingularity}},
      {-kInf, 0, {-kInf}, {-kInfS, VecStatusSingularity}},
      {NAN, 0, {NAN}, {NAN}},
      {0, kInf, {0}, {0}},
      {1, NAN, {NAN}, {NAN}},
      {0x1p100, 0x1p-100, {0x1p200}, {kInfS}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(_qordDiv, c.x, c.y), c.quotient) << c.x << " / " << c.y;
    EXPECT_EQ(run(_qorsDiv, float(c.x), float(c.y)), c.single) << c.x << " / " << c.y;
  }
  EXPECT_EQ(run(_qordInv, -0.0), (Result<double>{-kInf, VecStatusSingularity}));
  EXPECT_EQ(run(_qorsInv, -0.0), (Result<float>{-kInfS, VecStatusSingularity}));
  // The reciprocal of the smallest subnormal number overflows to infinity, yet no status is
  // expected. An infinite result alone isn't a singularity, the divisor has to be zero.
  EXPECT_EQ(run(_qordInv, 5e-324), Result<double>{kInf});
  EXPECT_EQ(run(_qorsInv, 1e-45f), Result<float>{kInfS});
}

TEST(Arithmetic, ReportsNameFunctionIndexAndArguments) {
  const double a[] = {1, 2, 3, 4, 5}, b[] = {1, 0, 1, 1, 0};
  const float as[] = {1, 2, 3, 4, 5}, bs[] = {1, 0, 1, 1, 0};
  double r[5];
  float rs[5];
  // Must exist before the calls, as it gathers what they report.
  Reports reports;
  _qordDiv(5, a, b, r);
  _qorsDiv(5, as, bs, rs);
  _qordInv(5, b, r);
  _qorsInv(5, bs, rs);
  std::string text;
  // The zeros of b are at 1 and 4, so each call reports twice, in ascending order. Division shows
  // the dividend and the divisor, such as 2 and 0 at index 1, and the reciprocal shows its zero
  // argument first and 0 as the second.
  for (const ErrorContext& report : reports.list) {
    text += std::string(report.functionName) + " " + std::to_string(report.index) + ": " +
            std::to_string(int(report.arg1)) + " " + std::to_string(int(report.arg2)) + "\n";
  }
  EXPECT_EQ(text,
            "vdDiv 1: 2 0\nvdDiv 4: 5 0\nvsDiv 1: 2 0\nvsDiv 4: 5 0\n"
            "vdInv 1: 0 0\nvdInv 4: 0 0\nvsInv 1: 0 0\nvsInv 4: 0 0\n");
}

// Which functions follow the thread's mode, and which the caller's control.
TEST(Arithmetic, SubnormalsAndRoundingComeFromModeOrCaller) {
  const double tiny = 0x1p-1074;
  const float tinyS = 0x1p-149f;
  // Under this mode double Add and Sqr flush: (2^-530)^2 = 2^-1060 lies below the smallest normal
  // number 2^-1022 and becomes 0. Single Add and double Div keep their subnormal results, while
  // single Div turns 2^-147 / 2 into 0.
  rud_qor_kernel_SetMode(VecModeDenormalsFlushed);
  EXPECT_EQ(run(_qordAdd, tiny, tiny), Result<double>{0});
  EXPECT_EQ(run(_qordSqr, 0x1p-530), Result<double>{0});
  EXPECT_EQ(run(_qorsAdd, tinyS, tinyS), Result<float>{2 * tinyS});
  EXPECT_EQ(run(_qordDiv, 4 * tiny, 2), Result<double>{2 * tiny});
  EXPECT_EQ(run(_qorsDiv, 4 * tinyS, 2), Result<float>{0});
  EXPECT_EQ(run(_qorsDiv, 1, tinyS), Result<float>{kInfS});
  EXPECT_EQ(run(_qorsInv, -tinyS), Result<float>{-kInfS});
  // The checks of the caller's control below need this mode too, or double Add would still give 0
  // for tiny + tiny.
  rud_qor_kernel_SetMode(VecModeDenormalsKept);
  EXPECT_EQ(run(_qorsDiv, 4 * tinyS, 2), Result<float>{2 * tinyS});

  // The result is carried out of the lambda so that the comparison runs outside underControl.
  // Under flushing, a subnormal number could compare equal to 0.
  const auto under = [](const FloatingControl& control, auto entry, auto... arguments) {
    decltype(run(entry, arguments...)) result;
    underControl(control, [&] { result = run(entry, arguments...); });
    return result;
  };
  const FloatingControl& flushing = kControls[1];
  EXPECT_EQ(under(flushing, _qordAdd, tiny, tiny), Result<double>{2 * tiny});
  EXPECT_EQ(under(flushing, _qorsAdd, tinyS, tinyS), Result<float>{0});
  EXPECT_EQ(under(flushing, _qordAbs, -tiny), Result<double>{0});
  // Double Div follows the caller here: the divisor is read as 0 and reported. Double Inv, next,
  // isn't affected, and its infinity is a plain overflow of 2^1074 without a status.
  EXPECT_EQ(under(flushing, _qordDiv, 1, tiny), (Result<double>{kInf, VecStatusSingularity}));
  EXPECT_EQ(under(flushing, _qordInv, tiny), Result<double>{kInf});
  const FloatingControl& up = kControls[3];
  // Double Add still rounds to nearest and drops 2^-60. Single Add takes the caller's rounding and
  // moves up to the next float, 1 + 2^-23.
  EXPECT_EQ(under(up, _qordAdd, 1, 0x1p-60), Result<double>{1});
  EXPECT_EQ(under(up, _qorsAdd, 1, 0x1p-60f), Result<float>{0x1.000002p0f});
  EXPECT_EQ(under(up, _qordDiv, 1, 3), Result<double>{0x1.5555555555556p-2});
  EXPECT_EQ(under(up, _qorsDiv, 1, 5), Result<float>{0.2f});
}

TEST(Arithmetic, ControlIsKept) {
  const double a[] = {1, 2, 3}, b[] = {1, 0, 3};
  const float as[] = {1, 2, 3}, bs[] = {1, 0, 3};
  double r[3];
  float rs[3];
  // The zero in b makes both divisions below go through a reported element as well.
  expectControlKept([&] { _qordAdd(3, a, b, r); });
  expectControlKept([&] { _qordDiv(3, a, b, r); });
  expectControlKept([&] { _qorsDiv(3, as, bs, rs); });
  expectControlKept([&] { _qordLinearFrac(3, a, b, 1, 0, 1, 0, r); });
}

// ---- Linear fraction ----

TEST(LinearFrac, ChoosesItsFormulaByTheScales) {
  // The four constants are scale and shift of a, then scale and shift of b. A scale of 0 for b
  // leaves a constant denominator, and here 1 / 4 is exact, so multiplying by it agrees with
  // dividing.
  EXPECT_BOTH_EVERYWHERE(LinearFrac, (n, a, b, 2, 1, 0, 4, r), (x * 2 + 1) / 4);
  EXPECT_EVERYWHERE(double, d, LinearFrac, (n, a, b, 0, 3, 3, 1, r), 3 / (y * 3 + 1));
  EXPECT_EVERYWHERE(double, d, LinearFrac, (n, a, b, 2, 1, 3, 1, r), (x * 2 + 1) / (y * 3 + 1));

  // The array that has no part in the result isn't read.
  const double one = 1;
  double r;
  // A scale of -0.0 counts as zero too, so the null array is never touched: (1 * 2 + 1) / 4 =
  // 0.75.
  _qordLinearFrac(1, &one, nullptr, 2, 1, -0.0, 4, &r);
  EXPECT_EQ(r, 0.75);
  _qordLinearFrac(1, nullptr, &one, -0.0, 3, 2, 4, &r);
  EXPECT_EQ(r, 0.5);
  // A constant denominator is multiplied by: 5 * (1 / 49) rounds otherwise than 5 / 49.
  _qordLinearFrac(1, &one, nullptr, 5, 0, 0, 49, &r);
  EXPECT_EQ(r, 5 * (1.0 / 49));
  _qordLinearFrac(1, &one, &one, 1, 0, 1, -1, &r);
  EXPECT_EQ(r, kInf);
  // A NaN scale isn't zero, so a is used and the result is NaN.
  _qordLinearFrac(1, &one, &one, NAN, 0, 1, 0, &r);
  EXPECT_TRUE(std::isnan(r));
}

void singleFraction(std::int32_t n, const float* a, const float* b, float* r) {
  _qorsLinearFrac(n, a, b, 3, 0.1f, 7, 0.3f, r);
}
void singleQuotient(std::int32_t n, const float* a, const float* b, float* r) {
  _qorsLinearFrac(n, a, b, 1, 0, 1, 0, r);
}

TEST(LinearFrac, SinglePrecisionGoesByTheReciprocal) {
  const std::vector<float> x = spread(0x1p-9f, 0x1p9f, 200000);
  // The inputs are positive, so neither sum cancels. The float constants 0.1f and 0.3f widen
  // exactly, which gives the reference the same numerator and denominator constants as the kernel.
  EXPECT_WITHIN(
      6, worstError<float>(
             singleFraction, [](Quad a, Quad b) { return (3 * a + 0.1f) / (7 * b + 0.3f); }, x,
             spread(0x1p9f, 0x1p-9f, 200000, 2)));
  // What a product with a reciprocal does at the ends of the range: the reciprocal of 2^127 is
  // 2^-127, below the smallest normal float, and the quotient comes out as 0, or as NaN for an
  // infinite numerator. Even a zero denominator gives NaN without a status.
  const struct {
    float numerator, denominator;
    Result<float> result;
  } cases[] = {
      {1, 0, {NAN}},      {1, 0x1p-130f, {NAN}},    {1, kInfS, {NAN}},
      {1, 0x1p127f, {0}}, {kInfS, 0x1p127f, {NAN}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(singleQuotient, c.numerator, c.denominator), c.result)
        << c.numerator << " / " << c.denominator;
  }
}

}  // namespace
}  // namespace rud
