// For random/distributions: variates by inversion of a tabulated distribution function.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "random/distributions/frame.h"

namespace rud {

// n variates, each from one uniform number: invert(u) with 0 <= u < 1. Returns the generator's
// status.
template <std::int32_t kMostNumbers, class Invert>
std::int32_t drawInverted(StreamState* stream, std::int32_t n, std::int32_t* r, Invert invert) {
  // Generators of 32 bits round up to 1 now and then, and a caller's own may deliver anything.
  constexpr double kBelowOne = 1 - 0x1p-53;
  double u[kMostNumbers];
  std::int32_t status = RngStatusOk;
  for (std::int32_t count; n > 0; n -= count, r += count) {
    count = std::min(n, kMostNumbers);
    status = _nepdRngUniform(0, stream, count, u, 0, 1);
    if (status < 0) break;
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      r[i] = invert(std::min(std::max(0.0, u[i]), kBelowOne));  // 0 for a NaN
    }
  }
  return status;
}

// Finds the smallest k with u < cdf[k]. A guide knows for every part of [0, 1) where to start.
class CdfSearch {
 public:
  // The guide is as fine as so many searches are worth.
  CdfSearch(const double* cdf, std::int32_t length, std::int32_t searches)
      : cdf_(cdf),
        length_(length),
        parts_(std::bit_floor(static_cast<std::uint32_t>(std::clamp(searches / 2, 1, kMostParts)))) {
    std::int32_t k = 0;
    for (std::int32_t part = 0; part < parts_; ++part) guide_[part] = k = from(k, part / parts_);
  }

  // The length of the table where it ends before u.
  std::int32_t operator()(double u) const {
    return from(guide_[static_cast<std::int32_t>(u * parts_)], u);
  }

  // Goes on past the table: next(p, k) is the probability of k when p is that of k - 1.
  template <class Next>
  std::int32_t operator()(double u, Next next) const {
    const std::int32_t k = (*this)(u);
    return k < length_ ? k : pastTable(u, next);
  }

 private:
  static constexpr std::int32_t kMostParts = 256;

  std::int32_t from(std::int32_t k, double u) const {
    while (k < length_ && !(u < cdf_[k])) ++k;
    return k;
  }

  // Ends with the last value that still adds to the sum: rounding may keep that below u.
  template <class Next>
  [[gnu::noinline]] std::int32_t pastTable(double u, Next next) const {
    double sum = cdf_[length_ - 1], p = sum - cdf_[length_ - 2];
    std::int32_t last = length_ - 1;
    while (last > 0 && cdf_[last - 1] == sum) --last;
    for (std::int32_t k = length_;; ++k) {
      p = next(p, k);
      const double longer = sum + p;
      if (!(longer > sum)) return last;
      if (u < longer) return k;
      sum = longer;
      last = k;
    }
  }

  const double* cdf_;
  std::int32_t length_;
  double parts_;
  std::int32_t guide_[kMostParts];
};

}  // namespace rud
