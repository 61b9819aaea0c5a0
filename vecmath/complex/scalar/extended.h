// The real functions under the complex routines, in the 64 bits of the x87 unit: so a double that
// is made of a few of them is nearly always the nearest one.
//
// They expect the control that routines.h names, and report nothing. An argument outside the domain
// gives a NaN and the invalid flag, a pole an infinity and the divide-by-zero flag.
#pragma once

#include <cmath>

#include "vecmath/complex/scalar/wide.h"

namespace rud {

inline long double ScalarFabsL(long double x) { return std::fabs(x); }
inline long double ScalarFabs(double x) { return std::fabs(x); }
inline float ScalarFabsf(float x) { return std::fabs(x); }
inline long double ScalarSqrtL(long double x) { return std::sqrt(x); }

long double ScalarExpL(long double x);
long double ScalarSinhL(long double x);
long double ScalarCoshL(long double x);
void ScalarSinhCoshL(long double x, long double* sinhOut, long double* coshOut);
long double ScalarTanhL(long double x);

// Angles are doubles: the table of 1/(2 pi) reaches no further.
long double ScalarSinL(double x);
long double ScalarCosL(double x);
void ScalarSinCosL(double x, long double* sinOut, long double* cosOut);
long double ScalarTanL(double x);

long double ScalarLogL(long double x);
long double ScalarLog1pL(long double t);
long double ScalarAsinhL(long double x);
long double ScalarAcoshL(long double x);
long double ScalarAtanhL(long double x);

// The angle of the point (x, y), from -pi to pi; the signs of zeros count.
long double ScalarAtan2L(long double y, long double x);
long double ScalarAtanL(long double x);
long double ScalarAsinL(long double x);
long double ScalarAcosL(long double x);

// Sine and cosine before they are rounded, for results that 64 bits would not serve.
namespace wide {
struct Pair {
  Number odd, even;
};
Pair circular(double x);         // for finite x
Pair hyperbolic(long double x);  // for |x| < 700
}  // namespace wide

}  // namespace rud
