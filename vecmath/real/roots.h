// For the roots and their powers: squares in two parts, and what the mode makes of small numbers.
#pragma once

#include <cstdint>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/real/bits.h"
#include "vecmath/real/lanes.h"
#include "vecmath/real/sums.h"

namespace rud {

// x * x = high + low, high without error.
struct Square {
  Double2 high, low;
};
inline Square squared(Double2 x) {
  const Double2 upper = upperPart(x);
  return {upper * upper, (x - upper) * (x + upper)};
}

// 0 in place of a subnormal x when the thread's mode flushes them.
template <class T>
T flushedByMode(T x) {
  return isBelowNormal(x) && modeFlushesDenormals() ? copySign(T{0}, x) : x;
}

}  // namespace rud
