// What a caller would write instead of an interpolation: a search and a polynomial for each site.
#pragma once

#include <cstddef>

namespace plain {

void interpolate(std::size_t points, const double* x, const double* coeffs, std::size_t sites,
                 const double* at, double* results);
void interpolate(std::size_t points, const float* x, const float* coeffs, std::size_t sites,
                 const float* at, float* results);

}  // namespace plain
