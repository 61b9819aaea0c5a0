// For random/distributions: hats for acceptance and rejection.
//
// A hat lies above the probabilities of a law. Its middle has a simple shape, and an exponential
// tail goes off to each side (V. Kachitvichyanukul, B. W. Schmeiser: Binomial random variate
// generation). A pair of uniform numbers makes a candidate and a number v below the hat, both in
// single precision. The candidate is accepted when v is at most its probability. The mode has 1.
//
// The order of a batch is kept, but its work is done on whole arrays, without a branch that depends
// on chance.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "random/distributions/batches.h"
#include "random/distributions/counts.h"

namespace rud {

// Marks a candidate. Others below 0 are not accepted either.
constexpr float kRejected = -1;

// Whether the areas of a hat from a record can be right.
template <class T>
bool areasGrow(const T* areas, int count) {
  bool grow = areas[0] > 0 && std::isfinite(areas[count - 1]);
  for (int i = 1; i < count; ++i) grow = grow && areas[i - 1] <= areas[i];
  return grow;
}

// Whether the triangle of a hat from a record stands at this mode.
template <class Record>
bool triangleFits(const Record& h, float mode) {
  return h.xm == mode + 0.5f && h.xl == h.xm - h.p1 && h.xr == h.xm + h.p1 && areasGrow(&h.p1, 4);
}

// The probabilities of values near the mode.
template <int kSteps, class F = float>
class NearMode {
 public:
  // From those of the values below and above it, the nearest first.
  NearMode(std::int32_t mode, const F* down, const F* up) : first_(mode - kSteps) {
    std::reverse_copy(down, down + kSteps, ratios_);
    ratios_[kSteps] = 1;
    std::copy_n(up, kSteps, ratios_ + kSteps + 1);
  }
  bool has(std::int32_t y) const {
    return static_cast<std::uint32_t>(y) - static_cast<std::uint32_t>(first_) <= 2 * kSteps;
  }
  F operator[](std::int32_t y) const { return ratios_[y - first_]; }

 private:
  std::int32_t first_;
  F ratios_[2 * kSteps + 1];
};

template <class F>
struct Tail {
  F start, area;    // where it begins, and the area of all before it
  F rate, invRate;  // the reciprocal is negative for a tail to the right
};

// The parts of a hat, the tails being the last two. The first number of a pair picks a point in the
// whole area: scale times that is compared with the bounds between the parts.
template <class F>
struct Areas {
  F all, scale;
  const F* bounds;
  int firstTail;  // the bound before it
  Tail<F> tails[2];
};

// The places of all pairs but those in the first part: `tails` of them at the end are in the tails.
template <std::int32_t kMostPairs>
struct Outside {
  std::int32_t count = 0, tails = 0;
  std::int32_t places[kMostPairs];

  template <class F>
  Outside(const Areas<F>& areas, const float* u, std::int32_t pairs) {
    for (std::int32_t i = 0; i < pairs; ++i) {
      places[count] = i;
      count += u[2 * i] * areas.scale > areas.bounds[0];
    }
    std::int32_t tailPlaces[kMostPairs], others = 0;
    for (std::int32_t j = 0; j < count; ++j) {
      const bool isTail = u[2 * places[j]] * areas.scale > areas.bounds[areas.firstTail];
      tailPlaces[tails] = places[others] = places[j];
      tails += isTail;
      others += !isTail;
    }
    std::copy_n(tailPlaces, tails, places + others);
  }
};

// Candidates from pairs in the tails.
template <class F>
void fromTails(const Areas<F>& areas, const float* u, std::int32_t count,
               const std::int32_t* places, float* x, float* v) {
  if (count == 0) return;
  for (std::int32_t j = 0; j < count; ++j) x[j] = u[2 * places[j] + 1];
  kernel(rud_qor_kernel_sLn_ttab, kSlotLA, count, x, x);
  for (std::int32_t j = 0; j < count; ++j) {
    const float* pair = u + 2 * places[j];
    const bool last = pair[0] * areas.scale > areas.bounds[areas.firstTail + 1];
    const Tail<F>& tail = areas.tails[last];
    x[j] = static_cast<float>(tail.start + x[j] * tail.invRate);
    v[j] = static_cast<float>((pair[0] * areas.all - tail.area) * pair[1] * tail.rate);
  }
}

// Writes the accepted candidates to r and returns how many there are.
inline std::int32_t deliver(std::int32_t count, float* x, std::int32_t* r) {
  std::int32_t accepted = 0;
  for (std::ptrdiff_t i = 0; i < count; ++i) {
    x[accepted] = x[i];
    accepted += x[i] >= 0;
  }
  toCounts(accepted, x, r, [](Floats x) { return x; });
  return accepted;
}

// Fills r below the hat that Poisson and binomial variates have in common: a triangle in the
// middle, and a parallelogram on it. The triangle's candidates are the most by far and need no
// test, since it lies below the law's own probabilities. For the others
//
//   test(count, x, v)
//
// replaces x by kRejected where v is too large.
template <std::int32_t kMostPairs, class Record, class Test>
std::int32_t drawUnderTriangle(StreamState* stream, std::int32_t n, std::int32_t* r,
                               const Record& h, float scale, const float* bounds, Test test) {
  const Areas<float> areas = {
      h.p4,
      scale,
      bounds,
      1,
      {{h.xl, h.p2, h.lambdaL, h.invLambdaL}, {h.xr, h.p3, h.lambdaR, -h.invLambdaR}}};
  const float p1 = h.p1, xm = h.xm, xl = h.xl, c = h.c, invC = h.invC, invP1 = h.invP1;
  return drawAccepted<float, kMostPairs>(
      stream, n, r, [=](const float* u, std::int32_t pairs, std::int32_t* r) {
        // As if all were in the triangle.
        float candidates[kMostPairs];
        for (std::ptrdiff_t i = 0; i < pairs; ++i) {
          candidates[i] = (xm - p1 * u[2 * i + 1]) + u[2 * i] * areas.all;
        }

        const Outside<kMostPairs> others(areas, u, pairs);
        const std::int32_t firstTail = others.count - others.tails;
        float x[kMostPairs], v[kMostPairs];
        for (std::int32_t j = 0; j < firstTail; ++j) {
          const float* pair = u + 2 * others.places[j];
          x[j] = (pair[0] * areas.all - p1) * invC + xl;
          v[j] = (pair[1] * c + 1) - std::fabs(xm - x[j]) * invP1;
        }
        fromTails(areas, u, others.tails, others.places + firstTail, x + firstTail, v + firstTail);
        if (others.count > 0) test(others.count, x, v);
        for (std::int32_t j = 0; j < others.count; ++j) candidates[others.places[j]] = x[j];
        return deliver(pairs, candidates, r);
      });
}

}  // namespace rud
