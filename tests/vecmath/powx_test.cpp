/*
 * Checks the power functions that take one exponent for a whole array of bases. For many bases and
 * a list of exponents they must give the values and failing positions of the functions with an
 * exponent array. A few exponents, such as -1, 0.5 and 1.5, follow the rules of the reciprocal,
 * the square root and the like, even in the name they report, and have a table of their own. NaN
 * bits and the caller's floating-point control are checked last.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/control.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

template <class T>
using Powx = void (*)(std::int32_t, const T*, T, T*);
template <class T>
using Pow = void (*)(std::int32_t, const T*, const T*, T*);

// The arguments an exponent meets: ordinary ones of both signs, special ones, the ends of the
// range.
template <class T>
std::vector<T> manyBases() {
  using Limits = std::numeric_limits<T>;
  std::vector<T> x = spread(Limits::denorm_min(), Limits::max(), 1000);
  for (const T base : spread(T{0.9}, T{1.1}, 1000)) x.push_back(base);
  // The signs are changed before the special values are added, so those keep the signs written
  // below.
  for (std::size_t i = 0; i < x.size(); i += 3) x[i] = -x[i];
  const T inf = Limits::infinity();
  x.insert(x.end(), {0, T{-0.0}, 1, -1, inf, -inf, Limits::quiet_NaN()});
  return x;
}

template <class T>
void expectThePowersOfPow(Powx<T> powx, Pow<T> pow, const char* name) {
  const std::vector<T> x = manyBases<T>();
  const auto n = static_cast<std::int32_t>(x.size());
  const T inf = kInfinity<T>, huge = std::numeric_limits<T>::max();
  // The exponents -1, -0.5, 0.5, 1.5 and 2 are missing on purpose: they behave like other
  // functions, with other codes or names, and would not match pow. 2^23 + 1 is among the large odd
  // integers a float still holds, so the sign of a negative base must survive.
  const T exponents[] = {-inf, -huge,    -1001, -3,   -2, T{-0.7},    T{-0.0}, 0,   T{1e-5},
                         0.25, T{1} / 3, 1,     1000, 3,  0x1p23 + 1, huge,    inf, kDefaultNan<T>};
  for (const T b : exponents) {
    std::vector<T> y(n, b), expected(n), r(n);
    // pow runs before the second Reports exists, so that each list holds the reports of one call.
    // Creating both first would mix up what is compared below.
    Reports expectedReports;
    pow(n, x.data(), y.data(), expected.data());
    Reports reports;
    powx(n, x.data(), b, r.data());
    for (int i = 0; i < n; ++i) {
      ASSERT_EQ(Result<T>{r[i]}, Result<T>{expected[i]}) << x[i] << "^" << b;
    }
    ASSERT_EQ(reports.list.size(), expectedReports.list.size()) << b;
    for (std::size_t k = 0; k < reports.list.size(); ++k) {
      const ErrorContext& report = reports.list[k];
      EXPECT_EQ(report.code, VecStatusDomain);
      EXPECT_EQ(report.index, expectedReports.list[k].index);
      // The single exponent does not appear in a report as a second argument; both fields hold the
      // same value. The pow entries, in contrast, report base and exponent.
      EXPECT_EQ(report.arg2, report.arg1);
      EXPECT_STREQ(report.functionName, name);
    }
  }
}

TEST(Powx, GivesThePowersOfPow) {
  expectThePowersOfPow<double>(_qordPowx, _qordPow, "vdPowx");
  expectThePowersOfPow<float>(_qorsPowx, _qorsPow, "vsPowx");
}

template <class T>
struct Case {
  T x, b;
  Result<T> result;
  // Stays null where no report is expected, and then no name is compared.
  const char* reportedBy = nullptr;
};

template <class T>
void expectCases(Powx<T> powx, std::initializer_list<Case<T>> cases) {
  for (const Case<T>& c : cases) {
    Reports reports;
    T r;
    powx(1, &c.x, c.b, &r);
    // Only the first report counts; one element is computed, and an empty list stands for success.
    const int status = reports.list.empty() ? VecStatusOk : reports.list[0].code;
    EXPECT_EQ((Result<T>{r, status}), c.result) << c.x << "^" << c.b;
    // A status other than VecStatusOk means that the list has an entry, so reading list[0] is
    // valid here.
    if (c.reportedBy && status) {
      EXPECT_STREQ(reports.list[0].functionName, c.reportedBy);
    }
  }
}

TEST(Powx, SomeExponentsAreOtherFunctions) {
  const double inf = kInfinity<double>, nan = NAN;
  // The special exponents differ from pow in more than the name. 0^-1 is a singularity here, where
  // pow reports a domain error, and (-0)^0.5 is -0 as for a square root, where pow gives 0. The
  // last two rows are ordinary exponents and show pow's behaviour. 1e200 squared overflows to
  // infinity without a report.
  expectCases<double>(_qordPowx, {
                                     {0, -1, {inf, VecStatusSingularity}, "vdInv"},
                                     {-4, 0.5, {nan, VecStatusDomain}, "vdSqrt"},
                                     {-0.0, 0.5, {-0.0}},
                                     {0, -0.5, {inf, VecStatusSingularity}, "vdInvSqrt"},
                                     {-4, 1.5, {nan, VecStatusDomain}, "vdPow3o2"},
                                     {4, 1.5, {8}},
                                     {-3, 2, {9}},
                                     {1e200, 2, {inf}},
                                     // and these are not
                                     {0, -2, {inf, VecStatusDomain}, "vdPowx"},
                                     {-0.0, 0.25, {0}},
                                 });
  const float infS = kInfinity<float>, nanS = NAN;
  // The last two rows underflow: 1e-38^8.2 becomes 0, and the odd exponent 9 keeps the sign of the
  // negative base, giving -0.
  expectCases<float>(_qorsPowx, {
                                    {0, -1, {infS, VecStatusSingularity}, "vsInv"},
                                    {-4, 0.5f, {nanS, VecStatusDomain}, "vsSqrt"},
                                    {0, -0.5f, {infS, VecStatusSingularity}, "vsInvSqrt"},
                                    {-4, 1.5f, {nanS, VecStatusDomain}, "vsPow3o2"},
                                    {1e20f, 2, {infS}},
                                    {1e-38f, 8.2f, {0}},
                                    {-1e-38f, 9, {-0.0f}},
                                });
}

// In single precision this differs from the functions with an exponent array, which set the quiet
// bit. The NaNs are held as integers so that nothing but the call touches them.
TEST(Powx, SignallingNansPassUnchanged) {
  const std::uint64_t nan = 0x7FF0000000000123;
  std::uint64_t r;
  _qordPowx(1, reinterpret_cast<const double*>(&nan), 3, reinterpret_cast<double*>(&r));
  EXPECT_EQ(r, nan);
  const std::uint32_t nanS = 0x7F800123;
  std::uint32_t rs;
  _qorsPowx(1, reinterpret_cast<const float*>(&nanS), 3, reinterpret_cast<float*>(&rs));
  EXPECT_EQ(rs, nanS);
}

TEST(Powx, CallersControlNeitherCountsNorChanges) {
  // 1e-160 squared is 1e-320, a subnormal that flushing would lose. The cube root of -1 is a
  // domain error, because the exponent is not an integer.
  const double x[] = {1.1, 1e-160, -1}, third = 1.0 / 3;
  double squares[3], roots[3];
  expectControlKept([&] { _qordPowx(3, x, 2, squares); });
  expectControlKept([&] { _qordPowx(3, x, third, roots); });
  for (const FloatingControl& control : kControls) {
    underControl(control, [&] {
      _qordPowx(3, x, 2, squares);
      _qordPowx(3, x, third, roots);
    });
    // Fixed values are expected under each control, so neither the caller's rounding direction nor
    // flushing may show in the result.
    EXPECT_EQ(squares[0], 1.2100000000000002);
    EXPECT_EQ(squares[1], 1e-320);
    EXPECT_EQ(roots[0], 1.0322801154563672);
  }
}

}  // namespace
}  // namespace rud
