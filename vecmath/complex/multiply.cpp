// a * b and a * conj(b), accurate in each part also where its two products cancel.
//
// Single: in double, where the products are exact. Double: each product as its rounded value and
// its error. Outside the window where that works, zMul scales the exponents away and zMulByConj
// goes to the x87 unit. Worst error measured on random operands: 0.501 ulp in each part.

#include "vecmath/complex/products.h"
#include "vecmath/frame/kernel.h"

namespace rud {
namespace {

// Some part is infinite or a NaN. An infinite number keeps its direction, even beside a NaN.
template <bool kConjugate, AnyComplex C>
C specialProduct(C a, C b) {
  const auto hasDirection = [](C z) { return hasInfinity(z) || !(hasNan(z) || isOrigin(z)); };
  if (!hasDirection(a) || !hasDirection(b)) return undefined(a, b);
  const auto direction = [](C z) { return hasInfinity(z) ? unit(z) : z; };
  return scaled(plainProduct<kConjugate>(direction(a), direction(b)), kInfinity<PartOf<C>>);
}

// ---- Single ----

// An infinite or NaN part always shows in the result, and zeros need no care.
template <bool kConjugate>
inline int cMulFast(ComplexFloats a, ComplexFloats b, ComplexFloats& r) {
  r = narrow(plainProduct<kConjugate>(lowerHalf(a), lowerHalf(b)),
             plainProduct<kConjugate>(upperHalf(a), upperHalf(b)));
  return notFinite(r);
}

template <bool kConjugate>
Outcome<Complex<float>> cMulCareful(Complex<float> a, Complex<float> b) {
  if (!isFinite(a, b)) return {specialProduct<kConjugate>(timesOne(a), timesOne(b))};
  const auto product = plainProduct<kConjugate>(widened(a), widened(b));
  return overflowIfRegular(roundedTo<float>(product), a, b);
}

void cMulKernel(std::int32_t n, const Complex<float>* a, const Complex<float>* b,
                Complex<float>* r) {
  complexBlocks<cMulFast<false>, cMulCareful<false>>(n, a, b, r, "vcMul");
}
void cMulByConjKernel(std::int32_t n, const Complex<float>* a, const Complex<float>* b,
                      Complex<float>* r) {
  complexBlocks<cMulFast<true>, cMulCareful<true>>(n, a, b, r, "vcMulByConj");
}

// ---- Double ----

using Z = Complex<double>;

// Finite parts, one of them 0. A product with a factor 0 is left out, so that the other one keeps
// its sign when it underflows.
Z productWithZero(Z a, Z b) {
  const auto part = [](double x1, double y1, double x2, double y2) {
    const bool noFirst = isZero(x1) || isZero(y1), noSecond = isZero(x2) || isZero(y2);
    return noFirst == noSecond ? x1 * y1 + x2 * y2 : noFirst ? x2 * y2 : x1 * y1;
  };
  return {part(a.re, b.re, -a.im, b.im), part(a.im, b.re, a.re, b.im)};
}

// The same over lanes, where no product underflows.
template <bool kConjugate>
inline int productWithZeroFast(ComplexDoubles a, ComplexDoubles b, ComplexDoubles& r) {
  const int marked = setAside(noneIsZero(a.re, a.im, b.re, b.im) |
                                  neitherZeroNorWithin(a, kLeastFactor, kFactorLimit) |
                                  neitherZeroNorWithin(b, kLeastFactor, kFactorLimit),
                              a, b);
  r = plainProduct<kConjugate>(a, b);
  // The caller's direction must round the negated product. A plain minus would be moved out of it.
  if constexpr (kConjugate) r.im = a.im * b.re + copySign(a.re, -a.re) * b.im;
  return marked;
}

// Here no product of heads and tails is subnormal, and no sum overflows.
constexpr Window kMulWindow = {0x1p-459, 0x1.6a09ep510};

// Two exact products: the rounded values and the errors are each added without an error (Knuth).
inline Sum fullSum(Sum p, Sum q) {
  const auto add = [](Doubles x, Doubles y) -> Sum {
    const Doubles high = x + y, lost = x - high;
    return {high, (y + lost) + (x - (high + lost))};
  };
  const Sum highs = add(p.high, q.high), lows = add(p.low, q.low);
  const Sum sum = exactSum(highs.high, lows.high);
  return {sum.high, sum.low + (highs.low + lows.low)};
}

inline int zMulInWindow(ComplexDoubles a, ComplexDoubles b, ComplexDoubles& r) {
  const int marked = kMulWindow.exclude(a, b);
  const Factor x = factor(a.re), y = factor(a.im), c = factor(b.re), d = factor(b.im);
  const Sum yd = exactProduct(y, d);
  r = {rounded(fullSum(exactProduct(x, c), {-yd.high, -yd.low})),
       rounded(fullSum(exactProduct(y, c), exactProduct(x, d)))};
  return marked;
}
inline int zMulFast(ComplexDoubles a, ComplexDoubles b, ComplexDoubles& r) {
  return secondTry<productWithZeroFast<false>>(zMulInWindow(a, b, r), r, a, b);
}

// (high + low) * 2^exponent. The largest subnormal results are rounded from two parts, of which the
// first lies on their grid; the smaller ones from a sum that is rounded already.
double timesPowerOfTwo(double high, double low, int exponent) {
  if (isZero(high)) return high;
  const double spread = high * (0x1p27 + 1), head = spread - (spread - high);
  const double tail = (high - head) + low, sum = head + tail;
  const int shift = normalizeBits(sum).exponent, e = exponent + shift;
  const auto at = [&](double x, int k) {
    return x * powerOfTwo<double>(-shift) * powerOfTwo<double>(k);
  };
  if (e > 1023) return at(sum, 1023) * 2;
  if (e >= -1022) return at(sum, e);
  if (e >= -1035) return at(head, e + 53) * 0x1p-53 + at(tail, e + 53) * 0x1p-53;
  if (e >= -1075) return at(sum, e + 53) * 0x1p-53;
  return at(sum, -1022) * 0x1p-1022;
}

// x1 * y1 + x2 * y2 for finite factors other than 0, computed on their significands.
double scaledSumOfProducts(double x1, double y1, double x2, double y2) {
  constexpr int kNegligible = 79;  // binades by which a product lies below the other
  const auto exponentOf = [](double x) { return normalizeBits(x).exponent; };
  const int first = exponentOf(x1) + exponentOf(y1), second = exponentOf(x2) + exponentOf(y2);
  const int larger = std::max(first, second);
  const auto product = [&](double x, double y, int exponent) -> Sum {
    if (larger - exponent > kNegligible) return {splat(0.0), splat(0.0)};
    const auto significand = [](double v) {
      return splat(copySign(normalizeBits(v).significand, v));
    };
    return exactProduct(factor(significand(x)),
                        factor(significand(y) * powerOfTwo<double>(exponent - larger)));
  };
  const Sum sum = fullSum(product(x1, y1, first), product(x2, y2, second));
  return timesPowerOfTwo(sum.high[0], sum.low[0], larger);
}

// Unlike the other products this one reports an overflow beside a zero part too.
Outcome<Z> zMulElement(Z a, Z b) {
  a = timesOne(a);
  b = timesOne(b);
  if (!isFinite(a, b)) return {specialProduct<false>(a, b)};
  if (!isRegular(a, b)) return overflowIfInfinite(productWithZero(a, b));
  return overflowIfInfinite(
      Z{scaledSumOfProducts(a.re, b.re, -a.im, b.im), scaledSumOfProducts(a.im, b.re, a.re, b.im)});
}

void zMulKernel(std::int32_t n, const Z* a, const Z* b, Z* r) {
  const MxcsrScope control(Denormals::fromMode);
  complexBlocks<zMulFast, zMulElement>(n, a, b, r, "vzMul");
}

inline int zMulByConjInWindow(ComplexDoubles a, ComplexDoubles b, ComplexDoubles& r) {
  const int marked = kConjugateWindow.exclude(a, b);
  const auto product = conjugateProduct(a, b);
  r = {rounded(product.re), rounded(product.im)};
  return withPartners(marked);
}
inline int zMulByConjFast(ComplexDoubles a, ComplexDoubles b, ComplexDoubles& r) {
  return secondTry<productWithZeroFast<true>>(zMulByConjInWindow(a, b, r), r, a, b);
}

// An element that is marked for its partner's sake has its last sums done on the x87 unit.
Outcome<Z> zMulByConjCareful(Z a, Z b) {
  constexpr Window kAlone = {kConjugateWindow.low, 0x1p511};
  if (kAlone.holds(a) && kAlone.holds(b)) {
    return {roundedTo<double>(extendedFirstLane(conjugateProduct(splat(a), splat(b))))};
  }
  if (isRegular(a, b)) return overflowIfInfinite(roundedTo<double>(conjugateProduct(a, b)));
  a = timesOne(a);
  b = timesOne(b);
  return {isFinite(a, b) ? productWithZero(a, {b.re, -b.im}) : specialProduct<true>(a, b)};
}

void zMulByConjKernel(std::int32_t n, const Z* a, const Z* b, Z* r) {
  constexpr const char* kName = "vzMulByConj";
  const X87Scope extended(Precision::extended);
  // Of three elements left over from the fours, the last has the first for its partner.
  const bool lastIsMarked =
      n % 4 == 3 && !(kConjugateWindow.holds(a[n - 3]) && kConjugateWindow.holds(b[n - 3]));
  complexBlocks<zMulByConjFast, zMulByConjCareful>(n - lastIsMarked, a, b, r, kName);
  if (lastIsMarked) blocks::finishElement(n - 1, r, kName, zMulByConjCareful, a, b);
}

}  // namespace

RUD_BINARY(c, Mul, cMulKernel, VecCostNone);
RUD_BINARY(z, Mul, zMulKernel, VecCostNone);
RUD_BINARY(c, MulByConj, cMulByConjKernel, 17.9f);
RUD_BINARY(z, MulByConj, zMulByConjKernel, 138.33f);

}  // namespace rud
