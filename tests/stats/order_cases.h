// What the tests of the order statistics share.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <limits>

#include "tests/stats/data_set.h"
#include "tests/support/allocation.h"
#include "tests/support/precisions.h"
#include "tests/support/threads.h"

namespace rud {

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNotANumber = std::numeric_limits<float>::quiet_NaN();

template <class T>
bool sameBits(const std::vector<T>& a, const std::vector<T>& b) {
  return std::ranges::equal(a, b,
                            [](const T& x, const T& y) { return !std::memcmp(&x, &y, sizeof x); });
}

template <class T>
std::vector<T> sortedCopy(std::vector<T> values) {
  const auto numbers = std::partition(values.begin(), values.end(), [](T x) { return x == x; });
  std::sort(values.begin(), numbers);
  return values;
}

template <class T>
long double plainQuantile(const std::vector<T>& sorted, long double order) {
  const long double position = order * (sorted.size() - 1);
  const auto i = static_cast<std::size_t>(position);
  const long double below = sorted[i];
  return i == position ? below : below + (position - i) * (sorted[i + 1] - below);
}

// The sorted included variables side by side, in an output of p * n numbers.
template <class T>
std::vector<T> sortedOutput(const Table<T>& table, int storage) {
  const int p = table.p, n = table.n();
  std::vector<T> output(p * n, kUntouched);
  for (int j = 0, k = 0; j < p; ++j) {
    if (!table.has(j)) continue;
    const std::vector<T> sorted = sortedCopy(table.valuesOf(j));
    for (int i = 0; i < n; ++i)
      output[storage == SsStorageRows ? k * n + i : i * p + k] = sorted[i];
    ++k;
  }
  return output;
}

// Calls check(table, form, services) for five variables of each length, with and without indices,
// in every form, on one thread and on several.
template <class T, class Check>
void forEachWay(std::initializer_list<int> lengths, bool weighted, Check check) {
  for (const int n : lengths) {
    Table<T> table = normalTable<T>(5, n, weighted);
    for (const std::vector<int>& included : {std::vector<int>{}, {0, 1, 0, 7, 1}}) {
      table.included = included;
      for (const Form form : kForms) {
        SCOPED_TRACE(testing::Message() << n << ", " << form << ", indices " << included.size());
        check(table, form, nullptr);
        check(table, form, &kParallelThreads);
      }
    }
  }
}

// A field of a sound task with 64-bit integers is set to null, or to an integer.
struct Refusal {
  template <class Address>
  Refusal(Address SSTask::*field, std::int32_t status)
      : spoil([=](SSTask& task, const void*) { task.*field = nullptr; }), status(status) {}
  Refusal(const void* SSTask::*field, std::int64_t value, std::int32_t status)
      : spoil([=](SSTask& task, const void* at) { task.*field = at; }),
        value(value),
        status(status) {}

  std::function<void(SSTask&, const void*)> spoil;
  std::int64_t value = 0;
  std::int32_t status;
};
constexpr Form kWideForm = {SsStorageColumns, true};

// Tries these, and those that every method over observations knows.
template <class Call>
void expectRefusals(SSTask& task, std::vector<Refusal> refusals, Call call) {
  refusals.insert(
      refusals.end(),
      {{&SSTask::dimensionPtr, 0, SsStatusBadDimension},
       {&SSTask::dimensionPtr, INT64_C(0x100000001), SsStatusBadDimension},
       {&SSTask::observationCountPtr, SsStatusBadObservationCount},
       {&SSTask::observationCountPtr, -1, SsStatusBadObservationCount},
       {&SSTask::observationCountPtr, INT64_C(0x100000001), SsStatusBadObservationCount},
       {&SSTask::observations, SsStatusNullObservations},
       {&SSTask::observationStoragePtr, SsStatusNullStorage}});
  const SSTask sound = task;
  for (const Refusal& refusal : refusals) {
    refusal.spoil(task, &refusal.value);
    EXPECT_EQ(call(), refusal.status) << "case " << &refusal - refusals.data();
    task = sound;
  }
}

// Until memory suffices the call says NoMemory and leaves the output as it is.
template <class T, class Call>
void expectNoMemoryChangesNothing(const std::vector<T>& output, Call call) {
  const std::vector<T> before = output;
  std::int32_t status = SsStatusNoMemory;
  forEachFailingAllocation([&](int k) {
    EXPECT_EQ(status, SsStatusNoMemory) << "before allocation " << k;
    status = call();
    EXPECT_EQ(output == before, status != SsStatusOk) << "allocation " << k;
  });
  EXPECT_EQ(status, SsStatusOk);
}

}  // namespace rud
