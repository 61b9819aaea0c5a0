// A cubic spline at a million sites, in calls of many or few; and the search of their cells alone.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <vector>

#include "bench/datafit/cubic.h"
#include "bench/datafit/plain_interpolate.h"
#include "bench/each.h"

namespace {

constexpr int kSites = 1 << 20;

// The sites of every call are new, so that no branch is learnt.
struct Shape {
  int points, sitesPerCall;
  bool sorted;
};

// run(cubic, count, sites, results, cells) makes one call.
template <class T, class Run>
void add(const std::string& name, Shape shape, Run run) {
  benchmark::RegisterBenchmark(("datafit/" + name).c_str(), [=](benchmark::State& state) {
    const int n = shape.sitesPerCall;
    bench::Cubic<T> cubic(shape.points);
    std::vector<T> at = cubic.draw(kSites), results(n);
    std::vector<std::int32_t> cells(n);
    for (auto from = at.begin(); shape.sorted && from < at.end(); from += n)
      std::sort(from, from + n);
    for (auto _ : state) {
      for (int i = 0; i < kSites; i += n) run(cubic, n, &at[i], results.data(), cells.data());
      benchmark::ClobberMemory();
    }
    bench::showEach(state, kSites);
  });
}

template <class T>
void addAll(const std::string& type) {
  const auto plainly = [](bench::Cubic<T>& cubic, int n, const T* at, T* results, void*) {
    plain::interpolate(cubic.x.size(), cubic.x.data(), cubic.coeffs.data(), n, at, results);
  };
  const auto ours = [](std::int64_t hint) {
    return [=](bench::Cubic<T>& cubic, int n, const T* at, T* results, void*) {
      const T ends[] = {0, cubic.x.back()};
      RUD_DF(DFInterpolate1D)
      (cubic.task, 0, 0, n, hint == DfSitesUniform ? ends : at, hint, 0, nullptr, nullptr, results,
       0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    };
  };
  const auto search = [](std::int64_t hint) {
    return [=](bench::Cubic<T>& cubic, int n, const T* at, T*, void* cells) {
      RUD_DF(DFSearch1D)(cubic.task, 0, n, at, hint, nullptr, cells, nullptr, nullptr, nullptr);
    };
  };
  const Shape sorted = {1000, kSites, true}, random = {1000, kSites, false};
  add<T>(type + "/sorted/ours", sorted, ours(DfSitesSorted));
  add<T>(type + "/sorted/plain", sorted, plainly);
  add<T>(type + "/random/ours", random, ours(0));
  add<T>(type + "/random/plain", random, plainly);
  // The plain loop is spared the making of its sites: sorted/plain is the one to compare with.
  add<T>(type + "/uniform/ours", sorted, ours(DfSitesUniform));

  // What it gains to say that sorted sites are sorted.
  for (const int points : {1000, 10000, 100000, 1000000}) {
    const Shape shape = {points, 2048, true};
    const std::string name = type + "/points" + std::to_string(points);
    add<T>(name + "/interpolate/hint", shape, ours(DfSitesSorted));
    add<T>(name + "/interpolate/none", shape, ours(0));
    add<T>(name + "/search/hint", shape, search(DfSitesSorted));
    add<T>(name + "/search/none", shape, search(0));
  }
}

const bool added = (addAll<double>("double"), addAll<float>("float"), true);

}  // namespace
