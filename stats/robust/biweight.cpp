// The constants of the translated biweight of Rocke (1996). Its loss rho has the derivative
// d * weight(d); an S-estimate has the breakdown point E[rho(d)] / rho(infinity), d being the
// distance of a normal observation. All in double: single precision loses the differences that
// Newton's method needs.

#include "stats/robust/biweight.h"

#include <initializer_list>

#include "stats/special/chi_square.h"

namespace rud {
namespace {

constexpr int kMostSteps = 100;
constexpr double kTolerance = 0.0001, kDifferenceStep = 0.0001;

double largestLoss(double M, double c) { return c * (c / 6 + 8 * M / 15) + M * M / 2; }

// The law of d for p variables.
class ChiLaw {
 public:
  explicit ChiLaw(double p) : p_(p) {
    constexpr double kRootsOfPowersOf2[] = {1, 1.4142135623730951, 2, 2.8284271247461903,
                                            4, 5.656854249492381,  8};
    const double base = __nepdLGamma(p / 2);
    for (int k = 0; k <= 6; ++k) {
      moments_[k] = kRootsOfPowersOf2[k] * quietExp(__nepdLGamma((p + k) / 2) - base);
    }
  }

  double tail(double t) const { return 1 - __nepdChi2CDF(p_, t * t); }

  double expectedLoss(double M, double c) const {
    const double M2 = M * M, inner = momentUpTo(2, M) / 2;
    if (!(c > 0)) return inner + M2 / 2 * tail(M);
    // Between M and M + c the loss is a polynomial.
    const double M4 = M2 * M2, c2 = c * c, c4 = c2 * c2;
    const double coefficients[] = {M2 / 2 - M2 * (M4 - 5 * M2 * c2 + 15 * c4) / (30 * c4),
                                   0,
                                   0.5 + M4 / (2 * c4) - M2 / c2,
                                   4 * M / (3 * c2) - 4 * M2 * M / (3 * c4),
                                   3 * M2 / (2 * c4) - 1 / (2 * c2),
                                   -4 * M / (5 * c4),
                                   1 / (6 * c4)};
    double sum = inner;
    for (const int k : {0, 2, 3, 4, 5, 6}) {
      sum += coefficients[k] * (momentUpTo(k, M + c) - momentUpTo(k, M));
    }
    return sum + largestLoss(M, c) * tail(M + c);
  }

  // Where weights that drop from 1 to 0 must do so for the breakdown point b: the root of
  // E[min(d, t)^2] - b t^2.
  double hardRejectionPoint(double b) const {
    double t = 2 * p_;
    for (int step = 0; step < kMostSteps; ++step) {
      const double t2 = t * t, excess = tail(t) - b;
      const double f = t2 * excess + momentUpTo(2, t);
      const double slope = 2 * t * excess + 2 * t * moments_[2] * __nepdChi2PDF(p_ + 2, t2) -
                           2 * t2 * t * __nepdChi2PDF(p_, t2);
      t = slope == 0 || t < f / slope ? t / 2 : t - f / slope;
      if (std::abs(f) <= kTolerance) break;
    }
    return t;
  }

 private:
  // E[d^k; d <= t]
  double momentUpTo(int k, double t) const { return moments_[k] * __nepdChi2CDF(p_ + k, t * t); }

  double p_, moments_[7];
};

}  // namespace

Biweight<double> biweightFor(double p, double breakdown, double alpha) {
  const ChiLaw law(p);
  const double r = chiQuantile<double>(p, 1 - alpha);
  if (std::isinf(r) || alpha >= law.tail(law.hardRejectionPoint(breakdown))) return {r, 0};

  // Newton's method along M + c = r.
  constexpr double h = kDifferenceStep;
  double M = std::sqrt(p);
  for (int step = 0; step < kMostSteps; ++step) {
    const double c = r - M, expected = law.expectedLoss(M, c);
    const double g = expected - breakdown * largestLoss(M, c);
    const double slope = (law.expectedLoss(M + h, c) - expected) / h -
                         breakdown * (7 * M / 15 + c / 5) -
                         (law.expectedLoss(M, c + h) - expected) / h;
    const double next = M - g / slope;
    M = next > 0 && next < r ? next : (M + r) / 2;
    if (std::abs(g) <= kTolerance) return {M, r - M};
  }
  return {r, 0};
}

}  // namespace rud
