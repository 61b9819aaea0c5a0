// For random/generators/quasi: what the quasi-random generators have in common.
//
// A coordinate has 32 direction numbers V[0..31], binary fractions of 32 bits. Its value in point
// number c is the XOR of V[k] over the bits k that are set in the Gray code of c. So the next point
// differs by one direction number: that of the lowest bit of c that is 0.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "random/streams/stream.h"

namespace rud {

struct QrngState {
  StreamState header;
  std::uint32_t counter;  // number of the point that the stream holds
  std::uint32_t dimension;
  std::int32_t component;  // the only coordinate to deliver, or -1
  std::uint32_t pending;  // coordinates of the held point that are still to deliver; 0: all of them

  // For loops: a dimension whose tables have found room fits.
  std::ptrdiff_t coordinates() const { return static_cast<std::ptrdiff_t>(dimension); }
};
static_assert(sizeof(QrngState) == 32);

// Where the held point and the direction numbers lie: in the state or in chunks. Without a point
// the stream has no usable tables: its seeding failed.
struct QrngTables {
  std::uint32_t* point = nullptr;
  const std::uint32_t* directions = nullptr;  // of coordinate j from directions[j * stride] on
  std::ptrdiff_t stride = 0;

  const std::uint32_t* of(std::ptrdiff_t coordinate) const {
    return directions + coordinate * stride;
  }
  explicit operator bool() const { return point; }
};

// The parameter words of a seeding. Words past the end read as 0.
struct QrngParams {
  std::int32_t n;
  const std::uint32_t* words;

  std::uint32_t operator[](std::uint64_t i) const {
    return n > 0 && i < static_cast<std::uint64_t>(n) ? words[i] : 0;
  }
  bool has(std::uint64_t count) const { return n >= 0 && static_cast<std::uint64_t>(n) >= count; }

  // 1 in place of a number that can't be a dimension.
  std::uint64_t dimension() const { return dimensionFits() ? (*this)[0] : 1; }
  // RngQrngOpt...: the tables that the caller gives, or 0.
  std::uint32_t tables() const {
    return dimensionFits() && (*this)[1] == RngQrngTablesGiven ? (*this)[2] : 0;
  }

 private:
  bool dimensionFits() const { return static_cast<std::int32_t>((*this)[0]) >= 1; }
};

// Of a polynomial over GF(2); bit j is the coefficient of x^j.
constexpr int degreeOf(std::uint32_t polynomial) { return std::bit_width(polynomial) - 1; }

// Whether delivery could go on with these fields.
inline bool positionValid(const QrngState& state) {
  const auto d = static_cast<std::int64_t>(state.dimension);
  return d > 0 && state.component >= -1 && state.component < d && state.pending < state.dimension;
}

// The first point, and a stream at its start.
void startSequence(QrngState& state, const QrngTables& tables);

std::int32_t selectComponent(QrngState& state, const QrngTables& tables, std::int32_t n,
                             std::uint32_t k);
std::int32_t skipValues(QrngState& state, const QrngTables& tables, std::int32_t n,
                        std::uint64_t count);

std::int32_t deliver(QrngState& state, const QrngTables& tables, std::int32_t n, std::uint32_t* r);
std::int32_t deliver(QrngState& state, const QrngTables& tables, std::int32_t n, double* r,
                     double a, double b);
std::int32_t deliver(QrngState& state, const QrngTables& tables, std::int32_t n, float* r, float a,
                     float b);

// What a sequence offers, given how it is seeded and where its tables are.
template <std::int32_t (*kSeed)(StreamState*, const QrngParams&),
          QrngTables (*kTablesOf)(StreamState*)>
struct Qrng {
  static std::int32_t init(std::int32_t method, StreamState* stream, std::int32_t n,
                           const std::uint32_t* params) {
    auto& state = *reinterpret_cast<QrngState*>(stream);
    return initialise(
        method,
        [&] {
          return kSeed(stream, {n, params});
        },
        // With an n that doesn't fit there may be no parameters.
        [&] {
          const std::uint32_t k = n == RngQrngComponentSelect ? params[0] : 0;
          return selectComponent(state, kTablesOf(stream), n, k);
        },
        [&] {
          const std::uint64_t count = n > 0 ? skipCount(params) : 0;
          return skipValues(state, kTablesOf(stream), n, count);
        });
  }
  template <class... Arguments>
  static std::int32_t draw(StreamState* stream, Arguments... arguments) {
    return deliver(*reinterpret_cast<QrngState*>(stream), kTablesOf(stream), arguments...);
  }
  static bool valid(const StreamState* stream) {
    return static_cast<bool>(kTablesOf(const_cast<StreamState*>(stream)));
  }
};

}  // namespace rud
