// a / b as a * conj(b) / |b|^2, under the caller's own rounding and flushing.
//
// Single: in double, where nothing leaves the range. Double: the numerator and the inverse of |b|^2
// in two parts each; outside the window where that works, on the x87 unit. Worst errors
// measured, in each part: single 0.5 ulp, double 1.35, and 2.97 for divisors near 2^511, where the
// low part of the inverse is subnormal.

#include <cfloat>

#include "vecmath/complex/products.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/roots.h"

namespace rud {
namespace {

// Some part is infinite or a NaN, or the divisor is 0.
template <AnyComplex C>
C specialQuotient(C a, C b) {
  constexpr auto kInf = kInfinity<PartOf<C>>;
  if (hasNan(a) && !hasInfinity(a)) return undefined(a, b);
  if (isOrigin(b)) return scaled(a, 1 / b.re);
  if (isFinite(b)) return scaled(plainProduct<true>(unit(a), b), kInf);
  if (!hasInfinity(b) || hasInfinity(a)) return undefined(a, b);
  // Only the signs of the sums count, but they must not overflow.
  const bool diagonal = isInfinite(b.re) && isInfinite(b.im);
  if (diagonal && (std::fabs(a.re) > 1 || std::fabs(a.im) > 1)) a = scaled(a, 0.5);
  return scaled(plainProduct<true>(a, unit(b)), 0);
}

// For numbers and for lanes.
inline auto squaredSize(auto z) { return z.re * z.re + z.im * z.im; }
template <class C>
inline C plainQuotient(C a, C b) {
  const C numerator = plainProduct<true>(a, b);
  const auto inverse = 1 / squaredSize(b);
  return {numerator.re * inverse, numerator.im * inverse};
}

// ---- Single ----

inline int cDivRegular(ComplexFloats a, ComplexFloats b, ComplexFloats& r) {
  const int marked =
      setAside(outside(a, FLT_MIN, kInfinity<float>) | outside(b, FLT_MIN, kInfinity<float>), a, b);
  r = narrow(plainQuotient(lowerHalf(a), lowerHalf(b)), plainQuotient(upperHalf(a), upperHalf(b)));
  return marked | notFinite(r);
}

// With a zero part it is a true division, so that real numbers get their own quotient.
template <class C>
inline C trueQuotient(C a, C b) {
  const C numerator = plainProduct<true>(a, b);
  return {numerator.re / squaredSize(b), numerator.im / squaredSize(b)};
}

inline int cDivWithZero(ComplexFloats a, ComplexFloats b, ComplexFloats& r) {
  const int marked =
      setAside(noneIsZero(a.re, a.im, b.re, b.im) | mask(both(b.re == 0, b.im == 0)) |
                   neitherZeroNorWithin(a, FLT_MIN, kInfinity<float>) |
                   neitherZeroNorWithin(b, FLT_MIN, kInfinity<float>),
               a, b);
  r = narrow(trueQuotient(lowerHalf(a), lowerHalf(b)), trueQuotient(upperHalf(a), upperHalf(b)));
  return marked;
}

inline int cDivFast(ComplexFloats a, ComplexFloats b, ComplexFloats& r) {
  return secondTry<cDivWithZero>(cDivRegular(a, b, r), r, a, b);
}

Complex<float> cDivElement(Complex<float> a, Complex<float> b) {
  if (!isFinite(a, b) || isOrigin(b)) return specialQuotient(a, b);
  return roundedTo<float>(trueQuotient(widened(a), widened(b)));
}

Outcome<Complex<float>> cDivCareful(Complex<float> a, Complex<float> b) {
  if (!isRegular(a, b)) return {cDivElement(timesOne(a), timesOne(b))};
  return overflowIfInfinite(roundedTo<float>(plainQuotient(widened(a), widened(b))));
}

void cDivKernel(std::int32_t n, const Complex<float>* a, const Complex<float>* b,
                Complex<float>* r) {
  complexBlocks<cDivFast, cDivCareful>(n, a, b, r, "vcDiv");
}

// ---- Double ----

using Z = Complex<double>;
using Extended = ComplexLanes<long double>;

// For larger divisors the low part of the inverse is subnormal, and a caller may have it flushed.
constexpr Window kFlushedWindow = {kConjugateWindow.low, 0x1.00001p480};

// 1 / |b|^2 with a high part of 26 bits.
inline Sum inverseSquaredSize(ComplexDoubles b) {
  const Doubles c = magnitude(b.re), d = magnitude(b.im);
  const Square larger = squared(greatest(c, d)), smaller = squared(least(c, d));
  const Sum highs = exactSum(larger.high, smaller.high);
  const Doubles low = highs.low + (larger.low + smaller.low);
  const Doubles inverse = upperPart(1 / highs.high);
  const Doubles error = (1 - highs.high * inverse) - low * inverse;
  return {inverse, (1 + error) * error * inverse};
}

inline int zDivInWindow(const Window& window, ComplexDoubles a, ComplexDoubles b,
                        ComplexDoubles& r) {
  const int marked = window.exclude(a, b);
  const Sum inverse = inverseSquaredSize(b);
  const auto divided = [&](Sum numerator) {
    const Doubles sum = rounded(numerator), head = upperPart(sum);
    const Doubles tail = (sum - head) + (numerator.low - (sum - numerator.high));
    return inverse.high * head + (inverse.high * tail + (head * inverse.low + tail * inverse.low));
  };
  const auto numerator = conjugateProduct(a, b);
  r = {divided(numerator.re), divided(numerator.im)};
  return marked;
}

// Some part is 0, infinite or a NaN. A divisor on an axis divides part by part; the zeros of the
// result have the signs that the plain formula gives them.
Z zDivSpecialElement(Z a, Z b) {
  if (!isFinite(a, b) || isOrigin(b)) return specialQuotient(a, b);
  const auto re = [&] { return a.re * b.re + a.im * b.im; };
  const auto im = [&] { return a.im * b.re - a.re * b.im; };
  if (isZero(b.re)) return {isZero(a.im) ? re() : a.im / b.im, isZero(a.re) ? im() : a.re / -b.im};
  if (isZero(b.im)) return {isZero(a.re) ? re() : a.re / b.re, isZero(a.im) ? im() : a.im / b.re};
  if (isOrigin(a)) return {re(), im()};
  return roundedTo<double>(plainQuotient(Extended{a.re, a.im}, Extended{b.re, b.im}));
}

// The same over lanes, for real divisors.
inline int zDivByReal(ComplexDoubles a, ComplexDoubles b, ComplexDoubles& r) {
  const int marked =
      setAside(noneIsZero(b.im) | outside(magnitude(b.re), kLeastFactor, kFactorLimit) |
                   neitherZeroNorWithin(a, kLeastFactor, kFactorLimit),
               a, b);
  const ComplexDoubles zeros = plainProduct<true>(a, b);
  r = {select(a.re == 0, zeros.re, a.re / b.re), select(a.im == 0, zeros.im, a.im / b.re)};
  return marked;
}

Outcome<Z> zDivCareful(const Window& window, Z a, Z b) {
  if (!isRegular(a, b)) return {zDivSpecialElement(timesOne(a), timesOne(b))};
  Extended numerator;
  long double inverse;
  if (window.holds(a) && window.holds(b)) {  // marked for its partner's sake
    numerator = extendedFirstLane(conjugateProduct(splat(a), splat(b)));
    inverse = extendedFirstLane(inverseSquaredSize(splat(b)));
  } else {
    numerator = conjugateProduct(a, b);
    inverse = 1 / squaredSize(Extended{b.re, b.im});
  }
  return overflowIfInfinite(
      roundedTo<double>(Extended{numerator.re * inverse, numerator.im * inverse}));
}

void zDivKernel(std::int32_t n, const Z* a, const Z* b, Z* r) {
  const X87Scope extended(Precision::extended);
  const Window window = MxcsrScope::flushes() ? kFlushedWindow : kConjugateWindow;
  const auto divide = [&](std::int32_t first, std::int32_t end, bool inPairs) {
    const auto fast = [=](ComplexDoubles x, ComplexDoubles y, ComplexDoubles& quotient) {
      const int marked = zDivInWindow(window, x, y, quotient);
      return secondTry<zDivByReal>(marked && inPairs ? withPartners(marked) : marked, quotient, x,
                                   y);
    };
    const auto careful = [=](Z x, Z y) { return zDivCareful(window, x, y); };
    blocks::runComplex(first, end, r, "vzDiv", blocks::onParts(fast), careful, a, b);
  };
  // The elements left over from the fours have no partners.
  const std::int32_t paired = std::max(n, 0) & ~3;
  divide(0, paired, true);
  divide(paired, n, false);
}

}  // namespace

RUD_BINARY(c, Div, cDivKernel, VecCostNone);
RUD_BINARY(z, Div, zDivKernel, VecCostNone);

}  // namespace rud
