// For all of datafit/: the cells of sites. The public header says which cell a site has.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "datafit/registers.h"
#include "datafit/task.h"

namespace rud {

enum DfSearchMethod : std::int32_t {
  DfSearchUniform = 0,
  DfSearchQuasiUniform = 1,
  DfSearchSorted = 2,
  DfSearchPeak = 3,
  DfSearchHybrid = 4,
  DfSearchUser = 5,
  DfSearchUserUniform = 6,
  DfSearchNone = 7  // the caller gave the cells
};

// The method for one side of a request, or a negative status.
template <class T>
std::int32_t searchMethod(const DFTask& task, DfSearchCallback callback, std::int64_t siteHint,
                          const T* searchHint) {
  const bool uniform = task.partitionHint == DfPartitionUniform;
  if (callback) return uniform ? DfSearchUserUniform : DfSearchUser;
  if (uniform) return DfSearchUniform;
  if (task.partitionHint == DfPartitionHintQuasiUniform) return DfSearchQuasiUniform;
  if (siteHint == DfSitesSorted) return DfSearchSorted;
  if (!searchHint || searchHint[1] == 0) return DfSearchHybrid;
  const bool peak = searchHint[1] == T{DfSearchHintPeak} && searchHint[4] >= 0 &&
                    searchHint[4] <= static_cast<T>(task.pointCount);
  return peak ? std::int32_t{DfSearchPeak} : std::int32_t{DfStatusBadSearchHint};
}

// The sites of a request: an array, or equal steps between two ends.
template <class T>
class Sites {
 public:
  Sites(const T* sites, std::int64_t count, bool uniform)
      : sites_(sites), count_(count), uniform_(uniform) {
    if (!uniform || count < 1) return;
    first_ = sites[0];
    const T last = sites[count > 1];
    low_ = std::min(first_, last);
    high_ = std::max(first_, last);
    // Equal ends may be infinite.
    step_ = last == first_ ? 0 : (last - first_) / static_cast<T>(count - 1);
  }

  std::int64_t count() const { return count_; }
  bool ascend() const { return uniform_ && step_ >= 0; }

  // n of them from a place on. The buffer has room for n.
  const T* from(std::int64_t first, std::int32_t n, T* buffer) const {
    if (!uniform_) return sites_ + first;
    const T start = first_, step = step_, low = low_, high = high_, before = static_cast<T>(first);
    for (std::int32_t i = 0; i < n; ++i) {
      // Rounding must not carry a site past the end that the caller gave.
      const T site = (before + static_cast<T>(i)) * step + start;
      const T raised = site < low ? low : site;
      buffer[i] = raised > high ? high : raised;
    }
    return buffer;
  }

 private:
  const T* sites_;
  std::int64_t count_;
  bool uniform_;
  T first_ = 0, step_ = 0, low_ = 0, high_ = 0;
};

// With a NaN among them they don't.
template <class T>
bool ascends(const T* sites, std::ptrdiff_t n) {
  decltype(Register<T>{} <= Register<T>{}) ascents = {};
  std::ptrdiff_t i = 0, count = 0;
  for (; i + kPerRegister<T> < n; i += kPerRegister<T>)
    ascents -= loadRegister(sites + i) <= loadRegister(sites + i + 1);
  for (; i + 1 < n; ++i) count += sites[i] <= sites[i + 1];
  return count + sumAcross(ascents) == n - 1;
}

// How to find cells in a partition.
template <class T>
struct CellSearch {
  std::int32_t method;
  std::int32_t nx;
  const T* x;  // for a uniform method the two ends
  T step;      // the mean step; of use to the uniform and quasi-uniform methods
  DfSearchCallback callback;
  void* params;

  CellSearch(std::int32_t method, const DFTask& task, const Sites<T>& sites,
             DfSearchCallback callback, void* params)
      : method(fittedTo(sites, method)),
        nx(static_cast<std::int32_t>(task.pointCount)),
        x(static_cast<const T*>(task.partition)),
        callback(callback),
        params(params) {
    const T right = task.partitionHint == DfPartitionUniform ? x[1] : x[nx - 1];
    step = static_cast<T>((right - x[0]) / static_cast<double>(nx - 1));
  }
  CellSearch(std::int32_t method, std::int32_t nx, const T* x, T step, DfSearchCallback callback,
             void* params)
      : method(method), nx(nx), x(x), step(step), callback(callback), params(params) {}

  // The cells of n sites, by a method without a callback. lastCell carries a sorted search on.
  template <class Cell>
  void find(std::ptrdiff_t n, const T* sites, std::int32_t& lastCell, Cell* cells) const;
  // The same by the callback. Returns its status.
  std::int32_t ask(std::int64_t n, const T* sites, std::int64_t* cells, std::int32_t* flags) const;
  // By any method. The callback fills answers and flags, which have room for n.
  std::int32_t findOrAsk(std::int32_t n, const T* sites, std::int32_t& lastCell,
                         std::int32_t* cells, std::int64_t* answers, std::int32_t* flags) const;
  // The same for a block of at most kMost sites, with room of its own.
  template <std::int32_t kMost>
  std::int32_t findBlock(std::int32_t n, const T* sites, std::int32_t& lastCell,
                         std::int32_t* cells) const {
    std::int64_t answers[kMost];
    std::int32_t flags[kMost];
    return findOrAsk(n, sites, lastCell, cells, answers, flags);
  }

 private:
  static constexpr int kAtOnce = 8;  // sites that halve side by side
  static constexpr int kGroups = 8, kLeastGrouped = kGroups * kAtOnce;
  // Halving the whole partition always begins with the same points, which stay in the cache. A
  // group of more cells than these loses more by missing them than it saves.
  static constexpr std::int32_t kWidestGroup = 4096;

  // Evenly spaced sites are sorted without a hint; too few sites for groups gain nothing from one.
  static std::int32_t fittedTo(const Sites<T>& sites, std::int32_t method) {
    if (method != DfSearchHybrid && method != DfSearchSorted) return method;
    const bool sorted = method == DfSearchSorted || sites.ascend();
    return sorted && sites.count() >= kLeastGrouped ? DfSearchSorted : DfSearchHybrid;
  }

  Integers uniformCells(Register<T> s, T left, T right) const;
  template <class Cell>
  void findUniform(std::ptrdiff_t n, const T* sites, Cell* cells, T right) const;
  std::int32_t quasiUniformCell(T s, std::int32_t cell) const;
  template <int kSites, class Cell>
  void halve(const T* sites, Cell* cells, std::int32_t low, std::int32_t high) const;
  template <class Cell>
  void findBetween(std::ptrdiff_t n, const T* sites, Cell* cells, std::int32_t low,
                   std::int32_t high) const;
  template <class Cell>
  void findInGroups(std::ptrdiff_t n, const T* sites, Cell* cells) const;
  template <class Cell>
  void findSorted(std::ptrdiff_t n, const T* sites, std::int32_t& running, Cell* cells) const;
  std::int64_t corrected(T s, std::int64_t cell) const;
};

// This is written for a register, because the compiler vectorises a plain loop by converting before
// it clamps. A far site would then raise invalid, which a caller may have unmasked.
template <class T>
inline Integers CellSearch<T>::uniformCells(Register<T> s, T left, T right) const {
  // A float may round nx - 1, even up to a number that is no 32-bit integer.
  constexpr bool kRounds = sizeof(T) == sizeof(float);
  const T limit = static_cast<T>(kRounds ? std::min(nx - 1, INT32_MAX - 127) : nx - 1);
  const Register<T> steps = clamped((s - left) / step, 0, limit);
  Integers cells = truncated(steps) + 1;
  if constexpr (kRounds) cells = steps < limit ? cells : nx;
  const Integers onEnd = maskOf(s == right);
  cells = (cells & ~onEnd) | (onEnd & (nx - 1));
  return cells & maskOf(s >= left);
}

template <class T>
template <class Cell>
inline void CellSearch<T>::findUniform(std::ptrdiff_t n, const T* sites, Cell* cells,
                                       T right) const {
  const T left = x[0];
  std::ptrdiff_t i = 0;
#pragma GCC unroll 2
  for (; i + kPerRegister<T> <= n; i += kPerRegister<T>) {
    const Integers found = uniformCells(loadRegister(sites + i), left, right);
    storeIntegers<kPerRegister<T>>(found, cells + i);
  }
  for (; i < n; ++i) cells[i] = uniformCells(filledWith(sites[i]), left, right)[0];
}

// Walks from the cell that equal steps would give to the true one.
template <class T>
inline std::int32_t CellSearch<T>::quasiUniformCell(T s, std::int32_t cell) const {
  const T last = x[nx - 1];
  while (cell < nx && s >= x[cell]) ++cell;
  while (cell > 0 && s < x[cell - 1]) --cell;
  return s == last ? nx - 1 : cell;
}

// Counts the points up to each site by halving, without a branch and for several sites at a time,
// so that they don't wait for each other. Their cells are among low to high, low < high.
template <class T>
template <int kSites, class Cell>
inline void CellSearch<T>::halve(const T* sites, Cell* cells, std::int32_t low,
                                 std::int32_t high) const {
  const T* from[kSites];
  std::fill_n(from, kSites, x + low);
  for (std::ptrdiff_t n = high - low; n > 1;) {
    const std::ptrdiff_t half = n / 2;
#pragma GCC unroll 16
    for (int i = 0; i < kSites; ++i) {
      from[i] += half & -static_cast<std::ptrdiff_t>(from[i][half - 1] <= sites[i]);
    }
    n -= half;
  }
#pragma GCC unroll 16
  for (int i = 0; i < kSites; ++i) {
    const Cell count = static_cast<Cell>(from[i] - x) + (*from[i] <= sites[i]);
    cells[i] = sites[i] == x[nx - 1] ? nx - 1 : count;
  }
}

template <class T>
template <class Cell>
inline void CellSearch<T>::findBetween(std::ptrdiff_t n, const T* sites, Cell* cells,
                                       std::int32_t low, std::int32_t high) const {
  if (low >= high) {
    std::fill_n(cells, n, low);
    return;
  }
  std::ptrdiff_t i = 0;
  for (; i + kAtOnce <= n; i += kAtOnce) halve<kAtOnce>(sites + i, cells + i, low, high);
  for (; i < n; ++i) halve<1>(sites + i, cells + i, low, high);
}

// Sites that ascend are cut into eight groups. Each lies between the cells of its first site and of
// the next group's, which leaves less to halve. Walking on from cell to cell would cost a
// mispredicted branch for each.
template <class T>
template <class Cell>
inline void CellSearch<T>::findInGroups(std::ptrdiff_t n, const T* sites, Cell* cells) const {
  const std::ptrdiff_t size = n / kLeastGrouped * kAtOnce;
  T marks[kGroups + 1];
  std::int32_t bounds[kGroups + 1];
  for (int g = 0; g < kGroups; ++g) marks[g] = sites[g * size];
  marks[kGroups] = sites[n - 1];
  halve<kGroups + 1>(marks, bounds, 0, nx);
  for (int g = 0; g < kGroups; ++g) {
    const std::ptrdiff_t from = g * size, count = g + 1 < kGroups ? size : n - from;
    const bool wide = bounds[g + 1] - bounds[g] > kWidestGroup;
    findBetween(count, sites + from, cells + from, wide ? 0 : bounds[g], wide ? nx : bounds[g + 1]);
  }
}

template <class T>
template <class Cell>
inline void CellSearch<T>::findSorted(std::ptrdiff_t n, const T* sites, std::int32_t& running,
                                      Cell* cells) const {
  const bool ordered = ascends(sites, n);
  // Where the groups may turn out too wide, the search for their bounds must be a small share.
  if (ordered && n >= (nx > kWidestGroup ? 2 : 1) * kLeastGrouped) {
    findInGroups(n, sites, cells);
  } else {
    findBetween(n, sites, cells, 0, nx);
  }

  // Whatever the caller's order, a site below the end of the running cell belongs to it, and one on
  // the last point doesn't move it. Where all is in order, only the last move counts.
  std::ptrdiff_t i = ordered && running <= cells[0] ? n - 1 : 0;
  while (i > 0 && sites[i] == x[nx - 1]) --i;
  for (; i < n; ++i) {
    if (running < 0 || running >= nx) running = 0;
    if (sites[i] == x[nx - 1]) continue;
    const auto cell = static_cast<std::int32_t>(cells[i]);
    cells[i] = running = cell == 0 ? 0 : std::max(cell, running);
  }
}

// The caller's cell is kept when s lies in it or at its right end.
template <class T>
inline std::int64_t CellSearch<T>::corrected(T s, std::int64_t cell) const {
  if (method == DfSearchUserUniform) return uniformCells(filledWith(s), x[0], x[1])[0];
  cell = std::max<std::int64_t>(cell, 0);
  const bool holds = cell < nx && s <= x[cell] && (cell == 0 || s >= x[cell - 1]);
  if (!holds) halve<1>(&s, &cell, 0, nx);
  return cell;
}

template <class T>
template <class Cell>
void CellSearch<T>::find(std::ptrdiff_t n, const T* sites, std::int32_t& lastCell,
                         Cell* cells) const {
  if (n < 1) return;                // there may be no partition then
  const CellSearch search = *this;  // nothing that is written can change it
  switch (method) {
    case DfSearchUniform:
      search.findUniform(n, sites, cells, x[1]);
      break;
    case DfSearchQuasiUniform:
      search.findUniform(n, sites, cells, x[nx - 1]);
      for (std::ptrdiff_t i = 0; i < n; ++i) cells[i] = search.quasiUniformCell(sites[i], cells[i]);
      break;
    case DfSearchSorted: {
      constexpr std::ptrdiff_t kRun = 256;
      std::int32_t running = lastCell;
      for (std::ptrdiff_t i = 0; i < n; i += kRun) {
        search.findSorted(std::min(n - i, kRun), sites + i, running, cells + i);
      }
      lastCell = running;
      break;
    }
    default:
      search.findBetween(n, sites, cells, 0, search.nx);
  }
}

template <class T>
std::int32_t CellSearch<T>::ask(std::int64_t n, const T* sites, std::int64_t* cells,
                                std::int32_t* flags) const {
  const std::int64_t count = n;
  std::fill_n(cells, n, 0);
  std::fill_n(flags, n, 0);
  const std::int32_t status = callback(&count, sites, cells, flags, params);
  if (status < 0) return status;
  if (status == DfSearchAllCellsFound) return DfStatusOk;
  for (std::int64_t i = 0; i < n; ++i) {
    if (!flags[i]) cells[i] = corrected(sites[i], cells[i]);
  }
  return status;
}

template <class T>
std::int32_t CellSearch<T>::findOrAsk(std::int32_t n, const T* sites, std::int32_t& lastCell,
                                      std::int32_t* cells, std::int64_t* answers,
                                      std::int32_t* flags) const {
  if (method != DfSearchUser && method != DfSearchUserUniform) {
    find(n, sites, lastCell, cells);
    return DfStatusOk;
  }
  const std::int32_t status = ask(n, sites, answers, flags);
  if (status < 0) return status;
  for (std::int32_t i = 0; i < n; ++i) cells[i] = static_cast<std::int32_t>(answers[i]);
  return status;
}

}  // namespace rud
