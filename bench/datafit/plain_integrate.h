// What a caller would write instead of an integration: two searches and a running sum of
// antiderivatives for each interval, a[i] <= b[i].
#pragma once

#include <cstddef>

namespace plain {

template <class T>
void integrate(std::size_t points, const T* x, const T* coeffs, std::size_t count, const T* a,
               const T* b, T* results);

}  // namespace plain
