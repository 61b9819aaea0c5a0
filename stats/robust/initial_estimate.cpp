// The orthogonalised Gnanadesikan-Kettenring estimate of Maronna and Zamar (2002), with the tau
// scale of Yohai and Zamar (1988).
//
// The covariance of two standardised variables is a quarter of the difference between the squared
// scales of their sum and of their difference. The matrix of these need not be positive definite,
// so only its eigenvectors are used: along each, the observations are standardised once more.

#include "stats/robust/initial_estimate.h"

#include "core/linalg.h"
#include "core/memory.h"
#include "stats/linalg_status.h"
#include "stats/order/quicksort.h"
#include "stats/special/ellipsoid.h"

namespace rud {
namespace {

// In median absolute deviations: how far values count for the location, and where their deviations
// are cut off for the scale.
constexpr double kLocationTuning = 4.5, kScaleTuning = 3.0;
// The work arrays of all threads together stay within this, unless those of one are larger.
constexpr Index kWorkBytes = 10'000'000;

template <class T>
struct Tau {
  T location, scale;

  // Values without a scale drop out.
  T inverseScale() const { return scale > 0 ? 1 / scale : 0; }
};

// Of n values, which it puts in another order.
template <class T>
Tau<T> tauScale(T* y, Index n, T* work) {
  const T median = selectMedian(y, n);
  absDeviations(y, n, median, work);
  const double mad = selectMedian(work, n);
  if (!(mad > 0)) return {median, 0};

  // Both loops take a NaN for a value far away.
  const double reach = kLocationTuning * mad, perReach = 1 / reach;
  double weights = 0, weighted = 0;
  for (Index i = 0; i < n; ++i) {
    const double u = (double{y[i]} - median) * perReach, rest = 1 - u * u;
    if (!(rest > 0)) continue;
    weights += rest * rest;
    weighted += rest * rest * u;
  }
  const double location = median + reach * (weighted / weights), perMad = 1 / mad;

  constexpr double kLargestSquare = kScaleTuning * kScaleTuning;
  double squares = 0;
  for (Index i = 0; i < n; ++i) {
    const double e = (y[i] - location) * perMad;
    squares += e * e < kLargestSquare ? e * e : kLargestSquare;
  }
  return {static_cast<T>(location), static_cast<T>(mad * std::sqrt(squares / n))};
}

template <class T>
class InitialEstimate {
 public:
  InitialEstimate(const Variables<T>& data, Threads threads)
      : data_(data),
        p_(data.p),
        n_(data.n),
        threads_(threads),
        workers_(std::clamp<Index>(kWorkBytes / Index{3 * sizeof(T)} / n_, 1,
                                   std::min<Index>(threads.count(), p_))),
        work_(Block<T>::take(workers_, 3, n_)),
        pairs_(Block<T>::take(std::int64_t{p_} * (p_ + 1) / 2)),
        eigenvalues_(Block<T>::take(p_)),
        axes_(Block<T>::take(p_, p_)),
        variables_(Block<Tau<T>>::take(p_)),
        components_(Block<Tau<T>>::take(p_)) {}

  std::int32_t squaredDistances(T* squares) {
    if (!work_ || !pairs_ || !eigenvalues_ || !axes_ || !variables_ || !components_) {
      return SsStatusNoMemory;
    }
    forEach(p_, [&](Index j, T* y) {
      data_.copy(j, y);
      variables_[j] = tauScale(y, n_, y + n_);
    });
    if (const auto status = findAxes()) return status;
    forEach(p_, [&](Index k, T* z) {
      for (Index first = 0; first < n_; first += chunkAt(first)) project(k, first, z + first);
      components_[k] = tauScale(z, n_, z + n_);
    });
    forEach((n_ - 1) / kDistanceChunk + 1, [&](Index chunk, T* z) {
      measure(chunk * kDistanceChunk, z, squares + chunk * kDistanceChunk);
    });
    return SsStatusOk;
  }

 private:
  // body(index, room for 3n numbers)
  void forEach(Index count, auto body) const {
    threads_.run(count, workers_,
                 [&](Index index, Index worker) { body(index, &work_[worker * 3 * n_]); });
  }

  Index chunkAt(Index first) const { return std::min(kDistanceChunk, n_ - first); }

  // Variables are centred before they are combined, so that a large mean costs no digits.
  T covarianceOf(Index j, Index k, T* work) const {
    T *const sums = work, *const differences = sums + n_, *const rest = differences + n_;
    const T *const x = data_.of(j), *const y = data_.of(k);
    const T xCenter = variables_[j].location, xFactor = variables_[j].inverseScale();
    const T yCenter = variables_[k].location, yFactor = variables_[k].inverseScale();
    const Index step = data_.steps.observation;
    for (Index i = 0; i < n_; ++i) {
      const T s = (x[i * step] - xCenter) * xFactor, t = (y[i * step] - yCenter) * yFactor;
      sums[i] = s + t;
      differences[i] = s - t;
    }
    const T ofSums = tauScale(sums, n_, rest).scale;
    const T ofDifferences = tauScale(differences, n_, rest).scale;
    return (ofSums * ofSums - ofDifferences * ofDifferences) * T{0.25};
  }

  // The eigenvectors, as factors of the variables in their own units.
  std::int32_t findAxes() {
    for (Index j = 0; j < p_; ++j) {
      T* const column = &pairs_[cellOf(SsMatrixStorage2, p_, j, j)];
      column[0] = 1;
      if (j == p_ - 1) break;
      forEach(p_ - 1 - j,
              [&](Index k, T* work) { column[1 + k] = covarianceOf(j, j + 1 + k, work); });
    }
    if (const int failure =
            spevd(Triangle::lower, p_, pairs_.get(), eigenvalues_.get(), axes_.get(), p_)) {
      return statusOf(failure, SsStatusEigenFailure);
    }
    for (Index k = 0; k < p_; ++k) {
      for (Index j = 0; j < p_; ++j) axes_[k * p_ + j] *= variables_[j].inverseScale();
    }
    return SsStatusOk;
  }

  // The coordinates of a chunk of observations along axis k.
  void project(Index k, Index first, T* z) const {
    const Index count = chunkAt(first), step = data_.steps.observation;
    std::fill_n(z, count, T{0});
    for (Index j = 0; j < p_; ++j) {
      const T* const x = data_.of(j) + first * step;
      const T center = variables_[j].location, factor = axes_[k * p_ + j];
      for (Index i = 0; i < count; ++i) z[i] += factor * (x[i * step] - center);
    }
  }

  void measure(Index first, T* z, T* squares) const {
    const Index count = chunkAt(first);
    std::fill_n(squares, count, T{0});
    for (Index k = 0; k < p_; ++k) {
      project(k, first, z);
      const T center = components_[k].location, factor = components_[k].inverseScale();
      for (Index i = 0; i < count; ++i) {
        const T standardised = (z[i] - center) * factor;
        squares[i] += standardised * standardised;
      }
    }
    for (Index i = 0; i < count; ++i) squares[i] = infiniteIfNan(squares[i]);
  }

  Variables<T> data_;
  Index p_, n_;
  Threads threads_;
  Index workers_;
  Block<T> work_, pairs_, eigenvalues_, axes_;
  Block<Tau<T>> variables_, components_;
};

}  // namespace

template <class T>
std::int32_t initialSquaredDistances(const Variables<T>& data, T* squares, Threads threads) {
  return InitialEstimate<T>(data, threads).squaredDistances(squares);
}
template std::int32_t initialSquaredDistances(const Variables<float>&, float*, Threads);
template std::int32_t initialSquaredDistances(const Variables<double>&, double*, Threads);

}  // namespace rud
