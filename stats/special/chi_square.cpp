// The chi-square law through the incomplete gamma function: its power series and its continued
// fraction (Abramowitz and Stegun 6.5.29 and 6.5.31). The quantile starts from the cube of Wilson
// and Hilferty (1931), takes Newton steps, and ends by narrowing an interval if these don't settle.
//
// No kernel is given an argument for which it would report to the caller.

#include "stats/special/chi_square.h"

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/inner_calls.h"
#include "vecmath/real/gamma.h"

namespace rud {
namespace {

constexpr double kTolerance = 9.999999999999999e-16, kIntervalTolerance = 4.999999999999999e-15;
// Convergents beyond kBig are scaled by kSmall. It is also the quantile's first upper end.
constexpr double kBig = 4503599627185248.0, kSmall = 2.2204460491251566e-16;
constexpr double kShortLn2 = 0.6931471805999999;
// Around the mean the sums take some 8 sqrt(a) terms, and their factor errs by a ln(a) ulps.
constexpr double kLargestShape = 0x1p31;
constexpr double kLnGammaOverflow = 2.5599833278516383e305;
constexpr double kNan = quieted(kInfinity<double>);

double ln(double x) { return valueOf(rud_qor_kernel_dLn_ttab, x); }

// x^a e^-x / Gamma(a), for x > 0.
double prefactor(double a, double x) {
  if (x == kInfinity<double>) return 0;
  const double e = quietExp(a * ln(x) - x - __nepdLGamma(a));
  return e == 0 || a <= kLargestShape ? e : kNan;
}

// P(a, x), for x up to about max(a, 1).
double lowerSeries(double a, double x) {
  const double e = prefactor(a, x);
  if (!(e > 0)) return e;
  double term = 1, sum = 1, r = a;
  do {
    term = term * x / ++r;
    sum += term;
  } while (term / sum > kTolerance);
  return e * sum / a;
}

// Q(a, x), for x from max(a, 1) on.
double upperFraction(double a, double x) {
  const double e = prefactor(a, x);
  if (!(e > 0)) return e;
  double y = 1 - a, z = x + y + 1, c = 0;
  double p2 = 1, q2 = x, p1 = x + 1, q1 = z * x;  // the last two convergents
  double fraction = p1 / q1;
  for (double change = 1; change > kTolerance;) {
    const double yc = ++y * ++c;
    z += 2;
    const double p = p1 * z - p2 * yc, q = q1 * z - q2 * yc;
    if (q != 0) {
      const double next = p / q;
      change = std::abs((fraction - next) / next);
      fraction = next;
    }
    const double scale = std::abs(p) > kBig ? kSmall : 1;
    p2 = p1 * scale;
    q2 = q1 * scale;
    p1 = p * scale;
    q1 = q * scale;
  }
  return fraction * e;
}

// Gamma(a, x) / Gamma(a)
double IncompleteGammaQ(double a, double x) {
  if (x <= 0 || a <= 0) return 1;
  return x < 1 || x < a ? 1 - lowerSeries(a, x) : upperFraction(a, x);
}

// The search for the x at which Q(a, x), a falling function, meets a target in (0, 1).
class QuantileSearch {
 public:
  QuantileSearch(double a, double target) : a_(a), target_(target) {}

  double find() {
    const double d = 0.1111111111111111 / a_;
    const double root = 1 - d - valueOf(rud_qor_kernel_dErfInv_ttab, target_) * std::sqrt(d);
    double x = a_ * (root * root * root);
    if (settleByNewton(x)) return x;
    if (upper_.x == kBig) findUpperEnd(x > 0 ? x : 1);
    return narrow();
  }

 private:
  struct Point {
    double x, q;
  };

  Point at(double x) const { return {x, IncompleteGammaQ(a_, x)}; }

  bool settleByNewton(double& x) {
    const double lnGammaOfA = __nepdLGamma(a_);
    for (int round = 0; round < 10; ++round) {
      if (!(x > 0) || x > upper_.x || x < lower_.x) break;
      const Point point = at(x);
      if (point.q < upper_.q || point.q > lower_.q) break;
      (point.q < target_ ? upper_ : lower_) = point;
      const double density = quietExp((a_ - 1) * ln(x) - x - lnGammaOfA);
      if (density == 0) break;
      const double step = (target_ - point.q) / density;
      if (std::abs(step / x) < kTolerance) return true;
      x -= step;
    }
    return false;
  }

  // Ends at infinity at the latest.
  void findUpperEnd(double x) {
    double growth = 0.0625;
    do {
      upper_ = at(x *= 1 + growth);
      growth *= 2;
    } while (upper_.q >= target_);
  }

  double narrow() {
    Point point;
    double fraction = 0.5;
    int run = 0;  // how often in a row the lower end has moved; negative: the upper one
    for (int round = 0; round < 400; ++round) {
      point = at(lower_.x + fraction * (upper_.x - lower_.x));
      if (std::abs((upper_.x - lower_.x) / (lower_.x + upper_.x)) < kIntervalTolerance ||
          std::abs((point.q - target_) / target_) < kIntervalTolerance || point.x <= 0) {
        break;
      }
      const int side = point.q >= target_ ? 1 : -1;
      (side > 0 ? lower_ : upper_) = point;
      if (run * side < 0) {
        fraction = 0.5;
        run = 0;
      } else if (run * side > 1) {
        fraction = 0.5 * fraction + (side > 0 ? 0.5 : 0);
      } else {
        fraction = (target_ - upper_.q) / (lower_.q - upper_.q);
      }
      run += side;
    }
    return point.x;
  }

  double a_, target_;
  Point lower_ = {0, 1}, upper_ = {kBig, 0};
};

// Expects the control that lnGamma does.
RUD_LOOP double lnGammaOfAny(double x) {
  if (isNan(x) || isInfinite(x)) return x * x;
  if (isZero(x) || x > kLnGammaOverflow || isNegativeInteger(x)) return kInfinity<double>;
  return isBelowNormal(x) ? -ln(std::abs(x)) : lnGamma(x);
}

}  // namespace

double quietExp(double x) {
  if (x < -708) return 0;
  return x > 709.78 ? kInfinity<double> : valueOf(rud_qor_kernel_dExp_ttab, x);
}

}  // namespace rud

using namespace rud;

double __nepdLGamma(double x) {
  const MxcsrScope sse(Denormals::kept);
  const X87Scope x87(Precision::extended);
  return lnGammaOfAny(x);
}

double __nepdChi2CDF(double k, double x) {
  const double a = 0.5 * k, y = 0.5 * x;
  if (y <= 0 || a <= 0) return 0;
  return y > 1 && y > a ? 1 - IncompleteGammaQ(a, y) : lowerSeries(a, y);
}

double __nepdChi2PDF(double k, double x) {
  if (!(x > 0) || x == kInfinity<double>) return 0;
  const double h = 0.5 * k;
  return quietExp((h - 1) * ln(x) - 0.5 * x - h * kShortLn2 - __nepdLGamma(h));
}

double __nepdChi2ICDF(double k, double p) {
  const double a = 0.5 * k, tail = 1 - p;
  if (!(a > 0 && a <= kLargestShape) || isNan(p)) return kNan;
  if (tail >= 1) return 0;
  if (tail <= 0) return kInfinity<double>;
  return 2 * QuantileSearch(a, tail).find();
}
