// For the complex kernels: exact products, and what products and quotients make of infinite parts.
#pragma once

#include "vecmath/complex/blocks.h"
#include "vecmath/complex/scalar/wide.h"
#include "vecmath/lanes/sums.h"

namespace rud {

// A number as head + tail of 26 bits each, the head rounded to nearest: their products are exact.
struct Factor {
  Doubles whole, head, tail;
};
inline Factor factor(Doubles x) {
  const Doubles head = upperPart((Doubles)((UnsignedLongs)x + (1 << 26)));
  return {x, head, x - head};
}
inline Factor operator-(Factor x) { return {-x.whole, -x.head, -x.tail}; }

// The rounded product and its error (Dekker), in any direction of rounding. Exact for factors from
// 2^-484 to 2^511; where subnormal numbers are flushed, from 2^-459.
inline Sum exactProduct(Factor x, Factor y) {
  const Doubles high = x.whole * y.whole;
  return {high, (x.head * y.head - high) + x.head * y.tail + x.tail * y.head + x.tail * y.tail};
}
inline Sum exactSquare(Doubles x) { return exactProduct(factor(x), factor(x)); }

// The sum of two exact products, the errors added to the error of the sum, the larger one's first.
// Where the two cancel the low part need not be small.
inline Sum sumOfProducts(Sum p, Sum q) {
  const Longs swapped = magnitude(q.high) > magnitude(p.high);
  const auto inOrder = [&](Doubles x, Doubles y) -> Pairs {
    const Longs change = (bits(x) ^ bits(y)) & swapped;
    return {fromBits(bits(x) ^ change), fromBits(bits(y) ^ change)};
  };
  const Pairs highs = inOrder(p.high, q.high), lows = inOrder(p.low, q.low);
  const Sum sum = exactSum(highs.first, highs.second);
  return {sum.high, (sum.low + lows.first) + lows.second};
}

// a * conj(b) before it is rounded, for parts in kConjugateWindow.
inline ComplexLanes<Sum> conjugateProduct(ComplexDoubles a, ComplexDoubles b) {
  const Factor x = factor(a.re), y = factor(a.im), c = factor(b.re), d = factor(b.im);
  return {sumOfProducts(exactProduct(x, c), exactProduct(y, d)),
          sumOfProducts(exactProduct(-x, d), exactProduct(y, c))};
}

// The same to 64 bits for any finite parts, under X87Scope(Precision::extended).
inline ComplexLanes<long double> conjugateProduct(Complex<double> a, Complex<double> b) {
  using wide::exactProduct, wide::roundedSum;
  return {roundedSum(exactProduct(a.re, b.re), exactProduct(a.im, b.im)),
          roundedSum(exactProduct(a.im, b.re), -exactProduct(a.re, b.im))};
}

inline long double extendedFirstLane(Sum x) {
  return static_cast<long double>(x.high[0]) + x.low[0];
}
inline ComplexLanes<long double> extendedFirstLane(ComplexLanes<Sum> z) {
  return {extendedFirstLane(z.re), extendedFirstLane(z.im)};
}

// The magnitudes that a formula serves: from low to below high.
struct Window {
  double low, high;

  bool holds(Complex<double> z) const {
    const auto inside = [&](double x) {
      return magnitudeBits(x) >= bits(low) && magnitudeBits(x) < bits(high);
    };
    return inside(z.re) && inside(z.im);
  }

  // Takes the elements with a part outside out of a formula's sight, and answers them as a mask.
  int exclude(ComplexDoubles& a, ComplexDoubles& b) const {
    return setAside(outside(a, low, high) | outside(b, low, high), a, b);
  }
};

// Where the products with the conjugate, and so the quotients, are computed over lanes.
constexpr Window kConjugateWindow = {0x1p-484, 0x1.00001p511};

// Those two functions take the elements 2k and 2k + 1 as a pair: when one is marked, both are.
inline int withPartners(int marked) {
  return marked | (marked & 0x5555) << 1 | (marked >> 1 & 0x5555);
}

// Products and quotients of two numbers between these limits are normal numbers.
constexpr double kLeastFactor = 0x1p-500, kFactorLimit = 0x1p500;

// The lanes where a part is infinite or a NaN.
inline int notFinite(ComplexFloats z) {
  constexpr std::int32_t kExponent = kInfinityBits<float>;
  return mask(either((bits(z.re) & kExponent) == kExponent, (bits(z.im) & kExponent) == kExponent));
}

template <AnyComplex C>
C scaled(C z, PartOf<C> by) {
  return {z.re * by, z.im * by};
}

// The direction of an infinite number: 1 for an infinite part and 0 for any other, with its sign.
template <AnyComplex C>
C unit(C z) {
  const auto of = [](PartOf<C> x) { return copySign<PartOf<C>>(isInfinite(x), x); };
  return {of(z.re), of(z.im)};
}

// NaNs in both parts: one of the arguments', or that of an invalid operation.
template <AnyComplex C>
C undefined(C a, C b) {
  for (const PartOf<C> part : {a.re, a.im, b.re, b.im}) {
    if (isNan(part)) return {part, part};
  }
  std::feraiseexcept(FE_INVALID);
  return {kDefaultNan<PartOf<C>>, kDefaultNan<PartOf<C>>};
}

}  // namespace rud
