// For the complex exponential and the powers: e^(x + iy) = e^x (cos y + i sin y) over lanes.
#pragma once

#include "vecmath/complex/precision.h"
#include "vecmath/real/exp.h"
#include "vecmath/real/trig.h"

namespace rud::precision {

// With x below this limit and y not below the other, no low part of a product is subnormal.
constexpr double kExpLimit = 512, kExpLeastAngle = 0x1p-200;

// For |x| < kExpLimit and |y| < trig::kFastLimit. T is the precision that the result is meant for.
template <class T>
inline ComplexDoubles expOf(ComplexDoubles z) {
  const trig::SineCosine of = trig::sineCosine(trig::reduceSmall(z.im));
  if constexpr (std::is_same_v<T, float>) {
    const Doubles size = expDouble(z.re);
    return {size * of.cosine.value(), size * of.sine.value()};
  } else {
    const Exponential e = exponential(z.re);
    const Doubles scale = (Doubles)e.scale, head = upperPart(scale);
    const Doubles tail = (scale - head) + scale * (e.tail + (e.r + e.series));
    // The product of the heads is exact. The rest is subtracted, which keeps -0.
    const auto times = [&](trig::Parts factor) {
      const Doubles upper = upperPart(factor.high), excess = (upper - factor.high) + factor.low;
      return head * upper - (head * excess - tail * factor.value());
    };
    return {times(of.cosine), times(of.sine)};
  }
}

// Answers the lanes that it doesn't serve.
template <class T>
inline int expFast(ComplexDoubles z, ComplexDoubles& w) {
  const int marked = setAside(
      z.re, z.im,
      beyond(z.re, kExpLimit) | neitherZeroNorWithin(z.im, kExpLeastAngle, trig::kFastLimit));
  w = expOf<T>(z);
  return marked;
}

}  // namespace rud::precision
