// x <- a x mod 2^31 - 1. Eight values at a time, each a^8 times the one before it in its lane.

#include "random/generators/chunked.h"
#include "random/generators/modular.h"
#include "random/generators/uniform.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

struct Mcg31m1State {
  StreamState header;
  std::uint32_t x;  // the next value to deliver, never 0
  std::uint32_t a;
};
static_assert(sizeof(Mcg31m1State) == 24);

constexpr std::uint32_t kModulus = 0x7FFFFFFF;
constexpr std::uint32_t kMultiplier = 1132489760;
constexpr double kUnit = 0x1.00000002p-31;  // 1 / modulus

constexpr std::uint32_t times(std::uint32_t a, std::uint32_t x) { return timesMod(a, x, kModulus); }

// a x mod 2^31 - 1 in both 64-bit lanes. The sum of the product's two halves is below twice the
// modulus, and never the modulus itself: folding once more brings it below.
__m128i times(__m128i a, __m128i x) {
  const __m128i modulus = _mm_set1_epi64x(kModulus);
  const auto fold = [&](__m128i p) {
    return _mm_add_epi64(_mm_and_si128(p, modulus), _mm_srli_epi64(p, 31));
  };
  return fold(fold(_mm_mul_epu32(a, x)));
}

void produce(Mcg31m1State* state, std::ptrdiff_t n, std::uint32_t* r) {
  alignas(16) std::uint64_t lanes[8];
  std::uint32_t a8 = 1;
  for (std::uint64_t& lane : lanes) {
    lane = times(a8, state->x);
    a8 = times(a8, state->a);
  }
  const __m128i step = _mm_set1_epi64x(a8);
  __m128i x[4];
  for (int i = 0; i < 4; ++i) x[i] = _mm_load_si128(reinterpret_cast<const __m128i*>(lanes) + i);
  for (; n >= 8; n -= 8, r += 8) {
    for (int i = 0; i < 4; i += 2) {
      const __m128 words = _mm_shuffle_ps(_mm_castsi128_ps(x[i]), _mm_castsi128_ps(x[i + 1]), 0x88);
      _mm_storeu_ps(reinterpret_cast<float*>(r + 2 * i), words);
    }
    for (__m128i& lane : x) lane = times(step, lane);
  }
  for (int i = 0; i < 4; ++i) _mm_store_si128(reinterpret_cast<__m128i*>(lanes) + i, x[i]);
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = static_cast<std::uint32_t>(lanes[i]);
  state->x = static_cast<std::uint32_t>(lanes[n]);
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, double a, double b) {
  auto* state = reinterpret_cast<Mcg31m1State*>(stream);
  inChunks(
      n, r, [=](std::ptrdiff_t count, std::uint32_t* words) { produce(state, count, words); },
      FromLow(a, b, kUnit));
  return RngStatusOk;
}

std::int32_t draw(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  if (n > 0) produce(reinterpret_cast<Mcg31m1State*>(stream), n, r);
  return RngStatusOk;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t __nepBRngMCG31M1InitStream(int32_t method, StreamState* stream, int32_t n,
                                   const uint32_t* params) {
  return initialiseMultiplicative(
      method, *reinterpret_cast<Mcg31m1State*>(stream), n, params, kMultiplier,
      [&] { return seedWord(n, params, 0) % kModulus; },
      [](std::uint32_t a, std::uint32_t x) { return times(a, x); });
}

RUD_GENERATOR_OUTPUTS(MCG31M1, draw);
