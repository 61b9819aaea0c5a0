#include "bench/vecmath/compare.h"

COMPARE_UNARY(Exp, -20, 20);
