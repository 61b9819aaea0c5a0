// Cubic splines whose slope at a point depends on its neighbours alone: Hermite (given slopes),
// Akima and Bessel. Two slopes and two values make the cubic of a cell.
//
// Akima: H. Akima, A new method of interpolation and smooth curve fitting based on local
// procedures, J. ACM 17 (1970).

#include <cmath>

#include "datafit/cubic.h"
#include "datafit/ends.h"

namespace rud {
namespace {

// A function and the mean slopes of its cells. They are computed once, from left to right; the last
// four are at hand.
template <class T>
class Cells {
 public:
  Cells(const Partition<T>& x, const Row<T>& y) : x(x), y(y) {}

  void reach(std::ptrdiff_t i) { slopes_[i & 3] = x.slope(i, y[i + 1] - y[i]); }
  T slope(std::ptrdiff_t i) const { return slopes_[i & 3]; }
  // At the seam of a periodic function: cells of the other end are computed afresh, by division.
  T seamSlope(std::ptrdiff_t i, bool left) const {
    if ((i < 2) == left) return slope(i);
    const T rise = y[i + 1] - y[i];
    return x.uniform ? rise * x.equalInverse : rise / x.step(i);
  }

  const Partition<T> x;
  const Row<T> y;

 private:
  T slopes_[4];
};

// Each kind gives the slope at an inner point, and that where the two ends of a periodic function
// meet, as the left or the right end sees it.

template <class T>
struct Hermite {
  static constexpr std::int32_t kLeastPoints = 3;
  static constexpr bool kReadsPeriodicValue = true, kReadsInner = true, kTakesNone = false;

  T inner(const Cells<T>&, std::ptrdiff_t i) const {
    return static_cast<const T*>(task.innerCond)[i - 1];
  }
  T seam(const Cells<T>&, bool) const { return static_cast<const T*>(task.boundaryCond)[0]; }

  const DFTask& task;
};

// The slope of the parabola through a point and its neighbours.
template <class T>
struct Bessel {
  static constexpr std::int32_t kLeastPoints = 4;
  static constexpr bool kReadsPeriodicValue = false, kReadsInner = false, kTakesNone = false;

  T inner(const Cells<T>& cells, std::ptrdiff_t i) const {
    const Partition<T>& x = cells.x;
    if (x.uniform) return (cells.y[i + 1] - cells.y[i - 1]) * (T(0.5) * x.equalInverse);
    return (x.step(i) * cells.slope(i - 1) + x.step(i - 1) * cells.slope(i)) /
           (x.x[i + 1] - x.x[i - 1]);
  }
  T seam(const Cells<T>& cells, bool left) const {
    const Partition<T>& x = cells.x;
    const Row<T>& y = cells.y;
    const std::ptrdiff_t last = x.n - 2;
    if (x.uniform) return ((y[1] - y[0]) + y[last + 1] - y[last]) * T(0.5) * x.equalInverse;
    return (x.step(0) * cells.seamSlope(last, left) + x.step(last) * cells.seamSlope(0, left)) /
           (x.step(0) + x.step(last));
  }

  const DFTask& task;
};

// The slopes of the two cells at a point, each weighted by how much the slope changes on the other
// side. So a straight stretch stays straight beside a corner.
template <class T>
struct Akima {
  static constexpr std::int32_t kLeastPoints = 5;
  static constexpr bool kReadsPeriodicValue = false, kReadsInner = false, kTakesNone = true;
  static constexpr double kEpsilon = sizeof(T) == sizeof(double) ? 1e-10 : 1e-6;

  // The changes are those at the points before and after.
  static T mean(T slopeBefore, T slopeAfter, T changeBefore, T changeAfter) {
    const T sum = changeAfter + changeBefore;
    if (sum < kEpsilon) return (slopeBefore + slopeAfter) / 2;
    return (changeAfter * slopeBefore + changeBefore * slopeAfter) / sum;
  }

  T inner(const Cells<T>& cells, std::ptrdiff_t i) const {
    // The end points have no change of their own.
    const auto change = [&](std::ptrdiff_t point) {
      point = std::clamp<std::ptrdiff_t>(point, 1, cells.x.n - 2);
      return std::abs(cells.slope(point) - cells.slope(point - 1));
    };
    return mean(cells.slope(i - 1), cells.slope(i), change(i - 1), change(i + 1));
  }
  T seam(const Cells<T>& cells, bool left) const {
    const std::ptrdiff_t last = cells.x.n - 2;
    const T before = cells.seamSlope(last, left), after = cells.seamSlope(0, left);
    return mean(before, after, std::abs(before - cells.seamSlope(last - 1, left)),
                std::abs(cells.seamSlope(1, left) - after));
  }

  const DFTask& task;
};

// The slope at an end, given the one at the next point.
template <class T, template <class> class Kind>
T endSlope(const Kind<T>& kind, const Cells<T>& cells, End condition, bool left, T inner) {
  const Partition<T>& x = cells.x;
  const T* given = static_cast<const T*>(kind.task.boundaryCond);
  const std::ptrdiff_t end = left ? 0 : x.n - 2, next = left ? 1 : x.n - 3;
  const T m = cells.slope(end), mNext = cells.slope(next);
  switch (condition) {
    case End::notAKnot: {
      if (x.uniform) return (5 * m + mNext) / 2 - 2 * inner;
      const T h = x.step(end), hNext = x.step(next);
      const T span = x.x[left ? 2 : x.n - 1] - x.x[left ? 0 : x.n - 3];
      return ((h * h * mNext + (h + 2 * span) * hNext * m) / span - inner * span) / hNext;
    }
    case End::free:
      return T(1.5) * m - T(0.5) * inner;
    case End::firstDerivative:
      return given[left ? 0 : 1];
    case End::secondDerivative: {
      const T second = left ? -given[0] : given[1];
      const T rise = x.uniform ? second / x.equalInverse : x.step(end) * second;
      return T(0.25) * rise + T(1.5) * m - T(0.5) * inner;
    }
    case End::periodic:
      return kind.seam(cells, left);
    case End::none:
      return (3 * m - mNext) / 2;
  }
  return m;
}

template <class T, template <class> class Kind>
void fillRow(const Kind<T>& kind, const Partition<T>& x, const Row<T>& y,
             const DfBoundaryCase& ends, T* c) {
  Cells<T> cells(x, y);
  const std::ptrdiff_t last = x.n - 2;
  for (std::ptrdiff_t i = 0; i <= std::min<std::ptrdiff_t>(last, 2); ++i) cells.reach(i);
  T left = endSlope(kind, cells, ends.left, true, kind.inner(cells, 1));
  for (std::ptrdiff_t i = 0; i <= last; ++i, c += 4) {
    const T right =
        i < last ? kind.inner(cells, i + 1) : endSlope(kind, cells, ends.right, false, left);
    cubicCell(x, i, y[i], cells.slope(i), left, right, c);
    left = right;
    if (i + 3 <= last) cells.reach(i + 3);
  }
}

template <class T, template <class> class Kind>
std::int32_t localCubicSpline(const DFTask* task) {
  using K = Kind<T>;
  if (const std::int32_t status = checkTask(task, K::kLeastPoints)) return status;
  DfBoundaryCase ends = {End::none, End::none};
  if (!K::kTakesNone || boundaryCode(*task) != DfBoundaryNone) {
    const std::int32_t status = boundaryCase(*task, K::kReadsPeriodicValue, ends);
    if (status) return status;
  }
  if (K::kReadsInner && !task->innerCond) return DfStatusNullInnerCond;
  if (const auto status = checkArrays<T>(*task, DfOrderCubic, task->pointCount - 1)) return status;

  const Partition<T> x(*task);
  const std::int32_t functions = functionsOf(*task);
  for (std::int32_t function = 0; ends.left == End::periodic && function < functions; ++function) {
    const Row<T> y = valuesOf<T>(*task, function);
    if (!(y[0] == y[x.n - 1])) return DfStatusPeriodicMismatch;
  }
  for (std::int32_t function = 0; function < functions; ++function) {
    fillRow(K{*task}, x, valuesOf<T>(*task, function), ends, coefficientsOf<T>(*task, function));
  }
  return DfStatusOk;
}

}  // namespace
}  // namespace rud

#define RUD_DF_LOCAL_CUBIC(name)                                                       \
  int32_t rud_df_kernel_dDF##name##CubicSpline1D(const DFTask* task, int64_t, int64_t, \
                                                 const ThreadServices*) {              \
    return rud::localCubicSpline<double, rud::name>(task);                             \
  }                                                                                    \
  int32_t rud_df_kernel_sDF##name##CubicSpline1D(const DFTask* task, int64_t, int64_t, \
                                                 const ThreadServices*) {              \
    return rud::localCubicSpline<float, rud::name>(task);                              \
  }

RUD_DF_LOCAL_CUBIC(Hermite)
RUD_DF_LOCAL_CUBIC(Akima)
RUD_DF_LOCAL_CUBIC(Bessel)
