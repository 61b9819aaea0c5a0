// The logarithm and the inverse hyperbolic functions in extended precision.
//
// x = 2^k * m, and ln x = k ln 2 - ln F + ln(1 + r) with r = m * F - 1 and a short F near 1/m from
// a table. The first row has F = 1 and the last F = 1/2, so next to 1 the series stands alone.
//
// Worst error measured: 0.502 units of the 64th bit.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/reduction.h"

namespace rud {
namespace {

using namespace wide;

constexpr double kTiny = 0x1p-70;   // below: x is lost beside 1
constexpr double kSmall = 0x1p-18;  // below: a series to x^4 does better than two parts of 1 + x
constexpr double kLarge = 0x1p40;   // from here on 1 is lost beside x^2

// ln(x * 2^twos) for finite x > 0, the low part within the last places of the high one.
inline long double logarithm(Number x, int twos = 0) {
  // Into the range of doubles, whose bits tell the exponent and the row.
  for (; x.high > 0x1p1000; twos += 1000) x = {x.high * 0x1p-1000, x.low * 0x1p-1000};
  for (; x.high < 0x1p-1000; twos -= 1000) x = {x.high * 0x1p1000, x.low * 0x1p1000};
  const std::uint64_t pattern = bits(static_cast<double>(x.high));
  const int exponent = static_cast<int>(pattern >> 52) - Format<double>::kBias;
  const double* const row = kLogarithms[((pattern >> 43 & 511) + 1) / 2];
  const double scale = powerOfTwo<double>(-exponent), reciprocal = row[2];

  // r in three parts, the first two exact
  const long double m = x.high * scale, head = fixedHead(m);
  const long double first = head * reciprocal - 1, second = (m - head) * reciprocal;
  const long double third = x.low * scale * reciprocal, r = first + (second + third);
  // The later terms in double, beside the work of the x87 unit.
  const double t = static_cast<double>(r), s = t * t;
  const double tail =
      t * (1.0 / 3 + s * (1.0 / 5 + s * (1.0 / 7))) - s * (1.0 / 4 + s * (1.0 / 6 + s * (1.0 / 8)));
  const long double series = r * r * (tail - 0.5L);

  const Number ln2 = entry(kLogarithms[256]), lnOfRow = entry(row);
  const long double k = exponent + twos;
  const Number sum = orderedSum((k * ln2.high + lnOfRow.high) + first, second);
  return sum.high + ((sum.low + third + (k * ln2.low + lnOfRow.low)) + series);
}

// ln(x + sqrt(x^2 + one)), where one is 1 or -1 and the root is not 0.
inline long double areaOf(long double x, long double one) {
  if (x >= kLarge) return logarithm({x}, 1);
  return logarithm(normalized(Number{x} + root(exactProduct(x, x) + Number{one})));
}

}  // namespace

long double ScalarLogL(long double x) {
  if (std::isnan(x) || x < 0) return undefinedAt(x);
  if (x == 0) return -1 / std::fabs(x);
  return std::isinf(x) ? x : logarithm({x});
}

long double ScalarLog1pL(long double t) {
  if (!std::isfinite(t) || t <= -1) return ScalarLogL(1 + t);
  if (std::fabs(t) < kTiny) return t;
  if (std::fabs(t) < kSmall) return t - t * t * (0.5 - t * (1.0 / 3 - t * 0.25));
  return t > 1 / kTiny ? logarithm({t}) : logarithm(exactSum(1, t));
}

long double ScalarAsinhL(long double x) {
  if (!std::isfinite(x)) return x + x;
  const long double size = std::fabs(x);
  if (size < kTiny) return x;
  if (size < kSmall) return x - x * x * x * (1.0 / 6);
  return std::copysign(areaOf(size, 1), x);
}

long double ScalarAcoshL(long double x) {
  if (std::isnan(x) || x < 1) return undefinedAt(x);
  if (std::isinf(x)) return x;
  return x == 1 ? 0 : areaOf(x, -1);
}

long double ScalarAtanhL(long double x) {
  const long double size = std::fabs(x);
  if (std::isnan(x) || size > 1) return undefinedAt(x);
  if (size == 1) return x / (1 - size);
  if (size < kTiny) return x;
  if (size < kSmall) return x + x * x * x * (1.0 / 3);
  return 0.5 * logarithm(normalized(quotient(orderedSum(1, x), orderedSum(1, -x))));
}

}  // namespace rud
