/*
 * Feeds tables to the streaming quantile estimator portion by portion and checks its estimates
 * against known ranks, against single calls over the same values, or against expected statuses. A
 * StreamTask registers orders, accuracy and output with its task once; each feed then loads a
 * portion and computes, while the stream lives in the task between calls. Absorbing only takes
 * values in, answering also writes estimates, and kUntouched marks output that was not written.
 */
#include <cfenv>
#include <numeric>

#include "stats/order/stream_summary.h"
#include "tests/stats/order_cases.h"

namespace rud {
namespace {

RUD_BOTH_PRECISIONS(StreamQuantiles);

constexpr std::uint32_t kAnswer = SsMethodStreamQuantilesA, kAbsorb = SsMethodStreamQuantilesB;

// The task keeps the address of the quantiles, so the vector gets its full size, one place per
// variable and order, before the editor sees it, and must not be reallocated later.
template <class T>
struct StreamTask : DataSet<T> {
  StreamTask(int p, T accuracy, const std::vector<T>& orders = {0, 0.25, 0.5, 0.75, 1},
             Form form = {})
      : DataSet<T>(p, form), quantiles(p * orders.size(), kUntouched) {
    byPrecision<T>(__nepdSSEditStreamQuantiles, __nepsSSEditStreamQuantiles)(
        this->task, this->integer(orders.size()), this->reals(orders), quantiles.data(),
        this->integer(1), this->reals({accuracy}));
  }
  std::int32_t compute(std::uint32_t method = kAnswer, const ThreadServices* services = nullptr) {
    return this->run(RUD_SS_ENTRY(T, StreamQuantiles), 0, method, services);
  }
  std::int32_t feed(const Table<T>& table, std::uint32_t method = kAnswer,
                    const ThreadServices* services = nullptr) {
    this->load(table);
    return compute(method, services);
  }

  std::vector<T> quantiles;
};

// Values that are their own ranks.
template <class T>
Table<T> oneTo(int n) {
  Table<T> table = {1, std::vector<T>(n)};
  std::iota(table.x.begin(), table.x.end(), 1);
  return table;
}

// Of one call, and with the default orders.
template <class T>
std::vector<T> estimatesOf(const Table<T>& table, T accuracy) {
  StreamTask<T> stream(table.p, accuracy);
  EXPECT_EQ(stream.feed(table), SsStatusOk);
  return stream.quantiles;
}

TYPED_TEST(StreamQuantiles, Segments) {
  using T = TypeParam;
  const struct {
    T accuracy;
    int number, length, blockSize;
  } cases[] = {{0.3, 0, 7, 3},   {0.3, 1, 13, 6},  {0.3, 2, 27, 10},
               {0.1, 0, 20, 10}, {0.1, 1, 40, 20}, {0.1, 2, 80, byPrecision<T>(29, 30)}};
  for (const auto& c : cases) {
    const Segment segment = Segment::numbered(c.number, 0, c.accuracy);
    EXPECT_EQ(segment.length, c.length) << c.accuracy << ", " << c.number;
    EXPECT_EQ(segment.blockSize, c.blockSize) << c.accuracy << ", " << c.number;
  }
}

TYPED_TEST(StreamQuantiles, KnownAnswers) {
  using T = TypeParam;
  // An estimate may be off by accuracy * n ranks: 20 values at 0.3 allow 6, so order 0.5 may give
  // 16 instead of 10. For 11 values, orders 0.25, 0.5 and 0.75 stand for ranks 2.75, 5.5 and 8.25,
  // hence 2, 5 and 8, while order 0 gives the smallest value.
  const struct {
    int n;
    T accuracy;
    std::vector<T> estimates;
  } cases[] = {{20, 0.3, {1, 8, 16, 20, 20}},
               {100, 0.1, {1, 29, 53, 83, 100}},
               {11, 0.01, {1, 2, 5, 8, 11}},  // less than a block: exact ranks, rounded down
               {3, 0.9, {1, 1, 1, 3, 3}},     // the smallest blocks
               {2, 0.7, {1, 1, 1, 1, 1}}};
  for (const auto& c : cases) EXPECT_EQ(estimatesOf(oneTo<T>(c.n), c.accuracy), c.estimates) << c.n;
}

TYPED_TEST(StreamQuantiles, RanksAreWithinTheAccuracy) {
  using T = TypeParam;
  std::vector<T> orders;
  for (int k = 0; k <= 20; ++k) orders.push_back(k / T{20});
  for (const T accuracy : {1.0, 0.2, 0.03, 0.002}) {
    for (const int n : {50, 3000, 100000}) {
      Table<T> table = oneTo<T>(n);
      for (const std::string_view arrival : {"rising", "falling", "shuffled"}) {
        if (arrival == "falling") std::ranges::reverse(table.x);
        if (arrival == "shuffled") std::ranges::shuffle(table.x, std::mt19937(n));
        StreamTask<T> stream(1, accuracy, orders);
        ASSERT_EQ(stream.feed(table), SsStatusOk);
        for (int k = 0; k <= 20; ++k) {
          // Values equal their ranks, so this distance is the rank error. Small products get 7
          // ranks of slack: 3000 values at 0.03 allow 90 + 7, but at 0.2 exactly 600.
          EXPECT_NEAR(stream.quantiles[k], orders[k] * n,
                      accuracy * n + (accuracy * n < 100 ? 7 : 0))
              << accuracy << ", " << n << ", " << arrival;
        }
      }
    }
  }
}

TYPED_TEST(StreamQuantiles, PortionsQueriesAndThreadsHaveNoEffect) {
  using T = TypeParam;
  std::mt19937 random(1);
  forEachWay<T>({1500}, false, [&](Table<T> table, Form form, auto services) {
    for (int i = 0; i < table.n(); ++i) {
      table.at(i, 3) = i % 9 ? table.at(i, 3) : i % 2 ? kNotANumber : -kInfinity;
      table.at(i, 4) *= 0;  // zeros of either sign
    }
    std::vector<T> expected;
    // Each included variable is streamed alone in one call. Their estimates must lie side by side,
    // with no gap for an excluded variable, and the rest of the 25 places must stay untouched.
    for (int j = 0; j < table.p; ++j) {
      if (!table.has(j)) continue;
      for (const T q : estimatesOf<T>({1, table.valuesOf(j)}, 0.05)) expected.push_back(q);
    }
    expected.resize(25, kUntouched);

    StreamTask<T> stream(table.p, 0.05, {0, 0.25, 0.5, 0.75, 1}, form);
    for (int first = 0, end; first < table.n(); first = end) {
      // Three times in four a portion has at most 4 rows, otherwise up to 399. It may be empty,
      // and then the loop draws again. An odd end asks for estimates in midstream, an even one
      // only absorbs.
      end = std::min<int>(first + random() % (random() % 4 ? 5 : 400), table.n());
      ASSERT_EQ(stream.feed(table.part(first, end), end % 2 ? kAnswer : kAbsorb, services), 0);
    }
    // The last portion may only have absorbed, as it does when n is 1500, so an empty one asks for
    // the estimates without adding values.
    ASSERT_EQ(stream.feed(table.part(0, 0)), SsStatusOk);
    EXPECT_TRUE(sameBits(stream.quantiles, expected));
  });
}

// At this accuracy the first segment has 334 values, or 333 when rounding down.
TYPED_TEST(StreamQuantiles, TheRoundingDirectionMayChangeBetweenPortions) {
  using T = TypeParam;
  const Table<T> table = oneTo<T>(1000);
  for (const auto& [first, second] :
       {std::pair{FE_UPWARD, FE_DOWNWARD}, {FE_DOWNWARD, FE_UPWARD}}) {
    StreamTask<T> stream(1, 0.006);
    // Five values open the first segment under one direction and the other 995 arrive under the
    // opposite one, so a length computed anew could disagree with the one already in use.
    std::fesetround(first);
    EXPECT_EQ(stream.feed(table.part(0, 5)), SsStatusOk);
    std::fesetround(second);
    EXPECT_EQ(stream.feed(table.part(5, 1000)), SsStatusOk);
    std::fesetround(FE_TONEAREST);
    EXPECT_NEAR(stream.quantiles[2], 500, 6 + 7) << first;
  }
}

TYPED_TEST(StreamQuantiles, WritesOnlyWhenAskedAndAble) {
  using T = TypeParam;
  StreamTask<T> stream(1, 0.1);
  stream.task->observationCountPtr = stream.integer(0);
  EXPECT_EQ(stream.compute(), SsStatusOk);
  EXPECT_EQ(stream.feed(oneTo<T>(30), kAbsorb), SsStatusOk);
  EXPECT_EQ(stream.quantiles, std::vector<T>(5, kUntouched));
}

TYPED_TEST(StreamQuantiles, RefusalsLeaveTheStreamAsItIs) {
  using T = TypeParam;
  Table<T> table = normalTable<T>(3, 40);
  table.included = {1, 0, 1};
  StreamTask<T> stream(3, 0.1, {0, 0.25, 0.5, 0.75, 1}, kWideForm);
  ASSERT_EQ(stream.feed(table.part(0, 25), kAbsorb), SsStatusOk);
  SSTask& task = *stream.task;
  // With 25 rows already absorbed, INT32_MAX - 24 more would make INT32_MAX + 1, just beyond a
  // 32-bit count. A dimension of 2 contradicts the 3 the stream began with.
  expectRefusals(task,
                 {{&SSTask::observationStoragePtr, 0, SsStatusBadStorage},
                  {&SSTask::streamQuantiles, SsStatusNullStreamQuantiles},
                  {&SSTask::streamOrders, SsStatusNullStreamOrders},
                  {&SSTask::streamOrderCountPtr, SsStatusBadStreamOrderCount},
                  {&SSTask::streamOrderCountPtr, -1, SsStatusBadStreamOrderCount},
                  {&SSTask::streamParamCountPtr, SsStatusNullStreamParamCount},
                  {&SSTask::streamParamCountPtr, 2, SsStatusBadStreamParamCount},
                  {&SSTask::streamParams, SsStatusNullStreamParams},
                  {&SSTask::dimensionPtr, 2, SsStatusBadDimension},
                  {&SSTask::observationCountPtr, INT32_MAX - 24, SsStatusBadObservationCount}},
                 [&] { return stream.compute(kAbsorb); });
  EXPECT_EQ(stream.compute(SsMethodPlain), SsStatusBadMethod);
  // Replaces one field for a single call. After the swap, address holds the former pointer, which
  // is put back whatever the status.
  const auto with = [&](const void*& field, const void* address) {
    std::swap(field, address);
    const std::int32_t status = stream.compute();
    field = address;
    return status;
  };
  for (const T bad : {-0.5f, 1.5f, kNotANumber}) {
    EXPECT_EQ(with(task.streamOrders, stream.reals({0, 0, 0, 0, bad})),
              SsStatusBadStreamOrderCount);
  }
  // The first portion fixes the accuracy and the variables: 0.1 cannot become 0.2, and variable 1,
  // left out at first, cannot join later.
  EXPECT_EQ(with(task.streamParams, stream.reals({0.2})), SsStatusBadStreamAccuracy);
  EXPECT_EQ(with(task.indices, stream.integers({1, 1, 1})), SsStatusBadIndices);

  // Later indices drop nothing.
  Table<T> rest = table.part(25, 40);
  rest.included = {0, 0, 1};
  ASSERT_EQ(stream.feed(rest), SsStatusOk);
  EXPECT_EQ(stream.quantiles, estimatesOf<T>(table, 0.1));
}

TYPED_TEST(StreamQuantiles, FirstCalls) {
  using T = TypeParam;
  // The first three are outside the valid range. The last two are positive, even in float where
  // 1e-40 is subnormal, but need too much memory.
  const std::pair<T, std::int32_t> accuracies[] = {{0, SsStatusBadStreamAccuracy},
                                                   {1.5, SsStatusBadStreamAccuracy},
                                                   {kNotANumber, SsStatusBadStreamAccuracy},
                                                   {1e-9, SsStatusNoMemory},
                                                   {1e-40, SsStatusNoMemory}};
  for (const auto& [accuracy, status] : accuracies) {
    StreamTask<T> stream(1, accuracy);
    EXPECT_EQ(stream.feed(oneTo<T>(3)), status) << accuracy;
    EXPECT_EQ(stream.task->streamState, nullptr);
  }

  const Table<T> nothingIncluded = {1, {1, 2}, {}, {0}};
  StreamTask<T> stream(1, 0.1);
  EXPECT_EQ(stream.feed(nothingIncluded), SsStatusOk);
  EXPECT_EQ(stream.feed(nothingIncluded), SsStatusBadIndices);
}

TYPED_TEST(StreamQuantiles, GoesOnAfterShortMemory) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(2, 700);
  StreamTask<T> stream(2, 0.1);
  for (const auto& [first, end] : {std::pair{0, 70}, {70, 700}}) {
    stream.load(table.part(first, end));
    // Equality with one call over rows 0 to end shows that failed attempts absorbed nothing and
    // that the portion went in once. The first round has to create the stream, the second to
    // continue it.
    expectNoMemoryChangesNothing(stream.quantiles, [&] { return stream.compute(); });
    EXPECT_EQ(stream.quantiles, estimatesOf<T>(table.part(0, end), 0.1));
  }
}

TYPED_TEST(StreamQuantiles, CanBeginAgainAndEndsWithItsTask) {
  using T = TypeParam;
  const std::int64_t blocks = liveBlocks();
  {
    StreamTask<T> stream(2, 0.1);
    ThreadServices throwing = {};
    throwing.run = [](std::int32_t, std::int32_t, void*, ThreadBody) { throw 1; };
    EXPECT_THROW(stream.feed(normalTable<T>(2, 100), kAnswer, &throwing), int);
    ASSERT_EQ(stream.feed(normalTable<T>(2, 100)), SsStatusOk);
    __nepSQuantilesFreeBuffers(stream.task);
    // A second release finds nothing left and must do no harm. Only after a release may the task
    // go from two variables to one.
    __nepSQuantilesFreeBuffers(stream.task);
    ASSERT_EQ(stream.feed(oneTo<T>(100)), SsStatusOk);
    EXPECT_EQ(stream.quantiles[2], 53);
    // The task is destroyed next, and releasing its stream must not depend on reading the
    // dimension through this pointer.
    stream.task->dimensionPtr = nullptr;
  }
  EXPECT_EQ(liveBlocks(), blocks);
}

}  // namespace
}  // namespace rud
