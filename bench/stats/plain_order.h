// What a caller would write instead of the order statistics.
#pragma once

namespace plain {

template <class T>
void sortedCopy(int n, const T* x, T* sorted);
// Of an odd number of values.
template <class T>
T median(int n, const T* x, T* work);
// Of p variables, observation after observation.
template <class T>
void extremes(int n, int p, const T* x, T* minimum, T* maximum);

}  // namespace plain
