// For every statistic: sorting and selection in place, for float and double. Nothing is allocated.
// A NaN counts as greater than every number; -0 and +0 count as equal.
#pragma once

#include <cmath>

#include "stats/task_access.h"

namespace rud {

// Sorts a[0], a[step], ..., a[(n - 1) * step].
template <class T>
void sortAscending(T* a, Index n, Index step = 1);

// Sorts the values; each weight stays with its value.
template <class T>
void sortWithWeights(T* values, T* weights, Index n);

// The value of rank k, counted from 0. It is left at a[k], with nothing greater before it and
// nothing smaller after it.
template <class T>
T selectRank(T* a, Index n, Index k);

// The quantiles of n >= 1 values at m orders in [0, 1]: definition 7 of Hyndman and Fan (1996).
template <class T>
void quantilesOfSorted(const T* a, Index n, Index step, const T* orders, Index m, T* quantiles);
// The same of values in any order, which it changes.
template <class T>
void selectQuantiles(T* a, Index n, const T* orders, Index m, T* quantiles);

template <class T>
T selectMedian(T* a, Index n) {
  const T half = 0.5;
  T median;
  selectQuantiles(a, n, &half, 1, &median);
  return median;
}

// deviations[i] = |a[i] - centre|; the two arrays may be one.
template <class T>
void absDeviations(const T* a, Index n, auto centre, T* deviations) {
  for (Index i = 0; i < n; ++i) deviations[i] = static_cast<T>(std::abs(a[i] - centre));
}

}  // namespace rud
