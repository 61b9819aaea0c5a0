// Poisson variates by a fast approximation: one normal number makes one variate, by a curve close
// to the inverse of the distribution function. Small means take a uniform number instead.

#include <algorithm>
#include <bit>
#include <cmath>

#include "random/distributions/counts.h"
#include "random/distributions/frame.h"
#include "random/distributions/poisson.h"
#include "vecmath/lanes/bits.h"

namespace rud {
namespace {

#include "random/distributions/tables/poisson.inc"

constexpr double kCurveMean = 1;               // from here on by curves ...
constexpr double kNormalMean = 100;            // and from here on by one for all means
constexpr double kSmallestCurveMean = 0.0625;  // where each number has a mean of its own

// e^x on [0, 1].
constexpr double PoissonExpCoefficients[8] = {
    0.9999999978976929, 1.000000235204182,    0.49999555884885266,   0.16669916415448055,
    0.0415487961378904, 0.008565930750590653, 0.0011369805324212754, 0.0003351641595394528};

// Mean and variance of the normal numbers, less those of the law.
constexpr double PoissonLargeMeanCoefficients[8] = {
    -0.6666957198,  -0.01941020862,  -0.001288719308, 0.001645153709,
    -0.05580667628, -0.000975814817, -0.005534854444, 0.00519830812};
constexpr double PoissonLargeMeanSkewCoefficients[3][5] = {
    {0.00774710541609, -0.443911391797447, 2.29098262740971, -3.85841212878712, 2.02847035732762},
    {0.168577008904505, 0.0472242348292688, -0.228162379800275, 0.358642226989579,
     -0.185436433294704},
    {-0.0001145865551857, -0.0126559989233446, 0.0232257954288354, -0.0291113093667918,
     0.014389264627966}};

template <int kCount>
double polynomial(const double* c, double x) {
  double sum = c[kCount - 1];
  for (int i = kCount - 2; i >= 0; --i) sum = sum * x + c[i];
  return sum;
}

// 1 + mean + mean^2/2 + ... up to the power k. The variate is the first k whose sum is at least
// e^mean times a uniform number, kMostSmall when none is.
constexpr int kMostSmall = 11;
void sumSeries(double mean, float (&sums)[kMostSmall]) {
  double term = 1, sum = 1;
  sums[0] = 1;
  for (int k = 1; k < kMostSmall; ++k) {
    term *= mean / k;
    sums[k] = static_cast<float>(sum += term);
  }
}

// A variate with a mean of its own, from 0.0625 on.
double curve(double mean, double z) {
  const auto [significand, exponent] = normalizeBits(mean);
  const double* c = PoissonVBinadeCoefficients[std::min(exponent + 4, 17)];
  const double t = significand - 1;
  const double x0 = ((1 + mean) + c[0]) + c[1] * t, scale = (__nepdSqrt(mean) + c[2]) + c[3] * t;
  const double p[4] = {polynomial<4>(c + 4, t), polynomial<4>(c + 8, t), polynomial<4>(c + 12, t),
                       polynomial<4>(c + 16, t)};
  return x0 + (scale * z) * polynomial<4>(p, z);
}

// Below, from a uniform number.
std::int32_t bySeries(double mean, double u) {
  const double end = u * polynomial<4>(PoissonExpCoefficients, mean);
  float sums[kMostSmall];
  sumSeries(mean, sums);
  std::int32_t k = 0;
  while (k < kMostSmall && !(end <= sums[k])) ++k;
  return k;
}

}  // namespace

std::int32_t __nepiPoissonGaussianTransform(StreamState* stream, std::int32_t n, std::int32_t* r,
                                            double lambda) {
  auto* x = reinterpret_cast<float*>(r);
  if (!(lambda >= kCurveMean)) {
    const auto end = static_cast<float>(polynomial<8>(PoissonExpCoefficients, lambda));
    const std::int32_t status = _nepsRngUniform(0, stream, n, x, 0, end);
    if (status < 0) return status;
    float sums[kMostSmall];
    sumSeries(lambda, sums);
    lanewise(
        n, x,
        [&](Floats u) {
          Ints count = {};
          for (const float sum : sums) count -= u > sum;
          return (Floats)count;
        },
        x);
    return status;
  }

  if (lambda < kNormalMean) {
    const std::int32_t status = _nepsRngGaussian(RngGaussianErfInv, stream, n, x, 0, 1);
    if (status < 0) return status;
    const auto [significand, exponent] = normalizeBits(static_cast<float>(lambda));
    const double* c = PoissonBinadeCoefficients[exponent];
    const double t = significand - 1;
    float q[6] = {static_cast<float>((1 + c[0]) + t * (c[1] + t * c[2]))};
    for (int i = 1; i < 6; ++i) q[i] = static_cast<float>(polynomial<4>(c + 4 * i - 1, t));
    toCounts(n, x, r, [=](Floats z) {
      return q[0] + (q[1] * z) * (q[2] + z * (q[3] + z * (q[4] + z * q[5])));
    });
    return status;
  }

  const double* d = PoissonLargeMeanCoefficients;
  const double w = 1 / lambda;
  const auto a = static_cast<float>((lambda + d[0]) + w * polynomial<3>(d + 1, w));
  const auto sigma = static_cast<float>(__nepdSqrt((lambda + d[4]) + w * polynomial<3>(d + 5, w)));
  const std::int32_t status = _nepsRngGaussian(RngGaussianErfInv, stream, n, x, a, sigma);
  if (status < 0) return status;
  float g[3];
  for (int j = 0; j < 3; ++j) {
    g[j] = static_cast<float>(w * polynomial<5>(PoissonLargeMeanSkewCoefficients[j], w));
  }
  toCounts(n, x, r, [=](Floats x) {
    const Floats y = x - a;
    return (x + 1.0f) + y * (g[0] + y * (g[1] + y * g[2]));
  });
  return status;
}

}  // namespace rud

using namespace rud;

int32_t _nepiRngPoissonV(int32_t, StreamState* stream, int32_t n, int32_t* r,
                         const double* lambda) {
  auto* z = reinterpret_cast<float*>(r);
  const std::int32_t status = _nepsRngGaussian(RngGaussianErfInv, stream, n, z, 0, 1);
  if (status < 0) return status;
  constexpr std::int32_t kBlock = 2048;
  std::int32_t places[kBlock];
  float u[kBlock];
  for (std::int32_t count; n > 0; n -= count, r += count, z += count, lambda += count) {
    count = std::min(n, kBlock);
    std::int32_t small = 0;
    for (std::int32_t i = 0; i < count; ++i) {
      places[small] = i;
      u[small] = z[i] * 0.70710677f;
      small += !(lambda[i] >= kSmallestCurveMean);
    }
    if (small > 0) kernel(rud_qor_kernel_sErf_ttab, kSlotLA, small, u, u);
    for (std::int32_t i = 0, next = 0; i < count; ++i) {
      if (next < small && places[next] == i) {
        r[i] = bySeries(lambda[i], std::abs(u[next++]));
      } else {
        r[i] = toCount(std::max(0.0, curve(lambda[i], z[i])));
      }
    }
  }
  return status;
}
