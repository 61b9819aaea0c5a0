// For the constructions of splines: the conditions at the two ends.
#pragma once

#include "datafit/task.h"

namespace rud {

enum class End { notAKnot, free, firstDerivative, secondDerivative, periodic, none };

struct DfBoundaryCase {
  End left, right;
};

// Constructions read the low half of the field.
inline std::int32_t boundaryCode(const DFTask& task) {
  return static_cast<std::int32_t>(task.boundaryCondType);
}

// What the task's boundary code asks for. A spline that is periodic without a value of its own
// still wants one given for the types 0 and 3.
inline std::int32_t boundaryCase(const DFTask& task, bool periodicReadsValue,
                                 DfBoundaryCase& ends) {
  switch (boundaryCode(task)) {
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

}  // namespace rud
