// For random/streams alone: chunk lists from the inside.
#pragma once

#include <cstdint>

#include "core/memory.h"
#include "random/streams/stream.h"

namespace rud {

inline ChunkNode* firstChunk(const StreamState* stream) {
  return reinterpret_cast<ChunkNode*>(static_cast<std::uintptr_t>(stream->chunkList));
}

// Attaches data that came from another stream or an image. Where the process has it already under
// this identifier, in the same size, the stream uses that and the copy is freed.
std::int32_t attachCopy(StreamState* stream, std::uint32_t id, const std::uint8_t* roId,
                        Block<std::uint8_t> data, std::uint32_t size);

}  // namespace rud
