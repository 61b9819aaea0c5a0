// For the robust methods: the step they both repeat. A centre and a covariance are fitted to
// weighted observations, the covariance is inverted, and all observations are measured by it.
#pragma once

#include <algorithm>
#include <limits>

#include "core/memory.h"
#include "core/threads.h"
#include "stats/order/variables.h"

namespace rud {

// Observations are measured so many at a time.
constexpr Index kDistanceChunk = 256;

// A distance that is not a number counts as infinite.
template <class T>
T infiniteIfNan(T distance) {
  constexpr T kFarthest = std::numeric_limits<T>::infinity();
  return distance < kFarthest ? distance : kFarthest;
}

template <class T>
class Ellipsoid {
 public:
  Ellipsoid(const Variables<T>& data, Threads threads);
  // False when memory was short.
  explicit operator bool() const { return center_ && matrix_ && scratch_; }

  T* center() const { return center_.get(); }
  // p x p: the covariance, until it is inverted.
  const T* matrix() const { return matrix_.get(); }
  bool isFinite() const;

  // The weighted mean and the unbiased covariance. Null weights are 1; an observation of weight 0
  // may hold anything. Refuses weights whose sum is not positive.
  std::int32_t fit(const T* weights);
  // Divides the fitted sums of products by this instead.
  void changeDivisor(double divisor);
  std::int32_t invert();

  // The distances of count <= kDistanceChunk observations; never a NaN. Calls that run at once name
  // different blocks.
  void measure(Index first, Index count, T* distances, Index block = 0) const;

  // Hands all distances to use(first, count, distances), from several threads at once.
  template <class Use>
  void measureAll(Use use) const {
    threads_.runBlocks(blocks_, [&](Index block) {
      const Index length = data_.n / blocks_;
      const Index end = block == blocks_ - 1 ? data_.n : (block + 1) * length;
      T distances[kDistanceChunk];
      for (Index first = block * length, count; first < end; first += count) {
        count = std::min(kDistanceChunk, end - first);
        measure(first, count, distances, block);
        use(first, count, distances);
      }
    });
  }

 private:
  std::int32_t fitTo(const Variables<T>& data, const T* weights);
  std::int32_t fitToMembers(const T* weights);
  void fitConstants(const T* weights);

  Variables<T> data_;
  Threads threads_;
  Index blocks_;
  Block<T> center_, matrix_, scratch_;
  double divisor_ = 0;
};

}  // namespace rud
