// The elementary functions of one complex number.
#include <gtest/gtest.h>

#include <cfenv>
#include <string>

#include "tests/support/arguments.h"
#include "tests/support/control.h"
#include "tests/support/ulp.h"
#include "vecmath/complex/scalar/routines.h"

namespace rud {
namespace {

using Z = Complex<double>;
using Routine = Z (*)(Z);

// The sign bit of kNan is clear and that of -kNan is set. The difference matters, because some
// results below take their sign from a NaN argument.
constexpr double kInf = kInfinity<double>, kNan = std::numeric_limits<double>::quiet_NaN();
constexpr double kLeast = 5e-324;
constexpr double kHalfPi = 1.5707963267948966;

const struct Function {
  const char* name;
  Routine routine;
  __complex128 (*exact)(__complex128);
} kFunctions[] = {
    {"exp", ComplexExp, cexpq},       {"cosh", ComplexCosh, ccoshq},
    {"sinh", ComplexSinh, csinhq},    {"tanh", ComplexTanh, ctanhq},
    {"cos", ComplexCos, ccosq},       {"sin", ComplexSin, csinq},
    {"tan", ComplexTan, ctanq},       {"log", ComplexLog, clogq},
    {"log10", ComplexLog10, clog10q}, {"sqrt", ComplexSqrt, csqrtq},
    {"acos", ComplexAcos, cacosq},    {"acosh", ComplexAcosh, cacoshq},
    {"asin", ComplexAsin, casinq},    {"asinh", ComplexAsinh, casinhq},
    {"atan", ComplexAtan, catanq},    {"atanh", ComplexAtanh, catanhq},
};

// The parts are set one by one because building the number by arithmetic, as re + im * i, could
// turn an infinity into a NaN or lose the sign of a zero.
__complex128 exactAt(const Function& f, Z z) {
  __complex128 argument;
  __real__ argument = z.re;
  __imag__ argument = z.im;
  return f.exact(argument);
}

// Seventeen digits tell any two doubles apart, and -0 is printed with its sign, so equal texts
// mean equal numbers.
std::string text(Z z) {
  char line[80];
  std::snprintf(line, sizeof line, "(%.17g, %.17g)", z.re, z.im);
  return line;
}

// To the last bit, but any NaN is as good as another.
bool same(Z a, Z b) {
  // Comparing bits keeps 0 and -0 apart, which == would not. A NaN in x where y is a number fails,
  // since the bits differ.
  const auto equal = [](double x, double y) { return isNan(y) ? isNan(x) : bits(x) == bits(y); };
  return equal(a.re, b.re) && equal(a.im, b.im);
}

TEST(ComplexScalar, EachPartIsNearlyRoundedCorrectly) {
  const std::vector<Z> all = hardArguments(500);
  for (const Function& f : kFunctions) {
    SCOPED_TRACE(f.name);
    Worst<double> largest;
    for (const Z z : all) {
      const Z w = f.routine(z);
      const __complex128 exact = exactAt(f, z);
      // The worse of the two parts counts, so a tiny part beside a large one must be as accurate
      // in its own last place.
      largest.take(std::max(ulpError(w.re, crealq(exact)), ulpError(w.im, cimagq(exact))), z.re,
                   z.im);
    }
    EXPECT_WITHIN(0.502, largest);
  }
}

// Beside a NaN or at an infinite angle the C standard leaves some signs open.
const struct {
  Routine routine;
  Z z, result;
} kOwnValues[] = {
    {ComplexExp, {-kInf, kInf}, {0, 0}},          {ComplexExp, {-kInf, -kInf}, {0, -0.0}},
    {ComplexExp, {-kInf, -kNan}, {0, 0}},         {ComplexCosh, {0, kInf}, {kNan, 0}},
    {ComplexCosh, {0, -kInf}, {kNan, -0.0}},      {ComplexCosh, {-0.0, kInf}, {kNan, -0.0}},
    {ComplexCosh, {0, kNan}, {kNan, -0.0}},       {ComplexCosh, {-0.0, kNan}, {kNan, 0}},
    {ComplexCosh, {kNan, -0.0}, {kNan, -0.0}},    {ComplexSinh, {-0.0, kInf}, {-0.0, kNan}},
    {ComplexSinh, {-kInf, kInf}, {-kInf, kNan}},  {ComplexSinh, {-kInf, kNan}, {-kInf, kNan}},
    {ComplexTanh, {-kInf, -kInf}, {-1, -0.0}},    {ComplexTanh, {kInf, -kNan}, {1, 0}},
    {ComplexSin, {kInf, 0}, {kNan, 0}},           {ComplexSqrt, {-kInf, -kNan}, {kNan, kInf}},
    {ComplexAcos, {-kInf, kNan}, {kNan, kInf}},   {ComplexAsinh, {-kNan, -kInf}, {kInf, kNan}},
    {ComplexAsin, {kInf, kNan}, {kNan, -kInf}},   {ComplexAtanh, {-kNan, -kInf}, {0, -kHalfPi}},
    {ComplexAtan, {kInf, kNan}, {kHalfPi, -0.0}},
};

TEST(ComplexScalar, SignsThatTheStandardLeavesOpen) {
  for (const auto& c : kOwnValues) {
    EXPECT_TRUE(same(c.routine(c.z), c.result)) << "case " << &c - kOwnValues;
  }
  EXPECT_FALSE(isNegative(ComplexCos({1, -kNan}).re));
  EXPECT_FALSE(isNegative(ComplexSin({1, -kNan}).im));
  // The imaginary part of the tangent follows the sign of the NaN, as this line and the next show
  // together.
  EXPECT_TRUE(isNegative(ComplexTan({1, -kNan}).im));
  EXPECT_FALSE(isNegative(ComplexTan({1, kNan}).im));
}

// Here the reference keeps a part that we give as a NaN.
bool givesNans(Routine routine, Z z) {
  // Both parts have to be NaNs in these cases, as the caller asks this for each part. The test for
  // ComplexTan is that for ComplexTanh with the parts exchanged, since tan(z) = -i tanh(iz).
  if (routine == ComplexTanh) return isZero(z.re) && !std::isfinite(z.im);
  if (routine == ComplexTan) return isZero(z.im) && !std::isfinite(z.re);
  return routine == ComplexAcosh && isZero(z.re) && isNan(z.im);
}

TEST(ComplexScalar, ZerosInfinitiesNansAndCuts) {
  for (const Function& f : kFunctions) {
    for (const Z z : specialArguments()) {
      const __complex128 exact = exactAt(f, z);
      const Z w = f.routine(z);
      // With a NaN on either side the signs are not compared, not even that of the part that is a
      // number. The table above fixes those that matter.
      const bool signsAreOpen = isNan(z.re) || isNan(z.im) || isNan(w.re) || isNan(w.im);
      const auto agrees = [&](double part, Quad exactPart) {
        if (givesNans(f.routine, z)) return isNan(part);
        // The errors are taken between magnitudes, so the sign needs this check of its own. It
        // also tells -0 from 0.
        return (signsAreOpen || isNegative(part) == (signbitq(exactPart) != 0)) &&
               ulpError(std::fabs(part), fabsq(exactPart)) <= 0.502;
      };
      EXPECT_TRUE(agrees(w.re, crealq(exact)) && agrees(w.im, cimagq(exact)))
          << f.name << text(z) << " = " << text(w);
    }
  }
}

TEST(ComplexScalar, KnownAnswers) {
  // Several rows fail if a factor is formed too early. e^709.8 alone exceeds DBL_MAX, but times
  // cos 0.5 it is 1.6e308. The square root of 1 + 2^-1070 i keeps an imaginary part of half that
  // size, 2^-1071, and the real part of asinh near i is the root of kLeast, 2.2e-162.
  const struct {
    Routine routine;
    Z z, result;
  } cases[] = {
      {ComplexExp, {1, 1e300}, {-1.5640616124819073, -2.2232335395300122}},
      {ComplexExp, {709.8, 0.5}, {1.605133799673879e308, 8.768885912942642e307}},
      {ComplexExp, {-745, 1}, {0, 0}},
      {ComplexExp, {-30, 1e-300}, {9.357622968840175e-14, 9.357622969e-314}},
      {ComplexLog, {0.6, 0.8}, {2.2204460492503132e-17, 0.9272952180016123}},
      {ComplexLog10, {10, 0}, {1, 0}},
      {ComplexSqrt, {-3, -4}, {1, -2}},
      {ComplexSqrt, {1, 0x1p-1070}, {1, 0x1p-1071}},
      {ComplexAcos, {-3, -0.1}, {3.1062547893751375, 1.763409543539737}},
      {ComplexAcosh, {-0.7, 0.2}, {0.2680451316448654, 2.312553618703814}},
      {ComplexAsinh, {kLeast, 1}, {2.2227587494850775e-162, kHalfPi}},
      {ComplexAsin, {-1e300, 1e300}, {-0.7853981633974483, 691.8152486690536}},
      {ComplexAtanh, {1, 1e-9}, {10.708206508753179, 0.7853981636474483}},
      {ComplexAtanh, {0.6, 0.8}, {0.34657359027997264, 0.7853981633974483}},
      {ComplexAtan, {1e5, 3e5}, {1.5707953267948966, 3.000000000006e-06}},
  };
  for (const auto& c : cases) EXPECT_EQ(text(c.routine(c.z)), text(c.result)) << text(c.z);
  // |z|^2 - 1 cancels to 2^-121.
  EXPECT_EQ(ComplexLog({0x1.fffffffffc7cp-1, 0x1.dfffffffff2d1p-20}).re, 2.5538664512319791e-37);
}

TEST(ComplexScalar, PowerIsTheExponentialOfAProductInDouble) {
  // The rounding of the logarithm shows in the results. For i^2 the exponent is twice the double
  // nearest to pi/2, whose sine is 1.2246467991473532e-16 and not 0. Zero to the power zero is a
  // NaN because the product is -inf * 0.
  const struct {
    Z a, b, result;
  } cases[] = {
      {{0, 1}, {2, 0}, {-1, 1.2246467991473532e-16}},
      {{0, 1}, {0, 1}, {0.20787957635076193, 0}},
      {{-4, -0.0}, {0.5, 0}, {1.2246467991473532e-16, -2}},
      {{3, 4}, {0, 0}, {1, 0}},
      {{0, 0}, {2, 0}, {0, 0}},
      {{0, 0}, {0, 0}, {kNan, kNan}},
      {{1e300, 1e300}, {3, 0}, {-kInf, kInf}},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(same(ComplexPow(c.a, c.b), c.result)) << text(c.a) << text(ComplexPow(c.a, c.b));
  }
}

int flagsOf(Routine routine, Z z) {
  std::feclearexcept(FE_ALL_EXCEPT);
  routine(z);
  // Inexact is left out because nearly any rounded result raises it.
  return std::fetestexcept(FE_ALL_EXCEPT & ~FE_INEXACT);
}

// Callers may have exceptions unmasked: no flag may come from a value on the way.
TEST(ComplexScalar, FlagsGoWithTheResult) {
  for (const Function& f : kFunctions) {
    for (const Z z : specialArguments()) {
      SCOPED_TRACE(f.name + text(z));
      const Z w = f.routine(z);
      const int flags = flagsOf(f.routine, z);
      const auto either = [](Z c, int kind) {
        return std::fpclassify(c.re) == kind || std::fpclassify(c.im) == kind;
      };
      const bool finite = !either(z, FP_NAN) && !either(z, FP_INFINITE);
      // Separates the two ways to an infinity from a finite argument. The poles, such as log at 0
      // or atanh at 1, lie within this square, while an overflow, such as exp at 1000, needs a
      // larger argument.
      const bool pole = std::fabs(z.re) <= 1 && std::fabs(z.im) <= 1;
      int expected = 0;
      if (finite && either(w, FP_INFINITE)) expected |= pole ? FE_DIVBYZERO : FE_OVERFLOW;
      // Only a NaN that the function itself creates is invalid. One passed in goes through
      // quietly.
      if (either(w, FP_NAN) && !either(z, FP_NAN)) expected |= FE_INVALID;
      if (either(w, FP_SUBNORMAL)) expected |= FE_UNDERFLOW;
      int open = 0;
      // A zero may be exact, as in log 1, or the remains of an underflow, so either state of the
      // flag is accepted. The bits in open are masked out of both sides of the comparison.
      if (finite && either(w, FP_ZERO)) open |= FE_UNDERFLOW;
      if (either(z, FP_NAN) && either(z, FP_INFINITE)) open |= FE_INVALID;
      EXPECT_EQ(flags & ~open, expected & ~open);
    }
  }
  // These two zeros can only come from underflow, so here the flag that the loop leaves open is
  // required.
  EXPECT_EQ(flagsOf(ComplexExp, {-3000, 2}), FE_UNDERFLOW);
  EXPECT_EQ(flagsOf(ComplexTanh, {3000, 2}), FE_UNDERFLOW);
}

TEST(ComplexScalar, FlushingChangesNothing) {
  std::vector<Z> all = hardArguments(500);
  for (const Z z : specialArguments()) all.push_back(z);
  for (const Function& f : kFunctions) {
    std::vector<Z> flushed;
    // 0x8040 turns on both flushing of subnormal results and reading of subnormal arguments as
    // zeros. The results are only collected here and compared outside, under the usual control.
    underControl({.mxcsr = 0x1F80 | 0x8040}, [&] {
      for (const Z z : all) flushed.push_back(f.routine(z));
    });
    for (std::size_t i = 0; i < all.size(); ++i) {
      ASSERT_TRUE(same(flushed[i], f.routine(all[i]))) << f.name << text(all[i]);
    }
  }
}

TEST(ComplexScalar, SquareRootFollowsTheRoundingDirection) {
  // kRoot has 26 significant bits, so its square fits a double exactly and the root must come back
  // exactly even when truncating. kAbove is the double just above the square root of 2, which is
  // each part of the root of 4i.
  constexpr double kRoot = 0x1.3456788p0, kAbove = 1.4142135623730951;
  Z exact, down, up;
  // 0xF7F truncates and 0xB7F, further down, rounds upward, both at the full 64-bit precision of
  // the x87.
  underControl({.x87 = 0xF7F}, [&] {
    exact = ComplexSqrt({-kRoot * kRoot, 0});
    down = ComplexSqrt({0, 4});
  });
  underControl({.x87 = 0xB7F}, [&] { up = ComplexSqrt({0, 4}); });
  EXPECT_EQ(exact.im, kRoot);
  EXPECT_EQ(down.re, std::nextafter(kAbove, 0));
  EXPECT_EQ(up.re, kAbove);
}

}  // namespace
}  // namespace rud
