// For random/generators: the 128-bit counters of the counter-based generators.
#pragma once

#include <cstdint>
#include <cstring>

namespace rud {

struct Counter {
  std::uint64_t low, high;

  // From and to four words, the lowest first.
  static Counter load(const std::uint32_t* words) {
    Counter counter;
    std::memcpy(&counter, words, sizeof counter);
    return counter;
  }
  void store(std::uint32_t* words) const { std::memcpy(words, this, sizeof *this); }

  Counter operator+(std::uint64_t n) const { return {low + n, high + (low + n < low)}; }
};
static_assert(sizeof(Counter) == 16);

}  // namespace rud
