// For vector mathematics: the exponential as a formula over lanes.
//
// e^x = 2^(k + j/m) * e^r: k and j by rounding x * m/ln 2, r what is left over, |r| <= ln 2 / 2m.
//
// Double: m = 256, the power of two from a table as scale * (1 + tail), e^r - 1 a polynomial of
// degree 5. Single: in double, m = 64, e^r a quadratic whose leading coefficient stands in the
// table.
#pragma once

#include <cstdint>

#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/lanes.h"
#include "vecmath/lanes/sums.h"

namespace rud {

// The table of powers; see tools/tables/exp.cpp. It stands in exp.cpp.
[[gnu::visibility("hidden")]] extern const double kExp2Rows[256][2];
[[gnu::visibility("hidden")]] extern const double kExp2Single[64];

constexpr double kExpSteps = 0x1.71547652b82fep+8;  // 256 / ln 2
constexpr double kExpToInteger = 0x1.8p52;

// x = steps * ln 2 / 256 + r, and r = high - low without an error.
struct ExpArgument {
  Longs steps;  // in the low bits of a double's pattern
  Doubles r, high, low;

  explicit ExpArgument(Doubles x) {
    // ln 2 / 256; the high part times a step count is exact.
    constexpr double kStepHigh = 0x1.62e42fef8p-9, kStepLow = 0x1.1cf79abc9e3b4p-44;
    const Doubles shifted = x * kExpSteps + kExpToInteger;
    const Doubles count = shifted - kExpToInteger;
    steps = bits(shifted);
    high = x - count * kStepHigh;
    low = count * kStepLow;
    r = high - low;
  }
};

// e^x = scale * (1 + tail) * (1 + r + series). The scale comes as a pattern, whose exponent field
// may be out of range.
struct Exponential {
  UnsignedLongs scale;
  Doubles tail, r, high, low, series;
};

inline Exponential exponential(Doubles x) {
  // The term r^6/720 is spread over those in r^4 and r^2.
  constexpr double kReach2 = 0.25 / (kExpSteps * kExpSteps);
  constexpr double kC2 = 0.5 - kReach2 * kReach2 / 5760, kC4 = 1.0 / 24 + kReach2 / 720;
  const ExpArgument a(x);
  const Doubles r = a.r, r2 = r * r;
  const auto [tail, head] = lookUp(kExp2Rows, a.steps, 255);
  return {(UnsignedLongs)head + ((UnsignedLongs)a.steps << 44),       tail, r, a.high, a.low,
          r2 * ((kC2 + r * (1.0 / 6)) + r2 * (kC4 + r * (1.0 / 120)))};
}

// e^x for |x| up to 700: 0.503 ulp.
inline Doubles expDouble(Doubles x) {
  const Exponential e = exponential(x);
  const Doubles scale = (Doubles)e.scale;
  return scale + scale * (e.tail + (e.r + e.series));
}

// e^x - 1 for x between -700 and 709.78: 0.51 ulp after rounded().
inline Sum expm1Double(const Exponential& e) {
  const Doubles scale = (Doubles)e.scale;
  // scale - 1 without an error, whichever is larger.
  const Doubles less = scale - 1.0;
  const Doubles taken = less - scale;
  const Doubles lost = (scale - (less - taken)) + (-1.0 - taken);
  // high = scale * high - less * high, so that it stays as it is where the scale is near 1.
  const Sum lead = exactSum(less, e.high);
  const Doubles rest = (e.tail - e.low) + (e.tail * e.r + e.series);
  return {lead.high, (lead.low + lost) + (less * e.high + scale * rest)};
}
inline Sum expm1Double(Doubles x) { return expm1Double(exponential(x)); }

// What sinh x and cosh x are made of, for x = b + r from 0 to 700.
struct HalfExponentials : ExpArgument {
  Doubles up, down;            // e^b / 2 and e^-b / 2
  Doubles upRest, downRest;    // what they lack
  Doubles coshRest, sinhRest;  // cosh r - 1 and sinh r - r

  explicit HalfExponentials(Doubles x) : ExpArgument(x) {
    constexpr std::uint64_t kHalve = std::uint64_t{1} << 52;
    const Pairs growing = lookUp(kExp2Rows, steps, 255), falling = lookUp(kExp2Rows, -steps, 255);
    const UnsignedLongs exponent = (UnsignedLongs)steps << 44;
    up = (Doubles)((UnsignedLongs)growing.second + exponent - kHalve);
    down = (Doubles)((UnsignedLongs)falling.second - exponent - kHalve);
    upRest = up * growing.first;
    downRest = down * falling.first;
    const Doubles r2 = r * r;
    coshRest = r2 * (0.5 + r2 * (1.0 / 24));
    sinhRest = r * r2 * (1.0 / 6 + r2 * (1.0 / 120));
  }
};

// factor * e^x for |x| up to 760, rounded once: for results near the ends of the range. Needs the
// x87 precision set to extended.
double expAtTheEnds(double x, double factor = 1);

// For single precision, in double: e^x to 0.11 ulp of single.
inline Doubles expSingle(Doubles x) {
  constexpr double kSteps = 0x1.71547652b82fep+0;  // 1 / ln 2
  constexpr double kToSixtyFourth = 0x1.8p46;
  // The quadratic (r + kQ1) * r + kQ0 is 2^r over its leading coefficient, which the table holds.
  constexpr double kQ1 = 0x1.7154fb6849716p+1;
  constexpr double kQ0 = 0x1.0a6a6c7c4ae3ap+2;
  const Doubles t = x * kSteps;
  const Doubles shifted = t + kToSixtyFourth;
  const Doubles r = t - (shifted - kToSixtyFourth);
  const auto head = (UnsignedLongs)pick<64>(kExp2Single, bits(shifted));
  return ((r + kQ1) * r + kQ0) * (Doubles)(head + ((UnsignedLongs)shifted << 46));
}

// e^x - 1 to 2^-32 of its value.
inline Doubles expm1Single(Doubles x) {
  constexpr double kStep = 1 / kExpSteps;
  const Doubles t = x * kExpSteps;
  const Doubles shifted = t + kExpToInteger;
  const Doubles r = t - (shifted - kExpToInteger);
  const auto head = (UnsignedLongs)lookUp(kExp2Rows, bits(shifted), 255).second;
  const auto scale = (Doubles)(head + ((UnsignedLongs)shifted << 44));
  const Doubles rest = r * (kStep + r * (kStep * kStep / 2 + r * (kStep * kStep * kStep / 6)));
  return (scale - 1.0) + scale * rest;
}

}  // namespace rud
