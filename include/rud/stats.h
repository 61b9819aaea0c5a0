/* Summary statistics of p variables that were observed n times.
 *
 *   double x[3000], mean[3], covariance[9];
 *   int32_t p = 3, n = 1000, storage = SsStorageColumns, full = SsMatrixStorage0;
 *   SSTask* task;
 *   __nepdSSNewTask(&task, &p, &n, &storage, x, NULL, NULL, 0);
 *   __nepdSSEditCovCor(task, mean, covariance, &full, NULL, NULL);
 *   _nepdSSBasic(task, SsEstimateCovariance, 0, SsMethodRunning, 0, NULL);
 *   __nepSSDeleteTask(&task);
 *
 * A task describes a computation. It stores only the addresses that you give it. Your arrays and
 * counts are read when a computation runs, so you may change them between computations, and you
 * keep ownership of them. For data that come in chunks it also keeps some state of its own. Only
 * one thread at a time may use a task.
 *
 * Names with d are for double, with s for float. Functions return 0, or a negative SsStatus code. A
 * call that fails changes nothing, unless its comment says otherwise. The comments often omit the
 * prefixes SsStatus and SsMethod. */
#ifndef RUD_STATS_H
#define RUD_STATS_H

#include <rud/api.h>
#include <rud/threads.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
  SsStatusOk = 0,
  SsStatusBadParamId = -3,
  SsStatusNoMemory = -4000,
  SsStatusBadDimension = -4001,
  SsStatusBadObservationCount = -4002,
  SsStatusBadStorage = -4003,
  SsStatusBadIndices = -4004,
  SsStatusNullWeights = -4005,
  SsStatusNullMean = -4006,
  SsStatusNullRawMoment2 = -4007,
  SsStatusNullRawMoment3 = -4008,
  SsStatusNullRawMoment4 = -4009,
  SsStatusNullCentralMoment2 = -4010,
  SsStatusNullCentralMoment3 = -4011,
  SsStatusNullCentralMoment4 = -4012,
  SsStatusNullKurtosis = -4013,
  SsStatusNullSkewness = -4014,
  SsStatusNullMinimum = -4015,
  SsStatusNullMaximum = -4016,
  SsStatusNullVariation = -4017,
  SsStatusNullCovariance = -4018,
  SsStatusNullCorrelation = -4019,
  SsStatusNullAccumWeights = -4020,
  SsStatusNullQuantileOrders = -4021,
  SsStatusBadQuantileOrderCount = -4022,
  SsStatusNullQuantiles = -4023,
  SsStatusNullOrderStatistics = -4024,
  SsStatusNonPositiveWeightSum = -4026,
  SsStatusNullRobustCovariance = -4027,
  SsStatusNullRobustMean = -4028,
  SsStatusBadMethod = -4029,
  SsStatusNullGroupIndices = -4030,
  SsStatusNullTask = -4031,
  SsStatusNullObservations = -4032,
  SsStatusCovNotPositiveDefinite = -4033,
  SsStatusNullPooledCovariance = -4034,
  SsStatusNullPooledMean = -4035,
  SsStatusNullGroupCovariances = -4036,
  SsStatusNullGroupMeans = -4037,
  SsStatusBadGroupIndices = -4038,
  SsStatusNullOutlierParams = -4039,
  SsStatusNullOutlierParamCount = -4040,
  SsStatusNullOutlierWeights = -4041,
  SsStatusNullRobustParams = -4042,
  SsStatusNullRobustParamCount = -4043,
  SsStatusNullStorage = -4044,
  SsStatusNullPartialIndices = -4045,
  SsStatusNullPartialCovariance = -4046,
  SsStatusNullPartialCorrelation = -4047,
  SsStatusNullMissingParams = -4048,
  SsStatusNullMissingParamCount = -4049,
  SsStatusBadMissingParamCount = -4050,
  SsStatusBadImputeCount = -4051,
  SsStatusNullInitialEstimateCount = -4052,
  SsStatusNullInitialEstimates = -4053,
  SsStatusNullSimulations = -4054,
  SsStatusNullSimulationCount = -4055,
  SsStatusNullEstimateCount = -4056,
  SsStatusNullEstimates = -4057,
  SsStatusBadSimulationCount = -4058,
  SsStatusBadEstimateCount = -4059,
  SsStatusNoMissingOutput = -4060,
  SsStatusNullPriorCount = -4061,
  SsStatusNullPriors = -4062,
  SsStatusMissingCountMismatch = -4063,
  SsStatusNullStreamParamCount = -4064,
  SsStatusNullStreamParams = -4065,
  SsStatusBadStreamParamCount = -4066,
  SsStatusBadStreamAccuracy = -4067,
  SsStatusNullStreamOrders = -4068,
  SsStatusBadStreamOrderCount = -4069,
  SsStatusNullStreamQuantiles = -4070,
  SsStatusNullParametrizedCor = -4071,
  SsStatusCorNoPositiveEigen = -4072,
  SsStatusBadPartialIndices = -4073,
  SsStatusNullSum = -4074,
  SsStatusNullRawSum2 = -4075,
  SsStatusNullRawSum3 = -4076,
  SsStatusNullRawSum4 = -4077,
  SsStatusNullCentralSum2 = -4078,
  SsStatusNullCentralSum3 = -4079,
  SsStatusNullCentralSum4 = -4080,
  SsStatusNullCrossProduct = -4081,
  SsStatusNullMedianAbsDeviation = -4082,
  SsStatusNullMeanAbsDeviation = -4083,
  SsStatusNullSortedObservations = -4084,
  SsStatusSortInPlaceIndices = -4085,
  SsStatusEigenFailure = -5000,
  SsStatusPartialPotrfFailure = -5010,
  SsStatusPartialPotriFailure = -5011, /* never returned */
  SsStatusImputeFactorFailureA = -5021,
  SsStatusImputeDrawFailure = -5022,
  SsStatusPosteriorFailureA = -5023,
  SsStatusPosteriorFailureB = -5024,
  SsStatusPosteriorFailureC = -5025,
  SsStatusCorEigenFailure = -5030,
  SsStatusRankEigenFailure = -5040,
  SsStatusInvCovPotrfFailure = -5041,
  SsStatusInvCovPotriFailure = -5042
};

/* The layout of the data: where variable j of observation i is stored. */
enum {
  SsStorageRows = 0x10000,   /* x[j * n + i]: variable after variable (n x p, column-major) */
  SsStorageColumns = 0x20000 /* x[i * p + j]: observation after observation (n x p, row-major) */
};

/* The layout of a symmetric matrix: full, or one triangle packed row by row. */
enum {
  SsMatrixStorage0 = 0, /* full: element (i, j) is at i * p + j */
  SsMatrixStorage1 = 1, /* the lower triangle: (0,0) (1,0) (1,1) (2,0) ... */
  SsMatrixStorage2 = 2  /* the upper triangle: (0,0) (0,1) ... (1,1) (1,2) ... */
};

/* ---- The task -------------------------------------------------------------------------------- */

typedef struct SSTask SSTask;

/* The addresses that NewTask and the editors (the Edit functions) store. Integers have 32 or 64
 * bits, according to intWidthFlag; real numbers are float or double, according to precision. */
struct SSTask {
  uint32_t intWidthFlag; /* 0: the caller's integers have 32 bits, else 64 */
  uint8_t tagByte;       /* 2 */
  uint8_t reserved[3];
  uint32_t precision;              /* 1: double, 0: float */
  const void* dimensionPtr;        /* p, the number of variables */
  const void* observationCountPtr; /* n, the number of observations */
  const void* indices;      /* p integers, 0 for a variable to leave out; null: all are used */
  const void* observations; /* p * n numbers */
  const void* weights;      /* n numbers; null: every weight is 1 */
  void* accumWeights;       /* 2 numbers, see _nepdSSBasic */
  const void* observationStoragePtr; /* SsStorage... */
  void* parametrizedCor;
  const void* parametrizedCorStoragePtr;

  /* Basic estimates: p numbers each */
  void* mean;
  void* rawMoment2;
  void* rawMoment3;
  void* rawMoment4;
  void* centralMoment2;
  void* centralMoment3;
  void* centralMoment4;
  void* sum;
  void* rawSum2;
  void* rawSum3;
  void* rawSum4;
  void* centralSum2;
  void* centralSum3;
  void* centralSum4;
  void* kurtosis;
  void* skewness;
  void* variation;
  void* minimum;
  void* maximum;

  /* Matrices, each with the address of its SsMatrixStorage code */
  const void* covarianceStoragePtr;
  void* covariance;
  const void* correlationStoragePtr;
  void* correlation;
  const void* crossProductStoragePtr;
  void* crossProduct;

  const void* groupIndices; /* n group numbers */
  const void* groupSelector;
  void* groupMeans;
  void* groupCovariances;
  const void* groupCovStoragePtr;
  void* pooledMean;
  void* pooledCovariance;
  const void* pooledCovStoragePtr;

  const void* quantileOrderCountPtr;
  const void* quantileOrders;
  void* quantiles;
  void* orderStatistics;
  const void* orderStatStoragePtr;

  const void* streamOrderCountPtr;
  const void* streamOrders;
  void* streamQuantiles;
  void* streamState; /* internal */
  const void* streamParamCountPtr;
  const void* streamParams;

  void* meanAbsDeviation;
  void* medianAbsDeviation;

  const void* robustParamCountPtr;
  const void* robustParams;
  void* robustMean;
  void* robustCovariance;
  const void* robustCovStoragePtr;

  const void* outlierParamCountPtr;
  const void* outlierParams;
  void* outlierWeights;

  const void* partialIndices;
  void* partialCovariance;
  const void* partialCovStoragePtr;
  void* partialCorrelation;
  const void* partialCorStoragePtr;

  const void* missingParamCountPtr;
  const void* missingParams;
  const void* initialEstimateCountPtr;
  const void* initialEstimates;
  const void* priorCountPtr;
  const void* priors;
  const void* simulationCountPtr;
  void* simulations;
  const void* estimateCountPtr;
  void* estimates;

  /* For _nep?SSMahDistance; they have no editor */
  const void* mahFirstPtr;
  const void* mahEndPtr;
  const void* mahCenter;
  const void* mahInvCovariance;
  void* mahDistances;
  void* mahReserved;
  void* mahWork;
  const void* mahWorkLengthPtr;

  int32_t cleanupCount;              /* internal */
  void (*cleanups[1])(SSTask* task); /* called when the task is deleted */

  void* sortedObservations;
  const void* sortedStoragePtr;

  void* basicBuffer; /* internal */
};

/* Creates a task. Integers are passed by address: int32_t if intWidthFlag is 0, else int64_t. If
 * observations is null, observationCount and observationStorage are not checked.
 *
 * Only the low 32 bits of a 64-bit entry in indices, groupIndices, groupSelector or partialIndices
 * are read. Renumber 64-bit keys from 0 before you use them as group numbers. */
RUD_API int32_t __nepdSSNewTask(SSTask** task, const void* dimension, const void* observationCount,
                                const void* observationStorage, const double* observations,
                                const double* weights, const void* indices, uint32_t intWidthFlag);
RUD_API int32_t __nepsSSNewTask(SSTask** task, const void* dimension, const void* observationCount,
                                const void* observationStorage, const float* observations,
                                const float* weights, const void* indices, uint32_t intWidthFlag);
/* Frees the task and sets *task to null. */
RUD_API int32_t __nepSSDeleteTask(SSTask** task);

/* The fields that can be set one at a time. */
enum {
  SsEditDimensionPtr = 1,
  SsEditObservationCountPtr,
  SsEditObservations,
  SsEditObservationStoragePtr,
  SsEditIndices,
  SsEditWeights,
  SsEditMean,
  SsEditRawMoment2,
  SsEditRawMoment3,
  SsEditRawMoment4,
  SsEditCentralMoment2,
  SsEditCentralMoment3,
  SsEditCentralMoment4,
  SsEditKurtosis,
  SsEditSkewness,
  SsEditMinimum,
  SsEditMaximum,
  SsEditVariation,
  SsEditCovariance,
  SsEditCovarianceStoragePtr,
  SsEditCorrelation,
  SsEditCorrelationStoragePtr,
  SsEditAccumWeights,
  SsEditQuantileOrderCountPtr,
  SsEditQuantileOrders,
  SsEditQuantiles,
  SsEditOrderStatistics,
  SsEditGroupIndices,
  SsEditPooledCovStoragePtr,
  SsEditPooledMean,
  SsEditPooledCovariance,
  SsEditGroupSelector,
  SsEditGroupMeans,
  SsEditGroupCovStoragePtr,
  SsEditGroupCovariances,
  SsEditRobustCovStoragePtr,
  SsEditRobustParamCountPtr,
  SsEditRobustParams,
  SsEditRobustMean,
  SsEditRobustCovariance,
  SsEditOutlierParamCountPtr,
  SsEditOutlierParams,
  SsEditOutlierWeights,
  SsEditOrderStatStoragePtr,
  SsEditPartialIndices,
  SsEditPartialCovariance,
  SsEditPartialCovStoragePtr,
  SsEditPartialCorrelation,
  SsEditPartialCorStoragePtr,
  SsEditMissingParamCountPtr,
  SsEditMissingParams,
  SsEditInitialEstimateCountPtr,
  SsEditInitialEstimates,
  SsEditSimulationCountPtr,
  SsEditSimulations,
  SsEditEstimateCountPtr,
  SsEditEstimates,
  SsEditPriorCountPtr,
  SsEditPriors,
  SsEditParametrizedCor,
  SsEditParametrizedCorStoragePtr,
  SsEditStreamParamCountPtr,
  SsEditStreamParams,
  SsEditStreamOrderCountPtr,
  SsEditStreamOrders,
  SsEditStreamQuantiles,
  SsEditSum,
  SsEditRawSum2,
  SsEditRawSum3,
  SsEditRawSum4,
  SsEditCentralSum2,
  SsEditCentralSum3,
  SsEditCentralSum4,
  SsEditCrossProduct,
  SsEditCrossProductStoragePtr,
  SsEditMedianAbsDeviation,
  SsEditMeanAbsDeviation,
  SsEditSortedObservations,
  SsEditSortedStoragePtr
};

/* Sets field id to the address of an array of real numbers. The d and s forms are identical. */
RUD_API int32_t __nepdSSEditTask(SSTask* task, int64_t id, const void* address);
RUD_API int32_t __nepsSSEditTask(SSTask* task, int64_t id, const void* address);
/* The same for an integer or an array of integers. */
RUD_API int32_t __nepiSSEditTask(SSTask* task, int64_t id, const void* address);

/* Editors that set several related fields at once. A null address leaves its field unchanged. */
#define RUD_SS_EDITORS(t, T)                                                                       \
  RUD_API int32_t __nep##t##SSEditMoments(SSTask* task, T* mean, T* rawMoment2, T* rawMoment3,     \
                                          T* rawMoment4, T* centralMoment2, T* centralMoment3,     \
                                          T* centralMoment4);                                      \
  RUD_API int32_t __nep##t##SSEditSums(SSTask* task, T* sum, T* rawSum2, T* rawSum3, T* rawSum4,   \
                                       T* centralSum2, T* centralSum3, T* centralSum4);            \
  RUD_API int32_t __nep##t##SSEditCovCor(SSTask* task, T* mean, T* covariance,                     \
                                         const void* covarianceStorage, T* correlation,            \
                                         const void* correlationStorage);                          \
  RUD_API int32_t __nep##t##SSEditCP(SSTask* task, T* mean, T* sum, T* crossProduct,               \
                                     const void* crossProductStorage);                             \
  RUD_API int32_t __nep##t##SSEditPartialCovCor(                                                   \
      SSTask* task, const void* partialIndices, T* covariance, const void* covarianceStorage,      \
      T* correlation, const void* correlationStorage, T* partialCovariance,                        \
      const void* partialCovStorage, T* partialCorrelation, const void* partialCorStorage);        \
  RUD_API int32_t __nep##t##SSEditQuantiles(SSTask* task, const void* orderCount, const T* orders, \
                                            T* quantiles, T* orderStatistics,                      \
                                            const void* orderStatStorage);                         \
  RUD_API int32_t __nep##t##SSEditStreamQuantiles(SSTask* task, const void* orderCount,            \
                                                  const T* orders, T* quantiles,                   \
                                                  const void* paramCount, const T* params);        \
  RUD_API int32_t __nep##t##SSEditPooledCovariance(                                                \
      SSTask* task, const void* groupIndices, T* pooledMean, T* pooledCovariance,                  \
      const void* groupSelector, T* groupMeans, T* groupCovariances);                              \
  RUD_API int32_t __nep##t##SSEditRCov(SSTask* task, const void* covarianceStorage,                \
                                       const void* paramCount, const T* params, T* mean,           \
                                       T* covariance);                                             \
  RUD_API int32_t __nep##t##SSEditOutDetect(SSTask* task, const void* paramCount, const T* params, \
                                            T* weights);                                           \
  RUD_API int32_t __nep##t##SSEditMissingVals(                                                     \
      SSTask* task, const void* paramCount, const T* params, const void* initialEstimateCount,     \
      const T* initialEstimates, const void* priorCount, const T* priors,                          \
      const void* simulationCount, T* simulations, const void* estimateCount, T* estimates);       \
  RUD_API int32_t __nep##t##SSEditMtxParametrz(SSTask* task, T* correlation,                       \
                                               const void* correlationStorage, T* parametrizedCor, \
                                               const void* parametrizedCorStorage);
RUD_SS_EDITORS(d, double)
RUD_SS_EDITORS(s, float)

/* ---- Computations ---------------------------------------------------------------------------- */

/* To select estimates, combine these bits with |. The mask has 64 bits, but functions take it as
 * two 32-bit arguments: pass (uint32_t)mask as estimatesLow and mask >> 32 as estimatesHigh.
 * SsEstimateCrossProduct and the bits after it are in the high half. */
#define SsEstimateMean UINT64_C(0x1)
#define SsEstimateRawMoment2 UINT64_C(0x2) /* the mean of x^2 */
#define SsEstimateRawMoment3 UINT64_C(0x4)
#define SsEstimateRawMoment4 UINT64_C(0x8)
#define SsEstimateCentralMoment2 UINT64_C(0x10) /* the unbiased variance */
#define SsEstimateCentralMoment3 UINT64_C(0x20) /* the mean of (x - mean)^3 */
#define SsEstimateCentralMoment4 UINT64_C(0x40)
#define SsEstimateKurtosis UINT64_C(0x80)   /* excess: centralMoment4 / centralMoment2^2 - 3 */
#define SsEstimateSkewness UINT64_C(0x100)  /* centralMoment3 / centralMoment2^1.5 */
#define SsEstimateVariation UINT64_C(0x200) /* standard deviation / mean */
#define SsEstimateMinimum UINT64_C(0x400)
#define SsEstimateMaximum UINT64_C(0x800)
#define SsEstimateCovariance UINT64_C(0x1000)
#define SsEstimateCorrelation UINT64_C(0x2000) /* the diagonal holds the variances */
#define SsEstimatePooledCovariance UINT64_C(0x4000)
#define SsEstimateGroupCovariance UINT64_C(0x8000)
#define SsEstimateQuantiles UINT64_C(0x10000)
#define SsEstimateOrderStatistics UINT64_C(0x20000)
#define SsEstimatePartialCovariance UINT64_C(0x100000)
#define SsEstimatePartialCorrelation UINT64_C(0x200000)
#define SsEstimateSum UINT64_C(0x2000000)
#define SsEstimateRawSum2 UINT64_C(0x4000000) /* the sum of x^2 */
#define SsEstimateRawSum3 UINT64_C(0x8000000)
#define SsEstimateRawSum4 UINT64_C(0x10000000)
#define SsEstimateCentralSum2 UINT64_C(0x20000000) /* the sum of (x - mean)^2 */
#define SsEstimateCentralSum3 UINT64_C(0x40000000)
#define SsEstimateCentralSum4 UINT64_C(0x80000000)
#define SsEstimateCrossProduct UINT64_C(0x100000000) /* the sums of (x - mean x) * (y - mean y) */
#define SsEstimateMedianAbsDeviation UINT64_C(0x200000000)
#define SsEstimateMeanAbsDeviation UINT64_C(0x400000000)
#define SsEstimatePooledMean UINT64_C(0x800000000)
#define SsEstimateGroupMean UINT64_C(0x1000000000)

enum {
  SsMethodPlain = 0x1,   /* sums of powers: fast, but inaccurate if the mean is large */
  SsMethodRunning = 0x2, /* updates a running mean, and sums the deviations from it */
  SsMethodCorRepair = 0x4,
  SsMethodRobustCov = 0x8,
  SsMethodImpute = 0x10,
  SsMethodOutlierSubset = 0x20,
  SsMethodStreamQuantilesA = 0x40,
  SsMethodStreamQuantilesB = 0x80,
  SsMethodRunningAlt = 0x100,  /* sums the deviations from means that you put in the mean array */
  SsMethodFromSums = 0x200,    /* uses the task's sums and cross-products instead of observations */
  SsMethodFromSumsAlt = 0x400, /* the same */
  SsMethodRadixSort = 0x100000
};

/* RUD_SS_DECLARE(Basic) declares _nepdSSBasic and _nepsSSBasic, and so on. Pass the SsMethod as
 * methodLow, and 0 as methodHigh. If services is null, the calling thread does all the work. */
#define RUD_SS_DECLARE(name)                                                                 \
  RUD_API int32_t _nepdSS##name(SSTask* task, uint32_t estimatesLow, uint32_t estimatesHigh, \
                                uint32_t methodLow, uint32_t methodHigh,                     \
                                const ThreadServices* services);                             \
  RUD_API int32_t _nepsSS##name(SSTask* task, uint32_t estimatesLow, uint32_t estimatesHigh, \
                                uint32_t methodLow, uint32_t methodHigh,                     \
                                const ThreadServices* services);

/* ---- Basic estimates ------------------------------------------------------------------------- */

/* Means, moments, sums, covariance, correlation, cross-products, skewness, kurtosis and coefficient
 * of variation, by method Plain, Running, RunningAlt or FromSums. The task also needs arrays for
 * the estimates that yours are computed from, and these are filled too: a covariance needs the
 * mean, and a central moment needs the mean and the raw moments up to its order.
 *
 * Online (streaming) use: the data may come in chunks. Set the two numbers at accumWeights to 0
 * before the first chunk. Each call adds to them the sum of its weights and the sum of their
 * squares, and gives the estimates for all observations so far. Ask for the same estimates in every
 * call.
 *
 * Such a series of calls keeps its state in the output arrays. So it also writes the lower-order
 * sums or moments that it needs, if the task has arrays for them. If necessary ones are missing,
 * the second call fails: for example, with arrays only for the mean and centralSum3.
 *
 * You may continue a series in another task, or alternate between several series on one task. A
 * large mean then costs accuracy, unless all central sums up to the highest order have arrays. With
 * RunningAlt the task remembers the means that you gave last. So two such series can't alternate on
 * one task, and one can move to another task only once its variances are finite.
 *
 * With Running, a constant variable has variance 0, and NaN for its skewness, kurtosis and
 * correlations. That holds without weights, or with weights of 0 and 1. With other weights a mean
 * starts as (w * x) * (1 / w), which may differ from x by a rounding error. The variable can then
 * get a tiny variance, and a meaningless skewness and correlations. With Plain this can happen even
 * without weights. To be safe, find constant variables with Minmax and leave them out.
 *
 * For variances, the sum of the squared weights and the square of the sum of the weights must
 * neither overflow nor underflow. */
RUD_SS_DECLARE(Basic)

/* ---- Order statistics ------------------------------------------------------------------------ */

/* Unless noted otherwise, the functions of this section ignore weights, treat a NaN as greater than
 * every number, and return these errors:
 *
 *   BadDimension, BadObservationCount  p or n is below 1 or above 2^31 - 1
 *   NullObservations, NullStorage      the observations or a storage code are missing
 *   BadStorage                         a storage code is neither rows nor columns
 *   BadMethod                          the function doesn't have this method
 *
 * k = 0, 1, ... numbers the included variables, that is, those which indices doesn't leave out. */

/* Exact quantiles (percentiles) and order statistics, by method Plain.
 *
 * SsEstimateQuantiles: quantileOrders holds m = *quantileOrderCountPtr orders, or probabilities;
 * 0.5 gives the median. The quantile of order q is the value at position q * (n - 1) of the sorted
 * variable, counted from 0 and interpolated linearly. The result for quantileOrders[t] goes to
 * quantiles[k * m + t]. Errors: NullQuantiles, NullQuantileOrders, and BadQuantileOrderCount (also
 * for an order outside [0, 1]).
 *
 * SsEstimateOrderStatistics: the sorted values go to orderStatistics[k * n + i] or [i * p + k],
 * according to the SsStorage code at orderStatStoragePtr. Error: NullOrderStatistics. */
RUD_SS_DECLARE(Quantiles)

/* Writes the weighted quantile of order q = quantileOrders[0] of every variable j to quantiles[j];
 * 0.5 gives the weighted median. Indices are ignored. Let x be the first of the sorted values at
 * which the cumulative weight reaches the target, q times the total weight.
 * - If the cumulative weight at x exceeds the target, the result is interpolated linearly between
 *   the previous value of positive weight and x. But the result is x if n is odd and the weights
 *   before and after x are in the ratio q : (1 - q).
 * - If it equals the target, the result is x for odd n. For even n it is halfway between x and the
 *   next value of positive weight.
 * - If the target is never reached, the result is the last value of positive weight.
 * These comparisons don't allow for rounding errors, but if all nonzero weights are equal they
 * count as 1. Neither q nor the weights are checked, and any storage code but SsStorageRows means
 * SsStorageColumns. Errors: NullQuantiles, NullQuantileOrders. */
RUD_API int32_t _nepdSSWMedian(SSTask* task);
RUD_API int32_t _nepsSSWMedian(SSTask* task);

/* The median or mean absolute deviation of each included variable j, without any scale factor.
 *
 * SsEstimateMedianAbsDeviation, by method Plain: the median of |x - median| goes to
 * medianAbsDeviation[j]. Error: NullMedianAbsDeviation.
 *
 * SsEstimateMeanAbsDeviation: the weighted mean of |x - mean| goes to meanAbsDeviation[j]. Method
 * Plain computes the variable's weighted mean itself, in double; RunningAlt, with or without Plain,
 * uses your mean[j]. Errors: NullMeanAbsDeviation, NullMean.
 *
 * Asking for both with RunningAlt alone returns BadMethod, but still writes meanAbsDeviation. */
RUD_SS_DECLARE(MAD)

/* Sorts each included variable, by method RadixSort; the estimate mask is ignored. The values go to
 * sortedObservations[k * n + i] or [i * p + k], according to the SsStorage code at
 * sortedStoragePtr. Every value keeps its bits: -0 comes before +0, a NaN with the sign bit set
 * before all numbers, any other NaN after them. Error: NullSortedObservations.
 *
 * To sort in place, give the observations as the output. The two storage codes must then agree
 * (else NullStorage), and indices must be null (else SortInPlaceIndices). */
RUD_SS_DECLARE(Sort)

/* SsEstimateMinimum and SsEstimateMaximum, by method Plain or Running, on the calling thread. For
 * each included variable j it updates minimum[j] and maximum[j], so initialise them first, say to
 * plus and minus infinity. The data may come in chunks, and n may be 0. NaNs in the data are
 * skipped; a NaN in an output stays there. Errors: NullMinimum, NullMaximum. */
RUD_SS_DECLARE(Minmax)

/* Approximate quantiles of a data stream that is too long to store; the estimate mask is ignored.
 * Each call adds the task's n observations to the stream; n may be 0. Method StreamQuantilesB does
 * only that. StreamQuantilesA also writes the quantiles of the N observations so far, unless N is
 * 0. streamOrders holds m = *streamOrderCountPtr orders, and the result for streamOrders[t] goes to
 * streamQuantiles[k * m + t]. It is always one of the observed values, and doesn't depend on how
 * the stream is split into chunks.
 *
 * streamParams holds one parameter (so *streamParamCountPtr is 1): the accuracy e, 0 < e <= 1. In
 * measurements, the rank of the result for order q was within e * N + 7 of q * N, and within e * N
 * for e * N >= 100. Order 1 need not give the maximum. NaNs in the data spoil the estimates. Memory
 * grows as log(e * N)^3 / e; an e below 1.4e-9 returns NoMemory.
 *
 * Errors of both methods: NullStreamQuantiles, NullStreamOrders, BadStreamOrderCount (also for an
 * order outside [0, 1]), NullStreamParamCount, BadStreamParamCount, NullStreamParams,
 * BadStreamAccuracy. The first call fixes p, e and the included variables; leaving one out later
 * has no effect. Later calls fail if p changes (BadDimension), if e changes (BadStreamAccuracy), if
 * indices adds a variable or the first call included none (BadIndices), or if N would exceed
 * 2^31 - 1 (BadObservationCount). Any failure, even NoMemory, leaves the stream unchanged. */
RUD_SS_DECLARE(StreamQuantiles)
/* Forgets the stream, so that the next call begins a new one. Deleting the task does this too. */
RUD_API void __nepSQuantilesFreeBuffers(SSTask* task);

/* Quicksort without a task: in place, ascending, not stable. Returns 0. QSortStep sorts a[0],
 * a[step], ..., a[(n - 1) * step] for a step of at least 1, and touches nothing between them. The
 * pivots are not random, so input crafted against them can take O(n^2) time. */
RUD_API int32_t __nepdQSort(int32_t n, double* a);
RUD_API int32_t __nepsQSort(int32_t n, float* a);
RUD_API int32_t __nepdQSortStep(int32_t n, double* a, int32_t step);
RUD_API int32_t __nepsQSortStep(int32_t n, float* a, int32_t step);
/* Returns the value that sorting would put at a[k], 0 <= k < n. It also moves that value there,
 * with nothing greater before it and nothing smaller after it. */
RUD_API double __nepdQSortSelect(int32_t n, double* a, int32_t k);
RUD_API float __nepsQSortSelect(int32_t n, float* a, int32_t k);

/* ---- Variants of the covariance -------------------------------------------------------------- */

/* Group and pooled means and covariances, by method Running. groupIndices holds the group number of
 * each observation. Every number from 0 to the largest one is a group; 2^31 - 1 returns NoMemory.
 * Only the low 32 bits of a group number are read, so renumber larger keys from 0.
 *
 *   SsEstimatePooledMean        pooledMean: the weighted mean of all observations
 *   SsEstimatePooledCovariance  pooledCovariance: the within-group covariance, in the layout at
 *                               pooledCovStoragePtr. Fills pooledMean too.
 *   SsEstimateGroupMean         groupMeans: p numbers for each selected group, one after the other
 *   SsEstimateGroupCovariance   groupCovariances: p * p or p * (p + 1) / 2 numbers for each
 *                               selected group, in the layout at groupCovStoragePtr. Fills
 *                               groupMeans too.
 *
 * groupSelector holds 1 (selected) or 0 for every group; the pooled estimates always use all
 * groups. If indices leaves a variable out, its elements in means and full matrices are left
 * untouched. A packed matrix instead shrinks to the included variables, but starts at the same
 * address. Only the two lowest bits of a matrix storage code are read, and 3 means 2.
 *
 * A group's covariance has the divisor W - Q / W, where W is the sum of its weights and Q the sum
 * of their squares. The pooled covariance uses the sum of these divisors. The covariance of a group
 * with one member is undefined (NaN, if its weight is 1). A group that is empty or has only zero
 * weights gets NaNs and is not pooled.
 *
 * Sums are computed in double and centred on members of the group, so a large mean costs no
 * accuracy. For n above 200000, a group's members before its first positive weight are skipped.
 * For p > 10 the groups are divided among the threads, and the last bits of the pooled estimates
 * depend on the order in which they finish.
 *
 * Errors: a Null... status for a missing field (NullGroupIndices also for groupSelector), and
 * BadGroupIndices for a negative group number or a selector entry other than 0 and 1. */
RUD_SS_DECLARE(PooledCovariance)

/* The partial covariance of the k variables whose entry in partialIndices is 1, controlling for
 * those whose entry is -1 (a Schur complement), by method Plain. Variables with any other entry are
 * left out. The input is the task's covariance or, if that is null, its correlation with the
 * variances on the diagonal. Only the upper triangle of a full matrix is read (i * p + j, j >= i).
 *
 *   SsEstimatePartialCovariance   partialCovariance: k x k, in the layout at partialCovStoragePtr
 *   SsEstimatePartialCorrelation  partialCorrelation: k x k, in the layout at partialCorStoragePtr,
 *                                 with the partial variances on the diagonal
 *
 * An output may overwrite the input. Only the two lowest bits of a matrix storage code are read,
 * and 3 means 2.
 *
 * Errors: a Null... status for a missing field; BadPartialIndices unless there is both a 1 and a
 * -1; PartialPotrfFailure if the covariance of the variables with -1 is not positive definite. In
 * the last case the first requested output receives the ordinary covariance of the k variables,
 * provided that it is a full matrix and not the input. */
RUD_SS_DECLARE(PartialCovariance)

/* Repairs the task's correlation matrix so that it is positive definite, by method CorRepair, and
 * writes it to parametrizedCor; the estimate mask is ignored. Eigenvalues below 1e-14 (float: 1e-6)
 * are raised to that value, and the matrix is rescaled to a unit diagonal. If there are none, the
 * correlations are copied. The input's diagonal is taken to be 1, and only the lower triangle of a
 * full matrix is read (i * p + j, j < i).
 *
 * The output may overwrite the input. If it also has the same layout and needs no repair, nothing
 * is written, not even the diagonal.
 *
 * Errors: a Null... status for a missing matrix or storage code; BadStorage for an unknown code, or
 * for a packed input with a full output in the same array; CorEigenFailure if a correlation or an
 * eigenvalue is not finite. */
RUD_SS_DECLARE(CorParametrization)

/* Computes the Mahalanobis distance sqrt((x - c)^T A (x - c)) of each observation whose index is in
 * [*mahFirstPtr, *mahEndPtr). The results go to mahDistances[0], [1] and so on. Here c is
 * mahCenter, and A is mahInvCovariance, a full matrix of which only the lower triangle is read
 * (i * p + j, j <= i). If A is not positive semi-definite, a distance may be a NaN. Weights and
 * indices are ignored, and any storage code but SsStorageRows means SsStorageColumns.
 *
 * Set the mah fields directly in the task; they are not checked. mahWork is an optional workspace
 * of *mahWorkLengthPtr numbers. Memory is allocated only if p > 1024 and the workspace has fewer
 * than p numbers. The call fails if the task lacks p, n, observations or their storage code. */
RUD_API int32_t _nepdSSMahDistance(SSTask* task);
RUD_API int32_t _nepsSSMahDistance(SSTask* task);

/* ---- Outliers and robust covariance ---------------------------------------------------------- */

/* OutliersDetection and RobustCovariance ignore the estimate mask and the indices. Both may return
 * BadDimension, BadObservationCount, NullObservations, BadStorage, BadMethod, and the errors of
 * TestCovRank and InvCov below, which they call. An observation that contains a NaN or an infinity
 * counts as infinitely far away. A variable that is a linear function of others to 3 digits
 * (double: 8) counts as collinear. Small departures from that relation may go undetected, and the
 * inversion may fail, especially in float: leave such variables out.
 *
 * In float, both give wrong results with status 0 once a mean is about 10^5 times the standard
 * deviation. Subtract an approximate mean from such a variable first, or use double. */

/* Which observations form the initial subset of the outlier search. */
enum {
  SsOutlierInitMean = 1,  /* nearest to the mean by Mahalanobis distance: independent of units, but
                             many outliers can mislead it, and all data have to be finite */
  SsOutlierInitMedian = 2 /* nearest to the variables' medians by Euclidean distance: it overlooks
                             outliers in a variable whose spread is far below another's */
};

/* Detects outliers with the BACON algorithm, by SsMethodOutlierSubset; n must be at least 5p. It
 * starts with a subset of the 5p most central observations. Each pass computes the subset's
 * weighted mean and covariance, and the observations whose Mahalanobis distance is below a cutoff
 * become the new subset. The cutoff is a little above the square root of the 1 - alpha quantile of
 * the chi-square distribution. After at most 200 passes, those outside the subset are outliers.
 *
 * With 5p clean observations or fewer, the search can miss every outlier with status 0. Then use
 * RobustCovariance, and flag the observations with a large MahDistance from its estimates.
 *
 * With tied or rounded values the initial subset can be too narrow to grow. So a search that keeps
 * less than half of the total weight is repeated once, starting from the half of the data nearest
 * to the variables' medians by Euclidean distance. SsOutlierInitMean standardises the variables for
 * that. The search is not repeated if params[2] is above its default, or if half of the
 * observations are identical.
 *
 * __nep?SSEditOutDetect takes
 *
 *   params   Optional, and ignored unless their count is 3.
 *              0  the initial subset: SsOutlierInitMean (after truncation to an integer); any other
 *                 value means SsOutlierInitMedian
 *              1  the significance level alpha; 0.05 by default or if outside [0, 1]. It applies to
 *                 each observation, so 0.05 flags about a tenth of clean normal data. To flag
 *                 hardly any, divide it by n.
 *              2  the passes stop when the subset's size changes by less than this fraction; 0.005
 *                 by default or if 0 or less
 *   weights  Receives n numbers: 0 for an outlier, else the observation's weight. It must not be
 *            the array of the input weights. Error: NullOutlierWeights.
 *
 *   SsStatusBadStorage            also if the address of the storage code is null
 *   SsStatusNonPositiveWeightSum  the final subset has at most 5p members, as always for n = 5p;
 *                                 the output is still complete. Also if a subset has no weight.
 *   SsStatusRankEigenFailure      a covariance is not finite; for p = 1 that returns
 *                                 NonPositiveWeightSum or CovNotPositiveDefinite instead
 *
 * A failure may leave zeros in the output, or the result of an earlier pass.
 *
 * A variable with few distinct values, such as a 0/1 indicator, can be constant within the subset.
 * All observations with another value are then flagged. If standard deviations also differ by a
 * factor of 10^9, outliers in the smallest variable go unnoticed. So leave such variables out, and
 * standardise the others. On heavily tied data use a small alpha: with 0.05 the subset can shrink
 * to the tied values. The search may fail, or flag over 30 % of clean data with status 0, if a
 * tenth of the observations are identical (with alpha = 0.05 / n, over a third). */
RUD_SS_DECLARE(OutliersDetection)

/* A robust mean and covariance, by SsMethodRobustCov: nearly half of the observations may be
 * outliers. n must be above 2p, and the task's weights are ignored. It is Rocke's S-estimator with
 * the translated biweight: an observation has full weight up to the Mahalanobis distance M, falling
 * to 0 at M + c, and the estimate is iterated until these weights converge. The covariance is
 * scaled so that the median distance of all observations, outliers included, is about that of a
 * normal sample. With many outliers it is therefore too large by a common factor.
 *
 * __nep?SSEditRCov takes
 *
 *   params      Optional, and ignored unless their count is 4.
 *                 0  the breakdown point, the fraction of outliers to withstand; the default and
 *                    maximum is (n - p) / (2n)
 *                 1  the fraction of normal data that gets weight 0; 0.001 by default or if outside
 *                    (0, 1)
 *                 2  the iterations stop when the vector of weights changes by no more than this;
 *                    0.001 by default or if 0 or less
 *                 3  the iteration limit, truncated to an integer; 100 by default or if negative.
 *                    Reaching it is not an error. 0 gives the initial estimate: the ordinary mean
 *                    and covariance of the observations that look central.
 *               If no M and c are found that satisfy both params[0] and params[1], c is 0 and
 *               params[1] alone determines M. With the defaults this happens for p up to 3 or 4,
 *               and for large p: from 10 on for n = 30, 13 for n = 50, 17 for n = 100, and 30 for
 *               very large n.
 *   mean        Receives p numbers. Error: NullRobustMean.
 *   covariance  Receives the matrix, in the layout covarianceStorage. Error: NullRobustCovariance.
 *
 *   SsStatusNullStorage           either storage code is missing
 *   SsStatusNonPositiveWeightSum  all observations get weight 0, half of them are identical, or the
 *                                 estimate is not finite
 *   SsStatusEigenFailure          the spread of the variables is not finite */
RUD_SS_DECLARE(RobustCovariance)

/* Regularises a full symmetric p x p matrix for inversion; only the upper triangle is read
 * (i * p + j, j >= i). If some eigenvalues are negative or within rounding error of 0, it finds the
 * smallest other eigenvalue that is at least "tiny", and adds 0.01 times that to the diagonal. This
 * may not be enough to make the matrix positive definite. Tiny is 1000 times the smallest subnormal
 * number, and rounding error is judged with all variances scaled to about 1. For p = 1, a variance
 * from -tiny to 0 becomes tiny.
 *
 *   SsStatusCovNotPositiveDefinite  there is no such eigenvalue; for p = 1, the variance is below
 *                                   -tiny or a NaN
 *   SsStatusRankEigenFailure        the eigenvalues can't be computed, as for a NaN or infinity */
RUD_API int32_t __nepdTestCovRank(int32_t p, double* a);
RUD_API int32_t __nepsTestCovRank(int32_t p, float* a);

/* Inverts a symmetric p x p matrix in place; only the lower triangle is read and written
 * (i * p + j, j <= i). Up to p = 3 nothing is checked, and a singular matrix gives huge numbers,
 * infinities or NaNs. For larger p, a matrix that is not positive definite returns
 * SsStatusInvCovPotrfFailure and is left partly changed. */
RUD_API int32_t __nepdInvCov(int32_t p, double* a);
RUD_API int32_t __nepsInvCov(int32_t p, float* a);

/* The chi-square distribution with k degrees of freedom, 0 < k <= 2^32. None of these four
 * functions reports an error or touches errno.
 *
 * The cumulative distribution function, P(X <= x); 0 for x <= 0 or k <= 0. */
RUD_API double __nepdChi2CDF(double k, double x);
/* The density, with a relative error of 2e-11 * k; 0 unless x > 0. */
RUD_API double __nepdChi2PDF(double k, double x);
/* The quantile function (inverse CDF): 0 for p <= 0, infinity for p >= 1, a NaN for k out of range.
 * It is computed from 1 - p, so it loses accuracy for p near 0. */
RUD_API double __nepdChi2ICDF(double k, double p);
/* ln|Gamma(x)|; infinity at 0, at the negative integers and for infinite x. */
RUD_API double __nepdLGamma(double x);

/* ---- Missing values -------------------------------------------------------------------------- */

/* Multiple imputation under a multivariate normal model, by SsMethodImpute. The EM algorithm
 * estimates the means and covariance. From there a Markov chain (data augmentation) alternately
 * draws the missing values given the model, and a new model given the completed data. Every call
 * uses the same random numbers. The estimate mask, weights and indices are ignored, and the calling
 * thread does all the work.
 *
 * Mark a missing value with copysign(NAN, -1): a quiet NaN with the sign bit set, that is, with all
 * bits of 0xFFF8000000000000 (float: 0xFFC00000). Plain NAN counts as an observed value.
 *
 * __nep?SSEditMissingVals takes five arrays, each with its length. A model is stored as
 * L = p (p + 3) / 2 numbers: the means, then the covariance packed as in SsMatrixStorage2.
 *
 *   params            5 numbers; the counts among them are truncated to integers.
 *                       0  the iteration limit of EM; 50 if below 1. That is too few if much is
 *                          missing and the gaps depend on other variables: then try 500.
 *                       1  D, the iterations of the chain for each imputation; 30 if below 1
 *                       2  EM stops when no mean or covariance changes by this much; 0.001 if 0 or
 *                          less. This tolerance is absolute, so lower it for data on a small scale.
 *                       3  M, the number of imputations
 *                       4  m, the number of missing values (a float holds every count up to 2^24)
 *   initialEstimates  Optional: the model that EM starts from; ignored unless its length is L. The
 *                     default is means 0 and the identity matrix. If EM then ends with a variance
 *                     above four times that of the variable's observed values, it runs again from
 *                     the means and covariance of the complete observations. If these number 2p or
 *                     fewer, are collinear, cover too little of a variable's range, or show no
 *                     clear correlation, it starts from the observed means and variances instead.
 *                     Your own estimates get no such check, nor does a variable whose observed
 *                     values are all equal: their imputations can spread too widely, with status 0.
 *   priors            Optional, and ignored if shorter than L + 2: a normal-inverse-Wishart prior.
 *                     It holds p means; their weight, as a number of observations (raised to 0 if
 *                     less); the degrees of freedom (raised to p if less); and the scale matrix,
 *                     packed as in SsMatrixStorage2, which is added to the cross-products. The
 *                     default is all 0, with p degrees of freedom.
 *   simulations       Receives M * m imputed values. Each imputation lists them observation after
 *                     observation, whatever the storage. In double it is optional if you pass
 *                     estimates.
 *   estimates         Optional. Receives M * D models, one for each iteration of the chain. In
 *                     float a covariance that overflows is written as an infinity.
 *
 * THE OBSERVATIONS ARE MODIFIED: the last imputation overwrites the missing values.
 *
 *   SsStatusBadStorage            also if the address of the storage code is null
 *   SsStatusMissingCountMismatch  m is not the number of missing values
 *   SsStatusBadImputeCount        M is below 1, or no value is missing
 *   RngStatusNoMemory (-4)        no memory for the random stream; otherwise SsStatusNoMemory
 *   SsStatusImputeFactorFailureA  the covariance of missing variables, given the observed ones, is
 *                                 not positive definite
 *   SsStatusPosteriorFailureB     the scale matrix, with the completed data added, is not positive
 *                                 definite or not finite
 *
 * The last two are caused by constant or collinear variables or too few observations (a prior helps
 * with these), or by observed values that are not finite. After them, the observations, simulations
 * and estimates keep whatever the chain had written so far. */
RUD_SS_DECLARE(MissingValues)

#ifdef __cplusplus
}
#endif

#endif
