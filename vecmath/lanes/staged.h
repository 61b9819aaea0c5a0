// For all vector mathematics: the loop of blocks.h for formulas with long chains of operations.
//
// While a processor waits for a square root or a division it runs ahead, but hardly into the next
// block. So the formula comes in two stages, and one block's second stage stands beside the next
// one's first. This saves about a fifth of the time.
//
//   stagedBlocks(n, a, b, r, "vdAtan2", first, second, careful);
//
//   Halfway first(Doubles x, Doubles y);
//   int second(Doubles x, Doubles y, const Halfway& halfway, Doubles& z);     the lanes not served
//   Outcome<double> careful(double x, double y);
//
// A function of one argument gives its array twice.
#pragma once

#include <algorithm>

#include "vecmath/lanes/blocks.h"

namespace rud {

template <class T, class First, class Second, class Careful>
inline void stagedBlocks(std::int32_t count, const T* a, const T* b, T* r, const char* name,
                         First first, Second second, Careful careful) {
  const auto atOnce = [=](Lanes<T> x, Lanes<T> y, Lanes<T>& z) {
    return second(x, y, first(x, y), z);
  };
  binaryBlocks(count % static_cast<std::int32_t>(kLanes<T>), a, b, r, name, atOnce, careful);

  const std::ptrdiff_t n = count;
  std::ptrdiff_t i = n % kLanes<T>;
  if (i >= n) return;
  const Arrays<T> arrays = {a, b, r, r, name};
  auto next = first(load(a + i), load(b + i));
  for (; i < n; i += kLanes<T>) {
    const Lanes<T> x = load(a + i), y = load(b + i);
    const auto halfway = next;
    const std::ptrdiff_t ahead = std::min(i + kLanes<T>, n - kLanes<T>);  // the last one twice
    next = first(load(a + ahead), load(b + ahead));
    Lanes<T> z;
    const int marked = second(x, y, halfway, z);
    store(r + i, z);
    if (marked) [[unlikely]]
      blocks::finishLanes(arrays, i, marked, x, y, careful);
  }
}

}  // namespace rud
