// The complex exponential, whose formula exp.h has, and cis x = cos x + i sin x.
//
// Double cis is the sine and the cosine of real/trig.h. Single cis finds the quadrant in single
// precision and evaluates two polynomials on [-pi/4, pi/4] in double.
//
// Worst error measured in a part: exponential, single 0.5000 ulp, double 0.504 ulp; cis, single
// 0.56 ulp, double 0.501 ulp.

#include "vecmath/complex/exp.h"

#include "vecmath/complex/scalar/routines.h"
#include "vecmath/frame/kernel.h"

namespace rud::precision {
namespace {

// ---- The exponential ----

// Singles that overflow here are not reported; those of the marked lanes are.
inline int cExpFast(ComplexDoubles z, ComplexDoubles& w) {
  const int marked = setAside(z.re, z.im, beyond(z.re, kExpLimit) | beyond(z.im, kExpLimit));
  w = expOf<float>(z);
  return marked;
}

Outcome<Complex<double>> zExpElement(Complex<double> z) {
  const Complex<double> w = ComplexExp(z);
  // Here for a tiny angle alone: the result is flushed like those of the formula.
  if (magnitudeBits(z.re) < bits(kExpLimit) && magnitudeBits(z.im) < bits(kExpLeastAngle)) {
    return {timesOne(w)};
  }
  return overflowIfRegular(w, z);
}

void cExpKernel(std::int32_t n, const Complex<float>* a, Complex<float>* r) {
  const X87Scope extended(Precision::extended);
  const MxcsrScope control(Denormals::callers);
  complexBlocks<cExpFast, byScalarWithOverflow<ComplexExp, Complex<float>>>(n, a, r, "vcExp");
}

void zExpKernel(std::int32_t n, const Complex<double>* a, Complex<double>* r) {
  const X87Scope extended(Precision::extended);
  const MxcsrScope control(Denormals::callers);
  complexBlocks<expFast<double>, zExpElement>(n, a, r, "vzExp");
}

// ---- cis ----

// Serves every finite angle.
inline int zCisFast(Doubles x, ComplexDoubles& w) {
  trig::Angle angle;
  const int marked = trig::reduce(x, angle);
  const trig::SineCosine of = trig::sineCosine(angle);
  w = {of.cosine.value(), of.sine.value()};
  return marked;
}

Complex<double> CisElementD(double x) {
  ComplexDoubles w;
  if (zCisFast(splat(x), w)) return {x - x, x - x};
  return firstLane(w);
}

Complex<float> CisElementS(float x) {
  if (isInfinite(x)) return {kDefaultNan<float>, kDefaultNan<float>};
  return roundedTo<float>(CisElementD(x));
}

// Of x - quarters * pi/2. The head of pi/2 has 35 bits, so its product is exact.
inline ComplexDoubles cisOfRest(Doubles x, Doubles quarters) {
  constexpr double kHead = 1.5707963267923333, kTail = 2.5633441515945189e-12;
  constexpr double kS[] = {-0.16666654612881793, 0.0083321607615217657, -0.00019515283190447318};
  constexpr double kC[] = {0.041666645682975567, -0.0013887316254360454, 2.4433157058349041e-05};
  const Doubles r = (x - quarters * kHead) - quarters * kTail, z = r * r;
  return {1 + z * (-0.5 + z * (kC[0] + z * (kC[1] + z * kC[2]))),
          r * (1 + z * (kS[0] + z * (kS[1] + z * kS[2])))};
}

// For |x| up to 10000.
inline ComplexFloats cisOfSmall(Floats x) {
  constexpr float kQuartersPerUnit = 0.636619747f, kToInteger = 0x1.8p23f;
  const Floats shifted = x * kQuartersPerUnit + kToInteger, quarters = shifted - kToInteger;
  const auto [cos, sin] = narrow(cisOfRest(lowerHalf(x), lowerHalf(quarters)),
                                 cisOfRest(upperHalf(x), upperHalf(quarters)));
  // Each quarter turn exchanges the parts and negates the new real one.
  const UnsignedInts count = pattern(shifted);
  const UnsignedInts swap = (pattern(cos) ^ pattern(sin)) & -(count & 1);
  return {(Floats)(pattern(cos) ^ swap ^ ((count + 1) & 2) << 30),
          (Floats)(pattern(sin) ^ swap ^ (count & 2) << 30)};
}

// Out of the loop, whose registers it would take.
[[gnu::noinline]] int cisOfAny(Floats x, ComplexFloats& w) {
  ComplexDoubles lower, upper;
  const int marked = zCisFast(lowerHalf(x), lower) | zCisFast(upperHalf(x), upper)
                                                         << kLanes<double>;
  w = narrow(lower, upper);
  return marked;
}

inline int cCisFast(Floats x, ComplexFloats& w) {
  constexpr float kFirstLarge = fromBits<float>(bits(10000.0f) + 1);
  Floats small = x;
  const int large = setAside(small, beyond(x, kFirstLarge));
  w = cisOfSmall(small);
  if (!large) [[likely]]
    return 0;
  ComplexFloats other;
  const int marked = cisOfAny(x, other);
  w = {selectByMask(large, other.re, w.re), selectByMask(large, other.im, w.im)};
  return marked;
}

void cCISKernel(std::int32_t n, const float* a, Complex<float>* r) {
  const MxcsrScope control(Denormals::fromMode);
  complexBlocks<cCisFast, CisElementS>(n, a, r);
}

void zCISKernel(std::int32_t n, const double* a, Complex<double>* r) {
  const MxcsrScope control(Denormals::fromMode);
  complexBlocks<zCisFast, CisElementD>(n, a, r);
}

}  // namespace

RUD_UNARY(c, Exp, cExpKernel, 120.02f);
RUD_UNARY(z, Exp, zExpKernel, 150.43f);
RUD_REAL_TO_COMPLEX(c, CIS, cCISKernel, 27.06f);
RUD_REAL_TO_COMPLEX(z, CIS, zCISKernel, 68.79f);

}  // namespace rud::precision
