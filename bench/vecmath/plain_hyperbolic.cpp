/*
 * Defines the plain hyperbolic loops and their inverses.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Sinh, std::sinh(x))
PLAIN_UNARY(Cosh, std::cosh(x))
PLAIN_UNARY(Tanh, std::tanh(x))
PLAIN_UNARY(Asinh, std::asinh(x))
PLAIN_UNARY(Acosh, std::acosh(x))
PLAIN_UNARY(Atanh, std::atanh(x))
