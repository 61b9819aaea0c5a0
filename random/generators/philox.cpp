// Philox4x32-10: each value of a 128-bit counter becomes four words, by ten rounds of multiplying
// and mixing. Two counters at a time, a word to a 64-bit lane; what gathers in the upper halves is
// never looked at.

#include <emmintrin.h>

#include <cstring>

#include "random/generators/chunked.h"
#include "random/generators/counter.h"
#include "random/generators/uniform.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

struct Philox4x32x10State {
  StreamState header;
  std::uint32_t key[2];
  std::uint32_t counter[4];  // of the next block to compute, lowest word first
  std::uint32_t index;       // words of the block that are still to deliver
  std::uint32_t block[4];    // the one that holds the last word delivered
  std::uint32_t reserved;
};
static_assert(sizeof(Philox4x32x10State) == 64);

constexpr int kSets = 2, kBlocks = 2 * kSets, kWords = 4 * kBlocks;

// The round keys, in both lanes.
struct RoundKeys {
  __m128i k0[10], k1[10];

  explicit RoundKeys(const std::uint32_t* key) {
    for (std::uint32_t r = 0; r < 10; ++r) {
      k0[r] = _mm_set1_epi64x(key[0] + r * 0x9E3779B9);
      k1[r] = _mm_set1_epi64x(key[1] + r * 0xBB67AE85);
    }
  }
};

void blocks(const RoundKeys& keys, Counter counter, std::uint32_t* r) {
  const __m128i m0 = _mm_set1_epi64x(0xD2511F53), m1 = _mm_set1_epi64x(0xCD9E8D57);
  __m128i x[kSets][4];
  for (auto& set : x) {
    const Counter second = counter + 1;
    set[0] = _mm_set_epi64x(second.low, counter.low);
    set[1] = _mm_srli_epi64(set[0], 32);
    set[2] = _mm_set_epi64x(second.high, counter.high);
    set[3] = _mm_srli_epi64(set[2], 32);
    counter = counter + 2;
  }
  for (int round = 0; round < 10; ++round) {
    for (auto& set : x) {
      const __m128i p0 = _mm_mul_epu32(m0, set[0]), p1 = _mm_mul_epu32(m1, set[2]);
      set[0] = _mm_xor_si128(_mm_srli_epi64(p1, 32), _mm_xor_si128(set[1], keys.k0[round]));
      set[2] = _mm_xor_si128(_mm_srli_epi64(p0, 32), _mm_xor_si128(set[3], keys.k1[round]));
      set[1] = p1;
      set[3] = p0;
    }
  }
  const __m128i word = _mm_set1_epi64x(0xFFFFFFFF);
  for (auto& set : x) {
    const __m128i front = _mm_or_si128(_mm_and_si128(set[0], word), _mm_slli_epi64(set[1], 32));
    const __m128i back = _mm_or_si128(_mm_and_si128(set[2], word), _mm_slli_epi64(set[3], 32));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(r), _mm_unpacklo_epi64(front, back));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(r + 4), _mm_unpackhi_epi64(front, back));
    r += 8;
  }
}

// The first n words, fewer than kWords, of the blocks from a counter on.
void partOfBlocks(const RoundKeys& keys, Counter counter, std::ptrdiff_t n, std::uint32_t* r) {
  std::uint32_t words[kWords];
  blocks(keys, counter, words);
  std::memcpy(r, words, n * sizeof *r);
}

// Moves past n words. The block of the last one is kept.
void skip(Philox4x32x10State* state, const RoundKeys& keys, std::uint64_t n) {
  if (n <= state->index) {
    state->index -= static_cast<std::uint32_t>(n);
    return;
  }
  const std::uint64_t beyond = n - state->index;
  const Counter last = Counter::load(state->counter) + (beyond - 1) / 4;
  partOfBlocks(keys, last, 4, state->block);
  state->index = static_cast<std::uint32_t>(-beyond & 3);
  (last + 1).store(state->counter);
}

void produce(Philox4x32x10State* state, std::ptrdiff_t n, std::uint32_t* r) {
  const std::ptrdiff_t wanted = n;
  const std::ptrdiff_t buffered = std::min<std::ptrdiff_t>(state->index, n);
  std::memcpy(r, state->block + 4 - state->index, buffered * sizeof *r);
  r += buffered;
  n -= buffered;
  const RoundKeys keys(state->key);
  Counter counter = Counter::load(state->counter);
  for (; n >= kWords; n -= kWords, r += kWords, counter = counter + kBlocks)
    blocks(keys, counter, r);
  if (n > 0) partOfBlocks(keys, counter, n, r);
  skip(state, keys, wanted);
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, T a, T b) {
  auto* state = reinterpret_cast<Philox4x32x10State*>(stream);
  inChunks(
      n, r, [=](std::ptrdiff_t count, std::uint32_t* words) { produce(state, count, words); },
      Centred<T>{(b - a) * T(0x1p-32), (a + b) * T(0.5)});
  return RngStatusOk;
}

std::int32_t draw(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  if (n > 0) produce(reinterpret_cast<Philox4x32x10State*>(stream), n, r);
  return RngStatusOk;
}

}  // namespace

bool philoxStateValid(const StreamState* stream) {
  return reinterpret_cast<const Philox4x32x10State*>(stream)->index <= 4;
}

}  // namespace rud

using namespace rud;

int32_t __nepBRngPHILOX4X32X10InitStream(int32_t method, StreamState* stream, int32_t n,
                                         const uint32_t* params) {
  auto* state = reinterpret_cast<Philox4x32x10State*>(stream);
  return initialise(
      method,
      [&] {
        const auto word = [&](int i) { return i < n ? params[i] : 0; };
        for (int i = 0; i < 2; ++i) state->key[i] = word(i);
        for (int i = 0; i < 4; ++i) state->counter[i] = word(2 + i);
        state->index = 0;
        std::memset(state->block, 0, sizeof state->block);
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; },
      [&] {
        skip(state, RoundKeys(state->key), skipCount(params));
        return RngStatusOk;
      });
}

RUD_GENERATOR_OUTPUTS(PHILOX4X32X10, draw);
