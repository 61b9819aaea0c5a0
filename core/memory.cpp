/*
 * Hands out aligned blocks from the C heap and counts those still in use. Both counters are shared
 * by all threads; they are atomic, and relaxed because they guard no other data.
 */
#include "core/memory.h"

#include <atomic>
#include <cstdlib>

namespace rud {
namespace {

constinit std::atomic<std::int64_t> allocationsUntilFailure{-1};
constinit std::atomic<std::int64_t> blocksInUse{0};

}  // namespace

void* rud_serv_allocate(std::size_t size, std::size_t alignment) {
  // After failAllocation(2) two calls find 2 and 1 and go on; the third finds 0 and fails, which
  // leaves -1 and so ends the countdown.
  if (allocationsUntilFailure.load(std::memory_order_relaxed) >= 0 &&
      allocationsUntilFailure.fetch_sub(1, std::memory_order_relaxed) == 0) {
    return nullptr;
  }
  // Keeps the rounding up below from wrapping around to a small size.
  if (size > PTRDIFF_MAX - alignment) return nullptr;
  // aligned_alloc wants a multiple of the alignment; size 0 becomes one unit.
  const std::size_t rounded = ((size ? size : 1) + alignment - 1) & ~(alignment - 1);
  void* block = std::aligned_alloc(alignment, rounded);
  if (block) blocksInUse.fetch_add(1, std::memory_order_relaxed);
  return block;
}

void rud_serv_deallocate(void* block) {
  if (!block) return;
  blocksInUse.fetch_sub(1, std::memory_order_relaxed);
  std::free(block);
}

int rud_serv_memcpy_s(void* dst, std::size_t dstSize, const void* src, std::size_t count) {
  if (count > dstSize) return 1;
  if (count > 0) std::memcpy(dst, src, count);
  return 0;
}

bool failAllocation(std::int64_t after) { return allocationsUntilFailure.exchange(after) >= 0; }
std::int64_t liveBlocks() { return blocksInUse; }

}  // namespace rud
