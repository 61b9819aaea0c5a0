// Binomial variates. Both methods work on the smaller of p and 1 - p, and keep what they compute
// with the stream.
//
//   mean below 30   inversion of the distribution function
//   from 30 on      acceptance and rejection, scheme BTPE (V. Kachitvichyanukul, B. W. Schmeiser:
//                   Binomial random variate generation)
//
// Below, f(k) is the probability of k successes with the smaller one, and s its odds:
// f(k) / f(k - 1) = a/k - s with a = (ntrial + 1) s.

#include <algorithm>
#include <cstddef>

#include "random/distributions/hats.h"
#include "random/distributions/inversion.h"
#include "random/distributions/records.h"

namespace rud {
namespace {

constexpr double kSmallMean = 30;
// From so many trials on, and where fewer successes than these are expected, the series needs
// double precision: the distribution function would be off by up to 0.034. With more successes the
// bounds around the normal approximation decide nearly always.
constexpr std::int32_t kManyTrials = 1 << 17, kFewSuccesses = 1 << 16;
constexpr std::int32_t kMostPairs = 512;

struct BinomialRejection {
  float npq, ffm, m;
  float p1, p2, p3, p4;
  float bounds[3];  // p1 to p3 as parts of p4
  float xm, xl, xr;
  float lambdaL, lambdaR, invLambdaL, invLambdaR;
  float c, invC, invP1, invNpq, s;
  float down[32];  // f(m - 1 - k) / f(m)
  float up[32];    // f(m + 1 + k) / f(m)
};

struct BinomialInversion {
  double a, s;
  double cdf[64];  // at most 61 in use
};

// Streams and their images keep this record; its layout is fixed. Nothing in it names the method
// that wrote it last.
struct BinomialSetupRecord {
  double ntrial, p;
  union {
    BinomialRejection rejection;
    BinomialInversion inversion;
  };

  // The odds are at most 1. In their place the rejection has m and p1, which read as a double are
  // more than that.
  bool holdsInversion() const { return inversion.s <= 1; }
};
static_assert(sizeof(BinomialSetupRecord) == 544 &&
              offsetof(BinomialSetupRecord, rejection.down) == 104 &&
              offsetof(BinomialSetupRecord, inversion.cdf) == 32);

struct Trials {
  std::int32_t ntrial;
  double p;                         // as the caller gave it
  double pp = p < 0.5 ? p : 1 - p;  // the smaller one
  double q = 1 - pp;
};

// ---- Inversion ----

void tabulate(BinomialSetupRecord& record, const Trials& trials, std::int32_t length) {
  BinomialInversion& table = record.inversion;
  table.s = trials.pp / trials.q;
  table.a = (trials.ntrial + 1.0) * table.s;
  double f[64], tails[65];
  kernel(rud_qor_kernel_dPowx_ttab, kSlotHA, 1, &trials.q, trials.ntrial, f);
  for (std::int32_t k = 1; k < length; ++k) {
    f[k] = k <= trials.ntrial ? f[k - 1] * (table.a / k - table.s) : 0;
  }
  // The total less the sum above k, so that the small terms are added first.
  tails[length] = 0;
  for (std::int32_t k = length - 1; k >= 0; --k) tails[k] = tails[k + 1] + f[k];
  for (std::int32_t k = 0; k < length; ++k) table.cdf[k] = tails[0] - tails[k + 1];
  record.ntrial = trials.ntrial;
  record.p = trials.p;
}

std::int32_t __nepiBinomialInversion(StreamState* stream, std::int32_t n, std::int32_t* r,
                                     const Trials& trials, BinomialSetupRecord& record) {
  const std::int32_t length = truncI32(trials.ntrial * trials.pp) + 32;
  if (record.ntrial != trials.ntrial || record.p != trials.p || !record.holdsInversion()) {
    tabulate(record, trials, length);
  }
  const double a = record.inversion.a, s = record.inversion.s;
  return drawInverted<1024>(
      stream, n, r, CdfSearch(record.inversion.cdf, length, n, [=](double f, std::int32_t k) {
        return k <= trials.ntrial ? f * (a / k - s) : 0;
      }));
}

// ---- Rejection, in single precision ----

void fitHat(BinomialSetupRecord& record, const Trials& trials) {
  BinomialRejection& h = record.rejection;
  const double pp = trials.pp;
  const auto q = static_cast<float>(trials.q);
  const auto np = static_cast<float>(trials.ntrial * pp);
  h.npq = np * q;
  h.s = static_cast<float>(pp / q);
  h.invNpq = 1 / h.npq;
  h.ffm = static_cast<float>(np + pp);
  h.m = static_cast<float>(truncI32(h.ffm));
  const auto width = static_cast<float>(2.195 * __nepdSqrt(h.npq) - 4.6 * q);
  h.p1 = static_cast<float>(truncI32(width)) + 0.5f;
  h.xm = h.m + 0.5f;
  h.xl = h.xm - h.p1;
  h.xr = h.xm + h.p1;
  h.c = static_cast<float>(0.134 + 20.5 / (h.m + 15.3));
  const auto al = static_cast<float>((h.ffm - h.xl) / (h.ffm - pp * h.xl));
  const float ar = (h.xr - h.ffm) / (q * h.xr);
  h.lambdaL = static_cast<float>(al * (1 + 0.5 * al));
  h.lambdaR = static_cast<float>(ar * (1 + 0.5 * ar));
  h.invLambdaL = 1 / h.lambdaL;
  h.invLambdaR = 1 / h.lambdaR;
  h.invC = 1 / h.c;
  h.invP1 = 1 / h.p1;
  h.p2 = static_cast<float>(h.p1 * (1.0 + h.c + h.c));
  h.p3 = h.p2 + h.c * h.invLambdaL;
  h.p4 = h.p3 + h.c * h.invLambdaR;
  const float invP4 = 1 / h.p4;
  h.bounds[0] = h.p1 * invP4;
  h.bounds[1] = h.p2 * invP4;
  h.bounds[2] = h.p3 * invP4;

  const float a = static_cast<float>(trials.ntrial + 1.0) * h.s;
  float up = 1, down = 1;
  for (int i = 0; i < 32; ++i) {
    const float above = h.m + 1 + static_cast<float>(i), below = h.m - static_cast<float>(i);
    h.up[i] = up *= a * (1 / above) - h.s;
    h.down[i] = down *= below * (1 / (a - below * h.s));
  }
  record.ntrial = static_cast<float>(trials.ntrial);
  record.p = static_cast<float>(trials.p);
}

// Parameters that are the same in single precision share the hat of the first. But a p near 1 says
// little about 1 - p there, so the mean has to agree as well.
bool holdsHat(const BinomialSetupRecord& record, const Trials& trials) {
  const BinomialRejection& h = record.rejection;
  const double ffm = (trials.ntrial + 1.0) * trials.pp;
  return record.ntrial == static_cast<float>(trials.ntrial) &&
         record.p == static_cast<float>(trials.p) && !record.holdsInversion() &&
         std::fabs(h.ffm - ffm) <= 0x1p-21 * ffm + 0x1p-10 &&
         h.m == static_cast<float>(truncI32(h.ffm)) && triangleFits(h, h.m);
}

// ln(f(y) / f(m)) by Stirling's series.
template <class T>
class BinomialSeries {
 public:
  BinomialSeries(T ntrial, T m, T s)
      : s_(s),
        m_(m),
        n1_(ntrial + 1),
        f1_(m + 1),
        z_(n1_ - m),
        h_(ntrial + T(0.5) - m),
        atMode_(rest(f1_) + rest(z_)) {}

  T operator()(T y) const {
    const T x1 = y + 1, w = n1_ - y, invW = 1 / w, invX1 = 1 / x1;
    return rest(x1) + atMode_ + rest(w) + h_ * Real<T>::ln(z_ * invW) +
           (m_ + T(0.5)) * Real<T>::ln(f1_ * invX1) + (y - m_) * Real<T>::ln(w * invX1 * s_);
  }

 private:
  static T rest(T x) {
    const T a = 1 / x, b = a * a;
    return a * (T(1.0 / 12) -
                b * (T(1.0 / 360) - b * (T(1.0 / 1260) - b * (T(1.0 / 1680) - b * T(1.0 / 1188)))));
  }

  T s_, m_, n1_, f1_, z_, h_, atMode_;
};

// Compares v with f(y) / f(m).
class BinomialTest {
 public:
  BinomialTest(const BinomialRejection& hat, const Trials& trials)
      : hat_(hat),
        ntrial_(trials.ntrial),
        m_(truncI32(hat.m)),
        a_(static_cast<float>(trials.ntrial + 1.0) * hat.s),
        near_(m_, hat.down, hat.up),
        series_(static_cast<float>(trials.ntrial), hat.m, hat.s),
        wideSeries_(trials.ntrial, hat.m, trials.pp / trials.q) {}

  void operator()(std::int32_t count, float* x, const float* v) const {
    const float far = 0.5f * hat_.npq - 1;
    for (std::int32_t j = 0; j < count; ++j) {
      const std::int32_t y = truncI32(x[j]);
      if (y < 0 || y > ntrial_) {
        x[j] = kRejected;
        continue;
      }
      const auto steps = static_cast<float>(std::abs(y - m_));
      const bool byRatio = steps <= 20 || steps >= far;
      const bool passes = !byRatio       ? passesSeries(y, steps, v[j])
                          : near_.has(y) ? v[j] <= near_[y]
                                         : passesFar(y, v[j]);
      x[j] = choose(passes, x[j], kRejected);
    }
  }

 private:
  bool passesFar(std::int32_t y, float v) const {
    float f = y > m_ ? near_[m_ + 32] : near_[m_ - 32];
    for (std::int32_t k = m_ + 33; k <= y && v <= f && v > 0; ++k) {
      f *= a_ / static_cast<float>(k) - hat_.s;
    }
    for (std::int32_t k = m_ - 32; k > y && v <= f && v > 0; --k) {
      f *= static_cast<float>(k) / (a_ - static_cast<float>(k) * hat_.s);
    }
    return v <= f;
  }

  // Bounds around the normal approximation decide nearly always.
  bool passesSeries(std::int32_t y, float steps, float v) const {
    const float perStep = steps * hat_.invNpq;
    const float margin =
        perStep * ((((1.0f / 3) * steps + 0.625f) * steps + 1.0f / 6) * hat_.invNpq + 0.5f);
    const float normal = -(0.5f * steps) * perStep, lnV = __nepsLn(v);
    if (std::fabs(lnV - normal) <= margin) [[unlikely]] {
      const bool rare = ntrial_ >= kManyTrials && m_ < kFewSuccesses;
      return rare ? lnV <= wideSeries_(y) : lnV <= series_(static_cast<float>(y));
    }
    return lnV < normal;
  }

  const BinomialRejection& hat_;
  std::int32_t ntrial_, m_;
  float a_;
  NearMode<32> near_;
  BinomialSeries<float> series_;
  BinomialSeries<double> wideSeries_;
};

std::int32_t __nepiBinomialBtpe(StreamState* stream, std::int32_t n, std::int32_t* r,
                                const Trials& trials, BinomialSetupRecord& record) {
  if (!holdsHat(record, trials)) fitHat(record, trials);
  const BinomialRejection& h = record.rejection;
  return drawUnderTriangle<kMostPairs>(stream, n, r, h, 1, h.bounds, BinomialTest(h, trials));
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t _nepiRngBinomial(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t ntrial,
                         double p) {
  if (ntrial < 0 || !(p >= 0 && p <= 1)) return RngStatusInvalidArgument;
  if (ntrial == 0) {
    std::fill_n(r, std::max(n, 0), 0);
    return RngStatusOk;
  }
  auto* record = setupRecord<BinomialSetupRecord>(stream, RngChunkBinomial);
  if (!record) return RngStatusNoMemory;
  const Trials trials = {ntrial, p};
  const bool small = ntrial * trials.pp < kSmallMean;
  const std::int32_t status = small ? __nepiBinomialInversion(stream, n, r, trials, *record)
                                    : __nepiBinomialBtpe(stream, n, r, trials, *record);
  if (status < 0) return status;
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    const std::int32_t k = std::min(r[i], ntrial);  // whatever a damaged record makes of it
    r[i] = p < 0.5 ? k : ntrial - k;
  }
  return status;
}
