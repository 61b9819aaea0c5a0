// The generators that keep a window of their sequence: MT19937, MT2203, SFMT19937 and R250.
#include <gtest/gtest.h>

#include <algorithm>
#include <bitset>
#include <random>
#include <set>
#include <sstream>

#include "random/generators/f2jump.h"
#include "tests/support/allocation.h"
#include "tests/support/streams.h"

namespace rud {
namespace {

#include "random/generators/tables/mt2203.inc"

// The offset counts bytes from the start of the state, and the reference leads into the live
// stream: a write changes what it delivers next, even through a const Stream.
std::uint32_t& wordAt(const Stream& stream, int offset) {
  return reinterpret_cast<std::uint32_t*>(static_cast<StreamState*>(stream))[offset / 4];
}

// The standard library's generator, going on where the stream is.
std::mt19937 standard(const Stream& stream) {
  std::stringstream state;
  // These are 625 words: the 624 of the window and then, at 16 + 4 * 624 = 2512, the index. The
  // standard library's text form has the same order, so the words can be read back as they stand.
  for (int i = 0; i <= 624; ++i) state << wordAt(stream, 16 + 4 * i) << ' ';
  std::mt19937 generator;
  state >> generator;
  return generator;
}

TEST(Mt19937, GoesOnLikeTheStandardGenerator) {
  const Stream start(RngIdMt19937, {5, 6, 7});
  for (const int drawn : {0, 1, 600}) {
    // Around the block, the rounds and the smallest jump.
    for (const int n : {1, 624, 625, 1648, 2048, 4096, (1 << 21) - 1, 1 << 21, (1 << 21) + 1}) {
      Stream skipped(start), stepped(start);
      skipped.draw(drawn);
      std::mt19937 expected = standard(skipped);
      expected.discard(n);
      skipped.skip(n);
      stepped.draw(drawn + n);
      for (Stream* stream : {&skipped, &stepped}) {
        // Taken before the 700 draws below, which run past a whole block of 624. The state left by
        // a skip must itself be one from which the standard generator goes on, not merely deliver
        // the right words.
        std::mt19937 reloaded = standard(*stream);
        std::mt19937 generator = expected;
        for (const std::uint32_t word : stream->draw(700)) {
          ASSERT_EQ(word, generator()) << drawn << " drawn, then " << n;
          ASSERT_EQ(word, reloaded()) << drawn << " drawn, then " << n;
        }
      }
    }
  }
}

TEST(Sfmt19937, JumpsWhereDrawingLeads) {
  const Stream start(RngIdSfmt19937, {5, 6, 7});
  for (const int drawn : {0, 3}) {
    // An odd n steps by 207 and an even one by 1, so beside 2^21 the lengths are -1, 206, 207,
    // 414, 415, 622 and 623: jumps that end on and off a group of four words.
    for (int n = (1 << 21) - 1; n <= (1 << 21) + 630; n += 1 + n % 2 * 206) {
      Stream skipped(start), stepped(start);
      skipped.draw(drawn);
      skipped.skip(n);
      stepped.draw(drawn);
      stepped.draw(n);
      ASSERT_EQ(skipped.draw(700), stepped.draw(700)) << drawn << " drawn, then " << n;
    }
  }
}

// Images of streams hold these fields, and other processes go on from them.
TEST(Windows, FieldsFollowEachCall) {
  struct Call {
    int count;
    bool skip;
    Words fields;
  };
  // The calls of a case run one after another on one stream. The index is not simply the count
  // modulo the window: MT19937 at 1 goes to 624 after 625 draws, not to 2. For SFMT19937 at {4, 2,
  // 3}, three draws take the last leftover word and two of the next four, which gives {8, 0, 2}.
  // R250's second field runs 103 ahead of the first, modulo 250.
  const struct {
    std::int32_t id;
    std::vector<int> offsets;
    std::vector<Call> calls;
  } cases[] = {
      {RngIdMt19937,
       {2512},
       {{0, false, {624}},
        {1, false, {1}},
        {623, false, {624}},
        {1, false, {1}},
        {624, false, {1}},
        {625, false, {624}},
        {5, false, {5}},
        {2048 + 7, true, {7}}}},
      {RngIdMt2203,
       {292},
       {{0, false, {69}}, {68, false, {68}}, {2, false, {1}}, {69, false, {1}}, {70, false, {69}}}},
      // The index, the position in the leftover words and their number.
      {RngIdSfmt19937,
       {2512, 2528, 2532},
       {{0, false, {624, 0, 0}},
        {1, false, {4, 0, 3}},
        {2, false, {4, 2, 3}},
        {3, false, {8, 0, 2}},
        {620, false, {4, 0, 2}},
        {700, false, {624, 0, 2}},
        {1, true, {624, 1, 2}},
        {5, true, {624, 2, 2}},
        {3, true, {624, 0, 1}},
        {1 << 21, true, {624, 0, 1}}}},
      {RngIdR250,
       {1016, 1020},
       {{0, false, {0, 103}},
        {100, false, {100, 203}},
        {200, false, {50, 153}},
        {250, false, {0, 103}}}},
  };
  for (const auto& c : cases) {
    Stream stream(c.id, {1});
    for (const Call& call : c.calls) {
      if (call.skip) {
        stream.skip(call.count);
      } else {
        stream.draw(call.count);
      }
      Words fields;
      for (const int offset : c.offsets) fields.push_back(wordAt(stream, offset));
      ASSERT_EQ(fields, call.fields) << std::hex << c.id << std::dec << ", " << call.count;
    }
  }
}

TEST(Windows, EveryWordOfALongSeedCounts) {
  for (const std::int32_t id : {RngIdMt19937, RngIdMt2203, RngIdSfmt19937}) {
    Words seed(700, 3);
    const Words before = Stream(id, seed).draw(3);
    // With 700 words the last one lies beyond even the 624 words of the larger windows, yet it has
    // to change the first three draws.
    seed.back() = 4;
    EXPECT_NE(Stream(id, seed).draw(3), before) << std::hex << id;
  }
}

TEST(Windows, JumpWithoutMemoryLeavesTheStream) {
  for (const std::int32_t id : {RngIdMt19937, RngIdSfmt19937}) {
    Stream stream(id, {1});
    stream.draw(10);
    const BrngProperties& row = rowOf(stream);
    const auto state = [&] { return Words(&wordAt(stream, 0), &wordAt(stream, row.stateSize)); };
    // Taken once, outside the loop, so every failed jump has to leave the stream ten draws from
    // its start.
    const Words before = state();
    int failures = 0;
    forEachFailingAllocation([&](int) {
      const std::int32_t status = __nepSkipAheadStream(stream, std::uint64_t{1} << 40);
      if (status == RngStatusOk) return;
      EXPECT_EQ(status, RngStatusNoMemory);
      EXPECT_EQ(state(), before);
      ++failures;
    });
    EXPECT_GT(failures, 0);
    Stream expected(id, {1});
    // Only one of the jumps may have moved the stream: a second success would put it 2^40 words
    // further.
    expected.skip((std::uint64_t{1} << 40) + 10);
    EXPECT_EQ(stream.draw(5), expected.draw(5));
  }
}

TEST(Windows, ConvertTheEndsOfTheirRange) {
  // R250 delivers the sum of words 0 and 103 of its seed, then of words 1 and 104.
  Words seed(250, 0);
  seed[1] = 0xFFFFFFFF;
  // This is 2^32 - 129. Floats just below 1 are 2^-24 apart, which is 256 here, so 129 is over
  // half a step and rounds down to 1 - 2^-24, while 0xFFFFFFFF rounds up to 1.
  seed[2] = 0xFFFFFF7F;
  const Stream low(RngIdR250, seed);
  EXPECT_EQ(Stream(low).doubles(2, 0, 1), (std::vector<double>{0, 1 - 0x1p-32}));
  EXPECT_EQ(Stream(low).floats(3, 0, 1), (std::vector<float>{0, 1, 1 - 0x1p-24f}));

  // SFMT19937 delivers the words of its window, as signed numbers around the middle.
  const Stream centred(RngIdSfmt19937, {});
  // Index 0 makes the next draw start at the first word of the window, so the words written below
  // are delivered unchanged.
  wordAt(centred, 2512) = 0;
  // The last two pin the order of roundings. 2^31 - 192 becomes the float 2^31 - 256 and ends at 1
  // - 2^-24; 2^31 - 191 becomes 2^31 - 128, and adding 0.5 then rounds to 1. A single rounding
  // would give 1 - 2^-24 for both.
  const std::uint32_t words[] = {0x80000000, 0, 1, 0x7FFFFFFF, 2147483456, 2147483457};
  std::copy(std::begin(words), std::end(words), &wordAt(centred, 16));
  EXPECT_EQ(Stream(centred).doubles(4, 0, 1),
            (std::vector<double>{0, 0.5, 0.5 + 0x1p-32, 1 - 0x1p-32}));
  EXPECT_EQ(Stream(centred).floats(6, 0, 1), (std::vector<float>{0, 0.5, 0.5, 1, 1 - 0x1p-24f, 1}));
}

// ---- The parameter sets of MT2203 ----

constexpr std::size_t kDegree = 2203;
using Poly = std::bitset<2 * kDegree + 1>;

// The linear recurrence of the smallest degree for a sequence of bits (Berlekamp and Massey).
Poly recurrence(const Words& words, std::size_t& degree) {
  Poly current{1}, previous{1}, bits;
  std::size_t since = 1;
  degree = 0;
  for (std::size_t n = 0; n < words.size(); ++n, ++since) {
    // Bit k holds the draw k steps back, so an even parity under the current polynomial means that
    // it predicts the newest bit.
    bits = bits << 1 | Poly(words[n] >> 31);
    if ((current & bits).count() % 2 == 0) continue;
    const Poly longer = current ^ previous << since;
    // The degree has to grow only when it is at most half of the bits seen before this one: at n =
    // 3 a degree of 1 becomes 3.
    if (2 * degree <= n) {
      previous = current;
      degree = n + 1 - degree;
      since = 0;
    }
    current = longer;
  }
  return current;
}

TEST(Mt2203, SetsHaveFullPeriods) {
  // 2^2203 - 1 is a prime: a sequence with an irreducible recurrence of that degree has this
  // period. A polynomial p of prime degree is irreducible when x^(2^2203) = x mod p.
  for (const int set : {1, 2, 3011, 6023}) {
    std::size_t degree;
    // Twice the degree in bits is what determines a recurrence of that degree uniquely.
    const Poly p = recurrence(Stream(RngIdMt2203 + set, {1}).draw(2 * kDegree), degree);
    ASSERT_EQ(degree, kDegree) << set;
    std::vector<std::uint32_t> exponents;
    for (std::size_t i = 0; i <= kDegree; ++i) {
      if (p[i]) exponents.push_back(i);
    }
    Poly power{2};
    for (std::size_t k = 0; k < kDegree; ++k) {
      Poly square;
      // Over two elements the mixed terms of a square cancel, so bit i simply moves to 2 * i.
      for (std::size_t i = 0; i < kDegree; ++i) square[2 * i] = power[i];
      // From the top down, as each subtraction of p can set lower bits again.
      for (std::size_t i = 2 * kDegree; i >= kDegree; --i) {
        if (square[i]) square ^= p << (i - kDegree);
      }
      power = square;
    }
    // Factors of p then have degree 1 or 2203, and there are too few of degree 1 to make up p.
    EXPECT_EQ(power, Poly{2}) << set;
  }
}

TEST(Mt2203, NoTwoSetsShareAMatrix) {
  std::set<std::uint32_t> lowerHalves;
  for (const auto& [matrixA, temperMaskB, temperMaskC] : RngMt2203Params) {
    // Stricter than distinct matrices: the lower 16 bits alone have to tell the sets apart.
    EXPECT_TRUE(lowerHalves.insert(matrixA & 0xFFFF).second) << std::hex << matrixA;
    EXPECT_GE(matrixA, 0x80000000);
    EXPECT_EQ(temperMaskB & 0x7F, 0u);
  }
  const std::uint32_t known[] = {0xE8761D4B, 0x72967680, 0xEFEB0000};
  EXPECT_TRUE(std::ranges::equal(RngMt2203Params[RngMt2203SetCount - 1], known));
}

}  // namespace
}  // namespace rud
