// The median of |x - median| and the mean of |x - mean|, variable by variable.

#include <algorithm>
#include <atomic>
#include <cfloat>
#include <cmath>

#include "core/memory.h"
#include "stats/method.h"
#include "stats/order/quicksort.h"
#include "stats/order/variables.h"

namespace rud {
namespace {

// As the basic estimates give it.
template <class T>
std::int32_t meanOf(const T* values, const void* weights, std::int32_t n, T& mean,
                    Threads threads) {
  // The column is posed as a task of one variable whose n observations lie side by side. The task
  // holds the addresses of these locals, so they must live until the call returns.
  const std::int32_t one = 1, storage = SsStorageRows;
  SSTask task{};
  task.dimensionPtr = &one;
  task.observationCountPtr = &n;
  task.observationStoragePtr = &storage;
  task.observations = values;
  task.weights = weights;
  task.mean = &mean;
  const auto basic = std::is_same_v<T, double> ? _nepdSSBasic : _nepsSSBasic;
  return basic(&task, SsEstimateMean, 0, SsMethodPlain, 0, threads.services());
}

// The same, summed in double and about an origin.
template <class T>
double meanAbout(double origin, const T* values, const T* weights, Index n) {
  // The result is origin + sum(w * (x - origin)) / sum(w). The closer the origin lies to the
  // values, the smaller the terms and their rounding errors: about 1000000, the values 999999,
  // 1000001 and 1000002 sum to 2, which gives 1000000 + 2/3.
  double sum = 0, total = 0;
  for (Index i = 0; i < n; ++i) {
    const double w = weights ? weights[i] : 1;
    // An infinite or NaN value of weight 0 would otherwise turn the sum into a NaN.
    if (w == 0) continue;
    sum += w * (values[i] - origin);
    total += w;
  }
  // With no weight at all the origin is returned, not 0 / 0.
  return total == 0 ? origin : origin + sum / total;
}

// Leaves the mean deviation of variable j in `result`. `work` has room for n values and ends up
// holding the deviations, so the values in it are lost once deviationFrom has run.
template <class T>
std::int32_t meanDeviation(const SSTask& task, const Variables<T>& data, Index j, bool meansGiven,
                           T* work, T& result, Threads threads) {
  const T* const weights = static_cast<const T*>(task.weights);
  // Values that already stand side by side are read in place; others are gathered in `work` first.
  const T* const values = data.steps.observation == 1 ? data.of(j) : work;
  if (values == work) data.copy(j, work);
  const auto deviationFrom = [&](double centre) {
    absDeviations(values, data.n, centre, work);
    return meanOf(work, weights, data.n, result, threads);
  };
  if (meansGiven) return deviationFrom(static_cast<const T*>(task.mean)[j]);

  // A plain sum is off by up to n roundings: in float, the mean of 1e6 +- 1 by 30. In double it
  // serves unless that could be a thousandth of the result.
  T plain = 0;
  if constexpr (std::is_same_v<T, double>) {
    if (const auto status = meanOf(values, weights, data.n, plain, threads)) return status;
    if (const auto status = deviationFrom(plain)) return status;
    // The right side is a thousand times the error that n roundings may leave in the mean. For n =
    // 1e6 and a mean of 1 it is about 2.2e-7, and only a smaller result is computed again. A NaN
    // compares as not less, so it is returned as it is.
    if (!std::isless(result, 1000 * DBL_EPSILON * data.n * std::abs(plain))) return SsStatusOk;
    // The deviations have replaced the gathered values, which are needed once more.
    if (values == work) data.copy(j, work);
  }
  // In double the origin is the first mean. In float `plain` is still 0, so this is an ordinary
  // sum, but one carried in double.
  return deviationFrom(meanAbout(plain, values, weights, data.n));
}

// Takes no account of weights. For 1, 2, 4, 8, 20 the median is 4, the deviations are 3, 2, 0, 4,
// 16, and their median is 3.
template <class T>
T medianDeviation(const Variables<T>& data, Index j, T* work) {
  data.copy(j, work);
  // The median is an argument, so it is known before the deviations overwrite `work`. The order in
  // which the selection leaves the values does not matter to a second median.
  absDeviations(work, data.n, selectMedian(work, data.n), work);
  return selectMedian(work, data.n);
}

template <class T>
std::int32_t computeDeviations(const SSTask& task, const Variables<T>& data, bool ofMedian,
                               bool ofMean, bool meansGiven, Threads threads) {
  // A mean takes memory of its own, so results wait here until all are known.
  struct Result {
    T median, mean;
  };
  // Each worker needs a column of n values, so there are no more workers than variables.
  const Index workers = std::min<Index>(threads.count(), data.p);
  const auto results = Block<Result>::take(data.p);
  const auto columns = Block<T>::take(workers, data.n);
  if (!results || !columns) return SsStatusNoMemory;

  // Several workers may store a status. One failure does not stop the others, and the last one
  // stored is reported.
  std::atomic<std::int32_t> failure = SsStatusOk;
  threads.run(data.p, workers, [&](Index j, Index worker) {
    if (!isIncluded(task, j)) return;
    T* const work = &columns[worker * data.n];
    if (ofMedian) results[j].median = medianDeviation(data, j, work);
    if (!ofMean) return;
    const auto status = meanDeviation(task, data, j, meansGiven, work, results[j].mean, threads);
    if (status) failure = status;
  });
  if (failure) return failure;

  // Outputs are indexed by the variable itself, so those of excluded variables keep what they
  // held.
  for (Index j = 0; j < data.p; ++j) {
    if (!isIncluded(task, j)) continue;
    if (ofMedian) static_cast<T*>(task.medianAbsDeviation)[j] = results[j].median;
    if (ofMean) static_cast<T*>(task.meanAbsDeviation)[j] = results[j].mean;
  }
  return SsStatusOk;
}

template <class T>
std::int32_t deviations(SSTask& task, std::uint64_t estimates, std::uint32_t method,
                        Threads threads) {
  Index p, n;
  // Missing observations are reported last.
  const auto sizes = readSizes(task, p, n);
  // A null observation pointer is let through for now, so that the faults checked below take
  // precedence.
  if (sizes && sizes != SsStatusNullObservations) return sizes;
  bool rows;
  if (const auto status = readStorageCode(task, task.observationStoragePtr, rows)) return status;

  const bool ofMedian = estimates & SsEstimateMedianAbsDeviation;
  const bool ofMean = estimates & SsEstimateMeanAbsDeviation;
  if (!ofMedian && !ofMean) return SsStatusOk;
  if (ofMedian && !task.medianAbsDeviation) return SsStatusNullMedianAbsDeviation;
  if (ofMean && !task.meanAbsDeviation) return SsStatusNullMeanAbsDeviation;
  // Given means count only if the mean deviation is wanted. Where both methods are set, they take
  // the place of computed ones.
  const bool plain = method & SsMethodPlain, meansGiven = ofMean && (method & SsMethodRunningAlt);
  if (!plain && !meansGiven) return SsStatusBadMethod;
  if (meansGiven && !task.mean) return SsStatusNullMean;

  Variables<T> data;
  if (const auto status = readVariables(task, rows, data)) return status;
  const auto status = computeDeviations(task, data, ofMedian && plain, ofMean, meansGiven, threads);
  // A median needs the plain method. Without it the mean deviations are still computed and written
  // before the method is reported as bad.
  return !status && ofMedian && !plain ? SsStatusBadMethod : status;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(MAD, deviations);
