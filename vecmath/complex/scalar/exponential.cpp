// The exponential, the hyperbolic and the circular functions of one complex number.
//
// Each part is a product of extended factors, whose range is so wide that only the last rounding
// overflows or underflows. A factor that is out of even that range is rightly infinite or 0, for
// the sine and the cosine of a finite y other than 0 never vanish.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/parts.h"

namespace rud {
namespace {

using namespace parts;

// From here on tanh is 1 and its imaginary part underflows to 0, while sinh^2 is still in range.
constexpr double kTanhSaturated = 512;

struct Pair {
  long double odd, even;
};
Pair sinCos(double y) {
  Pair pair;
  ScalarSinCosL(y, &pair.odd, &pair.even);
  return pair;
}
Pair sinhCosh(double x) {
  Pair pair;
  ScalarSinhCoshL(x, &pair.odd, &pair.even);
  return pair;
}

// The sine and the cosine of an infinity or a NaN; the former is an invalid operation.
double noAngle(double y) { return y - y; }

// The zero that is left of a part at an infinite x, whatever the angle y that isn't finite.
double vanished(double y) { return isNan(y) ? 0.0 : copySign(0.0, y); }

double zeroOfProduct(double a, double b) { return isNegative(a) == isNegative(b) ? 0.0 : -0.0; }

}  // namespace

Complex<double> ComplexExp(Complex<double> z) {
  const auto [x, y] = z;
  if (isZero(y)) return result(ScalarExpL(x), y);
  if (std::isfinite(y)) {
    const auto [sin, cos] = sinCos(y);
    const long double size = ScalarExpL(x);
    return result(size * cos, size * sin);
  }
  if (isNan(x)) return nans(z);
  if (!isInfinite(x)) return {noAngle(y), noAngle(y)};
  if (isNegative(x)) return {0, vanished(y)};
  return {x, noAngle(y)};
}

Complex<double> ComplexCosh(Complex<double> z) {
  const auto [x, y] = z;
  if (isZero(y)) return result(ScalarCoshL(x), isNan(x) ? y : zeroOfProduct(x, y));
  if (std::isfinite(y)) {
    const auto [sin, cos] = sinCos(y);
    const auto [sinh, cosh] = sinhCosh(x);
    return result(cosh * cos, sinh * sin);
  }
  if (isZero(x)) return {noAngle(y), isNan(y) ? -x : zeroOfProduct(x, y)};
  return {isInfinite(x) ? kInfinity<double> : noAngle(y), noAngle(y)};
}

Complex<double> ComplexSinh(Complex<double> z) {
  const auto [x, y] = z;
  if (isZero(y)) return result(ScalarSinhL(x), y);
  if (std::isfinite(y)) {
    const auto [sin, cos] = sinCos(y);
    const auto [sinh, cosh] = sinhCosh(x);
    return result(sinh * cos, cosh * sin);
  }
  return {isZero(x) || isInfinite(x) ? x : noAngle(y), noAngle(y)};
}

Complex<double> ComplexTanh(Complex<double> z) {
  const auto [x, y] = z;
  if (isZero(y)) return result(ScalarTanhL(x), y);
  if (isNan(x)) return nans(z);
  if (!std::isfinite(y)) {
    if (isInfinite(x)) return {copySign(1.0, x), vanished(y)};
    return {noAngle(y), noAngle(y)};
  }
  if (isZero(x)) return result(x, ScalarTanL(y));
  // In two parts: the roundings of six extended operations would show in a double.
  const auto [sin, cos] = wide::circular(y);
  if (isInfinite(x)) return result(copySign(1.0, x), std::copysign(0.0L, rounded(sin * cos)));
  const auto [sinh, cosh] =
      wide::hyperbolic(std::fabs(x) < kTanhSaturated ? x : copySign(kTanhSaturated, x));
  const wide::Number divisor = sinh * sinh + cos * cos;
  return result(rounded(quotient(sinh * cosh, divisor)), rounded(quotient(sin * cos, divisor)));
}

Complex<double> ComplexCos(Complex<double> z) { return ComplexCosh(timesI(z, NanSign::cleared)); }
Complex<double> ComplexSin(Complex<double> z) { return turned(ComplexSinh, z, NanSign::cleared); }
Complex<double> ComplexTan(Complex<double> z) { return turned(ComplexTanh, z, NanSign::kept); }

}  // namespace rud
