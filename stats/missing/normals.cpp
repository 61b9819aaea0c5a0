// The private stream of normal numbers.
//
// Inversion takes one uniform number for each, so drawing them ahead in batches changes none.

#include <algorithm>

#include "include/rud/vecmath.h"
#include "stats/missing/missing.h"

namespace rud::missing {
namespace {

// The state has to be odd: each factor 2 in it halves the generator's period of 2^57.
constexpr std::uint32_t SsImputeStreamSeed[] = {1, 0x40000};

std::int32_t gaussian(StreamState* stream, std::int32_t n, double* r) {
  return _nepdRngGaussian(RngGaussianErfInv, stream, n, r, 0, 1);
}
std::int32_t gaussian(StreamState* stream, std::int32_t n, float* r) {
  return _nepsRngGaussian(RngGaussianErfInv, stream, n, r, 0, 1);
}

}  // namespace

// A uniform number at the end of its range gives a finite normal one, but sets the thread's status.
template <class T>
Normals<T>::Normals() : callersStatus_(rud_qor_kernel_GetErrStatus()) {}

template <class T>
Normals<T>::~Normals() {
  rud_qor_kernel_SetErrStatus(callersStatus_);
  __nepDeleteStream(&stream_);
}

template <class T>
std::int32_t Normals<T>::open() {
  return __nepNewStreamEx(&stream_, RngIdMcg59, 2, SsImputeStreamSeed);
}

// At least one number.
template <class T>
std::span<const T> Normals<T>::next(std::int64_t most) {
  if (used_ == kBatch) {
    failed_ |= gaussian(stream_, kBatch, batch_) < 0;
    used_ = 0;
  }
  const auto count = static_cast<std::size_t>(std::min<std::int64_t>(most, kBatch - used_));
  return {batch_ + std::exchange(used_, used_ + count), count};
}

template <class T>
void Normals<T>::fill(Index count, double* values) {
  for (double* const end = values + count; values < end;) {
    values = std::ranges::copy(next(end - values), values).out;
  }
}

template <class T>
double Normals<T>::chiSquare(std::int64_t degrees) {
  constexpr std::size_t kSums = 4;  // a single sum would wait for each addition
  double sums[kSums] = {};
  while (degrees > 0) {
    const std::span<const T> z = next(degrees);
    std::size_t i = 0;
    for (; i + kSums <= z.size(); i += kSums) {
      for (std::size_t k = 0; k < kSums; ++k) sums[k] += double{z[i + k]} * z[i + k];
    }
    for (; i < z.size(); ++i) sums[0] += double{z[i]} * z[i];
    degrees -= z.size();
  }
  return (sums[0] + sums[1]) + (sums[2] + sums[3]);
}

template class Normals<float>;
template class Normals<double>;

}  // namespace rud::missing
