/*
 * Registers benchmarks of powers during static initialisation, each library function beside its
 * plain loop.
 */
#include "bench/vecmath/compare.h"

COMPARE_BINARY(Pow, 0.1, 10, -10, 10);

// Fixes the exponent at the 2.4 of the plain loop, and gives the function the signature that
// addUnary takes.
static void dPowx(std::int32_t n, const double* a, double* r) { _qordPowx(n, a, 2.4, r); }
static void sPowx(std::int32_t n, const float* a, float* r) { _qorsPowx(n, a, 2.4f, r); }

namespace plain {
void dPowx(std::int32_t, const double*, double*);
void sPowx(std::int32_t, const float*, float*);
}  // namespace plain
// The && chain registers in this order and stops at the first false.
static const bool powxAdded = bench::addUnary<double>("dPowx/ours", dPowx, 0.1, 10) &&
                              bench::addUnary<double>("dPowx/plain", plain::dPowx, 0.1, 10) &&
                              bench::addUnary<float>("sPowx/ours", sPowx, 0.1, 10) &&
                              bench::addUnary<float>("sPowx/plain", plain::sPowx, 0.1, 10);
