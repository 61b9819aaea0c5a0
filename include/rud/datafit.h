/* Data fitting: splines through the values of functions of one variable, and what they are at any
 * other place.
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
 * A task describes arrays that stay the caller's: the partition x[0] < x[1] < ..., the values of
 * the functions at these points, and the coefficients of their splines. It must not change while a
 * computation reads it. Names with d work on double, those with s on float. In float, subtract an
 * origin from points that lie far from 0, and give cubic splines steps between about 1e-12 and 1e13
 * for values near 1. Beyond that their coefficients overflow or underflow, so change the unit of x.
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
  DfStatusBadMethod = -1002,     /* also: a quadratic spline of a type beyond 1 */
  DfStatusBadPointCount = -1004, /* too few points, or 2^31 and more */
  DfStatusNullPartition = -1005,
  DfStatusBadPartitionHint = -1006,
  DfStatusBadFunctionCount = -1007,
  DfStatusNullValues = -1008, /* no values, or not for every function */
  DfStatusBadValueHint = -1009,
  DfStatusBadSplineOrder = -1010,
  DfStatusBadSplineType = -1011, /* no such spline of this order */
  DfStatusBadInnerCondType = -1012,
  DfStatusNullInnerCond = -1013,       /* also: knots out of place */
  DfStatusBadBoundaryCondType = -1014, /* this spline can't have these conditions */
  DfStatusNullBoundaryCond = -1015,
  DfStatusNullCoeffs = -1016, /* a function has no coefficients, or too little room */
  DfStatusBadCoeffHint = -1017,
  DfStatusPeriodicMismatch = -1018, /* the first and the last value differ */
  DfStatusBadParamId = -1019,
  DfStatusBadIndex = -1020,
  DfStatusLookupMiss = -1022,       /* a site is no point of the partition */
  DfStatusLookupDerivCount = -1024, /* a look-up gives one result a site ... */
  DfStatusLookupDerivOrder = -1025, /* ... which is the value */
  DfStatusBadSearchHint = -1026,
  DfStatusBadInterpResultHint = -1028,
  DfStatusBadIntegResultHint = -1034,
  DfStatusBadAuxFlag = -1036,
  DfStatusNullOutput = -1037,  /* an array or a callback that the call needs is missing */
  DfStatusSolveFailure = -1500 /* no slopes: points coincide, or are out of order */
};

/* ---- Tasks ----------------------------------------------------------------------------------- */

typedef struct DFTask DFTask;

/* The partition. */
enum {
  DfPartitionHintNone = 0,
  DfPartitionHintGeneral = 1,
  DfPartitionHintQuasiUniform = 2, /* nearly equal steps: speeds the search up */
  DfPartitionUniform = 4           /* equal steps; the array holds the two ends alone */
};

/* Values and coefficients of several functions. */
enum {
  DfStorageDefault = 0,      /* one row a function */
  DfStorageRows = 16,        /* the same */
  DfStorageInterleaved = 32, /* values: a row for each point. Coefficients: as default */
  DfStorageSeparate = 128    /* an array for each function, set by ...EditIdxPtr */
};

/* The order of a spline is the number of its coefficients for each cell, the interval between two
 * points: those of 1, (t - x[i]), (t - x[i])^2 ... come one after the other, cell by cell.
 * A Subbotin spline has a piece for each point instead, 3 * nx coefficients in all: piece j reaches
 * from knot j to knot j + 1 and is in powers of (t - x[j]). */
enum {
  DfOrderNonPolynomial = 0, /* step functions and look-up, by type; or callbacks alone */
  DfOrderLinear = 2,
  DfOrderQuadratic = 3,
  DfOrderCubic = 4
};

/* A look-up wants sites that are exactly points. On a uniform partition point i is computed as
 * i * step + x[0], and a site between the ends may also be up to 2^-40 away from it, in a float
 * task 2^-12. If that holds for several points, the nearest counts. */
enum {
  DfTypeDefault = 0, /* 2 to 5 are further cubic splines */
  DfTypeSubbotin = 1,
  DfTypeLookup = 6,              /* the values themselves, at the points alone */
  DfTypeStepRightContinuous = 7, /* y[i] from x[i] on */
  DfTypeStepLeftContinuous = 8   /* y[i] up to x[i + 1] */
};

/* The nx + 1 knots of a Subbotin spline: the two ends, and one strictly between every two points.
 * On a uniform partition the ends may be off by 2^-40, those of a float task by 2^-12.
 *
 *   DfInnerCondKnotsBit                           innerCond holds them all
 *   DfInnerCondKnotsBit + DfInnerCondVariantBit   it holds the first and the last inner knot, and
 *                                                 the others have equal steps between
 *
 * For knots midway between the points, describe the spline without inner conditions, then set
 * DfParamInnerCondType to DfInnerCondKnotsBit with rud_df_kernel_iEditVal.
 *
 * A knot out of place gives DfStatusNullInnerCond, and no coefficient is written. So do two points
 * that are neighbouring floating-point numbers, like 0.3 and 0.1 + 0.2, since no knot fits between
 * them. Drop one of the two. */
enum {
  DfInnerCondVariantBit = 4, /* means nothing without the other */
  DfInnerCondKnotsBit = 8
};

/* Conditions at the ends: one of the first three or the last two, or the sum of one for the left
 * and one for the right end. The same values serve all functions.
 *
 * Periodic natural, Akima and Bessel splines read no boundaryCond; with the types 0 and 3 they
 * still refuse a null one. Periodic data must end on exactly their first value. The computed sine
 * of 2 pi is not 0, so copy the first value into the last. */
enum {
  DfBoundaryNone = 0,
  DfBoundaryNotAKnot = 1,
  DfBoundaryFreeEnd = 2, /* the second derivative is 0 */
  DfBoundaryFirstDerivLeft = 4,
  DfBoundaryFirstDerivRight = 8,
  DfBoundarySecondDerivLeft = 16,
  DfBoundarySecondDerivRight = 32,
  DfBoundaryPeriodic = 64,
  DfBoundaryQuadEndValue = 128 /* boundaryCond[0] is the value in the middle of the first cell */
};

/* nx points, ny functions (0 and a null y: none yet). intFlags is 1 when the caller's integer
 * arrays hold 64-bit integers, 0 when they hold 32-bit ones. When memory is short the handle may
 * hold a part of a task, to be deleted. */
RUD_API int32_t rud_df_kernel_dNewTask1D(DFTask** task, int64_t nx, const double* x,
                                         int64_t partitionHint, int64_t ny, const double* y,
                                         int64_t valueHint, uint32_t intFlags);
RUD_API int32_t rud_df_kernel_sNewTask1D(DFTask** task, int64_t nx, const float* x,
                                         int64_t partitionHint, int64_t ny, const float* y,
                                         int64_t valueHint, uint32_t intFlags);
/* Sets the pointer to null. */
RUD_API int32_t rud_df_kernel_DeleteTask(DFTask** task);

/* All that a construction needs besides the functions. boundaryCond holds the value for the left
 * and the one for the right end; a null coeffs leaves the coefficients as they are. */
RUD_API int32_t rud_df_kernel_dEditPPSpline1D(DFTask* task, int64_t order, int64_t type,
                                              int64_t boundaryCondType, const double* boundaryCond,
                                              int64_t innerCondType, const double* innerCond,
                                              double* coeffs, int64_t coeffHint);
RUD_API int32_t rud_df_kernel_sEditPPSpline1D(DFTask* task, int64_t order, int64_t type,
                                              int64_t boundaryCondType, const float* boundaryCond,
                                              int64_t innerCondType, const float* innerCond,
                                              float* coeffs, int64_t coeffHint);

/* One parameter at a time. Pointers to values and coefficients are spread over the functions at
 * once: set counts, hints, order and type before them. */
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

/* Each fills the coefficients of all functions. method has to be 0 for linear and natural cubic
 * splines; nothing else reads it, nor reserved. The library computes them on the calling thread.
 * Nothing tests that the points increase. After a change of order, type or point count, set the
 * coefficients again: rows that would run into each other are refused. */
#define RUD_DF_SPLINE(name)                                                                 \
  RUD_API int32_t rud_df_kernel_dDF##name##Spline1D(                                        \
      const DFTask* task, int64_t reserved, int64_t method, const ThreadServices* threads); \
  RUD_API int32_t rud_df_kernel_sDF##name##Spline1D(                                        \
      const DFTask* task, int64_t reserved, int64_t method, const ThreadServices* threads);

RUD_DF_SPLINE(Linear)
/* With a continuous slope. DfTypeDefault: a parabola on each cell; its one condition is
 * DfBoundaryQuadEndValue, and an error in that value runs through all cells without fading.
 * DfTypeSubbotin: a parabola around each point, from knot to knot; it needs DfInnerCondKnotsBit and
 * a first or second derivative at each end.
 *
 * In both, a cell r times shorter than its neighbours makes the rounding errors of the values r
 * times larger: merge points that nearly coincide, or take a cubic spline. On a uniform partition
 * Subbotin's slopes lose digits if the step is small beside the points: subtract an origin. */
RUD_DF_SPLINE(Quadratic)
/* The classic cubic spline, with continuous first and second derivatives. DfBoundaryNotAKnot needs
 * 3 points, and makes a parabola of just 3. Periodic: from 4 points on, a function that doesn't end
 * where it begins gives DfStatusPeriodicMismatch, but all coefficients are written. */
RUD_DF_SPLINE(NaturalCubic)
/* From the second derivatives at the inner points, which innerCond holds for all functions alike.
 * Periodic: the second derivative at both ends is boundaryCond[0]. */
RUD_DF_SPLINE(DefaultCubic)
/* From the first derivatives there. Periodic: that at both ends is boundaryCond[0]. */
RUD_DF_SPLINE(HermiteCubic)
/* From 5 points on; the only one that takes DfBoundaryNone. A jump between level stretches of three
 * points or more stays within its cell; a shorter stretch may swing.
 *
 * The result depends on the units. Where the slopes of neighbouring cells differ by less than
 * 1e-10, in float 1e-6, the spline takes their plain mean and overshoots at a jump. Rescale x or y
 * so that the slopes are near 1: count time in days, say, not in nanoseconds. */
RUD_DF_SPLINE(AkimaCubic)
/* From 4 points on. The slope at a point is that of the parabola through it and its neighbours. */
RUD_DF_SPLINE(BesselCubic)

/* ---- Cells ----------------------------------------------------------------------------------- */

/* The cell of a site s: 0 below x[0], i where x[i - 1] <= s < x[i], nx - 1 at x[nx - 1], nx above
 * it. A NaN gets any of these, and may raise the floating-point exception "invalid"; the search for
 * an infinite or distant site does not. */

/* With DfSitesUniform even the last site is computed, and rounding may leave it short of the given
 * one. List the sites if it has to be exact, as for a step function that jumps there. */
enum {
  DfSitesUniform = 4, /* equal steps; the array holds the first and the last site alone */
  DfSitesSorted = 64  /* in ascending order */
};

/* A search hint is null or an array of five numbers: number 1 is 0, or DfSearchHintPeak when most
 * sites are near one point, whose index is number 4. */
enum { DfSearchHintPeak = 1 };

/* The caller's own search for *n sites, doubles or floats. It sets the cells, and a flag that is
 * not 0 for each that is final. The others are corrected, except that a site on a point x[i] of a
 * partition that isn't uniform may keep cell i, the one that ends there: x[0] may keep cell 0. Or
 * it returns DfSearchAllCellsFound: all are final. A negative result ends the computation. */
typedef int32_t (*DfSearchCallback)(const int64_t* n, const void* sites, int64_t* cells,
                                    int32_t* flags, void* params);
enum { DfSearchAllCellsFound = 1000 };

/* The cells of all sites. They are integers of the width that the task's intFlags give; but those
 * of a float task are 32-bit ones without a callback. method is not read. */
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

/* The single methods. step is the mean step of the partition. lastCell carries a sorted search on
 * from call to call and starts at 0. flags has room for siteCount integers. These three serve the
 * methods that need them; nothing reads searchHint, spareCount, spare and intFlags. */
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

/* For a partition given by its two ends. A site next to a point may get the cell beyond it. */
RUD_DF_SEARCH(Uniform)
RUD_DF_SEARCH(QuasiUniform)
RUD_DF_SEARCH(Sorted)
RUD_DF_SEARCH(Peak)
RUD_DF_SEARCH(Hybrid)
RUD_DF_SEARCH(UserDef)
RUD_DF_SEARCH(UniUserDef) /* for a partition given by its two ends */

/* ---- Interpolation --------------------------------------------------------------------------- */

enum {
  DfComputeCells = 2,    /* the cells of the sites too */
  DfComputeFromCells = 4 /* the caller knows the cells; nothing is searched */
};

/* The caller's own function for *n sites, doubles or floats. The result r of function f at site i
 * goes to values[(f * *n + i) * results + r], with results the number of flags set in the call.
 * cells are the indices of the spline's pieces, counted from 0; for step functions and look-up, the
 * cells as a search gives them. A negative result ends the computation. */
typedef int32_t (*DfInterpCallback)(const int64_t* n, const int64_t* cells, const void* sites,
                                    void* values, void* params);

/* The splines of all functions at all sites. Where derivFlags[k] is not 0, the derivative of order
 * k is computed, the value being number 0; without a flag, the value alone. The result r of
 * function f at site i goes, with the number of flags set for the number of results, to
 *
 *   results[(f * number + r) * siteCount + i]   resultHint DfStorageDefault or DfStorageInterleaved
 *   results[(f * siteCount + i) * number + r]   resultHint DfStorageRows or DfStorageSeparate
 *
 * The callbacks replace the spline below x[0], above the last point, and between them; a null one
 * leaves it, and beyond the ends the spline goes on as it is in the end cells. They may run on
 * several threads at once.
 *
 * cells holds 32-bit integers; but those that a call with such callbacks writes have the width that
 * the task's intFlags give, as derivFlags has. method is not read. */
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

/* The caller's own integrals over one part of an interval: *count is 1, the limits are a double or
 * a float each, and the lower is never above the upper. That of function f goes to results[f], for
 * every function. The cells are 0 for a part below the partition and nx for one above it; for the
 * part inside they are those of the whole interval's limits. A negative result ends the
 * computation; a positive one may become its status. */
typedef int32_t (*DfIntegCallback)(const int64_t* count, const int64_t* lowerCells,
                                   const void* lowerLimits, const int64_t* upperCells,
                                   const void* upperLimits, void* results, void* params);

/* The integrals of the splines of all ny functions from leftLimits[i] to rightLimits[i]: negated
 * where the right limit is the lower one, NaN where a limit is. That of function f goes, unlike the
 * results of an interpolation, to
 *
 *   results[i * ny + f]           resultHint DfStorageDefault or DfStorageInterleaved
 *   results[f * limitCount + i]   resultHint DfStorageRows or DfStorageSeparate
 *
 * Each side has its own hints, as for sites. Beyond the ends the spline goes on as it is in the end
 * cells, a step function with its first or last value. Between x[i] and x[i + 1] the integral of a
 * DfTypeStepLeftContinuous takes y[i + 1], where interpolation gives y[i]. A look-up has none.
 *
 * The callbacks take the part of an interval below x[0], the part above the last point and the part
 * between them, in this order; a null one leaves its part to the spline. Coefficients are needed
 * only for such a part, and their absence is reported when the first is met. From 4096 intervals
 * on, callbacks may run on several threads at once. After a failure among the intervals, those that
 * were finished keep their integrals.
 *
 * Short intervals lose digits: the error is about the integrand times one unit in the last place of
 * the largest of the limits, the two ends of their cell and, in a uniform partition, x[0]. In
 * single precision, [1, 1.001] in a cell from -1000 to 1000 comes out 2 % low.
 *
 * method is not read. */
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
