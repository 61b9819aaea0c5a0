// Normal numbers in pairs, and vectors of them.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "core/memory.h"
#include "include/rud/random.h"
#include "tests/support/allocation.h"
#include "tests/support/precisions.h"
#include "tests/support/script.h"
#include "tests/support/streams.h"

namespace rud {
namespace {

using Requests = std::vector<std::int32_t>;

TEST(Gaussian, PairsGoOnAcrossCalls) {
  Script script({0.3, 0.1, 0.7, 0.2});
  const double radius = std::sqrt(-2 * std::log(0.3)), angle = 0.2 * M_PI;
  double x;
  float single;
  ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, script, 0, &x, 0, 1), RngStatusOk);
  ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, script, 1, &x, 5, 2), RngStatusOk);
  EXPECT_DOUBLE_EQ(x, radius * std::sin(angle) * 2 + 5);

  // Everything that is made from the stream now has the same other half.
  StreamState* copy;
  ASSERT_EQ(__nepCopyStream(&copy, script), RngStatusOk);
  std::vector<std::uint8_t> image(__nepGetStreamSize(script));
  StreamState* loaded;
  ASSERT_EQ(__nepSaveStreamM(script, image.data()), RngStatusOk);
  ASSERT_EQ(__nepLoadStreamM(&loaded, image.data()), RngStatusOk);
  for (StreamState* stream : {static_cast<StreamState*>(script), copy, loaded}) {
    ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, stream, 0, &x, 0, 1), RngStatusOk);
    ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, stream, 1, &x, -1, 3), RngStatusOk);
    EXPECT_DOUBLE_EQ(x, radius * std::cos(angle) * 3 - 1);
  }
  __nepDeleteStream(&copy);
  __nepDeleteStream(&loaded);
  EXPECT_EQ(script.requests, Requests{2});

  // The other precision has halves of its own.
  ASSERT_EQ(_nepsRngGaussian(RngGaussianBoxMullerBoth, script, 1, &single, 0, 1), RngStatusOk);
  ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, script, 1, &x, 0, 1), RngStatusOk);
  EXPECT_EQ(script.requests, (Requests{2, 2, 2}));
}

TEST(Gaussian, NumbersAreAskedForInBlocks) {
  const struct {
    std::int32_t method, n;
    Requests requests;
  } cases[] = {
      {RngGaussianBoxMullerSine, 2500, {2048, 2048, 904}},
      {RngGaussianBoxMullerBoth, 2049, {1024, 1024, 2}},
      {RngGaussianBoxMullerBoth, 2049, {1024, 1024}},  // after the half that the last one left
      {RngGaussianBoxMullerBoth, 1030, {1024, 6}},
      {RngGaussianErfInv, 2500, {2500}},
  };
  Script script({0.3, 0.1, 0.7, 0.2});
  std::vector<double> x(2500);
  for (const auto& c : cases) {
    script.requests.clear();
    ASSERT_EQ(_nepdRngGaussian(c.method, script, c.n, x.data(), 0, 1), RngStatusOk);
    EXPECT_EQ(script.requests, c.requests) << c.method << ", " << c.n;
  }
  EXPECT_EQ(_nepdRngGaussian(3, script, 1, x.data(), 0, 1), RngStatusInvalidArgument);
}

TEST(Gaussian, EndsOfTheRangeOfUniformNumbers) {
  double x;
  float single;
  Script script({0.0, 0.0, 0.0, 0.25});
  ASSERT_EQ(_nepdRngGaussian(RngGaussianErfInv, script, 1, &x, 1, 2), RngStatusOk);
  EXPECT_DOUBLE_EQ(x, 1 - 2 * std::sqrt(2) * 5.8635847487551676);
  ASSERT_EQ(_nepsRngGaussian(RngGaussianErfInv, script, 1, &single, 0, 1), RngStatusOk);
  EXPECT_FLOAT_EQ(single, -std::sqrt(2.0f) * 3.8325068950653076f);
  ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerSine, script, 1, &x, 0, 1), RngStatusOk);
  EXPECT_DOUBLE_EQ(x, std::sqrt(2 * 744.44007192138122));
}

TEST(Gaussian, HalfThatWasDeliveredIsGoneAfterAFailure) {
  Script script({0.3, 0.1, 0.7, 0.2, 0.6, 0.4});
  double x[3];
  ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, script, 1, x, 0, 1), RngStatusOk);
  script.failingRequest = 1;
  ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, script, 3, x, 0, 1), Script::kFailure);
  ASSERT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, script, 1, x, 0, 1), RngStatusOk);
  EXPECT_DOUBLE_EQ(x[0], std::sqrt(-2 * std::log(0.7)) * std::sin(0.4 * M_PI));
}

TEST(Gaussian, ShortMemoryAndShortRecords) {
  const Stream stream, other;
  double x = 7;
  forEachFailingAllocation([&](int k) {
    const std::int32_t status = _nepdRngGaussian(RngGaussianBoxMullerBoth, stream, 1, &x, 0, 1);
    EXPECT_EQ(status, k < 2 ? RngStatusNoMemory : RngStatusOk) << k;
    EXPECT_EQ(x == 7, k < 2) << k;
  });
  __nepAddChunk(other, RngChunkGaussianSpareD, nullptr, Block<char>::takeZeroed(4).release(), 4);
  EXPECT_EQ(_nepdRngGaussian(RngGaussianBoxMullerBoth, other, 1, &x, 0, 1), RngStatusOk);
}

// ---- Vectors ----

RUD_BOTH_PRECISIONS(GaussianVectors);

std::int32_t draw(std::int32_t method, StreamState* stream, std::int32_t n, double* r,
                  std::int32_t dimen, std::int32_t storage, const double* a, const double* t) {
  return _nepdRngGaussianMV(method, stream, n, r, dimen, storage, a, t);
}
std::int32_t draw(std::int32_t method, StreamState* stream, std::int32_t n, float* r,
                  std::int32_t dimen, std::int32_t storage, const float* a, const float* t) {
  return _nepsRngGaussianMV(method, stream, n, r, dimen, storage, a, t);
}

TYPED_TEST(GaussianVectors, AreTheFactorTimesNormalNumbers) {
  using T = TypeParam;
  constexpr int kVectors = 7;
  for (const int dimen : {1, 2, 3, 11}) {
    std::vector<T> full(dimen * dimen, NAN), packed, diagonal, mean, one(dimen, 1), zero(dimen);
    for (int k = 0; k < dimen; ++k) {
      mean.push_back(T(k) - 2);
      for (int i = k; i < dimen; ++i) {
        full[i * dimen + k] = T(std::sin(1.0 + i + 3 * k));
        packed.push_back(full[i * dimen + k]);
      }
      diagonal.push_back(full[k * dimen + k]);
    }
    std::vector<T> x(kVectors * dimen);
    const auto drawn = [&](std::int32_t storage, const std::vector<T>& a, const std::vector<T>& t) {
      const Stream stream;
      EXPECT_EQ(draw(RngGaussianBoxMullerBoth, stream, kVectors, x.data(), dimen, storage, a.data(),
                     t.data()),
                RngStatusOk);
      return x;
    };
    const std::vector<T> z = drawn(RngMatrixStorageDiagonal, zero, one);
    const std::vector<T> byFull = drawn(RngMatrixStorageFull, mean, full),
                         byPacked = drawn(RngMatrixStoragePacked, mean, packed),
                         byDiagonal = drawn(RngMatrixStorageDiagonal, mean, diagonal);
    const double tolerance = 20 * std::numeric_limits<T>::epsilon();
    for (int j = 0; j < kVectors; ++j) {
      for (int i = 0; i < dimen; ++i) {
        const int at = j * dimen + i;
        double sum = 0;
        for (int k = 0; k <= i; ++k) sum += double{full[i * dimen + k]} * z[j * dimen + k];
        EXPECT_NEAR(byFull[at], sum + mean[i], tolerance) << dimen;
        EXPECT_NEAR(byPacked[at], sum + mean[i], tolerance) << dimen;
        EXPECT_NEAR(byDiagonal[at], z[at] * diagonal[i] + mean[i], tolerance) << dimen;
      }
    }
  }
  T untouched = 7;
  const Stream stream;
  EXPECT_EQ(draw(0, stream, -1, &untouched, -3, 0, nullptr, nullptr), RngStatusInvalidArgument);
  EXPECT_EQ(untouched, 7);
}

}  // namespace
}  // namespace rud
