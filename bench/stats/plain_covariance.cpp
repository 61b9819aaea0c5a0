// Over observations that stand one after the other.
#include <cmath>
#include <vector>

#include "bench/stats/plain_covariance.h"

namespace plain {

// Reads the lower triangle of a symmetric inverse and counts each element beside the diagonal
// twice. With ones on the diagonal, 0.25 beside it and d = (1, 2), the first row adds 1, the
// second (2 * 0.25 + 2) * 2 = 5, and the distance is the root of 6.
template <class T>
void distances(int n, int p, const T* x, const T* center, const T* inverse, T* distances) {
  std::vector<T> d(p);
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) d[j] = x[i * p + j] - center[j];
    T square = 0;
    for (int j = 0; j < p; ++j) {
      T row = 0;
      for (int k = 0; k < j; ++k) row += inverse[j * p + k] * d[k];
      square += (2 * row + inverse[j * p + j] * d[j]) * d[j];
    }
    distances[i] = std::sqrt(square);
  }
}

template <class T>
void pooledCovariance(int n, int p, const T* x, int groupCount, const int* groups, T* covariance) {
  std::vector<T> means(groupCount * p), d(p), products(p * p);
  std::vector<int> sizes(groupCount);
  for (int i = 0; i < n; ++i) {
    ++sizes[groups[i]];
    for (int j = 0; j < p; ++j) means[groups[i] * p + j] += x[i * p + j];
  }
  // j / p is the group of an element: with p = 10, element 23 belongs to group 2. The means of an
  // empty group become NaN, but no observation reads them.
  for (int j = 0; j < groupCount * p; ++j) means[j] /= sizes[j / p];
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) d[j] = x[i * p + j] - means[groups[i] * p + j];
    for (int j = 0; j < p; ++j) {
      for (int k = 0; k <= j; ++k) products[j * p + k] += d[j] * d[k];
    }
  }
  // One mean was estimated for each group, so the divisor is n - groupCount and n must be larger
  // than groupCount.
  for (int j = 0; j < p; ++j) {
    for (int k = 0; k <= j; ++k) {
      covariance[k * p + j] = covariance[j * p + k] = products[j * p + k] / (n - groupCount);
    }
  }
}

template void distances(int, int, const float*, const float*, const float*, float*);
template void distances(int, int, const double*, const double*, const double*, double*);
template void pooledCovariance(int, int, const float*, int, const int*, float*);
template void pooledCovariance(int, int, const double*, int, const int*, double*);

}  // namespace plain
