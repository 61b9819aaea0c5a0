// For random/generators: far skips in sequences whose step is linear over F2.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace rud {

// A polynomial over F2: the exponents of its terms, ascending. The last two are more
// than 64 apart.
using F2Terms = std::span<const std::uint32_t>;

struct F2Sequence {
  int windowWords, stepWords;
  F2Terms polynomial;  // the characteristic polynomial of a step
  // Computes count words, each from the window in front of it.
  void (*extend)(std::uint32_t* words, std::ptrdiff_t count);
};

// Running a sequence is the faster way to skip fewer words.
constexpr std::uint64_t kWorthAJump = 1 << 21;

// Moves the window ahead. Without memory it stays, and the status is RngStatusNoMemory.
std::int32_t jump(std::uint32_t* window, const F2Sequence& sequence, std::uint64_t steps);

}  // namespace rud
