// x^y = 2^(y log2 x), for an array of exponents and for a single one.
//
// log2 x = the exponent + the logarithm of a table's number near the significand + a short series
// in w, which is what is left over. Double: the sum is kept as two numbers, with w and its square
// exact; the first of them has 26 bits, so that its product with the upper half of y is exact. The
// power of two then goes as in exp.h. Single: the same in plain double.
//
// Worst error measured: double 0.56 ulp, single 0.521 ulp, both near 1 with a huge exponent.

#include <algorithm>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/blocks.h"
#include "vecmath/lanes/lanewise.h"
#include "vecmath/lanes/sums.h"
#include "vecmath/real/exp.h"

namespace rud {
namespace {

#include "tables/pow.inc"

// ---- Double ----

constexpr std::uint64_t kFractionMask = (std::uint64_t{1} << 52) - 1;
constexpr std::uint64_t kFirst = bits(double{fromBits<float>(kFirstPiece)});

// The piece of the tables that a number belongs to. Taken from memory: the integer unit has it
// sooner than it comes out of a vector register, and all the rest waits for it.
inline Places<> piecesOf(const double* x) {
  return Places<>([x](int lane) { return (bits(x[lane]) - kFirst) >> 45 & 127; });
}

// log2|x * 2^exponent| for normal numbers. The high part has 26 bits.
inline Sum log2Of(const double* x, int exponent = 0) {
  constexpr double kToSixteenBits = 0x1.8p36;
  const UnsignedLongs fromFirst = (UnsignedLongs)magnitude(load(x)) + (bits(1.0) - kFirst);
  const Doubles whole = (Doubles)(fromFirst >> 52 | bits(0x1p52)) - (0x1p52 + 1023 - exponent);
  const Doubles z = (Doubles)((fromFirst & kFractionMask) + kFirst);
  const Places<> pieces = piecesOf(x);
  const Pairs row = lookUp(kLog2Rows, pieces);
  const Doubles tail = lookUp(kLog2Tails, pieces);

  // w = w1 + w2 = c*z - scale, without any error.
  const Doubles zHigh = (z + kToSixteenBits) - kToSixteenBits;
  const Doubles w1 = row.first * zHigh - kScale;
  const Doubles w2 = row.first * (z - zHigh);
  const Doubles w = w1 + w2, ww = w * w;
  const double* c = kLog2Series;
  const Doubles series = ((c[0] + w * c[1]) + ww * (c[2] + w * c[3])) +
                         (ww * ww) * ((c[4] + w * c[5]) + ww * (c[6] + w * c[7]));

  // The first two are exact.
  const Doubles part1 = (whole + row.second) + w1;
  const Doubles part2 = w1 * w1 * kSquare + w2;
  const Doubles part3 = (tail + w2 * kSquare * (w + w1)) + w * series;
  const Doubles high = upperPart(part1 + (part2 + part3));
  return {high, ((part1 - high) + part2) + part3};
}

// 2^(y log) = scale * (1 + rest), the scale as a pattern whose exponent field may be out of range.
struct PowerD {
  Doubles exponent;  // y log, roughly
  UnsignedLongs scale;
  Doubles rest;
};

inline PowerD power(Sum log, Doubles y) {
  constexpr double kToStep = 0x1.8p44;  // rounds to 1/256
  const Doubles yHigh = upperPart(y);
  const Doubles exponent = log.high * yHigh;
  const Doubles shifted = exponent + kToStep;
  const Doubles r = ((exponent - (shifted - kToStep)) + log.high * (y - yHigh)) + log.low * y;
  const Pairs row = lookUp(kExp2Rows, bits(shifted), 255);
  const double* c = kExp2Series;
  const Doubles series = (c[0] + r * c[1]) + r * r * (c[2] + r * c[3]);
  return {exponent, (UnsignedLongs)row.second + ((UnsignedLongs)shifted << 44),
          row.first + r * series};
}

// From here on an exponent leaves only 0, 1 and infinity. Its product with a logarithm is finite.
constexpr double kLargeExponent = 0x1p100;

// z = |x|^y, except in the lanes of the mask that it answers.
inline int powFast(Doubles x, Sum log, Doubles y, Doubles& z) {
  const int large = setAside(y, beyond(y, 2 * kLargeExponent));
  // By the upper words: |x| is normal, and the result far from the ends of the range.
  const Ints xWord = (Ints)(((UnsignedInts)x << 1) - 0x80200000);
  const Ints exponentWord = (Ints)magnitude(log.high * upperPart(y));
  constexpr std::int32_t kLastNormal = 0x7FBFFFFF, kLimit = 0x408F9000;  // 1010
  const int marked = setAside(y, mask((Longs)((xWord > kLastNormal) | (exponentWord > kLimit))), 0);
  const PowerD p = power(log, y);
  const Doubles scale = (Doubles)p.scale;
  z = scale + scale * p.rest;
  return large | marked;
}

// Extended precision holds the result until its last rounding.
RUD_LOOP double powAtTheEnds(const Sum& log, double y) {
  constexpr std::uint64_t kAway = std::uint64_t{256} << 52;
  const PowerD p = power(log, splat(y));
  const bool small = p.exponent[0] < 0;
  const long double scale = fromBits<double>(p.scale[0] + (small ? kAway : -kAway));
  return static_cast<double>((scale + scale * p.rest[0]) * (small ? 0x1p-256L : 0x1p256L));
}

// Not reported, but flagged.
template <class T>
T beyondTheRange(bool above) {
  raiseFlagOf(above ? VecStatusOverflow : VecStatusUnderflow);
  return above ? kInfinity<T> : 0;
}

// For positive finite numbers x of any size and finite y.
double powPositive(double x, double y) {
  y = std::clamp(y, -kLargeExponent, kLargeExponent);
  const Normalized<double> parts = normalizeBits(x);
  const Doubles s = splat(parts.significand);
  const Sum log = log2Of(reinterpret_cast<const double*>(&s), parts.exponent);
  const double exponent = log.high[0] * y;
  if (exponent > 1024.5 || exponent < -1100) return beyondTheRange<double>(exponent > 0);
  Doubles z;
  if (!powFast(s, log, splat(y), z)) return z[0];
  const X87Scope extended(Precision::extended);
  return powAtTheEnds(log, y);
}

// ---- Single ----

struct LogS {
  Doubles lower, upper;  // for the halves of the lanes
};

inline Places<> piecesOf(const float* x) {
  return Places<>([x](int lane) { return (bits(x[lane]) - kFirstPiece) >> 16 & 127; });
}

inline Doubles log2Of(Doubles z, Doubles whole, Pairs row) {
  const double* c = kLog2SingleSeries;
  const Doubles r = z * row.first - 1.0;
  return (whole + row.second) + r * (c[0] + r * (c[1] + r * (c[2] + r * c[3])));
}

inline LogS log2Of(const float* x, int exponent = 0) {
  const UnsignedInts fromFirst = (UnsignedInts)magnitude(load(x)) - kFirstPiece;
  const Ints whole = ((Ints)fromFirst >> 23) + exponent;
  const Floats z = (Floats)((fromFirst & 0x7FFFFF) + kFirstPiece);
  return {log2Of(lowerHalf(z), lowerHalf(whole), lookUp(kLog2SingleRows, piecesOf(x))),
          log2Of(upperHalf(z), upperHalf(whole),
                 lookUp(kLog2SingleRows, piecesOf(x + kLanes<double>)))};
}

inline Doubles exp2Of(Doubles t) {
  constexpr double kToStep = 0x1.8p45;  // rounds to 1/128
  const Doubles shifted = t + kToStep;
  const Doubles r = t - (shifted - kToStep);
  const UnsignedLongs lead =
      (UnsignedLongs)lookUp(kExp2Leads, bits(shifted), 127) + ((UnsignedLongs)shifted << 45);
  return ((r + kExp2Linear) * r + kExp2Constant) * (Doubles)lead;
}

inline int powFast(Floats x, LogS log, Floats y, Floats& z) {
  const int large = setAside(y, beyond(y, kInfinity<float>));
  Doubles lower = log.lower * lowerHalf(y), upper = log.upper * upperHalf(y);
  const Ints xWord = (Ints)(((UnsignedInts)x << 1) - 0x81000000);
  const Ints exponentWord = shuffled((Ints)lower, (Ints)upper, [](int i) { return 2 * i + 1; });
  constexpr std::int32_t kLastNormal = 0x7DFFFFFF, kLimit = 0x405F7FFF;  // below 126
  const int marked = mask((xWord > kLastNormal) | ((exponentWord & 0x7FFFFFFF) > kLimit));
  if (marked) [[unlikely]] {
    setAside(lower, marked);
    setAside(upper, marked >> kLanes<double>);
  }
  z = narrow(exp2Of(lower), exp2Of(upper));
  return large | marked;
}

// The ends of the range are left to double precision: a subnormal result that lies halfway between
// two numbers, such as 2^-150, rounds the right way only if it is exact.
float powPositive(float x, float y) {
  const Normalized<float> parts = normalizeBits(x);
  const Floats s = splat(parts.significand);
  const LogS log = log2Of(reinterpret_cast<const float*>(&s), parts.exponent);
  const double exponent = log.lower[0] * y;
  if (exponent > 129 || exponent < -151) return beyondTheRange<float>(exponent > 0);
  Floats z;
  if (!powFast(s, log, splat(y), z)) return z[0];
  return static_cast<float>(powPositive(s[0] * powerOfTwo<double>(parts.exponent), double{y}));
}

// ---- Both ----

enum class Exponent { fraction, odd, even };

// Of a number other than 0. An infinity is even.
template <class T>
Exponent kindOf(T y) {
  constexpr int kDigits = Format<T>::kFraction;
  const Normalized<T> parts = normalizeBits(y);
  if (parts.exponent < 0) return Exponent::fraction;
  if (parts.exponent > kDigits) return Exponent::even;
  const BitsOf<T> unit = BitsOf<T>{1} << (kDigits - parts.exponent);
  if (bits(parts.significand) & (unit - 1)) return Exponent::fraction;
  return bits(parts.significand) & unit ? Exponent::odd : Exponent::even;
}

template <class T>
Outcome<T> powCareful(T x, T y) {
  constexpr BitsOf<T> kOne = bits(T{1});
  const BitsOf<T> size = magnitudeBits(x);
  if (isZero(y) || bits(x) == kOne || (size == kOne && isInfinite(y))) return {1};
  if (isNan(x)) return {x};
  if (isNan(y)) return {y};

  const Exponent kind = kindOf(y);
  const T sign = isNegative(x) && kind == Exponent::odd ? -1 : 1;
  if (isZero(x) || isInfinite(x) || isInfinite(y)) {
    const bool grows = (size > kOne) != isNegative(y);
    const bool pole = isZero(x) && isNegative(y);
    return {copySign(grows ? kInfinity<T> : 0, sign), pole ? VecStatusDomain : VecStatusOk};
  }
  if (isNegative(x) && kind == Exponent::fraction) return {kDefaultNan<T>, VecStatusDomain};
  return {copySign(powPositive(fromBits<T>(size), y), sign)};
}

template <class T>
Outcome<T> powQuieting(T x, T y) {
  const Outcome<T> outcome = powCareful(x, y);
  return isNan(outcome.value) ? Outcome<T>{quieted(outcome.value), outcome.status} : outcome;
}

// Gives z = |x|^y the sign of x^y where x is negative. Answers the lanes where it can't, because y
// is 0, large or no integer.
template <class T>
inline int applySign(Lanes<T> x, Lanes<T> y, Lanes<T>& z) {
  constexpr T kLarge = BitsOf<T>{1} << (Format<T>::kFraction - 1);
  constexpr T kToInteger = 3 * kLarge;
  const Lanes<T> shifted = y + kToInteger;
  const auto odd = bits(shifted) << (sizeof(T) * 8 - 1);
  z = fromBits(bits(z) ^ (bits(x) & odd));
  return mask(bits(x)) & (mask(shifted - kToInteger != y) | outside(magnitude(y), 1, kLarge));
}

template <class T, class Log>
inline int powRegister(Lanes<T> x, Log log, Lanes<T> y, Lanes<T>& z) {
  int marked = powFast(x, log, y, z);
  if (mask(bits(x))) [[unlikely]]
    marked |= applySign<T>(x, y, z);
  return marked;
}

// r = a^y, where y moves on by a step of 1 or 0 for each element. The logarithms of a few registers
// come first, then their powers: a loop over both would be one long chain of dependent steps, of
// which the processor overlaps too few.
template <class T>
RUD_LOOP void powLoop(std::int32_t count, const Arrays<T>& arrays, const T* y, std::ptrdiff_t step,
                      Outcome<T> (*careful)(T, T)) {
  constexpr std::ptrdiff_t kWidth = kLanes<T>, kRegisters = 32;
  const std::ptrdiff_t n = count;
  decltype(log2Of(y)) logs[kRegisters];
  std::ptrdiff_t i = 0;
  while (i + kWidth <= n) {
    const std::ptrdiff_t registers = std::min((n - i) / kWidth, kRegisters);
    for (std::ptrdiff_t k = 0; k < registers; ++k) logs[k] = log2Of(arrays.a + i + k * kWidth);
    for (std::ptrdiff_t k = 0; k < registers; ++k, i += kWidth) {
      const Lanes<T> x = load(arrays.a + i), exponents = load(y + i * step);
      Lanes<T> result;
      const int marked = powRegister<T>(x, logs[k], exponents, result);
      store(arrays.r1 + i, result);
      if (marked) [[unlikely]]
        blocks::finishLanes(arrays, i, marked, x, exponents, careful);
    }
  }
  if (i >= n) return;

  // The rest fills a register with copies of its first element.
  T lastX[kWidth], lastY[kWidth];
  const std::ptrdiff_t rest = n - i;
  for (std::ptrdiff_t lane = 0; lane < kWidth; ++lane) {
    const std::ptrdiff_t from = i + (lane < rest ? lane : 0);
    lastX[lane] = arrays.a[from];
    lastY[lane] = y[from * step];
  }
  const Lanes<T> x = load(lastX), exponents = load(lastY);
  Lanes<T> result;
  const int marked = powRegister<T>(x, log2Of(lastX), exponents, result) & ((1 << rest) - 1);
  for (std::ptrdiff_t lane = 0; lane < rest; ++lane) arrays.r1[i + lane] = result[lane];
  if (marked) blocks::finishLanes(arrays, i, marked, x, exponents, careful);
}

// ---- An array of exponents ----

void dPowHAKernel(std::int32_t n, const double* a, const double* b, double* r) {
  const MxcsrScope control(Denormals::kept);
  powLoop<double>(n, {a, b, r, r, "vdPow"}, b, 1, powCareful<double>);
}
void dPowKernel(std::int32_t n, const double* a, const double* b, double* r) {
  const MxcsrScope control(Denormals::kept);
  powLoop<double>(n, {a, b, r, r, "vdPow"}, b, 1, powQuieting<double>);
}
void sPowKernel(std::int32_t n, const float* a, const float* b, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  powLoop<float>(n, {a, b, r, r, "vsPow"}, b, 1, powQuieting<float>);
}

// ---- One exponent ----

// These exponents have functions of their own, whose special values and reports hold.
struct DoublePowx {
  static constexpr char kName[] = "vdPowx";
  static constexpr Denormals kDenormals = Denormals::kept;
  static constexpr auto inv = _qordInv, sqrt = _qordSqrt, invSqrt = _qordInvSqrt,
                        pow3o2 = _qordPow3o2;
};
struct SinglePowx {
  static constexpr char kName[] = "vsPowx";
  static constexpr Denormals kDenormals = Denormals::fromMode;
  static constexpr auto inv = _qorsInv, sqrt = _qorsSqrt, invSqrt = _qorsInvSqrt,
                        pow3o2 = _qorsPow3o2;
};

template <class Of, class T>
void powxKernel(std::int32_t n, const T* a, T b, T* r) {
  if (b == -1) return Of::inv(n, a, r);
  if (b == T{0.5}) return Of::sqrt(n, a, r);
  if (b == T{-0.5}) return Of::invSqrt(n, a, r);
  if (b == T{1.5}) return Of::pow3o2(n, a, r);

  const MxcsrScope control(Of::kDenormals);
  if (b == 2) {
    const auto square = [](Lanes<T> x) { return x * x; };
    lanewise(n, r, square, a);
  } else {
    T exponents[kLanes<T>];
    std::fill_n(exponents, kLanes<T>, b);
    powLoop<T>(n, {a, a, r, r, Of::kName}, exponents, 0, powCareful<T>);
  }
}

constexpr auto dPowxKernel = powxKernel<DoublePowx, double>;
constexpr auto sPowxKernel = powxKernel<SinglePowx, float>;

}  // namespace

RUD_BINARY_HA(d, Pow, dPowKernel, 81.57f, dPowHAKernel, 120.08f);
RUD_BINARY(s, Pow, sPowKernel, 24.63f);
RUD_SCALAR_EXPONENT(d, Powx, dPowxKernel, 119.05f);
RUD_SCALAR_EXPONENT(s, Powx, sPowxKernel, 37.24f);

}  // namespace rud
