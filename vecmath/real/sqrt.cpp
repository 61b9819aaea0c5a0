// sqrt(x), 1/sqrt(x) and x^(3/2).
//
// The processor's square root is rounded correctly and as fast as any formula. The other two need
// more than its 53 bits: what x - sqrt(x)^2 leaves over corrects x * sqrt(x), and 1/sqrt(x) comes
// from root and quotient in single precision and a series in the error of that guess. The
// processor's own estimate would be faster, but differs from one processor to the next.
//
// Worst error measured: sqrt(x) 0.5 ulp, the others 0.501 ulp.

#include <cmath>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/blocks.h"
#include "vecmath/real/roots.h"

namespace rud {
namespace {

// What callers see for the double root of a negative number.
constexpr double kSqrtDomainNaN = fromBits<double>(0x7FF8A5A55A5A5A5A);

// ---- Square root ----

template <class T>
RUD_LOOP void sqrtLoop(std::int32_t n, const T* a, T* r, const char* name, T domainNan) {
  unaryBlocks(
      n, a, r, name,
      [](Lanes<T> x, Lanes<T>& y) {
        y = squareRoot(x);
        return nans(y);
      },
      [=](T x) -> Outcome<T> {
        if (isNan(x)) return {quieted(x)};
        return {domainNan, VecStatusDomain};
      });
}

// ---- Inverse square root ----

// 1/sqrt(x) with 13 significant bits and a relative error below 2^-11.9. For x = 4^k * f with f in
// [1, 4) it is computed for f in single precision; k goes into the exponent.
inline Doubles firstGuess(Doubles x) {
  constexpr std::uint64_t kOnes = 0x3F8000003F800000;  // the upper single of a lane is idle
  const UnsignedLongs pattern = (UnsignedLongs)x;
  const UnsignedLongs f = ((pattern >> 29 & 0x00FFFFFF) ^ 0x00800000) + kOnes;
  const UnsignedLongs g = (UnsignedLongs)(1 / squareRoot((Floats)f)) & 0xFFFFFFFF;
  const UnsignedLongs scale = ((0xB00FFFFFFFFFFFFF - pattern) & 0xFFE0000000000000) >> 1;
  return (Doubles)(((g << 29) + scale) & 0xFFFFFF0000000000);
}

int invSqrtFast(Doubles x, Doubles& y) {
  const int marked = setAside(x, outside(x, 0x1p-1022, kInfinity<double>));
  const Doubles y0 = firstGuess(x), square = y0 * y0;
  const Doubles upper = upperPart(x);
  const Doubles e = (1 - upper * square) - (x - upper) * square;  // 1 - x * y0^2
  const Doubles e2 = e * e;
  // 1/sqrt(1 - e) - 1
  const Doubles series =
      e * ((0.5 + 0.375 * e) + e2 * ((0.3125 + 0.2734375 * e) + e2 * 0.24609375));
  y = y0 + y0 * series;
  return marked;
}

// 1/sqrt(x) in double from its value y0 in single precision.
inline Doubles refined(Doubles x, Doubles y0) {
  const Doubles e = 1 - x * y0 * y0;
  return y0 + y0 * e * (0.5 + 0.375 * e);
}

int invSqrtFast(Floats x, Floats& y) {
  const int marked = setAside(x, outside(x, 0x1p-126f, kInfinity<float>));
  const Floats y0 = 1 / squareRoot(x);
  y = narrow(refined(lowerHalf(x), lowerHalf(y0)), refined(upperHalf(x), upperHalf(y0)));
  return marked;
}

template <class T>
Outcome<T> invSqrtCareful(T x) {
  constexpr bool kSingle = sizeof(T) == 4;
  if (isNan(x)) return {quieted(x)};
  // Negative subnormal numbers stay outside the domain in double, also when the mode flushes them.
  if (isZero(x) || (isZero(flushedByMode(x)) && (kSingle || !isNegative(x)))) {
    return {copySign(kInfinity<T>, x), VecStatusSingularity};
  }
  if (isNegative(x)) return {kSingle ? kDefaultNan<T> : T(kSqrtDomainNaN), VecStatusDomain};
  if (isInfinite(x)) return {0};
  Lanes<T> y;
  invSqrtFast(Lanes<T>{} + x * T{0x1p54}, y);
  return {y[0] * T{0x1p27}};
}

template <class T>
RUD_LOOP void invSqrtLoop(std::int32_t n, const T* a, T* r, const char* name) {
  unaryBlocks(
      n, a, r, name, [](Lanes<T> x, Lanes<T>& y) { return invSqrtFast(x, y); },
      [](T x) { return flagged(invSqrtCareful(x)); });
}

// ---- Power 3/2 ----

int pow3o2Fast(Doubles x, Doubles& y) {
  const int marked = setAside(x, outside(x, 0x1p-600, 0x1p680));
  const Doubles s = squareRoot(x), upperX = upperPart(x), upperS = upperPart(s);
  const Doubles lowerS = s - upperS;
  // x = s^2 + rest, so x^(3/2) = x * s + s * rest / 2.
  const Doubles rest = (x - upperS * upperS) - lowerS * (s + upperS);
  y = upperX * upperS + (upperX * lowerS + (x - upperX) * s + 0.5 * s * rest);
  return marked;
}

RUD_LOOP double extendedPow3o2(double x) {
  const long double wide = x;
  return static_cast<double>(wide * std::sqrt(wide));
}

Outcome<double> pow3o2Careful(double x) {
  if (isNan(x)) return {quieted(x)};
  x = flushedByMode(x);
  if (isZero(x)) return {x};
  if (isNegative(x)) return flagged<double>({kDefaultNan<double>, VecStatusDomain});
  const X87Scope extended(Precision::extended);
  return {flushedByMode(extendedPow3o2(x))};
}

RUD_LOOP void pow3o2Loop(std::int32_t n, const double* a, double* r) {
  unaryBlocks(n, a, r, "vdPow3o2", pow3o2Fast, pow3o2Careful);
}

int pow3o2Fast(Floats x, Floats& y) {
  const int marked = setAside(x, outside(x, 0, kInfinity<float>));
  // With s^2 = x nearly, x^(3/2) = s * (3x - s^2) / 2.
  const Floats s = squareRoot(x);
  const auto power = [](Doubles x, Doubles s) { return s * (1.5 * x - 0.5 * s * s); };
  y = narrow(power(lowerHalf(x), lowerHalf(s)), power(upperHalf(x), upperHalf(s)));
  y = fromBits(bits(y) | (bits(x) & INT32_MIN));  // of a zero
  return marked;
}

Outcome<float> pow3o2Careful(float x) {
  if (isNan(x)) return {quieted(x)};
  x = flushedByMode(x);
  if (isNegative(x) && !isZero(x)) return flagged<float>({kDefaultNan<float>, VecStatusDomain});
  return {x};
}

RUD_LOOP void pow3o2Loop(std::int32_t n, const float* a, float* r) {
  unaryBlocks(
      n, a, r, "vsPow3o2", [](Floats x, Floats& y) { return pow3o2Fast(x, y); },
      [](float x) { return pow3o2Careful(x); });
}

void dSqrtKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  sqrtLoop(n, a, r, "vdSqrt", kSqrtDomainNaN);
}
void sSqrtKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  sqrtLoop(n, a, r, "vsSqrt", kDefaultNan<float>);
}
void dInvSqrtKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  invSqrtLoop(n, a, r, "vdInvSqrt");
}
void sInvSqrtKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::kept);
  invSqrtLoop(n, a, r, "vsInvSqrt");
}
void dPow3o2Kernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  pow3o2Loop(n, a, r);
}
void sPow3o2Kernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  pow3o2Loop(n, a, r);
}

}  // namespace

RUD_UNARY(d, Sqrt, dSqrtKernel, 41.43f);
RUD_UNARY(s, Sqrt, sSqrtKernel, 6.59f);
RUD_UNARY(d, InvSqrt, dInvSqrtKernel, 30.33f);
RUD_UNARY(s, InvSqrt, sInvSqrtKernel, 4.81f);
RUD_UNARY(d, Pow3o2, dPow3o2Kernel, 50.37f);
RUD_UNARY(s, Pow3o2, sPow3o2Kernel, 16.59f);

}  // namespace rud
