// Normal and lognormal numbers, and vectors of normal numbers that depend on each other.

#include <algorithm>
#include <type_traits>

#include "core/linalg.h"
#include "random/distributions/boxmuller.h"
#include "random/distributions/records.h"

namespace rud {
namespace {

// The pair whose second normal number is still to be delivered, as uniform numbers: mean and
// deviation are those of the call that delivers it.
template <class T>
struct GaussianSpareRecord {
  // Kept as drawn from the generator, before any transform. A negative firstUniform means that no
  // number is pending.
  T firstUniform, secondUniform;
};
// Uniform numbers here are drawn from 0 to 1, so -1 can't be mistaken for a drawn one.
template <class T>
constexpr GaussianSpareRecord<T> GaussianSpareEmpty = {-1, -1};
// Each precision has its own id, so a float call never picks up a pair left by a double call on
// the same stream.
template <class T>
constexpr std::uint32_t kSpareId =
    std::is_same_v<T, double> ? RngChunkGaussianSpareD : RngChunkGaussianSpareS;

// Spends two uniform numbers on each normal one and drops the cosine half, so nothing has to be
// kept between calls. With n below 1 the loop doesn't run and the status is RngStatusOk.
template <class T>
std::int32_t boxMullerSine(StreamState* stream, std::int32_t n, T* r, T a, T sigma) {
  constexpr std::int32_t kBlock = 1024;
  T u[2 * kBlock], radius[kBlock], sine[kBlock];
  std::int32_t status = RngStatusOk;
  for (std::int32_t count; n > 0; n -= count, r += count) {
    count = std::min(n, kBlock);
    status = Real<T>::uniform(0, stream, 2 * count, u, T{0}, T{1});
    if (status < 0) break;
    // The array sine holds the angles at first; the kernel then replaces them in place.
    toPolar(count, u, radius, sine);
    kernel(Real<T>::sinTable, Real<T>::kBulkSlot, count, sine, sine);
    for (std::ptrdiff_t i = 0; i < count; ++i) r[i] = radius[i] * sigma * sine[i] + a;
  }
  return status;
}

// Uses both numbers of each pair. For an odd remainder the pair's uniform numbers stay with the
// stream: asking for 3 and then 1 draws the same four uniform numbers as asking for 4 at once.
template <class T>
std::int32_t boxMullerBoth(StreamState* stream, std::int32_t n, T* r, T a, T sigma) {
  auto* spare = setupRecord(stream, kSpareId<T>, &GaussianSpareEmpty<T>);
  if (!spare) return RngStatusNoMemory;
  if (n < 1) return RngStatusOk;

  T u[2 * kMostNormalPairs], pair[2];
  std::int32_t done = 0, status = RngStatusOk;
  // The first number of this pair went out with an earlier call, so only pair[1] is due.
  if (spare->firstUniform >= 0) {
    const T pending[] = {spare->firstUniform, spare->secondUniform};
    toNormalPairs(1, pending, pair);
    r[done++] = pair[1];
  }
  // From here on nothing is pending, also if the generator fails.
  *spare = GaussianSpareEmpty<T>;
  // With n = 6 and one number pending, done starts at 1, two pairs bring it to 5, and the last
  // number comes from a fresh pair below.
  while (n - done > 1) {
    const std::int32_t pairs = std::min((n - done) / 2, kMostNormalPairs);
    status = Real<T>::uniform(0, stream, 2 * pairs, u, T{0}, T{1});
    if (status < 0) return status;
    toNormalPairs(pairs, u, r + done);
    done += 2 * pairs;
  }
  if (done < n) {
    status = Real<T>::uniform(0, stream, 2, u, T{0}, T{1});
    if (status < 0) return status;
    toNormalPairs(1, u, pair);
    r[done] = pair[0];
    *spare = {u[0], u[1]};
  }
  // Scaling comes last and covers r[0] too, so a number carried over gets this call's a and sigma.
  // After a failure above, r is left unscaled.
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = r[i] * sigma + a;
  return status;
}

// One uniform number u from -1 to 1 gives one normal number, sqrt(2) * erfinv(u). For u = 0.5 that
// is 1.4142 * 0.4769 = 0.6745, the upper quartile. All steps work in place in r.
template <class T>
std::int32_t inverse(StreamState* stream, std::int32_t n, T* r, T a, T sigma) {
  const std::int32_t status = Real<T>::uniform(0, stream, n, r, T{-1}, T{1});
  if (status < 0) return status;
  kernel(Real<T>::erfInvTable, Real<T>::kBulkSlot, n, r, r);
  const T scale = T(std::numbers::sqrt2) * sigma;
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = r[i] * scale + a;
  return status;
}

template <class T>
std::int32_t gaussian(std::int32_t method, StreamState* stream, std::int32_t n, T* r, T a,
                      T sigma) {
  // A named object, so that it lasts until the chosen method has returned.
  const ErrorFrame frame(Real<T>::erfInvCallback);
  switch (method) {
    case RngGaussianBoxMullerSine:
      return boxMullerSine(stream, n, r, a, sigma);
    case RngGaussianBoxMullerBoth:
      return boxMullerBoth(stream, n, r, a, sigma);
    case RngGaussianErfInv:
      return inverse(stream, n, r, a, sigma);
    default:
      return RngStatusInvalidArgument;
  }
}

// The parameters a and sigma belong to the logarithm, b and beta to the result, hence their use
// before and after the exponential. Any method other than RngLognormalBoxMullerBoth is drawn by
// inversion.
template <class T>
std::int32_t lognormal(std::int32_t method, StreamState* stream, std::int32_t n, T* r, T a, T sigma,
                       T b, T beta) {
  const std::int32_t status = Real<T>::gaussian(
      method == RngLognormalBoxMullerBoth ? RngGaussianBoxMullerBoth : RngGaussianErfInv, stream, n,
      r, a, sigma);
  if (status < 0) return status;
  kernel(Real<T>::expTable, Real<T>::kBulkSlot, n, r, r);
  placeAbove(n, r, b, beta);
  return status;
}

// Fills r with independent standard normal numbers, dimen in a row for each vector, then
// multiplies each vector by the factor t and adds a. In one dimension t[0] is simply the
// deviation, and storage isn't looked at.
template <class T>
std::int32_t gaussianMV(std::int32_t method, StreamState* stream, std::int32_t n, T* r,
                        std::int32_t dimen, std::int32_t storage, const T* a, const T* t) {
  if (dimen == 1) return Real<T>::gaussian(method, stream, n, r, a[0], t[0]);
  if (n < 0 || dimen < 0) return RngStatusInvalidArgument;

  // The vectors may hold more numbers than one call delivers.
  constexpr std::int64_t kMost = 1 << 30;
  // Widened before multiplying: n = 1000000000 with dimen = 3 is 3000000000, too large for 32
  // bits. It is drawn as two parts of 1073741824 and one of 852516352.
  const std::int64_t count = std::int64_t{n} * dimen;
  std::int64_t done = 0;
  std::int32_t status;
  // Runs once even when count is 0, so status is always set.
  do {
    const auto part = static_cast<std::int32_t>(std::min(count - done, kMost));
    status = Real<T>::gaussian(method, stream, part, r + done, T{0}, T{1});
    if (status < 0) return status;
    done += part;
  } while (done < count);

  switch (storage) {
    case RngMatrixStorageFull:  // row by row, so that t is its own transpose
      trmm(Side::left, Triangle::upper, Op::transposed, dimen, n, T{1}, t, dimen, r, dimen);
      break;
    case RngMatrixStoragePacked:
      trmmPacked(Triangle::lower, dimen, n, T{1}, t, r, dimen);
      break;
    // Here t has just dimen numbers, one deviation for each coordinate.
    case RngMatrixStorageDiagonal:
      for (std::ptrdiff_t j = 0; j < n; ++j) {
        for (std::ptrdiff_t i = 0; i < dimen; ++i) r[j * dimen + i] *= t[i];
      }
      break;
    default:
      return status;
  }
  // The means must come after the factor, or they would be multiplied by it as well.
  for (std::ptrdiff_t j = 0; j < n; ++j) {
    for (std::ptrdiff_t i = 0; i < dimen; ++i) r[j * dimen + i] += a[i];
  }
  return status;
}

}  // namespace
}  // namespace rud

using namespace rud;

// The letter t is pasted into the function names and T is the number type, so d and double make
// _nepdRngGaussian and its two companions.
#define RUD_NORMAL_LAWS(t, T)                                                                   \
  int32_t _nep##t##RngGaussian(int32_t method, StreamState* stream, int32_t n, T* r, T a,       \
                               T sigma) {                                                       \
    return gaussian(method, stream, n, r, a, sigma);                                            \
  }                                                                                             \
  int32_t _nep##t##RngLognormal(int32_t method, StreamState* stream, int32_t n, T* r, T a,      \
                                T sigma, T b, T beta) {                                         \
    return lognormal(method, stream, n, r, a, sigma, b, beta);                                  \
  }                                                                                             \
  int32_t _nep##t##RngGaussianMV(int32_t method, StreamState* stream, int32_t n, T* r,          \
                                 int32_t dimen, int32_t storage, const T* a, const T* factor) { \
    return gaussianMV(method, stream, n, r, dimen, storage, a, factor);                         \
  }
RUD_NORMAL_LAWS(d, double)
RUD_NORMAL_LAWS(s, float)
