// Cubic splines through 1000 points, over random intervals of a mean length in cells.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "bench/datafit/cubic.h"
#include "bench/datafit/plain_integrate.h"
#include "bench/each.h"

namespace {

constexpr int kPoints = 1000, kIntervals = 20000;

template <class T>
void integrate(benchmark::State& state, int cells, int functions, bool plainly) {
  bench::Cubic<T> cubic(kPoints, functions);
  // Starts fall in the first 1 - 2 * share of the range and lengths reach 2 * share, so an
  // interval ends by the last point and the mean length is the share. For 300 cells the share is
  // 0.3: starts go up to 0.4 of the range, lengths up to 0.6. The share must stay under a half.
  const T share = T(cells) / kPoints;
  std::vector<T> a = cubic.draw(kIntervals, 1 - 2 * share), b = cubic.draw(kIntervals, 2 * share);
  // Until here b holds lengths, none negative, so a[i] <= b[i] as plain::integrate needs.
  for (int i = 0; i < kIntervals; ++i) b[i] += a[i];
  std::vector<T> results(functions * kIntervals);
  for (auto _ : state) {
    if (plainly) {
      for (int f = 0; f < functions; ++f) {
        // Each function has its own block of 4 * 999 coefficients and its own run of 20000
        // results.
        plain::integrate(kPoints, cubic.x.data(), &cubic.coeffs[4 * (kPoints - 1) * f], kIntervals,
                         a.data(), b.data(), &results[f * kIntervals]);
      }
    } else {
      RUD_DF(DFIntegrate1D)
      (cubic.task, 0, kIntervals, a.data(), 0, b.data(), 0, nullptr, nullptr, results.data(),
       DfStorageDefault, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
       nullptr);
    }
    benchmark::ClobberMemory();
  }
  bench::showEach(state, functions * kIntervals);
}

template <class T>
void addAll(const std::string& type) {
  for (const auto& [cells, functions] : {std::pair{1, 1}, {1, 16}, {15, 1}, {300, 1}}) {
    const std::string name = "datafit/" + type + "/integrate" + std::to_string(functions) +
                             "/cells" + std::to_string(cells);
    benchmark::RegisterBenchmark((name + "/ours").c_str(), integrate<T>, cells, functions, false);
    benchmark::RegisterBenchmark((name + "/plain").c_str(), integrate<T>, cells, functions, true);
  }
}

// Registers during static initialisation, before main runs the benchmarks.
const bool added = (addAll<double>("double"), addAll<float>("float"), true);

}  // namespace
