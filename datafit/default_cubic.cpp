// Cubic splines from the second derivatives at the inner points. Each cell takes the values and the
// second derivatives at its two points; the two end cells take their outer condition instead.

#include "datafit/ends.h"

namespace rud {
namespace {

// The slope at the left point of a cell between second derivatives a and b, for periodic splines:
// rounded once.
template <class T>
T slopeBetween(double m, double a, double b, double h) {
  return static_cast<T>(m - (2 * a + b) / 6 * h);
}

template <class T>
void fillRow(const Partition<T>& x, const Row<T>& y, const T* inner, const DfBoundaryCase& ends,
             const T* given, T* c) {
  const std::ptrdiff_t last = x.n - 2;
  const auto slope = [&](std::ptrdiff_t i) { return x.slope(i, y[i + 1] - y[i]); };
  for (std::ptrdiff_t i = 1; i < last; ++i) {
    const T a = inner[i - 1], b = inner[i];
    T* const cell = c + 4 * i;
    cell[0] = y[i];
    cell[1] = slope(i) - (b / 6 + a / 3) * x.step(i);
    cell[2] = a / 2;
    cell[3] = (b - a) / 6 * x.inverse(i);
  }
  // A not-a-knot end goes on with the cubic term of the next cell. Two such ends make a parabola.
  const T afterFirst = last > 1 ? c[7] : 0, beforeLast = last > 1 ? c[4 * last - 1] : 0;

  {
    const T m = slope(0), h = x.step(0), r = x.inverse(0), b = inner[0];
    c[0] = y[0];
    switch (ends.left) {
      case End::notAKnot:
        c[3] = afterFirst;
        c[2] = b / 2 - 3 * h * c[3];
        c[1] = m - (c[2] + c[3] * h) * h;
        break;
      case End::free:
        c[3] = b / 6 * r;
        c[2] = 0;
        c[1] = m - h * h * c[3];
        break;
      case End::firstDerivative:
        c[1] = given[0];
        c[3] = (given[0] - m) / 2 * (r * r) + b / 4 * r;
        c[2] = b / 2 - 3 * h * c[3];
        break;
      case End::secondDerivative:
        c[2] = given[0] / 2;
        c[3] = (b / 2 - c[2]) / 3 * r;
        c[1] = m - (c[3] * h + c[2]) * h;
        break;
      default:  // periodic
        c[2] = given[0] / 2;
        c[3] = (b - given[0]) / 6 * r;
        c[1] = slopeBetween<T>(m, given[0], b, h);
    }
  }

  const T m = slope(last), h = x.step(last), r = x.inverse(last), a = inner[last - 1];
  T* const cell = c + 4 * last;
  cell[0] = y[last];
  cell[2] = a / 2;
  switch (ends.right) {
    case End::notAKnot:
      cell[3] = beforeLast;
      break;
    case End::free:
      cell[3] = -a / 6 * r;
      break;
    case End::firstDerivative:
      cell[3] = ((given[1] - m) * r - cell[2]) / 2 * r;
      break;
    case End::secondDerivative:
      cell[3] = (given[1] - a) / 6 * r;
      break;
    default:  // periodic
      cell[3] = (given[0] - a) / 6 * r;
      cell[1] = slopeBetween<T>(m, a, given[0], h);
      return;
  }
  cell[1] = m - (cell[3] * h + cell[2]) * h;
}

template <class T>
std::int32_t defaultCubicSpline(const DFTask* task) {
  if (const std::int32_t status = checkTask(task, 3)) return status;
  DfBoundaryCase ends;
  if (const std::int32_t status = boundaryCase(*task, true, ends)) return status;
  if (!task->innerCond) return DfStatusNullInnerCond;
  if (const auto status = checkArrays<T>(*task, DfOrderCubic, task->pointCount - 1)) return status;
  const Partition<T> x(*task);
  for (std::int32_t function = 0; function < functionsOf(*task); ++function) {
    const Row<T> y = valuesOf<T>(*task, function);
    // The rows before stay.
    if (ends.left == End::periodic && !(y[0] == y[x.n - 1])) return DfStatusPeriodicMismatch;
    fillRow(x, y, static_cast<const T*>(task->innerCond), ends,
            static_cast<const T*>(task->boundaryCond), coefficientsOf<T>(*task, function));
  }
  return DfStatusOk;
}

}  // namespace
}  // namespace rud

int32_t rud_df_kernel_dDFDefaultCubicSpline1D(const DFTask* task, int64_t, int64_t,
                                              const ThreadServices*) {
  return rud::defaultCubicSpline<double>(task);
}
int32_t rud_df_kernel_sDFDefaultCubicSpline1D(const DFTask* task, int64_t, int64_t,
                                              const ThreadServices*) {
  return rud::defaultCubicSpline<float>(task);
}
