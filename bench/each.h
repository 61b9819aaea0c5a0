// For all benchmarks: the time of one element, in a column of its own.
#pragma once

#include <benchmark/benchmark.h>

namespace bench {

// After the loop, whose rounds had so many elements each.
inline void showEach(benchmark::State& state, int elements) {
  state.counters["each"] = benchmark::Counter(
      elements, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

}  // namespace bench
