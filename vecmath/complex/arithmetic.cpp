// Sums, differences and conjugates. None of them needs real and imaginary parts apart.

#include <cstring>

#include "vecmath/complex/blocks.h"
#include "vecmath/frame/kernel.h"

namespace rud {
namespace {

// The loop around formula(y&, x...), which sees a register of elements as they lie in memory and
// answers whether its results stand. If not, finish(first, end) computes these elements. The loop
// of blocks.h would take longer to pad its last block than a short array takes here.
template <class T, class Formula, class Finish, class... A>
RUD_LOOP void partwise(std::int32_t n, Complex<T>* r, Formula formula, Finish finish,
                       const A*... a) {
  constexpr std::ptrdiff_t kLength = kLanes<T> / 2;
  if (n < kLength) return finish(0, n);
  // As in lanewise, the last register may overlap the one before it, and is computed first.
  const std::ptrdiff_t last = n - kLength;
  Lanes<T> results, lastResults;
  const bool lastStands = formula(lastResults, load(&a[last].re)...);
  std::ptrdiff_t i = 0;
#pragma GCC unroll 4
  for (; i < last; i += kLength) {
    if (formula(results, load(&a[i].re)...)) [[likely]] {
      store(&r[i].re, results);
    } else {
      finish(i, i + kLength);
    }
  }
  lastStands ? store(&r[last].re, lastResults) : finish(i, n);
}

// Of two NaNs both keep the first, at every width.
struct Add {
  static auto of(auto x, auto y) { return orderedSum(x, y); }
};
struct Sub {
  static auto of(auto x, auto y) { return x - y; }
};

template <class T, class Operation>
constexpr const char* kName = std::is_same_v<Operation, Add> ? (sizeof(T) == 4 ? "vcAdd" : "vzAdd")
                                                             : (sizeof(T) == 4 ? "vcSub" : "vzSub");

// An infinite part is an overflow unless an argument has one too. NaNs make no difference.
template <class T, class Operation, bool kReports>
Outcome<Complex<T>> sumCareful(Complex<T> a, Complex<T> b) {
  const Lanes<T> parts = Operation::of(Lanes<T>{a.re, a.im}, Lanes<T>{b.re, b.im});
  const Complex<T> sum = {parts[0], parts[1]};
  if (!kReports || hasInfinity(a) || hasInfinity(b)) return {sum};
  return overflowIfInfinite(sum);
}

template <class T, class Operation, bool kReports>
void sumKernel(std::int32_t n, const Complex<T>* a, const Complex<T>* b, Complex<T>* r) {
  const auto formula = [](Lanes<T>& sum, Lanes<T> x, Lanes<T> y) {
    sum = Operation::of(x, y);
    return !kReports || !infinities(sum);
  };
  // Inlined, this loop would keep the one around it from being unrolled.
  const auto finish = [=](std::ptrdiff_t i, std::ptrdiff_t end) __attribute__((noinline)) {
    constexpr auto kCareful = blocks::kCall<sumCareful<T, Operation, kReports>>;
    for (; i < end; ++i) blocks::finishElement(i, r, kName<T, Operation>, kCareful, a, b);
  };
  const MxcsrScope control(Denormals::fromMode);
  partwise<T>(n, r, formula, finish, a, b);
}

template <class T>
void conjKernel(std::int32_t n, const Complex<T>* a, Complex<T>* r) {
  const auto formula = [](Lanes<T>& conjugate, Lanes<T> z) {
    const auto signs = byLane<Lanes<T>>([](int lane) { return lane % 2 ? -T{0} : T{0}; });
    conjugate = fromBits(bits(z) ^ bits(signs));
    return true;
  };
  const auto finish = [=](std::ptrdiff_t i, std::ptrdiff_t end) {
    for (; i < end; ++i) {
      BitsOf<T> parts[2];  // as numbers they might pass through an x87 register, which quiets NaNs
      std::memcpy(parts, a + i, sizeof(parts));
      parts[1] ^= kSign<T>;
      std::memcpy(r + i, parts, sizeof(parts));
    }
  };
  partwise<T>(n, r, formula, finish, a);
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
