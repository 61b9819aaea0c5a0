// The gamma function and its logarithm. gamma.h has the formulas of the logarithm, and
// Gamma(x) = +-e^ln|Gamma(x)|.
//
// Worst error measured: logarithm 0.546 ulp next to the zeros between -5 and -2 and 0.507
// elsewhere, gamma 0.511 ulp; single precision 0.501 ulp.

#include "vecmath/real/gamma.h"

#include <cmath>
#include <limits>
#include <type_traits>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/exp.h"
#include "vecmath/real/special.h"

namespace rud {

namespace gamma {
#include "tables/gamma.inc"
}

namespace {

// ---- Logarithm ----

// Below this, results for negative arguments have lost too much in the sum.
constexpr double kNearZero = 1.0 / 32;

// Near a zero on the negative axis: a polynomial around it.
double lnGammaNearZero(double x) {
  // The integer next to the zero, which lies at most 0.253 above it or 0.457 below.
  const int integer = static_cast<int>(0.4 - x);
  const long double* const row = gamma::kZeros[2 * (integer - 2) - (x > -integer)];
  const long double t = x - row[0];
  long double sum = 0;
  for (int i = 13; i > 0; --i) sum = sum * t + row[i];
  return static_cast<double>(sum);
}

}  // namespace

RUD_LOOP double lnGamma(double x) {
  if (isBelowNormal(x)) return static_cast<double>(-lnExtended(copySign(x, 1.0)));
  const double result = rounded(lnGamma<gamma::Exact>(splat(x)))[0];
  return x < 0 && std::fabs(result) < kNearZero ? lnGammaNearZero(x) : result;
}

namespace {

inline Doubles lnGammaOf(Doubles x, auto formula) { return rounded(formula(x)); }
inline Floats lnGammaOf(Floats x, auto formula) { return inDoubles(x, formula); }

template <class T>
struct LnGamma {
  static constexpr bool kDouble = sizeof(T) == 8;
  using Accuracy = std::conditional_t<kDouble, gamma::Exact, gamma::Single>;
  static constexpr const char* kName = kDouble ? "vdLGamma" : "vsLGamma";
  static constexpr T kOverflow = kDouble ? 0x1.754d9278b51a8p+1014 : 0x1.895f1cp+121;

  static int fast(Lanes<T> x, Lanes<T>& y) {
    if (!outside(x, gamma::kFirstInRows, gamma::kBeyondRows)) [[likely]] {
      y = lnGammaOf(x, gamma::inRows<Accuracy>);
      return 0;
    }
    const int huge = setAside(x, beyond(x, kOverflow));
    y = lnGammaOf(x, lnGamma<Accuracy>);
    const int marked = mask(x < std::numeric_limits<T>::min());
    // Of the negative arguments only the poles and the neighbours of the zeros.
    return huge | (marked & ~(mask(x < T{0}) & ~outside(magnitude(y), kNearZero, kInfinity<T>)));
  }

  static Outcome<T> careful(T x) {
    if (isNan(x)) return {quieted(x)};
    if (isInfinite(x)) return {kInfinity<T>};
    if (isZero(x) || isNegativeInteger(x)) return {kInfinity<T>, VecStatusSingularity};
    if (x >= kOverflow) return {kInfinity<T>, VecStatusOverflow};
    const X87Scope extended(Precision::extended);
    return {static_cast<T>(lnGamma(static_cast<double>(x)))};
  }
};

// ---- Gamma function ----

// e^x = scale * (1 + rest), the scale as a pattern whose exponent field may be out of range.
struct Scaled {
  UnsignedLongs scale;
  Doubles rest;
};
inline Scaled expOf(Sum x) {
  const Exponential e = exponential(x.high);
  return {e.scale, e.tail + (e.r + (e.series + x.low * (1.0 + e.r)))};
}

// y with the sign of Gamma(x).
inline Doubles withSign(Doubles y, Doubles x) {
  const Longs odd = truncated(x) << 63;
  return fromBits(bits(y) | (bits(x) & ~odd & kSignBit));
}
double withSign(double y, double x) { return isGammaNegative(x) ? -y : y; }

// For results near the ends of the range: extended precision holds them until the last rounding.
RUD_LOOP double gammaAtTheEnds(double x) {
  if (std::fabs(x) < 1) return 1 / x;
  constexpr std::uint64_t kAway = std::uint64_t{128} << 52;
  const Sum ln = lnGamma<gamma::Exact>(splat(x));
  const auto [pattern, rest] = expOf(exactSum(ln.high, ln.low));
  const long double scale = fromBits<double>(pattern[0] + (x < 0 ? kAway : -kAway));
  const long double y = (scale + scale * rest[0]) * (x < 0 ? 0x1p-128L : 0x1p128L);
  return withSign(static_cast<double>(y), x);
}

struct DoubleGamma {
  static constexpr const char* kName = "vdTGamma";
  static constexpr double kOverflow = 0x1.573fae561f648p+7, kUnderflow = -185, kTiny = 0x1p-1024;

  static int confine(Doubles& x) { return setAside(x, beyond(x, 256)); }
  static Sum first(Doubles x) { return lnGamma<gamma::Exact>(x); }
  static int second(Doubles x, Sum parts, Doubles& y) {
    // Beyond this results may be subnormal or infinite.
    const int marked = setAside(parts.high, parts.low, beyond(rounded(parts), 700));
    const Sum ln = exactSum(parts.high, parts.low);
    const auto [pattern, rest] = expOf(ln);
    const auto scale = (Doubles)pattern;
    y = withSign(scale + scale * rest, x);
    return marked;
  }

  static Outcome<double> careful(double x) {
    if (isNan(x)) return {quieted(x)};
    if (isZero(x)) return {copySign(kInfinity<double>, x), VecStatusSingularity};
    if (isNegativeInteger(x)) return {kDefaultNan<double>, VecStatusDomain};
    if (isInfinite(x)) return {x};
    if (x >= kOverflow || std::fabs(x) <= kTiny) {
      return {copySign(kInfinity<double>, x), VecStatusOverflow};
    }
    if (x < kUnderflow) {  // not reported, other than in single precision
      raiseFlagOf(VecStatusUnderflow);
      return {withSign(0.0, x)};
    }
    const X87Scope extended(Precision::extended);
    return {gammaAtTheEnds(x)};
  }
};

struct SingleGamma {
  static constexpr const char* kName = "vsTGamma";
  static constexpr float kOverflow = 0x1.18522p+5f, kUnderflow = -43;

  static int confine(Floats& x) { return setAside(x, outside(x, kUnderflow, kOverflow)); }
  static Halves<> first(Floats x) { return inHalves(x, lnGamma<gamma::Single>); }
  static int second(Floats x, Halves<> ln, Floats& y) {
    auto [lower, upper] = ln;
    const int poles = setAside(lower, beyond(lower, 700)) | setAside(upper, beyond(upper, 700))
                                                                << kLanes<double>;
    y = narrow(withSign(expDouble(lower), lowerHalf(x)), withSign(expDouble(upper), upperHalf(x)));
    return poles | beyond(y, kInfinity<float>);
  }

  static Outcome<float> careful(float x) {
    if (isNan(x)) return {quieted(x)};
    if (isZero(x)) return {copySign(kInfinity<float>, x), VecStatusSingularity};
    if (isNegativeInteger(x)) return {kDefaultNan<float>, VecStatusDomain};
    if (isInfinite(x)) return {x};
    if (x < kUnderflow) return {static_cast<float>(withSign(0.0, x)), VecStatusUnderflow};
    return {copySign(kInfinity<float>, x), VecStatusOverflow};
  }
};

}  // namespace

RUD_UNARY(d, LGamma, keepingKernelOf<LnGamma<double>>, 437.65f);
RUD_UNARY(s, LGamma, keepingKernelOf<LnGamma<float>>, 290.42f);
RUD_UNARY(d, TGamma, keepingKernelOf<DoubleGamma>, 544.05f);
RUD_UNARY(s, TGamma, keepingKernelOf<SingleGamma>, 389.96f);

}  // namespace rud
