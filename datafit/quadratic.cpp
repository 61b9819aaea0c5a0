// Quadratic splines with a continuous slope.
//
// The default spline has a parabola on each cell. Its value in the middle of the first cell is
// given, and that in the middle of each further cell follows from the one before.
//
// Subbotin's has a parabola around each point, and they join at knots between the points. The
// slopes at the points solve a tridiagonal system, whose matrix is the same for all functions
// (S. B. Stechkin and Yu. N. Subbotin, Splines in Computational Mathematics, 1976).
//
// But for the solver's own, the order of all operations is part of the results.

#include <cmath>

#include "core/tridiagonal.h"
#include "datafit/ends.h"

namespace rud {
namespace {

// ---- The default spline ----

// The value in the middle of cell k + 1 that gives it the slope with which cell k ends.
template <class T>
T nextMiddle(const Partition<T>& x, const Row<T>& y, std::ptrdiff_t k, T middle) {
  if (x.uniform) return (T(1.5) * y[k + 1] + T(0.25) * (y[k] + y[k + 2])) - middle;
  const T h = x.step(k), next = x.step(k + 1), thrice = 3 * y[k + 1];
  return (T(0.25) * next) * ((y[k] + thrice) / h + (thrice + y[k + 2]) / next) - next / h * middle;
}

template <class T>
std::int32_t quadDefault(const DFTask& task) {
  if (boundaryCode(task) != DfBoundaryQuadEndValue) return DfStatusBadBoundaryCondType;
  if (!task.boundaryCond) return DfStatusNullBoundaryCond;
  if (const auto status = checkArrays<T>(task, DfOrderQuadratic, task.pointCount - 1)) {
    return status;
  }
  const Partition<T> x(task);
  const T given = *static_cast<const T*>(task.boundaryCond), equalHalf = T(0.5) * x.equalStep;
  const T perHalf = x.uniform ? 1 / equalHalf : 0;
  const T perSquare = x.uniform ? T(0.5) / (equalHalf * equalHalf) : 0;
  for (std::int32_t function = 0; function < functionsOf(task); ++function) {
    const Row<T> y = valuesOf<T>(task, function);
    T* c = coefficientsOf<T>(task, function);
    T middle = given;
    for (std::ptrdiff_t k = 0; k < x.n - 1; ++k, c += 3) {
      if (k > 0) middle = nextMiddle(x, y, k - 1, middle);
      const T value = y[k], half = T(0.5) * x.step(k), square = half * half;
      const T bend = (value - 2 * middle) + y[k + 1];
      const T curvature = x.uniform ? bend * perSquare : bend * T(0.5) / square;
      const T rise = (middle - value) - square * curvature;
      c[0] = value;
      c[1] = x.uniform ? rise * perHalf : rise / half;
      c[2] = curvature;
    }
  }
  return DfStatusOk;
}

// ---- Subbotin's spline ----

// Its equal step is a product with the inverse of the count, not a quotient.
template <class T>
Partition<T> subbotinPoints(const DFTask& task) {
  const Partition<T> x(task);
  return x.uniform ? x.withEqualStep((x.x[1] - x.x[0]) * (1 / static_cast<T>(x.n - 1))) : x;
}

template <class T>
bool endKnotsFit(const Knots<T>& knots) {
  const Partition<T>& x = knots.points;
  const T* given = knots.given;
  if (knots.equalSteps) return !(given[0] <= x.x[0] || given[1] >= x.point(x.n - 1));
  const T first = given[0], last = given[x.n];
  if (!x.uniform) return first - x.x[0] == 0 && last - x.last() == 0;
  // Rounding may take the last computed point further from the right end than the tolerance.
  const auto far = [](T distance) { return std::abs(distance) > kPointTolerance<T>; };
  const T length = static_cast<T>(x.n - 1) * x.equalStep;
  return !far(first - x.x[0]) && !(far((last - length) - x.x[0]) && far(last - x.last()));
}

// The midpoint of two neighbouring numbers rounds onto one of them, so midpoints are tested too,
// where the points ascend. An inner knot that is a NaN passes, and shows in the coefficients.
template <class T>
bool knotsFit(const Knots<T>& knots) {
  const Partition<T>& x = knots.points;
  for (std::ptrdiff_t i = 1; i < x.n; ++i) {
    const bool misplaced = x.point(i - 1) >= knots[i] || knots[i] >= x.point(i);
    if (misplaced && (knots.given || x.step(i - 1) > 0)) return false;
  }
  return !knots.given || endKnotsFit(knots);
}

// What the equation of a point takes from the partition and the knots.
template <class T>
struct Around {
  T below, above;   // the distances to its two knots
  T before, after;  // the weights of the function's rise over its two cells
};

template <class T>
[[gnu::flatten]] void measure(const Knots<T> knots, Around<T>* points) {
  const Partition<T>& x = knots.points;
  for (std::ptrdiff_t i = 1; i < x.n; ++i) {
    const T knot = knots[i];
    points[i - 1].above = knot - x.point(i - 1);
    points[i].below = x.point(i) - knot;
  }
  for (std::ptrdiff_t i = 1; i < x.n - 1; ++i) {
    const T span = x.uniform ? x.equalStep + x.equalStep : x.x[i + 1] - x.x[i - 1];
    points[i].before = x.step(i) / span / points[i].below;
    points[i].after = x.step(i - 1) / span / points[i].above;
  }
}

// The equations of the end points are those for a given second derivative.
template <class T>
TridiagonalRow<T> rowOf(const Partition<T>& x, const Around<T>* points, std::ptrdiff_t i) {
  if (i == 0) {
    const T share = points[1].below / x.step(0);
    return {0, 2 - share, share};
  }
  if (i == x.n - 1) {
    const T share = points[i].below / x.step(i - 1);
    return {1 - share, 1 + share, 0};
  }
  const T lower = points[i - 1].above * points[i].before;
  const T upper = points[i + 1].below * points[i].after;
  return {lower, (lower + 2) + upper, upper};
}

template <class T>
T sideOf(const Partition<T>& x, const Around<T>* points, const Row<T>& y, const T* given,
         std::ptrdiff_t i) {
  const Around<T>& point = points[i];
  if (i == 0) return (y[1] - y[0]) * 2 / x.step(0) - given[0] * point.above;
  const T rise = y[i] - y[i - 1];
  if (i == x.n - 1) return rise * 2 / x.step(i - 1) + given[1] * point.below;
  return (rise * point.before + (y[i + 1] - y[i]) * point.after) * 2;
}

// Only the slopes of the points first to last are unknown: a given one goes to the right side of
// its neighbour's equation.
template <class T>
[[gnu::flatten]] std::int32_t fillRows(const DFTask& task, const DfBoundaryCase& ends) {
  const Partition<T> x = subbotinPoints<T>(task);
  const bool leftKnown = ends.left == End::firstDerivative;
  const bool rightKnown = ends.right == End::firstDerivative;
  const std::ptrdiff_t first = leftKnown, last = x.n - 1 - rightKnown;
  Tridiagonal<T> system(last + 1 - first);
  const auto scratch = Block<Around<T>>::take(x.n);
  if (!system || !scratch) return DfStatusNoMemory;
  const Knots<T> knots(task, x);
  if (!knotsFit(knots)) return DfStatusNullInnerCond;
  Around<T>* const points = scratch.get();
  measure(knots, points);
  if (!system.factor([&](std::ptrdiff_t k) { return rowOf(x, points, first + k); })) {
    return DfStatusSolveFailure;
  }
  const T* const given = static_cast<const T*>(task.boundaryCond);
  const T fromLeft = leftKnown ? rowOf(x, points, 1).lower * given[0] : 0;
  const T fromRight = rightKnown ? rowOf(x, points, x.n - 2).upper * given[1] : 0;

  for (std::int32_t function = 0; function < functionsOf(task); ++function) {
    const Row<T> y = valuesOf<T>(task, function);
    T* const c = coefficientsOf<T>(task, function);
    const auto side = [&](std::ptrdiff_t k) {
      const std::ptrdiff_t i = first + k;
      T value = sideOf(x, points, y, given, i);
      if (i == first) value -= fromLeft;
      if (i == last) value -= fromRight;
      return value;
    };
    // From right to left. The curvature is that with which a piece meets the next at their knot.
    T next = 0;
    const auto piece = [&](std::ptrdiff_t i, T m) {
      if (i < x.n - 1) {
        const T h = x.step(i), excess = (y[i + 1] - y[i]) * 2 - h * (next + m);
        c[3 * i + 2] = (next - m) / (2 * h) + excess / ((2 * h) * points[i].above);
      }
      c[3 * i] = y[i];
      c[3 * i + 1] = next = m;
    };
    if (rightKnown) piece(x.n - 1, given[1]);
    system.solve(side, [&](std::ptrdiff_t k, T m) { piece(first + k, m); });
    if (leftKnown) piece(0, given[0]);
    // The last two pieces take the curvature of the one before, and its jump at their knot.
    for (std::ptrdiff_t i = std::max(x.n - 2, 1); i < x.n; ++i) {
      const T h = x.step(i - 1), below = points[i].below;
      const T excess = (y[i] - y[i - 1]) - (T(0.5) * h) * (c[3 * i - 2] + c[3 * i + 1]);
      c[3 * i + 2] = c[3 * i - 1] + excess / (below * (below - h));
    }
  }
  return DfStatusOk;
}

template <class T>
std::int32_t subbotin(const DFTask& task) {
  if (!(task.innerCondType & DfInnerCondKnotsBit)) return DfStatusBadInnerCondType;
  const std::int32_t code = boundaryCode(task);
  if (code == DfBoundaryNotAKnot || code == DfBoundaryFreeEnd || code == DfBoundaryPeriodic) {
    return DfStatusBadBoundaryCondType;
  }
  DfBoundaryCase ends;
  if (const std::int32_t status = boundaryCase(task, false, ends)) return status;
  if (const auto status = checkArrays<T>(task, DfOrderQuadratic, task.pointCount)) return status;
  return fillRows<T>(task, ends);
}

template <class T>
std::int32_t quadraticSpline(const DFTask* task) {
  if (const std::int32_t status = checkTask(task)) return status;
  if (task->splineType == DfTypeDefault) return quadDefault<T>(*task);
  if (task->splineType == DfTypeSubbotin) return subbotin<T>(*task);
  return DfStatusBadMethod;
}

}  // namespace
}  // namespace rud

int32_t rud_df_kernel_dDFQuadraticSpline1D(const DFTask* task, int64_t, int64_t,
                                           const ThreadServices*) {
  return rud::quadraticSpline<double>(task);
}
int32_t rud_df_kernel_sDFQuadraticSpline1D(const DFTask* task, int64_t, int64_t,
                                           const ThreadServices*) {
  return rud::quadraticSpline<float>(task);
}
