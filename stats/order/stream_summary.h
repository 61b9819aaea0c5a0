// What is kept of a stream of values to estimate its quantiles.
//
// The stream is cut into segments whose lengths double. A segment collects values in a block. A
// full block is sorted, every second value is dropped, and the rest is carried up a ladder of
// levels as in a binary counter: it merges with each occupied level that it meets and is halved
// again. So the number of values that a segment has taken says all about the state of its block and
// its levels.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>
#include <utility>

#include "include/rud/random.h"
#include "stats/order/quicksort.h"

namespace rud {

// A value that is kept, with bounds on its rank, counted from 1. A summary is a sorted row of them.
template <class T>
struct Tuple {
  T value;
  std::uint32_t lower, upper;
};

// Sorted values as a summary: their ranks are exact.
template <class T>
struct ExactSummary {
  const T* values;
  Tuple<T> operator[](Index i) const {
    const auto rank = static_cast<std::uint32_t>(i + 1);
    return {values[i], rank, rank};
  }
};

// Calls put(k, tuple) for the tuples of the summary of both streams, in order.
template <class T, class Summary, class Put>
void mergeSummaries(Summary a, Index sizeA, const Tuple<T>* b, Index sizeB, Put put) {
  // At least so many values of a stream precede the tuple taken next, at most those before its own
  // next tuple.
  std::uint32_t passedA = 0, passedB = 0;
  Index i = 0, j = 0;
  while (i < sizeA && j < sizeB) {
    const Tuple<T> x = a[i], y = b[j];
    const std::uint32_t upper = x.upper + y.upper - 1;
    if (x.value > y.value) {
      put(i + j++, {y.value, (passedB = y.lower) + passedA, upper});
    } else {
      put(i++ + j, {x.value, (passedA = x.lower) + passedB, upper});
    }
  }
  const Tuple<T> lastA = sizeA ? a[sizeA - 1] : Tuple<T>{},
                 lastB = sizeB ? b[sizeB - 1] : Tuple<T>{};
  for (; i < sizeA; ++i)
    put(i + j, {a[i].value, a[i].lower + lastB.lower, a[i].upper + lastB.upper});
  for (; j < sizeB; ++j)
    put(i + j, {b[j].value, b[j].lower + lastA.lower, b[j].upper + lastA.upper});
}

// The first value whose rank is nearest to order * count, in whole ranks.
template <class T>
T valueAtOrder(const Tuple<T>* summary, Index size, T order, Index count) {
  const T target = order * static_cast<T>(count);
  T best = summary[0].value, nearest = INFINITY;
  for (Index i = 0; i < size; ++i) {
    const T distance = std::abs(static_cast<T>(summary[i].lower + summary[i].upper) / 2 - target);
    if (distance < nearest) {
      best = summary[i].value;
      nearest = std::trunc(distance);
    }
  }
  return best;
}

// Where a segment lies in the stream; the same for all variables.
struct Segment {
  std::int64_t start, length, blockSize;

  // The accuracy is at least 2^-30, and the start below 2^31. Boundaries are formed in the
  // precision of the values and by the rounding direction of the moment, so they give only the
  // length.
  template <class T>
  static Segment numbered(int number, std::int64_t start, T accuracy) {
    const T r = 1 / accuracy;
    const auto boundary = [=](int s) {
      return static_cast<std::int64_t>(static_cast<T>((std::int64_t{2} << s) - 1) * r);
    };
    const std::int64_t length = boundary(number + 1) - boundary(number);
    // The block size hangs on the last bit of this logarithm.
    const auto depth = static_cast<T>(__nepdLn(double{accuracy} * static_cast<double>(length)) *
                                      std::numbers::log2e);
    // Halving a smaller block would leave nothing.
    const std::int64_t blockSize = std::max<std::int64_t>(2, static_cast<std::int64_t>(r * depth));
    return {start, length, blockSize};
  }

  std::int64_t end() const { return start + length; }
  std::int64_t levelSize() const { return blockSize / 2; }
  // The levels and a spare row, which carries pass through.
  int rows() const { return std::bit_width(static_cast<std::uint64_t>(length / blockSize)) + 1; }

  // What follows is for a stream of `count` values so far.
  Index taken(Index count) const {
    return static_cast<Index>(std::clamp<std::int64_t>(count - start, 0, length));
  }
  Index inBlock(Index count) const { return static_cast<Index>(taken(count) % blockSize); }
  // Bit l is set while level l is occupied.
  std::uint32_t occupied(Index count) const {
    return static_cast<std::uint32_t>(taken(count) / blockSize);
  }
  std::int64_t kept(Index count) const {
    return inBlock(count) + std::popcount(occupied(count)) * levelSize();
  }
};

// One variable's share of a segment.
template <class T>
struct SegmentSummary {
  const Segment& segment;
  T* block;        // in the order of arrival
  Tuple<T>* rows;  // segment.rows() of segment.levelSize() tuples

  Tuple<T>* spare() const { return rows; }
  Tuple<T>* level(int l) const { return rows + (l + 1) * segment.levelSize(); }

  // Continues a stream of `count` values with n more, which the segment has room for.
  void absorb(Index count, const T* x, Index step, Index n) const {
    const auto blockSize = static_cast<Index>(segment.blockSize);
    std::uint32_t occupied = segment.occupied(count);
    for (Index i = 0, fill = segment.inBlock(count); i < n; fill = 0) {
      for (; fill < blockSize && i < n; ++fill, ++i) block[fill] = x[i * step];
      if (fill == blockSize) carryBlock(std::countr_one(occupied++));
    }
  }

  // Merges the block and all levels below the first free one into that.
  void carryBlock(int free) const {
    const auto size = static_cast<Index>(segment.levelSize());
    // Each merge goes from one of these rows to the other, the last one into the level.
    Tuple<T>*carry = level(free), *other = spare();
    if (free % 2) std::swap(carry, other);
    sortAscending(block, static_cast<Index>(segment.blockSize));
    for (Index i = 0; i < size; ++i) carry[i] = ExactSummary<T>{block}[2 * i];
    for (int l = 0; l < free; ++l) {
      mergeSummaries(level(l), size, carry, size, [=](Index k, Tuple<T> tuple) {
        if (k % 2 == 0) other[k / 2] = tuple;
      });
      std::swap(carry, other);
    }
  }
};

}  // namespace rud
