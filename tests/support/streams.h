// A stream that checks its statuses and ends with its scope.
#pragma once

#include <gtest/gtest.h>

#include <cstddef>
#include <cstdint>
#include <vector>

#include "random/streams/stream.h"

namespace rud {

using Words = std::vector<std::uint32_t>;

class Stream {
 public:
  // A test of a refused seed or generator passes the status it expects instead of RngStatusOk.
  explicit Stream(std::int32_t id = RngIdMt19937, const Words& seed = {1},
                  std::int32_t status = RngStatusOk) {
    EXPECT_EQ(__nepNewStreamEx(&p_, id, static_cast<std::int32_t>(seed.size()), seed.data()),
              status);
  }
  // The copy gets a handle of its own, since each destructor deletes the one it holds.
  Stream(const Stream& other) { EXPECT_EQ(__nepCopyStream(&p_, other.p_), RngStatusOk); }
  ~Stream() { __nepDeleteStream(&p_); }
  Stream& operator=(const Stream&) = delete;

  operator StreamState*() const { return p_; }
  StreamState* operator->() const { return p_; }

  // n raw outputs.
  Words draw(std::int32_t n) {
    const BrngProperties& row = rowOf(p_);
    // An output may take several words: with wordBytes = 16, three outputs fill 12 words.
    Words words(static_cast<std::size_t>(n) * row.wordBytes / 4);
    EXPECT_EQ(row.iBRng(p_, n, words.data()), RngStatusOk);
    return words;
  }
  std::vector<double> doubles(std::int32_t n, double a, double b) {
    std::vector<double> r(n);
    EXPECT_EQ(rowOf(p_).dBRng(p_, n, r.data(), a, b), RngStatusOk);
    return r;
  }
  std::vector<float> floats(std::int32_t n, float a, float b) {
    std::vector<float> r(n);
    EXPECT_EQ(rowOf(p_).sBRng(p_, n, r.data(), a, b), RngStatusOk);
    return r;
  }
  void skip(std::uint64_t n) { EXPECT_EQ(__nepSkipAheadStream(p_, n), RngStatusOk); }

 private:
  StreamState* p_ = nullptr;
};

// law.draw(stream, n, r) gives numbers of type T.
template <class T>
void expectAnySplitGivesTheSame(const auto& law) {
  // The parts before the last add up to 3004, so the last takes 1996. Cuts fall at 1, 1403, 1405,
  // 3002, 3003 and 3004, and the empty part must use up nothing. Both streams start from the same
  // default seed, so a difference can come only from the splitting, such as numbers dropped or
  // drawn twice at a cut.
  constexpr int kAll = 5000;
  const Stream atOnce, inParts;
  std::vector<T> x(kAll), y(kAll);
  ASSERT_EQ(law.draw(atOnce, kAll, x.data()), RngStatusOk) << law.name;
  int done = 0;
  for (const int part : {1, 0, 1402, 2, 1597, 1, 1, kAll - 3004}) {
    ASSERT_EQ(law.draw(inParts, part, y.data() + done), RngStatusOk) << law.name;
    done += part;
  }
  EXPECT_EQ(x, y) << law.name;
}

}  // namespace rud
