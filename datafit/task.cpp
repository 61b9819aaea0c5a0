// Tasks: creation, editing, queries.

#include "datafit/task.h"

#include <initializer_list>

#include "core/memory.h"

namespace rud {
namespace {

// Builds and maintains the task record that data-fitting computations read: it takes the caller's
// arrays by address, checks arguments and hands back status codes. The work is in templates and
// helpers of the unnamed namespace, and a macro at the end wraps them as entry points for double
// and float. Values and coefficients are reached through two pointer arrays owned by the task,
// which spread builds from the counts, hints and order in force at that moment. Later edits of
// those numbers leave the arrays alone, so the recorded lengths and the check functions stand
// between a changed task and a computation.
bool isOneOf(std::int64_t value, std::initializer_list<std::int64_t> allowed) {
  return std::find(allowed.begin(), allowed.end(), value) != allowed.end();
}
// DfPartitionUniform changes how the partition array is read: Partition then takes x[0] and x[1]
// as the two ends. With the other hints it reads one entry for each point.
bool isPartitionHint(std::int64_t hint) {
  return isOneOf(hint, {DfPartitionHintNone, DfPartitionHintGeneral, DfPartitionHintQuasiUniform,
                        DfPartitionUniform});
}

// Replaces a pointer array: pointer i leads stride bytes times i beyond the first, or nowhere when
// the caller sets them one by one. Without memory there is none any more.
std::int32_t spread(void**& pointers, std::int64_t& length, std::int64_t count, const void* first,
                    std::uint64_t stride, bool separate) {
  // The length drops to 0 before the allocation, so after a failure the bounds checks on it reject
  // each index instead of reaching a null array.
  rud_serv_deallocate(pointers);
  length = 0;
  pointers = Block<void*>::takeZeroed(count).release();
  if (!pointers) return DfStatusNoMemory;
  length = count;
  // Unsigned, since no array is as large as the counts may claim.
  const auto start = reinterpret_cast<std::uintptr_t>(first);
  // With separate storage just the first pointer is filled in. The rest stay null until
  // editPointerOf sets them, and allSet reports a task where one was forgotten.
  for (std::int64_t i = 0; i < (separate ? 1 : count); ++i) {
    pointers[i] = reinterpret_cast<void*>(start + static_cast<std::uintptr_t>(i * stride));
  }
  return DfStatusOk;
}

// Interleaved values need a single pointer, because valuesOf steps through them by the number of
// functions. Otherwise each function gets a row: with 5 points in double precision, function 1
// starts 5 * 8 = 40 bytes after function 0.
template <class T>
std::int32_t setValues(DFTask& task, const void* values) {
  const bool interleaved = task.valueHint == DfStorageInterleaved;
  const std::int64_t count = interleaved ? 1 : std::max<std::int64_t>(task.functionCount, 1);
  return spread(task.valuePtrs, task.valueLength, count, values,
                sizeof(T) * static_cast<std::uint64_t>(task.pointCount),
                task.valueHint == DfStorageSeparate);
}

// A row holds splineOrder coefficients for each piece. There is one piece fewer than points,
// except for Subbotin splines, which have as many pieces as points. Order 4 on 5 points gives 4 *
// 4 = 16 coefficients, or 128 bytes in double precision; a Subbotin spline of the same size takes
// 160.
template <class T>
std::int32_t setCoefficients(DFTask& task, const void* coefficients, std::int64_t hint) {
  if (task.functionCount == 0) return DfStatusBadFunctionCount;
  const std::int64_t pieces = task.pointCount - (task.splineType != DfTypeSubbotin);
  return spread(task.coeffPtrs, task.coeffLength, task.functionCount, coefficients,
                sizeof(T) * static_cast<std::uint64_t>(task.splineOrder) * pieces,
                hint & DfStorageSeparate);
}

// All arguments are checked before anything is allocated, so a rejected call leaves *handle as it
// was. The task keeps the addresses of x and y, so both arrays have to outlive its use.
template <class T>
std::int32_t newTask(DFTask** handle, std::int64_t nx, const T* x, std::int64_t partitionHint,
                     std::int64_t ny, const T* y, std::int64_t valueHint, std::uint32_t intFlags) {
  if (nx < 2) return DfStatusBadPointCount;
  if (!x) return DfStatusNullPartition;
  if (!isPartitionHint(partitionHint)) return DfStatusBadPartitionHint;
  // A count of 0 with no array is accepted and makes a task without values, which can be supplied
  // later through editPointer. A negative count without an array is reported here as missing
  // values, not as a bad count.
  if (ny != 0 && !y) return DfStatusNullValues;
  if (ny < 0 || (ny == 0 && y)) return DfStatusBadFunctionCount;
  if (!isStorageHint(valueHint)) return DfStatusBadValueHint;
  if (!handle) return DfStatusNullTask;
  // The handle receives the result even if it is null, so after a failed allocation the caller
  // doesn't hold a stale pointer.
  DFTask* task = *handle = Block<DFTask>::takeZeroed(1).release();
  if (!task) return DfStatusNoMemory;
  task->pointCount = nx;
  task->partition = x;
  task->partitionHint = partitionHint;
  task->functionCount = ny;
  task->valueHint = valueHint;
  if (y) {
    // The unfinished task stays in the handle, to be freed by rud_df_kernel_DeleteTask. Its
    // dimension is still 0, which makes the value and pointer edits do nothing and return
    // DfStatusOk.
    if (const std::int32_t status = setValues<T>(*task, y)) return status;
  }
  task->intFlags = intFlags;
  task->tagByte = 4;
  task->precision = sizeof(T) == sizeof(double);
  task->dimension = 1;
  return DfStatusOk;
}

// Fields are stored as the checks proceed, so an error part of the way down leaves the earlier
// ones changed: a missing boundary array is reported after order and type have been replaced.
template <class T>
std::int32_t editSpline(DFTask* task, std::int64_t order, std::int64_t type,
                        std::int64_t boundaryCondType, const T* boundaryCond,
                        std::int64_t innerCondType, const T* innerCond, T* coefficients,
                        std::int64_t coeffHint) {
  if (!task) return DfStatusNullTask;
  if (order < 0) return DfStatusBadSplineOrder;
  if (type < 0) return DfStatusBadSplineType;
  // Order and type have to be in place before setCoefficients runs, since it computes the row
  // length from them.
  task->splineOrder = order;
  task->splineType = type;
  // These boundary types need no numbers from the caller. Any other type must come with an array.
  const bool withoutValues = isOneOf(boundaryCondType, {DfBoundaryNone, DfBoundaryNotAKnot,
                                                        DfBoundaryFreeEnd, DfBoundaryPeriodic});
  if (!withoutValues && !boundaryCond) return DfStatusNullBoundaryCond;
  task->boundaryCondType = boundaryCondType;
  task->boundaryCond = boundaryCond;
  // Type and array go together: type 0 demands a null pointer, and any other type demands an
  // array.
  if (innerCondType != 0 && !innerCond) return DfStatusNullInnerCond;
  if (innerCondType == 0 && innerCond) return DfStatusBadInnerCondType;
  task->innerCondType = innerCondType;
  task->innerCond = innerCond;
  // Without an array the existing coefficient pointers stay, though the hint below is still
  // replaced.
  if (coefficients) {
    if (const auto status = setCoefficients<T>(*task, coefficients, coeffHint)) return status;
  }
  task->coeffHint = coeffHint;
  return DfStatusOk;
}

// Passing values or coefficients rebuilds the whole pointer array from the current counts and
// hints. That is how to bring the layout up to date after rud_df_kernel_iEditVal, but it also
// discards pointers that were set one by one.
template <class T>
std::int32_t editPointer(DFTask* task, std::int64_t id, const T* pointer) {
  if (!task) return DfStatusNullTask;
  if (task->dimension != 1) return DfStatusOk;
  switch (id) {
    case DfParamPartition:
      if (!pointer) return DfStatusNullPartition;
      task->partition = pointer;
      return DfStatusOk;
    case DfParamValues:
      return pointer ? setValues<T>(*task, pointer) : DfStatusNullValues;
    case DfParamInnerCond:
      if (!pointer) return DfStatusNullInnerCond;
      // Just the address changes; the matching type is edited separately through
      // rud_df_kernel_iEditVal.
      task->innerCond = pointer;
      return DfStatusOk;
    case DfParamBoundaryCond:
      if (!pointer) return DfStatusNullBoundaryCond;
      task->boundaryCond = pointer;
      return DfStatusOk;
    case DfParamCoeffs:
      return pointer ? setCoefficients<T>(*task, pointer, task->coeffHint) : DfStatusNullCoeffs;
    default:
      return DfStatusBadParamId;
  }
}

// For values and coefficients the answer is the pointer of function 0, or null if there is no
// array yet. If the dimension isn't 1, the output is left untouched although the status is
// DfStatusOk.
std::int32_t queryPointer(const DFTask* task, std::int64_t id, const void** pointer) {
  if (!task) return DfStatusNullTask;
  if (!pointer) return DfStatusNullOutput;
  if (task->dimension != 1) return DfStatusOk;
  switch (id) {
    case DfParamPartition:
      *pointer = task->partition;
      return DfStatusOk;
    case DfParamValues:
      *pointer = task->valuePtrs ? task->valuePtrs[0] : nullptr;
      return DfStatusOk;
    case DfParamInnerCond:
      *pointer = task->innerCond;
      return DfStatusOk;
    case DfParamBoundaryCond:
      *pointer = task->boundaryCond;
      return DfStatusOk;
    case DfParamCoeffs:
      *pointer = task->coeffPtrs ? task->coeffPtrs[0] : nullptr;
      return DfStatusOk;
    default:
      return DfStatusBadParamId;
  }
}

// This uses the stored count and not functionsOf, so with a count of 0 even index 0 is refused.
bool isFunction(const DFTask& task, std::int64_t index) {
  return index >= 0 && index < task.functionCount;
}

// Replaces the pointer of one function without touching the others. Interleaved values are
// refused, as all functions share one pointer there.
std::int32_t editPointerOf(DFTask* task, std::int64_t id, std::int64_t index, const void* pointer) {
  if (!task) return DfStatusNullTask;
  if (task->dimension != 1) return DfStatusOk;
  const bool values = id == DfParamValues;
  if (!values && id != DfParamCoeffs) return DfStatusBadParamId;
  if (values && task->valueHint == DfStorageInterleaved) return DfStatusBadValueHint;
  if (!isFunction(*task, index)) return DfStatusBadIndex;
  if (!pointer) return values ? DfStatusNullValues : DfStatusNullCoeffs;
  // The count may have grown since the array was built. If it was built for 2 functions and the
  // count is now 5, index 3 passes isFunction but must stop here. A missing array has length 0 and
  // is caught as well.
  if (index >= (values ? task->valueLength : task->coeffLength)) return DfStatusBadIndex;
  (values ? task->valuePtrs : task->coeffPtrs)[index] = const_cast<void*>(pointer);
  return DfStatusOk;
}

// The index is checked before the dimension and the id, so a bad index is reported first. With
// separate storage the pointer returned may be null, if it hasn't been set.
std::int32_t queryPointerOf(const DFTask* task, std::int64_t id, std::int64_t index,
                            const void** pointer) {
  if (!task) return DfStatusNullTask;
  if (!pointer) return DfStatusNullOutput;
  if (!isFunction(*task, index)) return DfStatusBadIndex;
  if (task->dimension != 1) return DfStatusOk;
  const bool values = id == DfParamValues;
  if (!values && id != DfParamCoeffs) return DfStatusBadParamId;
  if (values && task->valueHint == DfStorageInterleaved) return DfStatusBadValueHint;
  if (index >= (values ? task->valueLength : task->coeffLength)) return DfStatusBadIndex;
  *pointer = (values ? task->valuePtrs : task->coeffPtrs)[index];
  return DfStatusOk;
}

// The length is compared first, so the search never runs past the array. Callers ask for at least
// one pointer, so a missing array of length 0 fails too.
bool allSet(void* const* pointers, std::int64_t length, std::int64_t count) {
  return length >= count && std::find(pointers, pointers + count, nullptr) == pointers + count;
}

}  // namespace

// The upper limits matter because Partition and functionsOf narrow these numbers to 32 bits. A
// function count of 0 passes, as functionsOf treats it as 1.
std::int32_t checkTask(const DFTask* task, std::int64_t leastPoints) {
  if (!task) return DfStatusNullTask;
  if (task->pointCount < leastPoints || task->pointCount > INT32_MAX) return DfStatusBadPointCount;
  return task->functionCount > INT32_MAX ? DfStatusBadFunctionCount : DfStatusOk;
}

// Relies on checkTask having limited the function count, since functionsOf narrows it.
std::int32_t checkValues(const DFTask& task) {
  const std::int32_t count = task.valueHint == DfStorageInterleaved ? 1 : functionsOf(task);
  return allSet(task.valuePtrs, task.valueLength, count) ? DfStatusOk : DfStatusNullValues;
}

// With rowBytes 0 only the presence of the pointers is tested. Otherwise neighbouring rows must
// lie at least that far apart. Rows spaced for order 4 on 5 double points are 128 bytes apart; if
// the order is then edited to 5, a row needs 5 * 4 * 8 = 160 bytes and the task is refused.
std::int32_t checkCoefficients(const DFTask& task, std::uint64_t rowBytes) {
  if (!allSet(task.coeffPtrs, task.coeffLength, functionsOf(task))) return DfStatusNullCoeffs;
  for (std::int32_t function = 1; function < functionsOf(task); ++function) {
    const auto one = reinterpret_cast<std::uintptr_t>(task.coeffPtrs[function - 1]);
    const auto next = reinterpret_cast<std::uintptr_t>(task.coeffPtrs[function]);
    // Subtracting the smaller address from the larger keeps the unsigned difference from wrapping,
    // so rows may also be laid out in descending order.
    if (std::max(one, next) - std::min(one, next) < rowBytes) return DfStatusNullCoeffs;
  }
  return DfStatusOk;
}

}  // namespace rud

using namespace rud;

// The pointer arrays are freed before the task, because they are reached through it. The caller's
// own arrays are left alone. The handle is cleared at the end, so a second call with it returns
// DfStatusNullTask.
int32_t rud_df_kernel_DeleteTask(DFTask** task) {
  if (!task || !*task) return DfStatusNullTask;
  rud_serv_deallocate((*task)->valuePtrs);
  rud_serv_deallocate((*task)->coeffPtrs);
  rud_serv_deallocate(*task);
  *task = nullptr;
  return DfStatusOk;
}

int32_t rud_df_kernel_iEditVal(DFTask* task, int64_t id, int64_t value) {
  if (!task) return DfStatusNullTask;
  if (task->dimension != 1) return DfStatusOk;
  // Stores the value only if it is valid, so a refused edit leaves the field unchanged. Both
  // returns have to be of type std::int32_t for the lambda's return type to be deduced.
  const auto set = [value](std::int64_t& field, bool valid, std::int32_t status) {
    if (!valid) return status;
    field = value;
    return std::int32_t{DfStatusOk};
  };
  switch (id) {
    case DfParamPointCount:
      return set(task->pointCount, value >= 2, DfStatusBadPointCount);
    case DfParamPartitionHint:
      return set(task->partitionHint, isPartitionHint(value), DfStatusBadPartitionHint);
    case DfParamFunctionCount:
      // Unlike in newTask, 0 is refused here, so a count can't be taken back to none.
      return set(task->functionCount, value > 0, DfStatusBadFunctionCount);
    case DfParamValueHint:
      return set(task->valueHint, isStorageHint(value), DfStatusBadValueHint);
    case DfParamSplineOrder:
      return set(task->splineOrder, value >= 0, DfStatusBadSplineOrder);
    case DfParamSplineType:
      return set(task->splineType, value >= 0 && value <= 5, DfStatusBadSplineType);
    case DfParamInnerCondType:
      // Besides 0, 1 and 2, any value with the knots bit set is accepted; Knots tests that bit
      // together with the variant bit to recognise equally spaced knots.
      return set(task->innerCondType, isOneOf(value, {0, 1, 2}) || value & DfInnerCondKnotsBit,
                 DfStatusBadInnerCondType);
    case DfParamBoundaryCondType:
      return set(task->boundaryCondType, value >= 0, DfStatusBadBoundaryCondType);
    case DfParamCoeffHint:
      return set(task->coeffHint, isStorageHint(value), DfStatusBadCoeffHint);
    // This field is 32 bits wide and can't bind to the lambda's 64-bit reference, so it is checked
    // and stored by hand.
    case DfParamAuxFlag:
      if (value != 0 && value != 1) return DfStatusBadAuxFlag;
      task->auxFlag = static_cast<std::uint32_t>(value);
      return DfStatusOk;
    default:
      return DfStatusBadParamId;
  }
}

// The width of the output depends on the task: 64 bits if intFlags is nonzero, otherwise 32, with
// the upper half of the field dropped. The caller has to supply a variable of that size.
int32_t rud_df_kernel_iQueryVal(const DFTask* task, int64_t id, void* value) {
  if (!task) return DfStatusNullTask;
  if (!value) return DfStatusNullOutput;
  if (task->dimension != 1) return DfStatusOk;
  // The order must follow the numbering of the parameter ids from DfParamPointCount to
  // DfParamAuxFlag, because the id less the first one is the index. A new id in that range needs
  // its entry at the same place.
  const std::int64_t fields[] = {task->pointCount,    task->partitionHint,    task->functionCount,
                                 task->valueHint,     task->splineOrder,      task->splineType,
                                 task->innerCondType, task->boundaryCondType, task->coeffHint,
                                 task->auxFlag};
  if (id < DfParamPointCount || id > DfParamAuxFlag) return DfStatusBadParamId;
  const std::int64_t field = fields[id - DfParamPointCount];
  if (task->intFlags) {
    *static_cast<std::int64_t*>(value) = field;
  } else {
    *static_cast<std::int32_t*>(value) = static_cast<std::int32_t>(field);
  }
  return DfStatusOk;
}

// Defines the entry points for one precision, with t pasted into each name, as in
// rud_df_kernel_dNewTask1D. T is deduced from the typed pointers and sets the row spacing, and
// nothing compares it with the task's precision, so a task should be edited with the letter it was
// created with. The index and query helpers handle plain addresses and need no T.
#define RUD_DF_TASK(t, T)                                                                          \
  int32_t rud_df_kernel_##t##NewTask1D(DFTask** task, int64_t nx, const T* x,                      \
                                       int64_t partitionHint, int64_t ny, const T* y,              \
                                       int64_t valueHint, uint32_t intFlags) {                     \
    return newTask(task, nx, x, partitionHint, ny, y, valueHint, intFlags);                        \
  }                                                                                                \
  int32_t rud_df_kernel_##t##EditPPSpline1D(                                                       \
      DFTask* task, int64_t order, int64_t type, int64_t boundaryCondType, const T* boundaryCond,  \
      int64_t innerCondType, const T* innerCond, T* coeffs, int64_t coeffHint) {                   \
    return editSpline(task, order, type, boundaryCondType, boundaryCond, innerCondType, innerCond, \
                      coeffs, coeffHint);                                                          \
  }                                                                                                \
  int32_t rud_df_kernel_##t##EditPtr(DFTask* task, int64_t id, const T* pointer) {                 \
    return editPointer(task, id, pointer);                                                         \
  }                                                                                                \
  int32_t rud_df_kernel_##t##QueryPtr(const DFTask* task, int64_t id, T** pointer) {               \
    return queryPointer(task, id, (const void**)pointer);                                          \
  }                                                                                                \
  int32_t rud_df_kernel_##t##EditIdxPtr(DFTask* task, int64_t id, int64_t index,                   \
                                        const T* pointer) {                                        \
    return editPointerOf(task, id, index, pointer);                                                \
  }                                                                                                \
  int32_t rud_df_kernel_##t##QueryIdxPtr(const DFTask* task, int64_t id, int64_t index,            \
                                         T** pointer) {                                            \
    return queryPointerOf(task, id, index, (const void**)pointer);                                 \
  }

RUD_DF_TASK(d, double)
RUD_DF_TASK(s, float)
