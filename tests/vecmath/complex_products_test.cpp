// Mul, MulByConj and Div.

#include <gtest/gtest.h>

#include <cfloat>

#include "tests/support/kernels.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

using C = Complex<float>;
using Z = Complex<double>;
// Called as entry(n, a, b, r). The result may share its array with an input: tests below pass the
// same pointer for a and r, or for all three.
template <class T>
using Entry = void (*)(std::int32_t, const T*, const T*, T*);

constexpr double kInf = kInfinity<double>, kNan = kDefaultNan<double>;
constexpr float kInfS = kInfinity<float>;
constexpr int kOverflow = VecStatusOverflow;
// 0x1F80 is the default MXCSR, with exceptions masked and rounding to nearest. 0x8000 adds the
// flushing of subnormal results, and 0x4000 sets the rounding field to upward.
constexpr FloatingControl kFlushToZero = {0x1F80 | 0x8000}, kUpward = {0x1F80 | 0x4000};

// Products of doubles are exact in 113 bits. The compiler's complex division is not good enough.
ComplexQuad product(ComplexQuad a, ComplexQuad b) { return a * b; }
ComplexQuad byConjugate(ComplexQuad a, ComplexQuad b) { return a * conjq(b); }
// The divisor is re^2 + im^2, a real number, so both parts are divided by the same value. The
// exponent range of a Quad holds even the squares of 5e-324 and DBL_MAX, so the reference needs no
// scaling.
ComplexQuad quotient(ComplexQuad a, ComplexQuad b) { return a * conjq(b) / crealq(b * conjq(b)); }

template <class T>
void expectErrors(Entry<Complex<T>> mul, Entry<Complex<T>> mulByConj, Entry<Complex<T>> div, T low,
                  T high, double mulBound, double divBound) {
  SCOPED_TRACE(testing::Message() << "parts from " << low << " to " << high);
  // 10001 is 4 * 2500 + 1, so one element is left over after the whole groups of four and the tail
  // is measured along with the body.
  const auto a = scattered(low, high, 10001, 1), b = scattered(low, high, 10001, 2);
  EXPECT_WITHIN(mulBound, worstError(mul, product, a, b));
  EXPECT_WITHIN(mulBound, worstError(mulByConj, byConjugate, a, b));
  EXPECT_WITHIN(divBound, worstError(div, quotient, a, b));
}

TEST(ComplexProducts, StayWithinTheirErrorBounds) {
  expectErrors(_qorcMul, _qorcMulByConj, _qorcDiv, 0.25f, 4.0f, 0.501, 0.501);
  // 1e-45f rounds to the least subnormal, 2^-149, so this range runs from one end of the positive
  // floats to the other.
  expectErrors(_qorcMul, _qorcMulByConj, _qorcDiv, 1e-45f, FLT_MAX, 0.501, 0.501);
  const struct {
    // Products and squares of the parts leave the range of a double long before the parts do:
    // 2^513 squared is 2^1026, beyond DBL_MAX, and 2^-540 squared is 2^-1080, below the least
    // subnormal 2^-1074.
    double low, high, mul, div;
  } ranges[] = {{0.25, 4, 0.501, 1.5},
                {5e-324, DBL_MAX, 0.502, 1.5},
                {0x1p-490, 0x1p-450, 0.501, 1.5},  // the ends of the windows
                {0x1p505, 0x1p513, 0.501, 3},
                {0x1p-540, 0x1p-505, 0.502, 0.502}};  // subnormal products
  for (const auto& [low, high, mul, div] : ranges) {
    expectErrors(_qorzMul, _qorzMulByConj, _qorzDiv, low, high, mul, div);
  }
  // The worst quotient that a long search found.
  const Z a = {-0x1.a6c3d28f5bca4p500, 0x1.2b08f65de3fcep501};
  // Both parts are just under 2^511, so the sum of their squares is just under 2^1023 and still
  // finite.
  const Z b = {0x1.fff4ddb68e054p510, 0x1.fff43d6cd8a96p510};
  EXPECT_WITHIN(3, worstError<Z>(_qorzDiv, quotient, {a}, {b}));
}

// b is chosen so that the real part of a * conj(b), which is a.re * b.re + a.im * b.im, nearly
// vanishes. What is left is about the size of the rounding error in b.im, so a kernel that rounds
// either product before adding loses all its digits.
TEST(ComplexProducts, LoseNothingWhereTheirTermsCancel) {
  // With b near 2^515 the sum of its squares is near 2^1030 and overflows, though the quotient
  // itself, near 2^-515, is an ordinary number.
  for (const double scale : {1.0, 0x1p-500, 0x1p515}) {
    const auto a = scattered(0.5, 2.0, 20000, 1);
    auto b = scattered(scale / 2, scale * 2, 20000, 2), conjugates = b;
    for (std::size_t i = 0; i < a.size(); ++i) {
      // For a = (1, 2) and b.re = 1 this gives b.im = -0.5, and 1 * 1 + 2 * -0.5 is 0. The parts
      // of a are at least 0.5 in size, so the division never meets a zero.
      b[i].im = -a[i].re * b[i].re / a[i].im;
      conjugates[i].im = -b[i].im;
    }
    // Mul has to be given the conjugate of b to meet the same cancelling sum as the other two.
    EXPECT_WITHIN(0.501, worstError(_qorzMul, product, a, conjugates));
    EXPECT_WITHIN(1.0, worstError(_qorzMulByConj, byConjugate, a, b));
    EXPECT_WITHIN(2.0, worstError(_qorzDiv, quotient, a, b));
  }
}

template <class T>
struct Case {
  Entry<T> entry;
  T a, b, result;
  // A row that leaves this out demands that nothing be reported, even where its result is
  // infinite.
  int status = VecStatusOk;
};

template <class T>
void expectCases(std::initializer_list<Case<T>> cases) {
  for (const auto& [entry, a, b, result, status] : cases) {
    EXPECT_EQ(run(entry, a, b), (Result<T>{result, status})) << a << ", " << b;
  }
}

TEST(ComplexProducts, KnownValuesAndReports) {
  constexpr float kLeast = 0x1p-149f;
  // The first row needs an exact square: (1 + 2^-12)^2 - 1 is 2^-11 + 2^-24, and the 2^-24 is lost
  // if the square is rounded to a float before the subtraction. An infinite result does not imply
  // a report: the rows with 3e38 and {2, 2} expect infinities and VecStatusOk.
  expectCases<C>({
      {_qorcMul, {1 + 0x1p-12f, 1}, {1 + 0x1p-12f, 1}, {0x1p-11f + 0x1p-24f, 2 + 0x1p-11f}},
      {_qorcMul, {1e30f, 1e30f}, {1e10f, 1e10f}, {0, kInfS}, kOverflow},
      {_qorcMul, {3e38f, 0}, {2, 2}, {kInfS, kInfS}},
      {_qorcMulByConj, {0x1p127f, 0x1p127f}, {2, 0.5}, {kInfS, 0x3p126f}, kOverflow},
      {_qorcMulByConj, {3e38f, 0}, {2, 2}, {kInfS, -kInfS}},
      {_qorcDiv, {1, 2}, {3, 4}, {0.44f, 0.08f}},
      {_qorcDiv, {1, 2}, {kLeast, kLeast}, {kInfS, kInfS}, kOverflow},
      {_qorcDiv, {0, 1}, {kLeast, 0}, {0, kInfS}},
      {_qorcDiv, {3e38f, 3e38f}, {kInfS, -kInfS}, {0, 0}},
  });
  // Some rows fix which path was taken, not only the value. {0, 1e300} times {1e300, 0} is
  // reported by _qorzMul but not by _qorzMulByConj. Scaling 0.1 and 0.3 by 2^600 leaves the true
  // quotient alone, yet moves the last digit from 0.4000000000000001 to 0.4.
  expectCases<Z>({
      {_qorzMul, {1 + 0x1p-30, 1}, {1 - 0x1p-30, 1}, {-0x1p-60, 2}},
      {_qorzMul, {1e300, 2e300}, {3e10, 4e10}, {-kInf, kInf}, kOverflow},
      {_qorzMul, {0, 1e300}, {1e300, 0}, {0, kInf}, kOverflow},
      {_qorzMul, {0, 1e-200}, {1, 1e-200}, {-0.0, 1e-200}},
      {_qorzMul, {1e-200, 1e-200}, {-1e-200, 2e-200}, {-0.0, 0}},
      {_qorzMulByConj, {1e300, 1e300}, {1e300, -1e300}, {0, kInf}, kOverflow},
      {_qorzMulByConj, {0, 1e300}, {1e300, 0}, {0, kInf}},
      {_qorzMulByConj, {1e-200, 0}, {1, 1e-200}, {1e-200, -0.0}},
      {_qorzDiv, {0.1, 0.1}, {0.1, 0.3}, {0.4000000000000001, -0.2}},
      {_qorzDiv, {0.1 * 0x1p600, 0.1 * 0x1p600}, {0.1 * 0x1p600, 0.3 * 0x1p600}, {0.4, -0.2}},
      {_qorzDiv, {1, 1}, {1e-310, 1e-310}, {kInf, 0}, kOverflow},
      {_qorzDiv, {1e-160, 2e-160}, {1e150, 1e150}, {1.5e-310, 5e-311}},
      {_qorzDiv, {1e308, 1e-300}, {1e-310, 0}, {kInf, 10000000000.00003}},
      {_qorzDiv, {1, -0.0}, {-49, 0}, {1 / -49.0, 0}},
      {_qorzDiv, {0, 1e300}, {1e300, 1e300}, {0.5, 0.5}},
      {_qorzDiv, {1.5e308, 1.5e308}, {kInf, kInf}, {0, 0}},
  });
}

TEST(ComplexProducts, ZerosInfinitiesAndNans) {
  // Plain arithmetic does not explain all of these. For {2, -3} times {kInf, kInf} the imaginary
  // part would be inf - inf, a NaN, but the table wants -kInf, the sign of 2 - 3. An infinite
  // divisor gives zeros even beside a NaN.
  expectCases<Z>({
      {_qorzMul, {kInf, 2}, {3, 4}, {kInf, kInf}},
      {_qorzMul, {2, -3}, {kInf, kInf}, {kInf, -kInf}},
      {_qorzMul, {2, kInf}, {2, kInf}, {-kInf, kNan}},
      {_qorzMul, {kNan, -kInf}, {3, 4}, {kInf, -kInf}},
      {_qorzMul, {0, 0}, {kInf, 2}, {kNan, kNan}},
      {_qorzMul, {kInf, 1}, {kNan, 1}, {kNan, kNan}},
      {_qorzMulByConj, {kInf, 2}, {3, 4}, {kInf, -kInf}},
      {_qorzMulByConj, {2, -3}, {kInf, kInf}, {-kInf, -kInf}},
      {_qorzDiv, {1, 1}, {-0.0, 0}, {-kInf, -kInf}},
      {_qorzDiv, {1, 0}, {0, 0}, {kInf, kNan}},
      {_qorzDiv, {0, 0}, {0, 0}, {kNan, kNan}},
      {_qorzDiv, {kNan, 1}, {0, 0}, {kNan, kNan}},
      {_qorzDiv, {kInf, kNan}, {0, 0}, {kInf, kNan}},
      {_qorzDiv, {3, 0}, {0, 2}, {0, -1.5}},
      {_qorzDiv, {kInf, 1}, {1, 1}, {kInf, -kInf}},
      {_qorzDiv, {kInf, 1}, {kNan, 1}, {kNan, kNan}},
      {_qorzDiv, {1, -1}, {kInf, 0}, {0, -0.0}},
      {_qorzDiv, {1, 2}, {-kNan, kInf}, {0, -0.0}},
      {_qorzDiv, {kInf, 1}, {kInf, 1}, {kNan, kNan}},
  });
  // The precisions come to their zeros in different ways.
  const auto points = grid({0.0f, 1.0f, kInfS, kDefaultNan<float>});
  const std::pair<Entry<C>, Entry<Z>> functions[] = {
      {_qorcMul, _qorzMul}, {_qorcMulByConj, _qorzMulByConj}, {_qorcDiv, _qorzDiv}};
  for (const auto& [single, twice] : functions) {
    for (const C a : points) {
      for (const C b : points) {
        const Result<C> r = run(single, a, b);
        // The finite parts are only 0 and 1, so finite results such as 1 / (1 + i) = 0.5 - 0.5i
        // are exact in both precisions, and widening the float result is a fair comparison. The
        // status has to match too.
        ASSERT_EQ(run(twice, {a.re, a.im}, {b.re, b.im}),
                  (Result<Z>{{r.value.re, r.value.im}, r.status}))
            << a << ", " << b;
      }
    }
  }
}

TEST(ComplexDiv, LastBitDependsOnThePartnerInWholeFoursOnly) {
  for (const int n : {2, 4, 7, 39}) {
    for (int zero = 0; zero < n; ++zero) {
      std::vector<Z> r(n, {-6.9, -7.5}), b(n, {-6.5, -4.3});
      b[zero] = {0, 0};
      // Divides in place, so the kernel must have read an element before it writes over it.
      _qorzDiv(n, r.data(), b.data(), r.data());
      std::vector<Z> expected(n, {1.2693447481066842, 0.31412578202173197});
      // Within whole fours, zero ^ 1 is the other member of the pair: 2 goes with 3. With n = 7
      // only indices 0 to 3 count, and with n = 2 none do, so a zero in the tail leaves its
      // neighbours alone.
      if (zero < n / 4 * 4) expected[zero ^ 1].re = 1.2693447481066844;
      expected[zero] = {-kInf, -kInf};
      EXPECT_EQ(r, expected) << zero << " of " << n;
    }
  }
}

// The x87 unit, which takes over beside a zero, rounds to nearest whatever the caller has set.
TEST(ComplexMulByConj, LastBitDependsOnThePartner) {
  const struct {
    int n, zero;
    // The elements whose last bit changes when the one at index zero is a zero. In a tail of
    // three, a zero in the first place affects both others, as in {39, 36}.
    std::vector<int> partners;
  } cases[] = {{2, 1, {0}}, {3, 0, {1, 2}}, {3, 1, {0}},
               {5, 0, {1}}, {39, 14, {15}}, {39, 36, {37, 38}}};
  for (const auto& [n, zero, partners] : cases) {
    // The true product is 1 + 1e-20. Rounded upward it becomes 1 + DBL_EPSILON, and rounded to
    // nearest it is 1, so the real part tells which unit computed it.
    std::vector<Z> r(n, {1, 1e-10}), expected(n, {1 + DBL_EPSILON, 0});
    r[zero] = expected[zero] = {0, 0};
    for (const int i : partners) expected[i].re = 1;
    underControl(kUpward, [&] { _qorzMulByConj(r.size(), r.data(), r.data(), r.data()); });
    EXPECT_EQ(r, expected) << zero << " of " << n;
  }
}

TEST(ComplexProducts, FollowTheCallersControlButForZMul) {
  const auto x = scattered(1e-320, 1e308, 50, 1), y = scattered(0.1, 10.0, 50, 2);
  expectControlWithoutEffect(_qorzMul, x, y);
  for (const Entry<Z> entry : {_qorzMulByConj, _qorzDiv}) {
    const Trial trial(entry, x, x);
    expectControlKept([&] { trial.together(); });
    std::vector<Z> coarse;
    // 0xC7F sets the x87 to 24-bit precision and truncation. The results must not change, so the
    // kernels cannot rely on the control word they find.
    underControl({.x87 = 0xC7F}, [&] { coarse = trial.together(); });
    EXPECT_EQ(coarse, trial.together());
  }
  underControl(kUpward, [] {
    expectCases<C>({{_qorcMul, {1, 1e-10f}, {1, -1e-10f}, {1 + FLT_EPSILON, 0}}});
    // Upward means towards +infinity, so a negative product shrinks: 0.1 * -3 gives -0.3 here,
    // where rounding to nearest gives -0.30000000000000004.
    expectCases<Z>({{_qorzDiv, {DBL_MAX, 1}, {kInf, kInf}, {0, -0.0}},
                    {_qorzMulByConj, {0.1, 0}, {0, 3}, {0, -0.3}}});
  });
  underControl(kFlushToZero, [] {
    // The sum of squares is 2^1023, whose reciprocal 2^-1023 is subnormal. A kernel that formed it
    // under this control would get 0 instead of 1.
    expectCases<Z>({{_qorzDiv, {0x1p511, 0x1p511}, {0x1p511, 0x1p511}, {1, 0}},
                    {_qorzDiv, {1e-310, 0}, {1, 0}, {0, 0}}});
    const auto a = scattered(0x1p470, 0x1p512, 5000, 1), b = scattered(0x1p470, 0x1p512, 5000, 2);
    EXPECT_WITHIN(1.5, worstError(_qorzDiv, quotient, a, b));
  });
  // Stays in force to the end of the test. The two products differ under it: Mul takes 1e-310 for
  // zero, while MulByConj still gives 2 * 2^-1000 = 2^-999.
  const FlushedDenormals flushed;
  expectCases<Z>({{_qorzMul, {1e-310, 1e-310}, {1e300, 1e300}, {0, 0}},
                  {_qorzMulByConj, {0x1p-1070, 0x1p-1070}, {0x1p70, 0x1p70}, {0x1p-999, 0}}});
}

// Powers of two, so that no last bit is in doubt.
template <class T>
void expectSameEverywhere(std::initializer_list<Entry<Complex<T>>> entries, T tiny, T huge) {
  std::vector<Complex<T>> x = grid<T>({2, huge}), y(x.rbegin(), x.rend());
  // The two lists are paired by position, so an addition to one needs its partner in the other.
  x.insert(x.end(), {{kInfinity<T>, 1}, {0, huge}, {huge, huge}, {4, 0}, {1, -2}});
  y.insert(y.end(), {{1, 1}, {huge, 0}, {tiny, tiny}, {0, 2}, {-8, 0}});
  x.insert(x.end(), 20, {2, 4});
  y.insert(y.end(), 20, {1, -1});
  for (const auto entry : entries) expectSameAtEveryLength(entry, x, y);
}

TEST(ComplexProducts, AreTheSameEverywhere) {
  expectSameEverywhere<float>({_qorcMul, _qorcMulByConj, _qorcDiv}, 0x1p-140f, 0x1p126f);
  expectSameEverywhere<double>({_qorzMul, _qorzMulByConj, _qorzDiv}, 0x1p-1060, 0x1p1022);
}

}  // namespace
}  // namespace rud
