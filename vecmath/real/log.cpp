// Natural and decimal logarithm: log.h has the formula.
//
// Worst error measured: double 0.58 ulp, single 0.54 ulp (both near 1, elsewhere 0.51).

#include "vecmath/real/log.h"

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/blocks.h"

namespace rud {

#include "tables/log.inc"

namespace {

// The lower half of kLnMove is 0, so no carry is missed and the upper bits alone give the row.
std::uint32_t upperBits(double x) { return static_cast<std::uint32_t>(bits(x) >> 32); }

// The overload goes by the path: a Sum from lnDouble, Doubles from lnSingle, long double from
// lnExtended.
struct Natural {
  static constexpr const char* kNames[] = {"vdLn", "vsLn"};
  static Doubles fromLn(Sum ln) { return rounded(ln); }
  static Doubles fromLn(Doubles ln) { return ln; }
  static long double fromLn(long double ln) { return ln; }
};

struct Decimal {
  static constexpr const char* kNames[] = {"vdLog10", "vsLog10"};
  static Doubles fromLn(auto ln) { return log10FromLn(ln); }
  // kLog10e, a double, would cost the extended product its last bits.
  static long double fromLn(long double ln) { return ln * 0.43429448190325182765112891891660508L; }
};

template <class Base>
inline int fast(const double* a, Doubles& y) {
  const Doubles x = load(a);
  y = Base::fromLn(lnDouble(x, LnRows([a](int lane) { return lnRow(upperBits(a[lane])); })));
  // The upper words of positive normal numbers, 0x00100000 to 0x7FEFFFFF, wrap to the lowest
  // signed values, up to -0x00200001; those of all others land above.
  return mask(
      (Longs)((Ints)((UnsignedInts)x + 0x7FF00000) > -0x00200001));  // not positive and normal
}

template <class Base>
inline int fast(const float* a, Floats& y) {
  const Floats x = load(a);
  const UnsignedInts moved = (UnsignedInts)x + kLnMoveSingle;
  // The shift is signed, since k may be negative: 1.5 gives 1 here and m = 0.75, while 0.5 gives
  // -1 and m = 1.
  const Ints k = ((Ints)moved >> 23) + 6144;
  const auto m = (Floats)((UnsignedInts)x - (moved & -1u << 23));
  const auto rows = [](const float* a) {
    return LnRows([a](int lane) { return (bits(a[lane]) + kLnMoveSingle) >> 15 & 255; });
  };
  y = narrow(Base::fromLn(lnSingle(lowerHalf(k), lowerHalf(m), rows(a))),
             Base::fromLn(lnSingle(upperHalf(k), upperHalf(m), rows(a + kLanes<double>))));
  return outside(x, 0x1p-126f, kInfinity<float>);
}

// lnExtended needs a logarithm far from 0: that of a subnormal is below -708 in double, below -87
// in single.
template <class Base, class T>
RUD_LOOP T ofSubnormal(T x) {
  return static_cast<T>(Base::fromLn(lnExtended(x)));
}

template <class Base, class T>
Outcome<T> careful(T x) {
  if (isNan(x)) return {quieted(x)};
  // Tested before the sign, so that -0 is a singularity too and no domain error.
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
  // Subnormals count at their own value: ln 2^-1074 is -744.44, not the -infinity of 0.
  const MxcsrScope control(Denormals::kept);
  loop<Base>(n, a, r);
}

}  // namespace

RUD_UNARY(d, Ln, kernel<Natural>, 51.99f);
RUD_UNARY(s, Ln, kernel<Natural>, 14.02f);
RUD_UNARY(d, Log10, kernel<Decimal>, 33.85f);
RUD_UNARY(s, Log10, kernel<Decimal>, 14.1f);

}  // namespace rud
