// For random/distributions: acceptance-rejection over many candidates at a time.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "random/distributions/frame.h"
#include "vecmath/lanes/bits.h"

namespace rud {

// yes ? a : b without a branch, which chance would make the processor guess wrong.
template <class T>
T choose(bool yes, T a, T b) {
  const BitsOf<T> mask = -static_cast<BitsOf<T>>(yes);
  return fromBits<T>((bits(a) & mask) | (bits(b) & ~mask));
}

// Tells when nothing is accepted for too long: the generator repeats itself, or the stream came
// from a damaged image with a set-up that no number fits.
class Patience {
 public:
  bool endsAfter(std::int32_t tested, std::int32_t accepted) {
    rejected_ = accepted > 0 ? 0 : rejected_ + tested;
    return rejected_ > 1 << 18;
  }

 private:
  std::int32_t rejected_ = 0;
};

// Fills r with n variates, each from one accepted pair of uniform numbers.
//
//   decide(u, pairs, r)      the pairs are u[0], u[1]; u[2], u[3]; ...
//
// writes the variates of the accepted pairs to r in the order of the pairs and returns how many
// there are. A batch has as many pairs as variates are missing, at most kMostPairs, so that the
// stream's sequence doesn't depend on the method's speed. Returns the generator's status, or
// RngStatusInvalidArgument when patience ends.
template <class T, int kMostPairs, class Result, class Decide>
std::int32_t drawAccepted(StreamState* stream, std::int32_t n, Result* r, Decide decide) {
  T u[2 * kMostPairs];
  std::int32_t status = RngStatusOk;
  Patience patience;
  while (n > 0) {
    const std::int32_t pairs = std::min(n, kMostPairs);
    status = Real<T>::uniform(0, stream, 2 * pairs, u, T{0}, T{1});
    if (status < 0) break;
    const std::int32_t accepted = decide(u, pairs, r);
    r += accepted;
    n -= accepted;
    if (patience.endsAfter(pairs, accepted)) return RngStatusInvalidArgument;
  }
  return status;
}

}  // namespace rud
