// For vector mathematics: the natural logarithm as a formula over lanes.
//
// ln x = k ln 2 + ln c + ln(1 + r): x = 2^k m with 0.7 < m < 1.42, c a number near m from a table
// of 256, r = (m - c)/c with -0.003 < r < 0.0025. Around 1 the table gives c = 1, so that small
// results keep their relative accuracy.
//
// Double: 1/c has ten bits and c is its rounded reciprocal, which leaves r without an error. The
// sum k ln 2 + ln c is exact too in its high part, so that all rounding before the last stands
// below 2^-9 of the result.
#pragma once

#include <cstdint>

#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/lanes.h"
#include "vecmath/lanes/sums.h"

namespace rud {

// {1/c, high part of ln c} and {c, low part of ln c}; both parts less 6144 times that of ln 2,
// since k comes with 6144 added. For an argument in two parts 1/c counts as it is stored, without
// c: the third table has {1/c, high part, low part of -ln(1/c), 0}. They stand in log.cpp.
[[gnu::visibility("hidden")]] extern const double kLnRows[256][2];
[[gnu::visibility("hidden")]] extern const double kLnRests[256][2];
[[gnu::visibility("hidden")]] extern const double kLnSumRows[256][4];

constexpr double kLn2High = 0x1.62e42fefa4p-1;  // a multiple of 2^-40
constexpr double kLn2Low = -0x1.8432a1b0e2634p-43;
constexpr double kLnReach = 0.0029;  // of r

// Added to the pattern of x: the exponent field then holds k, and the eight bits below it the row.
// 1 stands in the middle of row 150.
constexpr std::uint64_t kLnMove = (std::uint64_t{301} << 43) - bits(1.0);
constexpr std::uint32_t kLnMoveSingle = (301u << 14) - bits(1.0f);

// The rows of positive normal numbers, also from the upper half of a pattern.
using LnRows = Places<>;
inline unsigned lnRow(std::uint32_t upper) {
  return (upper + static_cast<std::uint32_t>(kLnMove >> 32)) >> 12 & 255;
}
inline LnRows lnRows(Doubles x) { return {(Longs)(((UnsignedLongs)x + kLnMove) >> 44), 255}; }

// x = 2^k m, positive and normal.
struct LnArgument {
  Doubles k;  // plus 6144
  Doubles m;
  Doubles unit;  // 2^-k

  explicit LnArgument(Doubles x) {
    const UnsignedLongs exponent = ((UnsignedLongs)x + kLnMove) & -1ull << 52;
    k = (Doubles)(exponent >> 12 ^ bits(6144.0));
    m = (Doubles)((UnsignedLongs)x - exponent);
    unit = (Doubles)(bits(1.0) - exponent);
  }
};

// ---- Double: unevaluated sums. After rounded(): 0.58 ulp, from an argument in two parts 0.51 ----

// ln(1 + r) - r, up to the term in r^6 or r^7. The shorter one spreads r^7/7 over two others.
inline Doubles lnSeries6(Doubles r) {
  constexpr double kReach2 = kLnReach * kLnReach;
  constexpr double kC3 = 1.0 / 3 - 5.0 / 112 * kReach2 * kReach2;
  constexpr double kC5 = 1.0 / 5 + 5.0 / 28 * kReach2;
  const Doubles r2 = r * r;
  return r2 * ((kC3 * r - 0.5) + r2 * ((kC5 * r - 0.25) - r2 * (1.0 / 6)));
}
inline Doubles lnSeries7(Doubles r) {
  const Doubles r2 = r * r;
  return r2 *
         ((r * (1.0 / 3) - 0.5) + r2 * ((r * (1.0 / 5) - 0.25) + r2 * (r * (1.0 / 7) - 1.0 / 6)));
}

// k ln 2 + ln c + r + rest, the rest being small against r.
inline Sum lnOfParts(Doubles k, Doubles lnHigh, Doubles lnLow, Doubles r, Doubles rest) {
  const Sum lead = exactSum(k * kLn2High + lnHigh, r);
  return {lead.high, lead.low + ((k * kLn2Low + lnLow) + rest)};
}

// ln x for positive normal x.
inline Sum lnDouble(Doubles x, LnRows rows) {
  const LnArgument argument(x);
  const auto [reciprocal, lnHigh] = lookUp(kLnRows, rows);
  const auto [c, lnLow] = lookUp(kLnRests, rows);
  const Doubles r = (argument.m - c) * reciprocal;
  return lnOfParts(argument.k, lnHigh, lnLow, r, lnSeries6(r));
}
inline Sum lnDouble(Doubles x) { return lnDouble(x, lnRows(x)); }

// The logarithm of a sum in two stages: the terms that come from the table, then the series.
struct LnTerms {
  Doubles k, lnHigh, lnLow;
  Doubles r, rLow;  // no Sum: the compiler would copy that through memory
};
inline LnTerms lnTerms(Sum x) {
  const LnArgument argument(x.high);
  const LnRows rows = lnRows(x.high);
  const auto [reciprocal, lnHigh] = lookUp(kLnSumRows, rows);
  // r = m/c - 1 = (m - 1)/c + (1/c - 1), without an error from the upper digits of m - 1.
  const Doubles beyond1 = argument.m - 1.0, upper = upperPart(beyond1);
  const Sum r = exactSum(upper * reciprocal + (reciprocal - 1.0),
                         ((beyond1 - upper) + x.low * argument.unit) * reciprocal);
  return {argument.k, lnHigh, lookUp(kLnSumRows, rows, 2).first, r.high, r.low};
}
inline Sum lnOfTerms(const LnTerms& t) {
  return lnOfParts(t.k, t.lnHigh, t.lnLow, t.r, t.rLow + lnSeries7(t.r));
}

// ln(x.high + x.low) for normal numbers between 0 and 2^1000, exact to the last places also where
// the sum is almost 1.
inline Sum lnDouble(Sum x) { return lnOfTerms(lnTerms(x)); }

// ln(1 + x) for x between -1 and 2^1000.
inline Sum log1pDouble(Doubles x) { return lnDouble(onePlus(x)); }

// ln(x * 2^twos) to 64 bits, for any positive finite x that leaves it far from 0. The x87 unit's
// own logarithm differs from one processor to the next in the last of them.
template <class T>
long double lnExtended(T x, int twos = 0) {
  const auto [significand, exponent] = normalizeBits(x);
  const Sum ln = lnDouble(splat(double{significand}));
  const long double k = exponent + twos;
  return k * kLn2High + (ln.high[0] + (k * kLn2Low + ln.low[0]));
}

// ---- Single: in double, good to 2^-28 of the result ----

inline Doubles lnOfParts(Doubles k, Doubles lnHigh, Doubles r) {
  constexpr double kC2 = 0.5 + kLnReach * kLnReach / 8;  // with the term r^4/4
  return (k * kLn2High + lnHigh) + (r + r * r * (r * (1.0 / 3) - kC2));
}

inline Doubles lnSingle(Doubles k, Doubles m, LnRows rows) {
  const auto [reciprocal, lnHigh] = lookUp(kLnRows, rows);
  return lnOfParts(k, lnHigh, m * reciprocal - 1.0);
}
inline Doubles lnSingle(Doubles x) {
  const LnArgument argument(x);
  return lnSingle(argument.k, argument.m, lnRows(x));
}

// ln(1 + x) = lead + ln(1 + r), to 2^-35: for the functions whose small results come this way.
struct Log1pTerms {
  Doubles lead, r;
};
inline Log1pTerms log1pTerms(Doubles x) {
  const Doubles sum = x + 1.0;
  const LnArgument argument(sum);
  const auto [reciprocal, lnHigh] = lookUp(kLnRows, lnRows(sum));
  const Doubles scaled = reciprocal * argument.unit;
  return {argument.k * kLn2High + lnHigh, x * scaled + (scaled - 1.0)};
}
inline Doubles log1pOfTerms(const Log1pTerms& terms) {
  const auto [lead, r] = terms;
  return lead + (r + r * r * (r * (1.0 / 3 - 0.25 * r) - 0.5));
}
inline Doubles log1pSingle(Doubles x) { return log1pOfTerms(log1pTerms(x)); }

// ---- The decimal logarithm from the natural one ----

constexpr double kLog10e = 0x1.bcb7b1526e50ep-2;

inline Doubles log10FromLn(Sum ln) {
  constexpr double kHigh = 0x1.bcb7b18p-2, kLow = -0x1.6c8d78e6acaa4p-29;
  // The product of the high parts is exact: 26 bits each.
  const Doubles high = upperPart(ln.high);
  return high * kHigh + (high * kLow + ((ln.high - high) + ln.low) * kLog10e);
}
inline Doubles log10FromLn(Doubles ln) { return ln * kLog10e; }

}  // namespace rud
