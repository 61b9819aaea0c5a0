// (a * scalea + shifta) / (b * scaleb + shiftb). A denominator that is the same for all elements
// becomes one reciprocal; the array behind a constant numerator or denominator is not read.
//
// Double divides. Single multiplies by the processor's estimate of the reciprocal after one Newton
// step. So a denominator that is 0, subnormal or infinite gives NaN, and one whose reciprocal is
// too small for the estimate gives 0. Worst error measured in single precision: 2.8 ulp for a
// quotient, 5.3 ulp with the roundings of the sums above and below.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/lanewise.h"

namespace rud {
namespace {

// Wherever two different NaNs can meet, the operands are ordered: every width keeps the same one.
template <class T>
Lanes<T> linear(Lanes<T> x, T scale, T shift) {
  return orderedSum(orderedProduct(x, splat(scale)), splat(shift));
}

Doubles quotient(Doubles numerator, Doubles denominator) { return numerator / denominator; }
Floats quotient(Floats numerator, Floats denominator) {
  const Floats estimate = reciprocalEstimate(denominator);
  return orderedProduct((estimate + estimate) - (denominator * estimate) * estimate, numerator);
}

template <class T>
RUD_LOOP void linearFracLoop(std::int32_t n, const T* a, const T* b, T scalea, T shifta, T scaleb,
                             T shiftb, T* r) {
  const auto numerator = [=](Lanes<T> x) { return linear(x, scalea, shifta); };
  const auto denominator = [=](Lanes<T> y) { return linear(y, scaleb, shiftb); };
  if (scaleb == 0) {
    const T factor = 1 / shiftb;
    lanewise(
        n, r, [=](Lanes<T> x) { return orderedProduct(numerator(x), splat(factor)); }, a);
  } else if (scalea == 0) {
    lanewise(
        n, r, [=](Lanes<T> y) { return quotient(splat(shifta), denominator(y)); }, b);
  } else {
    lanewise(
        n, r, [=](Lanes<T> x, Lanes<T> y) { return quotient(numerator(x), denominator(y)); }, a, b);
  }
}

template <class T>
void linearFracKernel(std::int32_t n, const T* a, const T* b, T scalea, T shifta, T scaleb,
                      T shiftb, T* r) {
  const MxcsrScope control(Denormals::fromMode);
  linearFracLoop(n, a, b, scalea, shifta, scaleb, shiftb, r);
}
constexpr auto dLinearFracKernel = linearFracKernel<double>;
constexpr auto sLinearFracKernel = linearFracKernel<float>;

}  // namespace

RUD_LINEAR_FRAC(d, LinearFrac, dLinearFracKernel, 111.111f);
RUD_LINEAR_FRAC(s, LinearFrac, sLinearFracKernel, 111);

}  // namespace rud
