// Symmetric matrices as references, and as a caller would lay them out.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

#include "tests/stats/data_set.h"

namespace rud {

using Exact = __float128;
using ExactMatrix = std::vector<std::vector<Exact>>;

inline ExactMatrix matrixOf(int p, auto element) {
  ExactMatrix matrix(p, std::vector<Exact>(p));
  for (int i = 0; i < p; ++i) {
    for (int j = 0; j < p; ++j) matrix[i][j] = element(i, j);
  }
  return matrix;
}

// Row after row, whatever the layout keeps of it.
template <class T>
std::vector<T> laidOut(const ExactMatrix& matrix, int layout) {
  const int p = matrix.size();
  std::vector<T> cells;
  for (int i = 0; i < p; ++i) {
    const int first = layout == SsMatrixStorage2 ? i : 0;
    const int last = layout == SsMatrixStorage1 ? i : p - 1;
    for (int j = first; j <= last; ++j) cells.push_back(static_cast<T>(matrix[i][j]));
  }
  cells.shrink_to_fit();
  return cells;
}

template <class T>
std::vector<T> untouchedMatrix(int p, int layout) {
  return laidOut<T>(matrixOf(p, [](int, int) { return kUntouched; }), layout);
}

template <class T>
bool untouched(const std::vector<T>& cells) {
  return cells == std::vector<T>(cells.size(), kUntouched);
}

// Within so many epsilons, of the expected value where that exceeds 1. A NaN expects a NaN.
template <class T>
testing::AssertionResult near(const std::vector<T>& actual, const std::vector<T>& expected,
                              double epsilons) {
  if (actual.size() != expected.size()) return testing::AssertionFailure() << "sizes differ";
  for (std::size_t i = 0; i < actual.size(); ++i) {
    const double unit = std::numeric_limits<T>::epsilon() * std::fmax(1, std::abs(expected[i]));
    const double error = std::abs(actual[i] - expected[i]) / unit;
    if (std::isnan(expected[i]) ? !std::isnan(actual[i]) : !(error <= epsilons)) {
      return testing::AssertionFailure() << "cell " << i << " is " << actual[i] << ", not "
                                         << expected[i] << ": " << error << " epsilons";
    }
  }
  return testing::AssertionSuccess();
}

}  // namespace rud
