// For the constructions of cubic splines: the coefficients of a cell from the slopes at its points.
#pragma once

#include "datafit/task.h"

namespace rud {

// Cell i of a function with the value y at its left point, mean slope m, and slopes left and right
// at its points.
template <class T>
inline void cubicCell(const Partition<T>& x, std::ptrdiff_t i, T y, T m, T left, T right, T* c) {
  const T r = x.inverse(i), bend = (left + right) - 2 * m;
  c[0] = y;
  c[1] = left;
  c[2] = ((3 * m - 2 * left) - right) * r;
  c[3] = x.uniform ? bend * (r * r) : bend * r * r;
}

}  // namespace rud
