/*
 * Runs the bodies of a parallel job on real threads, so that tests meet true concurrency. Each way
 * of running except the exclusive one ends in the same loop, where the caller and its helpers take
 * indices from a shared counter until none is left.
 */
#include "tests/support/threads.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

namespace rud {
namespace {

std::atomic<int> parallelThreads{4};

// Calls body(index, worker) for each index below count. Two bodies at once never have the same
// worker.
template <class Body>
void spreadOut(std::int32_t count, std::int32_t threads, const Body& body) {
  std::atomic<std::int32_t> next{0};
  const auto work = [&](std::int32_t worker) {
    for (std::int32_t i = next++; i < count; i = next++) body(i, worker);
  };
  std::vector<std::thread> others;
  // The caller is worker 0, so 3 indices and 8 threads start just two helpers, and a count of 0
  // starts none.
  for (std::int32_t worker = 1; worker < std::min(threads, count); ++worker) {
    others.emplace_back(work, worker);
  }
  work(0);
  // The helpers use next and body by reference; both must outlive them.
  for (std::thread& other : others) other.join();
}

void runParallel(std::int32_t count, std::int32_t threads, void* context, ThreadBody body) {
  spreadOut(count, threads > 0 ? threads : parallelThreads.load(),
            [=](std::int32_t i, std::int32_t worker) { body(i, worker, 0, context); });
}

// Recursive, so a body that holds it may enter runExclusive again on its thread.
std::recursive_mutex exclusive;

}  // namespace

void setThreadCount(int count) { parallelThreads = count; }

const ThreadServices kParallelThreads = {
    .run = runParallel,
    .runGrouped = runParallel,
    .runBlocks =
        [](std::int32_t count, void* context, BlockBody body) {
          // The block's index doubles as its worker number, which stays below count and is unique
          // even when one thread runs several blocks.
          spreadOut(count, parallelThreads,
                    [=](std::int32_t i, std::int32_t) { body(i, i, count, context); });
        },
    .runExclusive =
        [](std::int32_t index, std::int32_t worker, std::int32_t reserved, void* context,
           ThreadBody body) {
          const std::lock_guard lock(exclusive);
          body(index, worker, reserved, context);
        },
    .threadCount = [] { return parallelThreads.load(); },
};

}  // namespace rud
