/*
 * Defines the plain inverse trigonometric loops, in float and double.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Asin, std::asin(x))
PLAIN_UNARY(Acos, std::acos(x))
PLAIN_UNARY(Atan, std::atan(x))
PLAIN_BINARY(Atan2, std::atan2(x, y))
