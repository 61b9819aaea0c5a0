// For the complex kernels: what their careful functions, which see one element, have in common.
#pragma once

#include <cfenv>
#include <cmath>

#include "vecmath/frame/report.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/blocks.h"

namespace rud {

inline bool isFinite(AnyComplex auto... z) {
  return ((std::isfinite(z.re) && std::isfinite(z.im)) && ...);
}
inline bool hasInfinity(AnyComplex auto z) { return isInfinite(z.re) || isInfinite(z.im); }
inline bool hasNan(AnyComplex auto z) { return isNan(z.re) || isNan(z.im); }
inline bool hasZero(AnyComplex auto z) { return isZero(z.re) || isZero(z.im); }
inline bool isOrigin(AnyComplex auto z) { return isZero(z.re) && isZero(z.im); }

// Every part is finite and not 0. By the bits: a subnormal part counts under any control.
inline bool isRegular(AnyComplex auto... z) { return isFinite(z...) && !(hasZero(z) || ...); }

template <AnyComplex C>
Outcome<C> overflowIfInfinite(C result) {
  return {result, hasInfinity(result) ? VecStatusOverflow : VecStatusOk};
}

// The rule of most functions that report: an infinite part is an overflow when the arguments are
// regular.
template <AnyComplex C>
Outcome<C> overflowIfRegular(C result, AnyComplex auto... arguments) {
  return isRegular(arguments...) ? overflowIfInfinite(result) : Outcome<C>{result};
}

inline Complex<double> widened(AnyComplex auto z) { return {z.re, z.im}; }
template <class T>
Complex<T> roundedTo(auto z) {
  return {static_cast<T>(z.re), static_cast<T>(z.im)};
}

// The number as arithmetic sees it: NaNs quiet, subnormal parts 0 where the control says so.
template <AnyComplex C>
C timesOne(C z) {
  PartOf<C> one = 1;
  asm("" : "+x"(one));  // or the compiler drops the products
  return {z.re * one, z.im * one};
}

// a * b or a * conj(b) by the plain formula, for numbers and for lanes.
template <bool kConjugate = false, class C>
inline C plainProduct(C a, C b) {
  if constexpr (kConjugate) {
    return {a.re * b.re + a.im * b.im, a.im * b.re - a.re * b.im};
  } else {
    return {a.re * b.re - a.im * b.im, a.im * b.re + a.re * b.im};
  }
}

// A subnormal part of a result counts as an underflow even where it is exact.
template <AnyComplex C>
inline C withUnderflowFlag(C result) {
  const auto isSubnormal = [](PartOf<C> x) { return isBelowNormal(x) && !isZero(x); };
  if (isSubnormal(result.re) || isSubnormal(result.im)) [[unlikely]] {
    std::feraiseexcept(FE_UNDERFLOW);
  }
  return result;
}

// A routine of scalar/routines.h for elements of either precision: byScalar<ComplexPow>(a, b).
template <auto kRoutine, AnyComplex C, class... More>
C byScalar(C z, More... more) {
  const Complex<double> wide = kRoutine(widened(z), widened(more)...);
  if constexpr (std::is_same_v<C, Complex<double>>) {
    return wide;
  } else {
    return withUnderflowFlag(roundedTo<float>(wide));
  }
}

// The same for a function that reports.
template <auto kRoutine, AnyComplex C, class... More>
Outcome<C> byScalarWithOverflow(C z, More... more) {
  return overflowIfRegular(byScalar<kRoutine>(z, more...), z, more...);
}

}  // namespace rud
