/*
 * Times the inverse trigonometric functions, with Atan2 in all four quadrants.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(Asin, -1, 1);
COMPARE_UNARY(Acos, -1, 1);
COMPARE_UNARY(Atan, -10, 10);
COMPARE_BINARY(Atan2, -10, 10, -10, 10);
