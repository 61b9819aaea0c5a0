// From accumulated observations to estimates, and back.

#include <algorithm>
#include <cmath>

#include "core/linalg.h"
#include "stats/basic.h"
#include "stats/covariance/matrix_storage.h"
#include "vecmath/frame/inner_calls.h"

namespace rud {
namespace {

void invSqrt(std::int32_t n, double* x) { kernel(rud_qor_kernel_dInvSqrt_ttab, kSlotLA, n, x, x); }
void invSqrt(std::int32_t n, float* x) { kernel(rud_qor_kernel_sInvSqrt_ttab, kSlotLA, n, x, x); }

// Of variances and covariances: W - W2 / W, which for one observation is 0 however that rounds.
template <class T>
T divisorOf(T W, T W2) {
  return W2 > 0 && W * W == W2 ? 0 : W - W2 / W;
}

// element(row, column) gives the elements with column <= row.
template <class T, class Element>
void writeMatrix(const SSTask& task, Index p, int estimate, int storage, Element element) {
  const SymmetricMatrix<T> matrix = {outputOf<T>(task, estimate), storage, p};
  for (Index r = 0; r < p; ++r) {
    if (!isIncluded(task, r)) continue;
    for (Index c = 0; c <= r; ++c) {
      if (isIncluded(task, c)) matrix.set(r, c, element(r, c));
    }
  }
}

template <class T>
void writeMatrices(const SSTask& task, Estimates needed, Method method, Index p, Index width,
                   const Accumulators<T>& set) {
  const T W = set.weights[0], W2 = set.weights[1];
  const T divisor = W > 0 ? divisorOf(W, W2) : 1;
  const auto storageOf = [&](const void* code) { return matrixStorage(wordAt(task, code)); };
  const int layout =
      method == Method::fromSums ? storageOf(task.crossProductStoragePtr) : int{SsMatrixStorage0};
  const auto sum = [&](Index r, Index c) { return set.products[cellOf(layout, width, r, c)]; };

  if (has(needed, kCorrelation)) {
    // Variables that are left out must not report errors.
    T* const d = set.pairs;
    for (Index i = 0; i < p; ++i) d[i] = isIncluded(task, i) ? sum(i, i) : 1;
    invSqrt(static_cast<std::int32_t>(p), d);
    const int storage = storageOf(task.correlationStoragePtr);
    writeMatrix<T>(task, p, kCorrelation, storage, [&](Index r, Index c) {
      if (r == c) return perWeight(sum(r, r), divisor);
      return storage == SsMatrixStorage2 ? sum(r, c) * d[c] * d[r] : sum(r, c) * d[r] * d[c];
    });
  }
  if (has(needed, kCovariance)) {
    writeMatrix<T>(task, p, kCovariance, storageOf(task.covarianceStoragePtr),
                   [&](Index r, Index c) { return perWeight(sum(r, c), divisor); });
  }
  if (has(needed, kCrossProduct)) {
    writeMatrix<T>(task, p, kCrossProduct, storageOf(task.crossProductStoragePtr), sum);
  }
}

// c3 / c2^1.5
template <class T>
T skewness(T c2, T c3) {
  const T cube = c2 * c2 * c2;
  if (std::isnormal(cube)) return static_cast<T>(c3 / std::sqrt(double{cube}));
  return static_cast<T>(c3 / (c2 * std::sqrt(double{c2})));
}

// A single observation deviates from its own mean by no more than rounding, which was divided by 0.
// What it deviated from a given mean only its own task remembers: the estimate is infinite.
template <class T>
bool wasZero(Method method, T estimate, T divisor) {
  return divisor == 0 && (method != Method::givenMeans || std::isnan(estimate));
}

template <class T>
void restoreProducts(const SSTask& task, Estimates needed, const Job<T>& job, const Memo<T>& memo,
                     const Accumulators<T>& set) {
  const int estimate = has(needed, kCrossProduct) ? kCrossProduct
                       : has(needed, kCovariance) ? kCovariance
                                                  : kCorrelation;
  const void* code = estimate == kCrossProduct ? task.crossProductStoragePtr
                     : estimate == kCovariance ? task.covarianceStoragePtr
                                               : task.correlationStoragePtr;
  const int storage = matrixStorage(wordAt(task, code));
  const T* const matrix = outputOf<T>(task, estimate);
  const auto element = [&](Index r, Index c) { return matrix[cellOf(storage, job.p, r, c)]; };
  const T W = set.weights[0], divisor = divisorOf(W, set.weights[1]);
  for (Index r = 0; r < job.p; ++r) {
    for (Index c = 0; c <= r; ++c) {
      T& sum = set.products[r * job.width + c];
      if (estimate == kCrossProduct) {
        sum = element(r, c);
      } else if (memo.products) {
        sum = memo.products[r * job.p + c];
      } else if (wasZero(job.method, element(r, c), divisor)) {
        continue;
      } else if (estimate == kCovariance || r == c) {
        sum = element(r, c) * divisor;
      } else {
        // A variable that was constant so far has no correlations. Rounding may even have left it a
        // variance below 0.
        const T a = element(r, r), b = element(c, c);
        if (!(a > 0 && b > 0)) continue;
        sum = productSum(element(r, c), deviationsOf(a, b), divisor);
      }
    }
  }
  if (job.method == Method::givenMeans && memo.means) {
    // From deviations from the means of the call before to those from the means of this one.
    for (Index j = 0; j < job.p; ++j) set.pairs[j] = memo.means[j] - job.means[j];
    syr(Triangle::upper, job.p, W, set.pairs, set.products, job.width);
  }
}

}  // namespace

template <class T>
void write(const SSTask& task, Estimates needed, Method method, Index p, Index width,
           const Accumulators<T>& set) {
  if (needed & of(kCovariance, kCorrelation, kCrossProduct)) {
    writeMatrices(task, needed, method, p, width, set);
  }

  const T W = set.weights[0], W2 = set.weights[1];
  if (method == Method::givenMeans) needed &= ~of(kMean);
  if (method == Method::fromSums) needed &= of(kSum) - 1;
  for (Index j = 0; j < p; ++j) {
    if (!isIncluded(task, j)) continue;
    const auto put = [&](int estimate, T value) {
      if (has(needed, estimate)) outputOf<T>(task, estimate)[j] = value;
    };
    T values[kKept];
    for (int k = 0; k < kKept; ++k) values[k] = set.values[k] ? set.values[k][j] : 0;
    for (int k = kMean; k <= kRaw4; ++k) {
      if (method == Method::fromSums) values[k] = meanOf(values[k], W);
      put(k, values[k]);
      put(kSum + k, W * values[k]);
    }

    // The unbiased variance has another divisor than the other moments. Quotients that nobody needs
    // may be 0 / 0, and callers may have exceptions unmasked.
    const T m = values[kMean], r2 = values[kRaw2], r3 = values[kRaw3], r4 = values[kRaw4];
    T c2 = values[kCentral2], c3 = values[kCentral3], c4 = values[kCentral4];
    if (method == Method::plain) {
      c2 = r2 - m * m;
      c3 = r3 - 3 * r2 * m + 2 * m * m * m;
      c4 = r4 - 4 * r3 * m + 6 * r2 * m * m - 3 * m * m * m * m;
      put(kSum + kCentral2, c2 * W);
      put(kSum + kCentral3, c3 * W);
      put(kSum + kCentral4, c4 * W);
      if (has(needed, kCentral2)) c2 *= W * W / (W * W - W2);
    } else {
      put(kSum + kCentral2, c2);
      put(kSum + kCentral3, c3);
      put(kSum + kCentral4, c4);
      if (has(needed, kCentral2)) c2 *= W / (W * W - W2);
      c3 = perWeight(c3, W);
      c4 = perWeight(c4, W);
    }
    put(kCentral2, c2);
    put(kCentral3, c3);
    put(kCentral4, c4);
    if (has(needed, kKurtosis)) put(kKurtosis, c4 / (c2 * c2) - 3);
    if (has(needed, kSkewness)) put(kSkewness, skewness(c2, c3));
    if (has(needed, kVariation)) put(kVariation, static_cast<T>(std::sqrt(double{c2}) / m));
  }
}

template <class T>
void restore(const SSTask& task, Estimates needed, const Job<T>& job, const Accumulators<T>& set) {
  const T W = set.weights[0], W2 = set.weights[1];
  const Memo<T> memo = recall(task, needed, job, set.weights);
  const auto source = [&](int k) {
    return memo.sums[k] ? memo.sums[k] : sourceOf<T>(task, needed, k);
  };
  for (int k = job.method == Method::givenMeans ? kRaw2 : kMean; k < kKept; ++k) {
    const T* from = source(k);
    if (!set.values[k] || !from) continue;
    const bool isSum = memo.sums[k] || has(needed, kSum + k);
    for (Index j = 0; j < job.p; ++j) {
      T& value = set.values[k][j];
      if (k <= kRaw4) {
        value = isSum ? perWeight(from[j], W) : from[j];
      } else if (isSum) {
        value = from[j];
      } else if (k > kCentral2) {
        value = from[j] * W;
      } else if (!wasZero(job.method, from[j], W * W - W2)) {
        value = secondSum(from[j], W, W2);
      }
    }
  }
  if (job.method == Method::running) {
    // A series from another task: central sums without an output come from the raw moments, at the
    // cost of the digits that cancel.
    for (int k : {kCentral2, kCentral3}) {
      if (!set.values[k] || source(k) || !source(kRaw2)) continue;
      for (Index j = 0; j < job.p; ++j) {
        const double m = set.values[kMean][j], r2 = set.values[kRaw2][j];
        const double r3 = set.values[kRaw3] ? set.values[kRaw3][j] : 0;
        set.values[k][j] =
            static_cast<T>(W * (k == kCentral2 ? r2 - m * m : r3 - 3 * m * r2 + 2 * m * m * m));
      }
    }
  }
  if (job.products) restoreProducts(task, needed, job, memo, set);

  // The sum of a constant has rounded it; its mean has not.
  if (!has(needed, kMean) || !has(needed, kSum)) return;
  for (Index j = 0; j < job.p; ++j) {
    const T mean = outputOf<T>(task, kMean)[j];
    if (isConstant(job, set, j) && W * mean == source(kMean)[j]) set.values[kMean][j] = mean;
  }
}

#define RUD_SS_ESTIMATES(T)                                                                    \
  template void write(const SSTask&, Estimates, Method, Index, Index, const Accumulators<T>&); \
  template void restore(const SSTask&, Estimates, const Job<T>&, const Accumulators<T>&);
RUD_SS_ESTIMATES(float)
RUD_SS_ESTIMATES(double)

}  // namespace rud
