// A large covariance matrix on all cores. The library starts no threads: openmp_threads.h lends it
// those of OpenMP.
#include <rud/random.h>
#include <rud/stats.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "openmp_threads.h"

int main() {
  // Each observation is a random walk of 100 steps: the covariance of its places after i and j
  // steps is the smaller of i and j.
  const int p = 100, n = 200000;
  std::vector<double> x(p * n);
  StreamState* stream;
  const unsigned seed = 1;
  if (__nepNewStreamEx(&stream, RngIdPhilox4x32x10, 1, &seed)) return 1;
  _nepdRngGaussian(RngGaussianBoxMullerBoth, stream, p * n, x.data(), 0, 1);
  __nepDeleteStream(&stream);
  for (int i = 0; i < n; ++i) {
    for (int j = 1; j < p; ++j) x[i * p + j] += x[i * p + j - 1];
  }

  const int storage = SsStorageColumns, full = SsMatrixStorage0;
  std::vector<double> mean(p), covariance(p * p);
  SSTask* task;
  if (__nepdSSNewTask(&task, &p, &n, &storage, x.data(), nullptr, nullptr, 0)) return 1;
  __nepdSSEditCovCor(task, mean.data(), covariance.data(), &full, nullptr, nullptr);
  const int status =
      _nepdSSBasic(task, SsEstimateCovariance, 0, SsMethodRunning, 0, &kOpenMpThreads);
  __nepSSDeleteTask(&task);

  double worst = 0;  // in standard errors
  for (int i = 1; i <= p; ++i) {
    for (int j = 1; j <= i; ++j) {
      const double error = covariance[(i - 1) * p + j - 1] - j;
      worst = std::max(worst, std::abs(error) / std::sqrt((i * j + j * j) / double{n}));
    }
  }
  std::printf("Status %d on %d threads. The worst covariance is off by %.1f standard errors.\n",
              status, omp_get_max_threads(), worst);
  return status == SsStatusOk && worst < 5 ? 0 : 1;
}
