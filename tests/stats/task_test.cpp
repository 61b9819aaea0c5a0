// The life of a task and the addresses in it.
#include <gtest/gtest.h>

#include "stats/task_access.h"
#include "tests/support/allocation.h"

namespace rud {
namespace {

TEST(SSTask, CreationChecksWhatItIsGiven) {
  const std::int32_t zero = 0, three = 3, rows = SsStorageRows, both = 0x10001;
  // These are read with width 1, as 64-bit integers. The low 32 bits of tooWide alone are a valid
  // storage, so it is refused only if the whole value is checked before narrowing.
  const std::int64_t wide = 3, wideRows = SsStorageRows, tooWide = SsStorageRows + (1LL << 32);
  const double x[9] = {};
  // Storage and count are required only together with observations: a task without any of the
  // three is valid, while observations without storage or with a count of zero are refused. The
  // dimension is needed in either case.
  const struct {
    const void *dimension, *count, *storage;
    const double* observations;
    std::uint32_t width;
    std::int32_t status;
  } cases[] = {
      {nullptr, nullptr, nullptr, x, 0, SsStatusBadDimension},
      {&zero, &three, &rows, x, 0, SsStatusBadDimension},
      {&three, &three, nullptr, x, 0, SsStatusNullStorage},
      {&three, &three, &both, x, 0, SsStatusBadStorage},
      {&three, nullptr, &rows, x, 0, SsStatusBadObservationCount},
      {&three, &zero, &rows, x, 0, SsStatusBadObservationCount},
      {&three, &three, &rows, x, 0, SsStatusOk},
      {&three, nullptr, nullptr, nullptr, 0, SsStatusOk},
      {&wide, &wide, &tooWide, x, 1, SsStatusBadStorage},
      {&wide, &wide, &wideRows, x, 1, SsStatusOk},
  };
  for (const auto& c : cases) {
    // An address that is not null and is never dereferenced. Finding it unchanged after a refusal
    // proves that a failed creation does not write to the caller's pointer.
    SSTask* const untouched = reinterpret_cast<SSTask*>(8);
    SSTask* task = untouched;
    EXPECT_EQ(__nepdSSNewTask(&task, c.dimension, c.count, c.storage, c.observations, nullptr,
                              nullptr, c.width),
              c.status);
    if (c.status) {
      EXPECT_EQ(task, untouched);
      continue;
    }
    EXPECT_EQ(task->precision, 1u);
    EXPECT_EQ(task->tagByte, 2);
    EXPECT_EQ(task->observations, c.observations);
    // Deletion sets the caller's pointer to null, so a repeated deletion reports a null task
    // instead of freeing it twice.
    EXPECT_EQ(__nepSSDeleteTask(&task), 0);
    EXPECT_EQ(task, nullptr);
    EXPECT_EQ(__nepSSDeleteTask(&task), SsStatusNullTask);
  }
  // Only k = 0 may fail, which means that creation makes a single allocation: from k = 1 on the
  // failing one is never reached.
  forEachFailingAllocation([&](int k) {
    SSTask* task = nullptr;
    const auto status =
        __nepsSSNewTask(&task, &three, nullptr, nullptr, nullptr, nullptr, nullptr, 0);
    EXPECT_EQ(status, k == 0 ? SsStatusNoMemory : SsStatusOk);
    __nepSSDeleteTask(&task);
  });
}

// The task refers to p by address, so p is a member and lives as long as the task. A test may
// delete the task itself, because the destructor's deletion then meets a null pointer and only
// returns a status.
class Editors : public testing::Test {
 protected:
  Editors() { __nepdSSNewTask(&task, &p, nullptr, nullptr, nullptr, nullptr, nullptr, 0); }
  ~Editors() override { __nepSSDeleteTask(&task); }

  std::int32_t p = 3;
  SSTask* task = nullptr;
};

TEST_F(Editors, KnowTheirFields) {
  const double x = 0;
  // Each field belongs to either the real or the integer editor, and the other answers
  // SsStatusBadParamId. A null address gives the field's own status. The id (1LL << 32) + 3 would
  // pass for 3 if it were cut to 32 bits.
  const struct {
    std::int64_t id;
    std::int32_t realNull, integerNull;
    const void* field;
  } cases[] = {
      {0, SsStatusBadParamId, SsStatusBadParamId, nullptr},
      {80, SsStatusBadParamId, SsStatusBadParamId, nullptr},
      {(1LL << 32) + 3, SsStatusBadParamId, SsStatusBadParamId, nullptr},
      {3, SsStatusNullObservations, SsStatusBadParamId, &task->observations},
      {4, SsStatusBadParamId, SsStatusNullStorage, &task->observationStoragePtr},
      {23, SsStatusNullAccumWeights, SsStatusBadParamId, &task->accumWeights},
      {24, SsStatusBadParamId, SsStatusBadQuantileOrderCount, &task->quantileOrderCountPtr},
      {28, SsStatusBadParamId, SsStatusBadGroupIndices, &task->groupIndices},
      {32, SsStatusBadParamId, SsStatusBadGroupIndices, &task->groupSelector},
      {62, SsStatusBadParamId, SsStatusBadStreamParamCount, &task->streamParamCountPtr},
      {64, SsStatusBadParamId, SsStatusBadStreamOrderCount, &task->streamOrderCountPtr},
      {67, SsStatusNullSum, SsStatusBadParamId, &task->sum},
      {76, SsStatusNullMedianAbsDeviation, SsStatusBadParamId, &task->medianAbsDeviation},
      {77, SsStatusNullMeanAbsDeviation, SsStatusBadParamId, &task->meanAbsDeviation},
      {79, SsStatusBadParamId, SsStatusNullStorage, &task->sortedStoragePtr},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(__nepdSSEditTask(task, c.id, nullptr), c.realNull) << c.id;
    EXPECT_EQ(__nepiSSEditTask(task, c.id, nullptr), c.integerNull) << c.id;
    if (!c.field) continue;
    // Real fields are set through the float editor although the task is one of doubles. Editors
    // store just the address, so &x serves for integer fields too.
    const auto edit = c.realNull == SsStatusBadParamId ? __nepiSSEditTask : __nepsSSEditTask;
    EXPECT_EQ(edit(task, c.id, &x), 0) << c.id;
    EXPECT_EQ(*static_cast<const void* const*>(c.field), &x) << c.id;
  }
  EXPECT_EQ(__nepdSSEditTask(nullptr, 3, &x), SsStatusNullTask);
}

TEST_F(Editors, OfOneSubjectKeepFieldsForNull) {
  double mean[3], sum[3], products[9];
  const std::int32_t storage = SsMatrixStorage1;
  EXPECT_EQ(__nepdSSEditCP(task, mean, sum, products, &storage), 0);
  // Unlike the editor of a single field, this one accepts null and leaves the field as it is, so
  // one can be changed without repeating the others.
  EXPECT_EQ(__nepdSSEditCP(task, nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(task->mean, mean);
  EXPECT_EQ(task->sum, sum);
  EXPECT_EQ(task->crossProduct, products);
  EXPECT_EQ(task->crossProductStoragePtr, &storage);
  EXPECT_EQ(__nepdSSEditCP(nullptr, mean, sum, products, &storage), SsStatusNullTask);
}

TEST_F(Editors, DeletionReleasesWhatAMethodKeeps) {
  // Static, because a lambda that serves as a plain function pointer cannot capture. It is set to
  // zero separately so that a repeated run in the same process counts afresh.
  static int released;
  released = 0;
  const auto release = [](SSTask* task) {
    ++released;
    EXPECT_EQ(task->basicBuffer, nullptr);
  };
  EXPECT_TRUE(registerCleanup(*task, release));
  // Registering the same cleanup again is turned down, so deletion runs it once, while the task
  // can still be read.
  EXPECT_FALSE(registerCleanup(*task, release));
  EXPECT_EQ(__nepSSDeleteTask(&task), 0);
  EXPECT_EQ(released, 1);
}

}  // namespace
}  // namespace rud
