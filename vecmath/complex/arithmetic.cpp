// Sums, differences and conjugates. None of them needs real and imaginary parts apart.

#include <functional>

#include "vecmath/complex/blocks.h"
#include "vecmath/frame/kernel.h"

namespace rud {
namespace {

using Add = std::plus<>;
using Sub = std::minus<>;

template <class T, class Operation>
constexpr const char* kName = std::is_same_v<Operation, Add> ? (sizeof(T) == 4 ? "vcAdd" : "vzAdd")
                                                             : (sizeof(T) == 4 ? "vcSub" : "vzSub");

// An infinite part is an overflow unless an argument has one too. NaNs make no difference.
template <class T, class Operation>
Outcome<Complex<T>> sumCareful(Complex<T> a, Complex<T> b) {
  const Complex<T> sum = {Operation{}(a.re, b.re), Operation{}(a.im, b.im)};
  if (hasInfinity(a) || hasInfinity(b)) return {sum};
  return overflowIfInfinite(sum);
}

template <class T, class Operation, bool kReports>
void sumKernel(std::int32_t n, const Complex<T>* a, const Complex<T>* b, Complex<T>* r) {
  using Block = Interleaved<Lanes<T>>;
  const auto formula = [](Block& sum, Block x, Block y) {
    sum = {Operation{}(x.lower, y.lower), Operation{}(x.upper, y.upper)};
    const auto infinite = [](Lanes<T> parts) { return magnitude(parts) == kInfinity<T>; };
    // One infinite part marks its whole block.
    return kReports && mask(either(infinite(sum.lower), infinite(sum.upper))) ? kAllLanes<T> : 0;
  };
  const MxcsrScope control(Denormals::fromMode);
  blocks::runComplex(0, n, r, kName<T, Operation>, formula, blocks::kCall<sumCareful<T, Operation>>,
                     a, b);
}

template <class T>
void conjKernel(std::int32_t n, const Complex<T>* a, Complex<T>* r) {
  using Block = Interleaved<Lanes<T>>;
  const auto formula = [](Block& conjugate, Block z) {
    const auto signs = bits(byLane<Lanes<T>>([](int lane) { return lane % 2 ? -T{0} : T{0}; }));
    conjugate = {fromBits(bits(z.lower) ^ signs), fromBits(bits(z.upper) ^ signs)};
    return 0;
  };
  const auto careful = [](Complex<T> z) { return Complex<T>{z.re, -z.im}; };
  blocks::runComplex(0, n, r, nullptr, formula, careful, a);
}

// The kernels for enhanced performance look for no overflow.
constexpr auto cAddKernel = sumKernel<float, Add, true>;
constexpr auto cSubKernel = sumKernel<float, Sub, true>;
constexpr auto zAddKernel = sumKernel<double, Add, true>;
constexpr auto zSubKernel = sumKernel<double, Sub, true>;
constexpr auto cAddEPKernel = sumKernel<float, Add, false>;
constexpr auto cSubEPKernel = sumKernel<float, Sub, false>;
constexpr auto zAddEPKernel = sumKernel<double, Add, false>;
constexpr auto zSubEPKernel = sumKernel<double, Sub, false>;

}  // namespace

RUD_BINARY_EP(c, Add, cAddKernel, 7.54f, cAddEPKernel, 1.66f);
RUD_BINARY_EP(c, Sub, cSubKernel, 7.54f, cSubEPKernel, 1.66f);
RUD_BINARY_EP(z, Add, zAddKernel, 12.62f, zAddEPKernel, 4.56f);
RUD_BINARY_EP(z, Sub, zSubKernel, 12.62f, zSubEPKernel, 4.55f);
RUD_UNARY(c, Conj, conjKernel<float>, 4.63f);
RUD_UNARY(z, Conj, conjKernel<double>, 7.46f);

}  // namespace rud
