// Linear splines: on each cell the line through the values at its ends.

#include "datafit/task.h"

namespace rud {
namespace {

// Every check comes before the first write, so a failed status leaves the coefficients as they
// were.
template <class T>
std::int32_t linearSpline(const DFTask* task, std::int64_t method) {
  if (method != 0) return DfStatusBadMethod;
  if (const std::int32_t status = checkTask(task)) return status;
  if (const auto status = checkArrays<T>(*task, DfOrderLinear, task->pointCount - 1)) return status;
  const Partition<T> x(*task);
  // A uniform partition holds just its two ends in x.x, so this is cells over whole span: 5 points
  // from 0 to 2 give 4 / 2 = 2, and a rise of 3 becomes slope 6.
  const T perCell = x.uniform ? static_cast<T>(x.n - 1) / (x.x[1] - x.x[0]) : 0;
  for (std::int32_t function = 0; function < functionsOf(*task); ++function) {
    const Row<T> y = valuesOf<T>(*task, function);
    T* c = coefficientsOf<T>(*task, function);
    // n points bound n - 1 cells, so y[i + 1] stays within the row while c moves on by two
    // coefficients, constant first.
    for (std::ptrdiff_t i = 0; i < x.n - 1; ++i, c += 2) {
      const T rise = y[i + 1] - y[i];
      c[0] = y[i];
      c[1] = x.uniform ? rise * perCell : rise / x.step(i);
    }
  }
  return DfStatusOk;
}

}  // namespace
}  // namespace rud

// The unnamed thread services go unused; functions are filled one after another on the calling
// thread.
int32_t rud_df_kernel_dDFLinearSpline1D(const DFTask* task, int64_t, int64_t method,
                                        const ThreadServices*) {
  return rud::linearSpline<double>(task, method);
}
int32_t rud_df_kernel_sDFLinearSpline1D(const DFTask* task, int64_t, int64_t method,
                                        const ThreadServices*) {
  return rud::linearSpline<float>(task, method);
}
