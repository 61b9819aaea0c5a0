// For the roots and their powers: squares in two parts, and what the mode makes of small numbers.
#pragma once

#include <cstdint>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/lanes.h"
#include "vecmath/lanes/sums.h"

namespace rud {

// x * x = high + low, high without error.
struct Square {
  Doubles high, low;
};
inline Square squared(Doubles x) {
  const Doubles upper = upperPart(x);
  return {upper * upper, (x - upper) * (x + upper)};
}

// The square root of x, which comes rounded as well.
inline Sum rootOf(Sum x, Doubles rounded) {
  const Doubles root = squareRoot(rounded), halfInverse = root * (0.5 / rounded);
  const Square square = squared(root);
  return {root, (((x.high - square.high) - square.low) + x.low) * halfInverse};
}

// 0 in place of a subnormal x when the thread's mode flushes them.
template <class T>
T flushedByMode(T x) {
  return isBelowNormal(x) && modeFlushesDenormals() ? copySign(T{0}, x) : x;
}

}  // namespace rud
