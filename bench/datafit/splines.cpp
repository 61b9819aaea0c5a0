// Splines through 1000 points at unequal steps, for one function and for sixteen.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "bench/datafit/cubic.h"
#include "bench/datafit/plain_splines.h"
#include "bench/each.h"

namespace {

constexpr int kPoints = 1000;

template <class T>
void plainly(benchmark::State& state, int functions) {
  // Building this object also builds a spline, outside the timing; the plain loop then overwrites
  // its coefficients.
  bench::Cubic<T> data(kPoints, functions);
  std::vector<T> scratch(2 * kPoints);
  for (auto _ : state) {
    for (int f = 0; f < functions; ++f) {
      plain::cubicSpline(kPoints, data.x.data(), &data.y[f * kPoints], scratch.data(),
                         &data.coeffs[4 * f * (kPoints - 1)]);
    }
  }
  bench::showEach(state, functions * kPoints);
}

template <class T>
void addAll(const std::string& type) {
  const struct {
    const char* name;
    std::int64_t order, type, boundary;
  } kinds[] = {
      {"natural", DfOrderCubic, DfTypeDefault, DfBoundaryFreeEnd},
      {"quadratic", DfOrderQuadratic, DfTypeDefault, DfBoundaryQuadEndValue},
      {"subbotin", DfOrderQuadratic, DfTypeSubbotin,
       DfBoundarySecondDerivLeft + DfBoundarySecondDerivRight},
  };
  for (const int functions : {1, 16}) {
    // The one plain case is the peer of all three kinds: for construct16/natural the table in
    // bench/main.cpp drops the last part and finds construct16/plain.
    const std::string name = "datafit/" + type + "/construct" + std::to_string(functions) + "/";
    benchmark::RegisterBenchmark((name + "plain").c_str(), plainly<T>, functions);
    for (const auto& kind : kinds) {
      // The capture copies kind and functions, since the benchmark runs after this function and
      // its array are gone.
      benchmark::RegisterBenchmark((name + kind.name).c_str(), [=](benchmark::State& state) {
        bench::Cubic<T> data(kPoints, functions);
        const T ends[] = {0, 0};
        // Edits the task that the constructor had set up for a Bessel spline, so this must come
        // before the build. Both boundary values are zero.
        RUD_DF(EditPPSpline1D)
        (data.task, kind.order, kind.type, kind.boundary, ends, 0, nullptr, data.coeffs.data(), 0);
        rud_df_kernel_iEditVal(data.task, DfParamInnerCondType, DfInnerCondKnotsBit);
        // Both quadratic kinds share one builder, picked before the timed loop; what was set in
        // the task tells them apart.
        const auto build = kind.order == DfOrderCubic ? RUD_DF(DFNaturalCubicSpline1D)
                                                      : RUD_DF(DFQuadraticSpline1D);
        for (auto _ : state) {
          // Without this check a refused build would pass for a fast one.
          if (build(data.task, 0, 0, nullptr) != DfStatusOk) state.SkipWithError("refused");
        }
        bench::showEach(state, functions * kPoints);
      });
    }
  }
}

const bool added = (addAll<double>("double"), addAll<float>("float"), true);

}  // namespace
