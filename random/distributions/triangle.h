// For random/distributions: the hat that Poisson and binomial variates have in common.
//
// A triangle stands around the mode, with a parallelogram on it and an exponential tail at each
// side (V. Kachitvichyanukul, B. W. Schmeiser: Binomial random variate generation). The triangle
// lies below the law's own probabilities, so that its candidates need no test. They are the most by
// far; the others are tested in one go.
#pragma once

#include <cmath>
#include <cstdint>

#include "random/distributions/batches.h"
#include "random/distributions/counts.h"

namespace rud {

struct TriangleHat {
  float p1, p2, p3, p4;  // areas: triangle, with parallelogram, with left tail, all
  float xm, xl, xr;      // the triangle's middle and ends
  float c, invC, invP1;  // height of the parallelogram; reciprocals
  float lambdaL, lambdaR, invLambdaL, invLambdaR;  // rates of the tails
};

// Whether the areas of a hat from a record can be right.
template <class T>
bool areasGrow(const T* areas, int count) {
  bool grow = areas[0] > 0 && std::isfinite(areas[count - 1]);
  for (int i = 1; i < count; ++i) grow = grow && areas[i - 1] <= areas[i];
  return grow;
}

constexpr float kRejected = -1;

// Fills r. A pair's first number, times scale, is compared with the three bounds between the areas.
//
//   test(count, x, v)
//
// gets candidates x of the other areas, each with a number v that is uniform below the hat, the
// mode having 1. It replaces x by kRejected where v exceeds the probability.
template <std::int32_t kMostPairs, class Test>
std::int32_t drawUnderTriangle(StreamState* stream, std::int32_t n, std::int32_t* r,
                               const TriangleHat& hat, float scale, const float* bounds,
                               Test test) {
  return drawAccepted<float, kMostPairs>(
      stream, n, r, [=, &hat](const float* u, std::int32_t pairs, std::int32_t* r) {
        // As if all were in the triangle.
        float candidates[kMostPairs];
        for (std::ptrdiff_t i = 0; i < pairs; ++i) {
          candidates[i] = (hat.xm - hat.p1 * u[2 * i + 1]) + u[2 * i] * hat.p4;
        }

        std::int32_t places[kMostPairs], count = 0, tails = 0;
        for (std::int32_t i = 0; i < pairs; ++i) {
          places[count] = i;
          count += u[2 * i] * scale > bounds[0];
        }
        float x[kMostPairs], v[kMostPairs], logs[kMostPairs];
        for (std::int32_t j = 0; j < count; ++j) {
          logs[tails] = u[2 * places[j] + 1];
          tails += u[2 * places[j]] * scale > bounds[1];
        }
        if (tails > 0) kernel(rud_qor_kernel_sLn_ttab, kSlotLA, tails, logs, logs);

        const float* log = logs;
        for (std::int32_t j = 0; j < count; ++j) {
          const float first = u[2 * places[j]], second = u[2 * places[j] + 1];
          const float area = first * hat.p4;
          if (first * scale <= bounds[1]) {
            x[j] = (area - hat.p1) * hat.invC + hat.xl;
            v[j] = (second * hat.c + 1) - std::fabs(hat.xm - x[j]) * hat.invP1;
            if (v[j] > 1) x[j] = kRejected;
          } else if (first * scale <= bounds[2]) {
            x[j] = hat.xl + *log++ * hat.invLambdaL;
            v[j] = (area - hat.p2) * second * hat.lambdaL;
          } else {
            x[j] = hat.xr - *log++ * hat.invLambdaR;
            v[j] = (area - hat.p3) * second * hat.lambdaR;
          }
        }
        if (count > 0) test(count, x, v);

        for (std::int32_t j = 0; j < count; ++j) candidates[places[j]] = x[j];
        std::int32_t accepted = 0;
        for (std::ptrdiff_t i = 0; i < pairs; ++i) {
          candidates[accepted] = candidates[i];
          accepted += candidates[i] >= 0;
        }
        toCounts(accepted, candidates, r, [](Float4 x) { return x; });
        return accepted;
      });
}

}  // namespace rud
