// For all vector mathematics: a number as the unevaluated sum of two doubles, for results that are
// to be rounded only once.
#pragma once

#include "vecmath/real/lanes.h"

namespace rud {

// The low part is small against the high one.
struct Sum {
  Double2 high, low;
};

// a + b without an error, given |a| >= |b| or a = 0.
inline Sum exactSum(Double2 a, Double2 b) {
  const Double2 high = a + b;
  return {high, (a - high) + b};
}

inline Double2 rounded(Sum x) { return x.high + x.low; }

// The upper half of a number's bits: products of two such numbers are exact.
inline Float4 upperPart(Float4 x) { return fromBits(bits(x) & ~0xFFF); }
inline Double2 upperPart(Double2 x) { return fromBits(bits(x) & ~0x7FFFFFF); }

// The high parts are added without an error.
inline Sum operator+(Sum a, Sum b) {
  const Double2 high = a.high + b.high, added = high - a.high;
  const Double2 error = (a.high - (high - added)) + (b.high - added);
  return {high, error + (a.low + b.low)};
}
inline Sum operator-(Sum a, Sum b) { return a + Sum{-b.high, -b.low}; }

inline Sum select(Long2 flags, Sum yes, Sum no) {
  return {select(flags, yes.high, no.high), select(flags, yes.low, no.low)};
}

// 1 + x for x > -1, without an error up to 2^53; beyond, the low part may be wrong.
inline Sum onePlus(Double2 x) {
  const Double2 high = 1.0 + x;
  return {high, x - (high - 1.0)};
}
inline Sum onePlus(Sum x) {
  const Sum sum = onePlus(x.high);
  return {sum.high, sum.low + x.low};
}

// a / b to 2^-60 of its value, b.high having 26 bits. The inverse is 1/b as a double.
inline Sum quotient(Sum a, Sum b, Double2 inverse) {
  const Double2 high = upperPart(a.high * inverse);
  return {high, ((a.high - high * b.high) + (a.low - high * b.low)) * inverse};
}

}  // namespace rud
