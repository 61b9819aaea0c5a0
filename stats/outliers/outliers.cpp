// Outliers by a growing basic subset: the BACON nominator of Billor, Hadi and Velleman (2000).
// Unlike there, alpha is not divided by n, the passes stop on a small relative change, and a search
// that keeps less than half is made once more from a wider start.

#include <atomic>
#include <cmath>
#include <numeric>
#include <span>

#include "stats/method.h"
#include "stats/order/quantiles.h"
#include "stats/order/quicksort.h"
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
    const auto offer = [&](Index i, T distance) { nearest_.offer(i, distance); };
    if (const auto status = measureFromCentre(parameters.fromMean, offer)) return status;
    for (const Index i : nearest_.observations()) marks_[i] = weightOf(i);
    const auto first = grow(startSize_, parameters);

    // Outliers are a minority. A subset of less than half was too narrow to grow, as among tied
    // values, unless the caller's stopping value has cut it short.
    const bool ended = first == SsStatusOk || first == SsStatusNonPositiveWeightSum ||
                       first == SsStatusCovNotPositiveDefinite;
    const bool cutShort = !(parameters.leastChange <= Parameters<T>().leastChange);
    if (!ended || cutShort || 2 * totalOf(marks_) >= totalOf(weights_)) return first;
    Index size = 0;
    if (const auto status = startFromHalf(parameters.fromMean, size)) return status;
    return size ? grow(size, parameters) : first;
  }

 private:
  T weightOf(Index i) const { return weights_ ? weights_[i] : 1; }
  double totalOf(const T* weights) const {
    return weights ? std::accumulate(weights, weights + data_.n, 0.0) : data_.n;
  }

  std::int32_t adaptTo(const T* weights) {
    const auto status = ellipsoid_.fit(weights);
    return status ? status : ellipsoid_.invert();
  }

  std::int32_t findMedians(const Variables<T>& data, T* medians) const {
    return weights_ ? weightedQuantilesOf(data, weights_, T{0.5}, medians)
                    : mediansOf(data, medians, threads_);
  }

  // Calls use(observation, distance) for all in their order.
  std::int32_t measureFromCentre(bool fromMean, auto use) {
    T* const center = ellipsoid_.center();
    const auto status = fromMean ? adaptTo(weights_) : findMedians(data_, center);
    if (status) return status;
    T distances[kDistanceChunk];
    for (Index first = 0, count; first < data_.n; first += count) {
      count = std::min(kDistanceChunk, data_.n - first);
      if (fromMean) {
        ellipsoid_.measure(first, count, distances);
      } else {
        euclideanDistances(data_, center, first, count, distances);
      }
      for (Index i = 0; i < count; ++i) use(first + i, distances[i]);
    }
    return SsStatusOk;
  }

  // Squared distances from the centre that don't depend on units: each variable's deviations are
  // divided by their median or, where that is 0, by their mean.
  std::int32_t measureStandardised(const T* weights, T* deviations, T* squares) {
    const Index n = data_.n, step = data_.steps.observation;
    std::fill_n(squares, n, T{0});
    for (Index j = 0; j < data_.p; ++j) {
      const T* const x = data_.of(j);
      const T center = ellipsoid_.center()[j];
      for (Index i = 0; i < n; ++i) deviations[i] = std::abs(x[i * step] - center);
      const Variables<T> variable = {deviations, 1, n, stepsOf(true, 1, n)};
      T unit;
      if (const auto status = findMedians(variable, &unit)) return status;
      if (unit == 0) {
        unit = std::inner_product(deviations, deviations + n, weights, 0.0) / totalOf(weights);
      }
      if (unit == 0) continue;
      for (Index i = 0; i < n; ++i) {
        const T d = deviations[i] / unit;
        squares[i] = infiniteIfNan(squares[i] + d * d);
      }
    }
    return SsStatusOk;
  }

  // Makes the half of the weight nearest to the medians the subset, with its ties, and adds its
  // members to size. A search from the mean stays independent of units, but the half nearest to the
  // mean itself could take in outliers. Observations that are not finite don't count. The subset
  // stays if it holds half of the others, or if half of them coincide: no start is wider then.
  std::int32_t startFromHalf(bool fromMean, Index& size) {
    const Index n = data_.n;
    const auto distances = Block<T>::take(n), ranked = Block<T>::take(n),
               counted = Block<T>::take(n);
    if (!distances || !ranked || !counted) return SsStatusNoMemory;
    const auto keep = [&](Index i, T distance) {
      distances[i] = ranked[i] = distance;
      counted[i] = std::isinf(distance) ? 0 : weightOf(i);
    };
    // What half of all have in common is the median of every variable.
    if (const auto status = measureFromCentre(false, keep)) return status;
    double coinciding = 0;
    for (Index i = 0; i < n; ++i) coinciding += distances[i] == 0 ? counted[i] : 0;
    const double half = totalOf(counted.get()) / 2;
    if (!(totalOf(marks_) < half && coinciding < half)) return SsStatusOk;
    if (fromMean) {
      const auto status = measureStandardised(counted.get(), ranked.get(), distances.get());
      if (status) return status;
      std::copy_n(distances.get(), n, ranked.get());
    }

    sortWithWeights(ranked.get(), counted.get(), n);
    Index count = 0;
    for (double sum = 0; count < n && (count < startSize_ || sum <= half);) sum += counted[count++];
    for (Index i = 0; i < n; ++i) {
      const bool inside = distances[i] <= ranked[count - 1] && !std::isinf(distances[i]);
      marks_[i] = inside ? weightOf(i) : 0;
      size += inside;
    }
    return SsStatusOk;
  }

  // The passes, from a subset of this size.
  std::int32_t grow(Index size, const Parameters<T>& parameters) {
    const T p = data_.p, n = data_.n, half = (1 + p + n) * T{0.5};
    const T forFewData = (1 + p) / (n - p) + 1 + 2 / (n - 1 - 3 * p);
    const T chi = chiQuantile<T>(data_.p, 1.0 - parameters.alpha);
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
