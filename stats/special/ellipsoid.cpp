// Means and covariances come from the basic estimates, by the running method: each factor of 10 by
// which a mean exceeds the deviation costs about one digit.

#include "stats/special/ellipsoid.h"

#include <cmath>

#include "stats/covariance/mahalanobis.h"
#include "stats/special/covariance_inverse.h"

namespace rud {
namespace {

// Fewer numbers than this are not worth sharing out.
constexpr std::int64_t kFewestShared = 10000;

Index blockCount(std::int64_t p, std::int64_t n, Threads threads) {
  return p * n < kFewestShared ? 1 : std::min<std::int64_t>(threads.count(), n);
}

}  // namespace

template <class T>
Ellipsoid<T>::Ellipsoid(const Variables<T>& data, Threads threads)
    : data_(data),
      threads_(threads),
      blocks_(blockCount(data.p, data.n, threads)),
      center_(Block<T>::take(data.p)),
      matrix_(Block<T>::take(data.p, data.p)),
      scratch_(Block<T>::take(blocks_, data.p, kDistanceTile<T>)) {}

template <class T>
bool Ellipsoid<T>::isFinite() const {
  const auto finite = [](const T* a, Index n) {
    return std::all_of(a, a + n, [](T x) { return std::isfinite(x); });
  };
  return finite(center(), data_.p) && finite(matrix(), data_.p * data_.p);
}

template <class T>
std::int32_t Ellipsoid<T>::fit(const T* weights) {
  double sum = data_.n, squares = data_.n;
  if (weights) {
    sum = squares = 0;
    for (Index i = 0; i < data_.n; ++i) {
      sum += weights[i];
      squares += double{weights[i]} * weights[i];
    }
  }
  if (!(sum > 0)) return SsStatusNonPositiveWeightSum;
  divisor_ = sum - squares / sum;
  if (const auto status = fitTo(data_, weights)) return status;
  if (weights && !isFinite()) {
    if (const auto status = fitToMembers(weights)) return status;
  }
  if (isFinite()) fitConstants(weights);
  return SsStatusOk;
}

// With weights, the running mean of equal values may start an ulp beside them. The variance that
// this leaves would pass for a real one, and the ulp for a distance.
template <class T>
void Ellipsoid<T>::fitConstants(const T* weights) {
  const auto isMember = [=](Index i) { return !weights || weights[i] != 0; };
  const Index p = data_.p, step = data_.steps.observation;
  Index first = 0;
  while (!isMember(first)) ++first;
  for (Index j = 0; j < p; ++j) {
    const T* const x = data_.of(j);
    Index i = first;
    while (i < data_.n && (!isMember(i) || x[i * step] == x[first * step])) ++i;
    if (i < data_.n) continue;
    center_[j] = x[first * step];
    for (Index k = 0; k < p; ++k) matrix_[j * p + k] = matrix_[k * p + j] = 0;
  }
}

template <class T>
std::int32_t Ellipsoid<T>::fitTo(const Variables<T>& data, const T* weights) {
  const std::int32_t p = data.p, n = data.n, full = SsMatrixStorage0;
  const std::int32_t storage = data.steps.variable == 1 ? SsStorageColumns : SsStorageRows;
  SSTask task{};
  task.dimensionPtr = &p;
  task.observationCountPtr = &n;
  task.observationStoragePtr = &storage;
  task.observations = data.x;
  task.weights = weights;
  task.mean = center_.get();
  task.covariance = matrix_.get();
  task.covarianceStoragePtr = &full;
  const auto basic = std::is_same_v<T, double> ? _nepdSSBasic : _nepsSSBasic;
  return basic(&task, SsEstimateCovariance, 0, SsMethodRunning, 0, threads_.services());
}

// In the basic estimates 0 times infinity is a NaN. They get a copy without such observations.
template <class T>
std::int32_t Ellipsoid<T>::fitToMembers(const T* weights) {
  const Index p = data_.p, count = data_.n - std::count(weights, weights + data_.n, T{0});
  if (count == data_.n) return SsStatusOk;
  const auto x = Block<T>::take(count, p), kept = Block<T>::take(count);
  if (!x || !kept) return SsStatusNoMemory;
  for (Index i = 0, k = 0; i < data_.n; ++i) {
    if (weights[i] == 0) continue;
    for (Index j = 0; j < p; ++j) x[k * p + j] = data_.of(j)[i * data_.steps.observation];
    kept[k++] = weights[i];
  }
  return fitTo({x.get(), p, count, stepsOf(false, p, count)}, kept.get());
}

template <class T>
void Ellipsoid<T>::changeDivisor(double divisor) {
  const T factor = static_cast<T>(divisor_ / divisor);
  for (Index k = 0; k < data_.p * data_.p; ++k) matrix_[k] *= factor;
  divisor_ = divisor;
}

template <class T>
std::int32_t Ellipsoid<T>::invert() {
  if (const auto status = testCovRank(data_.p, matrix_.get())) return status;
  // The infinite variance of a single variable passes that test, and would make every distance 0.
  if (!isFinite()) return SsStatusNonPositiveWeightSum;
  return invCov(data_.p, matrix_.get());
}

template <class T>
void Ellipsoid<T>::measure(Index first, Index count, T* distances, Index block) const {
  const Index share = data_.p * kDistanceTile<T>;
  mahalanobis<T>({data_.p, center(), matrix()}, data_.x, data_.steps, first, first + count,
                 distances, std::span(&scratch_[block * share], share));
  for (Index i = 0; i < count; ++i) distances[i] = infiniteIfNan(distances[i]);
}

template class Ellipsoid<float>;
template class Ellipsoid<double>;

}  // namespace rud
