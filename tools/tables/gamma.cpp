// Polynomials for the logarithm of the gamma function; see gamma.h.
#include "tools/tables/fit.h"

using namespace tables;

// ---- Eight rows for each binade from 1/16 to 256, each around its base ----

constexpr int kFirstBinade = -4, kEndBinade = 8;

struct Row {
  int binade;
  Real base, below, above;
};

static Row rowOf(int i) {
  const int binade = kFirstBinade + i / 8;
  const Real half = ldexpq(1, binade - 4);  // of the distance to the next base
  return {binade, half * 2 * (8 + i % 8), i % 8 ? half : half / 2, half};
}

// ln Gamma(base + t) in powers of t.
static std::vector<Real> fitRow(const Row& row, int degree) {
  const auto lnGamma = [&](Real t) { return lgammaq(row.base + t); };
  if (row.base != 1 && row.base != 2) return chebyshevFit(lnGamma, -row.below, row.above, degree);
  // Small results keep their relative accuracy.
  auto polynomial =
      chebyshevFit([&](Real t) { return lnGamma(t) / t; }, -row.below, row.above, degree - 1);
  polynomial.insert(polynomial.begin(), 0);
  return polynomial;
}

// ---- A row for each zero on the negative axis: its place, then the coefficients around it ----

static Real lnGammaOfNegative(Real x) {
  Real product = 1;
  while (x < 1) product *= x++;
  return logq(tgammaq(x) / fabsq(product));
}

// Where ln|Gamma| is the value, between an integer and a point on one side of it.
static Real solve(Real value, Real integer, Real other) {
  for (int step = 0; step < 200; ++step) {
    const Real middle = (integer + other) / 2;
    (lnGammaOfNegative(middle) > value ? integer : other) = middle;
  }
  return other;
}

int main() {
  std::vector<std::vector<double>> rows, singles;
  for (int i = 0; i <= 8 * (kEndBinade - kFirstBinade); ++i) {
    const Row row = rowOf(i);
    auto c = fitRow(row, 11);
    // The heads of c1 and c2 have so few bits that c1 + c2 t is exact and has 27, given a t that is
    // a multiple of 2^(binade - 12).
    const Real unit = ldexpq(1, std::max(-24, -26 - row.binade));
    const Real heads[] = {static_cast<double>(c[0]), toMultipleOf(unit, c[1]),
                          toMultipleOf(ldexpq(unit, 12 - row.binade), c[2])};
    rows.emplace_back();
    for (int k = 0; k < 3; ++k) {
      rows.back().push_back(static_cast<double>(heads[k]));
      c[k] -= heads[k];
    }
    rows.back().push_back(0);
    for (const Real rest : c) rows.back().push_back(static_cast<double>(rest));

    singles.push_back(converted<double>(fitRow(row, 7)));
  }
  printRows("kExactRows", rows);
  printRows("kSingleRows", singles);

  // The zeros below and above -2, -3 .. -16; the first of them doesn't exist.
  std::vector<std::vector<long double>> zeros;
  for (int i = 1; i < 30; ++i) {
    const Real integer = -2 - i / 2, other = integer + (i % 2 ? -0.6Q : 0.4Q);
    const auto at = [&](Real value) { return solve(value, integer, other); };
    const Real zero = static_cast<double>(at(0)), residual = lnGammaOfNegative(zero);
    const auto slope = [&](Real t) { return (lnGammaOfNegative(zero + t) - residual) / t; };
    const Real limit = 0.0316Q;
    zeros.push_back({static_cast<long double>(zero), static_cast<long double>(residual)});
    for (const Real c : chebyshevFit(slope, at(limit) - zero, at(-limit) - zero, 11)) {
      zeros.back().push_back(static_cast<long double>(c));
    }
  }
  printRows("kZeros", zeros);
}
