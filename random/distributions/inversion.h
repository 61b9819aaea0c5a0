// For random/distributions: variates by inversion of a distribution function.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "random/distributions/frame.h"

namespace rud {

// Finds the first k with u < cdf[k], for many u.
//
// A guide knows for each part of [0, 1) where to start. Past the table the search goes on with
//
//   next(f, k)      the probability of k, f being that of k - 1
//
// and remembers places on its way. Rounding may keep all sums below u: then it ends with the last k
// that adds anything.
template <class Next>
class CdfSearch {
 public:
  CdfSearch(const double* cdf, std::int32_t length, std::int32_t searches, Next next)
      : cdf_(cdf), length_(length), next_(next) {
    // The guide is as fine as so many searches are worth.
    const std::int32_t parts = std::clamp(searches / 2, 1, kMostParts);
    parts_ = std::bit_floor(static_cast<std::uint32_t>(parts));
    std::int32_t k = 0;
    for (std::int32_t part = 0; part < parts_; ++part) guide_[part] = k = from(k, part / parts_);
    places_[0] = {length - 1, length > 1 ? cdf[length - 1] - cdf[length - 2] : 0, cdf[length - 1]};
  }

  // For 0 <= u < 1.
  std::int32_t operator()(double u) {
    const std::int32_t k = from(guide_[static_cast<std::int32_t>(u * parts_)], u);
    return k < length_ ? k : pastTable(u);
  }

 private:
  static constexpr std::int32_t kMostParts = 256, kMostPlaces = 2048;
  struct Place {
    std::int32_t k;
    double f, sum;
  };

  std::int32_t from(std::int32_t k, double u) const {
    while (k < length_ && !(u < cdf_[k])) ++k;
    return k;
  }

  [[gnu::noinline]] std::int32_t pastTable(double u) {
    const auto beyond = [](double u, const Place& place) { return u < place.sum; };
    const Place* after = std::upper_bound(places_ + 1, places_ + count_, u, beyond);
    Place at = after[-1];
    for (;;) {
      const double f = next_(at.f, at.k + 1), sum = at.sum + f;
      if (!(sum > at.sum)) break;
      at = {at.k + 1, f, sum};
      if (u < sum) return at.k;
      if (sum - places_[count_ - 1].sum > 1.0 / kMostPlaces && count_ < kMostPlaces) {
        places_[count_++] = at;
      }
    }
    if (at.k >= length_) return at.k;
    return static_cast<std::int32_t>(std::find(cdf_, cdf_ + length_ - 1, at.sum) - cdf_);
  }

  const double* cdf_;
  std::int32_t length_;
  Next next_;
  double parts_;
  std::int32_t guide_[kMostParts];
  Place places_[kMostPlaces];
  std::int32_t count_ = 1;
};

// n variates, each from one uniform number: invert(u) with 0 <= u < 1. Returns the generator's
// status.
template <std::int32_t kMostNumbers, class Invert>
std::int32_t drawInverted(StreamState* stream, std::int32_t n, std::int32_t* r, Invert&& invert) {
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

}  // namespace rud
