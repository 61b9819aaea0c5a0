// Streams from creation to deletion.

#include "random/streams/stream.h"

#include "core/memory.h"

using namespace rud;

// Creates, copies, repositions and frees streams, each a single block with a StreamState header in
// front and the generator's state behind it. The identifier is checked before the block is
// allocated and then kept in the header, so later calls find their registry row from it without
// another check. Seeding, leapfrogging and skipping all go through that row's initStream. Chunks
// hang off the header and are copied and deleted separately from the block.
int32_t __nepAllocateStream(StreamState** stream, const BrngProperties* table, int32_t brngId,
                            int32_t row, int32_t set) {
  if (const std::int32_t status = __nepIsBrngValid(table, row, set)) return status;
  // Cleared, since images carry every byte of it.
  auto block = Block<std::uint8_t>::takeZeroed(blockBytes(table[row]));
  *stream = reinterpret_cast<StreamState*>(block.release());
  if (!*stream) return RngStatusNoMemory;
  (*stream)->brngId = static_cast<std::uint32_t>(brngId);
  (*stream)->headerMark = 1;
  return RngStatusOk;
}

int32_t __nepNewStreamEx(StreamState** stream, int32_t brngId, int32_t n, const uint32_t* params) {
  std::int32_t row, set;
  const BrngProperties* table = __nepGetBrngBaseOffset(brngId, &row, &set);
  // The validity check has to stand first, as table[row] may be read only once the row is known to
  // be in range.
  if (__nepIsBrngValid(table, row, set) || isAbstract(table[row])) return RngStatusBadBrngId;
  const std::int32_t status = __nepAllocateStream(stream, table, brngId, row, set);
  return status ? status : table[row].initStream(RngInitOpSeed, *stream, n, params);
}

int32_t __nepDeleteStream(StreamState** stream) {
  // Chunks go first, since their list starts in the header that is freed next.
  if (*stream) __nepDeleteChunks(*stream);
  rud_serv_deallocate(*stream);
  *stream = nullptr;
  return RngStatusOk;
}

int32_t __nepCopyStream(StreamState** newStream, const StreamState* src) {
  std::int32_t row, set;
  const auto brngId = static_cast<std::int32_t>(src->brngId);
  const BrngProperties* table = __nepGetBrngBaseOffset(brngId, &row, &set);
  if (const std::int32_t status = __nepAllocateStream(newStream, table, brngId, row, set))
    return status;
  const std::size_t bytes = blockBytes(table[row]);
  // This copies the header too, so chunkList must be cleared before __nepCopyChunks, or the new
  // stream would refer to the chunks of src.
  rud_serv_memcpy_s(*newStream, bytes, src, bytes);
  (*newStream)->chunkList = 0;
  return __nepCopyChunks(*newStream, src);
}

int32_t __nepCopyStreamState(StreamState* dst, const StreamState* src) {
  // Otherwise the chunks would be deleted below before they could be copied.
  if (dst == src) return RngStatusOk;
  const BrngProperties &to = rowOf(dst), &from = rowOf(src);
  // The parameters of WH stand in its table, not in the state.
  const bool sameSet = from.initStream != __nepBRngWHInitStream || setOf(dst) == setOf(src);
  // Rows are compared by content, not by identifier, so MCG59 streams made as 3 and as 4 << 20 can
  // exchange states.
  if (to.initStream != from.initStream || to.stateSize != from.stateSize || !sameSet) {
    return RngStatusBadBrngId;
  }
  // The header of dst stays, and with it its own identifier. For MT19937 this copies 2520 - 16 =
  // 2504 bytes.
  const std::size_t bytes = blockBytes(from) - sizeof(StreamState);
  rud_serv_memcpy_s(dst + 1, bytes, src + 1, bytes);
  __nepDeleteChunks(dst);
  return __nepCopyChunks(dst, src);
}

int32_t __nepLeapfrogStream(StreamState* stream, int32_t k, int32_t nstreams) {
  if (nstreams < 0) return RngStatusBadStreamCount;
  const auto index = static_cast<std::uint32_t>(k);
  return rowOf(stream).initStream(RngInitOpLeapfrog, stream, nstreams, &index);
}

int32_t __nepSkipAheadStream(StreamState* stream, uint64_t nskip) {
  // Low word first, as skipCount reads them: a skip of 2^32 + 5 becomes {5, 1}.
  const std::uint32_t words[2] = {static_cast<std::uint32_t>(nskip),
                                  static_cast<std::uint32_t>(nskip >> 32)};
  return rowOf(stream).initStream(RngInitOpSkipAhead, stream, 2, words);
}

int32_t __nepGetStreamStateBrng(const StreamState* stream) {
  return static_cast<std::int32_t>(stream->brngId);
}
