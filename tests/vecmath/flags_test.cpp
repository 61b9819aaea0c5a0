// Many programs run with invalid, divide-by-zero and overflow unmasked: for them a needless flag is
// a crash.
#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>
#include <span>

#include "tests/support/arguments.h"
#include "tests/support/functions.h"
#include "tests/support/kernels.h"
#include "tests/support/widths.h"

namespace rud {
namespace {

// Underflow and inexact are left out, so results that merely become subnormal or zero don't count
// unless a test asks for them.
constexpr int kTrapped = FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW;

template <class Call>
int flagsOf(Call call, int which = kTrapped) {
  // Flags are sticky, so those of earlier work have to be cleared for the answer to concern this
  // call alone.
  std::feclearexcept(FE_ALL_EXCEPT);
  call();
  return std::fetestexcept(which);
}

template <class T>
struct Flags : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Flags, Precisions);

// The parts of the first and of the second arguments.
template <class T>
std::array<std::vector<T>, 2> argumentsOfEveryKind(bool complex) {
  constexpr int kCount = 6000;
  auto a = numbersOfEveryKind<T>(kCount, 1), b = numbersOfEveryKind<T>(kCount, 2);
  // Half of them beside another kind.
  std::shuffle(b.begin() + kCount / 2, b.end(), std::mt19937(3));
  // Complex functions read the same numbers in pairs, as real and imaginary parts. Whatever is
  // added below must keep both lists equally long and even.
  if (!complex) return {a, b};

  const auto add = [&](Complex<T> x, Complex<T> y) {
    a.insert(a.end(), {x.re, x.im});
    b.insert(b.end(), {y.re, y.im});
  };
  const auto hard = converted<Complex<T>>(hardArguments(100));
  // The stride of 5 sets hard arguments beside different ones instead of only beside themselves.
  for (std::size_t i = 0; i < hard.size(); ++i) add(hard[i], hard[i * 5 % hard.size()]);
  using Limits = std::numeric_limits<T>;
  const T parts[] = {
      0, Limits::denorm_min(), 0.5, -2, Limits::max() / 4, -kInfinity<T>, kDefaultNan<T>};
  // The digits of i in base 7 pick the four parts, so every combination comes up once. For i = 352
  // they are 2, 1, 0 and 1 from the lowest, which makes 0.5 and denorm_min the first argument and
  // 0 and denorm_min the second. The highest digit needs no remainder, as i stays below 7 * 343.
  for (int i = 0; i < 7 * 7 * 7 * 7; ++i) {
    add({parts[i % 7], parts[i / 7 % 7]}, {parts[i / 49 % 7], parts[i / 343]});
  }
  return {a, b};
}

// Of all elements those are valid that have a finite result and no error, or a quiet NaN for an
// argument and no infinite part beside it.
template <class T>
void expectNoFlagWhereValid(const Function<T>& f, T exponent) {
  // Static, so the lists are built once for each T and then serve all functions.
  static const auto real = argumentsOfEveryKind<T>(false), complex = argumentsOfEveryKind<T>(true);
  const auto& [as, bs] = f.isReal() ? real : complex;
  const std::size_t in = f.argumentParts(), out = f.resultParts(), count = as.size() / in;
  const T numbers[] = {exponent, 0};
  std::vector<T> a, b, r1(count * out), r2(count);
  const Reports reports;
  // A first run over everything only classifies the elements by their results and reports. Flags
  // are not looked at here, since invalid elements may raise them rightfully.
  f.call(count, as.data(), bs.data(), numbers, r1.data(), r2.data());
  std::vector<bool> failed(count);
  // An element that merely underflowed stays in, as its result is usable and underflow isn't among
  // the trapped flags.
  for (const ErrorContext& c : reports.list) failed[c.index] = c.code != VecStatusUnderflow;
  for (std::size_t i = 0; i < count; ++i) {
    const std::span x(&as[i * in], in), y(&bs[i * in], in),
        result(&std::as_const(r1)[i * out], out);
    const auto has = [&](auto kind) {
      return std::ranges::any_of(x, kind) || (f.arguments == 2 && std::ranges::any_of(y, kind));
    };
    const bool infinite = has(isInfinite<T>) || std::ranges::any_of(result, isInfinite<T>);
    // In complex functions a NaN next to an infinity is left out, even though a NaN argument alone
    // would count as valid.
    const bool missing = has(isNan<T>) && (f.isReal() || !infinite);
    const bool finite = std::ranges::all_of(result, [](T part) { return std::isfinite(part); });
    if (failed[i] || !(missing || finite)) continue;
    // Valid elements are packed together, so that in the second run they share vectors only with
    // other valid ones and any trapped flag is a needless one.
    a.insert(a.end(), x.begin(), x.end());
    b.insert(b.end(), y.begin(), y.end());
  }

  const auto flags = [&](std::size_t first, std::size_t n) {
    return flagsOf(
        [&] { f.call(n, &a[first * in], &b[first * in], numbers, r1.data(), r2.data()); });
  };
  for (const int bytes : widths()) {
    const LimitedWidth width(bytes);
    // All elements run in a single call, and only when that raises a flag does the search for a
    // culprit start.
    if (!flags(0, a.size() / in)) continue;
    // The search runs elements one at a time. If none raises a flag on its own, it stops at the
    // last, and the message then says that this one raises 0: the flag depends on the neighbours.
    std::size_t i = 0;
    while (i + 1 < a.size() / in && !flags(i, 1)) ++i;
    const auto element = [&](const T* p) { return testing::PrintToString(std::vector(p, p + in)); };
    FAIL() << f.name << '[' << f.accuracy << "] at " << bytes << " bytes; alone, "
           << element(&a[i * in]) << " and " << element(f.takesNumbers ? numbers : &b[i * in])
           << " raise " << flags(i, 1);
  }
}

template <class T>
void expectNoFlagWhereValid() {
  for (const auto& f : allFunctions<T>()) {
    // The sums of LinearFrac may overflow on the way to a finite quotient.
    if (f.name.ends_with("LinearFrac")) continue;
    expectNoFlagWhereValid<T>(f, 2.5);
    // A huge negative exponent sends most powers out of range, so other elements drop out than
    // with 2.5. Functions that take no such numbers would just repeat the first run.
    if (f.takesNumbers) expectNoFlagWhereValid<T>(f, -1e30);
  }
}

TYPED_TEST(Flags, ValidArgumentsRaiseNone) { expectNoFlagWhereValid<TypeParam>(); }

// The caller flushes too, or the kernels would put its flags back along with its control.
TYPED_TEST(Flags, NorWhereSubnormalsAreFlushed) {
  const FlushedDenormals flushed;
  // In this control word 0x1F80 masks all exceptions, 0x8000 flushes results and 0x0040 treats
  // subnormal arguments as zero.
  underControl({.mxcsr = 0x9FC0}, [] { expectNoFlagWhereValid<TypeParam>(); });
}

TEST(Flags, ErrorsRaiseTheirOwnAndNoOther) {
  // Each argument has to fail in the same way in both precisions. For example, 172 is just past
  // the overflow of the double gamma function and far past that of the single one.
  const struct {
    void (*inDouble)(std::int32_t, const double*, double*);
    void (*inSingle)(std::int32_t, const float*, float*);
    double x;
    int flag;
  } cases[] = {
      {_qordCdfNormInv, _qorsCdfNormInv, 0, FE_DIVBYZERO},
      {_qordCdfNormInv, _qorsCdfNormInv, 2, FE_INVALID},
      {_qordCdfNorm, _qorsCdfNorm, -40, FE_UNDERFLOW},
      {_qordErfc, _qorsErfc, 30, FE_UNDERFLOW},
      {_qordErfInv, _qorsErfInv, -1, FE_DIVBYZERO},
      {_qordErfcInv, _qorsErfcInv, -1, FE_INVALID},
      {_qordLGamma, _qorsLGamma, 0, FE_DIVBYZERO},
      {_qordLGamma, _qorsLGamma, -3, FE_DIVBYZERO},
      {_qordTGamma, _qorsTGamma, 0, FE_DIVBYZERO},
      {_qordTGamma, _qorsTGamma, -3, FE_INVALID},
      {_qordTGamma, _qorsTGamma, 172, FE_OVERFLOW},
      {_qordTGamma, _qorsTGamma, -700.5, FE_UNDERFLOW},
      {_qordExp, _qorsExp, 1e30, FE_OVERFLOW},
      {_qordAcosh, _qorsAcosh, 0.5, FE_INVALID},
      {_qordAtanh, _qorsAtanh, 1, FE_DIVBYZERO},
      {_qordAsin, _qorsAsin, 1e30, FE_INVALID},
      {_qordInvCbrt, _qorsInvCbrt, std::numeric_limits<double>::signaling_NaN(), FE_INVALID},
  };
  // Underflow counts here, since some of the rows expect it.
  constexpr int kAll = kTrapped | FE_UNDERFLOW;
  for (const auto& c : cases) {
    EXPECT_EQ(flagsOf([&] { run(c.inDouble, c.x); }, kAll), c.flag) << "case " << &c - cases;
    EXPECT_EQ(flagsOf([&] { run(c.inSingle, c.x); }, kAll), c.flag) << "case " << &c - cases;
  }
}

TEST(Flags, ComplexErrorsRaiseTheirOwnAndNoOther) {
  // The arguments are small enough to be held exactly as floats and widened for the double call.
  // In the last row |3 + 4i| is 5, and 5^1000, about 1e699, overflows either format. Zero to the
  // power of zero raises two flags: the logarithm of 0 is a pole, and 0 times its infinity is
  // invalid.
  const struct {
    void (*inDouble)(std::int32_t, const Complex<double>*, const Complex<double>*,
                     Complex<double>*);
    void (*inSingle)(std::int32_t, const Complex<float>*, const Complex<float>*, Complex<float>*);
    Complex<float> a, b;
    int flag;
  } cases[] = {
      {_qorzDiv, _qorcDiv, {1, 2}, {0, 0}, FE_DIVBYZERO},
      {_qorzMul, _qorcMul, {0, 0}, {kInfinity<float>, 1}, FE_INVALID},
      {_qorzPow, _qorcPow, {0, 0}, {0, 0}, FE_DIVBYZERO | FE_INVALID},
      {_qorzPow, _qorcPow, {3, 4}, {1000, 1}, FE_OVERFLOW},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(flagsOf([&] {
                run(c.inDouble, {c.a.re, c.a.im}, {c.b.re, c.b.im});
              }),
              c.flag)
        << c.a << c.b;
    EXPECT_EQ(flagsOf([&] { run(c.inSingle, c.a, c.b); }), c.flag) << c.a << c.b;
  }
}

// Where the formula over lanes would leave the range, though the result doesn't.
TEST(Flags, NoneAtTheEndsOfTheRange) {
  // At 710.4 exp(x) alone would overflow, but cosh is half of it, about exp(709.71), and fits.
  // -709.7 gives a subnormal result, whose underflow isn't among the flags read here.
  const struct {
    void (*entry)(std::int32_t, const double*, double*);
    double x;
  } cases[] = {{_qordExp, -709.7}, {_qordExp, 709.782}, {_qordExpm1, 709.782},
               {_qordSinh, 710},   {_qordCosh, 710.4},  {_qordLGamma, 0x1.754d9278b51a7p+1014}};
  for (const auto& c : cases) EXPECT_EQ(flagsOf([&] { run(c.entry, c.x); }), 0) << c.x;
  EXPECT_EQ(flagsOf([] { run(_qordPow, 2, 1023.999); }), 0);
  // The exact result 0x1p-3072 is far below the least double. It may underflow, but must not raise
  // overflow, invalid or divide-by-zero on the way.
  EXPECT_EQ(flagsOf([] { run(_qordPow, 0.5, 3072); }), 0);
}

}  // namespace
}  // namespace rud
