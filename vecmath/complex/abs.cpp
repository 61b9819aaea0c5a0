// |z| is the hypotenuse of the parts: within 0.502 ulp in double, 0.501 in single precision. Of two
// NaNs the real part's is the result.

#include "vecmath/complex/blocks.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/hypot.h"

namespace rud {
namespace {

inline int cAbsFast(ComplexFloats z, Floats& r) { return hypotFast(z.im, z.re, r); }
float cAbsElement(Complex<float> z) {
  return fromBits<float>(magnitudeBits(infiniteHypot(z.im, z.re)));
}

inline int zAbsFast(ComplexDoubles z, Doubles& r) { return hypotFast(z.im, z.re, r); }
double zAbsElement(Complex<double> z) { return hypotCareful(z.im, z.re).value; }

void cAbsKernel(std::int32_t n, const Complex<float>* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  complexBlocks<cAbsFast, cAbsElement>(n, a, r);
}

// The low parts need subnormal numbers; the careful function flushes as the mode says.
void zAbsKernel(std::int32_t n, const Complex<double>* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  complexBlocks<zAbsFast, zAbsElement>(n, a, r);
}

}  // namespace

RUD_COMPLEX_TO_REAL(c, Abs, cAbsKernel, 38.86f);
RUD_COMPLEX_TO_REAL(z, Abs, zAbsKernel, 78.51f);

}  // namespace rud
