// Mahalanobis distances, with an observation in each lane: every cell of the inverse is fetched
// once for a whole tile of observations, and no sum runs across lanes.

#include "stats/covariance/mahalanobis.h"

#include <cmath>

#include "core/memory.h"
#include "platform/processor.h"

namespace rud {
namespace {

// Measures kVectors vectors of kLanes observations at a time, as long as they fit the scratch and
// so many are left. Returns the first observation that it didn't take.
template <int kLanes, int kVectors, class T>
[[gnu::always_inline]] inline Index measureTiles(const Metric<T>& metric, const T* x, Steps steps,
                                                 Index first, Index end, T* distances,
                                                 std::span<T> scratch) {
  typedef T Vector __attribute__((vector_size(kLanes * sizeof(T)), aligned(alignof(T))));
  constexpr Index kTile = kLanes * kVectors;
  const Index p = metric.p;
  if (std::ssize(scratch) / kTile < p) return first;

  Vector* const d = reinterpret_cast<Vector*>(scratch.data());
  for (; end - first >= kTile; first += kTile, distances += kTile) {
    Vector squares[kVectors] = {};
    for (Index j = 0; j < p; ++j) {
      // Unless its share of the next tile is asked for now, half the time goes into waiting.
      if (end - first >= 2 * kTile) {
        const T* const next = x + (first + kTile) * steps.observation +
                              j * (steps.observation == 1 ? steps.variable : kTile);
        for (Index i = 0; i < kTile; i += 64 / sizeof(T)) __builtin_prefetch(next + i);
      }
      const T* const column = metric.inverse + j * p;
      Vector offDiagonal[kVectors] = {};
      for (Index k = 0; k < j; ++k) {
        for (int v = 0; v < kVectors; ++v) offDiagonal[v] += column[k] * d[k * kVectors + v];
      }
      const T* const values = x + j * steps.variable + first * steps.observation;
      const T center = metric.center[j], diagonal = column[j];
      for (int v = 0; v < kVectors; ++v) {
        Vector value;
        for (int l = 0; l < kLanes; ++l) value[l] = values[(v * kLanes + l) * steps.observation];
        value -= center;
        d[j * kVectors + v] = value;
        squares[v] += (2 * offDiagonal[v] + diagonal * value) * value;
      }
    }
    for (int v = 0; v < kVectors; ++v) reinterpret_cast<Vector*>(distances)[v] = squares[v];
    for (Index i = 0; i < kTile; ++i) distances[i] = std::sqrt(distances[i]);
  }
  return first;
}

// So many sums at once hide the latency of an addition.
constexpr int kChains = 8;

template <class T>
[[gnu::target("avx2")]] Index measureWideTiles(const Metric<T>& metric, const T* x, Steps steps,
                                               Index first, Index end, T* distances,
                                               std::span<T> scratch) {
  return measureTiles<kDistanceTile<T> / kChains, kChains>(metric, x, steps, first, end, distances,
                                                           scratch);
}

template <class T>
std::int32_t distancesOfTask(const SSTask* record) {
  // Up to so many variables nothing is allocated.
  constexpr Index kMostOnStack = 1024;
  if (!record) return SsStatusNullTask;
  const SSTask& task = *record;
  Index p, n;
  if (const auto status = readSizes(task, p, n, 0)) return status;
  if (!task.observationStoragePtr) return SsStatusNullStorage;

  alignas(32) T onStack[4 * kMostOnStack];
  Block<T> onHeap;
  std::span<T> scratch = onStack;
  const Index lent =
      task.mahWork && task.mahWorkLengthPtr ? wordAt(task, task.mahWorkLengthPtr) : 0;
  if (lent >= p) {
    if (lent > std::ssize(scratch)) scratch = std::span(static_cast<T*>(task.mahWork), lent);
  } else if (p > kMostOnStack) {
    onHeap = Block<T>::take(p, kDistanceTile<T>);
    if (!onHeap) return SsStatusNoMemory;
    scratch = std::span(onHeap.get(), p * kDistanceTile<T>);
  }
  mahalanobis<T>(
      {p, static_cast<const T*>(task.mahCenter), static_cast<const T*>(task.mahInvCovariance)},
      static_cast<const T*>(task.observations),
      stepsOf(wordAt(task, task.observationStoragePtr) == SsStorageRows, p, n),
      wordAt(task, task.mahFirstPtr), wordAt(task, task.mahEndPtr),
      static_cast<T*>(task.mahDistances), scratch);
  return SsStatusOk;
}

}  // namespace

template <class T>
void mahalanobis(const Metric<T>& metric, const T* x, Steps steps, Index first, Index end,
                 T* distances, std::span<T> scratch) {
  constexpr int kLanes = 16 / sizeof(T);
  Index i = first;
  if (vectorBytes >= 32) i = measureWideTiles(metric, x, steps, i, end, distances, scratch);
  i = measureTiles<kLanes, kChains>(metric, x, steps, i, end, distances + (i - first), scratch);
  i = measureTiles<kLanes, 1>(metric, x, steps, i, end, distances + (i - first), scratch);
  measureTiles<1, 1>(metric, x, steps, i, end, distances + (i - first), scratch);
}
template void mahalanobis(const Metric<double>&, const double*, Steps, Index, Index, double*,
                          std::span<double>);
template void mahalanobis(const Metric<float>&, const float*, Steps, Index, Index, float*,
                          std::span<float>);

}  // namespace rud

std::int32_t _nepdSSMahDistance(SSTask* task) { return rud::distancesOfTask<double>(task); }
std::int32_t _nepsSSMahDistance(SSTask* task) { return rud::distancesOfTask<float>(task); }
