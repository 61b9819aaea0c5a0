// The natural and the decimal logarithm, whose formula log.h has, and the argument, which is the
// angle of real/atan.h.
//
// In enhanced performance the angle is one polynomial in the quotient of the smaller and the larger
// part, and x^2 + y^2 is rounded except near the unit circle.
//
// Worst error measured in a part: logarithms, single 0.5000 ulp, double 0.503 ulp; in enhanced
// performance 3800 ulp and 2^24.4 ulp. Argument, double 0.54 ulp, single 0.61 ulp, single with low
// accuracy 2.5 ulp.

#include "vecmath/complex/log.h"

#include "vecmath/complex/scalar/routines.h"
#include "vecmath/frame/kernel.h"

namespace rud::precision {
namespace {

// ---- The logarithms ----

template <class T>
inline int log10Fast(ComplexDoubles z, ComplexDoubles& w) {
  ComplexLanes<NumberFor<T>> ln;
  const int marked = lnOf<T>(z, ln);
  w = {log10FromLn(ln.re), log10FromLn(ln.im)};
  return marked;
}

// c[first] + x * (c[first + step] + x * ...)
template <class T, int kTerms>
inline Lanes<T> horner(const T (&c)[kTerms], Lanes<T> x, int first = 0, int step = 1) {
  int i = kTerms - step + first;
  Lanes<T> sum = splat(c[i]);
  while ((i -= step) >= 0) sum = sum * x + c[i];
  return sum;
}

// The series is that of atan(t) / t in t^2, up to t = 1, with an even number of terms.
template <class T, int kTerms>
inline Lanes<T> roughAngle(ComplexLanes<Lanes<T>> z, const T (&series)[kTerms]) {
  const Lanes<T> a = magnitude(z.im), b = magnitude(z.re), t = least(a, b) / greatest(a, b);
  const Lanes<T> t2 = t * t, t4 = t2 * t2;
  const Lanes<T> angle = t * (horner(series, t4, 0, 2) + t2 * horner(series, t4, 1, 2));
  const auto [turns, factor] = arc::Octant<T>(z.re, a > b);
  return turnedBy(turns * arc::kRightAngle<T> + factor * angle, z.im);
}

inline int cLnEPCore(ComplexFloats z, ComplexFloats& w) {
  constexpr float kAngle[] = {0.99977523f, -0.32550535f, 0.15457194f, -0.043525815f};
  // ln(1 + t) / t for 1 + t from sqrt(1/2) to sqrt 2, and for |t| up to kNear.
  constexpr float kLn[] = {0.99996203f, -0.49936652f, 0.33654147f, -0.27259192f, 0.17787075f};
  constexpr float kLnNear[] = {1.0001503f, -0.5001504f};
  constexpr double kNear = 0.03;
  constexpr float kRootOfHalf = 0x1.6a09fp-1f;
  const int marked = setAsideOutside(z, kLnLeastPart<float>, kLnPartLimit<float>);

  // x^2 + y^2 in double; and the same less 1 where that is small, else 1.
  const auto squares = [](ComplexDoubles half) -> Pairs {
    const Doubles a = half.re * half.re, b = half.im * half.im;
    return {a + b, least((greatest(a, b) - 1.0) + least(a, b), splat(1.0))};
  };
  const Pairs lower = squares(lowerHalf(z)), upper = squares(upperHalf(z));
  const Floats d = narrow(lower.second, upper.second);

  // The upper words of the doubles give x^2 + y^2 = 2^k (1 + t), to 20 bits.
  const Ints moved =
      shuffled((Ints)lower.first, (Ints)upper.first, [](int lane) { return 2 * lane + 1; }) -
      static_cast<int>(bits(double{kRootOfHalf}) >> 32);
  const Floats k = __builtin_convertvector(moved >> 20, Floats);
  const Floats t = fromBits(((moved & 0xFFFFF) << 3) + int{bits(kRootOfHalf)}) - 1;

  const Floats ln = select(magnitude(d) <= float{kNear}, d * horner(kLnNear, d),
                           k * 0.6931472f + t * horner(kLn, t));
  w = {0.5f * ln, roughAngle(z, kAngle)};
  return marked;
}

inline int zLnEPCore(ComplexDoubles z, ComplexDoubles& w) {
  constexpr double kAngle[] = {0.9999999975964405,   -0.3333328302138168,  0.1999824773672677,
                               -0.14261727144416822, 0.1094087900142272,   -0.08373722167114864,
                               0.05748661919552888,  -0.03073538896825735, 0.010687668252723471,
                               -0.001744677935340833};
  const int marked = setAsideOutside(z, kLnLeastPart<double>, kLnPartLimit<double>);
  const Doubles square = z.re * z.re + z.im * z.im;
  Doubles ln = rounded(lnDouble(square));
  const Longs near = nearUnitCircle(square);
  if (mask(near)) ln = select(near, rounded(lnNearOne(near, z)), ln);
  w = {0.5 * ln, roughAngle(z, kAngle)};
  return marked;
}

// The x87 unit doesn't flush: the mode reaches the scalar routine through the widening of singles
// alone.
template <auto kFast, AnyComplex C>
void lnKernel(std::int32_t n, const C* a, C* r) {
  elementaryBlocks<kFast, byScalar<ComplexLog, C>>(Denormals::fromMode, n, a, r);
}

template <AnyComplex C>
void log10Kernel(std::int32_t n, const C* a, C* r) {
  elementaryBlocks<log10Fast<PartOf<C>>, byScalar<ComplexLog10, C>>(Denormals::kept, n, a, r);
}

constexpr auto cLnKernel = lnKernel<lnFast<float>, Complex<float>>;
constexpr auto zLnKernel = lnKernel<lnFast<double>, Complex<double>>;
constexpr auto cLnEPKernel = lnKernel<cLnEPCore, Complex<float>>;
constexpr auto zLnEPKernel = lnKernel<zLnEPCore, Complex<double>>;

// ---- The argument ----

template <class T>
inline int argFast(ComplexLanes<Lanes<T>> z, Lanes<T>& r) {
  const int marked = arc::setAsideExtremes<T>(z.im, z.re);
  return marked | arc::atan2Fast<T>(z.im, z.re, arc::pointNear(z.im, z.re), r);
}
inline int argLowAccuracy(ComplexFloats z, Floats& r) {
  return arc::atan2LowAccuracy(z.im, z.re, r);
}

float ArgElementS(Complex<float> z) { return arc::atan2Careful(z.im, z.re).value; }
double ArgElementD(Complex<double> z) { return arc::atan2Careful(z.im, z.re).value; }

void cArgKernel(std::int32_t n, const Complex<float>* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  complexBlocks<argLowAccuracy, ArgElementS>(n, a, r);
}
void cArgHAKernel(std::int32_t n, const Complex<float>* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  complexBlocks<argFast<float>, ArgElementS>(n, a, r);
}
void zArgKernel(std::int32_t n, const Complex<double>* a, double* r) {
  const MxcsrScope control(Denormals::fromMode);
  complexBlocks<argFast<double>, ArgElementD>(n, a, r);
}

}  // namespace

RUD_UNARY_ALL(c, Ln, cLnKernel, 72.69f, cLnKernel, 72.69f, cLnEPKernel, 59.53f);
RUD_UNARY_ALL(z, Ln, zLnKernel, 229.05f, zLnKernel, 229.05f, zLnEPKernel, 109.85f);
RUD_UNARY(c, Log10, log10Kernel, 753.29f);
RUD_UNARY(z, Log10, log10Kernel, 728.5f);
RUD_COMPLEX_TO_REAL_HA(c, Arg, cArgKernel, 30.84f, cArgHAKernel, 92.06f);
RUD_COMPLEX_TO_REAL(z, Arg, zArgKernel, 123.11f);

}  // namespace rud::precision
