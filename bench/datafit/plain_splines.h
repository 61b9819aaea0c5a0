// What a caller would write instead of a construction: the textbook's cubic spline with free ends.
#pragma once

#include <cstddef>

namespace plain {

// One function; scratch has room for twice the points. For float and double.
template <class T>
void cubicSpline(std::size_t points, const T* x, const T* y, T* scratch, T* coeffs);

}  // namespace plain
