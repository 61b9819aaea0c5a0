// The hyperbolic and circular functions of complex numbers.
//
//   cosh(x + iy) = cosh x cos y + i sinh x sin y
//   sinh(x + iy) = sinh x cos y + i cosh x sin y
//   tanh(x + iy) = (sinh x cosh x + i sin y cos y) / (sinh^2 x + cos^2 y)
//
// Nothing cancels there, so each part is as good as its factors. The circular functions are the
// same after a quarter turn.
//
// Worst error measured in a part: single 0.5000 ulp; double 0.5008 ulp, and 0.5015 for the
// tangents, both from the scalar routines.

#include "vecmath/real/trig.h"

#include "vecmath/complex/precision.h"
#include "vecmath/complex/scalar/routines.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/exp.h"

namespace rud::precision {
namespace {

// Between these limits no square and no low part leaves the range.
constexpr double kLeastPart = 0x1p-80, kRealLimit = 300;

template <class N>
struct Pair {
  N odd, even;
};

// sinh x and cosh x for x >= 0.
template <class N>
Pair<N> sinhCosh(Doubles x);

template <>
inline Pair<Doubles> sinhCosh(Doubles x) {
  const Doubles e = rounded(expm1Double(x)), sinh = 0.5 * (e + e / (e + 1.0));
  return {sinh, (e - sinh) + 1.0};
}

// x = b + r with b a multiple of ln 2 / 256: the table of exponentials gives sinh b and cosh b.
template <>
inline Pair<Sum> sinhCosh(Doubles x) {
  const HalfExponentials e(x);
  const auto plus = [&](double sign) {
    const Sum lead = exactSum(e.up, sign * e.down);
    return Sum{lead.high, lead.low + (e.upRest + sign * e.downRest)};
  };
  const Doubles head = upperPart(e.r), sinhRest = ((e.high - head) - e.low) + e.sinhRest;

  // value * cosh r + slope * sinh r
  const auto moved = [&](Sum value, Sum slope) -> Sum {
    const Sum factor = shortened(slope), lead = exactSum(value.high, factor.high * head);
    return {lead.high, (lead.low + value.low) + (factor.low * head + rounded(slope) * sinhRest) +
                           value.high * e.coshRest};
  };
  const Sum sinh = plus(-1), cosh = plus(1);
  return {moved(sinh, cosh), moved(cosh, sinh)};
}

template <class N>
inline Pair<N> sinCos(Doubles y) {
  trig::Angle angle;
  trig::reduce(y, angle);
  const trig::SineCosine of = trig::sineCosine(angle);
  return {asNumber<N>({of.sine.high, -of.sine.low}), asNumber<N>({of.cosine.high, -of.cosine.low})};
}

// Those of |x| and |y|. The signs come last, for a sum would lose that of a zero.
template <class N>
struct Factors {
  N sinh, cosh, sin, cos;
};
template <class N>
inline Factors<N> factorsOf(ComplexDoubles z) {
  const Pair<N> hyperbolic = sinhCosh<N>(magnitude(z.re)), circular = sinCos<N>(magnitude(z.im));
  return {hyperbolic.odd, hyperbolic.even, circular.odd, circular.even};
}

struct Hyperbolic {
  static int unserved(ComplexDoubles z) {
    return neitherZeroNorWithin(z.re, kLeastPart, kRealLimit) |
           neitherZeroNorWithin(z.im, kLeastPart, kInfinity<double>);
  }
};

struct Cosh : Hyperbolic {
  static constexpr const char *kSingleName = "vcCosh", *kDoubleName = "vzCosh";
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const auto [sinh, cosh, sin, cos] = factorsOf<N>(z);
    return {cosh * cos, turnedBy(sinh * sin, turnedBy(z.re, z.im))};
  }
};

struct Sinh : Hyperbolic {
  static constexpr const char *kSingleName = "vcSinh", *kDoubleName = "vzSinh";
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const auto [sinh, cosh, sin, cos] = factorsOf<N>(z);
    return {turnedBy(sinh * cos, z.re), turnedBy(cosh * sin, z.im)};
  }
};

struct Tanh : Hyperbolic {
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    const auto [sinh, cosh, sin, cos] = factorsOf<N>(z);
    const N divisor = sinh * sinh + cos * cos;
    return {turnedBy(sinh * cosh / divisor, z.re), turnedBy(sin * cos / divisor, z.im)};
  }
};

// cos z = cosh iz
struct Cos : Turned<Cosh> {
  static constexpr const char *kSingleName = "vcCos", *kDoubleName = "vzCos";
  template <class N>
  static ComplexLanes<N> formula(ComplexDoubles z) {
    return Cosh::formula<N>({-z.im, z.re});
  }
};

struct Sin : Turned<Sinh> {
  static constexpr const char *kSingleName = "vcSin", *kDoubleName = "vzSin";
};

template <class F, auto kRoutine, AnyComplex C>
void reportingKernel(std::int32_t n, const C* a, C* r) {
  const char* name = std::is_same_v<C, Complex<float>> ? F::kSingleName : F::kDoubleName;
  runFormula<F, byScalarWithOverflow<kRoutine, C>>(n, a, r, name);
}

}  // namespace

RUD_UNARY(c, Cos, (reportingKernel<Cos, ComplexCos>), 821.51f);
RUD_UNARY(z, Cos, (reportingKernel<Cos, ComplexCos>), 799.39f);
RUD_UNARY(c, Sin, (reportingKernel<Sin, ComplexSin>), 850.38f);
RUD_UNARY(z, Sin, (reportingKernel<Sin, ComplexSin>), 830.87f);
RUD_UNARY(c, Tan, (silentKernel<Turned<Tanh>, ComplexTan>), 882.51f);
RUD_UNARY(z, Tan, (silentKernel<Turned<Tanh>, ComplexTan>), 863.22f);
RUD_UNARY(c, Cosh, (reportingKernel<Cosh, ComplexCosh>), 739.03f);
RUD_UNARY(z, Cosh, (reportingKernel<Cosh, ComplexCosh>), 719.63f);
RUD_UNARY(c, Sinh, (reportingKernel<Sinh, ComplexSinh>), 731.81f);
RUD_UNARY(z, Sinh, (reportingKernel<Sinh, ComplexSinh>), 716.71f);
RUD_UNARY(c, Tanh, (silentKernel<Tanh, ComplexTanh>), 773.61f);
RUD_UNARY(z, Tanh, (silentKernel<Tanh, ComplexTanh>), 755.04f);

}  // namespace rud::precision
