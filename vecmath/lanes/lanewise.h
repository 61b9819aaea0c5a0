// For vector mathematics and random numbers: the loop around a formula that serves every element,
// whatever its value.
//
//   lanewise(n, r, [](auto x, auto y) { return x + y; }, a, b);      r[i] = a[i] + b[i]
//
// The formula sees registers of lanes, and may see an element twice. Where elements may need care
// or a report, take blocks.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/lanes/lanes.h"

namespace rud {

template <class T, class Formula, class... Arguments>
RUD_LOOP void lanewise(std::int32_t count, T* r, Formula formula, const Arguments*... a) {
  const std::ptrdiff_t n = count;
  if (n < kLanes<T>) {
    for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = formula(splat(a[i])...)[0];
    return;
  }
  // The last register may overlap the one before it. It is computed first, while its arguments are
  // still there when a call works in place.
  const std::ptrdiff_t last = n - kLanes<T>;
  const Lanes<T> lastResults = formula(load(a + last)...);
// A sum takes less time than going round the loop.
#pragma GCC unroll 4
  for (std::ptrdiff_t i = 0; i < last; i += kLanes<T>) store(r + i, formula(load(a + i)...));
  store(r + last, lastResults);
}

}  // namespace rud
