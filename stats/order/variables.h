// For every statistic: the observations, taken one variable at a time.
#pragma once

#include <cstring>

#include "stats/task_access.h"

namespace rud {

template <class T>
struct Variables {
  const T* x;
  Index p, n;
  Steps steps;

  // The first value of variable j; the others follow steps.observation apart.
  const T* of(Index j) const { return x + j * steps.variable; }

  void copy(Index j, T* to, Index step = 1) const {
    const T* const from = of(j);
    if (step == 1 && steps.observation == 1) {
      std::memmove(to, from, n * sizeof(T));
    } else {
      for (Index i = 0; i < n; ++i) to[i * step] = from[i * steps.observation];
    }
  }
};

// Those of a task that has to hold at least `fewest` observations.
template <class T>
std::int32_t readVariables(const SSTask& task, bool rows, Variables<T>& data, Index fewest = 1) {
  if (const auto status = readSizes(task, data.p, data.n, fewest)) return status;
  data.x = static_cast<const T*>(task.observations);
  data.steps = stepsOf(rows, data.p, data.n);
  return SsStatusOk;
}

}  // namespace rud
