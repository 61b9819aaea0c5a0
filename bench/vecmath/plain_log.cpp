/*
 * Defines the plain loops for three logarithms.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(Ln, std::log(x))
PLAIN_UNARY(Log10, std::log10(x))
PLAIN_UNARY(Log1p, std::log1p(x))
