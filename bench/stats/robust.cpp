// Outlier detection and the robust covariance of 10 variables, a tenth of the observations being
// far away. "each" must not grow with n.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "bench/each.h"
#include "bench/stats/plain_robust.h"
#include "stats/robust/biweight.h"
#include "tests/stats/data_set.h"

namespace {

using namespace rud;

constexpr int kVariables = 10;

template <class T, int kMethod, bool kPlain>
void measure(benchmark::State& state, int n) {
  // One method constant decides both which entry point runs and which plain function stands
  // against it.
  constexpr bool kOutliers = kMethod == SsMethodOutlierSubset;
  const int p = kVariables;
  DataSet<T> set(contaminatedTable<T>(p, n, 10));
  std::vector<T> marks(n), mean(p), covariance(p * p);
  // Outputs for both methods are attached whichever is timed; the call names the one that it
  // wants.
  set.task->outlierWeights = marks.data();
  set.task->robustMean = mean.data();
  set.task->robustCovariance = covariance.data();
  set.task->robustCovStoragePtr = set.integer(SsMatrixStorage0);
  const auto entry =
      kOutliers ? RUD_SS_ENTRY(T, OutliersDetection) : RUD_SS_ENTRY(T, RobustCovariance);
  for (auto _ : state) {
    // kPlain and kOutliers are known at compile time, so these tests cost nothing in the loop.
    if (!kPlain) {
      if (set.run(entry, 0, kMethod)) state.SkipWithError("refused");
    } else if (kOutliers) {
      plain::outlierMarks(p, set.x);
    } else {
      // The constants are computed inside the loop and belong to the time of the plain side. The
      // second argument stays just under one half: 9990 / 20000 = 0.4995 for n = 10000.
      const auto [M, c] = biweightFor(p, (n - p) / (2.0 * n), 0.001);
      plain::robustCovariance(p, set.x, M, c);
    }
  }
  bench::showEach(state, n);
}

template <class T>
void add(const std::string& type) {
  // A tenfold step in n, so that a growing "each" would show.
  for (const int n : {10000, 100000}) {
    // The exact function type of the last parameter selects an instantiation of measure, and the
    // names come out as dOutliers/10000/ours.
    const auto time = [&](const char* name, const char* side,
                          void (*call)(benchmark::State&, int)) {
      benchmark::RegisterBenchmark((type + name + std::to_string(n) + side).c_str(), call, n)
          ->Unit(benchmark::kMillisecond);
    };
    time("Outliers/", "/ours", measure<T, SsMethodOutlierSubset, false>);
    time("Outliers/", "/plain", measure<T, SsMethodOutlierSubset, true>);
    time("RobustCovariance/", "/ours", measure<T, SsMethodRobustCov, false>);
    time("RobustCovariance/", "/plain", measure<T, SsMethodRobustCov, true>);
  }
}

// Registration takes place during static initialisation, before main.
const bool added = (add<double>("d"), add<float>("s"), true);

}  // namespace
