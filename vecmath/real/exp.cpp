// e^x: exp.h has the formulas.
//
// Worst error measured: double 0.503 ulp, single 0.611 ulp.

#include "vecmath/real/exp.h"

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/special.h"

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

struct DoubleExp {
  static constexpr const char* kName = "vdExp";
  static int fast(Doubles x, Doubles& y) {
    const int marked = setAside(x, beyond(x, kFastLimit));
    y = expDouble(x);
    return marked;
  }
  static Outcome<double> careful(double x) {
    if (isNan(x)) return {quieted(x)};
    if (isInfinite(x)) return {x > 0 ? x : 0};
    if (x >= kOverflow) return {kInfinity<double>, VecStatusOverflow};
    if (x <= kUnderflow) return {0, VecStatusUnderflow};
    const X87Scope extended(Precision::extended);
    return {expAtTheEnds(x), x <= kSubnormal ? VecStatusUnderflow : VecStatusOk};
  }
};

// ---- Single ----

constexpr float kSingleFastLimit = 0x1.5d589ep+6f;  // 87.33654; beyond it results may be special
constexpr float kSingleOverflow = 0x1.62e430p+6f;
constexpr float kSingleUnderflow = -0x1.9fe368p+6f;  // below it results are 0

struct SingleExp {
  static constexpr const char* kName = "vsExp";
  static int confine(Floats& x) { return setAside(x, beyond(x, kSingleFastLimit)); }
  static constexpr auto first = halves;
  static Floats second(Floats, const Halves<>& wide) { return narrow(wide, expSingle); }
  static Outcome<float> careful(float x) {
    if (isNan(x)) return {quieted(x)};
    if (isInfinite(x)) return {x > 0 ? x : 0};
    if (x >= kSingleOverflow) return {kInfinity<float>, VecStatusOverflow};
    if (x < kSingleUnderflow) return {0, VecStatusUnderflow};
    const float y = static_cast<float>(expSingle(splat(double{x}))[0]);
    return {y, x < -kSingleFastLimit ? VecStatusUnderflow : VecStatusOk};
  }
};

}  // namespace

RUD_UNARY(d, Exp, keepingKernelOf<DoubleExp>, 37.08f);
RUD_UNARY(s, Exp, keepingKernelOf<SingleExp>, 15.62f);

}  // namespace rud
