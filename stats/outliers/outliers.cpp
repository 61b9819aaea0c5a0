// Outliers by a growing basic subset: the BACON nominator of Billor, Hadi and Velleman (2000).
// Unlike there, alpha is not divided by n, and the passes stop on a small relative change.

#include <atomic>
#include <cmath>
#include <span>

#include "stats/method.h"
#include "stats/order/quantiles.h"
#include "stats/special/chi_square.h"
#include "stats/special/ellipsoid.h"

namespace rud {
namespace {

constexpr Index kStartPerVariable = 5;
// Random sets settle within 20 passes, but the sizes could also go round in a circle.
constexpr int kMostPasses = 200;

template <class T>
struct Parameters {
  bool fromMean = false;
  T alpha = T(0.05), leastChange = T(0.005);
};

template <class T>
Parameters<T> parametersOf(const SSTask& task) {
  Parameters<T> result;
  const T* const given = static_cast<const T*>(task.outlierParams);
  const void* const count = task.outlierParamCountPtr;
  if (!given || !count || integerAt(task, count) != 3) return result;
  result.fromMean = truncToInt32(given[0]) == SsOutlierInitMean;
  if (!(given[1] < 0 || given[1] > 1)) result.alpha = given[1];
  if (!(given[2] <= 0)) result.leastChange = given[2];
  return result;
}

// The m nearest of the observations offered in their order. A later one doesn't displace an equal;
// of equal farthest ones that in the first slot goes.
template <class T>
class Nearest {
 public:
  explicit Nearest(Index m)
      : m_(m), distances_(Block<T>::take(m)), observations_(Block<Index>::take(m)) {}
  explicit operator bool() const { return distances_ && observations_; }

  void offer(Index observation, T distance) {
    const bool filling = observation < m_;
    if (!filling && !(distance < distances_[farthest_])) return;
    const Index slot = filling ? observation : farthest_;
    distances_[slot] = distance;
    observations_[slot] = observation;
    if (observation < m_ - 1) return;
    farthest_ = std::max_element(distances_.get(), distances_.get() + m_) - distances_.get();
  }

  std::span<const Index> observations() const { return std::span(observations_.get(), m_); }

 private:
  Index m_, farthest_ = 0;
  Block<T> distances_;
  Block<Index> observations_;
};

template <class T>
void euclideanDistances(const Variables<T>& data, const T* center, Index first, Index count,
                        T* distances) {
  const Index step = data.steps.observation;
  std::fill_n(distances, count, T{0});
  for (Index j = 0; j < data.p; ++j) {
    const T* const x = data.of(j) + first * step;
    for (Index i = 0; i < count; ++i) {
      const T d = x[i * step] - center[j];
      distances[i] += d * d;
    }
  }
  for (Index i = 0; i < count; ++i) distances[i] = infiniteIfNan(std::sqrt(distances[i]));
}

// The subset lives in the output: its members have their weight there, all others 0.
template <class T>
class Search {
 public:
  Search(const Variables<T>& data, const T* weights, T* marks, Threads threads)
      : data_(data),
        weights_(weights),
        marks_(marks),
        threads_(threads),
        startSize_(kStartPerVariable * data.p),
        ellipsoid_(data, threads),
        nearest_(startSize_) {}

  std::int32_t run(const Parameters<T>& parameters) {
    if (!ellipsoid_ || !nearest_) return SsStatusNoMemory;
    std::fill_n(marks_, data_.n, T{0});
    if (!data_.x) return SsStatusNullObservations;
    if (const auto status = start(parameters.fromMean)) return status;

    const T p = data_.p, n = data_.n, half = (1 + p + n) * T{0.5};
    const T forFewData = (1 + p) / (n - p) + 1 + 2 / (n - 1 - 3 * p);
    const T chi = chiQuantile<T>(data_.p, 1.0 - parameters.alpha);
    Index size = startSize_;
    for (int pass = 0; pass < kMostPasses; ++pass) {
      if (const auto status = adaptTo(marks_)) return status;
      const Index before = size;
      const T r = before, forSmallSubset = std::max(T{0}, (half - r) / (half + r));
      size = mark((forSmallSubset + forFewData) * chi);
      const T change = static_cast<T>(std::abs(size - before)) / r;
      if (size == data_.n || !(change >= parameters.leastChange)) break;
    }
    return size > startSize_ ? SsStatusOk : SsStatusNonPositiveWeightSum;
  }

 private:
  T weightOf(Index i) const { return weights_ ? weights_[i] : 1; }

  std::int32_t adaptTo(const T* weights) {
    const auto status = ellipsoid_.fit(weights);
    return status ? status : ellipsoid_.invert();
  }

  std::int32_t start(bool fromMean) {
    T* const center = ellipsoid_.center();
    if (const auto status = fromMean   ? adaptTo(weights_)
                            : weights_ ? weightedQuantilesOf(data_, weights_, T{0.5}, center)
                                       : mediansOf(data_, center, threads_)) {
      return status;
    }
    T distances[kDistanceChunk];
    for (Index first = 0, count; first < data_.n; first += count) {
      count = std::min(kDistanceChunk, data_.n - first);
      if (fromMean) {
        ellipsoid_.measure(first, count, distances);
      } else {
        euclideanDistances(data_, center, first, count, distances);
      }
      for (Index i = 0; i < count; ++i) nearest_.offer(first + i, distances[i]);
    }
    for (const Index i : nearest_.observations()) marks_[i] = weightOf(i);
    return SsStatusOk;
  }

  // Returns the size of the new subset; members of weight 0 count.
  Index mark(T cutoff) {
    std::atomic<Index> size = 0;
    ellipsoid_.measureAll([&](Index first, Index count, const T* distances) {
      Index inliers = 0;
      for (Index i = 0; i < count; ++i) {
        const bool inside = distances[i] < cutoff;
        const T weight = weightOf(first + i);
        marks_[first + i] = inside ? weight : 0;
        inliers += inside;
      }
      size += inliers;
    });
    return size;
  }

  Variables<T> data_;
  const T* weights_;
  T* marks_;
  Threads threads_;
  Index startSize_;
  Ellipsoid<T> ellipsoid_;
  Nearest<T> nearest_;
};

template <class T>
std::int32_t detectOutliers(SSTask& task, std::uint64_t, std::uint32_t method, Threads threads) {
  Index p, n;
  // Observations are asked for last.
  const auto status = readSizes(task, p, n);
  if (status && status != SsStatusNullObservations) return status;
  if (n / kStartPerVariable < p) return SsStatusBadObservationCount;
  bool rows;
  if (readStorageCode(task, task.observationStoragePtr, rows)) return SsStatusBadStorage;
  if (!task.outlierWeights) return SsStatusNullOutlierWeights;
  if (!(method & SsMethodOutlierSubset)) return SsStatusBadMethod;

  const Variables<T> data = {static_cast<const T*>(task.observations), p, n, stepsOf(rows, p, n)};
  return Search<T>(data, static_cast<const T*>(task.weights), static_cast<T*>(task.outlierWeights),
                   threads)
      .run(parametersOf<T>(task));
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(OutliersDetection, detectOutliers);
