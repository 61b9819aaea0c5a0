// For the benchmarks of data fitting: a cubic through random points, and sites within them.
#pragma once

#include <cstdint>
#include <random>
#include <type_traits>
#include <utility>
#include <vector>

#include "include/rud/datafit.h"

// The entry of this name for the type T.
#define RUD_DF(name) \
  std::get<std::is_same_v<T, float>>(std::make_pair(rud_df_kernel_d##name, rud_df_kernel_s##name))

namespace bench {

template <class T>
struct Cubic {
  std::vector<T> x, y, coeffs;
  DFTask* task = nullptr;

  explicit Cubic(int points, int functions = 1)
      : x(points), y(functions * points), coeffs(4 * functions * (points - 1)) {
    for (int i = 1; i < points; ++i) x[i] = x[i - 1] + T(0.1) + within_(random_);
    for (T& value : y) value = within_(random_);
    RUD_DF(NewTask1D)(&task, points, x.data(), 0, functions, y.data(), 0, 0);
    RUD_DF(EditPPSpline1D)
    (task, DfOrderCubic, DfTypeDefault, DfBoundaryFreeEnd, nullptr, 0, nullptr, coeffs.data(), 0);
    RUD_DF(DFBesselCubicSpline1D)(task, 0, 0, nullptr);
  }
  ~Cubic() { rud_df_kernel_DeleteTask(&task); }
  Cubic(const Cubic&) = delete;

  // From 0 to a share of the last point.
  std::vector<T> draw(int count, T share = 1) {
    std::vector<T> at(count);
    for (T& site : at) site = share * x.back() * within_(random_);
    return at;
  }

 private:
  std::mt19937 random_{1};
  std::uniform_real_distribution<T> within_{0, 1};
};

}  // namespace bench
