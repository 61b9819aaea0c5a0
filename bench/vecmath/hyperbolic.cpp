/*
 * Acosh starts at 1 and Atanh stays within -1 to 1, their real domains.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(Sinh, -10, 10);
COMPARE_UNARY(Cosh, -10, 10);
COMPARE_UNARY(Tanh, -5, 5);
COMPARE_UNARY(Asinh, -10, 10);
COMPARE_UNARY(Acosh, 1, 10);
COMPARE_UNARY(Atanh, -1, 1);
