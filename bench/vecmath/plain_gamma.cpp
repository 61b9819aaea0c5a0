/*
 * Defines the plain loops for lgamma and tgamma.
 */
#include "bench/vecmath/plain.h"

PLAIN_UNARY(LGamma, std::lgamma(x))
PLAIN_UNARY(TGamma, std::tgamma(x))
