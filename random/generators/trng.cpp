// Words from the processor's hardware source of random numbers.

#include "random/generators/trng.h"

#include <immintrin.h>

#include "platform/processor.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

constexpr std::uint32_t kRetries = 10;

__attribute__((target("rdrnd"))) bool drawFromProcessor(std::uint32_t& word) {
  return _rdrand32_step(&word) != 0;
}

const TrngState& stateOf(const StreamState* stream) {
  return *reinterpret_cast<const TrngState*>(stream);
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t __nepBRngTRNGInitStream(int32_t method, StreamState* stream, int32_t n,
                                const uint32_t* params) {
  return initialise(
      method,
      [&] {
        auto* state = reinterpret_cast<TrngState*>(stream);
        state->reserved = 0;
        state->retryLimit = n >= 2 && params[1] ? params[1] : kRetries;
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; }, [] { return RngStatusNoSkipAhead; });
}

int32_t __nepsBRngTRNG(StreamState* stream, int32_t n, float* r, float a, float b) {
  if (!processorHasRdrand()) return RngStatusNoHardwareRandom;
  return trngFloats(stateOf(stream), n, r, a, b, drawFromProcessor);
}
int32_t __nepdBRngTRNG(StreamState* stream, int32_t n, double* r, double a, double b) {
  if (!processorHasRdrand()) return RngStatusNoHardwareRandom;
  return trngDoubles(stateOf(stream), n, r, a, b, drawFromProcessor);
}
int32_t __nepiBRngTRNG(StreamState* stream, int32_t n, uint32_t* r) {
  if (!processorHasRdrand()) return RngStatusNoHardwareRandom;
  return trngWords(stateOf(stream), n, r, drawFromProcessor);
}

int32_t __nepCPUisRDRAND(void) { return processorHasRdrand(); }
