/*
 * Times elementwise arithmetic against plain loops, mostly on arguments from 1 to 2, where no
 * divisor comes near zero. LinearFrac also takes four scalars, so it is registered by hand through
 * wrappers.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(Abs, -1, 1);
COMPARE_BINARY(Add, 1, 2, 1, 2);
COMPARE_BINARY(Sub, 1, 2, 1, 2);
COMPARE_BINARY(Mul, 1, 2, 1, 2);
COMPARE_BINARY(Div, 1, 2, 1, 2);
COMPARE_UNARY(Sqr, 1, 2);
COMPARE_UNARY(Inv, 1, 2);

namespace plain {
void dLinearFrac(std::int32_t, const double*, const double*, double*);
void sLinearFrac(std::int32_t, const float*, const float*, float*);
}  // namespace plain

// Fixes the scalars, which leaves the signature that addBinary expects.
static void dLinearFrac(std::int32_t n, const double* a, const double* b, double* r) {
  _qordLinearFrac(n, a, b, 2, 1, 3, 4, r);
}
static void sLinearFrac(std::int32_t n, const float* a, const float* b, float* r) {
  _qorsLinearFrac(n, a, b, 2, 1, 3, 4, r);
}
// addBinary returns true, so the chain registers all four.
static const bool linearFracAdded =
    bench::addBinary<double>("dLinearFrac/ours", dLinearFrac, 1, 2, 1, 2) &&
    bench::addBinary<double>("dLinearFrac/plain", plain::dLinearFrac, 1, 2, 1, 2) &&
    bench::addBinary<float>("sLinearFrac/ours", sLinearFrac, 1, 2, 1, 2) &&
    bench::addBinary<float>("sLinearFrac/plain", plain::sLinearFrac, 1, 2, 1, 2);
