// ln(1 + x): log.h has the formula.
//
// Worst error measured: double 0.515 ulp (near 2^53, elsewhere 0.505), single 0.504 ulp.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/blocks.h"
#include "vecmath/real/log.h"

namespace rud {
namespace {

inline int log1pFast(Doubles x, Doubles& y) {
  const int marked = setAside(x, outside(x, -1 + 0x1p-53, 0x1p1000));
  y = copySign(rounded(log1pDouble(x)), x);
  return marked;
}
inline int log1pFast(Floats x, Floats& y) {
  const int marked = setAside(x, outside(x, -1 + 0x1p-24f, kInfinity<float>));
  y = copySign(inDoubles(x, log1pSingle), x);
  return marked;
}

template <class T>
Outcome<T> log1pCareful(T x) {
  if (isNan(x)) return {quieted(x)};
  if (x == -1) return {-kInfinity<T>, VecStatusSingularity};
  if (x < 0) return {kDefaultNan<T>, VecStatusDomain};
  if (isInfinite(x)) return {x};
  return {static_cast<T>(rounded(lnDouble(splat(double{x})))[0])};
}

template <class T>
RUD_LOOP void log1pLoop(std::int32_t n, const T* a, T* r) {
  unaryBlocks(
      n, a, r, sizeof(T) == 4 ? "vsLog1p" : "vdLog1p",
      [](Lanes<T> x, Lanes<T>& y) { return log1pFast(x, y); }, [](T x) { return log1pCareful(x); });
}

template <class T>
void log1pKernel(std::int32_t n, const T* a, T* r) {
  const MxcsrScope control(Denormals::kept);
  log1pLoop(n, a, r);
}

}  // namespace

RUD_UNARY(d, Log1p, log1pKernel, 109.98f);
RUD_UNARY(s, Log1p, log1pKernel, 109.99f);

}  // namespace rud
