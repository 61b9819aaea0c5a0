// Two passes over the observations, which stand one after the other unless a name says otherwise.
#include "bench/stats/plain.h"

#include <vector>

namespace plain {
namespace {

// Goes through x in the order of memory, one observation at a time, adding to all p sums; n must
// not be zero.
template <class T>
void means(int n, int p, const T* x, T* mean) {
  for (int j = 0; j < p; ++j) mean[j] = 0;
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) mean[j] += x[i * p + j];
  }
  for (int j = 0; j < p; ++j) mean[j] /= n;
}

}  // namespace

// The mean is known before the squares are summed, which avoids subtracting two large, nearly
// equal sums. The divisor n - 1 asks for at least two observations.
template <class T>
void variance(int n, int p, const T* x, T* mean, T* variance) {
  means(n, p, x, mean);
  for (int j = 0; j < p; ++j) variance[j] = 0;
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) {
      const T d = x[i * p + j] - mean[j];
      variance[j] += d * d;
    }
  }
  for (int j = 0; j < p; ++j) variance[j] /= n - 1;
}

template <class T>
void rowVariance(int n, int p, const T* x, T* mean, T* variance) {
  // Each variable's n values are contiguous here, so x moves on by n and the inner loops run along
  // one variable.
  for (int j = 0; j < p; ++j, x += n) {
    T sum = 0, squares = 0;
    for (int i = 0; i < n; ++i) sum += x[i];
    mean[j] = sum / n;
    for (int i = 0; i < n; ++i) squares += (x[i] - mean[j]) * (x[i] - mean[j]);
    variance[j] = squares / (n - 1);
  }
}

template <class T>
void covariance(int n, int p, const T* x, T* mean, T* covariance) {
  means(n, p, x, mean);
  for (int j = 0; j < p * p; ++j) covariance[j] = 0;
  std::vector<T> d(p);
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) d[j] = x[i * p + j] - mean[j];
    for (int j = 0; j < p; ++j) {
      // Only the lower triangle is summed, since the matrix is symmetric; the loop below fills the
      // rest.
      for (int k = 0; k <= j; ++k) covariance[j * p + k] += d[j] * d[k];
    }
  }
  for (int j = 0; j < p; ++j) {
    for (int k = 0; k <= j; ++k) {
      // The division happens first and its result is then copied across the diagonal. For k = j
      // both names are the same element, which is still divided only once.
      covariance[k * p + j] = covariance[j * p + k] /= n - 1;
    }
  }
}

// The header only declares the templates, so the types that other files use must be instantiated
// here or they won't link.
template void variance(int, int, const float*, float*, float*);
template void variance(int, int, const double*, double*, double*);
template void rowVariance(int, int, const float*, float*, float*);
template void rowVariance(int, int, const double*, double*, double*);
template void covariance(int, int, const float*, float*, float*);
template void covariance(int, int, const double*, double*, double*);

}  // namespace plain
