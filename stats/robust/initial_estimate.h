// What the robust covariance starts from.
#pragma once

#include "core/threads.h"
#include "stats/order/variables.h"

namespace rud {

// A robust squared distance of each observation from the bulk, right but for a common factor and
// never a NaN. The number of threads can't be seen in them.
template <class T>
std::int32_t initialSquaredDistances(const Variables<T>& data, T* squares, Threads threads);

}  // namespace rud
