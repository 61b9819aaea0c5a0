// For all vector mathematics: the loop around a kernel's formula.
//
// A kernel gives two functions. The fast one computes a register of lanes and answers which of them
// it does not serve, as a mask. The careful one computes one such element, with its status. The
// loop stores a register's results, then finishes the marked lanes in ascending order: store,
// report, and what a callback put in place of the result stays.
//
//   unaryBlocks(n, a, r, "vdExp", expFast, expCareful);
//
//   inline int expFast(Doubles x, Doubles& y);       inline, or it may stay a call
//   Outcome<double> expCareful(double x);
//
// A fast function that wants the arguments in general registers as well takes their address:
// loading them twice costs less than moving them across.
//
//   inline int lnFast(const double* x, Doubles& y);
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "vecmath/frame/report.h"
#include "vecmath/lanes/lanes.h"

namespace rud {

template <class T>
struct Outcome {
  T value;
  std::int32_t status = VecStatusOk;
};

template <class T>
struct TwoOutcomes {
  T value1, value2;
  std::int32_t status = VecStatusOk;
};

// Raises the flag that belongs to a status, the way an operation with such a result does.
inline void raiseFlagOf(std::int32_t status) {
  volatile float x = status == VecStatusOverflow    ? 0x1p127f
                     : status == VecStatusUnderflow ? 0x1p-126f
                                                    : 0;
  if (status == VecStatusDomain) x = x / x;
  if (status == VecStatusSingularity) x = 1 / x;
  if (status == VecStatusOverflow || status == VecStatusUnderflow) x = x * x;
}
template <class T>
inline Outcome<T> flagged(Outcome<T> outcome) {
  raiseFlagOf(outcome.status);
  return outcome;
}

// The arrays of one call. The second argument and result repeat the first where a function has only
// one.
template <class T>
struct Arrays {
  const T* a;
  const T* b;
  T* r1;
  T* r2;
  const char* name;  // as reports give it
};

namespace blocks {

template <class T>
inline void storeOutcome(const Arrays<T>& arrays, std::ptrdiff_t i, const Outcome<T>& outcome) {
  arrays.r1[i] = outcome.value;
}
template <class T>
inline void storeOutcome(const Arrays<T>& arrays, std::ptrdiff_t i, const TwoOutcomes<T>& outcome) {
  arrays.r1[i] = outcome.value1;
  arrays.r2[i] = outcome.value2;
}

// Finishes the marked lanes of the block at i. The arguments come from registers: the arrays hold
// results already when a call works in place.
template <class T, class Careful>
[[gnu::noinline, gnu::cold]] void finishLanes(const Arrays<T>& arrays, std::ptrdiff_t i, int marked,
                                              Lanes<T> x, Lanes<T> y, Careful careful) {
  for (int lane = 0; marked; ++lane, marked >>= 1) {
    if (!(marked & 1)) continue;
    const auto outcome = careful(x[lane], y[lane]);
    storeOutcome(arrays, i + lane, outcome);
    if (outcome.status != VecStatusOk) {
      leaveWideRegisters();
      ReportError(outcome.status, static_cast<std::int32_t>(i + lane), arrays.a, arrays.b,
                  arrays.r1, arrays.r2, arrays.name);
    }
  }
}

// fast(address of x, x, y, result1, result2) and careful(x, y); a function of one argument gets it
// twice.
template <class T, class Fast, class Careful>
inline void run(std::int32_t count, const Arrays<T>& arrays, Fast fast, Careful careful) {
  constexpr std::ptrdiff_t kWidth = kLanes<T>;
  const std::ptrdiff_t n = count;
  const bool twoArguments = arrays.b != arrays.a, twoResults = arrays.r2 != arrays.r1;
  std::ptrdiff_t i = 0;
  for (; i + kWidth <= n; i += kWidth) {
    const Lanes<T> x = load(arrays.a + i);
    const Lanes<T> y = twoArguments ? load(arrays.b + i) : x;
    Lanes<T> result1, result2;
    const int marked = fast(arrays.a + i, x, y, result1, result2);
    store(arrays.r1 + i, result1);
    if (twoResults) store(arrays.r2 + i, result2);
    if (marked) [[unlikely]]
      finishLanes(arrays, i, marked, x, y, careful);
  }
  if (i >= n) return;

  // The rest fills a block with copies of its first element.
  const std::ptrdiff_t rest = n - i;
  Lanes<T> x, y, result1, result2;
  for (std::ptrdiff_t lane = 0; lane < kWidth; ++lane) {
    x[lane] = arrays.a[i + (lane < rest ? lane : 0)];
    y[lane] = arrays.b[i + (lane < rest ? lane : 0)];
  }
  T copy[kWidth];
  store(copy, x);
  const int marked = fast(copy, x, y, result1, result2) & ((1 << rest) - 1);
  for (std::ptrdiff_t lane = 0; lane < rest; ++lane) {
    arrays.r1[i + lane] = result1[lane];
    if (twoResults) arrays.r2[i + lane] = result2[lane];
  }
  if (marked) finishLanes(arrays, i, marked, x, y, careful);
}

}  // namespace blocks

// fast(x or its address, y&) -> mask; careful(x) -> Outcome
template <class T, class Fast, class Careful>
inline void unaryBlocks(std::int32_t n, const T* a, T* r, const char* name, Fast fast,
                        Careful careful) {
  blocks::run<T>(
      n, {a, a, r, r, name},
      [=](const T* address, Lanes<T> x, Lanes<T>, Lanes<T>& y, Lanes<T>&) {
        if constexpr (std::is_invocable_v<Fast, const T*, Lanes<T>&>) {
          return fast(address, y);
        } else {
          return fast(x, y);
        }
      },
      [=](T x, T) { return careful(x); });
}

// fast(x, y, z&) -> mask; careful(x, y) -> Outcome
template <class T, class Fast, class Careful>
inline void binaryBlocks(std::int32_t n, const T* a, const T* b, T* r, const char* name, Fast fast,
                         Careful careful) {
  blocks::run<T>(
      n, {a, b, r, r, name},
      [=](const T*, Lanes<T> x, Lanes<T> y, Lanes<T>& z, Lanes<T>&) { return fast(x, y, z); },
      careful);
}

// fast(x, y1&, y2&) -> mask; careful(x) -> TwoOutcomes
template <class T, class Fast, class Careful>
inline void twoResultBlocks(std::int32_t n, const T* a, T* r1, T* r2, const char* name, Fast fast,
                            Careful careful) {
  blocks::run<T>(
      n, {a, a, r1, r2, name},
      [=](const T*, Lanes<T> x, Lanes<T>, Lanes<T>& y1, Lanes<T>& y2) { return fast(x, y1, y2); },
      [=](T x, T) { return careful(x); });
}

}  // namespace rud
