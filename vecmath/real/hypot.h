// For real and complex functions: sqrt(a^2 + b^2) as a formula over lanes.
//
// Double: the squares and their sum as a high and a low part, the processor's root s of the sum,
// and a correction by what the sum leaves over s^2. Single: in double, where the squares are exact
// and stay in range.
#pragma once

#include <cmath>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/lanes/blocks.h"
#include "vecmath/real/roots.h"

namespace rud {

// 1/(2s) to 0.3 %: the pattern's negative is a first guess, one Newton step refines it.
inline Doubles halfInverse(Doubles s) {
  const Doubles guess = fromBits(0x7FCE623800000000 - bits(s));
  return guess * (2 - 2 * s * guess);
}

inline int hypotFast(Doubles a, Doubles b, Doubles& y) {
  const int large = setAside(a, b, beyond(a, 0x1p510) | beyond(b, 0x1p510));
  const Square a2 = squared(a), b2 = squared(b);
  const Doubles larger = greatest(a2.high, b2.high), smaller = least(a2.high, b2.high);
  const Doubles high = larger + smaller;
  const Doubles low = (smaller - (high - larger)) + (a2.low + b2.low);
  const Doubles sum = high + low;
  const Doubles s = squareRoot(sum);
  const Square s2 = squared(s);
  y = s + ((high - s2.high) + (low - s2.low)) * halfInverse(s);
  // Beyond these limits low parts may be subnormal, or squares infinite.
  return large | outside(sum, 0x1p-900, 0x1p1020);
}

inline int hypotFast(Floats a, Floats b, Floats& y) {
  const auto hypot = [](Doubles a, Doubles b) -> Doubles { return squareRoot(a * a + b * b); };
  y = narrow(hypot(lowerHalf(a), lowerHalf(b)), hypot(upperHalf(a), upperHalf(b)));
  return beyond(y, kInfinity<float>);
}

// For infinite arguments, NaNs, and single ones whose result leaves the range.
template <class T>
T infiniteHypot(T a, T b) {
  if (isInfinite(a) || isInfinite(b)) return kInfinity<T>;
  if (isNan(b)) return quieted(b);
  return isNan(a) ? quieted(a) : kInfinity<T>;
}

RUD_LOOP inline double extendedHypot(double a, double b) {
  const long double wideA = a, wideB = b;
  return static_cast<double>(std::sqrt(wideA * wideA + wideB * wideB));
}

inline Outcome<double> hypotCareful(double a, double b) {
  if (!std::isfinite(a) || !std::isfinite(b)) return {infiniteHypot(a, b)};
  if (isZero(a) && isZero(b)) return {0};  // common enough to spare it the rest
  const X87Scope extended(Precision::extended);
  return {flushedByMode(extendedHypot(flushedByMode(a), flushedByMode(b)))};
}

}  // namespace rud
