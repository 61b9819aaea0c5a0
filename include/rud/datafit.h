/* Data fitting: spline interpolation, extrapolation and integration in one variable.
 *
 *   double x[5] = {0, 1, 2, 4, 7}, y[5] = {1, 3, 2, 5, 4}, coeffs[4 * 4], at[2] = {0.5, 3}, s[2];
 *   DFTask* task;
 *   rud_df_kernel_dNewTask1D(&task, 5, x, DfPartitionHintNone, 1, y, DfStorageDefault, 0);
 *   rud_df_kernel_dEditPPSpline1D(task, DfOrderCubic, DfTypeDefault, DfBoundaryFreeEnd, NULL, 0,
 *                                 NULL, coeffs, DfStorageDefault);
 *   rud_df_kernel_dDFNaturalCubicSpline1D(task, 0, 0, NULL);
 *   rud_df_kernel_dDFInterpolate1D(task, 0, 0, 2, at, 0, 0, NULL, NULL, s, DfStorageDefault, NULL,
 *                                  NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL);
 *   rud_df_kernel_DeleteTask(&task);
 *
 * The partition is the grid of breakpoints x[0] < x[1] < ..., here called points. A cell is the
 * interval between two adjacent points. A site is an x at which a spline is evaluated.
 *
 * A task points to your arrays and copies none: the partition, the values of one or more functions
 * at its points, and the coefficients of their splines. Don't change a task while a computation
 * uses it. Names with d work in double, those with s in float. In float, subtract an offset from
 * points that lie far from 0. For values near 1, cubic splines in float need steps between about
 * 1e-12 and 1e13, or their coefficients overflow or underflow: rescale x.
 *
 * Functions return a status: 0, a negative DfStatus..., or what a callback returned. */
#ifndef RUD_DATAFIT_H
#define RUD_DATAFIT_H

#include <rud/api.h>
#include <rud/threads.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

enum {
  DfStatusOk = 0,
  DfStatusNullTask = -1000,
  DfStatusNoMemory = -1001,
  DfStatusBadMethod = -1002,     /* also: a quadratic spline whose type is above 1 */
  DfStatusBadPointCount = -1004, /* too few points, or 2^31 or more */
  DfStatusNullPartition = -1005,
  DfStatusBadPartitionHint = -1006,
  DfStatusBadFunctionCount = -1007,
  DfStatusNullValues = -1008, /* a function has no values */
  DfStatusBadValueHint = -1009,
  DfStatusBadSplineOrder = -1010,
  DfStatusBadSplineType = -1011, /* no such spline of this order */
  DfStatusBadInnerCondType = -1012,
  DfStatusNullInnerCond = -1013,       /* also: misplaced Subbotin knots */
  DfStatusBadBoundaryCondType = -1014, /* not supported by this spline */
  DfStatusNullBoundaryCond = -1015,
  DfStatusNullCoeffs = -1016, /* a function has no coefficients, or too little room */
  DfStatusBadCoeffHint = -1017,
  DfStatusPeriodicMismatch = -1018, /* the first and the last value differ */
  DfStatusBadParamId = -1019,
  DfStatusBadIndex = -1020,
  DfStatusLookupMiss = -1022,       /* a site is not a point of the partition */
  DfStatusLookupDerivCount = -1024, /* a look-up was asked for several results per site */
  DfStatusLookupDerivOrder = -1025, /* a look-up was asked for a derivative */
  DfStatusBadSearchHint = -1026,
  DfStatusBadInterpResultHint = -1028,
  DfStatusBadIntegResultHint = -1034,
  DfStatusBadAuxFlag = -1036,
  DfStatusNullOutput = -1037,  /* an array or a callback that the call needs is missing */
  DfStatusSolveFailure = -1500 /* singular system: duplicate or unsorted points */
};

/* ---- Tasks ----------------------------------------------------------------------------------- */

typedef struct DFTask DFTask;

/* partitionHint: how the points are spaced. */
enum {
  DfPartitionHintNone = 0,
  DfPartitionHintGeneral = 1,
  DfPartitionHintQuasiUniform = 2, /* nearly equal steps: makes the search faster */
  DfPartitionUniform = 4           /* equal steps; x holds only the two ends */
};

/* valueHint and coeffHint: the layout of the arrays of ny functions. */
enum {
  DfStorageDefault = 0,      /* function after function: y[f * nx + i] */
  DfStorageRows = 16,        /* the same */
  DfStorageInterleaved = 32, /* y[i * ny + f]; coefficients keep the default layout */
  DfStorageSeparate = 128    /* an array for each function, set by ...EditIdxPtr */
};

/* A spline is a piecewise polynomial, and its order is the degree plus 1. The coefficients of 1,
 * (t - x[i]), (t - x[i])^2 ... follow each other, cell after cell. A Subbotin spline has one
 * piece per point instead, 3 * nx coefficients in all: piece j runs from knot j to knot j + 1 and
 * is written in powers of (t - x[j]). */
enum {
  DfOrderNonPolynomial = 0, /* a step function or look-up (see the types), or only callbacks */
  DfOrderLinear = 2,
  DfOrderQuadratic = 3,
  DfOrderCubic = 4
};

/* A look-up returns y[i] for a site that equals x[i], and fails for other sites. On a uniform
 * partition point i is computed as i * step + x[0], and a site between the ends also matches the
 * nearest point if that is within 2^-40 (2^-12 in float). */
enum {
  DfTypeDefault = 0, /* for cubic splines, 2 to 5 give the same result */
  DfTypeSubbotin = 1,
  DfTypeLookup = 6,              /* table look-up, without interpolation */
  DfTypeStepRightContinuous = 7, /* y[i] for x[i] <= t < x[i + 1] */
  DfTypeStepLeftContinuous = 8   /* y[i] for x[i] < t <= x[i + 1] */
};

/* The pieces of a Subbotin spline join at knots. There are nx + 1: the two ends of the partition,
 * and one strictly inside each cell. On a uniform partition the two end knots may be off by 2^-40
 * (2^-12 in float). innerCondType says how you give them:
 *
 *   DfInnerCondKnotsBit                           innerCond holds all knots
 *   DfInnerCondKnotsBit + DfInnerCondVariantBit   it holds the first and the last inner knot, and
 *                                                 the others are evenly spaced between them
 *
 * For knots at the midpoints of the cells, pass innerCondType 0 and a null innerCond, then set
 * DfParamInnerCondType to DfInnerCondKnotsBit with rud_df_kernel_iEditVal.
 *
 * A misplaced knot gives DfStatusNullInnerCond, and no coefficient is written. So do two points
 * that are adjacent floating-point numbers, like 0.3 and 0.1 + 0.2, since no knot fits between
 * them. Drop one of the two. */
enum {
  DfInnerCondVariantBit = 4, /* has no effect without DfInnerCondKnotsBit */
  DfInnerCondKnotsBit = 8
};

/* Boundary conditions. Pass one constant, or the sum of a ...Left and a ...Right one. Two first
 * derivatives give a clamped spline. All functions of a task share the values in boundaryCond.
 *
 * Periodic natural, Akima and Bessel splines ignore boundaryCond, but with type 0 or 3 it must not
 * be null. Periodic data must end on exactly their first value. The computed sine of 2 pi is not 0,
 * so copy the first value into the last. */
enum {
  DfBoundaryNone = 0,
  DfBoundaryNotAKnot = 1,
  DfBoundaryFreeEnd = 2, /* natural spline: the second derivative is 0 at both ends */
  DfBoundaryFirstDerivLeft = 4,
  DfBoundaryFirstDerivRight = 8,
  DfBoundarySecondDerivLeft = 16,
  DfBoundarySecondDerivRight = 32,
  DfBoundaryPeriodic = 64,
  DfBoundaryQuadEndValue = 128 /* boundaryCond[0] is the value at the first cell's midpoint */
};

/* Creates a task with nx points and ny functions. To give the functions later, pass ny = 0 and a
 * null y. intFlags is 1 if your integer arrays hold 64-bit integers, 0 if they hold 32-bit ones.
 * After DfStatusNoMemory, *task may be an incomplete task, which you must still delete. */
RUD_API int32_t rud_df_kernel_dNewTask1D(DFTask** task, int64_t nx, const double* x,
                                         int64_t partitionHint, int64_t ny, const double* y,
                                         int64_t valueHint, uint32_t intFlags);
RUD_API int32_t rud_df_kernel_sNewTask1D(DFTask** task, int64_t nx, const float* x,
                                         int64_t partitionHint, int64_t ny, const float* y,
                                         int64_t valueHint, uint32_t intFlags);
/* Frees the task and sets *task to null. */
RUD_API int32_t rud_df_kernel_DeleteTask(DFTask** task);

/* Describes the spline to construct. boundaryCond holds the value for the left end, then that for
 * the right. If coeffs is null, the task keeps its current coefficient arrays. */
RUD_API int32_t rud_df_kernel_dEditPPSpline1D(DFTask* task, int64_t order, int64_t type,
                                              int64_t boundaryCondType, const double* boundaryCond,
                                              int64_t innerCondType, const double* innerCond,
                                              double* coeffs, int64_t coeffHint);
RUD_API int32_t rud_df_kernel_sEditPPSpline1D(DFTask* task, int64_t order, int64_t type,
                                              int64_t boundaryCondType, const float* boundaryCond,
                                              int64_t innerCondType, const float* innerCond,
                                              float* coeffs, int64_t coeffHint);

/* Identifiers to set or query one parameter. When you set the values or the coefficients, the task
 * computes at once where each function's part begins. Set counts, hints, order and type first. */
enum {
  DfParamPartition = 1,
  DfParamValues = 2,
  DfParamInnerCond = 3,
  DfParamBoundaryCond = 4,
  DfParamCoeffs = 5,

  DfParamPointCount = 14,
  DfParamPartitionHint = 15,
  DfParamFunctionCount = 16,
  DfParamValueHint = 17,
  DfParamSplineOrder = 18,
  DfParamSplineType = 19, /* 0 to 5 */
  DfParamInnerCondType = 20,
  DfParamBoundaryCondType = 21,
  DfParamCoeffHint = 22,
  DfParamAuxFlag = 23 /* 0 or 1, for the caller's own use */
};

RUD_API int32_t rud_df_kernel_dEditPtr(DFTask* task, int64_t id, const double* pointer);
RUD_API int32_t rud_df_kernel_sEditPtr(DFTask* task, int64_t id, const float* pointer);
RUD_API int32_t rud_df_kernel_dQueryPtr(const DFTask* task, int64_t id, double** pointer);
RUD_API int32_t rud_df_kernel_sQueryPtr(const DFTask* task, int64_t id, float** pointer);

/* The values or coefficients of one function. */
RUD_API int32_t rud_df_kernel_dEditIdxPtr(DFTask* task, int64_t id, int64_t index,
                                          const double* pointer);
RUD_API int32_t rud_df_kernel_sEditIdxPtr(DFTask* task, int64_t id, int64_t index,
                                          const float* pointer);
RUD_API int32_t rud_df_kernel_dQueryIdxPtr(const DFTask* task, int64_t id, int64_t index,
                                           double** pointer);
RUD_API int32_t rud_df_kernel_sQueryIdxPtr(const DFTask* task, int64_t id, int64_t index,
                                           float** pointer);

RUD_API int32_t rud_df_kernel_iEditVal(DFTask* task, int64_t id, int64_t value);
/* value is an integer of the width that the task's intFlags give. */
RUD_API int32_t rud_df_kernel_iQueryVal(const DFTask* task, int64_t id, void* value);

/* ---- Splines --------------------------------------------------------------------------------- */

/* Each of these constructs the splines of all functions and writes their coefficients, on the
 * calling thread. method must be 0 for linear and natural cubic splines; the others ignore it, and
 * all ignore reserved. The points must increase, but this is not checked. After changing the order,
 * type or point count, set the coefficient array again: if the coefficients of two functions would
 * overlap, the status is DfStatusNullCoeffs. */
#define RUD_DF_SPLINE(name)                                                                 \
  RUD_API int32_t rud_df_kernel_dDF##name##Spline1D(                                        \
      const DFTask* task, int64_t reserved, int64_t method, const ThreadServices* threads); \
  RUD_API int32_t rud_df_kernel_sDF##name##Spline1D(                                        \
      const DFTask* task, int64_t reserved, int64_t method, const ThreadServices* threads);

RUD_DF_SPLINE(Linear)
/* Quadratic splines with a continuous slope. DfTypeDefault has a parabola on each cell and needs
 * DfBoundaryQuadEndValue; an error in that value spreads undamped through all cells. DfTypeSubbotin
 * has a parabola around each point, from knot to knot; it needs DfInnerCondKnotsBit and a first or
 * second derivative at each end.
 *
 * In both, a cell r times shorter than its neighbours makes the rounding errors of the values r
 * times larger: merge points that nearly coincide, or use a cubic spline. On a uniform partition
 * Subbotin's slopes lose digits if the step is small compared with |x|: shift x towards 0. */
RUD_DF_SPLINE(Quadratic)
/* The classic cubic spline, with continuous first and second derivatives. DfBoundaryNotAKnot needs
 * at least 3 points, and gives a parabola for exactly 3. With periodic ends and 4 or more points,
 * differing first and last values give DfStatusPeriodicMismatch, but all coefficients are
 * written. */
RUD_DF_SPLINE(NaturalCubic)
/* A cubic spline from the second derivatives at the nx - 2 inner points, given in innerCond and
 * shared by all functions. If periodic, boundaryCond[0] is the second derivative at the ends. */
RUD_DF_SPLINE(DefaultCubic)
/* Likewise from the first derivatives. If periodic, the slope at both ends is boundaryCond[0]. */
RUD_DF_SPLINE(HermiteCubic)
/* Needs at least 5 points, and is the only cubic that accepts DfBoundaryNone. It doesn't overshoot
 * at a jump between flat stretches of three or more points each; on shorter stretches it may.
 *
 * The result depends on the units. Where the slopes of neighbouring cells differ by less than 1e-10
 * (1e-6 in float), the spline takes their unweighted mean and overshoots at a jump. Rescale x or y
 * so that the slopes are near 1: count time in days, say, not in nanoseconds. */
RUD_DF_SPLINE(AkimaCubic)
/* Needs at least 4 points. The slope at a point is that of the parabola through it and its two
 * neighbours. */
RUD_DF_SPLINE(BesselCubic)

/* ---- Cell search ----------------------------------------------------------------------------- */

/* A search finds the number of the cell that contains a site s. It is i if x[i - 1] <= s < x[i], 0
 * if s < x[0], nx - 1 if s equals x[nx - 1], and nx if s is larger. A NaN may get any cell and
 * raise the floating-point exception "invalid". Searching for an infinite or distant site does not
 * raise it. */

/* siteHint: 0 or one of these. With DfSitesUniform the last site is computed like the others, and
 * rounding may leave it short of the one you gave. Pass a full array if it must be exact, as at the
 * jump of a step function. The two ends must be equal or a finite distance apart. */
enum {
  DfSitesUniform = 4, /* evenly spaced; the array holds only the first and the last site */
  DfSitesSorted = 64  /* in ascending order; this is not checked */
};

/* searchHint is null or an array of five numbers. Set searchHint[1] to 0, or to DfSearchHintPeak if
 * most sites are near one point; searchHint[4] is then the index of that point. */
enum { DfSearchHintPeak = 1 };

/* Your own search for *n sites (doubles or floats). Write their cells, and set flags[i] to nonzero
 * where cells[i] is final, or return DfSearchAllCellsFound if all are. The library corrects the
 * cells that are not final, with one exception: on a non-uniform partition a site equal to x[i] may
 * keep cell i, which ends there (also for i = 0). A negative return value stops the computation. */
typedef int32_t (*DfSearchCallback)(const int64_t* n, const void* sites, int64_t* cells,
                                    int32_t* flags, void* params);
enum { DfSearchAllCellsFound = 1000 };

/* Finds the cells of all sites. cells holds 32-bit or 64-bit integers, as the task's intFlags say;
 * but in float without a callback they are always 32-bit. method is ignored. */
RUD_API int32_t rud_df_kernel_dDFSearch1D(const DFTask* task, int64_t method, int64_t siteCount,
                                          const double* sites, int64_t siteHint,
                                          const double* searchHint, void* cells,
                                          DfSearchCallback searchCb, void* searchParams,
                                          const ThreadServices* threads);
RUD_API int32_t rud_df_kernel_sDFSearch1D(const DFTask* task, int64_t method, int64_t siteCount,
                                          const float* sites, int64_t siteHint,
                                          const float* searchHint, void* cells,
                                          DfSearchCallback searchCb, void* searchParams,
                                          const ThreadServices* threads);

/* The individual search methods, which need no task. step is the mean step of the partition, for
 * Uniform, QuasiUniform and UniUserDef. Sorted keeps its position in *lastCell from call to call;
 * start with 0. UserDef and UniUserDef call searchCb, and need room for siteCount integers in
 * flags. searchHint, spareCount, spare and intFlags are ignored. */
#define RUD_DF_SEARCH_OF(t, T, name)                                                        \
  RUD_API int32_t rud_df_kernel_##t##DF##name(                                              \
      int32_t nx, const T* x, int32_t siteCount, const T* sites, int32_t* lastCell, T step, \
      const T* searchHint, int32_t spareCount, const void* spare, int32_t* cells,           \
      uint32_t intFlags, DfSearchCallback searchCb, void* searchParams, int32_t* flags);
#define RUD_DF_SEARCH(name)                     \
  RUD_DF_SEARCH_OF(d, double, name##Search1D)   \
  RUD_DF_SEARCH_OF(d, double, name##Search1D32) \
  RUD_DF_SEARCH_OF(s, float, name##Search1D)    \
  RUD_DF_SEARCH_OF(s, float, name##Search1D32)

/* x holds only the two ends. By rounding, a site very near a point may get the adjacent cell. */
RUD_DF_SEARCH(Uniform)
RUD_DF_SEARCH(QuasiUniform)
RUD_DF_SEARCH(Sorted)
RUD_DF_SEARCH(Peak)
RUD_DF_SEARCH(Hybrid)
RUD_DF_SEARCH(UserDef)
RUD_DF_SEARCH(UniUserDef) /* x holds only the two ends */

/* ---- Interpolation --------------------------------------------------------------------------- */

/* computeType: 0 or one of these. */
enum {
  DfComputeCells = 2,    /* also write the cells of the sites */
  DfComputeFromCells = 4 /* read the cells instead of searching for them */
};

/* Your own interpolation or extrapolation at *n sites (doubles or floats). Write result r of
 * function f at site i to values[(f * *n + i) * m + r], where m is the number of results (see
 * below). cells holds the indices of the spline's pieces, counted from 0; for step functions and
 * look-up it holds cell numbers as a search gives them. A negative return value stops the
 * computation. */
typedef int32_t (*DfInterpCallback)(const int64_t* n, const int64_t* cells, const void* sites,
                                    void* values, void* params);

/* Evaluates the splines of all functions at all sites. derivFlags has derivCount entries; a nonzero
 * derivFlags[k] asks for the k-th derivative, and k = 0 is the value. If no flag is set, only the
 * value is computed. With m results per function and site, result r of function f at site i is
 *
 *   results[(f * m + r) * siteCount + i]   for resultHint DfStorageDefault or DfStorageInterleaved
 *   results[(f * siteCount + i) * m + r]   for resultHint DfStorageRows or DfStorageSeparate
 *
 * leftExtrapCb replaces the spline below x[0], rightExtrapCb above the last point, and interpCb in
 * between. They may run on several threads at once. Where a callback is null the spline is used,
 * and it extrapolates with the polynomials of its end pieces. An infinite site may give NaN.
 * Missing coefficients (for step functions and look-up, values) are an error only if a site needs
 * them; some results may be written by then.
 *
 * derivFlags holds 32-bit or 64-bit integers, as the task's intFlags say. So does cells if it is an
 * output and one of those three callbacks is given; otherwise it is 32-bit. method is ignored. */
RUD_API int32_t rud_df_kernel_dDFInterpolate1D(
    const DFTask* task, int64_t computeType, int64_t method, int64_t siteCount, const double* sites,
    int64_t siteHint, int64_t derivCount, const void* derivFlags, const double* searchHint,
    double* results, int64_t resultHint, void* cells, DfInterpCallback leftExtrapCb,
    void* leftExtrapParams, DfInterpCallback rightExtrapCb, void* rightExtrapParams,
    DfInterpCallback interpCb, void* interpParams, DfSearchCallback searchCb, void* searchParams,
    const ThreadServices* threads);
RUD_API int32_t rud_df_kernel_sDFInterpolate1D(
    const DFTask* task, int64_t computeType, int64_t method, int64_t siteCount, const float* sites,
    int64_t siteHint, int64_t derivCount, const void* derivFlags, const float* searchHint,
    float* results, int64_t resultHint, void* cells, DfInterpCallback leftExtrapCb,
    void* leftExtrapParams, DfInterpCallback rightExtrapCb, void* rightExtrapParams,
    DfInterpCallback interpCb, void* interpParams, DfSearchCallback searchCb, void* searchParams,
    const ThreadServices* threads);

/* ---- Integration ----------------------------------------------------------------------------- */

/* Your own integration over one part of an interval: the part below, inside or above the partition.
 * *count is 1, each limit is one double or float, and lower <= upper. Write the integral of every
 * function f to results[f]. Both cells are 0 for the part below and nx for the part above; for the
 * part inside they are the cells of the whole interval's limits. A negative return value stops the
 * computation; a positive one may be returned as its status. */
typedef int32_t (*DfIntegCallback)(const int64_t* count, const int64_t* lowerCells,
                                   const void* lowerLimits, const int64_t* upperCells,
                                   const void* upperLimits, void* results, void* params);

/* Integrates the splines of all ny functions from leftLimits[i] to rightLimits[i]. Reversed limits
 * change the sign. A NaN limit gives NaN, and an infinite one may. The layout differs from that of
 * interpolation: integral i of function f is
 *
 *   results[i * ny + f]           for resultHint DfStorageDefault or DfStorageInterleaved
 *   results[f * limitCount + i]   for resultHint DfStorageRows or DfStorageSeparate
 *
 * The left and the right limits each have their own hints, like sites. A spline is extrapolated
 * with its end pieces, a step function with its first or last value. DfTypeStepLeftContinuous is
 * integrated as y[i + 1] between x[i] and x[i + 1], although interpolation gives y[i] there. A
 * look-up can't be integrated.
 *
 * The callbacks integrate the part of an interval below x[0], the part above the last point and the
 * part in between, and are called in this order. Where a callback is null the spline is used. Only
 * then are coefficients needed, and missing ones are reported at the first such part. With 4096 or
 * more intervals, callbacks may run on several threads at once. If the call fails midway, the
 * integrals that were finished stay in results.
 *
 * Short intervals lose digits. The error is about the integrand times one ulp (unit in the last
 * place) of the largest of these: the limits, the two ends of their cell and, on a uniform
 * partition, x[0]. In float, the integral over [1, 1.001] in a cell from -1000 to 1000 is 2 % low.
 *
 * method is ignored. */
RUD_API int32_t rud_df_kernel_dDFIntegrate1D(const DFTask* task, int64_t method, int64_t limitCount,
                                             const double* leftLimits, int64_t leftLimitHint,
                                             const double* rightLimits, int64_t rightLimitHint,
                                             const double* leftSearchHint,
                                             const double* rightSearchHint, double* results,
                                             int64_t resultHint, DfIntegCallback leftExtrapCb,
                                             void* leftExtrapParams, DfIntegCallback rightExtrapCb,
                                             void* rightExtrapParams, DfIntegCallback integCb,
                                             void* integParams, DfSearchCallback searchCb,
                                             void* searchParams, const ThreadServices* threads);
RUD_API int32_t rud_df_kernel_sDFIntegrate1D(
    const DFTask* task, int64_t method, int64_t limitCount, const float* leftLimits,
    int64_t leftLimitHint, const float* rightLimits, int64_t rightLimitHint,
    const float* leftSearchHint, const float* rightSearchHint, float* results, int64_t resultHint,
    DfIntegCallback leftExtrapCb, void* leftExtrapParams, DfIntegCallback rightExtrapCb,
    void* rightExtrapParams, DfIntegCallback integCb, void* integParams, DfSearchCallback searchCb,
    void* searchParams, const ThreadServices* threads);

#ifdef __cplusplus
}
#endif

#endif
