// Interpolation, in blocks of sites. A block's cells are searched once and turned into pieces of
// the spline, which serve all functions and derivatives; every result goes straight to its place.
// With callbacks a block has three groups: the sites below, inside and above the partition.

#include <cmath>
#include <ranges>

#include "core/memory.h"
#include "datafit/blocks.h"
#include "datafit/evaluate.h"
#include "datafit/search.h"

namespace rud {
namespace {

constexpr std::int32_t kBlock = 256;
constexpr std::int64_t kSerialSites = 4096;  // beyond them blocks go to the caller's threads

// Which derivatives are asked for.
struct Derivatives {
  const std::int32_t* flags;  // null: the value alone
  std::int32_t width;         // 2 for 64-bit flags, whose low halves count
  std::int64_t end;           // of the orders that have flags
  std::int64_t number;        // of flags set

  bool has(std::int64_t order) const { return !flags || flags[order * width] != 0; }
};

Derivatives derivativesOf(std::int64_t count, const void* flags, bool wide) {
  Derivatives asked = {static_cast<const std::int32_t*>(flags), wide ? 2 : 1, count, 0};
  for (std::int64_t order = 0; order < count; ++order) asked.number += asked.has(order);
  return asked.number > 0 ? asked : Derivatives{nullptr, 1, 1, 1};
}

struct Callback {
  DfInterpCallback function;
  void* params;
};

enum Side { kBelow, kInside, kAbove };

// Sites of one block that are served together.
template <class T>
struct Group {
  std::int32_t count;
  const T* sites;
  const std::int32_t* cells;
  const std::int32_t* places;  // in the block; null when the group is all of it
  Side side;
};

template <class T>
struct Interpolation {
  const DFTask& task;
  std::int32_t kind;
  CellSearch<T> search;
  Partition<T> partition;
  std::int64_t siteCount;
  Sites<T> sites;
  Derivatives derivatives;
  T* results;
  bool siteMajor;
  void* cells;             // null when the caller neither gives nor wants them
  Callback callbacks[3];   // by side
  std::int32_t rowStatus;  // counts only when a site falls to the spline

  std::int32_t run(const Threads& threads) const;

 private:
  bool hasCallbacks() const {
    return callbacks[kBelow].function || callbacks[kInside].function || callbacks[kAbove].function;
  }
  // The place of result r of a function at a site.
  T* resultAt(std::int64_t function, std::int64_t site, std::int64_t r) const {
    const std::int64_t start = function * siteCount * derivatives.number;
    return results + start + (siteMajor ? site * derivatives.number + r : r * siteCount + site);
  }

  // All return a status. values is room for what a callback gives for one block.
  std::int32_t block(std::int64_t first, std::int32_t n, std::int32_t& lastCell, T* values) const;
  std::int32_t blockInGroups(std::int64_t first, std::int32_t n, const T* at,
                             std::int32_t& lastCell, T* values) const;
  std::int32_t find(std::int32_t n, const T* at, std::int32_t& lastCell,
                    std::int32_t* found) const {
    return search.template findBlock<kBlock>(n, at, lastCell, found);
  }
  std::int32_t locate(const Group<T>& group, std::int32_t* index) const;
  std::int32_t evaluate(std::int64_t first, const Group<T>& group, const std::int32_t* index) const;
  void fill(std::int32_t function, std::int64_t order, std::int64_t r, std::int64_t first,
            const Group<T>& group, const std::int32_t* index) const;
  // Where the last piece of a uniform partition starts, for the callbacks' sites above.
  T lastStart() const {
    return kind == DfKindSubbotin ? partition.x[1] : partition.x[1] - partition.equalStep;
  }
  std::int32_t call(const Callback& callback, std::int64_t first, const Group<T>& group,
                    const std::int32_t* index, T* values) const;
  std::int32_t pointAt(T site, std::int32_t cell) const;
  template <bool kLeftContinuous>
  std::int32_t stepAt(T site, std::int32_t cell) const;
};

// The point that a look-up finds at a site, or -1.
template <class T>
std::int32_t Interpolation<T>::pointAt(T site, std::int32_t cell) const {
  const std::int32_t nx = partition.n;
  if (cell == 0 && site == partition.x[0]) return 0;  // a search callback may leave it there
  if (cell < 1 || cell > nx) return -1;
  if (site == partition.last()) return nx - 1;
  if (site == partition.point(cell - 1)) return cell - 1;
  if (cell < nx && site == partition.point(cell)) return cell;
  if (!partition.uniform) return -1;
  // The tolerance is absolute: it may span several cells, or be less than the rounding of a point.
  const auto from = [&](std::int32_t i) {
    return std::abs(site - static_cast<T>(i) * partition.equalStep - partition.x[0]);
  };
  const T before = from(cell - 1), after = cell < nx ? from(cell) : before;
  if (after < before) return after < kPointTolerance<T> ? cell : -1;
  return before <= kPointTolerance<T> ? cell - 1 : -1;
}

// The point whose value a step function has at a site.
template <class T>
template <bool kLeftContinuous>
inline std::int32_t Interpolation<T>::stepAt(T site, std::int32_t cell) const {
  const std::int32_t nx = partition.n;
  const auto passed = [=](T point) { return kLeftContinuous ? point < site : point <= site; };
  if (!partition.uniform) {
    // A site on a point may come with the cell on either side of it.
    const std::int32_t i = std::clamp(cell, 1, nx) - 1;
    if (kLeftContinuous) return i - (i > 0 && site == partition.x[i]);
    return site == partition.last() ? nx - 1 : i + (i < nx - 1 && site == partition.x[i + 1]);
  }
  // The search of a uniform partition rounds: next to a point its cell may be the wrong one.
  if (passed(partition.last())) return nx - 1;
  const auto beyond = [&](std::int32_t i) { return passed(partition.point(i)); };
  const std::int32_t i = pieceOf(cell, nx);
  if ((i == 0 || beyond(i)) && (i == nx - 2 || !beyond(i + 1))) return i;
  const auto inner = std::views::iota(1, nx - 1);
  return static_cast<std::int32_t>(std::ranges::partition_point(inner, beyond) - inner.begin());
}

// Finds the piece of the spline for each site; for step functions and look-up the point whose value
// counts.
template <class T>
std::int32_t Interpolation<T>::locate(const Group<T>& group, std::int32_t* index) const {
  const std::int32_t nx = partition.n, count = group.count;
  const T* const at = group.sites;
  const std::int32_t* const cells = group.cells;
  switch (kind) {
    case DfKindStepLeft:
      for (std::int32_t i = 0; i < count; ++i) index[i] = stepAt<true>(at[i], cells[i]);
      break;
    case DfKindStepRight:
      for (std::int32_t i = 0; i < count; ++i) index[i] = stepAt<false>(at[i], cells[i]);
      break;
    case DfKindSubbotin: {
      const auto knot = [knots = Knots<T>(task)](std::int32_t c) { return knots[c]; };
      for (std::int32_t i = 0; i < count; ++i) index[i] = subbotinPiece(cells[i], nx, at[i], knot);
      break;
    }
    case DfKindLookup:
      for (std::int32_t i = 0; i < count; ++i) {
        index[i] = pointAt(at[i], cells[i]);
        if (index[i] < 0) return DfStatusLookupMiss;
      }
      break;
    default:
      for (std::int32_t i = 0; i < count; ++i) index[i] = pieceOf(cells[i], nx);
  }
  return DfStatusOk;
}

// The derivative of order r at all sites, of pieces with k coefficients that begin at start(piece).
// Sites next to each other that lie in one piece share its coefficients, where such runs are long
// enough to pay for the branch at their end.
template <class T, class K, class R, class Start, class Place>
void evaluatePieces(std::int32_t count, const T* at, const std::int32_t* index, const T* pieces,
                    K k, R r, Start start, T* out, Place place) {
  constexpr std::int32_t kLongRun = 16;
  std::int32_t runs = 1;
  for (std::int32_t i = 1; i < count; ++i) runs += index[i] != index[i - 1];
  if (runs * kLongRun > count) {
    for (std::int32_t i = 0; i < count; ++i) {
      out[place(i)] = derivative(pieces + index[i] * k, k, r, at[i] - start(index[i]));
    }
    return;
  }
  for (std::int32_t i = 0; i < count;) {
    const std::int32_t piece = index[i];
    std::int32_t end = i + 1;
    while (end < count && index[end] == piece) ++end;
    const T from = start(piece);
    const T* c = pieces + piece * k;
    T few[4];  // a copy that no result can change lets the compiler compute several sites at once
    if (k <= 4) {
      std::copy_n(c, k, few);
      c = few;
    }
#pragma GCC ivdep
    for (; i < end; ++i) out[place(i)] = derivative(c, k, r, at[i] - from);
  }
}

// Result r of a function, the derivative of this order, at all sites of a group.
template <class T>
void Interpolation<T>::fill(std::int32_t function, std::int64_t order, std::int64_t r,
                            std::int64_t first, const Group<T>& group,
                            const std::int32_t* index) const {
  T* const out = resultAt(function, first, r);
  const std::ptrdiff_t step = siteMajor ? derivatives.number : 1;
  const std::int32_t count = group.count;
  const std::int32_t* const places = group.places;
  const auto place = [=](std::int32_t i) { return (places ? places[i] : i) * step; };
  if (readsValues(kind)) {
    const Row<T> y = valuesOf<T>(task, function);
    for (std::int32_t i = 0; i < count; ++i) {
      const T site = group.sites[i];
      out[place(i)] = order > 0 ? 0 : std::isnan(site) ? site : y[index[i]];
    }
    return;
  }
  const auto start = [this, above = group.side == kAbove](std::int32_t piece) {
    return above && partition.uniform ? lastStart() : partition.point(piece);
  };
  const T* const c = coefficientsOf<T>(task, function);
  withConstant<2, 3, 4>(task.splineOrder, [&](auto k) {
    withConstant<0, 1, 2>(order, [&](auto n) {
      if (places || step != 1) {
        evaluatePieces(count, group.sites, index, c, k, n, start, out, place);
      } else {
        evaluatePieces(count, group.sites, index, c, k, n, start, out,
                       [](std::int32_t i) { return i; });
      }
    });
  });
}

template <class T>
std::int32_t Interpolation<T>::evaluate(std::int64_t first, const Group<T>& group,
                                        const std::int32_t* index) const {
  if (kind == DfKindLookup && derivatives.number != 1) return DfStatusLookupDerivCount;
  if (kind == DfKindLookup && !derivatives.has(0)) return DfStatusLookupDerivOrder;
  if (group.count == 0) return DfStatusOk;
  if (rowStatus) return rowStatus;
  for (std::int32_t function = 0; function < functionsOf(task); ++function) {
    std::int64_t r = 0;
    for (std::int64_t order = 0; order < derivatives.end; ++order) {
      if (derivatives.has(order)) fill(function, order, r++, first, group, index);
    }
  }
  return DfStatusOk;
}

template <class T>
std::int32_t Interpolation<T>::call(const Callback& callback, std::int64_t first,
                                    const Group<T>& group, const std::int32_t* index,
                                    T* values) const {
  std::int64_t cellsOrPieces[kBlock];
  std::copy_n(readsValues(kind) ? group.cells : index, group.count, cellsOrPieces);
  const std::int64_t count = group.count, number = derivatives.number;
  std::fill_n(values, count * functionsOf(task) * number, 0);
  const std::int32_t status =
      callback.function(&count, cellsOrPieces, group.sites, values, callback.params);
  for (std::int32_t function = 0; function < functionsOf(task); ++function) {
    for (std::int32_t i = 0; i < group.count; ++i) {
      for (std::int64_t r = 0; r < number; ++r) {
        *resultAt(function, first + group.places[i], r) = *values++;
      }
    }
  }
  return status;
}

template <class T>
std::int32_t Interpolation<T>::blockInGroups(std::int64_t first, std::int32_t n, const T* at,
                                             std::int32_t& lastCell, T* values) const {
  std::int32_t status = DfStatusOk;
  for (const Side side : {kBelow, kInside, kAbove}) {
    T sites[kBlock];
    std::int32_t places[kBlock], found[kBlock], index[kBlock], count = 0;
    for (std::int32_t i = 0; i < n; ++i) {
      const Side of = at[i] < partition.x[0] ? kBelow : at[i] > partition.last() ? kAbove : kInside;
      if (of != side) continue;
      sites[count] = at[i];
      places[count++] = i;
    }
    if (count == 0) continue;

    if (side != kInside) {
      std::fill_n(found, count, side == kBelow ? 0 : partition.n);
    } else if (search.method == DfSearchNone) {
      for (std::int32_t i = 0; i < count; ++i) {
        found[i] = static_cast<const std::int32_t*>(cells)[first + places[i]];
      }
    } else if (const std::int32_t failed = find(count, sites, lastCell, found); failed < 0) {
      return failed;
    }
    if (cells && search.method != DfSearchNone) {
      for (std::int32_t i = 0; i < count; ++i) {
        const std::int64_t place = first + places[i];
        if (task.intFlags & 1) {
          static_cast<std::int64_t*>(cells)[place] = found[i];
        } else {
          static_cast<std::int32_t*>(cells)[place] = found[i];
        }
      }
    }

    const Group<T> group = {count, sites, found, places, side};
    status = locate(group, index);
    if (status < 0) return status;
    const Callback& callback = callbacks[side];
    status = callback.function ? call(callback, first, group, index, values)
                               : evaluate(first, group, index);
    if (status < 0) return status;
  }
  return status;
}

template <class T>
std::int32_t Interpolation<T>::block(std::int64_t first, std::int32_t n, std::int32_t& lastCell,
                                     T* values) const {
  T buffer[kBlock];
  const T* at = sites.from(first, n, buffer);
  if (hasCallbacks()) return blockInGroups(first, n, at, lastCell, values);

  std::int32_t own[kBlock], index[kBlock];
  std::int32_t* found = cells ? static_cast<std::int32_t*>(cells) + first : own;
  if (search.method != DfSearchNone) {
    if (const std::int32_t failed = find(n, at, lastCell, found); failed < 0) return failed;
  }
  const Group<T> group = {n, at, found, nullptr, kInside};
  const std::int32_t status = locate(group, index);
  return status < 0 ? status : evaluate(first, group, index);
}

template <class T>
std::int32_t Interpolation<T>::run(const Threads& threads) const {
  std::int32_t lastCell = 0;
  // A search callback and the conditions of a look-up have their say without sites, too.
  if (siteCount <= 0) return block(0, 0, lastCell, nullptr);
  if (rowStatus && !hasCallbacks()) return rowStatus;

  const std::int32_t workers = siteCount > kSerialSites ? threads.count() : 1;
  Block<T> values;
  std::int64_t share = 0;  // of each thread
  if (hasCallbacks()) {
    const std::int64_t sites = std::min<std::int64_t>(siteCount, kBlock);
    values = Block<T>::take(workers, sites, functionsOf(task), derivatives.number);
    if (!values) return DfStatusNoMemory;
    share = sites * functionsOf(task) * derivatives.number;
  }

  std::int64_t first = 0;
  if (workers > 1) {
    const std::int32_t blocks = wholeItems(siteCount, kBlock);
    const std::int32_t failed =
        runItems(threads, blocks, workers, [&](std::int64_t index, std::int32_t worker) {
          std::int32_t ownLastCell = 0;
          return block(index * kBlock, kBlock, ownLastCell, values.get() + worker * share);
        });
    if (failed) return failed;
    first = std::int64_t{blocks} * kBlock;
  }
  std::int32_t status = DfStatusOk;
  for (; first < siteCount && status >= 0; first += kBlock) {
    const auto n = static_cast<std::int32_t>(std::min<std::int64_t>(siteCount - first, kBlock));
    status = block(first, n, lastCell, values.get());
  }
  return status;
}

template <class T>
std::int32_t interpolate(const DFTask* task, std::int64_t computeType, std::int64_t siteCount,
                         const T* sites, std::int64_t siteHint, std::int64_t derivCount,
                         const void* derivFlags, const T* searchHint, T* results,
                         std::int64_t resultHint, void* cells, const Callback& below,
                         const Callback& inside, const Callback& above, DfSearchCallback searchCb,
                         void* searchParams, const ThreadServices* services) {
  if (const std::int32_t status = checkTask(task)) return status;
  const bool callbacksServeAll = below.function && inside.function && above.function;
  const std::int32_t kind = splineKind(*task, callbacksServeAll);
  if (kind < 0) return kind;
  const bool cellsGiven = computeType == DfComputeFromCells;
  const std::int32_t method =
      cellsGiven ? std::int32_t{DfSearchNone} : searchMethod(*task, searchCb, siteHint, searchHint);
  if (method < 0) return method;
  if (!isStorageHint(resultHint)) return DfStatusBadInterpResultHint;

  const bool cellsUsed = cellsGiven || computeType & DfComputeCells;
  if (derivCount > 0 && !derivFlags) return DfStatusNullOutput;
  if (siteCount > 0 && (!sites || !results || (cellsUsed && !cells))) return DfStatusNullOutput;
  const Sites<T> source(sites, siteCount, siteHint & DfSitesUniform);
  const Interpolation<T> interpolation = {
      *task,
      kind,
      CellSearch<T>(method, *task, source, searchCb, searchParams),
      Partition<T>(*task),
      siteCount,
      source,
      derivativesOf(derivCount, derivFlags, task->intFlags & 1),
      results,
      isInRows(resultHint),
      cellsUsed ? cells : nullptr,
      {below, inside, above},
      checkRows(*task, kind),
  };
  return interpolation.run(Threads(services));
}

}  // namespace
}  // namespace rud

#define RUD_DF_INTERPOLATE(t, T)                                                                \
  int32_t rud_df_kernel_##t##DFInterpolate1D(                                                   \
      const DFTask* task, int64_t computeType, int64_t, int64_t siteCount, const T* sites,      \
      int64_t siteHint, int64_t derivCount, const void* derivFlags, const T* searchHint,        \
      T* results, int64_t resultHint, void* cells, DfInterpCallback leftExtrapCb,               \
      void* leftExtrapParams, DfInterpCallback rightExtrapCb, void* rightExtrapParams,          \
      DfInterpCallback interpCb, void* interpParams, DfSearchCallback searchCb,                 \
      void* searchParams, const ThreadServices* threads) {                                      \
    return rud::interpolate<T>(                                                                 \
        task, computeType, siteCount, sites, siteHint, derivCount, derivFlags, searchHint,      \
        results, resultHint, cells, {leftExtrapCb, leftExtrapParams}, {interpCb, interpParams}, \
        {rightExtrapCb, rightExtrapParams}, searchCb, searchParams, threads);                   \
  }

RUD_DF_INTERPOLATE(d, double)
RUD_DF_INTERPOLATE(s, float)
