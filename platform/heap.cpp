/*
 * Links a header in front of each malloc block into a ring, so heapFree can unlink one without
 * searching and destroyHeap can free whatever is left.
 */
#include "platform/heap.h"

#include <pthread.h>

#include <cstdlib>

namespace rud {
namespace {

// The alignment pads the header so that the memory right after it, which callers get, suits any
// ordinary type.
struct alignas(std::max_align_t) BlockHeader {
  BlockHeader* next;
  BlockHeader* previous;
};

}  // namespace

struct Heap {
  pthread_mutex_t mutex;
  BlockHeader blocks;  // head of a ring
};

Heap* createHeap() {
  auto* heap = static_cast<Heap*>(std::malloc(sizeof(Heap)));
  if (!heap) return nullptr;
  pthread_mutex_init(&heap->mutex, nullptr);
  // An empty ring points to itself, so linking and unlinking need no null checks.
  heap->blocks = {&heap->blocks, &heap->blocks};
  return heap;
}

// Takes no lock, so no other thread may still be using the heap.
void destroyHeap(Heap* heap) {
  for (BlockHeader* block = heap->blocks.next; block != &heap->blocks;) {
    BlockHeader* next = block->next;
    std::free(block);
    block = next;
  }
  pthread_mutex_destroy(&heap->mutex);
  std::free(heap);
}

void* heapAllocate(Heap* heap, std::size_t size) {
  auto* block = static_cast<BlockHeader*>(std::malloc(sizeof(BlockHeader) + size));
  if (!block) return nullptr;
  pthread_mutex_lock(&heap->mutex);
  *block = {heap->blocks.next, &heap->blocks};
  block->next->previous = block;
  heap->blocks.next = block;
  pthread_mutex_unlock(&heap->mutex);
  return block + 1;
}

void heapFree(Heap* heap, void* memory) {
  BlockHeader* block = static_cast<BlockHeader*>(memory) - 1;
  pthread_mutex_lock(&heap->mutex);
  block->next->previous = block->previous;
  block->previous->next = block->next;
  pthread_mutex_unlock(&heap->mutex);
  std::free(block);
}

}  // namespace rud
