/*
 * Keeps special cases such as ln 0 finite for the laws, and gives them scalar functions for
 * deciding on single variates. While an ErrorFrame is in force, a kernel reports a special element
 * and the callback writes a finite result into that report. The scalar logarithms raise no report
 * and return the same finite values themselves, so ln 0 is the same number by either path.
 */
#include "random/distributions/frame.h"

#include <emmintrin.h>

#include "vecmath/lanes/bits.h"

namespace rud {
namespace {

#include "tables/distributions.inc"

std::int32_t replace(ErrorContext* context, double value) {
  context->res1 = context->res2 = value;
  return 0;
}

// One callback serves both logarithms and inverse error functions: a singularity at 0 belongs to a
// logarithm, while for other arguments the replacement takes their sign. Other codes leave the
// result untouched.
std::int32_t replaceErfInv(ErrorContext* context, double logZero, double most) {
  if (context->code != VecStatusDomain && context->code != VecStatusSingularity) return 0;
  if (context->code == VecStatusSingularity && context->arg1 == 0) return replace(context, logZero);
  return replace(context, context->arg1 < 0 ? -most : most);
}

}  // namespace

std::int32_t __nepdRngLogZeroCallback(ErrorContext* context) {
  return context->code == VecStatusSingularity ? replace(context, RngLogZeroD) : 0;
}
std::int32_t __nepRngLogZeroCallback(ErrorContext* context) {
  return context->code == VecStatusSingularity ? replace(context, RngLogZeroS) : 0;
}
std::int32_t __nepdRngLogZeroAnyCallback(ErrorContext* context) {
  return replace(context, RngLogZeroD);
}
std::int32_t __nepRngLogZeroAnyCallback(ErrorContext* context) {
  return replace(context, RngLogZeroS);
}
std::int32_t __nepdRngErfInvCallback(ErrorContext* context) {
  return replaceErfInv(context, RngLogZeroD, RngErfInvMaxD);
}
std::int32_t __nepRngErfInvCallback(ErrorContext* context) {
  return replaceErfInv(context, RngLogZeroS, RngErfInvMaxS);
}

}  // namespace rud

using namespace rud;

// ln x = e ln 2 - ln r + ln(m r): r from a table makes m r close to 1. The order of the sums is
// fixed, since variates are accepted or rejected by the result.
double __nepdLn(double x) {
  if (isZero(x) || isNegative(x) || magnitudeBits(x) >= kInfinityBits<double>) return RngLogZeroD;
  const auto [m, exponent] = normalizeBits(x);
  const int k = static_cast<int>(64 * (m - 1) + 0.5);
  const double r = kLnReciprocals[k], e = exponent;
  // mHigh has 32 significant bits, which leaves 21 for r before mHigh * r rounds; mLow is exact
  // and brings in the rest through v.
  const double mHigh = fromBits<double>(bits(m) & ~std::uint64_t{0x1FFFFF}), mLow = m - mHigh;
  const double uHigh = mHigh * r - 1, v = mLow * r;
  const double u = v + uHigh, u2 = u * u;
  const double a = ((-0.24999999959276006 * u + 0.33333333333333787) * u - 0.5000000000000031) * u2;
  const double b =
      ((0.1428709072311373 * u - 0.1666800146149218) * u + 0.1999999994995557) * (u2 * u2 * u);
  double high = (kLnRows[k][0] + uHigh) + e * 0.6931471805598903;
  double low = kLnRows[k][1] + e * 5.497923018708371e-14;
  (exponent == 0 && k == 0 ? high : low) += v;
  return ((b + a) + low) + high;
}

float __nepsLn(float x) {
  if (isZero(x) || isNegative(x) || magnitudeBits(x) >= kInfinityBits<float>) return RngLogZeroS;
  const auto [significand, exponent] = normalizeBits(x);
  const double m = significand;
  const int k = static_cast<int>((bits(significand) >> 16 & 127) + 1) / 2;
  // x just below 1 has exponent -1 and k = 64, so e = 0 and no multiple of ln 2 has to cancel. The
  // table must match: 3 has k = 32 and e = 2, leaving ln 0.75 to the entry.
  const double e = exponent + (k >= 32);
  const double u = m * (64.0 / (64 + k)) - 1;
  const double series = (u - 0.5 * (u * u)) + (u * u * u) * (0.3333333333333333 - 0.25 * u);
  return static_cast<float>((kLnSingle[k] + e * 0.6931471805599453) + series);
}

double __nepdSqrt(double x) { return _mm_cvtsd_f64(_mm_sqrt_sd(_mm_setzero_pd(), _mm_set_sd(x))); }

double __nepdFloor(double x) {
  // From 2^52 on there are no fractions.
  if (magnitudeBits(x) >= bits(0x1p52)) return x;
  // Adding 2^52 rounds the fraction away, to nearest: -2.5 gives -2, which lies above x, so the
  // next line makes it -3.
  const double whole = copySign((copySign(x, 1.0) + 0x1p52) - 0x1p52, x);
  return x < whole ? whole - 1 : whole;
}
