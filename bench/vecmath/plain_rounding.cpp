/*
 * Defines the plain rounding loops, and two that split numbers into whole part and fraction.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Floor, std::floor(x))
PLAIN_UNARY(Ceil, std::ceil(x))
PLAIN_UNARY(Trunc, std::trunc(x))
PLAIN_UNARY(Round, std::round(x))
PLAIN_UNARY(NearbyInt, std::nearbyint(x))
PLAIN_UNARY(Rint, std::rint(x))
PLAIN_UNARY(Frac, x - std::trunc(x))

namespace plain {
void dModf(std::int32_t n, const double* a, double* r1, double* r2) {
  // Both parts keep the sign of the input: -2.5 gives -2 in r1 and -0.5 in r2.
  for (std::int32_t i = 0; i < n; ++i) r2[i] = std::modf(a[i], &r1[i]);
}
void sModf(std::int32_t n, const float* a, float* r1, float* r2) {
  for (std::int32_t i = 0; i < n; ++i) r2[i] = std::modf(a[i], &r1[i]);
}
}  // namespace plain
