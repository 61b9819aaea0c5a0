#include "bench/vecmath/plain.h"

PLAIN_BINARY(Pow, std::pow(x, y))
