// For vector mathematics and the rooms above it: numbers as bit patterns.
//
// Classify by these and not by comparing: under a caller's control subnormal numbers may count as
// 0.
#pragma once

#include <bit>
#include <cstdint>

namespace rud {

template <class T>
struct Format;

template <>
struct Format<float> {
  using Bits = std::uint32_t;
  static constexpr int kFraction = 23, kBias = 127;
};
template <>
struct Format<double> {
  using Bits = std::uint64_t;
  static constexpr int kFraction = 52, kBias = 1023;
};

template <class T>
using BitsOf = typename Format<T>::Bits;

template <class T>
constexpr BitsOf<T> kSign = BitsOf<T>{1} << (sizeof(T) * 8 - 1);
template <class T>
constexpr BitsOf<T> kInfinityBits = (kSign<T> >> Format<T>::kFraction) - 1 << Format<T>::kFraction;

template <class T>
constexpr BitsOf<T> bits(T x) {
  return std::bit_cast<BitsOf<T>>(x);
}
template <class T>
constexpr BitsOf<T> magnitudeBits(T x) {
  return bits(x) & ~kSign<T>;
}
template <class T>
constexpr T fromBits(BitsOf<T> pattern) {
  return std::bit_cast<T>(pattern);
}

template <class T>
constexpr bool isNegative(T x) {
  return bits(x) & kSign<T>;
}
template <class T>
constexpr bool isNan(T x) {
  return magnitudeBits(x) > kInfinityBits<T>;
}
template <class T>
constexpr bool isInfinite(T x) {
  return magnitudeBits(x) == kInfinityBits<T>;
}
template <class T>
constexpr bool isZero(T x) {
  return magnitudeBits(x) == 0;
}
// Subnormal or zero.
template <class T>
constexpr bool isBelowNormal(T x) {
  return magnitudeBits(x) < BitsOf<T>{1} << Format<T>::kFraction;
}

template <class T>
constexpr T kInfinity = fromBits<T>(kInfinityBits<T>);
// The NaN of an invalid operation.
template <class T>
constexpr T kDefaultNan = fromBits<T>(kSign<T> | kInfinityBits<T> | kInfinityBits<T> >> 1);

// The same NaN, no longer a signalling one.
template <class T>
constexpr T quieted(T nan) {
  return fromBits<T>(bits(nan) | BitsOf<T>{1} << (Format<T>::kFraction - 1));
}

template <class T>
constexpr T copySign(T magnitude, T sign) {
  return fromBits<T>(magnitudeBits(magnitude) | (bits(sign) & kSign<T>));
}

// 2^k for a normal result.
template <class T>
constexpr T powerOfTwo(int k) {
  return fromBits<T>(static_cast<BitsOf<T>>(k + Format<T>::kBias) << Format<T>::kFraction);
}

// A positive finite number other than 0 as significand * 2^exponent with 1 <= significand < 2. Done
// on the pattern, so that subnormal numbers come out right in every mode.
template <class T>
struct Normalized {
  T significand;
  int exponent;
};
template <class T>
constexpr Normalized<T> normalizeBits(T x) {
  constexpr int kFraction = Format<T>::kFraction;
  BitsOf<T> pattern = magnitudeBits(x);
  int exponent = static_cast<int>(pattern >> kFraction);
  if (exponent == 0) {
    const int shift = std::countl_zero(pattern) - (static_cast<int>(sizeof(T)) * 8 - 1 - kFraction);
    pattern <<= shift;
    exponent = 1 - shift;
  }
  constexpr BitsOf<T> kFractionMask = (BitsOf<T>{1} << kFraction) - 1;
  return {fromBits<T>((pattern & kFractionMask) | bits(T{1})), exponent - Format<T>::kBias};
}

}  // namespace rud
