// For the inverse trigonometric functions: what their formulas share.
#pragma once

#include <bit>
#include <cstddef>

#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/lanes.h"
#include "vecmath/lanes/sums.h"

namespace rud::arc {

#include "tables/arc.inc"

// x, negated where the other number is negative.
template <class V>
inline V turnedBy(V x, V sign) {
  return fromBits(bits(x) ^ bits(sign) ^ bits(magnitude(sign)));
}

// pi/2 = kRightAngle + kRightAngleRest
template <class T>
constexpr T kRightAngle = T(0x1.921fb54442d18p+0);
template <class T>
constexpr T kRightAngleRest = T(0x1.921fb54442d18p+0 - kRightAngle<T> + 0x1.1a62633145c07p-54);

// turns * pi/2 + angle + rest: turns is 0, 1 or 2, the angle at most pi/2 unless turns is 0, and
// the rest small. Only the last addition rounds noticeably.
template <class T>
inline Lanes<T> addToRightAngles(Lanes<T> turns, Lanes<T> angle, Lanes<T> rest) {
  const Lanes<T> base = turns * kRightAngle<T>, baseRest = turns * kRightAngleRest<T>;
  const Lanes<T> sum = base + angle;
  return sum + ((base - sum + angle + baseRest) + rest);
}

// c[0] + c[1] * z + ... + c[N - 1] * z^(N - 1), in halves and these in halves again: one long chain
// would keep the processor waiting.
template <std::size_t kFirst, std::size_t kCount, class V, class T, std::size_t N>
inline V evaluatePart(const T (&c)[N], const V* powers) {
  if constexpr (kCount == 1) {
    return splat(c[kFirst]);
  } else {
    constexpr int kPower = std::bit_width(kCount - 1) - 1;
    constexpr std::size_t kLow = std::size_t{1} << kPower;
    return evaluatePart<kFirst, kLow>(c, powers) +
           powers[kPower] * evaluatePart<kFirst + kLow, kCount - kLow>(c, powers);
  }
}
template <class V, class T, std::size_t N>
inline V evaluate(const T (&c)[N], V z) {
  constexpr int kPowers = std::bit_width(N - 1);
  V powers[kPowers] = {z};  // z^(2^i)
  for (int i = 1; i < kPowers; ++i) powers[i] = powers[i - 1] * powers[i - 1];
  return evaluatePart<0, N>(c, powers);
}

}  // namespace rud::arc
