// Mahalanobis distances, and the pooled covariance of 8 groups by both ways of summing.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "bench/stats/plain_covariance.h"
#include "tests/stats/data_set.h"

namespace {

using namespace rud;

constexpr int kGroups = 8;

// The arguments are p and n.
template <class T, bool kPlain>
void distances(benchmark::State& state) {
  const int p = state.range(0), n = state.range(1);
  DataSet<T> set(normalTable<T>(p, n));
  std::vector<T> center(p, 1), inverse(p * p, 0.25), result(n);
  for (int j = 0; j < p; ++j) inverse[j * p + j] = 1;
  set.task->mahFirstPtr = set.integer(0);
  set.task->mahEndPtr = set.integer(n);
  set.task->mahCenter = center.data();
  set.task->mahInvCovariance = inverse.data();
  set.task->mahDistances = result.data();
  for (auto _ : state) {
    if (kPlain) {
      plain::distances(n, p, set.x.data(), center.data(), inverse.data(), result.data());
    } else if (RUD_SS_ENTRY(T, MahDistance)(set.task)) {
      state.SkipWithError("refused");
    }
  }
}

template <class T, bool kPlain>
void pooled(benchmark::State& state) {
  const int p = state.range(0), n = state.range(1);
  DataSet<T> set(normalTable<T>(p, n));
  std::vector<T> mean(p), covariance(p * p);
  std::vector<int> groups(n);
  std::mt19937 random(1);
  for (int& group : groups) group = random() % kGroups;
  set.task->groupIndices = groups.data();
  set.task->pooledMean = mean.data();
  set.task->pooledCovariance = covariance.data();
  set.task->pooledCovStoragePtr = set.integer(SsMatrixStorage0);
  for (auto _ : state) {
    if (kPlain) {
      plain::pooledCovariance(n, p, set.x.data(), kGroups, groups.data(), covariance.data());
    } else if (set.run(RUD_SS_ENTRY(T, PooledCovariance), SsEstimatePooledCovariance,
                       SsMethodRunning)) {
      state.SkipWithError("refused");
    }
  }
}

template <class T>
void add(const std::string& type) {
  const auto time = [&](const char* name, void (*call)(benchmark::State&),
                        const std::vector<std::int64_t>& counts) {
    benchmark::RegisterBenchmark((type + name).c_str(), call)
        ->ArgsProduct({{10, 50}, counts})
        ->Unit(benchmark::kMillisecond);
  };
  time("Distances", distances<T, false>, {100000});
  time("Distances/plain", distances<T, true>, {100000});
  time("Pooled", pooled<T, false>, {100000, 400000});
  time("Pooled/plain", pooled<T, true>, {100000, 400000});
}

const bool added = (add<double>("d"), add<float>("s"), true);

}  // namespace
