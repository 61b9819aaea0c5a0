// a^b = exp(b ln a), with the logarithm and the product in double.
//
// Their rounding errors are those of the exponential's argument, so they grow with it. Worst error
// measured: double 2.7 * 2^-53 * (1 + |b ln a|) of the modulus. Single has that error too, and then
// each part is rounded: (1 + i)^2 has the real part 1.2e-16.

#include <cfenv>

#include "vecmath/complex/exp.h"
#include "vecmath/complex/log.h"
#include "vecmath/complex/scalar/routines.h"
#include "vecmath/frame/kernel.h"

namespace rud::precision {
namespace {

// Below this the product with a logarithm is finite.
constexpr double kExponentLimit = 0x1p1000;

template <class T>
inline int powFast(ComplexDoubles a, ComplexDoubles b, ComplexDoubles& w) {
  ComplexDoubles ln;
  int marked = lnFast<T>(a, ln);
  marked |= setAside(beyond(b.re, kExponentLimit) | beyond(b.im, kExponentLimit), b);
  marked |= expFast<T>(plainProduct(b, ln), w);
  if constexpr (std::is_same_v<T, float>) {
    marked |= deliver(w.re, w.re) | deliver(w.im, w.im);
    setAside(marked, w);  // what stands in for an element may overflow as a single
  }
  return marked;
}

// The way to a power that is 0, as in 0^2, may lead through infinities and NaNs. Their exceptions
// are held back, and raised only where numbers have a result that isn't finite.
Complex<double> powWithoutNeedlessFlags(Complex<double> a, Complex<double> b) {
  const auto isHuge = [](double x) { return magnitudeBits(x) >= bits(kExponentLimit); };
  if (isFinite(a) && !isOrigin(a) && !isHuge(b.re) && !isHuge(b.im)) return ComplexPow(a, b);
  std::fenv_t before;
  std::feholdexcept(&before);
  const Complex<double> w = ComplexPow(a, b);
  if (isFinite(w) || hasNan(a) || hasNan(b)) {
    std::fesetenv(&before);
  } else {
    std::feupdateenv(&before);
  }
  return w;
}

// The exponent is an array or one number.
template <AnyComplex C, class Exponent>
void powKernel(std::int32_t n, const C* a, Exponent b, C* r) {
  constexpr const char* kNames[2][2] = {{"vcPowx", "vcPow"}, {"vzPowx", "vzPow"}};
  elementaryBlocks<powFast<PartOf<C>>, byScalarWithOverflow<powWithoutNeedlessFlags, C, C>>(
      Denormals::kept, n, a, b, r,
      kNames[std::is_same_v<C, Complex<double>>][std::is_pointer_v<Exponent>]);
}

}  // namespace

RUD_BINARY(c, Pow, powKernel, 1477.42f);
RUD_BINARY(z, Pow, powKernel, 1437.6f);
RUD_SCALAR_EXPONENT(c, Powx, powKernel, 1460.8f);
RUD_SCALAR_EXPONENT(z, Powx, powKernel, 1436.92f);

}  // namespace rud::precision
