// For the roots and their powers: squares in two parts, and what the mode makes of small numbers.
#pragma once

#include <cstdint>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/real/bits.h"
#include "vecmath/real/lanes.h"

namespace rud {

// Patterns that shift right without their sign, and whose sums may wrap.
using Pattern2 = std::uint64_t __attribute__((vector_size(16)));

// The lanes outside [low, high), NaNs among them, as a mask. By intrinsics: the compiler takes an &
// of two comparisons of doubles apart into scalar code.
inline int outside(Double2 x, double low, double high) {
  return 3 ^ _mm_movemask_pd(
                 _mm_and_pd(_mm_cmpge_pd(x, _mm_set1_pd(low)), _mm_cmplt_pd(x, _mm_set1_pd(high))));
}
inline int outside(Float4 x, float low, float high) {
  return 15 ^ _mm_movemask_ps(_mm_and_ps(_mm_cmpge_ps(x, _mm_set1_ps(low)),
                                         _mm_cmplt_ps(x, _mm_set1_ps(high))));
}

// The upper 26 bits of x: products of two such numbers are exact.
inline Double2 upperPart(Double2 x) { return fromBits(bits(x) & ~0x7FFFFFF); }

// x * x = high + low, high without error.
struct Square {
  Double2 high, low;
};
inline Square squared(Double2 x) {
  const Double2 upper = upperPart(x);
  return {upper * upper, (x - upper) * (x + upper)};
}

// 0 in place of a subnormal x when the thread's mode flushes them.
template <class T>
T flushedByMode(T x) {
  return isBelowNormal(x) && modeFlushesDenormals() ? copySign(T{0}, x) : x;
}

}  // namespace rud
