// Many programs run with invalid, divide-by-zero and overflow unmasked: for them a needless flag is
// a crash.
#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>

#include "tests/support/functions.h"
#include "tests/support/kernels.h"
#include "tests/support/widths.h"

namespace rud {
namespace {

constexpr int kTrapped = FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW;

template <class Call>
int flagsOf(Call call, int which = kTrapped) {
  std::feclearexcept(FE_ALL_EXCEPT);
  call();
  return std::fetestexcept(which);
}

template <class T>
struct Flags : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Flags, Precisions);

// Of all elements those are valid that have a finite result and no error, or a quiet NaN for an
// argument.
template <class T>
void expectNoFlagWhereValid(const Function<T>& f, T exponent) {
  constexpr std::int32_t kCount = 6000;
  static const auto as = numbersOfEveryKind<T>(kCount, 1);
  static const auto bs = [] {  // half of them beside another kind
    auto numbers = numbersOfEveryKind<T>(kCount, 2);
    std::shuffle(numbers.begin() + kCount / 2, numbers.end(), std::mt19937(3));
    return numbers;
  }();
  std::vector<T> a, b, r1(kCount), r2(kCount);
  const Reports reports;
  f.call(kCount, as.data(), bs.data(), &exponent, r1.data(), r2.data());
  std::vector<bool> failed(kCount);
  for (const ErrorContext& c : reports.list) failed[c.index] = c.code != VecStatusUnderflow;
  for (std::int32_t i = 0; i < kCount; ++i) {
    const bool missing = isNan(as[i]) || (f.arguments == 2 && isNan(bs[i]));
    if (failed[i] || !(missing || std::isfinite(r1[i]))) continue;
    a.push_back(as[i]);
    b.push_back(bs[i]);
  }

  const auto flags = [&](std::size_t first, std::size_t n) {
    return flagsOf([&] { f.call(n, &a[first], &b[first], &exponent, r1.data(), r2.data()); });
  };
  for (const int bytes : widths()) {
    const LimitedWidth width(bytes);
    if (!flags(0, a.size())) continue;
    std::size_t i = 0;
    while (i + 1 < a.size() && !flags(i, 1)) ++i;
    FAIL() << f.name << '[' << f.accuracy << "] at " << bytes << " bytes; alone, " << a[i]
           << " and " << (f.takesNumbers ? exponent : b[i]) << " raise " << flags(i, 1);
  }
}

template <class T>
void expectNoFlagWhereValid() {
  for (const auto& f : allFunctions<T>()) {
    // The sums of LinearFrac may overflow on the way to a finite quotient.
    if (!f.isReal() || f.name.ends_with("LinearFrac")) continue;
    expectNoFlagWhereValid<T>(f, 2.5);
    if (f.takesNumbers) expectNoFlagWhereValid<T>(f, -1e30);
  }
}

TYPED_TEST(Flags, ValidArgumentsRaiseNone) { expectNoFlagWhereValid<TypeParam>(); }

// The caller flushes too, or the kernels would put its flags back along with its control.
TYPED_TEST(Flags, NorWhereSubnormalsAreFlushed) {
  const FlushedDenormals flushed;
  underControl({.mxcsr = 0x9FC0}, [] { expectNoFlagWhereValid<TypeParam>(); });
}

TEST(Flags, ErrorsRaiseTheirOwnAndNoOther) {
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
  };
  constexpr int kAll = kTrapped | FE_UNDERFLOW;
  for (const auto& c : cases) {
    EXPECT_EQ(flagsOf([&] { run(c.inDouble, c.x); }, kAll), c.flag) << "case " << &c - cases;
    EXPECT_EQ(flagsOf([&] { run(c.inSingle, c.x); }, kAll), c.flag) << "case " << &c - cases;
  }
}

// Where the formula over lanes would leave the range, though the result doesn't.
TEST(Flags, NoneAtTheEndsOfTheRange) {
  const struct {
    void (*entry)(std::int32_t, const double*, double*);
    double x;
  } cases[] = {{_qordExp, -709.7}, {_qordExp, 709.782}, {_qordExpm1, 709.782},
               {_qordSinh, 710},   {_qordCosh, 710.4},  {_qordLGamma, 0x1.754d9278b51a7p+1014}};
  for (const auto& c : cases) EXPECT_EQ(flagsOf([&] { run(c.entry, c.x); }), 0) << c.x;
  EXPECT_EQ(flagsOf([] { run(_qordPow, 2, 1023.999); }), 0);
  EXPECT_EQ(flagsOf([] { run(_qordPow, 0.5, 3072); }), 0);
}

}  // namespace
}  // namespace rud
