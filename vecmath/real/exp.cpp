// e^x: exp.h has the formulas.
//
// Worst error measured: double 0.503 ulp, single 0.611 ulp.

#include "vecmath/real/exp.h"

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/blocks.h"

namespace rud {

#include "tables/exp.inc"

RUD_LOOP double expAtTheEnds(double x, double factor) {
  constexpr std::uint64_t kAway = std::uint64_t{64} << 52;
  const Exponential e = exponential(splat(x));
  const long double scale = fromBits<double>(e.scale[0] + (x < 0 ? kAway : -kAway));
  const double rest = e.tail[0] + (e.r[0] + e.series[0]);
  return static_cast<double>((scale + scale * rest) * (x < 0 ? 0x1p-64L : 0x1p64L) * factor);
}

namespace {

// ---- Double ----

constexpr double kFastLimit =
    700;  // beyond it results, or the small terms in them, may be subnormal
constexpr double kOverflow =
    0x1.62e42fefa39f0p+9;  // the first double whose exponential is infinite
constexpr double kUnderflow = -0x1.74910d52d3052p+9;  // the first below ln 2^-1075
constexpr double kSubnormal = -0x1.6232bdd7abcd3p+9;  // the first below ln 2^-1022

inline int expFast(Doubles x, Doubles& y) {
  const int marked = setAside(x, beyond(x, kFastLimit));
  y = expDouble(x);
  return marked;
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
  unaryBlocks(n, a, r, "vdExp", expFast, [](double x) { return flagged(expCareful(x)); });
}

// ---- Single ----

constexpr float kSingleFastLimit = 0x1.5d589ep+6f;  // 87.33654; beyond it results may be special
constexpr float kSingleOverflow = 0x1.62e430p+6f;
constexpr float kSingleUnderflow = -0x1.9fe368p+6f;  // below it results are 0

inline int expFast(Floats x, Floats& y) {
  const int marked = setAside(x, beyond(x, kSingleFastLimit));
  y = inDoubles(x, expSingle);
  return marked;
}

Outcome<float> expCareful(float x) {
  if (isNan(x)) return {quieted(x)};
  if (isInfinite(x)) return {x > 0 ? x : 0};
  if (x >= kSingleOverflow) return {kInfinity<float>, VecStatusOverflow};
  if (x < kSingleUnderflow) return {0, VecStatusUnderflow};
  const float y = static_cast<float>(expSingle(splat(double{x}))[0]);
  return {y, x < -kSingleFastLimit ? VecStatusUnderflow : VecStatusOk};
}

RUD_LOOP void expLoop(std::int32_t n, const float* a, float* r) {
  unaryBlocks(
      n, a, r, "vsExp", [](Floats x, Floats& y) { return expFast(x, y); },
      [](float x) { return flagged(expCareful(x)); });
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
