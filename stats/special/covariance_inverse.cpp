// The inverse of a covariance: by Cramer's rule up to three variables, else from the Cholesky
// factor.

#include "stats/special/covariance_inverse.h"

#include <algorithm>

#include "core/linalg.h"
#include "core/memory.h"
#include "vecmath/lanes/bits.h"

namespace rud {
namespace {

template <class T>
constexpr T kTiny = fromBits<T>(1000);

// The closed forms work in double and in the unit of the largest variance, rounded to a power of
// two: that changes no digit, and keeps the determinant within the range.
double unitOf(double variance) {
  if (isBelowNormal(variance) || isNan(variance) || isInfinite(variance)) return 1;
  return fromBits<double>(bits(variance) & kInfinityBits<double>);
}

template <class T>
void InvSym2x2(T* a) {
  const double unit = unitOf(std::max(a[0], a[3]));
  const double a00 = a[0] / unit, a01 = a[2] / unit, a11 = a[3] / unit;
  const double det = a00 * a11 - a01 * a01;
  const auto cell = [=](double cofactor) { return static_cast<T>(cofactor / det / unit); };
  a[0] = cell(a11);
  a[2] = cell(-a01);
  a[3] = cell(a00);
}

template <class T>
void InvSym3x3(T* a) {
  const double unit = unitOf(std::max({a[0], a[4], a[8]}));
  const double a00 = a[0] / unit, a01 = a[3] / unit, a11 = a[4] / unit;
  const double a02 = a[6] / unit, a12 = a[7] / unit, a22 = a[8] / unit;
  const double det =
      a00 * (a11 * a22 - a12 * a12) + (2 * a02 * a12 - a22 * a01) * a01 - a11 * (a02 * a02);
  const auto cell = [=](double cofactor) { return static_cast<T>(cofactor / det / unit); };
  a[0] = cell(a11 * a22 - a12 * a12);
  a[3] = cell(a02 * a12 - a22 * a01);
  a[4] = cell(a22 * a00 - a02 * a02);
  a[6] = cell(a12 * a01 - a11 * a02);
  a[7] = cell(a01 * a02 - a00 * a12);
  a[8] = cell(a11 * a00 - a01 * a01);
}

}  // namespace

template <class T>
std::int32_t testCovRank(Index p, T* a) {
  if (p < 1) return SsStatusBadDimension;
  if (p == 1) {
    if (!(a[0] >= -kTiny<T>)) return SsStatusCovNotPositiveDefinite;
    if (a[0] <= 0) a[0] = kTiny<T>;
    return SsStatusOk;
  }
  const auto values = Block<T>::take(p);
  if (!values) return SsStatusNoMemory;
  if (const int failure = syev(false, Triangle::lower, p, a, p, values.get())) {
    return failure == kLinalgNoMemory ? SsStatusNoMemory : SsStatusRankEigenFailure;
  }
  if (!(values[0] <= 0)) return SsStatusOk;
  Index k = 1;
  while (k < p && !(values[k] >= kTiny<T>)) ++k;
  if (k == p) return SsStatusCovNotPositiveDefinite;
  for (Index i = 0; i < p; ++i) a[i + i * p] += T(0.01) * values[k];
  return SsStatusOk;
}

template <class T>
std::int32_t invCov(Index p, T* a) {
  if (p < 1) return SsStatusBadDimension;
  if (p == 1) {
    a[0] = 1 / a[0];
  } else if (p == 2) {
    InvSym2x2(a);
  } else if (p == 3) {
    InvSym3x3(a);
  } else if (const int failure = potrf(Triangle::upper, p, a, p)) {
    return failure == kLinalgNoMemory ? SsStatusNoMemory : SsStatusInvCovPotrfFailure;
  } else if (potri(Triangle::upper, p, a, p)) {
    return SsStatusInvCovPotriFailure;
  }
  return SsStatusOk;
}

}  // namespace rud

#define RUD_COVARIANCE_INVERSE(t, T)                                                          \
  template std::int32_t rud::testCovRank(Index, T*);                                          \
  template std::int32_t rud::invCov(Index, T*);                                               \
  std::int32_t __nep##t##TestCovRank(std::int32_t p, T* a) { return rud::testCovRank(p, a); } \
  std::int32_t __nep##t##InvCov(std::int32_t p, T* a) { return rud::invCov(p, a); }
RUD_COVARIANCE_INVERSE(d, double)
RUD_COVARIANCE_INVERSE(s, float)
