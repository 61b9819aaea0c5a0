/*
 * Benchmarks packing by mask, giving _qordPackM and the plain loop the same setup. Static
 * initialisation registers both, and each call of a registered closure moves on to the next of 64
 * masks.
 */
#include "bench/vecmath/compare.h"

namespace plain {
std::int64_t packM(std::int64_t n, const double* a, const std::int32_t* m, double* y);
}

// Half of the elements, by masks too long for the processor to learn.
template <class Function>
static bool addPackM(const char* name, Function function) {
  constexpr unsigned kMasks = 64;
  std::vector<std::int32_t> masks;
  for (unsigned k = 0; k < kMasks; ++k) {
    const auto mask = bench::uniform<std::int32_t>(0, 2, k);
    masks.insert(masks.end(), mask.begin(), mask.end());
  }
  return bench::add(name, [=, a = bench::uniform<double>(0, 1),
                           y = std::vector<double>(bench::kElements), k = 0u]() mutable {
    // k counts calls: at k = 65 it wraps to mask 1, read from offset kElements.
    function(bench::kElements, a.data(), &masks[k++ % kMasks * bench::kElements], y.data());
  });
}
static const bool packAdded =
    addPackM("dPackM/ours", _qordPackM) && addPackM("dPackM/plain", plain::packM);
