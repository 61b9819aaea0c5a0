// The logarithm and the inverse hyperbolic functions in extended precision.
//
// x = 2^k * m, and ln x = k ln 2 - ln F + ln(1 + r) with r = m * F - 1 and a short F near 1/m from
// a table. The first row has F = 1 and the last F = 1/2, so next to 1 the series stands alone.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/reduction.h"

namespace rud {
namespace {

using namespace wide;
using Limits = std::numeric_limits<long double>;

constexpr double kTiny = 0x1p-70;   // below: x is lost beside 1
constexpr double kSmall = 0x1p-18;  // below: a series to x^4 does better than two parts of 1 + x
constexpr double kLarge = 0x1p40;   // from here on 1 is lost beside x^2

// ln(x * 2^twos). The high part of x is positive and normal, the low part within its last places.
inline long double logarithm(Number x, int twos = 0) {
  const Encoding encoding = encodingOf(x.high);
  const int exponent = encoding.signAndExponent - Encoding::kBias;
  const double* const row = kLogarithms[((encoding.significand >> 54) + 1) / 2 - 256];
  const Number ln2 = entry(kLogarithms[256]), lnOfRow = entry(row);
  const long double reciprocal = row[2], k = exponent + twos;

  // 2^-exponent itself may be subnormal.
  const long double twiceScale = twoToThe(1 - exponent);
  const long double m = x.high * twiceScale * 0.5, head = fixedHead(m);
  // r in three parts, the first two exact
  const long double first = head * reciprocal - 1, second = (m - head) * reciprocal;
  const long double third = x.low * twiceScale * 0.5 * reciprocal;
  const long double r = first + (second + third), s = r * r;
  const long double series = s * (r * (1.0 / 3 + s * (1.0 / 5 + s * (1.0 / 7))) -
                                  (0.5 + s * (0.25 + s * (1.0 / 6 + s * 0.125))));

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
  if (x > Limits::max()) return x;
  return x < Limits::min() ? logarithm({x * 0x1p64}, -64) : logarithm({x});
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
  if (x > Limits::max()) return x;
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
