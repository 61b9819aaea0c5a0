/*
 * Registers benchmarks of the rounding functions during static initialisation, on inputs of both
 * signs. Modf has two outputs, so it goes through addModf.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(Floor, -100, 100);
COMPARE_UNARY(Ceil, -100, 100);
COMPARE_UNARY(Trunc, -100, 100);
COMPARE_UNARY(Round, -100, 100);
COMPARE_UNARY(NearbyInt, -100, 100);
COMPARE_UNARY(Rint, -100, 100);
COMPARE_UNARY(Frac, -100, 100);

namespace plain {
// These must match the definitions in plain_rounding.cpp, or the program won't link.
void dModf(std::int32_t, const double*, double*, double*);
void sModf(std::int32_t, const float*, float*, float*);
}  // namespace plain

template <class T>
static bool addModf(const char* name, void (*function)(std::int32_t, const T*, T*, T*)) {
  // The closure owns its input and both outputs, so a call allocates nothing here. It is mutable
  // because the function writes into the captured vectors.
  return bench::add(name,
                    [=, x = bench::uniform<T>(-100, 100), whole = std::vector<T>(bench::kElements),
                     fraction = std::vector<T>(bench::kElements)]() mutable {
                      function(bench::kElements, x.data(), whole.data(), fraction.data());
                    });
}
static const bool modfAdded =
    addModf("dModf/ours", _qordModf) && addModf("dModf/plain", plain::dModf) &&
    addModf("sModf/ours", _qorsModf) && addModf("sModf/plain", plain::sModf);
