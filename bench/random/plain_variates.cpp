/*
 * Holds the standard library's side of a comparison: functions in namespace plain that fill an
 * array with n variates, real laws for double and float, counting laws for std::int32_t. Each call
 * makes its distribution anew and hands it to a shared fill, while the generator lives on, so
 * successive calls continue one sequence.
 */
#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

namespace {

std::mt19937 generator(1);

template <class Distribution, class T>
void fill(Distribution distribution, std::int32_t n, T* r) {
  for (std::int32_t i = 0; i < n; ++i) r[i] = distribution(generator);
}

// The standard library has no beta distribution.
template <class T>
struct beta_distribution {
  // Both scales are left at 1; the ratio is beta only if they are equal.
  std::gamma_distribution<T> first, second;
  beta_distribution(T p, T q) : first(p), second(q) {}
  T operator()(std::mt19937& generator) {
    const T x = first(generator);
    return x / (x + second(generator));
  }
};

// Nor a hypergeometric one.
std::discrete_distribution<int> hypergeometric(double l, double s, double m) {
  // Gives k = 0 a tiny weight and derives every other from the one before. Only proportions
  // matter, as discrete_distribution divides by the sum.
  std::vector<double> f = {1e-200};
  for (double k = 0; k < std::min(s, m); ++k) {
    // For (100, 30, 40) the first factor is 40 * 30 / (1 * 31), about 38.7, and the table ends
    // with k = 30. l must be at least m + s, or a divisor becomes zero or negative.
    f.push_back(f.back() * ((m - k) * (s - k) / ((k + 1) * (l - m - s + k + 1))));
  }
  // The iterators select the range constructor. The table is rebuilt in each call of a law, so its
  // cost is in the time.
  return {f.begin(), f.end()};
}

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

#define PLAIN_COUNTS(name, ...)                                           \
  namespace plain {                                                       \
  void name(std::int32_t n, std::int32_t* r) { fill(__VA_ARGS__, n, r); } \
  }

PLAIN_COUNTS(bernoulli, std::bernoulli_distribution(0.3))
PLAIN_COUNTS(geometric, std::geometric_distribution(0.2))
PLAIN_COUNTS(poissonSmall, std::poisson_distribution(6))
PLAIN_COUNTS(poissonMid, std::poisson_distribution(70))
PLAIN_COUNTS(poissonLarge, std::poisson_distribution(10000))
PLAIN_COUNTS(poissonFast, std::poisson_distribution(10000))
PLAIN_COUNTS(binomialSmall, std::binomial_distribution(40, 0.3))
PLAIN_COUNTS(binomialMid, std::binomial_distribution(200, 0.3))
PLAIN_COUNTS(binomialLarge, std::binomial_distribution(100000, 0.3))
PLAIN_COUNTS(hypergeometricSmall, hypergeometric(100, 30, 40))
PLAIN_COUNTS(hypergeometricMid, hypergeometric(1000, 300, 400))
PLAIN_COUNTS(negbinomialSmall, std::negative_binomial_distribution(5, 0.3))
PLAIN_COUNTS(negbinomialMid, std::negative_binomial_distribution(500, 0.3))
