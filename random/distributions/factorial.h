// For random/distributions: logarithms of factorials, which decide on variates.
#pragma once

#include "include/rud/random.h"

namespace rud {

#include "tables/factorials.inc"

constexpr double kLnRootTwoPi = 0.9189385332;  // ten digits: the sequences of variates depend on it

// ln k! for a whole k >= 0.
inline double lnFactorial(double k) {
  if (k < 16) return kLnFactorials[static_cast<int>(k)];
  const double a = 1 / k;
  return (k + 0.5) * __nepdLn(k) + kLnRootTwoPi - k + a * (1.0 / 12 - 1.0 / 360 * (a * a));
}

}  // namespace rud
