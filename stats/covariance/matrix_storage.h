// For every statistic: symmetric matrices in the caller's three layouts.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/linalg.h"
#include "stats/task_access.h"

namespace rud {

// A p x p matrix at the caller's address; storage is one of the three SsMatrixStorage codes.
template <class T>
struct SymmetricMatrix {
  T* cells;
  int storage;
  Index p;

  Index cellCount() const { return storage == SsMatrixStorage0 ? p * p : p * (p + 1) / 2; }

  // Of a full matrix only one triangle is read, as it appears row by row.
  T at(Index i, Index j, Triangle triangle = Triangle::lower) const {
    const Index row = std::max(i, j), column = std::min(i, j);
    if (storage == SsMatrixStorage0 && triangle == Triangle::upper) return cells[column * p + row];
    return cells[cellOf(storage, p, row, column)];
  }

  // column <= row
  void set(Index row, Index column, T value) const {
    cells[cellOf(storage, p, row, column)] = value;
    if (storage == SsMatrixStorage0) cells[column * p + row] = value;
  }

  // The whole matrix from element(row, column), column <= row.
  void fill(auto element) const {
    for (Index row = 0; row < p; ++row) {
      for (Index column = 0; column <= row; ++column) set(row, column, element(row, column));
    }
  }
};

// For the methods that take the three codes alone.
inline std::int32_t checkMatrixStorage(const SSTask& task, const void* storagePtr) {
  if (!storagePtr) return SsStatusNullStorage;
  const std::int32_t code = wordAt(task, storagePtr);
  return code == matrixStorage(code) ? SsStatusOk : SsStatusBadStorage;
}

// The matrix that a task's pair of fields describes, any code being taken by its two lowest bits.
template <class T>
SymmetricMatrix<T> matrixAt(const SSTask& task, void* cells, const void* storagePtr, Index p) {
  return {static_cast<T*>(cells), matrixStorage(wordAt(task, storagePtr)), p};
}

// What lies between a correlation and a covariance. The product of two variances may leave the
// range although its root doesn't.
template <class T>
double deviationsOf(T variance1, T variance2) {
  const T product = variance1 * variance2;
  return std::isnormal(product) ? std::sqrt(double{product})
                                : std::sqrt(double{variance1}) * std::sqrt(double{variance2});
}

}  // namespace rud
