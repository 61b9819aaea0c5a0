// Niederreiter's sequence in base 2. Up to 318 dimensions stand in the state; a caller's tables may
// have any number, in a chunk.

#include <array>

#include "core/memory.h"
#include "random/generators/quasi/qrng.h"

namespace rud {
namespace {

constexpr std::uint32_t kLimit = 318;

struct NiederrState : QrngState {
  std::uint32_t reserved1[8];
  std::uint32_t point[kLimit];
  std::uint32_t reserved2[2];
  std::uint32_t directions[kLimit][33];
  std::uint32_t reserved3[2];
  std::uint32_t directionsByBit[32][320];
};
static_assert(sizeof(NiederrState) == 84288);

// The first irreducible polynomials over GF(2) by their value. One is irreducible when none of at
// most half its degree divides it.
constexpr std::array<std::uint32_t, kLimit> irreducibles() {
  std::array<std::uint32_t, kLimit> found{};
  std::size_t count = 0;
  for (std::uint32_t p = 2; count < kLimit; ++p) {
    bool divided = false;
    for (std::size_t i = 0; i < count && 2 * degreeOf(found[i]) <= degreeOf(p) && !divided; ++i) {
      std::uint32_t rest = p;
      while (rest && degreeOf(rest) >= degreeOf(found[i])) {
        rest ^= found[i] << (degreeOf(rest) - degreeOf(found[i]));
      }
      divided = rest == 0;
    }
    if (!divided) found[count++] = p;
  }
  return found;
}
constexpr std::array<std::uint32_t, kLimit> NiederrIrreduciblePolys = irreducibles();
static_assert(NiederrIrreduciblePolys[kLimit - 1] == 3047);

NiederrState& stateOf(StreamState* stream) { return *reinterpret_cast<NiederrState*>(stream); }

// A chunk holds 32 words for each coordinate, then the point.
QrngTables chunkTables(std::uint32_t* words, std::uint32_t d) {
  return {words + 32 * static_cast<std::ptrdiff_t>(d), words, 32};
}

QrngTables tablesOf(StreamState* stream) {
  NiederrState& state = stateOf(stream);
  if (!positionValid(state)) return {};
  if (const ChunkNode* chunk = findChunk(stream, RngChunkNiederrDirections)) {
    if (chunk->size < 132ull * state.dimension) return {};
    return chunkTables(static_cast<std::uint32_t*>(chunk->data), state.dimension);
  }
  if (state.dimension > kLimit) return {};
  return {state.point, state.directions[0], 33};
}

// The 32 direction numbers that follow from a polynomial p. Output bit j of direction k is element
// u + k of a sequence that satisfies the recurrence of a power of p; each power serves as many bits
// as p has degrees. Powers are kept to 32 coefficients.
void build(std::uint32_t* directions, std::uint32_t p) {
  const int degree = degreeOf(p), length = degree + 31;
  std::fill_n(directions, 32, 0);
  std::uint32_t power = 1;
  for (int start = 0, bit = 0; bit < 32; start += degree) {
    std::uint32_t next = 0;
    for (int i = 0; i <= degree; ++i) {
      if (p >> i & 1) next ^= power << i;
    }
    power = next;
    const int order = start + degree;
    std::uint8_t v[62];
    for (int r = 0; r < length; ++r) {
      v[r] = r >= start;
      if (r < order) continue;
      v[r] = 0;
      for (int q = 0; q < std::min(order, 32); ++q) v[r] ^= power >> q & v[r - order + q];
    }
    for (int u = 0; u < degree && bit < 32; ++u, ++bit) {
      for (int k = 0; k < 32; ++k) directions[k] |= std::uint32_t{v[u + k]} << (31 - bit);
    }
  }
}

// fill(i, directions) writes the 32 words of coordinate i.
template <class Fill>
std::int32_t seedState(NiederrState& state, std::uint32_t d, Fill fill) {
  state.dimension = d;
  for (std::uint32_t i = 0; i < d; ++i) {
    fill(i, state.directions[i]);
    for (int k = 0; k < 32; ++k) state.directionsByBit[k][i] = state.directions[i][k];
  }
  startSequence(state, {state.point, state.directions[0], 33});
  return RngStatusOk;
}

template <class Fill>
std::int32_t seedChunk(StreamState* stream, std::uint32_t d, Fill fill) {
  const std::uint64_t bytes = 132ull * d;
  if (bytes > UINT32_MAX) return RngStatusNoMemory;
  auto words = Block<std::uint32_t>::takeZeroed(33, d);
  if (!words) return RngStatusNoMemory;
  for (std::uint32_t i = 0; i < d; ++i) fill(i, words.get() + 32 * static_cast<std::ptrdiff_t>(i));
  const QrngTables tables = chunkTables(words.get(), d);
  if (__nepAddChunk(stream, RngChunkNiederrDirections, nullptr, words.get(), bytes))
    return RngStatusNoMemory;
  words.release();
  stateOf(stream).dimension = d;
  startSequence(stateOf(stream), tables);
  return RngStatusOk;
}

std::int32_t seed(StreamState* stream, const QrngParams& params) {
  NiederrState& state = stateOf(stream);
  __nepDeleteChunksById(stream, RngChunkNiederrDirections);
  state.dimension = 0;  // no tables until they are complete
  const std::uint64_t d = params.dimension();
  const auto seedWith = [&](auto fill) {
    return d > kLimit ? seedChunk(stream, d, fill) : seedState(state, d, fill);
  };
  if (params.tables() == RngQrngOptPolys && params.has(d + 3)) {
    for (std::uint64_t i = 0; i < d; ++i) {
      if (params[3 + i] < 2) return RngStatusInvalidArgument;
    }
    return seedWith(
        [&](std::uint32_t i, std::uint32_t* directions) { build(directions, params[3 + i]); });
  }
  if (params.tables() == RngQrngOptFullTable && params.has(32 * d + 3)) {
    return seedWith([&](std::uint32_t i, std::uint32_t* directions) {
      rud_serv_memcpy_s(directions, 128, params.words + 3 + 32 * i, 128);
    });
  }
  return seedState(state, d > kLimit ? 1 : d, [](std::uint32_t i, std::uint32_t* directions) {
    build(directions, NiederrIrreduciblePolys[i]);
  });
}

using Niederr = Qrng<seed, tablesOf>;

}  // namespace

bool niederrStateValid(const StreamState* stream) { return Niederr::valid(stream); }

}  // namespace rud

using namespace rud;

int32_t __nepBRngNiederrInitStream(int32_t method, StreamState* stream, int32_t n,
                                   const uint32_t* params) {
  return Niederr::init(method, stream, n, params);
}

RUD_GENERATOR_OUTPUTS(Niederr, Niederr::draw);
