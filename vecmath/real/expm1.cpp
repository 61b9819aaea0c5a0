// e^x - 1: exp.h has the formulas.
//
// Worst error measured: double 0.51 ulp, single 0.501 ulp.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/blocks.h"
#include "vecmath/real/exp.h"

namespace rud {
namespace {

constexpr double kFastLimit = 709.78;               // beyond it the power of two may be infinite
constexpr double kOverflow = 0x1.62e42fefa39f0p+9;  // the first double with an infinite result
constexpr float kSingleOverflow = 0x1.62e430p+6f;
constexpr double kLowest = -100;  // from here on down the result is -1

inline int expm1Fast(Doubles x, Doubles& y) {
  const int marked = setAside(x, beyond(x, kFastLimit));
  y = copySign(rounded(expm1Double(greatest(splat(kLowest), x))), x);
  return marked;
}
inline int expm1Fast(Floats x, Floats& y) {
  const int marked = setAside(x, beyond(x, kSingleOverflow));
  y = copySign(inDoubles(x, expm1Single), x);
  return marked;
}

Outcome<double> expm1Careful(double x) {
  if (isNan(x)) return {quieted(x)};
  if (x < 0) return {-1};
  if (isInfinite(x)) return {x};
  if (x >= kOverflow) return {kInfinity<double>, VecStatusOverflow};
  const X87Scope extended(Precision::extended);
  return {expAtTheEnds(x)};
}
Outcome<float> expm1Careful(float x) {
  if (isNan(x)) return {quieted(x)};
  if (x < 0) return {-1};
  return {kInfinity<float>, isInfinite(x) ? VecStatusOk : VecStatusOverflow};
}

template <class T>
RUD_LOOP void expm1Loop(std::int32_t n, const T* a, T* r) {
  unaryBlocks(
      n, a, r, sizeof(T) == 4 ? "vsExpm1" : "vdExpm1",
      [](Lanes<T> x, Lanes<T>& y) { return expm1Fast(x, y); },
      [](T x) { return flagged(expm1Careful(x)); });
}

template <class T>
void expm1Kernel(std::int32_t n, const T* a, T* r) {
  const MxcsrScope control(Denormals::kept);
  expm1Loop(n, a, r);
}

}  // namespace

RUD_UNARY(d, Expm1, expm1Kernel, 99.13f);
RUD_UNARY(s, Expm1, expm1Kernel, 96.29f);

}  // namespace rud
