// Natural and decimal logarithm: log.h has the formula.
//
// Worst error measured: double 0.58 ulp, single 0.54 ulp (both near 1, elsewhere 0.51).

#include "vecmath/real/log.h"

#include <cmath>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/blocks.h"

namespace rud {

#include "tables/log.inc"

namespace {

std::uint32_t upperBits(double x) { return static_cast<std::uint32_t>(bits(x) >> 32); }
// Not a positive normal number, by the pattern's upper half.
bool isSpecial(std::uint32_t upper) { return upper - 0x00100000u >= 0x7FE00000u; }

struct Natural {
  static constexpr const char* kNames[] = {"vdLn", "vsLn"};
  static Double2 fromLn(Sum ln) { return rounded(ln); }
  static Double2 fromLn(Double2 ln) { return ln; }
  static long double extended(long double x) { return std::log(x); }
};

struct Decimal {
  static constexpr const char* kNames[] = {"vdLog10", "vsLog10"};
  static constexpr double kLog10e = 0x1.bcb7b1526e50ep-2;
  static constexpr double kHigh = 0x1.bcb7b18p-2, kLow = -0x1.6c8d78e6acaa4p-29;
  static Double2 fromLn(Sum ln) {
    // The product of the high parts is exact: 26 bits each.
    const Double2 high = upperPart(ln.high);
    return high * kHigh + (high * kLow + ((ln.high - high) + ln.low) * kLog10e);
  }
  static Double2 fromLn(Double2 ln) { return ln * kLog10e; }
  static long double extended(long double x) { return std::log10(x); }
};

template <class Base>
inline int fast(const double* a, Double2& y) {
  const std::uint32_t first = upperBits(a[0]), second = upperBits(a[1]);
  y = Base::fromLn(lnDouble(load(a), lnRows(first, second)));
  return isSpecial(first) | isSpecial(second) << 1;
}

template <class Base>
inline int fast(const float* a, Float4& y) {
  const Float4 x = load(a);
  const Pattern4 moved = (Pattern4)x + kLnMoveSingle;
  const Int4 k = ((Int4)moved >> 23) + 6144;
  const auto m = (Float4)((Pattern4)x - (moved & -1u << 23));
  const auto row = [a](int lane) { return (bits(a[lane]) + kLnMoveSingle) >> 15 & 255; };
  y = narrow(Base::fromLn(lnSingle(_mm_cvtepi32_pd((__m128i)k), lowerHalf(m), {row(0), row(1)})),
             Base::fromLn(lnSingle(_mm_cvtepi32_pd(_mm_shuffle_epi32((__m128i)k, 0xEE)),
                                   upperHalf(m), {row(2), row(3)})));
  return outside(x, 0x1p-126f, kInfinity<float>);
}

template <class Base, class T>
RUD_LOOP T ofSubnormal(T x) {
  return static_cast<T>(Base::extended(x));
}

template <class Base, class T>
Outcome<T> careful(T x) {
  if (isNan(x)) return {quieted(x)};
  if (isZero(x)) return {-kInfinity<T>, VecStatusSingularity};
  if (isNegative(x)) return {kDefaultNan<T>, VecStatusDomain};
  if (isInfinite(x)) return {x};
  const X87Scope extended(Precision::extended);
  return {ofSubnormal<Base>(x)};
}

template <class Base, class T>
RUD_LOOP void loop(std::int32_t n, const T* a, T* r) {
  unaryBlocks(
      n, a, r, Base::kNames[sizeof(T) == 4],
      [](const T* x, Lanes<T>& y) { return fast<Base>(x, y); },
      [](T x) { return careful<Base>(x); });
}

template <class Base, class T>
void kernel(std::int32_t n, const T* a, T* r) {
  const MxcsrScope control(Denormals::kept);
  loop<Base>(n, a, r);
}

}  // namespace

RUD_UNARY(d, Ln, kernel<Natural>, 51.99f);
RUD_UNARY(s, Ln, kernel<Natural>, 14.02f);
RUD_UNARY(d, Log10, kernel<Decimal>, 33.85f);
RUD_UNARY(s, Log10, kernel<Decimal>, 14.1f);

}  // namespace rud
