// Quantiles, order statistics, weighted quantiles and absolute deviations.

#include "stats/order/quantiles.h"

#include <array>
#include <cfenv>
#include <numeric>

#include "stats/order/quicksort.h"
#include "tests/stats/order_cases.h"

namespace rud {
namespace {

RUD_BOTH_PRECISIONS(Quantiles);
RUD_BOTH_PRECISIONS(WeightedMedian);
RUD_BOTH_PRECISIONS(AbsDeviations);

template <class T>
constexpr double kEpsilon = std::numeric_limits<T>::epsilon();

constexpr std::uint64_t kBothOrdered = SsEstimateQuantiles | SsEstimateOrderStatistics;

// The task holds raw pointers into quantiles and sorted, so neither may be reallocated before the
// last computation. Results lie variable after variable, one value per order within each, and
// start as kUntouched to show what a call has written.
template <class T>
struct QuantileTask : DataSet<T> {
  QuantileTask(const Table<T>& table, const std::vector<T>& orders, Form form = {})
      : DataSet<T>(table, form), quantiles(table.p * orders.size(), kUntouched) {
    this->task->quantileOrderCountPtr = this->integer(orders.size());
    this->task->quantileOrders = this->reals(orders);
    this->task->quantiles = quantiles.data();
  }
  void wantSorted(int storage) {
    sorted.assign(this->x.size(), kUntouched);
    this->task->orderStatistics = sorted.data();
    this->task->orderStatStoragePtr = this->integer(storage);
  }
  std::int32_t compute(std::uint64_t estimates = SsEstimateQuantiles,
                       const ThreadServices* services = nullptr) {
    return this->run(RUD_SS_ENTRY(T, Quantiles), estimates, SsMethodPlain, services);
  }
  std::int32_t weigh() { return RUD_SS_ENTRY(T, WMedian)(this->task); }

  std::vector<T> quantiles, sorted;
};

TYPED_TEST(Quantiles, AgreeWithASortedCopyOnAnyThreads) {
  using T = TypeParam;
  // Positions are exact with these. Seven orders are selected from 50 values on, else sorted.
  const std::vector<T> orders = {0.5, 0, 1, 0.125, 0.96875, 0.5, 0.25};
  forEachWay<T>({1, 2, 18, 50, 1001}, false, [&](const Table<T>& table, Form form, auto services) {
    QuantileTask<T> set(table, orders, form);
    const std::vector<T> observations = set.x;
    ASSERT_EQ(set.compute(SsEstimateQuantiles, services), SsStatusOk);
    const std::vector<T> selected = set.quantiles;
    // Quantiles are packed: a variable that is left out takes no room, so next advances only for
    // the others and the tail must stay untouched.
    auto next = selected.begin();
    for (int j = 0; j < table.p; ++j) {
      if (!table.has(j)) continue;
      const std::vector<T> sorted = sortedCopy(table.valuesOf(j));
      for (const T q : orders)
        EXPECT_NEAR(*next++, plainQuantile(sorted, q), 16 * kEpsilon<T>) << q;
    }
    EXPECT_EQ(std::count(next, selected.end(), kUntouched), selected.end() - next);

    // Asking for the order statistics too must give exactly the quantiles found without them, not
    // merely close ones.
    for (const int storage : {SsStorageRows, SsStorageColumns}) {
      std::ranges::fill(set.quantiles, kUntouched);
      set.wantSorted(storage);
      ASSERT_EQ(set.compute(kBothOrdered, services), SsStatusOk);
      EXPECT_EQ(set.sorted, sortedOutput(table, storage));
      EXPECT_EQ(set.quantiles, selected);
    }
    EXPECT_EQ(set.x, observations);
  });
}

TYPED_TEST(Quantiles, KnownAnswers) {
  using T = TypeParam;
  // The position is order * (n - 1) in the sorted values, with interpolation between neighbours.
  // Order 0.9 of {1, 2, 3, 4, 10} is position 3.6, so 4 + 0.6 * 6 = 7.6. At an exact position the
  // next value must not enter, since 0 times infinity is NaN. A NaN sorts last but counts in n:
  // position 0.625 * 4 = 2.5 lies between 4 and 5.
  const struct {
    std::vector<T> values;
    T order, quantile;
  } cases[] = {{{10, 2, 4, 1, 3}, 0.9, 7.6},
               {{kInfinity, 1, 2}, 0.5, 2},
               {{kInfinity, 1, 2}, 0.75, kInfinity},
               {{kNotANumber, 5, 1, 2, 4}, 0.625, 4.5}};
  for (const auto& c : cases) {
    QuantileTask<T> set({1, c.values}, {c.order});
    ASSERT_EQ(set.compute(), SsStatusOk);
    EXPECT_FLOAT_EQ(set.quantiles[0], c.quantile);
  }
}

TYPED_TEST(Quantiles, MediansForOtherMethods) {
  using T = TypeParam;
  // The two variables alternate: 4, 1, 2, 9 have the median 3, and 10, 30, 80, 20 have 25.
  const T x[] = {4, 10, 1, 30, 2, 80, 9, 20};
  std::vector<T> medians(2);
  ASSERT_EQ(mediansOf<T>({x, 2, 4, stepsOf(false, 2, 4)}, medians.data(), Threads(nullptr)), 0);
  EXPECT_EQ(medians, (std::vector<T>{3, 25}));
}

TEST(LongQuantiles, OrderOneIsTheMaximumHoweverThePositionRounds) {
  // From 2^24 = 16777216 to 2^25 a float holds no odd integer, so n - 1 gets rounded: 16777219
  // goes up to 16777220, past the last index, and 16777217 goes down to 16777216, one short of it.
  for (const int n : {16777220, 16777218}) {
    std::vector<float> sorted(n);
    // This 1 is both the maximum and the order asked for. The other values are 0, so blending with
    // one shows.
    sorted.back() = 1;
    float quantile;
    quantilesOfSorted(sorted.data(), n, 1, &sorted.back(), 1, &quantile);
    EXPECT_EQ(quantile, 1) << n;
  }
}

TYPED_TEST(Quantiles, RefusalsChangeNothing) {
  using T = TypeParam;
  QuantileTask<T> set(normalTable<T>(2, 9), {0.5, 1}, kWideForm);
  set.wantSorted(SsStorageRows);
  // The low 32 bits of -0x100000000 are all zero, so a read of just those would see 0 and miss the
  // sign.
  expectRefusals(
      *set.task,
      {{&SSTask::observationStoragePtr, 0x40000, SsStatusBadStorage},
       {&SSTask::observationCountPtr, 0, SsStatusBadObservationCount},
       {&SSTask::quantiles, SsStatusNullQuantiles},
       {&SSTask::quantileOrders, SsStatusNullQuantileOrders},
       {&SSTask::quantileOrderCountPtr, SsStatusBadQuantileOrderCount},
       {&SSTask::quantileOrderCountPtr, -INT64_C(0x100000000), SsStatusBadQuantileOrderCount},
       {&SSTask::orderStatistics, SsStatusNullOrderStatistics},
       {&SSTask::orderStatStoragePtr, SsStatusNullStorage},
       {&SSTask::orderStatStoragePtr, 1, SsStatusBadStorage}},
      [&] { return set.compute(kBothOrdered); });
  EXPECT_EQ(set.run(RUD_SS_ENTRY(T, Quantiles), kBothOrdered, SsMethodRunning), SsStatusBadMethod);
  // The first order is good, so each order has to be checked. NaN fails every comparison and would
  // slip past a test for below 0 or above 1.
  for (const T order : {-0.01f, 1.01f, kNotANumber}) {
    set.task->quantileOrders = set.reals({0.5, order});
    EXPECT_EQ(set.compute(kBothOrdered), SsStatusBadQuantileOrderCount) << order;
  }
  // With no estimate requested, the bad orders left by the loop do not matter and nothing is
  // written.
  EXPECT_EQ(set.compute(0), SsStatusOk);
  EXPECT_EQ(set.sorted, std::vector<T>(18, kUntouched));

  // The orders are still bad, but not asked for.
  expectNoMemoryChangesNothing(set.sorted, [&] { return set.compute(SsEstimateOrderStatistics); });
  EXPECT_EQ(set.quantiles, std::vector<T>(4, kUntouched));
  set.task->quantileOrders = set.reals({0.5, 1});
  expectNoMemoryChangesNothing(set.quantiles, [&] { return set.compute(); });
}

TYPED_TEST(WeightedMedian, KnownAnswers) {
  using T = TypeParam;
  // The quantile lies where the running weight reaches order times the total. For {0, 3} with
  // weights {1, 3} the target is 2; the sum is 1 at 0 and 4 at 3, so the answer is 0 + (2 - 1) / 3
  // * 3 = 1. Equal weights give the plain median. If the target is met exactly and n is even, the
  // value is averaged with the next one that has weight: (2 + 8) / 2 = 5. Four weights of 0 give
  // (1 + 8) / 2 = 4.5.
  const struct {
    std::vector<T> values, weights;
    T order, quantile;
  } cases[] = {
      {{3, 1, 2}, {}, 0.5, 2},
      {{4, 3, 1, 2}, {}, 0.5, 2.5},
      {{3, 1, 2}, {0.1, 0.1, 0.1}, 0.5, 2},  // equal weights whose sums are rounded
      {{1, 2, 3, 4, 5, 6, 7, 8}, {0.1, 0.1, 0.1, 0, 0.1, 0.1, 0.1, 0}, 0.5, 4},
      {{0, 3}, {1, 3}, 0.5, 1},
      {{1, 2, 3, 8}, {1, 1, 0, 2}, 0.5, 5},  // met exactly; a weight of 0 follows
      {{1, 2, 3}, {1, 1, 2}, 0.5, 2},        // met exactly, n is odd
      {{0, 1, 3, 9}, {1, 0, 3, 0}, 0.5, 1},  // a weight of 0 precedes
      {{0, 1, 1}, {2, 1, 4}, 0.5, 1},        // the order of equal values shows
      {{0, 1, 1}, {2, 4, 1}, 0.5, 0.375},
      {{5, 4, 6}, {1, 2, 3}, 0, 4},
      {{1, 2, 3, 8}, {0, 0, 0, 0}, 0.5, 4.5},
      {{3, 2, 1}, {0.2, 0.4, 0.1}, 1, 3},  // the sum may round below the total
      {{1, 2, 3}, {1, 1, 0}, 2, 2},
      {{1, 2, 3}, {kNotANumber, kNotANumber, 0}, 0.5, 3},
      {{1, 2}, {-1, 5}, 0.5, 2},
      {{1, kInfinity, kInfinity}, {1, 2, 4}, 0.5, kInfinity},
      {{-kInfinity, 1}, {1, 3}, 0.5, -kInfinity},
  };
  for (const auto& c : cases) {
    QuantileTask<T> set({1, c.values, c.weights}, {c.order});
    ASSERT_EQ(set.weigh(), SsStatusOk);
    EXPECT_FLOAT_EQ(set.quantiles[0], c.quantile) << "case " << &c - cases;
  }
}

TYPED_TEST(WeightedMedian, DividesTheWeightOfEveryVariable) {
  using T = TypeParam;
  forEachWay<T>({200}, true, [](const Table<T>& table, Form form, auto) {
    QuantileTask<T> set(table, {0.25}, form);
    ASSERT_EQ(set.weigh(), SsStatusOk);
    const double target = std::accumulate(table.weights.begin(), table.weights.end(), 0.0) / 4;
    for (int j = 0; j < table.p; ++j) {
      // The weight up to a value, as a broken line through the values that have any.
      double below = -kInfinity, above = kInfinity, upToBelow = 0, ofAbove = 0;
      // Finds the closest values with weight on either side of the quantile, the weight of
      // everything under it, and the weight of the upper neighbour alone. Observations without
      // weight add no corner to the line.
      for (int i = 0; i < table.n(); ++i) {
        const double x = table.at(i, j), w = table.weight(i);
        if (w > 0 && x < set.quantiles[j]) below = std::max(below, x), upToBelow += w;
        if (w > 0 && x >= set.quantiles[j] && x < above) above = x, ofAbove = w;
      }
      // The quantile itself picked these neighbours, so interpolating between them must lead back
      // to it. This relies on distinct values, as ofAbove holds a single weight.
      EXPECT_NEAR(set.quantiles[j], below + (target - upToBelow) / ofAbove * (above - below),
                  200 * kEpsilon<T>);
    }
  });
}

TEST(LongWeightedMedian, SmallWeightsStillCountInSinglePrecision) {
  Table<float> table = {1, std::vector<float>(10001), std::vector<float>(10001, 1)};
  std::iota(table.x.begin(), table.x.end(), 0);
  // In single precision 2^24 + 1 rounds back to 2^24, so a float sum begun with the first weight
  // would stand still over the 9999 ones. The weights are symmetric about the value 5000.
  table.weights.front() = table.weights.back() = 0x1p24;
  QuantileTask<float> set(table, {0.5});
  ASSERT_EQ(set.weigh(), SsStatusOk);
  EXPECT_EQ(set.quantiles[0], 5000);
}

TYPED_TEST(WeightedMedian, RefusalsChangeNothing) {
  using T = TypeParam;
  QuantileTask<T> set(normalTable<T>(2, 9, true), {0.5}, kWideForm);
  EXPECT_EQ(RUD_SS_ENTRY(T, WMedian)(nullptr), SsStatusNullTask);
  expectRefusals(*set.task,
                 {{&SSTask::quantiles, SsStatusNullQuantiles},
                  {&SSTask::quantileOrders, SsStatusNullQuantileOrders}},
                 [&] { return set.weigh(); });
  expectNoMemoryChangesNothing(set.quantiles, [&] { return set.weigh(); });
}

constexpr std::uint64_t kBothDeviations = SsEstimateMedianAbsDeviation | SsEstimateMeanAbsDeviation;

template <class T>
struct DeviationTask : DataSet<T> {
  DeviationTask(const Table<T>& table, Form form = {})
      : DataSet<T>(table, form), results(2 * table.p, kUntouched) {
    this->task->medianAbsDeviation = results.data();
    this->task->meanAbsDeviation = results.data() + table.p;
  }
  std::int32_t compute(std::uint64_t estimates, std::uint32_t method = SsMethodPlain,
                       const ThreadServices* services = nullptr) {
    return this->run(RUD_SS_ENTRY(T, MAD), estimates, method, services);
  }

  std::vector<T> results;  // from the medians, then from the means
};

TYPED_TEST(AbsDeviations, AgreeWithTheirDefinitionsOnAnyThreads) {
  using T = TypeParam;
  const auto check = [](const Table<T>& table, Form form, const ThreadServices* services) {
    DeviationTask<T> set(table, form);
    ASSERT_EQ(set.compute(kBothDeviations, SsMethodPlain, services), SsStatusOk);
    using Values = std::vector<double>;
    // No weight enters the median, even for a weighted table; the mean below does use them.
    const auto median = [](const Values& x) { return plainQuantile(sortedCopy(x), 0.5); };
    const auto mean = [&](const Values& x) {
      long double sum = 0, weight = 0;
      for (int i = 0; i < table.n(); ++i) sum += table.weight(i) * x[i], weight += table.weight(i);
      return sum / weight;
    };
    for (int j = 0; j < table.p; ++j) {
      // centreOf serves twice, for the values and then for their absolute deviations. For 10, 2,
      // 4, 1, 3 the median is 3, the deviations are 7, 1, 1, 2, 0 and the result is 1; around the
      // mean 4 they are 6, 2, 0, 3, 1 and average 2.4.
      const auto deviation = [&](auto centreOf) -> double {
        const std::vector<T> given = table.valuesOf(j);
        Values x(given.begin(), given.end());
        const long double centre = centreOf(x);
        for (double& value : x) value = std::abs(value - centre);
        // A variable that is left out keeps its place here, unlike in the packed quantiles.
        return table.has(j) ? centreOf(x) : kUntouched;
      };
      EXPECT_NEAR(set.results[j], deviation(median), 8 * kEpsilon<T>) << j;
      EXPECT_NEAR(set.results[table.p + j], deviation(mean), 200 * kEpsilon<T>) << j;
    }
  };
  forEachWay<T>({1, 100}, false, check);
  forEachWay<T>({101}, true, check);

  // Long enough for the means to share out their work in turn.
  check(normalTable<T>(2, 20000), {}, &kParallelThreads);
}

TYPED_TEST(AbsDeviations, MethodsAndEstimates) {
  using T = TypeParam;
  // Only the second variable, 4, 100, 1, 3, 2, takes part. Its deviations from the median 3 have
  // the median 1. Around its own mean 22 they average 156 / 5 = 31.2, and around the supplied mean
  // 1, which SsMethodRunningAlt uses, 105 / 5 = 21. A method that is bad for the median still lets
  // the mean deviation through, as in the fifth case.
  const struct {
    std::uint64_t estimates;
    std::uint32_t method;
    std::int32_t status;
    T ofMedian, ofMean;
  } cases[] = {
      {SsEstimateMedianAbsDeviation, SsMethodPlain, SsStatusOk, 1, kUntouched},
      {SsEstimateMeanAbsDeviation, SsMethodPlain, SsStatusOk, kUntouched, 31.2},
      {SsEstimateMeanAbsDeviation, SsMethodRunningAlt, SsStatusOk, kUntouched, 21},
      {kBothDeviations, SsMethodPlain | SsMethodRunningAlt, SsStatusOk, 1, 21},
      {kBothDeviations, SsMethodRunningAlt, SsStatusBadMethod, kUntouched, 21},
      {kBothDeviations, SsMethodRunning, SsStatusBadMethod, kUntouched, kUntouched},
      {SsEstimateMedianAbsDeviation, SsMethodRunningAlt, SsStatusBadMethod, kUntouched, kUntouched},
      {0, 0, SsStatusOk, kUntouched, kUntouched},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    DeviationTask<T> set({2, {0, 4, 0, 100, 0, 1, 0, 3, 0, 2}, {}, {0, 1}});
    // The -50 belongs to the variable that is left out, so reading the means as packed would give
    // a wrong centre.
    T means[] = {-50, 1};
    set.task->mean = means;
    EXPECT_EQ(set.compute(c.estimates, c.method), c.status);
    EXPECT_EQ(set.results[1], c.ofMedian);
    EXPECT_FLOAT_EQ(set.results[3], c.ofMean);
  }
}

TYPED_TEST(AbsDeviations, ALargeMeanCostsNoDigits) {
  using T = TypeParam;
  // The second mean lies between two floats.
  const std::pair<Table<T>, T> cases[] = {
      {tableOf<T>(4096, [](int i) { return std::array{i % 2 ? 999999.0 : 1000001.0}; }), 1},
      {{1, {NAN, 1e7, 1e7 + 1}, {0, 3, 1}}, 0.375},
      {{2, std::vector<T>(20000, 1.7e9 + 0.3)}, 0}};
  // Results must match exactly. In the second table the NaN has weight 0 and must not count; the
  // mean is 1e7 + 0.25, and (3 * 0.25 + 0.75) / 4 = 0.375.
  for (const auto& [table, expected] : cases) {
    DeviationTask<T> set(table);
    ASSERT_EQ(set.compute(SsEstimateMeanAbsDeviation), SsStatusOk);
    EXPECT_EQ(set.results[table.p], expected);
  }
}

TYPED_TEST(AbsDeviations, SoundDataRaiseNoException) {
  DeviationTask<TypeParam> set(normalTable<TypeParam>(2, 9));
  // Exception flags stay set until cleared, so any raised while making the data must go first.
  std::feclearexcept(FE_ALL_EXCEPT);
  ASSERT_EQ(set.compute(kBothDeviations), SsStatusOk);
  EXPECT_FALSE(std::fetestexcept(FE_INVALID | FE_DIVBYZERO));
}

TYPED_TEST(AbsDeviations, RefusalsChangeNothing) {
  using T = TypeParam;
  DeviationTask<T> set(normalTable<T>(2, 9), kWideForm);
  expectRefusals(*set.task,
                 {{&SSTask::observationStoragePtr, 0x30000, SsStatusBadStorage},
                  {&SSTask::medianAbsDeviation, SsStatusNullMedianAbsDeviation},
                  {&SSTask::meanAbsDeviation, SsStatusNullMeanAbsDeviation}},
                 [&] { return set.compute(kBothDeviations); });
  // SsMethodRunningAlt needs a mean and none is set. Here not even the median deviations are
  // written.
  EXPECT_EQ(set.compute(kBothDeviations, SsMethodPlain | SsMethodRunningAlt), SsStatusNullMean);
  EXPECT_EQ(set.results, std::vector<T>(4, kUntouched));
  expectNoMemoryChangesNothing(set.results, [&] { return set.compute(kBothDeviations); });
}

}  // namespace
}  // namespace rud
