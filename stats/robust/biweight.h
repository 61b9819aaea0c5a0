// The translated biweight: the weight of an observation by its Mahalanobis distance.
#pragma once

namespace rud {

template <class T>
struct Biweight {
  T M, c;  // the weight is 1 up to M, and falls to 0 at M + c

  T weightOf(T distance) const {
    if (distance < M) return 1;
    if (!(c > 0) || distance > M + c) return 0;
    const T u = (distance - M) / c;
    const double rest = 1.0 - u * u;
    return static_cast<T>(rest * rest);
  }
};

// The one for p variables that has this breakdown point and gives no weight to the share alpha of
// normal data. Where there is none, c is 0 and alpha alone decides.
Biweight<double> biweightFor(double p, double breakdown, double alpha);

}  // namespace rud
