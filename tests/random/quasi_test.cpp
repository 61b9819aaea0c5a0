/*
 * Checks the Sobol and Niederr generators through their public calls and by reading their state
 * words directly. The helpers at the top read the fields after the stream header, pull the
 * direction numbers out of a state and turn them into a seed that hands the same numbers back as a
 * caller's table. Many tests compare streams with one another: a sequence is drawn from a copy,
 * and splits, skips, coordinate selection and reloaded images must give the same words. Others pin
 * the first points, seeds that don't fit, the end of the sequence and failing allocations.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <tuple>
#include <vector>

#include "core/memory.h"
#include "random/streams/chunks.h"
#include "tests/support/allocation.h"
#include "tests/support/streams.h"

namespace rud {
namespace {

// The words that follow the header.
enum Field { kCounter, kDimension, kComponent, kPending };
std::uint32_t fieldOf(const StreamState* stream, Field field) {
  return reinterpret_cast<const std::uint32_t*>(stream + 1)[field];
}

// The direction numbers of a stream whose tables stand in its state.
Words directionsOf(const StreamState* stream, std::size_t offset) {
  Words v;
  // The offset is in bytes from the start of the header. Rows are 33 words apart but 32 are taken,
  // so dimension 2 gives words 0 to 31 and 33 to 64.
  const auto* rows = reinterpret_cast<const std::uint32_t*>(stream) + offset / 4;
  for (std::uint32_t i = 0; i < fieldOf(stream, kDimension); ++i) {
    v.insert(v.end(), rows + 33 * i, rows + 33 * i + 32);
  }
  return v;
}

std::uint32_t crc32(const Words& words) {
  std::uint32_t crc = ~0u;
  for (const std::uint32_t word : words) {
    for (int bit = 0; bit < 32; ++bit) {
      // The shift binds tighter than the exclusive or, so this feeds bit number "bit" of the word,
      // lowest bit first.
      crc = (crc >> 1) ^ (((crc ^ word >> bit) & 1) ? 0xEDB88320 : 0);
    }
  }
  return ~crc;
}

// The same tables given by the caller: they then stand in chunks.
Words fullTable(const Words& directions) {
  // The first word is the dimension, counted from the rows of 32: 64 numbers make a table of two
  // dimensions.
  Words seed = {static_cast<std::uint32_t>(directions.size() / 32), RngQrngTablesGiven,
                RngQrngOptFullTable};
  seed.insert(seed.end(), directions.begin(), directions.end());
  return seed;
}

constexpr std::size_t kSobolDirections = 256, kNiederrDirections = 1344;

TEST(Quasi, DirectionNumbers) {
  EXPECT_EQ(crc32(directionsOf(Stream(RngIdSobol, {40}), kSobolDirections)), 0xb6c85af8);
  EXPECT_EQ(crc32(directionsOf(Stream(RngIdNiederr, {318}), kNiederrDirections)), 0x521b769a);
}

TEST(Quasi, FirstPoints) {
  EXPECT_EQ(Stream(RngIdSobol, {}).draw(10),
            (Words{0x80000000, 0xC0000000, 0x40000000, 0x60000000, 0xE0000000, 0xA0000000,
                   0x20000000, 0x30000000, 0xB0000000, 0xF0000000}));
  Stream niederr(RngIdNiederr, {2});
  EXPECT_EQ(niederr.draw(7), (Words{0x80000000, 0x80000000, 0xC0000000, 0x40000000, 0x40000000,
                                    0xC0000000, 0x60000000}));
  // Seven numbers are three whole points of two and the first coordinate of a fourth, so one
  // coordinate is still pending.
  EXPECT_EQ(fieldOf(niederr, kCounter), 4u);
  EXPECT_EQ(fieldOf(niederr, kPending), 1u);
}

// Dimensions of every way through the code, the tables in the state and in chunks.
std::vector<Stream> streams() {
  std::vector<Stream> all;
  for (const std::uint32_t d : {1, 2, 3, 5, 16, 40}) {
    all.emplace_back(RngIdSobol, Words{d});
    // This takes the numbers of the Sobol stream added just above, so it must come before the
    // Niederr stream is appended. Both Sobol streams then have to deliver the same points from
    // different places.
    all.emplace_back(RngIdSobol, fullTable(directionsOf(all.back(), kSobolDirections)));
    all.emplace_back(RngIdNiederr, Words{d});
  }
  Words directions = directionsOf(Stream(RngIdNiederr, {318}), kNiederrDirections);
  for (int i = 0; i < 4; ++i)
    directions.insert(directions.end(), directions.begin(), directions.begin() + 9600);
  all.emplace_back(RngIdNiederr, fullTable(directions));  // 1518 dimensions
  return all;
}

TEST(Quasi, SplitsSkipsAndCopiesKeepTheSequence) {
  for (const Stream& stream : streams()) {
    const auto d = static_cast<std::int32_t>(fieldOf(stream, kDimension));
    SCOPED_TRACE(testing::Message() << std::hex << stream->brngId << std::dec << " d = " << d);
    // Long enough for the furthest read below, which ends at (d + 2) + (2d + 1) + d. With d = 1518
    // that is 6075 of 7554 words.
    const std::int32_t total = 3000 + 3 * d;
    // Drawing from a temporary copy leaves the stream at its start, where the later copies begin
    // too.
    const Words whole = Stream(stream).draw(total);
    Stream pieces(stream);
    std::vector<double> doubles(total);
    Stream real(stream);
    // The position moves first and the new length uses it, so the pieces are 1, 3, 7, 16, 32 and
    // so on. They stop at different places inside a point, and the last one is cut to end exactly
    // at the total.
    for (std::int32_t at = 0, n = 1; at < total;
         at += n, n = std::min(2 * n + at % 3, total - at)) {
      ASSERT_EQ(pieces.draw(n), Words(whole.begin() + at, whole.begin() + at + n)) << at;
      // Over the interval from 0 to 2^32 a double holds the word itself, so the results can be
      // compared with the integers without rounding.
      ASSERT_EQ(rowOf(real).dBRng(real, n, &doubles[at], 0, 0x1p32), RngStatusOk);
    }
    for (std::int32_t i = 0; i < total; ++i) ASSERT_EQ(doubles[i], whole[i]);
    // From d = 3 upwards, d + 2 numbers stop inside the second point, so the skips also start from
    // a partly delivered one.
    for (const std::int32_t drawn : {0, 1, d + 2}) {
      for (const std::int32_t skipped : {0, 1, d - 1, d, 2 * d + 1, 2000}) {
        Stream skip(stream);
        skip.draw(drawn);
        ASSERT_EQ(__nepSkipAheadStream(skip, skipped), RngStatusOk);
        const auto from = whole.begin() + drawn + skipped;
        ASSERT_EQ(skip.draw(d), Words(from, from + d))
            << drawn << " drawn, " << skipped << " skipped";
      }
    }
  }
}

TEST(Quasi, OneCoordinateOfEachPoint) {
  Stream stream(RngIdSobol, {5});
  const Words points = Stream(stream).draw(5 * 20);
  // Points count from zero: coordinate(1, 2, 7) takes words 11, 16, up to 41.
  const auto coordinate = [&](int k, int first, int n) {
    Words values;
    for (int i = first; i < first + n; ++i) values.push_back(points[5 * i + k]);
    return values;
  };
  const auto select = [](Stream& s, int k) {
    return __nepLeapfrogStream(s, k, RngQrngComponentSelect);
  };
  // The last argument must be the selecting constant, not a number of streams, and the coordinate
  // must lie in 0 to 4.
  EXPECT_EQ(__nepLeapfrogStream(stream, 0, 3), RngStatusNoLeapfrog);
  EXPECT_EQ(select(stream, 5), RngStatusNoLeapfrog);
  EXPECT_EQ(select(stream, -1), RngStatusNoLeapfrog);
  stream.draw(8);  // three coordinates of the second point
  Stream delivered(stream), ahead(stream);
  // Coordinate 1 of the point in progress has already been delivered, so the selection starts with
  // the next point, number 2. Coordinate 4 has not, so the other copy still takes it from point 1.
  ASSERT_EQ(select(delivered, 1), RngStatusOk);
  EXPECT_EQ(delivered.draw(7), coordinate(1, 2, 7));
  ASSERT_EQ(select(ahead, 4), RngStatusOk);
  EXPECT_EQ(ahead.draw(7), coordinate(4, 1, 7));
  // Selecting the same coordinate again changes nothing: points 1 to 7 are used up and number 8
  // follows.
  ASSERT_EQ(select(ahead, 4), RngStatusOk);
  EXPECT_EQ(ahead.draw(1), coordinate(4, 8, 1));
  ASSERT_EQ(select(ahead, 2), RngStatusOk);  // the point held is number 9, the next one begins
  EXPECT_EQ(ahead.draw(3), coordinate(2, 10, 3));
}

TEST(Quasi, SeedsThatDontFitFallBack) {
  // A dimension out of range falls back to 1, while incomplete tables keep the dimension asked
  // for. The seeds refused as invalid leave dimension 0. The large values test the size
  // arithmetic: 1 << 27 times 32 is 2^32, which is zero in 32 bits.
  const struct {
    std::int32_t id;
    Words seed;
    std::uint32_t dimension;
    std::int32_t status;
  } cases[] = {
      {RngIdSobol, {}, 1, RngStatusOk},
      {RngIdSobol, {0}, 1, RngStatusOk},
      {RngIdSobol, {41}, 1, RngStatusOk},
      {RngIdSobol, {5, 1, 1}, 5, RngStatusOk},
      {RngIdSobol, {5, 1, 2, 4, 1}, 5, RngStatusOk},
      {RngIdSobol, {1 << 27, 1, 4, 0}, 1, RngStatusOk},
      {RngIdSobol, {0x80000001, 1, 4, 0}, 1, RngStatusOk},
      {RngIdSobol, {2, 1, 1, 0x203}, 0, RngStatusInvalidArgument},
      {RngIdSobol, {2, 1, 1, 1}, 0, RngStatusInvalidArgument},
      {RngIdNiederr, {319}, 1, RngStatusOk},
      {RngIdNiederr, {5, 1}, 5, RngStatusOk},
      {RngIdNiederr, {2, 1, 1, 7}, 2, RngStatusOk},
      {RngIdNiederr, {1, 1, 1, 1}, 0, RngStatusInvalidArgument},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.seed));
    Stream stream(c.id, c.seed, c.status);
    EXPECT_EQ(fieldOf(stream, kDimension), c.dimension);
    const auto init = rowOf(stream).initStream;
    // Called directly with no parameters, both operations must report their own status, on good
    // streams and on refused ones alike.
    EXPECT_EQ(init(RngInitOpLeapfrog, stream, 0, nullptr), RngStatusNoLeapfrog);
    EXPECT_EQ(init(RngInitOpSkipAhead, stream, 0, nullptr), RngStatusNoSkipAhead);
    // A refused seed still leaves a stream that can be called, and its dimension of 0 must make
    // drawing, skipping and selecting fail.
    if (c.status != RngStatusOk) {
      std::uint32_t word;
      EXPECT_EQ(rowOf(stream).iBRng(stream, 1, &word), RngStatusInvalidArgument);
      EXPECT_EQ(__nepSkipAheadStream(stream, 1), RngStatusNoSkipAhead);
      EXPECT_EQ(__nepLeapfrogStream(stream, 0, RngQrngComponentSelect), RngStatusNoLeapfrog);
    }
  }
}

TEST(Quasi, CallersTables) {
  // The library's own polynomials and numbers for three coordinates, given in each way.
  const Words own = Stream(RngIdSobol, {3}).draw(300);
  // Option 1 is followed by polynomials, 2 by the row length and the initial numbers, 3 by both.
  // The first coordinate has no row here, so three dimensions take two polynomials.
  EXPECT_EQ(Stream(RngIdSobol, {3, 1, 1, 3, 7}).draw(300), own);
  EXPECT_EQ(Stream(RngIdSobol, {3, 1, 2, 2, 1, 0, 1, 1}).draw(300), own);
  EXPECT_EQ(Stream(RngIdSobol, {3, 1, 3, 3, 7, 2, 1, 0, 1, 1}).draw(300), own);
  // With a row for the first coordinate: x + 1 with 1 is the second coordinate of the library.
  const Words twice = Stream(RngIdSobol, {2, 1, 11, 3, 7, 2, 1, 0, 1, 1}).draw(200);
  // Both sequences hold 100 points, 200 words in pairs and 300 in threes, so the index covers them
  // exactly.
  for (int i = 0; i < 100; ++i) {
    ASSERT_EQ(twice[2 * i], own[3 * i + 1]);
    ASSERT_EQ(twice[2 * i + 1], own[3 * i + 2]);
  }
  // A polynomial of higher degree than its row has numbers reads on, at the end zeros.
  const Stream accepted(RngIdSobol, {2, 1, 3, 299, 1, 1}, RngStatusOk);

  const Words niederr = Stream(RngIdNiederr, {4}).draw(400);
  // Unlike Sobol, a polynomial is given for the first coordinate too, so four dimensions take
  // four.
  EXPECT_EQ(Stream(RngIdNiederr, {4, 1, 1, 2, 3, 7, 11}).draw(400), niederr);
}

TEST(Quasi, SequenceEnds) {
  Stream stream(RngIdSobol, {3});
  // Kept in 64 bits because the skip counts single numbers, and three times this value passes 32
  // bits.
  const std::uint64_t last = 0xFFFFFFFF;
  EXPECT_EQ(__nepSkipAheadStream(stream, (last - 1) * 3), RngStatusNoSkipAhead);
  ASSERT_EQ(__nepSkipAheadStream(stream, (last - 2) * 3), RngStatusOk);
  EXPECT_EQ(fieldOf(stream, kCounter), last - 1);
  // The preset 7 shows that a refused request writes nothing to the first word.
  std::uint32_t words[2] = {7, 7};
  EXPECT_EQ(__nepiBRngSobol(stream, 2, words), RngStatusQrngExhausted);
  EXPECT_EQ(words[0], 7u);
  ASSERT_EQ(__nepLeapfrogStream(stream, 0, RngQrngComponentSelect), RngStatusOk);
  EXPECT_EQ(__nepiBRngSobol(stream, 1, words), RngStatusOk);
  EXPECT_EQ(__nepiBRngSobol(stream, 1, words), RngStatusQrngExhausted);
  // Another coordinate would need the next point.
  EXPECT_EQ(__nepLeapfrogStream(stream, 1, RngQrngComponentSelect), RngStatusNoLeapfrog);
}

TEST(Quasi, FloatsOfWholeAndPartialPoints) {
  // The word ends in 0x81, just above the middle between two neighbouring floats. The whole point
  // is expected to give the lower one and the partial point the upper one, so both ways of
  // conversion are pinned.
  Words directions(64, 0xBFFFFE81);
  Stream stream(RngIdSobol, fullTable(directions));
  float r[3];
  ASSERT_EQ(__nepsBRngSobol(stream, 3, r, 0, 1), RngStatusOk);
  EXPECT_EQ(r[0], 0x1.7ffffcp-1f);
  // Three numbers end inside the second point, and this skips its other half. Equal direction
  // numbers cancel in that point, so the third one is the first again.
  ASSERT_EQ(__nepSkipAheadStream(stream, 1), RngStatusOk);
  ASSERT_EQ(__nepsBRngSobol(stream, 1, r, 0, 1), RngStatusOk);
  EXPECT_EQ(r[0], 0x1.7ffffep-1f);
}

TEST(Quasi, ImagesKeepTablesAndDamagedOnesAreRefused) {
  for (Stream& stream : streams()) {
    stream.draw(fieldOf(stream, kDimension) + 1);
    std::vector<std::uint8_t> image(__nepGetStreamSize(stream));
    ASSERT_EQ(__nepSaveStreamM(stream, image.data()), RngStatusOk);
    StreamState* loaded;
    ASSERT_EQ(__nepLoadStreamM(&loaded, image.data()), RngStatusOk);
    Words words(100);
    ASSERT_EQ(rowOf(loaded).iBRng(loaded, 100, words.data()), RngStatusOk);
    EXPECT_EQ(words, Stream(stream).draw(100));
    __nepDeleteStream(&loaded);
    for (const int field : {kDimension, kComponent, kPending}) {
      std::vector<std::uint8_t> damaged = image;
      // The state words follow 20 bytes of image header, so field 1 starts at byte 24 and becomes
      // 0x7F7F7F7F.
      std::memset(&damaged[20 + 4 * field], 0x7F, 4);
      EXPECT_EQ(__nepLoadStreamM(&loaded, damaged.data()), RngStatusBadStreamImage) << field;
    }
  }
}

TEST(Quasi, NoImageMakesStreamsShareTheirPoint) {
  const Words sobol = fullTable(Words(64, 1 << 31)), niederr = fullTable(Words(32 * 319, 1 << 31));
  for (const auto& [id, seed, chunk] : {std::tuple{RngIdSobol, sobol, RngChunkSobolPoint},
                                        {RngIdNiederr, niederr, RngChunkNiederrDirections}}) {
    Stream stream(id, seed);
    // The mark is set just while saving, so the image claims an identifier for shared data
    // although the stream's own chunk is private again afterwards.
    findChunk(stream, chunk)->roId[0] = 1;
    std::vector<std::uint8_t> image(__nepGetStreamSize(stream));
    ASSERT_EQ(__nepSaveStreamM(stream, image.data()), RngStatusOk);
    findChunk(stream, chunk)->roId[0] = 0;
    StreamState* loaded[2];
    for (StreamState*& p : loaded) ASSERT_EQ(__nepLoadStreamM(&p, image.data()), RngStatusOk);
    const Words expected = stream.draw(1000);
    // The streams draw one after the other. If the two loads shared a chunk that drawing changes,
    // the second would not start from the saved point.
    for (StreamState* p : loaded) {
      Words words(1000);
      ASSERT_EQ(rowOf(p).iBRng(p, 1000, words.data()), RngStatusOk);
      EXPECT_EQ(words, expected) << chunk;
    }
    for (StreamState*& p : loaded) __nepDeleteStream(&p);
  }
}

TEST(Quasi, ShortMemoryLeavesNothingBehind) {
  const Words sobol = fullTable(Words(64, 1 << 31)), niederr = fullTable(Words(32 * 319, 1 << 31));
  for (const auto& [id, seed] : {std::pair{RngIdSobol, sobol}, std::pair{RngIdNiederr, niederr}}) {
    // Structured bindings are captured by name with an initialiser, since the default capture may
    // not take them before C++20.
    forEachFailingAllocation([&, id = id, &seed = seed](int k) {
      StreamState* p = nullptr;
      const std::int32_t status =
          __nepNewStreamEx(&p, id, static_cast<int>(seed.size()), seed.data());
      // Creating the Sobol stream takes five allocations and the Niederr stream three, so the
      // first k that succeeds is 5 or 3.
      EXPECT_EQ(status, k < (id == RngIdSobol ? 5 : 3) ? RngStatusNoMemory : RngStatusOk) << k;
      __nepDeleteStream(&p);
    });
  }
}

}  // namespace
}  // namespace rud
