/*
 * Checks the life of a spline task through the exported calls: a task is created over a partition
 * and function values, edited by pointer or by integer, described as a spline, built, and deleted.
 * Handle creates a task for a test and deletes it at the end of the scope. A pointer edit spreads
 * one address over the functions as a storage hint asks, and the build refuses a task whose
 * pointers do not reach each function. The tests look at statuses and at addresses in shared
 * static arrays, not at computed coefficients.
 */
#include "tests/datafit/task.h"

#include "tests/support/allocation.h"

namespace rud {
namespace {

// Static storage makes these zero; the tests compare addresses into them, not contents. The sizes
// cover the widest layout asked for: three functions of 11 values reach y + 33, three of 44
// coefficients reach c + 132.
double x[11], y[40], c[200], condition[12];

// Owns one task and converts to DFTask*, so that it can be passed to the calls directly. A copy
// would hold the same pointer and delete it a second time: keep a handle where it was made.
struct Handle {
  DFTask* task = nullptr;

  // EXPECT_EQ, since ASSERT_EQ returns and cannot stand in a constructor. Zero functions need a
  // null value pointer: creation refuses values that belong to no function.
  Handle(std::int64_t nx, std::int64_t ny, std::int64_t valueHint = 0, std::uint32_t intFlags = 0) {
    EXPECT_EQ(rud_df_kernel_dNewTask1D(&task, nx, x, 0, ny, ny ? y : nullptr, valueHint, intFlags),
              DfStatusOk);
  }
  ~Handle() { rud_df_kernel_DeleteTask(&task); }
  operator DFTask*() const { return task; }
};

// Most rows hold several faults at once, and the status tells which check comes first. In the
// third row the partition is null, its hint is 3 and the values are missing, yet the null
// partition is reported.
TEST(Task, CreationChecksInOrder) {
  const struct {
    std::int64_t nx;
    const double* x;
    std::int64_t partitionHint, ny;
    const double* y;
    std::int64_t valueHint;
    std::int32_t status;
  } cases[] = {
      {1, nullptr, 3, 1, nullptr, 1, DfStatusBadPointCount},
      {-5, x, 0, 1, y, 0, DfStatusBadPointCount},
      {2, nullptr, 3, 1, nullptr, 1, DfStatusNullPartition},
      {2, x, 3, 1, nullptr, 1, DfStatusBadPartitionHint},
      {2, x, 1, 3, nullptr, 1, DfStatusNullValues},
      {2, x, 1, 0, y, 1, DfStatusBadFunctionCount},
      {2, x, 1, -3, y, 0, DfStatusBadFunctionCount},
      {2, x, 1, 1, y, 1, DfStatusBadValueHint},
  };
  // A marker that is not null and is not dereferenced. A creation refused for its arguments must
  // leave the caller's pointer as it was.
  DFTask* const before = reinterpret_cast<DFTask*>(x);
  for (const auto& c : cases) {
    DFTask* task = before;
    EXPECT_EQ(
        rud_df_kernel_dNewTask1D(&task, c.nx, c.x, c.partitionHint, c.ny, c.y, c.valueHint, 0),
        c.status);
    EXPECT_EQ(task, before);
  }
}

// Deletion clears the caller's pointer, which is how the second call can answer with a status
// instead of freeing again.
TEST(Task, DeletionTakesPlaceOnce) {
  DFTask* task;
  ASSERT_EQ(rud_df_kernel_dNewTask1D(&task, 2, x, 0, 0, nullptr, 0, 0), DfStatusOk);
  EXPECT_EQ(rud_df_kernel_DeleteTask(&task), DfStatusOk);
  EXPECT_EQ(task, nullptr);
  EXPECT_EQ(rud_df_kernel_DeleteTask(&task), DfStatusNullTask);
}

TEST(Task, ShortMemoryLeavesATaskToDelete) {
  forEachFailingAllocation([](int k) {
    // Starts without a value, so at k = 0 creation itself has to store null. This differs from
    // faulty arguments, which leave the pointer alone.
    DFTask* task;
    const std::int32_t status = rud_df_kernel_dNewTask1D(&task, 10, x, 0, 3, y, 0, 0);
    EXPECT_EQ(status, k < 2 ? DfStatusNoMemory : DfStatusOk);
    // At k = 1 creation reports short memory but still hands out a task. It has no values to build
    // from, hence DfStatusNullValues below, and the caller has to delete it. From k = 2 on just
    // the coefficients are missing.
    EXPECT_EQ(task == nullptr, k == 0);
    if (!task) return;
    EXPECT_EQ(rud_df_kernel_dDFLinearSpline1D(task, 0, 0, nullptr),
              k < 2 ? DfStatusNullValues : DfStatusNullCoeffs);
    rud_df_kernel_DeleteTask(&task);
  });
}

TEST(Task, SpreadsPointersOverTheFunctions) {
  const struct {
    std::int64_t hint, type;
    // With 11 points there are 10 cells, and order 4 takes 4 * 10 = 40 coefficients for each
    // function. The Subbotin type takes one group more, 4 * 11 = 44.
    std::int64_t valueStep, coeffStep;  // 0: the caller sets each
  } cases[] = {
      {DfStorageDefault, 0, 11, 40},
      {DfStorageRows, DfTypeSubbotin, 11, 44},
      {DfStorageSeparate, 0, 0, 0},
  };
  for (const auto& s : cases) {
    const Handle task(11, 3, s.hint);
    ASSERT_EQ(rud_df_kernel_dEditPPSpline1D(task, 4, s.type, 0, nullptr, 0, nullptr, c, s.hint),
              DfStatusOk);
    for (std::int64_t i = 0; i < 3; ++i) {
      // x is neither null nor an expected address, so a query that writes nothing is noticed.
      double *values = x, *coeffs = x;
      EXPECT_EQ(rud_df_kernel_dQueryIdxPtr(task, DfParamValues, i, &values), DfStatusOk);
      EXPECT_EQ(rud_df_kernel_dQueryIdxPtr(task, DfParamCoeffs, i, &coeffs), DfStatusOk);
      // The condition reads (i == 0 || step): with separate storage the first function gets the
      // address and the others stay null.
      EXPECT_EQ(values, i == 0 || s.valueStep ? y + i * s.valueStep : nullptr) << s.hint;
      EXPECT_EQ(coeffs, i == 0 || s.coeffStep ? c + i * s.coeffStep : nullptr) << s.hint;
    }
  }
  DFTask* single;
  const float values[6] = {};
  float* second;
  rud_df_kernel_sNewTask1D(&single, 3, values, 0, 2, values, 0, 0);
  EXPECT_EQ(rud_df_kernel_sQueryIdxPtr(single, DfParamValues, 1, &second), DfStatusOk);
  // The step counts elements of the task's own precision: 3 points, so 3 floats.
  EXPECT_EQ(second, values + 3);
  rud_df_kernel_DeleteTask(&single);
}

TEST(Task, PointersAreEditedAndReadBack) {
  const Handle task(4, 2), interleaved(4, 2, DfStorageInterleaved), noFunctions(4, 0);
  double* read;
  for (const std::int64_t id :
       {DfParamPartition, DfParamValues, DfParamInnerCond, DfParamBoundaryCond, DfParamCoeffs}) {
    EXPECT_EQ(rud_df_kernel_dEditPtr(task, id, condition), DfStatusOk);
    EXPECT_EQ(rud_df_kernel_dQueryPtr(task, id, &read), DfStatusOk);
    EXPECT_EQ(read, condition);
  }
  EXPECT_EQ(rud_df_kernel_dEditIdxPtr(task, DfParamValues, 1, y), DfStatusOk);
  EXPECT_EQ(rud_df_kernel_dQueryIdxPtr(task, DfParamValues, 1, &read), DfStatusOk);
  EXPECT_EQ(read, y);

  // The calls run here, from top to bottom, while the array is filled; the loop below just
  // compares. Reordering rows reorders the calls on the shared tasks.
  const struct {
    std::int32_t status, expected;
  } cases[] = {
      {rud_df_kernel_dEditPtr(nullptr, 1, x), DfStatusNullTask},
      {rud_df_kernel_dEditPtr(task, 0, x), DfStatusBadParamId},
      {rud_df_kernel_dEditPtr(task, 6, x), DfStatusBadParamId},
      {rud_df_kernel_dEditPtr(task, DfParamPartition, nullptr), DfStatusNullPartition},
      {rud_df_kernel_dEditPtr(task, DfParamValues, nullptr), DfStatusNullValues},
      {rud_df_kernel_dEditPtr(task, DfParamInnerCond, nullptr), DfStatusNullInnerCond},
      {rud_df_kernel_dEditPtr(task, DfParamBoundaryCond, nullptr), DfStatusNullBoundaryCond},
      {rud_df_kernel_dEditPtr(task, DfParamCoeffs, nullptr), DfStatusNullCoeffs},
      {rud_df_kernel_dEditPtr(noFunctions, DfParamCoeffs, c), DfStatusBadFunctionCount},
      {rud_df_kernel_dEditIdxPtr(task, DfParamPartition, 0, x), DfStatusBadParamId},
      {rud_df_kernel_dEditIdxPtr(interleaved, DfParamValues, 0, y), DfStatusBadValueHint},
      {rud_df_kernel_dEditIdxPtr(task, DfParamValues, 2, y), DfStatusBadIndex},
      {rud_df_kernel_dEditIdxPtr(task, DfParamValues, -1, y), DfStatusBadIndex},
      {rud_df_kernel_dEditIdxPtr(task, DfParamCoeffs, 1, nullptr), DfStatusNullCoeffs},
      {rud_df_kernel_dEditIdxPtr(interleaved, DfParamCoeffs, 1, c), DfStatusBadIndex},  // none yet
      {rud_df_kernel_dQueryPtr(task, 1, nullptr), DfStatusNullOutput},
      {rud_df_kernel_dQueryPtr(task, 6, &read), DfStatusBadParamId},
      {rud_df_kernel_dQueryIdxPtr(interleaved, DfParamCoeffs, 1, &read), DfStatusBadIndex},
      {rud_df_kernel_dQueryIdxPtr(interleaved, DfParamValues, 1, &read), DfStatusBadValueHint},
  };
  for (const auto& c : cases) EXPECT_EQ(c.status, c.expected) << "case " << &c - cases;
  // A null pointer that was stored is an answer, not a fault of the query.
  EXPECT_EQ(rud_df_kernel_dQueryPtr(noFunctions, DfParamValues, &read), DfStatusOk);
  EXPECT_EQ(read, nullptr);
}

TEST(Task, IntegersHaveTheirLimits) {
  const struct {
    std::int64_t id, good, bad;
    std::int32_t status;
  } cases[] = {
      {DfParamPointCount, 2, 1, DfStatusBadPointCount},
      {DfParamPartitionHint, 4, 3, DfStatusBadPartitionHint},
      {DfParamFunctionCount, 1, 0, DfStatusBadFunctionCount},
      {DfParamValueHint, 128, 64, DfStatusBadValueHint},
      {DfParamSplineOrder, 0, -1, DfStatusBadSplineOrder},
      {DfParamSplineType, 5, 6, DfStatusBadSplineType},
      {DfParamInnerCondType, 12, 4, DfStatusBadInnerCondType},
      {DfParamInnerCondType, 2, 3, DfStatusBadInnerCondType},
      {DfParamBoundaryCondType, 12, -1, DfStatusBadBoundaryCondType},
      {DfParamCoeffHint, 32, 8, DfStatusBadCoeffHint},
      {DfParamAuxFlag, 1, 2, DfStatusBadAuxFlag},
      {13, 0, 0, DfStatusBadParamId},
      {24, 0, 0, DfStatusBadParamId},
  };
  // The last argument, 1, makes the second task answer integer queries in 64 bits; the first
  // answers in 32.
  const Handle narrow(4, 1), wide(4, 1, 0, 1);
  for (const auto& c : cases) {
    // All bits are set, so the bytes a query leaves alone can be seen. For the good value 2 the
    // narrow task gives 0xFFFFFFFF00000002, and the wide one must then clear the upper half.
    std::int64_t value = -1;
    EXPECT_EQ(rud_df_kernel_iEditVal(narrow, c.id, c.bad), c.status) << c.id;
    if (c.status == DfStatusBadParamId) {
      EXPECT_EQ(rud_df_kernel_iQueryVal(narrow, c.id, &value), c.status) << c.id;
      continue;
    }
    for (DFTask* task : {narrow.task, wide.task}) {
      EXPECT_EQ(rud_df_kernel_iEditVal(task, c.id, c.good), DfStatusOk) << c.id;
    }
    EXPECT_EQ(rud_df_kernel_iQueryVal(narrow, c.id, &value), DfStatusOk);
    EXPECT_EQ(value, std::int64_t{-1} << 32 | c.good) << "32 bits";
    EXPECT_EQ(rud_df_kernel_iQueryVal(wide, c.id, &value), DfStatusOk);
    EXPECT_EQ(value, c.good) << "64 bits";
  }
}

// Order, type, boundary and inner conditions are taken in turn, and what was stored before a fault
// stays. The third row fails at its boundary values but leaves type 7; the fourth fails later
// still and has already put 0 in its place.
TEST(Task, SplineDescriptionKeepsWhatCameBeforeAFault) {
  const Handle task(4, 1);
  const struct {
    std::int64_t order, type, boundary;
    const double* boundaryValues;
    std::int64_t inner;
    const double* innerValues;
    std::int32_t status;
  } cases[] = {
      {-1, 0, 0, nullptr, 0, nullptr, DfStatusBadSplineOrder},
      {4, -1, 0, nullptr, 0, nullptr, DfStatusBadSplineType},
      {4, 7, 12, nullptr, 0, nullptr, DfStatusNullBoundaryCond},
      {4, 0, 64, nullptr, 1, nullptr, DfStatusNullInnerCond},
      {4, 0, 12, condition, 0, condition, DfStatusBadInnerCondType},
      {3, 0, 2, nullptr, 1, condition, DfStatusOk},
  };
  for (const auto& s : cases) {
    EXPECT_EQ(rud_df_kernel_dEditPPSpline1D(task, s.order, s.type, s.boundary, s.boundaryValues,
                                            s.inner, s.innerValues, c, 0),
              s.status);
    std::int32_t type = -1;
    rud_df_kernel_iQueryVal(task, DfParamSplineType, &type);
    EXPECT_EQ(type == 7, s.type == 7);
  }
}

// The build checks that there is a pointer for each function. Raising the count from 1 to 3 leaves
// the old pointers too few, first for the values and then for the coefficients, until each set is
// given again.
TEST(Task, PointersThatDoNotReachEveryFunctionAreRefused) {
  const Handle task(4, 1);
  const auto build = [&] { return rud_df_kernel_dDFLinearSpline1D(task, 0, 0, nullptr); };
  EXPECT_EQ(build(), DfStatusNullCoeffs);
  rud_df_kernel_dEditPtr(task, DfParamCoeffs, c);
  EXPECT_EQ(build(), DfStatusOk);
  rud_df_kernel_iEditVal(task, DfParamFunctionCount, 3);
  EXPECT_EQ(build(), DfStatusNullValues);
  rud_df_kernel_dEditPtr(task, DfParamValues, y);
  EXPECT_EQ(build(), DfStatusNullCoeffs);
  rud_df_kernel_iEditVal(task, DfParamCoeffHint, DfStorageSeparate);
  // With separate storage this sets the first function alone, so the other two need an edit by
  // index.
  rud_df_kernel_dEditPtr(task, DfParamCoeffs, c);
  rud_df_kernel_dEditIdxPtr(task, DfParamCoeffs, 1, c + 10);
  EXPECT_EQ(build(), DfStatusNullCoeffs);
  rud_df_kernel_dEditIdxPtr(task, DfParamCoeffs, 2, c + 20);
  EXPECT_EQ(build(), DfStatusOk);
  // Cells and functions are counted in 32 bits.
  rud_df_kernel_iEditVal(task, DfParamFunctionCount, (std::int64_t{1} << 32) + 1);
  // The lower 32 bits of this count are 1, which would pass if the count were cut short before the
  // check.
  EXPECT_EQ(build(), DfStatusBadFunctionCount);
  // The function count is still wrong here, so this also shows that the points are checked first.
  rud_df_kernel_iEditVal(task, DfParamPointCount, (std::int64_t{1} << 32) + 4);
  EXPECT_EQ(build(), DfStatusBadPointCount);
}

}  // namespace
}  // namespace rud
