// The covariance of the variables Y once the linear influence of the variables Z is taken out: the
// Schur complement YY - YZ * ZZ^-1 * ZY of the covariance matrix.

#include <cmath>

#include "core/linalg.h"
#include "core/memory.h"
#include "stats/covariance/matrix_storage.h"
#include "stats/linalg_status.h"
#include "stats/method.h"

namespace rud {
namespace {

// What partialIndices holds for a variable of Y and of Z.
constexpr std::int32_t kKept = 1, kRemoved = -1;

std::int32_t checkFields(const SSTask& task, bool covariance, bool correlation) {
  if (!task.covariance && !task.correlation) return SsStatusNullCovariance;
  if (!(task.covariance ? task.covarianceStoragePtr : task.correlationStoragePtr)) {
    return SsStatusNullStorage;
  }
  if (!task.partialIndices) return SsStatusNullPartialIndices;
  if (covariance && !task.partialCovariance) return SsStatusNullPartialCovariance;
  if (covariance && !task.partialCovStoragePtr) return SsStatusNullStorage;
  if (correlation && !task.partialCorrelation) return SsStatusNullPartialCorrelation;
  if (correlation && !task.partialCorStoragePtr) return SsStatusNullStorage;
  return SsStatusOk;
}

// Full matrices over k variables Y and m variables Z, within (k + m)^2 numbers.
template <class T>
struct Blocks {
  Blocks(T* room, Index k, Index m)
      : yy{room, SsMatrixStorage0, k},
        zz{room + k * k, SsMatrixStorage0, m},
        yz(zz.cells + m * m) {}

  SymmetricMatrix<T> yy, zz;
  T* yz;  // column by column
};

// y and z list the variables. Correlations come with the variances on their diagonal.
template <class T>
void gather(const SymmetricMatrix<T>& input, bool correlations, const Index* y, const Index* z,
            const Blocks<T>& blocks) {
  const auto covariance = [&](Index i, Index j) {
    const T value = input.at(i, j, Triangle::upper);
    if (!correlations || i == j) return value;
    return value * std::sqrt(input.at(i, i)) * std::sqrt(input.at(j, j));
  };
  const Index k = blocks.yy.p, m = blocks.zz.p;
  blocks.yy.fill([&](Index row, Index column) { return covariance(y[column], y[row]); });
  blocks.zz.fill([&](Index row, Index column) { return covariance(z[column], z[row]); });
  for (Index a = 0; a < k; ++a) {
    for (Index b = 0; b < m; ++b) blocks.yz[a + b * k] = covariance(z[b], y[a]);
  }
}

// Turns yy into the Schur complement, or fails and leaves it as it is.
template <class T>
std::int32_t removeInfluence(const Blocks<T>& blocks) {
  const auto& [yy, zz, yz] = blocks;
  const Index k = yy.p, m = zz.p;
  if (const int failure = potrf(Triangle::upper, m, zz.cells, m)) {
    return statusOf(failure, SsStatusPartialPotrfFailure);
  }
  // With ZZ = U^T * U, substitution turns YZ into YZ * U^-1. The inverse of ZZ would lose twice the
  // digits.
  for (Index b = 0; b < m; ++b) {
    const T* const u = zz.cells + b * m;
    T* const column = yz + b * k;
    gemv<T>(k, b, -1, yz, k, u, 1, column);
    for (Index a = 0; a < k; ++a) column[a] /= u[b];
  }
  syrk<T>(Triangle::upper, Op::none, k, m, -1, yz, k, 1, yy.cells, k);
  return SsStatusOk;
}

template <class T>
std::int32_t partialCovariance(SSTask& task, std::uint64_t estimates, std::uint32_t method,
                               Threads) {
  const bool covariance = estimates & SsEstimatePartialCovariance,
             correlation = estimates & SsEstimatePartialCorrelation;
  if (const auto status = checkFields(task, covariance, correlation)) return status;
  if (!(method & SsMethodPlain)) return SsStatusBadMethod;
  Index p, k = 0, m = 0;
  if (readDimension(task, p)) return SsStatusBadPartialIndices;
  const auto roleOf = [&](Index j) { return wordAt(task, task.partialIndices, j); };
  for (Index j = 0; j < p; ++j) {
    k += roleOf(j) == kKept;
    m += roleOf(j) == kRemoved;
  }
  if (k == 0 || m == 0) return SsStatusBadPartialIndices;
  if (!covariance && !correlation) return SsStatusOk;

  const auto room = Block<T>::take(k + m, k + m);
  const auto variables = Block<Index>::take(k + m);
  if (!room || !variables) return SsStatusNoMemory;
  for (Index j = 0, nextY = 0, nextZ = k; j < p; ++j) {
    if (roleOf(j) == kKept) variables[nextY++] = j;
    if (roleOf(j) == kRemoved) variables[nextZ++] = j;
  }
  const auto input = task.covariance
                         ? matrixAt<T>(task, task.covariance, task.covarianceStoragePtr, p)
                         : matrixAt<T>(task, task.correlation, task.correlationStoragePtr, p);
  const Blocks<T> blocks(room.get(), k, m);
  gather(input, !task.covariance, variables.get(), variables.get() + k, blocks);

  const auto yy = [&](Index row, Index column) { return blocks.yy.at(row, column); };
  const auto output = [&](bool ofCovariance) {
    return ofCovariance ? matrixAt<T>(task, task.partialCovariance, task.partialCovStoragePtr, k)
                        : matrixAt<T>(task, task.partialCorrelation, task.partialCorStoragePtr, k);
  };
  if (const auto status = removeInfluence(blocks)) {
    // The caller is promised the covariance of Y then, if there is a full matrix to take it.
    const SymmetricMatrix<T> first = output(covariance);
    const bool takesIt = first.storage == SsMatrixStorage0 && first.cells != input.cells;
    if (takesIt && status != SsStatusNoMemory) first.fill(yy);
    return status;
  }
  if (covariance) output(true).fill(yy);
  if (correlation) {
    output(false).fill([&](Index row, Index column) {
      if (row == column) return yy(row, row);
      return static_cast<T>(yy(row, column) / deviationsOf(yy(column, column), yy(row, row)));
    });
  }
  return SsStatusOk;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(PartialCovariance, partialCovariance);
