// The chi-square law, log-gamma, and the test and inversion of a covariance.
#include <gtest/gtest.h>
#include <quadmath.h>

#include <cerrno>
#include <thread>

#include "tests/stats/matrices.h"
#include "tests/support/control.h"
#include "tests/support/precisions.h"
#include "tests/support/reports.h"

namespace rud {
namespace {

// Checks the chi-square functions, log-gamma, and the rank test and inversion of covariance
// matrices. Quad-precision formulas supply the reference for the scalar functions, while the
// matrices are chosen so that their eigenvalues or inverses are known. Several tests also check
// the surroundings of a call: errno, the reports, and the floating-point control mode must come
// out as they went in.
constexpr double kInf = INFINITY, kNan = NAN;

// Works with logarithms because for k = 1000 the power of x and the gamma function would each be
// huge, although their quotient is moderate.
Exact density(int k, Exact x) {
  const Exact h = k / Exact{2};
  return expq((h - 1) * logq(x) - x / 2 - h * logq(2) - lgammaq(h));
}

// Two more degrees of freedom add twice their density to the tail.
Exact tail(int k, Exact x) {
  // Starts from the closed form for one or two degrees of freedom and climbs in steps of two. For
  // k = 5 the sum is erfc(sqrt(x / 2)) + 2 * density(5, x) + 2 * density(3, x).
  Exact sum = k % 2 ? erfcq(sqrtq(x / 2)) : expq(-x / 2);
  for (; k > 2; k -= 2) sum += 2 * density(k, x);
  return sum;
}

TEST(ChiSquare, AgreesWithTheClosedForms) {
  for (const int k : {1, 2, 3, 5, 10, 31, 100, 1000}) {
    for (const double p : {1e-6, 0.01, 0.2, 0.5, 0.6, 0.9, 0.95, 0.999, 0.9999, 1 - 1e-12}) {
      SCOPED_TRACE(testing::Message() << "k " << k << ", p " << p);
      const double x = __nepdChi2ICDF(k, p), bound = 2e-14 + 3e-15 * k;
      const Exact exactTail = tail(k, x);
      // Far out the tail falls roughly like exp(-x / 2), so a relative error in x is multiplied by
      // about x / 2 here. That is why this bound grows with x.
      EXPECT_NEAR(exactTail / (1 - p), 1, bound + 5e-15 * x);
      EXPECT_NEAR(__nepdChi2CDF(k, x) / (1 - exactTail), 1, bound);
      EXPECT_NEAR(__nepdChi2PDF(k, x) / density(k, x), 1, 2.1e-11 * k);
    }
  }
}

TEST(ChiSquare, EndsOfTheDomainAreReportedToNobody) {
  const auto cdf = __nepdChi2CDF, pdf = __nepdChi2PDF, icdf = __nepdChi2ICDF;
  // The density at k = 2, x = 1430 is about 1.5e-311, below the normal range, and 0 is expected.
  // At k = 1e-3 and the smallest positive x it exceeds the largest double, so infinity is
  // expected. A NaN argument gives 0 from pdf but NaN from cdf and icdf.
  const struct {
    decltype(cdf) function;
    double k, x, result;
  } cases[] = {{cdf, 3, 0, 0},          {cdf, 3, -1, 0},           {cdf, 0, 1, 0},
               {cdf, 3, 1e4, 1},        {cdf, 3, kInf, 1},         {cdf, 100, 1e-9, 0},
               {cdf, 3, kNan, kNan},    {cdf, 1e18, 1e18, kNan},   {pdf, 3, 0, 0},
               {pdf, 3, kNan, 0},       {pdf, 3, 1e4, 0},          {pdf, 3, kInf, 0},
               {pdf, 2, 1430, 0},       {pdf, 1e-3, 5e-324, kInf}, {icdf, 3, 0, 0},
               {icdf, 3, 1e-17, 0},     {icdf, 3, -1, 0},          {icdf, 3, 1, kInf},
               {icdf, 3, 2, kInf},      {icdf, 3, kNan, kNan},     {icdf, 0, 0.5, kNan},
               {icdf, kNan, 0.5, kNan}, {icdf, kInf, 0.5, kNan}};
  Reports reports;
  const std::uint32_t mode = rud_qor_kernel_GetMode();
  errno = 0;
  for (const auto& c : cases) {
    EXPECT_EQ(Result{c.function(c.k, c.x)}, Result{c.result}) << "case " << &c - cases;
  }
  for (const double k : {1e-320, 1e-8, 0.1, 1.0, 7.0, 1e5, 0x1p32}) {
    for (const double p : {0x1p-53, 1e-9, 0.5, 1 - 0x1p-53}) {
      const double x = icdf(k, p);
      EXPECT_TRUE(x >= 0 && x < kInf) << "k " << k << ", p " << p << ": " << x;
    }
  }
  // The tail exp(-x / 2) equals 2^-53 at x = 106 ln 2, about 73.5; this is the largest probability
  // below 1 that a double can hold.
  EXPECT_NEAR(icdf(2, 1 - 0x1p-53), 106 * M_LN2, 1e-12);
  EXPECT_TRUE(reports.list.empty());
  EXPECT_EQ(errno, 0);
  EXPECT_EQ(rud_qor_kernel_GetMode(), mode);
}

TEST(ChiSquare, LeavesAModeThatWasNeverSet) {
  // A new thread is used because earlier tests may have set the mode of this one.
  std::thread([] {
    const std::uint32_t mode = rud_qor_kernel_GetMode();
    __nepdChi2ICDF(3, 0.5);
    EXPECT_EQ(rud_qor_kernel_GetMode(), mode);
  }).join();
}

TEST(LogGamma, HasItsSpecialValuesUnderEveryControl) {
  // The largest argument with a finite result; the last case takes the next double and expects
  // infinity. The poles at 0 and the negative integers give infinity too, and -1e300 is one of
  // them, as doubles of that size are whole numbers. -2.7476826467274127 lies next to a root,
  // where cancellation is worst.
  constexpr double kLargest = 2.5599833278516383e305;
  const auto rounded = [](double x) { return std::pair(x, static_cast<double>(lgammaq(x))); };
  const std::pair<double, double> cases[] = {{1, 0},
                                             {2, 0},
                                             {0, kInf},
                                             {-0.0, kInf},
                                             {-3, kInf},
                                             {-1e300, kInf},
                                             {kInf, kInf},
                                             {-kInf, kInf},
                                             {kNan, kNan},
                                             rounded(0.5),
                                             rounded(-2.5),
                                             rounded(5e-324),
                                             rounded(-1e-310),
                                             rounded(-2.7476826467274127),
                                             rounded(kLargest),
                                             {std::nextafter(kLargest, kInf), kInf}};
  Reports reports;
  for (const auto& [x, expected] : cases) {
    for (const FloatingControl& control : kControls) {
      double result;
      // Only the call runs under the control; the comparison is made outside.
      underControl(control, [&] { result = __nepdLGamma(x); });
      EXPECT_EQ(Result{result}, Result{expected}) << x;
    }
  }
  EXPECT_TRUE(reports.list.empty());
}

template <class T>
class Covariance : public testing::Test {
 protected:
  static int testRank(int p, std::vector<T>& a) {
    return byPrecision<T>(__nepdTestCovRank, __nepsTestCovRank)(p, a.data());
  }
  static int invert(int p, std::vector<T>& a) {
    return byPrecision<T>(__nepdInvCov, __nepsInvCov)(p, a.data());
  }
};
TYPED_TEST_SUITE(Covariance, Precisions);

TYPED_TEST(Covariance, RankTestShiftsOrRefuses) {
  using T = TypeParam;
  const T tiny = 1000 * std::numeric_limits<T>::denorm_min(), nan = NAN;
  // If a diagonal holds a zero or negative eigenvalue beside a positive one, the expected shift is
  // a hundredth of the smallest positive: 0.05 for {0, 0, 5} and 0.02 for {4, -1, 2, 3}. With no
  // positive one the matrix is refused unchanged. A single number from -tiny to 0 becomes tiny
  // instead.
  const struct {
    std::vector<T> diagonal, after;
    int status = SsStatusOk;
  } cases[] = {{{3}, {3}},
               {{0}, {tiny}},
               {{-tiny}, {tiny}},
               {{-2 * tiny}, {-2 * tiny}, SsStatusCovNotPositiveDefinite},
               {{nan}, {nan}, SsStatusCovNotPositiveDefinite},
               {{2, 1}, {2, 1}},
               {{0, 0, 5}, {0.05, 0.05, 5.05}},
               {{4, -1, 2, 3}, {4.02, -0.98, 2.02, 3.02}},
               {{1, nan}, {1, nan}, SsStatusRankEigenFailure},
               {{0, 0}, {0, 0}, SsStatusCovNotPositiveDefinite}};
  const auto matrix = [](const std::vector<T>& d) {
    return laidOut<T>(matrixOf(d.size(), [&](int i, int j) { return i == j ? d[i] : 0; }), 0);
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    std::vector<T> a = matrix(c.diagonal);
    EXPECT_EQ(this->testRank(c.diagonal.size(), a), c.status);
    EXPECT_TRUE(near(a, matrix(c.after), 2));
    // near would accept any value this close to 0, so a single number is compared exactly.
    if (a.size() == 1) {
      EXPECT_EQ(Result{a[0]}, Result{c.after[0]});
    }
  }
  std::vector<T> notFinite = {1, nan, nan, 1};
  EXPECT_EQ(this->testRank(2, notFinite), SsStatusRankEigenFailure);
  // The smallest positive eigenvalue is far below a float's rounding of the largest.
  std::vector<T> uneven = {144, .024, 72000, 0, .024, 1e-4, 60, 0, 72000, 60, 9e8, 0, 0, 0, 0, 0};
  EXPECT_EQ(this->testRank(4, uneven), SsStatusOk);
  // The last diagonal element was 0, so it now shows the shift alone: a hundredth of the smallest
  // positive eigenvalue, about 9.4e-5. Rounding in the largest, about 9e8, is some tens in float.
  EXPECT_NEAR(uneven[15], 9.4e-7, 1e-8);
}

TYPED_TEST(Covariance, RankTestDoesNotDependOnUnits) {
  using T = TypeParam;
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    double units[12];
    // The factors reach 10^10 for double and 3^10 = 59049 for float. The correlations are all 0.5,
    // so the matrix is positive definite and must come back bit for bit.
    for (double& unit : units) unit = std::pow(byPrecision<T>(10, 3), random() % 11);
    const auto before = laidOut<T>(
        matrixOf(12, [&](int i, int j) { return units[i] * units[j] / (i == j ? 1 : 2); }), 0);
    std::vector<T> a = before;
    EXPECT_EQ(this->testRank(12, a), SsStatusOk);
    ASSERT_EQ(a, before) << round;
  }
}

// The inverse of the matrix r^|i - j| is tridiagonal.
TYPED_TEST(Covariance, InvertsOneTriangleAtAnyScale) {
  using T = TypeParam;
  const double r = 0.5, large = byPrecision<T>(1e100, 1e7), small = 0.1 / large;
  for (const int p : {2, 3, 4, 9}) {
    for (const auto& [even, odd] :
         {std::pair(1.0, 1.0), {large, large}, {small, small}, {small, large}}) {
      SCOPED_TRACE(testing::Message() << "p " << p << ", units " << even << " and " << odd);
      const auto unit = [&](int i) { return (i + 1) * (i % 2 ? odd : even); };
      // Elements above the diagonal hold the marker, which shows that the inversion neither needs
      // nor overwrites that half.
      const auto triangle = [&](auto element) {
        return laidOut<T>(
            matrixOf(p, [&](int i, int j) { return j > i ? kUntouched : element(i, j); }), 0);
      };
      std::vector<T> a =
          triangle([&](int i, int j) { return unit(i) * unit(j) * std::pow(r, i - j); });
      ASSERT_EQ(this->invert(p, a), SsStatusOk);
      // Scaling a matrix by units divides its inverse by them, so multiplying here gives the
      // inverse for unit scale.
      const auto unscaled =
          triangle([&](int i, int j) { return a[i * p + j] * unit(i) * unit(j); });
      const auto expected = triangle([&](int i, int j) {
        // For r = 0.5 the divisor is 0.75: the corners are 1.333, the inner diagonal 1.667 and the
        // neighbours -0.667.
        const double diagonal = i == 0 || i == p - 1 ? 1 : 1 + r * r;
        return (i == j ? diagonal : i == j + 1 ? -r : 0) / (1 - r * r);
      });
      EXPECT_TRUE(near(unscaled, expected, 8));
      EXPECT_EQ(a[1], kUntouched);
    }
  }
}

TEST(Covariance3x3, TwoSmallEigenvaluesCostTheDigitsOfOne) {
  // e is the difference that c + 1e-10 really has after rounding, so the expected values fit the
  // stored matrix. Its eigenvalues are e, e and 3c + e; multiplied by e, the inverse is about
  // 0.667 on the diagonal and -0.333 elsewhere.
  const double c = 0.7, e = (c + 1e-10) - c;
  auto a = laidOut<double>(matrixOf(3, [&](int i, int j) { return i == j ? c + e : c; }), 0);
  ASSERT_EQ(__nepdInvCov(3, a.data()), SsStatusOk);
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j <= i; ++j) EXPECT_NEAR(a[i * 3 + j] * e, (i == j) - c / (3 * c + e), 1e-5);
  }
}

TYPED_TEST(Covariance, InversionRefusesAnIndefiniteMatrix) {
  // The 2 stands only at (2, 3) and (3, 2), so the first three pivots are 1 and the last is 1 - 4
  // = -3.
  auto a = laidOut<TypeParam>(
      matrixOf(4, [](int i, int j) { return i == j ? 1 : 2 * (i + j == 5); }), 0);
  EXPECT_EQ(this->invert(4, a), SsStatusInvCovPotrfFailure);
  EXPECT_EQ(this->invert(0, a), SsStatusBadDimension);
  EXPECT_EQ(this->testRank(0, a), SsStatusBadDimension);
}

}  // namespace
}  // namespace rud
