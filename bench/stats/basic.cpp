// Mean and variance, and the covariance, of 10^6 observations: more than the caches hold.
#include <benchmark/benchmark.h>

#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "bench/stats/plain.h"
#include "tests/stats/data_set.h"

namespace {

using rud::byPrecision;

constexpr std::int32_t kObservations = 1000000;

// Block 0 runs on the calling thread and each other block on a thread of its own, all joined
// before returning, since they share the caller's context. Threads are started anew in each call,
// so their start is in the time; with one block there are none.
template <std::int32_t kThreads>
constexpr ThreadServices kRunner = {
    .run = nullptr,
    .runGrouped = nullptr,
    .runBlocks =
        [](std::int32_t count, void* context, BlockBody body) {
          std::vector<std::thread> others;
          for (std::int32_t b = 1; b < count; ++b) others.emplace_back(body, b, b, count, context);
          body(0, 0, count, context);
          for (std::thread& other : others) other.join();
        },
    .runExclusive = nullptr,
    .threadCount = [] { return kThreads; },
};

// One array per type, filled again when p changes, so a pointer from an earlier p does not
// survive. For double and p = 100 it takes 800 MB. The fixed seed makes the values, from 1 to 2,
// repeatable.
template <class T>
const std::vector<T>& observations(std::int32_t p) {
  static std::vector<T> x;
  if (x.size() != static_cast<std::size_t>(p) * kObservations) {
    x.resize(static_cast<std::size_t>(p) * kObservations);
    std::mt19937 random(1);
    for (T& value : x) value = 1 + static_cast<T>(random()) / static_cast<T>(0x1p32);
  }
  return x;
}

template <class T>
void add(std::int32_t p) {
  const std::string type = sizeof(T) == 8 ? "d" : "s", size = "/" + std::to_string(p) + "/";
  // Real time is measured, as the cases with 4 threads can work outside the calling thread too.
  const auto time = [&](const std::string& name, std::function<void(const T*)> call) {
    benchmark::RegisterBenchmark((type + name).c_str(),
                                 [=](benchmark::State& state) {
                                   // Fetched when the benchmark runs, not when it is registered,
                                   // and before the loop, so that filling is not timed.
                                   const T* x = observations<T>(p).data();
                                   for (auto _ : state) call(x);
                                 })
        ->Unit(benchmark::kMillisecond)
        ->UseRealTime();
  };
  const auto ours = [=](std::uint32_t estimates, std::uint32_t method, std::int32_t storage,
                        const ThreadServices& threads) {
    // The runner is held by reference and must outlive the registration, as kRunner does.
    return [=, &threads](const T* x) {
      const std::int32_t full = SsMatrixStorage0;
      // Allocation and the making and deletion of the task are timed in every call; the plain side
      // allocates its results too.
      std::vector<T> mean(p), raw(p), variance(p), covariance(p * p);
      SSTask* task;
      byPrecision<T>(__nepdSSNewTask, __nepsSSNewTask)(&task, &p, &kObservations, &storage, x,
                                                       nullptr, nullptr, 0);
      // The task gets pointers to these results, so the vectors must outlive the calculation. All
      // four are set, whichever estimate is asked for.
      task->mean = mean.data();
      task->rawMoment2 = raw.data();
      task->centralMoment2 = variance.data();
      task->covariance = covariance.data();
      task->covarianceStoragePtr = &full;
      RUD_SS_ENTRY(T, Basic)(task, estimates, 0, method, 0, &threads);
      __nepSSDeleteTask(&task);
    };
  };
  using Plain = void (*)(int, int, const T*, T*, T*);
  const auto theirs = [=](Plain call) {
    return [=](const T* x) {
      std::vector<T> mean(p), result(p * p);
      call(kObservations, p, x, mean.data(), result.data());
      benchmark::ClobberMemory();
    };
  };
  const struct {
    const char* name;
    std::uint32_t estimates;
    Plain plain;
  } cases[] = {{"Variance", SsEstimateCentralMoment2, plain::variance<T>},
               {"Covariance", SsEstimateCovariance, plain::covariance<T>}};
  for (const auto& c : cases) {
    const std::string name = c.name + size;
    time(name + "plain", theirs(c.plain));
    time(name + "running", ours(c.estimates, SsMethodRunning, SsStorageColumns, kRunner<1>));
    time(name + "running/4threads",
         ours(c.estimates, SsMethodRunning, SsStorageColumns, kRunner<4>));
    time(name + "plainmethod", ours(c.estimates, SsMethodPlain, SsStorageColumns, kRunner<1>));
    time(name + "rows", ours(c.estimates, SsMethodRunning, SsStorageRows, kRunner<1>));
  }
  // A peer for the variance by rows alone: the table tries rows/plain before the shorter plain, so
  // dVariance/10/rows meets this one, while dCovariance/10/rows falls back to
  // dCovariance/10/plain.
  time("Variance" + size + "rows/plain", theirs(plain::rowVariance<T>));
}

const bool added = [] {
  for (const std::int32_t p : {10, 100}) {
    add<double>(p);
    add<float>(p);
  }
  return true;
}();

}  // namespace
