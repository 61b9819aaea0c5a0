// Sorted observations, minima and maxima.

#include "tests/stats/order_cases.h"

namespace rud {
namespace {

// Checks the radix sort of observations and the running minimum and maximum, each against a simple
// computation made in the test. The sort is tried into a separate buffer and in place, and on raw
// bit patterns that include NaNs and signed zeros. The extremes are fed in portions through one
// task, whose result arrays carry the state from one run to the next. Refused runs must leave the
// data and results as they were.
RUD_BOTH_PRECISIONS(Sort);
RUD_BOTH_PRECISIONS(Minmax);

// The task keeps both pointers after the call, so sorted must outlive later runs, and a test can
// run the set again without setting the storage anew.
template <class T>
std::int32_t sortInto(DataSet<T>& set, std::vector<T>& sorted, int storage,
                      const ThreadServices* services = nullptr) {
  set.task->sortedObservations = sorted.data();
  set.task->sortedStoragePtr = set.integer(storage);
  return set.run(RUD_SS_ENTRY(T, Sort), 0, SsMethodRadixSort, services);
}

TYPED_TEST(Sort, IntoEitherLayoutAndInPlaceOnAnyThreads) {
  using T = TypeParam;
  forEachWay<T>({1, 20, 500}, false, [](const Table<T>& table, Form form, auto services) {
    DataSet<T> set(table, form);
    for (const int storage : {SsStorageRows, SsStorageColumns}) {
      std::vector<T> sorted(table.x.size(), kUntouched);
      ASSERT_EQ(sortInto(set, sorted, storage, services), SsStatusOk);
      EXPECT_EQ(sorted, sortedOutput(table, storage));
    }
    // The separate sorts must leave the input alone; the next step destroys it, so this check
    // comes first. Sorting in place is refused when indices are set, hence the early return.
    EXPECT_EQ(set.x, DataSet<T>(table, form).x);
    if (!table.included.empty()) return;
    ASSERT_EQ(sortInto(set, set.x, form.storage, services), SsStatusOk);
    EXPECT_EQ(set.x, sortedOutput(table, form.storage));
  });
}

TYPED_TEST(Sort, OrdersEveryBitPattern) {
  using T = TypeParam;
  using Bits = std::conditional_t<sizeof(T) == 8, std::int64_t, std::int32_t>;
  // Sign and magnitude, without loading a NaN as a number.
  const auto precedes = [](Bits a, Bits b) { return a < 0 && b < 0 ? b < a : a < b; };
  std::mt19937_64 random(1);
  // The masks leave different numbers of digits the same in all values.
  for (const std::uint64_t mask :
       {~0ull, ~0x7ffull, 0xffull, 0x3fffffull, 0x8000000080000001ull, 0ull}) {
    // In the float case only the low 32 bits of a masked number remain, so the mask
    // 0x8000000080000001 varies the sign and the last bit there too.
    for (const int n : {100, 5000}) {
      std::vector<Bits> bits(n);
      for (Bits& b : bits) b = static_cast<Bits>(random() & mask);
      DataSet<T> set(Table<T>{1, std::vector<T>(n)});
      std::memcpy(set.x.data(), bits.data(), n * sizeof(T));
      ASSERT_EQ(sortInto(set, set.x, SsStorageColumns), SsStatusOk);
      // Negative numbers have their order reversed because a larger magnitude makes a larger
      // integer: -2.0f is 0xC0000000 and -1.0f is 0xBF800000, yet -2 comes first. -0 has the
      // smallest integer, so it ends up last among the negatives, just before +0.
      std::ranges::sort(bits, precedes);
      // Bytes are compared because == would find a NaN unequal to itself and -0 equal to +0.
      EXPECT_EQ(std::memcmp(set.x.data(), bits.data(), n * sizeof(T)), 0) << mask << ", " << n;
    }
  }
}

TYPED_TEST(Sort, RefusalsChangeNothing) {
  using T = TypeParam;
  const Table<T> table = normalTable<T>(2, 9);
  DataSet<T> set(table, kWideForm);
  // In place, the sorted storage has to be that of the observations; a different one is reported
  // as missing storage.
  EXPECT_EQ(sortInto(set, set.x, SsStorageRows), SsStatusNullStorage);
  set.task->indices = set.integers({1, 1});
  EXPECT_EQ(sortInto(set, set.x, SsStorageColumns), SsStatusSortInPlaceIndices);
  EXPECT_EQ(set.x, table.x);

  std::vector<T> sorted(18, kUntouched);
  set.task->sortedObservations = sorted.data();
  const auto sort = [&] { return set.run(RUD_SS_ENTRY(T, Sort), 0, SsMethodRadixSort); };
  expectRefusals(*set.task,
                 {{&SSTask::sortedObservations, SsStatusNullSortedObservations},
                  {&SSTask::sortedStoragePtr, SsStatusNullStorage},
                  {&SSTask::sortedStoragePtr, 0, SsStatusBadStorage},
                  {&SSTask::observationStoragePtr, 0, SsStatusBadStorage},
                  {&SSTask::observationCountPtr, 0, SsStatusBadObservationCount}},
                 sort);
  EXPECT_EQ(set.run(RUD_SS_ENTRY(T, Sort), 0, SsMethodPlain), SsStatusBadMethod);
  EXPECT_EQ(sorted, std::vector<T>(18, kUntouched));
  expectNoMemoryChangesNothing(sorted, sort);
}

constexpr std::uint64_t kBothExtremes = SsEstimateMinimum | SsEstimateMaximum;

TYPED_TEST(Minmax, PortionsGiveWhatAPlainLoopGives) {
  using T = TypeParam;
  for (const int p : {1, 3, 11, 300}) {
    for (const Form form : kForms) {
      for (const auto estimates : {SsEstimateMinimum, SsEstimateMaximum, kBothExtremes}) {
        SCOPED_TRACE(testing::Message() << p << ", " << form << ", " << estimates);
        Table<T> table = normalTable<T>(p, 90);
        for (std::size_t i = 0; i < table.x.size(); i += 7) table.x[i] = kNotANumber;
        for (int j = 0; j < p && form.wideIntegers; ++j) table.included.push_back(j % 5 != 1);
        std::vector<T> least(p, kInfinity), most(p, -kInfinity);
        // A NaN already stored as an extreme has to stay, since each comparison with it is false.
        // The plain loop below behaves the same way.
        if (p > 2) least[2] = most[0] = kNotANumber;
        std::vector<T> minimum = least, maximum = most;
        DataSet<T> set(p, form);
        if (estimates & SsEstimateMinimum) set.task->minimum = minimum.data();
        if (estimates & SsEstimateMaximum) set.task->maximum = maximum.data();

        // The first portion runs as plain and the later ones as running. The portion from 3 to 3
        // is empty and must succeed without changing anything.
        for (const auto& [first, end] : {std::pair{0, 3}, {3, 3}, {3, 19}, {19, 90}}) {
          set.load(table.part(first, end));
          const std::uint32_t method = first ? SsMethodRunning : SsMethodPlain;
          ASSERT_EQ(set.run(RUD_SS_ENTRY(T, Minmax), estimates, method), SsStatusOk);
          for (int j = 0; j < p; ++j) {
            for (int i = first; i < end && table.has(j); ++i) {
              if (set.task->minimum && table.at(i, j) < least[j]) least[j] = table.at(i, j);
              if (set.task->maximum && table.at(i, j) > most[j]) most[j] = table.at(i, j);
            }
          }
          // Both arrays are compared even if one extreme was not asked for: its pointer stays
          // null, so it must still hold its starting values.
          EXPECT_TRUE(sameBits(minimum, least) && sameBits(maximum, most)) << end;
        }
      }
    }
  }
}

TYPED_TEST(Minmax, RefusalsChangeNothing) {
  using T = TypeParam;
  DataSet<T> set(normalTable<T>(1, 9), kWideForm);
  T minimum = kInfinity, maximum = -kInfinity;
  set.task->minimum = &minimum;
  set.task->maximum = &maximum;
  const auto entry = RUD_SS_ENTRY(T, Minmax);
  expectRefusals(*set.task,
                 {{&SSTask::observationStoragePtr, 0x40000, SsStatusBadStorage},
                  {&SSTask::minimum, SsStatusNullMinimum},
                  {&SSTask::maximum, SsStatusNullMaximum}},
                 [&] { return set.run(entry, kBothExtremes, SsMethodPlain); });
  EXPECT_EQ(set.run(entry, kBothExtremes, SsMethodCorRepair), SsStatusBadMethod);
  // An empty set of estimates is valid and leaves both extremes at their starting values.
  EXPECT_EQ(set.run(entry, 0, SsMethodPlain), SsStatusOk);
  EXPECT_EQ(minimum, kInfinity);
  EXPECT_EQ(maximum, -kInfinity);
}

}  // namespace
}  // namespace rud
