// For all vector mathematics: four floats or two doubles in one register, with the operators of C.
#pragma once

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>

namespace rud {

using Float4 = float __attribute__((vector_size(16)));
using Double2 = double __attribute__((vector_size(16)));
using Int4 = std::int32_t __attribute__((vector_size(16)));
using Long2 = std::int64_t __attribute__((vector_size(16)));

// Patterns that shift right without their sign, and whose sums may wrap.
using Pattern4 = std::uint32_t __attribute__((vector_size(16)));
using Pattern2 = std::uint64_t __attribute__((vector_size(16)));

template <class T>
struct LanesOf;
template <>
struct LanesOf<float> {
  using Type = Float4;
};
template <>
struct LanesOf<double> {
  using Type = Double2;
};
template <class T>
using Lanes = typename LanesOf<T>::Type;
template <class T>
constexpr std::ptrdiff_t kLanes = 16 / sizeof(T);

inline Float4 load(const float* p) { return _mm_loadu_ps(p); }
inline Double2 load(const double* p) { return _mm_loadu_pd(p); }
inline void store(float* p, Float4 x) { _mm_storeu_ps(p, x); }
inline void store(double* p, Double2 x) { _mm_storeu_pd(p, x); }

inline Int4 bits(Float4 x) { return (Int4)x; }
inline Long2 bits(Double2 x) { return (Long2)x; }
inline Float4 fromBits(Int4 x) { return (Float4)x; }
inline Double2 fromBits(Long2 x) { return (Double2)x; }

inline Float4 magnitude(Float4 x) { return fromBits(bits(x) & 0x7FFFFFFF); }
inline Double2 magnitude(Double2 x) { return fromBits(bits(x) & 0x7FFFFFFFFFFFFFFF); }

inline Float4 copySign(Float4 size, Float4 sign) {
  return fromBits((bits(size) & 0x7FFFFFFF) | (bits(sign) & INT32_MIN));
}
inline Double2 copySign(Double2 size, Double2 sign) {
  return fromBits((bits(size) & INT64_MAX) | (bits(sign) & INT64_MIN));
}

// Lane i of a comparison's result as bit i.
inline int mask(Int4 flags) { return _mm_movemask_ps((__m128)flags); }
inline int mask(Long2 flags) { return _mm_movemask_pd((__m128d)flags); }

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

// Where a flag is set, yes, else no.
inline Float4 select(Int4 flags, Float4 yes, Float4 no) {
  return fromBits((flags & bits(yes)) | (~flags & bits(no)));
}
inline Double2 select(Long2 flags, Double2 yes, Double2 no) {
  return fromBits((flags & bits(yes)) | (~flags & bits(no)));
}

// x where a flag is set, else 0.
inline Float4 where(Int4 flags, Float4 x) { return fromBits(flags & bits(x)); }
inline Double2 where(Long2 flags, Double2 x) { return fromBits(flags & bits(x)); }

inline Double2 lowerHalf(Float4 x) { return _mm_cvtps_pd(x); }
inline Double2 upperHalf(Float4 x) { return _mm_cvtps_pd(_mm_movehl_ps(x, x)); }
inline Float4 narrow(Double2 lower, Double2 upper) {
  return _mm_movelh_ps(_mm_cvtpd_ps(lower), _mm_cvtpd_ps(upper));
}

// Single precision computed in double: the formula sees two lanes at a time.
template <class Formula>
inline Float4 inDoubles(Float4 x, Formula formula) {
  return narrow(formula(lowerHalf(x)), formula(upperHalf(x)));
}

// The low 16 bits of each 64-bit lane: enough for an index into a table. The compiler's way to take
// a whole upper lane (movhlps) has to wait for the result of the round before, and halves the speed
// of a loop.
template <int kLane>
inline unsigned low16(Long2 x) {
  return static_cast<unsigned>(_mm_extract_epi16((__m128i)x, kLane * 4));
}

// {table[index0], table[index1]}, the indices being the low bits of the lanes under a mask.
inline Double2 lookUp(const double* table, Long2 index, unsigned mask) {
  return Double2{table[low16<0>(index) & mask], table[low16<1>(index) & mask]};
}

// Rows of two numbers, one row a lane.
struct Pairs {
  Double2 first, second;
};
inline Pairs loadPairs(const double* row0, const double* row1) {
  const __m128d pair0 = _mm_load_pd(row0), pair1 = _mm_load_pd(row1);
  return {_mm_unpacklo_pd(pair0, pair1), _mm_unpackhi_pd(pair0, pair1)};
}
inline Pairs lookUp(const double (*rows)[2], Long2 index, unsigned mask) {
  return loadPairs(rows[low16<0>(index) & mask], rows[low16<1>(index) & mask]);
}

}  // namespace rud
