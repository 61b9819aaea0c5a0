// Data that routines attach to streams. Large read-only data is shared: a table of the process
// counts its users and frees it with the last one.

#include <x86intrin.h>

#include <cstring>

#include "core/memory.h"
#include "core/services.h"
#include "random/streams/chunks.h"

namespace rud {
namespace {

constexpr std::uint32_t RngRODataCapacity = 128;

// Every look at the table and every change of it stands under the lock. Entries move, so no address
// of one is kept beyond that.
constinit std::int32_t RngSpinLockWord = 0;
constinit struct {
  GlobRODataTableEntry entries[RngRODataCapacity];
  std::uint32_t count;
} GlobRODataTable{};

bool isSet(const std::uint8_t* id) {
  constexpr std::uint8_t kNone[16] = {};
  return id && std::memcmp(id, kNone, sizeof kNone) != 0;
}

GlobRODataTableEntry* entryOf(const std::uint8_t* id) {
  for (std::uint32_t i = 0; i < GlobRODataTable.count; ++i) {
    GlobRODataTableEntry& entry = GlobRODataTable.entries[i];
    if (std::memcmp(entry.id, id, sizeof entry.id) == 0) return &entry;
  }
  return nullptr;
}

GlobRODataTableEntry* addEntry(const std::uint8_t* id, void* data, std::uint32_t size) {
  GlobRODataTableEntry& entry = GlobRODataTable.entries[GlobRODataTable.count++];
  std::memcpy(entry.id, id, sizeof entry.id);
  entry.refCount = 1;
  entry.data = data;
  entry.size = size;
  return &entry;
}

// Takes one reference away. Returns the data when that was the last, for the caller to free after
// unlocking.
void* dropReference(GlobRODataTableEntry* entry) {
  if (--entry->refCount > 0) return nullptr;
  void* data = entry->data;
  *entry = GlobRODataTable.entries[--GlobRODataTable.count];
  return data;
}

// The entry that a node's data belongs to. A node whose identifier has come to name other data owns
// its own.
GlobRODataTableEntry* sharedEntryOf(const ChunkNode& node) {
  GlobRODataTableEntry* entry = isSet(node.roId) ? entryOf(node.roId) : nullptr;
  return entry && entry->data == node.data ? entry : nullptr;
}

void push(StreamState* stream, ChunkNode* node) {
  node->next = firstChunk(stream);
  stream->chunkList = reinterpret_cast<std::uintptr_t>(node);
}

void release(ChunkNode* node) {
  void* data = node->data;
  {
    const LockScope lock(RngSpinLockWord);
    if (GlobRODataTableEntry* entry = sharedEntryOf(*node)) data = dropReference(entry);
  }
  rud_serv_deallocate(data);
  rud_serv_deallocate(node);
}

// Shares the node's data under its identifier: with what is there already, or for others to come.
// While the table is full the data stays the node's own.
void shareData(ChunkNode* node, bool sameSize) {
  if (!isSet(node->roId)) return;
  const LockScope lock(RngSpinLockWord);
  GlobRODataTableEntry* entry = entryOf(node->roId);
  if (entry && (!sameSize || entry->size == node->size)) {
    ++entry->refCount;
    node->data = entry->data;
  } else if (!entry && GlobRODataTable.count < RngRODataCapacity - 1) {
    addEntry(node->roId, node->data, node->size);
  } else {
    std::memset(node->roId, 0, sizeof node->roId);
  }
}

ChunkNode* newNode(std::uint32_t id, const std::uint8_t* roId, void* data, std::uint32_t size) {
  Block<ChunkNode> node = Block<ChunkNode>::takeZeroed(1);
  if (!node) return nullptr;
  node->id = id;
  node->size = size;
  node->data = data;
  if (roId) std::memcpy(node->roId, roId, sizeof node->roId);
  return node.release();
}

}  // namespace

ChunkNode* findChunk(const StreamState* stream, std::uint32_t id) {
  ChunkNode* node = firstChunk(stream);
  while (node && node->id != id) node = node->next;
  return node;
}

std::int32_t attachCopy(StreamState* stream, std::uint32_t id, const std::uint8_t* roId,
                        Block<std::uint8_t> data, std::uint32_t size) {
  ChunkNode* node = newNode(id, roId, data.get(), size);
  if (!node) return RngStatusNoMemory;
  shareData(node, true);
  if (node->data == data.get()) data.release();
  push(stream, node);
  return RngStatusOk;
}

}  // namespace rud

using namespace rud;

int32_t __nepAddChunk(StreamState* stream, uint32_t id, const uint8_t* roId, void* data,
                      uint32_t size) {
  ChunkNode* node = newNode(id, roId, data, size);
  if (!node) return RngStatusNoMemory;
  shareData(node, false);
  push(stream, node);
  return RngStatusOk;
}

void* __nepSearchChunk(const StreamState* stream, uint32_t id) {
  const ChunkNode* node = findChunk(stream, id);
  return node ? node->data : nullptr;
}

int32_t __nepGetNumChunks(const StreamState* stream) {
  std::int32_t count = 0;
  for (const ChunkNode* node = firstChunk(stream); node; node = node->next) ++count;
  return count;
}

void __nepDeleteChunksById(StreamState* stream, uint32_t id) {
  ChunkNode* kept = nullptr;
  for (ChunkNode *node = firstChunk(stream), *next; node; node = next) {
    next = node->next;
    if (node->id != id) {
      kept = node;
      continue;
    }
    if (kept) {
      kept->next = next;
    } else {
      stream->chunkList = reinterpret_cast<std::uintptr_t>(next);
    }
    release(node);
  }
}

void __nepDeleteChunks(StreamState* stream) {
  for (ChunkNode *node = firstChunk(stream), *next; node; node = next) {
    next = node->next;
    release(node);
  }
  stream->chunkList = 0;
}

int32_t __nepCopyChunks(StreamState* dst, const StreamState* src) {
  for (const ChunkNode* node = firstChunk(src); node; node = node->next) {
    bool shared = false;
    {
      const LockScope lock(RngSpinLockWord);
      if (GlobRODataTableEntry* entry = sharedEntryOf(*node)) {
        ++entry->refCount;
        shared = true;
      }
    }
    std::int32_t status = RngStatusNoMemory;
    if (shared) {
      if (ChunkNode* copy = newNode(node->id, node->roId, node->data, node->size)) {
        push(dst, copy);
        continue;
      }
      __nepUnregisterGlobRODataReference(node->roId);
    } else if (auto data = Block<std::uint8_t>::take(node->size)) {
      rud_serv_memcpy_s(data.get(), node->size, node->data, node->size);
      status = attachCopy(dst, node->id, node->roId, std::move(data), node->size);
    }
    if (status != RngStatusOk) {
      __nepDeleteChunks(dst);
      return status;
    }
  }
  return RngStatusOk;
}

int32_t __nepFindGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint8_t* id) {
  if (!isSet(id)) return RngStatusRODataNotFound;
  const LockScope lock(RngSpinLockWord);
  GlobRODataTableEntry* found = entryOf(id);
  if (!found) return RngStatusRODataNotFound;
  *entry = found;
  return RngStatusOk;
}

int32_t __nepCreateGlobRODataTableEntry(GlobRODataTableEntry** entry, const uint8_t* id,
                                        void* data) {
  const LockScope lock(RngSpinLockWord);
  if (GlobRODataTable.count == RngRODataCapacity) return RngStatusRODataTableFull;
  *entry = addEntry(id, data, 0);
  return RngStatusOk;
}

void __nepRegisterGlobRODataReference(ChunkNode* node, const uint8_t* id) {
  const LockScope lock(RngSpinLockWord);
  if (GlobRODataTableEntry* entry = entryOf(id)) {
    ++entry->refCount;
    node->data = entry->data;
  }
}

void __nepUnregisterGlobRODataReference(const uint8_t* id) {
  void* unused[RngRODataCapacity];
  std::uint32_t count = 0;
  {
    const LockScope lock(RngSpinLockWord);
    for (std::uint32_t i = 0; i < GlobRODataTable.count;) {
      GlobRODataTableEntry& entry = GlobRODataTable.entries[i];
      const bool last = entry.refCount == 1;
      if (std::memcmp(entry.id, id, sizeof entry.id) != 0) {
        ++i;
      } else if (void* data = dropReference(&entry)) {
        unused[count++] = data;  // and another entry has moved into its place
      } else {
        i += !last;
      }
    }
  }
  while (count > 0) rud_serv_deallocate(unused[--count]);
}

int32_t __nepGenerateNewGlobalRODataTableEntryId(uint8_t* id, int32_t value) {
  const std::int64_t wide = value;
  std::memcpy(id + 8, &wide, sizeof wide);
  GlobRODataTableEntry* taken;
  do {
    const std::uint64_t time = __rdtsc();
    std::memcpy(id, &time, sizeof time);
  } while (__nepFindGlobRODataTableEntry(&taken, id) == RngStatusOk);
  return RngStatusOk;
}
