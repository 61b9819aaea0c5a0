// Gamma variates, by acceptance and rejection.
//
//   shape > 1      cubes of shifted normal numbers (Marsaglia, Tsang: A simple method for
//                  generating gamma variables)
//   0.6 to 1       Weibull variates of the same shape (Vaduva)
//   below 0.6      powers of a variate that is uniform at first, then exponential

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>

#include "random/distributions/batches.h"
#include "random/distributions/boxmuller.h"
#include "random/distributions/records.h"

namespace rud {
namespace {

constexpr std::int32_t kBatch = 512;

// A candidate that the last call didn't need: its normal number, and the uniform one that decides.
// Neither depends on the shape.
template <class T>
struct GammaPending {
  T uniform, normal;
};
template <class T>
constexpr GammaPending<T> kNonePending = {-1, 0};
template <class T>
constexpr std::uint32_t kPendingId = std::is_same_v<T, double> ? RngChunkGammaD : RngChunkGammaS;

template <class T>
std::int32_t gammaLargeShape(StreamState* stream, std::int32_t n, T* r, T alpha) {
  const T d = alpha - T(0.3333333333333333);
  const T c = 1 / static_cast<T>(std::sqrt(9.0 * alpha - 3.0));
  // v is the candidate for r / d.
  const auto accepts = [=](T x, T u, T v) {
    const T x2 = x * x;
    if (!(v > 0)) return false;
    if (1 - T(0.0331) * x2 * x2 > u) return true;
    return x2 * T{0.5} + d * ((1 - v) + Real<T>::ln(v)) > Real<T>::ln(u);
  };

  auto* pending = setupRecord(stream, kPendingId<T>, &kNonePending<T>);
  if (!pending) return RngStatusNoMemory;
  if (n < 1) return RngStatusOk;

  // A candidate may wait at the front for its turn.
  T normal[kBatch + 1], uniform[kBatch + 1];
  normal[0] = pending->normal;
  uniform[0] = pending->uniform;
  std::int32_t waiting = uniform[0] >= 0, status = RngStatusOk;
  *pending = kNonePending<T>;
  Patience patience;
  while (n > 0) {
    // As many as are missing, but always whole pairs.
    const std::int32_t fresh = (std::min(n - waiting, kBatch) + 1) & ~1;
    if (fresh > 0) {
      T u[2 * kBatch], pairs[kBatch];
      status = Real<T>::uniform(0, stream, 2 * fresh, u, T{0}, T{1});
      if (status < 0) return status;
      for (std::ptrdiff_t i = 0; i < fresh; ++i) {
        pairs[i] = u[2 * i];
        uniform[waiting + i] = u[2 * i + 1];
      }
      toNormalPairs(fresh / 2, pairs, normal + waiting);
    }
    const std::int32_t tested = std::min(n, kBatch);
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < tested; ++i) {
      const T t = c * normal[i] + 1, v = t * t * t;
      if (accepts(normal[i], uniform[i], v)) r[accepted++] = v * d;
    }
    r += accepted;
    n -= accepted;
    if (patience.endsAfter(tested, accepted)) return RngStatusInvalidArgument;
    waiting += fresh - tested;
    if (waiting) {
      normal[0] = normal[tested];
      uniform[0] = uniform[tested];
    }
  }
  if (waiting) *pending = {uniform[0], normal[0]};
  return status;
}

template <class T>
std::int32_t gammaMidShape(StreamState* stream, std::int32_t n, T* r, T alpha) {
  const T inverse = 1 / alpha;
  // The largest y^alpha - y.
  const T lnAlpha = valueOf(Real<T>::lnTable, alpha);
  const T c = (1 - alpha) * valueOf(Real<T>::expTable, alpha / (1 - alpha) * lnAlpha);
  return drawAccepted<T, kBatch>(stream, n, r, [=](T* u, std::int32_t pairs, T* r) {
    T x[kBatch], bound[kBatch];
    kernel(Real<T>::lnTable, Real<T>::kBulkSlot, 2 * pairs, u, u);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      x[i] = -u[2 * i];
      bound[i] = -((u[2 * i] + c) + u[2 * i + 1]);
    }
    kernel(Real<T>::lnTable, Real<T>::kBulkSlot, pairs, x, x);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) x[i] *= inverse;
    kernel(Real<T>::expTable, Real<T>::kBulkSlot, pairs, x, x);
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      if (bound[i] >= x[i]) r[accepted++] = x[i];
    }
    return accepted;
  });
}

// y = x^alpha has the density e^-x. Its hat is 1 up to y = 1 - alpha, and falls off from there.
template <class T>
std::int32_t gammaSmallShape(StreamState* stream, std::int32_t n, T* r, T alpha) {
  const T inverse = 1 / alpha, flat = 1 - alpha;
  return drawAccepted<T, kBatch>(stream, n, r, [=](const T* u, std::int32_t pairs, T* r) {
    // Logarithms of the hat, and of the numbers that decide.
    T x[kBatch], logs[2 * kBatch], *hat = logs, *chance = logs + pairs;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      hat[i] = choose(flat > u[2 * i], T{1}, (1 - u[2 * i]) * inverse);
      chance[i] = u[2 * i + 1];
    }
    kernel(Real<T>::lnTable, Real<T>::kBulkSlot, 2 * pairs, logs, logs);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      x[i] = choose(flat > u[2 * i], u[2 * i], flat - alpha * hat[i]);
    }
    kernel(Real<T>::lnTable, Real<T>::kBulkSlot, pairs, x, x);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) x[i] *= inverse;
    kernel(Real<T>::expTable, Real<T>::kBulkSlot, pairs, x, x);
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      if (x[i] + hat[i] + chance[i] <= 0) r[accepted++] = x[i];
    }
    return accepted;
  });
}

template <class T>
std::int32_t gamma(StreamState* stream, std::int32_t n, T* r, T alpha, T a, T beta) {
  if (!(alpha > 0 && alpha <= std::numeric_limits<T>::max())) return RngStatusInvalidArgument;
  const ErrorFrame frame(Real<T>::logZeroCallback);
  const std::int32_t status = alpha > 1         ? gammaLargeShape(stream, n, r, alpha)
                              : alpha == 1      ? Real<T>::exponential(0, stream, n, r, T{0}, T{1})
                              : alpha >= T(0.6) ? gammaMidShape(stream, n, r, alpha)
                                                : gammaSmallShape(stream, n, r, alpha);
  if (status >= 0) placeAbove(n, r, a, beta);
  return status;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t _nepdRngGamma(int32_t, StreamState* stream, int32_t n, double* r, double alpha, double a,
                      double beta) {
  return gamma(stream, n, r, alpha, a, beta);
}
int32_t _nepsRngGamma(int32_t, StreamState* stream, int32_t n, float* r, float alpha, float a,
                      float beta) {
  return gamma(stream, n, r, alpha, a, beta);
}
