// Arc sine and arc cosine of x, with y = |x|.
//
// Below 1/2: asin y = y + y^3 * P(y^2). From 1/2 on the same polynomial serves s^2 = (1 - y) / 2:
// asin y = pi/2 - 2 asin s, acos y = 2 asin s. Of y^2 and s^2 it is always the smaller one that
// goes into P. High accuracy corrects what the square root loses.
//
// Worst error measured: double 0.67 ulp, single 0.65 ulp, single with low accuracy 2.3 ulp.

#include <limits>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/staged.h"
#include "vecmath/real/arc.h"

namespace rud {
namespace {

using namespace arc;

enum class Arc { sine, cosine };
enum class Accuracy { high, low };

// (P(z) - 1/6) / z
inline Floats series(Floats z) { return evaluate(kAsinSeriesSingle, z); }
inline Doubles series(Doubles z) { return evaluate(kAsinSeries, z); }

template <class T>
struct Sine {
  Lanes<T> squared, plain;
  int marked;
};

template <class T>
inline Sine<T> reduced(Lanes<T> x) {
  const int marked = setAside(x, beyond(x, 1 + std::numeric_limits<T>::epsilon()));
  const Lanes<T> y = magnitude(x);
  const Lanes<T> squared = least(y * y, (1 - y) * T(0.5));
  return {squared, squareRoot(squared), marked};
}

template <class T, Arc kArc, Accuracy kAccuracy>
inline int arcFast(Lanes<T> x, const Sine<T>& s, Lanes<T>& r) {
  using V = Lanes<T>;
  constexpr bool kExact = kAccuracy == Accuracy::high;
  setAside(x, s.marked);
  const V one = splat(T{1}), y = magnitude(x), z = s.squared;
  const auto steep = y >= T(0.5);

  // The arc sine of s as angle + rest.
  V angle = kExact ? upperPart(s.plain) : s.plain;
  if (kArc == Arc::sine) angle = select(steep, angle, y);  // the square of a tiny y is lost
  const V cube = s.plain * z;
  V rest = cube * (z * series(z));
  if (kExact) {
    constexpr T kNotZero = 0x1p-100;
    rest += (z - angle * angle) / (s.plain + angle + kNotZero);
  }
  rest += cube * T(1.0 / 6);

  V turns, factor;
  if (kArc == Arc::sine) {
    turns = where(steep, one);
    factor = select(steep, -2 * one, one);
  } else {
    turns = one - where(steep, turnedBy(one, x));
    factor = turnedBy(select(steep, 2 * one, -one), x);
  }
  r = kExact ? addToRightAngles<T>(turns, factor * angle, factor * rest)
             : turns * kRightAngle<T> + factor * (angle + rest);
  if (kArc == Arc::sine) r = turnedBy(r, x);
  return s.marked;
}

template <class T, Accuracy kAccuracy>
Outcome<T> arcCareful(T x) {
  if (kAccuracy == Accuracy::high) {
    if (isNan(x)) return {quieted(x)};
  } else {
    if (isNan(x)) return {x};
    // Callers may look at the x87 unit's flags. Loading a signalling NaN raises the one for an
    // invalid operation.
    static constexpr std::uint32_t kSignalling = 0x7FBFFFFF;
    asm volatile("flds %0\n\tfstp %%st(0)" : : "m"(kSignalling) : "st");
  }
  return flagged<T>({kDefaultNan<T>, VecStatusDomain});
}

template <class T, Arc kArc, Accuracy kAccuracy>
RUD_LOOP void arcLoop(std::int32_t n, const T* a, T* r, const char* name) {
  using V = Lanes<T>;
  stagedUnary(
      n, a, r, name, [](V x) { return reduced<T>(x); },
      [](V x, const Sine<T>& s, V& y) { return arcFast<T, kArc, kAccuracy>(x, s, y); },
      [](T x) { return arcCareful<T, kAccuracy>(x); });
}

void dAsinKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  arcLoop<double, Arc::sine, Accuracy::high>(n, a, r, "vdAsin");
}
void dAcosKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  arcLoop<double, Arc::cosine, Accuracy::high>(n, a, r, "vdAcos");
}
void sAsinHAKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  arcLoop<float, Arc::sine, Accuracy::high>(n, a, r, "sAsin_HA");
}
void sAcosHAKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  arcLoop<float, Arc::cosine, Accuracy::high>(n, a, r, "sAcos_HA");
}
void sAsinKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  arcLoop<float, Arc::sine, Accuracy::low>(n, a, r, "vsAsin");
}
void sAcosKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  arcLoop<float, Arc::cosine, Accuracy::low>(n, a, r, "vsAcos");
}

}  // namespace

RUD_UNARY(d, Asin, dAsinKernel, 76.15f);
RUD_UNARY(d, Acos, dAcosKernel, 78.12f);
RUD_UNARY_HA(s, Asin, sAsinKernel, 13.06f, sAsinHAKernel, 22.68f);
RUD_UNARY_HA(s, Acos, sAcosKernel, 17.94f, sAcosHAKernel, 25.27f);

}  // namespace rud
