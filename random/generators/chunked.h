// For random/generators: numbers on an interval, from a generator of 32-bit words.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace rud {

// produce(n, words) makes the next words; they are converted from the first-level cache.
template <class T, class Produce, class Convert>
void inChunks(std::int32_t n, T* r, Produce produce, Convert convert) {
  constexpr std::ptrdiff_t kChunk = 1024;
  alignas(16) std::uint32_t words[kChunk];
  for (std::ptrdiff_t left = n; left > 0; left -= kChunk, r += kChunk) {
    const std::ptrdiff_t count = std::min(left, kChunk);
    produce(count, words);
    convert(words, count, r);
  }
}

}  // namespace rud
