// For integration: the splines of all functions over one interval. It is a stretch of one piece, or
// the end of a first piece, whole pieces, and the start of a last one.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "datafit/piece_ends.h"
#include "datafit/registers.h"

namespace rud {

// An end of an interval.
template <class T>
struct Limit {
  T at;
  std::int32_t cell;
};

// Whether a limit lies outside is for the ends of the partition to say: a uniform search rounds,
// and a caller's may answer anything.
template <class T>
Limit<T> settle(T at, std::int32_t cell, const Partition<T>& points) {
  const std::int32_t inside = std::clamp(cell, 1, points.n - 1);
  return {at, at > points.last() ? points.n : at < points.x[0] ? 0 : inside};
}

// The integrals of all functions over one interval, in their places among the results.
template <class T>
struct Totals {
  T* data;
  std::ptrdiff_t stride;
  std::int32_t count;

  T& operator[](std::ptrdiff_t function) const { return data[function * stride]; }
};

// kInParts: because there are callbacks, an interval comes in parts, which add up in its totals.
// Otherwise the totals are set. The order of all sums fixes the bits of single precision.
template <class T, DfKind kKind, bool kInParts>
class Pieces {
 public:
  explicit Pieces(const DFTask& task) : task_(task), ends_(task) {}

  // lower.at <= upper.at
  void between(Limit<T> lower, Limit<T> upper, T sign, Totals<T> totals) const {
    const std::ptrdiff_t first = pieceAt(lower), last = pieceAt(upper);
    if (first >= last) return within(first, ends_.only(first, lower.at, upper.at), sign, totals);
    const Stretch<T> head = ends_.first(first, lower.at), tail = ends_.last(last, upper.at);
    for (std::int32_t f = 0; f < totals.count; ++f) {
      const Row<T> row = rowOf(f);
      const T begun = onto(totals[f], over(&row.data[first * row.stride], head));
      totals[f] = sign * addRest(begun, row, first + 1, last, tail);
    }
  }
  void below(T a, T b, Totals<T> totals) const { within(0, ends_.below(a, b), 1, totals); }
  void above(T a, T b, Totals<T> totals) const {
    within(ends_.lastPiece(), ends_.above(a, b), 1, totals);
  }

 private:
  static constexpr bool kSingle = std::is_same_v<T, float>;
  static constexpr bool kLowOrder = kKind == DfKindLinear || kKind == DfKindQuadratic;
  static constexpr int kOrder = kKind == DfKindLinear ? 2 : kKind == DfKindCubic ? 4 : 3;
  // What a piece after the first is computed and added in.
  using Term = std::conditional_t<kInParts && (kLowOrder || isStep(kKind)), double, T>;
  static constexpr bool kPartialSums = kKind == DfKindCubic || (kLowOrder && !kInParts);
  // A float that sums more whole pieces than these may be off by more than 6e-5.
  static constexpr std::ptrdiff_t kLongSum = 4096;
  static constexpr T kThird = T(1) / 3;

  std::int32_t pieceAt(Limit<T> limit) const {
    const Partition<T>& points = ends_.points;
    const auto [at, cell] = limit;
    if (kKind == DfKindSubbotin) {
      return subbotinPiece(cell, points.n, at, [this](std::int32_t k) { return ends_.start(k); });
    }
    if (kKind == DfKindStepLeft) {
      if (cell == 0 || cell == points.n) return std::min(cell, points.n - 1);
      return cell - (at == points.point(cell - 1) && at != points.point(points.n - 1));
    }
    // The last value of a step function holds beyond the partition alone.
    if (kKind == DfKindStepRight && !kInParts) return std::max(cell, 1) - 1;
    return pieceOf(cell, points.n);
  }

  // Element k is the first coefficient of piece k, or its value.
  Row<T> rowOf(std::int32_t function) const {
    if (isStep(kKind)) return valuesOf<T>(task_, function);
    return {coefficientsOf<T>(task_, function), order()};
  }
  std::ptrdiff_t order() const {
    return kKind == DfKindGeneral ? static_cast<std::ptrdiff_t>(task_.splineOrder) : kOrder;
  }

  static T onto(const T& total, T value) { return kInParts ? value + total : value; }

  void within(std::ptrdiff_t k, Stretch<T> stretch, T sign, Totals<T> totals) const {
    for (std::int32_t f = 0; f < totals.count; ++f) {
      const Row<T> row = rowOf(f);
      totals[f] = sign * onto(totals[f], over(&row.data[k * row.stride], stretch));
    }
  }

  // Of one cubic, or of one in each lane.
  template <class V>
  static V ofCubic(const V* c, V d) {
    return (((c[3] * T(0.25) * d + c[2] * kThird) * d + c[1] * T(0.5)) * d + c[0]) * d;
  }
  T antiderivative(const T* c, T d) const {
    if (kKind == DfKindCubic) return ofCubic(c, d);
    T value = 0;
    for (std::ptrdiff_t k = order(); k > 0; --k) value = (value + c[k - 1] / static_cast<T>(k)) * d;
    return value;
  }

  // Up to the quadratics, width times mean value.
  T over(const T* c, Stretch<T> s) const {
    if (isStep(kKind)) return s.width * c[0];
    if (kKind == DfKindCubic || kKind == DfKindGeneral) {
      return antiderivative(c, s.v) - antiderivative(c, s.u);
    }
    const T line = c[0] + c[1] * T(0.5) * s.sum;
    if (kKind == DfKindLinear) return s.width * line;
    return s.width * (line + c[2] * kThird * (s.sum * s.sum - s.u * s.v));
  }

  // The same for a stretch that begins where its piece does.
  Term fromStart(const T* c, Stretch<T> s) const {
    const T d = s.width;
    const Term wide = d;
    if (kKind == DfKindSubbotin) return over(c, s);
    if (isStep(kKind)) return wide * c[0];
    if (kKind == DfKindLinear) return wide * (c[0] + c[1] * T(0.5) * wide);
    if (kKind != DfKindQuadratic) return antiderivative(c, d);
    if (kSingle && !kInParts) return d * ((c[1] * T(0.5) + c[2] * kThird * d) * d + c[0]);
    return wide * ((c[0] + c[1] * T(0.5) * d) + Term{c[2] * kThird} * (d * d));
  }

  // Whole pieces from k on, one in each lane.
  Register<T> wholeInLanes(const T* row, std::ptrdiff_t k) const {
    const Partition<T>& points = ends_.points;
    const auto pointsFrom = [&](std::ptrdiff_t i) {
      if (!points.uniform) return loadRegister(points.x + i);
      return indicesFrom<T>(static_cast<std::int32_t>(i)) * points.equalStep + points.x[0];
    };
    const Register<T> d = pointsFrom(k + 1) - pointsFrom(k);
    Register<T> c[kOrder];
    loadColumns<kOrder>(row + k * kOrder, c);
    if constexpr (kKind == DfKindCubic) {
      return ofCubic(c, d);
    } else if constexpr (kKind == DfKindQuadratic) {
      return d * ((c[0] + c[1] * T(0.5) * d) + c[2] * kThird * d * d);
    } else {
      return d * (c[0] + c[1] * T(0.5) * d);
    }
  }

  // Adds whole pieces from k on, kSums at a time into as many sums, and moves k past them.
  template <int kSums>
  T addGroups(T total, const T* row, std::ptrdiff_t& k, std::ptrdiff_t end) const {
    if (end - k < kSums) return total;
    constexpr int kRegisters = kSums / kPerRegister<T>;
    Register<T> sums[kRegisters] = {{total}};
    for (; end - k >= kSums; k += kSums) {
      for (int i = 0; i < kRegisters; ++i) sums[i] += wholeInLanes(row, k + i * kPerRegister<T>);
    }
    for (int half = kRegisters / 2; half > 0; half /= 2) {
      for (int i = 0; i < half; ++i) sums[i] += sums[i + half];
    }
    return sumAcross(sums[0]);
  }

  template <class Sum>
  T addSingly(Sum total, Row<T> row, std::ptrdiff_t k, std::ptrdiff_t last, Stretch<T> tail) const {
    const auto add = [&](Stretch<T> stretch) {
      total = static_cast<Sum>(total + fromStart(&row.data[k * row.stride], stretch));
    };
    for (; k < last; ++k) add(ends_.whole(k));
    add(tail);
    return static_cast<T>(total);
  }

  // Adds the whole pieces from k on, then the tail, which lies in the last.
  T addRest(T total, Row<T> row, std::ptrdiff_t k, std::ptrdiff_t last, Stretch<T> tail) const {
    if (kSingle && last - k > kLongSum) return addSingly<double>(total, row, k, last, tail);
    if constexpr (kPartialSums) {
      const bool eight = kKind == DfKindLinear && !ends_.points.uniform;
      total =
          eight ? addGroups<8>(total, row.data, k, last) : addGroups<4>(total, row.data, k, last);
    }
    return addSingly<T>(total, row, k, last, tail);
  }

  const DFTask& task_;
  const PieceEnds<T, kKind, kInParts> ends_;
};

}  // namespace rud
