/*
 * Builds the spline of one function: a forward and a backward sweep give the second derivatives,
 * which then become four coefficients per cell, in powers of the distance from its left point.
 */
#include "bench/datafit/plain_splines.h"

namespace plain {

// The second derivatives by the Thomas algorithm, then the coefficients.
template <class T>
void cubicSpline(std::size_t points, const T* x, const T* y, T* scratch, T* coeffs) {
  T *upper = scratch, *second = scratch + points;
  // The zeros are the free ends, and they also start both sweeps.
  upper[0] = second[0] = second[points - 1] = 0;
  for (std::size_t i = 1; i + 1 < points; ++i) {
    const T before = x[i] - x[i - 1], after = x[i + 1] - x[i];
    const T side = 6 * ((y[i + 1] - y[i]) / after - (y[i] - y[i - 1]) / before);
    const T pivot = 2 * (before + after) - before * upper[i - 1];
    upper[i] = after / pivot;
    second[i] = (side - before * second[i - 1]) / pivot;
  }
  // At least two points are needed, or points - 2 wraps around; with exactly two this loop is
  // empty and the spline is a straight line.
  for (std::size_t i = points - 2; i > 0; --i) second[i] -= upper[i] * second[i + 1];
  for (std::size_t i = 0; i + 1 < points; ++i) {
    const T h = x[i + 1] - x[i];
    coeffs[4 * i] = y[i];
    coeffs[4 * i + 1] = (y[i + 1] - y[i]) / h - h * (2 * second[i] + second[i + 1]) / 6;
    coeffs[4 * i + 2] = second[i] / 2;
    coeffs[4 * i + 3] = (second[i + 1] - second[i]) / (6 * h);
  }
}

template void cubicSpline(std::size_t, const float*, const float*, float*, float*);
template void cubicSpline(std::size_t, const double*, const double*, double*, double*);

}  // namespace plain
