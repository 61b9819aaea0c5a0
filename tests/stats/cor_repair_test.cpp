// Repaired correlation matrices, and what is only copied from one layout to another.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "core/linalg.h"
#include "tests/stats/matrices.h"
#include "tests/support/allocation.h"

namespace rud {
namespace {

// With equal correlations r among p variables the eigenvalues are 1 + (p - 1) r and 1 - r. For
// three variables at -0.9 they are -0.8 and 1.9, so the matrix needs repair although each entry is
// a possible correlation.
ExactMatrix allEqual(int p, Exact correlation) {
  return matrixOf(p, [&](int i, int j) { return i == j ? 1 : correlation; });
}

// The input has 7 on its diagonal, and NaNs in the triangle that is not to be read.
template <class T>
struct Repairing : DataSet<T> {
  explicit Repairing(const ExactMatrix& r, int from = SsMatrixStorage0, int to = SsMatrixStorage0,
                     Form form = {})
      : DataSet<T>(r.size(), form), output(untouchedMatrix<T>(r.size(), to)) {
    // The 7 must not reach a result, where the diagonal is 1. NaNs go into the full layout alone:
    // a packed one keeps a single triangle, and each of its cells counts.
    const auto cell = [&](int i, int j) {
      return i == j ? 7 : j > i && from == SsMatrixStorage0 ? NAN : r[i][j];
    };
    input = laidOut<T>(matrixOf(r.size(), cell), from);
    const auto edit = byPrecision<T>(__nepdSSEditMtxParametrz, __nepsSSEditMtxParametrz);
    // The task is given the addresses of both vectors, so a test may change their elements but
    // must not resize them.
    edit(this->task, input.data(), this->integer(from), output.data(), this->integer(to));
  }

  std::int32_t repair() { return this->run(RUD_SS_ENTRY(T, CorParametrization), 0, method); }

  std::vector<T> input, output;
  std::uint32_t method = SsMethodCorRepair;
};

template <class T>
class CorRepair : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(CorRepair, Precisions);

TYPED_TEST(CorRepair, KnownAnswersBetweenAllLayoutsAlsoInPlace) {
  using T = TypeParam;
  // The off-diagonal entries of a row sum to at most 0.24, so this matrix is positive definite and
  // has to come back without any change.
  const ExactMatrix sound =
      matrixOf(4, [](int i, int j) { return i == j ? 1 : 0.01 * (i + 1) * (j + 1); });
  // The example of Rebonato and Jaeckel, with their five digits.
  const ExactMatrix example = {{1, 0.9, 0.7}, {0.9, 1, 0.3}, {0.7, 0.3, 1}},
                    answer = {{1, 0.89402, 0.69632}, {0.89402, 1, 0.30097}, {0.69632, 0.30097, 1}};
  // What the floor of the eigenvalues adds, and rounding.
  const double floor = byPrecision<T>(32, 12);
  // A negative eigenvalue is raised to nearly 0, then the diagonal is scaled back to 1. Two
  // variables at 1.5 have eigenvalues 2.5 and -0.5, and what the first leaves is a correlation of
  // 1. The tolerance of the example is 1e-5, divided by epsilon because near() multiplies by it.
  const struct {
    ExactMatrix input, expected;
    double epsilons;
  } cases[] = {{{{1}}, {{1}}, 0},
               {sound, sound, 0},
               {allEqual(2, 1.5), allEqual(2, 1), 2 * floor},
               {allEqual(3, -0.9), allEqual(3, -0.5), floor},
               {allEqual(4, -0.9), allEqual(4, Exact{-1} / 3), floor},
               {example, answer, 1e-5 / std::numeric_limits<T>::epsilon()}};
  for (const auto& c : cases) {
    // The digits of code in base 3 are the two layouts: 5 means from 1 to 2.
    for (int code = 0; code < 9; ++code) {
      const int from = code / 3, to = code % 3;
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", " << from << " to " << to);
      Repairing<T> set(c.input, from, to, kForms[code % 4]);
      ASSERT_EQ(set.repair(), SsStatusOk);
      EXPECT_TRUE(near(set.output, laidOut<T>(c.expected, to), c.epsilons));

      // The second call writes over its own input. A packed input has no room for a full result,
      // so that is refused. A sound matrix that stays in its layout is not written at all and
      // keeps its 7s. Otherwise the result covers the front, and cells behind a shorter result
      // keep what they had.
      std::vector<T> expected = set.input;
      const bool fits = from == SsMatrixStorage0 || to != SsMatrixStorage0;
      if (fits && (from != to || c.input != c.expected)) {
        std::ranges::copy(set.output, expected.begin());
      }
      set.task->parametrizedCor = set.input.data();
      EXPECT_EQ(set.repair(), fits ? SsStatusOk : SsStatusBadStorage);
      EXPECT_TRUE(near(set.input, expected, 0));
    }
  }
}

TYPED_TEST(CorRepair, RaisesEigenvaluesToTheFloorAndNoFurther) {
  using T = TypeParam;
  // The eigenvalues are 1 - r and 1 + r.
  const double floor = byPrecision<T>(1e-14, 1e-6);
  // With gap 0 the eigenvalues 0 and 2 become floor and 2, and scaling gives (2 - floor) / (2 +
  // floor), about 1 - floor. Twice the floor needs no raising, so that correlation must return
  // exactly.
  for (const double gap : {0.0, 2 * floor}) {
    Repairing<T> set(allEqual(2, 1 - gap));
    ASSERT_EQ(set.repair(), SsStatusOk);
    EXPECT_TRUE(near<T>({set.output[1]}, {T(1 - std::max(gap, floor))}, gap ? 0 : 3)) << gap;
  }
}

TYPED_TEST(CorRepair, LeavesNoEigenvalueBelowRounding) {
  using T = TypeParam;
  for (const int p : {5, 30, 140}) {
    const auto wild = [](int i, int j) { return std::sin((i + 1.0) * (j + 1)); };
    Repairing<T> set(matrixOf(p, wild));
    ASSERT_EQ(set.repair(), SsStatusOk);
    for (int i = 0; i < p; ++i) EXPECT_EQ(set.output[i * p + i], 1);
    std::vector<double> matrix(set.output.begin(), set.output.end()), values(p);
    ASSERT_EQ(syev(false, Triangle::lower, p, matrix.data(), p, values.data()), 0);
    // The computed eigenvalues are uncertain by about this much, in proportion to the largest one.
    // Both bounds below allow for it.
    const double rounding = p * std::numeric_limits<T>::epsilon() * values.back();
    EXPECT_GE(values.front(), -rounding) << p;
    EXPECT_LE(values.front(), byPrecision<T>(1e-14, 1e-6) + rounding) << p;
  }
}

TYPED_TEST(CorRepair, FailsOnWhatIsNoNumber) {
  using T = TypeParam;
  for (const int p : {2, 3, 6}) {
    for (const float bad : {NAN, INFINITY}) {
      for (int row = 1; row < p; ++row) {
        for (int column = 0; column < row; ++column) {
          Repairing<T> set(allEqual(p, 0));
          // The lower triangle is the one that is read; the upper one holds NaNs already, which
          // must do no harm.
          set.input[row * p + column] = bad;
          EXPECT_EQ(set.repair(), SsStatusCorEigenFailure)
              << bad << " at " << row << ", " << column << " of " << p;
          EXPECT_TRUE(untouched(set.output));
        }
      }
    }
  }
  // Each entry is finite, but the eigenvalue 1 + 2 r overflows.
  Repairing<T> overflowing(allEqual(3, std::numeric_limits<T>::max()));
  EXPECT_EQ(overflowing.repair(), SsStatusCorEigenFailure);
}

TYPED_TEST(CorRepair, RefusesInOrderAndChangesNothing) {
  using T = TypeParam;
  Repairing<T> set(allEqual(3, -0.9));
  forEachFailingAllocation([&](int) {
    const std::int32_t status = set.repair();
    EXPECT_EQ(status, untouched(set.output) ? SsStatusNoMemory : SsStatusOk);
  });
  std::ranges::fill(set.output, kUntouched);

  // Each fault comes on top of those before it, and is found first.
  SSTask& task = *set.task;
  // Read from its end, the list is the order of the checks: the dimension first, memory last.
  // Where a field comes twice, the later value replaces the earlier. The largest dimension would
  // mean about 4.6e18 cells where the arrays have 9, so it must be refused before the matrix is
  // read.
  const std::pair<std::function<void()>, int> faults[] = {
      {[&] { task.dimensionPtr = set.integer(INT32_MAX); }, SsStatusNoMemory},
      {[&] { set.method = ~SsMethodCorRepair; }, SsStatusBadMethod},
      {[&] { task.parametrizedCorStoragePtr = set.integer(3); }, SsStatusBadStorage},
      {[&] { task.parametrizedCorStoragePtr = nullptr; }, SsStatusNullStorage},
      {[&] { task.parametrizedCor = nullptr; }, SsStatusNullParametrizedCor},
      {[&] { task.correlationStoragePtr = set.integer(4); }, SsStatusBadStorage},
      {[&] { task.correlationStoragePtr = nullptr; }, SsStatusNullStorage},
      {[&] { task.correlation = nullptr; }, SsStatusNullCorrelation},
      {[&] { task.dimensionPtr = set.integer(0); }, SsStatusBadDimension}};
  for (const auto& [spoil, status] : faults) {
    spoil();
    EXPECT_EQ(set.repair(), status);
    EXPECT_TRUE(untouched(set.output)) << status;
  }
}

}  // namespace
}  // namespace rud
