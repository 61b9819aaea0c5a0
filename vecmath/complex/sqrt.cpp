// The principal square root of x + iy.
//
// Its larger part is sqrt((|z| + |x|) / 2), a sum that doesn't cancel, and the product of its parts
// is y/2. The real part is the larger one unless x is negative. Singles are computed in double,
// doubles in two parts; all under the caller's rounding and flushing. In double the imaginary part
// gets its sign after the last rounding, so a negative one goes against the caller's direction.
//
// Worst error measured in a part: single 0.5000 ulp, double 0.5004 ulp; in the other directions of
// rounding 1 ulp and 2 ulp.

#include <cfloat>

#include "vecmath/complex/blocks.h"
#include "vecmath/complex/scalar/routines.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/roots.h"

namespace rud {
namespace {

inline ComplexDoubles rootFromParts(ComplexDoubles z, Doubles larger, Doubles smaller) {
  const Longs left = z.re < 0;
  return {select(left, smaller, larger), copySign(select(left, larger, smaller), z.im)};
}

inline int cSqrtRegular(ComplexDoubles z, ComplexDoubles& w) {
  const int marked = setAsideOutside(z, FLT_MIN, kInfinity<double>);
  const Doubles x = magnitude(z.re), y = magnitude(z.im);
  const Doubles larger = squareRoot(0.5 * (squareRoot(x * x + y * y) + x));
  w = rootFromParts(z, larger, 0.5 * y / larger);
  return marked;
}

inline int zSqrtRegular(ComplexDoubles z, ComplexDoubles& w) {
  // Between these limits the low parts of the squares are normal numbers.
  const int marked = setAsideOutside(z, 0x1p-450, 0x1p450);
  const Doubles x = magnitude(z.re), y = magnitude(z.im);
  const Square a = squared(x), b = squared(y);
  const Sum modulus = rootOf(Sum{a.high, a.low} + Sum{b.high, b.low}, x * x + y * y);
  const Sum sum = exactSum(modulus.high, x);
  const Sum mean = {0.5 * sum.high, 0.5 * (sum.low + modulus.low)};
  const Sum larger = rootOf(mean, mean.high);
  const Doubles head = upperPart(larger.high);
  // 1 / larger comes from the division that rootOf has made already.
  const Sum smaller = quotient({0.5 * y, Doubles{}}, {head, (larger.high - head) + larger.low},
                               2 * (larger.high * (0.5 / mean.high)));
  w = rootFromParts(z, rounded(larger), rounded(smaller));
  return marked;
}

// Real numbers get the root that the real function gives them.
inline int rootOfReal(ComplexDoubles z, ComplexDoubles& w) {
  const int marked =
      setAside(noneIsZero(z.im) | outside(magnitude(z.re), DBL_MIN, kInfinity<double>), z);
  w = rootFromParts(z, squareRoot(magnitude(z.re)), Doubles{});
  return marked;
}

template <auto kRegular>
inline int sqrtFast(ComplexDoubles z, ComplexDoubles& w) {
  return secondTry<rootOfReal>(kRegular(z, w), w, z);
}

void cSqrtKernel(std::int32_t n, const Complex<float>* a, Complex<float>* r) {
  const X87Scope extended(Precision::extended);
  complexBlocks<sqrtFast<cSqrtRegular>, byScalar<ComplexSqrt, Complex<float>>>(n, a, r);
}

void zSqrtKernel(std::int32_t n, const Complex<double>* a, Complex<double>* r) {
  const X87Scope extended(Precision::extended, X87Scope::Rounding::callers);
  complexBlocks<sqrtFast<zSqrtRegular>, ComplexSqrt>(n, a, r);
}

}  // namespace

RUD_UNARY(c, Sqrt, cSqrtKernel, 91.86f);
RUD_UNARY(z, Sqrt, zSqrtKernel, 338.32f);

}  // namespace rud
