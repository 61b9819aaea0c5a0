// For every statistic: division by sums of weights, which may be subnormal or huge.
#pragma once

#include <cmath>
#include <limits>

#include "vecmath/lanes/bits.h"

namespace rud {

// sum * (1 / weight), also where the reciprocal overflows.
template <class T>
T perWeight(T sum, T weight) {
  const T reciprocal = 1 / weight;
  return std::isinf(reciprocal) ? sum / weight : sum * reciprocal;
}

// The power of two that brings a sum of weights near 1. In that unit its reciprocal and their
// powers neither overflow nor underflow, and every rounding is the same as without it.
template <class T>
T weightUnitOf(T sum) {
  constexpr T kLargest = 1 / (2 * std::numeric_limits<T>::min());
  const BitsOf<T> exponent = bits(sum < kLargest ? sum : kLargest) & kInfinityBits<T>;
  return fromBits<T>(bits(2 * kLargest) - exponent);
}

}  // namespace rud
