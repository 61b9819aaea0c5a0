// Partial covariances beside the elimination of one variable after the other.
#include <gtest/gtest.h>
#include <quadmath.h>

#include <algorithm>
#include <functional>

#include "tests/stats/matrices.h"
#include "tests/support/allocation.h"
#include "tests/support/precisions.h"

namespace rud {
namespace {

// Bits of the estimates that a run is asked for. They can be combined, and each one selects an
// output array of its own.
constexpr std::uint64_t kCovariance = SsEstimatePartialCovariance,
                        kCorrelation = SsEstimatePartialCorrelation,
                        kBoth = kCovariance | kCorrelation;

// Positive definite, with variances that differ.
ExactMatrix someCovariance(int p) {
  // The correlations fade with the distance and alternate in sign, and the deviations cycle
  // through 1, 1.25 and 1.5. Cell (0, 1) is -0.5 / 2 * 1 * 1.25 = -0.3125.
  return matrixOf(p, [&](int i, int j) {
    const double correlation = i == j ? 1 : 0.5 / (1 + std::abs(i - j)) * ((i + j) % 2 ? -1 : 1);
    return correlation * (1 + i % 3 * 0.25) * (1 + j % 3 * 0.25);
  });
}

// The diagonal keeps the variances instead of ones. A matrix of this kind therefore still
// determines the covariances, which is why it can serve as input as well as expected output.
ExactMatrix correlationsOf(const ExactMatrix& c) {
  return matrixOf(c.size(), [&](int i, int j) {
    return i == j ? c[i][i] : c[i][j] / sqrtq(c[i][i] * c[j][j]);
  });
}

// Role 1 keeps a variable, -1 removes its influence, and any other value leaves it out of both.
// Each step subtracts what variable z explains from all cells. With r of the textbook test and z =
// 2, cell (0, 1) becomes 0.6 - 0.5 * 0.4 / 1 = 0.4.
ExactMatrix eliminated(ExactMatrix c, const std::vector<int>& roles) {
  std::vector<int> kept;
  for (int z = 0; z < std::ssize(c); ++z) {
    if (roles[z] == 1) kept.push_back(z);
    if (roles[z] != -1) continue;
    // The lambda reads the old matrix while the new one is built, and the assignment comes last,
    // so no cell sees a half-updated row.
    c = matrixOf(c.size(), [&](int i, int j) { return c[i][j] - c[i][z] * c[z][j] / c[z][z]; });
  }
  return matrixOf(kept.size(), [&](int a, int b) { return c[kept[a]][kept[b]]; });
}

struct Layouts {
  int input = SsMatrixStorage0, covariance = SsMatrixStorage0, correlation = SsMatrixStorage0;
};

// Holds the input and both outputs of one run and enters them in the task as pointers, so the
// vectors must not be resized. The outputs have one row for each role of 1 and start out
// untouched, which shows later what a run has written. Tests change the task or the method before
// they call remove.
template <class T>
struct Removing : DataSet<T> {
  Removing(const ExactMatrix& matrix, const std::vector<int>& roles, Layouts layouts = {},
           Form form = {})
      : DataSet<T>(matrix.size(), form),
        input(laidOut<T>(matrix, layouts.input)),
        covariance(untouchedMatrix<T>(std::ranges::count(roles, 1), layouts.covariance)),
        correlation(untouchedMatrix<T>(std::ranges::count(roles, 1), layouts.correlation)) {
    const auto edit = byPrecision<T>(__nepdSSEditPartialCovCor, __nepsSSEditPartialCovCor);
    edit(this->task, this->integers(roles), input.data(), this->integer(layouts.input), nullptr,
         nullptr, covariance.data(), this->integer(layouts.covariance), correlation.data(),
         this->integer(layouts.correlation));
  }

  // The covariance pointers have to become null, because a correlation is ignored as long as a
  // covariance is given.
  void takeInputAsCorrelation() {
    this->task->correlation = std::exchange(this->task->covariance, nullptr);
    this->task->correlationStoragePtr = std::exchange(this->task->covarianceStoragePtr, nullptr);
  }
  std::int32_t remove(std::uint64_t estimates = kBoth) {
    return this->run(RUD_SS_ENTRY(T, PartialCovariance), estimates, method, nullptr);
  }

  std::vector<T> input, covariance, correlation;
  std::uint32_t method = SsMethodPlain;
};

RUD_BOTH_PRECISIONS(Partial);

TYPED_TEST(Partial, AgreesWithEliminationInEveryLayoutFromBothKindsOfInput) {
  using T = TypeParam;
  // More variables of each role than a tile of the matrix product is deep.
  std::vector<int> many(140);
  // 70 variables to keep and 70 to remove, in turn.
  for (int j = 0; j < 140; ++j) many[j] = j % 2 ? 1 : -1;
  for (const auto& roles : {{1, -1}, {-1, 1, 0, 1, -1, 2, 1, -2, -1, 1}, {-1, -1, 1, -1}, many}) {
    const int p = roles.size();
    const ExactMatrix covariance = someCovariance(p), expected = eliminated(covariance, roles),
                      expectedCorrelations = correlationsOf(expected);
    for (const bool fromCorrelations : {false, true}) {
      ExactMatrix input = fromCorrelations ? correlationsOf(covariance) : covariance;
      // The three base-3 digits of the code are the layouts of the input and the two outputs: 14
      // gives 2, 1 and 1. The large matrix is tried with full storage only.
      for (int code = 0; code < (p < 20 ? 27 : 1); ++code) {
        SCOPED_TRACE(testing::Message() << "p " << p << ", layouts " << code << ", "
                                        << (fromCorrelations ? "correlations" : "covariances"));
        const Layouts layouts = {code % 3, code / 3 % 3, code / 9};
        Removing<T> set(input, roles, layouts, kForms[code % 4]);
        // Fills the cells before the diagonal in each row with NaN. If one of them were read, it
        // would spread to the results, so only the other half of a full input may count.
        for (int i = 0; i < p && layouts.input == SsMatrixStorage0; ++i) {
          std::fill_n(&set.input[i * p], i, NAN);
        }
        if (fromCorrelations) set.takeInputAsCorrelation();
        ASSERT_EQ(set.remove(), SsStatusOk);
        EXPECT_TRUE(near(set.covariance, laidOut<T>(expected, layouts.covariance), 4));
        EXPECT_TRUE(
            near(set.correlation, laidOut<T>(expectedCorrelations, layouts.correlation), 4));
      }
    }
  }
}

TYPED_TEST(Partial, TheTextbookCorrelationAtAnyScale) {
  using T = TypeParam;
  // Without the third variable the covariance is 0.4 and the variances are 0.75 and 0.84, so the
  // correlation is 0.4 / sqrt(0.63), about 0.504.
  const ExactMatrix r = {{1, 0.6, 0.5}, {0.6, 1, 0.4}, {0.5, 0.4, 1}};
  // The product of two such variances overflows, and that of two at the small scale underflows to
  // 0. The root of a product, as in correlationsOf, would fail here.
  const double huge = byPrecision<T>(1e200, 1e20);
  for (const double variance : {1.0, huge, 1e-3 / huge}) {
    Removing<T> set(matrixOf(3, [&](int i, int j) { return r[i][j] * variance; }), {1, 1, -1});
    ASSERT_EQ(set.remove(), SsStatusOk);
    EXPECT_TRUE(near<T>({set.correlation[1]}, {T(0.5039526306789696)}, 2)) << variance;
  }
}

// The variance of 20 y + 10 sin y, given the first powers of the years y from 1947 to 1962.
TYPED_TEST(Partial, NearlyCollinearVariablesCostTheirDigitsOnce) {
  using T = TypeParam;
  // The highest power is 3 in double and 2 in float.
  const int p = byPrecision<T>(4, 3);
  // The value less its mean over the 16 years, formed from differences. Variable 0 is the one to
  // explain, and variable j is the power j of the year.
  const auto deviation = [](int j, int year) {
    const auto value = [=](Exact y) { return j ? powq(y, j) : 20 * y + 10 * sinq(y); };
    Exact sum = 0;
    for (int other = 1947; other <= 1962; ++other) sum += value(year) - value(other);
    return sum / 16;
  };
  const ExactMatrix covariance = matrixOf(p, [&](int i, int j) {
    Exact sum = 0;
    for (int year = 1947; year <= 1962; ++year) sum += deviation(i, year) * deviation(j, year);
    // Rounded to T before either side uses it. With variables so nearly collinear, the rounding
    // alone can move the result, and now the reference starts from the same numbers.
    return static_cast<T>(sum / 15);
  });
  std::vector<int> roles(p, -1);
  roles[0] = 1;
  Removing<T> set(covariance, roles);
  ASSERT_EQ(set.remove(), SsStatusOk);
  EXPECT_NEAR(set.covariance[0], static_cast<double>(eliminated(covariance, roles)[0][0]), 0.5);
}

TYPED_TEST(Partial, WritesOnlyWhatIsAskedForAlsoIntoItsInput) {
  using T = TypeParam;
  const std::vector<int> roles = {-1, 1, 1, -1, 1};
  Removing<T> whole(someCovariance(5), roles);
  ASSERT_EQ(whole.remove(), SsStatusOk);
  // Asking for nothing is valid and writes nothing. A single estimate must equal that of the full
  // run bit for bit.
  for (const std::uint64_t estimates : {std::uint64_t{0}, kCovariance, kCorrelation}) {
    Removing<T> set(someCovariance(5), roles);
    ASSERT_EQ(set.remove(estimates), SsStatusOk);
    EXPECT_TRUE(estimates == kCovariance ? set.covariance == whole.covariance
                                         : untouched(set.covariance));
    EXPECT_TRUE(estimates == kCorrelation ? set.correlation == whole.correlation
                                          : untouched(set.correlation));
  }
  Removing<T> set(someCovariance(5), roles);
  set.task->partialCovariance = set.input.data();
  set.task->correlation = set.correlation.data();  // not looked at beside a covariance
  ASSERT_EQ(set.remove(), SsStatusOk);
  // The result has 3 x 3 cells and so covers the first 9 of the 25 of the input.
  EXPECT_EQ(std::vector<T>(&set.input[0], &set.input[9]), whole.covariance);
  EXPECT_EQ(set.correlation, whole.correlation);
}

TYPED_TEST(Partial, CodesCountByTheirLowestBits) {
  using T = TypeParam;
  const std::vector<int> roles = {1, 1, -1, 1};
  const Layouts layouts = {SsMatrixStorage2, SsMatrixStorage0, SsMatrixStorage1};
  Removing<T> strict(someCovariance(4), roles, layouts), loose(someCovariance(4), roles, layouts);
  // 3 acts as SsMatrixStorage2, 4 as SsMatrixStorage0 and 0x10001 as SsMatrixStorage1.
  loose.task->covarianceStoragePtr = loose.integer(3);
  loose.task->partialCovStoragePtr = loose.integer(4);
  loose.task->partialCorStoragePtr = loose.integer(0x10001);
  ASSERT_EQ(strict.remove(), SsStatusOk);
  ASSERT_EQ(loose.remove(), SsStatusOk);
  EXPECT_EQ(loose.covariance, strict.covariance);
  EXPECT_EQ(loose.correlation, strict.correlation);
}

TYPED_TEST(Partial, WithoutAnInverseLeavesThePlainCovarianceInTheFirstFullOutput) {
  using T = TypeParam;
  const std::vector<int> roles = {1, -1, -1};
  // The block to be inverted is indefinite for 2 (its determinant is -3), singular for 1, and
  // unusable for NaN.
  for (const double r : {2.0, 1.0, double{NAN}}) {
    SCOPED_TRACE(r);
    const ExactMatrix matrix = {{5, 0, 0}, {0, 1, r}, {0, r, 1}};
    // The 5 is the variance of the only kept variable. It goes to the first output that is asked
    // for, provided that this one is full. If the covariance is packed, the full correlation
    // behind it stays untouched too.
    const struct {
      std::uint64_t estimates;
      int layout;
      T covariance, correlation;
    } cases[] = {{kBoth, SsMatrixStorage0, 5, kUntouched},
                 {kCorrelation, SsMatrixStorage0, kUntouched, 5},
                 {kBoth, SsMatrixStorage1, kUntouched, kUntouched}};
    for (const auto& c : cases) {
      Removing<T> set(matrix, roles, {.covariance = c.layout});
      EXPECT_EQ(set.remove(c.estimates), SsStatusPartialPotrfFailure);
      EXPECT_EQ(set.covariance[0], c.covariance);
      EXPECT_EQ(set.correlation[0], c.correlation);
    }
  }
  Removing<T> inPlace({{-1, 0}, {0, 5}}, {-1, 1});
  inPlace.task->partialCovariance = inPlace.input.data();
  EXPECT_EQ(inPlace.remove(), SsStatusPartialPotrfFailure);
  // Written in place, the 5 would have replaced the -1. The input has to survive the failure
  // instead.
  EXPECT_EQ(inPlace.input, (std::vector<T>{-1, 0, 0, 5}));
}

TYPED_TEST(Partial, RefusesInOrderAndChangesNothing) {
  using T = TypeParam;
  Removing<T> set(someCovariance(3), {1, -1, 1});
  forEachFailingAllocation([&](int) {
    const std::int32_t status = set.remove();
    // A run that lacks memory must not have written anything, and only a successful one may.
    EXPECT_EQ(status, untouched(set.covariance) ? SsStatusNoMemory : SsStatusOk);
  });
  // The last round above succeeded and filled both outputs.
  std::ranges::fill(set.covariance, kUntouched);
  std::ranges::fill(set.correlation, kUntouched);

  // Each fault comes on top of those before it, and is found first.
  SSTask& task = *set.task;
  // The list runs from the check made last to the one made first, and no fault is repaired. The
  // correlation inherits the missing storage code of the covariance, hence the same status twice.
  const std::pair<std::function<void()>, int> faults[] = {
      {[&] {
         // No variable is left to remove; in the next entry none is left to keep.
         task.partialIndices = set.integers({1, 1, -2});
       },
       SsStatusBadPartialIndices},
      {[&] {
         task.partialIndices = set.integers({-1, 2, 0});
       },
       SsStatusBadPartialIndices},
      {[&] { task.dimensionPtr = nullptr; }, SsStatusBadPartialIndices},
      {[&] { set.method = ~SsMethodPlain; }, SsStatusBadMethod},
      {[&] { task.partialCorStoragePtr = nullptr; }, SsStatusNullStorage},
      {[&] { task.partialCorrelation = nullptr; }, SsStatusNullPartialCorrelation},
      {[&] { task.partialCovStoragePtr = nullptr; }, SsStatusNullStorage},
      {[&] { task.partialCovariance = nullptr; }, SsStatusNullPartialCovariance},
      {[&] { task.partialIndices = nullptr; }, SsStatusNullPartialIndices},
      {[&] { task.covarianceStoragePtr = nullptr; }, SsStatusNullStorage},
      {[&] { set.takeInputAsCorrelation(); }, SsStatusNullStorage},
      {[&] { task.correlation = nullptr; }, SsStatusNullCovariance}};
  for (const auto& [spoil, status] : faults) {
    spoil();
    EXPECT_EQ(set.remove(), status);
    EXPECT_TRUE(untouched(set.covariance) && untouched(set.correlation)) << status;
  }
}

}  // namespace
}  // namespace rud
