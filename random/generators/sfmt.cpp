// SFMT19937: a Mersenne twister whose words are blocks of 128 bits, delivered as they are.
//
// The stream goes through its window by whole blocks. What a call leaves of its last block waits in
// the state for the next call.

#include <emmintrin.h>

#include <bit>

#include "random/generators/f2jump.h"
#include "random/generators/uniform.h"
#include "random/generators/window.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

#include "tables/charpoly.inc"

// Generates 128-bit blocks in a window of 156 and delivers them word by word. A draw first uses up
// the words set aside, then takes whole blocks, and sets aside what it did not want of the last
// one. Skipping follows the same order, by drawing, running ahead or jumping according to
// distance. Seeding leaves the window used up, so the first draw has to make new blocks.
constexpr int kWords = 624;

struct Sfmt19937State {
  StreamState header;
  std::uint32_t w[kWords];
  // Words from here on are still to deliver; 624 means that the window is used up.
  std::uint32_t index;  // a multiple of 4
  // Three are enough, since a block is taken only when at least one of its words is wanted.
  std::uint32_t leftover[3];
  std::uint32_t leftoverPos;
  std::uint32_t leftoverCount;
};
static_assert(sizeof(Sfmt19937State) == 2536 && offsetof(Sfmt19937State, leftoverPos) == 2528);

Sfmt19937State& stateOf(StreamState* stream) { return *reinterpret_cast<Sfmt19937State*>(stream); }

// count is a multiple of 4.
void extend(std::uint32_t* words, std::ptrdiff_t count) {
  const auto block = [&](std::ptrdiff_t i) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(words + i));
  };
  const __m128i mask = _mm_set_epi32(0xBFFFFFF6, 0xBFFAFFFF, 0xDDFECB7F, 0xDFFFFFEF);
  // Each block depends on the two just before it, so the blocks have to be made in order.
  __m128i previous = block(-8), last = block(-4);
  for (std::ptrdiff_t i = 0; i < count; i += 4) {
    // The window must lie directly before the output: the oldest block is 624 words back, the
    // middle one 122 blocks after that.
    const __m128i oldest = block(i - kWords), middle = block(i - kWords + 4 * 122);
    const __m128i next = oldest ^ _mm_slli_si128(oldest, 1) ^ (_mm_srli_epi32(middle, 11) & mask) ^
                         _mm_srli_si128(previous, 1) ^ _mm_slli_epi32(last, 18);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(words + i), next);
    previous = last;
    last = next;
  }
}

// Sets aside the last words before the index.
void keepLeftover(Sfmt19937State& state, int count) {
  // Returning early also protects words still waiting, when a draw needed only some of them and
  // took no block.
  if (count == 0) return;
  std::copy_n(state.w + state.index - count, count, state.leftover);
  state.leftoverPos = 0;
  state.leftoverCount = count;
}

template <class Take>
void draw(Sfmt19937State& state, std::uint64_t count, Take take) {
  const auto waiting = std::min<std::uint64_t>(count, state.leftoverCount - state.leftoverPos);
  take(state.leftover + state.leftoverPos, waiting);
  state.leftoverPos += waiting;
  count -= waiting;

  // Rounds up to whole blocks: 5 words take 8, and 3 are set aside.
  const std::uint64_t blocks = (count + 3) / 4 * 4;
  std::uint64_t open = count;
  takeNext(state.w, state.index, blocks, extend, [&](const std::uint32_t* words, std::ptrdiff_t n) {
    // Holds back the unwanted end of the last block, which keepLeftover then copies from the
    // window.
    const auto wanted = std::min<std::uint64_t>(n, open);
    take(words, wanted);
    open -= wanted;
  });
  keepLeftover(state, blocks - count);
}

template <class T, class Convert>
std::int32_t deliver(StreamState* stream, std::int32_t n, T* r, Convert convert) {
  // A negative n would turn into a huge unsigned count.
  draw(stateOf(stream), std::max(n, 0), [&](const std::uint32_t* words, std::ptrdiff_t count) {
    convert(words, count, r);
    r += count;
  });
  return RngStatusOk;
}

// The published seeding by an array of any length.
void seed(Sfmt19937State& state, std::int32_t n, const std::uint32_t* params) {
  constexpr std::uint32_t kOne = 1;
  // Without parameters the key is the single word 1, the same as n = 1 with that word.
  const std::uint32_t* key = n > 0 ? params : &kOne;
  const std::uint32_t length = std::max(n, 1);
  std::uint32_t* w = state.w;
  std::fill_n(w, kWords, 0x8B8B8B8B);

  // Four words a lag apart around the ring; i is the place of the first.
  std::uint32_t i = 0;
  const auto at = [&](std::uint32_t lag) -> std::uint32_t& { return w[(i + lag) % kWords]; };
  const auto mixed = [](std::uint32_t x) { return x ^ x >> 27; };
  const auto addIn = [&](std::uint32_t value) {
    std::uint32_t r = mixed(at(0) ^ at(306) ^ at(623)) * 1664525;
    // This place gets r before the value is added, and the place at lag 317 after it; the order is
    // part of the result.
    at(306) += r;
    r += value;
    at(317) += r;
    at(0) = r;
    i = (i + 1) % kWords;
  };
  addIn(length);
  // With the length step before, at least 624 steps are made, so each place is set at least once;
  // a longer key is used to its end.
  const std::uint32_t rounds = std::max<std::uint32_t>(length, kWords - 1);
  // The argument uses i before addIn moves it on. Past the end of the key only i is mixed in.
  for (std::uint32_t j = 0; j < rounds; ++j) addIn(i + (j < length ? key[j] : 0));
  for (int j = 0; j < kWords; ++j) {
    std::uint32_t r = mixed(at(0) + at(306) + at(623)) * 1566083941;
    at(306) ^= r;
    r -= i;
    at(317) ^= r;
    at(0) = r;
    i = (i + 1) % kWords;
  }

  // With an odd sum of these bits the state lies on a cycle of the full length.
  constexpr std::uint32_t Sfmt19937Parity[4] = {0x00000001, 0x00000000, 0x00000000, 0x13C9E684};
  std::uint32_t sum = 0;
  for (int k = 0; k < 4; ++k) sum ^= w[k] & Sfmt19937Parity[k];
  // XOR keeps the parity of the bit count, so the sum stands for all four words. Bit 0 of w[0] is
  // among the chosen bits, and flipping it makes the count odd.
  if (std::popcount(sum) % 2 == 0) w[0] ^= 1;

  state.index = kWords;
  state.leftoverPos = state.leftoverCount = 0;
}

// One step of the sequence is a block of 4 words, so jump counts in blocks.
const F2Sequence kSequence = {kWords, 4, Sfmt19937CharPoly, extend};

std::int32_t skip(Sfmt19937State& state, std::uint64_t count) {
  // What can be skipped without new blocks: the words set aside and the rest of the window.
  const std::uint64_t held =
      state.leftoverCount - state.leftoverPos + (kWords - std::uint64_t{state.index});
  if (count <= held) {
    draw(state, count, kDiscard);
    return RngStatusOk;
  }
  count -= held;
  // Rounds up without adding to count, which could overflow for a count near 2^64.
  const std::uint64_t blocks = count / 4 + (count % 4 != 0);
  if (count < kWorthAJump) {
    runAhead(state.w, 4 * blocks, extend, kDiscard);
  } else {
    const std::int32_t status = jump(state.w, kSequence, blocks);
    if (status != RngStatusOk) return status;
  }
  state.index = kWords;
  // Marks the old words as used up, because keepLeftover changes nothing when its count is 0.
  state.leftoverPos = state.leftoverCount;
  // For 10 words beyond those held, 3 blocks are made and the last 2 words of the window, w[622]
  // and w[623], are kept.
  keepLeftover(state, 4 * blocks - count);
  return RngStatusOk;
}

}  // namespace

bool sfmt19937StateValid(const StreamState* stream) {
  const auto& state = *reinterpret_cast<const Sfmt19937State*>(stream);
  // The order of the two positions matters: draw subtracts them unsigned, and a position past the
  // count would wrap.
  return state.index <= kWords && state.index % 4 == 0 &&
         state.leftoverPos <= state.leftoverCount &&
         state.leftoverCount <= std::size(state.leftover);
}

}  // namespace rud

using namespace rud;

int32_t __nepBRngSFMT19937InitStream(int32_t method, StreamState* stream, int32_t n,
                                     const uint32_t* params) {
  Sfmt19937State& state = stateOf(stream);
  return initialise(
      method,
      [&] {
        seed(state, n, params);
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; }, [&] { return skip(state, skipCount(params)); });
}
int32_t __nepsBRngSFMT19937(StreamState* stream, int32_t n, float* r, float a, float b) {
  // Worked out in double and rounded to float once, so that low + high can't overflow for large
  // bounds.
  const double low = a, high = b;
  return deliver(stream, n, r,
                 Centred<float>{static_cast<float>((high - low) * 0x1p-32),
                                static_cast<float>((low + high) * 0.5)});
}
int32_t __nepdBRngSFMT19937(StreamState* stream, int32_t n, double* r, double a, double b) {
  return deliver(stream, n, r, Centred<double>::on(a, b));
}
int32_t __nepiBRngSFMT19937(StreamState* stream, int32_t n, uint32_t* r) {
  return deliver(stream, n, r, kAsTheyAre);
}
