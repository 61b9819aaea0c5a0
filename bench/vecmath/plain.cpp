// The loops that a caller would write.
#include <cmath>
#include <complex>

#include "bench/vecmath/loops.h"

namespace bench {
namespace {

// r[i] = formula(a[i], b[i])
template <class T, class Formula>
void each(const Arrays& arrays) {
  const std::int32_t n = arrays.n;
  const auto *a = static_cast<const T*>(arrays.a), *b = static_cast<const T*>(arrays.b);
  // The result type comes from the formula, not from T: std::abs of a std::complex<float> gives a
  // float, and the CIS loops read reals and write complex numbers. r must hold elements of that
  // type.
  auto* r = static_cast<decltype(Formula()(*a, *b))*>(arrays.r);
  for (std::int32_t i = 0; i < n; ++i) r[i] = Formula()(a[i], b[i]);
}

// formula(a[i], r[i], r2[i])
template <class T, class Formula>
void both(const Arrays& arrays) {
  // The formula returns its two results through references: the sine or the whole part lands in r,
  // the cosine or the fraction in r2.
  const std::int32_t n = arrays.n;
  const auto* a = static_cast<const T*>(arrays.a);
  auto *r = static_cast<T*>(arrays.r), *r2 = static_cast<T*>(arrays.r2);
  for (std::int32_t i = 0; i < n; ++i) Formula()(a[i], r[i], r2[i]);
}
using SinCos = decltype([](auto x, auto& sine, auto& cosine) {
  sine = std::sin(x);
  cosine = std::cos(x);
});
using Modf = decltype([](auto x, auto& whole, auto& rest) { rest = std::modf(x, &whole); });

void packM(const Arrays& arrays) {
  // Here b holds 32-bit masks, not doubles. y moves on only after a write, so a = {5, 6, 7} with
  // mask = {0, 1, 1} puts 6 and 7 at the start of r and leaves the rest of r as it was.
  const auto* a = static_cast<const double*>(arrays.a);
  const auto* mask = static_cast<const std::int32_t*>(arrays.b);
  auto* y = static_cast<double*>(arrays.r);
  for (std::int32_t i = 0; i < arrays.n; ++i) {
    if (mask[i]) *y++ = a[i];
  }
}

// A guess good to three digits and two steps of Newton's method.
template <class T>
T inverseErf(T x) {
  // The product (1 - x) * (1 + x) equals 1 - x * x but keeps more digits for x near 1 or -1, where
  // rounding the square would spoil the logarithm.
  const T a = T(0.147), l = std::log((1 - x) * (1 + x)),
          b = 2 / (T(3.14159265358979324) * a) + l / 2;
  // The guess depends on x only through its square, so the root has no sign; copysign puts it
  // back, as the function is odd.
  T y = std::copysign(std::sqrt(std::sqrt(b * b - l / a) - b), x);
  // Newton's step divides the error by the slope of erf, 2 / sqrt(pi) * exp(-y * y). That is the
  // same as multiplying by exp(y * y) and half the root of pi.
  for (int i = 0; i < 2; ++i) y -= (std::erf(y) - x) * std::exp(y * y) * T(0.886226925452758);
  return y;
}

// clang-format off
#define LOOP(name, Type, ...) \
  {name, each<Type, decltype([]<class T>(T x, [[maybe_unused]] T y) { return __VA_ARGS__; })>}
// REAL(Exp, ...) makes the entries "sExp" and "dExp". The formula is variadic so that the comma in
// std::pow(x, y) does not end it.
#define REAL(name, ...) LOOP("s" #name, float, __VA_ARGS__), LOOP("d" #name, double, __VA_ARGS__)
#define COMPLEX(name, ...) \
  LOOP("c" #name, std::complex<float>, __VA_ARGS__), \
  LOOP("z" #name, std::complex<double>, __VA_ARGS__)
#define BOTH(name, ...) REAL(name, __VA_ARGS__), COMPLEX(name, __VA_ARGS__)

// Formulas refer to x, y and T by name, which the lambda in LOOP provides. The CIS entries use
// LOOP directly because their names have a complex prefix while their input is real.
const Loop kLoops[] = {
    BOTH(Abs, std::abs(x)),
    BOTH(Add, x + y),
    BOTH(Sub, x - y),
    BOTH(Mul, x * y),
    BOTH(Div, x / y),
    REAL(Sqr, x * x),
    REAL(Inv, 1 / x),
    REAL(LinearFrac, (x * 2 + 1) / (y * 3 + 4)),
    COMPLEX(Conj, std::conj(x)),
    COMPLEX(MulByConj, x * std::conj(y)),
    COMPLEX(Arg, std::arg(x)),
    LOOP("cCIS", float, std::polar(T{1}, x)),
    LOOP("zCIS", double, std::polar(T{1}, x)),

    REAL(Floor, std::floor(x)),
    REAL(Ceil, std::ceil(x)),
    REAL(Trunc, std::trunc(x)),
    REAL(Round, std::round(x)),
    REAL(NearbyInt, std::nearbyint(x)),
    REAL(Rint, std::rint(x)),
    REAL(Frac, x - std::trunc(x)),
    {"sModf", both<float, Modf>},
    {"dModf", both<double, Modf>},

    BOTH(Exp, std::exp(x)),
    REAL(Expm1, std::expm1(x)),
    BOTH(Ln, std::log(x)),
    BOTH(Log10, std::log10(x)),
    REAL(Log1p, std::log1p(x)),

    BOTH(Sqrt, std::sqrt(x)),
    REAL(InvSqrt, 1 / std::sqrt(x)),
    REAL(Cbrt, std::cbrt(x)),
    REAL(InvCbrt, 1 / std::cbrt(x)),
    REAL(Pow2o3, std::cbrt(x * x)),
    REAL(Pow3o2, x * std::sqrt(x)),
    REAL(Hypot, std::hypot(x, y)),
    BOTH(Pow, std::pow(x, y)),
    REAL(Powx, std::pow(x, T(kExponent))),
    COMPLEX(Powx, std::pow(x, T(kExponent, kImaginaryExponent))),

    BOTH(Sin, std::sin(x)),
    BOTH(Cos, std::cos(x)),
    {"sSinCos", both<float, SinCos>},
    {"dSinCos", both<double, SinCos>},
    BOTH(Tan, std::tan(x)),
    BOTH(Asin, std::asin(x)),
    BOTH(Acos, std::acos(x)),
    BOTH(Atan, std::atan(x)),
    REAL(Atan2, std::atan2(x, y)),

    BOTH(Sinh, std::sinh(x)),
    BOTH(Cosh, std::cosh(x)),
    BOTH(Tanh, std::tanh(x)),
    BOTH(Asinh, std::asinh(x)),
    BOTH(Acosh, std::acosh(x)),
    BOTH(Atanh, std::atanh(x)),

    REAL(Erf, std::erf(x)),
    REAL(Erfc, std::erfc(x)),
    REAL(ErfInv, inverseErf(x)),
    REAL(ErfcInv, inverseErf(1 - x)),
    REAL(CdfNorm, T(0.5) * std::erfc(x * T(-0.7071067811865476))),
    REAL(CdfNormInv, T(1.4142135623730951) * inverseErf(2 * x - 1)),
    REAL(LGamma, std::lgamma(x)),
    REAL(TGamma, std::tgamma(x)),

    {"dPackM", packM},
};
// clang-format on

}  // namespace

// Other files reach the table through this span, which points at kLoops and copies nothing.
// constinit makes it ready before any dynamic initialiser runs.
constinit const std::span<const Loop> kPlainLoops = kLoops;

}  // namespace bench
