// What holds for every discrete law, and the limits of their parameters.
#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "core/memory.h"
#include "include/rud/vecmath.h"
#include "random/streams/stream.h"
#include "tests/support/allocation.h"
#include "tests/support/script.h"
#include "tests/support/streams.h"

namespace rud {
namespace {

// The upper end of the laws without a bound of their own, since results are 32-bit integers. It is
// also the result expected where a law runs past that range.
constexpr double kMost = INT32_MAX;

// ---- The laws, each method with parameters on both sides of its joints ----

using Draw = std::function<std::int32_t(StreamState*, std::int32_t, std::int32_t*)>;

// Describes a law well enough to test it: how to draw from it, where its values may lie, and how
// neighbouring probabilities relate. deviation() rebuilds the whole distribution from mode and
// ratio, so no formula for a normalising constant is needed.
struct Law {
  std::string name;
  Draw draw;
  double low, high;                     // the support
  // It need not be exact, since weights are worked out from here in both directions and then
  // divided by their sum.
  double mode;                          // about
  // deviation() calls this for k above low and up to high.
  std::function<double(double)> ratio;  // P(k) / P(k - 1)
};

// Appends the parameters in order, so binomial(5, 0.5) becomes "binomial 5 0.500000".
// std::to_string has six decimals: 1e-9 and 1e-300 look the same in a message.
template <class... Parameters>
std::string named(const char* name, Parameters... parameters) {
  std::string text = name;
  ((text += ' ' + std::to_string(parameters)), ...);
  return text;
}

Law poisson(double mean, std::int32_t method = RngPoissonRejection) {
  return {named("Poisson", mean, method),
          [=](auto stream, auto n, auto r) { return _nepiRngPoisson(method, stream, n, r, mean); },
          0,
          kMost,
          std::floor(mean),
          [=](double k) { return mean / k; }};
}
// The same law as poisson(), drawn by the call that takes a mean for each variate, so everything
// but name and draw is reused.
Law poissonV(double mean) {
  Law law = poisson(mean);
  law.name = named("PoissonV", mean);
  law.draw = [=](auto stream, auto n, auto r) {
    // A negative count reaches this from NoParameterIsEndless. Without the max it would turn into
    // an enormous vector size before the call could be tested.
    return _nepiRngPoissonV(0, stream, n, r, std::vector<double>(std::max(n, 0), mean).data());
  };
  return law;
}
// ntrial + 1.0 is taken in double, because ntrial may be INT32_MAX and would overflow as an
// integer.
Law binomial(std::int32_t ntrial, double p) {
  return {named("binomial", ntrial, p),
          [=](auto stream, auto n, auto r) { return _nepiRngBinomial(0, stream, n, r, ntrial, p); },
          0,
          double(ntrial),
          std::floor(ntrial * p),
          [=](double k) { return (ntrial + 1.0 - k) / k * (p / (1 - p)); }};
}
// For l = 10, s = 6, m = 7 the support is 3 to 6, since at most 3 of the 6 can be unmarked, and
// the mode is floor(7 * 8 / 12) = 4. The ratio there is 4 * 3 / (4 * 1) = 3, as 105 to 35.
Law hypergeometric(std::int32_t l, std::int32_t s, std::int32_t m) {
  // Doubles, since sums such as 1500000000 + 1000000000 do not fit in 32 bits.
  const double all = l, sample = s, marked = m;
  return {
      named("hypergeometric", l, s, m),
      [=](auto stream, auto n, auto r) { return _nepiRngHypergeometric(0, stream, n, r, l, s, m); },
      std::max(0.0, sample + marked - all),
      std::min(sample, marked),
      std::floor((sample + 1) * (marked + 1) / (all + 2)),
      [=](double k) {
        return (marked - k + 1) * (sample - k + 1) / (k * (all - marked - sample + k));
      }};
}
// Counts failures before success number a. For a = 5 and p = 0.3 the mode is floor(4 * 0.7 / 0.3)
// = 9; for a below 1 the formula turns negative and 0 takes its place.
Law negbinomial(double a, double p) {
  return {named("negative binomial", a, p),
          [=](auto stream, auto n, auto r) { return _nepiRngNegbinomial(0, stream, n, r, a, p); },
          0,
          kMost,
          std::floor(std::max(0.0, (a - 1) * (1 - p) / p)),
          [=](double k) { return (a + k - 1) * (1 - p) / k; }};
}
Law geometric(double p) {
  return {named("geometric", p),
          [=](auto stream, auto n, auto r) { return _nepiRngGeometric(0, stream, n, r, p); },
          0,
          kMost,
          0,
          [=](double) { return 1 - p; }};
}
// Starting from 0 is enough even where 1 is likelier, since the ratio leads to the other value.
Law bernoulli(double p) {
  return {named("Bernoulli", p),
          [=](auto stream, auto n, auto r) { return _nepiRngBernoulli(0, stream, n, r, p); },
          0,
          1,
          0,
          [=](double) { return p / (1 - p); }};
}

// Built at the first call and shared by the tests that go through the whole list.
const std::vector<Law>& laws() {
  static const std::vector<Law> all = [] {
    std::vector<Law> all = {bernoulli(0.3), geometric(0.2), geometric(0.001)};
    for (const double mean : {0.5, 26.9, 27.0, 30.1, 99.0, 101.0, 1e4, 131071.0, 131073.0, 1e7}) {
      all.push_back(poisson(mean));
    }
    for (const double mean : {0.5, 1.0, 15.9, 99.9, 100.0, 2000.0}) {
      all.push_back(poisson(mean, RngPoissonGaussianTransform));
    }
    for (const double mean : {0.06, 0.0625, 0.3, 1.7, 6.0, 11.0, 28.0, 100.0, 3000.0, 1e5}) {
      all.push_back(poissonV(mean));
    }
    all.insert(all.end(), {binomial(5, 0.5), binomial(59, 0.5), binomial(60, 0.5),
                           binomial(1000, 0.97), binomial(1000, 0.4), binomial(1000000, 0.3),
                           binomial(2147483647, 1e-5), binomial(2147483647, 1e-7)});
    all.insert(
        all.end(),
        {hypergeometric(10, 4, 3), hypergeometric(10, 6, 3), hypergeometric(10, 4, 7),
         hypergeometric(10, 6, 7), hypergeometric(10, 5, 5), hypergeometric(160, 78, 80),
         hypergeometric(160, 80, 80), hypergeometric(100000, 16000, 16000),
         hypergeometric(100000, 84000, 16001), hypergeometric(2147483647, 1500000000, 200000),
         hypergeometric(2147483647, 1500000000, 60)});
    all.insert(all.end(), {negbinomial(5, 0.3), negbinomial(0.5, 0.01), negbinomial(100.9, 0.5),
                           negbinomial(101.1, 0.5), negbinomial(3, 0.01), negbinomial(2.1, 0.01),
                           negbinomial(0.7, 1e-4), negbinomial(60000, 0.5), negbinomial(1e6, 0.5)});
    return all;
  }();
  return all;
}

// Deviations from the law as the square root of twice chi-square: about normal with deviation 1.
// Bins take half a percent of all numbers in the middle, fewer towards the ends.
double deviation(const Law& law, std::int32_t n) {
  // Weights relative to the one at the mode: down holds those below it, nearest first, and p
  // starts with the mode itself.
  std::vector<double> down, p = {1};
  // Dividing by the ratio steps down from P(k) to P(k - 1). For binomial(5, 0.5) the mode is 2,
  // and the ratios 2 and 5 give weights 0.5 and 0.1. The upward loop adds 1, 0.5 and 0.1, and 1 /
  // 3.2 = 0.3125 is indeed P(2).
  for (double k = law.mode, f = 1; k > law.low && f > 1e-18; --k) {
    down.push_back(f /= law.ratio(k));
  }
  for (double k = law.mode, f = 1; k < law.high && f > 1e-18;) p.push_back(f *= law.ratio(++k));
  // Turned round and put in front, so p[i] belongs to the value mode - down.size() + i.
  p.insert(p.begin(), down.rbegin(), down.rend());
  double sum = 0;
  for (const double f : p) sum += f;

  std::vector<std::int32_t> r(n);
  const Stream stream(RngIdPhilox4x32x10);
  EXPECT_EQ(law.draw(stream, n, r.data()), RngStatusOk) << law.name;
  // In sorted order each bin is a range between two iterators, so counting is a subtraction.
  std::sort(r.begin(), r.end());

  // below is the probability up to the current value, inBin the weight gathered since the last bin
  // was closed.
  double below = 0, inBin = 0, chiSquare = 0;
  int bins = 0;
  auto first = r.begin();
  // Compares the numbers from first up to last with the weight gathered, then opens the next bin
  // at last.
  const auto closeBin = [&](auto last) {
    const double expected = inBin / sum * n, error = (last - first) - expected;
    chiSquare += error * error / expected;
    ++bins;
    inBin = 0;
    first = last;
  };
  for (std::size_t i = 0; i < p.size(); ++i) {
    below += p[i] / sum;
    inBin += p[i];
    const double smallest = 40.0 / n;
    // With n = 200000 a bin expects between 40 and 1000 numbers. At below = 0.01 it closes at 0.2
    // * 0.01 = 0.002, or 400 numbers. std::clamp needs its bounds in order, so n must be at least
    // 8000. The second condition leaves at least 40 expected numbers for the last bin.
    if (inBin / sum >= std::clamp(0.2 * std::min(below, 1 - below), smallest, 0.005) &&
        1 - below > smallest) {
      // mode is a double, so the difference is not unsigned and cannot wrap.
      closeBin(std::upper_bound(first, r.end(), law.mode - down.size() + i));
    }
  }
  // The last bin takes what is left, including results above the values that were given a weight.
  closeBin(r.end());
  // The weights were scaled to n, which leaves bins - 1 degrees of freedom and 2 * (bins - 1) - 1
  // under the root. With a single bin the root is NaN and the caller's EXPECT_LT fails.
  return std::sqrt(2 * chiSquare) - std::sqrt(2.0 * bins - 3);
}

TEST(Discrete, VariatesFollowTheirLaw) {
  for (const Law& law : laws()) EXPECT_LT(deviation(law, 200000), 4.5) << law.name;
}

// Where single precision leaves gaps between the variates.
TEST(Discrete, MeanAndVarianceOfWideLaws) {
  // These supports are too wide to list value by value as deviation() does, so mean and variance
  // stand in for the bins.
  const struct {
    Law law;
    double mean, variance;
  } cases[] = {
      {poisson(1e9), 1e9, 1e9},
      {binomial(2147483647, 0.3), 2147483647 * 0.3, 2147483647 * 0.21},
      {hypergeometric(2147483647, 1500000000, 1000000000), 698491931.3, 112580440.2},
      {negbinomial(10, 1e-6), 1e7 - 10, 1e13},
      {negbinomial(2, 1e-7), 2e7 - 2, 2e14},
      {negbinomial(1e9, 0.5), 1e9, 2e9},
  };
  constexpr int kCount = 100000;
  std::vector<std::int32_t> r(kCount);
  for (const auto& c : cases) {
    const Stream stream(RngIdPhilox4x32x10);
    ASSERT_EQ(c.law.draw(stream, kCount, r.data()), RngStatusOk);
    double total = 0, squares = 0;
    for (const double k : r) {
      // Distances from the mean stay small, so their squares keep more digits than squares of
      // values near 1e9 would.
      total += k - c.mean;
      squares += (k - c.mean) * (k - c.mean);
    }
    // The mean of kCount numbers has a deviation of sqrt(variance / kCount), and 4.5 of these are
    // allowed.
    EXPECT_NEAR(total / kCount / std::sqrt(c.variance), 0, 4.5 / std::sqrt(kCount)) << c.law.name;
    // For a nearly normal law the relative error of the variance is about sqrt(2 / 100000) =
    // 0.0045; the laws with long tails need the wider margin.
    EXPECT_NEAR(squares / kCount / c.variance, 1, 0.03) << c.law.name;
  }
}

// Callers repeat their runs. The sums are those of a plain program that makes one attempt after the
// other.
TEST(Discrete, SequencesStayTheSame) {
  const struct {
    Law law;
    std::uint32_t sum;
  } cases[] = {
      {bernoulli(0.3), 0x29fbdbec},
      {geometric(0.001), 0xac0dd818},
      {poisson(5), 0x5bde2639},
      {poisson(30.1), 0xa1f8b852},
      {poisson(107000), 0x3720be0d},
      {poisson(0.5, RngPoissonGaussianTransform), 0x4b7425dc},
      {poisson(70, RngPoissonGaussianTransform), 0xdce10951},
      {poisson(2000, RngPoissonGaussianTransform), 0x4e7c4610},
      {poissonV(0.05), 0x12aabf40},
      {poissonV(3000), 0x1c76a39c},
      {binomial(59, 0.5), 0xce47b544},
      {binomial(1000, 0.97), 0xacd2a2d6},
      {binomial(100000, 0.3), 0x48493d22},
      {binomial(1000000, 0.3), 0x30200ff2},
      {hypergeometric(100, 30, 70), 0x5ace50b6},
      {hypergeometric(1000, 700, 300), 0xa645afcd},
      {hypergeometric(14000000, 8000000, 3500000), 0x14e14192},
      {negbinomial(5, 0.3), 0xe3011a66},
      {negbinomial(1, 1e-4), 0x5750a36e},
      {negbinomial(500, 0.01), 0x96aaecce},
      {negbinomial(1e7, 0.4), 0xc414345f},
  };
  for (const auto& c : cases) {
    std::vector<std::int32_t> r(100000);
    ASSERT_EQ(c.law.draw(Stream(), 100000, r.data()), RngStatusOk);
    std::uint32_t sum = 0;
    // A polynomial in 31 that depends on order: 1, 2 gives 33 and 2, 1 gives 63. Unsigned
    // arithmetic wraps without harm, and since the results are integers the comparison is exact.
    for (const std::int32_t k : r) sum = sum * 31 + k;
    EXPECT_EQ(sum, c.sum) << c.law.name;
  }
}

TEST(Discrete, AnySplitIntoCallsGivesTheSameValues) {
  for (const Law& law : laws()) expectAnySplitGivesTheSame<std::int32_t>(law);
}

TEST(Discrete, ExactZerosAndOnesStayInTheSupport) {
  const double ordinary[] = {0.3, 0.61, 0.84, 0.17, 0.45, 0.02, 0.93, 0.7};
  for (const Law& law : laws()) {
    for (int special = 0; special < 8; ++special) {
      for (const double u : {0.0, 1.0}) {
        Script script({ordinary, ordinary + 8});
        // Each of the eight places is set to 0 and to 1 in turn, so both ends of the range reach
        // each step of an attempt.
        script.u[special] = u;
        std::int32_t r[8];
        ASSERT_EQ(law.draw(script, 8, r), RngStatusOk) << law.name;
        for (const std::int32_t k : r) {
          EXPECT_TRUE(k >= law.low && k <= law.high)
              << law.name << ": " << k << " from " << u << " at " << special;
        }
      }
    }
  }
}

TEST(Discrete, FailuresComeBackAndLeaveErrorHandlingAlone) {
  const VecErrorCallback own = [](ErrorContext*) { return 0; };
  rud_qor_kernel_SetErrorCallBack(own);
  rud_qor_kernel_SetMode(ERRMODE_ERRNO);
  for (const Law& law : laws()) {
    for (const int request : {0, 1}) {
      Script script({0.3, 0.2, 0.4, 0.7, 0.9, 0.5, 0.1, 0.3});
      script.failingRequest = request;
      // The marker -7 lies outside the support of each law.
      std::vector<std::int32_t> r(5000, -7);
      const std::int32_t status = law.draw(script, 5000, r.data());
      // Laws that need a single batch do not come to request 1, so there is no failure to see.
      if (script.requests.size() > static_cast<std::size_t>(request)) {
        EXPECT_EQ(status, Script::kFailure) << law.name;
        EXPECT_EQ(script.requests.size(), request + 1u) << law.name;
        // The last variate comes after the failing batch, so it must still hold the marker.
        EXPECT_EQ(r.back(), -7) << law.name;
      }
      EXPECT_EQ(rud_qor_kernel_GetErrorCallBack(), own) << law.name;
      EXPECT_EQ(rud_qor_kernel_GetMode() & VecModeErrorMask, ERRMODE_ERRNO) << law.name;
    }
  }
  rud_qor_kernel_ClearErrorCallBack();
  rud_qor_kernel_SetMode(ERRMODE_DEFAULT);
}

// ---- Parameters ----

TEST(Discrete, ParametersAtTheirLimits) {
  const struct {
    Law law;
    // The parameters leave one possible result, or push the variates beyond the integer range,
    // where kMost is expected.
    double result;
  } cases[] = {
      {bernoulli(0), 0},
      {bernoulli(1), 1},
      {geometric(1), 0},
      {geometric(1e-300), kMost},
      {poisson(0), 0},
      {poisson(5e9), kMost},
      {binomial(0, 0.5), 0},
      {binomial(70, 0), 0},
      {binomial(70, 1), 70},
      {hypergeometric(0, 0, 0), 0},
      {hypergeometric(9, 4, 0), 0},
      {hypergeometric(9, 4, 9), 4},
      {hypergeometric(9, 0, 4), 0},
      {hypergeometric(9, 9, 4), 4},
      {hypergeometric(2147483647, 2147483647, 5), 5},
      {negbinomial(3, 1), 0},
      {negbinomial(1e300, 1e-300), kMost},
      {negbinomial(1e-300, 1e-300), 0},
  };
  for (const auto& c : cases) {
    const Stream stream;
    std::vector<std::int32_t> r(300);
    EXPECT_EQ(c.law.draw(stream, 300, r.data()), RngStatusOk) << c.law.name;
    EXPECT_EQ(r, std::vector<std::int32_t>(300, std::int32_t(c.result))) << c.law.name;
  }
  // For p = 1 even a number of exactly 1 must count as a success; a plain test for u < p would
  // turn it down.
  Script ones({1.0});
  std::int32_t r = 0;
  EXPECT_EQ(_nepiRngBernoulli(0, ones, 1, &r, 1), RngStatusOk);
  EXPECT_EQ(r, 1);
}

TEST(Discrete, InvalidParametersDrawNothing) {
  const double nan = std::nan(""), inf = HUGE_VAL;
  std::vector<Law> invalid = {
      binomial(-1, 0.5),       hypergeometric(-1, 0, 0), hypergeometric(5, 6, 1),
      hypergeometric(5, 1, 6), hypergeometric(5, -1, 1), hypergeometric(5, 1, -1),
  };
  // These values are refused by each of the laws below, whether they stand for a probability, a
  // mean or a shape.
  for (const double x : {nan, -0.1, inf, -inf}) {
    for (const Law& law : {bernoulli(x), geometric(x), poisson(x), binomial(100, x),
                           negbinomial(x, 0.5), negbinomial(3, x)}) {
      invalid.push_back(law);
    }
  }
  // Zero is refused where it would mean waiting forever for a success. bernoulli(0) and
  // binomial(70, 0) are valid and are tested above.
  for (const Law& law : {geometric(0), bernoulli(1.1), geometric(1.1), binomial(100, 1.1),
                         negbinomial(0, 0.5), negbinomial(3, 0), negbinomial(3, 1.1)}) {
    invalid.push_back(law);
  }
  for (const Law& law : invalid) {
    Script script({0.5});
    std::int32_t r = -7;
    EXPECT_EQ(law.draw(script, 1, &r), RngStatusInvalidArgument) << law.name;
    EXPECT_EQ(r, -7) << law.name;
    // The stream has not moved, so a refused call does not shift the numbers of later ones.
    EXPECT_TRUE(script.requests.empty()) << law.name;
  }
}

// Whatever the parameters are, a call ends within the support.
TEST(Discrete, NoParameterIsEndless) {
  std::vector<Law> extremes;
  // Runs from the smallest positive double up to 1e300, with the direct neighbours of 1 on both
  // sides.
  const double sizes[] = {5e-324, 1e-300, 1e-20, 1e-9, 1e-3, 0.3,  1 - 0x1p-53, 1,     1 + 0x1p-52,
                          1.5,    2.2,    7,     1e5,  1e9,  1e15, 1e20,        1e100, 1e300};
  // One number plays several parts: up to 1 it is a probability, and throughout it is a mean or a
  // shape.
  for (const double a : sizes) {
    if (a <= 1) {
      for (const std::int32_t ntrial : {1, 40, 100000, 2147483647}) {
        extremes.push_back(binomial(ntrial, a));
        // For tiny a this is exactly 1, and for a = 1 it is 0; binomial accepts both.
        extremes.push_back(binomial(ntrial, 1 - a));
      }
      for (const double shape : sizes) extremes.push_back(negbinomial(shape, a));
      extremes.push_back(geometric(a));
    }
    extremes.push_back(poisson(a));
    extremes.push_back(poisson(a, RngPoissonGaussianTransform));
    extremes.push_back(poissonV(a));
  }
  // Each s and m stays between 0 and l. For small l the divisions give 0, so empty samples and
  // populations without marked members are covered too.
  for (const std::int32_t l : {1, 2, 3, 2147483646, 2147483647}) {
    for (const std::int32_t s : {1, l / 3, l / 2, l / 2 + 1, l}) {
      for (const std::int32_t m : {1, l / 40000, l / 2, l / 2 + 1, l - 1}) {
        extremes.push_back(hypergeometric(l, s, m));
      }
    }
  }
  // One stream goes through all the laws, so each also has to cope with whatever the laws before
  // it left there.
  const Stream stream;
  for (const Law& law : extremes) {
    std::int32_t r[60];
    EXPECT_EQ(law.draw(stream, 60, r), RngStatusOk) << law.name;
    for (const std::int32_t k : r) ASSERT_TRUE(k >= law.low && k <= law.high) << law.name << k;
    r[0] = -7;
    // A negative count must leave the results alone.
    law.draw(stream, -1, r);
    EXPECT_EQ(r[0], -7) << law.name;
  }
}

// ---- What is kept with the stream ----

// Laws that keep a record, some of them two kinds in turn.
const std::vector<Law>& keepers() {
  // 0.29 * 100 is 28.999999999999996 and not 29, and the two binomials with 62 trials differ just
  // by rounding to float. Records must tell such neighbours apart.
  static const std::vector<Law> all = {poisson(20),
                                       poisson(0.29 * 100),
                                       poisson(29),
                                       poisson(70),
                                       poisson(500),
                                       binomial(62, 30.0 / 62),
                                       binomial(62, float(30.0 / 62)),
                                       binomial(1000, 0.4),
                                       binomial(2000000000, 0.4),
                                       binomial(1000000000, 1 - 3.1e-8),
                                       binomial(1000000000, 1 - 8.9e-8),
                                       hypergeometric(100, 30, 30),
                                       hypergeometric(1000, 300, 300),
                                       hypergeometric(1000000, 300000, 300000),
                                       negbinomial(5, 0.3),
                                       negbinomial(1000, 0.5),
                                       negbinomial(1e8, 0.5)};
  return all;
}

std::vector<std::int32_t> drawn(const Law& law, StreamState* stream) {
  // The filling shows up in comparisons if a call leaves part of the results unwritten.
  std::vector<std::int32_t> r(200, -7);
  EXPECT_EQ(law.draw(stream, 200, r.data()), RngStatusOk) << law.name;
  return r;
}

TEST(DiscreteRecords, NoLawTakesTheRecordOfAnother) {
  for (const Law& before : keepers()) {
    for (const Law& law : keepers()) {
      const Stream used;
      // A call for no variates still sets up the record, but writes nothing and takes no numbers.
      // That is why the used stream can be compared with a new one.
      before.draw(used, 0, nullptr);
      EXPECT_EQ(drawn(law, used), drawn(law, Stream())) << law.name << " after " << before.name;
    }
  }
}

// A caller may have it unmasked. The last two have a large mean, but no mode to fit a hat to.
TEST(DiscreteRecords, SetUpsRaiseNoInvalidOperation) {
  // A copy, since the shared list must not grow for the other tests.
  std::vector<Law> laws = keepers();
  laws.insert(laws.end(), {negbinomial(0.5, 1e-8), negbinomial(1, 1e-8)});
  for (const Law& law : laws) {
    // The flag stays raised until it is cleared, so it has to be reset before each law. The new
    // stream below makes the set-up happen between the two calls.
    std::feclearexcept(FE_INVALID);
    drawn(law, Stream());
    EXPECT_FALSE(std::fetestexcept(FE_INVALID)) << law.name;
  }
}

TEST(DiscreteRecords, GoOnInCopiesAndImages) {
  for (const Law& law : keepers()) {
    const Stream stream;
    // Draws first, so that the copy and the image are taken from a stream in the middle of its
    // run.
    drawn(law, stream);
    const Stream copy = stream;
    std::vector<std::uint8_t> image(__nepGetStreamSize(stream));
    StreamState* loaded;
    ASSERT_EQ(__nepSaveStreamM(stream, image.data()), RngStatusOk);
    ASSERT_EQ(__nepLoadStreamM(&loaded, image.data()), RngStatusOk);
    // The original goes on before the other two, which must not be moved by it.
    const auto next = drawn(law, stream);
    EXPECT_EQ(drawn(law, copy), next) << law.name;
    EXPECT_EQ(drawn(law, loaded), next) << law.name;
    __nepDeleteStream(&loaded);
  }
}

// A damaged image may hold records that are short, or that say anything under the right parameters.
TEST(DiscreteRecords, DamageDoesNoHarm) {
  for (const Law& law : keepers()) {
    Stream fresh;
    // Sets up the record that is taken apart below.
    law.draw(fresh, 0, nullptr);
    // Copies the first node of the list, which is kept as an integer. The data pointer still
    // belongs to fresh, so fresh has to outlive its use.
    const ChunkNode node = *reinterpret_cast<ChunkNode*>(
        static_cast<std::uintptr_t>(static_cast<StreamState*>(fresh)->chunkList));
    for (const std::uint32_t size : {1u, 8u, 24u, 100u, node.size - 1}) {
      const Stream stream;
      auto part = Block<std::uint8_t>::take(size);
      std::copy_n(static_cast<std::uint8_t*>(node.data), size, part.get());
      // release() gives the block away along with the chunk, so this scope no longer frees it.
      __nepAddChunk(stream, node.id, nullptr, part.release(), size);
      // A record cut short must not be used: the results have to be those of a stream without one.
      EXPECT_EQ(drawn(law, stream), drawn(law, Stream())) << law.name << ", " << size;
    }
    // One number after the other, in either precision.
    const float values[] = {0, 1, -1, 1e-30f, 1e9f, -3e38f, HUGE_VALF, std::nanf("")};
    // The first 16 bytes stay as they are, so that the record still passes for one of this law.
    // The bound keeps a write of 8 bytes inside the record.
    for (std::uint32_t at = 16; at + 8 <= std::min(node.size, 120u); at += 4) {
      for (const float value : values) {
        for (const bool wide : {false, true}) {
          // A new copy for each value, so that damages do not add up.
          const Stream stream = fresh;
          auto* record = static_cast<std::uint8_t*>(__nepSearchChunk(stream, node.id));
          const double wideValue = value;
          // memcpy, because offsets go in steps of 4 and may not suit a double.
          std::memcpy(record + at, wide ? (const void*)&wideValue : &value, wide ? 8 : 4);
          std::int32_t r[600];
          // An error is an acceptable answer to a damaged record. If the call reports success, its
          // results must lie in the support.
          if (law.draw(stream, 600, r) != RngStatusOk) continue;
          const auto [least, most] = std::minmax_element(r, r + 600);
          EXPECT_TRUE(*least >= law.low && *most <= law.high)
              << law.name << ": " << value << " at " << at;
        }
      }
    }
  }
}

TEST(DiscreteRecords, ShortMemory) {
  for (const Law& law : keepers()) {
    const Stream stream;
    std::int32_t r = -7;
    // The stream is the same in each round, so it must still be usable after the two that fail.
    forEachFailingAllocation([&](int k) {
      const std::int32_t status = law.draw(stream, 1, &r);
      EXPECT_EQ(status, k < 2 ? RngStatusNoMemory : RngStatusOk) << law.name << ", " << k;
      // r is not reset between rounds: it keeps the marker through both failures and loses it with
      // the first success.
      EXPECT_EQ(r == -7, k < 2) << law.name << ", " << k;
    });
  }
}

// ---- How numbers become variates ----

TEST(Discrete, NumbersAreAskedForInBatches) {
  // The requests add up to 2500 where one number makes a variate, as in 1024 + 1024 + 452, and to
  // 5000 where a candidate takes two, as in 2024 + 2024 + 952. The last request asks for just what
  // is missing.
  const struct {
    Law law;
    std::vector<std::int32_t> requests;
  } cases[] = {
      {bernoulli(0.5), {2500}},
      {geometric(0.5), {1024, 1024, 452}},
      {poisson(5), {2024, 476}},
      {poisson(50), {2024, 2024, 952}},
      {poisson(50, RngPoissonGaussianTransform), {2500}},
      {binomial(20, 0.5), {1024, 1024, 452}},
      {binomial(200, 0.5), {1024, 1024, 1024, 1024, 904}},
      {hypergeometric(20, 10, 10), {2048, 452}},
      {hypergeometric(400, 200, 200), {2048, 2048, 904}},
      {negbinomial(5, 0.5), {2048, 452}},
      {negbinomial(500, 0.5), {2048, 2048, 904}},
  };
  for (const auto& c : cases) {
    Script script({0.25, 0.5});  // the middle of every hat, where all pairs are accepted
    std::vector<std::int32_t> r(2500);
    ASSERT_EQ(c.law.draw(script, 2500, r.data()), RngStatusOk);
    EXPECT_EQ(script.requests, c.requests) << c.law.name;
  }
}

TEST(Discrete, StepsOfTheDistributionFunction) {
  // P(0) = 1/2, P(1) = 1/4 and so on; binomial: 1/4, 1/2, 1/4.
  const double u[] = {0, 0.24, 0.25, 0.49, 0.5, 0.74, 0.75, 0.9};
  // A number equal to a step belongs to the next value: for negbinomial(1, 0.5), 0.5 gives 1 and
  // 0.75 gives 2. For negbinomial(3, 0.25) the distribution function is 0.169 at 3 and 0.244 at 4,
  // so 0.24 gives 4 and 0.25 gives 5.
  const struct {
    Law law;
    std::vector<std::int32_t> results;
  } cases[] = {
      {binomial(2, 0.25 / 0.5), {2, 2, 1, 1, 1, 1, 0, 0}},  // counts what fails
      {negbinomial(1, 0.5), {0, 0, 0, 0, 1, 1, 2, 3}},
      {hypergeometric(4, 1, 2), {0, 0, 0, 0, 1, 1, 1, 1}},
      {negbinomial(3, 0.25), {0, 4, 5, 8, 8, 12, 12, 17}},
  };
  for (const auto& c : cases) {
    Script script({u, u + 8});
    std::vector<std::int32_t> r(8);
    ASSERT_EQ(c.law.draw(script, 8, r.data()), RngStatusOk);
    EXPECT_EQ(r, c.results) << c.law.name;
  }
}

TEST(PoissonV, EachVariateHasItsMean) {
  // Not a multiple of 7, so the means do not end evenly with the call.
  constexpr int kCount = 4097;
  const double means[] = {0, 0.01, 3e6, 0.05, 70, 1e9, 4};
  std::vector<double> lambda(kCount), total(7), squares(7);
  for (int i = 0; i < kCount; ++i) lambda[i] = means[i % 7];
  std::vector<std::int32_t> r(kCount);
  const Stream stream;
  for (int round = 0; round < 20; ++round) {
    ASSERT_EQ(_nepiRngPoissonV(0, stream, kCount, r.data(), lambda.data()), RngStatusOk);
    for (int i = 0; i < kCount; ++i) {
      total[i % 7] += r[i] - lambda[i];
      squares[i % 7] += (r[i] - lambda[i]) * (r[i] - lambda[i]);
    }
  }
  // Variates for each mean, about 11706. The first two means get one more in each round, which is
  // too little to matter here.
  const double each = 20.0 * kCount / 7;
  // Mean 0 must give 0 each time, without any spread.
  EXPECT_EQ(squares[0], 0);
  for (int k = 1; k < 7; ++k) {
    EXPECT_NEAR(total[k] / std::sqrt(means[k] * each), 0, 4.5) << means[k];
    // The margin is set by the smallest mean: for 0.01 the relative error of the variance is
    // sqrt((2 + 1 / 0.01) / 11706) = 0.09.
    EXPECT_NEAR(squares[k] / means[k] / each, 1, 0.3) << means[k];
  }
}

TEST(Poisson, FarLowerTailGivesZero) {
  // The number is the normal probability below -6. With mean 16 the transform gives about 16 - 6 *
  // 4 = -8, which has to come out as 0 and not as a negative count.
  Script script({std::erfc(6 / std::sqrt(2)) / 2});  // z = -6
  std::int32_t r = -7;
  const double mean = 16;
  EXPECT_EQ(_nepiRngPoisson(RngPoissonGaussianTransform, script, 1, &r, mean), RngStatusOk);
  EXPECT_EQ(r, 0);
  EXPECT_EQ(_nepiRngPoissonV(0, script, 1, &r, &mean), RngStatusOk);
  EXPECT_EQ(r, 0);
}

}  // namespace
}  // namespace rud
