// The logarithms, the power and the square root of one complex number.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/parts.h"
#include "vecmath/complex/scalar/wide.h"

namespace rud {
namespace {

using namespace parts;

constexpr long double kLog10OfE = 0.434294481903251827651128918916605082L;

// ln |z|
long double lnModulus(Complex<double> z) {
  if (hasInfinity(z)) return kInfinity<double>;
  if (hasNan(z)) return nans(z).re;
  const long double a = ScalarFabs(z.re), b = ScalarFabs(z.im), square = a * a + b * b;
  if (square < 0.5 || square > 2) return 0.5 * ScalarLogL(square);

  // Near the unit circle |z|^2 - 1 may cancel down to the last bits of the smaller square. With
  // the terms in falling order, a sum is rounded only when no later one can cancel it.
  const long double larger = a > b ? a : b, smaller = a > b ? b : a;
  const wide::Number first = wide::exactProduct(larger, larger);
  const wide::Number second = wide::exactProduct(smaller, smaller);
  const wide::Number sum = wide::orderedSum(first.high, second.high);
  return 0.5 * ScalarLog1pL((((sum.high - 1) + sum.low) + first.low) + second.low);
}

// For finite z. The larger part of the root comes from a sum that doesn't cancel, and the smaller
// one from their product, y/2.
Complex<double> ComplexSqrtCore(Complex<double> z) {
  const long double a = ScalarFabs(z.re), b = ScalarFabs(z.im);
  long double larger, smaller;
  if (isZero(z.im)) {
    larger = ScalarSqrtL(a);
    smaller = 0;
  } else if (isZero(z.re)) {
    larger = smaller = ScalarSqrtL(0.5 * b);
  } else {
    larger = ScalarSqrtL(0.5 * (ScalarSqrtL(a * a + b * b) + a));
    smaller = 0.5 * b / larger;
  }
  const Complex<double> root = isNegative(z.re) ? result(smaller, larger) : result(larger, smaller);
  return {root.re, copySign(root.im, z.im)};
}

}  // namespace

Complex<double> ComplexLog(Complex<double> z) {
  return result(lnModulus(z), ScalarAtan2L(z.im, z.re));
}

Complex<double> ComplexLog10(Complex<double> z) {
  return result(lnModulus(z) * kLog10OfE, ScalarAtan2L(z.im, z.re) * kLog10OfE);
}

Complex<double> ComplexPow(Complex<double> a, Complex<double> b) {
  return ComplexExp(plainProduct(b, ComplexLog(a)));
}

Complex<double> ComplexSqrt(Complex<double> z) {
  constexpr double kInf = kInfinity<double>;
  const auto [x, y] = z;
  if (isFinite(z)) return ComplexSqrtCore(z);
  if (isInfinite(y)) return {kInf, y};
  if (!isInfinite(x)) return nans(z);
  if (isNan(y)) return isNegative(x) ? Complex<double>{y * y, kInf} : Complex<double>{kInf, y * y};
  if (isNegative(x)) return {0, copySign(kInf, y)};
  return {kInf, copySign(0.0, y)};
}

}  // namespace rud
