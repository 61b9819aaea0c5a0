// sqrt(a^2 + b^2).
//
// Double: the squares and their sum as a high and a low part, the processor's root s of the sum,
// and a correction by what the sum leaves over s^2. Single: in double, where the squares are exact
// and stay in range.

#include <cmath>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/blocks.h"
#include "vecmath/real/roots.h"

namespace rud {
namespace {

// ---- Double ----

// 1/(2s) to 0.3 %: the pattern's negative is a first guess, one Newton step refines it.
inline Double2 halfInverse(Double2 s) {
  const Double2 guess = fromBits(0x7FCE623800000000 - bits(s));
  return guess * (2 - 2 * s * guess);
}

int hypotFast(Double2 a, Double2 b, Double2& y) {
  const Square a2 = squared(a), b2 = squared(b);
  const Double2 larger = _mm_max_pd(a2.high, b2.high), smaller = _mm_min_pd(a2.high, b2.high);
  const Double2 high = larger + smaller;
  const Double2 low = (smaller - (high - larger)) + (a2.low + b2.low);
  const Double2 sum = high + low;
  const Double2 s = _mm_sqrt_pd(sum);
  const Square s2 = squared(s);
  y = s + ((high - s2.high) + (low - s2.low)) * halfInverse(s);
  // Beyond these limits low parts may be subnormal, or squares infinite.
  return outside(sum, 0x1p-900, 0x1p1020);
}

RUD_LOOP double extendedHypot(double a, double b) {
  const long double wideA = a, wideB = b;
  return static_cast<double>(std::sqrt(wideA * wideA + wideB * wideB));
}

// For infinite arguments, NaNs, and single ones whose result leaves the range.
template <class T>
T infiniteHypot(T a, T b) {
  if (isInfinite(a) || isInfinite(b)) return kInfinity<T>;
  if (isNan(b)) return quieted(b);
  return isNan(a) ? quieted(a) : kInfinity<T>;
}

Outcome<double> hypotCareful(double a, double b) {
  if (!std::isfinite(a) || !std::isfinite(b)) return {infiniteHypot(a, b)};
  if (isZero(a) && isZero(b)) return {0};  // common enough to spare it the rest
  const X87Scope extended(Precision::extended);
  return {flushedByMode(extendedHypot(flushedByMode(a), flushedByMode(b)))};
}

RUD_LOOP void hypotLoop(std::int32_t n, const double* a, const double* b, double* r) {
  binaryBlocks(n, a, b, r, "vdHypot", hypotFast, hypotCareful);
}

// ---- Single ----

int hypotFast(Float4 a, Float4 b, Float4& y) {
  const auto hypot = [](Double2 a, Double2 b) -> Double2 { return _mm_sqrt_pd(a * a + b * b); };
  y = narrow(hypot(lowerHalf(a), lowerHalf(b)), hypot(upperHalf(a), upperHalf(b)));
  return mask(~(y < kInfinity<float>));
}

RUD_LOOP void hypotLoop(std::int32_t n, const float* a, const float* b, float* r) {
  binaryBlocks(
      n, a, b, r, "vsHypot", [](Float4 a, Float4 b, Float4& y) { return hypotFast(a, b, y); },
      [](float a, float b) -> Outcome<float> {
        return {fromBits<float>(magnitudeBits(infiniteHypot(a, b)))};
      });
}

void dHypotKernel(std::int32_t n, const double* a, const double* b, double* r) {
  const MxcsrScope control(Denormals::kept);
  hypotLoop(n, a, b, r);
}
void sHypotKernel(std::int32_t n, const float* a, const float* b, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  hypotLoop(n, a, b, r);
}

}  // namespace

RUD_BINARY(d, Hypot, dHypotKernel, 58.02f);
RUD_BINARY(s, Hypot, sHypotKernel, 24.95f);

}  // namespace rud
