/*
 * Defines plain loops for the error function, the normal distribution and their inverses, which
 * all go through inverseErf.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Erf, std::erf(x))
PLAIN_UNARY(Erfc, std::erfc(x))
PLAIN_UNARY(CdfNorm, decltype(x)(0.5) * std::erfc(x * decltype(x)(-0.7071067811865476)))

// A guess good to three digits and two steps of Newton's method.
template <class T>
static T inverseErf(T x) {
  const T a = T(0.147), l = std::log((1 - x) * (1 + x)),
          b = 2 / (T(3.14159265358979324) * a) + l / 2;
  // The root is never negative, so the sign of x is restored here.
  T y = std::copysign(std::sqrt(std::sqrt(b * b - l / a) - b), x);
  // The last two factors are the reciprocal of erf's slope at y.
  for (int i = 0; i < 2; ++i) y -= (std::erf(y) - x) * std::exp(y * y) * T(0.886226925452758);
  return y;
}
PLAIN_UNARY(ErfInv, inverseErf(x))
PLAIN_UNARY(ErfcInv, inverseErf(1 - x))
PLAIN_UNARY(CdfNormInv, decltype(x)(1.4142135623730951) * inverseErf(2 * x - 1))
