/*
 * Proves the parameter tables set by set, then pins the multipliers and moduli of set 272, which a
 * shifted table would not match.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <numeric>
#include <set>

#include "include/rud/random.h"

namespace rud {
namespace {

#include "tables/wh.inc"

TEST(Wh, ParameterSetsKeepTheirRules) {
  std::set<std::uint32_t> all;
  for (int set = 0; set < RngWhSetCount; ++set) {
    const auto& m = RngWhModuli[set];
    const auto& a = RngWhMultipliers[set];
    EXPECT_TRUE(std::ranges::is_sorted(m, std::greater{})) << set;
    for (int j = 0; j < 4; ++j) {
      EXPECT_TRUE(all.insert(m[j]).second) << m[j] << " serves two sets";
      EXPECT_TRUE(a[j] >= 112 && a[j] <= 127) << a[j];
      const double r = RngWhReciprocals[set][j];
      // A 53-bit reciprocal times a 32-bit modulus fits in 113 bits, so both products are exact: r
      // is the largest double below 1/m.
      EXPECT_TRUE(__float128(r) * m[j] < 1 && __float128(std::nextafter(r, 1)) * m[j] > 1) << m[j];
      for (int k = 0; k < j; ++k) {
        // For an odd m, m - 1 is 2 * (m / 2); coprime halves leave 2 as the only common factor.
        EXPECT_EQ(std::gcd(m[j] / 2, m[k] / 2), 1u) << m[j] << ", " << m[k];
        EXPECT_NE(a[j], a[k]) << set;
      }
    }
  }
  const std::uint32_t moduli[] = {16766363, 16766359, 16766327, 16766231};
  const std::uint32_t multipliers[] = {126, 127, 125, 124};
  EXPECT_TRUE(std::ranges::equal(RngWhModuli[272], moduli));
  EXPECT_TRUE(std::ranges::equal(RngWhMultipliers[272], multipliers));
}

}  // namespace
}  // namespace rud
