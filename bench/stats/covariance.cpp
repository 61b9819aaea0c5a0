// Mahalanobis distances, and the pooled covariance of 8 groups by both ways of summing.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "bench/each.h"
#include "bench/stats/plain_covariance.h"
#include "tests/stats/data_set.h"

namespace {

using namespace rud;

constexpr int kGroups = 8;

// Both sides work on the same table, center, inverse and result buffer, and the task's pointers
// are set once before the loop, so a pass times nothing but the distances.
template <class T>
void distances(benchmark::State& state, int p, int n, bool ours) {
  DataSet<T> set(normalTable<T>(p, n));
  std::vector<T> center(p, 1), inverse(p * p, 0.25), result(n);
  // Ones on the diagonal over 0.25 elsewhere keep the matrix symmetric and positive definite: its
  // eigenvalues are 0.75 and 0.75 + 0.25 p, for p = 10 thus 0.75 and 3.25. No squared distance can
  // then be negative under the root.
  for (int j = 0; j < p; ++j) inverse[j * p + j] = 1;
  set.task->mahFirstPtr = set.integer(0);
  set.task->mahEndPtr = set.integer(n);
  set.task->mahCenter = center.data();
  set.task->mahInvCovariance = inverse.data();
  set.task->mahDistances = result.data();
  for (auto _ : state) {
    if (!ours) {
      plain::distances(n, p, set.x.data(), center.data(), inverse.data(), result.data());
    } else if (RUD_SS_ENTRY(T, MahDistance)(set.task)) {
      // Any status but zero marks the run as an error, so that a refused call isn't shown as a
      // fast one.
      state.SkipWithError("refused");
    }
  }
  bench::showEach(state, n);
}

template <class T>
void pooled(benchmark::State& state, int p, int n, bool ours) {
  DataSet<T> set(normalTable<T>(p, n));
  std::vector<T> mean(p), covariance(p * p);
  std::vector<int> groups(n);
  std::mt19937 random(1);
  // The remainder gives indices 0 to 7, as plain::pooledCovariance needs to address its means. The
  // fixed seed gives both sides the same groups, of about 12500 observations each when n is
  // 100000.
  for (int& group : groups) group = random() % kGroups;
  set.task->groupIndices = groups.data();
  set.task->pooledMean = mean.data();
  set.task->pooledCovariance = covariance.data();
  set.task->pooledCovStoragePtr = set.integer(SsMatrixStorage0);
  for (auto _ : state) {
    if (!ours) {
      plain::pooledCovariance(n, p, set.x.data(), kGroups, groups.data(), covariance.data());
    } else if (set.run(RUD_SS_ENTRY(T, PooledCovariance), SsEstimatePooledCovariance,
                       SsMethodRunning)) {
      state.SkipWithError("refused");
    }
  }
  bench::showEach(state, n);
}

template <class T>
void add(const std::string& type) {
  const auto time = [&](const char* name, auto call, int p, int n) {
    const std::string stem = type + name + "/" + std::to_string(p) + "x" + std::to_string(n);
    // Gives names such as dDistances/10x100000/ours, directly followed by its /plain partner.
    for (const bool ours : {true, false}) {
      benchmark::RegisterBenchmark((stem + (ours ? "/ours" : "/plain")).c_str(), call, p, n, ours)
          ->Unit(benchmark::kMillisecond);
    }
  };
  for (const int p : {10, 50}) {
    time("Distances", distances<T>, p, 100000);
    time("Pooled", pooled<T>, p, 100000);
    time("Pooled", pooled<T>, p, 400000);
  }
}

// The comma expression runs both registrations while the program's static objects are initialised,
// before main; the value itself carries nothing.
const bool added = (add<double>("d"), add<float>("s"), true);

}  // namespace
