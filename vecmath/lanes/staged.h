// For all vector mathematics: the loop of blocks.h for formulas with long chains of operations.
//
// While a processor waits for a square root, a division or a table it runs ahead, but hardly into
// the next block. So the formula comes in two stages, and one block's second stage stands beside
// the next one's first. This saves a tenth to a fifth of the time.
//
//   stagedBlocks(n, a, b, r, "vdAtan2", first, second, careful);
//
//   Halfway first(Doubles x, Doubles y);
//   int second(Doubles x, Doubles y, const Halfway& halfway, Doubles& z);     the lanes not served
//   Outcome<double> careful(double x, double y);
#pragma once

#include "vecmath/lanes/blocks.h"

namespace rud {

namespace blocks {

// first(x, y) and second(x, y, halfway, result1, result2)
template <class T, class First, class Second, class Careful>
inline void runStaged(std::int32_t count, const Arrays<T>& arrays, First first, Second second,
                      Careful careful) {
  using V = Lanes<T>;
  const auto atOnce = [=](const T*, V x, V y, V& result1, V& result2) {
    return second(x, y, first(x, y), result1, result2);
  };
  const T *const a = arrays.a, *const b = arrays.b;
  T *const r1 = arrays.r1, *const r2 = arrays.r2;
  run(count % static_cast<std::int32_t>(kLanes<T>), arrays, atOnce, careful);

  const std::ptrdiff_t n = count;
  std::ptrdiff_t i = n % kLanes<T>;
  if (i >= n) return;
  auto next = first(load(a + i), load(b + i));
  for (; i < n; i += kLanes<T>) {
    const V x = load(a + i), y = load(b + i);
    const auto halfway = next;
    if (const std::ptrdiff_t ahead = i + kLanes<T>; ahead < n) [[likely]]
      next = first(load(a + ahead), load(b + ahead));
    V result1, result2 = {};
    const int marked = second(x, y, halfway, result1, result2);
    store(r1 + i, result1);
    if (r2 != r1) store(r2 + i, result2);
    if (marked) [[unlikely]]
      finishLanes(arrays, i, marked, x, y, careful);
  }
}

}  // namespace blocks

template <class T, class First, class Second, class Careful>
inline void stagedBlocks(std::int32_t n, const T* a, const T* b, T* r, const char* name,
                         First first, Second second, Careful careful) {
  using V = Lanes<T>;
  blocks::runStaged<T>(
      n, {a, b, r, r, name}, first,
      [=](V x, V y, const auto& halfway, V& z, V&) { return second(x, y, halfway, z); }, careful);
}

// first(x) -> halfway; second(x, halfway, y1&, y2&) -> mask; careful(x) -> TwoOutcomes
template <class T, class First, class Second, class Careful>
inline void stagedTwoResults(std::int32_t n, const T* a, T* r1, T* r2, const char* name,
                             First first, Second second, Careful careful) {
  using V = Lanes<T>;
  blocks::runStaged<T>(
      n, {a, a, r1, r2, name}, [=](V x, V) { return first(x); },
      [=](V x, V, const auto& halfway, V& y1, V& y2) { return second(x, halfway, y1, y2); },
      [=](T x, T) { return careful(x); });
}

// first(x) -> halfway; second(x, halfway, y&) -> mask; careful(x) -> Outcome
template <class T, class First, class Second, class Careful>
inline void stagedUnary(std::int32_t n, const T* a, T* r, const char* name, First first,
                        Second second, Careful careful) {
  using V = Lanes<T>;
  stagedTwoResults(
      n, a, r, r, name, first,
      [=](V x, const auto& halfway, V& y, V&) { return second(x, halfway, y); }, careful);
}

}  // namespace rud
