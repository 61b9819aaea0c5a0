// Makes a matrix of correlations positive definite: eigenvalues below a floor are raised to it, and
// the matrix of the new ones is scaled back to a unit diagonal. This is the spectral method of
// Rebonato and Jaeckel, "The most general methodology to create a valid correlation matrix" (1999).

#include <algorithm>
#include <cmath>

#include "core/linalg.h"
#include "core/memory.h"
#include "stats/covariance/matrix_storage.h"
#include "stats/method.h"

namespace rud {
namespace {

// Somewhat above what rounding does to the eigenvalues of a small matrix.
template <class T>
constexpr T kLeastEigenvalue = 1e-14;
template <>
constexpr float kLeastEigenvalue<float> = 1e-6f;

std::int32_t checkStorage(const SSTask& task, const void* storagePtr) {
  if (!storagePtr) return SsStatusNullStorage;
  const std::int32_t code = wordAt(task, storagePtr);
  return code == matrixStorage(code) ? SsStatusOk : SsStatusBadStorage;
}

template <class T>
void copyWithUnitDiagonal(const SymmetricMatrix<T>& from, const SymmetricMatrix<T>& to) {
  to.fill([&](Index row, Index column) { return row == column ? 1 : from.at(row, column); });
}

// The correlations of the matrix with these eigenvalues and eigenvectors, into the triangle that is
// read of a full matrix. Overwrites the vectors; scales is room for p numbers.
template <class T>
void rebuild(Index p, const T* values, T* vectors, T* scales, T* result) {
  std::fill_n(scales, p, T{0});
  for (Index k = 0; k < p; ++k) {
    const T* const vector = vectors + k * p;
    for (Index j = 0; j < p; ++j) scales[j] += values[k] * vector[j] * vector[j];
  }
  for (Index j = 0; j < p; ++j) scales[j] = 1 / std::sqrt(scales[j]);
  for (Index k = 0; k < p; ++k) {
    const T root = std::sqrt(values[k]);
    for (Index j = 0; j < p; ++j) vectors[k * p + j] *= scales[j] * root;
  }
  syrk<T>(Triangle::upper, Op::none, p, p, 1, vectors, p, 0, result, p);
}

template <class T>
std::int32_t repairCorrelation(SSTask& task, std::uint64_t, std::uint32_t method, Threads) {
  Index p;
  if (const auto status = readDimension(task, p)) return status;
  if (!task.correlation) return SsStatusNullCorrelation;
  if (const auto status = checkStorage(task, task.correlationStoragePtr)) return status;
  if (!task.parametrizedCor) return SsStatusNullParametrizedCor;
  if (const auto status = checkStorage(task, task.parametrizedCorStoragePtr)) return status;
  const auto input = matrixAt<T>(task, task.correlation, task.correlationStoragePtr, p);
  const auto output = matrixAt<T>(task, task.parametrizedCor, task.parametrizedCorStoragePtr, p);
  const bool inPlace = input.cells == output.cells, sameLayout = input.storage == output.storage;
  if (inPlace && !sameLayout && output.storage == SsMatrixStorage0) return SsStatusBadStorage;
  if (!(method & SsMethodCorRepair)) return SsStatusBadMethod;

  const auto room = Block<T>::take(2, p, std::int64_t{p} + 1);
  if (!room) return SsStatusNoMemory;
  const SymmetricMatrix<T> result = {room.get(), SsMatrixStorage0, p};
  T* const vectors = result.cells + p * p;
  T* const values = vectors + p * p;
  copyWithUnitDiagonal(input, result);
  std::copy_n(result.cells, p * p, vectors);
  if (const int failure = syev(true, Triangle::upper, p, vectors, p, values)) {
    return failure == kLinalgNoMemory ? SsStatusNoMemory : SsStatusCorEigenFailure;
  }
  // The greatest eigenvalue may overflow where no cell does.
  if (std::isinf(values[p - 1])) return SsStatusCorEigenFailure;

  Index raised = 0;
  for (Index k = 0; k < p; ++k) {
    if (values[k] < kLeastEigenvalue<T>) {
      values[k] = kLeastEigenvalue<T>;
      ++raised;
    }
  }
  if (raised == p) return SsStatusCorNoPositiveEigen;
  if (raised > 0) rebuild(p, values, vectors, values + p, result.cells);
  if (raised > 0 || !inPlace || !sameLayout) copyWithUnitDiagonal(result, output);
  return SsStatusOk;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(CorParametrization, repairCorrelation);
