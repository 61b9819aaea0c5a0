// Poisson variates by exact methods. Both keep what they compute for a mean with the stream.
//
//   mean below 27   inversion of the distribution function
//   from 27 on      acceptance and rejection, scheme PTPE (V. Kachitvichyanukul, B. W. Schmeiser)

#include "random/distributions/poisson.h"

#include <cmath>
#include <cstddef>

#include "random/distributions/hats.h"
#include "random/distributions/inversion.h"
#include "random/distributions/records.h"

namespace rud {
namespace {

constexpr std::int32_t kMostPairs = 1012;

constexpr double kSmallMean = 27;
constexpr float kRatioMean = 100;     // up to it candidates are compared with tabulated ratios
constexpr double kWideMean = 0x1p17;  // from it on single precision is too coarse for the test
constexpr double kSaturatingMean = 0x1p32;  // beyond it no variate is below 2^31

// f(k) = mean^k / k!. Streams and their images keep this record; its layout is fixed.
struct PoissonSetupRecord {
  float mean;
  float mode;
  float invMode, invModeCubed, logModeRatio;
  float p1, p2, p3, p4;
  float c, invC, invP1;
  float xm, xl, xr;
  float lambdaL, lambdaR, invLambdaL, invLambdaR;
  float stirlingConstant;
  float leftRatios[32];   // f(mode - 1 - k) / f(mode)
  float rightRatios[32];  // f(mode + 1 + k) / f(mode)
  double inversionMean;
  double cumulative[44];
};
static_assert(sizeof(PoissonSetupRecord) == 696 && offsetof(PoissonSetupRecord, leftRatios) == 80 &&
              offsetof(PoissonSetupRecord, inversionMean) == 336);

// ---- Inversion ----

void tabulate(PoissonSetupRecord& record, double mu, std::int32_t length) {
  record.inversionMean = mu;
  double p = valueOf(rud_qor_kernel_dExp_ttab, -mu), sum = p;
  record.cumulative[0] = sum;
  for (std::int32_t k = 1; k < length; ++k) {
    p *= mu / k;
    record.cumulative[k] = sum += p;
  }
}

std::int32_t invert(StreamState* stream, std::int32_t n, std::int32_t* r, double mu,
                    PoissonSetupRecord& record) {
  const std::int32_t length = truncI32(mu) + 16;
  // A new record has 0 for its mean.
  if (record.inversionMean != mu || mu == 0) tabulate(record, mu, length);
  return drawInverted<2024>(stream, n, r,
                            CdfSearch(record.cumulative, length, n,
                                      [=](double p, std::int32_t k) { return p * (mu / k); }));
}

// ---- Rejection ----

// With the constants in single precision and most sums in double.
void fitHat(PoissonSetupRecord& record, double mu) {
  PoissonSetupRecord& s = record;
  s.mean = static_cast<float>(mu);
  s.mode = static_cast<float>(__nepdFloor(mu));
  s.invMode = 1 / s.mode;
  s.invModeCubed = s.invMode * s.invMode * s.invMode;
  s.logModeRatio = static_cast<float>(__nepdLn(s.mode / mu));
  const auto width = static_cast<float>(2.195f * __nepdSqrt(s.mode) - 2.2f);
  s.p1 = static_cast<float>(truncI32(width)) + 0.5f;
  s.c = static_cast<float>(8.56f / (6.83f + mu) + 0.133f);
  s.invC = 1 / s.c;
  s.invP1 = 1 / s.p1;
  s.xm = s.mode + 0.5f;
  s.xl = s.xm - s.p1;
  s.xr = s.xm + s.p1;
  const auto a = static_cast<float>((mu - s.xl) / mu);
  const auto b = static_cast<float>((s.xr - mu) / s.xr);
  s.lambdaL = a * (0.5f * a + 1);
  s.lambdaR = b * (0.5f * b + 1);
  s.invLambdaL = 1 / s.lambdaL;
  s.invLambdaR = 1 / s.lambdaR;
  s.p2 = (2 * s.c + 1) * s.p1;
  s.p3 = static_cast<float>(s.p2 + (8.25 / (10.86f + mu) + 0.109f) / s.lambdaL);
  s.p4 = s.p3 + s.c / s.lambdaR;
  s.stirlingConstant =
      ((1.0f / 12 * s.invMode - s.mode) + s.logModeRatio * s.xm) - 1.0f / 360 * s.invModeCubed;
  double left = 1, right = 1;
  for (int k = 0; k < 32; ++k) {
    s.leftRatios[k] = static_cast<float>(left *= (double{s.mode} - k) / s.mean);
    s.rightRatios[k] = static_cast<float>(right *= s.mean / (double{s.mode} + 1 + k));
  }
}

// Compares v with f(y) / f(mode).
void testByRatio(const PoissonSetupRecord& record, std::int32_t mode, std::int32_t count, float* x,
                 const float* v) {
  const NearMode<32> near(mode, record.leftRatios, record.rightRatios);
  for (std::int32_t j = 0; j < count; ++j) {
    const std::int32_t y = truncI32(x[j]);
    if (near.has(y)) [[likely]] {
      x[j] = choose(v[j] <= near[y], x[j], kRejected);
      continue;
    }
    // An exact 0 does not pass where there is no probability.
    float f = y > mode ? near[mode + 32] : near[mode - 32];
    for (std::int32_t k = mode + 33; k <= y && v[j] < f && f > 0; ++k) {
      f *= record.mean / static_cast<float>(k);
    }
    for (std::int32_t k = mode - 32; k > y && v[j] < f && f > 0; --k) {
      f *= 1 / record.mean * static_cast<float>(k);
    }
    if (!(v[j] < f)) x[j] = kRejected;
  }
}

// ln(f(y) / f(mode)) = (y + 1/2) ln(mu / y) + y - 1/(12 y) + 1/(360 y^3) + kappa, by Stirling.
template <class T>
void testBySeries(T mu, T kappa, std::int32_t count, float* x, float* v) {
  T y[kMostPairs], logs[kMostPairs];
  for (std::int32_t j = 0; j < count; ++j) {
    y[j] = std::max(1.0f, whole(x[j]));  // rejected ones are negative
    logs[j] = mu * (1 / y[j]);
  }
  kernel(rud_qor_kernel_sLn_ttab, kSlotLA, count, v, v);
  kernel(Real<T>::lnTable, kSlotLA, count, logs, logs);
  for (std::int32_t j = 0; j < count; ++j) {
    const T a = 1 / y[j];
    const T bound =
        ((y[j] + T(0.5)) * logs[j] + y[j]) - (T(1.0 / 12) * a - T(1.0 / 360) * (a * a * a) - kappa);
    x[j] = choose(v[j] > std::min(bound, T{0}), kRejected, x[j]);  // rounding may take it above 0
  }
}

std::int32_t reject(StreamState* stream, std::int32_t n, std::int32_t* r, double mu,
                    PoissonSetupRecord& record) {
  // A mean just below a whole number is that number in single precision, but has another mode.
  const double mode = __nepdFloor(mu);
  if (record.mean != mu || record.mode != static_cast<float>(mode) ||
      !triangleFits(record, record.mode)) {
    fitHat(record, mu);
  }
  const PoissonSetupRecord& s = record;
  const auto draw = [&](auto test) {
    return drawUnderTriangle<kMostPairs>(stream, n, r, s, s.p4, &s.p1, test);
  };
  if (s.mean <= kRatioMean) {
    return draw([&](std::int32_t count, float* x, const float* v) {
      testByRatio(s, truncI32(mu), count, x, v);
    });
  }
  if (mu < kWideMean) {
    return draw([&](std::int32_t count, float* x, float* v) {
      testBySeries(s.mean, s.stirlingConstant, count, x, v);
    });
  }
  const double kappa = 1 / (12 * mode) - mode + (mode + 0.5) * __nepdLn(mode / mu);
  return draw(
      [&](std::int32_t count, float* x, float* v) { testBySeries(mu, kappa, count, x, v); });
}

std::int32_t __nepiPoissonRejection(StreamState* stream, std::int32_t n, std::int32_t* r,
                                    double mu) {
  if (!(mu >= 0 && std::isfinite(mu))) return RngStatusInvalidArgument;
  const ErrorFrame frame(__nepRngLogZeroCallback);
  auto* record = setupRecord<PoissonSetupRecord>(stream, RngChunkPoisson);
  if (!record) return RngStatusNoMemory;
  if (mu < kSmallMean) return invert(stream, n, r, mu, *record);
  if (mu <= kSaturatingMean) return reject(stream, n, r, mu, *record);
  std::fill_n(r, std::max(n, 0), INT32_MAX);
  return RngStatusOk;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t _nepiRngPoisson(int32_t method, StreamState* stream, int32_t n, int32_t* r, double lambda) {
  return method == RngPoissonRejection ? __nepiPoissonRejection(stream, n, r, lambda)
                                       : __nepiPoissonGaussianTransform(stream, n, r, lambda);
}
