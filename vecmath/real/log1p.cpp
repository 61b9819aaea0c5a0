// ln(1 + x): log.h has the formula.
//
// Worst error measured: double 0.515 ulp (near 2^53, elsewhere 0.505), single 0.504 ulp.

#include "vecmath/frame/kernel.h"
#include "vecmath/real/log.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

template <class T>
struct Log1p {
  static constexpr const char* kName = sizeof(T) == 4 ? "vsLog1p" : "vdLog1p";
  static constexpr bool kRaisesNoFlag = true;

  static Outcome<T> careful(T x) {
    if (isNan(x)) return {quieted(x)};
    if (x == -1) return {-kInfinity<T>, VecStatusSingularity};
    if (x < 0) return {kDefaultNan<T>, VecStatusDomain};
    if (isInfinite(x)) return {x};
    // From 2^1000 up, adding 1 changes nothing, so ln x serves for ln(1 + x).
    return {static_cast<T>(rounded(lnDouble(splat(double{x})))[0])};
  }
};

struct DoubleLog1p : Log1p<double> {
  // -1 + 2^-53 is the next double above -1; lnDouble of a Sum holds up to 2^1000.
  static int confine(Doubles& x) { return setAside(x, outside(x, -1 + 0x1p-53, 0x1p1000)); }
  static LnTerms first(Doubles x) { return lnTerms(onePlus(x)); }
  static Doubles second(Doubles x, const LnTerms& terms) {
    // The logarithm has the sign of x anyway; this matters for -0, whose sign is lost in 1 + x.
    return copySign(rounded(lnOfTerms(terms)), x);
  }
};

struct SingleLog1p : Log1p<float> {
  static int confine(Floats& x) { return setAside(x, outside(x, -1 + 0x1p-24f, kInfinity<float>)); }
  // x enters r apart from the rounded sum: for 2^-60 the sum is 1 and lead is 0, yet r is 2^-60.
  static Halves<Log1pTerms> first(Floats x) { return inHalves(x, log1pTerms); }
  static Floats second(Floats x, const Halves<Log1pTerms>& terms) {
    return copySign(narrow(terms, log1pOfTerms), x);
  }
};

}  // namespace

RUD_UNARY(d, Log1p, keepingKernelOf<DoubleLog1p>, 109.98f);
RUD_UNARY(s, Log1p, keepingKernelOf<SingleLog1p>, 109.99f);

}  // namespace rud
