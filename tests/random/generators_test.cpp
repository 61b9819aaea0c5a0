// What every generator has to do, and its published answers.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "random/generators/trng.h"
#include "random/streams/stream.h"
#include "tests/support/streams.h"

namespace rud {
namespace {

struct Generator {
  const char* name;
  std::int32_t id;
  bool skips = true, leaps = false;

  friend std::ostream& operator<<(std::ostream& out, const Generator& g) { return out << g.name; }
};

const Generator kGenerators[] = {
    {"MCG31M1", RngIdMcg31m1, true, true},
    {"R250", RngIdR250, false},
    {"MRG32K3A", RngIdMrg32k3a},
    {"MCG59", RngIdMcg59, true, true},
    {"WH", RngIdWh + 5, true, true},
    {"MT19937", RngIdMt19937},
    {"MT2203", RngIdMt2203 + 3, false},
    {"SFMT19937", RngIdSfmt19937},
    {"ARS5", RngIdArs5},
    {"Philox", RngIdPhilox4x32x10},
};

class EveryGenerator : public testing::TestWithParam<Generator> {
 protected:
  Stream stream{GetParam().id, {12345, 678, 90}};

  // The raw outputs from number `first` on.
  Words outputs(std::int32_t first, std::int32_t n) const {
    Words all = Stream(stream).draw(first + n);
    const std::size_t words = all.size() / (first + n);
    return Words(all.begin() + first * words, all.end());
  }
};
INSTANTIATE_TEST_SUITE_P(Random, EveryGenerator, testing::ValuesIn(kGenerators),
                         [](const auto& info) { return info.param.name; });

TEST_P(EveryGenerator, AnySplitOfACallGivesTheSameNumbers) {
  const Words whole = outputs(0, 5000);
  const auto wholeDoubles = Stream(stream).doubles(5000, -1, 3);
  const auto wholeFloats = Stream(stream).floats(5000, -1, 3);
  Stream words(stream), doubles(stream), floats(stream), mixed(stream);
  Words pieces;
  std::vector<double> doublePieces;
  std::vector<float> floatPieces;
  for (const int n : {1, 623, 1, 3, 0, 625, 70, 2047, 2, 1024, 604}) {
    const Words w = words.draw(n);
    const auto d = doubles.doubles(n, -1, 3);
    const auto f = floats.floats(n, -1, 3);
    pieces.insert(pieces.end(), w.begin(), w.end());
    doublePieces.insert(doublePieces.end(), d.begin(), d.end());
    floatPieces.insert(floatPieces.end(), f.begin(), f.end());
    // Another type takes as many numbers from the stream.
    if (n % 2) {
      mixed.floats(n, 0, 1);
    } else {
      mixed.doubles(n, 0, 1);
    }
  }
  EXPECT_EQ(pieces, whole);
  EXPECT_EQ(doublePieces, wholeDoubles);
  EXPECT_EQ(floatPieces, wholeFloats);
  EXPECT_EQ(mixed.draw(10), words.draw(10));
}

TEST_P(EveryGenerator, NegativeCountsDrawNothing) {
  stream.draw(1);
  const Words next = outputs(0, 10);
  for (const std::int32_t n : {-1, -1000, -1500000000, INT32_MIN}) {
    _nepdRngUniform(RngClampToRange, stream, n, nullptr, 0, 1);
    _nepsRngUniform(0, stream, n, nullptr, 0, 1);
    _nepiRngUniformBits(0, stream, n, nullptr);
    _nepiRngUniformBits32(0, stream, n, nullptr);
    _nepiRngUniformBits64(0, stream, n, nullptr);
    EXPECT_EQ(outputs(0, 10), next) << n;
  }
}

TEST_P(EveryGenerator, NumbersFillTheInterval) {
  double sum = 0;
  const int n = 100000;
  for (const double x : Stream(stream).doubles(n, 2, 4)) {
    ASSERT_GE(x, 2);
    ASSERT_LT(x, 4);
    sum += x;
  }
  EXPECT_NEAR(sum / n, 3, 0.01);
  sum = 0;
  for (const float x : Stream(stream).floats(n, 2, 4)) {
    ASSERT_GE(x, 2);
    ASSERT_LE(x, 4);
    sum += x;
  }
  EXPECT_NEAR(sum / n, 3, 0.01);
}

TEST_P(EveryGenerator, SkippingEqualsDrawing) {
  if (!GetParam().skips) {
    const Words before = outputs(0, 10);
    EXPECT_EQ(__nepSkipAheadStream(stream, 5), RngStatusNoSkipAhead);
    EXPECT_EQ(stream.draw(10), before);
    return;
  }
  for (const int drawn : {0, 1, 6, 624}) {
    for (const int n : {0, 1, 2, 3, 4, 5, 7, 623, 624, 625, 3000}) {
      Stream skipped(stream), stepped(stream);
      skipped.draw(drawn);
      stepped.draw(drawn + n);
      skipped.skip(n);
      ASSERT_EQ(skipped.draw(9), stepped.draw(9)) << drawn << " drawn, " << n << " skipped";
    }
  }
  // Far jumps, together and one by one.
  Stream once(stream), often(stream);
  once.skip((std::uint64_t{1} << 62) + 12345);
  often.skip(std::uint64_t{1} << 61);
  often.skip(12344);
  often.skip(std::uint64_t{1} << 61);
  often.skip(1);
  EXPECT_EQ(once.draw(9), often.draw(9));
}

TEST_P(EveryGenerator, LeapfroggedStreamsShareOutTheSequence) {
  if (!GetParam().leaps) {
    EXPECT_EQ(__nepLeapfrogStream(stream, 0, 3), RngStatusNoLeapfrog);
    return;
  }
  for (int k = 0; k < 3; ++k) {
    Stream part(stream);
    ASSERT_EQ(__nepLeapfrogStream(part, k, 3), RngStatusOk);
    for (int i = 0; i < 20; ++i) {
      if (i == 7) {  // a skip then counts the stream's own numbers
        part.skip(2);
        i += 2;
      }
      ASSERT_EQ(part.draw(1), outputs(k + 3 * i, 1)) << k << ", " << i;
    }
  }
}

TEST_P(EveryGenerator, ImageContinuesTheStream) {
  stream.draw(7);
  std::vector<std::uint8_t> image(__nepGetStreamSize(stream));
  ASSERT_EQ(__nepSaveStreamM(stream, image.data()), RngStatusOk);
  StreamState* loaded;
  ASSERT_EQ(__nepLoadStreamM(&loaded, image.data()), RngStatusOk);
  Words words(4 * 1000), expected = stream.draw(1000);
  ASSERT_EQ(rowOf(loaded).iBRng(loaded, 1000, words.data()), RngStatusOk);
  words.resize(expected.size());
  EXPECT_EQ(words, expected);
  __nepDeleteStream(&loaded);
}

TEST_P(EveryGenerator, ImpossibleStatesAreRefused) {
  // Every word of the state in turn at its largest: either the image is refused, or the stream is
  // safe.
  std::vector<std::uint8_t> image(__nepGetStreamSize(stream));
  for (std::size_t offset = 20; offset + 4 <= image.size(); offset += 4) {
    ASSERT_EQ(__nepSaveStreamM(stream, image.data()), RngStatusOk);
    std::memset(&image[offset], 0xFF, 4);
    StreamState* loaded;
    const std::int32_t status = __nepLoadStreamM(&loaded, image.data());
    if (status == RngStatusOk) {
      Words words(4 * 700);
      rowOf(loaded).iBRng(loaded, 700, words.data());
      __nepDeleteStream(&loaded);
    } else {
      EXPECT_EQ(status, RngStatusBadStreamImage);
    }
  }
}

TEST(Generators, GiveTheirPublishedAnswers) {
  const std::uint32_t ones = 0xFFFFFFFF;
  const struct {
    std::int32_t id;
    Words seed;
    std::uint64_t skip;
    Words expected;
  } cases[] = {
      {RngIdMcg31m1, {1}, 0, {1, 1132489760}},
      {RngIdMcg31m1, {0x7FFFFFFF}, 0, {1}},
      {RngIdMcg59, {1}, 0, {1, 0, 0x9B23C5FD, 0x11376}},
      {RngIdMcg59, {0, 0x8000000}, 0, {1, 0}},
      {RngIdMrg32k3a, Words(6, 12345), 0, {545508589, 1368065410}},
      {RngIdMrg32k3a, Words(6, 12345), ~std::uint64_t{0}, {2791838680}},
      {RngIdMrg32k3a, {4294967087, 0, 0, ones, 1, 1}, 0, {1254773031}},
      {RngIdPhilox4x32x10, {}, 0, {0x6627e8d5, 0xe169c58d, 0xbc57ac4c, 0x9b00dbd8}},
      {RngIdPhilox4x32x10, Words(6, ones), 0, {0x408f276d, 0x41c83b0e, 0xa20bc7c6, 0x6d5451fd}},
      {RngIdArs5,
       {},
       0,
       {0x7ecce06f, 0x7cdc3bca, 0x15513c87, 0x29d24c9b, 0x3b424772, 0x84da4a94, 0xbb5dbd82,
        0xcb1c3db8}},
      {RngIdArs5, {}, 6, {0xbb5dbd82, 0xcb1c3db8}},
      {RngIdR250, {1}, 0, {985332332, 2548108996, 1634299164}},
      {RngIdMt2203, {1}, 0, {3730970406, 407315164, 3598643605}},
      {RngIdMt19937, {0x123, 0x234, 0x345, 0x456}, 0, {1067595299, 955945823, 477289528}},
      {RngIdMt19937, {}, 0, {577090037}},
      {RngIdMt19937, {1}, std::uint64_t{1} << 21, {1570889194}},
      {RngIdMt19937, {1}, std::uint64_t{1} << 40, {690162794}},
      {RngIdMt19937, {1}, ~std::uint64_t{0} >> 1, {3004583143}},
      {RngIdSfmt19937,
       {0x1234, 0x5678, 0x9abc, 0xdef0},
       0,
       {2920711183, 3885745737, 3501893680, 856470934}},
      {RngIdSfmt19937, {}, 0, {3623314098}},
      {RngIdSfmt19937, {1}, std::uint64_t{1} << 40, {24599929, 3165611795}},
  };
  for (const auto& c : cases) {
    Stream stream(c.id, c.seed);
    if (c.skip) stream.skip(c.skip);
    Words words = stream.draw(static_cast<std::int32_t>(c.expected.size()));
    words.resize(c.expected.size());
    EXPECT_EQ(words, c.expected) << std::hex << c.id;
  }
}

TEST(Generators, CountersCarry) {
  // Counter 2^64 - 1 and the next, and 2^128 - 1 and the next.
  const std::uint32_t ones = 0xFFFFFFFF;
  const struct {
    std::int32_t id;
    Words first, second;
  } cases[] = {
      {RngIdPhilox4x32x10, {5, 6, ones, ones, 0, 0}, {5, 6, 0, 0, 1, 0}},
      {RngIdPhilox4x32x10, {5, 6, ones, ones, ones, ones}, {5, 6}},
      {RngIdArs5, {1, 2, 3, 4, ones, ones, 0, 0}, {1, 2, 3, 4, 0, 0, 1, 0}},
      {RngIdArs5, {1, 2, 3, 4, ones, ones, ones, ones}, {1, 2, 3, 4}},
  };
  for (const auto& c : cases) {
    const Words both = Stream(c.id, c.first).draw(100);
    EXPECT_EQ(Words(both.begin() + 4, both.end()), Stream(c.id, c.second).draw(96));
  }
}

TEST(Generators, ConvertTheEndsOfTheirRange) {
  // The largest state of each congruential generator, on [0, 1).
  EXPECT_LT(Stream(RngIdMcg31m1, {0x7FFFFFFE}).doubles(1, 0, 1)[0], 1.0);
  EXPECT_EQ(Stream(RngIdMcg31m1, {0x7FFFFFFE}).floats(1, 0, 1)[0], 1.0f);
  EXPECT_EQ(Stream(RngIdMcg59, {0xFFFFFFFF, 0x7FFFFFF}).doubles(1, 0, 1)[0], 1.0);
  EXPECT_EQ(Stream(RngIdMcg31m1, {1}).doubles(1, 0, 1)[0], 0x1.00000002p-31);
}

// Succeeds at every draw that the script marks, delivers 1, 2, 3, ...
struct Script {
  std::vector<bool> success;
  std::size_t draws = 0;

  auto source() {
    return [this](std::uint32_t& word) {
      const bool ok = success[draws++];
      word = ok ? static_cast<std::uint32_t>(draws) : 0;
      return ok;
    };
  }
};

TEST(Trng, RetriesAPairAsAWhole) {
  TrngState state = {{}, 0, 3};
  const struct {
    std::vector<bool> script;
    std::int32_t n, status;
    Words words;
  } cases[] = {
      {{1, 1, 1, 1, 1}, 5, RngStatusOk, {1, 2, 3, 4, 5}},
      {{0, 1, 1, 0, 0, 0, 1, 1, 1}, 3, RngStatusOk, {7, 8, 9}},
      {{1, 1, 0, 1, 1, 0, 0, 0, 1, 0}, 4, RngStatusHardwareRandomFailed, {1, 2, 0, 0}},
  };
  for (const auto& c : cases) {
    Script script{c.script};
    Words words(c.n, 99);
    EXPECT_EQ(trngWords(state, c.n, words.data(), script.source()), c.status);
    EXPECT_EQ(words, c.words);
  }
  state.retryLimit = 0xFFFFFFFF;  // no endless loop, and a draw that succeeds is taken
  Script script{{1, 1}};
  double r;
  EXPECT_EQ(trngDoubles(state, 1, &r, 0, 1, script.source()), RngStatusOk);
  EXPECT_EQ(r, 0x1p-31 + 0x1p-64);
}

TEST(Trng, DrawsFromTheProcessor) {
  Stream stream(RngIdTrng, {0, 5});
  Words words(100);
  const std::int32_t status = __nepiBRngTRNG(stream, 100, words.data());
  if (!__nepCPUisRDRAND()) {
    EXPECT_EQ(status, RngStatusNoHardwareRandom);
    return;
  }
  ASSERT_EQ(status, RngStatusOk);
  std::sort(words.begin(), words.end());
  EXPECT_GT(std::unique(words.begin(), words.end()) - words.begin(), 95);
}

TEST(Ars5, NeedsAes) {
  std::uint32_t word;
  EXPECT_EQ(__nepiBRngARS5(Stream(RngIdArs5), 1, &word),
            __nepCPUisAES() ? RngStatusOk : RngStatusNoAes);
}

}  // namespace
}  // namespace rud
