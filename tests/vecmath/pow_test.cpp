/*
 * Checks the elementwise power functions, where base and exponent both come from arrays, in double
 * and single precision. Random exponents aimed at the representable range measure the error
 * against a quad-precision power, while integer powers, signs and special values are compared
 * exactly. Other tests compare long and in-place calls with calls for one element, and follow
 * domain errors through the reports and the callback. The last ones change the caller's
 * floating-point control and the library's mode for subnormals.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/control.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

template <class T>
using Binary = void (*)(std::int32_t, const T*, const T*, T*);

template <class T>
constexpr T kTiniest = std::numeric_limits<T>::denorm_min();
template <class T>
constexpr T kLargest = std::numeric_limits<T>::max();

// The worst error for the bases x, each with an exponent that puts the result somewhere between the
// ends of the range.
template <class T>
Worst<T> worstAnywhere(Binary<T> entry, std::vector<T> x) {
  // This is -1021 - 53 = -1074 for double and -125 - 24 = -149 for float, the binary logarithm of
  // the smallest subnormal.
  constexpr double kLowest = std::numeric_limits<T>::min_exponent - std::numeric_limits<T>::digits;
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> log2Result(kLowest, std::numeric_limits<T>::max_exponent);
  // log2(1) is 0, and the division below would give no usable exponent. Some callers rely on this,
  // because their ranges can contain 1.
  std::erase(x, T{1});
  std::vector<T> y;
  for (const T base : x) {
    const long double exponent = log2Result(random) / std::log2(static_cast<long double>(base));
    y.push_back(static_cast<T>(exponent));
  }
  return worstError<T>(entry, powq, x, y);
}

TEST(Pow, StaysWithinItsErrorBounds) {
  for (const Binary<double> entry : {_qordPow, _qordPow_50}) {
    EXPECT_WITHIN(0.56, worstAnywhere(entry, spread(kTiniest<double>, kLargest<double>, 100000)));
    EXPECT_WITHIN(0.56, worstAnywhere(entry, spread(0.5, 2.0, 100000)));
  }
  EXPECT_WITHIN(0.53, worstAnywhere(_qorsPow, spread(kTiniest<float>, kLargest<float>, 100000)));
  EXPECT_WITHIN(0.53, worstAnywhere(_qorsPow, spread(0.5f, 2.0f, 100000)));

  // Closer and closer to 1, with larger and larger exponents.
  for (int k = 4; k < 53; ++k) {
    const double near = std::ldexp(1.0, -k), nearer = near / 2;
    EXPECT_WITHIN(0.57, worstAnywhere(_qordPow, spread(1 + nearer, 1 + near, 2000)));
    EXPECT_WITHIN(0.57, worstAnywhere(_qordPow, spread(1 - near, 1 - nearer, 2000)));
    // A float has 24 digits, so closer than this the bases would all round to 1.
    if (k >= 24) continue;
    const float n = static_cast<float>(near);
    EXPECT_WITHIN(0.53, worstAnywhere(_qorsPow, spread(1 + n / 2, 1 + n, 2000)));
    EXPECT_WITHIN(0.53, worstAnywhere(_qorsPow, spread(1 - n, 1 - n / 2, 2000)));
  }
}

// b^k and (-b)^k for every b and k whose result fits. The squares of large numbers are many: a
// sample does.
template <class T>
void expectExactPowers(Binary<T> entry) {
  // Up to 2^digits every integer is exact in T, so the expected powers carry no rounding.
  constexpr std::int64_t kEnd = std::int64_t{1} << std::numeric_limits<T>::digits;
  std::vector<T> x, y, expected;
  // A double allows bases up to about 94.9 million. Those from 200000 on are sampled in steps of
  // 4999, an odd step that keeps both even and odd bases in the sample. Floats stop at 4096 and
  // are all tried.
  for (std::int64_t b = 2; b * b <= kEnd; b += b < 200000 ? 1 : 4999) {
    std::int64_t power = b * b;
    for (int k = 2;; ++k) {
      for (const T sign : {1, -1}) {
        x.push_back(sign * static_cast<T>(b));
        y.push_back(static_cast<T>(k));
        expected.push_back(static_cast<T>(power) * (k % 2 ? sign : 1));
      }
      // Tested before multiplying, so power never exceeds kEnd and can't overflow. For float and b
      // = 3, 3^14 = 4782969 is below 2^24 / 3, so 3^15 is still added; 3^15 itself is above that
      // quotient and ends the loop.
      if (power > kEnd / b) break;
      power *= b;
    }
  }
  std::vector<T> r(x.size());
  entry(static_cast<std::int32_t>(x.size()), x.data(), y.data(), r.data());
  for (std::size_t i = 0; i < x.size(); ++i) {
    ASSERT_EQ(r[i], expected[i]) << std::int64_t(x[i]) << "^" << y[i];
  }
}

TEST(Pow, IntegerPowersAreExact) {
  expectExactPowers<double>(_qordPow);
  expectExactPowers<float>(_qorsPow);
}

// Near -1 the largest odd exponents still have results of ordinary size.
template <class T>
void expectSignsOfLargeExponents(Binary<T> entry) {
  constexpr int kDigits = std::numeric_limits<T>::digits;
  // The largest number below 1. Raised to 2^digits it gives about 1/e, so the results neither
  // vanish nor overflow and their sign can be seen.
  const T x = 1 - std::ldexp(T{1}, -kDigits);
  for (int k = kDigits - 3; k <= kDigits + 1; ++k) {
    for (const int offset : {-1, 0, 1}) {
      const T y = std::ldexp(T{1}, k) + offset;
      // Parity is taken from y after rounding. For double, 2^53 - 1 is odd, but 2^53 + 1 rounds
      // back to 2^53 and is even, so at that size the offset no longer decides.
      const bool odd = std::fmod(y, T{2}) == 1;
      // The positive base supplies the magnitude, so this test is about the sign alone; accuracy
      // is measured elsewhere.
      const T power = run(entry, x, y).value;
      EXPECT_EQ(run(entry, -x, y), Result<T>{odd ? -power : power}) << y;
    }
  }
}

TEST(Pow, SignsOfLargeExponents) {
  expectSignsOfLargeExponents<double>(_qordPow);
  expectSignsOfLargeExponents<float>(_qorsPow);
}

// Every kind of base with every kind of exponent, a row a base. "!" stands for a domain error, "x"
// and "y" for the argument itself, "*" for an ordinary result.
template <class T>
void expectSpecialValues(Binary<T> entry) {
  const T inf = kInfinity<T>, nan = std::numeric_limits<T>::quiet_NaN();
  const T exponents[] = {-inf, -3, -2, -0.5, -0.0, 0.0, 0.5, 2, 3, inf, nan};
  const struct {
    T x;
    const char* results[std::size(exponents)];
  } rows[] = {
      // clang-format off
      //      -inf     -3     -2     -0.5   -0   0    0.5    2      3       inf    NaN
      {nan,  {"x",     "x",   "x",   "x",   "1", "1", "x",   "x",   "x",    "x",   "x"}},
      {inf,  {"0",     "0",   "0",   "0",   "1", "1", "inf", "inf", "inf",  "inf", "y"}},
      {-inf, {"0",     "-0",  "0",   "0",   "1", "1", "inf", "inf", "-inf", "inf", "y"}},
      {2,    {"0",     "*",   "*",   "*",   "1", "1", "*",   "*",   "*",    "inf", "y"}},
      {-2,   {"0",     "*",   "*",   "!",   "1", "1", "!",   "*",   "*",    "inf", "y"}},
      {1,    {"1",     "1",   "1",   "1",   "1", "1", "1",   "1",   "1",    "1",   "1"}},
      {-1,   {"1",     "-1",  "1",   "!",   "1", "1", "!",   "1",   "-1",   "1",   "y"}},
      {0.5,  {"inf",   "*",   "*",   "*",   "1", "1", "*",   "*",   "*",    "0",   "y"}},
      {-0.5, {"inf",   "*",   "*",   "!",   "1", "1", "!",   "*",   "*",    "0",   "y"}},
      {kTiniest<T>,
             {"inf",   "inf", "inf", "*",   "1", "1", "*",   "0",   "0",    "0",   "y"}},
      {-kTiniest<T>,
             {"inf",  "-inf", "inf", "!",   "1", "1", "!",   "0",   "-0",   "0",   "y"}},
      {0,    {"inf!", "inf!", "inf!", "inf!", "1", "1", "0", "0",   "0",    "0",   "y"}},
      {-0.0, {"inf!", "-inf!", "inf!", "inf!", "1", "1", "0", "0",  "-0",   "0",   "y"}},
      // clang-format on
  };
  for (const auto& row : rows) {
    for (std::size_t k = 0; k < std::size(exponents); ++k) {
      // A "!" after a number means that the value is delivered together with a domain error: 0^-2
      // is "inf!". A lone "!" expects the default NaN.
      const std::string expected = row.results[k];
      const T x = row.x, y = exponents[k];
      Result<T> result = run(entry, x, y);
      SCOPED_TRACE(::testing::Message()
                   << x << "^" << y << " = " << result << ", not " << expected);
      EXPECT_EQ(result.status, expected.ends_with('!') ? VecStatusDomain : VecStatusOk);
      if (expected == "!") {
        EXPECT_EQ(bits(result.value), bits(kDefaultNan<T>));
      } else if (expected == "x" || expected == "y") {
        // The NaN argument must come back with its own bits. When both are NaN the base wins, as
        // the last column of the first row says.
        EXPECT_EQ(bits(result.value), bits(expected == "x" ? x : y));
      } else if (expected == "*") {
        EXPECT_LE(ulpError(result.value, powq(x, y)), 0.56);
      } else {
        // stod reads "inf" and "-0" and stops before a "!". Comparing bits tells -0 from 0, which
        // == would not.
        EXPECT_EQ(bits(result.value), bits(static_cast<T>(std::stod(expected))));
      }
    }
  }
}

TEST(Pow, SpecialValues) {
  for (const Binary<double> entry : {_qordPow, _qordPow_50, _qordPow_26}) {
    expectSpecialValues<double>(entry);
  }
  for (const Binary<float> entry : {_qorsPow, _qorsPow_21, _qorsPow_11}) {
    expectSpecialValues<float>(entry);
  }
}

// High accuracy in double precision passes a NaN on as it is, the others quiet it.
TEST(Pow, SignallingNans) {
  // The quiet form differs in one bit, the highest of the fraction. Element 0 has the NaN as base,
  // element 1 as exponent.
  const std::uint64_t nan = 0xFFF0000000000123, quiet = nan | 0x0008000000000000;
  const std::uint64_t x[] = {nan, bits(2.0)}, y[] = {bits(2.0), nan};
  std::uint64_t r[2];
  const auto pow = [&](Binary<double> entry) {
    entry(2, reinterpret_cast<const double*>(x), reinterpret_cast<const double*>(y),
          reinterpret_cast<double*>(r));
  };
  pow(_qordPow);
  EXPECT_EQ(r[0], nan);
  EXPECT_EQ(r[1], nan);
  pow(_qordPow_50);
  EXPECT_EQ(r[0], quiet);
  EXPECT_EQ(r[1], quiet);

  const std::uint32_t xs = 0x7F800123, ys = bits(2.0f);
  std::uint32_t rs;
  _qorsPow(1, reinterpret_cast<const float*>(&xs), reinterpret_cast<const float*>(&ys),
           reinterpret_cast<float*>(&rs));
  EXPECT_EQ(rs, 0x7FC00123u);
}

TEST(Pow, LeavesTheRangeWithoutReport) {
  const double inf = kInfinity<double>;
  // Overflow and underflow must leave the status clean. 2^-1075 lies halfway between 0 and the
  // smallest subnormal and rounds to the even one, 0. For base -2 the exponent 2^52 + 1 is odd and
  // gives -inf, whereas 2^53 and the largest double are even and give inf.
  const struct {
    double x, y, result;
  } cases[] = {
      {2, 1023, 0x1p1023},
      {2, 1024, inf},
      {2, -1074, 0x1p-1074},
      {2, -1075, 0},
      {0.5, 1074, 0x1p-1074},
      {-2, -1073, -0x1p-1073},
      {-2, 0x1p52 + 1, -inf},
      {-2, -(0x1p52 + 1), -0.0},
      {-0.5, 0x1p52 + 1, -0.0},
      {-2, 0x1p53, inf},
      {-2, kLargest<double>, inf},
      {1 + 0x1p-52, kLargest<double>, inf},
      {1 - 0x1p-53, kLargest<double>, 0},
      {kLargest<double>, kTiniest<double>, 1},
      {kLargest<double>, -kLargest<double>, 0},
      {3 * 0x1p-1074, 0.5, 3.849931087076416e-162},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(_qordPow, c.x, c.y), Result<double>{c.result}) << c.x << "^" << c.y;
  }
  const float infS = kInfinity<float>;
  // (3 * 2^-75)^2 is 4.5 times the smallest subnormal 2^-149; the tie goes to the even 4, which is
  // 2^-147. Rounding once to 24 digits and again to the subnormal grid must not disturb such
  // results.
  const struct {
    float x, y, result;
  } singleCases[] = {
      {2, 127, 0x1p127f},
      {2, 128, infS},
      {2, -149, 0x1p-149f},
      {2, -150, 0},
      {3 * 0x1p-75f, 2, 0x1p-147f},
      {-2, -149, -0x1p-149f},
      {-2, -151, -0.0f},
      {-2, 0x1p23f + 1, -infS},
      {-2, 0x1p24f + 2, infS},
      {1 + 0x1p-23f, kLargest<float>, infS},
      {1 - 0x1p-24f, kLargest<float>, 0},
      {3 * 0x1p-149f, 0.5f, 6.483745598763743e-23f},
  };
  for (const auto& c : singleCases) {
    EXPECT_EQ(run(_qorsPow, c.x, c.y), Result<float>{c.result}) << c.x << "^" << c.y;
  }
}

// More elements than are worked on at once, special ones among them, also in place.
template <class T>
void expectSameEverywhere(Binary<T> entry) {
  std::vector<T> x, y, expected;
  for (int i = 0; i < 300; ++i) {
    // Element 3 is (-3)^(147/16), a domain error, while element 38 has an integer exponent and a
    // negative base, which is allowed. Failing elements are thus scattered through the array.
    x.push_back(i % 7 == 3 ? -T(i) : T(i) / 8);
    y.push_back(i % 11 == 5 ? T(i) : T(150 - i) / 16);
    // The reference comes from calls with a single element, so the long calls below must not
    // depend on an element's neighbours.
    expected.push_back(run(entry, x[i], y[i]).value);
  }
  for (const int n : {-1, 0, 1, 2, 3, 5, 63, 64, 67, 128, 131, 300}) {
    for (const int place : {0, 1, 2}) {
      std::vector<T> a = x, b = y, c(x.size(), 7);
      // Place 0 writes to a separate array, 1 over the bases and 2 over the exponents. r is a
      // reference, so the call really works in place.
      std::vector<T>& r = place == 0 ? c : place == 1 ? a : b;
      const std::vector<T> before = r;
      Reports reports;
      entry(n, a.data(), b.data(), r.data());
      for (int i = 0; i < 300; ++i) {
        // Elements from n on must still hold what was there before, which for n = -1 and 0 is the
        // entire array.
        ASSERT_EQ(Result<T>{r[i]}, Result<T>{i < n ? expected[i] : before[i]})
            << i << " of " << n << ", place " << place;
      }
      // Walks the elements and the reports together: each failing element has exactly one report,
      // in ascending order, and the final comparison of counts rules out extra ones.
      std::size_t next = 0;
      for (int i = 0; i < n; ++i) {
        if (run(entry, x[i], y[i]).status == VecStatusOk) continue;
        ASSERT_LT(next, reports.list.size());
        EXPECT_EQ(reports.list[next++].index, i);
      }
      EXPECT_EQ(next, reports.list.size());
    }
  }
}

TEST(Pow, EveryLengthAndPlaceGivesTheSameValues) {
  expectSameEverywhere<double>(_qordPow);
  expectSameEverywhere<float>(_qorsPow);
}

TEST(Pow, ReportsBothArgumentsAndTakesTheCallbacksResult) {
  // 1.0 / 3 is not exactly a third, and a negative base with a non-integer exponent is a domain
  // error, so -8 has no cube root here.
  double x[] = {4, -8, 9}, y[] = {0.5, 1.0 / 3, 0.5}, r[3];
  for (const Binary<double> entry : {_qordPow, _qordPow_50}) {
    Reports reports([](ErrorContext& context) {
      context.res1 = -2;
      return 0;
    });
    entry(3, x, y, r);
    EXPECT_EQ(r[0], 2);
    EXPECT_EQ(r[1], -2);
    EXPECT_EQ(r[2], 3);
    ASSERT_EQ(reports.list.size(), 1u);
    EXPECT_EQ(reports.list[0].index, 1);
    EXPECT_EQ(reports.list[0].arg1, x[1]);
    EXPECT_EQ(reports.list[0].arg2, y[1]);
    EXPECT_STREQ(reports.list[0].functionName, "vdPow");
  }
}

TEST(Pow, CallersControlNeitherCountsNorChanges) {
  // Besides an ordinary power there are a subnormal base, 1e-310, and a subnormal result, 2^-1060,
  // which flush bits in MXCSR would turn into zeros. The last element is a domain error and is
  // left out of the accuracy check below.
  double x[] = {1.5, 1e-310, 2, -8}, y[] = {700, 0.5, -1060, 0.5}, r[4];
  float xs[] = {1.5f, 1e-40f, 2, -8}, ys[] = {70, 0.1f, -140, 0.5f}, rs[4];
  expectControlKept([&] { _qordPow(4, x, y, r); });
  expectControlKept([&] { _qorsPow(4, xs, ys, rs); });
  for (const FloatingControl& control : kControls) {
    underControl(control, [&] {
      _qordPow(4, x, y, r);
      _qorsPow(4, xs, ys, rs);
    });
    for (int i = 0; i < 3; ++i) {
      EXPECT_LE(ulpError(r[i], powq(x[i], y[i])), 0.56) << i << std::hex << " " << control.mxcsr;
      EXPECT_LE(ulpError(rs[i], powq(xs[i], ys[i])), 0.53) << i << std::hex << " " << control.mxcsr;
    }
  }
}

TEST(Pow, FlushedSubnormalResultsButNotBases) {
  // 1e-40^0.1 is near 1e-4, which shows that the base was not flushed. (-1e-40)^1 and (-2)^-139
  // are subnormal and become -0, while 0.5^126 = 2^-126 is the smallest normal number and stays.
  const float x[] = {1e-40f, -1e-40f, 2, -2, 0.5f}, y[] = {0.1f, 1, -140, -139, 126};
  const float expected[] = {9.999993e-5f, -0.0f, 0, -0.0f, 0x1p-126f};
  float r[5];
  const std::uint32_t mode = _qorSetMode(VecModeDenormalsFlushed);
  _qorsPow(5, x, y, r);
  // The mode persists between calls, so it is set back before anything else computes.
  _qorSetMode(mode | VecModeDenormalsKept);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(bits(r[i]), bits(expected[i])) << i << ": " << r[i];
}

}  // namespace
}  // namespace rud
