// For vector mathematics and statistics: ln|Gamma(x)|, as a formula over lanes and for one number.
//
// Between 1/16 and 256 a table gives a polynomial for each eighth of a binade, above that
// Stirling's series. Smaller arguments are led back to these:
//
//   Gamma(x) = Gamma(1 + x) / x                                 down to -0.5
//   |Gamma(-y)| = Gamma(1 + f) Gamma(1 - f) / (Gamma(1 + y) f)  f from y to the nearest integer
//
// The way is the same for both accuracies: Exact gives the sum of two doubles, with an absolute
// error of 2^-58 up to |x| = 256, Single one double, good for single precision.
#pragma once

#include <cmath>
#include <cstdint>

#include "vecmath/real/bits.h"
#include "vecmath/real/lanes.h"
#include "vecmath/real/log.h"
#include "vecmath/real/sums.h"

namespace rud {

// ln|Gamma(x)| of a finite x that is neither 0 nor a negative integer: 0.55 ulp, also near the
// zeros. Expects nearest rounding, subnormal numbers kept and the x87 precision set to extended.
double lnGamma(double x);

// Gamma is negative between -1 and 0, between -3 and -2 and so on.
inline bool isGammaNegative(double x) { return x < 0 && std::fmod(x, 2) > -1; }

namespace gamma {

// A row has the coefficients around its base in ascending order. Exact: before them the heads of
// the first three, which the others complete. See tools/tables/gamma.cpp; the tables stand in
// gamma.cpp.
[[gnu::visibility("hidden")]] extern const double kExactRows[97][16];
[[gnu::visibility("hidden")]] extern const double kSingleRows[97][8];

constexpr double kHalfLn2Pi = 0.91893853320467274178;

// The rows of two arguments. The base of a row is the argument rounded to three bits of fraction.
template <int kColumns>
struct Rows {
  static constexpr int kFirstRow = bits(1.0 / 16) >> 49;
  Double2 base;
  const double *first, *second;

  Rows(const double (*table)[kColumns], Double2 z)
      : base((Double2)(((Pattern2)z + (1ull << 48)) & -1ull << 49)),
        first(table[_mm_extract_epi16((__m128i)base, 3) / 2 - kFirstRow]),
        second(table[_mm_extract_epi16((__m128i)base, 7) / 2 - kFirstRow]) {}

  Double2 column(int i) const { return Double2{first[i], second[i]}; }

  // Two polynomials in u of kCount coefficients each, which alternate from the given column on. A
  // register works on one row here, so that it takes the coefficients as they stand.
  template <int kCount>
  Pairs polynomials(int column, Double2 u) const {
    const Double2 u0 = _mm_unpacklo_pd(u, u), u1 = _mm_unpackhi_pd(u, u);
    int i = column + 2 * kCount - 2;
    Double2 sum0 = load(first + i), sum1 = load(second + i);
    while (i > column) {
      i -= 2;
      sum0 = sum0 * u0 + load(first + i);
      sum1 = sum1 * u1 + load(second + i);
    }
    return {_mm_unpacklo_pd(sum0, sum1), _mm_unpackhi_pd(sum0, sum1)};
  }
};

// Each accuracy has two formulas for ln Gamma(x + up); up is 0 or 1, z the sum as a double.
struct Exact {
  using Value = Sum;

  // 1/16 <= z < 256.
  static Sum ofRows(Double2 z, Double2 x, Double2 up) {
    const Rows<16> rows(kExactRows, z);
    const Double2 c0 = rows.column(0), c1 = rows.column(1), c2 = rows.column(2);
    const Double2 t = x - (rows.base - up);
    const auto [even, odd] = rows.polynomials<6>(4, t * t);
    // c0 + t (c1 + c2 t) counts most. With few bits of z and half of those of t it has no error.
    const Double2 nearZ = fromBits(bits(z) & (std::int64_t{-1} << 41)) - rows.base;
    const Double2 nearT = upperPart(t);
    const Double2 slope = c1 + c2 * nearZ;
    const Sum lead = exactSum(c0, nearT * slope);
    const Double2 low = (t - nearT) * slope + (even + t * (c2 * (t - nearZ) + odd));
    return {lead.high, lead.low + low};
  }

  // z >= 256: (x + up - 1/2)(ln x - 1) + up + (ln 2 pi - 1)/2 + 1/12x - 1/360x^3.
  static Sum ofLarge(Double2 x, Double2 up) {
    const Sum ln = lnDouble(x);
    const Double2 less = ln.high - 1.0;
    const Double2 nearX = upperPart(x), nearLess = upperPart(less);
    const Double2 inverse = 1.0 / x;
    const Double2 series =
        (up + (kHalfLn2Pi - 0.5)) + inverse * (1.0 / 12 - inverse * inverse * (1.0 / 360));
    const Double2 low = nearX * (less - nearLess) + (x - nearX) * less + (x + (up - 0.5)) * ln.low;
    return {nearX * nearLess, low + (series + (up - 0.5) * less)};
  }

  static Sum ln(Double2 x) { return lnDouble(x); }
  static Sum infinity() { return {kInfinity<double> + Double2{}, Double2{}}; }
};

struct Single {
  using Value = Double2;

  static Double2 ofRows(Double2 z, Double2 x, Double2 up) {
    const Rows<8> rows(kSingleRows, z);
    const Double2 t = x - (rows.base - up);
    const auto [even, odd] = rows.polynomials<4>(0, t * t);
    return even + t * odd;
  }

  static Double2 ofLarge(Double2 x, Double2 up) {
    return (x + (up - 0.5)) * (lnSingle(x) - 1.0) + (up + (kHalfLn2Pi - 0.5) + (1.0 / 12) / x);
  }

  static Double2 ln(Double2 x) { return rounded(lnDouble(x)); }
  static Double2 infinity() { return kInfinity<double> + Double2{}; }
};

// ln Gamma(x + up) where that is at least 1/16; up is 0 or 1.
template <class Accuracy>
typename Accuracy::Value ofPositive(Double2 x, Double2 up) {
  const Double2 z = x + up;
  const Long2 inRows = z < 256.0;
  const int served = mask(inRows);
  if (served == 3) return Accuracy::ofRows(z, x, up);
  const auto large = Accuracy::ofLarge(x, up);
  if (served == 0) return large;
  const Double2 one = {1, 1};
  return select(inRows, Accuracy::ofRows(select(inRows, z, one), x, up), large);
}

// ln|Gamma(x)| where not every x is between 1/16 and 256.
template <class Accuracy>
[[gnu::noinline]] typename Accuracy::Value elsewhere(Double2 x) {
  const Double2 zero = {0, 0}, one = {1, 1};
  const Long2 small = x < 1.0 / 16, reflected = x <= -0.5;
  if (!mask(small)) return ofPositive<Accuracy>(x, zero);

  const Double2 y = _mm_min_pd(magnitude(x), _mm_set1_pd(0x1p52));  // integers from there on
  const Double2 f = magnitude(y - ((y + 0x1p52) - 0x1p52));
  const Double2 divisor = select(small, f, one), up = select(small, one, zero);
  auto result = ofPositive<Accuracy>(select(reflected, f, x), up) - Accuracy::ln(divisor);
  if (mask(reflected)) {
    const Double2 lower = select(reflected, 1.0 - f, one);
    result = result + Accuracy::ofRows(lower, lower, zero) -
             ofPositive<Accuracy>(select(reflected, y, one), select(reflected, one, zero));
  }
  return select(divisor >= 0x1p-1022, result, Accuracy::infinity());
}

}  // namespace gamma

// ln|Gamma(x)|: infinite at 0 and the negative integers, and for subnormal numbers. A NaN and
// infinity give anything but a finite number.
template <class Accuracy>
inline typename Accuracy::Value lnGamma(Double2 x) {
  if (outside(x, 1.0 / 16, 256)) [[unlikely]]
    return gamma::elsewhere<Accuracy>(x);
  return Accuracy::ofRows(x, x, Double2{0, 0});
}

}  // namespace rud
