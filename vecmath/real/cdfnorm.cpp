// The normal distribution function.
//
// With T the node next to |x| and d = |x| - T, the tail is Q(T + d) = Q(T) - f(T) * d * F, f the
// density. F = 1 - T*d/2 + (T*d)^2/6 - d^2/6 ... is a short series in T*d and d^2. Left of 0 the
// result is this tail, right of 0 it is 1 less the tail.
//
// High accuracy keeps what the table's Q(T) lacks and rounds once in earnest; in single precision
// it calculates in double.
//
// Worst error measured: high accuracy 0.53 ulp above -8, 0.76 below, 0.78 among the subnormal
// results, single 0.501 and 0.55 among those; low accuracy 1.81, single 1.60; enhanced performance
// a relative error of 4e-10, single 1.2e-5.

#include <limits>

#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/real/special.h"

namespace rud {
namespace {

#include "tables/cdfnorm.inc"

// Here kStep is the distance of the nodes: 1 for all those of the table, 2 for every second one.

// F - 1 in u = T*d and d^2. The short one leaves a relative error of 4e-10 in the result.
template <int kStep>
inline Doubles series(Doubles u, Doubles d2) {
  const Doubles u2 = u * u;
  if constexpr (kStep == 2) {
    const Doubles inU = (0.166666666468198 - u * 0.04166666731012225) +
                        u2 * ((0.008333253861751773 - u * 0.0013888741291414501) +
                              u2 * (0.00019928882331276897 - u * 2.4914234950031343e-05));
    const Doubles mixed = (-0.16665437033398192 + u * 0.12499139258046472) +
                          u2 * (-0.05054190707199492 + u * 0.014031116148495016);
    return u * -0.49999999999533284 + (u2 * inU + d2 * mixed);
  } else {
    const Doubles u4 = u2 * u2;
    const Doubles inU = ((0.16666666666666294 - u * 0.041666666666665256) +
                         u2 * (0.008333333334427321 - u * 0.0013888888891016096)) +
                        u4 * ((0.00019841261152255243 - u * 2.4801575769844717e-05) +
                              u2 * (2.7582877546535433e-06 - u * 2.7583350893914007e-07));
    const Doubles mixed = ((0.12500000010111867 - u * 0.050000000041038495) +
                           u2 * (0.013888871042027833 - u * 0.002976186709829456)) +
                          u4 * (0.000521620710050534 - u * 7.727553169448965e-05);
    const Doubles fourth = (0.024999851187922896 - u * 0.020833226189996747) +
                           u2 * (0.008954829711497357 - u * 0.0026112560247965886);
    return u * -0.5 + (u2 * inU + d2 * (-0.16666666666659227 + (u * mixed + d2 * fourth)));
  }
}
template <int kStep>
inline Floats series(Floats u, Floats d2) {
  if constexpr (kStep == 2) {
    return u * (-0.499996513f + u * (0.167293593f - u * 0.0418408178f));
  } else {
    return u * (-0.499999881f + u * (0.166666597f - u * (0.0417014435f - u * 0.00834078528f))) +
           d2 * (-0.167292997f + u * 0.125347942f);
  }
}

// What a result is made of, scaled by 2^128 like the table.
struct NearNode {
  Doubles tail, lack, density, d, series;  // lack: of the tail; series: F - 1
};

template <int kStep>
inline NearNode nearNode(Doubles x) {
  constexpr double kToNode = 0x1p45 * kStep, kLast = 38.5;
  const Doubles t = least(magnitude(x), splat(kLast)), shifted = t + kToNode;
  const Doubles node = shifted - kToNode, d = t - node;
  const Places<> index((Longs)(pattern(shifted) * kStep), 0xFFFF);
  const Pairs row = lookUp(kNodes, index);
  const auto lack = byLane<Doubles>([&](int lane) { return index.in(kNodeRests, lane); });
  return {row.first, lack, row.second, d, series<kStep>(node * d, d * d)};
}

template <int kStep>
inline Doubles plainCdfNorm(Doubles x) {
  const NearNode near = nearNode<kStep>(x);
  const Doubles slope = near.d * near.density;
  const Doubles tail = near.tail - (slope + near.series * slope);
  const Longs right = x >= 0;
  const Doubles whole = where(right, splat(-0x1p128));
  const Doubles scale = fromBits((right & kSignBit) | bits(splat(0x1p-128)));
  return (tail + whole) * scale;
}

inline Doubles exactCdfNorm(Doubles x, const NearNode& near) {
  // The greater part of the slope is exact where it matters: far out d has 39 bits at most.
  const Doubles high = fromBits(bits(near.density) & -0x8000000000), main = near.d * high;
  const Doubles lead = near.tail - main;
  const Doubles rest =
      ((near.tail - lead) - main) -
      (near.d * (near.density - high) + near.density * (near.d * near.series - near.lack));
  const Longs right = x >= 0, sign = right & kSignBit;
  const Doubles whole = where(right, splat(0x1p128));
  return sumWith(whole, fromBits(bits(lead) ^ sign), fromBits(bits(rest) ^ sign)) * 0x1p-128;
}

// ---- Kernels ----

// The last argument with a result above 0.
template <class T>
constexpr T kLast = -14.170185089111328f;
template <>
constexpr double kLast<double> = -0x1.33e21dc3f3bd7p+5;

template <class T>
struct CdfNorm {
  static constexpr const char* kName = sizeof(T) == 8 ? "vdCdfNorm" : "vsCdfNorm";

  static Outcome<T> careful(T x) {
    if (isNan(x)) return {quieted(x)};
    if (isInfinite(x)) return {0};
    if (x < kLast<T>) return {0, VecStatusUnderflow};
    return {x == kLast<T> && !MxcsrScope::flushes() ? std::numeric_limits<T>::denorm_min() : 0};
  }
};

struct DoubleExact : CdfNorm<double> {
  static int confine(Doubles& x) { return setAside(x, nans(x)); }
  static NearNode first(Doubles x) { return nearNode<1>(x); }
  static int second(Doubles x, const NearNode& near, Doubles& y) {
    y = exactCdfNorm(x, near);
    return mask(x <= kLast<double>);
  }
};
template <int kStep>
struct DoublePlain : CdfNorm<double> {
  static int fast(Doubles x, Doubles& y) {
    const int marked = setAside(x, nans(x));
    y = plainCdfNorm<kStep>(x);
    return marked | mask(x <= kLast<double>);
  }
};

struct SingleExact : CdfNorm<float> {
  static int confine(Floats& x) { return setAside(x, nans(x)); }
  static constexpr auto first = halves;
  static int second(Floats x, const Halves<>& wide, Floats& y) {
    constexpr float kEnd = -0x1.c54002p+3f;  // from here to the last one it ends in 0, like LA
    y = narrow(wide, plainCdfNorm<2>);
    return mask(x <= kEnd);
  }
};
template <int kStep>
struct SinglePlain : CdfNorm<float> {
  static int fast(Floats x, Floats& y) {
    constexpr float kToNode = 0x1p17f * kStep, kEnd = 14.1875f;
    const int marked = setAside(x, nans(x));
    const Floats t = least(magnitude(x), splat(kEnd)), shifted = t + kToNode;
    const Floats node = shifted - kToNode, d = t - node;

    const auto [tailAtNode, density] =
        lookUp(kSingleNodes, {(Ints)(pattern(shifted) * kStep), 0xFFFF});
    const Floats tail = tailAtNode - d * (density + series<kStep>(node * d, d * d) * density);
    const Ints right = x >= 0;
    const Floats whole = where(right, splat(-0x1p48f));
    const Floats scale = fromBits((right & INT32_MIN) | bits(splat(0x1p-48f)));
    y = (tail + whole) * scale;
    return marked | mask(x <= kLast<float>);
  }
};

}  // namespace

RUD_UNARY_ALL(d, CdfNorm, kernelOf<DoublePlain<1>>, 80.54f, kernelOf<DoubleExact>, 112.49f,
              kernelOf<DoublePlain<2>>, 61.33f);
RUD_UNARY_ALL(s, CdfNorm, kernelOf<SinglePlain<1>>, 51.5f, kernelOf<SingleExact>, 67.94f,
              kernelOf<SinglePlain<2>>, 46.67f);

}  // namespace rud
