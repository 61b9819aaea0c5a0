// For the logarithms and the inverse functions: the angle of a point, with bits to spare.
#pragma once

#include "vecmath/complex/precision.h"
#include "vecmath/real/atan.h"

namespace rud::precision {

#include "tables/extended.inc"

// tan(atan(y / x) - atan c), where c has 7 bits and lies next to y / x.
inline Sum tangentBeyond(Doubles c, Doubles y, Doubles x) {
  return asNumber<Sum>((y - c * x) / (x + c * y));
}
inline Sum tangentBeyond(Doubles c, Sum y, Sum x) {
  const auto plus = [](Sum a, Doubles factor, Sum b) {
    return Sum{a.high + factor * b.high, a.low + factor * b.low};  // the high part is exact
  };
  return plus(shortened(y), -c, shortened(x)) / plus(shortened(x), c, shortened(y));
}

// The angle of the point (x, y) with y > 0. The table has atan(j/64), the high parts multiples of
// 2^-40.
template <class N>
inline N angleOf(N x, N y) {
  constexpr double kToSixtyFourth = 0x1.8p46;
  constexpr double kSeries[] = {-1.0 / 3, 1.0 / 5, -1.0 / 7, 1.0 / 9};
  const N across = turnedBy(x, rounded(x));
  const Longs steep = rounded(y) > rounded(across);
  const N smaller = select(steep, across, y), larger = select(steep, y, across);
  const Doubles shifted = rounded(smaller) / rounded(larger) + kToSixtyFourth;
  const Pairs row = lookUp(kArcTangents, bits(shifted), 127);

  const Sum t = tangentBeyond(shifted - kToSixtyFourth, smaller, larger);
  const Doubles square = rounded(t) * rounded(t);
  const Doubles rest = (row.second + t.low) + rounded(t) * square * arc::evaluate(kSeries, square);

  const auto [turns, factor] = arc::Octant<double>(rounded(x), steep);
  const Sum lead =
      exactSum(turns * (2 * kArcTangents[64][0]) + factor * row.first, factor * t.high);
  return asNumber<N>({lead.high, lead.low + (turns * (2 * kArcTangents[64][1]) + factor * rest)});
}

}  // namespace rud::precision
