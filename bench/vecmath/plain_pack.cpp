/*
 * Copies the elements with a nonzero mask to the front of y, in order, and returns their count.
 */
#include <cstdint>

namespace plain {

std::int64_t packM(std::int64_t n, const double* a, const std::int32_t* m, double* y) {
  std::int64_t k = 0;
  for (std::int64_t i = 0; i < n; ++i) {
    if (m[i]) y[k++] = a[i];
  }
  return k;
}

}  // namespace plain
