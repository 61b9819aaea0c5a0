// Hypergeometric variates: marked elements in a sample of s out of l, m of which are marked.
//
// Samples and marks larger than half the population change places with what they leave over. What
// is computed for the parameters is kept with the stream.
//
//   mode below 40   inversion of the distribution function
//   from 40 on      acceptance and rejection, scheme H2PE (V. Kachitvichyanukul, B. W. Schmeiser:
//                   Computer generation of hypergeometric random variates)

#include <algorithm>
#include <cstddef>

#include "random/distributions/factorial.h"
#include "random/distributions/hats.h"
#include "random/distributions/inversion.h"
#include "random/distributions/records.h"

namespace rud {
namespace {

constexpr std::int32_t kSmallMode = 40;
constexpr std::int32_t kRatioRange = 16000;  // up to it candidates are tested by products of ratios
constexpr std::int32_t kMostPairs = 1024;

// ln k! summed over four numbers, whose total is given.
double __nepSumLogFactorials(const std::int32_t (&k)[4], double total) {
  if (*std::min_element(k, k + 4) < 16) {
    return lnFactorial(k[0]) + lnFactorial(k[1]) + lnFactorial(k[2]) + lnFactorial(k[3]);
  }
  double logs[4], leading = 0, inverses = 0, cubes = 0;
  std::copy(k, k + 4, logs);
  kernel(rud_qor_kernel_dLn_ttab, kSlotHA, 4, logs, logs);
  for (int i = 0; i < 4; ++i) {
    const double a = 1.0 / k[i];
    leading += (k[i] + 0.5) * logs[i];
    inverses += a;
    cubes += a * a * a;
  }
  return leading + 4 * kLnRootTwoPi + 1.0 / 12 * inverses - total - 1.0 / 360 * cubes;
}

// The parameters as given, and as the methods see them: the law of s1 out of m1 + m2 with m1
// marked, neither more than half.
//
//   f(y + 1) / f(y) = (m1 - y)(s1 - y) / ((y + 1)(rest + y + 1)),   rest = m2 - s1
struct Population {
  std::int32_t l, s, m;
  std::int32_t m1 = std::min(m, l - m), m2 = l - m1;
  bool sampled = s < l - s;  // else the sample is what it leaves over
  std::int32_t s1 = sampled ? s : l - s;
  std::int32_t rest = m2 - s1, upper = std::min(m1, s1);
  std::int32_t mode = truncI32(static_cast<float>(m1 + 1) * static_cast<float>(s1 + 1) /
                               static_cast<float>(l + 2.0));

  std::int32_t original(std::int32_t y) const {
    if (sampled) return m <= l - m ? y : s - y;
    return m <= l - m ? m - y : y + (s - (l - m));
  }
};

struct HypergeometricKey {
  double l, m, s;

  explicit HypergeometricKey(const Population& p) : l(p.l), m(p.m), s(p.s) {}
  bool operator==(const HypergeometricKey& other) const = default;
};

// The stream's record for these parameters, made by build(record) where there is none. Streams and
// their images keep it; its layout is fixed. Null when there is no memory.
template <class Record, class Valid, class Build>
const Record* recordFor(StreamState* stream, const Population& p, std::size_t size, Valid valid,
                        Build build) {
  const HypergeometricKey key(p);
  if (const ChunkNode* node = findChunk(stream, RngChunkHypergeometric)) {
    const auto* record = static_cast<const Record*>(node->data);
    if (node->size >= size && record->key == key && valid(*record)) return record;
    __nepDeleteChunksById(stream, RngChunkHypergeometric);
  }
  auto block = Block<std::uint8_t>::takeZeroed(size);
  if (!block) return nullptr;
  auto* record = reinterpret_cast<Record*>(block.get());
  record->key = key;
  build(*record);
  if (__nepAddChunk(stream, RngChunkHypergeometric, nullptr, record,
                    static_cast<std::uint32_t>(size))) {
    return nullptr;
  }
  block.release();
  return record;
}

// ---- Inversion ----

struct HypergeometricTableRecord {
  HypergeometricKey key;
  double length, mode;

  // The distribution function follows, with room for all up to Population::upper.
  double* cdf() { return reinterpret_cast<double*>(this + 1); }
  const double* cdf() const { return reinterpret_cast<const double*>(this + 1); }
};
static_assert(sizeof(HypergeometricTableRecord) == 40);

void tabulate(HypergeometricTableRecord& record, const Population& p) {
  double* cdf = record.cdf();
  double f = valueOf(rud_qor_kernel_dExp_ttab, lnFactorial(p.m2) + lnFactorial(p.l - p.s1) -
                                                   lnFactorial(p.rest) - lnFactorial(p.l));
  // Sums from below up to the mode; above it, 1 less the sum from above.
  cdf[0] = f;
  std::int32_t last = 0;
  for (double y = 0; y < p.upper; ++y) {
    f *= (p.m1 - y) * (p.s1 - y) / ((y + (1.0 + p.rest)) * (y + 1));
    if (last >= p.mode && f < 0x1p-52) break;
    ++last;
    cdf[last] = last > p.mode ? f : cdf[last - 1] + f;
  }
  double above = cdf[last];
  cdf[last] = 1;
  for (std::int32_t j = last - 1; j > p.mode; --j) {
    const double next = cdf[j];
    cdf[j] = cdf[j + 1] - above;
    above = next;
  }
  record.length = last + 1;
  record.mode = p.mode;
}

std::int32_t invert(StreamState* stream, std::int32_t n, std::int32_t* r, const Population& p) {
  const auto* record = recordFor<HypergeometricTableRecord>(
      stream, p, 48 + sizeof(double) * p.upper,
      [&](const auto& record) { return record.length >= 1 && record.length <= p.upper + 1.0; },
      [&](auto& record) { tabulate(record, p); });
  if (!record) return RngStatusNoMemory;
  const auto length = static_cast<std::int32_t>(record->length);
  // The table ends with 1.
  return drawInverted<2048>(
      stream, n, r, CdfSearch(record->cdf(), length, n, [](double, std::int32_t) { return 0.0; }));
}

// ---- Rejection, in single precision ----

struct HypergeometricSetupRecord {
  HypergeometricKey key;
  float p1, p2, p3;  // areas: rectangle around the mode, with left tail, all
  float xL, xR;      // the rectangle's ends
  float xm, xn, xk, nm;
  float lambdaL, lambdaR, invLambdaL, invLambdaR;
  float unused;
  double atMode;   // the sum of log-factorials
  float down[64];  // f(mode - 1 - k) / f(mode)
  float up[64];    // f(mode + 1 + k) / f(mode)
};
static_assert(sizeof(HypergeometricSetupRecord) == 600 &&
              offsetof(HypergeometricSetupRecord, atMode) == 80 &&
              offsetof(HypergeometricSetupRecord, down) == 88);

double sumLogFactorials(const Population& p, std::int32_t y) {
  return __nepSumLogFactorials({y, p.m1 - y, p.s1 - y, p.rest + y}, p.l);
}

// Ratios of neighbouring probabilities and what they are made of, all in single precision.
struct Ratios {
  float m1, s1, rest, rest1;

  explicit Ratios(const Population& p)
      : m1(static_cast<float>(p.m1)),
        s1(static_cast<float>(p.s1)),
        rest(static_cast<float>(p.m2) - s1),
        rest1(1 + static_cast<float>(p.m2) - s1) {}
  // f(x + 1) / f(x) and f(x - 1) / f(x)
  float up(float x) const { return (m1 - x) * (s1 - x) / ((x + rest1) * (x + 1)); }
  float down(float x) const { return (rest + x) * x / ((m1 + 1 - x) * (s1 + 1 - x)); }
};

void fitHat(HypergeometricSetupRecord& h, const Population& p) {
  const Ratios ratios(p);
  const auto l = static_cast<float>(p.l), mode = static_cast<float>(p.mode);
  const float variance = ratios.m1 * static_cast<float>(p.m2) * static_cast<float>(p.l - p.s1) *
                         ratios.s1 / static_cast<float>(p.l - 1);
  const auto deviation = static_cast<float>(__nepdSqrt(variance) / l);
  const float width = static_cast<float>(truncI32(1.5f * deviation)) + 0.5f;
  h.xL = (mode + 0.5f) - width;
  h.xR = width + (mode + 0.5f);

  h.atMode = sumLogFactorials(p, p.mode);
  const auto ratioAt = [&](std::int32_t y) {
    return valueOf(rud_qor_kernel_sExp_ttab, static_cast<float>(h.atMode - sumLogFactorials(p, y)));
  };
  const float kL = ratioAt(truncI32(h.xL)), kR = ratioAt(truncI32(h.xR) - 1);
  // Logarithms of numbers near 1: the sequences depend on how the ratios are rounded.
  const float left = (h.xL + ratios.rest) * h.xL / (ratios.m1 + 1 - h.xL) / (ratios.s1 + 1 - h.xL);
  const float right = (ratios.m1 + 1 - h.xR) * (ratios.s1 + 1 - h.xR) / h.xR / (h.xR + ratios.rest);
  h.lambdaL = static_cast<float>(-__nepdLn(left));
  h.lambdaR = static_cast<float>(-__nepdLn(right));
  h.invLambdaL = 1 / h.lambdaL;
  h.invLambdaR = 1 / h.lambdaR;
  h.p1 = width + width;
  h.p2 = kL * h.invLambdaL + h.p1;
  h.p3 = kR * h.invLambdaR + h.p2;
  h.xm = mode + 0.5f;
  h.xn = 0.5f + ratios.m1 - mode;
  h.xk = 0.5f + ratios.s1 - mode;
  h.nm = (mode + 0.5f) + ratios.rest;
  float up = 1, down = 1;
  for (int j = 0; j < 64; ++j) {
    h.up[j] = up *= ratios.up(mode + static_cast<float>(j));
    h.down[j] = down *= ratios.down(mode - static_cast<float>(j));
  }
}

// Compares v with f(y) / f(mode).
void testByRatio(const HypergeometricSetupRecord& hat, const Population& p, std::int32_t count,
                 float* x, float* v) {
  const NearMode<64> near(p.mode, hat.down, hat.up);
  const Ratios ratios(p);
  for (std::int32_t i = 0; i < count; ++i) {
    const std::int32_t y = truncI32(x[i]);
    if (near.has(y)) [[likely]] {
      x[i] = choose(v[i] <= near[y], x[i], kRejected);
      continue;
    }
    // An exact 0 does not pass where there is no probability.
    float f = y > p.mode ? near[p.mode + 64] : near[p.mode - 64];
    for (std::int32_t k = p.mode + 64; k < y && v[i] < f && f > 0; ++k) {
      f *= ratios.up(static_cast<float>(k));
    }
    for (std::int32_t k = p.mode - 64; k > y && v[i] < f && f > 0; --k) {
      f *= ratios.down(static_cast<float>(k));
    }
    if (!(v[i] < f)) x[i] = kRejected;
  }
}

// The same by bounds of the logarithm, which decide nearly always.
void testBySeries(const HypergeometricSetupRecord& hat, const Population& p, std::int32_t count,
                  float* x, float* v) {
  constexpr float kUndecided = 2 * kRejected;
  float results[kMostPairs];
  kernel(rud_qor_kernel_sLn_ttab, kSlotLA, count, v, v);
  const auto mode = static_cast<float>(p.mode);
  lanewise(
      count, results,
      [&, ratios = Ratios(p)](Floats x, Floats lnV) {
        const auto atMost1 = [](Floats x) -> Floats { return _mm_min_ps(x, _mm_set1_ps(1)); };
        const Floats y = __builtin_convertvector(toCounts(x), Floats), y1 = y + 1.0f;
        const Floats ym = y - mode, yn = (ratios.m1 + 1) - y, yk = (ratios.s1 + 1) - y;
        const Floats nk = ratios.rest + y1;
        const Floats g = yn * yk / (nk * y1) - 1.0f, g2 = g * g;
        const Floats gUpper = ((1.0f - 0.5f * g) + 1.0f / 3 * g2) * g;
        const Floats gLower = gUpper - 0.25f * g2 * g2 / atMost1(1.0f + g);
        Floats upper = y * gUpper + 0.0034f - mode * gLower, margin = {};
        const auto add = [&](float weight, Floats a) {
          const Floats a2 = a * a;
          upper += weight * (((1.0f / 3 * a - 0.5f) * a + 1.0f) * a);
          margin += weight * (a2 * a2) / atMost1(1.0f + a);
        };
        add(hat.xm, -ym / y1);
        add(hat.xn, ym / yn);
        add(hat.xk, ym / yk);
        add(hat.nm, -ym / nk);
        const Floats lower = ((y + mode) * (gLower - gUpper) - 0.0078f + upper) - 0.25f * margin;
        return select(lnV < lower, x,
                      select(lnV <= upper, Floats{} + kUndecided, Floats{} + kRejected));
      },
      x, v);
  for (std::int32_t i = 0; i < count; ++i) {
    if (results[i] == kUndecided) [[unlikely]] {
      const std::int32_t y = truncI32(x[i]);
      const bool passes = y >= 0 && y <= p.upper && v[i] <= hat.atMode - sumLogFactorials(p, y);
      results[i] = passes ? x[i] : kRejected;
    }
    x[i] = results[i];
  }
}

std::int32_t reject(StreamState* stream, std::int32_t n, std::int32_t* r, const Population& p) {
  const auto* record = recordFor<HypergeometricSetupRecord>(
      stream, p, sizeof(HypergeometricSetupRecord),
      [](const auto& record) { return areasGrow(&record.p1, 3); },
      [&](auto& record) { fitHat(record, p); });
  if (!record) return RngStatusNoMemory;
  const HypergeometricSetupRecord& h = *record;
  const Areas<float> areas = {
      h.p3,
      h.p3,
      &h.p1,
      0,
      {{h.xL, h.p1, h.lambdaL, h.invLambdaL}, {h.xR, h.p2, h.lambdaR, -h.invLambdaR}}};
  const auto upper = static_cast<float>(p.upper);
  return drawAccepted<float, kMostPairs>(
      stream, n, r, [&](const float* u, std::int32_t pairs, std::int32_t* r) {
        // As if all were in the rectangle.
        float x[kMostPairs], v[kMostPairs];
        for (std::int32_t i = 0; i < pairs; ++i) {
          x[i] = h.xL + u[2 * i] * areas.all;
          v[i] = u[2 * i + 1];
        }
        const Outside<kMostPairs> tails(areas, u, pairs);
        float tailX[kMostPairs], tailV[kMostPairs];
        fromTails(areas, u, tails.count, tails.places, tailX, tailV);
        for (std::int32_t j = 0; j < tails.count; ++j) {
          x[tails.places[j]] = tailX[j];
          v[tails.places[j]] = tailV[j];
        }
        for (std::int32_t i = 0; i < pairs; ++i) x[i] = choose(x[i] > upper, kRejected, x[i]);
        (p.upper <= kRatioRange ? testByRatio : testBySeries)(h, p, pairs, x, v);
        return deliver(pairs, x, r);
      });
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t _nepiRngHypergeometric(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t l,
                               int32_t s, int32_t m) {
  if (l < 0 || s < 0 || s > l || m < 0 || m > l) return RngStatusInvalidArgument;
  const ErrorFrame frame(__nepRngLogZeroCallback);
  const Population p = {l, s, m};
  std::int32_t status = RngStatusOk;
  if (p.upper == 0) {
    std::fill_n(r, std::max(n, 0), 0);
  } else {
    status = p.mode < kSmallMode ? invert(stream, n, r, p) : reject(stream, n, r, p);
    if (status < 0) return status;
  }
  // Within the support, whatever a damaged record makes of it. No store to r can touch a copy of p.
  std::transform(r, r + std::max(n, 0), r,
                 [p](std::int32_t y) { return p.original(std::min(y, p.upper)); });
  return status;
}
