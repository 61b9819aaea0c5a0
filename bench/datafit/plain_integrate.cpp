/*
 * Integrates a piecewise cubic over each interval by summing antiderivatives cell by cell, so the
 * work grows with the cells an interval spans.
 */
#include "bench/datafit/plain_integrate.h"

#include <algorithm>

namespace plain {

template <class T>
void integrate(std::size_t points, const T* x, const T* coeffs, std::size_t count, const T* a,
               const T* b, T* results) {
  // The search leaves out both end points, so sites beyond them use the first or last cell.
  const auto cellOf = [=](T at) { return std::upper_bound(x + 1, x + points - 1, at) - x - 1; };
  const auto upTo = [=](std::ptrdiff_t cell, T at) {
    const T* c = coeffs + 4 * cell;
    const T d = at - x[cell];
    return (((c[3] * T(0.25) * d + c[2] * T(1.0 / 3)) * d + c[1] * T(0.5)) * d + c[0]) * d;
  };
  for (std::size_t i = 0; i < count; ++i) {
    const std::ptrdiff_t first = cellOf(a[i]), last = cellOf(b[i]);
    // For a in cell 2 and b in cell 4 the sum is -F2(a) + F2(x[3]) + F3(x[4]) + F4(b); within one
    // cell, just F(b) - F(a).
    T sum = -upTo(first, a[i]);
    for (std::ptrdiff_t cell = first; cell < last; ++cell) sum += upTo(cell, x[cell + 1]);
    results[i] = sum + upTo(last, b[i]);
  }
}

template void integrate(std::size_t, const double*, const double*, std::size_t, const double*,
                        const double*, double*);
template void integrate(std::size_t, const float*, const float*, std::size_t, const float*,
                        const float*, float*);

}  // namespace plain
