// For all of datafit/: the kinds of splines, and what one of their pieces gives.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "datafit/task.h"

namespace rud {

enum DfKind : std::int32_t {
  DfKindLinear = 0,
  DfKindQuadratic = 1,
  DfKindCubic = 2,
  DfKindSubbotin = 3,
  DfKindGeneral = 4,  // of any other order, or all left to callbacks
  DfKindStepLeft = 5,
  DfKindStepRight = 6,
  DfKindLookup = 7
};

constexpr bool isStep(std::int32_t kind) {
  return kind == DfKindStepLeft || kind == DfKindStepRight;
}

// These kinds have no coefficients.
constexpr bool readsValues(std::int32_t kind) { return isStep(kind) || kind == DfKindLookup; }

// Whether every function has what its kind of spline reads.
inline std::int32_t checkRows(const DFTask& task, std::int32_t kind) {
  return readsValues(kind) ? checkValues(task) : checkCoefficients(task);
}

// Calls f with n as a constant, if it is one of these.
template <auto... kChoices, class F>
bool withOneOf(std::ptrdiff_t n, F f) {
  return ((n == kChoices && (f(std::integral_constant<decltype(kChoices), kChoices>()), true)) ||
          ...);
}

// Calls f with n, as a constant when it is one of these numbers, so that loops over it unroll.
template <std::ptrdiff_t... kNumbers, class F>
void withConstant(std::ptrdiff_t n, F f) {
  if (!withOneOf<kNumbers...>(n, f)) f(n);
}

// The kind of the task's spline, or a negative status.
inline std::int32_t splineKind(const DFTask& task, bool callbacksServeAll) {
  const std::int64_t order = task.splineOrder, type = task.splineType;
  if (order == DfOrderNonPolynomial) {
    if (type == DfTypeStepLeftContinuous) return DfKindStepLeft;
    if (type == DfTypeStepRightContinuous) return DfKindStepRight;
    if (type == DfTypeLookup) return DfKindLookup;
    if (callbacksServeAll) return DfKindGeneral;
  }
  if (order == DfOrderLinear) return DfKindLinear;
  if (order == DfOrderQuadratic && type == DfTypeDefault) return DfKindQuadratic;
  if (order == DfOrderQuadratic && type == DfTypeSubbotin) return DfKindSubbotin;
  if (order == DfOrderCubic && type <= 5 && type != DfTypeSubbotin) return DfKindCubic;
  return order > DfOrderCubic ? std::int32_t{DfKindGeneral} : std::int32_t{DfStatusBadSplineType};
}

// The piece of a spline that serves a cell. The end pieces go on beyond the ends; cells that come
// from a caller may be any.
inline std::int32_t pieceOf(std::int32_t cell, std::int32_t nx) {
  return std::clamp(cell, 1, nx - 1) - 1;
}

// A Subbotin spline changes its piece at knot(c) within cell c.
template <class T, class Knot>
inline std::int32_t subbotinPiece(std::int32_t cell, std::int32_t nx, T site, Knot knot) {
  const std::int32_t piece = pieceOf(cell, nx);
  return piece + (knot(piece + 1) <= site);
}

// The derivative of order r of c[0] + c[1] d + ... + c[k - 1] d^(k - 1). Constants k and r make it
// fast.
template <class T, class K, class R>
inline T derivative(const T* c, K k, R r, T d) {
  const auto coefficient = [=](std::ptrdiff_t power) {
    T value = c[power];
    for (std::ptrdiff_t i = 0; i < r; ++i) value *= static_cast<T>(power - i);
    return value;
  };
  if (r >= k) return 0;
  T value = coefficient(k - 1);
  for (std::ptrdiff_t power = k - 2; power >= r; --power) {
    value = value * d + coefficient(power);
  }
  return value;
}

}  // namespace rud
