/*
 * TGamma stops at 34 because float overflows soon after 35.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(LGamma, 0, 50);
COMPARE_UNARY(TGamma, 0, 34);
