// The robust mean and covariance.
#include <cerrno>
#include <cmath>

#include "stats/robust/biweight.h"
#include "tests/stats/matrices.h"
#include "tests/stats/robust_cases.h"
#include "tests/stats/robust_reference.h"
#include "tests/support/allocation.h"
#include "tests/support/reports.h"
#include "tests/support/threads.h"

namespace rud {
namespace {

// Checks the biweight constants and the robust mean and covariance against tabulated values,
// numerical integration, a plain reference algorithm and the estimates of related tables. The
// covariance tests go through Robust, which ties a data set, its parameters and two result vectors
// to one task; estimateOf builds and runs it, and within compares the outcome. The result vectors
// start with a marker value, so that a refused or failed run can be shown to have written nothing.
Biweight<double> defaultBiweight(int p, int n) {
  return biweightFor(p, (n - p) / (2.0 * n), 0.001);
}

TEST(Biweight, HasTheKnownConstantsAndReportsNothing) {
  // M + c is the square root of the chi-square quantile of order 1 - alpha. For p = 2 that is
  // sqrt(2 ln 1000) = 3.716922, all of it in M because c is 0; for p = 5 it is 1.050474 + 3.478876
  // = 4.529350.
  const struct {
    int p, n;
    double M, c;
  } cases[] = {{2, 100, 3.716922, 0},
               {5, 100, 1.050474, 3.478876},
               {10, 100, 3.817348, 1.622164},
               {20, 200, 6.590797, 0.140825},
               {50, 500, 9.309179, 0}};
  Reports reports;
  errno = 0;
  for (const auto& c : cases) {
    const auto biweight = defaultBiweight(c.p, c.n);
    EXPECT_NEAR(biweight.M, c.M, 2e-6) << c.p;
    EXPECT_NEAR(biweight.c, c.c, 2e-6) << c.p;
  }
  // With two degrees of freedom the chi-square tail is exp(-x / 2), so a tail of 0.5 gives x = 2
  // ln 2, and M is its root.
  EXPECT_NEAR(biweightFor(2, 0.49, 0.5).M, std::sqrt(2 * M_LN2), 1e-14);
  // 1 - 1e-17 rounds to 1 in double, and the quantile of order 1 is infinite.
  EXPECT_EQ(biweightFor(5, 0.4, 1e-17).M, INFINITY);
  EXPECT_TRUE(reports.list.empty());
  EXPECT_EQ(errno, 0);
}

// The loss is the integral of d * weight(d).
TEST(Biweight, MeetsTheBreakdownPointByIntegration) {
  for (const auto& [p, breakdown] : {std::pair(5, 0.47), {8, 0.4}, {15, 0.45}, {3, 0.3}}) {
    const auto biweight = biweightFor(p, breakdown, 0.001);
    const double step = (biweight.M + biweight.c) / 4000;
    // Integration by parts turns the mean loss into the integral of the loss's slope times the
    // chance that a distance exceeds d, the squared distance being chi-square with p degrees of
    // freedom. Divided by the full loss, it must equal the breakdown point.
    double largest = 0, expected = 0;
    for (double d = step / 2; d < biweight.M + biweight.c; d += step) {
      largest += d * biweight.weightOf(d) * step;
      expected += d * biweight.weightOf(d) * step * (1 - __nepdChi2CDF(p, d * d));
    }
    EXPECT_NEAR(expected / largest, breakdown, 1e-6) << p;
  }
}

// The edit call stores pointers to mean and covariance in the task, so a run writes straight into
// these vectors. An empty params is passed with a count of 0.
template <class T>
struct Robust {
  explicit Robust(const Table<T>& table, const std::vector<T>& params = {}, Form form = {},
                  int layout = SsMatrixStorage0)
      : set(table, form),
        mean(table.p, kUntouched),
        covariance(untouchedMatrix<T>(table.p, layout)) {
    byPrecision<T>(__nepdSSEditRCov, __nepsSSEditRCov)(
        set.task, set.integer(layout), set.integer(params.size()), set.reals(params), mean.data(),
        covariance.data());
  }
  int operator()(const ThreadServices* services = nullptr) {
    return set.run(RUD_SS_ENTRY(T, RobustCovariance), 0, SsMethodRobustCov, services);
  }
  bool isUntouched() const { return untouched(mean) && untouched(covariance); }

  DataSet<T> set;
  std::vector<T> mean, covariance;
};

template <class T>
plain::Estimate<T> estimateOf(const Table<T>& table, const std::vector<T>& params = {},
                              Form form = {}, int layout = SsMatrixStorage0) {
  Robust<T> robust(table, params, form, layout);
  EXPECT_EQ(robust(), SsStatusOk);
  return {robust.mean, robust.covariance};
}

// The bound is relative for numbers above 1.
template <class T>
testing::AssertionResult within(const plain::Estimate<T>& actual,
                                const plain::Estimate<T>& expected, double bound) {
  // near counts its bound in epsilons of T, so the tolerance is converted here.
  const double epsilons = bound / std::numeric_limits<T>::epsilon();
  auto means = near(actual.mean, expected.mean, epsilons);
  return means ? near(actual.covariance, expected.covariance, epsilons) : means << " (mean)";
}

template <class T>
class RobustCovariance : public testing::Test {
 protected:
  static constexpr double kRounding = sizeof(T) == 8 ? 1e-11 : 1e-4;
};
TYPED_TEST_SUITE(RobustCovariance, Precisions);

TYPED_TEST(RobustCovariance, StaysNearTheCleanDataAlsoWithALargeMean) {
  using T = TypeParam;
  constexpr int p = 5, n = 5000;
  const Table<T> table = contaminatedTable<T>(p, n, 5);
  std::vector<T> isClean(n);
  for (int i = 0; i < n; ++i) isClean[i] = i % 5 != 0;
  const plain::Estimate<T> clean = plain::Sample(p, table.x).fit(isClean);

  // The median of all distances is the quantile of order 5/8 of the clean ones.
  plain::Estimate<T> expected = clean;
  // Four fifths of the rows are clean and the others lie farther out, so the overall median sits
  // at 0.5 / 0.8 = 0.625 of the clean distances. Matching that to the chi-square median enlarges
  // the covariance by about 1.23 for p = 5.
  for (T& cell : expected.covariance) cell *= __nepdChi2ICDF(p, 0.625) / __nepdChi2ICDF(p, 0.5);
  const plain::Estimate<T> estimate = estimateOf(table);
  EXPECT_TRUE(within(estimate, expected, 0.08));

  plain::Estimate<T> shifted = estimateOf(contaminatedTable<T>(p, n, 5, 1000));
  for (T& mean : shifted.mean) mean -= 1000;
  // Near 1000 neighbouring floats are about 6e-5 apart, so the shifted data is itself rounded and
  // float needs the wider bound.
  EXPECT_TRUE(within(shifted, estimate, byPrecision<T>(1e-9, 0.005)));
}

TYPED_TEST(RobustCovariance, AgreesWithThePlainAlgorithm) {
  using T = TypeParam;
  const struct {
    int p, n;
    T breakdown, alpha, accuracy;
    int iterations;
  } cases[] = {{1, 30, 0.4, 0.001, 0.001, 100},  {2, 101, 0.4, 0.05, 0.001, 100},
               {3, 257, 0.3, 0.001, 1e-9, 4},    {5, 600, 0.45, 0.001, 0.001, 0},
               {5, 600, 0.45, 0.001, 0.001, 1},  {6, 300, 0.45, 0.01, 0.3, 100},
               {12, 513, 0.45, 0.001, 0.001, 0}, {18, 200, 0.45, 0.001, 1e-9, 3}};
  for (const auto& c : cases) {
    const Table<T> table = contaminatedTable<T>(c.p, c.n, 7);
    // The parameters are held as T, so the reference sees 0.4 rounded to float just as the tested
    // code does.
    const Biweight<double> biweight = biweightFor(c.p, c.breakdown, c.alpha);
    const plain::Estimate<T> full =
        plain::Sample(c.p, table.x)
            .robustEstimate(biweight.M, biweight.c, c.accuracy, c.iterations);
    const auto matrix = matrixOf(c.p, [&](int i, int j) { return full.covariance[i * c.p + j]; });
    // form must be a reference, because its offset in kForms picks the storage; the remainder
    // keeps the layout at 0, 1 or 2, as 3 is refused.
    for (const Form& form : kForms) {
      const int layout = (&form - kForms) % 3;
      const auto estimate =
          estimateOf(table, {c.breakdown, c.alpha, c.accuracy, T(c.iterations)}, form, layout);
      EXPECT_TRUE(within(estimate, {full.mean, laidOut<T>(matrix, layout)}, this->kRounding))
          << "case " << &c - cases << ", " << form;
    }
  }
}

TYPED_TEST(RobustCovariance, FollowsTheUnitsAndIgnoresOrderWeightsAndIndices) {
  using T = TypeParam;
  constexpr int p = 3, n = 200;
  const Table<T> table = contaminatedTable<T>(p, n, 6);
  // Each variable gets its own unit, one of them negative to flip signs. The mean scales with the
  // unit and a covariance with the product of two, which the divisions below undo.
  const T units[p] = {-1e7, 3e6, 1e8};
  Table<T> other = normalTable<T>(p, n, true);
  other.included = {1, 0, 1};
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) other.at(n - 1 - i, j) = table.at(i, j) * units[j];
  }
  plain::Estimate<T> estimate = estimateOf(other);
  for (int j = 0; j < p; ++j) {
    estimate.mean[j] /= units[j];
    for (int k = 0; k < p; ++k) estimate.covariance[j * p + k] /= units[j] * units[k];
  }
  EXPECT_TRUE(within(estimate, estimateOf(table), this->kRounding));
}

TYPED_TEST(RobustCovariance, ParametersOutOfRangeAreTheDefaults) {
  using T = TypeParam;
  const Table<T> table = contaminatedTable<T>(6, 120, 9);
  // With p = 6 and n = 120 the default breakdown point is (120 - 6) / 240 = 0.475. Lists of 3 or 5
  // values give the same result as an empty one. The iteration count is cut to an integer, 2.9 to
  // 2, and an infinite accuracy gives what 0 iterations give.
  const std::pair<std::vector<T>, std::vector<T>> alike[] = {
      {{}, {0.475, 0.001, 0.001, 100}},   {{0.2, 0.1, 1}, {}},
      {{0.2, 0.1, 1, 1, 1}, {}},          {{0.5, 0, 0, -1}, {}},
      {{NAN, 1, NAN, 1e20}, {}},          {{1, 0, 0, 2.9}, {1, 0, 0, 2}},
      {{1, 0, INFINITY, 9}, {1, 0, 0, 0}}};
  for (const auto& pair : alike) {
    EXPECT_TRUE(within(estimateOf(table, pair.first), estimateOf(table, pair.second), 0))
        << "case " << &pair - alike;
  }
}

TYPED_TEST(RobustCovariance, ValuesThatAreNotFiniteAreFarAway) {
  using T = TypeParam;
  Table<T> far = contaminatedTable<T>(5, 200, 10), wild = far;
  far.at(2, 1) = far.at(101, 0) = 1e6, far.at(199, 2) = -1e6;
  wild.at(2, 1) = NAN, wild.at(101, 0) = INFINITY, wild.at(199, 2) = -INFINITY;
  for (const Form form : kForms) {
    EXPECT_TRUE(within(estimateOf(wild, {}, form), estimateOf(far), 0.002)) << form;
  }
}

TYPED_TEST(RobustCovariance, DegenerateInputGivesAStatusOrFiniteValues) {
  using T = TypeParam;
  // In order: unchanged data, equal rows for the first 60%, a constant variable, twin variables,
  // many ties, values near overflow, values below the normal range, two thirds of the rows NaN,
  // and infinity in the first column of odd rows.
  const std::function<T(const Table<T>&, int, int)> changes[] = {
      [](auto& t, int i, int j) { return t.at(i, j); },
      [](auto& t, int i, int j) { return t.at(i < 0.6 * t.n() ? 0 : i, j); },
      [](auto& t, int i, int j) { return j == 0 ? 4 : t.at(i, j); },
      [](auto& t, int i, int j) { return t.at(i, j / 2); },
      [](auto& t, int i, int j) { return std::round(t.at(i, j) / 3); },
      [](auto& t, int i, int j) { return t.at(i, j) * (std::numeric_limits<T>::max() / 16); },
      [](auto& t, int i, int j) { return t.at(i, j) * std::numeric_limits<T>::min() / 16; },
      [](auto& t, int i, int j) { return i % 3 ? T(NAN) : t.at(i, j); },
      [](auto& t, int i, int j) { return i % 2 && j == 0 ? T(INFINITY) : t.at(i, j); }};
  const std::vector<T> params[] = {{}, {0, 1e-30, 0, 5}, {-INFINITY, 0.9999, 0, 5}};
  for (const auto& [p, n] : {std::pair(1, 3), {1, 40}, {2, 5}, {3, 40}, {5, 11}, {5, 60}}) {
    for (const auto& change : changes) {
      const Table<T> normal = normalTable<T>(p, n);
      Table<T> table = normal;
      for (int k = 0; k < p * n; ++k) table.x[k] = change(normal, k / p, k % p);
      for (const auto& given : params) {
        SCOPED_TRACE(testing::Message() << "p " << p << ", n " << n << ", change "
                                        << &change - changes << ", params " << &given - params);
        Robust<T> robust(table, given);
        const int status = robust();
        // A run either succeeds and writes, or refuses and writes nothing. The finiteness checks
        // below also run after a refusal and then see the marker values.
        EXPECT_EQ(robust.isUntouched(), status != SsStatusOk) << status;
        for (const T value : robust.mean) EXPECT_TRUE(std::isfinite(value));
        for (const T value : robust.covariance) EXPECT_TRUE(std::isfinite(value));
      }
    }
  }
  // Three of the five values equal the median 5, so the distances from it are 0, 0, 0, 4, 4 and
  // their median is 0.
  EXPECT_EQ(Robust<T>({1, {5, 5, 5, 1, 9}})(), SsStatusNonPositiveWeightSum);
}

TYPED_TEST(RobustCovariance, ThreadsChangeOnlyTheRounding) {
  const auto table = contaminatedTable<TypeParam>(6, 3001, 8);
  const auto expected = estimateOf(table, {1, 0, 0, 5});
  for (const int threads : {7, 0}) {
    setThreadCount(threads);
    Robust<TypeParam> robust(table, {1, 0, 0, 5});
    EXPECT_EQ(robust(&kParallelThreads), SsStatusOk);
    EXPECT_TRUE(within({robust.mean, robust.covariance}, expected, this->kRounding)) << threads;
  }
}

TYPED_TEST(RobustCovariance, RefusesInOrder) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(2, 20);
  // A dimension of 2^30 is reported as a bad observation count, since 20 rows are too few for it,
  // just as 4 rows are for 2 variables. Each fault is written into a task, so the last argument
  // supplies fresh ones.
  expectRefusalsInOrder<T>(
      {{SsStatusBadDimension, [](auto& s) { s.task->dimensionPtr = nullptr; }},
       {SsStatusBadObservationCount, [](auto& s) { s.task->dimensionPtr = s.integer(1 << 30); }},
       {SsStatusBadObservationCount, [](auto& s) { s.task->observationCountPtr = s.integer(4); }},
       {SsStatusNullStorage, [](auto& s) { s.task->observationStoragePtr = nullptr; }},
       {SsStatusBadStorage, [](auto& s) { s.task->observationStoragePtr = s.integer(0x30000); }},
       {SsStatusNullRobustMean, [](auto& s) { s.task->robustMean = nullptr; }},
       {SsStatusNullRobustCovariance, [](auto& s) { s.task->robustCovariance = nullptr; }},
       {SsStatusNullStorage, [](auto& s) { s.task->robustCovStoragePtr = nullptr; }},
       {SsStatusBadStorage, [](auto& s) { s.task->robustCovStoragePtr = s.integer(3); }},
       {SsStatusNullObservations, [](auto& s) { s.task->observations = nullptr; }}},
      [&] { return Robust<T>(table); });
  EXPECT_EQ(Robust<T>(table).set.run(RUD_SS_ENTRY(T, RobustCovariance), 0, ~SsMethodRobustCov),
            SsStatusBadMethod);
}

TYPED_TEST(RobustCovariance, ShortMemoryChangesNothing) {
  Robust<TypeParam> robust(contaminatedTable<TypeParam>(5, 60, 10), {1, 0, 0, 2});
  int status = SsStatusNoMemory;
  // Each call first judges the run before it, which must have run out of memory and written
  // nothing, and then runs again; k - 1 names that earlier run. The final run has no later call to
  // judge it, so its status is checked after the loop.
  forEachFailingAllocation([&](int k) {
    EXPECT_TRUE(status == SsStatusNoMemory && robust.isUntouched()) << k - 1 << ": " << status;
    status = robust();
  });
  EXPECT_EQ(status, SsStatusOk);
}

}  // namespace
}  // namespace rud
