/*
 * Offers the reference implementation of the tests as two free functions that the benchmarks can
 * time. Each call builds a Sample from the data and returns one of its results.
 */
#include "bench/stats/plain_robust.h"

#include "tests/stats/robust_reference.h"

namespace plain {

template <class T>
std::vector<T> outlierMarks(int p, const std::vector<T>& x) {
  // Every observation starts with weight 1.
  return Sample(p, x).outlierMarks(std::vector<T>(x.size() / p, 1), false, 0.05, 0.005);
}

template <class T>
std::vector<T> robustCovariance(int p, const std::vector<T>& x, double M, double c) {
  return Sample(p, x).robustEstimate(M, c, 0.001, 100).covariance;
}

template std::vector<float> outlierMarks(int, const std::vector<float>&);
template std::vector<double> outlierMarks(int, const std::vector<double>&);
template std::vector<float> robustCovariance(int, const std::vector<float>&, double, double);
template std::vector<double> robustCovariance(int, const std::vector<double>&, double, double);

}  // namespace plain
