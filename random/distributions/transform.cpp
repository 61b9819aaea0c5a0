// Laws whose variates are a closed form of uniform numbers.

#include <algorithm>
#include <cmath>
#include <numbers>

#include "random/distributions/frame.h"

namespace rud {
namespace {

// -ln u: exponential with mean 1.
template <class T>
std::int32_t standardExponential(StreamState* stream, std::int32_t n, T* r) {
  const std::int32_t status = Real<T>::uniform(0, stream, n, r, T{0}, T{1});
  if (status < 0) return status;
  kernel(Real<T>::lnTable, Real<T>::kBulkSlot, n, r, r);
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = -r[i];
  return status;
}

template <class T>
std::int32_t exponential(StreamState* stream, std::int32_t n, T* r, T a, T beta) {
  const ErrorFrame frame(Real<T>::logZeroAnyCallback);
  const std::int32_t status = standardExponential(stream, n, r);
  if (status >= 0) placeAbove(n, r, a, beta);
  return status;
}

template <class T>
std::int32_t rayleigh(StreamState* stream, std::int32_t n, T* r, T a, T beta) {
  const ErrorFrame frame(Real<T>::logZeroCallback);
  const std::int32_t status = standardExponential(stream, n, r);
  if (status < 0) return status;
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = std::sqrt(r[i]);
  placeAbove(n, r, a, beta);
  return status;
}

template <class T>
std::int32_t weibull(StreamState* stream, std::int32_t n, T* r, T alpha, T a, T beta) {
  const ErrorFrame frame(Real<T>::logZeroCallback);
  const std::int32_t status = standardExponential(stream, n, r);
  if (status < 0) return status;
  if (alpha != 1) kernel(Real<T>::powxTable, Real<T>::kBulkSlot, n, r, 1 / alpha, r);
  placeAbove(n, r, a, beta);
  return status;
}

// The law of the least of many: its lower tail is the long one.
template <class T>
std::int32_t gumbel(StreamState* stream, std::int32_t n, T* r, T a, T beta) {
  const ErrorFrame frame(Real<T>::logZeroAnyCallback);
  const std::int32_t status = Real<T>::exponential(0, stream, n, r, T{0}, T{1});
  if (status < 0) return status;
  kernel(Real<T>::lnTable, Real<T>::kBulkSlot, n, r, r);
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = r[i] * beta + a;
  return status;
}

template <class T>
std::int32_t cauchy(StreamState* stream, std::int32_t n, T* r, T a, T beta) {
  constexpr T kRightAngle = T(std::numbers::pi / 2);
  const std::int32_t status = Real<T>::uniform(0, stream, n, r, -kRightAngle, kRightAngle);
  if (status < 0) return status;
  kernel(Real<T>::tanTable, Real<T>::kBulkSlot, n, r, r);
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = r[i] * beta + a;
  return status;
}

// The first number of a pair gives the distance from a, the second one the side.
template <class T>
std::int32_t laplace(StreamState* stream, std::int32_t n, T* r, T a, T beta) {
  constexpr std::int32_t kBlock = 1024;
  T u[2 * kBlock];
  const ErrorFrame frame(Real<T>::logZeroAnyCallback);
  // A short block ends the call, if need be an empty one.
  for (;; n -= kBlock, r += kBlock) {
    const std::int32_t count = std::clamp(n, 0, kBlock);
    const std::int32_t status = Real<T>::uniform(0, stream, 2 * count, u, T{0}, T{1});
    if (status < 0) return status;
    for (std::ptrdiff_t i = 0; i < count; ++i) r[i] = u[2 * i];
    kernel(Real<T>::lnTable, Real<T>::kBulkSlot, count, r, r);
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      r[i] = r[i] * (u[2 * i + 1] <= T{0.5} ? -beta : beta) + a;
    }
    if (count < kBlock) return status;
  }
}

}  // namespace
}  // namespace rud

using namespace rud;

#define RUD_LAW(t, T, Name, function)                                                      \
  int32_t _nep##t##Rng##Name(int32_t, StreamState* stream, int32_t n, T* r, T a, T beta) { \
    return function(stream, n, r, a, beta);                                                \
  }
#define RUD_LAWS(t, T)                                                                     \
  RUD_LAW(t, T, Exponential, exponential)                                                  \
  RUD_LAW(t, T, Rayleigh, rayleigh)                                                        \
  RUD_LAW(t, T, Gumbel, gumbel)                                                            \
  RUD_LAW(t, T, Cauchy, cauchy)                                                            \
  RUD_LAW(t, T, Laplace, laplace)                                                          \
  int32_t _nep##t##RngWeibull(int32_t, StreamState* stream, int32_t n, T* r, T alpha, T a, \
                              T beta) {                                                    \
    return weibull(stream, n, r, alpha, a, beta);                                          \
  }
RUD_LAWS(d, double)
RUD_LAWS(s, float)
