// For all vector mathematics: a number as the unevaluated sum of two doubles, for results that are
// to be rounded only once.
#pragma once

#include "vecmath/lanes/lanes.h"

namespace rud {

// The low part is small against the high one.
struct Sum {
  Doubles high, low;
};

// a + b without an error, given |a| >= |b| or a = 0.
inline Sum exactSum(Doubles a, Doubles b) {
  const Doubles high = a + b;
  return {high, (a - high) + b};
}

inline Doubles rounded(Sum x) { return x.high + x.low; }

// The upper half of a number's bits: products of two such numbers are exact.
inline Floats upperPart(Floats x) { return fromBits(bits(x) & ~0xFFF); }
inline Doubles upperPart(Doubles x) { return fromBits(bits(x) & ~0x7FFFFFF); }

// The high parts are added without an error.
inline Sum operator+(Sum a, Sum b) {
  const Doubles high = a.high + b.high, added = high - a.high;
  const Doubles error = (a.high - (high - added)) + (b.high - added);
  return {high, error + (a.low + b.low)};
}
inline Sum operator-(Sum a, Sum b) { return a + Sum{-b.high, -b.low}; }

inline Sum select(Longs flags, Sum yes, Sum no) {
  return {select(flags, yes.high, no.high), select(flags, yes.low, no.low)};
}

// 1 + x for x > -1, without an error up to 2^53; beyond, the low part may be wrong.
inline Sum onePlus(Doubles x) {
  const Doubles high = 1.0 + x;
  return {high, x - (high - 1.0)};
}
inline Sum onePlus(Sum x) {
  const Sum sum = onePlus(x.high);
  return {sum.high, sum.low + x.low};
}

// a / b to 2^-60 of its value, b.high having 26 bits. The inverse is 1/b as a double.
inline Sum quotient(Sum a, Sum b, Doubles inverse) {
  const Doubles high = upperPart(a.high * inverse);
  return {high, ((a.high - high * b.high) + (a.low - high * b.low)) * inverse};
}

}  // namespace rud
