// Stepping through the points of a quasi-random sequence.

#include "random/generators/quasi/qrng.h"

#include <algorithm>
#include <bit>

#include "random/generators/uniform.h"

namespace rud {
namespace {

// Steps through, narrows and delivers a quasi-random sequence whose held point and direction
// numbers are reached through QrngTables. The counter names the held point, pending says how much
// of it is still owed, and component limits delivery to one coordinate. The deliver overloads
// differ in the conversion they pass to deliverWords, which finishes a partly delivered point,
// hands on whole points and then gives the beginning of the next. Delivery steps a point only once
// its last coordinate is out, so calls of different sizes join up.
constexpr std::uint32_t kLastPoint = 0xFFFFFFFF;

// The direction number that leads from point c to the next one.
int stepBit(std::uint32_t c) { return std::countr_one(c); }

void stepPoint(QrngState& state, const QrngTables& tables) {
  // From point 5 (101b) the lowest 0 is bit 1, and the Gray codes 7 and 5 of points 5 and 6 differ
  // in just that bit. At 0xFFFFFFFF the bit would be 32, past the last direction number, so no
  // step may start there.
  const int bit = stepBit(state.counter++);
  for (std::ptrdiff_t j = 0; j < state.coordinates(); ++j) tables.point[j] ^= tables.of(j)[bit];
}

// Collects words, so that they are converted many at a time.
template <class Take>
class Buffer {
 public:
  static constexpr std::ptrdiff_t kSize = 1024;

  explicit Buffer(Take take) : take_(take) {}
  // The last words go out here, so the buffer must end before its caller delivers anything
  // further.
  ~Buffer() { flush(); }

  // Room for count words, at most kSize.
  std::uint32_t* room(std::ptrdiff_t count) {
    // A request is never split: with 3 coordinates the buffer goes out at 1023 words, as 1026
    // would not fit.
    if (used_ + count > kSize) flush();
    used_ += count;
    return words_ + used_ - count;
  }

 private:
  void flush() {
    take_(words_, used_, true);
    used_ = 0;
  }

  Take take_;
  std::ptrdiff_t used_ = 0;
  alignas(16) std::uint32_t words_[kSize];
};

// One coordinate of successive points, which stays in a register.
template <class Take>
void oneCoordinate(QrngState& state, const QrngTables& tables, std::ptrdiff_t coordinate,
                   std::ptrdiff_t n, Take take) {
  Buffer<Take> buffer(take);
  const std::uint32_t* directions = tables.of(coordinate);
  std::uint32_t x = tables.point[coordinate], c = state.counter;
  while (n > 0) {
    const std::ptrdiff_t count = std::min(n, Buffer<Take>::kSize);
    std::uint32_t* words = buffer.room(count);
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      words[i] = x;
      x ^= directions[stepBit(c++)];
    }
    n -= count;
  }
  // Only this coordinate moves on with the counter; the others keep the values of an older point.
  tables.point[coordinate] = x;
  state.counter = c;
}

template <class Take>
void wholePoints(QrngState& state, const QrngTables& tables, std::ptrdiff_t points, Take take) {
  const std::ptrdiff_t d = state.coordinates();
  if (d == 1) return oneCoordinate(state, tables, 0, points, take);
  // A point too large for the buffer goes out straight from its place, before the step overwrites
  // it.
  if (d > Buffer<Take>::kSize) {
    for (; points > 0; --points) {
      take(tables.point, d, true);
      stepPoint(state, tables);
    }
    return;
  }
  Buffer<Take> buffer(take);
  for (; points > 0; --points) {
    std::uint32_t* words = buffer.room(d);
    // Points at this bit's number for coordinate 0; adding the stride leads to the same bit of the
    // next coordinate.
    const std::uint32_t* direction = tables.directions + stepBit(state.counter++);
    for (std::ptrdiff_t j = 0; j < d; ++j, direction += tables.stride) {
      words[j] = tables.point[j];
      tables.point[j] ^= *direction;
    }
  }
}

// Gives n coordinates to take(words, count, whole), point by point; whole says that they belong to
// points delivered in one piece.
template <class Take>
std::int32_t deliverWords(QrngState& state, const QrngTables& tables, std::int32_t count,
                          Take take) {
  // The sum counts coordinates as if each were a point. That is exact for one coordinate and more
  // than enough otherwise, so the counter can't pass kLastPoint below.
  const std::uint64_t end = static_cast<std::uint64_t>(std::int64_t{count}) + state.counter;
  if (end > kLastPoint) return RngStatusQrngExhausted;
  if (!tables) return RngStatusInvalidArgument;
  if (count <= 0) return RngStatusOk;
  std::ptrdiff_t n = count;
  if (state.component >= 0) {
    oneCoordinate(state, tables, state.component, n, take);
    return RngStatusOk;
  }
  const std::ptrdiff_t d = state.coordinates();
  if (state.pending > 0) {
    const std::ptrdiff_t ready = std::min<std::ptrdiff_t>(state.pending, n);
    // The owed coordinates are the last ones: with 5 coordinates and 3 pending, delivery goes on
    // at point[2].
    take(tables.point + d - state.pending, ready, false);
    state.pending -= static_cast<std::uint32_t>(ready);
    n -= ready;
    if (state.pending == 0) stepPoint(state, tables);
  }
  wholePoints(state, tables, n / d, take);
  // The point is not stepped here. With 5 coordinates, 12 values are 2 points and 2 more, which
  // leaves 3 pending for the next call.
  if (const std::ptrdiff_t rest = n % d) {
    take(tables.point, rest, false);
    state.pending = static_cast<std::uint32_t>(d - rest);
  }
  return RngStatusOk;
}

}  // namespace

void startSequence(QrngState& state, const QrngTables& tables) {
  // Point 1 has Gray code 1 and so equals V[0]; point 0, which is all zeros, is left out. The
  // dimension must be set before, as it bounds this loop.
  for (std::ptrdiff_t j = 0; j < state.coordinates(); ++j) tables.point[j] = tables.of(j)[0];
  state.counter = 1;
  state.component = -1;
  state.pending = 0;
}

std::int32_t selectComponent(QrngState& state, const QrngTables& tables, std::int32_t n,
                             std::uint32_t k) {
  if (!tables || n != RngQrngComponentSelect || k >= state.dimension) return RngStatusNoLeapfrog;
  const auto component = static_cast<std::int32_t>(k);
  if (state.component == component) return RngStatusOk;
  // Of all coordinates, this one of the held point may have been delivered already.
  const bool delivered = state.pending > 0 && k < state.dimension - state.pending;
  // If the held point still owes coordinate k, its value stays and comes first. Otherwise the
  // stream must move on by one point.
  if (state.component >= 0 || delivered) {
    if (state.counter == kLastPoint) return RngStatusNoLeapfrog;
    const std::uint32_t* directions = tables.of(component);
    if (state.component < 0) {
      // Until now all coordinates stood at the same point, so one step is enough.
      tables.point[k] ^= directions[stepBit(state.counter++)];
    } else {
      // This coordinate stood still while another was delivered.
      const std::uint32_t c = ++state.counter;
      // Rebuilt from nothing, since its old point is not recorded. For c = 6 the Gray code is 5,
      // which gives V[0] ^ V[2].
      tables.point[k] = 0;
      for (std::uint32_t gray = c ^ c >> 1; gray; gray &= gray - 1) {
        tables.point[k] ^= directions[std::countr_zero(gray)];
      }
    }
  }
  state.pending = 0;
  state.component = component;
  return RngStatusOk;
}

std::int32_t skipValues(QrngState& state, const QrngTables& tables, std::int32_t n,
                        std::uint64_t count) {
  // Usable tables imply a dimension above 0, so this test must come before the divisions.
  if (!tables || n < 1) return RngStatusNoSkipAhead;
  const std::uint64_t d = state.dimension;
  // The first test keeps the sum from wrapping in 64 bits. The strict bound leaves room for the
  // one extra step that finishing a held point can add.
  if (count / d >= kLastPoint || count / d + state.counter >= kLastPoint)
    return RngStatusNoSkipAhead;
  if (count < state.pending) {
    state.pending -= static_cast<std::uint32_t>(count);
    return RngStatusOk;
  }
  const std::uint64_t beyond = count - state.pending;
  // With 5 coordinates, 3 pending and a count of 10, 7 lie beyond the held point: 2 steps, rest 2,
  // and again 3 pending.
  const auto steps = static_cast<std::uint32_t>(beyond / d + (state.pending > 0));
  const auto rest = static_cast<std::uint32_t>(beyond % d);
  const std::uint32_t from = state.counter, to = from + steps;
  for (std::ptrdiff_t j = 0; j < state.coordinates(); ++j) {
    const std::uint32_t* directions = tables.of(j);
    // The bits in which both Gray codes differ lead there directly, in at most 32 XORs a
    // coordinate. From 1 to 4 the codes are 1 and 6, so V[0], V[1] and V[2] change.
    for (std::uint32_t change = (from ^ from >> 1) ^ (to ^ to >> 1); change; change &= change - 1) {
      tables.point[j] ^= directions[std::countr_zero(change)];
    }
  }
  state.counter = to;
  state.pending = rest ? state.dimension - rest : 0;
  return RngStatusOk;
}

std::int32_t deliver(QrngState& state, const QrngTables& tables, std::int32_t n, std::uint32_t* r) {
  // The lambda holds r by reference, so the copies that the buffers take all advance the same
  // output pointer.
  return deliverWords(state, tables, n,
                      [&](const std::uint32_t* words, std::ptrdiff_t count, bool) {
                        kAsTheyAre(words, count, r);
                        r += count;
                      });
}

std::int32_t deliver(QrngState& state, const QrngTables& tables, std::int32_t n, double* r,
                     double a, double b) {
  const FromLow convert(a, b);
  return deliverWords(state, tables, n,
                      [&](const std::uint32_t* words, std::ptrdiff_t count, bool) {
                        convert(words, count, r);
                        r += count;
                      });
}

// In float throughout. Words from 2^31 on are rounded twice in whole points, and once otherwise.
std::int32_t deliver(QrngState& state, const QrngTables& tables, std::int32_t n, float* r, float a,
                     float b) {
  const float scale = (b - a) * 0x1p-32f;
  return deliverWords(state, tables, n,
                      [&](const std::uint32_t* words, std::ptrdiff_t count, bool whole) {
                        if (whole) {
                          for (std::ptrdiff_t i = 0; i < count; ++i) {
                            const auto w = static_cast<std::int32_t>(words[i]);
                            // Adding 2^32 undoes the signed reading: 0x80000000 becomes -2^31 and
                            // then 2^31. The word 0xFFFFFFFF rounds up to 2^32, so the result can
                            // be b itself.
                            r[i] = (static_cast<float>(w) + (w < 0 ? 0x1p32f : 0.0f)) * scale + a;
                          }
                        } else {
                          for (std::ptrdiff_t i = 0; i < count; ++i)
                            r[i] = static_cast<float>(words[i]) * scale + a;
                        }
                        r += count;
                      });
}

}  // namespace rud
