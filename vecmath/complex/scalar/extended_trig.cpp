// Sine, cosine and tangent in extended precision.
//
// x = k * pi/64 + r, and sin x = S cos r + C sin r with the sine S and the cosine C of k steps from
// a table. Their heads and that of r have exact products; what is left over is small.
//
// Worst error measured: 0.502 units of the 64th bit.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/reduction.h"
#include "vecmath/real/trig.h"

namespace rud {
namespace {

using namespace wide;

constexpr double kTiny = 0x1p-40;  // below: x^2 is lost beside 1
// Less than 2^20 steps: their products with the first two parts of kAngleStep are exact.
constexpr double kLarge = 0x1p15;

}  // namespace

wide::Pair wide::circular(double x) {
  if (std::fabs(x) < kTiny) return {{x}, {1}};
  double angle[2] = {x, 0};
  const int quarters = std::fabs(x) < kLarge ? 0 : TrigReduceLarge(x, angle);
  const int k = nearInteger(angle[0] * trig::kStepsPerUnit);
  const long double steps = k;
  const Number leading = exactSum(angle[0] - steps * kAngleStep[0], -steps * kAngleStep[1]);
  const long double last = angle[1] - steps * kAngleStep[2];
  const long double r = leading.high + last, square = r * r, head = split(r).high;
  // r^2 once more, as well as the later terms need it and without a wait for the x87 unit
  const double near = (angle[0] - k * trig::kStep1) - k * (trig::kStep2 + trig::kStep3);
  const double s = near * near;
  // sin r - head and cos r - 1
  const long double sineRest =
      ((leading.high - head) + (leading.low + last)) -
      r * square * (1.0L / 6 - s * (1.0 / 120 - s * (1.0 / 5040 - s * (1.0 / 362880))));
  const long double cosineRest =
      s * s * (1.0 / 24 - s * (1.0 / 720 - s * (1.0 / 40320))) - 0.5 * square;

  // The sine of that many steps and r.
  const auto sineAfter = [&](int j) -> Number {
    const Number value = entry(kStepSines[j & 127]), slope = entry(kStepSines[(j + 32) & 127]);
    const Number sum = orderedSum(value.high, slope.high * head);
    return {sum.high, (sum.low + (value.low + slope.low * head)) +
                          (rounded(slope) * sineRest + rounded(value) * cosineRest)};
  };
  return {sineAfter(k + 32 * quarters), sineAfter(k + 32 * quarters + 32)};
}

void ScalarSinCosL(double x, long double* sinOut, long double* cosOut) {
  if (!std::isfinite(x)) {
    *sinOut = *cosOut = undefinedAt(x);
  } else {
    const auto [sine, cosine] = circular(x);
    *sinOut = isZero(x) ? x : rounded(sine);
    *cosOut = rounded(cosine);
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
  const auto [sine, cosine] = circular(x);
  return rounded(quotient(sine, cosine));
}

}  // namespace rud
