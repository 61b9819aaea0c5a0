// The scalar functions of the distributions, their error frame, and numbers straight from the
// generator.
#include <gtest/gtest.h>

#include <cerrno>
#include <cmath>
#include <limits>

#include "random/distributions/frame.h"
#include "tests/support/script.h"
#include "tests/support/streams.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

constexpr double kInf = kInfinity<double>;

TEST(Scalars, LogarithmsAreExactEnoughAndAlwaysFinite) {
  for (const double x : spread(5e-324, 1.7e308, 100000)) {
    ASSERT_LE(ulpError(__nepdLn(x), logq(x)), 1.05) << std::hexfloat << x;
  }
  // Near 1 the logarithm approaches zero, where a small absolute error is large in units of the
  // last place, so this range is sampled densely.
  for (const double x : spread(0.99, 1.02, 100000)) {
    ASSERT_LE(ulpError(__nepdLn(x), logq(x)), 1.05) << std::hexfloat << x;
  }
  for (const float x : spread(1e-45f, 3.4e38f, 100000)) {
    ASSERT_LE(ulpError(__nepsLn(x), logq(x)), 0.51) << std::hexfloat << x;
  }
  // Comparing bits demands a positive zero, which a plain comparison would not tell from a
  // negative one.
  EXPECT_EQ(bits(__nepdLn(1.0)), 0u);
  EXPECT_EQ(bits(__nepsLn(1.0f)), 0u);
  // Infinity gives the same finite replacement as zero, negative numbers and NaN.
  for (const double x : {0.0, -0.0, -1.0, kInf, std::nan("")}) {
    EXPECT_EQ(__nepdLn(x), RngLogZeroD) << x;
    EXPECT_EQ(__nepsLn(static_cast<float>(x)), RngLogZeroS) << x;
  }
}

TEST(Scalars, Floor) {
  for (const double x :
       {0.0, -0.0, 0.5, -0.5, 0.7, 2.5, -2.5, 0x1p51 + 0.5, -0x1p51 - 0.5, 0x1p52 + 1, kInf}) {
    // Bits also check the sign of zero. From 2^51 to 2^52 halves can still be represented; above
    // that, doubles are whole numbers.
    EXPECT_EQ(bits(__nepdFloor(x)), bits(std::floor(x))) << x;
  }
}

TEST(Frame, GivesErrorHandlingBack) {
  const VecErrorCallback own = [](ErrorContext*) { return 0; };
  rud_qor_kernel_SetErrorCallBack(own);
  rud_qor_kernel_SetMode(ERRMODE_ERRNO);  // the callback stays set, but is off
  const std::uint32_t mode = rud_qor_kernel_GetMode();
  errno = 0;
  {
    const ErrorFrame frame(__nepdRngLogZeroAnyCallback);
    // The exponential of 800 is beyond the largest double, so the frame's callback has to supply
    // the result.
    const double x = 800;
    double y;
    kernel(rud_qor_kernel_dExp_ttab, kSlotHA, 1, &x, &y);
    EXPECT_EQ(y, RngLogZeroD);
  }
  // The frame ended with the inner scope, so its destructor has run and the caller's callback and
  // mode must be back.
  EXPECT_EQ(errno, 0);
  EXPECT_EQ(rud_qor_kernel_GetErrorCallBack(), own);
  EXPECT_EQ(rud_qor_kernel_GetMode() & VecModeErrorMask, mode & VecModeErrorMask);
  // These settings outlive the test, so they are put back for the ones that follow.
  rud_qor_kernel_ClearErrorCallBack();
  rud_qor_kernel_SetMode(ERRMODE_DEFAULT);
}

TEST(Frame, CountsSaturate) {
  const struct {
    double x;
    std::int32_t count;
  } cases[] = {{2.9, 2},
               {std::nan(""), 0},
               {kInf, INT32_MAX},
               {2147483646.5, 2147483646},
               {1e300, INT32_MAX}};
  // Fractions are cut off, NaN counts as 0 and larger values stop at INT32_MAX.
  for (const auto& c : cases) EXPECT_EQ(toCount(c.x), c.count) << c.x;
}

TEST(Uniform, ClampsOnlyWhenAsked) {
  Script script({0.25, 1.5, -0.5});
  double r[3];
  ASSERT_EQ(_nepdRngUniform(0, script, 3, r, 0, 2), 0);
  // Without the flag, 1.5 becomes 3, outside the interval. With it, that ends at 2 and -0.5 ends
  // at 0.
  EXPECT_EQ(r[1], 3);
  ASSERT_EQ(_nepdRngUniform(RngClampToRange, script, 3, r, 0, 2), 0);
  EXPECT_EQ(r[0], 0.5);
  EXPECT_EQ(r[1], 2);
  EXPECT_EQ(r[2], 0);
}

TEST(Uniform, IntegersStayBelowTheEnd) {
  Script script({0.1, 0.2, 0.98, 1.0});
  std::int32_t r[4];
  // Five integers from -3 to 1: 0.2 gives 0.2 * 5 - 3 = -2. The input 1.0 would give 2, the
  // excluded end, and is kept at 1.
  ASSERT_EQ(_nepiRngUniform(0, script, 4, r, -3, 2), 0);
  EXPECT_EQ(r[0], -3);
  EXPECT_EQ(r[1], -2);
  EXPECT_EQ(r[2], 1);
  EXPECT_EQ(r[3], 1);
  ASSERT_EQ(_nepiRngUniform(0, script, 1, r, INT32_MIN, INT32_MIN), 0);
  EXPECT_EQ(r[0], INT32_MIN);
  std::vector<std::int32_t> many(2500, 99);
  script.requests.clear();
  // Requests count from zero, so the third block fails. The first 2048 results are written and the
  // rest keep their 99.
  script.failingRequest = 2;
  EXPECT_EQ(_nepiRngUniform(0, script, 2500, many.data(), 0, 5), Script::kFailure);
  EXPECT_EQ(script.requests, (std::vector<std::int32_t>{1024, 1024, 452}));
  EXPECT_NE(many[2047], 99);
  EXPECT_EQ(many[2048], 99);
}

TEST(Uniform, WordsOfEveryGeneratorThatHasThem) {
  std::uint32_t words[5000];
  std::uint64_t wide[2500];
  for (const std::int32_t id : {int{RngIdMcg59}, int{RngLegacyIdMcg59}, int{RngIdPhilox4x32x10}}) {
    const Stream stream(id), same(id);
    ASSERT_EQ(_nepiRngUniformBits32(0, stream, 5000, words), 0);
    ASSERT_EQ(_nepiRngUniformBits64(0, same, 2500, wide), 0);
    for (int i = 0; i < 2500; ++i) {
      // A wide number joins two consecutive words, the earlier one in the low half.
      ASSERT_EQ(wide[i], words[2 * i] | std::uint64_t{words[2 * i + 1]} << 32) << id;
    }
  }
  // The second output of this generator from seed 1 is 13^13.
  const Stream mcg59(RngIdMcg59);
  ASSERT_EQ(_nepiRngUniformBits32(0, mcg59, 2, words), 0);
  // The state has 59 bits, and a shift by 27 leaves the upper 32.
  EXPECT_EQ(words[1], 302875106592253 >> 27);
  for (const std::int32_t id : {int{RngIdMcg31m1}, int{RngIdSobol}, int{RngLegacyIdSobol}}) {
    words[0] = 7;
    EXPECT_EQ(_nepiRngUniformBits32(0, Stream(id), 1, words), RngStatusNoWordOutput) << id;
    EXPECT_EQ(words[0], 7u);
  }
}

}  // namespace
}  // namespace rud
