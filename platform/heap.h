// For vecmath/frame: a heap whose blocks can be released one by one or all at once.
#pragma once

#include <cstddef>

namespace rud {

struct Heap;

// Null when there is no memory.
Heap* createHeap();
void destroyHeap(Heap* heap);

void* heapAllocate(Heap* heap, std::size_t size);
void heapFree(Heap* heap, void* block);

}  // namespace rud
