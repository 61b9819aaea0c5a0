// The inverse circular and hyperbolic functions of one complex number.
//
// Sine and cosine after Hull, Fairgrieve and Tang, "Implementing the complex arcsine and arccosine
// functions using exception handling" (1997); in extended precision no square leaves the range, and
// their formulas for the hard regions serve everywhere.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/parts.h"

namespace rud {
namespace {

using namespace parts;

constexpr double kInf = kInfinity<double>;
constexpr double kHalfPi = 0x1.921fb54442d18p+0;

// p + iq = cos(u - iv) lies on the ellipse with the foci -1 and 1 and the half axis A = cosh v.
// There p = A cos u, and height = A sin u.
struct Elliptic {
  long double v, height;
};

// For finite p >= 0 and q > 0. A is the mean of the distances R and S to the foci; A - 1 and A - p
// are put together from R - (p + 1) and S -+ |p - 1|, written so that nothing cancels.
Elliptic elliptic(long double p, long double q) {
  const long double q2 = q * q, toFar = p + 1, toNear = ScalarFabsL(p - 1);
  const long double farExcess = q2 / (ScalarSqrtL(toFar * toFar + q2) + toFar);
  const long double nearSum = ScalarSqrtL(toNear * toNear + q2) + toNear;
  const long double lesser = 0.5 * (farExcess + q2 / nearSum);
  const long double greater = 0.5 * (farExcess + nearSum);
  const long double overOne = p < 1 ? lesser : greater, overP = p < 1 ? greater : lesser;
  return {ScalarLog1pL(overOne + ScalarSqrtL(overOne * (overOne + 2))),
          ScalarSqrtL(overP * (overP + 2 * p))};
}

// u + iv with cos(u - iv) = x + i|y|, for z without a NaN.
Complex<double> arcCosine(Complex<double> z) {
  const long double x = z.re, p = ScalarFabs(z.re), q = ScalarFabs(z.im);
  if (hasInfinity(z)) return result(ScalarAtan2L(q, x), kInf);
  if (isZero(z.re)) return result(kHalfPi, ScalarAsinhL(q));
  if (isZero(z.im)) {
    return p < 1 ? result(ScalarAcosL(x), 0) : result(ScalarAtan2L(0, x), ScalarAcoshL(p));
  }
  const auto [v, height] = elliptic(p, q);
  return result(ScalarAtan2L(height, x), v);
}

// asinh(|x| + i|y|), for z without a NaN.
Complex<double> areaSine(Complex<double> z) {
  const long double p = ScalarFabs(z.im), q = ScalarFabs(z.re);
  if (hasInfinity(z)) return result(kInf, ScalarAtan2L(p, q));
  if (isZero(z.im)) return result(ScalarAsinhL(q), 0);
  if (isZero(z.re)) return p < 1 ? result(0, ScalarAsinL(p)) : result(ScalarAcoshL(p), kHalfPi);
  const auto [v, height] = elliptic(p, q);
  return result(v, ScalarAtan2L(p, height));
}

}  // namespace

Complex<double> ComplexAcos(Complex<double> z) {
  if (hasNan(z)) {
    const Complex<double> nan = nans(z);
    if (isZero(z.re)) return {kHalfPi, -nan.im};
    if (isInfinite(z.re)) return {nan.re, kInf};
    return {nan.re, isInfinite(z.im) ? -z.im : nan.im};
  }
  const auto [u, v] = arcCosine(z);
  return {u, copySign(v, -z.im)};
}

Complex<double> ComplexAcosh(Complex<double> z) {
  if (hasNan(z)) return {hasInfinity(z) ? kInf : nans(z).re, nans(z).im};
  const auto [u, v] = arcCosine(z);
  return {v, copySign(u, z.im)};
}

Complex<double> ComplexAsinh(Complex<double> z) {
  if (hasNan(z)) {
    const Complex<double> nan = nans(z);
    if (isInfinite(z.re)) return {z.re, nan.im};
    if (isInfinite(z.im)) return {kInf, nan.im};
    return {nan.re, isZero(z.im) ? z.im : nan.im};
  }
  const auto [v, u] = areaSine(z);
  return {copySign(v, z.re), copySign(u, z.im)};
}

// The real part is ln(|1 + z|^2 / |1 - z|^2) / 4, and the two squares differ by 4x. The imaginary
// part is half the angle of (1 + z)(1 - conj z): where its real part cancels, 2y outweighs that.
Complex<double> ComplexAtanh(Complex<double> z) {
  if (isNan(z.re)) return isInfinite(z.im) ? Complex<double>{0, copySign(kHalfPi, z.im)} : nans(z);
  const double zero = copySign(0.0, z.re);
  if (isInfinite(z.re) && !isNan(z.im)) return {zero, copySign(kHalfPi, z.im)};
  if (isZero(z.re) || hasInfinity(z)) return result(zero, ScalarAtanL(z.im));
  if (isNan(z.im)) return nans(z);

  const long double p = ScalarFabs(z.re), y = z.im;
  if (isZero(z.im) && p <= 1) return result(ScalarAtanhL(z.re), y);
  const long double y2 = y * y, toOne = 1 - p;
  const Complex<double> w = result(0.25 * ScalarLog1pL(4 * p / (toOne * toOne + y2)),
                                   0.5 * ScalarAtan2L(2 * y, toOne * (1 + p) - y2));
  return {copySign(w.re, z.re), w.im};
}

Complex<double> ComplexAsin(Complex<double> z) { return turned(ComplexAsinh, z, NanSign::kept); }
Complex<double> ComplexAtan(Complex<double> z) { return turned(ComplexAtanh, z, NanSign::kept); }

}  // namespace rud
