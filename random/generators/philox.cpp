// Philox4x32-10: each value of a 128-bit counter becomes four words, by ten rounds of multiplying
// and mixing. Several counters at a time, a word to a 64-bit lane; what gathers in the upper halves
// is never looked at.

#include <immintrin.h>

#include <algorithm>
#include <cstring>

#include "platform/processor.h"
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

template <int kLanes>
struct Lanes64 {
  typedef std::uint64_t Words __attribute__((vector_size(8 * kLanes)));
  typedef std::int32_t Halves __attribute__((vector_size(8 * kLanes)));
};

// The product of the lower halves of each lane.
template <int kLanes, class Words = typename Lanes64<kLanes>::Words>
inline __attribute__((always_inline)) Words times(std::uint32_t m, Words x) {
  using Halves = typename Lanes64<kLanes>::Halves;
  if constexpr (kLanes == 4) {
    return (Words)__builtin_ia32_pmuludq256((Halves)x, (Halves)(Words{} + m));
  } else {
    return (Words)__builtin_ia32_pmuludq128((Halves)x, (Halves)(Words{} + m));
  }
}

// Computes whole groups of blocks, of 2 * kLanes each, and returns their number of words.
template <int kLanes>
inline __attribute__((always_inline)) std::ptrdiff_t computeGroups(const std::uint32_t* key,
                                                                   Counter counter,
                                                                   std::ptrdiff_t n,
                                                                   std::uint32_t* r) {
  using Words = typename Lanes64<kLanes>::Words;
  constexpr std::ptrdiff_t kGroup = 8 * kLanes;
  const std::ptrdiff_t groups = n / kGroup;
  if (groups == 0) return 0;
  Words k0[10], k1[10];
  for (std::uint32_t i = 0; i < 10; ++i) {
    k0[i] = Words{} + (key[0] + i * 0x9E3779B9);
    k1[i] = Words{} + (key[1] + i * 0xBB67AE85);
  }
  // In the order that the stores expect.
  Words steps = {0, 1};
  if constexpr (kLanes == 4) steps = Words{0, 2, 1, 3};
  for (std::ptrdiff_t i = 0; i < groups; ++i) {
    Words x[2][4];
    for (auto& set : x) {
      set[0] = steps + counter.low;
      set[1] = set[0] >> 32;
      set[2] = counter.high - (Words)(set[0] < steps);  // a true lane is -1
      set[3] = set[2] >> 32;
      counter = counter + kLanes;
    }
    for (int round = 0; round < 10; ++round) {
      for (auto& set : x) {
        const Words p0 = times<kLanes>(0xD2511F53, set[0]), p1 = times<kLanes>(0xCD9E8D57, set[2]);
        set[0] = p1 >> 32 ^ (set[1] ^ k0[round]);
        set[2] = p0 >> 32 ^ (set[3] ^ k1[round]);
        set[1] = p1;
        set[3] = p0;
      }
    }
    for (auto& set : x) {
      const Words front = (set[0] & 0xFFFFFFFF) | set[1] << 32;
      const Words back = (set[2] & 0xFFFFFFFF) | set[3] << 32;
      Words first, second;
      if constexpr (kLanes == 4) {
        first = __builtin_shufflevector(front, back, 0, 4, 2, 6);
        second = __builtin_shufflevector(front, back, 1, 5, 3, 7);
      } else {
        first = __builtin_shufflevector(front, back, 0, 2);
        second = __builtin_shufflevector(front, back, 1, 3);
      }
      std::memcpy(r, &first, sizeof first);
      std::memcpy(r + 2 * kLanes, &second, sizeof second);
      r += 4 * kLanes;
    }
  }
  return groups * kGroup;
}

std::ptrdiff_t narrowGroups(const std::uint32_t* key, Counter counter, std::ptrdiff_t n,
                            std::uint32_t* r) {
  return computeGroups<2>(key, counter, n, r);
}
__attribute__((target("avx2"))) std::ptrdiff_t wideGroups(const std::uint32_t* key, Counter counter,
                                                          std::ptrdiff_t n, std::uint32_t* r) {
  return computeGroups<4>(key, counter, n, r);
}

// The first n words of the blocks from a counter on.
void compute(const std::uint32_t* key, Counter counter, std::ptrdiff_t n, std::uint32_t* r) {
  std::ptrdiff_t done = vectorBytes >= 32 ? wideGroups(key, counter, n, r) : 0;
  done += narrowGroups(key, counter + done / 4, n - done, r + done);
  if (done == n) return;
  std::uint32_t words[16];
  narrowGroups(key, counter + done / 4, 16, words);
  std::memcpy(r + done, words, (n - done) * sizeof *r);
}

// Moves past n words. The block of the last one is kept.
void skip(Philox4x32x10State* state, std::uint64_t n) {
  if (n <= state->index) {
    state->index -= static_cast<std::uint32_t>(n);
    return;
  }
  const std::uint64_t beyond = n - state->index;
  const Counter last = Counter::load(state->counter) + (beyond - 1) / 4;
  compute(state->key, last, 4, state->block);
  state->index = static_cast<std::uint32_t>(-beyond & 3);
  (last + 1).store(state->counter);
}

void produce(Philox4x32x10State* state, std::ptrdiff_t n, std::uint32_t* r) {
  const std::ptrdiff_t wanted = n;
  const std::ptrdiff_t buffered = std::min<std::ptrdiff_t>(state->index, n);
  std::memcpy(r, state->block + 4 - state->index, buffered * sizeof *r);
  r += buffered;
  n -= buffered;
  compute(state->key, Counter::load(state->counter), n, r);
  skip(state, wanted);
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, T a, T b) {
  auto* state = reinterpret_cast<Philox4x32x10State*>(stream);
  inChunks(
      n, r, [=](std::ptrdiff_t count, std::uint32_t* words) { produce(state, count, words); },
      Centred<T>::on(a, b));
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
        for (int i = 0; i < 2; ++i) state->key[i] = seedWord(n, params, i);
        for (int i = 0; i < 4; ++i) state->counter[i] = seedWord(n, params, 2 + i);
        state->index = 0;
        std::memset(state->block, 0, sizeof state->block);
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; },
      [&] {
        skip(state, skipCount(params));
        return RngStatusOk;
      });
}

RUD_GENERATOR_OUTPUTS(PHILOX4X32X10, draw);
