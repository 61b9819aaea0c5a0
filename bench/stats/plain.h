// What a caller would write instead.
#pragma once

namespace plain {

template <class T>
void variance(int n, int p, const T* x, T* mean, T* variance);
// Variable after variable.
template <class T>
void rowVariance(int n, int p, const T* x, T* mean, T* variance);
template <class T>
void covariance(int n, int p, const T* x, T* mean, T* covariance);

}  // namespace plain
