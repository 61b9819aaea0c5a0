// Absolute value, sum, difference, product, square, quotient and reciprocal: one operation an
// element, rounded once.

#include <type_traits>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/bits.h"
#include "vecmath/lanes/blocks.h"
#include "vecmath/lanes/lanewise.h"

namespace rud {
namespace {

// ---- Sums and products ----

constexpr auto sum = [](auto x, auto y) { return orderedSum(x, y); };
constexpr auto difference = [](auto x, auto y) { return x - y; };
constexpr auto product = [](auto x, auto y) { return orderedProduct(x, y); };
constexpr auto square = [](auto x) { return x * x; };

// Rounding and subnormals are the mode's for double and the caller's for float.
struct CallersControl {
  explicit CallersControl(Denormals) {}
};
template <class T>
using Control = std::conditional_t<std::is_same_v<T, double>, MxcsrScope, CallersControl>;

template <class T, auto formula>
void binaryKernel(std::int32_t n, const T* a, const T* b, T* r) {
  const Control<T> control(Denormals::fromMode);
  lanewise(n, r, formula, a, b);
}

constexpr auto dAddKernel = binaryKernel<double, sum>;
constexpr auto sAddKernel = binaryKernel<float, sum>;
constexpr auto dSubKernel = binaryKernel<double, difference>;
constexpr auto sSubKernel = binaryKernel<float, difference>;
constexpr auto dMulKernel = binaryKernel<double, product>;
constexpr auto sMulKernel = binaryKernel<float, product>;

template <class T>
void sqrKernel(std::int32_t n, const T* a, T* r) {
  const Control<T> control(Denormals::fromMode);
  lanewise(n, r, square, a);
}
constexpr auto dSqrKernel = sqrKernel<double>;
constexpr auto sSqrKernel = sqrKernel<float>;

// ---- Absolute value ----

// By a factor of 1 or -1: a NaN keeps its sign, a subnormal is treated as the caller's control
// says.
template <class T>
void absKernel(std::int32_t n, const T* a, T* r) {
  lanewise(
      n, r,
      [](Lanes<T> x) {
        const auto sign = bits(x) ^ bits(magnitude(x));
        return x * fromBits(sign | bits(splat(T{1})));
      },
      a);
}
constexpr auto dAbsKernel = absKernel<double>;
constexpr auto sAbsKernel = absKernel<float>;

// ---- Quotients ----

// The two precisions differ in what counts as a division by zero. Double: the divisor compares
// equal to 0, as subnormal ones may under the caller's control, and the dividend is finite. Single:
// the divisor is 0 and the dividend a number, infinities included.
bool isSingular(double x, double y) { return y == 0 && magnitudeBits(x) < kInfinityBits<double>; }
bool isSingular(float x, float y) { return isZero(y) && !isNan(x); }

template <class T>
RUD_LOOP void divLoop(std::int32_t n, const T* a, const T* b, T* r, const char* name) {
  binaryBlocks(
      n, a, b, r, name,
      [](Lanes<T> x, Lanes<T> y, Lanes<T>& quotient) {
        quotient = x / y;
        return mask(y == T{0});
      },
      [](T x, T y) {
        return Outcome<T>{x / y, isSingular(x, y) ? VecStatusSingularity : VecStatusOk};
      });
}

template <class T>
RUD_LOOP void invLoop(std::int32_t n, const T* a, T* r, const char* name) {
  unaryBlocks(
      n, a, r, name,
      [](Lanes<T> x, Lanes<T>& reciprocal) {
        reciprocal = T{1} / x;
        return mask(x == T{0});
      },
      [](T x) {
        return Outcome<T>{T{1} / x, isZero(x) ? VecStatusSingularity : VecStatusOk};
      });
}

void dDivKernel(std::int32_t n, const double* a, const double* b, double* r) {
  divLoop(n, a, b, r, "vdDiv");
}
void sDivKernel(std::int32_t n, const float* a, const float* b, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  divLoop(n, a, b, r, "vsDiv");
}
void dInvKernel(std::int32_t n, const double* a, double* r) { invLoop(n, a, r, "vdInv"); }
void sInvKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  invLoop(n, a, r, "vsInv");
}

}  // namespace

RUD_UNARY(d, Abs, dAbsKernel, 4.09f);
RUD_UNARY(s, Abs, sAbsKernel, 2.87f);
RUD_BINARY(d, Add, dAddKernel, 1.85f);
RUD_BINARY(s, Add, sAddKernel, 0.79f);
RUD_BINARY(d, Sub, dSubKernel, 1.85f);
RUD_BINARY(s, Sub, sSubKernel, 0.79f);
RUD_BINARY(d, Mul, dMulKernel, 1.85f);
RUD_BINARY(s, Mul, sMulKernel, 0.79f);
RUD_UNARY(d, Sqr, dSqrKernel, 1.2f);
RUD_UNARY(s, Sqr, sSqrKernel, VecCostNone);
RUD_BINARY(d, Div, dDivKernel, 17.15f);
RUD_BINARY(s, Div, sDivKernel, 5.17f);
RUD_UNARY(d, Inv, dInvKernel, 17.14f);
RUD_UNARY(s, Inv, sInvKernel, 4.38f);

}  // namespace rud
