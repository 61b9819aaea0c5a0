// Add, Sub, Conj and Abs.

#include <gtest/gtest.h>

#include <cfloat>

#include "tests/support/kernels.h"
#include "tests/support/places.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

using C = Complex<float>;
using Z = Complex<double>;
constexpr double kInf = kInfinity<double>, kNan = kDefaultNan<double>;
constexpr float kInfS = kInfinity<float>;

// A complex sum is taken part by part, so the expected value needs no more than two real
// additions.
template <class T, class Entry>
void expectSums(Entry add, Entry sub) {
  expectEverywhere<T>("add", add, [](T a, T b) { return T{a.re + b.re, a.im + b.im}; });
  expectEverywhere<T>("sub", sub, [](T a, T b) { return T{a.re - b.re, a.im - b.im}; });
}

TEST(ComplexSum, AddsAndSubtractsAtEveryLengthAndPlace) {
  expectSums<C>(_qorcAdd, _qorcSub);
  expectSums<C>(_qorcAdd_11, _qorcSub_11);
  expectSums<Z>(_qorzAdd, _qorzSub);
  expectSums<Z>(_qorzAdd_26, _qorzSub_26);
}

// Overflow is reported when finite arguments give an infinite part. An infinity in either part of
// an argument silences the whole element: {1e308, 1} + {1e308, inf} has an overflowing real part
// and no status. A NaN in the other part doesn't silence it.
TEST(ComplexSum, ReportsOverflowExceptInEnhancedPerformance) {
  const struct {
    Z a, b, sum;
    int status;
  } cases[] = {
      {{1e308, 0}, {1e308, 0}, {kInf, 0}, VecStatusOverflow},
      {{1, -1e308}, {1, -1e308}, {2, -kInf}, VecStatusOverflow},
      {{1e308, kNan}, {1e308, 1}, {kInf, kNan}, VecStatusOverflow},
      {{1e308, 1}, {1e308, kInf}, {kInf, kInf}, VecStatusOk},
      {{kInf, 1}, {1, 1}, {kInf, 2}, VecStatusOk},
      {{kInf, 0}, {-kInf, 0}, {kNan, 0}, VecStatusOk},
  };
  // Subtracting the negated b must give the same sum and status, which lets one table serve both
  // operations. The _26 variant returns the same values but no status.
  for (const auto& [a, b, sum, status] : cases) {
    SCOPED_TRACE(testing::Message() << a << " + " << b);
    EXPECT_EQ(run(_qorzAdd, a, b), (Result<Z>{sum, status}));
    EXPECT_EQ(run(_qorzSub_50, a, {-b.re, -b.im}), (Result<Z>{sum, status}));
    EXPECT_EQ(run(_qorzAdd_26, a, b), Result<Z>{sum});
  }
  EXPECT_EQ(run(_qorcSub_21, {-3e38f, 0}, {3e38f, 0}), (Result<C>{{-kInfS, 0}, VecStatusOverflow}));
  EXPECT_EQ(run(_qorcSub_11, {-3e38f, 0}, {3e38f, 0}), (Result<C>{{-kInfS, 0}}));
}

TEST(ComplexSum, ReportsAscendAndWhatACallbackPutsStays) {
  // The overflowing places are 1, 3 and 5 for the short array and 1, 35 and 69 for the long one,
  // so the first and last reports come from near both ends.
  for (const int n : {6, 70}) {
    std::vector<C> a(n, {1, 2}), b = a, expected(n, {2, 4});
    const int places[] = {1, n / 2, n - 1};
    for (const int i : places) {
      // 3e38 + 3e38 is beyond the largest float, about 3.4e38, so the imaginary part overflows
      // while the real part stays 2.
      a[i].im = b[i].im = 3e38f;
      expected[i] = {float(i), 8};
    }
    Reports reports([](ErrorContext& context) {
      context.res1 = context.index;
      context.res1Im = 8;
      return 0;
    });
    // The result overwrites a. Later elements must still be read correctly, and the values put in
    // by the callback must not be overwritten after it returns.
    _qorcAdd(n, a.data(), b.data(), a.data());
    EXPECT_EQ(a, expected);
    ASSERT_EQ(reports.list.size(), 3u);
    for (int k = 0; k < 3; ++k) {
      const ErrorContext& context = reports.list[k];
      EXPECT_EQ(context.index, places[k]);
      EXPECT_STREQ(context.functionName, "vcAdd");
      EXPECT_EQ((Z{context.arg2, context.arg2Im}), (Z{1, 3e38f}));
      // The list shows the context as it was before the callback changed it: the computed sum, not
      // the index and 8.
      EXPECT_EQ((Z{context.res1, context.res1Im}), (Z{2, kInf}));
    }
  }
}

TEST(ComplexSum, FollowsTheModeAndNotTheCallersControl) {
  // The grid pairs subnormal, ordinary and nearly overflowing parts, so that flushing and reports
  // both come up.
  const auto x = grid({1e-40f, 0.1f, 3e38f}), y = std::vector<C>(x.size(), {1e-41f, 3e38f});
  expectControlWithoutEffect(_qorcAdd, x, y);
  expectControlWithoutEffect(_qorcSub_11, x, y);
  expectSameAtEveryLength(_qorcAdd, x, y);
  const FlushedDenormals flushed;
  EXPECT_EQ(run(_qorcAdd, {1e-40f, 0}, {0, 0}), (Result<C>{{0, 0}}));
}

// Works on integers, since moving or comparing these patterns as floating-point numbers could
// quiet a NaN or miss a changed zero.
template <class T>
void expectConjugates(void (*entry)(std::int32_t, const Complex<T>*, Complex<T>*)) {
  // Signalling NaNs, subnormal numbers and zeros, at an address fit for a part only.
  const BitsOf<T> patterns[] = {kInfinityBits<T> + 1, 1, 0, kSign<T>, bits(T{3})};
  for (int n = 0; n < 40; ++n) {
    // One part more than n numbers need. The array of complex numbers starts at index 1, and the
    // part before it must stay unchanged.
    std::vector<BitsOf<T>> parts(2 * n + 1);
    for (int i = 0; i <= 2 * n; ++i) parts[i] = patterns[(i + 4) % 5];
    std::vector<BitsOf<T>> expected = parts;
    // Shifted by one, the imaginary parts sit at the even indices from 2 on.
    for (int i = 2; i <= 2 * n; i += 2) expected[i] ^= kSign<T>;
    const auto z = reinterpret_cast<Complex<T>*>(parts.data() + 1);
    // Run under a control that flushes, to show that conjugation flips the sign bit without doing
    // arithmetic on the number.
    underControl(kControls[1], [&] { entry(n, z, z); });
    EXPECT_EQ(parts, expected);
  }
}

TEST(ComplexConj, ChangesOneBit) {
  expectConjugates<float>(_qorcConj);
  expectConjugates<double>(_qorzConj);
}

TEST(ComplexAbs, StaysWithinItsErrorBounds) {
  EXPECT_WITHIN(0.502, worstError(_qorzAbs, cabsq, scattered(0.25, 4.0, 30000)));
  EXPECT_WITHIN(0.502, worstError(_qorzAbs, cabsq, scattered(5e-324, DBL_MAX, 30000)));
  // Around 2^512 the square reaches 2^1024 and overflows although the absolute value itself is far
  // from the limit.
  EXPECT_WITHIN(0.502, worstError(_qorzAbs, cabsq, scattered(0x1p506, 0x1p514, 10000)));
  EXPECT_WITHIN(0.501, worstError(_qorcAbs, cabsq, scattered(1e-45f, FLT_MAX, 30000)));
  // Here the low parts of the squares would be flushed.
  const FlushedDenormals flushed;
  // Squaring 2^-515 gives 2^-1030, below the smallest normal number 2^-1022, so the naive sum of
  // squares would lose everything here.
  EXPECT_WITHIN(0.502, worstError(_qorzAbs, cabsq, scattered(0x1p-515, 0x1p-490, 10000)));
  EXPECT_WITHIN(0.501, worstError(_qorcAbs, cabsq, scattered(0x1p-66f, 0x1p-50f, 10000)));
  EXPECT_EQ(run(_qorzAbs, {1e-310, 1e-310}), Result<double>{0});
  EXPECT_EQ(run(_qorcAbs, {1e-40f, 0}), Result<float>{0});
}

// An infinite part outweighs a NaN in the other. {1.5e308, 1.5e308} has size 2.1e308, above the
// largest double, and gives infinity without a status.
TEST(ComplexAbs, SpecialArguments) {
  const struct {
    Z z;
    double size;
  } cases[] = {
      {{-3, 4}, 5},          {{-0.0, -0.0}, 0}, {{-0.0, -7}, 7},           {{kInf, kNan}, kInf},
      {{kNan, -kInf}, kInf}, {{1, kNan}, kNan}, {{1.5e308, 1.5e308}, kInf}};
  for (const auto& [z, size] : cases) {
    EXPECT_EQ(run(_qorzAbs, z), Result<double>{size}) << z;
    EXPECT_EQ(run(_qorcAbs, elementOf<C>(z.re, z.im)), Result<float>{float(size)}) << z;
  }
  EXPECT_EQ(run(_qorcAbs, {3e38f, 3e38f}), Result<float>{kInfS});
  EXPECT_TRUE(isNegative(run(_qorzAbs, {kNan, -kNan}).value));
  EXPECT_FALSE(isNegative(run(_qorcAbs, {kDefaultNan<float>, 1}).value));
}

TEST(ComplexAbs, IsTheSameEverywhere) {
  // Zero, subnormal, ordinary and huge parts are combined, so neighbouring elements need different
  // treatment.
  const auto z = grid({0.0, 1e-310, 0.3, 1e300});
  const auto c = grid({0.0f, 1e-40f, 0.3f, 3e38f});
  expectSameAtEveryLength(_qorzAbs, z);
  expectSameAtEveryLength(_qorcAbs, c);
  expectControlWithoutEffect(_qorzAbs, z);
  expectControlWithoutEffect(_qorcAbs, c);
}

}  // namespace
}  // namespace rud
