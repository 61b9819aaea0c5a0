/*
 * Defines the plain trigonometric loops, and two that return sine and cosine together.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Sin, std::sin(x))
PLAIN_UNARY(Cos, std::cos(x))
PLAIN_UNARY(Tan, std::tan(x))

namespace plain {

template <class T>
void sinCos(std::int32_t n, const T* a, T* r1, T* r2) {
  for (std::int32_t i = 0; i < n; ++i) {
    // The overload follows T, so the float loop stays in float. r1 must not be a, which is read
    // again for the cosine.
    r1[i] = std::sin(a[i]);
    r2[i] = std::cos(a[i]);
  }
}
void sSinCos(std::int32_t n, const float* a, float* r1, float* r2) { sinCos(n, a, r1, r2); }
void dSinCos(std::int32_t n, const double* a, double* r1, double* r2) { sinCos(n, a, r1, r2); }

}  // namespace plain
