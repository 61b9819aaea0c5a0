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
 * A task holds addresses. The numbers behind them are read when a computation runs, so they may
 * change between two computations, and everything they point to stays the caller's. Of data that
 * come in portions a task also remembers what its outputs can't hold. It belongs to one thread at a
 * time.
 *
 * Names with d are for double, with s for float. Functions return a status: 0, or a negative
 * SsStatus code, and then nothing was changed unless the method says otherwise. */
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

/* Where variable j of observation i stands. */
enum {
  SsStorageRows = 0x10000,   /* x[j * n + i]: variable after variable */
  SsStorageColumns = 0x20000 /* x[i * p + j]: observation after observation */
};

/* Where element (i, j) of a symmetric matrix stands. */
enum {
  SsMatrixStorage0 = 0, /* i * p + j: the full matrix */
  SsMatrixStorage1 = 1, /* row after row up to the diagonal: (0,0) (1,0) (1,1) (2,0) ... */
  SsMatrixStorage2 = 2  /* row after row from the diagonal on: (0,0) (0,1) ... (1,1) (1,2) ... */
};

/* ---- The task -------------------------------------------------------------------------------- */

typedef struct SSTask SSTask;

/* Addresses as the functions below store them. Integers are 32 or 64 bits wide, as intWidthFlag
 * says; real numbers are float or double, as precision says. */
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
  void* streamState; /* the library's */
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

  int32_t cleanupCount;              /* the library's */
  void (*cleanups[1])(SSTask* task); /* called when the task is deleted */

  void* sortedObservations;
  const void* sortedStoragePtr;

  void* basicBuffer; /* the library's */
};

/* Integers are passed by address, with the width that intWidthFlag names. Without observations
 * neither their storage nor their count is looked at.
 *
 * Of a 64-bit entry in indices, groupIndices, groupSelector or partialIndices only the low 32 bits
 * count. Renumber 64-bit keys from 0 before you use them as groups. */
RUD_API int32_t __nepdSSNewTask(SSTask** task, const void* dimension, const void* observationCount,
                                const void* observationStorage, const double* observations,
                                const double* weights, const void* indices, uint32_t intWidthFlag);
RUD_API int32_t __nepsSSNewTask(SSTask** task, const void* dimension, const void* observationCount,
                                const void* observationStorage, const float* observations,
                                const float* weights, const void* indices, uint32_t intWidthFlag);
/* Sets the pointer to null. */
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

/* Arrays of real numbers; the two names are one function. */
RUD_API int32_t __nepdSSEditTask(SSTask* task, int64_t id, const void* address);
RUD_API int32_t __nepsSSEditTask(SSTask* task, int64_t id, const void* address);
/* Integers and arrays of them. */
RUD_API int32_t __nepiSSEditTask(SSTask* task, int64_t id, const void* address);

/* The fields of one subject. A null address leaves its field as it is. */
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

/* Estimates are asked for by a mask of 64 bits, which functions take as its low and its high word:
 * SsEstimateCrossProduct is 0 and SsEstimateCrossProduct >> 32. */
#define SsEstimateMean UINT64_C(0x1)
#define SsEstimateRawMoment2 UINT64_C(0x2) /* the mean of x^2 */
#define SsEstimateRawMoment3 UINT64_C(0x4)
#define SsEstimateRawMoment4 UINT64_C(0x8)
#define SsEstimateCentralMoment2 UINT64_C(0x10) /* the unbiased variance */
#define SsEstimateCentralMoment3 UINT64_C(0x20) /* the mean of (x - mean)^3 */
#define SsEstimateCentralMoment4 UINT64_C(0x40)
#define SsEstimateKurtosis UINT64_C(0x80)   /* centralMoment4 / centralMoment2^2 - 3 */
#define SsEstimateSkewness UINT64_C(0x100)  /* centralMoment3 / centralMoment2^1.5 */
#define SsEstimateVariation UINT64_C(0x200) /* centralMoment2^0.5 / mean */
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
#define SsEstimateCrossProduct UINT64_C(0x100000000) /* the sums of products of deviations */
#define SsEstimateMedianAbsDeviation UINT64_C(0x200000000)
#define SsEstimateMeanAbsDeviation UINT64_C(0x400000000)
#define SsEstimatePooledMean UINT64_C(0x800000000)
#define SsEstimateGroupMean UINT64_C(0x1000000000)

enum {
  SsMethodPlain = 0x1,   /* sums of powers: fast, but a large mean costs digits */
  SsMethodRunning = 0x2, /* deviations from the mean so far */
  SsMethodCorRepair = 0x4,
  SsMethodRobustCov = 0x8,
  SsMethodImpute = 0x10,
  SsMethodOutlierSubset = 0x20,
  SsMethodStreamQuantilesA = 0x40,
  SsMethodStreamQuantilesB = 0x80,
  SsMethodRunningAlt = 0x100,  /* deviations from the means that the task's mean array holds */
  SsMethodFromSums = 0x200,    /* no observations: from the task's sums and cross-products */
  SsMethodFromSumsAlt = 0x400, /* the same */
  SsMethodRadixSort = 0x100000
};

/* Every method is called alike: RUD_SS_DECLARE(Basic) declares _nepdSSBasic and _nepsSSBasic. With
 * null services the calling thread does all the work. */
#define RUD_SS_DECLARE(name)                                                                 \
  RUD_API int32_t _nepdSS##name(SSTask* task, uint32_t estimatesLow, uint32_t estimatesHigh, \
                                uint32_t methodLow, uint32_t methodHigh,                     \
                                const ThreadServices* services);                             \
  RUD_API int32_t _nepsSS##name(SSTask* task, uint32_t estimatesLow, uint32_t estimatesHigh, \
                                uint32_t methodLow, uint32_t methodHigh,                     \
                                const ThreadServices* services);

/* ---- Basic estimates ------------------------------------------------------------------------- */

/* Means, moments, sums, covariance, correlation, cross-products, skewness, kurtosis and variation,
 * by one of the methods Plain, Running, RunningAlt and FromSums. An estimate needs the arrays of
 * those it is computed from as well, and fills them too: a central moment those of the mean and of
 * the raw moments up to its order, a covariance that of the mean.
 *
 * Data may come in portions. Before the first one the two numbers at accumWeights are 0; each call
 * adds the sum of its weights and of their squares to them, and gives the estimates of all
 * observations so far. All calls ask for the same estimates. A series lives in the outputs: lower
 * sums or moments that it needs are written where the task has arrays for them, asked for or not,
 * and the second portion is refused where they can't be had, as for central sum 3 beside the mean
 * alone. It may go on in another task, or take turns with other series on one; a large mean then
 * costs digits, unless all central sums up to the highest order have arrays. The task remembers the
 * last given means, so two series by RunningAlt can't take turns on one task, and such a series
 * can leave its task only once its variances are finite.
 *
 * By Running, a constant variable has the variance 0, and NaN for its skewness, kurtosis and
 * correlations. The exception is a first weight w that is not a power of two: the mean starts as
 * (w * x) * (1 / w), which may miss x by a rounding. The variable then gets a tiny variance, and a
 * skewness and correlations that mean nothing. To be safe, find constant variables with Minmax and
 * leave them out. Plain can do the same to a constant variable without any weights.
 *
 * Variances need the sum of the squared weights, and the square of their sum, to be within the
 * range of the type. */
RUD_SS_DECLARE(Basic)

/* ---- Order statistics ------------------------------------------------------------------------ */

/* Unless said otherwise, the methods of this section refuse a p or an n below 1 or above 2^31 - 1
 * (BadDimension, BadObservationCount), NullObservations, a storage code that is missing
 * (NullStorage) or names neither rows nor columns (BadStorage), and a method that is not theirs
 * (BadMethod); weights play no part, and a NaN counts as greater than every number. */

/* Method Plain. The included variables are numbered k = 0, 1, ... without gaps.
 *
 * SsEstimateQuantiles: for each of the m (quantileOrderCountPtr) orders q at quantileOrders, the
 * value at position q * (n - 1) of the sorted variable, on the straight line between its two
 * neighbours; 0.5 gives the median. That of order t goes to quantiles[k * m + t]. Refuses
 * NullQuantiles, NullQuantileOrders and BadQuantileOrderCount, which is also the status for an
 * order outside [0, 1].
 *
 * SsEstimateOrderStatistics: the sorted values go to orderStatistics[k * n + i] or [i * p + k], as
 * the SsStorage code at orderStatStoragePtr says. Refuses NullOrderStatistics. */
RUD_SS_DECLARE(Quantiles)

/* The weighted quantile of order q = quantileOrders[0] of every variable j, whatever the indices
 * say, into quantiles[j]; 0.5 gives the weighted median. It is the first of the sorted values at
 * which the sum of the weights so far reaches q times their total:
 * - if the sum goes beyond that, the result lies on the line from the last value of positive weight
 *   before it, except that for odd n a value stands that divides the others' weight as q : 1 - q;
 * - if the sum meets it exactly and n is even, the result is halfway to the next value of positive
 *   weight;
 * - if the sum never reaches it, the result is the last value of positive weight.
 * Sums are compared as they are rounded, but weights that are all equal, zeros aside, count as 1.
 * Neither q nor the weights are checked, and any storage code but SsStorageRows means columns.
 * Refuses NullQuantiles and NullQuantileOrders. */
RUD_API int32_t _nepdSSWMedian(SSTask* task);
RUD_API int32_t _nepsSSWMedian(SSTask* task);

/* How far the values of each included variable j lie from its centre. No factor is applied.
 *
 * SsEstimateMedianAbsDeviation, by method Plain: the median of |x - median| goes to
 * medianAbsDeviation[j]. Refuses NullMedianAbsDeviation.
 *
 * SsEstimateMeanAbsDeviation: the weighted mean of |x - mean| goes to meanAbsDeviation[j]. Method
 * Plain takes the weighted mean of the variable, computed in double; RunningAlt, with or without
 * Plain, takes mean[j]. Refuses NullMeanAbsDeviation and NullMean.
 *
 * Asking for both with RunningAlt alone gives BadMethod, but the mean deviations are written. */
RUD_SS_DECLARE(MAD)

/* Method RadixSort; the estimates are not read. The sorted values of the k-th included variable go
 * to sortedObservations[k * n + i] or [i * p + k], as the SsStorage code at sortedStoragePtr says.
 * Every value keeps its bits: -0 comes before +0, a NaN with the sign bit before all numbers, any
 * other NaN after them. Refuses NullSortedObservations.
 *
 * The output may be the array of the observations itself. Then the two storage codes have to agree
 * (else NullStorage), and there must be no indices (SortInPlaceIndices). */
RUD_SS_DECLARE(Sort)

/* SsEstimateMinimum and SsEstimateMaximum, by method Plain or Running, on the calling thread. An
 * observation of the included variable j replaces minimum[j] if it is less, maximum[j] if it is
 * greater. So the caller sets them first, say to plus and minus infinity, and data may come in
 * portions; n may be 0. NaNs among the data are passed over; a NaN in an output stays. Refuses
 * NullMinimum and NullMaximum. */
RUD_SS_DECLARE(Minmax)

/* Estimated quantiles of a stream too long to keep; the estimate mask is not read. Each call takes
 * in the task's n observations; n may be 0. Method StreamQuantilesB does only that.
 * StreamQuantilesA then writes, for the k-th included variable and order t of the m
 * (streamOrderCountPtr) at streamOrders, one of the N values so far to streamQuantiles[k * m + t];
 * nothing while N is 0. How the stream is cut into portions has no effect.
 *
 * The one (streamParamCountPtr) parameter at streamParams is the accuracy e, 0 < e <= 1. The rank
 * of the value given for order q was found within e * N + 7 of q * N, and within e * N once that is
 * 100 or more. Order 1 need not give the maximum. NaNs among the data spoil the estimates. Memory
 * grows as log(e * N)^3 / e; an e below 1.4e-9 gives NoMemory.
 *
 * Both methods refuse NullStreamQuantiles, NullStreamOrders, BadStreamOrderCount (also for an order
 * outside [0, 1]), NullStreamParamCount, BadStreamParamCount, NullStreamParams and
 * BadStreamAccuracy. The first call fixes p, e and the included variables. Later calls refuse
 * another p (BadDimension) or e (BadStreamAccuracy), indices that add a variable or a stream
 * without any (BadIndices), and an N above 2^31 - 1 (BadObservationCount); a variable cannot be
 * dropped. After any failure, NoMemory too, the stream stands where it stood before the call. */
RUD_SS_DECLARE(StreamQuantiles)
/* Forgets the stream, so that the next call begins a new one. Deleting the task does this too. */
RUD_API void __nepSQuantilesFreeBuffers(SSTask* task);

/* Sorting without a task: in place, ascending, not stable. The result is 0. QSortStep sorts a[0],
 * a[step], ..., a[(n - 1) * step] for a step of at least 1, and touches nothing between them.
 * Pivots come from fixed places: values arranged on purpose against them can take n^2 steps. */
RUD_API int32_t __nepdQSort(int32_t n, double* a);
RUD_API int32_t __nepsQSort(int32_t n, float* a);
RUD_API int32_t __nepdQSortStep(int32_t n, double* a, int32_t step);
RUD_API int32_t __nepsQSortStep(int32_t n, float* a, int32_t step);
/* The value that sorting would put at a[k], 0 <= k < n. It is put there, with nothing greater
 * before it and nothing smaller after it. */
RUD_API double __nepdQSortSelect(int32_t n, double* a, int32_t k);
RUD_API float __nepsQSortSelect(int32_t n, float* a, int32_t k);

/* ---- Variants of the covariance -------------------------------------------------------------- */

/* Means and covariances of groups, by the method Running. groupIndices gives each observation the
 * number of its group; every number from 0 to the largest is a group; 2^31 - 1 gives NoMemory. Of
 * 64-bit group numbers only the low 32 bits count, so renumber larger keys from 0.
 *
 *   SsEstimatePooledMean        pooledMean: the weighted mean of all observations
 *   SsEstimatePooledCovariance  pooledCovariance, by pooledCovStoragePtr: the covariance within the
 *                               groups, each about its own mean. Fills pooledMean too.
 *   SsEstimateGroupMean         groupMeans: p numbers for each selected group, one after the other
 *   SsEstimateGroupCovariance   groupCovariances, by groupCovStoragePtr: p * p or p * (p + 1) / 2
 *                               numbers for each selected group. Fills groupMeans too.
 *
 * groupSelector holds 1 or 0 for every group; the pooled estimates take in all groups. Variables
 * that indices leaves out keep their cells in means and full matrices, untouched; a packed matrix
 * is that of the other variables alone, at the start of its room. A matrix code counts by its two
 * lowest bits, 3 as 2.
 *
 * A group's covariance is divided by W - Q / W, the sums of its weights and of their squares; the
 * pooled one by the sum of these. A group of one member has no covariance (NaN, if its weight is
 * 1). A group without members or with weights of 0 only has NaNs, and is not pooled. Sums are in
 * double. Up to 200000 observations they are taken about a member of the group, so a large mean
 * costs no digits. Beyond that they are taken about a running mean, which starts at the group's
 * first positive weight. For p > 10 groups are shared out among threads, and the last bits of the
 * pooled estimates follow the order in which they end.
 *
 * Refuses a null field that the estimates need (SsStatusNullGroupIndices also for the selector),
 * and with SsStatusBadGroupIndices a negative group number or a selector that holds anything
 * else. */
RUD_SS_DECLARE(PooledCovariance)

/* The covariance of the k variables whose entry in partialIndices is 1, once the linear influence
 * of those with -1 is taken out; other entries leave their variable out. The method is Plain. It
 * starts from the task's covariance or, if that is null, from its correlation with the variances on
 * the diagonal. Of a full matrix the cells i * p + j with j >= i are read.
 *
 *   SsEstimatePartialCovariance   partialCovariance, k x k by partialCovStoragePtr
 *   SsEstimatePartialCorrelation  partialCorrelation, k x k by partialCorStoragePtr, with the
 *                                 partial variances on the diagonal
 *
 * An output may be the array of the input. A matrix code counts by its two lowest bits, 3 as 2.
 *
 * Refuses a null field that the estimates need, and with SsStatusBadPartialIndices a task without a
 * 1 or without a -1. SsStatusPartialPotrfFailure: the covariance of the variables with -1 is not
 * positive definite. Then the first of the outputs asked for, if it is full and not the input,
 * holds the plain covariance of the k variables. */
RUD_SS_DECLARE(PartialCovariance)

/* Makes the task's correlation positive definite, into parametrizedCor, by the method CorRepair;
 * estimate bits play no part. Eigenvalues below 1e-14 (float: 1e-6) are raised to that, and the
 * matrix is scaled back to a unit diagonal; without such eigenvalues the correlations are copied.
 * The diagonal of the input counts as 1, and of a full input the cells i * p + j with j < i are
 * read.
 *
 * The output may be the array of the input. If it also has the same layout and needs no repair, it
 * stays as it is, with whatever its diagonal holds.
 *
 * Refuses null matrices and codes, and with SsStatusBadStorage any code but the three and a packed
 * input that is to become a full output in place. NaNs and infinities among the correlations or
 * their eigenvalues give SsStatusCorEigenFailure. */
RUD_SS_DECLARE(CorParametrization)

/* Mahalanobis distances sqrt((x - c)^T A (x - c)) of the observations from *mahFirstPtr to before
 * *mahEndPtr, into mahDistances[0], [1], ... c is mahCenter; A is mahInvCovariance, a full matrix
 * of which the cells i * p + j with j <= i are read. Where A is not positive semi-definite, a
 * distance may be a NaN. Weights and indices play no part; every storage code but SsStorageRows
 * means SsStorageColumns.
 *
 * The mah fields are set in the record itself, and are not checked. mahWork may lend
 * *mahWorkLengthPtr numbers of scratch. Memory is taken only for more than 1024 variables and less
 * than p numbers lent. Refuses a task without p, n, observations or their storage code. */
RUD_API int32_t _nepdSSMahDistance(SSTask* task);
RUD_API int32_t _nepsSSMahDistance(SSTask* task);

/* ---- Outliers and robust covariance ---------------------------------------------------------- */

/* The two methods of this section read neither the estimate mask nor the indices. They refuse
 * BadDimension, BadObservationCount, NullObservations, BadStorage and BadMethod. An observation
 * with a NaN or an infinity in it counts as infinitely far away. Both test and invert covariances
 * on their way, and pass on the statuses of TestCovRank and InvCov below. A variable that others
 * fix to 3 digits (double: 8) counts as dependent, and small breaks of that tie may go unseen.
 *
 * In float, both go wrong once a mean is about 10^5 times the standard deviation, with status 0.
 * Subtract a rough centre from such a variable first, or use double. */

/* Where the search for outliers starts. */
enum {
  SsOutlierInitMean = 1,  /* nearest to the mean by Mahalanobis distance: indifferent to units, but
                             many outliers can mislead it, and all data have to be finite */
  SsOutlierInitMedian = 2 /* nearest to the variables' medians by Euclidean distance: it overlooks
                             outliers in a variable whose spread is far below another's */
};

/* Marks outliers, by SsMethodOutlierSubset; n is at least 5p. A subset of the 5p most central
 * observations is replaced, again and again, by all that lie within a cutoff of its weighted mean,
 * as measured by its covariance. The cutoff is a little above the root of the chi-square quantile
 * of order 1 - alpha. At most 200 passes are made.
 *
 * Among tied or rounded values the first subset can be too narrow to grow. So a search that keeps
 * less than half of the weight is made once more, starting from the nearer half. It is not repeated
 * if parameter 2 is above its default, or if half of the observations coincide.
 *
 * __nep?SSEditOutDetect takes
 *
 *   params   Optional, and ignored unless their count is 3.
 *              0  the start, cut to an integer; anything but SsOutlierInitMean: the medians
 *              1  alpha; outside [0, 1]: 0.05. It holds for each observation, and with 0.05 about a
 *                 tenth of clean normal data is marked. To mark hardly any, divide it by n.
 *              2  the passes stop when the subset's size changes by less than this share of it;
 *                 0 or less: 0.005
 *   weights  Receives n numbers: 0 for an outlier, else the observation's weight. Not the array of
 *            the task's own weights. Refuses NullOutlierWeights.
 *
 *   SsStatusBadStorage            also for a null address of the storage code
 *   SsStatusNonPositiveWeightSum  the last subset has at most 5p members, as always for n = 5p; the
 *                                 marking is complete. Also: a subset without weight.
 *   SsStatusRankEigenFailure      a covariance is not finite; for p = 1 it is the status above or
 *                                 SsStatusCovNotPositiveDefinite
 *
 * A failure may leave zeros in the output, or the marking of an earlier pass.
 *
 * A variable with few distinct values, such as a flag, can still be constant within the subset. All
 * observations with another value are then marked: leave such variables out. */
RUD_SS_DECLARE(OutliersDetection)

/* A mean and a covariance that nearly half of the observations can't carry away, by
 * SsMethodRobustCov; n is above 2p, and weights play no part. It is an S-estimate: observations are
 * weighted by their Mahalanobis distance, in full up to M and fading to nothing at M + c, until the
 * weights settle. The covariance is scaled so that half of all observations, outliers included, lie
 * where half of a normal sample would: with many outliers it is too large by a common factor.
 *
 * __nep?SSEditRCov takes
 *
 *   params      Optional, and ignored unless their count is 4.
 *                 0  the breakdown point, the share of outliers to withstand; at most, and by
 *                    default, (n - p) / 2n
 *                 1  the share of normal data that gets no weight; outside (0, 1): 0.001
 *                 2  the iterations stop when the vector of the weights moves by no more than this;
 *                    0 or less: 0.001
 *                 3  the most iterations, cut to an integer; negative: 100. Reaching it is no
 *                    error. 0 gives the start: the plain estimate of what looks central.
 *               Where no M and c are found for both 0 and 1, c is 0 and M follows parameter 1
 *               alone. With the defaults that is so for p up to 3 or 4, and for large p: from 10
 *               on for n = 30, 13 for n = 50, 17 for n = 100, and 30 for very large n.
 *   mean        Receives p numbers. Refuses NullRobustMean.
 *   covariance  Receives the matrix in the layout that covarianceStorage names. Refuses
 *               NullRobustCovariance.
 *
 *   SsStatusNullStorage           either storage code is missing
 *   SsStatusNonPositiveWeightSum  no observation has weight, half of them coincide, or the estimate
 *                                 is not finite
 *   SsStatusEigenFailure          the spread of the variables is not finite */
RUD_SS_DECLARE(RobustCovariance)

/* Prepares a full symmetric p x p matrix for inversion; the cells i * p + j with j >= i are read.
 * "Tiny" is the subnormal number with the bit pattern 1000. If some eigenvalues are not positive,
 * or only by rounding, 0.01 of the first other one that is at least tiny is added to the diagonal,
 * whether or not that is enough. Rounding is judged with all variances scaled to about 1. For p = 1
 * a variance from -tiny to 0 becomes tiny.
 *
 *   SsStatusCovNotPositiveDefinite  no such eigenvalue; p = 1: below -tiny, or a NaN
 *   SsStatusRankEigenFailure        no eigenvalues were found, as for a NaN or an infinity */
RUD_API int32_t __nepdTestCovRank(int32_t p, double* a);
RUD_API int32_t __nepsTestCovRank(int32_t p, float* a);

/* Inverts a symmetric p x p matrix in place; only the cells i * p + j with j <= i are read and
 * written. Up to p = 3 nothing is checked, and a singular matrix gives huge numbers, infinities or
 * NaNs. Beyond, one that is not positive definite gives SsStatusInvCovPotrfFailure and is left
 * partly changed. */
RUD_API int32_t __nepdInvCov(int32_t p, double* a);
RUD_API int32_t __nepsInvCov(int32_t p, float* a);

/* The chi-square law with k degrees of freedom, 0 < k <= 2^32. None of these four functions
 * reports an error or touches errno.
 *
 * The probability of a value up to x; 0 for x <= 0 or k <= 0. */
RUD_API double __nepdChi2CDF(double k, double x);
/* The density, with a relative error of 2e-11 * k; 0 unless x > 0. */
RUD_API double __nepdChi2PDF(double k, double x);
/* The x whose probability is p: 0 for p <= 0, infinity for p >= 1, a NaN for a k out of range. It
 * is found from 1 - p, so that a p near 0 has few digits that count. */
RUD_API double __nepdChi2ICDF(double k, double p);
/* ln|Gamma(x)|; infinity at 0, at the negative integers and for infinite x. */
RUD_API double __nepdLGamma(double x);

/* ---- Missing values -------------------------------------------------------------------------- */

/* Multiple imputation under a multivariate normal model, by SsMethodImpute. The EM algorithm
 * estimates means and covariance; from there a chain draws in turn the missing values, given the
 * model, and a new model, given the completed data. The random numbers are the same in every call.
 * The estimate mask, weights and indices are ignored, and the calling thread does all the work.
 *
 * A value is missing when it is a quiet NaN with the sign bit set: all bits of 0xFFF8000000000000,
 * for float of 0xFFC00000, as in copysign(NAN, -1). NAN itself counts as observed.
 *
 * __nep?SSEditMissingVals takes five arrays, each with its length. An estimate record there has
 * L = p (p + 3) / 2 numbers: the means, then the covariance as in SsMatrixStorage2.
 *
 *   params            5 numbers; the counts among them are cut to integers.
 *                       0  the most iterations of EM; below 1: 50
 *                       1  D, the iterations of the chain for each imputation; below 1: 30
 *                       2  EM stops when no mean or covariance changes by this much; 0 or less:
 *                          0.001. This is an absolute change: lower it for data in small units.
 *                       3  M, the number of imputations
 *                       4  m, the number of missing values (a float holds every count up to 2^24)
 *   initialEstimates  Optional: the record that EM starts from. With another length than L it
 *                     starts from means 0 and the identity. If it then ends with a variance above
 *                     four times that of the variable's observed values, it runs once more, from
 *                     the observed means and variances. Estimates that you give are not checked in
 *                     this way: poor ones can give imputations that spread too widely, with
 *                     status 0.
 *   priors            Optional, and ignored when shorter than L + 2: a normal-inverse-Wishart law.
 *                     p means; their weight, in observations (below 0: 0); the degrees of freedom
 *                     (below p: p); the scale matrix as in SsMatrixStorage2, which is added to the
 *                     sums of products of deviations. The default is all 0, with p degrees.
 *   simulations       Receives M * m numbers. Each imputation lists its values observation after
 *                     observation, whatever the storage. Optional in double, given estimates.
 *   estimates         Optional. Receives M * D records: the model of every iteration of the chain.
 *                     In float a covariance beyond the range is written as an infinity.
 *
 * THE OBSERVATIONS ARE WRITTEN TO: the last imputation takes the place of the missing values.
 *
 *   SsStatusBadStorage            also for a null address of the storage code
 *   SsStatusMissingCountMismatch  m is not the number of missing values
 *   SsStatusBadImputeCount        M is below 1, or no value is missing
 *   RngStatusNoMemory (-4)        no memory for the random stream; otherwise SsStatusNoMemory
 *   SsStatusImputeFactorFailureA  the covariance of missing variables, given the observed ones, is
 *                                 not positive definite
 *   SsStatusPosteriorFailureB     the scale matrix, with the completed data added, is not positive
 *                                 definite or not finite
 *
 * The last two come of constant or linearly dependent variables or too few observations, where a
 * prior helps, or of observed values that are not finite. They leave in the observations, the
 * simulations and the estimates what the chain had written until then. */
RUD_SS_DECLARE(MissingValues)

#ifdef __cplusplus
}
#endif

#endif
