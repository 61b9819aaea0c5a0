// For every statistic: the status for what a factorisation or an eigenvalue search returns.
#pragma once

#include <cstdint>

#include "core/linalg.h"
#include "include/rud/stats.h"

namespace rud {

inline std::int32_t statusOf(int result, std::int32_t failure) {
  return result == 0 ? SsStatusOk : result == kLinalgNoMemory ? SsStatusNoMemory : failure;
}

}  // namespace rud
