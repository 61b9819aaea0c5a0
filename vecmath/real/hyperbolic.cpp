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
#include "vecmath/real/bits.h"
#include "vecmath/real/exp.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

// ---- sinh and cosh, double ----

constexpr double kFastLimit = 700;
constexpr double kOverflow = 0x1.633ce8fb9f87ep+9;  // the first double with infinite results

// For x from 0 to the fast limit.
struct Parts : ExpArgument {
  Double2 up, down;            // e^b / 2 and e^-b / 2
  Double2 upRest, downRest;    // what they lack
  Double2 coshRest, sinhRest;  // cosh r - 1 and sinh r - r

  explicit Parts(Double2 x) : ExpArgument(x) {
    constexpr std::uint64_t kHalve = std::uint64_t{1} << 52;
    const Pairs growing = lookUp(kExp2Rows, steps, 255), falling = lookUp(kExp2Rows, -steps, 255);
    const Pattern2 exponent = (Pattern2)steps << 44;
    up = (Double2)((Pattern2)growing.second + exponent - kHalve);
    down = (Double2)((Pattern2)falling.second - exponent - kHalve);
    upRest = up * growing.first;
    downRest = down * falling.first;
    const Double2 r2 = r * r;
    coshRest = r2 * (0.5 + r2 * (1.0 / 24));
    sinhRest = r * r2 * (1.0 / 6 + r2 * (1.0 / 120));
  }
};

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
  static int fast(Double2 x, Double2& y) {
    const Double2 a = magnitude(x);
    const Parts p(a);
    // cosh b * r = r + (cosh b - 1) * r: for small x the first term is the larger one.
    const Double2 coshLess1 = ((p.up - 0.5) + (p.down - 0.5)) + (p.upRest + p.downRest);
    const Sum sinh = exactSum(p.up, -p.down), lead = exactSum(sinh.high, p.high);
    const Double2 rest =
        sinh.high * p.coshRest + (coshLess1 * p.high + (coshLess1 + 1.0) * (p.sinhRest - p.low));
    y = copySign(lead.high + (lead.low + (sinh.low + (p.upRest - p.downRest) + rest)), x);
    return mask(a < kFastLimit) ^ 3;
  }
  static Outcome<double> careful(double x) {
    const Outcome<double> y = rud::careful(x);
    return {copySign(y.value, x), y.status};
  }
};

struct DoubleCosh {
  static constexpr const char* kName = "vdCosh";
  static int fast(Double2 x, Double2& y) {
    const Double2 a = magnitude(x);
    const Parts p(a);
    const Sum cosh = exactSum(p.up, p.down);
    const Double2 rest = cosh.high * p.coshRest + (p.up - p.down) * (p.r + p.sinhRest);
    y = cosh.high + (cosh.low + (p.upRest + p.downRest) + rest);
    return mask(a < kFastLimit) ^ 3;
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
  static int fast(Float4 x, Float4& y) {
    const Float4 a = magnitude(x);
    const Float4 sinh = inDoubles(a, [](Double2 a) {
      const Double2 e = expm1Single(a);
      return 0.5 * (e + e / (e + 1.0));
    });
    y = copySign(sinh, x);
    return mask(a < kSingleOverflow) ^ 15;
  }
  static Outcome<float> careful(float x) {
    const Outcome<float> y = rud::careful(x);
    return {copySign(y.value, x), y.status};
  }
};

struct SingleCosh {
  static constexpr const char* kName = "vsCosh";
  static int fast(Float4 x, Float4& y) {
    const Float4 a = magnitude(x);
    y = inDoubles(a, [](Double2 a) {
      const Double2 e = expm1Single(a) + 1.0;
      return 0.5 * e + 0.5 / e;
    });
    return mask(a < kSingleOverflow) ^ 15;
  }
  static Outcome<float> careful(float x) { return rud::careful(x); }
};

// ---- tanh ----

// From 20, in single precision from 10 on results round to 1. NaNs stay in min(limit, x).

struct DoubleTanh {
  static constexpr const char* kName = "vdTanh";
  static int fast(Double2 x, Double2& y) {
    const Double2 a = _mm_min_pd(both(20), magnitude(x)), two = both(2);
    const Sum e = expm1Double(a + a);
    const Double2 divisor = rounded(e) + two, upper = upperPart(divisor);
    const Double2 lower = ((_mm_max_pd(two, e.high) - upper) + _mm_min_pd(two, e.high)) + e.low;
    y = copySign(rounded(quotient(e, {upper, lower}, 1.0 / divisor)), x);
    return 0;
  }
  static Outcome<double> careful(double x) { return {x}; }
};

struct SingleTanh {
  static constexpr const char* kName = "vsTanh";
  static int fast(Float4 x, Float4& y) {
    const Float4 tanh = inDoubles(_mm_min_ps(_mm_set1_ps(10), magnitude(x)), [](Double2 a) {
      const Double2 e = expm1Single(a + a);
      return e / (e + 2.0);
    });
    y = copySign(tanh, x);
    return 0;
  }
  static Outcome<float> careful(float x) { return {x}; }
};

}  // namespace

RUD_UNARY(d, Sinh, keepingKernelOf<DoubleSinh>, 75.17f);
RUD_UNARY(s, Sinh, keepingKernelOf<SingleSinh>, 33.71f);
RUD_UNARY(d, Cosh, keepingKernelOf<DoubleCosh>, 75.17f);
RUD_UNARY(s, Cosh, keepingKernelOf<SingleCosh>, 36.14f);
RUD_UNARY(d, Tanh, keepingKernelOf<DoubleTanh>, 86.87f);
RUD_UNARY(s, Tanh, keepingKernelOf<SingleTanh>, 36.41f);

}  // namespace rud
