// The exponential and the hyperbolic functions in extended precision.
//
// x = k * ln 2 / 256 + r, and e^x = 2^(k/256) * e^r with the power from a table. The even and the
// odd terms of the series of e^r stand apart, so that e^-x costs little more.
//
// Worst error measured: 0.501 units of the 64th bit; a subnormal result is rounded twice.
#include "vecmath/complex/scalar/extended.h"
#include "vecmath/complex/scalar/reduction.h"

namespace rud {
namespace {

using namespace wide;

constexpr double kStepsPerUnit = 0x1.71547652b82fep+8;  // 256 / ln 2
constexpr double kToInteger = 0x1.8p63;
constexpr double kSaturated = 12000;     // e^x is out of range, and so is e^-x
constexpr double kTiny = 0x1p-40;        // below: x^2 is lost beside 1
constexpr double kSeriesLimit = 0x1p-4;  // below: e^x - e^-x cancels too much
constexpr double kOneSided = 32;         // from here on e^-x is lost beside e^x

// x = steps * ln 2 / 256 + r, and e^r = 1 + head + odd + even.
struct Reduced {
  int steps;
  long double head, odd, even;

  Reduced operator-() const { return {-steps, -head, -odd, even}; }
  int exponent() const { return steps >> 8; }

  // e^x / 2^exponent(). The high part is exact: both of its factors are multiples of 2^-31.
  Number significand() const {
    const Number power = entry(kPowersOfTwo[steps & 255]);
    return {power.high * (1 + head), power.low * (1 + head) + rounded(power) * (odd + even)};
  }
};

inline Reduced reduce(long double x) {
  const long double steps = (x * kStepsPerUnit + kToInteger) - kToInteger;
  const long double first = x - steps * kExponentStep[0], second = steps * kExponentStep[1];
  const long double r = first - second, s = r * r, head = fixedHead(first);
  // By way of a double: the x87 unit would need another control word.
  return {static_cast<int>(static_cast<double>(steps)), head,
          ((first - head) - second) + r * s * (1.0 / 6 + s * (1.0 / 120)),
          0.5 * s + s * s * (1.0 / 24 + s * (1.0 / 720))};
}

// e^x * 2^twos for finite x.
inline long double scaledExp(long double x, int twos) {
  if (std::fabs(x) > kSaturated) x = std::copysign(kSaturated, x);
  const Reduced reduced = reduce(x);
  // In factors that doubles can hold. Only the last can leave the range.
  const int exponent = reduced.exponent() + twos;
  long double result = rounded(reduced.significand()) * powerOfTwo<double>(exponent % 1000);
  for (int i = std::abs(exponent / 1000); i > 0; --i) result *= exponent > 0 ? 0x1p1000 : 0x1p-1000;
  return result;
}

// e^x / 2 where a double can hold it.
inline Number halfExp(const Reduced& x) {
  const Number significand = x.significand();
  const double scale = powerOfTwo<double>(x.exponent() - 1);
  return {significand.high * scale, significand.low * scale};
}

}  // namespace

wide::Pair wide::hyperbolic(long double x) {
  if (std::fabs(x) < kTiny) return {{x}, {1}};
  if (std::fabs(x) < kSeriesLimit) {
    const long double s = x * x;
    const long double odd = 1.0 / 120 + s * (1.0 / 5040 + s * (1.0 / 362880 + s / 39916800));
    const long double even = 1.0 / 24 + s * (1.0 / 720 + s * (1.0 / 40320 + s / 3628800));
    return {{x, x * s * (1.0L / 6 + s * odd)}, {1, s * (0.5 + s * even)}};
  }
  const Reduced reduced = reduce(x);
  const Number rising = halfExp(reduced), falling = halfExp(-reduced);
  return {rising + -falling, rising + falling};
}

long double ScalarExpL(long double x) {
  if (!std::isfinite(x)) return std::isinf(x) && x < 0 ? 0 : x + x;
  if (std::fabs(x) < kTiny) return 1 + x;
  return scaledExp(x, 0);
}

void ScalarSinhCoshL(long double x, long double* sinhOut, long double* coshOut) {
  const long double size = std::fabs(x);
  if (!std::isfinite(x)) {
    *sinhOut = x + x;
    *coshOut = x * x;
  } else if (size < kOneSided) {
    const auto [sinh, cosh] = hyperbolic(x);
    *sinhOut = std::copysign(rounded(sinh), x);  // keeps -0
    *coshOut = rounded(cosh);
  } else {
    *coshOut = scaledExp(size, -1);
    *sinhOut = std::copysign(*coshOut, x);
  }
}

long double ScalarSinhL(long double x) {
  long double sinh, cosh;
  ScalarSinhCoshL(x, &sinh, &cosh);
  return sinh;
}

long double ScalarCoshL(long double x) {
  long double sinh, cosh;
  ScalarSinhCoshL(x, &sinh, &cosh);
  return cosh;
}

long double ScalarTanhL(long double x) {
  if (std::isnan(x)) return x + x;
  if (std::fabs(x) < kTiny) return x;
  if (std::fabs(x) >= kOneSided) return std::copysign(1.0L, x);
  const auto [sinh, cosh] = hyperbolic(x);
  return rounded(quotient(sinh, cosh));
}

}  // namespace rud
