// Quantiles and order statistics: a variable is sorted in the output where its order statistics are
// wanted, else its quantiles are selected from a copy.

#include "stats/order/quantiles.h"

#include "core/memory.h"
#include "stats/method.h"
#include "stats/order/quicksort.h"

namespace rud {
namespace {

// The copies of all threads together stay within this, unless one alone is larger.
constexpr Index kCopyBytes = 10 << 20;

// The defaults stand when only order statistics are wanted: with m = 0 no quantile is read or
// written.
template <class T>
struct Request {
  const T* orders = nullptr;
  Index m = 0;
  T* quantiles = nullptr;  // m for each variable
};

// variableAt(k) is the variable whose quantiles come k-th.
template <class T, class VariableAt>
std::int32_t selectEach(const Variables<T>& data, Index count, VariableAt variableAt,
                        const Request<T>& request, Threads threads) {
  // In double with n = 100000 the limit allows 10485760 / 8 / 100000 = 13 copies. With n = 2000000
  // it gives 0, which is raised to 1. Here n divides, so it must not be 0.
  const Index fitting = std::max<Index>(kCopyBytes / Index{sizeof(T)} / data.n, 1);
  const Index workers = std::min({Index{threads.count()}, count, fitting});
  const auto copies = Block<T>::take(workers, data.n);
  if (!copies) return SsStatusNoMemory;
  threads.run(count, workers, [&](Index k, Index worker) {
    // The selection works in this copy, which the worker fills anew for each variable. Results go
    // to the k-th group of m, so no two workers write to the same place.
    T* const copy = &copies[worker * data.n];
    data.copy(variableAt(k), copy);
    selectQuantiles(copy, data.n, request.orders, request.m, request.quantiles + k * request.m);
  });
  return SsStatusOk;
}

template <class T>
std::int32_t readRequest(const SSTask& task, Request<T>& request) {
  if (!task.quantiles) return SsStatusNullQuantiles;
  if (!task.quantileOrders) return SsStatusNullQuantileOrders;
  request = {static_cast<const T*>(task.quantileOrders),
             orderCountAt(task, task.quantileOrderCountPtr), static_cast<T*>(task.quantiles)};
  // A count that is absent or out of range arrives as -1 and must be refused before the orders are
  // scanned. An order outside 0 to 1, or a NaN, gets the same status.
  const bool valid = request.m >= 0 && areOrders(request.orders, request.m);
  return valid ? SsStatusOk : SsStatusBadQuantileOrderCount;
}

template <class T>
std::int32_t quantiles(SSTask& task, std::uint64_t estimates, std::uint32_t method,
                       Threads threads) {
  bool rows, sortedRows = false;
  if (const auto status = readStorageBits(task, task.observationStoragePtr, rows)) return status;
  Request<T> request;
  if (estimates & SsEstimateQuantiles) {
    if (const auto status = readRequest(task, request)) return status;
  }
  const bool sorting = estimates & SsEstimateOrderStatistics;
  if (sorting) {
    if (!task.orderStatistics) return SsStatusNullOrderStatistics;
    if (const auto status = readStorageBits(task, task.orderStatStoragePtr, sortedRows)) {
      return status;
    }
  }
  if (!(method & SsMethodPlain)) return SsStatusBadMethod;
  Variables<T> data;
  if (const auto status = readVariables(task, rows, data)) return status;

  // Outputs are packed: the k-th included variable fills the k-th place. If variables 0, 2 and 3
  // are included and m = 3, the quantiles of variable 2 start at 3, not at 6.
  const auto included = Block<Index>::take(data.p);
  if (!included) return SsStatusNoMemory;
  const Index count = listIncluded(task, data.p, included.get());
  // Beyond this point there is at least one variable, and so at least one worker.
  if (count == 0 || (!sorting && request.m == 0)) return SsStatusOk;
  if (!sorting) {
    return selectEach(
        data, count, [&](Index k) { return included[k]; }, request, threads);
  }

  // The output is laid out for all p variables, even if fewer are included.
  const Steps steps = stepsOf(sortedRows, data.p, data.n);
  // Each variable is sorted where its output stands, so no copies are taken and the limit on them
  // does not apply.
  threads.run(count, std::min<Index>(threads.count(), count), [&](Index k, Index) {
    T* const sorted = static_cast<T*>(task.orderStatistics) + k * steps.variable;
    data.copy(included[k], sorted, steps.observation);
    sortAscending(sorted, data.n, steps.observation);
    // Read from the sorted output, with the same step between observations.
    quantilesOfSorted(sorted, data.n, steps.observation, request.orders, request.m,
                      request.quantiles + k * request.m);
  });
  return SsStatusOk;
}

}  // namespace

// A request for the single order 0.5, so that the k-th group is just medians[k]. It consults no
// task and therefore leaves out no variable.
template <class T>
std::int32_t mediansOf(const Variables<T>& data, T* medians, Threads threads) {
  const T half = 0.5;
  return selectEach(
      data, data.p, [](Index j) { return j; }, {&half, 1, medians}, threads);
}
// The template is defined in this source file, so other files can link only to the types
// instantiated here.
template std::int32_t mediansOf(const Variables<float>&, float*, Threads);
template std::int32_t mediansOf(const Variables<double>&, double*, Threads);

}  // namespace rud

RUD_SS_METHOD(Quantiles, quantiles);
