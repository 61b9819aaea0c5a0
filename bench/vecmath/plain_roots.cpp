/*
 * Defines the plain root loops; the powers 2/3 and 3/2 are built from roots, without std::pow.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Sqrt, std::sqrt(x))
PLAIN_UNARY(InvSqrt, 1 / std::sqrt(x))
PLAIN_UNARY(Cbrt, std::cbrt(x))
PLAIN_UNARY(InvCbrt, 1 / std::cbrt(x))
PLAIN_UNARY(Pow2o3, std::cbrt(x* x))
PLAIN_UNARY(Pow3o2, x* std::sqrt(x))
PLAIN_BINARY(Hypot, std::hypot(x, y))
