// For all rooms: what this processor can do beyond SSE2.
#pragma once

namespace rud {

bool processorHasAes();
bool processorHasRdrand();

// The width of the registers that the whole library works with: 16, 32 (AVX2) or 64 (AVX-512).
// Results don't depend on it. Tests and benchmarks lower it, see tests/support/widths.h. Until the
// library's initialisers have run it is 0, which counts as 16.
[[gnu::visibility("hidden")]] extern int vectorBytes;

}  // namespace rud
