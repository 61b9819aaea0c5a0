/*
 * Arguments stay inside the domains; Log1p needs more than -1.
 */
#include "bench/vecmath/compare.h"

COMPARE_UNARY(Ln, 0.01, 100);
COMPARE_UNARY(Log10, 0.01, 100);
COMPARE_UNARY(Log1p, -0.5, 2);
