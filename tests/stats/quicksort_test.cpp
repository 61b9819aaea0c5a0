/*
 * Checks sorting, sorting with a step, selection and sorting with weights against sortedCopy.
 * forEachPattern drives the first three tests: it builds each input and hands it over with its
 * sorted copy, and the results go through sameBits, since a NaN does not equal itself. The last
 * two tests use small inputs of their own, one to pin the order of equal values and one to count
 * negative zeros.
 */
#include "stats/order/quicksort.h"

#include <numeric>

#include "tests/stats/order_cases.h"

namespace rud {
namespace {

RUD_BOTH_PRECISIONS(Quicksort);

// Calls check(values) for every pattern at every short length, and at one where a quadratic method
// would take minutes.
template <class T, class Check>
void forEachPattern(Check check) {
  std::mt19937 random(1);
  const auto draw = [&](int limit) { return static_cast<T>(random() % limit); };
  // Each function gets a place and the length. For n = 4, "sorted but for the last" gives 1, 2, 3,
  // 0 and "organ pipe" gives 0, 1, 2, 1.
  const std::pair<const char*, std::function<T(int, int)>> patterns[] = {
      {"random", [&](int, int) { return draw(1 << 20) - 1000; }},
      {"sorted", [](int i, int) { return i; }},
      {"reversed", [](int i, int) { return -i; }},
      {"sorted but for the last", [](int i, int n) { return (i + 1) % n; }},
      {"reversed but for the last", [](int i, int n) { return -1 - (i + 1) % n; }},
      {"constant", [](int, int) { return 3; }},
      {"organ pipe", [](int i, int n) { return std::min(i, n - i); }},
      {"few values", [&](int, int) { return draw(4); }},
      {"some NaNs", [&](int, int) { return draw(5) ? draw(1000) : kNotANumber; }},
      {"mostly NaNs", [&](int, int) { return draw(5)   ? kNotANumber
                                             : draw(2) ? kInfinity
                                                       : 1; }},
  };
  for (const auto& [name, valueAt] : patterns) {
    for (int length = 0; length <= 71; ++length) {
      const int n = length <= 70 ? length : 300000;
      SCOPED_TRACE(testing::Message() << name << ", " << n);
      std::vector<T> values(n);
      for (int i = 0; i < n; ++i) values[i] = valueAt(i, n);
      check(values, sortedCopy(values));
    }
  }
}

TYPED_TEST(Quicksort, SortsWithAndWithoutAStep) {
  using T = TypeParam;
  forEachPattern<T>([](std::vector<T> values, const std::vector<T>& sorted) {
    const int n = values.size();
    const auto spread = [=](const std::vector<T>& dense) {
      // The last value sits in the last cell, hence 3 * n - 2, held at 0 for no values. The gaps
      // reveal stray writes.
      std::vector<T> sparse(std::max(3 * n - 2, 0), kUntouched);
      for (int i = 0; i < n; ++i) sparse[3 * i] = dense[i];
      return sparse;
    };
    std::vector<T> sparse = spread(values);
    EXPECT_EQ(byPrecision<T>(__nepdQSortStep, __nepsQSortStep)(n, sparse.data(), 3), 0);
    EXPECT_TRUE(sameBits(sparse, spread(sorted)));
    EXPECT_EQ(byPrecision<T>(__nepdQSort, __nepsQSort)(n, values.data()), 0);
    EXPECT_TRUE(sameBits(values, sorted));
  });
}

TYPED_TEST(Quicksort, SelectsAndDividesTheOthers) {
  using T = TypeParam;
  forEachPattern<T>([](const std::vector<T>& values, const std::vector<T>& sorted) {
    const int n = values.size();
    // Tries each k for short inputs, but just 0, 149999 and 299998 for 300000 values.
    for (int k = 0; k < n; k += n < 100 ? 1 : (n - 1) / 2) {
      std::vector<T> a = values;
      const T selected = byPrecision<T>(__nepdQSortSelect, __nepsQSortSelect)(n, a.data(), k);
      EXPECT_TRUE(sameBits<T>({selected, a[k]}, {sorted[k], sorted[k]})) << k;
      // Sorting the two sides apart gives the sorted whole only if selection left no value on the
      // wrong side of k.
      sortAscending(a.data(), k);
      sortAscending(a.data() + k, n - k);
      EXPECT_TRUE(sameBits(a, sorted)) << k;
    }
  });
}

TYPED_TEST(Quicksort, WeightsStayWithTheirValues) {
  using T = TypeParam;
  forEachPattern<T>([](const std::vector<T>& values, const std::vector<T>& sorted) {
    std::vector<T> places(values.size()), a = values, named;
    std::iota(places.begin(), places.end(), 0);
    // Each weight is the original place of its value, so looking the places up in values must give
    // the sorted data again. Floats hold integers up to 300000 exactly.
    std::vector<T> weights = places;
    sortWithWeights(a.data(), weights.data(), a.size());
    for (const T place : weights) named.push_back(values[static_cast<int>(place)]);
    EXPECT_TRUE(sameBits(a, sorted));
    EXPECT_TRUE(sameBits(named, sorted));
    sortAscending(weights.data(), weights.size());
    EXPECT_TRUE(weights == places);
  });
}

// Weighted quantiles depend on it.
TYPED_TEST(Quicksort, EqualValuesWithWeightsEndInAFixedOrder) {
  std::vector<TypeParam> values, weights;
  for (int i = 0; i < 24; ++i) values.push_back(i * i % 7 % 3), weights.push_back(i);
  sortWithWeights(values.data(), weights.data(), 24);
  // The order is fixed but not stable: among the values equal to 1, place 15 comes before place 1.
  // A change to the sort's steps can alter it.
  EXPECT_EQ(weights, (std::vector<TypeParam>{0, 7, 14, 21, 15, 19, 16, 12, 20, 22, 13, 23,
                                             1, 5, 9,  8,  6,  2,  3,  17, 4,  18, 10, 11}));
}

TYPED_TEST(Quicksort, LosesNoZeroOfEitherSign) {
  std::vector<TypeParam> a;
  for (int i = 0; i < 300; ++i) a.push_back(i % 3 ? i % 40 / 5 : -0.0);
  sortAscending(a.data(), a.size());
  // -0.0 compares equal to 0, so only the sign bits show whether one zero was overwritten by the
  // other.
  EXPECT_EQ(std::ranges::count_if(a, [](auto x) { return std::signbit(x); }), 100);
}

}  // namespace
}  // namespace rud
