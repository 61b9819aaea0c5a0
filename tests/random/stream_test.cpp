// Streams, chunks and images, over a small generator of the test's own.
#include <gtest/gtest.h>

#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "core/memory.h"
#include "random/streams/chunks.h"
#include "tests/support/allocation.h"

namespace rud {
namespace {

// Delivers its state and adds the seed's second word each time.
struct Counter {
  // The header must stay first, because the library passes a StreamState pointer that is cast to
  // this type.
  StreamState header;
  std::uint32_t next, step;
};

// The three functions handed on are, in order, seeding, leapfrogging and skipping ahead. The
// meaning of n depends on the method: seed words in the first, the number of streams in the
// second.
std::int32_t initCounter(std::int32_t method, StreamState* stream, std::int32_t n,
                         const std::uint32_t* params) {
  auto* state = reinterpret_cast<Counter*>(stream);
  return initialise(
      method,
      [&] {
        // Missing seed words fall back to a start of 0 and a step of 1.
        state->next = n > 0 ? params[0] : 0;
        state->step = n > 1 ? params[1] : 1;
        return RngStatusOk;
      },
      [&] {
        // The offset needs the old step, so it is added before the step grows. At 24 with step 2,
        // stream 1 of 3 goes on at 26 with step 6.
        state->next += params[0] * state->step;
        state->step *= n;
        return RngStatusOk;
      },
      [&] {
        // The remainder brings a 64-bit count into the range of the state. Skips shorter than
        // 1000003 are exact.
        state->next += static_cast<std::uint32_t>(skipCount(params) % 1000003) * state->step;
        return RngStatusOk;
      });
}

// The position lives in the stream, so the next call goes on where this one stopped, whatever type
// it asks for.
template <class T>
std::int32_t count(StreamState* stream, std::int32_t n, T* r) {
  auto* state = reinterpret_cast<Counter*>(stream);
  for (std::int32_t i = 0; i < n; ++i, state->next += state->step)
    r[i] = static_cast<T>(state->next);
  return RngStatusOk;
}

// The real-number functions ignore the interval they are given and deliver the counter itself,
// which lets tests compare plain integers.
constexpr BrngProperties kCounter = {
    sizeof(Counter),
    2,
    1,
    4,
    32,
    initCounter,
    [](StreamState* s, std::int32_t n, float* r, float, float) { return count(s, n, r); },
    [](StreamState* s, std::int32_t n, double* r, double, double) { return count(s, n, r); },
    [](StreamState* s, std::int32_t n, std::uint32_t* r) { return count(s, n, r); },
};

std::int32_t counterId() {
  // Registered at the first use and once per process, however many tests ask for it.
  static const std::int32_t id = __nepRegisterBrng(&kCounter);
  return id;
}

// Deletes the stream at the end of its scope.
struct Stream {
  // Null until a stream is created or loaded into it, and deleting null is accepted, so a failed
  // load needs no special care in the destructor.
  StreamState* p = nullptr;

  Stream() = default;
  explicit Stream(std::uint32_t first, std::uint32_t step = 1) {
    const std::uint32_t seed[] = {first, step};
    // EXPECT rather than ASSERT, because a constructor can't contain the return that ASSERT makes
    // on failure.
    EXPECT_EQ(__nepNewStreamEx(&p, counterId(), 2, seed), RngStatusOk);
  }
  ~Stream() { __nepDeleteStream(&p); }
  // A copy would hold the same pointer and delete the stream a second time.
  Stream(const Stream&) = delete;

  std::uint32_t draw() {
    std::uint32_t value;
    rowOf(p).iBRng(p, 1, &value);
    return value;
  }
};

std::uint8_t* dataOf(const std::string& text) {
  // Comes from the library's allocator and is released here, because the chunk that receives it
  // takes over the ownership and frees it.
  auto block = Block<std::uint8_t>::take(text.size());
  std::memcpy(block.get(), text.data(), text.size());
  return block.release();
}

void attach(StreamState* stream, std::uint32_t id, const std::string& text,
            const std::uint8_t* roId = nullptr) {
  std::uint8_t* data = dataOf(text);
  ASSERT_EQ(__nepAddChunk(stream, id, roId, data, text.size()), RngStatusOk);
  // When the identifier of shared data is already known, the chunk points to the earlier data
  // instead. The new block was then not taken over and has to be freed here.
  if (findChunk(stream, id)->data != data) rud_serv_deallocate(data);
}

std::vector<std::uint32_t> idsOf(const StreamState* stream) {
  std::vector<std::uint32_t> ids;
  // Chunks are linked newest first, so adding 2, 6, 3 and 6 reads back as 6, 3, 6, 2.
  for (const ChunkNode* node = firstChunk(stream); node; node = node->next) ids.push_back(node->id);
  return ids;
}

std::string textOf(const StreamState* stream, std::uint32_t id) {
  const ChunkNode* node = findChunk(stream, id);
  return node ? std::string(static_cast<const char*>(node->data), node->size) : "none";
}

using Ids = std::vector<std::uint32_t>;

TEST(Registry, KnowsItsIdentifiers) {
  // The pairs sit on the borders: Wh has 273 sets and Mt2203 has 6024, so the last set is known
  // and the one after it is not. The small numbers are an older numbering of the same generators.
  const struct {
    std::int32_t id;
    bool valid;
  } cases[] = {
      {RngIdMcg31m1, true},
      {RngIdWh + 272, true},
      {RngIdWh + 273, false},
      {RngIdMt2203 + 6023, true},
      {RngIdMt2203 + 6024, false},
      {RngIdMt19937 + 1, false},
      {0, true},
      {276, true},
      {278, true},
      {279, false},
      {-1, false},
      {INT32_MIN, false},
      {0x7FF00000, false},
  };
  BrngProperties row;
  for (const auto& c : cases) {
    EXPECT_EQ(__nepGetBrngProperties(c.id, &row), c.valid ? RngStatusOk : RngStatusBadBrngId)
        << c.id;
  }
  ASSERT_EQ(__nepGetBrngProperties(10, &row), RngStatusOk);
  // Number 10 belongs to Wh in the older numbering, so both must lead to the same functions.
  EXPECT_EQ(row.initStream, __nepBRngWHInitStream);
}

TEST(Registry, ChecksInOrderWhatIsRegistered) {
  // The second and third rows carry a later fault as well, which shows the order: word size before
  // seed count, seed count before bit count. As no row is accepted, nothing is added to the
  // registry.
  const struct {
    std::int32_t stateSize, seedCount, wordBytes, bitCount;
    BrngSBRngFn sBRng;
    std::int32_t status;
  } cases[] = {
      {-1, 1, 4, 32, kCounter.sBRng, RngStatusStateSizeInvalid},
      {24, 0, 12, 32, kCounter.sBRng, RngStatusWordBytesInvalid},
      {24, 0, 8, 0, kCounter.sBRng, RngStatusSeedCountInvalid},
      {24, 1, 8, 0, kCounter.sBRng, RngStatusBitCountInvalid},
      {24, 1, 8, 1, nullptr, RngStatusNullArgument},
  };
  for (const auto& c : cases) {
    BrngProperties properties = kCounter;
    properties.stateSize = c.stateSize;
    properties.seedCount = c.seedCount;
    properties.wordBytes = c.wordBytes;
    properties.bitCount = c.bitCount;
    properties.sBRng = c.sBRng;
    EXPECT_EQ(__nepRegisterBrng(&properties), c.status);
  }
}

TEST(Stream, SplitsAndCopies) {
  Stream stream(10, 2), other(0);
  EXPECT_EQ(stream.draw(), 10u);
  // The first draw left the state at 12, and five steps of 2 lead to 22.
  ASSERT_EQ(__nepSkipAheadStream(stream.p, 5), RngStatusOk);
  EXPECT_EQ(stream.draw(), 22u);
  ASSERT_EQ(__nepLeapfrogStream(stream.p, 1, 3), RngStatusOk);
  EXPECT_EQ(stream.draw(), 26u);
  // The refusal must not touch the state: the next number is still 32, that is 26 plus the step of
  // 6.
  EXPECT_EQ(__nepLeapfrogStream(stream.p, 1, -1), RngStatusBadStreamCount);

  attach(stream.p, 50, "kept");
  attach(other.p, 51, "replaced");
  // The copy replaces the chunks of the destination along with its state, so 51 disappears. The
  // source doesn't advance and delivers 32 as well.
  ASSERT_EQ(__nepCopyStreamState(other.p, stream.p), RngStatusOk);
  EXPECT_EQ(other.draw(), 32u);
  EXPECT_EQ(textOf(other.p, 50), "kept");
  EXPECT_EQ(idsOf(other.p), Ids{50});
  // Source and destination are the same stream here, so its state must survive being copied over
  // itself.
  ASSERT_EQ(__nepCopyStreamState(stream.p, stream.p), RngStatusOk);
  EXPECT_EQ(stream.draw(), 32u);
}

TEST(Stream, StateOfAnotherGeneratorIsRefused) {
  StreamState *a = nullptr, *b = nullptr;
  std::int32_t row, set;
  // The streams are allocated but not seeded, since the comparison rests on their identifiers.
  const auto make = [&](StreamState** stream, std::int32_t id) {
    const BrngProperties* table = __nepGetBrngBaseOffset(id, &row, &set);
    ASSERT_EQ(__nepAllocateStream(stream, table, id, row, set), RngStatusOk);
  };
  // Two sets of Wh are not interchangeable, but a state may pass between two sets of Mt2203.
  const struct {
    std::int32_t dst, src, status;
  } cases[] = {
      {RngIdMcg59, RngIdMt19937, RngStatusBadBrngId},
      {RngIdWh + 6, 10, RngStatusOk},  // the same set by its older number
      {RngIdWh + 6, RngIdWh + 7, RngStatusBadBrngId},
      {RngIdMt2203 + 6, RngIdMt2203 + 7, RngStatusOk},
  };
  for (const auto& c : cases) {
    make(&a, c.dst);
    make(&b, c.src);
    EXPECT_EQ(__nepCopyStreamState(a, b), c.status) << c.dst << " from " << c.src;
    __nepDeleteStream(&a);
    __nepDeleteStream(&b);
  }
  // An abstract stream needs a buffer and a callback, so the general function refuses it and
  // leaves the pointer null.
  EXPECT_EQ(__nepNewStreamEx(&a, RngIdIAbstract, 0, nullptr), RngStatusBadBrngId);
  EXPECT_EQ(a, nullptr);
  EXPECT_EQ(__nepDeleteStream(&a), RngStatusOk);
}

TEST(Chunks, LatestOfAnIdentifierIsFound) {
  Stream stream(0);
  attach(stream.p, 2, "a");
  attach(stream.p, 6, "b");
  attach(stream.p, 3, "c");
  attach(stream.p, 6, "d");
  EXPECT_EQ(textOf(stream.p, 6), "d");
  EXPECT_EQ(__nepGetNumChunks(stream.p), 4);
  // An identifier that isn't there changes nothing, while deleting 6 below removes both of its
  // chunks.
  __nepDeleteChunksById(stream.p, 9);
  EXPECT_EQ(idsOf(stream.p), (Ids{6, 3, 6, 2}));
  __nepDeleteChunksById(stream.p, 6);
  EXPECT_EQ(idsOf(stream.p), (Ids{3, 2}));
  EXPECT_EQ(__nepSearchChunk(stream.p, 6), nullptr);

  StreamState* copy;
  ASSERT_EQ(__nepCopyStream(&copy, stream.p), RngStatusOk);
  // The copy is built from the newest chunk on and each one goes to the front, so the order comes
  // out reversed.
  EXPECT_EQ(idsOf(copy), (Ids{2, 3}));
  EXPECT_EQ(textOf(copy, 3), "c");
  __nepDeleteStream(&copy);
}

TEST(Chunks, SharedDataIsFreedWithItsLastUser) {
  // Counted outside the inner scope, so that both streams are gone when the numbers are compared.
  const std::int64_t before = liveBlocks();
  {
    Stream a(0), b(0);
    std::uint8_t id[16];
    __nepGenerateNewGlobalRODataTableEntryId(id, -7);
    attach(a.p, 9, "shared", id);
    // The identifier alone decides: the second text is dropped for the first one, though their
    // contents differ.
    attach(b.p, 9, "other!", id);
    EXPECT_EQ(textOf(b.p, 9), "shared");
    StreamState* c;
    ASSERT_EQ(__nepCopyStream(&c, a.p), RngStatusOk);
    // Equal addresses show that the copy holds another reference to the data, not its own version.
    EXPECT_EQ(__nepSearchChunk(c, 9), __nepSearchChunk(a.p, 9));
    __nepDeleteChunks(a.p);
    __nepDeleteChunks(b.p);
    EXPECT_EQ(textOf(c, 9), "shared");
    GlobRODataTableEntry* entry;
    EXPECT_EQ(__nepFindGlobRODataTableEntry(&entry, id), RngStatusOk);
    // Three users held the entry. With the chunks of a and b deleted, the copy is the last, and
    // its deletion removes the entry.
    EXPECT_EQ(entry->refCount, 1u);
    __nepDeleteStream(&c);
    EXPECT_EQ(__nepFindGlobRODataTableEntry(&entry, id), RngStatusRODataNotFound);
  }
  EXPECT_EQ(liveBlocks(), before);
}

TEST(Chunks, FullTableLeavesDataPrivate) {
  std::uint8_t ids[130][16];
  Stream stream(0);
  for (auto& id : ids) {
    __nepGenerateNewGlobalRODataTableEntryId(id, 0);
    attach(stream.p, 9, "data", id);
  }
  GlobRODataTableEntry* entry;
  // The table takes 127 entries, so number 126 is the last one listed. The chunks added after it
  // succeed too, but keep their data for themselves. The count holds if no other shared data is
  // alive.
  EXPECT_EQ(__nepFindGlobRODataTableEntry(&entry, ids[126]), RngStatusOk);
  EXPECT_EQ(__nepFindGlobRODataTableEntry(&entry, ids[127]), RngStatusRODataNotFound);
}

TEST(ChunksThreads, StreamsMayShareAndDropDataAtOnce) {
  const std::int64_t before = liveBlocks();
  {
    Stream origin(0);
    std::uint8_t id[16];
    __nepGenerateNewGlobalRODataTableEntryId(id, 1);
    attach(origin.p, 9, "shared", id);
    std::vector<std::thread> threads;
    // The origin holds its reference throughout, so the count rises and falls without reaching
    // zero until the threads have been joined.
    for (int t = 0; t < 4; ++t) {
      threads.emplace_back([&] {
        for (int i = 0; i < 500; ++i) {
          StreamState* copy;
          ASSERT_EQ(__nepCopyStream(&copy, origin.p), RngStatusOk);
          EXPECT_EQ(textOf(copy, 9), "shared");
          __nepDeleteStream(&copy);
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_EQ(liveBlocks(), before);
}

TEST(Stream, ShortMemoryLeavesNothingBehind) {
  Stream source(1);
  attach(source.p, 2, std::string(16, 'x'));
  attach(source.p, 50, "more");
  forEachFailingAllocation([&](int k) {
    StreamState* copy = nullptr;
    const std::int32_t status = __nepCopyStream(&copy, source.p);
    // A full copy takes five allocations. One that fails may still leave a stream, but it then has
    // no chunks at all, not some of them.
    EXPECT_EQ(status, k < 5 ? RngStatusNoMemory : RngStatusOk) << k;
    if (copy) {
      EXPECT_EQ(__nepGetNumChunks(copy), k < 5 ? 0 : 2) << k;
      __nepDeleteStream(&copy);
    }
  });
}

std::vector<std::uint8_t> imageOf(const StreamState* stream) {
  // Saving takes no length, so the buffer must have the full size reported for this stream.
  std::vector<std::uint8_t> image(__nepGetStreamSize(stream));
  EXPECT_EQ(__nepSaveStreamM(stream, image.data()), RngStatusOk);
  return image;
}

class Images : public testing::Test {
 protected:
  // The process number in the name keeps test programs running at the same time from writing to
  // one file.
  Images() : stream(7, 3), path(testing::TempDir() + "stream_image_" + std::to_string(getpid())) {
    // Identifier 2 must have one fixed size in an image, so it gets 16 bytes. Identifier 50 may
    // have another length.
    attach(stream.p, 2, std::string(16, 'x'));
    attach(stream.p, 50, "more");
    image = imageOf(stream.p);
  }
  ~Images() override { std::remove(path.c_str()); }

  // Writes the first bytes of the image and empties an earlier file, so a smaller size gives a cut
  // one.
  void write(std::size_t size) const {
    std::FILE* file = std::fopen(path.c_str(), "wb");
    std::fwrite(image.data(), 1, size, file);
    std::fclose(file);
  }

  Stream stream;
  std::string path;
  std::vector<std::uint8_t> image;
};

TEST_F(Images, ContinueFromFileAndMemory) {
  // Header, two state words, then the records newest first, each with 24 bytes before its data: 20
  // + 8 + 28 + 40 = 96.
  EXPECT_EQ(image.size(), 20 + 8 + (24 + 4) + (24 + 16u));
  // The name is longer than the length passed, so the file must end up without the tail. A length
  // of -1 below reads to the terminating zero.
  ASSERT_EQ(__nepSaveStreamF(stream.p, (path + "tail").c_str(), path.size()), RngStatusOk);
  Stream fromFile, fromMemory;
  ASSERT_EQ(__nepLoadStreamF(&fromFile.p, path.c_str(), -1), RngStatusOk);
  ASSERT_EQ(__nepLoadStreamM(&fromMemory.p, image.data()), RngStatusOk);
  EXPECT_EQ(idsOf(fromFile.p), (Ids{2, 50}));  // in the other order
  for (int i = 0; i < 3; ++i) {
    const std::uint32_t value = stream.draw();
    EXPECT_EQ(fromFile.draw(), value);
    EXPECT_EQ(fromMemory.draw(), value);
  }
  EXPECT_EQ(textOf(fromMemory.p, 50), "more");
}

TEST_F(Images, CutFilesAreRefused) {
  const std::int64_t before = liveBlocks();
  for (std::size_t size = 0; size < image.size(); ++size) {
    write(size);
    // Starts from a live pointer to show that a failed load sets it to null. The stream itself
    // still belongs to the fixture.
    StreamState* loaded = stream.p;
    EXPECT_EQ(__nepLoadStreamF(&loaded, path.c_str(), -1), RngStatusShortRead) << size;
    EXPECT_EQ(loaded, nullptr) << size;
  }
  EXPECT_EQ(liveBlocks(), before);
  StreamState* loaded = stream.p;
  EXPECT_EQ(__nepLoadStreamF(&loaded, "/nowhere/at/all", -1), RngStatusOpenFailed);
  EXPECT_EQ(loaded, nullptr);
}

TEST_F(Images, DamagedOnesAreRefused) {
  // Offset 76 lies in the second record, which starts at 20 + 8 + 28 = 56, at byte 20 of its 24.
  // The value 8 there replaces the true size of 16.
  const struct {
    std::size_t offset;
    std::uint8_t value;
    std::int32_t status;
  } cases[] = {
      {4, 'X', RngStatusBadStreamImage},    // tag
      {8, 19, RngStatusBadStreamImage},     // header size
      {8, 40, RngStatusOk},                 // larger ones are accepted
      {10, 9, RngStatusBadStreamImage},     // state size
      {19, 0x7F, RngStatusBadStreamImage},  // generator
      {0, 7, RngStatusShortRead},           // version
      {76, 8, RngStatusBadStreamImage},     // size of a record that has one size
  };
  for (const auto& c : cases) {
    std::vector<std::uint8_t> damaged = image;
    damaged[c.offset] = c.value;
    // Deletes the stream of the one case that loads and stays null for the others.
    Stream loaded;
    EXPECT_EQ(__nepLoadStreamM(&loaded.p, damaged.data()), c.status) << "offset " << c.offset;
  }
}

TEST_F(Images, ShortMemoryLeavesNothingBehind) {
  write(image.size());
  forEachFailingAllocation([&](int k) {
    StreamState* loaded;
    const std::int32_t status = __nepLoadStreamF(&loaded, path.c_str(), path.size());
    // Loading from a file takes six allocations, and failure of the first five or the sixth must
    // be reported alike.
    EXPECT_EQ(status, k < 6 ? RngStatusNoMemory : RngStatusOk) << k;
    if (loaded) __nepDeleteStream(&loaded);
  });
}

// A ring of ten slots whose callback writes 0, 1, 2, ... and spoils its arguments.
struct Refill {
  // Static, because the callback gets no pointer to data of the test. The number of the call
  // selects its answer, so there must be one answer for each expected call.
  static inline std::vector<std::int32_t> answers;
  static inline std::vector<std::vector<std::int32_t>> calls;
  static inline std::uint32_t next;

  template <class T>
  static std::int32_t fill(StreamState*, std::int32_t* length, void* buffer, std::int32_t* least,
                           std::int32_t* most, std::int32_t* first) {
    // Recorded before the arguments are overwritten at the end, which shows that the library
    // doesn't rely on getting them back.
    calls.push_back({*length, *least, *most, *first});
    const std::int32_t count = answers[calls.size() - 1];
    // The answer may be wrong on purpose, so writing also stops at the ring's length: an answer of
    // 11 fills ten slots.
    for (std::int32_t i = 0; i < count && i < *length; ++i) {
      static_cast<T*>(buffer)[(*first + i) % *length] = static_cast<T>(next++);
    }
    *length = *least = *most = *first = 1 << 30;
    return count;
  }
  // Must run before each new series, as it restarts both the answers and the numbers written.
  static void expect(std::vector<std::int32_t> newAnswers) {
    answers = std::move(newAnswers);
    calls.clear();
    next = 0;
  }
};

TEST(Abstract, RingIsDeliveredInOrder) {
  std::uint32_t ring[10], r[5];
  Stream stream;
  ASSERT_EQ(__nepiNewAbstractStream(&stream.p, 10, ring, Refill::fill<std::uint32_t>), RngStatusOk);
  // Ten numbers serve the draws of 3 and 5. The next 5 take 8 and 9, then refill with four, 10 to
  // 13, and leave 13. The last draw takes it and needs three more, which arrive one per call: five
  // calls in all.
  Refill::expect({10, 4, 1, 1, 1});
  const struct {
    std::int32_t n;
    std::uint32_t first;
    std::size_t calls;
  } draws[] = {{0, 0, 0}, {3, 0, 1}, {5, 3, 1}, {5, 8, 2}, {4, 13, 5}};
  for (const auto& draw : draws) {
    ASSERT_EQ(__nepiBRngiAbstract(stream.p, draw.n, r), RngStatusOk);
    for (std::int32_t i = 0; i < draw.n; ++i) EXPECT_EQ(r[i], draw.first + i);
    EXPECT_EQ(Refill::calls.size(), draw.calls);
  }
  // The arguments are length, least, most and first slot. The second call has two of five numbers
  // already, so it needs 3. Its four fill slots 0 to 3, so the third call starts at 4.
  EXPECT_EQ(Refill::calls[0], (std::vector<std::int32_t>{10, 3, 10, 0}));
  EXPECT_EQ(Refill::calls[1], (std::vector<std::int32_t>{10, 3, 10, 0}));
  EXPECT_EQ(Refill::calls[2], (std::vector<std::int32_t>{10, 3, 10, 4}));

  // The ring is empty here, so each draw has to ask. Eleven is more than the ring holds, 0 means
  // no data and -1 is no count.
  Refill::expect({11, 0, -1});
  for (const std::int32_t status :
       {RngStatusAbstractBadCount, RngStatusAbstractNoData, RngStatusAbstractBadCount}) {
    EXPECT_EQ(__nepiBRngiAbstract(stream.p, 5, r), status);
  }
  double d;
  EXPECT_EQ(rowOf(stream.p).dBRng(stream.p, 1, &d, 0, 1), RngStatusAbstractWrongType);
  // The null buffer is not reached, because an abstract stream is refused first.
  EXPECT_EQ(__nepSaveStreamM(stream.p, nullptr), RngStatusBadBrngId);
}

TEST(Abstract, RealNumbersMoveToTheIntervalAskedFor) {
  double ring[4], r[2];
  float ringS[4], s[2];
  Stream d, f;
  ASSERT_EQ(__nepdNewAbstractStream(&d.p, 4, ring, 0, 4, Refill::fill<double>), RngStatusOk);
  ASSERT_EQ(__nepsNewAbstractStream(&f.p, 4, ringS, 0, 4, Refill::fill<float>), RngStatusOk);
  Refill::expect({4});
  ASSERT_EQ(__nepdBRngdAbstract(d.p, 2, r, -1, 1), RngStatusOk);
  // The ring holds 0, 1, 2, 3 on the interval from 0 to 4, so 1 lies a quarter of the way along,
  // which is -0.5 between -1 and 1.
  EXPECT_EQ(r[1], -0.5);
  Refill::expect({4});
  ASSERT_EQ(__nepsBRngsAbstract(f.p, 2, s, -1, 1), RngStatusOk);
  EXPECT_EQ(s[1], -0.5f);

  StreamState* none = nullptr;
  // An empty interval, a bound that is not a number and a negative length are each refused, and
  // the pointer stays null.
  EXPECT_EQ(__nepdNewAbstractStream(&none, 4, ring, 1, 1, Refill::fill<double>),
            RngStatusInvalidArgument);
  EXPECT_EQ(__nepdNewAbstractStream(&none, 4, ring, NAN, 1, Refill::fill<double>),
            RngStatusInvalidArgument);
  EXPECT_EQ(__nepdNewAbstractStream(&none, -1, ring, 0, 1, Refill::fill<double>),
            RngStatusInvalidArgument);
  EXPECT_EQ(none, nullptr);
}

}  // namespace
}  // namespace rud
