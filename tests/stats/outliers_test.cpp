// Outlier detection.
#include <algorithm>
#include <array>
#include <cmath>

#include "tests/stats/matrices.h"
#include "tests/stats/robust_cases.h"
#include "tests/stats/robust_reference.h"
#include "tests/support/allocation.h"
#include "tests/support/precisions.h"
#include "tests/support/threads.h"

namespace rud {
namespace {

// Couples a data set with the array that a run writes its marks to. A mark of 0 stands for an
// outlier, while an observation that is kept gets its own weight, or 1 if the table has no
// weights. The constructor enters the parameters and the array in the task, each call then runs
// the detection once and returns its status, and the tests read the marks afterwards. The task
// points into marks, so that vector must not be resized.
template <class T>
struct Detection {
  explicit Detection(const Table<T>& table, const std::vector<T>& params = {}, Form form = {})
      : set(table, form), marks(table.n(), kUntouched) {
    byPrecision<T>(__nepdSSEditOutDetect, __nepsSSEditOutDetect)(
        set.task, set.integer(params.size()), set.reals(params), marks.data());
  }
  // Asks for no estimates, as the method bit alone selects the detection. A test that needs
  // another method has to go through set.run itself.
  int operator()(const ThreadServices* services = nullptr) {
    return set.run(RUD_SS_ENTRY(T, OutliersDetection), 0, SsMethodOutlierSubset, services);
  }
  bool isUntouched() const { return untouched(marks); }
  // An observation of weight 0 is counted too, because its mark is 0 wherever it lies.
  int outlierCount() const { return std::count(marks.begin(), marks.end(), 0); }

  DataSet<T> set;
  std::vector<T> marks;
};

// EXPECT rather than ASSERT, which cannot be used in a function that returns a value. After a
// failed run the caller still gets the marks as they are.
template <class T>
std::vector<T> marksOf(const Table<T>& table, const std::vector<T>& params = {}, Form form = {}) {
  Detection<T> detection(table, params, form);
  EXPECT_EQ(detection(), SsStatusOk);
  return detection.marks;
}

RUD_BOTH_PRECISIONS(Outliers);

TYPED_TEST(Outliers, FindsThePlantedOnesAndFewOthers) {
  using T = TypeParam;
  for (const T start : {SsOutlierInitMean, SsOutlierInitMedian}) {
    for (const double shift : {0, 1000}) {
      SCOPED_TRACE(testing::Message() << "start " << start << ", shift " << shift);
      // Rows 0, 11, 22 and so on are the planted ones, 20 of the 220, which leaves 200 regular
      // rows.
      const Table<T> table = contaminatedTable<T>(3, 220, 11, shift);
      // Checks that the planted rows are all marked 0 and returns how many of the 200 regular ones
      // were lost with them. A regular row that is kept has the mark 1.
      const auto others = [&](T alpha) {
        const std::vector<T> marks = marksOf(table, {start, alpha, 0});
        for (int i = 0; i < 220; i += 11) EXPECT_EQ(marks[i], 0) << i;
        return 200 - std::count(marks.begin(), marks.end(), 1);
      };
      // Anything from 6 to 30 passes, since the number lost depends on the random draw. With an
      // alpha of 1e-5 the cutoff is so wide that no regular row may be lost.
      EXPECT_NEAR(others(0.05), 18, 12);
      EXPECT_EQ(others(1e-5), 0);
    }
  }
}

TYPED_TEST(Outliers, MarksAsThePlainAlgorithmDoes) {
  using T = TypeParam;
  // A large stopping value shows the first pass, and so the start.
  const struct {
    int p, n, start;
    T alpha, stop;
    bool weighted = false;
  } cases[] = {{1, 141, 2, 0.05, 0.005},  {2, 100, 1, 0.05, 0.005},      {3, 257, 2, 0.01, 1e-9},
               {4, 600, 2, 0.05, 1e3},    {4, 600, 1, 0.05, 1e3},        {7, 513, 2, 0.2, 0.1},
               {20, 700, 1, 0.05, 0.005}, {5, 300, 1, 0.05, 0.005, true}};
  for (const auto& c : cases) {
    const Table<T> table = contaminatedTable<T>(c.p, c.n, 13, 0, c.weighted);
    // The reference wants a weight for each observation, so a table without weights is given ones.
    // Its marks are then 0 and 1, as those of the library are.
    const auto weights = c.weighted ? table.weights : std::vector<T>(c.n, 1);
    const auto expected = plain::Sample(c.p, table.x)
                              .outlierMarks(weights, c.start == SsOutlierInitMean, c.alpha, c.stop);
    for (const Form form : kForms) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", " << form);
      // The vectors may be compared exactly: a mark is either 0 or a copied weight, so rounding
      // could only show by moving an observation across the cutoff.
      EXPECT_EQ(marksOf(table, {T(c.start), c.alpha, c.stop}, form), expected);
    }
  }
}

TYPED_TEST(Outliers, WeightsMoveTheMedianOfTheStart) {
  using T = TypeParam;
  Table<T> table = contaminatedTable<T>(2, 300, 3);
  // The 100 planted rows weigh 4 each, 400 in all, and the 200 others 0.5 each, 100 in all. The
  // weighted median thus lies among the planted rows, which keep their weight, and the others
  // become the outliers. Counted without weights, the 200 would win.
  for (int i = 0; i < 300; ++i) table.weights.push_back(i % 3 ? 0.5 : 4);
  const std::vector<T> marks = marksOf(table, {SsOutlierInitMedian, 1e-5, 0});
  for (int i = 0; i < 300; ++i) EXPECT_EQ(marks[i], i % 3 ? 0 : 4) << i;
}

TYPED_TEST(Outliers, OfEquallyNearOnesTheEarlierStart) {
  using T = TypeParam;
  // The start is -1, 0, 1, 2 and the first 3, whose mean is 1. The cutoff is then 2.4.
  Detection<T> detection({1, {3, -1, 0, 1, 2, -3, 9, -9, -8, -7, 8}}, {2, 0.35, 1e3});
  // The median is 0, so 3 and -3 compete for the fifth place. With -3 the mean would be -0.2 and
  // both would fall outside the cutoff. Only 5 of 11 are kept and the status is a failure, yet the
  // marks are written.
  EXPECT_EQ(detection(), SsStatusNonPositiveWeightSum);
  EXPECT_EQ(detection.marks, (std::vector<T>{1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0}));
}

TYPED_TEST(Outliers, AStartAmongTiedValuesIsNotTheEnd) {
  using T = TypeParam;
  // Rounding leaves few distinct values, so many observations are equally far from the median and
  // the first subset may have little or no spread in a variable.
  const Table<T> heights = tableOf<T>(1000, [](int i) {
    return std::array{std::round(170 + 9 * normalScore(2, i)), 1 + 0.1 * normalScore(3, i)};
  });
  const Table<T> ratings = tableOf<T>(1000, [](int i) {
    return std::array{std::round(2 * normalScore(2, i)), std::round(2 * normalScore(3, i))};
  });
  // Newcomb's passage times of light, of which -44 and -2 are known to be wrong.
  const Table<T> light = {
      1, {28, 26, 33, 24, 34, -44, 27, 16, 40, -2, 29, 22, 24, 21, 25, 30, 23, 29, 31, 19, 24, 20,
          36, 32, 36, 28, 25, 21,  28, 29, 37, 25, 28, 26, 30, 32, 36, 26, 30, 22, 36, 23, 27, 27,
          28, 27, 31, 27, 26, 33,  26, 32, 32, 24, 39, 28, 24, 25, 32, 25, 29, 27, 28, 29, 16, 23}};
  // Neither observations without weight nor those that are not finite count towards the half. If
  // they did, the start would take in the 25 wrong values at 60, and these would hide each other.
  Table<T> wild = light;
  wild.x.resize(91, 60);
  Table<T> padded = wild;
  padded.x.resize(200, 999);
  padded.weights.assign(91, 1);
  padded.weights.resize(200, 0);
  for (int i = 0; i < 100; ++i) wild.x.push_back(i % 2 ? INFINITY : -INFINITY);
  // Alpha trims the 550 right ones to just under half. The mean lies among those 450 and the rest.
  const Table<T> shifted = tableOf<T>(1000, [](int i) {
    const double shift = i < 450 ? 30 : 0;
    return std::array{shift + normalScore(2, i), shift + normalScore(3, i)};
  });
  // The first three observations of both are wrong. Most purchases are 0.
  const Table<T> purchases = {
      2, {99, 98, 93, 93, 98, 96, 0, 5, 8, 4, 0, 2, 5, 0, 7, 0, 0, 0, 1, 2, 0,
          0,  6,  0,  0,  0,  0,  0, 0, 0, 0, 5, 0, 0, 0, 0, 4, 0, 0, 0, 0, 4}};
  // The values are pairs. The wrong ones stand out only in the second variable, with 33, 38 and 32
  // against 1 to 9, which is tiny beside incomes in the ten thousands.
  const Table<T> incomes = {2, {23e3, 33, 34e3, 38, 35e3, 32, 36e3, 6, 15e3, 4, 34e3, 5, 35e3, 4,
                                26e3, 6,  49e3, 5,  46e3, 4,  37e3, 9, 36e3, 5, 54e3, 4, 34e3, 4,
                                32e3, 4,  56e3, 1,  41e3, 7,  22e3, 5, 36e3, 5, 38e3, 5, 56e3, 3}};
  // A tolerance of 0 asks for the exact count. In padded and wild, 27 is the two known errors and
  // the 25 values at 60; the 109 observations without weight or the 100 infinite ones come on top.
  // In shifted, 516 is the 450 moved ones and about 66 of the right ones.
  const struct {
    const Table<T>& table;
    T start, alpha;
    int outliers, tolerance = 0;
  } cases[] = {
      {heights, SsOutlierInitMedian, 0.05, 120, 15},  {heights, SsOutlierInitMedian, 5e-5, 0},
      {ratings, SsOutlierInitMedian, 1e-5, 0},        {ratings, SsOutlierInitMean, 1e-5, 0},
      {light, SsOutlierInitMedian, 0.001, 2},         {light, SsOutlierInitMean, 0.001, 2},
      {padded, SsOutlierInitMedian, 0.001, 27 + 109}, {wild, SsOutlierInitMedian, 0.001, 27 + 100},
      {shifted, SsOutlierInitMean, 0.05, 516, 15},    {incomes, SsOutlierInitMean, 0.001, 3},
      {purchases, SsOutlierInitMean, 0.001, 3}};
  for (const auto& c : cases) {
    Detection<T> detection(c.table, {c.start, c.alpha, 0});
    EXPECT_EQ(detection(), SsStatusOk) << "case " << &c - cases;
    EXPECT_NEAR(detection.outlierCount(), c.outliers, c.tolerance) << "case " << &c - cases;
  }
}

TYPED_TEST(Outliers, ParametersOutOfRangeAreTheDefaults) {
  using T = TypeParam;
  const Table<T> table = contaminatedTable<T>(3, 1000, 9);
  // The two lists of a pair must give the same marks. Two or four parameters instead of three are
  // ignored as a whole, and a start of 1.9 loses its fraction. A NaN as start means 2, but a NaN
  // as stopping value acts like a very large one, not like the default.
  const std::pair<std::vector<T>, std::vector<T>> alike[] = {{{}, {2, 0.05, 0.005}},
                                                             {{1, 0.5}, {}},
                                                             {{1, 0.5, 1e3, 0}, {}},
                                                             {{7, 1.5, 0}, {}},
                                                             {{1e20, -0.1, -1}, {}},
                                                             {{1.9, 0.05, 1e3}, {1, 0.05, 1e3}},
                                                             {{NAN, 0.05, NAN}, {2, 0.05, 1e3}}};
  for (const auto& pair : alike) {
    EXPECT_EQ(marksOf(table, pair.first), marksOf(table, pair.second)) << &pair - alike;
  }
  // The count is 2^32 + 3. Cut to 32 bits it would be 3, and the three parameters would be taken;
  // read in full it is a wrong count, so the defaults apply.
  Detection<T> wide(table, {1, 0.5, 1e3}, {.wideIntegers = true});
  wide.set.task->outlierParamCountPtr = wide.set.integer(0x100000003);
  EXPECT_EQ(wide(), SsStatusOk);
  EXPECT_EQ(wide.marks, marksOf(table));
}

TYPED_TEST(Outliers, DegenerateSearchesEnd) {
  using T = TypeParam;
  const Table<T> table = contaminatedTable<T>(2, 50, 10);
  // Up to three times this value is still finite, but its square overflows.
  const T huge = std::numeric_limits<T>::max() / 16;
  // The counts are checked after failures too, as the marks are written even then. A NaN as alpha
  // ends like an alpha of 1, with all 50 marked, and not like the default. In the table of zeros
  // 10 of the 50 keep their marks.
  const struct {
    Table<T> table;
    T alpha;
    int status, outliers;
  } cases[] = {{table, 0, SsStatusOk, 0},
               {table, 1, SsStatusNonPositiveWeightSum, 50},
               {table, NAN, SsStatusNonPositiveWeightSum, 50},
               {table.part(0, 10), 0.001, SsStatusNonPositiveWeightSum, 0},
               {{2, table.x, std::vector<T>(50, 0)}, 0.05, SsStatusNonPositiveWeightSum, 50},
               {{2, std::vector<T>(100, 0)}, 0.05, SsStatusCovNotPositiveDefinite, 40},
               {{1, {0, 1, 2, 3, 3, 3, 3, 3, 3, 4, 5, 6}}, 0.05, SsStatusNonPositiveWeightSum, 12},
               {{1, {0, huge, -huge, 2 * huge, -2 * huge, 3 * huge, -3 * huge}},
                0.05,
                SsStatusNonPositiveWeightSum,
                2}};
  for (const auto& c : cases) {
    Detection<T> detection(c.table, {SsOutlierInitMedian, c.alpha, 0});
    EXPECT_EQ(detection(), c.status) << "case " << &c - cases;
    EXPECT_EQ(detection.outlierCount(), c.outliers) << "case " << &c - cases;
  }
}

TYPED_TEST(Outliers, AVariableThatAddsNothingDoesNoHarm) {
  using T = TypeParam;
  // A constant, a copy of the first variable and a combination of the first two: each makes the
  // covariance singular in exact arithmetic. In floating point 7.3 and 0.3 are rounded, so a pivot
  // may come out slightly off 0 instead.
  const std::function<T(T, T)> lastVariables[] = {[](T, T) { return T(7.3); },
                                                  [](T x, T) { return x; },
                                                  [](T x, T y) { return 1 - T(0.3) * x - y; }};
  for (const auto& last : lastVariables) {
    for (const int p : {3, 6}) {
      for (int n = 400; n < 410; ++n) {
        SCOPED_TRACE(testing::Message()
                     << "case " << &last - lastVariables << ", " << p << " x " << n);
        Table<T> table = contaminatedTable<T>(p, n, 20);
        for (int i = 0; i < n; ++i) table.at(i, p - 1) = last(table.at(i, 0), table.at(i, 1));
        const std::vector<T> marks = marksOf(table, {SsOutlierInitMedian, 0.01, 0});
        for (int i = 0; i < n; i += 20) ASSERT_EQ(marks[i], 0) << i;
        // For n = 400 there are 20 planted rows, and more than 372 must be kept, so at most 7 of
        // the 380 regular ones may be lost.
        ASSERT_GT(std::count(marks.begin(), marks.end(), 1), 0.93 * n);
      }
    }
  }
}

// Age, a rate, income, and a flag that is 0 throughout the subset.
TYPED_TEST(Outliers, AConstantVariableDoesNotHideThoseOfASmallOne) {
  using T = TypeParam;
  // Every 50th rate is 0.35, which is 30 deviations of 0.01 from the usual 0.05, but invisible
  // beside incomes that vary by tens of thousands. The flag is 1 in ten rows.
  const Table<T> table = tableOf<T>(1000, [](int i) {
    const double common = normalScore(2, i);
    return std::array{40 + 12 * common, 0.05 + 0.01 * (i % 50 ? normalScore(3, i) : 30),
                      5e4 + 6e3 * common + 3e4 * normalScore(5, i), i % 100 == 7 ? 1.0 : 0.0};
  });
  const std::vector<T> marks = marksOf(table, {SsOutlierInitMean, 0.001, 0});
  for (int i = 0; i < 1000; i += 50) EXPECT_EQ(marks[i], 0) << i;
  // The 20 planted rows leave room for at most 19 more, among them the ten with the flag.
  EXPECT_GT(std::ranges::count(marks, 1), 960);
}

TYPED_TEST(Outliers, ValuesThatAreNotFiniteAreOutliers) {
  using T = TypeParam;
  Table<T> far = contaminatedTable<T>(3, 200, 10), wild = far;
  // These three rows are not multiples of 10 and so were regular before. A huge value and one that
  // is not finite must have the same effect on all other marks.
  far.at(2, 1) = far.at(101, 0) = 1e6, far.at(199, 2) = -1e6;
  wild.at(2, 1) = NAN, wild.at(101, 0) = INFINITY, wild.at(199, 2) = -INFINITY;
  for (const Form form : kForms) EXPECT_EQ(marksOf(wild, {}, form), marksOf(far)) << form;
  // The start from the mean has no such tolerance and fails.
  EXPECT_EQ(Detection<T>(wild, {SsOutlierInitMean, 0.05, 0})(), SsStatusRankEigenFailure);
}

TYPED_TEST(Outliers, ThreadsMarkTheSame) {
  const auto table = contaminatedTable<TypeParam>(4, 5003, 8);
  const auto expected = marksOf(table);
  // Neither the number of threads nor a reported count of 0 may change a mark.
  for (const int threads : {7, 0}) {
    setThreadCount(threads);
    Detection<TypeParam> detection(table);
    EXPECT_EQ(detection(&kParallelThreads), SsStatusOk);
    EXPECT_EQ(detection.marks, expected) << threads;
  }
}

TYPED_TEST(Outliers, RefusesInOrder) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(2, 20);
  // Two variables need ten observations, so 9 are refused. Five times 0x33333334 is 2^32 + 4,
  // which would wrap to 4 in 32 bits and pass beside 20 observations.
  expectRefusalsInOrder<T>(
      {{SsStatusBadDimension, [](auto& s) { s.task->dimensionPtr = s.integer(0); }},
       {SsStatusBadObservationCount, [](auto& s) { s.task->dimensionPtr = s.integer(0x33333334); }},
       {SsStatusBadObservationCount, [](auto& s) { s.task->observationCountPtr = s.integer(9); }},
       {SsStatusBadStorage, [](auto& s) { s.task->observationStoragePtr = nullptr; }},
       {SsStatusBadStorage, [](auto& s) { s.task->observationStoragePtr = s.integer(0x30000); }},
       {SsStatusNullOutlierWeights, [](auto& s) { s.task->outlierWeights = nullptr; }}},
      [&] { return Detection<T>(table); });

  Detection<T> detection(table);
  detection.set.task->observations = nullptr;
  // A wrong method is found before the missing observations and leaves the marks alone.
  EXPECT_EQ(detection.set.run(RUD_SS_ENTRY(T, OutliersDetection), 0, ~SsMethodOutlierSubset),
            SsStatusBadMethod);
  EXPECT_TRUE(detection.isUntouched());
  EXPECT_EQ(detection(), SsStatusNullObservations);
  // Here the marks have already been set to 0 when the missing observations are found.
  EXPECT_EQ(detection.outlierCount(), 20);
}

TYPED_TEST(Outliers, ShortMemoryIsReported) {
  using T = TypeParam;
  const Table<T> finite = contaminatedTable<T>(4, 100, 10);
  Table<T> wild = contaminatedTable<T>(4, 100, 10, 0, true);
  wild.at(50, 0) = INFINITY;
  const Table<T> tied = tableOf<T>(50, [](int i) { return std::array{i % 5 * 1.0}; });
  // The tables differ in weights, an infinite value and ties, so that the runs take different
  // paths to their allocations.
  for (const auto& [table, start] : {std::pair(finite, 1), {finite, 2}, {wild, 2}, {tied, 1}}) {
    Detection<T> detection(table, {T(start), 0.05, 0});
    int status = SsStatusNoMemory;
    forEachFailingAllocation([&](int k) {
      // Looks at the round before: each round but the last must have reported the lack of memory.
      // The initial value lets the first round pass.
      EXPECT_EQ(status, SsStatusNoMemory) << k - 1;
      status = detection();
    });
    EXPECT_EQ(status, SsStatusOk);
  }
}

}  // namespace
}  // namespace rud
