// Sobol's sequence. Up to 40 dimensions stand in the state; a caller's tables may have any number,
// in chunks.

#include "core/memory.h"
#include "random/generators/quasi/qrng.h"

namespace rud {
namespace {

// Seeds a Sobol stream and tells the shared quasi-random code where its tables lie. The seeding
// reads the caller's parameters, turns polynomials and initial numbers into direction numbers, or
// copies a full table, and then starts the sequence. The tables go into the state or into two
// chunks, and tablesOf finds them again for each later call. The dimension is 0 while the seeding
// runs, which marks the stream as having no tables until they are complete.
constexpr std::uint32_t kLimit = 40;

struct SobolState : QrngState {
  std::uint32_t reserved1[8];
  std::uint32_t point[kLimit];
  std::uint32_t reserved2[8];
  // A row has 33 words, of which build and buildFirst write the first 32; hence the stride of 33
  // for tables in the state.
  std::uint32_t directions[kLimit][33];
  std::uint32_t reserved3[8];
  // The same numbers turned round: [k][i] is direction number k of coordinate i.
  std::uint32_t directionsByBit[32][48];
};
static_assert(sizeof(SobolState) == 11712);

// Primitive polynomials (bit j: the coefficient of x^j) and initial numbers of the coordinates
// after the first, from Bratley and Fox, ACM TOMS algorithm 659.
struct Coordinate {
  // The highest bit counts too: 11 is 1011b, of degree 3, and goes with three initial numbers.
  std::uint32_t polynomial;
  // Eight places serve the highest degree in the table, 8; places that a shorter row leaves out
  // are 0.
  std::uint8_t start[8];
};
constexpr Coordinate kCoordinates[kLimit - 1] = {
    {3, {1}},
    {7, {1, 1}},
    {11, {1, 3, 7}},
    {13, {1, 1, 5}},
    {19, {1, 3, 1, 1}},
    {25, {1, 1, 3, 7}},
    {37, {1, 3, 3, 9, 9}},
    {59, {1, 3, 7, 13, 3}},
    {47, {1, 1, 5, 11, 27}},
    {61, {1, 3, 5, 1, 15}},
    {55, {1, 1, 7, 3, 29}},
    {41, {1, 3, 7, 7, 21}},
    {67, {1, 1, 1, 9, 23, 37}},
    {97, {1, 3, 3, 5, 19, 33}},
    {91, {1, 1, 3, 13, 11, 7}},
    {109, {1, 1, 7, 13, 25, 5}},
    {103, {1, 3, 5, 11, 7, 11}},
    {115, {1, 1, 1, 3, 13, 39}},
    {131, {1, 3, 1, 15, 17, 63, 13}},
    {193, {1, 1, 5, 5, 1, 27, 33}},
    {137, {1, 3, 3, 3, 25, 17, 115}},
    {145, {1, 1, 3, 15, 29, 15, 41}},
    {143, {1, 3, 1, 7, 3, 23, 79}},
    {241, {1, 3, 7, 9, 31, 29, 17}},
    {157, {1, 1, 5, 13, 11, 3, 29}},
    {185, {1, 3, 1, 9, 5, 21, 119}},
    {167, {1, 1, 3, 1, 23, 13, 75}},
    {229, {1, 3, 3, 11, 27, 31, 73}},
    {171, {1, 1, 7, 7, 19, 25, 105}},
    {213, {1, 3, 5, 5, 21, 9, 7}},
    {191, {1, 1, 1, 15, 5, 49, 59}},
    {253, {1, 1, 1, 1, 1, 33, 65}},
    {203, {1, 3, 5, 15, 17, 19, 21}},
    {211, {1, 1, 7, 11, 13, 29, 3}},
    {239, {1, 3, 7, 5, 7, 11, 113}},
    {247, {1, 1, 5, 3, 15, 19, 61}},
    {285, {1, 3, 1, 1, 9, 27, 89, 7}},
    {369, {1, 1, 3, 7, 31, 15, 45, 23}},
    {299, {1, 3, 3, 9, 9, 25, 107, 39}},
};

SobolState& stateOf(StreamState* stream) { return *reinterpret_cast<SobolState*>(stream); }

QrngTables tablesOf(StreamState* stream) {
  SobolState& state = stateOf(stream);
  // Turns away dimension 0, the mark of a seeding that did not finish.
  if (!positionValid(state)) return {};
  const ChunkNode* directions = findChunk(stream, RngChunkSobolDirections);
  const ChunkNode* point = findChunk(stream, RngChunkSobolPoint);
  const std::uint64_t d = state.dimension;
  if (directions && point) {
    // The sizes are compared with the dimension in 64 bits, so that no coordinate reaches past its
    // chunk.
    if (directions->size < 128 * d || point->size < 4 * d) return {};
    return {static_cast<std::uint32_t*>(point->data),
            static_cast<const std::uint32_t*>(directions->data), 32};
  }
  if (d > kLimit) return {};
  return {state.point, state.directions[0], 33};
}

// The direction numbers that follow from a polynomial and its initial numbers start(0), start(1),
// ...
template <class Start>
void build(std::uint32_t* directions, std::uint32_t polynomial, Start start) {
  // The degree must lie from 1 to 31. With degree 0 the recurrence would read m[k] before it is
  // set.
  const int degree = degreeOf(polynomial);
  std::uint32_t m[32];
  for (int k = 0; k < 32; ++k) {
    if (k < degree) {
      m[k] = start(k);
    } else {
      m[k] = m[k - degree];
      for (int j = 0; j < degree; ++j) {
        // For polynomial 7 with initial numbers 1 and 1, m[2] = m[0] ^ m[0] << 2 ^ m[1] << 1 = 1 ^
        // 4 ^ 2 = 7.
        if (polynomial >> j & 1) m[k] ^= m[k - degree + j] << (degree - j);
      }
    }
  }
  // Number k has k + 1 bits, which move to the top of the word: m[2] = 7 becomes 0xE0000000.
  for (int k = 0; k < 32; ++k) directions[k] = m[k] << (31 - k);
}

void buildFirst(std::uint32_t* directions) {
  // The first coordinate has no polynomial: its numbers are 1/2, 1/4, 1/8 and so on, so its points
  // begin 0.5, 0.75, 0.25.
  for (int k = 0; k < 32; ++k) directions[k] = 0x80000000 >> k;
}

// Up to 40 dimensions; polynomial(i) and start(i, k) give the tables of coordinate i > 0.
template <class Polynomial, class Start>
std::int32_t seedState(SobolState& state, std::uint32_t d, Polynomial polynomial, Start start) {
  state.dimension = d;
  buildFirst(state.directions[0]);
  for (std::uint32_t i = 1; i < d; ++i) {
    build(state.directions[i], polynomial(i), [&](int k) { return start(i, k); });
  }
  for (int k = 0; k < 32; ++k) {
    for (std::uint32_t i = 0; i < d; ++i) state.directionsByBit[k][i] = state.directions[i][k];
  }
  startSequence(state, {state.point, state.directions[0], 33});
  return RngStatusOk;
}

// Any number of dimensions. fill(directions) writes 32 words a coordinate.
template <class Fill>
std::int32_t seedChunks(StreamState* stream, std::uint32_t d, Fill fill) {
  // Both copies need 32 * d + 32 * row words. This is larger by 1536 - 96 * (d % 16), so by at
  // least 96: for d = 41 it is 3520 against 2848. For small d the difference wraps below 0 and the
  // 2048 brings it back.
  const std::uint64_t words = 64ull * d - 32 * (4ull * d % 64) + 2048;
  const std::uint64_t bytes = 4 * words;
  if (bytes > UINT32_MAX) return RngStatusNoMemory;
  auto directions = Block<std::uint32_t>::takeZeroed(words);
  auto point = Block<std::uint32_t>::takeZeroed(d);
  if (!directions || !point) return RngStatusNoMemory;
  fill(directions.get());
  // A copy bit by bit follows the coordinates' own order.
  const auto coordinates = static_cast<std::ptrdiff_t>(d);
  // The next multiple of 16 above the dimension, even if that is a multiple itself: 41 and 32 both
  // give 48.
  const std::ptrdiff_t row = 16 * (coordinates / 16 + 1);
  std::uint32_t* byBit = directions.get() + 32 * coordinates;
  for (std::ptrdiff_t i = 0; i < coordinates; ++i) {
    for (int k = 0; k < 32; ++k) byBit[k * row + i] = directions[32 * i + k];
  }

  std::uint8_t id[16];
  __nepGenerateNewGlobalRODataTableEntryId(
      id, static_cast<std::int32_t>(reinterpret_cast<std::uintptr_t>(directions.get())));
  const QrngTables tables = {point.get(), directions.get(), 32};
  if (__nepAddChunk(stream, RngChunkSobolDirections, id, directions.get(), bytes))
    return RngStatusNoMemory;
  // Given up only after the chunk is added, so that a failure before this leaves the block with
  // its owner here.
  directions.release();
  if (__nepAddChunk(stream, RngChunkSobolPoint, nullptr, point.get(), 4 * d)) {
    // Directions without a point are of no use, as tablesOf wants both chunks.
    __nepDeleteChunksById(stream, RngChunkSobolDirections);
    return RngStatusNoMemory;
  }
  point.release();
  // Set last, as it is what makes the tables visible; startSequence needs it.
  stateOf(stream).dimension = d;
  startSequence(stateOf(stream), tables);
  return RngStatusOk;
}

std::int32_t seed(StreamState* stream, const QrngParams& params) {
  SobolState& state = stateOf(stream);
  // Old chunks must go even if the new tables fit in the state, because tablesOf looks for chunks
  // first.
  __nepDeleteChunksById(stream, RngChunkSobolDirections);
  __nepDeleteChunksById(stream, RngChunkSobolPoint);
  state.dimension = 0;  // no tables until they are complete
  const auto ownPolynomial = [](std::uint32_t i) { return kCoordinates[i - 1].polynomial; };
  const auto ownStart = [](std::uint32_t i, int k) -> std::uint32_t {
    return k < 8 ? kCoordinates[i - 1].start[k] : 0;
  };

  const std::uint64_t d = params.dimension();
  // A caller's polynomials need a degree of at least 1.
  const auto degreesWithin = [&](std::uint64_t count, int most) {
    for (std::uint64_t i = 0; i < count; ++i) {
      if (params[3 + i] < 2 || degreeOf(params[3 + i]) > most) return false;
    }
    return true;
  };
  switch (params.tables()) {
    case RngQrngOptPolys:
      // Too few words are no error: the break leads to the built-in tables. A bad polynomial fails
      // instead and leaves the stream without tables.
      if (d > kLimit || !params.has(d + 2)) break;
      // Degree 8 is the limit because the built-in initial numbers, used here, have 8 places a
      // row.
      if (!degreesWithin(d - 1, 8)) return RngStatusInvalidArgument;
      return seedState(
          state, d, [&](std::uint32_t i) { return params[i + 2]; }, ownStart);
    case RngQrngOptStartNumbers: {
      const std::uint64_t length = params[3];
      if (d > kLimit || !params.has((d - 1) * length + 4)) break;
      return seedState(state, d, ownPolynomial,
                       [&](std::uint32_t i, int k) { return params[4 + (i - 1) * length + k]; });
    }
    case RngQrngOptPolysAndStart:
    case RngQrngOptPolysAndStart | RngQrngOptWithDimOne: {
      // The tables begin with the first coordinate or with the second.
      const std::uint64_t own = params.tables() == RngQrngOptPolysAndStart;
      const std::uint64_t rows = d - own;
      const std::uint64_t length = params[3 + rows];
      // The first test makes sure that the length word exists. For 3 dimensions and own true there
      // are 2 polynomials at words 3 and 4, the length at 5 and the numbers from 6 on; a length of
      // 4 needs 2 * 5 + 4 = 14 words.
      if (!params.has(rows + 4) || !params.has(rows * (length + 1) + 4)) break;
      if (!degreesWithin(rows, 31)) return RngStatusInvalidArgument;
      return seedChunks(stream, d, [&](std::uint32_t* directions) {
        if (own) buildFirst(directions);
        for (std::uint64_t i = 0; i < rows; ++i) {
          // Without a row for the first coordinate, row i belongs to coordinate i + 1.
          build(directions + 32 * (i + own), params[3 + i],
                [&](int k) { return params[4 + rows + i * length + k]; });
        }
      });
    }
    case RngQrngOptFullTable:
      if (!params.has(32 * d + 3)) break;
      return seedChunks(stream, d, [&](std::uint32_t* directions) {
        // The words are taken as direction numbers already in place at the top of the word,
        // without a look at their values.
        rud_serv_memcpy_s(directions, 128 * d, params.words + 3, 128 * d);
      });
  }
  // Without usable tables from the caller, more than 40 dimensions become 1.
  return seedState(state, d > kLimit ? 1 : d, ownPolynomial, ownStart);
}

using Sobol = Qrng<seed, tablesOf>;

}  // namespace

bool sobolStateValid(const StreamState* stream) { return Sobol::valid(stream); }

}  // namespace rud

using namespace rud;

int32_t __nepBRngSobolInitStream(int32_t method, StreamState* stream, int32_t n,
                                 const uint32_t* params) {
  return Sobol::init(method, stream, n, params);
}

RUD_GENERATOR_OUTPUTS(Sobol, Sobol::draw);
