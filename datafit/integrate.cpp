// Integration, in blocks of intervals. The cells of a block's limits are searched once and serve
// all functions; every integral goes straight to its place. With callbacks an interval has up to
// three parts: below, above and inside the partition.

#include <limits>

#include "core/memory.h"
#include "datafit/blocks.h"
#include "datafit/pieces.h"
#include "datafit/search.h"

namespace rud {
namespace {

constexpr std::int32_t kBlock = 128;
// 640 intervals, so that an item is handed out once for five blocks.
constexpr std::int32_t kLargeItem = 5 * kBlock;  // of work, while every thread gets one
constexpr std::int64_t kLeastShared = 4096;      // fewer intervals stay on the calling thread
constexpr std::int32_t kFewFunctions = 256;      // a callback's values for these fit on the stack

// Without a function, the part it would serve falls to the spline.
struct Callback {
  DfIntegCallback function;
  void* params;
};

// The left or the right limits of a request.
template <class T>
struct Limits {
  Sites<T> sites;
  CellSearch<T> search;
};

// Those of one block after the other.
template <class T>
struct BlockOfLimits {
  const T* at;
  std::int32_t cells[kBlock];

  std::int32_t find(const Limits<T>& limits, std::int64_t first, std::int32_t n) {
    at = limits.sites.from(first, n, buffer_);
    return limits.search.template findBlock<kBlock>(n, at, lastCell_, cells);
  }

 private:
  T buffer_[kBlock];
  // Lives as long as the object, so each search of a run of blocks is handed the same variable.
  // Left and right limits have one each.
  std::int32_t lastCell_ = 0;
};

// One request, checked and ready to run. Threads share it and only read it; what they write goes
// to separate intervals of results, and callbacks get a row of values for each worker.
template <class T>
struct Integration {
  const DFTask& task;
  std::int32_t kind;
  std::int32_t functions;
  std::int32_t rowStatus;  // counts only when a part falls to the spline
  std::int64_t count;
  Limits<T> left, right;
  T* results;
  bool inRows;
  Callback below, above, inside;

  std::int32_t run(const Threads& threads) const;

 private:
  bool hasCallbacks() const { return below.function || above.function || inside.function; }
  // The place of one interval's integrals, one for each function. With 1000 intervals and 5
  // functions, function 2 of interval 3 stands at 3 + 2 * 1000 = 2003 in rows, and at 3 * 5 + 2 =
  // 17 otherwise.
  Totals<T> totalsOf(std::int64_t interval) const {
    if (inRows) return {results + interval, static_cast<std::ptrdiff_t>(count), functions};
    return {results + interval * functions, 1, functions};
  }

  // All return a status. values is room for what a callback gives; blocks has its own for few
  // functions.
  std::int32_t blocks(std::int64_t first, std::int64_t end, T* values) const;
  template <DfKind kKind, bool kInParts>
  std::int32_t block(std::int64_t first, std::int32_t n, const BlockOfLimits<T>& a,
                     const BlockOfLimits<T>& b, T* values) const;
  // status is that of the last callback so far.
  template <DfKind kKind>
  std::int32_t addParts(const Pieces<T, kKind, true>& pieces, const Partition<T>& points,
                        Limit<T> lower, Limit<T> upper, Totals<T> totals, T* values,
                        std::int32_t status) const;
};

// Asks for a single interval, whose limits and cells go as arrays of one element, the cells
// widened to 64 bits. After a negative status nothing is added, as values may not be filled.
template <class T>
std::int32_t addCallback(const Callback& callback, Limit<T> lower, Limit<T> upper, Totals<T> totals,
                         T* values) {
  const std::int64_t one = 1, lowerCell = lower.cell, upperCell = upper.cell;
  const std::int32_t status = callback.function(&one, &lowerCell, &lower.at, &upperCell, &upper.at,
                                                values, callback.params);
  if (status < 0) return status;
  for (std::int32_t f = 0; f < totals.count; ++f) totals[f] += values[f];
  return status;
}

// Cuts the interval at the ends of the partition and adds up the parts. With points from 0 to 10,
// the limits -2 and 12 give -2 to 0 below, 10 to 12 above and 0 to 10 inside, in this order.
// Expects lower.at <= upper.at and totals that are already set.
template <class T>
template <DfKind kKind>
std::int32_t Integration<T>::addParts(const Pieces<T, kKind, true>& pieces,
                                      const Partition<T>& points, Limit<T> lower, Limit<T> upper,
                                      Totals<T> totals, T* values, std::int32_t status) const {
  const auto add = [&](const Callback& callback, Limit<T> from, Limit<T> to, auto bySpline) {
    // A failed part makes the later ones do nothing, so their callbacks aren't called.
    if (status < 0) return;
    if (callback.function) {
      status = addCallback(callback, from, to, totals, values);
    } else if (from.at != to.at) {  // rounding would give an empty part a width
      // Missing rows count only here, where the spline itself is needed for a part that has a
      // width. Otherwise the status of the last callback stays.
      if (rowStatus == DfStatusOk) return bySpline(from, to);
      status = rowStatus;
    }
  };
  // A uniform partition's last point is computed, and may lie on either side of its given end.
  const std::int32_t nx = points.n;
  const T start = points.x[0], end = points.point(nx - 1);
  // Cell 0 lies before the first point. With both limits there, as -3 and -1, the minimum keeps -1
  // and this is the only part.
  if (lower.cell == 0) {
    add(below, lower, {std::min(upper.at, start), 0},
        [&](Limit<T> from, Limit<T> to) { pieces.below(from.at, to.at, totals); });
  }
  if (upper.cell == nx) {
    // If the computed end is 10 but the upper limit 9.99, the part starts at 9.99 and is empty
    // instead of running backwards. The clamp needs ordered limits, which block has made sure of.
    add(above, {std::clamp(end, lower.at, upper.at), nx}, upper,
        [&](Limit<T> from, Limit<T> to) { pieces.above(from.at, to.at, totals); });
  }
  // False when both limits lie beyond the same end: then one outer part has covered all.
  if (upper.cell > 0 && lower.cell < nx) {
    lower.at = std::max(lower.at, start);
    // The outer maximum matters when the computed end falls short of the lower limit: with 9.998
    // and 9.999 the part becomes empty at 9.999. Only the positions move; the cells stay as they
    // were found.
    upper.at = std::max(std::min(upper.at, end), lower.at);
    add(inside, lower, upper,
        [&](Limit<T> from, Limit<T> to) { pieces.between(from, to, 1, totals); });
  }
  return status;
}

// Integrates n intervals, at most kBlock, whose cells a and b already hold. Limits are put in
// ascending order first, so pieces and callbacks don't meet a reversed interval. A negative status
// ends the loop and leaves the remaining intervals unwritten.
template <class T>
template <DfKind kKind, bool kInParts>
std::int32_t Integration<T>::block(std::int64_t first, std::int32_t n, const BlockOfLimits<T>& a,
                                   const BlockOfLimits<T>& b, T* values) const {
  const Partition<T> points(task);
  const Pieces<T, kKind, kInParts> pieces(task);
  // The room starts without values; this way a callback that writes nothing at its first call adds
  // 0.
  if (kInParts) std::fill_n(values, functions, 0);
  std::int32_t status = DfStatusOk;
  for (std::int32_t i = 0; i < n && status >= 0; ++i) {
    const bool reversed = b.at[i] < a.at[i];
    const BlockOfLimits<T>&low = reversed ? b : a, &high = reversed ? a : b;
    const Limit<T> lower = settle(low.at[i], low.cells[i], points),
                   upper = settle(high.at[i], high.cells[i], points);
    // From 5 to 2 is computed as 2 to 5 and multiplied by -1.
    const T sign = static_cast<T>(1 - 2 * reversed);
    const Totals<T> totals = totalsOf(first + i);
    // Put as a negation because comparisons with a NaN are false: such limits come here and make
    // every function's integral NaN, without a call of a callback.
    if (!(lower.at <= upper.at)) {
      for (std::int32_t f = 0; f < functions; ++f) totals[f] = std::numeric_limits<T>::quiet_NaN();
    } else if constexpr (kInParts) {
      // The parts add to the totals, so these must start at 0.
      for (std::int32_t f = 0; f < functions; ++f) totals[f] = 0;
      status = addParts(pieces, points, lower, upper, totals, values, status);
      // The sign comes last, since callbacks give their values for ascending limits.
      for (std::int32_t f = 0; f < functions; ++f) totals[f] *= sign;
    } else {
      pieces.between(lower, upper, sign, totals);
    }
  }
  return status;
}

// Works through intervals first to end on one thread, searching the cells of both sides before
// each block is integrated. The last block may be shorter. A negative status stops the work, a
// positive one doesn't.
template <class T>
std::int32_t Integration<T>::blocks(std::int64_t first, std::int64_t end, T* values) const {
  T few[kFewFunctions];
  BlockOfLimits<T> a, b;
  std::int32_t status = DfStatusOk;
  for (; first < end && status >= 0; first += kBlock) {
    const auto n = static_cast<std::int32_t>(std::min<std::int64_t>(end - first, kBlock));
    if (const std::int32_t failed = a.find(left, first, n); failed < 0) return failed;
    if (const std::int32_t failed = b.find(right, first, n); failed < 0) return failed;
    // The kind is chosen once a block, so that the loop over intervals is compiled for each kind
    // and doesn't test it. integrate has refused the kinds that are not in this list.
    withOneOf<DfKindLinear, DfKindQuadratic, DfKindCubic, DfKindSubbotin, DfKindGeneral,
              DfKindStepLeft, DfKindStepRight>(kind, [&](auto constant) {
      // few is large enough without values: run takes a block whenever callbacks serve more than
      // kFewFunctions functions.
      status = hasCallbacks() ? block<constant(), true>(first, n, a, b, values ? values : few)
                              : block<constant(), false>(first, n, a, b, nullptr);
    });
  }
  return status;
}

// Shares out large items, then single blocks, and does the rest itself. With 10000 intervals and 4
// workers, 15 items of 640 make 9600, 3 of 128 make 384, and the calling thread does the last 16.
// With one worker everything is left to the last call.
template <class T>
std::int32_t Integration<T>::run(const Threads& threads) const {
  // Without callbacks the spline must serve every interval, so its missing rows fail the request
  // before anything is written.
  if (rowStatus && count > 0 && !hasCallbacks()) return rowStatus;
  const std::int32_t offered = threads.count(), workers = count >= kLeastShared ? offered : 1;
  Block<T> values;
  if (hasCallbacks() && functions > kFewFunctions && count > 0) {
    // One row of functions values for each worker, so that callbacks running at once don't
    // overwrite each other's.
    values = Block<T>::take(workers, functions);
    if (!values) return DfStatusNoMemory;
  }

  std::int64_t first = 0;
  for (const std::int64_t size : {kLargeItem, kBlock}) {
    const std::int32_t items = wholeItems(count - first, size);
    // With 5000 intervals and 16 workers there are only 7 large items, which would leave threads
    // idle; the blocks of 128 give 39.
    if (workers == 1 || (size == kLargeItem && items < workers)) continue;
    const std::int32_t status =
        runItems(threads, items, workers, [&](std::int32_t item, std::ptrdiff_t worker) {
          // size has 64 bits, so the product doesn't overflow for a large item number.
          const std::int64_t from = first + item * size;
          return blocks(from, from + size, values ? &values[worker * functions] : nullptr);
        });
    if (status < 0) return status;
    // The next size, or the last call, goes on where these items end.
    first += items * size;
  }
  // The items are done by now, so the first worker's row is free for the calling thread.
  return blocks(first, count, values.get());
}

// The left or the right limits as the caller gives them.
template <class T>
struct GivenLimits {
  const T* limits;
  std::int64_t hint;
  const T* searchHint;
};

// Checks the request and gathers it into an Integration. The order of the checks decides which
// status a call with several mistakes returns.
template <class T>
std::int32_t integrate(const DFTask* task, std::int64_t count, GivenLimits<T> left,
                       GivenLimits<T> right, T* results, std::int64_t resultHint, Callback below,
                       Callback above, Callback inside, DfSearchCallback searchCb,
                       void* searchParams, const ThreadServices* services) {
  if (const std::int32_t status = checkTask(task)) return status;
  // Only when all three callbacks are given can they stand in for a spline of no known kind.
  const std::int32_t kind = splineKind(*task, below.function && inside.function && above.function);
  if (kind < 0 || kind == DfKindLookup) return DfStatusBadSplineType;
  const std::int32_t leftMethod = searchMethod(*task, searchCb, left.hint, left.searchHint);
  if (leftMethod < 0) return leftMethod;
  const std::int32_t rightMethod = searchMethod(*task, searchCb, right.hint, right.searchHint);
  if (rightMethod < 0) return rightMethod;
  if (!isStorageHint(resultHint)) return DfStatusBadIntegResultHint;
  // Steps need their values even when callbacks serve every part or no interval is asked for.
  if (isStep(kind) && (!task->valuePtrs || !task->valuePtrs[0])) return DfStatusNullValues;
  // Without intervals these pointers may be null.
  if (count > 0 && (!left.limits || !right.limits || !results)) return DfStatusNullOutput;

  const auto functions = static_cast<std::int32_t>(task->functionCount);  // 0: nothing is written
  const auto limitsOf = [&](const GivenLimits<T>& given, std::int32_t method) {
    const Sites<T> sites(given.limits, count, given.hint & DfSitesUniform);
    return Limits<T>{sites, {method, *task, sites, searchCb, searchParams}};
  };
  // A count below 0 is taken as 0, and without functions the rows aren't checked, as none would be
  // read.
  const Integration<T> integration = {
      .task = *task,
      .kind = kind,
      .functions = functions,
      .rowStatus = functions > 0 ? checkRows(*task, kind) : DfStatusOk,
      .count = std::max<std::int64_t>(count, 0),
      .left = limitsOf(left, leftMethod),
      .right = limitsOf(right, rightMethod),
      .results = results,
      .inRows = isInRows(resultHint),
      .below = below,
      .above = above,
      .inside = inside,
  };
  // Without services everything runs on the calling thread.
  return integration.run(Threads(services));
}

}  // namespace
}  // namespace rud

// Defines the entry point for one type. The callbacks for the left and right sides become below
// and above; they are called with ascending limits even if the caller's are reversed.
#define RUD_DF_INTEGRATE(t, T)                                                                     \
  int32_t rud_df_kernel_##t##DFIntegrate1D(                                                        \
      const DFTask* task, int64_t, int64_t limitCount, const T* leftLimits, int64_t leftLimitHint, \
      const T* rightLimits, int64_t rightLimitHint, const T* leftSearchHint,                       \
      const T* rightSearchHint, T* results, int64_t resultHint, DfIntegCallback leftExtrapCb,      \
      void* leftExtrapParams, DfIntegCallback rightExtrapCb, void* rightExtrapParams,              \
      DfIntegCallback integCb, void* integParams, DfSearchCallback searchCb, void* searchParams,   \
      const ThreadServices* threads) {                                                             \
    return rud::integrate<T>(task, limitCount, {leftLimits, leftLimitHint, leftSearchHint},        \
                             {rightLimits, rightLimitHint, rightSearchHint}, results, resultHint,  \
                             {leftExtrapCb, leftExtrapParams}, {rightExtrapCb, rightExtrapParams}, \
                             {integCb, integParams}, searchCb, searchParams, threads);             \
  }

RUD_DF_INTEGRATE(d, double)
RUD_DF_INTEGRATE(s, float)
