// Prices a European call option by Monte Carlo. Each thread skips ahead to its own block of one
// stream, so the price is the same to the last bit for any number of threads.
#include <rud/random.h>
#include <rud/vecmath.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numeric>
#include <thread>
#include <vector>

namespace {

// The right to buy a share for 105 in a year. It costs 100 today.
constexpr double kSpot = 100, kStrike = 105, kRate = 0.03, kVolatility = 0.2;
constexpr int kBatches = 1000, kPaths = 4096;  // paths in each batch

// Adds up the payoffs of each batch from first to end - 1 in sums[batch].
void simulate(int first, int end, double* sums) {
  StreamState* stream;
  const unsigned seed = 2024;
  if (__nepNewStreamEx(&stream, RngIdPhilox4x32x10, 1, &seed)) return;
  // ErfInv consumes exactly one number of the stream for each variate, so we know how far to skip.
  // It is also the method to use when variates are exponentiated: Box-Muller would bias the mean.
  __nepSkipAheadStream(stream, std::uint64_t{kPaths} * first);
  double growth[kPaths];
  for (int batch = first; batch < end; ++batch) {
    _nepdRngGaussian(RngGaussianErfInv, stream, kPaths, growth,
                     kRate - kVolatility * kVolatility / 2, kVolatility);
    _qordExp(kPaths, growth, growth);
    for (const double g : growth) sums[batch] += std::max(kSpot * g - kStrike, 0.0);
  }
  __nepDeleteStream(&stream);
}

double price(int threadCount) {
  std::vector<double> sums(kBatches);
  std::vector<std::thread> threads;
  for (int t = 0; t < threadCount; ++t) {
    threads.emplace_back(simulate, kBatches * t / threadCount, kBatches * (t + 1) / threadCount,
                         sums.data());
  }
  for (std::thread& thread : threads) thread.join();
  // Summing batch by batch keeps the rounding independent of the number of threads.
  return std::exp(-kRate) * std::accumulate(sums.begin(), sums.end(), 0.0) / kBatches / kPaths;
}

double blackScholes() {
  const double centre = (std::log(kSpot / kStrike) + kRate) / kVolatility;
  double d[] = {centre + kVolatility / 2, centre - kVolatility / 2};
  _qordCdfNorm(2, d, d);
  return kSpot * d[0] - kStrike * std::exp(-kRate) * d[1];
}

}  // namespace

int main() {
  const double alone = price(1);
  bool right = std::abs(alone - blackScholes()) < 0.03;  // five standard errors
  std::printf("closed form  %.4f\n1 thread     %.15f\n", blackScholes(), alone);
  for (const int threadCount : {2, 3, 8}) {
    const double together = price(threadCount);
    std::printf("%d threads    %.15f\n", threadCount, together);
    right = right && together == alone;
  }
  return right ? 0 : 1;
}
