// Streams as bytes, in a file or in memory, that continue in another process.
//
// An image is a header, the generator's state as it stands, and the attached chunks, all
// little-endian. What is read is not trusted: an image may be damaged, or made to look like one.

#include <climits>
#include <cstdio>
#include <cstring>

#include "core/memory.h"
#include "platform/processor.h"
#include "random/streams/chunks.h"

namespace rud {
namespace {

constexpr std::uint8_t RngImageVersion = 1;
constexpr char RngImageTag[3] = {'R', 'N', 'G'};

struct StreamImageHeader {
  std::uint8_t version;
  std::uint8_t reserved[3];
  char tag[3];  // older images have it at the start
  std::uint8_t reserved7;
  std::uint16_t headerSize;
  std::uint16_t stateSize;  // low half
  std::uint16_t chunkCount;
  std::uint16_t stateSizeHigh;  // 0 in older images
  std::uint32_t brngId;
};
static_assert(sizeof(StreamImageHeader) == 20);

constexpr std::size_t kChunkHead = 24;  // id, identifier of shared data, size

std::size_t stateBytes(const BrngProperties& row) { return blockBytes(row) - sizeof(StreamState); }

// The records that distributions keep have one size each.
bool chunkSizeValid(std::uint32_t id, std::uint32_t size) {
  switch (id) {
    case RngChunkGaussianSpareS:
    case RngChunkGammaS:
      return size == 8;
    case RngChunkGaussianSpareD:
    case RngChunkGammaD:
      return size == 16;
    case RngChunkPoisson:
      return size == 696;
    case RngChunkNegbinomial:
      return size == 1328;
    case RngChunkBinomial:
      return size == 544;
    default:
      return true;
  }
}

// These change as their stream goes on: no image can make two streams share one.
bool isPrivateChunk(std::uint32_t id) {
  return (id >= RngChunkGaussianSpareS && id <= RngChunkGammaS) ||
         id == RngChunkNiederrDirections || id == RngChunkSobolPoint;
}

bool stateValid(const StreamState* stream) {
  constexpr struct {
    BrngInitStreamFn generator;
    bool (*valid)(const StreamState*);
  } kTests[] = {
      {__nepBRngR250InitStream, r250StateValid},
      {__nepBRngMT19937InitStream, mt19937StateValid},
      {__nepBRngMT2203InitStream, mt2203StateValid},
      {__nepBRngSFMT19937InitStream, sfmt19937StateValid},
      {__nepBRngARS5InitStream, ars5StateValid},
      {__nepBRngPHILOX4X32X10InitStream, philoxStateValid},
      {__nepBRngSobolInitStream, sobolStateValid},
      {__nepBRngNiederrInitStream, niederrStateValid},
  };
  const BrngInitStreamFn generator = rowOf(stream).initStream;
  for (const auto& test : kTests) {
    if (test.generator == generator) return test.valid(stream);
  }
  return true;
}

// A file or a buffer. Each piece is moved whole.
class MemoryImage {
 public:
  explicit MemoryImage(const std::uint8_t* buffer) : next_(const_cast<std::uint8_t*>(buffer)) {}
  bool write(const void* piece, std::size_t size) {
    std::memcpy(next_, piece, size);
    next_ += size;
    return true;
  }
  bool read(void* piece, std::size_t size) {
    std::memcpy(piece, next_, size);
    next_ += size;
    return true;
  }

 private:
  std::uint8_t* next_;
};

class FileImage {
 public:
  explicit FileImage(std::FILE* file) : file_(file) {}
  bool write(const void* piece, std::size_t size) {
    return std::fwrite(piece, 1, size, file_) == size;
  }
  bool read(void* piece, std::size_t size) { return std::fread(piece, 1, size, file_) == size; }

 private:
  std::FILE* file_;
};

// The image's header, or why there is none.
std::int32_t headerOf(const StreamState* stream, StreamImageHeader& header) {
  if (isAbstract(rowOf(stream))) return RngStatusBadBrngId;
  const std::int32_t size = __nepGetStreamSize(stream);
  if (size < 0) return size;
  const std::size_t state = stateBytes(rowOf(stream));
  header = {};
  header.version = RngImageVersion;
  std::memcpy(header.tag, RngImageTag, sizeof header.tag);
  header.headerSize = sizeof header;
  header.stateSize = static_cast<std::uint16_t>(state);
  header.stateSizeHigh = static_cast<std::uint16_t>(state >> 16);
  header.chunkCount = static_cast<std::uint16_t>(__nepGetNumChunks(stream));
  header.brngId = stream->brngId;
  return RngStatusOk;
}

template <class Image>
std::int32_t save(const StreamState* stream, const StreamImageHeader& header, Image image) {
  bool written =
      image.write(&header, sizeof header) && image.write(stream + 1, stateBytes(rowOf(stream)));
  for (const ChunkNode* node = firstChunk(stream); node && written; node = node->next) {
    written = image.write(&node->id, 4) && image.write(node->roId, 16) &&
              image.write(&node->size, 4) && image.write(node->data, node->size);
  }
  return written ? RngStatusOk : RngStatusShortWrite;
}

template <class Image>
std::int32_t LoadStreamChunks(StreamState* stream, const StreamImageHeader& header, Image& image,
                              std::int32_t refusal) {
  if (header.chunkCount > 0 && header.version > 1) return RngStatusShortRead;
  for (int i = 0; i < header.chunkCount; ++i) {
    std::uint32_t id, size;
    std::uint8_t roId[16] = {};
    if (!image.read(&id, 4) || (header.version == 1 && !image.read(roId, 16)) ||
        !image.read(&size, 4)) {
      return RngStatusShortRead;
    }
    if (!chunkSizeValid(id, size)) return refusal;
    if (isPrivateChunk(id)) std::memset(roId, 0, sizeof roId);
    auto data = Block<std::uint8_t>::take(size);
    if (!data) return RngStatusNoMemory;
    if (!image.read(data.get(), size)) return RngStatusShortRead;
    if (const std::int32_t status = attachCopy(stream, id, roId, std::move(data), size))
      return status;
  }
  return RngStatusOk;
}

template <class Image>
std::int32_t load(StreamState** stream, Image image, std::int32_t refusal) {
  StreamImageHeader header;
  if (!image.read(&header, sizeof header)) return RngStatusShortRead;
  const bool tagged = std::memcmp(header.tag, RngImageTag, sizeof RngImageTag) == 0 ||
                      std::memcmp(&header, RngImageTag, sizeof RngImageTag) == 0;
  std::int32_t row, set;
  const auto brngId = static_cast<std::int32_t>(header.brngId);
  const BrngProperties* table = __nepGetBrngBaseOffset(brngId, &row, &set);
  if (!tagged || header.headerSize < sizeof header || __nepIsBrngValid(table, row, set) ||
      isAbstract(table[row])) {
    return refusal;
  }
  const std::size_t state = stateBytes(table[row]);
  if (header.stateSize != (state & 0xFFFF) ||
      (state > 0xFFFF && header.stateSizeHigh != state >> 16)) {
    return refusal;
  }

  std::int32_t status = __nepAllocateStream(stream, table, brngId, row, set);
  if (status == RngStatusOk && !image.read(*stream + 1, state)) status = RngStatusShortRead;
  if (status == RngStatusOk && brngId == RngIdTrng && !processorHasRdrand()) {
    status = RngStatusNoHardwareRandom;
  }
  if (status == RngStatusOk && brngId == RngIdArs5 && !processorHasAes()) status = RngStatusNoAes;
  if (status == RngStatusOk) status = LoadStreamChunks(*stream, header, image, refusal);
  if (status == RngStatusOk && !stateValid(*stream)) status = refusal;
  if (status != RngStatusOk) __nepDeleteStream(stream);
  return status;
}

// Opens the file for the length of a call: work(FileImage) -> status. The first nameLength
// characters are its name, or all up to the zero when that is negative.
template <class Work>
std::int32_t withFile(const char* name, std::int32_t nameLength, const char* mode, Work work) {
  Block<char> copy;
  if (nameLength >= 0) {
    copy = Block<char>::takeZeroed(std::int64_t{nameLength} + 1);
    if (!copy) return RngStatusNoMemory;
    rud_serv_memcpy_s(copy.get(), nameLength, name, nameLength);
    name = copy.get();
  }
  std::FILE* file = std::fopen(name, mode);
  if (!file) return RngStatusOpenFailed;
  const std::int32_t status = work(FileImage(file));
  return std::fclose(file) == 0 ? status : RngStatusCloseFailed;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t __nepGetStreamSize(const StreamState* stream) {
  std::uint64_t size = sizeof(StreamImageHeader) + stateBytes(rowOf(stream));
  std::int32_t chunks = 0;
  for (const ChunkNode* node = firstChunk(stream); node; node = node->next, ++chunks) {
    size += kChunkHead + node->size;
  }
  return size > INT32_MAX || chunks > UINT16_MAX ? RngStatusNoMemory
                                                 : static_cast<std::int32_t>(size);
}

int32_t __nepSaveStreamF(const StreamState* stream, const char* name, int32_t nameLength) {
  StreamImageHeader header;
  if (const std::int32_t status = headerOf(stream, header)) return status;
  return withFile(name, nameLength, "wb",
                  [&](FileImage image) { return save(stream, header, image); });
}

int32_t __nepSaveStreamM(const StreamState* stream, uint8_t* buffer) {
  StreamImageHeader header;
  if (const std::int32_t status = headerOf(stream, header)) return status;
  return save(stream, header, MemoryImage(buffer));
}

int32_t __nepLoadStreamF(StreamState** stream, const char* name, int32_t nameLength) {
  *stream = nullptr;
  const std::int32_t status = withFile(name, nameLength, "rb", [&](FileImage image) {
    return load(stream, image, RngStatusBadStreamFile);
  });
  if (status != RngStatusOk) __nepDeleteStream(stream);  // a close that failed
  return status;
}

int32_t __nepLoadStreamM(StreamState** stream, const uint8_t* buffer) {
  *stream = nullptr;
  return load(stream, MemoryImage(buffer), RngStatusBadStreamImage);
}
