// Sorted observations: a radix sort of the bit patterns, from the least significant digit up.

#include <algorithm>
#include <numeric>
#include <utility>

#include "core/memory.h"
#include "stats/method.h"
#include "stats/order/variables.h"
#include "vecmath/lanes/bits.h"

namespace rud {
namespace {

constexpr int kDigitBits = 11, kBuckets = 1 << kDigitBits;
// Fewer keys are compared sooner than the buckets are cleared and added up.
constexpr Index kFewKeys = 128;
// Work memory for each thread that the caller offers.
constexpr std::int64_t kBytesPerThread = 1 << 30;

template <class Key>
constexpr int kTopBit = 8 * sizeof(Key) - 1;

// Keys rise with the values: the sign bit is flipped, and of a negative value all others too.
template <class Key>
Key flipBy(Key bits, Key negative) {
  return bits ^ (-(negative >> kTopBit<Key>) | Key{1} << kTopBit<Key>);
}

// Returns which of the two arrays holds the sorted keys.
template <class Key>
Key* sortKeys(Key* keys, Key* scratch, Index n) {
  if (n < kFewKeys) {
    std::sort(keys, keys + n);
    return keys;
  }
  constexpr int kDigits = kTopBit<Key> / kDigitBits + 1;
  const auto digit = [](Key key, int d) { return key >> d * kDigitBits & (kBuckets - 1); };
  std::uint32_t counts[kDigits][kBuckets] = {};
  for (Index i = 0; i < n; ++i) {
    for (int d = 0; d < kDigits; ++d) ++counts[d][digit(keys[i], d)];
  }
  for (int d = 0; d < kDigits; ++d) {
    std::uint32_t* const next = counts[d];
    if (next[digit(keys[0], d)] == static_cast<std::uint32_t>(n)) continue;
    std::exclusive_scan(next, next + kBuckets, next, 0u);
    for (Index i = 0; i < n; ++i) {
      const Key key = keys[i];
      scratch[next[digit(key, d)]++] = key;
    }
    std::swap(keys, scratch);
  }
  return keys;
}

// Work has room for n keys, and for n more unless the step is 1.
template <class Key>
void sortVariable(const Variables<Key>& data, Index j, Key* sorted, Index step, Key* work) {
  const Index n = data.n, stride = data.steps.observation;
  const Key* const values = data.of(j);
  Key* keys = step == 1 ? sorted : work + n;
  for (Index i = 0; i < n; ++i) keys[i] = flipBy(values[i * stride], values[i * stride]);
  keys = sortKeys(keys, work, n);
  for (Index i = 0; i < n; ++i) sorted[i * step] = flipBy(keys[i], ~keys[i]);
}

template <class T>
std::int32_t sortObservations(SSTask& task, std::uint64_t, std::uint32_t method, Threads threads) {
  // Values are only ever moved as integers, so every NaN keeps its bits.
  using Key = BitsOf<T>;
  if (!task.sortedObservations) return SsStatusNullSortedObservations;
  if (!task.sortedStoragePtr || !task.observationStoragePtr) return SsStatusNullStorage;
  bool rows, sortedRows;
  const auto storage = readStorageBits(task, task.observationStoragePtr, rows);
  const auto sortedStorage = readStorageBits(task, task.sortedStoragePtr, sortedRows);
  if (task.sortedObservations == task.observations) {
    if (rows != sortedRows) return SsStatusNullStorage;
    if (task.indices) return SsStatusSortInPlaceIndices;
  }
  if (storage || sortedStorage) return SsStatusBadStorage;
  if (!(method & SsMethodRadixSort)) return SsStatusBadMethod;
  Variables<Key> data;
  if (const auto status = readVariables(task, rows, data)) return status;

  const auto included = Block<Index>::take(data.p);
  if (!included) return SsStatusNoMemory;
  const Index count = listIncluded(task, data.p, included.get());
  if (count == 0) return SsStatusOk;

  const Steps steps = stepsOf(sortedRows, data.p, data.n);
  const Index columns = steps.observation == 1 ? 1 : 2;
  const std::int64_t offered = threads.count(), bytes = std::int64_t{sizeof(T)} * columns * data.n;
  const auto workers = static_cast<Index>(std::clamp<std::int64_t>(
      offered * kBytesPerThread / bytes, 1, std::min<std::int64_t>(offered, count)));
  const auto work = Block<Key>::take(workers, columns, data.n);
  if (!work) return SsStatusNoMemory;
  threads.run(count, workers, [&](Index k, Index worker) {
    sortVariable(data, included[k], static_cast<Key*>(task.sortedObservations) + k * steps.variable,
                 steps.observation, &work[worker * columns * data.n]);
  });
  return SsStatusOk;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(Sort, sortObservations);
