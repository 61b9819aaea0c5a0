// e^x = 2^(k + j/m) * e^r: k and j by rounding x * m/ln 2, r what is left over, |r| <= ln 2 / 2m.
//
// Double: m = 256, the power of two from a table as head * (1 + tail), e^r - 1 a polynomial of
// degree 5. The sum head + head * (tail + e^r - 1) rounds once, the rest only adds its own small
// error. Single: in double, m = 64, e^r a quadratic whose leading coefficient stands in the table.
//
// Worst error measured: double 0.503 ulp, single 0.61 ulp.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/bits.h"
#include "vecmath/real/blocks.h"

namespace rud {
namespace {

#include "tables/exp.inc"

// ---- Double ----

constexpr double kSteps = 0x1.71547652b82fep+8;  // 256 / ln 2
constexpr double kStepHigh =
    0x1.62e42fef8p-9;  // ln 2 / 256; the high part times a step count is exact
constexpr double kStepLow = 0x1.1cf79abc9e3b4p-44;
constexpr double kToInteger = 0x1.8p52;

constexpr double kFastLimit =
    700;  // beyond it results, or the small terms in them, may be subnormal
constexpr double kOverflow =
    0x1.62e42fefa39f0p+9;  // the first double whose exponential is infinite
constexpr double kUnderflow = -0x1.74910d52d3052p+9;  // the first below ln 2^-1075
constexpr double kSubnormal = -0x1.6232bdd7abcd3p+9;  // the first below ln 2^-1022

// e^x = scale * (1 + rest), the scale as a pattern whose exponent field may be out of range.
struct Scaled {
  Long2 scale;
  Double2 rest;
};

inline Scaled expScaled(Double2 x) {
  const Double2 shifted = x * kSteps + kToInteger;
  const Double2 steps = shifted - kToInteger;
  const Double2 r = (x - steps * kStepHigh) - steps * kStepLow;
  const Long2 n = bits(shifted);
  const Pairs row = lookUp(kExp2Rows, n, 255);
  const Double2 r2 = r * r;
  const Double2 rest =
      row.first + (r + r2 * ((0.5 + r * (1.0 / 6)) + r2 * (1.0 / 24 + r * (1.0 / 120))));
  return {bits(row.second) + (n << 44), rest};
}

int expFast(Double2 x, Double2& y) {
  const Scaled e = expScaled(x);
  const Double2 scale = fromBits(e.scale);
  y = scale + scale * e.rest;
  return mask(~(magnitude(x) < kFastLimit));
}

// For results near the ends of the range: extended precision holds them until the last rounding.
RUD_LOOP double expAtTheEnds(double x) {
  constexpr std::int64_t kAway = std::int64_t{64} << 52;
  const Scaled e = expScaled(Double2{x, x});
  const long double scale = fromBits<double>(e.scale[0] + (x < 0 ? kAway : -kAway));
  return static_cast<double>((scale + scale * e.rest[0]) * (x < 0 ? 0x1p-64L : 0x1p64L));
}

Outcome<double> expCareful(double x) {
  if (isNan(x)) return {quieted(x)};
  if (isInfinite(x)) return {x > 0 ? x : 0};
  if (x >= kOverflow) return {kInfinity<double>, VecStatusOverflow};
  if (x <= kUnderflow) return {0, VecStatusUnderflow};
  const X87Scope extended(Precision::extended);
  return {expAtTheEnds(x), x <= kSubnormal ? VecStatusUnderflow : VecStatusOk};
}

RUD_LOOP void expLoop(std::int32_t n, const double* a, double* r) {
  unaryBlocks(n, a, r, "vdExp", expFast, expCareful);
}

// ---- Single ----

constexpr double kSingleSteps = 0x1.71547652b82fep+0;  // 1 / ln 2
constexpr double kToSixtyFourth = 0x1.8p46;
// The quadratic (r + kQ1) * r + kQ0 is 2^r over its leading coefficient, which the table holds.
constexpr double kQ1 = 0x1.7154fb6849716p+1;
constexpr double kQ0 = 0x1.0a6a6c7c4ae3ap+2;

constexpr float kSingleFastLimit = 0x1.5d589ep+6f;  // 87.33654; beyond it results may be special
constexpr float kSingleOverflow = 0x1.62e430p+6f;
constexpr float kSingleUnderflow = -0x1.9fe368p+6f;  // below it results are 0

inline Double2 expSingle(Double2 x) {
  const Double2 t = x * kSingleSteps;
  const Double2 shifted = t + kToSixtyFourth;
  const Double2 r = t - (shifted - kToSixtyFourth);
  const Long2 n = bits(shifted);
  const Long2 head = bits(lookUp(kExp2Single, n, 63));
  return ((r + kQ1) * r + kQ0) * fromBits(head + (n << 46));
}

int expFast(Float4 x, Float4& y) {
  y = inDoubles(x, expSingle);
  return mask(magnitude(x) >= kSingleFastLimit);  // NaN passes through the formula
}

Outcome<float> expCareful(float x) {
  if (isInfinite(x)) return {x > 0 ? x : 0};
  if (x >= kSingleOverflow) return {kInfinity<float>, VecStatusOverflow};
  if (x < kSingleUnderflow) return {0, VecStatusUnderflow};
  const float y = static_cast<float>(expSingle(Double2{x, x})[0]);
  return {y, x < -kSingleFastLimit ? VecStatusUnderflow : VecStatusOk};
}

RUD_LOOP void expLoop(std::int32_t n, const float* a, float* r) {
  unaryBlocks(
      n, a, r, "vsExp", [](Float4 x, Float4& y) { return expFast(x, y); },
      [](float x) { return expCareful(x); });
}

void dExpKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  expLoop(n, a, r);
}
void sExpKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::kept);
  expLoop(n, a, r);
}

}  // namespace

RUD_UNARY(d, Exp, dExpKernel, 37.08f);
RUD_UNARY(s, Exp, sExpKernel, 15.62f);

}  // namespace rud
