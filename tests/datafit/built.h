// For the tests of constructions: data to build on, and what the coefficients then stand for.
#pragma once

#include <algorithm>
#include <limits>
#include <random>

#include "tests/datafit/task.h"

namespace rud {

// Numbers between -1 and 1.
template <class T>
std::vector<T> draw(std::mt19937& random, std::size_t n) {
  std::vector<T> values(n);
  for (T& value : values) value = random() % 1000 / T(500) - 1;
  return values;
}

// Up to 8 points, and what a task is given for them.
template <class T>
struct Points {
  Points(std::int64_t n, bool uniform) : hint(uniform ? DfPartitionUniform : 0) {
    const T unequal[] = {-1, -0.625, 0, 0.75, 1, 2, 2.5, 2.75};
    for (std::int64_t i = 0; i < n; ++i) x.push_back(uniform ? -1 + T(0.7) * i : unequal[i]);
    partition = uniform ? std::vector<T>{x.front(), x.back()} : x;
  }

  std::vector<T> x, partition;
  std::int64_t hint;
};

template <class T>
bool isUntouched(const Task<T>& task) {
  return std::all_of(task.coeffs.begin(), task.coeffs.end(), [](T c) { return c == -77; });
}

// The spline of one function: piece j reaches from break j to the next, in powers of t - x[j].
template <class T>
struct Built {
  Built(const Task<T>& task, int function, const std::vector<T>& x, const std::vector<T>& breaks)
      : x(x),
        breaks(breaks),
        pieces(breaks.size() - 1),
        order(task.coeffs.size() / task.functions / pieces),
        y(&task.y[function * x.size()]),
        coeffs(&task.coeffs[function * pieces * order]),
        given(task.given) {}

  double at(int piece, double t, int derivative) const {
    double value = 0;
    for (int k = order - 1; k >= derivative; --k) {
      double c = coeffs[order * piece + k];
      for (int i = 0; i < derivative; ++i) c *= k - i;
      value = value * (t - x[piece]) + c;
    }
    return value;
  }
  double atLeft(int derivative) const { return at(0, x.front(), derivative); }
  double atRight(int derivative) const { return at(pieces - 1, x.back(), derivative); }

  void expectValues() const {
    for (int j = 0; j < pieces; ++j) EXPECT_EQ(at(j, x[j], 0), y[j]) << "point " << j;
    EXPECT_NEAR(atRight(0), y[x.size() - 1], kTolerance);
    expectJoins(0);
  }
  void expectJoins(int derivative) const {
    for (int j = 1; j < pieces; ++j) {
      EXPECT_NEAR(at(j - 1, breaks[j], derivative), at(j, breaks[j], derivative), kTolerance)
          << "derivative " << derivative << " at break " << j;
    }
  }
  // The conditions that prescribe a derivative.
  void expectEnds(std::int64_t code) const {
    const struct {
      std::int64_t bit;
      double actual, expected;
    } ends[] = {
        {DfBoundaryFreeEnd, atLeft(2), 0},
        {DfBoundaryFreeEnd, atRight(2), 0},
        {DfBoundaryFirstDerivLeft, atLeft(1), given[0]},
        {DfBoundaryFirstDerivRight, atRight(1), given[1]},
        {DfBoundarySecondDerivLeft, atLeft(2), given[0]},
        {DfBoundarySecondDerivRight, atRight(2), given[1]},
    };
    for (const auto& end : ends) {
      if (!(code & end.bit)) continue;
      EXPECT_NEAR(end.actual, end.expected, kTolerance) << "condition " << end.bit;
    }
  }

  static constexpr double kTolerance = 2000 * std::numeric_limits<T>::epsilon();
  std::vector<T> x, breaks;
  int pieces, order;
  const T *y, *coeffs;
  std::vector<T> given;
};

}  // namespace rud
