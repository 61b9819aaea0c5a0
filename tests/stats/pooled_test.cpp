// Group and pooled estimates beside two passes over each group.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>

#include "tests/stats/matrices.h"
#include "tests/support/allocation.h"
#include "tests/support/precisions.h"
#include "tests/support/threads.h"

namespace rud {
namespace {

// The means need no bits of their own here, since each covariance brings its mean along.
constexpr std::uint64_t kAll = SsEstimatePooledCovariance | SsEstimateGroupCovariance;
// The most observations that are summed without a running mean.
constexpr int kFew = 200000;

// The selected groups follow one another in the order of their numbers, without gaps for the
// others. The comparison is exact and never true if a NaN is involved, so tests that expect NaNs
// use expectNear.
template <class T>
struct Results {
  std::vector<T> pooledMean, pooledCovariance, groupMeans, groupCovariances;
  bool operator==(const Results&) const = default;
};

template <class T>
void expectNear(const Results<T>& actual, const Results<T>& expected, double epsilons) {
  EXPECT_TRUE(near(actual.pooledMean, expected.pooledMean, epsilons));
  EXPECT_TRUE(near(actual.pooledCovariance, expected.pooledCovariance, epsilons));
  EXPECT_TRUE(near(actual.groupMeans, expected.groupMeans, epsilons));
  EXPECT_TRUE(near(actual.groupCovariances, expected.groupCovariances, epsilons));
}

// groups has a group number for each observation, and selector a 1 for each group whose own
// estimates are wanted. The pool takes in all groups, selected or not.
struct Grouping {
  std::vector<int> groups, selector;
  int pooledLayout = SsMatrixStorage0, groupLayout = SsMatrixStorage0;
};

// Groups of unequal sizes, mixed.
Grouping someGrouping(int n, const std::vector<int>& selector) {
  // Seeded with n, so the same arguments give the same groups in each run.
  std::mt19937 random(n);
  Grouping grouping = {std::vector<int>(n), selector};
  // The first remainder has one value too many, and the second folds it onto group 0. With four
  // groups the values 0 to 4 become 0, 1, 2, 3, 0, so group 0 gets about two fifths.
  for (int& group : grouping.groups) group = random() % (selector.size() + 1) % selector.size();
  return grouping;
}

// Owns the outputs of one run and a copy of their initial state. The task points into the vectors
// of results, which must keep their size and place; blank is what results has to equal after a
// refusal. As in the other fixtures of this kind, a test may alter the task or method before the
// call.
template <class T>
struct Pooling : DataSet<T> {
  Pooling(const Table<T>& table, const Grouping& grouping, Form form = {})
      : DataSet<T>(table, form) {
    const int p = table.p, selected = std::ranges::count(grouping.selector, 1);
    // The group arrays have room for the selected groups only. The covariances are sized by p even
    // if some variables are excluded, so cells that nobody should write can be checked as well.
    results = blank = {
        std::vector<T>(p, kUntouched), untouchedMatrix<T>(p, grouping.pooledLayout),
        std::vector<T>(selected * p, kUntouched),
        std::vector<T>(selected * untouchedMatrix<T>(p, grouping.groupLayout).size(), kUntouched)};
    const auto edit = byPrecision<T>(__nepdSSEditPooledCovariance, __nepsSSEditPooledCovariance);
    edit(this->task, this->integers(grouping.groups), results.pooledMean.data(),
         results.pooledCovariance.data(), this->integers(grouping.selector),
         results.groupMeans.data(), results.groupCovariances.data());
    // The edit function takes no storage codes, so they are entered in the task directly.
    this->task->pooledCovStoragePtr = this->integer(grouping.pooledLayout);
    this->task->groupCovStoragePtr = this->integer(grouping.groupLayout);
  }

  std::int32_t pool(std::uint64_t estimates = kAll, const ThreadServices* threads = nullptr) {
    return this->run(RUD_SS_ENTRY(T, PooledCovariance), estimates, method, threads);
  }

  Results<T> results, blank;
  std::uint32_t method = SsMethodRunning;
};

// Sums in the precision Wide.
template <class Wide, class T>
Results<T> byDefinition(const Table<T>& table, const Grouping& grouping) {
  // The plain two-pass method. For each group it first sums weights and values, then the products
  // of the deviations from the finished mean. The sums of all groups are added up for the pool.
  // Excluded variables are computed too but never shown.
  const int p = table.p;
  std::vector<int> included;
  for (int j = 0; j < p; ++j) {
    if (table.has(j)) included.push_back(j);
  }
  // In the means an excluded variable keeps its place and stays untouched.
  const auto appendMean = [&](std::vector<T>& to, const std::vector<Wide>& sums, Wide weight) {
    for (int j = 0; j < p; ++j) to.push_back(table.has(j) ? T(sums[j] / weight) : kUntouched);
  };
  // A full matrix keeps the rows and columns of excluded variables, untouched. A packed one closes
  // the gaps: with {1, 0, 1} it has 3 cells of the 6 that p = 3 provides, and the resize marks the
  // last 3 as untouched.
  const auto appendMatrix = [&](std::vector<T>& to, int layout, const std::vector<Wide>& products,
                                Wide divisor) {
    const auto full = [&](int i, int j) {
      return table.has(i) && table.has(j) ? products[i * p + j] / divisor : kUntouched;
    };
    const auto packed = [&](int a, int b) { return full(included[a], included[b]); };
    std::vector<T> cells =
        laidOut<T>(layout ? matrixOf(included.size(), packed) : matrixOf(p, full), layout);
    cells.resize(untouchedMatrix<T>(p, layout).size(), kUntouched);
    to.insert(to.end(), cells.begin(), cells.end());
  };

  Results<T> results;
  std::vector<Wide> allSums(p), allProducts(p * p);
  Wide allWeight = 0, allDivisor = 0;
  for (int g = 0; g < std::ssize(grouping.selector); ++g) {
    std::vector<Wide> sums(p), products(p * p), d(p);
    Wide weight = 0, squares = 0;
    for (int i = 0; i < table.n(); ++i) {
      if (grouping.groups[i] != g) continue;
      const Wide w = table.weight(i);
      weight += w;
      squares += w * w;
      for (int j = 0; j < p; ++j) sums[j] += w * table.at(i, j);
    }
    for (int i = 0; i < table.n(); ++i) {
      if (grouping.groups[i] != g) continue;
      for (int j = 0; j < p; ++j) d[j] = table.at(i, j) - sums[j] / weight;
      // c runs through the matrix row by row, so c / p is the row and c % p the column.
      for (int c = 0; c < p * p; ++c) products[c] += table.weight(i) * d[c / p] * d[c % p];
    }
    // With weights of 1 this is n - n / n = n - 1. With the weights 1, 2 and 3 it is 6 - 14 / 6,
    // about 3.67.
    const Wide divisor = weight - squares / weight;
    if (grouping.selector[g]) {
      appendMean(results.groupMeans, sums, weight);
      appendMatrix(results.groupCovariances, grouping.groupLayout, products, divisor);
    }
    allWeight += weight;
    // The pooled covariance is the sum of all products over the sum of the divisors, so deviations
    // are taken from the mean of the own group and not from the pooled one.
    allDivisor += divisor;
    for (int j = 0; j < p; ++j) allSums[j] += sums[j];
    for (int c = 0; c < p * p; ++c) allProducts[c] += products[c];
  }
  appendMean(results.pooledMean, allSums, allWeight);
  appendMatrix(results.pooledCovariance, grouping.pooledLayout, allProducts, allDivisor);
  return results;
}

RUD_BOTH_PRECISIONS(Pooled);

TYPED_TEST(Pooled, AgreesWithTheDefinitionInEveryFormAndLayout) {
  using T = TypeParam;
  // The numbers of variables range from 1 to 13. In {0, 0} none is included, so nothing at all may
  // be written.
  const std::vector<int> includes[] = {
      {1}, {1, 0, 1}, {0, 0}, {1, 1, 1, 1}, {0, 1, 5, 0, 1, 1, 1}, std::vector(13, 1)};
  for (const auto& included : includes) {
    // The code combines weights or none with three layouts for each covariance. 11 means weighted,
    // pooled layout 5 % 3 = 2 and group layout 11 / 6 = 1.
    for (int code = 0; code < 18; ++code) {
      Table<T> table = normalTable<T>(included.size(), 100 + code, code % 2);
      table.included = included;
      // Group 1 is not selected. It gets no estimates of its own but still has to enter the pool.
      Grouping grouping = someGrouping(table.n(), {1, 0, 1, 1});
      grouping.pooledLayout = code / 2 % 3;
      grouping.groupLayout = code / 6;
      const Results<T> expected = byDefinition<Exact>(table, grouping);
      for (const Form form : kForms) {
        SCOPED_TRACE(testing::Message() << "p " << table.p << ", case " << code << ", " << form);
        Pooling<T> set(table, grouping, form);
        ASSERT_EQ(set.pool(), SsStatusOk);
        expectNear(set.results, expected, byPrecision<T>(40, 1));
      }
    }
  }
}

TYPED_TEST(Pooled, BothWaysOfSummingAgreeWithTheDefinition) {
  using T = TypeParam;
  // The last count that is summed directly and the first that takes a running mean.
  for (const int n : {kFew, kFew + 1}) {
    for (const bool weighted : {false, true}) {
      SCOPED_TRACE(testing::Message() << "n " << n << ", weighted " << weighted);
      Table<T> table = normalTable<T>(3, n, weighted);
      // Sums in float would lose most digits of this variance.
      for (int i = 0; i < n; ++i) table.at(i, 1) += byPrecision<T>(0, 100);
      const Grouping grouping = someGrouping(n, {0, 1, 1});
      Pooling<T> set(table, grouping, kForms[weighted]);
      ASSERT_EQ(set.pool(), SsStatusOk);
      expectNear(set.results, byDefinition<long double>(table, grouping), byPrecision<T>(1000, 1));
    }
  }
}

TYPED_TEST(Pooled, ALargeMeanLeavesTheVariance) {
  using T = TypeParam;
  // In both types the sums with small integers below are exact, as 1e7 is less than 2^24. Errors
  // can only come from the summation.
  const T big = byPrecision<T>(1e9, 1e7);
  // Seven values within 0.006 of each other. In double their spacing is about 2e-7; in float they
  // all round to the same number, and the variance must be 0.
  const auto milliseconds = [](int i) { return std::array{1.7e9 + i % 7 / 1000.0}; };
  // Two series of temperatures, with marks at the start of one variable and at the end of the
  // other.
  const auto marked = [](int i) {
    const int k = i % (kFew / 2);
    const double temperature = 20 + i % 70 / 10.0;
    return std::array{k == 0 ? -9999 : temperature, k == kFew / 2 - 1 ? -9999 : temperature};
  };
  // Here every second value of the first variable is far off, but with a weight of only 1e-9.
  Table<T> light = tableOf<T>(kFew + 1, marked);
  for (int i = 0; i <= kFew; ++i) {
    if (i % 2) light.at(i, 0) = -9999;
    light.weights.push_back(i % 2 ? 1e-9 : 1);
  }
  // In the fourth case group 0 has the offsets 2, 6 and 7 with mean 5 and products 9 + 1 + 4 = 14,
  // and group 1 has 1 and 3 with products 2. The variances are 7 and 2, the pooled one 16 / 3,
  // whatever big is.
  const struct {
    Table<T> table;
    int groupCount;
    double epsilons = 1;
  } cases[] = {{tableOf<T>(1000, [](int i) { return std::array{i % 2 ? 999.0 : 1001.0}; }), 1},
               {tableOf<T>(600, [](int i) { return std::array{1.7e9 + i / 10.0}; }), 2, 40},
               {tableOf<T>(kFew + 1, milliseconds), 2, byPrecision<T>(1000.0, 1.0)},
               {{1, {big + 2, big + 1, big + 6, big + 3, big + 7}}, 2, 2},
               // A member of little or no weight says nothing about where the others lie.
               {{1, {0, big + 1, big + 2, big + 6}, {0, 1, 1, 1}}, 1, 2},
               {{1, {big, 1, 2, 6}, {1e-30, 1, 1, 1}}, 1, 2},
               {light, 1, byPrecision<T>(1e4, 1.0)},
               {tableOf<T>(kFew, marked), 1, byPrecision<T>(1e4, 1.0)}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Grouping grouping = {{}, std::vector(c.groupCount, 1)};
    // Deals the observations out in turn; with a single group all of them go to group 0.
    for (int i = 0; i < c.table.n(); ++i) grouping.groups.push_back(i % c.groupCount);
    Pooling<T> set(c.table, grouping);
    ASSERT_EQ(set.pool(), SsStatusOk);
    expectNear(set.results, byDefinition<Exact>(c.table, grouping), c.epsilons);
  }
}

// The first weights of group 1, and all of group 0, are subnormal.
TEST(PooledDouble, WeightsThatFadeWithAge) {
  // The short table and the long one use the two ways of summing.
  for (const int n : {6, kFew + 1}) {
    Table<double> table = {1, {1, 2, 9, 3, 5, 4}, {1e-310, 1e-310, 1e-310, 1, 1, 1}};
    // Added observations have weight 0 and belong to group 1, so they change no result. Group 0
    // has the mean 1.5 of 1 and 2. In group 1 the 9 hardly counts, and 3, 5 and 4 give the mean 4
    // and the variance 1.
    table.x.resize(n);
    table.weights.resize(n);
    Grouping grouping = {{0, 0}, {1, 1}};
    grouping.groups.resize(n, 1);
    Pooling<double> set(table, grouping);
    ASSERT_EQ(set.pool(), SsStatusOk);
    // The bound is wide because a subnormal weight carries fewer digits. The test is for double
    // only: in float 1e-310 would be 0.
    EXPECT_TRUE(near(set.results.groupMeans, {1.5, 4}, 1000)) << n;
    EXPECT_TRUE(near(set.results.pooledCovariance, {1}, 2)) << n;
  }
}

TYPED_TEST(Pooled, GroupsWithoutWeightHaveNaNsAndStayOutOfThePool) {
  using T = TypeParam;
  // One group has 1 and 3 with products 2, the other 2, 6 and 7 with products 14. Together that is
  // 16 over the divisor 1 + 2. The last observation adds nothing, as it has no weight or is alone
  // in its group.
  const T nan = NAN, covariance = 16.0 / 3;
  const std::vector<T> x = {1, 2, 3, 6, 7, 9};
  // In the first case group 2 has only a member without weight, and in the second group 1 has no
  // members at all. Both must look the same, with NaN for mean and covariance.
  const struct {
    std::vector<int> groups;
    std::vector<T> weights;
    Results<T> expected;
  } cases[] = {
      {{0, 1, 0, 1, 1, 2}, {1, 1, 1, 1, 1, 0}, {{3.8}, {covariance}, {2, 5, nan}, {2, 7, nan}}},
      {{0, 2, 0, 2, 2, 2}, {1, 1, 1, 1, 1, 0}, {{3.8}, {covariance}, {2, nan, 5}, {2, nan, 7}}},
      // A single member counts for the mean only.
      {{1, 2, 1, 2, 2, 0},
       {1, 1, 1, 1, 1, 1},
       {{T(28.0 / 6)}, {covariance}, {9, 2, 5}, {nan, 2, 7}}}};
  for (const auto& c : cases) {
    for (const int n : {6, kFew + 1}) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", n " << n);
      Table<T> table = {1, x, c.weights};
      Grouping grouping = {c.groups, {1, 1, 1}};
      // Observations of weight 0 go in front.
      table.x.insert(table.x.begin(), n - 6, 4);
      table.weights.insert(table.weights.begin(), n - 6, 0);
      grouping.groups.insert(grouping.groups.begin(), n - 6, 2);
      Pooling<T> set(table, grouping);
      ASSERT_EQ(set.pool(), SsStatusOk);
      expectNear(set.results, c.expected, 8);
    }
  }
  // Without any observations even the pooled estimates are NaN, and this is not an error.
  Pooling<T> none({1, {}}, {{0}, {1}});
  ASSERT_EQ(none.pool(), SsStatusOk);
  expectNear(none.results, {{nan}, {nan}, {nan}, {nan}}, 0);
}

// A place for every number up to the largest would take 16 GB.
TYPED_TEST(Pooled, GroupNumbersMayLieFarApart) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(3, 100, true);
  // Three groups, none of them selected, as only the pooled estimates are compared.
  Grouping grouping = someGrouping(100, {0, 0, 0});
  Pooling<T> close(table, grouping);
  ASSERT_EQ(close.pool(SsEstimatePooledCovariance), SsStatusOk);
  // The numbers become 5, 1000000005 and 2000000005, which still fits into 32 bits. The members of
  // each group and their order stay as they were, so the results must be equal to the last bit.
  for (int& group : grouping.groups) group = 5 + group * 1000000000;
  Pooling<T> apart(table, grouping);
  // A selector would need an entry for each number up to the largest. It may be missing as long as
  // no group estimate is asked for.
  apart.task->groupSelector = nullptr;
  forEachFailingAllocation([&](int) {
    const std::int32_t status = apart.pool(SsEstimatePooledCovariance);
    EXPECT_TRUE(apart.results == (status == SsStatusNoMemory ? apart.blank : close.results));
  });
}

TYPED_TEST(Pooled, OnlyTheRunningMeanPassesOverALeadingNegativeWeight) {
  using T = TypeParam;
  // The plain sums give (-1 + 4 + 9) / (-1 + 2 + 3) = 12 / 4. The running mean skips the first
  // observation and gives (4 + 9) / (2 + 3) = 13 / 5. The callers' results depend on this
  // difference, so both values are fixed here.
  for (const auto& [n, mean] : {std::pair{kFew, 12.0 / 4}, {kFew + 1, 13.0 / 5}}) {
    Table<T> table = {1, {1, 2, 3}, {-1, 2, 3}};
    table.x.resize(n);
    table.weights.resize(n);
    // The observations added to reach n have weight 0 and go to group 1, which is not selected.
    Grouping grouping = {{0, 0, 0}, {1, 0}};
    grouping.groups.resize(n, 1);
    Pooling<T> set(table, grouping);
    ASSERT_EQ(set.pool(), SsStatusOk);
    EXPECT_TRUE(near(set.results.groupMeans, {T(mean)}, 2)) << n;
  }
}

TYPED_TEST(Pooled, NeedsAndWritesOnlyWhatIsAskedForAndItsMean) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(3, 50, true);
  const Grouping grouping = someGrouping(50, {0, 1, 1});
  Pooling<T> whole(table, grouping);
  ASSERT_EQ(whole.pool(), SsStatusOk);
  for (std::uint64_t bits = 0; bits < 16; ++bits) {
    // The two low bits choose the covariances and the two high ones the means. This works because
    // each group constant is twice its pooled one: bits = 6 asks for the group covariance and the
    // pooled mean.
    const std::uint64_t estimates =
        (bits & 3) * SsEstimatePooledCovariance | (bits >> 2) * SsEstimatePooledMean;
    Pooling<T> set(table, grouping);
    Results<T> expected = set.blank;
    // An output that is not asked for loses its array and the pointer that belongs to it. The run
    // must then succeed without them, and whatever remains must equal the full run. An array that
    // is present is expected to be filled.
    const auto wants = [&](std::uint64_t mask, auto result, void*& array, const void** companion) {
      if (estimates & mask) {
        expected.*result = whole.results.*result;
      } else {
        array = nullptr;
        if (companion) *companion = nullptr;
      }
    };
    SSTask& task = *set.task;
    // The mask names both bits, because a covariance also writes the mean it is based on.
    wants(SsEstimatePooledCovariance | SsEstimatePooledMean, &Results<T>::pooledMean,
          task.pooledMean, nullptr);
    wants(SsEstimatePooledCovariance, &Results<T>::pooledCovariance, task.pooledCovariance,
          &task.pooledCovStoragePtr);
    // The selector goes with the group means, as it is needed for either group estimate.
    wants(SsEstimateGroupCovariance | SsEstimateGroupMean, &Results<T>::groupMeans, task.groupMeans,
          &task.groupSelector);
    wants(SsEstimateGroupCovariance, &Results<T>::groupCovariances, task.groupCovariances,
          &task.groupCovStoragePtr);
    ASSERT_EQ(set.pool(estimates), SsStatusOk) << bits;
    EXPECT_TRUE(set.results == expected) << bits;
  }
}

TYPED_TEST(Pooled, CodesCountByTheirBits) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(3, 50);
  Grouping grouping = someGrouping(50, {1, 1});
  grouping.groupLayout = SsMatrixStorage2;
  // The second set holds its data by rows, and the code below then names rows and columns at once.
  // Equal results show that rows win.
  Pooling<T> strict(table, grouping), loose(table, grouping, {SsStorageRows});
  loose.task->observationStoragePtr = loose.integer(SsStorageRows | SsStorageColumns);
  // 4 acts as SsMatrixStorage0, and 3 as SsMatrixStorage2.
  loose.task->pooledCovStoragePtr = loose.integer(4);
  loose.task->groupCovStoragePtr = loose.integer(3);
  ASSERT_EQ(strict.pool(), SsStatusOk);
  ASSERT_EQ(loose.pool(), SsStatusOk);
  EXPECT_TRUE(loose.results == strict.results);
}

TYPED_TEST(Pooled, ThreadsChangeNoBitOfAGroup) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(11, 3000, true);
  // Covers fewer groups than threads as well as many more.
  for (const int groupCount : {2, 40}) {
    const Grouping grouping = someGrouping(3000, std::vector(groupCount, 1));
    // Up to 10 variables the number of threads is not asked for.
    ThreadServices uncounted = kParallelThreads;
    // A call through this null pointer would crash, so a run that succeeds has not asked.
    uncounted.threadCount = nullptr;
    EXPECT_EQ(Pooling<T>(normalTable<T>(10, 3000), grouping).pool(kAll, &uncounted), SsStatusOk);

    Pooling<T> alone(table, grouping);
    ASSERT_EQ(alone.pool(), SsStatusOk);
    // The counts 0 and INT32_MAX must be coped with as well.
    for (const int threads : {0, 4, INT32_MAX}) {
      SCOPED_TRACE(testing::Message() << groupCount << " groups, " << threads << " threads");
      setThreadCount(threads);
      Pooling<T> set(table, grouping);
      ASSERT_EQ(set.pool(kAll, &kParallelThreads), SsStatusOk);
      // The pool may differ by rounding, since its sums can be added in another order. The groups
      // are compared exactly below.
      expectNear(set.results, alone.results, 8);
      EXPECT_EQ(set.results.groupMeans, alone.results.groupMeans);
      EXPECT_EQ(set.results.groupCovariances, alone.results.groupCovariances);
    }
  }
}

TYPED_TEST(Pooled, RefusesInOrderAndChangesNothing) {
  using T = TypeParam;
  Pooling<T> set(normalTable<T>(2, 4), {{0, 1, 1, 0}, {1, 1}});
  forEachFailingAllocation([&](int) {
    const std::int32_t status = set.pool();
    // Either nothing is written and memory was short, or the run is complete; there is no state in
    // between.
    EXPECT_EQ(status, set.results == set.blank ? SsStatusNoMemory : SsStatusOk);
  });
  // Undoes the last, successful round. The vectors have the same sizes, so the copy goes into the
  // arrays that the task points to.
  set.results = set.blank;

  // Each fault comes on top of those before it, and is found first.
  SSTask& task = *set.task;
  // The selector is checked even if only the pooled mean is asked for, and 2 is not a valid entry.
  task.groupSelector = set.integers({1, 2});
  EXPECT_EQ(set.pool(SsEstimatePooledMean), SsStatusBadGroupIndices);
  // As the faults pile up, their order is the reverse of that of the checks. A negative group
  // number is found before memory is sought for the largest one, and that in turn comes before the
  // look at the selector's values.
  const std::pair<std::function<void()>, int> faults[] = {
      {[&] {
         task.groupSelector = set.integers({-1, 1});
       },
       SsStatusBadGroupIndices},
      {[&] {
         task.groupIndices = set.integers({0, INT32_MAX, 1, 0});
       },
       SsStatusNoMemory},
      {[&] {
         task.groupIndices = set.integers({0, INT32_MAX, 1, -1});
       },
       SsStatusBadGroupIndices},
      {[&] { task.observations = nullptr; }, SsStatusNullObservations},
      {[&] { task.observationCountPtr = set.integer(-1); }, SsStatusBadObservationCount},
      {[&] { task.dimensionPtr = nullptr; }, SsStatusBadDimension},
      {[&] { set.method = ~SsMethodRunning; }, SsStatusBadMethod},
      {[&] { task.groupCovariances = nullptr; }, SsStatusNullGroupCovariances},
      {[&] { task.groupCovStoragePtr = nullptr; }, SsStatusNullStorage},
      {[&] { task.groupMeans = nullptr; }, SsStatusNullGroupMeans},
      {[&] { task.groupSelector = nullptr; }, SsStatusNullGroupIndices},
      {[&] { task.pooledCovariance = nullptr; }, SsStatusNullPooledCovariance},
      {[&] { task.pooledCovStoragePtr = nullptr; }, SsStatusNullStorage},
      {[&] { task.pooledMean = nullptr; }, SsStatusNullPooledMean},
      {[&] { task.groupIndices = nullptr; }, SsStatusNullGroupIndices},
      {[&] { task.observationStoragePtr = set.integer(0x40000); }, SsStatusBadStorage},
      {[&] { task.observationStoragePtr = nullptr; }, SsStatusNullStorage}};
  for (const auto& [spoil, status] : faults) {
    spoil();
    EXPECT_EQ(set.pool(), status);
    EXPECT_TRUE(set.results == set.blank) << status;
  }
}

}  // namespace
}  // namespace rud
