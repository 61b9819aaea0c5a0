// Arc tangent of a number and of a point: atan.h has the formulas.
//
// Worst error measured: of a number, double 0.54 ulp, single 0.59 ulp; of a point, double 0.54 ulp,
// single 0.61 ulp, single with low accuracy 2.5 ulp.

#include "vecmath/real/atan.h"

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/staged.h"

namespace rud {
namespace {

using namespace arc;

// ---- Of a number ----

template <class T>
RUD_LOOP void atanLoop(std::int32_t n, const T* a, T* r) {
  using V = Lanes<T>;
  struct Halfway {
    V angle, t;
    int marked;
  };
  const auto first = [](V x) {
    // An infinite y would make t infinity over infinity, a NaN. The limit changes no result: atan
    // 2^60 is pi/2 - 2^-60, while half a unit in the last place there is 2^-53 even in double.
    constexpr T kAsGoodAsInfinite = 0x1p60;
    const int marked = setAside(x, nans(x));
    const V y = least(splat(kAsGoodAsInfinite), magnitude(x));
    const Point<V> c = pointNear(y);
    // Neither y nor c is negative, so the divisor is at least 1.
    return Halfway{c.angle, (y - c.tangent) / (1 + y * c.tangent), marked};
  };
  const auto second = [](V x, const Halfway& halfway, V& y) {
    // Only the sign of x is used, so a NaN need not be set aside again, and -0 gives -0. The small
    // terms are added first, to leave the last sum as the rounding that counts.
    y = turnedBy(halfway.angle + (halfway.t + beyondFirstTerm(halfway.t)), x);
    return halfway.marked;
  };
  stagedUnary(n, a, r, "", first, second, [](T nan) { return Outcome<T>{quieted(nan)}; });
}

void dAtanKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  atanLoop(n, a, r);
}
void sAtanKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  atanLoop(n, a, r);
}

// ---- Of a point ----

template <class T>
RUD_LOOP void atan2Loop(std::int32_t n, const T* a, const T* b, T* r) {
  using V = Lanes<T>;
  struct Halfway {
    Point<V> c;
    int marked;
  };
  const auto first = [](V y, V x) {
    const int marked = setAsideExtremes<T>(y, x);
    return Halfway{pointNear(y, x), marked};
  };
  const auto second = [](V y, V x, const Halfway& halfway, V& angle) {
    // The first stage changed only its own copies, so the marked points must be set aside again
    // before atan2Fast calculates with them.
    setAside(y, x, halfway.marked);
    // The fast formula adds marks where one coordinate is tiny beside the other. In double, y =
    // 2^-970 with x = 1 passes the first test but is below 2^-960 * (1 + 1); atan2Careful then
    // returns y / x.
    return halfway.marked | atan2Fast<T>(y, x, halfway.c, angle);
  };
  stagedBlocks(n, a, b, r, "", first, second, [](T y, T x) { return atan2Careful(y, x); });
}
// Without a table lookup there is nothing to split into stages, so one pass does.
RUD_LOOP void atan2LowAccuracyLoop(std::int32_t n, const float* a, const float* b, float* r) {
  binaryBlocks(n, a, b, r, "", atan2LowAccuracy,
               [](float y, float x) { return atan2Careful(y, x); });
}

void dAtan2Kernel(std::int32_t n, const double* a, const double* b, double* r) {
  const MxcsrScope control(Denormals::fromMode);
  atan2Loop(n, a, b, r);
}
void sAtan2HAKernel(std::int32_t n, const float* a, const float* b, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  atan2Loop(n, a, b, r);
}
void sAtan2Kernel(std::int32_t n, const float* a, const float* b, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  atan2LowAccuracyLoop(n, a, b, r);
}

}  // namespace

RUD_UNARY(d, Atan, dAtanKernel, 66.75f);
// The same kernel serves both accuracies; only the cost differs.
RUD_UNARY_HA(s, Atan, sAtanKernel, 13.69f, sAtanKernel, 20.93f);
RUD_BINARY(d, Atan2, dAtan2Kernel, 122.78f);
RUD_BINARY_HA(s, Atan2, sAtan2Kernel, 20.52f, sAtan2HAKernel, 72.09f);

}  // namespace rud
