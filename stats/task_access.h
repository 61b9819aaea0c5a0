// For every statistic: what a task record says, and state that outlives a call.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rud/stats.h"

namespace rud {

using Index = std::ptrdiff_t;

// The caller's integers have 32 or 64 bits. The whole integer at an address:
inline std::int64_t integerAt(const SSTask& task, const void* address) {
  return task.intWidthFlag ? *static_cast<const std::int64_t*>(address)
                           : *static_cast<const std::int32_t*>(address);
}
// The low word of element i of an array:
inline std::int32_t wordAt(const SSTask& task, const void* array, Index i = 0) {
  return static_cast<const std::int32_t*>(array)[task.intWidthFlag ? 2 * i : i];
}

inline bool isIncluded(const SSTask& task, Index variable) {
  return !task.indices || wordAt(task, task.indices, variable) != 0;
}

// Variable j of observation i is x[j * variable + i * observation].
struct Steps {
  Index variable, observation;
};
inline Steps stepsOf(bool rows, Index p, Index n) { return rows ? Steps{n, 1} : Steps{1, p}; }

// Any code but the three names one of them by its two lowest bits.
inline int matrixStorage(std::int32_t code) { return code & 2 ? SsMatrixStorage2 : code & 1; }

// Where a symmetric p x p matrix has its element (row, column), column <= row.
inline Index cellOf(int storage, Index p, Index row, Index column) {
  if (storage == SsMatrixStorage0) return row * p + column;
  if (storage == SsMatrixStorage1) return row * (row + 1) / 2 + column;
  return column * p - column * (column - 1) / 2 + row - column;
}

// Has a method's own state in the record released when the task is deleted. A task has room for one
// such function; false when it is taken.
inline bool registerCleanup(SSTask& task, void (*release)(SSTask*)) {
  if (task.cleanupCount > 0) return false;
  task.cleanups[task.cleanupCount++] = release;
  return true;
}

}  // namespace rud
