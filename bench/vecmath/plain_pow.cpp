/*
 * Defines the plain power loops, with exponents from an array or fixed at 2.4.
 */
#include "bench/vecmath/plain.h"

PLAIN_BINARY(Pow, std::pow(x, y))
PLAIN_UNARY(Powx, std::pow(x, decltype(+x)(2.4)))
