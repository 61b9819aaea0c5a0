// For the circular and hyperbolic functions and their inverses: one formula for both precisions.
//
// A formula is a template over its numbers: Doubles for single precision, Sums for double. Either
// way its results have bits to spare. The few Sums that lie too near the middle between two doubles
// go to the scalar routine, like the arguments that the formula doesn't serve.
//
//   struct Cosh {
//     static int unserved(ComplexDoubles z);        a mask
//     template <class N> static ComplexLanes<N> formula(ComplexDoubles z);
//   };
#pragma once

#include <cfloat>

#include "vecmath/complex/blocks.h"
#include "vecmath/lanes/sums.h"
#include "vecmath/real/arc.h"

namespace rud::precision {

template <class T>
using NumberFor = std::conditional_t<std::is_same_v<T, float>, Doubles, Sum>;

template <class N>
constexpr bool kTwoParts = std::is_same_v<N, Sum>;

// ---- Sums as numbers: each operation is good to 2^-75, given low parts below 2^-24 ----

using rud::rounded;
inline Doubles rounded(Doubles x) { return x; }

template <class N>
inline N asNumber(Sum x) {
  if constexpr (kTwoParts<N>) {
    return x;
  } else {
    return rounded(x);
  }
}
template <class N>
inline N asNumber(Doubles x) {
  if constexpr (kTwoParts<N>) {
    return {x, Doubles{}};
  } else {
    return x;
  }
}

// The same number with a high part of 26 bits, so that products of high parts are exact.
inline Sum shortened(Sum x) {
  const Doubles head = upperPart(rounded(x));
  return {head, (x.high - head) + x.low};
}

inline Sum operator*(Sum a, Sum b) {
  const Sum x = shortened(a), y = shortened(b);
  return {x.high * y.high, x.high * y.low + x.low * rounded(b)};
}
inline Sum operator/(Sum a, Sum b) { return quotient(a, shortened(b), 1.0 / rounded(b)); }

// For x > 0.
using rud::squareRoot;
inline Sum squareRoot(Sum x) {
  const Doubles root = squareRoot(rounded(x)), head = upperPart(root);
  return {head, ((x.high - head * head) + x.low) / (head + root)};
}

// The factor is a power of two.
inline Doubles scaledBy(double factor, Doubles x) { return factor * x; }
inline Sum scaledBy(double factor, Sum x) { return {factor * x.high, factor * x.low}; }

using arc::turnedBy;
inline Sum turnedBy(Sum x, Doubles sign) { return {turnedBy(x.high, sign), turnedBy(x.low, sign)}; }

// ---- The lanes that are left to the scalar routine, as masks ----

inline int neitherZeroNorWithin(Doubles x, double low, double high) {
  return outside(magnitude(x), low, high) & mask(x != 0);
}

// Singles that overflow or underflow need their flags and reports.
inline int deliver(Doubles x, Doubles& result) {
  result = x;
  return neitherZeroNorWithin(x, FLT_MIN, FLT_MAX);
}

// A bound on the relative error of a formula over Sums. The worst measured is 2^-60.2, in tanh.
constexpr double kDoubt = 0x1p-60;

inline int deliver(Sum x, Doubles& result) {
  const Doubles doubt = kDoubt * x.high;
  const Doubles outer = x.high + (x.low + doubt), inner = x.high + (x.low - doubt);
  result = copySign(outer, x.high);  // keeps -0
  return mask(outer != inner);
}

// ---- Kernels ----

// -i f(iz) for an odd f that is real on the real axis: the parts change places before and after.
template <class F>
struct Turned {
  static int unserved(ComplexDoubles z) { return F::unserved({z.im, z.re}); }
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const ComplexLanes<N> w = F::template formula<N>({z.im, z.re});
    return {w.im, w.re};
  }
};

template <class F, class N>
inline int byFormula(ComplexDoubles z, ComplexDoubles& w) {
  const int unserved = setAside(z.re, z.im, F::unserved(z));
  const ComplexLanes<N> value = F::template formula<N>(z);
  return unserved | deliver(value.re, w.re) | deliver(value.im, w.im);
}

template <class F, auto kCareful, AnyComplex C>
inline void runFormula(std::int32_t n, const C* a, C* r, const char* name = nullptr) {
  const X87Scope extended(Precision::extended);
  const MxcsrScope control(Denormals::kept);
  complexBlocks<byFormula<F, NumberFor<PartOf<C>>>, kCareful>(n, a, r, name);
}

// The kernel of a function that reports nothing.
template <class F, auto kRoutine, AnyComplex C>
void silentKernel(std::int32_t n, const C* a, C* r) {
  runFormula<F, byScalar<kRoutine, C>>(n, a, r);
}

}  // namespace rud::precision
