// For the robust methods: what they need beside the exported chi-square functions.
#pragma once

#include <cmath>

#include "include/rud/stats.h"

namespace rud {

// e^x without a report to the caller: 0 where the result would be near the subnormal range.
double quietExp(double x);

// The Mahalanobis distance within which a normal observation of p variables has this probability.
template <class T>
T chiQuantile(double p, double probability) {
  return std::sqrt(static_cast<T>(__nepdChi2ICDF(p, probability)));
}

}  // namespace rud
