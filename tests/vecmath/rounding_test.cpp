/*
 * Checks the vector rounding functions, from floor to modf, against their counterparts in the
 * standard library. Two tables pair each entry with its standard function, and most tests loop
 * over them, so a function added there is covered by those loops. The arguments are computed under
 * several floating-point controls, at many lengths and places, and with subnormals flushed. NaN
 * bits, floating-point traps and the caller's control have tests of their own.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/control.h"
#include "tests/support/places.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

template <class T>
using Entry = void (*)(std::int32_t, const T*, T*);

// The two results of modf as functions of one.
template <class T, auto entry>
void modfWhole(std::int32_t n, const T* a, T* r) {
  std::vector<T> fractions(n);
  entry(n, a, r, fractions.data());
}
template <class T, auto entry>
void modfFraction(std::int32_t n, const T* a, T* r) {
  std::vector<T> wholes(n);
  entry(n, a, wholes.data(), r);
}

// std::modf gives the fraction the sign of its argument, so -2 yields -0 and an infinity yields a
// zero of its sign.
template <class T>
T fractionOf(T x) {
  T whole;
  return std::modf(x, &whole);
}

// The compiler's own rint is wrong under some directions, so nearbyint is the measure for both.
template <class T>
struct Function {
  const char* name;
  Entry<T> entry;
  T (*expected)(T);
  // True for functions that must follow the caller's rounding direction. The others must give the
  // same result under each control.
  bool inCallersDirection = false;
};

// Some tests pick functions by position and use the same index in kSingle, so both tables need the
// same order.
const Function<double> kDouble[] = {
    {"floor", _qordFloor, std::floor},
    {"ceil", _qordCeil, std::ceil},
    {"trunc", _qordTrunc, std::trunc},
    {"round", _qordRound, std::round},
    {"nearbyint", _qordNearbyInt, std::nearbyint, true},
    {"rint", _qordRint, std::nearbyint, true},
    {"frac", _qordFrac, fractionOf},
    {"modf, whole", modfWhole<double, _qordModf>, std::trunc},
    {"modf, fraction", modfFraction<double, _qordModf>, fractionOf},
};
const Function<float> kSingle[] = {
    {"floorf", _qorsFloor, std::floor},
    {"ceilf", _qorsCeil, std::ceil},
    {"truncf", _qorsTrunc, std::trunc},
    {"roundf", _qorsRound, std::round},
    {"nearbyintf", _qorsNearbyInt, std::nearbyint, true},
    {"rintf", _qorsRint, std::nearbyint, true},
    {"fracf", _qorsFrac, fractionOf},
    {"modff, whole", modfWhole<float, _qorsModf>, std::trunc},
    {"modff, fraction", modfFraction<float, _qorsModf>, fractionOf},
};

// Everything from the smallest number to infinity, with all halves near 0 and around the point
// where fractions end.
template <class T>
std::vector<T> arguments() {
  // This is 2^52 for double and 2^23 for float; from here on neighbouring numbers are at least 1
  // apart and there are no fractions.
  const T whole = 1 / std::numeric_limits<T>::epsilon();
  // The number just below 0.5 catches rounding by adding 0.5 and taking the floor: the sum rounds
  // up to 1, though the answer is 0.
  std::vector<T> x = {0, std::numeric_limits<T>::denorm_min(), std::nextafter(T(0.5), T(0)),
                      kInfinity<T>, NAN};
  // Halves are still representable around whole / 2, but above whole there are integers only.
  for (int i = 1; i < 12; ++i) x.insert(x.end(), {i * T(0.5), whole / 2 + i * T(0.5), whole + i});
  for (int i = 1; i < 12; ++i) x.push_back(whole - i * T(0.5));
  for (const T value : spread(T(0.01), 4 * whole, 20000)) x.push_back(value);
  // The starting index is taken once and counts down, so the negated copies being appended are not
  // negated again.
  for (std::size_t i = x.size(); i-- > 0;) x.push_back(-x[i]);
  return x;
}

template <class T>
void expectStandardValues(const Function<T>& function, const FloatingControl& control) {
  const std::vector<T> x = arguments<T>();
  std::vector<T> y(x.size()), expected(x.size());
  underControl(control,
               [&] { function.entry(static_cast<std::int32_t>(x.size()), x.data(), y.data()); });
  // The standard function runs under the tested control only where the direction matters;
  // otherwise the default control provides the reference.
  underControl(function.inCallersDirection ? control : FloatingControl{},
               [&] { std::transform(x.begin(), x.end(), expected.begin(), function.expected); });
  for (std::size_t i = 0; i < x.size(); ++i) {
    ASSERT_EQ(Result<T>{y[i]}, Result<T>{expected[i]})
        << function.name << " of " << x[i] << ", MXCSR " << std::hex << control.mxcsr;
  }
}

TEST(Rounding, AgreesWithTheStandardFunctionsUnderEveryDirection) {
  // The numbers are positions in kControls, so reordering that array changes which controls are
  // run here.
  for (const int i : {0, 2, 3, 4}) {
    for (const auto& function : kDouble) expectStandardValues(function, kControls[i]);
    for (const auto& function : kSingle) expectStandardValues(function, kControls[i]);
  }
}

TEST(Rounding, GivesTheSameInEveryPlace) {
  for (const auto& f : kDouble) {
    expectEverywhere<double>(
        f.name, [&](int n, const double* a, const double*, double* r) { f.entry(n, a, r); },
        [&](double x, double) { return f.expected(x); });
  }
  for (const auto& f : kSingle) {
    expectEverywhere<float>(
        f.name, [&](int n, const float* a, const float*, float* r) { f.entry(n, a, r); },
        [&](float x, float) { return f.expected(x); });
  }
}

TEST(Rounding, FlushedSubnormalsAreZerosOfTheirSign) {
  rud_qor_kernel_SetMode(VecModeDenormalsFlushed);
  // Positions 4 and 5, nearbyint and rint, are left out. For the others flushing is visible: the
  // floor of -5e-324 would otherwise be -1, and the ceiling of 5e-324 would be 1.
  for (const int i : {0, 1, 2, 3, 6, 7, 8}) {
    EXPECT_EQ(run(kDouble[i].entry, -5e-324), Result<double>{-0.0}) << kDouble[i].name;
    EXPECT_EQ(run(kDouble[i].entry, 5e-324), Result<double>{0}) << kDouble[i].name;
    EXPECT_EQ(run(kSingle[i].entry, -1e-45f), Result<float>{-0.0f}) << kSingle[i].name;
    EXPECT_EQ(run(kSingle[i].entry, 1e-45f), Result<float>{0}) << kSingle[i].name;
  }
  rud_qor_kernel_SetMode(VecModeDenormalsKept);
}

// Missing values are often NaNs with a message in their bits, in programs that trap what makes new
// ones.
TEST(Rounding, NansKeepTheirBitsAndRaiseNothing) {
  FloatingControl trapping;
  // Clears the mask of the invalid-operation exception in MXCSR, so an operation that raises it
  // traps instead of quietly returning a NaN.
  trapping.mxcsr &= ~0x80u;
  // The infinity and the huge number are there for the trap alone. Infinity minus infinity, a
  // tempting way to a fraction, is invalid, as is converting -1e300 to an integer. Their results
  // are not compared.
  const double x[] = {fromBits<double>(0xFFF8000000001234), kInfinity<double>, -1e300};
  const float xs[] = {fromBits<float>(0xFFC01234), kInfinity<float>, -1e30f};
  for (int i = 0; i < 9; ++i) {
    double y[3];
    float ys[3];
    underControl(trapping, [&] {
      kDouble[i].entry(3, x, y);
      kSingle[i].entry(3, xs, ys);
    });
    // Compared after underControl has returned, and as bits, since two NaNs never compare equal.
    EXPECT_EQ(bits(y[0]), bits(x[0])) << kDouble[i].name;
    EXPECT_EQ(bits(ys[0]), bits(xs[0])) << kSingle[i].name;
  }
}

TEST(Rounding, ControlIsKept) {
  const double x[] = {1.5, -2.5, 1e300};
  const float xs[] = {1.5, -2.5, 1e30f};
  double y[3];
  float ys[3];
  for (const auto& f : kDouble) expectControlKept([&] { f.entry(3, x, y); });
  for (const auto& f : kSingle) expectControlKept([&] { f.entry(3, xs, ys); });
}

}  // namespace
}  // namespace rud
