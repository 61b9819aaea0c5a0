// ARS-5: each value of a 128-bit counter becomes four words, by five rounds of the processor's AES
// instructions under a simple key schedule. Eight blocks at a time hide the latency of the rounds.

#include <wmmintrin.h>

#include <algorithm>
#include <cstring>

#include "platform/processor.h"
#include "random/generators/counter.h"
#include "random/generators/uniform.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

struct Ars5State {
  StreamState header;
  std::uint32_t key[4];
  std::uint32_t counter[4];  // of the next block to compute, lowest word first
  std::uint32_t index;       // words of the block that are still to deliver
  std::uint32_t block[4];    // the last one computed
  std::uint32_t reserved;
};
static_assert(sizeof(Ars5State) == 72);

__attribute__((target("aes"))) void Ars5Blocks(const std::uint32_t* key, Counter counter,
                                               std::ptrdiff_t count, std::uint32_t* r) {
  constexpr int kAtOnce = 8;
  __m128i keys[6];
  keys[0] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(key));
  const __m128i weyl = _mm_set_epi64x(0xBB67AE8584CAA73B, 0x9E3779B97F4A7C15);
  for (int i = 1; i < 6; ++i) keys[i] = _mm_add_epi64(keys[i - 1], weyl);
  const auto run = [&](int blocks) __attribute__((target("aes"), always_inline)) {
    __m128i v[kAtOnce];
    for (int b = 0; b < blocks; ++b, counter = counter + 1) {
      v[b] = _mm_xor_si128(_mm_set_epi64x(counter.high, counter.low), keys[0]);
    }
    for (int round = 1; round < 5; ++round) {
      for (int b = 0; b < blocks; ++b) v[b] = _mm_aesenc_si128(v[b], keys[round]);
    }
    for (int b = 0; b < blocks; ++b, r += 4) {
      _mm_storeu_si128(reinterpret_cast<__m128i*>(r), _mm_aesenclast_si128(v[b], keys[5]));
    }
  };
  for (; count >= kAtOnce; count -= kAtOnce) run(kAtOnce);
  for (; count > 0; --count) run(1);
}

// Gives n words to take(words, count) in pieces. What is left of the last block stays in the
// buffer; a request that ends with a whole block fills it with the next one all the same.
template <class Take>
void deliver(Ars5State* state, std::ptrdiff_t n, Take take) {
  const auto fromBuffer = [&] {
    const std::ptrdiff_t count = std::min<std::ptrdiff_t>(state->index, n);
    take(state->block + 4 - state->index, count);
    state->index -= static_cast<std::uint32_t>(count);
    n -= count;
  };
  fromBuffer();
  if (n <= 0) return;
  Counter counter = Counter::load(state->counter);
  constexpr std::ptrdiff_t kBlocks = 256;
  alignas(16) std::uint32_t words[4 * kBlocks];
  while (n >= 4) {
    const std::ptrdiff_t blocks = std::min(n / 4, kBlocks);
    Ars5Blocks(state->key, counter, blocks, words);
    take(words, 4 * blocks);
    counter = counter + blocks;
    n -= 4 * blocks;
  }
  Ars5Blocks(state->key, counter, 1, state->block);
  (counter + 1).store(state->counter);
  state->index = 4;
  fromBuffer();
}

void skip(Ars5State* state, std::uint64_t n) {
  if (n <= state->index) {
    state->index -= static_cast<std::uint32_t>(n);
    return;
  }
  const std::uint64_t beyond = n - state->index;
  const Counter last = Counter::load(state->counter) + (beyond - 1) / 4;
  state->index = static_cast<std::uint32_t>(-beyond & 3);
  if (state->index) Ars5Blocks(state->key, last, 1, state->block);
  (last + 1).store(state->counter);
}

template <class T, class Convert>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, Convert convert) {
  if (!processorHasAes()) return RngStatusNoAes;
  deliver(reinterpret_cast<Ars5State*>(stream), std::max(n, 0),
          [&](const std::uint32_t* words, std::ptrdiff_t count) {
            convert(words, count, r);
            r += count;
          });
  return RngStatusOk;
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, T a, T b) {
  return draw(stream, n, r, Centred<T>::on(a, b));
}
std::int32_t draw(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  return draw(stream, n, r, kAsTheyAre);
}

}  // namespace

bool ars5StateValid(const StreamState* stream) {
  return reinterpret_cast<const Ars5State*>(stream)->index <= 4;
}

}  // namespace rud

using namespace rud;

int32_t __nepBRngARS5InitStream(int32_t method, StreamState* stream, int32_t n,
                                const uint32_t* params) {
  auto* state = reinterpret_cast<Ars5State*>(stream);
  return initialise(
      method,
      [&] {
        for (int i = 0; i < 4; ++i) state->key[i] = seedWord(n, params, i);
        for (int i = 0; i < 4; ++i) state->counter[i] = seedWord(n, params, 4 + i);
        state->index = 0;
        std::memset(state->block, 0, sizeof state->block);
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; },
      [&] {
        if (!processorHasAes()) return RngStatusNoAes;
        skip(state, skipCount(params));
        return RngStatusOk;
      });
}

RUD_GENERATOR_OUTPUTS(ARS5, draw);

int32_t __nepCPUisAES(void) { return processorHasAes(); }
