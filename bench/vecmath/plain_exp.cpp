/*
 * Defines the plain loops for exp and expm1.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Exp, std::exp(x))
PLAIN_UNARY(Expm1, std::expm1(x))
