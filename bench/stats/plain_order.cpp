/*
 * Sorts, selects the median and finds the extremes with standard algorithms and simple loops. The
 * first two work on a copy and leave x alone.
 */
#include "bench/stats/plain_order.h"

#include <algorithm>

namespace plain {

template <class T>
void sortedCopy(int n, const T* x, T* sorted) {
  // copy_n returns the end of the copy, which is the end of the range to sort.
  std::sort(sorted, std::copy_n(x, n, sorted));
}

template <class T>
T median(int n, const T* x, T* work) {
  // Only the middle element has to reach its sorted place, index 2 for n = 5.
  std::nth_element(work, work + n / 2, std::copy_n(x, n, work));
  return work[n / 2];
}

// The bounds start from what minimum and maximum already hold, so the caller must set them first.
template <class T>
void extremes(int n, int p, const T* x, T* minimum, T* maximum) {
  if (p == 1) {
    T least = *minimum, most = *maximum;
    for (int i = 0; i < n; ++i) {
      if (x[i] < least) least = x[i];
      if (x[i] > most) most = x[i];
    }
    *minimum = least;
    *maximum = most;
    return;
  }
  for (int i = 0; i < n; ++i, x += p) {
    for (int j = 0; j < p; ++j) {
      if (x[j] < minimum[j]) minimum[j] = x[j];
      if (x[j] > maximum[j]) maximum[j] = x[j];
    }
  }
}

template void sortedCopy(int, const float*, float*);
template void sortedCopy(int, const double*, double*);
template float median(int, const float*, float*);
template double median(int, const double*, double*);
template void extremes(int, int, const float*, float*, float*);
template void extremes(int, int, const double*, double*, double*);

}  // namespace plain
