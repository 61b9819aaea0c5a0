// x <- a x mod 2^59, a = 13^13. Four values at a time, each a^4 times the one before it in its
// lane.

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

#include "random/generators/modular.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

struct Mcg59State {
  StreamState header;
  alignas(8) std::uint64_t x;  // the next value to deliver, never 0
  alignas(8) std::uint64_t a;
};
static_assert(sizeof(Mcg59State) == 32);

constexpr std::uint64_t kMask = (std::uint64_t{1} << 59) - 1;
constexpr std::uint64_t kMultiplier = 302875106592253;

constexpr std::uint64_t times(std::uint64_t a, std::uint64_t x) { return a * x & kMask; }

// n values of 64 bits into an array that need not be aligned.
void produce(Mcg59State* state, std::ptrdiff_t n, void* r) {
  std::uint64_t lanes[4], a4 = 1;
  for (std::uint64_t& lane : lanes) {
    lane = times(a4, state->x);
    a4 = times(a4, state->a);
  }
  auto* to = static_cast<char*>(r);
  for (; n >= 4; n -= 4) {
    for (std::uint64_t& lane : lanes) {
      std::memcpy(to, &lane, sizeof lane);
      to += sizeof lane;
      lane = times(a4, lane);
    }
  }
  std::memcpy(to, lanes, n * sizeof *lanes);
  state->x = lanes[n];
}

// The lower and the upper 32 bits of a value as exact doubles, the upper ones in their place.
__m128d lower(__m128i x) {
  const __m128i word = _mm_and_si128(x, _mm_set1_epi64x(0xFFFFFFFF));
  const __m128i power = _mm_castpd_si128(_mm_set1_pd(0x1p52));
  return _mm_sub_pd(_mm_castsi128_pd(_mm_or_si128(word, power)), _mm_set1_pd(0x1p52));
}
__m128d upper(__m128i x) {
  const __m128i power = _mm_castpd_si128(_mm_set1_pd(0x1p84));
  return _mm_sub_pd(_mm_castsi128_pd(_mm_or_si128(_mm_srli_epi64(x, 32), power)),
                    _mm_set1_pd(0x1p84));
}

// The order of the operations decides the last bit, and differs between the precisions.
void convert(__m128i x, __m128d scale, __m128d low, double* r) {
  const __m128d sum = _mm_add_pd(_mm_mul_pd(lower(x), scale), _mm_mul_pd(upper(x), scale));
  _mm_storeu_pd(r, _mm_add_pd(sum, low));
}
void convert(__m128i x, __m128d scale, __m128d low, float* r) {
  const __m128d whole = _mm_add_pd(lower(x), upper(x));
  const __m128 pair = _mm_cvtpd_ps(_mm_add_pd(_mm_mul_pd(whole, scale), low));
  _mm_storel_pi(reinterpret_cast<__m64*>(r), pair);
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, double a, double b) {
  constexpr std::ptrdiff_t kChunk = 512;
  const __m128d scale = _mm_set1_pd((b - a) * 0x1p-59), low = _mm_set1_pd(a);
  alignas(16) std::uint64_t x[kChunk];
  for (std::ptrdiff_t left = n; left > 0; left -= kChunk) {
    const std::ptrdiff_t count = std::min(left, kChunk);
    produce(reinterpret_cast<Mcg59State*>(stream), count, x);
    const auto* pairs = reinterpret_cast<const __m128i*>(x);
    for (std::ptrdiff_t i = 0; i < count / 2; ++i, r += 2) {
      convert(_mm_load_si128(pairs + i), scale, low, r);
    }
    if (count % 2) {
      T pair[2];
      convert(_mm_set1_epi64x(x[count - 1]), scale, low, pair);
      *r++ = pair[0];
    }
  }
  return RngStatusOk;
}

// 64-bit values.
std::int32_t draw(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  if (n > 0) produce(reinterpret_cast<Mcg59State*>(stream), n, r);
  return RngStatusOk;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t __nepBRngMCG59InitStream(int32_t method, StreamState* stream, int32_t n,
                                 const uint32_t* params) {
  return initialiseMultiplicative(
      method, *reinterpret_cast<Mcg59State*>(stream), n, params, kMultiplier,
      [&] {
        return (seedWord(n, params, 0) | std::uint64_t{seedWord(n, params, 1)} << 32) & kMask;
      },
      times);
}

RUD_GENERATOR_OUTPUTS(MCG59, draw);
