// Mersenne twisters: MT19937 and the 6024 members of the MT2203 family.
//
// Each word is made from three of the last N: the upper bits of the oldest and the lower bits of
// the next one go through a matrix and are added to a word in the middle. What is delivered is
// tempered first.

#include <type_traits>

#include "random/generators/f2jump.h"
#include "random/generators/uniform.h"
#include "random/generators/window.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

#include "random/generators/tables/mt2203.inc"
#include "tables/charpoly.inc"

// Delivers tempered words, or numbers converted from them, out of a window of the last N raw
// words. Templates over the two state types share the steps: seed fills the window, draw lets
// takeNext hand out runs of raw words and gives it extend to make new ones, and deliver tempers
// each run. index counts the window's words already passed, so at N new ones must be made first.
// MT19937 can also skip ahead, by discarding words or by a polynomial jump.
struct Mt19937State {
  StreamState header;
  std::uint32_t mt[624];
  std::uint32_t index;
  std::uint32_t unused;

  static constexpr int kMiddle = 397;
  // Only the top bit of the oldest word counts, which leaves 624 * 32 - 31 = 19937 bits of state.
  static constexpr std::uint32_t kLowerBits = 0x7FFFFFFF;
  static constexpr int kTemperShift = 11;
  static constexpr std::uint32_t matrixA = 0x9908B0DF;
  static constexpr std::uint32_t temperMaskB = 0x9D2C5680;
  static constexpr std::uint32_t temperMaskC = 0xEFC60000;
};
static_assert(sizeof(Mt19937State) == 2520 && offsetof(Mt19937State, index) == 2512);

// The matrix and masks belong to the stream here, under the names that the other type gives its
// static constants, so that draw and temper read either type alike.
struct Mt2203State {
  StreamState header;
  std::uint32_t mt[69];
  std::uint32_t index;
  std::uint32_t matrixA;
  std::uint32_t temperMaskB;
  std::uint32_t temperMaskC;
  std::uint32_t unused;

  static constexpr int kMiddle = 34;
  static constexpr std::uint32_t kLowerBits = 0x1F;
  static constexpr int kTemperShift = 12;
};
static_assert(sizeof(Mt2203State) == 312 && offsetof(Mt2203State, index) == 292);

template <class State>
constexpr int kWords = std::extent_v<decltype(State::mt)>;

template <class State>
State& stateOf(StreamState* stream) {
  return *reinterpret_cast<State*>(stream);
}

template <class State>
void extend(std::uint32_t* words, std::ptrdiff_t count, std::uint32_t matrixA) {
  // The N words in front must be valid, and the order must be ascending: from i = N - kMiddle on
  // (227 for MT19937), the middle word is one that this loop has written.
  for (std::ptrdiff_t i = 0; i < count; ++i) {
    const std::uint32_t* oldest = words + i - kWords<State>;
    const std::uint32_t y = (oldest[0] & ~State::kLowerBits) | (oldest[1] & State::kLowerBits);
    // -(y & 1) is all ones for an odd y and zero for an even one, which picks matrixA without a
    // branch.
    words[i] = oldest[State::kMiddle] ^ y >> 1 ^ (-(y & 1) & matrixA);
  }
}

// The result goes to another array because the recurrence continues from the raw words.
template <class State>
void temper(const State& state, const std::uint32_t* words, std::ptrdiff_t count,
            std::uint32_t* tempered) {
  const std::uint32_t b = state.temperMaskB, c = state.temperMaskC;
  for (std::ptrdiff_t i = 0; i < count; ++i) {
    std::uint32_t t = words[i];
    t ^= t >> State::kTemperShift;
    t ^= t << 7 & b;
    t ^= t << 15 & c;
    tempered[i] = t ^ t >> 18;
  }
}

template <class State, class Take>
void draw(State& state, std::uint64_t count, Take take) {
  const auto extendState = [a = state.matrixA](std::uint32_t* words, std::ptrdiff_t n) {
    extend<State>(words, n, a);
  };
  takeNext(state.mt, state.index, count, extendState, take);
}

template <class State>
std::int32_t deliver(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  State& state = stateOf<State>(stream);
  // The count is unsigned, so a negative n would turn into a huge one.
  draw(state, std::max(n, 0), [&](const std::uint32_t* words, std::ptrdiff_t count) {
    temper(state, words, count, r);
    r += count;
  });
  return RngStatusOk;
}

template <class State, class T>
std::int32_t deliver(StreamState* stream, std::int32_t n, T* r, T a, T b) {
  State& state = stateOf<State>(stream);
  const FromLow convert(a, b);
  draw(state, std::max(n, 0), [&](const std::uint32_t* words, std::ptrdiff_t count) {
    alignas(16) std::uint32_t tempered[kRound];
    temper(state, words, count, tempered);
    convert(tempered, count, r);
    r += count;
  });
  return RngStatusOk;
}

// The published seeding by an array of any length.
template <class State>
void seed(State& state, std::int32_t n, const std::uint32_t* params) {
  constexpr int N = kWords<State>;
  constexpr std::uint32_t kOne = 1;
  // Without parameters the key is the single word 1, just as with n = 1 and params[0] = 1.
  const std::uint32_t* key = n > 0 ? params : &kOne;
  const std::int32_t length = std::max(n, 1);
  std::uint32_t* mt = state.mt;

  const auto mixed = [](std::uint32_t x) { return x ^ x >> 30; };
  mt[0] = 19650218;
  for (int i = 1; i < N; ++i) mt[i] = 1812433253 * mixed(mt[i - 1]) + i;

  int i = 1;
  // Both passes go round mt[1] to mt[N - 1], the second from where the first stopped. On wrapping,
  // mt[0] takes the last word, so that mt[i - 1] is its predecessor for i = 1 too.
  const auto advance = [&] {
    if (++i < N) return;
    mt[0] = mt[N - 1];
    i = 1;
  };
  // Enough steps to reach every word of the window and of the key: for N = 624 a key of 3 words is
  // used 208 times, and one of 1000 takes 1000 steps.
  for (std::int32_t k = 0, j = 0; k < std::max(N, length); ++k, advance()) {
    mt[i] = (mt[i] ^ mixed(mt[i - 1]) * 1664525) + key[j] + j;
    if (++j == length) j = 0;
  }
  for (int k = 0; k < N - 1; ++k, advance()) {
    mt[i] = (mt[i] ^ mixed(mt[i - 1]) * 1566083941) - i;
  }
  // The top bit keeps the window from being all zero, which the recurrence would never leave.
  mt[0] = 0x80000000;
  state.index = N;
}

const F2Sequence kMt19937Sequence = {kWords<Mt19937State>, 1, Mt19937CharPoly,
                                     [](std::uint32_t* words, std::ptrdiff_t count) {
                                       extend<Mt19937State>(words, count, Mt19937State::matrixA);
                                     }};

std::int32_t skip(Mt19937State& state, std::uint64_t count) {
  if (count < kWorthAJump) {
    // The rounds decide where the window ends up, which saved streams show.
    constexpr std::uint64_t kSkipRound = 2048;
    // 5000 words go as 2048, 2048 and 904.
    for (; count > kSkipRound; count -= kSkipRound) draw(state, kSkipRound, kDiscard);
    draw(state, count, kDiscard);
    return RngStatusOk;
  }
  // The words still held are skipped by setting index to N, so the window moves that much less.
  // With index 600 and a count of 3000000, 24 are held and it moves 2999976. The difference cannot
  // wrap, as count is at least 2^21 here.
  const std::uint64_t held = kWords<Mt19937State> - state.index;
  const std::int32_t status = jump(state.mt, kMt19937Sequence, count - held);
  if (status == RngStatusOk) state.index = kWords<Mt19937State>;
  return status;
}

}  // namespace

// N itself is valid, as seed leaves it; a larger index would make held wrap in skip.
bool mt19937StateValid(const StreamState* stream) {
  return reinterpret_cast<const Mt19937State*>(stream)->index <= kWords<Mt19937State>;
}
bool mt2203StateValid(const StreamState* stream) {
  return reinterpret_cast<const Mt2203State*>(stream)->index <= kWords<Mt2203State>;
}

}  // namespace rud

using namespace rud;

int32_t __nepBRngMT19937InitStream(int32_t method, StreamState* stream, int32_t n,
                                   const uint32_t* params) {
  Mt19937State& state = stateOf<Mt19937State>(stream);
  return initialise(
      method,
      [&] {
        seed(state, n, params);
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; }, [&] { return skip(state, skipCount(params)); });
}

int32_t __nepBRngMT2203InitStream(int32_t method, StreamState* stream, int32_t n,
                                  const uint32_t* params) {
  Mt2203State& state = stateOf<Mt2203State>(stream);
  return initialise(
      method,
      [&] {
        seed(state, n, params);
        // seed does not look at the set, so streams with equal parameters start from the same
        // window and differ by these three constants.
        const auto& [matrixA, temperMaskB, temperMaskC] = RngMt2203Params[setOf(stream)];
        state.matrixA = matrixA;
        state.temperMaskB = temperMaskB;
        state.temperMaskC = temperMaskC;
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; }, [] { return RngStatusNoSkipAhead; });
}

RUD_GENERATOR_OUTPUTS(MT19937, deliver<Mt19937State>);
RUD_GENERATOR_OUTPUTS(MT2203, deliver<Mt2203State>);
