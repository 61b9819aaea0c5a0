// For random/distributions: normal numbers in pairs, by the method of Box and Muller.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>

#include "random/distributions/frame.h"

namespace rud {

constexpr std::int32_t kMostNormalPairs = 512;

// sqrt(-2 ln u1) and 2 pi u2 from the pairs u1, u2 that stand in u one after the other.
template <class T>
void toPolar(std::int32_t pairs, const T* u, T* radius, T* angle) {
  // Not in place: a report must show the 0, by which the callback knows a logarithm.
  for (std::ptrdiff_t i = 0; i < pairs; ++i) angle[i] = u[2 * i];
  kernel(Real<T>::lnTable, Real<T>::kBulkSlot, pairs, angle, radius);
  for (std::ptrdiff_t i = 0; i < pairs; ++i) {
    radius[i] = std::sqrt(-(radius[i] + radius[i]));
    angle[i] = u[2 * i + 1] * T(2 * std::numbers::pi);
  }
}

// Two standard normal numbers from each pair, at most kMostNormalPairs. The same pair gives the
// same numbers wherever it stands, so that a call can end between them.
template <class T>
void toNormalPairs(std::int32_t pairs, const T* u, T* r) {
  T radius[kMostNormalPairs], sine[kMostNormalPairs], cosine[kMostNormalPairs];
  toPolar(pairs, u, radius, sine);
  kernel(Real<T>::sinCosTable, Real<T>::kBulkSlot, pairs, sine, sine, cosine);
  for (std::ptrdiff_t i = 0; i < pairs; ++i) {
    r[2 * i] = radius[i] * sine[i];
    r[2 * i + 1] = radius[i] * cosine[i];
  }
}

}  // namespace rud
