// For the complex logarithms and the powers: ln z = ln(x^2 + y^2) / 2 + i arg z over lanes.
//
// The squares are exact, so the real part keeps its relative accuracy on the unit circle too.
#pragma once

#include "vecmath/complex/angle.h"
#include "vecmath/complex/products.h"
#include "vecmath/real/log.h"

namespace rud::precision {

// The parts that the formulas serve. For doubles: the errors of the squares and the low part of the
// quotient are normal numbers.
template <class T>
constexpr T kLnLeastPart = sizeof(T) == sizeof(double) ? 0x1p-450 : 0x1p-125;
template <class T>
constexpr T kLnPartLimit = sizeof(T) == sizeof(double) ? 0x1p450 : 0x1p123;

// Where x^2 + y^2 is so near 1 that its rounding errors would show in the logarithm.
inline Longs nearUnitCircle(Doubles square) { return magnitude(square - 1.0) < 0x1p-22; }

// There: ln(1 + d) by its series, with d summed from the four parts of the squares. The others get
// a harmless d.
inline Sum lnNearOne(Longs near, ComplexDoubles z) {
  const auto term = [](Doubles x) { return asNumber<Sum>(x); };
  const auto [x, y] = servedOnly(near, z);
  const Sum first = exactSquare(greatest(magnitude(x), magnitude(y)));
  const Sum second = exactSquare(least(magnitude(x), magnitude(y)));
  const Sum lead = exactSum(first.high, second.high);
  const Sum sum = term(lead.high - 1.0) + term(lead.low) + term(first.low) + term(second.low);
  const Sum d = term(sum.high) + term(sum.low);
  return {d.high, d.low + d.high * d.high * (d.high * (1.0 / 3) - 0.5)};
}

// ln(x^2 + y^2) for parts of the precision T.
template <class T>
inline Sum lnOfSquare(ComplexDoubles z) {
  if constexpr (std::is_same_v<T, float>) {
    const Doubles a = z.re * z.re, b = z.im * z.im;
    return lnDouble(exactSum(greatest(a, b), least(a, b)));
  } else {
    const Sum square = exactSquare(z.re) + exactSquare(z.im), ln = lnDouble(square);
    const Longs near = nearUnitCircle(square.high);
    return mask(near) ? select(near, lnNearOne(near, z), ln) : ln;
  }
}

// ln z before it is rounded. Answers the lanes that it doesn't serve.
template <class T, class N = NumberFor<T>>
inline int lnOf(ComplexDoubles z, ComplexLanes<N>& ln) {
  const int marked = setAsideOutside(z, kLnLeastPart<T>, kLnPartLimit<T>);
  ln = {scaledBy(0.5, asNumber<N>(lnOfSquare<T>(z))),
        turnedBy(angleOf(asNumber<N>(z.re), asNumber<N>(magnitude(z.im))), z.im)};
  return marked;
}

template <class T>
inline int lnFast(ComplexDoubles z, ComplexDoubles& w) {
  ComplexLanes<NumberFor<T>> ln;
  const int marked = lnOf<T>(z, ln);
  w = {rounded(ln.re), rounded(ln.im)};
  return marked;
}

}  // namespace rud::precision
