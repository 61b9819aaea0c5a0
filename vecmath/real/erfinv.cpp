// The inverses of erf, erfc and the normal distribution function.
//
// erfinv(x) = x * P(t) with t = 1 - |x|: P is smooth in t, and in ln t towards 0, so that a table
// has a polynomial for each eighth of a binade of t. The other two take t from the nearer end of
// their range, which is exact however small. Below the table: z^2 = L - D(L) with
// L = -ln erfc(z), and D from a small table.
//
// Worst error measured: double 0.528 ulp, single 0.503 ulp, erfinv of low accuracy 2.12 ulp.

#include <cmath>

#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/real/log.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

#include "tables/erfinv.inc"

// ---- Double ----

// (high + low) * P, m their sum, high with 26 bits like P's leading coefficient. The other parts
// are small, so that only the last sum rounds in earnest.
inline Doubles timesRow(const LaneRows<14>& row, Doubles u, Doubles m, Doubles high, Doubles low) {
  return high * row[2] + (low * row[2] + m * polynomial<3, 13>(row, u));
}

// (e - 1) * P for e from 0 to 2
inline Doubles fromEnds(const double (&table)[512][14], Doubles e) {
  const Doubles t = least(e, 2 - e), m = e - 1, high = upperPart(m);
  const auto row = lookUpRows(table, pieceOf<3>(t));
  return timesRow(row, t - row[1], m, high, e - (1 + high));
}

// Below these erfinv(x) is x * sqrt(pi)/2, rounded once.
template <class T>
constexpr T kTiny = sizeof(T) == 8 ? 0x1p-53 : 0x1p-24;
constexpr double kRootPiHalfHigh = 0.88623046875, kRootPiHalfLow = -3.543297241986351e-06;

// Extended precision holds a subnormal result until its rounding. For the others its eleven more
// bits are too few.
RUD_LOOP double timesRootPiHalf(double x) {
  if (magnitudeBits(x) < bits(0x1p-1022 / (kRootPiHalfHigh + kRootPiHalfLow))) {
    const long double wide = x;
    return static_cast<double>(wide * kRootPiHalfHigh + wide * kRootPiHalfLow);
  }
  const double scaled = x * 0x1p256, high = upperPart(splat(scaled))[0];
  const double rest = (scaled - high) * kRootPiHalfHigh + scaled * kRootPiHalfLow;
  return (high * kRootPiHalfHigh + rest) * 0x1p-256;
}

struct DoubleErfInv {
  static constexpr const char* kName = "vdErfInv";
  static int fast(Doubles x, Doubles& y) {
    // 1 - middle is exact up to the upper limit.
    const int marked = setAside(x, outside(magnitude(x), kTiny<double>, 1 - 0x1p-49), 0.5);
    const Doubles a = magnitude(x), high = upperPart(x);
    const auto row = lookUpRows(kErfInvRows, pieceOf<3>(1 - a));
    y = timesRow(row, row[0] - a, x, high, x - high);
    return marked;
  }
  static Outcome<double> careful(double x) {
    const double a = copySign(x, 1.0);
    if (isNan(x)) return {quieted(x)};
    if (a > 1) return {kDefaultNan<double>, VecStatusDomain};
    if (a == 1) return {copySign(kInfinity<double>, x), VecStatusSingularity};
    if (a == 0) return {copySign(0.0, x)};  // subnormal numbers too when the mode flushes them
    if (a > 0.5) return {copySign(fromEnds(kErfInvRows, splat(1 - a))[0], x)};
    const X87Scope extended(Precision::extended);
    return {timesRootPiHalf(x)};
  }
};

// ---- Single: in double, but for erfinv of low accuracy ----

inline Doubles quotient(Doubles t) {
  return polynomial<0, 5>(lookUpRows(kSingleErfInvRows, pieceOf<3>(t)), t);
}

struct SingleErfInv {
  static constexpr const char* kName = "vsErfInv";
  static int confine(Floats& x) { return setAside(x, outside(magnitude(x), kTiny<float>, 1), 0.5); }
  static constexpr auto first = halves;
  static Floats second(Floats, const Halves<>& wide) {
    return narrow(wide, [](Doubles x) { return x * quotient(1 - magnitude(x)); });
  }
  static Outcome<float> careful(float x) {
    if (isNan(x)) return {quieted(x)};
    if (copySign(x, 1.0f) < 1) return {static_cast<float>(x * (kRootPiHalfHigh + kRootPiHalfLow))};
    if (copySign(x, 1.0f) > 1) return {kDefaultNan<float>, VecStatusDomain};
    return {copySign(kInfinity<float>, x), VecStatusSingularity};
  }
};

struct QuickErfInv : SingleErfInv {
  static int fast(Floats x, Floats& y) {
    const int marked = setAside(x, outside(magnitude(x), kTiny<float>, 1), 0.5);
    const Floats a = magnitude(x), t = 1 - a;
    const Places<float> at(bits(t) >> 19, 511);
    const auto [c0, c1] = lookUp(kQuickErfInvRows, at);
    const auto [c2, c3] = lookUp(kQuickErfInvRows, at, 2);
    // How far t is from the middle of its piece, as a part of its binade.
    const Floats s = fromBits((bits(t) & 0x7FFFF) | 0x3F800000) - 1.03125f;
    y = x * (c0 + s * (c1 + s * (c2 + s * c3)));
    return marked;
  }
};

// ---- From the ends ----

// factor * erfcinv(e) for 0 < e < 2^-30, e = x * 2 / top
template <class T>
RUD_LOOP T farTail(T x, T top, long double factor) {
  const long double l = -lnExtended(x, top == 1 ? 1 : 0);
  constexpr int kFirst = (1023 + 4) * 4;
  const double(&row)[14] = kErfcInvTailRows[(bits(static_cast<double>(l)) >> 50) - kFirst];
  long double rest = row[13];
  for (int i = 12; i > 0; --i) rest = rest * (l - row[0]) + row[i];
  return static_cast<T>(factor * std::sqrt(l - rest));
}

// What the tables don't serve: erfcinv has top 2 and factor 1, the normal one top 1 and factor
// -sqrt 2. Subnormal numbers count under every control.
template <class T>
Outcome<T> towardsEnds(T x, T top, long double factor) {
  const T atZero = factor > 0 ? kInfinity<T> : -kInfinity<T>;
  if (isNan(x)) return {quieted(x)};
  if (isZero(x)) return {atZero, VecStatusSingularity};
  if (x == top) return {-atZero, VecStatusSingularity};
  if (isNegative(x) || x > top) return {kDefaultNan<T>, VecStatusDomain};
  const X87Scope extended(Precision::extended);
  return {farTail(x, top, factor)};
}

struct DoubleErfcInv {
  static constexpr const char* kName = "vdErfcInv";
  static int fast(Doubles x, Doubles& y) {
    const int marked = setAside(x, outside(x, 0x1p-63, 2));
    y = -fromEnds(kErfInvRows, x);
    return marked;
  }
  static Outcome<double> careful(double x) { return towardsEnds(x, 2.0, 1); }
};
struct SingleErfcInv {
  static constexpr const char* kName = "vsErfcInv";
  static int confine(Floats& x) { return setAside(x, outside(x, 0x1p-31f, 2)); }
  static constexpr auto first = halves;
  static Floats second(Floats, const Halves<>& wide) {
    return narrow(wide, [](Doubles x) { return (1 - x) * quotient(least(x, 2 - x)); });
  }
  static Outcome<float> careful(float x) {
    // 0 stands for subnormal numbers too when the mode flushes them.
    return towardsEnds(x == 0 ? 0 : x, 2.0f, 1);
  }
};

constexpr long double kRoot2 = 1.41421356237309504880168872420969808L;

struct DoubleCdfNormInv {
  static constexpr const char* kName = "vdCdfNormInv";
  static int fast(Doubles x, Doubles& y) {
    const int marked = setAside(x, outside(x, 0x1p-64, 1), 0.5);
    y = fromEnds(kNormInvRows, 2 * x);
    return marked;
  }
  static Outcome<double> careful(double x) { return towardsEnds(x, 1.0, -kRoot2); }
};
struct SingleCdfNormInv {
  static constexpr const char* kName = "vsCdfNormInv";
  static int confine(Floats& x) { return setAside(x, outside(x, 0x1p-32f, 1), 0.5); }
  static constexpr auto first = halves;
  static Floats second(Floats, const Halves<>& wide) {
    return narrow(wide, [](Doubles x) {
      constexpr double kRoot8 = 2 * kRoot2;
      return (x - 0.5) * kRoot8 * quotient(2 * least(x, 1 - x));
    });
  }
  static Outcome<float> careful(float x) { return towardsEnds(x, 1.0f, -kRoot2); }
};

}  // namespace

RUD_UNARY(d, ErfInv, kernelOf<DoubleErfInv>, 57.17f);
RUD_UNARY_HA(s, ErfInv, kernelOf<QuickErfInv>, 22.66f, kernelOf<SingleErfInv>, 57.7f);
RUD_UNARY(d, ErfcInv, loopOf<DoubleErfcInv>, 75.24f);
RUD_UNARY(s, ErfcInv, kernelOf<SingleErfcInv>, 34.26f);
RUD_UNARY(d, CdfNormInv, loopOf<DoubleCdfNormInv>, 76.18f);
RUD_UNARY(s, CdfNormInv, loopOf<SingleCdfNormInv>, 33.81f);

}  // namespace rud
