// The rank of a covariance, by its eigenvalues, and its inverse: by Cramer's rule up to three
// variables, else from the Cholesky factor.

#include "stats/special/covariance_inverse.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/linalg.h"
#include "core/memory.h"
#include "stats/linalg_status.h"
#include "vecmath/lanes/bits.h"

namespace rud {
namespace {

template <class T>
constexpr T kTiny = fromBits<T>(1000);

// An eigenvalue below so many roundings of the largest one can't be told from 0.
constexpr double kRoundings = 4;
// Cramer's rule loses the bits by which the determinant is smaller than the product of the
// variances. With two small eigenvalues that is twice as many as the Cholesky factor loses.
constexpr double kLeastDeterminantShare = 0x1p-26;

// A power of two near the deviation. In these units the variables are of one size, whatever the
// caller's units are, and no digit has changed.
double unitOf(double variance) {
  if (isBelowNormal(variance) || isNan(variance) || isInfinite(variance)) return 1;
  return fromBits<double>(bits(std::sqrt(std::abs(variance))) & kInfinityBits<double>);
}

// The cells r + s * p with r <= s of a small matrix, in double and in the variables' units: so the
// determinant stays within the range.
template <class T, int p>
struct Scaled {
  explicit Scaled(const T* a) {
    for (int s = 0; s < p; ++s) {
      units[s] = unitOf(a[s + s * p]);
      for (int r = 0; r <= s; ++r) cells[r + s * p] = a[r + s * p] / (units[r] * units[s]);
    }
  }
  // Once the cells hold their inverse, times the divisor.
  void writeInverse(double divisor, T* a) const {
    for (int s = 0; s < p; ++s) {
      for (int r = 0; r <= s; ++r) {
        a[r + s * p] = static_cast<T>(cells[r + s * p] / divisor / (units[r] * units[s]));
      }
    }
  }

  double units[p], cells[p * p] = {};
};

template <class T>
void InvSym2x2(T* a) {
  Scaled<T, 2> scaled(a);
  double* const c = scaled.cells;
  const double det = c[0] * c[3] - c[2] * c[2];
  std::swap(c[0], c[3]);
  c[2] = -c[2];
  scaled.writeInverse(det, a);
}

template <class T>
void InvSym3x3(T* a) {
  Scaled<T, 3> scaled(a);
  double* const c = scaled.cells;
  const double a00 = c[0], a01 = c[3], a11 = c[4], a02 = c[6], a12 = c[7], a22 = c[8];
  const double det =
      a00 * (a11 * a22 - a12 * a12) + (2 * a02 * a12 - a22 * a01) * a01 - a11 * (a02 * a02);
  if (det < kLeastDeterminantShare * a00 * a11 * a22 && !potrf(Triangle::upper, 3, c, 3) &&
      !potri(Triangle::upper, 3, c, 3)) {
    return scaled.writeInverse(1, a);
  }
  c[0] = a11 * a22 - a12 * a12;
  c[3] = a02 * a12 - a22 * a01;
  c[4] = a22 * a00 - a02 * a02;
  c[6] = a12 * a01 - a11 * a02;
  c[7] = a01 * a02 - a00 * a12;
  c[8] = a11 * a00 - a01 * a01;
  scaled.writeInverse(det, a);
}

// Always in double: in float the rounding errors of a large variance would hide a small one.
std::int32_t eigenvaluesOf(Index p, double* a, double* values) {
  return statusOf(syev(false, Triangle::lower, p, a, p, values), SsStatusRankEigenFailure);
}

// How many eigenvalues are not clearly positive. Other units change no sign among them, but in the
// caller's the rounding errors of a large variance may swamp a small one. scaled and values are
// room for p * p and p numbers.
template <class T>
std::int32_t countDeficient(Index p, const T* a, double* scaled, double* values, Index& count) {
  double* const units = values;
  for (Index j = 0; j < p; ++j) {
    units[j] = unitOf(a[j + j * p]);
    for (Index i = 0; i <= j; ++i) scaled[j + i * p] = a[j + i * p] / (units[i] * units[j]);
  }
  if (const auto status = eigenvaluesOf(p, scaled, values)) return status;
  const double noise = kRoundings * std::numeric_limits<T>::epsilon() * values[p - 1];
  count = std::count_if(values, values + p, [=](double w) { return w <= noise; });
  return SsStatusOk;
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
  const auto work = Block<double>::takeZeroed(p, p), values = Block<double>::take(p);
  if (!work || !values) return SsStatusNoMemory;
  Index k;
  if (const auto status = countDeficient(p, a, work.get(), values.get(), k)) return status;
  if (k == 0) return SsStatusOk;
  std::copy_n(a, p * p, work.get());
  if (const auto status = eigenvaluesOf(p, work.get(), values.get())) return status;
  while (k < p && !(values[k] >= kTiny<T>)) ++k;
  if (k == p) return SsStatusCovNotPositiveDefinite;
  for (Index i = 0; i < p; ++i) a[i + i * p] += static_cast<T>(T(0.01) * values[k]);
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
    return statusOf(failure, SsStatusInvCovPotrfFailure);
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
