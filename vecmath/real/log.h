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

#include "vecmath/real/bits.h"
#include "vecmath/real/lanes.h"
#include "vecmath/real/sums.h"

namespace rud {

// {1/c, high part of ln c} and {c, low part of ln c}; both parts less 6144 times that of ln 2,
// since k comes with 6144 added. For an argument in two parts 1/c counts as it is stored, without
// c: the third table has the low part of -ln(1/c). They stand in log.cpp.
[[gnu::visibility("hidden")]] extern const double kLnRows[256][2];
[[gnu::visibility("hidden")]] extern const double kLnRests[256][2];
[[gnu::visibility("hidden")]] extern const double kLnLows[256];

constexpr double kLn2High = 0x1.62e42fefa4p-1;  // a multiple of 2^-40
constexpr double kLn2Low = -0x1.8432a1b0e2634p-43;
constexpr double kLnReach = 0.0029;  // of r

// Added to the pattern of x: the exponent field then holds k, and the eight bits below it the row.
// 1 stands in the middle of row 150.
constexpr std::uint64_t kLnMove = (std::uint64_t{301} << 43) - bits(1.0);
constexpr std::uint32_t kLnMoveSingle = (301u << 14) - bits(1.0f);

// The rows of two positive normal numbers, also from the upper halves of their patterns.
struct LnRows {
  unsigned first, second;
};
inline LnRows lnRows(std::uint32_t first, std::uint32_t second) {
  constexpr auto kMove = static_cast<std::uint32_t>(kLnMove >> 32);
  return {(first + kMove) >> 12 & 255, (second + kMove) >> 12 & 255};
}
inline LnRows lnRows(Double2 x) {
  const __m128i uppers = _mm_shuffle_epi32((__m128i)x, 0x0D);
#ifdef __x86_64__
  const auto both = static_cast<std::uint64_t>(_mm_cvtsi128_si64(uppers));
  return lnRows(static_cast<std::uint32_t>(both), static_cast<std::uint32_t>(both >> 32));
#else
  return lnRows(_mm_cvtsi128_si32(uppers), _mm_cvtsi128_si32(_mm_srli_epi64(uppers, 32)));
#endif
}

inline Double2 lookUp(const double* table, LnRows rows) {
  return Double2{table[rows.first], table[rows.second]};
}
inline Pairs lookUp(const double (*table)[2], LnRows rows) {
  return loadPairs(table[rows.first], table[rows.second]);
}

// x = 2^k m, positive and normal.
struct LnArgument {
  Double2 k;  // plus 6144
  Double2 m;
  Double2 unit;  // 2^-k

  explicit LnArgument(Double2 x) {
    const Pattern2 exponent = ((Pattern2)x + kLnMove) & -1ull << 52;
    k = (Double2)(exponent >> 12 ^ bits(6144.0));
    m = (Double2)((Pattern2)x - exponent);
    unit = (Double2)(bits(1.0) - exponent);
  }
};

// ---- Double: unevaluated sums. After rounded(): 0.58 ulp, from an argument in two parts 0.51 ----

// ln(1 + r) - r, up to the term in r^6 or r^7. The shorter one spreads r^7/7 over two others.
inline Double2 lnSeries6(Double2 r) {
  constexpr double kReach2 = kLnReach * kLnReach;
  constexpr double kC3 = 1.0 / 3 - 5.0 / 112 * kReach2 * kReach2;
  constexpr double kC5 = 1.0 / 5 + 5.0 / 28 * kReach2;
  const Double2 r2 = r * r;
  return r2 * ((kC3 * r - 0.5) + r2 * ((kC5 * r - 0.25) - r2 * (1.0 / 6)));
}
inline Double2 lnSeries7(Double2 r) {
  const Double2 r2 = r * r;
  return r2 *
         ((r * (1.0 / 3) - 0.5) + r2 * ((r * (1.0 / 5) - 0.25) + r2 * (r * (1.0 / 7) - 1.0 / 6)));
}

// k ln 2 + ln c + r + rest, the rest being small against r.
inline Sum lnOfParts(Double2 k, Double2 lnHigh, Double2 lnLow, Double2 r, Double2 rest) {
  const Sum lead = exactSum(k * kLn2High + lnHigh, r);
  return {lead.high, lead.low + ((k * kLn2Low + lnLow) + rest)};
}

// ln x for positive normal x.
inline Sum lnDouble(Double2 x, LnRows rows) {
  const LnArgument argument(x);
  const auto [reciprocal, lnHigh] = lookUp(kLnRows, rows);
  const auto [c, lnLow] = lookUp(kLnRests, rows);
  const Double2 r = (argument.m - c) * reciprocal;
  return lnOfParts(argument.k, lnHigh, lnLow, r, lnSeries6(r));
}
inline Sum lnDouble(Double2 x) { return lnDouble(x, lnRows(x)); }

// ln(x.high + x.low) for normal numbers between 0 and 2^1000, exact to the last places also where
// the sum is almost 1.
inline Sum lnDouble(Sum x) {
  const LnArgument argument(x.high);
  const LnRows rows = lnRows(x.high);
  const auto [reciprocal, lnHigh] = lookUp(kLnRows, rows);
  // r = m/c - 1 = (m - 1)/c + (1/c - 1), without an error from the upper digits of m - 1.
  const Double2 beyond1 = argument.m - 1.0, upper = upperPart(beyond1);
  const Sum r = exactSum(upper * reciprocal + (reciprocal - 1.0),
                         ((beyond1 - upper) + x.low * argument.unit) * reciprocal);
  return lnOfParts(argument.k, lnHigh, lookUp(kLnLows, rows), r.high, r.low + lnSeries7(r.high));
}

// ln(1 + x) for x between -1 and 2^1000.
inline Sum log1pDouble(Double2 x) { return lnDouble(onePlus(x)); }

// ---- Single: in double, good to 2^-28 of the result ----

inline Double2 lnOfParts(Double2 k, Double2 lnHigh, Double2 r) {
  constexpr double kC2 = 0.5 + kLnReach * kLnReach / 8;  // with the term r^4/4
  return (k * kLn2High + lnHigh) + (r + r * r * (r * (1.0 / 3) - kC2));
}

inline Double2 lnSingle(Double2 k, Double2 m, LnRows rows) {
  const auto [reciprocal, lnHigh] = lookUp(kLnRows, rows);
  return lnOfParts(k, lnHigh, m * reciprocal - 1.0);
}
inline Double2 lnSingle(Double2 x) {
  const LnArgument argument(x);
  return lnSingle(argument.k, argument.m, lnRows(x));
}

// To 2^-35: for the functions whose small results come this way.
inline Double2 log1pSingle(Double2 x) {
  const Double2 sum = x + 1.0;
  const LnArgument argument(sum);
  const auto [reciprocal, lnHigh] = lookUp(kLnRows, lnRows(sum));
  const Double2 scaled = reciprocal * argument.unit;
  const Double2 r = x * scaled + (scaled - 1.0);
  const Double2 series = r * (1.0 / 3 - 0.25 * r) - 0.5;
  return (argument.k * kLn2High + lnHigh) + (r + r * r * series);
}

}  // namespace rud
