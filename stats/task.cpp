// The life of a task record and the addresses in it.

#include <cstring>
#include <iterator>

#include "core/memory.h"
#include "stats/task_access.h"

namespace rud {
namespace {

// The record is part of the interface of the 32-bit build.
static_assert(sizeof(void*) != 4 ||
              (sizeof(SSTask) == 376 && offsetof(SSTask, basicBuffer) == 372));

// Decides which entry point may set a field: the integer ones go through __nepiSSEditTask, the
// real ones through the d and s variants of SSEditTask. Both precisions count as real, since a
// field holds only an address and one table serves float and double alike.
enum class Kind : std::uint8_t { integer, real };

// What edit needs to know of one field of the record: who may set it, where it lies in bytes from
// the start of SSTask, and which status answers a null address. Several fields may share a status,
// as the storage fields do with SsStatusNullStorage, so a status does not always name one field.
struct Field {
  Kind kind;
  std::uint16_t offset;
  std::int16_t nullStatus;
};
// The offset comes from offsetof, so the table follows the layout of the record in 32-bit and
// 64-bit builds alike, and a misspelt field name does not compile. The braces forbid narrowing: a
// constant that did not fit the 16-bit members would stop the build instead of being cut short.
#define RUD_SS_FIELD(kind, name, status) \
  { Kind::kind, offsetof(SSTask, name), status }

// In the order of the SsEdit numbers, from 1.
constexpr Field kFields[] = {
    RUD_SS_FIELD(integer, dimensionPtr, SsStatusBadDimension),
    RUD_SS_FIELD(integer, observationCountPtr, SsStatusBadObservationCount),
    RUD_SS_FIELD(real, observations, SsStatusNullObservations),
    RUD_SS_FIELD(integer, observationStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(integer, indices, SsStatusBadIndices),
    RUD_SS_FIELD(real, weights, SsStatusNullWeights),
    RUD_SS_FIELD(real, mean, SsStatusNullMean),
    RUD_SS_FIELD(real, rawMoment2, SsStatusNullRawMoment2),
    RUD_SS_FIELD(real, rawMoment3, SsStatusNullRawMoment3),
    RUD_SS_FIELD(real, rawMoment4, SsStatusNullRawMoment4),
    RUD_SS_FIELD(real, centralMoment2, SsStatusNullCentralMoment2),
    RUD_SS_FIELD(real, centralMoment3, SsStatusNullCentralMoment3),
    RUD_SS_FIELD(real, centralMoment4, SsStatusNullCentralMoment4),
    RUD_SS_FIELD(real, kurtosis, SsStatusNullKurtosis),
    RUD_SS_FIELD(real, skewness, SsStatusNullSkewness),
    RUD_SS_FIELD(real, minimum, SsStatusNullMinimum),
    RUD_SS_FIELD(real, maximum, SsStatusNullMaximum),
    RUD_SS_FIELD(real, variation, SsStatusNullVariation),
    RUD_SS_FIELD(real, covariance, SsStatusNullCovariance),
    RUD_SS_FIELD(integer, covarianceStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(real, correlation, SsStatusNullCorrelation),
    RUD_SS_FIELD(integer, correlationStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(real, accumWeights, SsStatusNullAccumWeights),
    RUD_SS_FIELD(integer, quantileOrderCountPtr, SsStatusBadQuantileOrderCount),
    RUD_SS_FIELD(real, quantileOrders, SsStatusNullQuantileOrders),
    RUD_SS_FIELD(real, quantiles, SsStatusNullQuantiles),
    RUD_SS_FIELD(real, orderStatistics, SsStatusNullOrderStatistics),
    RUD_SS_FIELD(integer, groupIndices, SsStatusBadGroupIndices),
    RUD_SS_FIELD(integer, pooledCovStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(real, pooledMean, SsStatusNullPooledMean),
    RUD_SS_FIELD(real, pooledCovariance, SsStatusNullPooledCovariance),
    RUD_SS_FIELD(integer, groupSelector, SsStatusBadGroupIndices),
    RUD_SS_FIELD(real, groupMeans, SsStatusNullGroupMeans),
    RUD_SS_FIELD(integer, groupCovStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(real, groupCovariances, SsStatusNullGroupCovariances),
    RUD_SS_FIELD(integer, robustCovStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(integer, robustParamCountPtr, SsStatusNullRobustParamCount),
    RUD_SS_FIELD(real, robustParams, SsStatusNullRobustParams),
    RUD_SS_FIELD(real, robustMean, SsStatusNullRobustMean),
    RUD_SS_FIELD(real, robustCovariance, SsStatusNullRobustCovariance),
    RUD_SS_FIELD(integer, outlierParamCountPtr, SsStatusNullOutlierParamCount),
    RUD_SS_FIELD(real, outlierParams, SsStatusNullOutlierParams),
    RUD_SS_FIELD(real, outlierWeights, SsStatusNullOutlierWeights),
    RUD_SS_FIELD(integer, orderStatStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(integer, partialIndices, SsStatusNullPartialIndices),
    RUD_SS_FIELD(real, partialCovariance, SsStatusNullPartialCovariance),
    RUD_SS_FIELD(integer, partialCovStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(real, partialCorrelation, SsStatusNullPartialCorrelation),
    RUD_SS_FIELD(integer, partialCorStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(integer, missingParamCountPtr, SsStatusNullMissingParamCount),
    RUD_SS_FIELD(real, missingParams, SsStatusNullMissingParams),
    RUD_SS_FIELD(integer, initialEstimateCountPtr, SsStatusNullInitialEstimateCount),
    RUD_SS_FIELD(real, initialEstimates, SsStatusNullInitialEstimates),
    RUD_SS_FIELD(integer, simulationCountPtr, SsStatusNullSimulationCount),
    RUD_SS_FIELD(real, simulations, SsStatusNullSimulations),
    RUD_SS_FIELD(integer, estimateCountPtr, SsStatusNullEstimateCount),
    RUD_SS_FIELD(real, estimates, SsStatusNullEstimates),
    RUD_SS_FIELD(integer, priorCountPtr, SsStatusNullPriorCount),
    RUD_SS_FIELD(real, priors, SsStatusNullPriors),
    RUD_SS_FIELD(real, parametrizedCor, SsStatusNullParametrizedCor),
    RUD_SS_FIELD(integer, parametrizedCorStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(integer, streamParamCountPtr, SsStatusBadStreamParamCount),
    RUD_SS_FIELD(real, streamParams, SsStatusNullStreamParams),
    RUD_SS_FIELD(integer, streamOrderCountPtr, SsStatusBadStreamOrderCount),
    RUD_SS_FIELD(real, streamOrders, SsStatusNullStreamOrders),
    RUD_SS_FIELD(real, streamQuantiles, SsStatusNullStreamQuantiles),
    RUD_SS_FIELD(real, sum, SsStatusNullSum),
    RUD_SS_FIELD(real, rawSum2, SsStatusNullRawSum2),
    RUD_SS_FIELD(real, rawSum3, SsStatusNullRawSum3),
    RUD_SS_FIELD(real, rawSum4, SsStatusNullRawSum4),
    RUD_SS_FIELD(real, centralSum2, SsStatusNullCentralSum2),
    RUD_SS_FIELD(real, centralSum3, SsStatusNullCentralSum3),
    RUD_SS_FIELD(real, centralSum4, SsStatusNullCentralSum4),
    RUD_SS_FIELD(real, crossProduct, SsStatusNullCrossProduct),
    RUD_SS_FIELD(integer, crossProductStoragePtr, SsStatusNullStorage),
    RUD_SS_FIELD(real, medianAbsDeviation, SsStatusNullMedianAbsDeviation),
    RUD_SS_FIELD(real, meanAbsDeviation, SsStatusNullMeanAbsDeviation),
    RUD_SS_FIELD(real, sortedObservations, SsStatusNullSortedObservations),
    RUD_SS_FIELD(integer, sortedStoragePtr, SsStatusNullStorage),
};
// The last SsEdit number must equal the length of the table. The range check in edit rests on
// this: an id up to SsEditSortedStoragePtr then has an entry at id - 1. A forgotten or surplus row
// is caught here, but two rows in the wrong order are not, and would send addresses to each
// other's fields.
static_assert(std::size(kFields) == SsEditSortedStoragePtr);

// Copies the address itself, not what it points to, so the caller's array or integer has to live
// for as long as the task uses it. The fields have different pointer types; copying the bytes with
// memcpy avoids writing them through a pointer of the wrong type. Nothing is checked here: the
// task must not be null, and edit and editAll see to that first.
void store(SSTask* task, const Field& field, const void* address) {
  std::memcpy(reinterpret_cast<char*>(task) + field.offset, &address, sizeof address);
}

// Sets one field by its number, for the three SSEditTask entry points. The checks run from the
// task to the id to the address, and the first that fails gives the status. On each failure the
// record stays as it was.
std::int32_t edit(SSTask* task, Kind kind, std::int64_t id, const void* address) {
  if (!task) return SsStatusNullTask;
  // The order of the tests matters: the table is read only once the id is known to lie in it. The
  // id is compared in its full 64 bits, so a huge value can't wrap round into the valid range. An
  // id of the other kind is refused like an unknown one: the seventh row, mean, is real, so id 7
  // sent through __nepiSSEditTask gives SsStatusBadParamId.
  if (id < 1 || id > SsEditSortedStoragePtr || kFields[id - 1].kind != kind) {
    return SsStatusBadParamId;
  }
  // A null address is an error here, unlike in editAll, and the field keeps its former address. So
  // this call can replace an address but not clear it. For id 1 the answer is
  // SsStatusBadDimension, from the first row.
  if (!address) return kFields[id - 1].nullStatus;
  // The numbers start from 1 and the table from 0, hence the shift by one.
  store(task, kFields[id - 1], address);
  return SsStatusOk;
}

// Stores each address that is not null in the field of its number.
template <int... kIds>
std::int32_t editAll(SSTask* task, decltype(kIds, static_cast<const void*>(nullptr))... addresses) {
  // Has to come before the stores, which would otherwise write relative to a null record. The
  // parameter pack gives one address per number in kIds, so a call with too few or too many does
  // not compile. Neither the numbers nor their kinds are checked when it runs: they are constants
  // chosen by the entry points below.
  if (!task) return SsStatusNullTask;
  ((addresses ? store(task, kFields[kIds - 1], addresses) : void()), ...);
  // Skipped null addresses are not reported, so a call with nothing but nulls succeeds too and
  // changes nothing.
  return SsStatusOk;
}

// Fills a record on the stack, checks it, and only then takes memory for the lasting one. A
// refused argument thus leaves nothing to free, and leaves *result untouched. When memory is
// short, *result becomes null instead.
std::int32_t create(SSTask** result, bool isDouble, const void* dimension,
                    const void* observationCount, const void* observationStorage,
                    const void* observations, const void* weights, const void* indices,
                    std::uint32_t intWidthFlag) {
  // Checked first, since the address of the new record would have nowhere to go.
  if (!result) return SsStatusNullTask;
  // The empty braces start the fields that are not set below from null or zero. __nepSSDeleteTask
  // depends on that: it reads basicBuffer and cleanupCount even if the task has never been used
  // for a computation.
  SSTask task{};
  // Set before the first call of integerAt, which is given this record together with the bare
  // address of an integer. The address alone does not tell how wide that integer is.
  task.intWidthFlag = intWidthFlag;
  task.tagByte = 2;
  // True from the d entry point and false from the s one. The addresses are kept without their
  // type, so this is where the record notes which of the two made it.
  task.precision = isDouble;
  // From here on the addresses are stored as they came, null or not. The checks below look at the
  // values behind some of them, but the record keeps no copy of those values.
  task.dimensionPtr = dimension;
  task.observationCountPtr = observationCount;
  task.indices = indices;
  task.observations = observations;
  task.weights = weights;
  task.observationStoragePtr = observationStorage;

  // The dimension is needed even for a task without observations. The null test comes first so
  // that integerAt is not asked to read from nowhere. A dimension of 0 or less is refused with the
  // same status as a missing one.
  if (!dimension || integerAt(task, dimension) < 1) return SsStatusBadDimension;
  // A task may be made before its observations are known. Then the storage and the count are not
  // looked at, and may be null or hold anything; the edit functions can supply all three later,
  // but they check only for null, not the values.
  if (observations) {
    if (!observationStorage) return SsStatusNullStorage;
    // Wide enough for an integer of either width, so the comparison sees the caller's value uncut.
    const std::int64_t storage = integerAt(task, observationStorage);
    if (storage != SsStorageRows && storage != SsStorageColumns) return SsStatusBadStorage;
    // Comes after the storage, so when both are wrong the caller hears of the storage first. As
    // with the dimension, null and values below 1 share one status.
    if (!observationCount || integerAt(task, observationCount) < 1) {
      return SsStatusBadObservationCount;
    }
  }
  // The last step that can fail. All checks are behind it, so no later return has to give the
  // memory back.
  auto record = Block<SSTask>::take(1);
  // Copies the whole record, including the fields that were zeroed and not set since.
  if (record) *record.get() = task;
  *result = record.release();
  // After release the caller owns the record and ends it with __nepSSDeleteTask. A failed
  // allocation shows as a null *result, which is why the status is read from there.
  return *result ? SsStatusOk : SsStatusNoMemory;
}

}  // namespace
}  // namespace rud

using namespace rud;

// The entry points for one precision: t is pasted into the names, so d gives __nepdSSNewTask, and
// T is the type of the real arrays. Integers are passed as const void* because their width is
// settled only by the task. In each editAll call the numbers and the addresses must stand in the
// same order: all addresses become const void* there, so the compiler would not notice two that
// were swapped.
#define RUD_SS_TASK(t, T, isDouble)                                                                \
  std::int32_t __nep##t##SSNewTask(SSTask** task, const void* dimension,                           \
                                   const void* observationCount, const void* observationStorage,   \
                                   const T* observations, const T* weights, const void* indices,   \
                                   std::uint32_t intWidthFlag) {                                   \
    return create(task, isDouble, dimension, observationCount, observationStorage, observations,   \
                  weights, indices, intWidthFlag);                                                 \
  }                                                                                                \
  std::int32_t __nep##t##SSEditTask(SSTask* task, std::int64_t id, const void* address) {          \
    return edit(task, Kind::real, id, address);                                                    \
  }                                                                                                \
  std::int32_t __nep##t##SSEditMoments(SSTask* task, T* mean, T* rawMoment2, T* rawMoment3,        \
                                       T* rawMoment4, T* centralMoment2, T* centralMoment3,        \
                                       T* centralMoment4) {                                        \
    return editAll<SsEditMean, SsEditRawMoment2, SsEditRawMoment3, SsEditRawMoment4,               \
                   SsEditCentralMoment2, SsEditCentralMoment3, SsEditCentralMoment4>(              \
        task, mean, rawMoment2, rawMoment3, rawMoment4, centralMoment2, centralMoment3,            \
        centralMoment4);                                                                           \
  }                                                                                                \
  std::int32_t __nep##t##SSEditSums(SSTask* task, T* sum, T* rawSum2, T* rawSum3, T* rawSum4,      \
                                    T* centralSum2, T* centralSum3, T* centralSum4) {              \
    return editAll<SsEditSum, SsEditRawSum2, SsEditRawSum3, SsEditRawSum4, SsEditCentralSum2,      \
                   SsEditCentralSum3, SsEditCentralSum4>(task, sum, rawSum2, rawSum3, rawSum4,     \
                                                         centralSum2, centralSum3, centralSum4);   \
  }                                                                                                \
  std::int32_t __nep##t##SSEditCovCor(SSTask* task, T* mean, T* covariance,                        \
                                      const void* covarianceStorage, T* correlation,               \
                                      const void* correlationStorage) {                            \
    return editAll<SsEditMean, SsEditCovariance, SsEditCovarianceStoragePtr, SsEditCorrelation,    \
                   SsEditCorrelationStoragePtr>(task, mean, covariance, covarianceStorage,         \
                                                correlation, correlationStorage);                  \
  }                                                                                                \
  std::int32_t __nep##t##SSEditCP(SSTask* task, T* mean, T* sum, T* crossProduct,                  \
                                  const void* crossProductStorage) {                               \
    return editAll<SsEditMean, SsEditSum, SsEditCrossProduct, SsEditCrossProductStoragePtr>(       \
        task, mean, sum, crossProduct, crossProductStorage);                                       \
  }                                                                                                \
  std::int32_t __nep##t##SSEditPartialCovCor(                                                      \
      SSTask* task, const void* partialIndices, T* covariance, const void* covarianceStorage,      \
      T* correlation, const void* correlationStorage, T* partialCovariance,                        \
      const void* partialCovStorage, T* partialCorrelation, const void* partialCorStorage) {       \
    return editAll<SsEditPartialIndices, SsEditCovariance, SsEditCovarianceStoragePtr,             \
                   SsEditCorrelation, SsEditCorrelationStoragePtr, SsEditPartialCovariance,        \
                   SsEditPartialCovStoragePtr, SsEditPartialCorrelation,                           \
                   SsEditPartialCorStoragePtr>(                                                    \
        task, partialIndices, covariance, covarianceStorage, correlation, correlationStorage,      \
        partialCovariance, partialCovStorage, partialCorrelation, partialCorStorage);              \
  }                                                                                                \
  std::int32_t __nep##t##SSEditQuantiles(SSTask* task, const void* orderCount, const T* orders,    \
                                         T* quantiles, T* orderStatistics,                         \
                                         const void* orderStatStorage) {                           \
    return editAll<SsEditQuantileOrderCountPtr, SsEditQuantileOrders, SsEditQuantiles,             \
                   SsEditOrderStatistics, SsEditOrderStatStoragePtr>(                              \
        task, orderCount, orders, quantiles, orderStatistics, orderStatStorage);                   \
  }                                                                                                \
  std::int32_t __nep##t##SSEditStreamQuantiles(SSTask* task, const void* orderCount,               \
                                               const T* orders, T* quantiles,                      \
                                               const void* paramCount, const T* params) {          \
    return editAll<SsEditStreamOrderCountPtr, SsEditStreamOrders, SsEditStreamQuantiles,           \
                   SsEditStreamParamCountPtr, SsEditStreamParams>(task, orderCount, orders,        \
                                                                  quantiles, paramCount, params);  \
  }                                                                                                \
  std::int32_t __nep##t##SSEditPooledCovariance(                                                   \
      SSTask* task, const void* groupIndices, T* pooledMean, T* pooledCovariance,                  \
      const void* groupSelector, T* groupMeans, T* groupCovariances) {                             \
    return editAll<SsEditGroupIndices, SsEditPooledMean, SsEditPooledCovariance,                   \
                   SsEditGroupSelector, SsEditGroupMeans, SsEditGroupCovariances>(                 \
        task, groupIndices, pooledMean, pooledCovariance, groupSelector, groupMeans,               \
        groupCovariances);                                                                         \
  }                                                                                                \
  std::int32_t __nep##t##SSEditRCov(SSTask* task, const void* covarianceStorage,                   \
                                    const void* paramCount, const T* params, T* mean,              \
                                    T* covariance) {                                               \
    return editAll<SsEditRobustCovStoragePtr, SsEditRobustParamCountPtr, SsEditRobustParams,       \
                   SsEditRobustMean, SsEditRobustCovariance>(task, covarianceStorage, paramCount,  \
                                                             params, mean, covariance);            \
  }                                                                                                \
  std::int32_t __nep##t##SSEditOutDetect(SSTask* task, const void* paramCount, const T* params,    \
                                         T* weights) {                                             \
    return editAll<SsEditOutlierParamCountPtr, SsEditOutlierParams, SsEditOutlierWeights>(         \
        task, paramCount, params, weights);                                                        \
  }                                                                                                \
  std::int32_t __nep##t##SSEditMissingVals(                                                        \
      SSTask* task, const void* paramCount, const T* params, const void* initialEstimateCount,     \
      const T* initialEstimates, const void* priorCount, const T* priors,                          \
      const void* simulationCount, T* simulations, const void* estimateCount, T* estimates) {      \
    return editAll<SsEditMissingParamCountPtr, SsEditMissingParams, SsEditInitialEstimateCountPtr, \
                   SsEditInitialEstimates, SsEditPriorCountPtr, SsEditPriors,                      \
                   SsEditSimulationCountPtr, SsEditSimulations, SsEditEstimateCountPtr,            \
                   SsEditEstimates>(task, paramCount, params, initialEstimateCount,                \
                                    initialEstimates, priorCount, priors, simulationCount,         \
                                    simulations, estimateCount, estimates);                        \
  }                                                                                                \
  std::int32_t __nep##t##SSEditMtxParametrz(SSTask* task, T* correlation,                          \
                                            const void* correlationStorage, T* parametrizedCor,    \
                                            const void* parametrizedCorStorage) {                  \
    return editAll<SsEditCorrelation, SsEditCorrelationStoragePtr, SsEditParametrizedCor,          \
                   SsEditParametrizedCorStoragePtr>(task, correlation, correlationStorage,         \
                                                    parametrizedCor, parametrizedCorStorage);      \
  }
// The third argument goes only to create, where it sets the precision. The edit functions of the
// two precisions do the same work and differ only in the pointer types they accept.
RUD_SS_TASK(d, double, true)
RUD_SS_TASK(s, float, false)

std::int32_t __nepiSSEditTask(SSTask* task, std::int64_t id, const void* address) {
  // Stands outside the macro because integer fields do not depend on the precision: one function
  // serves tasks of both. The address of a real field is refused here with SsStatusBadParamId.
  return edit(task, Kind::integer, id, address);
}

// Takes the address of the caller's pointer so that it can set it to null at the end. Other copies
// of that pointer are left dangling. The arrays whose addresses were stored belong to the caller
// and are not freed.
std::int32_t __nepSSDeleteTask(SSTask** handle) {
  // Also answers a second call with the same handle: the first one has left null in it, so nothing
  // is freed twice.
  if (!handle || !*handle) return SsStatusNullTask;
  SSTask* task = *handle;
  // This buffer belongs to the task itself, unlike the addresses set by the edit functions, and so
  // has to go with it.
  rud_serv_deallocate(task->basicBuffer);
  // The cleanups below are given the task, so it must not show them an address that has just been
  // freed.
  task->basicBuffer = nullptr;
  // Runs the cleanups from index 0 upwards, while the record still exists, since each gets it as
  // its argument. A task fresh from create has a count of 0, and the loop does nothing.
  for (int i = 0; i < task->cleanupCount; ++i) task->cleanups[i](task);
  // Must follow the loop, which reads both the count and the function addresses out of this
  // record.
  rud_serv_deallocate(task);
  *handle = nullptr;
  // What the cleanups did is not reported: once the handle holds a task, the call ends with this
  // status.
  return SsStatusOk;
}
