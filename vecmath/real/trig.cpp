// Double: the method of trig.h; a tangent is the quotient of sine and cosine, corrected once.
//
// Single: computed in double, as a polynomial or a quotient of two in t, where x = (n + t) * unit,
// abs(t) <= 1/2 and the unit is pi or pi/2.
//
// Single, low accuracy: a polynomial or a quotient in r = x - n * unit, in single precision.
//
// Beyond the range of the low accuracy the other method serves. Singles from 2^21 on are reduced by
// the bits of 1/(2 pi) first.
//
// Worst error measured: double 0.502 ulp. Single: sine 0.60, cosine 0.52, tangent 0.53 ulp; with
// low accuracy sine 2.6, tangent 3.7 ulp.

#include "vecmath/real/trig.h"
#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/staged.h"

namespace rud {
namespace {

using trig::Angle;

// ---- Formulas for single precision ----

constexpr float kSingleLimit = 0x1p21f;

// x / unit = n + t
struct Turns {
  Longs n;  // only the low bits count
  Doubles t;
};

// Takes 1 / unit in two parts. The first has 29 bits, so its product with a float is exact. Both
// are positive, which keeps -0 what it is.
inline Turns turns(Doubles x, double inverse1, double inverse2) {
  const Doubles quotient = x * inverse1;
  const Doubles shifted = quotient + trig::kToInteger;
  return {bits(shifted), (quotient - (shifted - trig::kToInteger)) + x * inverse2};
}
inline Turns halfTurns(Doubles x) { return turns(x, 0x1.45f306dp-2, 0x1.9391054a7f09dp-31); }
inline Turns quarterTurns(Doubles x) { return turns(x, 0x1.45f306dp-1, 0x1.9391054a7f09dp-30); }

// The same for numbers from kSingleLimit on, moved ahead by a part of a turn. A turn has 2^kBits
// units.
template <int kBits>
inline Turns largeTurns(Doubles x, std::uint64_t ahead = 0) {
  const auto turnOf = [=](int lane) -> std::uint64_t {
    const auto element = static_cast<float>(x[lane]);
    const bool large = magnitudeBits(element) >= bits(kSingleLimit) &&
                       magnitudeBits(element) < kInfinityBits<float>;
    return large ? trig::turnOf(element) + ahead : 0;
  };
  const auto turns = byLane<UnsignedLongs>(turnOf);
  const auto units = [&](int lane) {
    return static_cast<std::int64_t>((turns[lane] + (1ull << (63 - kBits))) >> (64 - kBits));
  };
  const auto rest = [&](int lane) {
    return static_cast<double>(static_cast<std::int64_t>(turns[lane] << kBits)) * 0x1p-64;
  };
  return {byLane<Longs>(units), byLane<Doubles>(rest)};
}

inline Doubles polynomial(const double (&c)[5], Doubles z) {
  return c[0] + z * (c[1] + z * (c[2] + z * (c[3] + z * c[4])));
}

inline Doubles negatedIfOdd(Longs n, Doubles x) { return fromBits(bits(x) ^ n << 63); }

inline Doubles sineOf(const Turns& halves) {
  const Doubles z = halves.t * halves.t;
  return negatedIfOdd(halves.n, halves.t) * polynomial(trig::kSingleSine, z);
}
inline Doubles cosineOf(const Turns& halves) {
  const Doubles z = halves.t * halves.t;
  return negatedIfOdd(halves.n, 0.25 - z) * polynomial(trig::kSingleCosine, z);
}

// numerator / denominator, and after an odd number of quarter turns the negative of its inverse.
template <class Real, class Integer>
inline Real tangentOf(Integer quarters, Real numerator, Real denominator) {
  constexpr int kSignBit = sizeof(quarters[0]) * 8 - 1;
  const Integer odd = -(quarters & 1);
  const Integer swap = (bits(numerator) ^ bits(denominator)) & odd;
  return fromBits(bits(numerator) ^ swap ^ odd << kSignBit) / fromBits(bits(denominator) ^ swap);
}

// x - n * unit = near - last
struct LowTurns {
  Ints n;  // only the low bits count
  Floats near, last;
};

// Takes the unit in four parts. The products with the first three are exact.
inline LowTurns lowTurns(Floats x, float inverse, const float (&unit)[4]) {
  constexpr float kToInteger = 0x1.8p23f;
  const Floats shifted = x * inverse + kToInteger;
  const Floats n = shifted - kToInteger;
  return {bits(shifted), x - n * unit[0] - n * unit[1] - n * unit[2], n * unit[3]};
}

// ---- The functions, each by all methods ----

struct Sine {
  static Doubles ofAngle(const Angle& angle) { return sineCosine(angle).sine.value(); }
  static constexpr auto turnsOf = halfTurns;
  static constexpr auto ofTurns = sineOf;
  static Doubles largeSingle(Doubles x) { return sineOf(largeTurns<1>(x)); }

  static constexpr float kLowLimit = 10000;
  static Floats low(Floats x) {
    const auto [n, near, last] =
        lowTurns(x, 0x1.45f306p-2f, {0x1.92p+1f, 0x1.fb4p-11f, 0x1.444p-23f, 0x1.68c234p-38f});
    const Floats r = near - last;
    const Floats z = r * r;
    const Floats p =
        -0x1.55554cp-3f + z * (0x1.110eccp-7f + z * (-0x1.9f6ffep-13f + z * 0x1.5dbdfp-19f));
    const Floats sine = r - (0.0f - r * z * p);  // as a sum it would make +0 of -0
    return fromBits(bits(sine) ^ n << 31);
  }
};

struct Cosine {
  static Doubles ofAngle(const Angle& angle) { return sineCosine(angle).cosine.value(); }
  static constexpr auto turnsOf = halfTurns;
  static constexpr auto ofTurns = cosineOf;
  // Counted from the nearest zero, to stay exact there.
  static Doubles largeSingle(Doubles x) {
    const auto [n, t] = largeTurns<1>(x, 1ull << 62);
    const Doubles size = magnitude(t), rest = 0.5 - size;
    return negatedIfOdd(n, t * (1 - size)) * polynomial(trig::kSingleCosine, rest * rest);
  }
};

struct Tangent {
  static Doubles ofAngle(const Angle& angle) {
    constexpr std::int64_t kFirstHalf = ~std::int64_t{0x7FFFFFF};
    const auto [sine, cosine, tiny] = sineCosine(angle);
    // The quotient's first half, and from its exact product what is still missing. A tiny quotient
    // stays whole, like the sine.
    const Doubles inverse = 1 / cosine.value();
    const Doubles quotient = fromBits(bits(sine.value() * inverse) & (kFirstHalf | tiny));
    const Doubles divisor = fromBits(bits(cosine.high) & kFirstHalf);
    const Doubles divisorRest = (cosine.high - divisor) - cosine.low;
    const Doubles excess = (sine.low + quotient * divisorRest) - (sine.high - quotient * divisor);
    return quotient - excess * inverse;
  }
  static constexpr auto turnsOf = quarterTurns;
  static Doubles largeSingle(Doubles x) { return ofTurns(largeTurns<2>(x)); }
  static Doubles ofTurns(const Turns& quarters) {
    const auto& p = trig::kSingleTangent;
    const auto& q = trig::kSingleTangentDivisor;
    const auto [n, t] = quarters;
    const Doubles z = t * t;
    return tangentOf(n, t * (p[0] + z * (p[1] + z * p[2])), q[0] + z * (q[1] + z * q[2]));
  }

  static constexpr float kLowLimit = 8256;
  static Floats low(Floats x) {
    const auto [n, near, last] =
        lowTurns(x, 0x1.45f306p-1f, {0x1.92p+0f, 0x1.fb4p-12f, 0x1.444p-24f, 0x1.68c234p-39f});
    const Floats r = near - last;
    const Floats z = r * r;
    return tangentOf(n, near - (last + r * z * 0x1.88676ep-4f),
                     1 + z * (-0x1.b76f5cp-2f + z * 0x1.3e66dap-7f));
  }
};

// ---- The method for each element ----

// The first stage is the reduction, the second one the function of its result.
struct ReducedDoubles {
  Angle angle;
  int special;
};
struct ReducedFloats {
  Halves<Turns> turns;
  int large;
};

template <class Function>
inline ReducedDoubles reduced(Doubles x) {
  Angle angle;
  const int special = reduce(x, angle);
  return {angle, special};
}
template <class Function>
inline ReducedFloats reduced(Floats x) {
  const int large = setAside(x, beyond(x, kSingleLimit));
  return {inHalves(x, Function::turnsOf), large};
}

template <class Function>
int largeSingle(Floats x, Floats& y) {
  y = inDoubles(x, Function::largeSingle);
  return beyond(x, kInfinity<float>);
}

// Keeps a method out of the loop of another.
template <auto kFast>
[[gnu::noinline, gnu::cold]] int rarely(Floats x, Floats& y) {
  return kFast(x, y);
}

// The lanes that are not served get their results from another method.
template <auto kOther>
inline int complete(int others, Floats x, Floats& y) {
  if (!others) return 0;
  Floats other;
  const int special = rarely<kOther>(x, other);
  y = selectByMask(others, other, y);
  return special;
}

template <class Function>
inline int ofReduced(Doubles, const ReducedDoubles& reduced, Doubles& y) {
  y = Function::ofAngle(reduced.angle);
  return reduced.special;
}
template <class Function>
inline int ofReduced(Floats x, const ReducedFloats& reduced, Floats& y) {
  y = narrow(reduced.turns, Function::ofTurns);
  return complete<largeSingle<Function>>(reduced.large, x, y);
}

template <class Function>
int fastSingle(Floats x, Floats& y) {
  return ofReduced<Function>(x, reduced<Function>(x), y);
}

template <class Function>
int fastLow(Floats x, Floats& y) {
  constexpr float kBeyond = fromBits<float>(bits(Function::kLowLimit) + 1);
  Floats small = x;
  const int others = setAside(small, beyond(x, kBeyond));
  y = Function::low(small);
  return complete<fastSingle<Function>>(others, x, y);
}

template <class T>
Outcome<T> careful(T x) {
  if (isNan(x)) return {quieted(x)};
  return flagged<T>({kDefaultNan<T>, VecStatusDomain});
}

template <class Function, class T>
RUD_LOOP void loop(std::int32_t n, const T* a, T* r, const char* name) {
  using V = Lanes<T>;
  stagedUnary(
      n, a, r, name, [](V x) { return reduced<Function>(x); },
      [](V x, const auto& reduced, V& y) { return ofReduced<Function>(x, reduced, y); },
      careful<T>);
}
template <class Function, class T>
void run(std::int32_t n, const T* a, T* r, const char* name) {
  const MxcsrScope control(Denormals::fromMode);
  loop<Function>(n, a, r, name);
}

template <class Function>
RUD_LOOP void loopLow(std::int32_t n, const float* a, float* r, const char* name) {
  unaryBlocks(
      n, a, r, name, [](Floats x, Floats& y) { return fastLow<Function>(x, y); }, careful<float>);
}
template <class Function>
void runLow(std::int32_t n, const float* a, float* r, const char* name) {
  const MxcsrScope control(Denormals::fromMode);
  loopLow<Function>(n, a, r, name);
}

void dSinKernel(std::int32_t n, const double* a, double* r) { run<Sine>(n, a, r, "vdSin"); }
void dCosKernel(std::int32_t n, const double* a, double* r) { run<Cosine>(n, a, r, "vdCos"); }
void dTanKernel(std::int32_t n, const double* a, double* r) { run<Tangent>(n, a, r, "vdTan"); }
void sSinKernel(std::int32_t n, const float* a, float* r) { runLow<Sine>(n, a, r, "vsSin"); }
void sSinHAKernel(std::int32_t n, const float* a, float* r) { run<Sine>(n, a, r, "vsSin"); }
void sCosKernel(std::int32_t n, const float* a, float* r) { run<Cosine>(n, a, r, "vsCos"); }
void sTanKernel(std::int32_t n, const float* a, float* r) { runLow<Tangent>(n, a, r, "vsTan"); }
void sTanHAKernel(std::int32_t n, const float* a, float* r) { run<Tangent>(n, a, r, "sTan_HA"); }

// ---- Sine and cosine together ----

inline int bothOfReduced(Doubles, const ReducedDoubles& reduced, Doubles& sine, Doubles& cosine) {
  const trig::SineCosine both = sineCosine(reduced.angle);
  sine = both.sine.value();
  cosine = both.cosine.value();
  return reduced.special;
}
inline int bothOfReduced(Floats x, const ReducedFloats& reduced, Floats& sine, Floats& cosine) {
  sine = narrow(reduced.turns, sineOf);
  cosine = narrow(reduced.turns, cosineOf);
  complete<largeSingle<Cosine>>(reduced.large, x, cosine);
  return complete<largeSingle<Sine>>(reduced.large, x, sine);
}

template <class T>
RUD_LOOP void loopBoth(std::int32_t n, const T* a, T* r1, T* r2, const char* name) {
  using V = Lanes<T>;
  stagedTwoResults(
      n, a, r1, r2, name, [](V x) { return reduced<Sine>(x); },
      [](V x, const auto& reduced, V& sine, V& cosine) {
        return bothOfReduced(x, reduced, sine, cosine);
      },
      [](T x) {
        const Outcome<T> y = careful(x);
        return TwoOutcomes<T>{y.value, y.value, y.status};
      });
}
void dSinCosKernel(std::int32_t n, const double* a, double* r1, double* r2) {
  const MxcsrScope control(Denormals::fromMode);
  loopBoth(n, a, r1, r2, "vdSinCos");
}
void sSinCosKernel(std::int32_t n, const float* a, float* r1, float* r2) {
  const MxcsrScope control(Denormals::fromMode);
  loopBoth(n, a, r1, r2, "vsSinCos");
}

}  // namespace

RUD_UNARY(d, Sin, dSinKernel, 36.85f);
RUD_UNARY(d, Cos, dCosKernel, 39.99f);
RUD_TWO_RESULTS(d, SinCos, dSinCosKernel, 59.12f);
RUD_UNARY(d, Tan, dTanKernel, 67.79f);
RUD_UNARY_HA(s, Sin, sSinKernel, 31.09f, sSinHAKernel, 34.21f);
RUD_UNARY(s, Cos, sCosKernel, 35.13f);
RUD_TWO_RESULTS(s, SinCos, sSinCosKernel, 36.91f);
RUD_UNARY_HA(s, Tan, sTanKernel, 35.69f, sTanHAKernel, 42.59f);

}  // namespace rud
