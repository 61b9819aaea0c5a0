// The hyperbolic functions.
//
// Double sinh and cosh: x = b + r, b a multiple of ln 2 / 256 and r small. The table of
// exponentials gives e^b and e^-b, so cosh b and sinh b, and with short series for r
//
//   sinh x = sinh b * cosh r + cosh b * sinh r,   cosh x = cosh b * cosh r + sinh b * sinh r.
//
// The leading terms are summed without an error. tanh x = e / (e + 2) with e = e^2x - 1.
//
// Single: in double, all from e^x - 1.
//
// Worst error measured: double 0.507 ulp, single 0.502 ulp.

#include <cfenv>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/real/exp.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

// ---- sinh and cosh, double ----

constexpr double kFastLimit = 700;
constexpr double kOverflow = 0x1.633ce8fb9f87ep+9;  // the first double with infinite results

// cosh x, or |sinh x|, where the fast formulas don't serve.
Outcome<double> careful(double x) {
  if (isNan(x)) return {quieted(x)};
  const double a = copySign(x, 1.0);
  if (a >= kOverflow) {
    std::feraiseexcept(FE_OVERFLOW);  // callers may look at the flag, for infinite x too
    return {kInfinity<double>, isInfinite(x) ? VecStatusOk : VecStatusOverflow};
  }
  const X87Scope extended(Precision::extended);
  return {expAtTheEnds(a, 0.5)};
}

struct DoubleSinh {
  static constexpr const char* kName = "vdSinh";
  static int confine(Doubles& x) { return setAside(x, beyond(x, kFastLimit)); }
  static HalfExponentials first(Doubles x) { return HalfExponentials(magnitude(x)); }
  static Doubles second(Doubles x, const HalfExponentials& p) {
    // cosh b * r = r + (cosh b - 1) * r: for small x the first term is the larger one.
    const Doubles coshLess1 = ((p.up - 0.5) + (p.down - 0.5)) + (p.upRest + p.downRest);
    const Sum sinh = exactSum(p.up, -p.down), lead = exactSum(sinh.high, p.high);
    const Doubles rest =
        sinh.high * p.coshRest + (coshLess1 * p.high + (coshLess1 + 1.0) * (p.sinhRest - p.low));
    return copySign(lead.high + (lead.low + (sinh.low + (p.upRest - p.downRest) + rest)), x);
  }
  static Outcome<double> careful(double x) {
    const Outcome<double> y = rud::careful(x);
    return {copySign(y.value, x), y.status};
  }
};

struct DoubleCosh {
  static constexpr const char* kName = "vdCosh";
  static int confine(Doubles& x) { return setAside(x, beyond(x, kFastLimit)); }
  static HalfExponentials first(Doubles x) { return HalfExponentials(magnitude(x)); }
  static Doubles second(Doubles, const HalfExponentials& p) {
    const Sum cosh = exactSum(p.up, p.down);
    const Doubles rest = cosh.high * p.coshRest + (p.up - p.down) * (p.r + p.sinhRest);
    return cosh.high + (cosh.low + (p.upRest + p.downRest) + rest);
  }
  static Outcome<double> careful(double x) { return rud::careful(x); }
};

// ---- sinh and cosh, single ----

constexpr float kSingleOverflow = 0x1.65a9fap+6f;  // the first single with infinite results

Outcome<float> careful(float x) {
  if (isNan(x)) return {quieted(x)};
  return {kInfinity<float>, isInfinite(x) ? VecStatusOk : VecStatusOverflow};
}

struct SingleSinh {
  static constexpr const char* kName = "vsSinh";
  static constexpr bool kRaisesNoFlag = true;
  static int confine(Floats& x) { return setAside(x, beyond(x, kSingleOverflow)); }
  static Halves<> first(Floats x) { return inHalves(magnitude(x), expm1Single); }
  static Floats second(Floats x, const Halves<>& e) {
    return copySign(narrow(e, [](Doubles e) { return 0.5 * (e + e / (e + 1.0)); }), x);
  }
  static Outcome<float> careful(float x) {
    const Outcome<float> y = rud::careful(x);
    return {copySign(y.value, x), y.status};
  }
};

struct SingleCosh {
  static constexpr const char* kName = "vsCosh";
  static constexpr bool kRaisesNoFlag = true;
  static int confine(Floats& x) { return setAside(x, beyond(x, kSingleOverflow)); }
  static Halves<> first(Floats x) {
    return inHalves(magnitude(x), [](Doubles a) { return expm1Single(a) + 1.0; });
  }
  static Floats second(Floats, const Halves<>& e) {
    return narrow(e, [](Doubles e) { return 0.5 * e + 0.5 / e; });
  }
  static Outcome<float> careful(float x) { return rud::careful(x); }
};

// ---- tanh ----

// From 20, in single precision from 10 on results round to 1.

struct DoubleTanh {
  static constexpr const char* kName = "vdTanh";
  static int confine(Doubles& x) { return setAside(x, nans(x)); }
  static Sum first(Doubles x) {
    const Doubles a = least(splat(20.0), magnitude(x));
    return expm1Double(a + a);
  }
  static Doubles second(Doubles x, Sum e) {
    const Doubles two = splat(2.0), divisor = rounded(e) + two, upper = upperPart(divisor);
    const Doubles lower = ((greatest(two, e.high) - upper) + least(two, e.high)) + e.low;
    return copySign(rounded(quotient(e, {upper, lower}, 1.0 / divisor)), x);
  }
  static Outcome<double> careful(double nan) { return {quieted(nan)}; }
};

struct SingleTanh {
  static constexpr const char* kName = "vsTanh";
  static int confine(Floats& x) { return setAside(x, nans(x)); }
  static Halves<> first(Floats x) {
    const Floats a = least(splat(10.0f), magnitude(x));
    return inHalves(a, [](Doubles a) { return expm1Single(a + a); });
  }
  static Floats second(Floats x, const Halves<>& e) {
    return copySign(narrow(e, [](Doubles e) { return e / (e + 2.0); }), x);
  }
  static Outcome<float> careful(float nan) { return {quieted(nan)}; }
};

}  // namespace

RUD_UNARY(d, Sinh, keepingKernelOf<DoubleSinh>, 75.17f);
RUD_UNARY(s, Sinh, keepingKernelOf<SingleSinh>, 33.71f);
RUD_UNARY(d, Cosh, keepingKernelOf<DoubleCosh>, 75.17f);
RUD_UNARY(s, Cosh, keepingKernelOf<SingleCosh>, 36.14f);
RUD_UNARY(d, Tanh, keepingKernelOf<DoubleTanh>, 86.87f);
RUD_UNARY(s, Tanh, keepingKernelOf<SingleTanh>, 36.41f);

}  // namespace rud
