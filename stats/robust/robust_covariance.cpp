// Robust mean and covariance: the S-estimate with the translated biweight, iterated as in Rocke
// (1996) with the half-sample distance held at its value for normal data. It starts from the plain
// estimate of the observations that the initial estimate finds near.

#include "stats/covariance/matrix_storage.h"
#include "stats/method.h"
#include "stats/order/quicksort.h"
#include "stats/robust/biweight.h"
#include "stats/robust/initial_estimate.h"
#include "stats/special/chi_square.h"
#include "stats/special/ellipsoid.h"

namespace rud {
namespace {

// The start keeps this share of normal data.
constexpr double kStartShare = 0.9;

// Holds the defaults; breakdown has none because it depends on n and p, so parametersOf must set
// it.
template <class T>
struct Parameters {
  T breakdown, alpha = T(0.001), accuracy = T(0.001);
  std::int32_t mostIterations = 100;
};

// The breakdown point starts at (n - p) / (2n), for example 0.45 for n = 100 and p = 10. The
// caller can lower it but not raise it. Each other value that fails its test, a NaN included,
// leaves its default in place.
template <class T>
Parameters<T> parametersOf(const SSTask& task, Index p, Index n) {
  Parameters<T> result = {static_cast<T>(n - p) * T{0.5} / static_cast<T>(n)};
  const T* const given = static_cast<const T*>(task.robustParams);
  const void* const count = task.robustParamCountPtr;
  if (!given || !count || wordAt(task, count) != 4) return result;
  if (given[0] < result.breakdown) result.breakdown = given[0];
  if (given[1] > 0 && given[1] < 1) result.alpha = given[1];
  if (given[2] > 0) result.accuracy = given[2];
  // 0 is accepted and means that the start itself is the result.
  if (const auto limit = truncToInt32(given[3]); limit >= 0) result.mostIterations = limit;
  return result;
}

// Calls go in the order find, then write. The weights and the distances are indexed by
// observation, and each fit replaces the centre and matrix that the next pass measures from.
template <class T>
class RobustEstimate {
 public:
  RobustEstimate(const Variables<T>& data, Threads threads)
      : data_(data),
        threads_(threads),
        ellipsoid_(data, threads),
        distances_(Block<T>::take(data.n)),
        ranked_(Block<T>::take(data.n)),
        weights_(Block<T>::take(data.n)) {}

  std::int32_t find(const Parameters<T>& parameters) {
    if (!ellipsoid_ || !distances_ || !ranked_ || !weights_) return SsStatusNoMemory;
    const auto status = start();
    return status || parameters.mostIterations == 0 ? status : iterate(parameters);
  }

  // Valid after find has succeeded: its last step is then a fit, so the matrix is the covariance
  // and not its inverse.
  void write(T* mean, const SymmetricMatrix<T>& covariance) const {
    std::copy_n(ellipsoid_.center(), data_.p, mean);
    covariance.fill([&](Index r, Index c) { return ellipsoid_.matrix()[r * data_.p + c]; });
  }

 private:
  // Fits with weights_, then scales the matrix by a divisor that the caller chooses: the number
  // kept in start, a sum of weighted squares in iterate. The negated test also refuses a NaN.
  std::int32_t fit(double divisor) {
    if (!(divisor > 0)) return SsStatusNonPositiveWeightSum;
    if (const auto status = ellipsoid_.fit(weights_.get())) return status;
    ellipsoid_.changeDivisor(divisor);
    return ellipsoid_.isFinite() ? SsStatusOk : SsStatusNonPositiveWeightSum;
  }

  // A copy of the distances to select from.
  T* ranked() {
    // Selecting reorders its input, while distances_[i] must stay with weights_[i].
    std::copy_n(distances_.get(), data_.n, ranked_.get());
    return ranked_.get();
  }

  std::int32_t start() {
    if (const auto status = initialSquaredDistances(data_, distances_.get(), threads_)) {
      return status;
    }
    const auto quantile = [&](T order) { return static_cast<T>(__nepdChi2ICDF(data_.p, order)); };
    // The ratio to the median cancels the unknown common factor of the distances. For p = 2 the
    // quantiles are 4.61 and 1.39, so squares below 3.32 medians are kept. With a median of 0
    // nothing is below the cutoff, and fit refuses the count 0.
    const T cutoff = selectMedian(ranked(), data_.n) * quantile(T(kStartShare)) / quantile(0.5);
    Index kept = 0;
    for (Index i = 0; i < data_.n; ++i) {
      const bool near = distances_[i] < cutoff;
      weights_[i] = near;
      kept += near;
    }
    return fit(kept);
  }

  std::int32_t iterate(const Parameters<T>& parameters) {
    // Summed in 64 bits, since n + p + 1 could overflow an Index. For n = 100 and p = 4 it is 52,
    // and the quantile is taken at 52 / 101.
    const Index p = data_.p, n = data_.n, half = (std::int64_t{n} + p + 1) / 2;
    const T normalHalf = chiQuantile<T>(p, static_cast<T>(half) / static_cast<T>(n + 1.0));
    const auto [M, c] = biweightFor(p, parameters.breakdown, parameters.alpha);
    const Biweight<T> biweight = {static_cast<T>(M), static_cast<T>(c)};
    // Squared because change is a sum of squared weight differences.
    const T settled = parameters.accuracy * parameters.accuracy;

    // The first pass compares its weights with 1, not with the zeros and ones of the start.
    std::fill_n(weights_.get(), n, T{1});
    double change = 2.0 * settled;
    // Running out of passes is no error: the last fit stands.
    for (std::int32_t k = 0; change > settled && k < parameters.mostIterations; ++k) {
      if (const auto status = ellipsoid_.invert()) return status;
      ellipsoid_.measureAll([&](Index first, Index count, const T* distances) {
        std::copy_n(distances, count, &distances_[first]);
      });
      // Ranks count from 0. As n > 2p, half is at most n.
      const T halfDistance = selectRank(ranked(), n, half - 1);
      if (!(halfDistance > 0)) return SsStatusNonPositiveWeightSum;

      // Brings the distance of rank half to normalHalf, so the weights depend on the matrix's
      // shape and not on its scale.
      const T factor = normalHalf / halfDistance;
      double squares = change = 0;
      for (Index i = 0; i < n; ++i) {
        const T distance = infiniteIfNan(distances_[i] * factor);
        const T weight = biweight.weightOf(distance);
        const double moved = weight - weights_[i];
        weights_[i] = weight;
        change += moved * moved;
        // An infinite distance has weight 0, and their product would make the sum a NaN.
        if (weight > 0) squares += double{weight} * distance * distance;
      }
      // If all weights are 0, squares is 0 and fit returns the error.
      if (const auto status = fit(squares / p)) return status;
    }
    return SsStatusOk;
  }

  Variables<T> data_;
  Threads threads_;
  Ellipsoid<T> ellipsoid_;
  // distances_ holds squares in start but plain distances in iterate.
  Block<T> distances_, ranked_, weights_;
};

template <class T>
std::int32_t robustCovariance(SSTask& task, std::uint64_t, std::uint32_t method, Threads threads) {
  Index p, n;
  // Observations are asked for last.
  const auto sizes = readSizes(task, p, n);
  if (sizes && sizes != SsStatusNullObservations) return sizes;
  // Demands n > 2p, so at least 7 observations for 3 variables; the subtraction avoids doubling p.
  if (n - p <= p) return SsStatusBadObservationCount;
  bool rows;
  if (const auto status = readStorageCode(task, task.observationStoragePtr, rows)) return status;
  if (!task.robustMean) return SsStatusNullRobustMean;
  if (!task.robustCovariance) return SsStatusNullRobustCovariance;
  if (const auto status = checkMatrixStorage(task, task.robustCovStoragePtr)) return status;
  if (!(method & SsMethodRobustCov)) return SsStatusBadMethod;
  // The missing observations, held back above, are reported once all other arguments have passed.
  if (sizes) return sizes;

  RobustEstimate<T> estimate({static_cast<const T*>(task.observations), p, n, stepsOf(rows, p, n)},
                             threads);
  // On failure it returns before write, so the caller's mean and covariance stay untouched.
  if (const auto status = estimate.find(parametersOf<T>(task, p, n))) return status;
  estimate.write(static_cast<T*>(task.robustMean),
                 matrixAt<T>(task, task.robustCovariance, task.robustCovStoragePtr, p));
  return SsStatusOk;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(RobustCovariance, robustCovariance);
