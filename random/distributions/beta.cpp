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
#include "vecmath/real/bits.h"

namespace rud {
namespace {

constexpr std::int32_t kBatch = 512;

// Sums of the shapes from which on float is not enough, and from which on double needs formulas
// that keep small differences.
constexpr double kLarge = 0x1p13, kVast = 0x1p36;
// With shapes below this powers of uniform numbers underflow, but not their quotients.
constexpr double kTiny = 0x1p-4;

double lnOf(double x) { return valueOf(rud_qor_kernel_dLn_ttab, x); }
double expOf(double x) { return valueOf(rud_qor_kernel_dExp_ttab, x); }

// A hat over one end of [0, 1]: the density without the factor that belongs to the other end.
template <class A>
struct Hat {
  A width;     // of its part of [0, 1]
  A lnShare;   // ln of the probability of that part
  A inverse;   // 1 / the shape that rules here
  A exponent;  // of the factor that was left out, and ln of its largest base
  A lnMost;

  template <class B>
  explicit operator Hat<B>() const {
    return {B(width), B(lnShare), B(inverse), B(exponent), B(lnMost)};
  }
};

template <class T, class A>
std::int32_t betaSwitching(StreamState* stream, std::int32_t n, T* r, T share, Hat<A> low,
                           Hat<A> high) {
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
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      distance[i] = (distance[i] - either(i, low.lnShare, high.lnShare)) *
                    either(i, low.inverse, high.inverse);
    }
    kernel(Real<A>::expTable, Real<A>::kBulkSlot, pairs, distance, distance);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      distance[i] *= either(i, low.width, high.width);
      rest[i] = 1 - distance[i];
    }
    kernel(Real<A>::lnTable, Real<A>::kBulkSlot, pairs, rest, lnRest);
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      const A most =
          either(i, low.exponent, high.exponent) * (lnRest[i] - either(i, low.lnMost, high.lnMost));
      if (chance[i] <= most) r[accepted++] = static_cast<T>(either(i, distance[i], rest[i]));
    }
    return accepted;
  });
}

// p < 1
template <class T>
std::int32_t betaSmallShape(StreamState* stream, std::int32_t n, T* r, double p, double q) {
  if (q >= kVast) {
    // x / (x + y) of two gamma variates: y has the shape q and hardly varies.
    const std::int32_t status = Real<T>::gamma(0, stream, n, r, static_cast<T>(p), T{0}, T{1});
    if (status < 0) return status;
    for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = static_cast<T>(r[i] / (r[i] + q));
    return status;
  }
  // Where the hats meet, and the weight of the upper one.
  double t, upper;
  if (q < 1) {
    const double low = std::sqrt(p * (1 - p)), high = std::sqrt(q * (1 - q));
    t = low / (low + high);
    upper = p * (1 - t);
  } else {
    t = (1 - p) / (q + 1 - p);
    upper = p * expOf(q * lnOf(1 - t));
  }
  const T share = static_cast<T>(q * t / (q * t + upper));
  const Hat<double> lowHat = {t, lnOf(share), 1 / p, q - 1, q < 1 ? lnOf(1 - t) : 0};
  const Hat<double> highHat = {1 - t, lnOf(1 - share), 1 / q, p - 1, lnOf(t)};
  return q < kLarge ? betaSwitching(stream, n, r, share, Hat<T>(lowHat), Hat<T>(highHat))
                    : betaSwitching(stream, n, r, share, lowHat, highHat);
}

// Both shapes above 1, and from kVast on the smaller one first.
template <class T, class A>
std::int32_t betaLargeShapes(StreamState* stream, std::int32_t n, T* r, double first,
                             double second) {
  constexpr double kLn4 = 2 * std::numbers::ln2;
  const double total = first + second;
  const bool vast = total >= kVast;
  // Written so that both shapes may be next to 1, and their product beyond the range.
  const double above = (first - 1) + (second - 1);
  const double steepness =
      std::sqrt(first * ((second - 1) / above) + second * ((first - 1) / above));
  const A p = A(first), q = A(second), sum = A(total);
  const A scale = A(1 / steepness), slope = A(first + steepness);
  const A constant = A(vast ? -kLn4 : total * lnOf(total) - kLn4);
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

template <class T>
std::int32_t betaPowerSum(StreamState* stream, std::int32_t n, T* r, T p, T q) {
  const T inverseP = 1 / p, inverseQ = 1 / q;
  const bool tiny = std::max(p, q) < kTiny;
  return drawAccepted<T, kBatch>(stream, n, r, [=](T* u, std::int32_t pairs, T* r) {
    T powers[2 * kBatch], quotient[kBatch];
    kernel(Real<T>::lnTable, Real<T>::kBulkSlot, 2 * pairs, u, u);
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      u[2 * i] *= inverseP;
      u[2 * i + 1] *= inverseQ;
    }
    kernel(Real<T>::expTable, Real<T>::kBulkSlot, 2 * pairs, u, powers);
    if (tiny) {
      for (std::ptrdiff_t i = 0; i < pairs; ++i) quotient[i] = u[2 * i + 1] - u[2 * i];
      kernel(Real<T>::expTable, Real<T>::kBulkSlot, pairs, quotient, quotient);
    }
    std::int32_t accepted = 0;
    for (std::ptrdiff_t i = 0; i < pairs; ++i) {
      const T sum = powers[2 * i] + powers[2 * i + 1];
      if (sum > 1) continue;
      if (tiny) {
        // NaN when even the logarithms left the range.
        if (quotient[i] >= 0) r[accepted++] = 1 / (1 + quotient[i]);
      } else if (sum > 0) {
        r[accepted++] = powers[2 * i] / sum;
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
  if (p == 1) {
    kernel(Real<T>::expm1Table, Real<T>::kBulkSlot, n, r, r);
    for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = -r[i];
  } else {
    kernel(Real<T>::expTable, Real<T>::kBulkSlot, n, r, r);
  }
  return status;
}

template <class T>
std::int32_t standardBeta(StreamState* stream, std::int32_t n, T* r, T p, T q) {
  if (p == 1 || q == 1) return betaInverse(stream, n, r, p, q);
  if (p > 1 && q > 1) {
    return p + q < kLarge ? betaLargeShapes<T, T>(stream, n, r, p, q)
                          : betaLargeShapes<T, double>(stream, n, r, p, q);
  }
  if (q < 1 && p * p * T(0.8522552176537243) + q + T(-0.9562409713408151) <= 0) {
    return betaPowerSum(stream, n, r, p, q);
  }
  return betaSmallShape(stream, n, r, p, q);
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
  const bool reflected = p > 1 && (q < 1 || (p > q && p + q >= kVast));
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
