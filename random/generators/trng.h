// For random/generators: numbers from a source of 32-bit words that can fail, with a limit to the
// retries. The processor's own source stands in trng.cpp; tests bring one that fails on demand.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rud/random.h"

namespace rud {

struct TrngState {
  StreamState header;
  std::uint32_t reserved;
  std::uint32_t retryLimit;
};
static_assert(sizeof(TrngState) == 24);

// Fills count (1 or 2) words. draw(word&) returns whether it succeeded; a failed draw leaves 0.
// After a failure all words are drawn again, at most retryLimit times.
template <class Draw>
bool drawWords(const TrngState& state, int count, std::uint32_t* words, Draw draw) {
  for (std::uint64_t retries = state.retryLimit + std::uint64_t{1}; retries > 0; --retries) {
    bool complete = true;
    for (int i = 0; i < count; ++i) complete &= draw(words[i]);
    if (complete) return true;
    for (int i = 0; i < count; ++i) words[i] = 0;
  }
  return false;
}

template <class Draw>
std::int32_t trngWords(const TrngState& state, std::int32_t n, std::uint32_t* r, Draw draw) {
  // A pair that failed is left as zeros.
  for (std::ptrdiff_t i = 0; i < n; i += 2) {
    if (!drawWords(state, i + 1 < n ? 2 : 1, r + i, draw)) return RngStatusHardwareRandomFailed;
  }
  return RngStatusOk;
}

template <class Draw>
std::int32_t trngFloats(const TrngState& state, std::int32_t n, float* r, float a, float b,
                        Draw draw) {
  const float scale = (b - a) * 0x1p-32f;
  for (std::ptrdiff_t i = 0; i < n; i += 2) {
    const int count = i + 1 < n ? 2 : 1;
    std::uint32_t words[2];
    if (!drawWords(state, count, words, draw)) return RngStatusHardwareRandomFailed;
    for (int k = 0; k < count; ++k) r[i + k] = static_cast<float>(words[k]) * scale + a;
  }
  return RngStatusOk;
}

template <class Draw>
std::int32_t trngDoubles(const TrngState& state, std::int32_t n, double* r, double a, double b,
                         Draw draw) {
  const double scale = (b - a) * 0x1p-64;
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    std::uint32_t words[2];
    if (!drawWords(state, 2, words, draw)) return RngStatusHardwareRandomFailed;
    const std::uint64_t value = words[0] | std::uint64_t{words[1]} << 32;
    r[i] = static_cast<double>(value) * scale + a;
  }
  return RngStatusOk;
}

}  // namespace rud
