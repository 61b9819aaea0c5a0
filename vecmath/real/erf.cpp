// erf and erfc.
//
// erf(x) for x >= 0 is a number close to it, x itself or one from the table, plus a polynomial for
// each sixteenth of x. erfc(x) for x >= 0 is e^(-x^2) * U(x), the exponential as
// 2^(k + j/256) * e^r and U as a polynomial for each piece of x; for x < 0 it is 2 - erfc(-x).
//
// Worst error measured: double erf 0.586 ulp, erfc 0.57 ulp, single 0.505 ulp.

#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

#include "tables/erf.inc"

// ---- erf ----

RUD_LOOP double timesTwoOverRootPi(double x) {
  return static_cast<double>(x * 1.12837916709551257389615890312154517L);
}

struct DoubleErf {
  static constexpr const char* kName = "vdErf";
  static int fast(Doubles x, Doubles& y) {
    constexpr double kToSixteenth = 0x1.8p48;
    const int marked = setAside(x, nans(x));
    const Doubles a = magnitude(x), clamped = least(a, splat(6.0));
    const Doubles shifted = clamped + kToSixteenth;
    const auto row = lookUpRows(kErfRows, bits(shifted));
    const Doubles base = least(a, row[0]);
    const Doubles sum =
        base + (base * row[1] + polynomial<2, 11>(row, clamped - (shifted - kToSixteenth)));
    y = fromBits(bits(sum) | (bits(x) & kSignBit));
    // Numbers whose results may be subnormal. Only 0 among them is right already.
    const int tiny = mask(a < 0x1p-900);
    return tiny ? marked | (tiny & mask(bits(a) != 0)) : marked;
  }
  static Outcome<double> careful(double x) {
    if (isNan(x)) return {x};
    const X87Scope extended(Precision::extended);
    return {timesTwoOverRootPi(x)};
  }
};

struct SingleErf {
  static constexpr const char* kName = "vsErf";
  static int confine(Floats& x) { return setAside(x, nans(x)); }
  static constexpr auto first = halves;
  static Floats second(Floats x, const Halves<>& wide) {
    const Floats sum = narrow(wide, [](Doubles x) {
      constexpr double kToSixtyFourth = 0x1.8p46;
      const Doubles a = least(splat(255 / 64.0), magnitude(x));
      return polynomial<0, 3>(lookUpRows(kSingleErfRows, bits(a + kToSixtyFourth)), a);
    });
    return fromBits(bits(sum) | (bits(x) & INT32_MIN));
  }
  static Outcome<float> careful(float nan) { return {quieted(nan)}; }
};

// ---- erfc ----

// The fast formula's last argument: beyond it results, or the small terms in them, may be
// subnormal.
constexpr double kFastLimit = 26;

// erfc(x) = scale * lead + scale * rest for x >= 0, the scale as a pattern whose exponent field may
// be out of range. The first product is exact and the second small: only their sum rounds in
// earnest.
struct Parts {
  Longs scale;
  Doubles lead, rest;
};

inline Parts partsOfErfc(Doubles x) {
  constexpr double kSteps = 0x1.71547652b82fep+8;  // 256 / ln 2
  constexpr double kStepHigh = 0x1.62e42fef8p-9, kStepLow = 0x1.1cf79abc9e3b4p-44;
  constexpr double kToInteger = 0x1.8p52;

  // e^(-x^2) = 2^(steps/256) * e^r
  const Square square = squared(x);
  const Doubles shifted = kToInteger - square.high * kSteps, steps = shifted - kToInteger;
  const Longs n = bits(shifted);
  const Pairs power = lookUp(kPowerRows, n, 255);
  const Doubles r =
      power.first - ((square.high + steps * kStepHigh) + (steps * kStepLow + square.low));
  const Doubles r2 = r * r;
  const Doubles growth = (r * kExpm1[0] + r2 * kExpm1[1]) + r2 * (r * kExpm1[2] + r2 * kExpm1[3]);

  const auto row = lookUpRows(kErfcRows, pieceOf<5>(x + 0.5));
  const Doubles rest = polynomial<2, 10>(row, x - row[0]);
  return {bits(power.second) + (n << 44), row[1], rest + (row[1] + rest) * growth};
}

// For results near the smallest numbers: extended precision holds them until the last rounding.
RUD_LOOP double erfcAtTheEnd(double x) {
  const Parts parts = partsOfErfc(splat(x));
  const long double scale = fromBits<double>(parts.scale[0] + (std::int64_t{64} << 52));
  return static_cast<double>((scale * parts.lead[0] + scale * parts.rest[0]) * 0x1p-64L);
}

struct DoubleErfc {
  static constexpr const char* kName = "vdErfc";
  static constexpr double kLastNormal = 0x1.a8b12fc6e4891p+4;  // results beyond it are subnormal
  static constexpr double kZero = 0x1.b39ddp+4;                // from here on they are 0

  static int confine(Doubles& x) { return setAside(x, outside(x, -kInfinity<double>, kFastLimit)); }
  static Parts first(Doubles x) { return partsOfErfc(least(magnitude(x), splat(kFastLimit))); }
  static Doubles second(Doubles x, const Parts& parts) {
    const Longs negative = x < 0;
    const Doubles whole = where(negative, splat(2.0));
    const Doubles scale = fromBits(parts.scale | (negative & kSignBit));
    return sumWith(whole, scale * parts.lead, scale * parts.rest);
  }
  static Outcome<double> careful(double x) {
    if (isNan(x)) return {quieted(x)};
    if (isInfinite(x)) return {0};
    if (x >= kZero) return {0, VecStatusUnderflow};
    const X87Scope extended(Precision::extended);
    if (x <= kLastNormal) return {erfcAtTheEnd(x)};
    return {MxcsrScope::flushes() ? 0 : erfcAtTheEnd(x), VecStatusUnderflow};
  }
};

// Single precision, computed in double with a relative error of 2e-10.
inline Doubles singleErfc(Doubles x) {
  constexpr double kWhole = 2 + 0x1p-43;  // so that results round to 2 from -3.8325067 on
  constexpr double kToStep = 0x1.8p44;
  const Doubles a = least(magnitude(x), splat(kFastLimit));
  const Doubles log2 = a * a * -0x1.71547652b82fep+0, shifted = log2 + kToStep;
  const Doubles r = log2 - (shifted - kToStep);
  const Longs n = bits(shifted);
  const Doubles power = fromBits(bits(lookUp(kSinglePowers, n, 255)) + (n << 44));
  const auto row = lookUpRows(kSingleErfcRows, pieceOf<4>(a + 0.5));
  const Doubles tail = ((r + kQuadratic1) * r + kQuadratic0) * power * polynomial<0, 5>(row, a);
  const Longs negative = x < 0;
  return where(negative, splat(kWhole)) + fromBits(bits(tail) | (negative & kSignBit));
}

struct SingleErfc {
  static constexpr const char* kName = "vsErfc";
  static constexpr float kSubnormal = 9.194549560546875f;  // from here on results are subnormal
  static constexpr float kZero = 10.054195404052734f;      // from here on they are 0

  static int confine(Floats& x) { return setAside(x, outside(x, -kInfinity<float>, kSubnormal)); }
  static constexpr auto first = halves;
  static Floats second(Floats, const Halves<>& wide) { return narrow(wide, singleErfc); }
  static Outcome<float> careful(float x) {
    if (isNan(x)) return {quieted(x)};
    if (isInfinite(x)) return {0};
    if (x >= kZero) return {0, VecStatusUnderflow};
    return {static_cast<float>(singleErfc(splat(double{x}))[0]), VecStatusUnderflow};
  }
};

}  // namespace

RUD_UNARY(d, Erf, kernelOf<DoubleErf>, 56.49f);
RUD_UNARY(s, Erf, kernelOf<SingleErf>, 22.69f);
RUD_UNARY(d, Erfc, kernelOf<DoubleErfc>, 97.69f);
RUD_UNARY(s, Erfc, kernelOf<SingleErfc>, 43.75f);

}  // namespace rud
