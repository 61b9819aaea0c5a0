// What the scalar complex routines share: the rounding of a result, NaNs, and quarter turns.
#pragma once

#include "vecmath/complex/elements.h"
#include "vecmath/complex/scalar/routines.h"
#include "vecmath/lanes/bits.h"

namespace rud::parts {

inline Complex<double> result(long double re, long double im) {
  return withUnderflowFlag(Complex<double>{static_cast<double>(re), static_cast<double>(im)});
}

// Two quiet NaNs for an argument with a NaN part: each part's own where it has one.
inline Complex<double> nans(Complex<double> z) {
  const double re = isNan(z.re) ? z.re : z.im, im = isNan(z.im) ? z.im : z.re;
  return {re * re, im * im};
}

// What a change of sign does to that of a NaN.
enum class NanSign { kept, cleared };

inline double negated(double x, NanSign nanSign) {
  if (!isNan(x)) return -x;
  return nanSign == NanSign::kept ? x : copySign(x, 1.0);
}

inline Complex<double> timesI(Complex<double> z, NanSign nanSign) {
  return {negated(z.im, nanSign), z.re};
}

// -i f(iz): a circular function from its odd hyperbolic counterpart.
inline Complex<double> turned(Complex<double> (*f)(Complex<double>), Complex<double> z,
                              NanSign nanSign) {
  const Complex<double> w = f(timesI(z, nanSign));
  return {w.im, negated(w.re, nanSign)};
}

}  // namespace rud::parts
