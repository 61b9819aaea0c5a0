// For the robust methods: Mahalanobis distances, sqrt((x - center)^T inverse (x - center)).
#pragma once

#include <span>

#include "stats/task_access.h"

namespace rud {

template <class T>
struct Metric {
  Index p;
  const T* center;
  // p x p. Only the cells r + s * p with r <= s are read: what potri leaves with Triangle::upper.
  const T* inverse;
};

// So many observations are measured at once, given scratch for them.
template <class T>
constexpr Index kDistanceTile = 256 / sizeof(T);

// The distance of observation i, first <= i < end, to distances[i - first]; a NaN where the form is
// negative. The scratch holds at least p numbers, for full speed p * kDistanceTile<T>. Neither it
// nor the range, the steps or the processor can be seen in the bits of a distance.
template <class T>
void mahalanobis(const Metric<T>& metric, const T* x, Steps steps, Index first, Index end,
                 T* distances, std::span<T> scratch);

}  // namespace rud
