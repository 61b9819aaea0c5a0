// For random/: what generators, streams and distributions know of each other.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "include/rud/random.h"

namespace rud {

static_assert(sizeof(StreamState) == 16 && offsetof(StreamState, chunkList) == 8);

// The registry row of a stream. Its identifier was checked when the stream was made.
inline const BrngProperties& rowOf(const StreamState* stream) {
  std::int32_t row, set;
  const BrngProperties* table =
      __nepGetBrngBaseOffset(static_cast<std::int32_t>(stream->brngId), &row, &set);
  return table[row];
}

// The parameter set of a stream of a family of generators.
inline std::int32_t setOf(const StreamState* stream) {
  std::int32_t row, set;
  __nepGetBrngBaseOffset(static_cast<std::int32_t>(stream->brngId), &row, &set);
  return set;
}

// The generators that read a caller's buffer.
inline bool isAbstract(const BrngProperties& row) {
  return row.initStream == __nepBRngiAbstractInitStream ||
         row.initStream == __nepBRngdAbstractInitStream ||
         row.initStream == __nepBRngsAbstractInitStream;
}

// A registered generator may ask for less than the header takes.
inline std::size_t blockBytes(const BrngProperties& row) {
  return std::max<std::size_t>(row.stateSize, sizeof(StreamState));
}

// The latest chunk with this id, or null. Look at its size before you trust its data: it may come
// from a loaded image.
ChunkNode* findChunk(const StreamState* stream, std::uint32_t id);

// The three requests that an initialisation function serves:
//
//   return initialise(method, [&] { return seed(...); }, [&] { return RngStatusNoLeapfrog; },
//                     [&] { return skip(skipCount(params)); });
template <class Seed, class Leapfrog, class SkipAhead>
std::int32_t initialise(std::int32_t method, Seed seed, Leapfrog leapfrog, SkipAhead skipAhead) {
  switch (method) {
    case RngInitOpSeed:
      return seed();
    case RngInitOpLeapfrog:
      return leapfrog();
    case RngInitOpSkipAhead:
      return skipAhead();
    default:
      return RngStatusUnknownInitMethod;
  }
}

// Word i of a seed of n words, which goes on with zeros.
inline std::uint32_t seedWord(std::int32_t n, const std::uint32_t* params, int i) {
  return i < n ? params[i] : 0;
}

inline std::uint64_t skipCount(const std::uint32_t* params) {
  return params[0] | std::uint64_t{params[1]} << 32;
}

// The exported output functions of a generator. draw(stream, n, r, a, b) gives numbers on [a, b)
// and draw(stream, n, r) raw outputs.
#define RUD_GENERATOR_OUTPUTS(NAME, draw)                                                   \
  int32_t __nepsBRng##NAME(StreamState* stream, int32_t n, float* r, float a, float b) {    \
    return draw(stream, n, r, a, b);                                                        \
  }                                                                                         \
  int32_t __nepdBRng##NAME(StreamState* stream, int32_t n, double* r, double a, double b) { \
    return draw(stream, n, r, a, b);                                                        \
  }                                                                                         \
  int32_t __nepiBRng##NAME(StreamState* stream, int32_t n, uint32_t* r) {                   \
    return draw(stream, n, r);                                                              \
  }                                                                                         \
  static_assert(true)  // takes the semicolon

// Whether the state of a loaded image can be used: its positions lie within its arrays. Each stands
// in its generator's file; a generator without one takes any state.
bool r250StateValid(const StreamState* stream);
bool mt19937StateValid(const StreamState* stream);
bool mt2203StateValid(const StreamState* stream);
bool sfmt19937StateValid(const StreamState* stream);
bool ars5StateValid(const StreamState* stream);
bool philoxStateValid(const StreamState* stream);
bool sobolStateValid(const StreamState* stream);
bool niederrStateValid(const StreamState* stream);

}  // namespace rud
