// For random/generators: 32-bit words to numbers on [a, b).
//
// The order of operations decides the last bits, and callers rely on them: each operation rounds
// once, under the caller's control. a and b are the interval of one call.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace rud {

// Raw words.
constexpr auto kAsTheyAre = [](const std::uint32_t* words, std::ptrdiff_t n, std::uint32_t* r) {
  std::copy_n(words, n, r);
};

// An unsigned word times a scale, from a: word * scale + a in double; a float is rounded once more.
struct FromLow {
  double scale, low;

  // The unit is 2^-32 for words that fill 32 bits.
  FromLow(double a, double b, double unit = 0x1p-32) : scale((b - a) * unit), low(a) {}

  void operator()(const std::uint32_t* words, std::ptrdiff_t n, double* r) const {
    std::ptrdiff_t i = 0;
    for (; i + 4 <= n; i += 4) {
      const __m128i w = _mm_loadu_si128(reinterpret_cast<const __m128i*>(words + i));
      _mm_storeu_pd(r + i, convert(lower(w)));
      _mm_storeu_pd(r + i + 2, convert(upper(w)));
    }
    for (; i < n; ++i) r[i] = words[i] * scale + low;
  }
  void operator()(const std::uint32_t* words, std::ptrdiff_t n, float* r) const {
    std::ptrdiff_t i = 0;
    for (; i + 4 <= n; i += 4) {
      const __m128i w = _mm_loadu_si128(reinterpret_cast<const __m128i*>(words + i));
      _mm_storeu_ps(
          r + i, _mm_movelh_ps(_mm_cvtpd_ps(convert(lower(w))), _mm_cvtpd_ps(convert(upper(w)))));
    }
    for (; i < n; ++i) r[i] = static_cast<float>(words[i] * scale + low);
  }

 private:
  // A word below the pattern of 2^52 is the double 2^52 + word.
  static __m128d exact(__m128i pattern) {
    return _mm_sub_pd(_mm_castsi128_pd(pattern), _mm_set1_pd(0x1p52));
  }
  static __m128i exponent() { return _mm_set1_epi32(0x43300000); }
  static __m128d lower(__m128i w) { return exact(_mm_unpacklo_epi32(w, exponent())); }
  static __m128d upper(__m128i w) { return exact(_mm_unpackhi_epi32(w, exponent())); }
  __m128d convert(__m128d w) const {
    return _mm_add_pd(_mm_mul_pd(w, _mm_set1_pd(scale)), _mm_set1_pd(low));
  }
};

// A word read as signed, around the middle of the interval: word * scale + middle, all in T.
template <class T>
struct Centred {
  T scale, middle;

  static Centred on(T a, T b) { return {(b - a) * T(0x1p-32), (a + b) * T(0.5)}; }

  void operator()(const std::uint32_t* words, std::ptrdiff_t n, T* r) const {
    for (std::ptrdiff_t i = 0; i < n; ++i) {
      r[i] = static_cast<T>(static_cast<std::int32_t>(words[i])) * scale + middle;
    }
  }
};

}  // namespace rud
