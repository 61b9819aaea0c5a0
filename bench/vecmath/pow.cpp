#include "bench/vecmath/compare.h"

COMPARE_BINARY(Pow, 0.1, 10, -10, 10);
