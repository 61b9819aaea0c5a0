// Negative binomial variates: failures before success number a, which need not be whole. What is
// computed for the parameters is kept with the stream.
//
//   mode below 100   inversion of the distribution function
//   from 100 on      acceptance and rejection
//   hardly any p     Poisson variates whose mean is a gamma variate; so too where the hat of the
//                    rejection doesn't cover the law, as for a near 1
//
// Below, q = 1 - p, m is the mode and f(k) the probability of k failures:
// f(k + 1) / f(k) = (a + k) q / (k + 1).

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "random/distributions/factorial.h"
#include "random/distributions/inversion.h"
#include "random/distributions/records.h"
#include "random/distributions/triangle.h"

namespace rud {
namespace {

constexpr double NegbinomialModeThreshold = 100;
constexpr double NegbinomialLargeMeanThreshold = 10737418.24;
constexpr float NegbinomialCandidateLimit = 2147483520;  // the largest below 2^31
constexpr double kSmallestP = 0x1p-12;  // below it the distribution function takes too many steps
constexpr double kWideRange = 0x1p16;  // of a + mean: from it on ratios need all digits of a double
constexpr double kLargestMean = 0x1p48;  // beyond it not even these are enough
constexpr std::int32_t kMostPairs = 1024;

// The rejection's set-up, in single precision for small means and in double for large ones.
template <class F>
struct NegbinomialHat {
  F mode;
  F regionBound[5];  // parts of the whole area; the last is 0 where this is no hat
  F down[64];        // f(m - 1 - k) / f(m)
  F up[64];          // f(m + 1 + k) / f(m)
  F modeLogTerm;
  F centreScale, centreStart;
  F squeezeSlopeRight, squeezeInterceptRight, squeezeSlopeLeft, squeezeInterceptLeft;
  F rightRootScale, rightRootOffset, rightStart, rightWidth;
  F ratioRight, rightSqueezeSlope, rightSqueezeIntercept;
  F leftRootScale, leftRootOffset, leftStart, leftWidthNegated;
  F ratioLeft, leftSqueezeSlope, leftSqueezeIntercept;
  F rightTailInvLog, rightTailStart, rightTailScale;
  F leftTailInvLog, leftTailStart, leftTailScale;
};

// Streams and their images keep this record; its layout is fixed. The parameters tell which of the
// three it holds.
struct NegbinomialSetupRecord {
  double keyA, keyP;
  union {
    double cumulative[164];
    NegbinomialHat<float> hatS;
    NegbinomialHat<double> hatD;
  };
};
static_assert(sizeof(NegbinomialSetupRecord) == 1328 &&
              offsetof(NegbinomialSetupRecord, hatS.leftTailScale) == 656 &&
              offsetof(NegbinomialSetupRecord, hatD.leftTailScale) == 1296);

struct NegbinomialLaw {
  double a, p;
  double q = 1 - p;
  double mean = a * q / p, xm = (a - 1) * q / p;
};

// ---- Inversion ----

// The distribution function beyond its table, which a small p makes long. Places that were reached
// are remembered, for the next number to start from.
class LongTail {
 public:
  LongTail(const NegbinomialLaw& law, const double* cdf, std::int32_t length)
      : law_(law), cdf_(cdf), length_(length) {
    places_[0] = {length - 1, cdf[length - 1] - cdf[length - 2], cdf[length - 1]};
  }

  // The first k whose sum exceeds u. Where rounding keeps all sums below that, the last one that
  // adds anything.
  std::int32_t operator()(double u) {
    const Place* next = std::upper_bound(places_, places_ + count_, u,
                                         [](double u, const Place& place) { return u < place.sum; });
    Place at = next[-1];
    for (;;) {
      const double f = at.f * (law_.a + at.k) * law_.q / (at.k + 1), sum = at.sum + f;
      if (!(sum > at.sum)) break;
      at = {at.k + 1, f, sum};
      if (u < sum) return at.k;
      if (at.k == places_[count_ - 1].k + step_ && count_ < kMost) places_[count_++] = at;
    }
    if (at.k >= length_) return at.k;
    return static_cast<std::int32_t>(std::lower_bound(cdf_, cdf_ + length_, at.sum) - cdf_);
  }

 private:
  struct Place {
    std::int32_t k;
    double f, sum;
  };
  static constexpr std::int32_t kMost = 512;

  const NegbinomialLaw& law_;
  const double* cdf_;
  std::int32_t length_;
  // Enough for a probability of 2^-53.
  std::int32_t step_ = 1 + static_cast<std::int32_t>(40 / law_.p / kMost);
  std::int32_t count_ = 1;
  Place places_[kMost];
};

std::int32_t __nepiNegbinomialInversion(StreamState* stream, std::int32_t n, std::int32_t* r,
                                        const NegbinomialLaw& law, NegbinomialSetupRecord& record) {
  const std::int32_t m = std::max(0, truncI32(law.xm)), length = m + 64;
  double* cdf = record.cumulative;
  if (record.keyA != law.a || record.keyP != law.p) {
    double f, sum = 0;
    kernel(rud_qor_kernel_dPowx_ttab, kSlotHA, 1, &law.p, law.a, &f);
    for (std::int32_t k = 0; k < length; ++k) {
      cdf[k] = sum += f;
      f = (law.a + k) * law.q * f / (k + 1);
    }
    record.keyA = law.a;
    record.keyP = law.p;
  }
  const CdfSearch search(cdf, length, n);
  LongTail tail(law, cdf, length);
  return drawInverted<2048>(stream, n, r, [&](double u) {
    const std::int32_t k = search(u);
    if (k == length) return tail(u);
    // Below the mode a number that meets a step belongs to it.
    return k > 0 && k <= m && cdf[k - 1] == u ? k - 1 : k;
  });
}

// ---- Mixture ----

// By inversion, or by acceptance and rejection from a mean of 10 on (W. Hoermann: The transformed
// rejection method for generating Poisson random variables). Saturates.
std::int32_t drawPoisson(StreamState* stream, double mean, std::int32_t* r) {
  double u[2];
  if (mean < 10) {
    const std::int32_t status = _nepdRngUniform(0, stream, 1, u, 0, 1);
    double f = valueOf(rud_qor_kernel_dExp_ttab, -mean);
    for (*r = 0; *r < 100 && u[0] >= f; f *= mean / ++*r) u[0] -= f;
    return status;
  }
  *r = INT32_MAX;
  if (!(mean < 0x1p32)) return RngStatusOk;
  const double b = 0.931 + 2.53 * __nepdSqrt(mean), a = -0.059 + 0.02483 * b;
  const double lnMean = __nepdLn(mean), lnScale = __nepdLn(1.1239 + 1.1328 / (b - 3.4));
  return drawAccepted<double, 1>(
      stream, 1, r, [&](const double* u, std::int32_t, std::int32_t* r) -> std::int32_t {
        const double x = u[0] - 0.5, v = u[1], fromEnd = 0.5 - std::fabs(x);
        const double k = __nepdFloor((2 * a / fromEnd + b) * x + mean + 0.43);
        *r = toCount(k);
        if (fromEnd >= 0.07 && v <= 0.9277 - 3.6224 / (b - 2)) return 1;
        if (!(k >= 0) || (fromEnd < 0.013 && v > fromEnd)) return 0;
        return __nepdLn(v) + lnScale - __nepdLn(a / (fromEnd * fromEnd) + b) <=
               k * lnMean - mean - lnFactorial(k);
      });
}

std::int32_t mix(StreamState* stream, std::int32_t n, std::int32_t* r, const NegbinomialLaw& law) {
  std::int32_t status = RngStatusOk;
  for (; n > 0 && status >= 0; --n, ++r) {
    double gamma;
    status = _nepdRngGamma(0, stream, 1, &gamma, law.a, 0, 1);
    if (status >= 0) status = drawPoisson(stream, gamma * (law.q / law.p), r);
  }
  return status;
}

// ---- Rejection ----

// The terms of ln k! that follow those in k ln k.
double stirlingRest(double x) {
  const double b = 1 / (x * x);
  return (1.0 / 12 - (1.0 / 360 - 1.0 / 1260 * b) * b) / x;
}

// ln(f(k) / f(m)) for k >= 0, by Stirling's series.
template <class F>
class LogRatio {
 public:
  // Small means keep a - 1, q and the term of the mode in single precision.
  LogRatio(const NegbinomialLaw& law, double m, F modeLogTerm)
      : less_(static_cast<F>(law.a - 1)), q_(static_cast<F>(law.q)), modeLogTerm_(modeLogTerm),
        wide_(law.a + law.mean >= kWideRange), law_(law), m_(m) {}

  double operator()(double k) const {
    if (k == 0) return (*this)(1) - __nepdLn(law_.a * law_.q);
    if (!wide_) return logTerm(less_, q_, k) - modeLogTerm_;
    // Terms that nearly cancel are taken together.
    const double less = law_.a - 1, whole = less + m_;
    const double slope = (k + 0.5) * __nepdLn(law_.q + less * law_.q / k) -
                         (m_ + 0.5) * __nepdLn(law_.q + less * law_.q / m_);
    return slope + less * log1p((k - m_) / whole) + stirlingRest(less + k) - stirlingRest(k) -
           stirlingRest(whole) + stirlingRest(m_);
  }

  static double logTerm(double less, double q, double k) {
    return (k + 0.5) * __nepdLn(less * q * (1 / k) + q) + less * __nepdLn(less + k) +
           stirlingRest(less + k) - stirlingRest(k);
  }

 private:
  static double log1p(double x) {
    const double sum = 1 + x;
    return __nepdLn(sum) + (x - (sum - 1)) / sum;
  }

  double less_, q_, modeLogTerm_;
  bool wide_;
  const NegbinomialLaw& law_;
  double m_;
};

// The hat is 1 around the mode, from xl + 1 to xr, falls on a line on each side, to xll and xrr,
// and exponentially beyond.
template <class F>
void fitHat(NegbinomialHat<F>& h, const NegbinomialLaw& law) {
  const double less = law.a - 1, q = law.q;
  const double xm = static_cast<F>(double{static_cast<F>(less)} * static_cast<F>(q) / law.p);
  const double m = __nepdFloor(xm);
  h.mode = static_cast<F>(m);
  double up = 1, down = 1;
  for (int i = 0; i < 64; ++i) {
    h.up[i] = static_cast<F>(up *= (less + (m + 1 + i)) * q / (m + 1 + i));
    h.down[i] = static_cast<F>(down *= (m - i) / ((less + (m - i)) * q));
  }
  const double s = __nepdSqrt(xm / law.p + 0.25);
  const double xl = __nepdFloor(xm - 0.5 - s), xr = -__nepdFloor(-(xm - 0.5 + s));
  const double xll = xl + 1 + q * (less + xl) / (xl - q * (less + xl));
  const double xrr = xr + (xr + 1) / ((xr + 1) - (law.a + xr) * q);
  const double kl = __nepdFloor(xll), kr = __nepdFloor(xrr);
  h.regionBound[4] = 0;
  if (!(kl >= 1 && xll < xl + 1)) return;

  h.modeLogTerm = static_cast<F>(LogRatio<double>::logTerm(less, q, m));
  const LogRatio<double> logRatio(law, m, h.modeLogTerm);
  const auto ratio = [&](double k) -> double {
    if (k < m && m - k <= 64) return h.down[static_cast<int>(m - k) - 1];
    if (k > m && k - m <= 64) return h.up[static_cast<int>(k - m) - 1];
    return valueOf(rud_qor_kernel_dExp_ttab, logRatio(k));
  };
  const double fxl = ratio(xl), fxr = ratio(xr), fkl = ratio(kl), fkr = ratio(kr);
  const double gR = fkr * kr / ((less + kr) * q), gL = fkl * (law.a + kl) * q / (kl + 1);
  const double cR = gR / fxr, cL = gL / fxl;
  const double rhoR = (law.a + kr) * q / (kr + 1), rhoL = q * (less + kl) / kl;
  const double bases[2] = {rhoR, rhoL};
  double powers[2] = {xrr - 1 - kr, xll - kl};
  kernel(rud_qor_kernel_dPow_ttab, kSlotHA, 2, bases, powers, powers);
  const double lnR = __nepdLn(rhoR), lnL = __nepdLn(rhoL);

  const double areas[5] = {xr - (xl + 1), (fxr / 2 + gR) * (xrr - xr),
                           (fxl / 2 + gL) * ((xl + 1) - xll), -fkr * powers[0] / lnR,
                           fkl * powers[1] / lnL};
  double sum = 0;
  F sums[5];
  for (int i = 0; i < 5; ++i) {
    if (!(areas[i] > 0 && std::isfinite(areas[i]))) return;
    sums[i] = static_cast<F>(sum += static_cast<F>(areas[i]));
  }
  F* const P = h.regionBound;
  for (int i = 0; i < 4; ++i) P[i] = static_cast<F>(sums[i] / sum);
  P[4] = 1;

  const auto set = [](F& field, double value) { field = static_cast<F>(value); };
  set(h.centreScale, (xr - xl - 1) / P[0]);
  set(h.centreStart, xl + 1);
  set(h.squeezeSlopeRight, (1 - fxr) / (m - xr));
  set(h.squeezeInterceptRight, 1 - h.squeezeSlopeRight * m);
  set(h.squeezeSlopeLeft, (1 - fxl) / (m - xl));
  set(h.squeezeInterceptLeft, 1 - h.squeezeSlopeLeft * (m + 1));
  set(h.rightRootScale, (1 + 2 * cR) / (double{P[1]} - P[0]));
  set(h.rightRootOffset, cR * cR - double{h.rightRootScale} * P[0]);
  set(h.rightStart, xrr + cR * (xrr - xr));
  set(h.rightWidth, xrr - xr);
  set(h.ratioRight, fxr);
  set(h.rightSqueezeSlope, fxr / (xr - xrr));
  set(h.rightSqueezeIntercept, -h.rightSqueezeSlope * xrr);
  set(h.leftRootScale, (1 + 2 * cL) / (double{P[2]} - P[1]));
  set(h.leftRootOffset, cL * cL - double{h.leftRootScale} * P[1]);
  set(h.leftStart, xll - cL * (xl + 1 - xll));
  set(h.leftWidthNegated, -(xl + 1 - xll));
  set(h.ratioLeft, fxl);
  set(h.leftSqueezeSlope, fxl / (xl + 1 - xll));
  set(h.leftSqueezeIntercept, -h.leftSqueezeSlope * xll);
  set(h.rightTailInvLog, 1 / lnR);
  set(h.rightTailStart, xrr);
  set(h.rightTailScale, fkr * powers[0] / (double{P[3]} - P[2]));
  set(h.leftTailInvLog, 1 / lnL);
  set(h.leftTailStart, xll);
  set(h.leftTailScale, fkl * powers[1] / (double{P[4]} - P[3]));
}

template <class F>
std::int32_t reject(StreamState* stream, std::int32_t n, std::int32_t* r, const NegbinomialLaw& law,
                    NegbinomialSetupRecord& record, NegbinomialHat<F>& h) {
  const ErrorFrame frame(__nepRngLogZeroCallback);
  if (record.keyA != law.a || record.keyP != law.p ||
      (h.regionBound[4] != 0 && !areasGrow(h.regionBound, 5))) {
    fitHat(h, law);
    record.keyA = law.a;
    record.keyP = law.p;
  }
  if (h.regionBound[4] == 0) return mix(stream, n, r, law);

  const auto m = static_cast<double>(h.mode);
  const LogRatio<F> logRatio(law, m, h.modeLogTerm);
  const auto passes = [&](double k, float w) {
    if (k == m) return true;
    if (k < m && m - k <= 64) return w <= h.down[static_cast<int>(m - k) - 1];
    if (k > m && k - m <= 64) return w <= h.up[static_cast<int>(k - m) - 1];
    return !(__nepsLn(w) > logRatio(k));
  };
  const F* const P = h.regionBound;
  return drawAccepted<float, kMostPairs>(
      stream, n, r, [&](const float* pair, std::int32_t pairs, std::int32_t* r) {
        float logs[kMostPairs];
        std::int32_t tails = 0;
        for (std::int32_t i = 0; i < pairs; ++i) {
          logs[tails] = pair[2 * i + 1];
          tails += pair[2 * i] > P[2];
        }
        if (tails > 0) kernel(rud_qor_kernel_sLn_ttab, kSlotLA, tails, logs, logs);

        const float* log = logs;
        std::int32_t accepted = 0;
        for (; pairs > 0; --pairs, pair += 2) {
          const F u = pair[0], v = pair[1];
          F y, w, squeeze = -1;
          if (u <= P[0]) {
            y = u * h.centreScale + h.centreStart;
            w = v;
            squeeze = y > h.mode + F(0.5) ? y * h.squeezeSlopeRight + h.squeezeInterceptRight
                                          : y * h.squeezeSlopeLeft + h.squeezeInterceptLeft;
          } else if (u <= P[1]) {
            const F root = std::sqrt(static_cast<float>(u * h.rightRootScale + h.rightRootOffset));
            y = h.rightStart - h.rightWidth * root;
            w = v * h.ratioRight * root;
            squeeze = y * h.rightSqueezeSlope + h.rightSqueezeIntercept;
          } else if (u <= P[2]) {
            const F root = std::sqrt(static_cast<float>(u * h.leftRootScale + h.leftRootOffset));
            y = h.leftStart - h.leftWidthNegated * root;
            w = v * h.ratioLeft * root;
            squeeze = y * h.leftSqueezeSlope + h.leftSqueezeIntercept;
          } else if (u <= P[3]) {
            y = *log++ * h.rightTailInvLog + h.rightTailStart;
            w = (u - P[2]) * h.rightTailScale * v;
          } else {
            y = *log++ * h.leftTailInvLog + h.leftTailStart;
            w = (u - P[3]) * h.leftTailScale * v;
          }
          // Single precision from here on, whatever the hat has.
          const auto k = static_cast<float>(__nepdFloor(static_cast<float>(y)));
          const auto height = static_cast<float>(w);
          if (!(k >= 0)) continue;
          if (height <= static_cast<float>(squeeze) || passes(k, height)) {
            r[accepted++] = toCount(std::min(k, NegbinomialCandidateLimit));
          }
        }
        return accepted;
      });
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t _nepiRngNegbinomial(int32_t, StreamState* stream, int32_t n, int32_t* r, double a,
                            double p) {
  if (!(a > 0 && std::isfinite(a) && p > 0 && p <= 1)) return RngStatusInvalidArgument;
  auto* record = setupRecord<NegbinomialSetupRecord>(stream, RngChunkNegbinomial);
  if (!record) return RngStatusNoMemory;
  const NegbinomialLaw law = {a, p};
  if (law.mean > kLargestMean) return mix(stream, n, r, law);
  if (law.mean >= NegbinomialLargeMeanThreshold) {
    return reject(stream, n, r, law, *record, record->hatD);
  }
  if (law.xm >= NegbinomialModeThreshold) {
    return reject(stream, n, r, law, *record, record->hatS);
  }
  if (p < kSmallestP) return mix(stream, n, r, law);
  return __nepiNegbinomialInversion(stream, n, r, law, *record);
}
