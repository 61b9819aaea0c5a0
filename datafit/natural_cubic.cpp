// Cubic splines with a continuous second derivative. The unknowns are the slopes m at the points.
// With the steps h and the mean slopes d of the cells, an inner point i gives the equation
//
//   h[i] m[i-1] + 2 (h[i-1] + h[i]) m[i] + h[i-1] m[i+1] = 3 (h[i-1] d[i] + h[i] d[i-1])
//
// and each end one more (C. de Boor, A Practical Guide to Splines, chapter IV). The matrix is the
// same for all functions. Two and three points have closed forms.
//
// But for the solver's own, the order of all operations is part of the results.

#include <array>

#include "core/tridiagonal.h"
#include "datafit/cubic.h"
#include "datafit/ends.h"

namespace rud {
namespace {

template <class T>
struct Equations {
  Equations(const DFTask& task, const DfBoundaryCase& conditions) : x(task), ends(conditions) {
    if (ends.left == End::free) {
      ends = {End::secondDerivative, End::secondDerivative};
    } else if (ends.left != End::notAKnot && ends.left != End::periodic) {
      left = static_cast<const T*>(task.boundaryCond)[0];
      right = static_cast<const T*>(task.boundaryCond)[1];
    }
  }

  // The length of cell i, and of the two cells at point i. Equal steps cancel from the equations.
  T weight(std::ptrdiff_t i) const { return x.uniform ? 1 : x.step(i); }
  T span(std::ptrdiff_t i) const { return x.uniform ? 2 : x.x[i + 1] - x.x[i - 1]; }

  TridiagonalRow<T> innerRow(std::ptrdiff_t i) const {
    return {weight(i), span(i) * 2, weight(i - 1)};
  }
  // For a point between two cells, which need not be neighbours: y holds its neighbours' values.
  T innerSide(const Row<T>& y, const T* d, std::ptrdiff_t before, std::ptrdiff_t after) const {
    if (x.uniform) return (y[after + 1] - y[before]) * (3 * x.equalInverse);
    return (x.step(before) * d[after] + x.step(after) * d[before]) * 3;
  }

  // The slope of the next point has its factor on both sides, for either end. Not-a-knot ties three
  // slopes; the equation of the next point has taken the third out.
  TridiagonalRow<T> endRow(bool isLeft) const {
    const End end = isLeft ? ends.left : ends.right;
    if (end == End::firstDerivative) return {0, 1, 0};
    if (end == End::secondDerivative) return {1, 2, 1};
    const T both = span(isLeft ? 1 : x.n - 2);
    return {both, weight(isLeft ? 1 : x.n - 3), both};
  }
  T endSide(const T* d, bool isLeft) const {
    const End end = isLeft ? ends.left : ends.right;
    const std::ptrdiff_t cell = isLeft ? 0 : x.n - 2, next = isLeft ? 1 : x.n - 3;
    if (end == End::firstDerivative) return isLeft ? left : right;
    if (end == End::secondDerivative) {
      return d[cell] * 3 + (T(0.5) * x.step(cell)) * (isLeft ? -left : right);
    }
    const T h = weight(cell), both = span(std::max(cell, next));
    return (d[next] * (h * h) + (d[cell] * weight(next)) * (h + 2 * both)) / both;
  }

  Partition<T> x;
  DfBoundaryCase ends;  // a free end is a second derivative of 0
  T left = 0, right = 0;
};

// ---- Closed forms ----

template <class T>
constexpr T kSixth = T(1) / 6;

template <class T>
std::array<T, 4> twoSlopes(const Equations<T>& e, T d) {
  if (e.ends.left == End::periodic) return {0, 0};
  const T h = e.x.step(0), left = e.left, right = e.right;
  const bool leftKnown = e.ends.left == End::firstDerivative;
  const bool rightKnown = e.ends.right == End::firstDerivative;
  if (leftKnown && rightKnown) return {left, right};
  if (rightKnown) return {(T(1.5) * d - right / 2) - h / 4 * left, right};
  if (leftKnown) {
    const T bend = right / 4 * h;
    return {left, e.x.uniform ? (T(1.5) * d + bend) - left / 2 : (T(1.5) * d - left / 2) + bend};
  }
  const auto bend = [&](T near, T far) {
    return e.x.uniform ? (2 * near + far) * (kSixth<T> * h) : (2 * near + far) * kSixth<T> * h;
  };
  return {d - bend(left, right), d + bend(right, left)};
}

template <class T>
std::array<T, 4> threeSlopes(const Equations<T>& e, T d0, T d1) {
  const bool uniform = e.x.uniform;
  const T h0 = e.x.step(0), h1 = e.x.step(1), left = e.left, right = e.right;
  const T w0 = e.weight(0), w1 = e.weight(1), span = e.span(1), weighted = d0 * w1 + d1 * w0;
  if (e.ends.left == End::periodic) {
    const T m = weighted / (w1 + w0);
    return {m, m, m};
  }
  if (e.ends.left == End::notAKnot) {
    // Both conditions concern the same point, which leaves one freedom: take the parabola.
    const T m = weighted / span;
    return {2 * d0 - m, m, 2 * d1 - m};
  }
  const bool leftKnown = e.ends.left == End::firstDerivative;
  const bool rightKnown = e.ends.right == End::firstDerivative;
  if (leftKnown && rightKnown) {
    return {left, (T(1.5) * weighted - (w1 * left + w0 * right) / 2) / span, right};
  }
  if (leftKnown) {
    const T t = 6 * w1, divisor = 4 * w1 + 3 * w0;
    const T middle = ((3 * d1 - h1 / 2 * right) * w0 - (2 * w1) * left) + t * d0;
    const T end = uniform ? 3 * (3 * d1 - d0) + (h1 * (2 * right) + left)
                          : ((span * right + left) - 3 * d0) * h1 + (t * d1 + h0 * (3 * d1));
    return {left, middle / divisor, end / divisor};
  }
  if (rightKnown) {
    const T t = 3 * w1, divisor = t + 4 * w0;
    const T end = uniform ? 3 * (d1 - 3 * d0) + ((2 * h0) * left - right)
                          : h0 * (((span * left - right) + 3 * d1) - 6 * d0) - t * d0;
    const T middle = w0 * ((6 * d1 - 2 * right) + h1 / 2 * left) + t * d0;
    return {-end / divisor, middle / divisor, right};
  }
  const T m = (((kSixth<T> * h1) * (left - right) + d1) * w0 + d0 * w1) / span;
  const T bend = h0 * (left / 4);
  return {uniform ? (d0 * T(1.5) - bend) - m / 2 : (d0 * T(1.5) - m / 2) - bend, m,
          (d1 * T(1.5) + h1 / 4 * right) - m / 2};
}

// Not-a-knot makes one cubic of four points. Where the middle two are close, its equations lose
// the square of the ratio of the steps in accuracy; divided differences don't.
template <class T>
bool isPinchedCubic(const Equations<T>& e) {
  if (e.x.n != 4 || e.ends.left != End::notAKnot) return false;
  return e.x.step(1) > 0 && e.x.step(1) < std::min(e.x.step(0), e.x.step(2)) / 4;
}

template <class T>
std::array<T, 4> fourSlopes(const Equations<T>& e, T d0, T d1, T d2) {
  const T h0 = e.x.step(0), h1 = e.x.step(1), h2 = e.x.step(2);
  const T left = (d1 - d0) / e.span(1), right = (d2 - d1) / e.span(2);
  const T third = (right - left) / (e.span(1) + h2);
  return {d0 - h0 * (left - third * e.span(1)), d1 - h1 * (left + third * h0),
          d1 + h1 * (right - third * h2), d2 + h2 * (right + third * e.span(2))};
}

template <class T>
void fewPoints(const DFTask& task, const Equations<T>& e) {
  const Partition<T>& x = e.x;
  for (std::int32_t function = 0; function < functionsOf(task); ++function) {
    const Row<T> y = valuesOf<T>(task, function);
    T d[3] = {};
    for (std::ptrdiff_t i = 0; i < x.n - 1; ++i) d[i] = x.slope(i, y[i + 1] - y[i]);
    const std::array<T, 4> m = x.n == 2   ? twoSlopes(e, d[0])
                               : x.n == 3 ? threeSlopes(e, d[0], d[1])
                                          : fourSlopes(e, d[0], d[1], d[2]);
    for (std::ptrdiff_t i = 0; i < x.n - 1; ++i) {
      cubicCell(x, i, y[i], d[i], m[i], m[i + 1], coefficientsOf<T>(task, function) + 4 * i);
    }
  }
}

// ---- The system ----

// The equations come by value: the compiler then knows that no coefficient overwrites them.
template <class T>
[[gnu::flatten]] std::int32_t withEnds(const DFTask& task, const Equations<T> e) {
  const Partition<T>& x = e.x;
  const std::ptrdiff_t last = x.n - 1;
  Tridiagonal<T> system(x.n);
  const auto meanSlopes = Block<T>::take(last);
  if (!system || !meanSlopes) return DfStatusNoMemory;
  const auto row = [&](std::ptrdiff_t i) {
    return i == 0 || i == last ? e.endRow(i == 0) : e.innerRow(i);
  };
  if (!system.factor(row)) return DfStatusSolveFailure;

  T* const d = meanSlopes.get();
  for (std::int32_t function = 0; function < functionsOf(task); ++function) {
    const Row<T> y = valuesOf<T>(task, function);
    T* const c = coefficientsOf<T>(task, function);
    for (std::ptrdiff_t i = 0; i < 2; ++i) d[i] = x.slope(i, y[i + 1] - y[i]);
    const auto side = [&](std::ptrdiff_t i) {
      if (i == 0 || i == last) return e.endSide(d, i == 0);
      d[i] = x.slope(i, y[i + 1] - y[i]);
      return e.innerSide(y, d, i - 1, i);
    };
    T next = 0;
    system.solve(side, [&](std::ptrdiff_t i, T m) {
      if (i < last) cubicCell(x, i, y[i], d[i], m, next, c + 4 * i);
      next = m;
    });
  }
  return DfStatusOk;
}

// The last point is the first again, which puts two corners into the matrix. It is a tridiagonal
// one plus u v', where u holds the corners and v picks the first and the last unknown. With w the
// solution for u, a solution z becomes z - w (v'z) / (1 + v'w): Sherman and Morrison's formula.
template <class T>
[[gnu::flatten]] std::int32_t periodic(const DFTask& task, const Equations<T> e) {
  const Partition<T>& x = e.x;
  const std::ptrdiff_t cells = x.n - 1, last = cells - 1;
  Tridiagonal<T> system(cells);
  const auto scratch = Block<T>::take(3, cells);
  if (!system || !scratch) return DfStatusNoMemory;
  const T top = e.weight(0), bottom = e.weight(last - 1), seam = e.weight(last);
  const auto row = [&](std::ptrdiff_t i) -> TridiagonalRow<T> {
    if (i == 0) return {0, top + 2 * seam, seam};
    if (i == last) return {seam, 2 * seam + bottom, 0};
    return e.innerRow(i);
  };
  if (!system.factor(row)) return DfStatusSolveFailure;

  T *const d = scratch.get(), *const w = d + cells, *const z = w + cells;
  system.solve([&](std::ptrdiff_t i) { return i == 0 ? top : (i == last ? bottom : 0); },
               [&](std::ptrdiff_t i, T value) { w[i] = value; });
  const T scale = 1 / ((w[last] + 1) + w[0]);

  std::int32_t status = DfStatusOk;
  for (std::int32_t function = 0; function < functionsOf(task); ++function) {
    const Row<T> y = valuesOf<T>(task, function);
    T* const c = coefficientsOf<T>(task, function);
    if (!(y[0] == y[cells])) status = DfStatusPeriodicMismatch;
    d[last] = x.slope(last, y[cells] - y[last]);
    const auto side = [&](std::ptrdiff_t i) {
      d[i] = x.slope(i, y[i + 1] - y[i]);
      return e.innerSide(y, d, i == 0 ? last : i - 1, i);
    };
    system.solve(side, [&](std::ptrdiff_t i, T value) { z[i] = value; });
    const T share = (z[last] + z[0]) * scale;
    T next = z[0] - w[0] * share;
    for (std::ptrdiff_t i = last; i >= 0; --i) {
      const T m = z[i] - w[i] * share;
      cubicCell(x, i, y[i], d[i], m, next, c + 4 * i);
      next = m;
    }
  }
  return status;
}

template <class T>
std::int32_t naturalCubic(const DFTask* task, std::int64_t method) {
  if (method != 0) return DfStatusBadMethod;
  const bool notAKnot = task && boundaryCode(*task) == DfBoundaryNotAKnot;
  if (const std::int32_t status = checkTask(task, notAKnot ? 3 : 2)) return status;
  DfBoundaryCase ends;
  if (const std::int32_t status = boundaryCase(*task, false, ends)) return status;
  if (const auto status = checkArrays<T>(*task, DfOrderCubic, task->pointCount - 1)) return status;
  const Equations<T> equations(*task, ends);
  if (task->pointCount <= 3 || isPinchedCubic(equations)) {
    fewPoints(*task, equations);
    return DfStatusOk;
  }
  return ends.left == End::periodic ? periodic(*task, equations) : withEnds(*task, equations);
}

}  // namespace
}  // namespace rud

int32_t rud_df_kernel_dDFNaturalCubicSpline1D(const DFTask* task, int64_t, int64_t method,
                                              const ThreadServices*) {
  return rud::naturalCubic<double>(task, method);
}
int32_t rud_df_kernel_sDFNaturalCubicSpline1D(const DFTask* task, int64_t, int64_t method,
                                              const ThreadServices*) {
  return rud::naturalCubic<float>(task, method);
}
