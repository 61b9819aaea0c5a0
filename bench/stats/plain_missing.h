// What a caller would write instead.
#pragma once

namespace plain {

// So many iterations of EM, then of data augmentation. Observations stand one after the other, and
// the last draws take the place of their NaNs.
template <class T>
void impute(int n, int p, T* x, int emIterations, int chainIterations);

}  // namespace plain
