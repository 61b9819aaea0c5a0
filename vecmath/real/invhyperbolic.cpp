// The inverse hyperbolic functions, all by a logarithm:
//
//   asinh x = ln(x + sqrt(x^2 + 1)),   acosh x = ln(x + sqrt(x^2 - 1)),
//   atanh x = ln(1 + 2x/(1 - x)) / 2.
//
// Double: the logarithm's argument in two parts. Single: in double.
//
// Worst error measured: double 0.508 ulp, single 0.513 ulp.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/real/log.h"
#include "vecmath/real/roots.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

// ---- Double ----

constexpr double kSmall = 0x1p-28;  // below it asinh x and atanh x round to x
constexpr double kLarge = 0x1p500;  // from here on squares leave the range of the logarithm

// A quiet NaN with a clear sign bit, so that copySign can give it the sign of an argument.
constexpr double kInvalid = fromBits<double>(0x7FFFFFFFFFFFFFFF);

// a + b for a >= b.
inline Sum sumOf(Sum a, Doubles b) {
  // The rounding error of a.high + b goes to the low part, which is why the larger number has to
  // come first.
  const Sum sum = exactSum(a.high, b);
  return {sum.high, sum.low + a.low};
}

// asinh x and acosh x for large x.
double lnOfTwice(double x) {
  // From 2^500 on, adding or subtracting 1 doesn't change the rounded square, so the root is x and
  // the result ln 2x. As ln x + ln 2 it can't overflow, while 2x would from 2^1023 on. ln x is at
  // least 346 here, so ln 2 as one double is exact enough.
  constexpr double kLn2 = 0x1.62e42fefa39efp-1;
  return rounded(sumOf(lnDouble(splat(x)), splat(kLn2)))[0];
}

struct DoubleAsinh {
  static constexpr const char* kName = "vdAsinh";
  static int confine(Doubles& x) { return setAside(x, beyond(x, kLarge)); }
  static Sum first(Doubles x) {
    const Doubles a = magnitude(x);
    const Square a2 = squared(a);
    // The root exceeds a, as sumOf requires.
    return sumOf(rootOf(onePlus({a2.high, a2.low}), a * a + 1.0), a);
  }
  static Doubles second(Doubles x, const Sum& argument) {
    const Doubles a = magnitude(x);
    // Below 2^-28 the next term of the series, x^3/6, is less than 2^-58 of x. Taking the
    // magnitude itself also keeps the sign of a zero.
    return copySign(select(a < kSmall, a, rounded(lnDouble(argument))), x);
  }
  static Outcome<double> careful(double x) {
    if (isNan(x)) return {quieted(x)};
    if (isInfinite(x)) return {x};
    return {copySign(lnOfTwice(copySign(x, 1.0)), x)};
  }
};

struct DoubleAcosh {
  static constexpr const char* kName = "vdAcosh";
  // 1 is left to careful, which returns its exact 0.
  static int confine(Doubles& x) { return setAside(x, outside(x, 1 + 0x1p-52, kLarge), 2); }
  static Sum first(Doubles x) {
    // x^2 - 1 keeps its digits where x is almost 1: only the square of the lower part is rounded.
    const Doubles upper = upperPart(x), lower = x - upper;
    // For x = 1 + 2^-52 with upper = 1 this gives 0 + 2^-51, and lower * lower adds the 2^-104
    // that a rounded x * x would lose.
    const Sum less = exactSum(upper * upper - 1.0, (upper + upper) * lower);
    const Sum root = rootOf({less.high, less.low + lower * lower}, (x - 1.0) * (x + 1.0));
    // sumOf doesn't fit here, since x is larger than the two-part root.
    const Sum sum = exactSum(x, root.high);
    return {sum.high, sum.low + root.low};
  }
  static Doubles second(Doubles, const Sum& argument) { return rounded(lnDouble(argument)); }
  static Outcome<double> careful(double x) {
    // NaNs must go first: they fail both comparisons below and would end in the logarithm.
    if (isNan(x)) return {isNegative(x) ? kInvalid : quieted(x)};
    if (x < 1) return {kInvalid, VecStatusDomain};
    if (x == 1) return {0};
    // Only numbers from 2^500 on get here.
    return {isInfinite(x) ? x : lnOfTwice(x)};
  }
};

struct DoubleAtanh {
  static constexpr const char* kName = "vdAtanh";
  static int confine(Doubles& x) { return setAside(x, beyond(x, 1), 0); }
  static Sum first(Doubles x) {
    const Doubles a = magnitude(x), rest = 1.0 - a, upper = upperPart(rest);
    // The divisor's two parts make up for the rounding of 1 - a: with a = 2^-28 + 2^-60, rest is 1
    // - 2^-28, yet the parts still add up to 1 - a.
    return onePlus(quotient({a + a, splat(0.0)}, {upper, (1.0 - upper) - a}, 1.0 / rest));
  }
  static Doubles second(Doubles x, const Sum& argument) {
    const Doubles a = magnitude(x);
    return copySign(select(a < kSmall, a, 0.5 * rounded(lnDouble(argument))), x);
  }
  static Outcome<double> careful(double x) {
    if (magnitudeBits(x) == bits(1.0))
      return {copySign(kInfinity<double>, x), VecStatusSingularity};
    // A NaN argument isn't a domain error, but it too is replaced by kInvalid, with its sign kept.
    return {copySign(kInvalid, x), isNan(x) ? VecStatusOk : VecStatusDomain};
  }
};

// ---- Single ----

struct SingleAsinh {
  static constexpr const char* kName = "vsAsinh";
  // Finite singles all stay in the lanes, because their squares are below 2^256 in double.
  static int confine(Floats& x) { return setAside(x, beyond(x, kInfinity<float>)); }
  static Halves<> first(Floats x) {  // less 1
    return inHalves(magnitude(x), [](Doubles a) {
      const Doubles root = squareRoot(a * a + 1.0);
      // Taking 1 from the root first saves the digits of a small a: for a = 2^-30 the root is 1
      // and the sum exactly a.
      return a + (root - 1.0);
    });
  }
  static Floats second(Floats x, const Halves<>& argument) {
    return copySign(narrow(argument, log1pSingle), x);
  }
  static Outcome<float> careful(float x) { return {isNan(x) ? quieted(x) : x}; }
};

struct SingleAcosh {
  static constexpr const char* kName = "vsAcosh";
  // Unlike in double, 1 stays in the lanes: its root is 0 and the logarithm's argument 1.
  static int confine(Floats& x) { return setAside(x, outside(x, 1, kInfinity<float>), 2); }
  static Halves<> first(Floats x) {
    return inHalves(x, [](Doubles x) {
      // The square of a single has at most 48 bits and so is exact; near 1 the subtraction cancels
      // no rounded digits.
      const Doubles root = squareRoot(x * x - 1.0);
      return x + root;
    });
  }
  static Floats second(Floats, const Halves<>& argument) {
    // Above 1 the argument is at least about 1 + 2^-11, so one double holds enough digits without
    // the detour over log1p.
    return narrow(lnSingle(argument.lower), lnSingle(argument.upper));
  }
  static Outcome<float> careful(float x) {
    if (isNan(x)) return {quieted(x)};
    // This can only be infinity.
    if (x > 1) return {x};
    return {fromBits<float>(0x7FFFFFFF), VecStatusDomain};
  }
};

struct SingleAtanh {
  static constexpr const char* kName = "vsAtanh";
  static int confine(Floats& x) { return setAside(x, beyond(x, 1), 0); }
  static Halves<> first(Floats x) {  // less 1
    // For a = 0.5 this is 2, and ln(1 + 2) / 2 = 0.549.
    return inHalves(magnitude(x), [](Doubles a) { return (a + a) / (1.0 - a); });
  }
  static Floats second(Floats x, const Halves<>& argument) {
    const Floats ln = narrow(argument, log1pSingle);
    return copySign(ln * 0.5f, x);
  }
  static Outcome<float> careful(float x) {
    // Here a NaN keeps its own pattern, unlike in DoubleAtanh.
    if (isNan(x)) return {quieted(x)};
    if (magnitudeBits(x) == bits(1.0f))
      return {copySign(kInfinity<float>, x), VecStatusSingularity};
    return {copySign(fromBits<float>(0x7FC00001), x), VecStatusDomain};
  }
};

}  // namespace

RUD_UNARY(d, Asinh, keepingKernelOf<DoubleAsinh>, 76.4f);
RUD_UNARY(s, Asinh, kernelOf<SingleAsinh>, 34.8f);
RUD_UNARY(d, Acosh, keepingKernelOf<DoubleAcosh>, 67.92f);
RUD_UNARY(s, Acosh, keepingKernelOf<SingleAcosh>, 36.27f);
RUD_UNARY(d, Atanh, keepingKernelOf<DoubleAtanh>, 82.19f);
RUD_UNARY(s, Atanh, keepingKernelOf<SingleAtanh>, 33.77f);

}  // namespace rud
