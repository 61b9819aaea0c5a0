/*
 * Evaluates a piecewise cubic site by site: a binary search finds the cell, then Horner's rule
 * gives the value; one template serves both overloads.
 */
#include "bench/datafit/plain_interpolate.h"

#include <algorithm>

namespace plain {
namespace {

template <class T>
void loop(std::size_t points, const T* x, const T* coeffs, std::size_t sites, const T* at,
          T* results) {
  for (std::size_t i = 0; i < sites; ++i) {
    // Only inner points are searched: a site at the last point, or past either end, gets an end
    // cell rather than an index out of range.
    const std::size_t cell = std::upper_bound(x + 1, x + points - 1, at[i]) - x - 1;
    const T* c = coeffs + 4 * cell;
    const T d = at[i] - x[cell];
    results[i] = ((c[3] * d + c[2]) * d + c[1]) * d + c[0];
  }
}

}  // namespace

void interpolate(std::size_t points, const double* x, const double* coeffs, std::size_t sites,
                 const double* at, double* results) {
  loop(points, x, coeffs, sites, at, results);
}
void interpolate(std::size_t points, const float* x, const float* coeffs, std::size_t sites,
                 const float* at, float* results) {
  loop(points, x, coeffs, sites, at, results);
}

}  // namespace plain
