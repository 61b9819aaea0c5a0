// The inverse circular and hyperbolic functions of complex numbers.
//
// One part of a result is a logarithm and the other an angle. Their arguments are put together so
// that nothing cancels, also near the cuts and the branch points: for sine and cosine after Hull,
// Fairgrieve and Tang, "Implementing the complex arcsine and arccosine functions using exception
// handling" (1997), whose formulas for the hard regions serve everywhere.
//
// Worst error measured in a part: single 0.5000 ulp; double 0.5010 ulp, from the scalar routines.

#include "vecmath/complex/angle.h"
#include "vecmath/complex/scalar/routines.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/log.h"

namespace rud::precision {
namespace {

// With parts between these limits no power in a series leaves the range.
constexpr double kLeastPart = 0x1p-80, kPartLimit = 0x1p80;

// ---- The logarithm ----

// ln(1 + x) for x > 0.
inline Doubles lnOfOnePlus(Doubles x) { return rounded(log1pDouble(x)); }
inline Sum lnOfOnePlus(Sum parts) {
  const Sum x = exactSum(parts.high, parts.low);
  // Two parts of 1 + x would not hold enough of a tiny x.
  const Sum series = {x.high, x.low - 0.5 * x.high * x.high};
  return select(x.high < 0x1p-36, series, lnDouble(Sum{splat(1.0), Doubles{}} + x));
}

// ---- Sine and cosine ----

template <class N>
inline N sumOf(double a, Doubles b) {
  if constexpr (kTwoParts<N>) {
    return asNumber<N>(splat(a)) + asNumber<N>(b);
  } else {
    return a + b;
  }
}

// p + iq = cos(u - iv) lies on the ellipse with the foci -1 and 1 and the half axis A = cosh v.
// There p = A cos u, and height = A sin u.
template <class N>
struct Elliptic {
  N v, height;
};

// For p, q > 0. A is the mean of the distances R and S to the foci; A - 1 and A - p are put
// together from R - (p + 1) and S -+ |p - 1|.
template <class N>
inline Elliptic<N> elliptic(Doubles p, Doubles q) {
  const N q2 = asNumber<N>(q) * asNumber<N>(q);
  const N toFar = sumOf<N>(1, p), toNear = turnedBy(sumOf<N>(-1, p), p - 1.0);
  const N farExcess = q2 / (squareRoot(toFar * toFar + q2) + toFar);
  const N nearSum = squareRoot(toNear * toNear + q2) + toNear;
  const N lesser = scaledBy(0.5, farExcess + q2 / nearSum);
  const N greater = scaledBy(0.5, farExcess + nearSum);
  const N overOne = select(p < 1.0, lesser, greater), overP = select(p < 1.0, greater, lesser);
  return {lnOfOnePlus(overOne + squareRoot(overOne * (overOne + asNumber<N>(splat(2.0))))),
          squareRoot(overP * (overP + asNumber<N>(p + p)))};
}

struct Inverse {
  static int unserved(ComplexDoubles z) {
    return outside(magnitude(z.re), kLeastPart, kPartLimit) |
           outside(magnitude(z.im), kLeastPart, kPartLimit);
  }
};

struct Acosh : Inverse {
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const auto [v, height] = elliptic<N>(magnitude(z.re), magnitude(z.im));
    return {v, turnedBy(angleOf(asNumber<N>(z.re), height), z.im)};
  }
};

// acos z = -i acosh z above the real axis, and i acosh z below it.
struct Acos : Inverse {
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const ComplexLanes<N> w = Acosh::formula<N>({z.re, magnitude(z.im)});
    return {w.im, turnedBy(w.re, -z.im)};
  }
};

struct Asin : Inverse {
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const auto [v, height] = elliptic<N>(magnitude(z.re), magnitude(z.im));
    return {turnedBy(angleOf(height, asNumber<N>(magnitude(z.re))), z.re), turnedBy(v, z.im)};
  }
};

// ---- Tangent ----

// The real part is ln(|1 + z|^2 / |1 - z|^2) / 4, and the two squares differ by 4x. The imaginary
// part is half the angle of (1 + z)(1 - conj z): where its real part cancels, 2y outweighs that.
struct Atanh : Inverse {
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const Doubles p = magnitude(z.re), q = magnitude(z.im);
    const N q2 = asNumber<N>(q) * asNumber<N>(q), toOne = sumOf<N>(1, -p);
    const N ln = lnOfOnePlus(asNumber<N>(4.0 * p) / (toOne * toOne + q2));
    const N angle = angleOf(toOne * sumOf<N>(1, p) - q2, asNumber<N>(q + q));
    return {turnedBy(scaledBy(0.25, ln), z.re), turnedBy(scaledBy(0.5, angle), z.im)};
  }
};

}  // namespace

RUD_UNARY(c, Acos, (silentKernel<Acos, ComplexAcos>), 1537.56f);
RUD_UNARY(z, Acos, (silentKernel<Acos, ComplexAcos>), 1516.71f);
RUD_UNARY(c, Asin, (silentKernel<Asin, ComplexAsin>), 1678.75f);
RUD_UNARY(z, Asin, (silentKernel<Asin, ComplexAsin>), 1664.3f);
RUD_UNARY(c, Atan, (silentKernel<Turned<Atanh>, ComplexAtan>), 884.99f);
RUD_UNARY(z, Atan, (silentKernel<Turned<Atanh>, ComplexAtan>), 863.47f);
RUD_UNARY(c, Acosh, (silentKernel<Acosh, ComplexAcosh>), 1511.02f);
RUD_UNARY(z, Acosh, (silentKernel<Acosh, ComplexAcosh>), 1497.14f);
RUD_UNARY(c, Asinh, (silentKernel<Turned<Asin>, ComplexAsinh>), 1552.36f);
RUD_UNARY(z, Asinh, (silentKernel<Turned<Asin>, ComplexAsinh>), 1526.5f);
RUD_UNARY(c, Atanh, (silentKernel<Atanh, ComplexAtanh>), 777.38f);
RUD_UNARY(z, Atanh, (silentKernel<Atanh, ComplexAtanh>), 764.85f);

}  // namespace rud::precision
