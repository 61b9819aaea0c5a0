// The inverse circular functions in extended precision: each is the angle of a point.
//
// With the smaller coordinate s, the larger one D and c = j/64 near s/D, the angle to the nearest
// axis is atan c + atan t, where t = (s - cD) / (D + cs) and atan c comes from a table.
//
// Worst error measured: 0.501 units of the 64th bit.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/reduction.h"

namespace rud {
namespace {

using namespace wide;

constexpr double kTiny = 0x1p-40;  // below: x^2 is lost beside 1
// Coordinates beyond it, or below its reciprocal, are scaled to leave room for their parts.
constexpr long double kExtreme = 0x1p8192L;

// atan(smaller / larger) = kArcTangents[row] + rest
struct Slope {
  int row;
  Number rest;
};

// Both have high parts of 31 bits, whose products with c and the sums of these are exact.
inline Slope slopeOf(Number smaller, Number larger, long double ratio) {
  const int row = nearInteger(static_cast<double>(ratio) * 64);
  const double c = row * (1.0 / 64);
  const Number parts = quotient({smaller.high - c * larger.high, smaller.low - c * larger.low},
                                {larger.high + c * smaller.high, larger.low + c * smaller.low});
  const long double t = rounded(parts), square = t * t;
  const double s = static_cast<double>(square);
  const long double series =
      t * square * (1.0L / 3 - s * (1.0 / 5 - s * (1.0 / 7 - s * (1.0 / 9))));
  return {row, {parts.high, parts.low - series}};
}

// The angle from 0 to pi that has this slope against the nearest axis. That is the vertical one if
// the point is steep.
inline long double angleOf(Slope slope, bool steep, bool left) {
  const double eighths = steep ? 2 : 4 * left, sign = 1 - 2 * (steep != left);
  const auto base = [&](int part) {
    return eighths * kArcTangents[64][part] + sign * kArcTangents[slope.row][part];
  };
  const Number sum = orderedSum(base(0), sign * slope.rest.high);
  return sum.high + ((sum.low + base(1)) + sign * slope.rest.low);
}

// The angle of a point of the upper unit circle, given one coordinate, which is not near 0.
enum class Given { abscissa, ordinate };
inline long double angleOnCircle(Given given, long double size, bool left) {
  if (size == 1) return angleOf({0, {0}}, given == Given::ordinate, left);
  const Number known = split(size), other = root(Number{1} + -exactProduct(size, size));
  const long double otherSize = rounded(other);
  const bool larger = size > otherSize;
  const Slope slope =
      larger ? slopeOf(other, known, otherSize / size) : slopeOf(known, other, size / otherSize);
  return angleOf(slope, larger == (given == Given::ordinate), left);
}

inline Slope slopeOf(long double smaller, long double larger) {
  if (smaller == larger) return {larger == 0 ? 0 : 64, {0}};
  const long double ratio = smaller / larger;
  if (ratio < kTiny) return {0, {ratio}};
  if (larger > kExtreme || larger < 1 / kExtreme) [[unlikely]] {
    const long double scale = larger > 1 ? 1 / kExtreme : kExtreme;
    smaller *= scale;
    larger *= scale;
  }
  return slopeOf(split(smaller), split(larger), ratio);
}

}  // namespace

long double ScalarAtan2L(long double y, long double x) {
  if (std::isunordered(x, y)) return x * y;
  const long double across = std::fabs(x), up = std::fabs(y);
  const bool steep = up > across;
  const Slope slope = slopeOf(steep ? across : up, steep ? up : across);
  return std::copysign(angleOf(slope, steep, std::signbit(x)), y);
}

long double ScalarAtanL(long double x) { return ScalarAtan2L(x, 1); }

long double ScalarAsinL(long double x) {
  const long double size = std::fabs(x);
  if (std::isnan(x) || size > 1) return undefinedAt(x);
  if (size < kTiny) return x;
  return std::copysign(angleOnCircle(Given::ordinate, size, false), x);
}

long double ScalarAcosL(long double x) {
  const long double size = std::fabs(x);
  if (std::isnan(x) || size > 1) return undefinedAt(x);
  if (size < kTiny) return ScalarAtan2L(1, x);
  return angleOnCircle(Given::abscissa, size, x < 0);
}

}  // namespace rud
