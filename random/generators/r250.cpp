// R250: each word is the sum over F2 of those 250 and 147 places before it.

#include "random/generators/uniform.h"
#include "random/generators/window.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

// Produces words by a lagged XOR over a ring of 250 words. Short requests step through the ring in
// place, while longer ones turn it so that the oldest word comes first and extend it in bulk. Both
// ways go on from the same two indices, so they can be mixed freely.
constexpr int kWords = 250, kTap = 103;

struct R250State {
  StreamState header;
  std::uint32_t x[kWords];  // a ring
  std::uint32_t i;          // the oldest word, which the next one replaces
  std::uint32_t j;          // the tap, always kTap places further on
};
static_assert(sizeof(R250State) == 1024 && offsetof(R250State, i) == 1016);

R250State& stateOf(StreamState* stream) { return *reinterpret_cast<R250State*>(stream); }

void extend(std::uint32_t* words, std::ptrdiff_t count) {
  // Needs the 250 words before its output. It must go upwards, as from k = 147 on it reads words
  // it has just written.
  for (std::ptrdiff_t k = 0; k < count; ++k)
    words[k] = words[k - kWords] ^ words[k - kWords + kTap];
}

template <class T, class Convert>
std::int32_t deliver(StreamState* stream, std::int32_t n, T* r, Convert convert) {
  R250State& state = stateOf(stream);
  if (n < kWords) {
    std::uint32_t words[kWords];
    for (std::int32_t k = 0; k < n; ++k) {
      // The new word replaces the oldest, so the ring again holds the last 250.
      words[k] = state.x[state.i] ^= state.x[state.j];
      if (++state.i == kWords) state.i = 0;
      if (++state.j == kWords) state.j = 0;
    }
    convert(words, n, r);
    return RngStatusOk;
  }
  // extend counts back from its output and knows no ring, so the words must lie in order of age.
  std::rotate(state.x, state.x + state.i, state.x + kWords);
  state.i = 0;
  state.j = kTap;
  runAhead(state.x, n, extend, [&](const std::uint32_t* words, std::ptrdiff_t count) {
    convert(words, count, r);
    r += count;
  });
  return RngStatusOk;
}

std::int32_t seed(R250State& state, std::int32_t n, const std::uint32_t* params) {
  if (n >= kWords) {
    std::copy_n(params, kWords, state.x);
  } else {
    // A seed of 0 would make all words 0, since each is a multiple of the one before.
    std::uint32_t word = n > 0 && params[0] != 0 ? params[0] : 1;
    for (std::uint32_t& x : state.x) x = word *= 69069;
    // 32 words whose leading ones stand at 32 places are linearly independent.
    for (int t = 0; t < 32; ++t) {
      std::uint32_t& x = state.x[7 * t + 3];
      // Clears the bits above bit 31 - t and sets that one: t = 2 keeps 0x3FFFFFFF and sets
      // 0x20000000. The last place is 7 * 31 + 3 = 220, within the ring.
      x = (x & 0xFFFFFFFF >> t) | 0x80000000 >> t;
    }
  }
  state.i = 0;
  state.j = kTap;
  return RngStatusOk;
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, T a, T b) {
  return deliver(stream, n, r, FromLow(a, b));
}
std::int32_t draw(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  return deliver(stream, n, r, kAsTheyAre);
}

}  // namespace

bool r250StateValid(const StreamState* stream) {
  const auto& state = *reinterpret_cast<const R250State*>(stream);
  // The tap wraps with the ring: i = 200 goes with j = 53.
  return state.i < kWords && state.j == (state.i + kTap) % kWords;
}

}  // namespace rud

using namespace rud;

int32_t __nepBRngR250InitStream(int32_t method, StreamState* stream, int32_t n,
                                const uint32_t* params) {
  return initialise(
      method, [&] { return seed(stateOf(stream), n, params); }, [] { return RngStatusNoLeapfrog; },
      [] { return RngStatusNoSkipAhead; });
}

RUD_GENERATOR_OUTPUTS(R250, draw);
