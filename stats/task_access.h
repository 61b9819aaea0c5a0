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

// A count that a method's parameters give as a real number: cut toward zero. What doesn't fit, and
// a NaN, is INT32_MIN.
inline std::int32_t truncToInt32(double x) {
  return x > -0x1p31 && x < 0x1p31 ? static_cast<std::int32_t>(x) : INT32_MIN;
}

inline bool isIncluded(const SSTask& task, Index variable) {
  return !task.indices || wordAt(task, task.indices, variable) != 0;
}

// The included variables in ascending order, into room for p of them. Returns how many there are.
inline Index listIncluded(const SSTask& task, Index p, Index* list) {
  Index count = 0;
  for (Index j = 0; j < p; ++j) {
    if (isIncluded(task, j)) list[count++] = j;
  }
  return count;
}

// The number of variables p. Editors check nothing, and the number may have changed since.
inline std::int32_t readDimension(const SSTask& task, Index& p) {
  const std::int64_t whole = task.dimensionPtr ? integerAt(task, task.dimensionPtr) : 0;
  if (whole < 1 || whole > INT32_MAX) return SsStatusBadDimension;
  p = static_cast<Index>(whole);
  return SsStatusOk;
}

// p and the number of observations n of a task that has to hold at least `fewest` of them.
inline std::int32_t readSizes(const SSTask& task, Index& p, Index& n, Index fewest = 1) {
  if (const auto status = readDimension(task, p)) return status;
  const void* const count = task.observationCountPtr;
  const std::int64_t whole = count ? integerAt(task, count) : -1;
  if (whole < fewest || whole > INT32_MAX) return SsStatusBadObservationCount;
  n = static_cast<Index>(whole);
  return task.observations || n == 0 ? SsStatusOk : SsStatusNullObservations;
}

// Single precision adds up no more observations than this one by one: a sum stands still when it is
// 2^24 times what joins it, and errs long before. The mean of 2^20 numbers on [0, 1) came out wrong
// by 5e-3 of itself; in pieces, by 4e-6.
constexpr Index kPieceLength = 1 << 12;

// Variable j of observation i is x[j * variable + i * observation].
struct Steps {
  Index variable, observation;
};
inline Steps stepsOf(bool rows, Index p, Index n) { return rows ? Steps{n, 1} : Steps{1, p}; }

// A storage code is taken by its bits, that of rows first.
inline std::int32_t readStorageBits(const SSTask& task, const void* code, bool& rows) {
  if (!code) return SsStatusNullStorage;
  rows = wordAt(task, code) & SsStorageRows;
  return rows || (wordAt(task, code) & SsStorageColumns) ? SsStatusOk : SsStatusBadStorage;
}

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
