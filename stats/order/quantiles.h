// For every statistic: a quantile of each variable, for float and double. The status is 0 or
// SsStatusNoMemory, and then nothing was written.
#pragma once

#include <algorithm>

#include "core/threads.h"
#include "stats/order/variables.h"

namespace rud {

// medians[j] for every variable j.
template <class T>
std::int32_t mediansOf(const Variables<T>& data, T* medians, Threads threads);

// quantiles[j] for every variable j, on the calling thread. Null weights are 1.
template <class T>
std::int32_t weightedQuantilesOf(const Variables<T>& data, const T* weights, T order, T* quantiles);

// The number of orders that a task names; negative when it names none or an impossible one.
inline Index orderCountAt(const SSTask& task, const void* count) {
  const std::int64_t whole = count ? integerAt(task, count) : -1;
  return whole < 0 || whole > INT32_MAX ? -1 : static_cast<Index>(whole);
}

template <class T>
bool areOrders(const T* orders, Index m) {
  return std::all_of(orders, orders + m, [](T order) { return order >= 0 && order <= 1; });
}

}  // namespace rud
