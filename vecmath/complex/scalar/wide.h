// For the complex functions: a number as the unevaluated sum of two long doubles. The x87 unit must
// keep 64 bits and round to nearest. No product of two doubles leaves its range.
#pragma once

#include <cmath>

namespace rud::wide {

// The low part is small against the high one.
struct Number {
  long double high, low = 0;
};

inline long double rounded(Number x) { return x.high + x.low; }
inline Number operator-(Number x) { return {-x.high, -x.low}; }

// x with a high part of 31 bits (Veltkamp): the products of such parts are exact.
inline Number split(long double x) {
  const long double scaled = (0x1p33 + 1) * x, high = scaled - (scaled - x);
  return {high, x - high};
}

// a + b without an error (Knuth).
inline Number exactSum(long double a, long double b) {
  const long double high = a + b, added = high - a;
  return {high, (a - (high - added)) + (b - added)};
}

// The same at half the cost, given |a| >= |b| or a = 0.
inline Number orderedSum(long double a, long double b) {
  const long double high = a + b;
  return {high, (a - high) + b};
}

// a * b (Dekker), without an error if they are doubles and else right to 2^-126. Complex products
// and quotients owe their last bit to the way in which it is shared between the two parts.
inline Number exactProduct(long double a, long double b) {
  const Number x = split(a), y = split(b);
  const Number sum = orderedSum(x.high * y.high, y.high * x.low + x.high * y.low);
  return {sum.high, x.low * y.low + sum.low};
}

// a + b, right also where the two cancel.
inline long double roundedSum(Number a, Number b) {
  const Number highs = exactSum(a.high, b.high), lows = exactSum(a.low, b.low);
  return ((highs.high + lows.high) + highs.low) + lows.low;
}

// a + b, the sum of the high parts without an error.
inline Number operator+(Number a, Number b) {
  const Number highs = exactSum(a.high, b.high);
  return {highs.high, highs.low + (a.low + b.low)};
}

// The same number, its high part the long double nearest to it.
inline Number normalized(Number x) { return orderedSum(x.high, x.low); }

inline Number operator*(Number a, Number b) {
  const Number x = split(a.high), y = split(b.high);
  return {x.high * y.high, x.high * (y.low + b.low) + (x.low + a.low) * rounded(b)};
}

// n / d: 31 bits, and the correction that their remainder gives.
inline Number quotient(Number n, Number d) {
  const long double reciprocal = 1 / rounded(d), head = split(rounded(n) * reciprocal).high;
  const Number divisor = split(d.high);
  const long double remainder = (n.high - head * divisor.high) - head * divisor.low;
  return {head, (remainder + (n.low - head * d.low)) * reciprocal};
}

// The square root of a positive x, in the same way.
inline Number root(Number x) {
  const long double near = std::sqrt(rounded(x)), head = split(near).high;
  return {head, ((x.high - head * head) + x.low) / (near + head)};
}

}  // namespace rud::wide
