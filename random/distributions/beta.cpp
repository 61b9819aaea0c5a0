// Beta variates.
//
//   both shapes above 1      rejection from a logistic law (Cheng: Generating beta variates with
//                            nonintegral shape parameters, algorithm BA)
//   one or both below 1      a hat for each end of [0, 1] (Atkinson, Whittaker: A switching
//                            algorithm for the generation of beta random variables)
//   both well below 1        powers of uniform numbers (Johnk)
//   one of them 1            inversion
//
// Uniform numbers and results have the precision T, what lies between them the precision A: large
// shapes need more digits than float has.

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <utility>

#include "random/distributions/batches.h"
#include "vecmath/lanes/bits.h"

namespace rud {
namespace {

constexpr std::int32_t kBatch = 512;

// Sums of the shapes from which on the digits of a precision are not enough. Beyond double,
// formulas keep the small differences.
template <class A>
constexpr double kLarge = 0x1p36;
template <>
constexpr double kLarge<float> = 0x1p13;

template <class A>
A lnOf(A x) {
  return valueOf(Real<A>::lnTable, x);
}
template <class A>
A expOf(A x) {
  return valueOf(Real<A>::expTable, x);
}

template <class T>
std::int32_t betaPowerSum(StreamState* stream, std::int32_t n, T* r, T p, T q) {
  const T inverseP = 1 / p, inverseQ = 1 / q;
  // Then hardly a power stays within the range, but their quotients do.
  const bool tiny = std::max(p, q) < T{0x1p-20};
  return drawAccepted<T, kBatch>(stream, n, r, [=](T* u, std::int32_t pairs, T* r) {
    T powers[2 * kBatch];
    kernel(Real<T>::lnTable, Real<T>::kBulkSlot, 2 * pairs, u, u);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      u[2 * i] *= inverseP;
      u[2 * i + 1] *= inverseQ;
    }
    kernel(Real<T>::expTable, Real<T>::kBulkSlot, 2 * pairs, u, powers);
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      const T sum = powers[2 * i] + powers[2 * i + 1];
      if (sum > 1) continue;
      if (sum > 0) {
        r[accepted++] = powers[2 * i] / sum;
      } else if (tiny) {
        // NaN when even the logarithms left the range.
        const T x = 1 / (1 + expOf(u[2 * i + 1] - u[2 * i]));
        if (x >= 0) r[accepted++] = x;
      }
    }
    return accepted;
  });
}

// A hat over one end of [0, 1]: the density without the factor that belongs to the other end.
// Candidates lie scale * u^inverse from the end.
template <class A>
struct Hat {
  A scale, inverse;
  A exponent, lnMost;  // of the factor that was left out: 1 - its shape, and ln of its largest base
};

// p < 1
template <class T, class A>
std::int32_t betaSwitching(StreamState* stream, std::int32_t n, T* r, A p, A q) {
  // Where the hats meet, and the probability of the lower one.
  A t, share;
  if (q < 1) {
    const A left = std::sqrt(p * (1 - p)), right = std::sqrt(q * (1 - q));
    t = left / (left + right);
    const A weight = q * t;
    share = static_cast<A>(weight / (weight + p * (1.0 - t)));  // in double: A may be float
  } else {
    t = (1 - p) / (q + 1 - p);
    share = q * t / (p * expOf(q * lnOf(1 - t)) + q * t);
  }
  const A inverseP = 1 / p, inverseQ = 1 / q;
  const Hat<A> low = {t * expOf(-inverseP * lnOf(share)), inverseP, 1 - q, q < 1 ? lnOf(1 - t) : 0};
  const Hat<A> high = {(1 - t) * expOf(-inverseQ * lnOf(1 - share)), inverseQ, 1 - p, lnOf(t)};
  // With a tiny p beside a q next to 1.
  if (isInfinite(low.scale)) return betaPowerSum(stream, n, r, T(p), T(q));

  return drawAccepted<T, kBatch>(stream, n, r, [=](const T* u, std::int32_t pairs, T* r) {
    const auto either = [=](std::ptrdiff_t i, A ifLow, A ifHigh) {
      return choose(u[2 * i] <= share, ifLow, ifHigh);
    };
    A logs[2 * kBatch], *distance = logs, *chance = logs + pairs, rest[kBatch], lnRest[kBatch];
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      distance[i] = either(i, u[2 * i], 1 - u[2 * i]);
      chance[i] = u[2 * i + 1];
    }
    kernel(Real<A>::lnTable, Real<A>::kBulkSlot, 2 * pairs, logs, logs);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) distance[i] *= either(i, low.inverse, high.inverse);
    kernel(Real<A>::expTable, Real<A>::kBulkSlot, pairs, distance, distance);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      distance[i] *= either(i, low.scale, high.scale);
      rest[i] = 1 - distance[i];
    }
    kernel(Real<A>::lnTable, Real<A>::kBulkSlot, pairs, rest, lnRest);
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      const A lnBase = lnRest[i] - either(i, low.lnMost, high.lnMost);
      if (either(i, low.exponent, high.exponent) * lnBase + chance[i] <= 0) {
        r[accepted++] = static_cast<T>(either(i, distance[i], rest[i]));
      }
    }
    return accepted;
  });
}

// p < 1, q beyond kLarge<double>: x / (x + y) of two gamma variates, of which y has the shape q and
// hardly varies.
template <class T>
std::int32_t betaOfGamma(StreamState* stream, std::int32_t n, T* r, T p, T q) {
  const std::int32_t status = Real<T>::gamma(0, stream, n, r, p, T{0}, T{1});
  if (status < 0) return status;
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] /= r[i] + q;
  return status;
}

// Both shapes above 1, and beyond kLarge<double> the smaller one first.
template <class T, class A>
std::int32_t betaLargeShapes(StreamState* stream, std::int32_t n, T* r, A p, A q) {
  constexpr A kLn4 = A(2 * std::numbers::ln2);
  const A sum = p + q;
  const bool vast = sum >= kLarge<double>;
  const auto scaleOf = [](auto p, auto q) {
    return std::sqrt((p + q - 2) / ((p + p) * q - (p + q)));
  };
  // Both shapes may be next to 1, and their product beyond the range.
  const bool extreme = vast || sum - 2 < 0x1p13 * std::numeric_limits<A>::epsilon();
  const A scale = extreme ? static_cast<A>(scaleOf(static_cast<long double>(p), q)) : scaleOf(p, q);
  const A slope = p + 1 / scale, constant = vast ? -kLn4 : sum * lnOf(sum) - kLn4;
  return drawAccepted<T, kBatch>(stream, n, r, [=](const T* u, std::int32_t pairs, T* r) {
    A logs[3 * kBatch], *lnU = logs, *lnRest = lnU + pairs, *lnChance = lnRest + pairs;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      lnU[i] = u[2 * i];
      lnRest[i] = 1 - lnU[i];
      lnChance[i] = u[2 * i + 1];
    }
    kernel(Real<A>::lnTable, Real<A>::kBulkSlot, 3 * pairs, logs, logs);
    // The candidate is odds / (odds + q), odds = p e^v.
    A v[kBatch], odds[kBatch], lnSum[kBatch];
    for (std::ptrdiff_t i = 0; i < pairs; ++i) v[i] = scale * (lnU[i] - lnRest[i]);
    if (vast) {
      kernel(Real<A>::expm1Table, Real<A>::kBulkSlot, pairs, v, odds);
      for (std::ptrdiff_t i = 0; i < pairs; ++i) {
        lnSum[i] = p * odds[i] / sum;
        odds[i] = p * (odds[i] + 1);
      }
      kernel(Real<A>::log1pTable, Real<A>::kBulkSlot, pairs, lnSum, lnSum);
    } else {
      kernel(Real<A>::expTable, Real<A>::kBulkSlot, pairs, v, odds);
      for (std::ptrdiff_t i = 0; i < pairs; ++i) {
        odds[i] *= p;
        lnSum[i] = odds[i] + q;
      }
      kernel(Real<A>::lnTable, Real<A>::kBulkSlot, pairs, lnSum, lnSum);
    }
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      const A least = lnU[i] + lnU[i] + lnChance[i];
      if (slope * v[i] - sum * lnSum[i] - least + constant >= 0) {
        r[accepted++] = static_cast<T>(odds[i] / (odds[i] + q));
      }
    }
    return accepted;
  });
}

// u^(1 / p), or 1 - u^(1 / q).
template <class T>
std::int32_t betaInverse(StreamState* stream, std::int32_t n, T* r, T p, T q) {
  const std::int32_t status = Real<T>::uniform(0, stream, n, r, T{0}, T{1});
  if (status < 0) return status;
  const T inverse = 1 / (p == 1 ? q : p);
  kernel(Real<T>::lnTable, Real<T>::kBulkSlot, n, r, r);
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] *= inverse;
  if (p == 1 && q >= kLarge<T>) {
    kernel(Real<T>::expm1Table, Real<T>::kBulkSlot, n, r, r);
    for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = -r[i];
    return status;
  }
  kernel(Real<T>::expTable, Real<T>::kBulkSlot, n, r, r);
  if (p == 1) {
    for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = 1 - r[i];
  }
  return status;
}

template <class T>
std::int32_t standardBeta(StreamState* stream, std::int32_t n, T* r, T p, T q) {
  if (p == 1 || q == 1) return betaInverse(stream, n, r, p, q);
  if (p > 1 && q > 1) {
    return p + q < kLarge<T> ? betaLargeShapes<T, T>(stream, n, r, p, q)
                             : betaLargeShapes<T, double>(stream, n, r, p, q);
  }
  if (q < 1 && p * p * T(0.8522552176537243) + q + T(-0.9562409713408151) <= 0) {
    return betaPowerSum(stream, n, r, p, q);
  }
  if (q >= kLarge<double>) return betaOfGamma(stream, n, r, p, q);
  return q < kLarge<T> ? betaSwitching<T, T>(stream, n, r, p, q)
                       : betaSwitching<T, double>(stream, n, r, p, q);
}

template <class T>
std::int32_t beta(std::int32_t method, StreamState* stream, std::int32_t n, T* r, T p, T q, T a,
                  T beta) {
  const T end = a + beta;
  if (isNan(p) || isNan(q)) return Real<T>::uniform(method, stream, n, r, a, end);
  if (p <= 0 || q <= 0 || isInfinite(p) || isInfinite(q)) return RngStatusInvalidArgument;
  // The inverse of a shape stays within the range, and so does their sum.
  p = static_cast<T>(std::clamp<double>(p, std::numeric_limits<T>::min(), 1e300));
  q = static_cast<T>(std::clamp<double>(q, std::numeric_limits<T>::min(), 1e300));

  const ErrorFrame frame(Real<T>::logZeroCallback);
  const bool reflected = p > 1 && (q < 1 || (p > q && p + q >= kLarge<double>));
  if (reflected) std::swap(p, q);
  const std::int32_t status = standardBeta(stream, n, r, p, q);
  if (status < 0) return status;
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    const T x = reflected ? 1 - r[i] : r[i], placed = x * beta + a;
    const T above = placed < a ? a : placed;
    r[i] = end < above ? end : above;
  }
  return status;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t _nepdRngBeta(int32_t method, StreamState* stream, int32_t n, double* r, double p, double q,
                     double a, double scale) {
  return beta(method, stream, n, r, p, q, a, scale);
}
int32_t _nepsRngBeta(int32_t method, StreamState* stream, int32_t n, float* r, float p, float q,
                     float a, float scale) {
  return beta(method, stream, n, r, p, q, a, scale);
}
