// e^x - 1: exp.h has the formulas.
//
// Worst error measured: double 0.51 ulp, single 0.501 ulp.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/exp.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

constexpr double kFastLimit = 709.78;               // beyond it the power of two may be infinite
constexpr double kOverflow = 0x1.62e42fefa39f0p+9;  // the first double with an infinite result
constexpr float kSingleOverflow = 0x1.62e430p+6f;
constexpr double kLowest = -100;  // from here on down the result is -1

struct DoubleExpm1 {
  static constexpr const char* kName = "vdExpm1";
  static int confine(Doubles& x) { return setAside(x, beyond(x, kFastLimit)); }
  static Exponential first(Doubles x) { return exponential(greatest(splat(kLowest), x)); }
  static Doubles second(Doubles x, const Exponential& e) {
    return copySign(rounded(expm1Double(e)), x);
  }
  static Outcome<double> careful(double x) {
    if (isNan(x)) return {quieted(x)};
    if (x < 0) return {-1};
    if (isInfinite(x)) return {x};
    if (x >= kOverflow) return {kInfinity<double>, VecStatusOverflow};
    const X87Scope extended(Precision::extended);
    return {expAtTheEnds(x)};
  }
};

struct SingleExpm1 {
  static constexpr const char* kName = "vsExpm1";
  static int confine(Floats& x) { return setAside(x, beyond(x, kSingleOverflow)); }
  static constexpr auto first = halves;
  static Floats second(Floats x, const Halves<>& wide) {
    return copySign(narrow(wide, expm1Single), x);
  }
  static Outcome<float> careful(float x) {
    if (isNan(x)) return {quieted(x)};
    if (x < 0) return {-1};
    return {kInfinity<float>, isInfinite(x) ? VecStatusOk : VecStatusOverflow};
  }
};

}  // namespace

RUD_UNARY(d, Expm1, keepingKernelOf<DoubleExpm1>, 99.13f);
RUD_UNARY(s, Expm1, keepingKernelOf<SingleExpm1>, 96.29f);

}  // namespace rud
