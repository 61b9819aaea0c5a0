/*
 * Defines the plain arithmetic loops, from absolute value to a linear fraction.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Abs, std::abs(x))
PLAIN_BINARY(Add, x + y)
PLAIN_BINARY(Sub, x - y)
PLAIN_BINARY(Mul, x* y)
PLAIN_BINARY(Div, x / y)
PLAIN_UNARY(Sqr, x* x)
PLAIN_UNARY(Inv, 1 / x)
PLAIN_BINARY(LinearFrac, (x * 2 + 1) / (y * 3 + 4))
