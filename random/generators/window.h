// For random/generators: sequences in which each word follows from the N words before it.
//
// A state keeps N successive words, its window, and an index: how many of them were delivered. Two
// callables say what a generator does with them:
//   extend(words, count)   computes count words from the N in front of them
//   take(words, count)     gets the next words of the sequence
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace rud {

// The most words that take gets at once, unless the window is larger.
constexpr int kRound = 1024;

constexpr auto kDiscard = [](const std::uint32_t*, std::ptrdiff_t) {};

// Takes the count words after the window, and moves the window to the last N.
template <int N, class Extend, class Take>
void runAhead(std::uint32_t (&window)[N], std::uint64_t count, Extend extend, Take take) {
  alignas(16) std::uint32_t words[N + kRound];
  std::copy_n(window, N, words);
  while (count > 0) {
    const auto round = static_cast<std::ptrdiff_t>(std::min<std::uint64_t>(count, kRound));
    extend(words + N, round);
    take(words + N, round);
    std::copy(words + round, words + round + N, words);
    count -= round;
  }
  std::copy_n(words, N, window);
}

// Takes the next count words. Up to N words at once move the window by N or not at all; more leave
// it at the last N taken. Saved streams show the difference.
template <int N, class Extend, class Take>
void takeNext(std::uint32_t (&window)[N], std::uint32_t& index, std::uint64_t count, Extend extend,
              Take take) {
  const std::uint64_t held = std::min<std::uint64_t>(count, N - index);
  const std::uint64_t rest = count - held;
  take(window + index, held);
  index += held;
  if (rest == 0) return;
  if (count <= N) {
    runAhead(window, N, extend, kDiscard);
    take(window, rest);
    index = rest;
  } else {
    runAhead(window, rest, extend, take);
    index = N;
  }
}

}  // namespace rud
