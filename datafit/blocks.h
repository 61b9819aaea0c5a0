// For all of datafit/: blocks of a request on the caller's threads.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/threads.h"
#include "include/rud/datafit.h"

namespace rud {

// How many whole items of a size one run takes out of what is left.
inline std::int32_t wholeItems(std::int64_t left, std::int64_t size) {
  return static_cast<std::int32_t>(std::min<std::int64_t>(left / size, INT32_MAX));
}

// Runs item(index, worker) for count items. One that fails doesn't stop the others: the result is
// one of the negative statuses, or 0.
template <class Item>
std::int32_t runItems(const Threads& threads, std::int32_t count, std::int32_t workers, Item item) {
  if (count == 0) return DfStatusOk;
  std::atomic<std::int32_t> failure = DfStatusOk;
  threads.run(count, std::min(count, workers), [&](std::int32_t index, std::int32_t worker) {
    if (const std::int32_t status = item(index, worker); status < 0) failure = status;
  });
  return failure;
}

}  // namespace rud
