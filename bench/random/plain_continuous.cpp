/*
 * Fills arrays with continuous variates from standard distributions: each law becomes a pair of
 * functions in namespace plain, for double and float, drawing from one generator that runs on
 * across calls.
 */
#include <cstdint>
#include <random>

namespace {

std::mt19937 generator(1);

// The distribution comes by value, so what it may keep between draws, such as a spare normal, ends
// with the call.
template <class Distribution, class T>
void fill(Distribution distribution, std::int32_t n, T* r) {
  for (std::int32_t i = 0; i < n; ++i) r[i] = distribution(generator);
}

// The standard library has no beta distribution.
template <class T>
struct beta_distribution {
  std::gamma_distribution<T> first, second;
  beta_distribution(T p, T q) : first(p), second(q) {}
  T operator()(std::mt19937& generator) {
    // One gamma variate over the sum of two of equal scale is beta: draws of 2 and 6 give 0.25.
    const T x = first(generator);
    return x / (x + second(generator));
  }
};

}  // namespace

#define PLAIN_LAW(name, distribution, ...)                                                \
  namespace plain {                                                                       \
  void name(std::int32_t n, double* r) { fill(distribution<double>(__VA_ARGS__), n, r); } \
  void name(std::int32_t n, float* r) { fill(distribution<float>(__VA_ARGS__), n, r); }   \
  }

PLAIN_LAW(gaussian, std::normal_distribution, 1, 2)
PLAIN_LAW(lognormal, std::lognormal_distribution, 1, 2)
PLAIN_LAW(exponential, std::exponential_distribution, 2)
PLAIN_LAW(weibull, std::weibull_distribution, 1.7, 2)
PLAIN_LAW(cauchy, std::cauchy_distribution, 1, 2)
PLAIN_LAW(gammaSmall, std::gamma_distribution, 0.3, 2)
PLAIN_LAW(gammaMid, std::gamma_distribution, 0.8, 2)
PLAIN_LAW(gammaLarge, std::gamma_distribution, 2.5, 2)
PLAIN_LAW(betaSmall, beta_distribution, 0.5, 3)
PLAIN_LAW(betaLarge, beta_distribution, 2, 5)
