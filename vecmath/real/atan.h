// For real and complex functions: the arc tangent as a formula over lanes.
//
// A table holds points c and their arc tangents, 16 or 32 of them to a binade. With c next to x,
//
//   atan x = atan c + atan t,   t = (x - c) / (1 + c * x),
//
// where t is so small that a short polynomial does, and its errors hardly count. The first row has
// c = 0 and the last one c = infinity, so nothing is left to treat apart.
//
// For a point, x is the smaller coordinate over the larger one, and 0, 1 or 2 right angles complete
// the angle. That quotient only chooses c: t comes from the coordinates, as a head and a tail.
// Single precision with low accuracy does without the table.
#pragma once

#include <algorithm>
#include <iterator>

#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/blocks.h"
#include "vecmath/real/arc.h"

namespace rud::arc {

// ---- The table ----

// The table has 2^n rows to a binade, from 2^-n to 2^n.
template <class T>
constexpr int kFineness = sizeof(T) == sizeof(double) ? 5 : 4;
template <class T>
constexpr int kLastRow = 1 + (2 * kFineness<T> << kFineness<T>);
static_assert(std::size(kAtanPoints) == kLastRow<double> + 1);
static_assert(std::size(kAtanPointsSingle) == kLastRow<float> + 1);

inline auto shiftRight(Floats x, int count) { return (UnsignedShorts)((UnsignedInts)x >> count); }
inline auto shiftRight(Doubles x, int count) { return (UnsignedShorts)((UnsignedLongs)x >> count); }

// The number of the row for x >= 0. Saturated arithmetic keeps it within the table, whatever x is.
template <class T>
inline auto rowOf(Lanes<T> x) {
  constexpr int n = kFineness<T>;
  constexpr int kBeforeFirst = ((Format<T>::kBias - n) << n) - 1;
  using Counts = decltype(bits(x));
  const Counts down = Counts{} + (0xFFFF - kLastRow<T>), up = down - kBeforeFirst;
  const auto row = saturatedSum(shiftRight(x, Format<T>::kFraction - n), (UnsignedShorts)up);
  return (Counts)saturatedDifference(row, (UnsignedShorts)down);
}

template <class V>
struct Point {
  V tangent, angle;
};

inline Point<Doubles> pointNear(Doubles x) {
  const Pairs pairs = lookUp(kAtanPoints, rowOf<double>(x), 0xFFFF);
  return {pairs.first, pairs.second};
}
inline Point<Floats> pointNear(Floats x) {
  const auto pairs = lookUp(kAtanPointsSingle, {rowOf<float>(x), 0xFFFF});
  return {pairs.first, pairs.second};
}

// atan t - t for the small t that the table leaves.
inline Doubles beyondFirstTerm(Doubles t) {
  const Doubles z = t * t;
  return t * z * evaluate(kAtanSeries, z);
}
inline Floats beyondFirstTerm(Floats t) {
  const Floats z = t * t;
  return t * z * evaluate(kAtanSeriesSingle, z);
}

// ---- Of a point ----

// The angle of (x, |y|) is turns * pi/2 + factor * atan(smaller / larger coordinate).
template <class T>
struct Octant {
  Lanes<T> turns, factor;

  template <class Flags>
  Octant(Lanes<T> x, Flags steep) {
    const Lanes<T> one = splat(T{1});
    turns = one - where(~steep, turnedBy(one, x));
    factor = turnedBy(select(steep, -one, one), x);
  }
};

// Between these limits no intermediate result loses bits, also when subnormal ones become 0.
template <class T>
constexpr T kLowest = sizeof(T) == sizeof(double) ? 0x1p-960 : 0x1p-90;
template <class T>
constexpr T kHighest = sizeof(T) == sizeof(double) ? 0x1p1000 : 0x1p120;

template <class T>
inline int setAsideExtremes(Lanes<T>& y, Lanes<T>& x) {
  const Lanes<T> mean = T{0.5} * magnitude(y) + T{0.5} * magnitude(x);
  return setAside(y, x, outside(mean, kLowest<T> / 2, kHighest<T> / 2));
}

template <class V>
inline Point<V> pointNear(V y, V x) {
  const V a = magnitude(y), b = magnitude(x);
  return pointNear(least(a, b) / greatest(a, b));
}

// The caller sets aside NaNs, the origin and what lies beyond kHighest: they would raise flags.
template <class T>
inline int atan2Fast(Lanes<T> y, Lanes<T> x, const Point<Lanes<T>>& c, Lanes<T>& r) {
  using V = Lanes<T>;
  const V a = magnitude(y), b = magnitude(x);
  const V smaller = least(a, b), larger = greatest(a, b);

  // t = (smaller - c * larger) / (larger + c * smaller) as a head and a tail
  const V largerHead = upperPart(larger);
  const V numerator = (smaller - c.tangent * largerHead) - c.tangent * (larger - largerHead);
  const V denominator = larger + c.tangent * smaller, denominatorHead = upperPart(denominator);
  const V reciprocal = 1 / denominator;
  const V t = numerator * reciprocal, head = upperPart(t);
  const V tail =
      ((numerator - head * denominatorHead) - head * (denominator - denominatorHead)) * reciprocal;
  const V rest = head + (tail + beyondFirstTerm(t));

  const Octant<T> octant(x, a > b);
  r = turnedBy(addToRightAngles<T>(octant.turns, octant.factor * c.angle, octant.factor * rest), y);
  const V sum = a + b;  // has the NaNs of both
  return mask(~(sum < kHighest<T>) | (sum < kLowest<T>) |
              ((smaller < kLowest<T> * (1 + sum)) & (smaller != 0)));
}

// Any point, by one in its direction that the fast formula serves.
inline Outcome<double> atan2Careful(double y, double x) {
  if (isNan(y)) return {quieted(y)};
  if (isNan(x)) return {quieted(x)};
  double a = 1, b = 1;
  if (isInfinite(y) || isInfinite(x)) {
    a = isInfinite(y) ? 1 : 0;
    b = isInfinite(x) ? 1 : 0;
  } else if (y == 0 || x == 0) {  // compared as numbers: subnormal ones may count as 0
    a = y == 0 ? 0 : 1;
    b = y == 0 ? 1 : 0;
  } else {
    constexpr int kFar = 100;
    const Normalized<double> ny = normalizeBits(y), nx = normalizeBits(x);
    const int lead = ny.exponent - nx.exponent;
    if (lead < -kFar && x > 0) return {y / x};
    a = ny.significand * powerOfTwo<double>(std::clamp(lead, -kFar, kFar));
    b = nx.significand;
  }
  Doubles r;
  a = copySign(a, y);
  b = copySign(b, x);
  const Doubles y2 = splat(a), x2 = splat(b);
  atan2Fast<double>(y2, x2, pointNear(y2, x2), r);
  return {r[0]};
}
inline Outcome<float> atan2Careful(float y, float x) {
  return {static_cast<float>(atan2Careful(static_cast<double>(y), static_cast<double>(x)).value)};
}

inline int atan2LowAccuracy(Floats y, Floats x, Floats& r) {
  const int marked = setAside(
      y, x, beyond(y, kInfinity<float>) | beyond(x, kInfinity<float>) | mask((y == 0) & (x == 0)));
  const Floats a = magnitude(y), b = magnitude(x);
  const Floats t = least(a, b) / greatest(a, b), z = t * t;
  const Octant<float> octant(x, a > b);
  const Floats angle = t + t * z * evaluate(kAtanSeriesToOne, z);
  r = turnedBy(octant.turns * kRightAngle<float> + octant.factor * angle, y);
  return marked;
}

}  // namespace rud::arc
