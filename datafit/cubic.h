// For the constructions of cubic splines: the conditions at the ends, and the coefficients of a
// cell from the slopes at its two points.
#pragma once

#include "datafit/task.h"

namespace rud {

enum class End { notAKnot, free, firstDerivative, secondDerivative, periodic, none };

struct DfBoundaryCase {
  End left, right;
};

// What the task's boundary code asks for. A spline that is periodic without a value of its own
// still wants one given for the types 0 and 3.
inline std::int32_t boundaryCase(const DFTask& task, bool periodicReadsValue,
                                 DfBoundaryCase& ends) {
  switch (task.boundaryCondType) {
    case DfBoundaryNotAKnot:
      ends = {End::notAKnot, End::notAKnot};
      return DfStatusOk;
    case DfBoundaryFreeEnd:
      ends = {End::free, End::free};
      return DfStatusOk;
    case DfBoundaryFirstDerivLeft + DfBoundaryFirstDerivRight:
      ends = {End::firstDerivative, End::firstDerivative};
      break;
    case DfBoundaryFirstDerivLeft + DfBoundarySecondDerivRight:
      ends = {End::firstDerivative, End::secondDerivative};
      break;
    case DfBoundarySecondDerivLeft + DfBoundaryFirstDerivRight:
      ends = {End::secondDerivative, End::firstDerivative};
      break;
    case DfBoundarySecondDerivLeft + DfBoundarySecondDerivRight:
      ends = {End::secondDerivative, End::secondDerivative};
      break;
    case DfBoundaryPeriodic:
      ends = {End::periodic, End::periodic};
      if (periodicReadsValue || task.splineType == 0 || task.splineType == 3) break;
      return DfStatusOk;
    default:
      return DfStatusBadBoundaryCondType;
  }
  return task.boundaryCond ? DfStatusOk : DfStatusNullBoundaryCond;
}

// Cell i of a function with the value y at its left point, mean slope m, and slopes left and right
// at its points.
template <class T>
inline void cubicCell(const Partition<T>& x, std::ptrdiff_t i, T y, T m, T left, T right, T* c) {
  const T r = x.inverse(i), bend = (left + right) - 2 * m;
  c[0] = y;
  c[1] = left;
  c[2] = ((3 * m - 2 * left) - right) * r;
  c[3] = x.uniform ? bend * (r * r) : bend * r * r;
}

}  // namespace rud
