// For real and complex functions: sine and cosine as a formula over lanes, and the reduction of
// angles of any size.
//
// x = steps * pi/64 + r, and sin x = S cos r + C sin r with the sine S and the cosine C of that
// many steps from a table. Their first 12 bits stand apart, and so do the first 41 of r: the
// products of these are exact. What is left over is small against the result, and so are its
// rounding errors.
#pragma once

#include <cstdint>

#include "vecmath/lanes/lanes.h"

namespace rud {

// x = (k + 4m) * pi/2 + remainder[0] + remainder[1] with some integer m, for finite x of magnitude
// 1 or more. Answers k, 0 to 3. The remainder lies within pi/4 of 0, and is right to 2^-64 of
// itself however close to 0 it is.
std::int32_t TrigReduceLarge(double x, double* remainder);

namespace trig {

#include "tables/trig.inc"

constexpr double kStepsPerUnit = 0x1.45f306dc9c883p+4;  // 64 / pi
constexpr double kToInteger = 0x1.8p52;
// pi / 64 in four parts. Up to 2^26 steps times each of the first three are exact, and so is what
// the first two leave of x. All are positive, which keeps -0 what it is.
constexpr double kStep1 = 0x1.921fb54p-5;
constexpr double kStep2 = 0x1.10b46p-35;
constexpr double kStep3 = 0x1.1a6263p-59;
constexpr double kStep4 = 0x1.8a2e03707344ap-86;
constexpr double kFastLimit = 3e6;  // less than 2^26 steps

// x = steps * pi/64 + first - second - third
struct Angle {
  Longs steps;  // only the low bits count
  Doubles first, second, third;
};

inline Angle reduceSmall(Doubles x) {
  const Doubles shifted = x * kStepsPerUnit + kToInteger;
  const Doubles steps = shifted - kToInteger;
  return {bits(shifted), (x - steps * kStep1) - steps * kStep2, steps * kStep3, steps * kStep4};
}
int reduceLarge(Doubles x, Angle& angle);

// x / (2 pi) modulo 1, in units of 2^-64. For finite x of magnitude 1 or more.
std::uint64_t turnOf(float x);

// Answers the lanes that hold an infinity or a NaN, as a mask.
inline int reduce(Doubles x, Angle& angle) {
  Doubles small = x;
  const int large = setAside(small, beyond(x, kFastLimit));
  angle = reduceSmall(small);
  return large ? reduceLarge(x, angle) : 0;
}

// high - low: as a sum it would make +0 of -0.
struct Parts {
  Doubles high, low;

  Doubles value() const { return high - low; }
};
struct SineCosine {
  Parts sine, cosine;
  Longs tiny;  // where the last bits of the sine alone could be subnormal
};

inline SineCosine sineCosine(const Angle& angle) {
  const Doubles r = angle.first - angle.second;
  const Doubles r2 = r * r;
  // A tiny r stays whole: where subnormal numbers are flushed, its last bits would be lost.
  const Longs tiny = r2 < 0x1p-1000;
  const Doubles head = fromBits(bits(r) & (~std::int64_t{0xFFF} | tiny));
  // sin r - head and cos r - 1
  const Doubles sineRest = (((angle.first - head) - angle.second) - angle.third) +
                           r * r2 * (kSineTail[0] + r2 * (kSineTail[1] + r2 * kSineTail[2]));
  const Doubles cosineRest = r2 * (kCosineTail[0] + r2 * (kCosineTail[1] + r2 * kCosineTail[2]));

  // value * cos r + slope * sin r, both given as two parts
  const auto turned = [&](const Pairs& value, const Pairs& slope) -> Parts {
    const Doubles product = slope.first * head;
    const Doubles high = value.first + product;
    const Doubles rest =
        ((value.first + value.second) * cosineRest + (value.second + slope.second * head)) +
        (slope.first + slope.second) * sineRest;
    return {high, ((high - value.first) - product) - rest};
  };
  const Places<> at(angle.steps, 127);
  const Pairs sine = lookUp(kSines, at), cosine = lookUp(kSines, at, 2);
  return {turned(sine, cosine), turned(cosine, {-sine.first, -sine.second}), tiny};
}

}  // namespace trig
}  // namespace rud
