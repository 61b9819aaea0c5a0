/*
 * Checks hypot, double and single, with random pairs whose sizes and ratio are chosen, measured
 * against a quad reference. Scaled Pythagorean triples must come out exactly over nearly the whole
 * exponent range. Special arguments are then compared bit by bit, to see which NaN is passed on.
 * Unlike the sinh tests, this one expects flushed denormals to count as zero.
 */
#include <gtest/gtest.h>

#include <random>

#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

// Squares need no scaling in quad: the largest, near 2^2048, and the smallest, 2^-2148, are both
// well inside its range, and a double's square of 106 bits fits its 113.
Quad exactHypot(Quad x, Quad y) { return sqrtq(x * x + y * y); }

// The worst error for pairs of which the larger lies between 2^low and 2^high, and the smaller
// within a factor of 2^apart from it.
template <class T>
Worst<T> worstHypot(void (*entry)(std::int32_t, const T*, const T*, T*), int low, int high,
                    double apart, int count = 50000) {
  // The fixed seed gives the same pairs in each run, so a failure can be repeated.
  std::mt19937_64 random(5);
  std::uniform_real_distribution<double> within(0, 1);
  std::vector<T> a, b;
  for (int i = 0; i < count; ++i) {
    // Exponents run in turn from low to high - 1, so high must be greater than low. With 0 and 2
    // the values lie between 1 and 4.
    const T larger = static_cast<T>(std::ldexp(1 + within(random), low + i % (high - low)));
    const T smaller = larger * static_cast<T>(std::exp2(-apart * within(random)));
    // One pair in three has the smaller number first. The others have it second and negative, so
    // order and sign are both tried.
    a.push_back(i % 3 ? larger : smaller);
    b.push_back(i % 3 ? -smaller : larger);
  }
  return worstError<T>(entry, exactHypot, a, b);
}

TEST(Hypot, StaysWithinItsErrorBounds) {
  // At 0.01 the two are almost equal; at 60 the smaller can be too small to change the larger.
  for (const double apart : {0.01, 2.0, 60.0}) {
    EXPECT_WITHIN(0.502, worstHypot(_qordHypot, 0, 2, apart));
    EXPECT_WITHIN(0.502, worstHypot(_qordHypot, -1074, 1024, apart));
    EXPECT_WITHIN(0.501, worstHypot(_qorsHypot, 0, 2, apart));
    EXPECT_WITHIN(0.501, worstHypot(_qorsHypot, -149, 128, apart));
  }
  const FlushedDenormals flushed;
  // The lower limits keep even the smaller argument normal: -990 - 30 is -1020, above -1022, and
  // -110 - 15 is -125, above -126. Otherwise flushing would count as error.
  EXPECT_WITHIN(0.502, worstHypot(_qordHypot, -990, 1024, 30));
  EXPECT_WITHIN(0.501, worstHypot(_qorsHypot, -110, 128, 15));
}

TEST(Hypot, PythagoreanTriplesAreExact) {
  const int triples[][3] = {{3, 4, 5}, {5, 12, 13}, {8, 15, 17}, {20, 21, 29}, {0, 1, 1}};
  for (const auto& [a, b, c] : triples) {
    // The largest value is 29 * 2^1018, below 2^1023. At the other end small integers times
    // 2^-1070 are denormals that hold exactly.
    for (int exponent = -1070; exponent < 1019; ++exponent) {
      EXPECT_EQ(run(_qordHypot, std::ldexp(a, exponent), -std::ldexp(b, exponent)),
                Result<double>{std::ldexp(c, exponent)});
    }
    for (int exponent = -149; exponent < 123; ++exponent) {
      EXPECT_EQ(run(_qorsHypot, -std::ldexp(float(a), exponent), std::ldexp(float(b), exponent)),
                Result<float>{std::ldexp(float(c), exponent)});
    }
  }
}

TEST(Hypot, SpecialArguments) {
  constexpr double kInf = kInfinity<double>, kMax = 0x1.fffffffffffffp1023;
  // Different low bits tell which argument a NaN came from, and nanA also carries a sign.
  const double nanA = fromBits<double>(0xFFF8000000000001),
               nanB = fromBits<double>(0x7FF8000000000002);
  // Infinity wins over a NaN, and of two NaNs the second is returned. Two large arguments give
  // infinity, with no overflow in the status.
  const struct {
    double a, b, result;
  } cases[] = {
      {0, -0.0, 0},       {-0.0, -5, 5},       {5e-324, 0, 5e-324}, {1e200, 1e-200, 1e200},
      {kMax, kMax, kInf}, {-kInf, nanB, kInf}, {nanA, kInf, kInf},  {-kInf, 0, kInf},
      {nanA, 1, nanA},    {1, nanA, nanA},     {nanA, nanB, nanB},
  };
  for (const auto& c : cases) {
    const Result<double> result = run(_qordHypot, c.a, c.b);
    // NaNs are never equal to themselves, and 0 equals -0, so the bits are compared.
    EXPECT_EQ(bits(result.value), bits(c.result)) << c.a << ", " << c.b;
    EXPECT_EQ(result.status, VecStatusOk) << c.a << ", " << c.b;
    // A single NaN loses its sign.
    const Result<float> single = run(_qorsHypot, float(c.a), float(c.b));
    EXPECT_EQ(bits(single.value), magnitudeBits(float(c.result))) << c.a << ", " << c.b;
    EXPECT_EQ(single.status, VecStatusOk) << c.a << ", " << c.b;
  }

  const FlushedDenormals flushed;
  EXPECT_EQ(run(_qordHypot, 3e-310, 4e-310), Result<double>{0});
  // The denormal counts as zero, but 2^-1022 is the smallest normal double and survives.
  EXPECT_EQ(run(_qordHypot, 3e-310, 0x1p-1022), Result<double>{0x1p-1022});
  EXPECT_EQ(run(_qorsHypot, 3e-40f, 4e-40f), Result<float>{0});
}

TEST(Hypot, CallersControlNeitherCountsNorChanges) {
  // Also where the arguments share an array with the result.
  expectControlWithoutEffect<double>(
      +[](std::int32_t n, const double* a, double* r) { _qordHypot(n, a, a, r); },
      {2, 5e-324, 1e300, 1e-300, 3});
  // The plus turns the lambda into a plain function pointer with one input. Squaring 1e30 or 1e-30
  // directly would leave the range of a float.
  expectControlWithoutEffect<float>(
      +[](std::int32_t n, const float* a, float* r) { _qorsHypot(n, a, a, r); },
      {2, 1e-45f, 1e30f, 1e-30f, 3});
}

}  // namespace
}  // namespace rud
