// For vector mathematics and random numbers: the loop around a formula that serves every element,
// whatever its value.
//
//   lanewise(n, r, [](auto x, auto y) { return x + y; }, a, b);      r[i] = a[i] + b[i]
//
// The formula sees registers of lanes. Where elements may need care or a report, take blocks.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/lanes/lanes.h"

namespace rud {

template <class T, class Formula, class... Arguments>
RUD_LOOP void lanewise(std::int32_t count, T* r, Formula formula, const Arguments*... a) {
  const std::ptrdiff_t n = count;
  std::ptrdiff_t i = 0;
// A sum takes less time than going round the loop.
#pragma GCC unroll 4
  for (; i + kLanes<T> <= n; i += kLanes<T>) store(r + i, formula(load(a + i)...));
  for (; i < n; ++i) r[i] = formula(splat(a[i])...)[0];
}

}  // namespace rud
