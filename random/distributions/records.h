// For random/distributions: records that a law keeps with a stream, so that the next call goes on
// from them.
#pragma once

#include <cstdint>

#include "core/memory.h"
#include "random/streams/stream.h"

namespace rud {

// A stream's record of a kind. A new one is a copy of `initial`, or all zero. Records travel with
// images of streams, which may be damaged: one that is too short is replaced, and what a record
// says is checked before it indexes anything.
//
// Null when there is no memory.
template <class Record>
Record* setupRecord(StreamState* stream, std::uint32_t id, const Record* initial = nullptr) {
  if (const ChunkNode* node = findChunk(stream, id)) {
    if (node->size >= sizeof(Record)) return static_cast<Record*>(node->data);
    __nepDeleteChunksById(stream, id);
  }
  auto record = Block<Record>::takeZeroed(1);
  if (!record) return nullptr;
  if (initial) *record.get() = *initial;
  if (__nepAddChunk(stream, id, nullptr, record.get(), sizeof(Record))) return nullptr;
  return record.release();
}

}  // namespace rud
