/*
 * Checks blocks of memory for alignment, zeroing, counting and refusal of impossible sizes, and
 * the copy that knows its room. The count of live blocks is compared with its value on entry, not
 * with 0.
 */
#include "core/memory.h"

#include <gtest/gtest.h>

#include <limits>

namespace rud {
namespace {

TEST(Memory, BlocksAreAlignedAndCounted) {
  const std::int64_t before = liveBlocks();
  {
    // Zero elements still make a block that tests true and is counted.
    const auto empty = Block<double>::take(0);
    const auto rows = Block<double>::takeZeroed(3, 5);
    ASSERT_TRUE(empty);
    ASSERT_TRUE(rows);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(rows.get()) % kBlockAlignment, 0u);
    for (int i = 0; i < 15; ++i) EXPECT_EQ(rows[i], 0.0);
    EXPECT_EQ(liveBlocks(), before + 2);
  }
  EXPECT_EQ(liveBlocks(), before);
}

TEST(Memory, SizesThatDontFitGiveNoBlock) {
  constexpr auto kLarge = std::numeric_limits<std::int64_t>::max();
  constexpr auto kHalf = std::size_t{1} << (sizeof(std::size_t) * 4);
  EXPECT_FALSE(Block<double>::take(-1));
  EXPECT_FALSE(Block<double>::take(kLarge));
  EXPECT_FALSE(Block<double>::take(kHalf, kHalf));    // 8 * 2^64 wraps to 0
  EXPECT_FALSE(Block<char>::take(kHalf, kHalf / 2));  // beyond what a pointer difference holds
  // 2^90 elements: the first two factors give 2^60, which fits in 64 bits, and the third wraps.
  EXPECT_FALSE(Block<double>::takeZeroed(1 << 30, 1 << 30, 1 << 30));
}

TEST(Memory, ChosenAllocationFailsOnce) {
  // The argument is how many allocations succeed before the one that fails.
  failAllocation(1);
  EXPECT_TRUE(Block<int>::take(1));
  EXPECT_FALSE(Block<int>::take(1));
  EXPECT_TRUE(Block<int>::take(1));
}

TEST(Memory, CopyRefusesWhatDoesntFit) {
  char room[4] = "abc";
  EXPECT_NE(rud_serv_memcpy_s(room, 2, "xyz", 4), 0);
  EXPECT_STREQ(room, "abc");
  EXPECT_EQ(rud_serv_memcpy_s(room, 4, "xyz", 4), 0);
  EXPECT_STREQ(room, "xyz");
}

}  // namespace
}  // namespace rud
