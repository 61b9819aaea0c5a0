// Arc tangent of a number and of a point.
//
// A table holds points c and their arc tangents, 16 or 32 of them to a binade. With c next to x,
//
//   atan x = atan c + atan t,   t = (x - c) / (1 + c * x),
//
// where t is so small that a short polynomial does, and its errors hardly count. The first row has
// c = 0 and the last one c = infinity, so nothing is left to treat apart.
//
// For a point, x is the smaller coordinate over the larger one, and 0, 1 or 2 right angles complete
// the angle. That quotient only chooses c: t comes from the coordinates, as a head and a tail.
// Single precision with low accuracy does without the table.
//
// Worst error measured: of a number, double 0.53 ulp, single 0.59 ulp; of a point, double 0.53 ulp,
// single 0.59 ulp, single with low accuracy 2.5 ulp.

#include <algorithm>
#include <iterator>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/real/arc.h"
#include "vecmath/real/bits.h"
#include "vecmath/real/blocks.h"
#include "vecmath/real/staged.h"

namespace rud {
namespace {

using namespace arc;
#include "tables/arc.inc"

// ---- Of a number ----

// The table has 2^n rows to a binade, from 2^-n to 2^n.
template <class T>
constexpr int kFineness = sizeof(T) == sizeof(double) ? 5 : 4;
template <class T>
constexpr int kLastRow = 1 + (2 * kFineness<T> << kFineness<T>);
static_assert(std::size(kAtanPoints) == kLastRow<double> + 1);
static_assert(std::size(kAtanPointsSingle) == kLastRow<float> + 1);

inline __m128i shiftRight(Float4 x, int count) { return _mm_srli_epi32((__m128i)x, count); }
inline __m128i shiftRight(Double2 x, int count) { return _mm_srli_epi64((__m128i)x, count); }

// The number of the row for x >= 0. Saturated arithmetic keeps it within the table, whatever x is.
template <class T>
inline auto rowOf(Lanes<T> x) {
  constexpr int n = kFineness<T>;
  constexpr int kBeforeFirst = ((Format<T>::kBias - n) << n) - 1;
  using Counts = decltype(bits(x));
  const Counts down = Counts{} + (0xFFFF - kLastRow<T>), up = down - kBeforeFirst;
  const __m128i row = _mm_adds_epu16(shiftRight(x, Format<T>::kFraction - n), (__m128i)up);
  return (Counts)_mm_subs_epu16(row, (__m128i)down);
}

template <class V>
struct Point {
  V tangent, angle;
};

inline Point<Double2> pointNear(Double2 x) {
  const Pairs pairs = lookUp(kAtanPoints, rowOf<double>(x), 0xFFFF);
  return {pairs.first, pairs.second};
}
inline Point<Float4> pointNear(Float4 x) {
  const __m128i row = (__m128i)rowOf<float>(x);
  const auto load = [](int i) {
    return (__m128)_mm_loadl_epi64(reinterpret_cast<const __m128i*>(kAtanPointsSingle[i]));
  };
  const __m128 rows01 =
      _mm_unpacklo_ps(load(_mm_extract_epi16(row, 0)), load(_mm_extract_epi16(row, 2)));
  const __m128 rows23 =
      _mm_unpacklo_ps(load(_mm_extract_epi16(row, 4)), load(_mm_extract_epi16(row, 6)));
  return {_mm_movelh_ps(rows01, rows23), _mm_movehl_ps(rows23, rows01)};
}

// atan t - t for the small t that the table leaves.
inline Double2 beyondFirstTerm(Double2 t) {
  const Double2 z = t * t;
  return t * z * evaluate(kAtanSeries, z);
}
inline Float4 beyondFirstTerm(Float4 t) {
  const Float4 z = t * t;
  return t * z * evaluate(kAtanSeriesSingle, z);
}

template <class T>
inline int atanFast(Lanes<T> x, Lanes<T>& r) {
  using V = Lanes<T>;
  constexpr T kAsGoodAsInfinite = 0x1p60;
  const V y = least(V{} + kAsGoodAsInfinite, magnitude(x));  // in this order a NaN stays
  const Point<V> c = pointNear(y);
  const V t = (y - c.tangent) / (1 + y * c.tangent);
  r = turnedBy(c.angle + (t + beyondFirstTerm(t)), x);
  return 0;
}

template <class T>
RUD_LOOP void atanLoop(std::int32_t n, const T* a, T* r) {
  const auto neverCalled = [](T x) { return Outcome<T>{x}; };
  unaryBlocks(n, a, r, "", atanFast<T>, neverCalled);
}

void dAtanKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  atanLoop(n, a, r);
}
void sAtanKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  atanLoop(n, a, r);
}

// ---- Of a point ----

inline Float4 greatest(Float4 x, Float4 y) { return _mm_max_ps(x, y); }
inline Double2 greatest(Double2 x, Double2 y) { return _mm_max_pd(x, y); }

// The angle of (x, |y|) is turns * pi/2 + factor * atan(smaller / larger coordinate).
template <class T>
struct Octant {
  Lanes<T> turns, factor;

  template <class Flags>
  Octant(Lanes<T> x, Flags steep) {
    const Lanes<T> one = Lanes<T>{} + 1;
    turns = one - where(~steep, turnedBy(one, x));
    factor = turnedBy(select(steep, -one, one), x);
  }
};

// Between these limits no intermediate result loses bits, also when subnormal ones become 0.
template <class T>
constexpr T kLowest = sizeof(T) == sizeof(double) ? 0x1p-960 : 0x1p-90;
template <class T>
constexpr T kHighest = sizeof(T) == sizeof(double) ? 0x1p1000 : 0x1p120;

template <class V>
inline Point<V> pointNear(V y, V x) {
  const V a = magnitude(y), b = magnitude(x);
  return pointNear(least(a, b) / greatest(a, b));
}

template <class T>
inline int atan2Fast(Lanes<T> y, Lanes<T> x, const Point<Lanes<T>>& c, Lanes<T>& r) {
  using V = Lanes<T>;
  const V a = magnitude(y), b = magnitude(x);
  const V smaller = least(a, b), larger = greatest(a, b);

  // t = (smaller - c * larger) / (larger + c * smaller) as a head and a tail
  const V largerHead = upperPart(larger);
  const V numerator = (smaller - c.tangent * largerHead) - c.tangent * (larger - largerHead);
  const V denominator = larger + c.tangent * smaller, denominatorHead = upperPart(denominator);
  const V reciprocal = 1 / denominator;
  const V t = numerator * reciprocal, head = upperPart(t);
  const V tail =
      ((numerator - head * denominatorHead) - head * (denominator - denominatorHead)) * reciprocal;
  const V rest = head + (tail + beyondFirstTerm(t));

  const Octant<T> octant(x, a > b);
  r = turnedBy(addToRightAngles<T>(octant.turns, octant.factor * c.angle, octant.factor * rest), y);
  const V sum = a + b;  // has the NaNs of both
  return mask(~(sum < kHighest<T>) | (sum < kLowest<T>) |
              ((smaller < kLowest<T> * (1 + sum)) & (smaller != 0)));
}

// Any point, by one in its direction that the fast formula serves.
Outcome<double> atan2Careful(double y, double x) {
  if (isNan(y)) return {quieted(y)};
  if (isNan(x)) return {quieted(x)};
  double a = 1, b = 1;
  if (isInfinite(y) || isInfinite(x)) {
    a = isInfinite(y) ? 1 : 0;
    b = isInfinite(x) ? 1 : 0;
  } else if (y == 0 || x == 0) {  // compared as numbers: subnormal ones may count as 0
    a = y == 0 ? 0 : 1;
    b = y == 0 ? 1 : 0;
  } else {
    constexpr int kFar = 100;
    const Normalized<double> ny = normalizeBits(y), nx = normalizeBits(x);
    const int lead = ny.exponent - nx.exponent;
    if (lead < -kFar && x > 0) return {y / x};
    a = ny.significand * powerOfTwo<double>(std::clamp(lead, -kFar, kFar));
    b = nx.significand;
  }
  Double2 r;
  a = copySign(a, y);
  b = copySign(b, x);
  const Double2 y2 = {a, a}, x2 = {b, b};
  atan2Fast<double>(y2, x2, pointNear(y2, x2), r);
  return {r[0]};
}
Outcome<float> atan2Careful(float y, float x) {
  return {static_cast<float>(atan2Careful(static_cast<double>(y), static_cast<double>(x)).value)};
}

inline int atan2LowAccuracy(Float4 y, Float4 x, Float4& r) {
  const Float4 a = magnitude(y), b = magnitude(x);
  const Float4 t = least(a, b) / greatest(a, b), z = t * t;
  const Octant<float> octant(x, a > b);
  const Float4 angle = t + t * z * evaluate(kAtanSeriesToOne, z);
  r = turnedBy(octant.turns * kRightAngle<float> + octant.factor * angle, y);
  return _mm_movemask_ps(_mm_cmpunord_ps(t, a + b));  // 0/0, inf/inf, NaN
}

template <class T>
RUD_LOOP void atan2Loop(std::int32_t n, const T* a, const T* b, T* r) {
  using V = Lanes<T>;
  stagedBlocks(
      n, a, b, r, "", [](V y, V x) { return pointNear(y, x); },
      [](V y, V x, const Point<V>& c, V& angle) { return atan2Fast<T>(y, x, c, angle); },
      [](T y, T x) { return atan2Careful(y, x); });
}
RUD_LOOP void atan2LowAccuracyLoop(std::int32_t n, const float* a, const float* b, float* r) {
  binaryBlocks(n, a, b, r, "", atan2LowAccuracy,
               [](float y, float x) { return atan2Careful(y, x); });
}

void dAtan2Kernel(std::int32_t n, const double* a, const double* b, double* r) {
  const MxcsrScope control(Denormals::fromMode);
  atan2Loop(n, a, b, r);
}
void sAtan2HAKernel(std::int32_t n, const float* a, const float* b, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  atan2Loop(n, a, b, r);
}
void sAtan2Kernel(std::int32_t n, const float* a, const float* b, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  atan2LowAccuracyLoop(n, a, b, r);
}

}  // namespace

RUD_UNARY(d, Atan, dAtanKernel, 66.75f);
RUD_UNARY_HA(s, Atan, sAtanKernel, 13.69f, sAtanKernel, 20.93f);
RUD_BINARY(d, Atan2, dAtan2Kernel, 122.78f);
RUD_BINARY_HA(s, Atan2, sAtan2Kernel, 20.52f, sAtan2HAKernel, 72.09f);

}  // namespace rud
