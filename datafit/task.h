// For all of datafit/: the task, and how a computation reads it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "include/rud/datafit.h"

// Everything but the two pointer arrays belongs to the caller.
struct DFTask {
  std::uint32_t intFlags;
  std::uint8_t tagByte;     // 4
  std::uint32_t precision;  // 1 double, 0 single
  std::uint32_t dimension;  // 1; 0 while a task is incomplete for want of memory
  std::int64_t pointCount;
  const void* partition;
  std::int64_t partitionHint;
  std::int64_t functionCount;
  void** valuePtrs;  // one for each function, or one for all interleaved values
  std::int64_t valueHint;
  std::int64_t splineOrder;
  std::int64_t splineType;
  std::int64_t innerCondType;
  const void* innerCond;
  std::int64_t boundaryCondType;
  const void* boundaryCond;
  void** coeffPtrs;  // one for each function
  std::int64_t coeffHint;
  std::uint32_t auxFlag;
  // An index of the partition. No search needs one: these stay 0.
  std::int64_t bucketCount;
  void* buckets;
  double bucketScale;
  // Counts and hints may change after the pointer arrays were built.
  std::int64_t valueLength;
  std::int64_t coeffLength;
};

namespace rud {

// A task with values but without a count has one function.
inline std::int32_t functionsOf(const DFTask& task) {
  return static_cast<std::int32_t>(std::max<std::int64_t>(task.functionCount, 1));
}

// Of results, the hints other than these two mean interleaved ones.
inline bool isInRows(std::int64_t hint) {
  return hint == DfStorageRows || hint == DfStorageSeparate;
}
inline bool isStorageHint(std::int64_t hint) {
  return isInRows(hint) || hint == DfStorageDefault || hint == DfStorageInterleaved;
}

// Every computation needs a task whose points and functions have 32-bit indices.
std::int32_t checkTask(const DFTask* task, std::int64_t leastPoints = 2);
// Whether there are values to read, and coefficients to read or fill, for every function. Rows of
// coefficients were spaced by the order and type of that moment, and may be too close for rowBytes.
std::int32_t checkValues(const DFTask& task);
std::int32_t checkCoefficients(const DFTask& task, std::uint64_t rowBytes = 0);

// Both, for a construction that writes so many pieces of this order.
template <class T>
std::int32_t checkArrays(const DFTask& task, std::uint64_t order, std::uint64_t pieces) {
  if (const std::int32_t status = checkValues(task)) return status;
  return checkCoefficients(task, sizeof(T) * order * pieces);
}

// The values of a function at the points.
template <class T>
struct Row {
  const T* data;
  std::ptrdiff_t stride;

  T operator[](std::ptrdiff_t i) const { return data[i * stride]; }
};

template <class T>
Row<T> valuesOf(const DFTask& task, std::ptrdiff_t function) {
  if (task.valueHint == DfStorageInterleaved) {
    return {static_cast<const T*>(task.valuePtrs[0]) + function, functionsOf(task)};
  }
  return {static_cast<const T*>(task.valuePtrs[function]), 1};
}

template <class T>
T* coefficientsOf(const DFTask& task, std::ptrdiff_t function) {
  return static_cast<T*>(task.coeffPtrs[function]);
}

// How far a number may be from a computed point of a uniform partition and still stand for it.
template <class T>
constexpr T kPointTolerance = sizeof(T) == sizeof(double) ? 0x1p-40 : 0x1p-12;

// The points, given one by one or by the two ends.
template <class T>
struct Partition {
  explicit Partition(const DFTask& task)
      : x(static_cast<const T*>(task.partition)),
        n(static_cast<std::int32_t>(task.pointCount)),
        uniform(task.partitionHint == DfPartitionUniform),
        equalStep(uniform ? (x[1] - x[0]) / static_cast<T>(n - 1) : 0),
        equalInverse(uniform ? 1 / equalStep : 0) {}

  // The same with its equal step rounded in another way.
  Partition withEqualStep(T step) const {
    Partition other = *this;
    other.equalStep = step;
    other.equalInverse = 1 / step;
    return other;
  }

  T last() const { return uniform ? x[1] : x[n - 1]; }
  T point(std::ptrdiff_t i) const { return uniform ? static_cast<T>(i) * equalStep + x[0] : x[i]; }
  // The interval from point i to the next: its length, the inverse of that, and the slope of a
  // function that rises by dy.
  T step(std::ptrdiff_t i) const { return uniform ? equalStep : x[i + 1] - x[i]; }
  T inverse(std::ptrdiff_t i) const { return uniform ? equalInverse : 1 / step(i); }
  T slope(std::ptrdiff_t i, T dy) const {
    // Splines are defined to the last bit, and here the two precisions differ.
    constexpr bool kDivides = sizeof(T) == sizeof(float);
    return kDivides && !uniform ? dy / step(i) : dy * inverse(i);
  }

  const T* x;
  std::int32_t n;
  bool uniform;
  T equalStep, equalInverse;  // of a uniform partition
};

// The knots of a Subbotin spline: number c lies between points c - 1 and c, 0 < c < n.
template <class T>
struct Knots {
  explicit Knots(const DFTask& task) : Knots(task, Partition<T>(task)) {}
  Knots(const DFTask& task, const Partition<T>& x)
      : points(x), given(static_cast<const T*>(task.innerCond)), step(0) {
    constexpr std::int64_t kEqualSteps = DfInnerCondVariantBit | DfInnerCondKnotsBit;
    equalSteps = given && (task.innerCondType & kEqualSteps) == kEqualSteps;
    if (equalSteps && points.n > 2) step = (given[1] - given[0]) / static_cast<T>(points.n - 2);
  }

  T operator[](std::ptrdiff_t c) const {
    if (equalSteps) return static_cast<T>(c - 1) * step + given[0];
    if (given) return given[c];
    if (points.uniform) return (static_cast<T>(c) - T(0.5)) * points.equalStep + points.x[0];
    return T(0.5) * (points.x[c - 1] + points.x[c]);
  }

  Partition<T> points;
  const T* given;
  T step;
  bool equalSteps;
};

}  // namespace rud
