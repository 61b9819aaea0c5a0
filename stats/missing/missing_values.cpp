// Multiple imputation (Rubin, 1987): the checks of a call, and the chain of data augmentation that
// starts from the EM estimate (Schafer, 1997).

#include <algorithm>
#include <type_traits>

#include "stats/method.h"
#include "stats/missing/missing.h"

namespace rud::missing {
namespace {

constexpr std::int32_t kParamCount = 5;
constexpr std::int32_t kDefaultEmIterations = 50, kDefaultChainIterations = 30;
constexpr double kDefaultAccuracy = 0.001;

// Single precision can't do without simulations, and takes an estimate count of 0 for "none".
template <class T>
constexpr bool kEstimatesAreExtra = std::is_same_v<T, float>;

// What a task asks for. Arrays that are not to be used are null.
template <class T>
struct Request {
  Data<T> data;
  std::int32_t emIterations, chainIterations, imputations, holes;
  double accuracy;
  const T *start, *priors;
  T *simulations, *estimates;
};

// Of an estimate record: p means and the upper triangle.
std::int64_t recordLength(std::int64_t p) { return p * (p + 3) / 2; }

std::int32_t wordOr0(const SSTask& task, const void* address) {
  return address ? wordAt(task, address) : 0;
}

// All that can be judged without the data and the parameters.
std::int32_t checkFields(const SSTask& task, std::uint32_t method, bool& rows) {
  if (readStorageCode(task, task.observationStoragePtr, rows)) return SsStatusBadStorage;
  if (!task.missingParams) return SsStatusNullMissingParams;
  if (!task.missingParamCountPtr) return SsStatusNullMissingParamCount;
  if (wordAt(task, task.missingParamCountPtr) != kParamCount) return SsStatusBadMissingParamCount;
  if (task.simulations && !task.simulationCountPtr) return SsStatusNullSimulationCount;
  if (!task.simulations && task.simulationCountPtr) return SsStatusNullSimulations;
  if (!(task.estimates && task.estimateCountPtr) && wordOr0(task, task.simulationCountPtr) == 0) {
    return SsStatusNoMissingOutput;
  }
  return method & SsMethodImpute ? SsStatusOk : SsStatusBadMethod;
}

template <class T>
std::int32_t readRequest(const SSTask& task, std::uint32_t method, Request<T>& request) {
  Index p, n = 0;
  if (const auto status = readDimension(task, p)) return status;
  bool rows;
  if (const auto status = checkFields(task, method, rows)) return status;
  // A count below 1 is no error of its own: such data have no holes.
  if (!task.observationCountPtr || integerAt(task, task.observationCountPtr) > 0) {
    if (const auto status = readSizes(task, p, n)) return status;
  }
  T* const x = static_cast<T*>(const_cast<void*>(task.observations));
  request.data = {x, p, n, stepsOf(rows, p, n)};

  const T* const params = static_cast<const T*>(task.missingParams);
  const auto positiveOr = [](std::int32_t count, std::int32_t usual) {
    return count < 1 ? usual : count;
  };
  request.emIterations = positiveOr(truncToInt32(params[0]), kDefaultEmIterations);
  request.chainIterations = positiveOr(truncToInt32(params[1]), kDefaultChainIterations);
  request.accuracy = params[2] <= 0 ? static_cast<T>(kDefaultAccuracy) : params[2];
  request.imputations = truncToInt32(params[3]);
  request.holes = truncToInt32(params[4]);
  const Index holes =
      std::count_if(x, x + std::int64_t{p} * n, [](const T& value) { return isMissing(value); });
  if (holes != request.holes) return SsStatusMissingCountMismatch;
  if (request.imputations < 1 || holes < 1) return SsStatusBadImputeCount;

  request.simulations = static_cast<T*>(task.simulations);
  const bool simulating = request.simulations || kEstimatesAreExtra<T>;
  if (simulating &&
      wordOr0(task, task.simulationCountPtr) != std::int64_t{request.imputations} * holes) {
    return SsStatusBadSimulationCount;
  }
  const std::int64_t length = recordLength(p);
  const std::int32_t estimateCount = wordOr0(task, task.estimateCountPtr);
  const bool counted =
      kEstimatesAreExtra<T> ? estimateCount != 0 : task.estimateCountPtr != nullptr;
  request.estimates = counted ? static_cast<T*>(task.estimates) : nullptr;
  // In double the product can't wrap, and it is exact wherever it could equal the count.
  if (request.estimates && estimateCount != static_cast<double>(length) * request.imputations *
                                                request.chainIterations) {
    return SsStatusBadEstimateCount;
  }

  const void* const startCount = task.initialEstimateCountPtr;
  const bool started = startCount && integerAt(task, startCount) == length;
  request.start = started ? static_cast<const T*>(task.initialEstimates) : nullptr;
  const bool informed = wordOr0(task, task.priorCountPtr) >= length + 2;
  request.priors = informed ? static_cast<const T*>(task.priors) : nullptr;
  return SsStatusOk;
}

// From p means and an upper triangle, row by row. Without them: means 0, and the given diagonal.
template <class T>
void unpack(const T* means, const T* triangle, double diagonal, const double* centre, Bordered& a) {
  a[0][0] = -1;
  for (Index i = 1; i < a.order(); ++i) {
    a.setBoth(0, i, (means ? means[i - 1] : 0) - centre[i - 1]);
    for (Index j = i; j < a.order(); ++j) {
      a.setBoth(i, j, triangle ? *triangle++ : i == j ? diagonal : 0);
    }
  }
}

// Returns the end of the record.
template <class T>
T* writeRecord(const Bordered& model, const double* centre, T* record) {
  for (Index j = 1; j < model.order(); ++j) *record++ = static_cast<T>(model[0][j] + centre[j - 1]);
  for (Index i = 1; i < model.order(); ++i) {
    for (Index j = i; j < model.order(); ++j) *record++ = static_cast<T>(model[i][j]);
  }
  return record;
}

template <class T>
void readPrior(const T* priors, Index p, const double* centre, Prior& prior) {
  unpack(priors, priors ? priors + p + 2 : nullptr, 0, centre, prior.parameters);
  prior.weight = priors && priors[p] > 0 ? priors[p] : 0;
  prior.degrees = std::max<std::int32_t>(p, priors ? truncToInt32(priors[p + 1]) : 0);
}

template <class T>
std::int32_t imputeAll(const SSTask& task, std::uint64_t, std::uint32_t method, Threads) {
  Request<T> request;
  if (const auto status = readRequest(task, method, request)) return status;
  const Index p = request.data.p;

  Normals<T> normals;
  if (const auto status = normals.open(); status < 0) return status;
  Sample<T> sample;
  Bordered model;
  Prior prior;
  Posterior posterior;
  if (!model.take(p) || !prior.parameters.take(p) || !posterior.take(p) ||
      !sample.prepare(request.data, request.holes)) {
    return SsStatusNoMemory;
  }
  const double* const centre = sample.centre();
  readPrior(request.priors, p, centre, prior);
  unpack(request.start, request.start ? request.start + p : nullptr, 1, centre, model);

  sample.maximiseLikelihood(model, request.emIterations, request.accuracy);
  // The default start may lie too far from the data for these iterations and this accuracy.
  if (!request.start && sample.spreadsTooWidely(model)) {
    if (!sample.fitComplete(model)) sample.fitObserved(model);
    sample.maximiseLikelihood(model, request.emIterations, request.accuracy);
  }
  T *simulation = request.simulations, *record = request.estimates;
  if (record) writeRecord(model, centre, record);  // stays if the first iteration fails

  for (std::int32_t k = 0; k < request.imputations; ++k) {
    for (std::int32_t t = 0; t < request.chainIterations; ++t) {
      if (const auto status = sample.impute(model, normals, simulation)) return status;
      // Always from the caller's prior: a posterior in its place would count the data again.
      const auto status = posterior.draw(prior, sample.completed(), request.data.n, normals, model);
      if (status) return status;
      if (record) record = writeRecord(model, centre, record);
    }
    if (simulation) simulation += request.holes;
  }
  return SsStatusOk;
}

}  // namespace
}  // namespace rud::missing

RUD_SS_METHOD(MissingValues, missing::imputeAll);
