// For random/distributions: numbers in single precision as counts.
#pragma once

#include <cstdint>

#include "vecmath/lanes/lanewise.h"

namespace rud {

// Toward zero, beyond 2^31 too.
inline float whole(float x) {
  return x < 0x1p23f ? static_cast<float>(_mm_cvttss_si32(_mm_set_ss(x))) : x;
}

// Toward zero, at most 2^31 - 1; 0 for negative numbers and NaNs.
inline Ints toCounts(Floats x) {
  const Floats positive = _mm_max_ps(x, _mm_setzero_ps());
  // The processor gives -2^31 for what is too large.
  return (Ints)_mm_cvttps_epi32(positive) ^ (positive >= 0x1p31f);
}

// r[i] = formula(x[i]) as a count, for registers of numbers. In place when x stands in r.
template <class Formula>
void toCounts(std::int32_t n, const float* x, std::int32_t* r, Formula formula) {
  lanewise(
      n, reinterpret_cast<float*>(r), [=](Floats x) { return (Floats)toCounts(formula(x)); }, x);
}

}  // namespace rud
