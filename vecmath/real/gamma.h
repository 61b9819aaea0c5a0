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

#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/lanes.h"
#include "vecmath/lanes/sums.h"
#include "vecmath/real/log.h"

namespace rud {

// ln|Gamma(x)| of a finite x that is neither 0 nor a negative integer: 0.55 ulp, also near the
// zeros. Expects nearest rounding, subnormal numbers kept and the x87 precision set to extended.
double lnGamma(double x);

inline bool isNegativeInteger(double x) { return x < 0 && std::trunc(x) == x; }

// Gamma is negative between -1 and 0, between -3 and -2 and so on.
inline bool isGammaNegative(double x) { return x < 0 && std::fmod(x, 2) > -1; }

namespace gamma {

// A row has the coefficients around its base in ascending order. Exact: before them the heads of
// the first three, which the others complete. See tools/tables/gamma.cpp; the tables stand in
// gamma.cpp.
[[gnu::visibility("hidden")]] extern const double kExactRows[97][16];
[[gnu::visibility("hidden")]] extern const double kSingleRows[97][8];

constexpr double kFirstInRows = 1.0 / 16, kBeyondRows = 256;
constexpr double kHalfLn2Pi = 0.91893853320467274178;

// The rows of the lanes. The base of a row is the argument rounded to three bits of fraction.
template <int kColumns>
struct Rows {
  static constexpr int kFirstRow = bits(kFirstInRows) >> 49;
  Doubles base;
  const double (*table)[kColumns];
  Places<> at;

  Rows(const double (*table)[kColumns], Doubles z)
      : base((Doubles)(((UnsignedLongs)z + (1ull << 48)) & -1ull << 49)),
        table(table),
        at((Longs)(((UnsignedLongs)base >> 49) - kFirstRow), 0xFFFF) {}

  Pairs columns(int first) const { return lookUp(table, at, first); }

  // Two polynomials in u of kCount coefficients each, which alternate from the given column on. A
  // register works on one row here, so that it takes the coefficients as they stand.
  template <int kCount>
  Pairs polynomials(int column, Doubles u) const {
    const auto [u0, u1] = transposed({u, u});
    Pairs sums = rowsAsTheyStand(table, at, column + 2 * (kCount - 1));
#pragma GCC unroll 8
    for (int i = kCount - 2; i >= 0; --i) {
      const Pairs c = rowsAsTheyStand(table, at, column + 2 * i);
      sums = {sums.first * u0 + c.first, sums.second * u1 + c.second};
    }
    return transposed(sums);
  }
};

// Each accuracy has two formulas for ln Gamma(x + up); up is 0 or 1, z the sum as a double.
struct Exact {
  using Value = Sum;

  // 1/16 <= z < 256.
  static Sum ofRows(Doubles z, Doubles x, Doubles up) {
    const Rows<16> rows(kExactRows, z);
    const auto [c0, c1] = rows.columns(0);
    const Doubles c2 = rows.columns(2).first;
    const Doubles t = x - (rows.base - up);
    const auto [even, odd] = rows.polynomials<6>(4, t * t);
    // c0 + t (c1 + c2 t) counts most. With few bits of z and half of those of t it has no error.
    const Doubles nearZ = fromBits(bits(z) & (std::int64_t{-1} << 41)) - rows.base;
    const Doubles nearT = upperPart(t);
    const Doubles slope = c1 + c2 * nearZ;
    const Sum lead = exactSum(c0, nearT * slope);
    const Doubles low = (t - nearT) * slope + (even + t * (c2 * (t - nearZ) + odd));
    return {lead.high, lead.low + low};
  }

  // z >= 256: (x + up - 1/2)(ln x - 1) + up + (ln 2 pi - 1)/2 + 1/12x - 1/360x^3.
  static Sum ofLarge(Doubles x, Doubles up) {
    const Sum ln = lnDouble(x);
    const Doubles less = ln.high - 1.0;
    const Doubles nearX = upperPart(x), nearLess = upperPart(less);
    const Doubles inverse = 1.0 / x;
    const Doubles series =
        (up + (kHalfLn2Pi - 0.5)) + inverse * (1.0 / 12 - inverse * inverse * (1.0 / 360));
    const Doubles low = nearX * (less - nearLess) + (x - nearX) * less + (x + (up - 0.5)) * ln.low;
    return {nearX * nearLess, low + (series + (up - 0.5) * less)};
  }

  static Sum ln(Doubles x) { return lnDouble(x); }
  static Sum infinity() { return {splat(kInfinity<double>), Doubles{}}; }
};

struct Single {
  using Value = Doubles;

  static Doubles ofRows(Doubles z, Doubles x, Doubles up) {
    const Rows<8> rows(kSingleRows, z);
    const Doubles t = x - (rows.base - up);
    const auto [even, odd] = rows.polynomials<4>(0, t * t);
    return even + t * odd;
  }

  static Doubles ofLarge(Doubles x, Doubles up) {
    return (x + (up - 0.5)) * (lnSingle(x) - 1.0) + (up + (kHalfLn2Pi - 0.5) + (1.0 / 12) / x);
  }

  static Doubles ln(Doubles x) { return rounded(lnDouble(x)); }
  static Doubles infinity() { return splat(kInfinity<double>); }
};

// ln Gamma(x + up) where that is at least 1/16; up is 0 or 1.
template <class Accuracy>
typename Accuracy::Value ofPositive(Doubles x, Doubles up) {
  const Doubles z = x + up;
  const Longs small = z < kBeyondRows;
  if (!maskNot(small)) return Accuracy::ofRows(z, x, up);
  if (!mask(small)) return Accuracy::ofLarge(x, up);
  const Doubles one = splat(1.0);
  return select(small, Accuracy::ofRows(select(small, z, one), select(small, x, one), up),
                Accuracy::ofLarge(select(small, one, x), up));
}

template <class Accuracy>
inline typename Accuracy::Value inRows(Doubles x) {
  return Accuracy::ofRows(x, x, Doubles{});
}

// ln|Gamma(x)| where not every x is between 1/16 and 256.
template <class Accuracy>
[[gnu::noinline, gnu::flatten]] typename Accuracy::Value elsewhere(Doubles x) {
  const Doubles zero = {}, one = splat(1.0);
  const Longs small = x < kFirstInRows, reflected = x <= -0.5;
  if (!mask(small)) return ofPositive<Accuracy>(x, zero);

  const Doubles y = least(magnitude(x), splat(0x1p52));  // integers from there on
  const Doubles f = magnitude(y - ((y + 0x1p52) - 0x1p52));
  const Doubles divisor = select(small, f, one), up = select(small, one, zero);
  auto result = ofPositive<Accuracy>(select(reflected, f, x), up) - Accuracy::ln(divisor);
  if (mask(reflected)) {
    const Doubles lower = select(reflected, 1.0 - f, one);
    result = result + Accuracy::ofRows(lower, lower, zero) -
             ofPositive<Accuracy>(select(reflected, y, one), select(reflected, one, zero));
  }
  return select(divisor >= 0x1p-1022, result, Accuracy::infinity());
}

}  // namespace gamma

// ln|Gamma(x)|: infinite at 0 and the negative integers, and for subnormal numbers. For finite x
// whose results don't overflow.
template <class Accuracy>
inline typename Accuracy::Value lnGamma(Doubles x) {
  if (outside(x, gamma::kFirstInRows, gamma::kBeyondRows)) [[unlikely]]
    return gamma::elsewhere<Accuracy>(x);
  return gamma::inRows<Accuracy>(x);
}

}  // namespace rud
