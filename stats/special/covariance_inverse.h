// For the robust methods: __nep?TestCovRank and __nep?InvCov, for float and double.
#pragma once

#include "stats/task_access.h"

namespace rud {

template <class T>
std::int32_t testCovRank(Index p, T* a);

// Leaves the inverse in the cells r + s * p with r <= s.
template <class T>
std::int32_t invCov(Index p, T* a);

}  // namespace rud
