// Cell searches as entries of their own, and for all sites of a request.

#include "datafit/search.h"

#include "core/memory.h"
#include "core/threads.h"

namespace rud {
namespace {

// Turns sites into numbers of partition cells, either for one array with a method that the entry
// fixes, or for a whole request whose method follows from its task, hints and callback. A whole
// request is checked, then wrapped as a source of sites and a search. Without a callback it is cut
// into shares for threads and these into blocks; with one it goes to the callback chunk by chunk.
// A sorted search keeps a running cell, which the single entries carry in the caller's lastCell
// and a whole request starts afresh in each share.
template <class T>
std::int32_t searchOnce(const CellSearch<T>& search, std::int32_t n, const T* sites,
                        std::int32_t* lastCell, std::int32_t* cells, std::int32_t* flags) {
  const bool asks = search.method >= DfSearchUser, carries = search.method == DfSearchSorted;
  // Needed even when n is 0, since the callback is still called then and lastCell is still bound
  // to a reference.
  if ((carries && !lastCell) || (asks && !search.callback)) return DfStatusNullOutput;
  // From here on an empty search passes with null arrays and no points, because nothing reads
  // them.
  if (n > 0 && search.nx < 1) return DfStatusBadPointCount;
  if (n > 0 && !search.x) return DfStatusNullPartition;
  if (n > 0 && (!sites || !cells || (asks && !flags))) return DfStatusNullOutput;
  constexpr std::int32_t kUsual = 1024;
  // The callback answers in 64 bits while cells has 32, so the answers need room of their own. Up
  // to 1024 sites that is 8 KiB of stack; 1025 take a block from the heap.
  std::int64_t few[kUsual];
  Block<std::int64_t> many;
  if (asks && n > kUsual) {
    many = Block<std::int64_t>::take(n);
    if (!many) return DfStatusNoMemory;
  }
  std::int32_t unused = 0;
  // Both arms are lvalues, so a sorted search updates the caller's own lastCell.
  return search.findOrAsk(n, sites, carries ? *lastCell : unused, cells, many ? many.get() : few,
                          flags);
}

// Sites first to end - 1, as one sorted run.
template <class T, class Cell>
void searchRun(const CellSearch<T>& search, const Sites<T>& sites, std::int64_t first,
               std::int64_t end, Cell* cells) {
  constexpr std::int32_t kBlock = 256;
  T buffer[kBlock];
  // The running cell outlives the blocks but not the run. When the sites do ascend, starting from
  // 0 changes no cell.
  for (std::int32_t lastCell = 0; first < end; first += kBlock) {
    const auto n = static_cast<std::int32_t>(std::min<std::int64_t>(end - first, kBlock));
    search.find(n, sites.from(first, n, buffer), lastCell, cells + first);
  }
}

template <class T, class Cell>
std::int32_t searchShared(const CellSearch<T>& search, const Sites<T>& sites, std::int64_t count,
                          Cell* cells, const Threads& threads) {
  constexpr std::int64_t kLeastShare = 2048;  // less is not worth another thread
  const std::int32_t workers = threads.count();
  // Rounded down to a multiple of 2048. With 4 workers, 20000 sites give 5000 each and so a share
  // of 4096, while 8000 sites give 2000 each and so a share of 0.
  const std::int64_t share = workers > 1 ? count / workers / kLeastShare * kLeastShare : 0;
  if (share > 0) {
    threads.run(workers, workers, [&](std::int32_t index, std::int32_t) {
      // Each index has its own range of cells, so shares never write to the same element.
      searchRun(search, sites, index * share, (index + 1) * share, cells);
    });
  }
  // The rest: of 20000 sites with a share of 4096, those from 16384 on. With a share of 0 it is
  // all of them.
  searchRun(search, sites, workers * share, count, cells);
  return DfStatusOk;
}

// The callback sees at most 128 sites at a time. The last call has fewer, maybe none; its status is
// that of the search.
template <class T, class Cell>
std::int32_t searchAsking(const CellSearch<T>& search, const Sites<T>& sites, std::int64_t count,
                          Cell* cells) {
  constexpr std::int32_t kChunk = 128;
  T buffer[kChunk];
  std::int64_t answers[kChunk];
  std::int32_t flags[kChunk];
  for (std::int64_t first = 0;; first += kChunk) {
    // For 256 sites the counts are 128, 128 and 0; for no sites there is a single call with 0.
    const auto n = static_cast<std::int32_t>(std::clamp<std::int64_t>(count - first, 0, kChunk));
    const std::int32_t status = search.ask(n, sites.from(first, n, buffer), answers, flags);
    // Cells of earlier chunks stay written.
    if (status < 0) return status;
    std::copy_n(answers, n, cells + first);
    if (n < kChunk) return status;
  }
}

template <class T>
std::int32_t searchSites(const DFTask* task, std::int64_t siteCount, const T* sites,
                         std::int64_t siteHint, const T* searchHint, void* cells,
                         DfSearchCallback callback, void* params, const ThreadServices* services) {
  // Must come first, as the method and the search are derived from the task's fields, and the
  // search reads the partition's ends.
  if (const std::int32_t status = checkTask(task)) return status;
  const std::int32_t method = searchMethod(*task, callback, siteHint, searchHint);
  if (method < 0) return method;
  if (siteCount > 0 && (!sites || !cells)) return DfStatusNullOutput;
  const Sites<T> source(sites, siteCount, siteHint == DfSitesUniform);
  // May change the method: fewer than 64 sites hinted as sorted are searched as hybrid, and 64 or
  // more uniform ones that ascend turn hybrid into sorted.
  const CellSearch<T> search(method, *task, source, callback, params);

  // Two views of the same output, of which just one is written through.
  auto* const narrow = static_cast<std::int32_t*>(cells);
  auto* const wide = static_cast<std::int64_t*>(cells);
  if (callback) {
    // Here the flag alone sets the width, in both precisions.
    return task->intFlags ? searchAsking(search, source, siteCount, wide)
                          : searchAsking(search, source, siteCount, narrow);
  }
  // In single precision callers provide room for 32-bit cells here, whatever the flag.
  const bool isWide = task->intFlags && sizeof(T) == sizeof(double);
  return isWide ? searchShared(search, source, siteCount, wide, Threads(services))
                : searchShared(search, source, siteCount, narrow, Threads(services));
}

}  // namespace
}  // namespace rud

// The unnamed count is accepted but ignored.
#define RUD_DF_SEARCH_ALL(t, T)                                                                \
  int32_t rud_df_kernel_##t##DFSearch1D(const DFTask* task, int64_t, int64_t siteCount,        \
                                        const T* sites, int64_t siteHint, const T* searchHint, \
                                        void* cells, DfSearchCallback searchCb,                \
                                        void* searchParams, const ThreadServices* threads) {   \
    return rud::searchSites<T>(task, siteCount, sites, siteHint, searchHint, cells, searchCb,  \
                               searchParams, threads);                                         \
  }

RUD_DF_SEARCH_ALL(d, double)
RUD_DF_SEARCH_ALL(s, float)

#define RUD_DF_SEARCH_ONE(t, T, name, method)                                                \
  int32_t rud_df_kernel_##t##DF##name##Search1D(                                             \
      int32_t nx, const T* x, int32_t siteCount, const T* sites, int32_t* lastCell, T step,  \
      const T*, int32_t, const void*, int32_t* cells, uint32_t, DfSearchCallback searchCb,   \
      void* searchParams, int32_t* flags) {                                                  \
    return rud::searchOnce<T>({rud::method, nx, x, step, searchCb, searchParams}, siteCount, \
                              sites, lastCell, cells, flags);                                \
  }                                                                                          \
  decltype(rud_df_kernel_##t##DF##name##Search1D) rud_df_kernel_##t##DF##name##Search1D32    \
      __attribute__((alias("rud_df_kernel_" #t "DF" #name "Search1D")));
#define RUD_DF_SEARCH_BOTH(name, method)     \
  RUD_DF_SEARCH_ONE(d, double, name, method) \
  RUD_DF_SEARCH_ONE(s, float, name, method)

RUD_DF_SEARCH_BOTH(Uniform, DfSearchUniform)
RUD_DF_SEARCH_BOTH(QuasiUniform, DfSearchQuasiUniform)
RUD_DF_SEARCH_BOTH(Sorted, DfSearchSorted)
RUD_DF_SEARCH_BOTH(Peak, DfSearchPeak)
RUD_DF_SEARCH_BOTH(Hybrid, DfSearchHybrid)
RUD_DF_SEARCH_BOTH(UserDef, DfSearchUser)
RUD_DF_SEARCH_BOTH(UniUserDef, DfSearchUserUniform)
