// A cubic spline through 1000 points at a million sites.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <string>
#include <type_traits>
#include <vector>

#include "bench/datafit/plain_interpolate.h"
#include "bench/each.h"
#include "include/rud/datafit.h"

namespace {

constexpr int kPoints = 1000, kSites = 1000000;

template <class T>
struct Problem {
  std::vector<T> x, y, coeffs, at, results;
  DFTask* task = nullptr;

  explicit Problem(bool sorted)
      : x(kPoints), y(kPoints), coeffs(4 * (kPoints - 1)), at(kSites), results(kSites) {
    std::mt19937 random(1);
    std::uniform_real_distribution<T> within(0, 1);
    for (T& value : x) value = within(random);
    for (T& value : y) value = within(random);
    std::sort(x.begin(), x.end());
    for (T& site : at) site = x.front() + (x.back() - x.front()) * within(random);
    if (sorted) std::sort(at.begin(), at.end());
    if constexpr (std::is_same_v<T, double>) {
      rud_df_kernel_dNewTask1D(&task, kPoints, x.data(), 0, 1, y.data(), 0, 0);
      rud_df_kernel_dEditPPSpline1D(task, DfOrderCubic, DfTypeDefault, DfBoundaryFreeEnd, nullptr,
                                    0, nullptr, coeffs.data(), 0);
      rud_df_kernel_dDFBesselCubicSpline1D(task, 0, 0, nullptr);
    } else {
      rud_df_kernel_sNewTask1D(&task, kPoints, x.data(), 0, 1, y.data(), 0, 0);
      rud_df_kernel_sEditPPSpline1D(task, DfOrderCubic, DfTypeDefault, DfBoundaryFreeEnd, nullptr,
                                    0, nullptr, coeffs.data(), 0);
      rud_df_kernel_sDFBesselCubicSpline1D(task, 0, 0, nullptr);
    }
  }
  ~Problem() { rud_df_kernel_DeleteTask(&task); }

  void interpolate(std::int64_t siteHint) {
    const auto call = [&](auto entry) {
      entry(task, 0, 0, kSites, at.data(), siteHint, 0, nullptr, nullptr, results.data(), 0,
            nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
            nullptr);
    };
    if constexpr (std::is_same_v<T, double>) {
      call(rud_df_kernel_dDFInterpolate1D);
    } else {
      call(rud_df_kernel_sDFInterpolate1D);
    }
  }
};

template <class T, class Run>
void add(const std::string& name, bool sorted, Run run) {
  benchmark::RegisterBenchmark(("datafit/" + name).c_str(), [=](benchmark::State& state) {
    Problem<T> problem(sorted);
    for (auto _ : state) {
      run(problem);
      benchmark::ClobberMemory();
    }
    bench::showEach(state, kSites);
  });
}

template <class T>
void addAll(const std::string& type) {
  const auto plainly = [](Problem<T>& p) {
    plain::interpolate(kPoints, p.x.data(), p.coeffs.data(), kSites, p.at.data(), p.results.data());
  };
  add<T>(type + "/sorted/ours", true, [](Problem<T>& p) { p.interpolate(DfSitesSorted); });
  add<T>(type + "/sorted/plain", true, plainly);
  add<T>(type + "/random/ours", false, [](Problem<T>& p) { p.interpolate(0); });
  add<T>(type + "/random/plain", false, plainly);
  // The plain loop is spared the making of its sites: sorted/plain is the one to compare with.
  add<T>(type + "/uniform/ours", true, [](Problem<T>& p) {
    p.at[1] = p.x.back();
    p.interpolate(DfSitesUniform);
  });
}

const bool added = (addAll<double>("double"), addAll<float>("float"), true);

}  // namespace
