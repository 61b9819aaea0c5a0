// What a caller would write instead of the robust methods, with their default parameters.
#pragma once

#include <vector>

namespace plain {

template <class T>
std::vector<T> outlierMarks(int p, const std::vector<T>& x);
// With these constants of the weight function.
template <class T>
std::vector<T> robustCovariance(int p, const std::vector<T>& x, double M, double c);

}  // namespace plain
