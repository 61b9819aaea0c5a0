#include "bench/vecmath/plain.h"

PLAIN_UNARY(Exp, std::exp(x))
