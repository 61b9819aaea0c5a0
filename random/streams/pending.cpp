// Weak stand-ins for what is still being written, so that everything links. Goes when the last one
// is there.
#include "random/streams/stream.h"

// Defines the four functions that a registry row points at for one generator name, as weak
// symbols: an ordinary definition of the same function elsewhere in the program takes its place at
// link time. Each returns RngStatusBadBrngId and touches neither the state nor the output buffer.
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

// The registry's WH row takes the addresses of these functions, so WH identifiers still pass
// __nepIsBrngValid; with the weak versions linked, it is initStream that refuses the new stream.
RUD_PENDING(WH)
