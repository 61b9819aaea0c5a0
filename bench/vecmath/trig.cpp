/*
 * Registers benchmarks of the trigonometric functions during static initialisation, all on inputs
 * from -kReach to kReach. Sine and cosine together need two outputs, so they go through addSinCos.
 */
#include "bench/vecmath/compare.h"

constexpr double kReach = 20;

COMPARE_UNARY(Sin, -kReach, kReach);
COMPARE_UNARY(Cos, -kReach, kReach);
COMPARE_UNARY(Tan, -kReach, kReach);

namespace plain {
void dSinCos(std::int32_t, const double*, double*, double*);
void sSinCos(std::int32_t, const float*, float*, float*);
}  // namespace plain

template <class T>
static bool addSinCos(const std::string& name, void (*function)(std::int32_t, const T*, T*, T*)) {
  // Holds kElements zeros, despite its name. The closure takes two copies, so the outputs do not
  // overlap.
  const std::vector<T> empty(bench::kElements);
  return bench::add(
      name, [=, x = bench::uniform<T>(-kReach, kReach), sine = empty, cosine = empty]() mutable {
        function(bench::kElements, x.data(), sine.data(), cosine.data());
      });
}
static const bool sinCosAdded =
    addSinCos("dSinCos/ours", _qordSinCos) && addSinCos("dSinCos/plain", plain::dSinCos) &&
    addSinCos("sSinCos/ours", _qorsSinCos) && addSinCos("sSinCos/plain", plain::sSinCos);
