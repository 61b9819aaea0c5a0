// For the tests of constructions: data to build on, and what the coefficients then stand for.
#pragma once

#include <algorithm>
#include <limits>

#include "tests/datafit/task.h"

namespace rud {

// Up to 8 points, and what a task is given for them.
template <class T>
struct Points {
  // Takes n from 1 to 8. Uniform points are described by their two ends only, so for n = 3 the
  // points -1, -0.3, 0.4 give the partition -1, 0.4; unequal ones are listed in full.
  Points(std::int64_t n, bool uniform) : hint(uniform ? DfPartitionUniform : 0) {
    const T unequal[] = {-1, -0.625, 0, 0.75, 1, 2, 2.5, 2.75};
    for (std::int64_t i = 0; i < n; ++i) x.push_back(uniform ? -1 + T(0.7) * i : unequal[i]);
    partition = uniform ? std::vector<T>{x.front(), x.back()} : x;
  }

  std::vector<T> x, partition;
  std::int64_t hint;
};

// Meaningful only if the coefficients were filled with -77 before the call under test.
template <class T>
bool isUntouched(const Task<T>& task) {
  return std::all_of(task.coeffs.begin(), task.coeffs.end(), [](T c) { return c == -77; });
}

// The spline of one function: piece j reaches from break j to the next, in powers of t - x[j].
template <class T>
struct Built {
  // The order follows from the amount of room: 24 coefficients for 2 functions of 3 pieces make 4
  // each. Coefficients lie function by function, then piece by piece, lowest power first. The
  // members are initialised in the order of their declaration, which the later ones rely on. The
  // task must outlive this object, and its vectors must keep their storage.
  Built(const Task<T>& task, int function, const std::vector<T>& x, const std::vector<T>& breaks)
      : task(task),
        function(function),
        x(x),
        breaks(breaks),
        pieces(breaks.size() - 1),
        order(task.coeffs.size() / task.functions / pieces),
        y(&task.y[function * x.size()]),
        coeffs(&task.coeffs[function * pieces * order]),
        given(task.given) {}

  double at(int piece, double t, int derivative) const {
    double value = 0;
    // Horner's scheme from the highest power down. Each derivative brings down a factor: for k = 3
    // and the second derivative c is multiplied by 3 * 2 = 6. A derivative of the order or above
    // gives 0.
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
    // At t = x[j] all higher terms vanish and the constant coefficient remains, so equality can be
    // asked for. The last point has no piece of its own and is reached with rounding.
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
    // A code may combine several bits. All rows are evaluated whatever the code, so two given
    // values must exist even for a free end.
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
  // The exported interpolation and integration find the same pieces, on both sides of each break.
  void expectServed() const {
    // Each piece gets two sites, near its left and its right end; each integral starts at the
    // first point.
    std::vector<T> sites, starts(2 * pieces, x.front());
    std::vector<double> integrals;
    double before = 0;
    for (int j = 0; j < pieces; ++j) {
      const T a = breaks[j], b = breaks[j + 1];
      for (const T share : {0.1, 0.9}) {
        sites.push_back(a + share * (b - a));
        integrals.push_back(before + simpson(j, a, sites.back()));
      }
      // The integral over the whole pieces so far, to which the next piece adds its part.
      before += simpson(j, a, b);
    }
    const std::size_t n = sites.size();
    std::vector<T> values(task.functions * n), sums(values);
    ASSERT_EQ(Entries<T>::DFInterpolate1D(task.handle, 0, 0, n, sites.data(), 0, 0, {}, {},
                                          values.data(), 0, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}),
              DfStatusOk);
    ASSERT_EQ(
        Entries<T>::DFIntegrate1D(task.handle, 0, n, starts.data(), 0, sites.data(), 0, {}, {},
                                  sums.data(), DfStorageRows, {}, {}, {}, {}, {}, {}, {}, {}, {}),
        DfStatusOk);
    for (std::size_t i = 0; i < n; ++i) {
      // Results lie function by function. With two sites to a piece, site 5 belongs to piece 2.
      EXPECT_NEAR(values[function * n + i], at(i / 2, sites[i], 0), kTolerance) << sites[i];
      EXPECT_NEAR(sums[function * n + i], integrals[i], kTolerance / 10) << "up to " << sites[i];
    }
  }
  // Exact up to the cubics.
  double simpson(int piece, double a, double b) const {
    return (b - a) / 6 * (at(piece, a, 0) + 4 * at(piece, (a + b) / 2, 0) + at(piece, b, 0));
  }

  // About 2.4e-4 in float and 4.4e-13 in double.
  static constexpr double kTolerance = 2000 * std::numeric_limits<T>::epsilon();
  const Task<T>& task;
  int function;
  std::vector<T> x, breaks;
  int pieces, order;
  const T *y, *coeffs;
  std::vector<T> given;
};

}  // namespace rud
