/*
 * Checks a tridiagonal solver that is factored once, through a callback giving its rows, and then
 * solves for several right sides.
 */
#include "core/tridiagonal.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace rud {
namespace {

using Rows = std::vector<TridiagonalRow<double>>;

bool factor(Tridiagonal<double>& system, const Rows& rows) {
  // at() throws on a row outside the system instead of reading past the end.
  return system.factor([&](std::ptrdiff_t i) { return rows.at(i); });
}

TEST(Tridiagonal, OneFactorisationServesEverySide) {
  // The NaNs stand where the first and last rows have no neighbour, so using them would spoil the
  // solution.
  const Rows rows = {{NAN, 2, 1}, {3, 7, -2}, {1, -5, 2}, {4, 6, NAN}};
  Tridiagonal<double> system(4);
  ASSERT_TRUE(factor(system, rows));
  for (const std::vector<double>& x : {std::vector<double>{1, -2, 3, 4}, {0, 1, 0, -1}}) {
    const auto side = [&](std::ptrdiff_t i) {
      return (i > 0 ? rows[i].lower * x[i - 1] : 0) + rows[i].diagonal * x[i] +
             (i < 3 ? rows[i].upper * x[i + 1] : 0);
    };
    // Solutions arrive from the last row to the first, each once: 3, 2, 1, 0.
    std::ptrdiff_t due = 4;
    system.solve(side, [&](std::ptrdiff_t i, double value) {
      EXPECT_EQ(i, --due);
      EXPECT_NEAR(value, x[i], 1e-15) << i;
    });
    EXPECT_EQ(due, 0);
  }
}

// In case 2 the second pivot is 2 - 1 * 4 / 2 = 0. A NaN pivot is not 0 and passes, as does an
// empty system.
TEST(Tridiagonal, OnlyAPivotOfZeroFails) {
  const struct {
    Rows rows;
    bool factored;
  } cases[] = {
      {{}, true},
      {{{0, 0, 1}, {1, 1, 0}}, false},
      {{{0, 2, 4}, {1, 2, 0}}, false},
      {{{0, 1, 1}, {1, NAN, 0}}, true},
  };
  for (const auto& c : cases) {
    Tridiagonal<double> system(c.rows.size());
    ASSERT_TRUE(system);
    EXPECT_EQ(factor(system, c.rows), c.factored) << "case " << &c - cases;
  }
}

}  // namespace
}  // namespace rud
