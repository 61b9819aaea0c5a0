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
#include "random/distributions/hats.h"
#include "random/distributions/inversion.h"
#include "random/distributions/records.h"

namespace rud {
namespace {

constexpr double NegbinomialModeThreshold = 100;
constexpr double NegbinomialLargeMeanThreshold = 10737418.24;
constexpr float NegbinomialCandidateLimit = 2147483520;  // the largest below 2^31
constexpr double kSmallestP = 0x1p-24;  // below it the distribution function takes too many steps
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
  // With a small p it goes on far beyond the table.
  const auto next = [=](double f, std::int32_t k) { return f * (law.a + (k - 1)) * law.q / k; };
  CdfSearch search(cdf, length, n, next);
  return drawInverted<2048>(stream, n, r, [&](double u) {
    const std::int32_t k = search(u), below = k - (k > 0);
    // Below the mode a number that meets a step belongs to it.
    return k <= m && cdf[below] == u ? below : k;
  });
}

// ---- Mixture ----

// By inversion, or by acceptance and rejection from a mean of 10 on (W. Hoermann: The transformed
// rejection method for generating Poisson random variables). Saturates.
std::int32_t drawPoisson(StreamState* stream, double mean, std::int32_t* r) {
  if (mean < 10) {
    const double none = valueOf(rud_qor_kernel_dExp_ttab, -mean);
    return drawInverted<1>(stream, 1, r, [=](double u) {
      std::int32_t k = 0;
      for (double f = none; u >= f && k < 100; f *= mean / ++k) u -= f;
      return k;
    });
  }
  if (!(mean < 0x1p32)) {
    *r = INT32_MAX;
    return RngStatusOk;
  }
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
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    double gamma;
    std::int32_t variate;
    status = _nepdRngGamma(0, stream, 1, &gamma, law.a, 0, 1);
    if (status >= 0) status = drawPoisson(stream, gamma / law.p * law.q, &variate);
    if (status < 0) break;
    r[i] = variate;
  }
  return status;
}

// ---- Rejection ----

// To the precision of F.
template <class F>
double rounded(double x) {
  return static_cast<F>(x);
}

// ln f(k) by Stirling's series, up to a constant; less = a - 1.
struct LogTerms {
  double less, lessQ, q;

  double operator()(double k) const {
    return (k + 0.5) * __nepdLn(step(k)) + less * __nepdLn(less + k) + rest(k);
  }
  double step(double k) const { return lessQ * (1 / k) + q; }
  double rest(double k) const { return series(less + k) - series(k); }

 private:
  static double series(double x) {
    const double b = 1 / (x * x);
    return (1.0 / 12 - (1.0 / 360 - 1.0 / 1260 * b) * b) / x;
  }
};

// ln(f(k) / f(m)). Where numbers are large, their terms would lose the digits of the difference:
// there the second logarithm counts from the mode.
class LogRatio {
 public:
  LogRatio(const NegbinomialLaw& law, const LogTerms& terms, double m, double modeLogTerm)
      : wide_(law.a + law.mean >= kWideRange),
        terms_(wide_ ? LogTerms{law.a - 1, (law.a - 1) * law.q, law.q} : terms),
        m_(m),
        atMode_(wide_ ? (m + 0.5) * __nepdLn(terms_.step(m)) + terms_.rest(m) : modeLogTerm),
        lnFirst_(__nepdLn(law.a * law.q)) {}

  // Replaces k[i], at most kMostPairs of them.
  void operator()(std::int32_t count, double* k) const {
    double steps[kMostPairs], growth[kMostPairs];
    for (std::int32_t i = 0; i < count; ++i) {
      const double x = std::max(k[i], 1.0);
      steps[i] = terms_.step(x);
      growth[i] = wide_ ? (x - m_) / (terms_.less + m_) : terms_.less + x;
    }
    kernel(rud_qor_kernel_dLn_ttab, kSlotLA, count, steps, steps);
    kernel(wide_ ? rud_qor_kernel_dLog1p_ttab : rud_qor_kernel_dLn_ttab, kSlotLA, count, growth,
           growth);
    for (std::int32_t i = 0; i < count; ++i) {
      const double x = std::max(k[i], 1.0);
      const double ratio =
          (x + 0.5) * steps[i] + terms_.less * growth[i] + terms_.rest(x) - atMode_;
      k[i] = k[i] < 1 ? ratio - lnFirst_ : ratio;  // f(1) / f(0) = a q
    }
  }

 private:
  bool wide_;
  LogTerms terms_;
  double m_, atMode_, lnFirst_;
};

// The hat is 1 around the mode, from xl + 1 to xr, falls on a line on each side, to xll and xrr,
// and exponentially beyond.
template <class F>
void fitHat(NegbinomialHat<F>& h, const NegbinomialLaw& law) {
  h.regionBound[4] = 0;
  if (law.a <= 1) return;  // the law only falls
  const double less = law.a - 1, q = law.q;
  const double xm = rounded<F>(rounded<F>(less) * rounded<F>(q) / law.p);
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
  if (!(kl >= 1 && xll < xl + 1)) return;

  const LogTerms terms = {less, less * q, q};
  h.modeLogTerm = static_cast<F>(terms(m));
  const LogRatio logRatio(law, terms, m, h.modeLogTerm);
  const auto ratio = [&](double k) -> double {
    if (k < m && m - k <= 64) return h.down[static_cast<int>(m - k) - 1];
    if (k > m && k - m <= 64) return h.up[static_cast<int>(k - m) - 1];
    logRatio(1, &k);
    return valueOf(rud_qor_kernel_dExp_ttab, k);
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

  const double m = h.mode, less = law.a - 1;
  const LogTerms terms = {rounded<F>(less), rounded<F>(less * law.q), rounded<F>(law.q)};
  const LogRatio logRatio(law, terms, m, h.modeLogTerm);
  const NearMode<64, F> near(0, h.down, h.up);
  const Areas<F> areas = {
      1,
      1,
      h.regionBound,
      2,
      {{h.rightTailStart, h.regionBound[2], h.rightTailScale, h.rightTailInvLog},
       {h.leftTailStart, h.regionBound[3], h.leftTailScale, h.leftTailInvLog}}};
  const struct {
    F rootScale, rootOffset, start, width, ratio, squeezeSlope, squeezeIntercept;
  } slopes[2] = {{h.rightRootScale, h.rightRootOffset, h.rightStart, h.rightWidth, h.ratioRight,
                  h.rightSqueezeSlope, h.rightSqueezeIntercept},
                 {h.leftRootScale, h.leftRootOffset, h.leftStart, h.leftWidthNegated, h.ratioLeft,
                  h.leftSqueezeSlope, h.leftSqueezeIntercept}};
  return drawAccepted<float, kMostPairs>(
      stream, n, r, [&](const float* u, std::int32_t pairs, std::int32_t* r) {
        // As if all were in the centre. Below the squeeze no test is needed.
        float x[kMostPairs], v[kMostPairs], squeezes[kMostPairs];
        for (std::ptrdiff_t i = 0; i < pairs; ++i) {
          const F y = u[2 * i] * h.centreScale + h.centreStart;
          const F right = y * h.squeezeSlopeRight + h.squeezeInterceptRight;
          const F left = y * h.squeezeSlopeLeft + h.squeezeInterceptLeft;
          x[i] = static_cast<float>(y);
          v[i] = u[2 * i + 1];
          squeezes[i] = static_cast<float>(choose(y > h.mode + F(0.5), right, left));
        }

        const Outside<kMostPairs> others(areas, u, pairs);
        const std::int32_t firstTail = others.count - others.tails;
        for (std::int32_t j = 0; j < firstTail; ++j) {
          const std::int32_t i = others.places[j];
          const auto& s = slopes[u[2 * i] > h.regionBound[1]];
          const F root = std::sqrt(static_cast<float>(u[2 * i] * s.rootScale + s.rootOffset));
          const F y = s.start - s.width * root;
          x[i] = static_cast<float>(y);
          v[i] = static_cast<float>(u[2 * i + 1] * s.ratio * root);
          squeezes[i] = static_cast<float>(y * s.squeezeSlope + s.squeezeIntercept);
        }
        float tailX[kMostPairs], tailV[kMostPairs];
        fromTails(areas, u, others.tails, others.places + firstTail, tailX, tailV);
        for (std::int32_t j = 0; j < others.tails; ++j) {
          const std::int32_t i = others.places[firstTail + j];
          x[i] = tailX[j];
          v[i] = tailV[j];
          squeezes[i] = -1;
        }

        std::int32_t places[kMostPairs], open = 0, far = 0;
        for (std::int32_t i = 0; i < pairs; ++i) {
          places[open] = i;
          open += !(v[i] <= squeezes[i]);
        }
        double ratios[kMostPairs];
        for (std::int32_t j = 0; j < open; ++j) {
          const std::int32_t i = places[j];
          const double k = whole(x[i]);
          const std::int32_t steps = truncI32(k - m);
          if (near.has(steps)) {
            x[i] = choose(v[i] <= near[steps], x[i], kRejected);
          } else {
            places[far] = i;
            ratios[far++] = k;
          }
        }
        logRatio(far, ratios);
        for (std::int32_t j = 0; j < far; ++j) {
          const std::int32_t i = places[j];
          x[i] = choose(__nepsLn(v[i]) > ratios[j], kRejected, x[i]);
        }
        for (std::ptrdiff_t i = 0; i < pairs; ++i) {
          x[i] = choose(x[i] > NegbinomialCandidateLimit, NegbinomialCandidateLimit, x[i]);
        }
        return deliver(pairs, x, r);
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
