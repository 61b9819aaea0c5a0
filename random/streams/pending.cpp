// Weak stand-ins for what is still being written, so that everything links. Goes when the last one
// is there.
#include "random/streams/stream.h"

#define RUD_PENDING(NAME)                                                                          \
  __attribute__((weak))                                                                            \
  int32_t __nepBRng##NAME##InitStream(int32_t, StreamState*, int32_t, const uint32_t*) {           \
    return RngStatusBadBrngId;                                                                     \
  }                                                                                                \
  __attribute__((weak)) int32_t __nepsBRng##NAME(StreamState*, int32_t, float*, float, float) {    \
    return RngStatusBadBrngId;                                                                     \
  }                                                                                                \
  __attribute__((weak)) int32_t __nepdBRng##NAME(StreamState*, int32_t, double*, double, double) { \
    return RngStatusBadBrngId;                                                                     \
  }                                                                                                \
  __attribute__((weak)) int32_t __nepiBRng##NAME(StreamState*, int32_t, uint32_t*) {               \
    return RngStatusBadBrngId;                                                                     \
  }

RUD_PENDING(MCG31M1)
RUD_PENDING(R250)
RUD_PENDING(MRG32K3A)
RUD_PENDING(MCG59)
RUD_PENDING(WH)
RUD_PENDING(Sobol)
RUD_PENDING(Niederr)
RUD_PENDING(MT19937)
RUD_PENDING(MT2203)
RUD_PENDING(iAbstract)
RUD_PENDING(dAbstract)
RUD_PENDING(sAbstract)
RUD_PENDING(SFMT19937)
RUD_PENDING(TRNG)
RUD_PENDING(ARS5)
RUD_PENDING(PHILOX4X32X10)

__attribute__((weak)) int32_t __nepNewStreamEx(StreamState**, int32_t, int32_t, const uint32_t*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepDeleteStream(StreamState**) { return RngStatusBadBrngId; }
__attribute__((weak)) int32_t __nepCopyStream(StreamState**, const StreamState*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepCopyStreamState(StreamState*, const StreamState*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepLeapfrogStream(StreamState*, int32_t, int32_t) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepSkipAheadStream(StreamState*, uint64_t) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepGetStreamStateBrng(const StreamState*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepSaveStreamF(const StreamState*, const char*, int32_t) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepLoadStreamF(StreamState**, const char*, int32_t) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepSaveStreamM(const StreamState*, uint8_t*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepLoadStreamM(StreamState**, const uint8_t*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepGetStreamSize(const StreamState*) { return RngStatusBadBrngId; }
__attribute__((weak)) int32_t __nepiNewAbstractStream(StreamState**, int32_t, uint32_t*,
                                                      RngAbstractCallback) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepdNewAbstractStream(StreamState**, int32_t, double*, double,
                                                      double, RngAbstractCallback) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepsNewAbstractStream(StreamState**, int32_t, float*, float, float,
                                                      RngAbstractCallback) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepAllocateStream(StreamState**, const BrngProperties*, int32_t,
                                                  int32_t, int32_t) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepAddChunk(StreamState*, uint32_t, const uint8_t*, void*,
                                            uint32_t) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) void* __nepSearchChunk(const StreamState*, uint32_t) { return nullptr; }
__attribute__((weak)) int32_t __nepGetNumChunks(const StreamState*) { return RngStatusBadBrngId; }
__attribute__((weak)) void __nepDeleteChunksById(StreamState*, uint32_t) {}
__attribute__((weak)) void __nepDeleteChunks(StreamState*) {}
__attribute__((weak)) int32_t __nepCopyChunks(StreamState*, const StreamState*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepFindGlobRODataTableEntry(GlobRODataTableEntry**,
                                                            const uint8_t*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) int32_t __nepCreateGlobRODataTableEntry(GlobRODataTableEntry**,
                                                              const uint8_t*, void*) {
  return RngStatusBadBrngId;
}
__attribute__((weak)) void __nepRegisterGlobRODataReference(ChunkNode*, const uint8_t*) {}
__attribute__((weak)) void __nepUnregisterGlobRODataReference(const uint8_t*) {}
__attribute__((weak)) int32_t __nepGenerateNewGlobalRODataTableEntryId(uint8_t*, int32_t) {
  return RngStatusBadBrngId;
}

namespace rud {
__attribute__((weak)) bool r250StateValid(const StreamState*) { return true; }
__attribute__((weak)) bool mt19937StateValid(const StreamState*) { return true; }
__attribute__((weak)) bool mt2203StateValid(const StreamState*) { return true; }
__attribute__((weak)) bool sfmt19937StateValid(const StreamState*) { return true; }
__attribute__((weak)) bool ars5StateValid(const StreamState*) { return true; }
__attribute__((weak)) bool philoxStateValid(const StreamState*) { return true; }
__attribute__((weak)) bool sobolStateValid(const StreamState*) { return true; }
__attribute__((weak)) bool niederrStateValid(const StreamState*) { return true; }
__attribute__((weak)) ChunkNode* findChunk(const StreamState*, std::uint32_t) { return nullptr; }
}  // namespace rud
