// Distances beside their definition, whatever the range, the storage and the scratch.
#include <gtest/gtest.h>
#include <quadmath.h>

#include <cmath>
#include <limits>

#include "tests/stats/data_set.h"
#include "tests/support/allocation.h"
#include "tests/support/widths.h"

namespace rud {
namespace {

// Diagonally dominant, with NaNs in the triangle that is not to be read.
template <class T>
std::vector<T> someInverse(int p) {
  // Off the diagonal no entry exceeds 3 / (4 p) in size, so the p - 1 of a row sum to less than
  // 3/4, against 1, 2 or 3 on the diagonal. The form is therefore positive, and no distance is the
  // root of a negative number.
  std::vector<T> inverse(p * p, std::numeric_limits<T>::quiet_NaN());
  for (int i = 0; i < p; ++i) {
    for (int j = 0; j < i; ++j) inverse[i * p + j] = T((i + 2 * j) % 7 - 3) / (4 * p);
    inverse[i * p + i] = 1 + i % 3;
  }
  return inverse;
}

template <class T>
struct Measuring : DataSet<T> {
  explicit Measuring(const Table<T>& table, Form form = {})
      : DataSet<T>(table, form), center(table.part(0, 1).x), inverse(someInverse<T>(table.p)) {
    // Unshifted, the center would be the first observation itself, whose distance of 0 leaves a
    // relative tolerance no room.
    for (T& c : center) c += T(0.25);
  }

  // Distances and scratch have exactly the sizes that the task is told. The scratch ends with this
  // call, so each call has to set mahWork again. Without a loan the length pointer is null.
  std::int32_t measure(int first, int end, int lent = 0) {
    SSTask& task = *this->task;
    distances = std::vector<T>(end - first, kUntouched);
    std::vector<T> scratch(lent);
    task.mahFirstPtr = this->integer(first);
    task.mahEndPtr = this->integer(end);
    task.mahCenter = center.data();
    task.mahInvCovariance = inverse.data();
    task.mahDistances = distances.data();
    task.mahWork = scratch.data();
    task.mahWorkLengthPtr = lent ? this->integer(lent) : nullptr;
    return RUD_SS_ENTRY(T, MahDistance)(&task);
  }

  std::vector<T> center, inverse, distances;
};

template <class T>
class Mahalanobis : public testing::Test {};
using Precisions = testing::Types<double, float>;
TYPED_TEST_SUITE(Mahalanobis, Precisions);

TYPED_TEST(Mahalanobis, AgreesWithTheDefinitionAndHasTheSameBitsInEveryArrangement) {
  using T = TypeParam;
  constexpr int kN = 71;
  for (const int p : {1, 2, 3, 10, 33}) {
    // The set has weights, some of them 0, and indices that include no variable. The definition
    // below uses neither, so agreement shows that they do not matter here.
    Table<T> table = normalTable<T>(p, kN, true);
    table.included.assign(p, 0);
    Measuring<T> whole(table);
    ASSERT_EQ(whole.measure(0, kN), SsStatusOk);
    for (int i = 0; i < kN; ++i) {
      // The difference is taken in quadruple precision, which keeps rounding in the reference far
      // below the tolerance.
      const auto d = [&](int j) { return __float128{table.at(i, j)} - whole.center[j]; };
      __float128 square = 0;
      for (int j = 0; j < p; ++j) {
        for (int k = 0; k < p; ++k) {
          // The larger index goes first, since the other triangle holds NaNs.
          square += d(j) * d(k) * whole.inverse[std::max(j, k) * p + std::min(j, k)];
        }
      }
      const double expected = static_cast<double>(sqrtq(square));
      EXPECT_NEAR(whole.distances[i], expected, 3 * std::numeric_limits<T>::epsilon() * expected)
          << "p " << p << ", observation " << i;
    }
    for (const Form form : kForms) {
      const LimitedWidth width(form.wideIntegers ? 16 : 64);
      Measuring<T> part(table, form);
      // The ranges are everything, nothing, an inner part and the last observation alone. For
      // three variables the loans are 0, 1, 5 and 426 cells. The result starts at first: from 3 to
      // 42 it must equal the 39 distances of the whole from index 3 on.
      for (const auto& [first, end] : {std::pair{0, kN}, {5, 5}, {3, 42}, {kN - 1, kN}}) {
        for (const int lent : {0, 1, 2 * p - 1, 2 * p * kN}) {
          ASSERT_EQ(part.measure(first, end, lent), SsStatusOk);
          EXPECT_EQ(part.distances,
                    std::vector<T>(whole.distances.begin() + first, whole.distances.begin() + end))
              << "p " << p << ", " << form << ", from " << first << ", lent " << lent;
        }
      }
    }
  }
}

TYPED_TEST(Mahalanobis, ANegativeFormOrANaNSpoilsItsOwnDistanceOnly) {
  using T = TypeParam;
  Measuring<T> set({2, {5, 3, 3, 5, std::numeric_limits<T>::quiet_NaN(), 0, 13, 12}});
  // The form is now x * x - y * y. The observations give 25 - 9 = 16, 9 - 25 = -16, a NaN, and 169
  // - 144 = 25, hence 4, two NaNs and 5.
  set.center = {0, 0};
  set.inverse = {1, 0, 0, -1};
  ASSERT_EQ(set.measure(0, 4), SsStatusOk);
  EXPECT_EQ(set.distances[0], 4);
  EXPECT_TRUE(std::isnan(set.distances[1]) && std::isnan(set.distances[2]));
  EXPECT_EQ(set.distances[3], 5);
}

TYPED_TEST(Mahalanobis, TakesMemoryOnlyForManyVariablesWithoutScratch) {
  using T = TypeParam;
  // Up to 1024 variables no memory is needed. With 1025, a loan of one cell for each variable
  // avoids it, and 1024 cells are one too few.
  const struct {
    int p, lent;
    bool allocates;
  } cases[] = {{1024, 0, false},
               {1025, 0, true},
               {1025, 1024, true},
               {1025, 1025, false},
               {1025, 4101, false}};
  for (const auto& c : cases) {
    Measuring<T> set(normalTable<T>(c.p, 5));
    // With a lone 4 in the last cell the distance is twice the difference in the last variable,
    // which needs no long sum to check.
    std::fill(set.inverse.begin(), set.inverse.end(), 0);
    set.inverse.back() = 4;
    int failures = 0;
    forEachFailingAllocation([&](int) {
      const std::int32_t status = set.measure(0, 5, c.lent);
      failures += status == SsStatusNoMemory;
      EXPECT_EQ(set.distances[4],
                status ? kUntouched : 2 * std::abs(set.x.back() - set.center.back()));
    });
    // The count is compared with a bool, so a case that allocates may fail just once.
    EXPECT_EQ(failures, c.allocates) << "p " << c.p << ", lent " << c.lent;
  }
}

TYPED_TEST(Mahalanobis, RefusesATaskWithoutData) {
  using T = TypeParam;
  const std::pair<const void * SSTask::*, int> cases[] = {
      {&SSTask::dimensionPtr, SsStatusBadDimension},
      {&SSTask::observationCountPtr, SsStatusBadObservationCount},
      {&SSTask::observations, SsStatusNullObservations},
      {&SSTask::observationStoragePtr, SsStatusNullStorage}};
  for (const auto& [field, status] : cases) {
    // A new set for each case keeps the other fields intact, unlike a list of faults that add up.
    Measuring<T> set(normalTable<T>(2, 3));
    set.task->*field = nullptr;
    EXPECT_EQ(set.measure(0, 1), status);
    EXPECT_EQ(set.distances[0], kUntouched);
  }
  EXPECT_EQ(RUD_SS_ENTRY(T, MahDistance)(nullptr), SsStatusNullTask);
}

}  // namespace
}  // namespace rud
