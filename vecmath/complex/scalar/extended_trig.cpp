// Sine, cosine and tangent in extended precision.
//
// x = k * pi/64 + r, and sin x = S cos r + C sin r with the sine S and the cosine C of k steps from
// a table. Their heads and that of r have exact products; what is left over is small.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/reduction.h"
#include "vecmath/real/trig.h"

namespace rud {
namespace {

using namespace wide;

constexpr double kTiny = 0x1p-40;  // below: x^2 is lost beside 1
// Less than 2^20 steps: their products with the first two parts of kAngleStep are exact.
constexpr double kLarge = 0x1p15;

struct Circular {
  Number sine, cosine;
};

// For finite x.
inline Circular circular(double x) {
  double angle[2] = {x, 0};
  const int quarters = std::fabs(x) < kLarge ? 0 : TrigReduceLarge(x, angle);
  const long double steps =
      nearestInteger(static_cast<long double>(angle[0]) * trig::kStepsPerUnit);
  Number reduced = exactSum(angle[0] - steps * kAngleStep[0], -steps * kAngleStep[1]);
  reduced.low += angle[1] - steps * kAngleStep[2];

  const long double r = rounded(reduced), s = r * r, head = split(r).high;
  // sin r - head and cos r - 1
  const long double sineRest =
      ((reduced.high - head) + reduced.low) -
      r * s * (1.0L / 6 - s * (1.0 / 120 - s * (1.0 / 5040 - s * (1.0 / 362880))));
  const long double cosineRest = s * (s * (1.0 / 24 - s * (1.0 / 720 - s * (1.0 / 40320))) - 0.5);

  // The sine of that many steps and r.
  const auto sineAfter = [&](int k) -> Number {
    const Number value = entry(kStepSines[k & 127]), slope = entry(kStepSines[(k + 32) & 127]);
    const Number sum = orderedSum(value.high, slope.high * head);
    return {sum.high, (sum.low + (value.low + slope.low * head)) +
                          (rounded(slope) * sineRest + rounded(value) * cosineRest)};
  };
  const int k = toInt(steps) + 32 * quarters;
  return {sineAfter(k), sineAfter(k + 32)};
}

}  // namespace

void ScalarSinCosL(double x, long double* sinOut, long double* cosOut) {
  if (!std::isfinite(x)) {
    *sinOut = *cosOut = undefinedAt(x);
  } else if (std::fabs(x) < kTiny) {
    *sinOut = x;
    *cosOut = 1;
  } else {
    const Circular both = circular(x);
    *sinOut = rounded(both.sine);
    *cosOut = rounded(both.cosine);
  }
}

long double ScalarSinL(double x) {
  long double sine, cosine;
  ScalarSinCosL(x, &sine, &cosine);
  return sine;
}

long double ScalarCosL(double x) {
  long double sine, cosine;
  ScalarSinCosL(x, &sine, &cosine);
  return cosine;
}

long double ScalarTanL(double x) {
  if (!std::isfinite(x)) return undefinedAt(x);
  if (std::fabs(x) < kTiny) return x;
  const Circular both = circular(x);
  return rounded(quotient(both.sine, both.cosine));
}

}  // namespace rud
