/*
 * Times Exp, and Expm1 on both sides of zero.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(Exp, -20, 20);
COMPARE_UNARY(Expm1, -2, 2);
