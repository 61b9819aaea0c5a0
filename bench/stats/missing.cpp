// One imputation after 10 iterations of EM and 10 of the chain. With 30 variables and 30 % of the
// values missing nearly every observation has a pattern of its own; "each" must not grow with n.
#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "bench/each.h"
#include "bench/stats/plain_missing.h"
#include "include/rud/stats.h"

namespace {

constexpr int kIterations = 10;

// The last member is the share of missing values, so {2000, 30, 30} has about 18000 holes.
struct Size {
  int n, p, percent;
};

template <class T>
void ours(std::int32_t n, std::int32_t p, std::int32_t holes, T* x) {
  const std::int32_t storage = SsStorageColumns, paramCount = 5;
  // The count of holes travels as a T. A float holds integers exactly up to 16777216, far above
  // the roughly 180000 holes of the largest size here.
  const T params[] = {kIterations, kIterations, 1e-30, 1, static_cast<T>(holes)};
  std::vector<T> simulations(holes);
  // The three entry points are parameters, so that double and float share one sequence: create the
  // task, attach the parameters, compute, delete. All of it is timed.
  const auto run = [&](auto newTask, auto edit, auto method) {
    SSTask* task;
    newTask(&task, &p, &n, &storage, x, nullptr, nullptr, 0);
    edit(task, &paramCount, params, nullptr, nullptr, nullptr, nullptr, &holes, simulations.data(),
         nullptr, nullptr);
    if (method(task, 0, 0, SsMethodImpute, 0, nullptr) != SsStatusOk) std::abort();
    __nepSSDeleteTask(&task);
  };
  // The branch must be decided at compile time: the entry points of the other type wouldn't accept
  // x and params.
  if constexpr (sizeof(T) == 8) {
    run(__nepdSSNewTask, __nepdSSEditMissingVals, _nepdSSMissingValues);
  } else {
    run(__nepsSSNewTask, __nepsSSEditMissingVals, _nepsSSMissingValues);
  }
}

template <class T, bool kPlain>
void missingValues(benchmark::State& state, Size size) {
  const auto [n, p, percent] = size;
  std::mt19937 random(1);
  std::normal_distribution<T> normal;
  std::vector<T> data, x;
  int holes = 0;
  for (int i = 0; i < n; ++i) {
    // One draw shared by the whole observation correlates the variables. Each has variance 2 and
    // each pair covariance 1, a correlation of 0.5, so the observed values do tell something about
    // the missing ones.
    const T common = normal(random);
    for (int j = 0; j < p; ++j) {
      const bool missing = static_cast<int>(random() % 100) < percent;
      // A NaN marks the hole. plain::impute looks for it with std::isnan, which takes either sign.
      data.push_back(missing ? std::copysign(T{NAN}, T{-1}) : common + normal(random));
      holes += missing;
    }
  }
  for (auto _ : state) {
    // A fresh copy for every pass, because plain::impute writes its draws over the NaNs and a
    // second pass would find no holes. The copying is timed on both sides.
    x = data;
    if (kPlain) {
      plain::impute(n, p, x.data(), kIterations, kIterations);
    } else {
      ours(n, p, holes, x.data());
    }
  }
  bench::showEach(state, n);
}

template <class T>
void add(const std::string& type) {
  // The last two sizes differ only in n, by a factor of ten, which makes their "each" comparable.
  for (const Size size : {Size{100000, 10, 5}, {2000, 30, 30}, {20000, 30, 30}}) {
    const std::string name =
        type + "MissingValues/" + std::to_string(size.n) + "x" + std::to_string(size.p);
    benchmark::RegisterBenchmark((name + "/ours").c_str(), missingValues<T, false>, size)
        ->Unit(benchmark::kMillisecond);
    benchmark::RegisterBenchmark((name + "/plain").c_str(), missingValues<T, true>, size)
        ->Unit(benchmark::kMillisecond);
  }
}

// Registers everything before main, through the initialiser of a constant that holds no other
// information.
const bool added = (add<double>("d"), add<float>("s"), true);

}  // namespace
