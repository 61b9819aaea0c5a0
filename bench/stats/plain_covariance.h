// What a caller would write instead of the variants of the covariance.
#pragma once

namespace plain {

// From one triangle of the inverse.
template <class T>
void distances(int n, int p, const T* x, const T* center, const T* inverse, T* distances);
// In two passes.
template <class T>
void pooledCovariance(int n, int p, const T* x, int groupCount, const int* groups, T* covariance);

}  // namespace plain
