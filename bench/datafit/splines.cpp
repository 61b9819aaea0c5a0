// Splines through 1000 points at unequal steps, for one function and for sixteen.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <vector>

#include "bench/datafit/plain_splines.h"
#include "bench/each.h"
#include "include/rud/datafit.h"

namespace {

constexpr int kPoints = 1000;

template <class T>
struct Data {
  std::vector<T> x, y, coeffs;

  explicit Data(int functions) : x(kPoints), y(functions * kPoints), coeffs(4 * y.size()) {
    std::mt19937 random(1);
    std::uniform_real_distribution<T> within(1, 2);
    for (int i = 1; i < kPoints; ++i) x[i] = x[i - 1] + within(random);
    for (T& value : y) value = within(random);
  }
};

template <class T>
void plainly(benchmark::State& state, int functions) {
  Data<T> data(functions);
  std::vector<T> scratch(2 * kPoints);
  for (auto _ : state) {
    for (int f = 0; f < functions; ++f) {
      plain::cubicSpline(kPoints, data.x.data(), &data.y[f * kPoints], scratch.data(),
                         &data.coeffs[4 * f * kPoints]);
    }
  }
  bench::showEach(state, functions * kPoints);
}

template <class T>
void addAll(const std::string& type, auto newTask, auto describe, auto cubic, auto quadratic) {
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
    const std::string name = "datafit/" + type + "/construct" + std::to_string(functions) + "/";
    benchmark::RegisterBenchmark((name + "plain").c_str(), plainly<T>, functions);
    for (const auto& kind : kinds) {
      benchmark::RegisterBenchmark((name + kind.name).c_str(), [=](benchmark::State& state) {
        Data<T> data(functions);
        const T ends[] = {0, 0};
        DFTask* task;
        newTask(&task, kPoints, data.x.data(), 0, functions, data.y.data(), 0, 0);
        describe(task, kind.order, kind.type, kind.boundary, ends, 0, nullptr, data.coeffs.data(),
                 0);
        rud_df_kernel_iEditVal(task, DfParamInnerCondType, DfInnerCondKnotsBit);
        const auto build = kind.order == DfOrderCubic ? cubic : quadratic;
        for (auto _ : state) {
          if (build(task, 0, 0, nullptr) != DfStatusOk) state.SkipWithError("refused");
        }
        bench::showEach(state, functions * kPoints);
        rud_df_kernel_DeleteTask(&task);
      });
    }
  }
}

const bool added =
    (addAll<double>("double", rud_df_kernel_dNewTask1D, rud_df_kernel_dEditPPSpline1D,
                    rud_df_kernel_dDFNaturalCubicSpline1D, rud_df_kernel_dDFQuadraticSpline1D),
     addAll<float>("float", rud_df_kernel_sNewTask1D, rud_df_kernel_sEditPPSpline1D,
                   rud_df_kernel_sDFNaturalCubicSpline1D, rud_df_kernel_sDFQuadraticSpline1D),
     true);

}  // namespace
