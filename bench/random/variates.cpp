// Variates, beside the standard library's. Both draw from a Mersenne twister.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "bench/each.h"
#include "include/rud/random.h"

namespace {

constexpr int kNumbers = 4096;

// Returns true so that registrations can be chained with && in the initialiser of a flag.
template <class T, class Draw>
bool add(const std::string& name, Draw draw) {
  benchmark::RegisterBenchmark(("variates/" + name).c_str(), [=](benchmark::State& state) {
    std::vector<T> r(kNumbers);
    StreamState* stream;
    const std::uint32_t seed = 1;
    // One seeded stream serves the whole run: rounds continue its sequence, and its making is not
    // timed.
    __nepNewStreamEx(&stream, RngIdMt19937, 1, &seed);
    for (auto _ : state) {
      draw(stream, r.data());
      benchmark::ClobberMemory();
    }
    __nepDeleteStream(&stream);
    bench::showEach(state, kNumbers);
  });
  return true;
}

}  // namespace

// T gives the element type and part of the benchmark's name, and t is pasted into the entry's
// name: with d, Gaussian becomes _nepdRngGaussian. The variadic arguments are the law's
// parameters, passed after the array. The peer ignores the stream and draws from the generator of
// its own file. The two names differ only in /ours and /plain, by which the table pairs them.
#define COMPARE_ONE(T, t, name, Entry, method, ...)                       \
  add<T>(#name "/" #T "/ours",                                            \
         [](StreamState* stream, T* r) {                                  \
           _nep##t##Rng##Entry(method, stream, kNumbers, r, __VA_ARGS__); \
         }) &&                                                            \
      add<T>(#name "/" #T "/plain", [](StreamState*, T* r) { plain::name(kNumbers, r); })
// Against the function of that name in plain_variates.cpp.
#define COMPARE_LAW(name, Entry, method, ...)                     \
  namespace plain {                                               \
  void name(std::int32_t n, double* r);                           \
  void name(std::int32_t n, float* r);                            \
  }                                                               \
  static const bool Entry##method##name##Added =                  \
      COMPARE_ONE(double, d, name, Entry, method, __VA_ARGS__) && \
      COMPARE_ONE(float, s, name, Entry, method, __VA_ARGS__)

// The parameters must state the same law here and in plain_variates.cpp, or the times compare
// different work.
COMPARE_LAW(gaussian, Gaussian, 1, 1, 2);
COMPARE_LAW(lognormal, Lognormal, 0, 1, 2, 0, 1);
// The standard library takes a rate, 2 in plain_variates.cpp, whose inverse is the 0.5 given here.
COMPARE_LAW(exponential, Exponential, 0, 0, 0.5);
COMPARE_LAW(weibull, Weibull, 0, 1.7, 0, 2);
COMPARE_LAW(cauchy, Cauchy, 0, 1, 2);
COMPARE_LAW(gammaSmall, Gamma, 0, 0.3, 0, 2);
COMPARE_LAW(gammaMid, Gamma, 0, 0.8, 0, 2);
COMPARE_LAW(gammaLarge, Gamma, 0, 2.5, 0, 2);
COMPARE_LAW(betaSmall, Beta, 0, 0.5, 3, 0, 1);
COMPARE_LAW(betaLarge, Beta, 0, 2, 5, 0, 1);

// Counts come in one type, so a single pair is registered for each law.
#define COMPARE_COUNTS(name, Entry, method, ...) \
  namespace plain {                              \
  void name(std::int32_t n, std::int32_t* r);    \
  }                                              \
  static const bool Entry##method##name##Added = \
      COMPARE_ONE(int32_t, i, name, Entry, method, __VA_ARGS__)

COMPARE_COUNTS(bernoulli, Bernoulli, 0, 0.3);
COMPARE_COUNTS(geometric, Geometric, 0, 0.2);
COMPARE_COUNTS(poissonSmall, Poisson, 0, 6);
COMPARE_COUNTS(poissonMid, Poisson, 0, 70);
COMPARE_COUNTS(poissonLarge, Poisson, 0, 10000);
// The same law as poissonLarge, by method 1 instead of 0; the name of its own needs a plain
// function of its own.
COMPARE_COUNTS(poissonFast, Poisson, 1, 10000);
COMPARE_COUNTS(binomialSmall, Binomial, 0, 40, 0.3);
COMPARE_COUNTS(binomialMid, Binomial, 0, 200, 0.3);
COMPARE_COUNTS(binomialLarge, Binomial, 0, 100000, 0.3);
// The peer takes these three numbers in the same order.
COMPARE_COUNTS(hypergeometricSmall, Hypergeometric, 0, 100, 30, 40);
COMPARE_COUNTS(hypergeometricMid, Hypergeometric, 0, 1000, 300, 400);
COMPARE_COUNTS(negbinomialSmall, Negbinomial, 0, 5, 0.3);
COMPARE_COUNTS(negbinomialMid, Negbinomial, 0, 500, 0.3);
