// Rounding to an integer in every direction, and the split into an integer and a fraction.
//
// From 2^52 on (2^23 for float) all numbers are integers. So adding 2^52 to a smaller one, with its
// own sign, makes the processor round it to an integer in the direction that is in force; taking
// 2^52 away again is exact. Larger numbers, infinities and NaNs get 0 in place of 2^52 and come
// through unchanged, NaNs as quiet ones. The result always has the sign of the argument.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/lanewise.h"

namespace rud {
namespace {

// Where the magnitude is 2^23 or 2^52 and more. Told from the upper 32 bits: no comparison of
// numbers, which would raise a flag for NaNs.
Ints isLarge(Floats x) { return bits(magnitude(x)) >= 0x4B000000; }
Longs isLarge(Doubles x) {
  const Ints words = (Ints)magnitude(x) >= 0x43300000;
  return (Longs)shuffled(words, words, [](int i) { return i | 1; });
}

// What is added and taken away again.
Floats shift(Floats x) { return where(~isLarge(x), splat(0x1p23f)); }
Doubles shift(Doubles x) { return where(~isLarge(x), splat(0x1p52)); }

constexpr auto wholePart = [](auto x) {
  const auto c = copySign(shift(x), x);
  return copySign((x + c) - c, x);
};

// To nearest, where a half goes to the even neighbour: those that went down go up after all.
constexpr auto halfAway = [](auto x) {
  const auto size = magnitude(x);
  const auto c = shift(x);
  const auto even = (size + c) - c;
  const auto halfBelow = ~isLarge(x) & (size == even + 0.5f);
  return copySign(even + where(halfBelow, decltype(x){} + 1), x);
};

// Toward zero, which leaves the fraction. That of an infinity is 0.
auto fractionBeside(auto whole, auto x) {
  const auto finite = magnitude(x) != kInfinity<float>;
  return copySign(where(finite, x) - where(finite, whole), x);
}
constexpr auto fraction = [](auto x) { return fractionBeside(wholePart(x), x); };

template <class T, Rounding direction, auto formula>
void roundingKernel(std::int32_t n, const T* a, T* r) {
  const MxcsrScope control(direction, Denormals::fromMode);
  lanewise(n, r, formula, a);
}

template <class T>
RUD_LOOP void modfLoop(std::int32_t count, const T* a, T* r1, T* r2) {
  const std::ptrdiff_t n = count;
  std::ptrdiff_t i = 0;
  for (; i + kLanes<T> <= n; i += kLanes<T>) {
    const Lanes<T> x = load(a + i), whole = wholePart(x);
    store(r1 + i, whole);
    store(r2 + i, fractionBeside(whole, x));
  }
  for (; i < n; ++i) {
    const Lanes<T> x = splat(a[i]), whole = wholePart(x);
    r1[i] = whole[0];
    r2[i] = fractionBeside(whole, x)[0];
  }
}

template <class T>
void modfKernel(std::int32_t n, const T* a, T* r1, T* r2) {
  const MxcsrScope control(Rounding::towardZero, Denormals::fromMode);
  modfLoop(n, a, r1, r2);
}

// In the caller's direction, with the caller's treatment of subnormals.
template <class T>
void nearbyIntKernel(std::int32_t n, const T* a, T* r) {
  lanewise(n, r, wholePart, a);
}

constexpr auto dFloorKernel = roundingKernel<double, Rounding::down, wholePart>;
constexpr auto sFloorKernel = roundingKernel<float, Rounding::down, wholePart>;
constexpr auto dCeilKernel = roundingKernel<double, Rounding::up, wholePart>;
constexpr auto sCeilKernel = roundingKernel<float, Rounding::up, wholePart>;
constexpr auto dTruncKernel = roundingKernel<double, Rounding::towardZero, wholePart>;
constexpr auto sTruncKernel = roundingKernel<float, Rounding::towardZero, wholePart>;
constexpr auto dRoundKernel = roundingKernel<double, Rounding::nearest, halfAway>;
constexpr auto sRoundKernel = roundingKernel<float, Rounding::nearest, halfAway>;
constexpr auto dNearbyIntKernel = nearbyIntKernel<double>;
constexpr auto sNearbyIntKernel = nearbyIntKernel<float>;
constexpr auto dModfKernel = modfKernel<double>;
constexpr auto sModfKernel = modfKernel<float>;
constexpr auto dFracKernel = roundingKernel<double, Rounding::towardZero, fraction>;
constexpr auto sFracKernel = roundingKernel<float, Rounding::towardZero, fraction>;

}  // namespace

RUD_UNARY(d, Floor, dFloorKernel, 7.95f);
RUD_UNARY(s, Floor, sFloorKernel, 4.56f);
RUD_UNARY(d, Ceil, dCeilKernel, 7.99f);
RUD_UNARY(s, Ceil, sCeilKernel, 4.5f);
RUD_UNARY(d, Trunc, dTruncKernel, 8.42f);
RUD_UNARY(s, Trunc, sTruncKernel, 4.33f);
RUD_UNARY(d, Round, dRoundKernel, 11.03f);
RUD_UNARY(s, Round, sRoundKernel, 5.58f);
RUD_UNARY(d, NearbyInt, dNearbyIntKernel, 7.82f);
RUD_UNARY(s, NearbyInt, sNearbyIntKernel, 4.29f);
RUD_UNARY(d, Rint, dNearbyIntKernel, 7.88f);
RUD_UNARY(s, Rint, sNearbyIntKernel, 4.3f);
RUD_TWO_RESULTS(d, Modf, dModfKernel, 10.45f);
RUD_TWO_RESULTS(s, Modf, sModfKernel, 5.23f);
RUD_UNARY(d, Frac, dFracKernel, 1);
RUD_UNARY(s, Frac, sFracKernel, 1);

}  // namespace rud
