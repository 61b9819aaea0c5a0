// What the extended-precision routines share to bring an argument near a row of their tables.
#pragma once

#include "vecmath/complex/scalar/wide.h"
#include "vecmath/lanes/bits.h"

namespace rud::wide {

#include "tables/extended.inc"

// The first two numbers of a table's row.
inline Number entry(const double* row) { return {row[0], row[1]}; }

// The integer nearest to x, for |x| < 2^31.
inline int nearInteger(double x) { return static_cast<int>(x + std::copysign(0.5, x)); }

// The nearest multiple of 2^-31, for |x| < 2^31.
inline long double fixedHead(long double x) { return (x + 0x1.8p32) - 0x1.8p32; }

// The result for an argument outside the domain, with the invalid flag; a NaN stays what it is.
inline long double undefinedAt(long double x) { return (x - x) / (x - x); }

}  // namespace rud::wide
