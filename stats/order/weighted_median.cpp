// The weighted quantile: the value at which the weights, added up in the order of the values, reach
// the order's share of their total.

#include <algorithm>
#include <cmath>

#include "core/memory.h"
#include "stats/order/quantiles.h"
#include "stats/order/quicksort.h"

namespace rud {
namespace {

// Of sorted values. All arithmetic is that of Sum.
template <class T, class Sum>
Sum crossing(const T* values, const T* weights, Index n, Sum total, Sum order) {
  // The nearest index with a positive weight before `end`, or -1.
  const auto weightyBefore = [=](Index end) {
    while (--end >= 0 && !(weights[end] > 0)) continue;
    return end;
  };
  const Sum target = order * total;
  Sum reached = 0;
  Index c = 0;
  while (c < n && !((reached += weights[c]) >= target)) ++c;
  // Added in this order, the weights may round to less than their total.
  if (c == n) {
    const Index last = weightyBefore(n);
    return values[last >= 0 ? last : n - 1];
  }

  const Sum value = values[c];
  const bool odd = n % 2;
  if (reached == target) {
    if (odd || c == n - 1) return value;
    Index next = c + 1;
    while (next < n - 1 && !(weights[next] > 0)) ++next;
    return (value + values[next]) * Sum{0.5};
  }
  const Sum before = reached - weights[c];
  const Index previous = weightyBefore(c);
  if (before <= 0 || previous < 0) return value;
  // It divides the weight of the others as the order says, like the middle one of equal weights.
  if (odd && before == (total - weights[c]) * order) return value;
  // A line that starts at an infinity stays there; the formula would give a NaN.
  if (std::isinf(values[previous])) return values[previous];
  return values[previous] + (target - before) / (reached - before) * (value - values[previous]);
}

// Whether all weights but the zeros are one positive number.
template <class T>
bool areAlike(const T* weights, Index n) {
  const T* const first = std::find_if(weights, weights + n, [](T w) { return w != 0; });
  return std::all_of(first, weights + n, [=](T w) { return w == 0 || (w == *first && w > 0); });
}

template <class Sum, class T>
std::int32_t crossings(const Variables<T>& data, const T* weights, T order, T* quantiles) {
  const Index n = data.n;
  const auto work = Block<T>::take(2, n);
  if (!work) return SsStatusNoMemory;
  T *const values = work.get(), *const carried = values + n;
  // Sums of 0.1 or 1 / n would miss the equalities that give the ordinary median; those of 1 don't.
  const bool alike = !weights || areAlike(weights, n);
  const auto weightOf = [=](Index i) -> T {
    return alike ? !weights || weights[i] != 0 : weights[i];
  };
  Sum total = 0;
  for (Index i = 0; i < n; ++i) total += weightOf(i);
  for (Index j = 0; j < data.p; ++j) {
    data.copy(j, values);
    for (Index i = 0; i < n; ++i) carried[i] = weightOf(i);
    sortWithWeights(values, carried, n);
    quantiles[j] = static_cast<T>(crossing<T, Sum>(values, carried, n, total, order));
  }
  return SsStatusOk;
}

template <class T>
std::int32_t weightedMedian(const SSTask* task) {
  if (!task) return SsStatusNullTask;
  if (!task->observationStoragePtr) return SsStatusNullStorage;
  if (!task->quantiles) return SsStatusNullQuantiles;
  if (!task->quantileOrders) return SsStatusNullQuantileOrders;
  const bool rows = wordAt(*task, task->observationStoragePtr) == SsStorageRows;
  Variables<T> data;
  if (const auto status = readVariables(*task, rows, data)) return status;
  return weightedQuantilesOf(data, static_cast<const T*>(task->weights),
                             *static_cast<const T*>(task->quantileOrders),
                             static_cast<T*>(task->quantiles));
}

}  // namespace

template <class T>
std::int32_t weightedQuantilesOf(const Variables<T>& data, const T* weights, T order,
                                 T* quantiles) {
  return data.n > kPieceLength ? crossings<double>(data, weights, order, quantiles)
                               : crossings<T>(data, weights, order, quantiles);
}
template std::int32_t weightedQuantilesOf(const Variables<float>&, const float*, float, float*);
template std::int32_t weightedQuantilesOf(const Variables<double>&, const double*, double, double*);

}  // namespace rud

std::int32_t _nepdSSWMedian(SSTask* task) { return rud::weightedMedian<double>(task); }
std::int32_t _nepsSSWMedian(SSTask* task) { return rud::weightedMedian<float>(task); }
