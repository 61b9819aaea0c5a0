// What holds for every continuous law, and the limits of their parameters.
#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "random/distributions/frame.h"
#include "tests/support/precisions.h"
#include "tests/support/script.h"
#include "tests/support/streams.h"

namespace rud {
namespace {

// Maps a precision to its entry points, so that a typed test can name a law without naming the
// precision. There is no general definition: a type other than float or double does not compile.
template <class T>
struct Entries;
// Pastes the letter t into each function name. The struct ends without a semicolon, which the line
// that uses the macro supplies.
#define ENTRIES(t, T)                                            \
  template <>                                                    \
  struct Entries<T> {                                            \
    static constexpr auto gaussian = _nep##t##RngGaussian;       \
    static constexpr auto lognormal = _nep##t##RngLognormal;     \
    static constexpr auto exponential = _nep##t##RngExponential; \
    static constexpr auto laplace = _nep##t##RngLaplace;         \
    static constexpr auto weibull = _nep##t##RngWeibull;         \
    static constexpr auto cauchy = _nep##t##RngCauchy;           \
    static constexpr auto rayleigh = _nep##t##RngRayleigh;       \
    static constexpr auto gumbel = _nep##t##RngGumbel;           \
    static constexpr auto gamma = _nep##t##RngGamma;             \
    static constexpr auto beta = _nep##t##RngBeta;               \
  }
ENTRIES(d, double);
ENTRIES(s, float);

// ---- Distribution functions, from their definitions ----

using Function = std::function<double(long double)>;

// erfc keeps its relative precision far below zero, where 1 + erf would cancel to nothing.
double normal(double x) { return std::erfc(-x / std::sqrt(2)) / 2; }

// Sums the power series of the lower incomplete gamma function. For shape 1 and x = 1 the terms
// are 0.368, 0.184, 0.061 and so on, which add up to 1 - 1/e = 0.632.
Function gammaFunction(double shape) {
  return [=](double x) {
    // Taken through logarithms, since x to the power of 200 and the gamma function would leave the
    // range of double one by one. At x = 0 the logarithm is -infinity, the term is 0, and the loop
    // is not entered.
    double term = std::exp(shape * std::log(x) - x - std::lgamma(shape + 1)), sum = 0;
    // Terms grow while x is above shape + k and shrink afterwards. A NaN ends the loop too,
    // because its comparison is false.
    for (double k = 1; term > sum * 1e-15; ++k) {
      sum += term;
      term *= x / (shape + k);
    }
    return std::min(sum, 1.0);
  };
}

Function betaFunction(double p, double q) {
  return [=](long double x) {
    const bool upper = x > (p + 1) / (p + q + 2);
    // 1 - x is taken before x is narrowed to double. Close to 1 this keeps digits of the distance
    // wherever long double is wider, which is why Function takes a long double.
    const double a = upper ? q : p, b = upper ? p : q, y = upper ? 1 - x : x;
    double term = std::exp(a * std::log(y) + b * std::log1p(-y) + std::lgamma(a + b) -
                           std::lgamma(a + 1) - std::lgamma(b)),
           sum = 0;
    for (double k = 0; term > sum * 1e-15; ++k) {
      sum += term;
      term *= y * (a + b + k) / (a + 1 + k);
    }
    return upper ? 1 - sum : sum;
  };
}

// ---- The laws, each method with parameters on both sides of its joints ----

template <class T>
struct Law {
  std::string name;
  double a, scale;
  Function distribution;  // of (x - a) / scale
  std::function<std::int32_t(StreamState*, std::int32_t, T*)> draw;
};

template <class T>
std::vector<Law<T>> allLaws() {
  using E = Entries<T>;
  // SequencesStayTheSame pairs these laws with its sums by position: a law that is added, removed
  // or moved here needs the same change there.
  std::vector<Law<T>> laws;
  // Captures everything by value, so a law outlives this function. The parameters are cast to T
  // inside the call, while the distribution function keeps them in double.
  const auto add = [&](std::string name, double a, double scale, Function distribution, auto entry,
                       std::int32_t method, auto... parameters) {
    laws.push_back({name, a, scale, distribution, [=](StreamState* s, std::int32_t n, T* r) {
                      return entry(method, s, n, r, static_cast<T>(parameters)...);
                    }});
  };
  for (const int method : {0, 1, 2}) {
    add("gaussian " + std::to_string(method), 1, 2, normal, E::gaussian, method, 1, 2);
  }
  for (const int method : {0, 1}) {
    // The logarithm of the scaled variate is normal with mean 0.5 and deviation 0.75; the last two
    // parameters are the shift 0 and the scale 2.
    add(
        "lognormal " + std::to_string(method), 0, 2,
        [](double x) { return normal((std::log(x) - 0.5) / 0.75); }, E::lognormal, method, 0.5,
        0.75, 0, 2);
  }
  // expm1 keeps the digits of small probabilities that 1 - exp(-x) would lose; the Weibull,
  // Rayleigh and Gumbel laws below use it likewise.
  add(
      "exponential", 0, 2, [](double x) { return -std::expm1(-x); }, E::exponential, 0, 0, 2);
  add(
      "laplace", 1, 2, [](double x) { return x < 0 ? std::exp(x) / 2 : 1 - std::exp(-x) / 2; },
      E::laplace, 0, 1, 2);
  add(
      "weibull", 0, 2, [](double x) { return -std::expm1(-std::pow(x, 1.7)); }, E::weibull, 0, 1.7,
      0, 2);
  add(
      "cauchy", 1, 2, [](double x) { return 0.5 + std::atan(x) / M_PI; }, E::cauchy, 0, 1, 2);
  add(
      "rayleigh", 0, 2, [](double x) { return -std::expm1(-x * x); }, E::rayleigh, 0, 0, 2);
  add(
      "gumbel", 1, 2, [](double x) { return -std::expm1(-std::exp(x)); }, E::gumbel, 0, 1, 2);
  for (const double shape : {0.05, 0.59, 0.6, 0.98, 1.0, 1.01, 1.5, 200.0}) {
    add("gamma " + std::to_string(shape), 0, 2, gammaFunction(shape), E::gamma, 0, shape, 0, 2);
  }
  // The last pair lies just above 1 and survives the cast to float, where the spacing above 1 is
  // 2^-23.
  const double shapes[][2] = {
      {0.5, 0.5}, {0.9, 0.9},  {0.05, 0.05}, {0.01, 0.99}, {0.93, 0.2}, {0.2, 0.93},
      {0.5, 3},   {3, 0.5},    {0.99, 1.01}, {2, 5},       {40, 1.1},   {1, 0.5},
      {3, 1},     {0.5, 9000}, {9000, 0.5},  {4000, 4000}, {3, 9000},   {1 + 0x1p-23, 1 + 0x1p-21}};
  for (const auto& [p, q] : shapes) {
    add("beta " + std::to_string(p) + " " + std::to_string(q), 0, 2, betaFunction(p, q), E::beta, 0,
        p, q, 0, 2);
  }
  return laws;
}

template <class T>
class Continuous : public testing::Test {
 protected:
  // Built anew for each test, because a fixture object lives for one test. The base class depends
  // on the type parameter, so tests reach this through this->.
  const std::vector<Law<T>> laws = allLaws<T>();
};
TYPED_TEST_SUITE(Continuous, Precisions);

// Deviations from the law between the quantiles of a first sample, as the square root of twice
// chi-square: about normal with deviation 1.
template <class T>
double deviation(const Law<T>& law, std::int32_t n) {
  // Each 20th of 2000 sorted numbers becomes an edge: at most 99 edges and 100 bins. n must be at
  // least kFirst, since the first sample goes into the same vector.
  constexpr int kFirst = 2000, kStep = 20;
  const Stream stream;
  std::vector<T> x(n);
  EXPECT_EQ(law.draw(stream, kFirst, x.data()), RngStatusOk);
  std::sort(x.begin(), x.begin() + kFirst);
  // Where results crowd, rounding decides which side of an edge they fall on.
  const auto apart = [](T a, T b) {
    using Limits = std::numeric_limits<T>;
    return b - a > std::max(100 * Limits::epsilon() * std::abs(b), Limits::min());
  };
  std::vector<T> edges;
  for (int i = kStep; i < kFirst; i += kStep) {
    // An edge has to lie apart from the one before, or from the smallest number, and also from the
    // largest. Crowded laws therefore get fewer bins, and no bin hangs on the rounding of one
    // value.
    if (apart(edges.empty() ? x[0] : edges.back(), x[i]) && apart(x[i], x[kFirst - 1])) {
      edges.push_back(x[i]);
    }
  }

  // The same stream goes on, so the counted numbers are not those that placed the edges.
  EXPECT_EQ(law.draw(stream, n, x.data()), RngStatusOk);
  std::vector<int> counts(edges.size() + 1);
  for (const T value : x) {
    // Counts the edges that are not above the value. With edges 1 and 3, the value 0.5 goes to bin
    // 0, 1 to bin 1 and 3 to bin 2, so an edge belongs to the bin it opens.
    ++counts[std::upper_bound(edges.begin(), edges.end(), value) - edges.begin()];
  }
  double below = 0, chiSquare = 0;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    // The last bin has no upper edge and takes the rest of the probability.
    double upTo = 1;
    if (i < edges.size()) {
      // Variates are rounded: the bin starts halfway before its first number.
      const long double before = std::nextafter(edges[i], static_cast<T>(-1e30));
      upTo = law.distribution(((edges[i] + before) / 2 - law.a) / law.scale);
    }
    const double expected = n * (upTo - below);
    chiSquare += (counts[i] - expected) * (counts[i] - expected) / expected;
    below = upTo;
  }
  // There is one degree of freedom for each edge. With 99 edges, chi-square 99 gives sqrt(198) -
  // sqrt(197) = 0.04. Without edges the result is NaN, which fails EXPECT_LT.
  return std::sqrt(2 * chiSquare) - std::sqrt(2.0 * edges.size() - 1);
}

TYPED_TEST(Continuous, VariatesFollowTheirLaw) {
  for (const auto& law : this->laws) EXPECT_LT(deviation(law, 300000), 4.5) << law.name;
}

// Callers repeat their runs. The sums, one for each law, are those of a plain program that makes
// one attempt after the other. They leave room for kernels that round differently.
TYPED_TEST(Continuous, SequencesStayTheSame) {
  constexpr int kCount = 5000;
  const double sums[] = {
      12746319,  12564600,  12471698,      54351976,  54222718,  24746112, 12291889,  22261374,
      18277948,  22133070,  -1773583.1,    1296391.3, 15022981,  14339144, 24407596,  24746112,
      25636642,  38312087,  5.0113087e+09, 12581872,  12501169,  12668158, 253119.01, 20581082,
      4516975.7, 3623690.7, 21371309,      12352842,  7175133.2, 24342402, 16739875,  18753687,
      1424.6885, 24993575,  12499033,      8331.0501, 12500852};
  ASSERT_EQ(this->laws.size(), std::size(sums));
  for (std::size_t k = 0; k < this->laws.size(); ++k) {
    std::vector<TypeParam> x(kCount);
    ASSERT_EQ(this->laws[k].draw(Stream(), kCount, x.data()), RngStatusOk);
    double sum = 0;
    // The weight i makes the order count, not just the set of values. For mean 1 the sum is near
    // 5000 * 4999 / 2 = 12497500, close to the first entry.
    for (int i = 0; i < kCount; ++i) sum += i * static_cast<double>(x[i]);
    // A ratio gives one relative tolerance to sums from about 1400 to 5e9, to the negative one,
    // and to both precisions.
    EXPECT_NEAR(sum / sums[k], 1, 1e-5) << this->laws[k].name;
  }
}

TYPED_TEST(Continuous, AnySplitIntoCallsGivesTheSameValues) {
  for (const auto& law : this->laws) expectAnySplitGivesTheSame<TypeParam>(law);
}

TYPED_TEST(Continuous, ExactZerosAndOnesGiveFiniteVariates) {
  const double ordinary[] = {0.3, 0.61, 0.84, 0.17, 0.45, 0.02, 0.93, 0.7};
  for (const auto& law : this->laws) {
    for (int special = 0; special < 8; ++special) {
      for (const double u : {0.0, 1.0}) {
        Script script({ordinary, ordinary + 8});
        // One of the eight numbers becomes exactly 0 or 1 while the others stay ordinary, so each
        // place in an attempt meets both ends.
        script.u[special] = u;
        std::vector<TypeParam> x(8);
        ASSERT_EQ(law.draw(script, 8, x.data()), RngStatusOk) << law.name;
        for (const TypeParam value : x) {
          EXPECT_TRUE(std::isfinite(value)) << law.name << " from " << u << " at " << special;
          // This also catches values outside the support: an exponential variate of -1 would give
          // -expm1(0.5) = -0.65.
          const double probability = law.distribution((value - law.a) / law.scale);
          EXPECT_TRUE(value == 0 || (probability >= 0 && probability <= 1)) << law.name << value;
        }
      }
    }
  }
}

TYPED_TEST(Continuous, FailuresComeBackAndLeaveErrorHandlingAlone) {
  // The caller's own callback and mode must still be in place after each draw, whether it succeeds
  // or not.
  const VecErrorCallback own = [](ErrorContext*) { return 0; };
  rud_qor_kernel_SetErrorCallBack(own);
  rud_qor_kernel_SetMode(ERRMODE_ERRNO);
  for (const auto& law : this->laws) {
    for (const int request : {0, 1}) {
      Script script({0.0, 0.2, 0.4, 0.7, 0.9, 0.5, 0.1, 0.3});
      script.failingRequest = request;
      std::vector<TypeParam> x(3000);
      // In the mode set above a math error would show in errno. The script holds a 0.0, so kernels
      // meet such an argument.
      errno = 0;
      const std::int32_t status = law.draw(script, 3000, x.data());
      // A law that gets by with fewer requests does not reach the failing one, and its status is
      // left open.
      if (script.requests.size() > static_cast<std::size_t>(request)) {
        EXPECT_EQ(status, Script::kFailure) << law.name;
        // After a failed request the law must not ask again.
        EXPECT_EQ(script.requests.size(), request + 1u) << law.name;
      }
      EXPECT_EQ(errno, 0) << law.name;
      EXPECT_EQ(rud_qor_kernel_GetErrorCallBack(), own) << law.name;
      EXPECT_EQ(rud_qor_kernel_GetMode() & VecModeErrorMask, ERRMODE_ERRNO) << law.name;
    }
  }
  // Both settings outlive this test, so they are put back for the tests that follow.
  rud_qor_kernel_ClearErrorCallBack();
  rud_qor_kernel_SetMode(ERRMODE_DEFAULT);
}

// ---- Single laws ----

TYPED_TEST(Continuous, WeibullOfShapeOneIsExponential) {
  using E = Entries<TypeParam>;
  const Stream a, b;
  std::vector<TypeParam> x(1000), y(1000);
  ASSERT_EQ(E::exponential(0, a, 1000, x.data(), 0.5, 3), RngStatusOk);
  ASSERT_EQ(E::weibull(0, b, 1000, y.data(), 1, 0.5, 3), RngStatusOk);
  // Equal to the last bit: shape 1 must not add a rounding of its own.
  EXPECT_EQ(x, y);
}

TYPED_TEST(Continuous, LaplaceTakesItsSideFromTheSecondNumber) {
  Script script({0.5, 0.25, 0.5, 0.5, 0.5, 0.75});
  std::vector<TypeParam> x(2048);
  // Shift 1 and scale 2: the first number 0.5 gives 2 * ln 2 = 1.39, so variates are 2.39 or
  // -0.39. A second number of 0.25 or 0.5 picks the upper side, 0.75 the lower one.
  ASSERT_EQ(Entries<TypeParam>::laplace(0, script, 2048, x.data(), 1, 2), RngStatusOk);
  EXPECT_GT(x[0], 2);
  EXPECT_EQ(x[1], x[0]);
  EXPECT_LT(x[2], 0);
  EXPECT_EQ(script.requests, (std::vector<std::int32_t>{2048, 2048, 0}));
}

// The second of two candidates waits in the stream, or in its copy, for the next call.
TYPED_TEST(Continuous, GammaKeepsTheCandidateThatWasNotNeeded) {
  using E = Entries<TypeParam>;
  Script script({0.3, 0.2, 0.1, 0.4, 0.9, 0.9, 0.9, 0.9});
  TypeParam first, second, other;
  ASSERT_EQ(E::gamma(0, script, 1, &first, 5, 0, 1), RngStatusOk);
  StreamState* copy;
  ASSERT_EQ(__nepCopyStream(&copy, script), RngStatusOk);
  // A call for no variates must not drop the waiting candidate.
  ASSERT_EQ(E::gamma(0, script, 0, &second, 5, 0, 1), RngStatusOk);
  ASSERT_EQ(E::gamma(0, script, 1, &second, 5, 0, 1), RngStatusOk);
  ASSERT_EQ(E::gamma(0, copy, 1, &other, 5, 0, 1), RngStatusOk);
  __nepDeleteStream(&copy);
  // One request for 4 numbers feeds two candidates; the later calls live on the one that was kept.
  EXPECT_EQ(script.requests, std::vector<std::int32_t>{4});
  EXPECT_NE(first, second);
  EXPECT_EQ(second, other);
}

// By mean and variance, since most of these are too narrow for bins.
TYPED_TEST(Continuous, BetaOfExtremeShapes) {
  const struct {
    double p, q;
  } cases[] = {
      {1e6, 1e7},   {0.5, 1e7},   {1e7, 0.5},     {3, 1e15},      {1e14, 3},
      {0.5, 1e15},  {1, 1e15},    {1e-12, 1e-12}, {1e-12, 3e-12}, {1e-4, 3e-4},
      {0.01, 0.01}, {1e14, 1e14}, {1e20, 1e18},   {0.3, 1e30},
  };
  constexpr int kCount = 200000;
  std::vector<TypeParam> x(kCount);
  for (const auto& c : cases) {
    const double sum = c.p + c.q, mean = c.p / sum;
    const double variance = mean * (c.q / sum) / (sum + 1), deviation = std::sqrt(variance);
    // Skips laws narrower than ten rounding steps of the type. For 1e14 and 1e14 the deviation is
    // 3.5e-8: float is skipped at 6e-7, double runs at 1.1e-15.
    if (deviation < 10 * std::numeric_limits<TypeParam>::epsilon() * mean) continue;
    const Stream stream;
    ASSERT_EQ(Entries<TypeParam>::beta(0, stream, kCount, x.data(), c.p, c.q, 0, 1), RngStatusOk);
    double total = 0, squares = 0;
    for (const TypeParam value : x) {
      // Summing distances from the mean keeps the digits that sums of the values would lose when
      // the spread is tiny.
      total += value - mean;
      squares += (value - mean) * (value - mean);
    }
    EXPECT_NEAR(total / kCount / deviation, 0, 4.5 / std::sqrt(kCount)) << c.p << ' ' << c.q;
    EXPECT_NEAR(squares / kCount / variance, 1, 0.02) << c.p << ' ' << c.q;
  }
}

// Whatever the parameters are, a call ends.
TYPED_TEST(Continuous, NoShapeIsEndless) {
  using E = Entries<TypeParam>;
  using Limits = std::numeric_limits<TypeParam>;
  const TypeParam infinity = Limits::infinity(), nextToOne = Limits::epsilon();
  const std::vector<TypeParam> shapes = {
      NAN,           -infinity, -1,   0,    Limits::denorm_min(), Limits::min(),
      1e-20,         1e-8,      0.5,  0.97, 1 - nextToOne,        1,
      1 + nextToOne, 7,         1e10, 1e36, Limits::max(),        infinity};
  std::vector<TypeParam> x(2000);
  const Stream stream;
  for (const TypeParam p : shapes) {
    // NaN fails both comparisons, so gamma is expected to refuse it.
    const bool valid = p > 0 && p <= Limits::max();
    EXPECT_EQ(E::gamma(0, stream, 2000, x.data(), p, 0, 1),
              valid ? RngStatusOk : RngStatusInvalidArgument)
        << p;
    for (const TypeParam value : x) ASSERT_GE(value, 0) << p;
    for (const TypeParam q : shapes) {
      // Beta lets NaN through, even beside a shape such as -1, and its results must still lie
      // between 0 and 1.
      const bool bothValid =
          std::isnan(p) || std::isnan(q) || (valid && q > 0 && q <= Limits::max());
      EXPECT_EQ(E::beta(0, stream, 2000, x.data(), p, q, 0, 1),
                bothValid ? RngStatusOk : RngStatusInvalidArgument)
          << p << ' ' << q;
      for (const TypeParam value : x) ASSERT_TRUE(value >= 0 && value <= 1) << p << ' ' << q;
    }
  }
  for (const auto& law : this->laws) {
    // A marker: a negative count must write nothing.
    x[0] = 7;
    law.draw(stream, -1, x.data());
    EXPECT_EQ(x[0], 7) << law.name;
  }
}

TYPED_TEST(Continuous, NoStreamMakesGammaEndless) {
  const auto gamma = [](StreamState* stream) {
    TypeParam x[100];
    return Entries<TypeParam>::gamma(0, stream, 100, x, 1.5, 0, 1);
  };
  // No candidate made from NaN can be accepted, so the call has to give up by itself.
  EXPECT_EQ(gamma(Script({NAN})), RngStatusInvalidArgument);
  // It repeats a number that is 1 in single precision.
  const Stream stuck(RngIdMcg31m1, {2147483646});
  ASSERT_EQ(__nepLeapfrogStream(stuck, 0, 0), RngStatusOk);
  EXPECT_EQ(gamma(stuck), sizeof(TypeParam) == 4 ? RngStatusInvalidArgument : RngStatusOk);
}

}  // namespace
}  // namespace rud
