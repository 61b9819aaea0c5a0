// The basic estimates beside their definitions, however the data come and however they are asked
// for.
#include <gtest/gtest.h>
#include <quadmath.h>

#include <algorithm>
#include <array>
#include <cfenv>
#include <cmath>
#include <functional>
#include <limits>
#include <random>
#include <stdexcept>
#include <utility>
#include <vector>

#include "stats/basic.h"
#include "tests/stats/data_set.h"
#include "tests/support/allocation.h"
#include "tests/support/precisions.h"
#include "tests/support/reports.h"
#include "tests/support/threads.h"
#include "tests/support/widths.h"

namespace rud {
namespace {

using Quad = __float128;

// Needs 64 bits, as Task::run hands the two halves over as separate arguments.
constexpr std::uint64_t kEverything =
    0x3FF | 0xFE000000 | SsEstimateCovariance | SsEstimateCorrelation | SsEstimateCrossProduct;

// In the order of the internal numbers.
constexpr std::uint64_t kBits[] = {SsEstimateMean,
                                   SsEstimateRawMoment2,
                                   SsEstimateRawMoment3,
                                   SsEstimateRawMoment4,
                                   SsEstimateCentralMoment2,
                                   SsEstimateCentralMoment3,
                                   SsEstimateCentralMoment4,
                                   SsEstimateCovariance,
                                   SsEstimateCorrelation,
                                   SsEstimateKurtosis,
                                   SsEstimateSkewness,
                                   SsEstimateVariation,
                                   SsEstimateSum,
                                   SsEstimateRawSum2,
                                   SsEstimateRawSum3,
                                   SsEstimateRawSum4,
                                   SsEstimateCentralSum2,
                                   SsEstimateCentralSum3,
                                   SsEstimateCentralSum4,
                                   SsEstimateCrossProduct};
// Has to stay parallel to kBits: Task registers outputs[k] under kIds[k], and expectEstimates
// looks for the result of kBits[k] in the same outputs[k]. A swapped entry would compare one
// estimate with the definition of another.
constexpr int kIds[] = {SsEditMean,
                        SsEditRawMoment2,
                        SsEditRawMoment3,
                        SsEditRawMoment4,
                        SsEditCentralMoment2,
                        SsEditCentralMoment3,
                        SsEditCentralMoment4,
                        SsEditCovariance,
                        SsEditCorrelation,
                        SsEditKurtosis,
                        SsEditSkewness,
                        SsEditVariation,
                        SsEditSum,
                        SsEditRawSum2,
                        SsEditRawSum3,
                        SsEditRawSum4,
                        SsEditCentralSum2,
                        SsEditCentralSum3,
                        SsEditCentralSum4,
                        SsEditCrossProduct};

// These have p * p cells and are addressed by two variables; the others have one value for each
// variable.
constexpr bool isMatrix(int estimate) {
  return estimate == kCovariance || estimate == kCorrelation || estimate == kCrossProduct;
}

// How the caller hands things over, matrices too.
struct Layout {
  // Tests fill the three fields by position, as in {storage, matrix, some}, so their order
  // matters.
  int storage = SsStorageColumns;
  int matrix = SsMatrixStorage0;
  // Makes the task read its integers as 64 bits wide, which run() has to follow when it writes the
  // indices.
  bool wideIntegers = false;
};

// A task with room for every estimate.
template <class T>
class Task {
 public:
  // Only the dimension is handed over here; the data come with run(). The task keeps addresses, so
  // the integers it reads are members of this object. They are 64 bits wide, and on a
  // little-endian machine a 32-bit reader finds the same value in their first half.
  explicit Task(int p, Layout form = {})
      : p_(p), matrix_(form.matrix), storage_(form.storage), form_(form) {
    byPrecision<T>(__nepdSSNewTask, __nepsSSNewTask)(&task, &p_, nullptr, nullptr, nullptr, nullptr,
                                                     nullptr, form.wideIntegers);
    for (int k = 0; k < kImpossible; ++k) {
      // Even a packed matrix gets p * p cells. The ones it has no use for keep kUntouched, so that
      // a write past the packed part shows.
      outputs[k].assign(isMatrix(k) ? p * p : p, kUntouched);
      __nepdSSEditTask(task, kIds[k], outputs[k].data());
    }
    // All three matrices share one format, as they point to the same member.
    for (const int id :
         {SsEditCovarianceStoragePtr, SsEditCorrelationStoragePtr, SsEditCrossProductStoragePtr}) {
      __nepiSSEditTask(task, id, &matrix_);
    }
  }
  ~Task() { __nepSSDeleteTask(&task); }
  // A copy would share the task and its pointers into the first object, and would delete the task
  // a second time.
  Task(const Task&) = delete;

  // Registers the sum of weights and the sum of their squares, which the following runs read and
  // update. Zeros start a new series. A test that never calls this has no accumulated weights, and
  // its runs don't build on each other.
  void continueFrom(T W, T W2) {
    accumulated[0] = W;
    accumulated[1] = W2;
    __nepdSSEditTask(task, SsEditAccumWeights, accumulated);
  }

  // Goes on with the series of another task.
  void takeOver(const Task& other) {
    // Hands over just what a caller can see, the outputs and the two sums of weights. Whatever the
    // other task keeps inside stays behind, so a continuation has to work without it.
    for (int k = 0; k < kImpossible; ++k) std::ranges::copy(other.outputs[k], outputs[k].begin());
    continueFrom(other.accumulated[0], other.accumulated[1]);
  }

  // Copies the observations and indices into members, so that they outlive a temporary table and
  // serve a later run without data. The weights are not copied: a table that has them must live as
  // long as runs use them.
  std::int32_t run(const Table<T>& data, std::uint64_t estimates, std::uint32_t method,
                   const ThreadServices& threads = kSerialThreads) {
    n_ = data.n();
    x_ = data.x;
    if (form_.storage == SsStorageRows) {
      for (int i = 0; i < n_; ++i) {
        // The table holds one observation after another. In the other format all n values of a
        // variable stand together, so with p = 3 and n = 20 the second value of variable 2 moves
        // from 1 * 3 + 2 = 5 to 2 * 20 + 1 = 41.
        for (int j = 0; j < p_; ++j) x_[j * n_ + i] = data.x[i * p_ + j];
      }
    }
    indices_.clear();
    for (const int flag : data.included) {
      indices_.push_back(flag);
      // The flag and a zero after it form one little-endian 64-bit integer.
      if (form_.wideIntegers) indices_.push_back(0);
    }
    task->observations = x_.data();
    task->observationCountPtr = &n_;
    task->observationStoragePtr = &storage_;
    // An empty list stands for no list at all: null weights count every observation once, and null
    // indices include every variable.
    task->weights = data.weights.empty() ? nullptr : data.weights.data();
    task->indices = data.included.empty() ? nullptr : indices_.data();
    return run(estimates, method, threads);
  }
  std::int32_t run(std::uint64_t estimates, std::uint32_t method,
                   const ThreadServices& threads = kSerialThreads) {
    const auto basic = RUD_SS_ENTRY(T, Basic);
    return basic(task, static_cast<std::uint32_t>(estimates),
                 static_cast<std::uint32_t>(estimates >> 32), method, 0, &threads);
  }

  T at(int estimate, int r, int c) const {
    // The matrices are symmetric, and the larger index is taken as the row. Either order of r and
    // c therefore reads the same cell, and of a full matrix only the lower triangle is looked at.
    return outputs[estimate][cellOf(form_.matrix, p_, std::max(r, c), std::min(r, c))];
  }

  SSTask* task = nullptr;
  std::vector<T> outputs[kImpossible];
  // The sum of the weights, then the sum of their squares, as in continueFrom.
  T accumulated[2] = {};

 private:
  std::int64_t p_, n_ = 0, matrix_, storage_;
  Layout form_;
  std::vector<T> x_;
  std::vector<std::int32_t> indices_;
};

// The estimates by their definitions, in two passes and 113 bits.
class Reference {
 public:
  // The first pass adds up the powers of the values, the second those of the deviations from the
  // mean, which is known only once the first is through. Each variable has five sums in a row, for
  // the powers 0 to 4, so power k of variable j is at 5 * j + k and power 0 is the sum of weights.
  template <class T>
  explicit Reference(const Table<T>& data) : p_(data.p), raw_(5 * p_), central_(5 * p_) {
    products_.resize(p_ * p_);
    const auto addPowers = [](Quad w, Quad x, Quad* sums) {
      for (int k = 0; k <= 4; ++k, w *= x) sums[k] += w;
    };
    for (int i = 0; i < data.n(); ++i) {
      const Quad w = data.weight(i);
      squares_ += w * w;
      for (int j = 0; j < p_; ++j) addPowers(w, data.x[i * p_ + j], &raw_[5 * j]);
    }
    std::vector<Quad> d(p_);
    for (int i = 0; i < data.n(); ++i) {
      const Quad w = data.weight(i);
      for (int j = 0; j < p_; ++j) {
        d[j] = data.x[i * p_ + j] - mean(j);
        addPowers(w, d[j], &central_[5 * j]);
        // Only the lower triangle is filled, as d[l] for l up to j is already set for this
        // observation, while later ones still belong to the observation before.
        for (int l = 0; l <= j; ++l) products_[j * p_ + l] += w * d[j] * d[l];
      }
    }
  }

  Quad mean(int j) const { return raw_[5 * j + 1] / raw_[5 * j]; }

  Quad value(int estimate, int j) const {
    const Quad *raw = &raw_[5 * j], *central = &central_[5 * j];
    // For n weights of 1 the divisor is n - n / n = n - 1. Kurtosis and skewness below divide
    // their own sums by W but use this variance.
    const Quad W = raw[0], c2 = central[2] / (W - squares_ / W);
    if (estimate == kCentral2) return c2;
    if (estimate == kKurtosis) return central[4] / W / (c2 * c2) - 3;
    if (estimate == kSkewness) return central[3] / W / (c2 * sqrtq(c2));
    if (estimate == kVariation) return sqrtq(c2) / mean(j);
    // The sums follow the order of the moments from kSum on, so the remainder leads from a sum to
    // its moment: the second central sum becomes kCentral2 and takes central[2], the third takes
    // central[3].
    const int k = estimate % kSum;
    const Quad sum = k <= kRaw4 ? raw[k + 1] : central[k - kCentral2 + 2];
    return estimate < kSum ? sum / W : sum;
  }
  Quad element(int estimate, int r, int c) const {
    const auto sum = [&](int i, int j) { return products_[std::max(i, j) * p_ + std::min(i, j)]; };
    if (estimate == kCrossProduct) return sum(r, c);
    // The diagonal of the correlations holds variances, not ones. Off the diagonal the divisors of
    // covariance and variances cancel, so the plain sums are enough.
    if (estimate == kCovariance || r == c) return sum(r, c) / (raw_[0] - squares_ / raw_[0]);
    return sum(r, c) / sqrtq(sum(r, r) * sum(c, c));
  }

 private:
  int p_;
  std::vector<Quad> raw_, central_, products_;
  Quad squares_ = 0;
};

// Compares these estimates, and looks after the variables that are left out.
template <class T>
void expectEstimates(const Task<T>& task, const Table<T>& data, const Reference& exact,
                     std::uint64_t estimates = kEverything) {
  // A tolerance for rounding, multiplied below by the size of the result.
  const double bound = 1500 * std::numeric_limits<T>::epsilon();
  for (int k = 0; k < kImpossible; ++k) {
    if (!(estimates & kBits[k])) continue;
    for (int r = 0; r < data.p; ++r) {
      for (int c = 0; c < (isMatrix(k) ? data.p : 1); ++c) {
        const T value = isMatrix(k) ? task.at(k, r, c) : task.outputs[k][r];
        // A left-out variable must not be written at all; for a matrix, one left-out index of the
        // two is enough.
        if (!data.has(r) || (isMatrix(k) && !data.has(c))) {
          EXPECT_EQ(value, kUntouched) << "estimate " << k << ", element " << r << ", " << c;
          continue;
        }
        const Quad expected = isMatrix(k) ? exact.element(k, r, c) : exact.value(k, r);
        // Adding 1, or n for sums and cross products, keeps the tolerance from vanishing when the
        // exact value is near zero. A NaN fails the comparison too.
        const double size = (k >= kSum ? data.n() : 1) + std::abs(static_cast<double>(expected));
        EXPECT_LE(std::abs(static_cast<double>(value - expected)), bound * size)
            << "estimate " << k << ", element " << r << ", " << c << ": " << value;
      }
    }
  }
}

RUD_BOTH_PRECISIONS(Basic);

constexpr std::uint32_t kMethods[] = {SsMethodRunning, SsMethodPlain, SsMethodRunningAlt};

// The means are an input of SsMethodRunningAlt and stand in the same array that other methods
// write them to, so they have to be in place before a run. Left-out variables keep kUntouched,
// which expectEstimates still checks.
template <class T>
void giveMeans(Task<T>& task, const Table<T>& data, const Reference& exact) {
  for (int j = 0; j < data.p; ++j) {
    if (data.has(j)) task.outputs[kMean][j] = static_cast<T>(exact.mean(j));
  }
}

TYPED_TEST(Basic, AgreesWithTheDefinitions) {
  using T = TypeParam;
  for (const bool weighted : {false, true}) {
    for (const bool some : {false, true}) {
      Table<T> data = normalTable<T>(19, 200, weighted);
      if (some) {
        // Leaves out the variables 1, 6, 11 and 16 of 19, so gaps fall at differing places within
        // groups of variables.
        for (int j = 0; j < data.p; ++j) data.included.push_back(j % 5 != 1);
      }
      const Reference exact(data);
      for (const std::uint32_t method : kMethods) {
        for (const int storage : {SsStorageRows, SsStorageColumns}) {
          for (const int matrix : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message() << "method " << method << ", storage " << storage
                                            << ", " << matrix << ", weighted " << weighted);
            // The index list also decides the width of the integers: runs with left-out variables
            // use 64 bits, the others 32.
            Task<T> task(data.p, {storage, matrix, some});
            if (method == SsMethodRunningAlt) giveMeans(task, data, exact);
            ASSERT_EQ(task.run(data, kEverything, method), 0);
            expectEstimates(task, data, exact);
          }
        }
      }
    }
  }
}

TYPED_TEST(Basic, EveryProcessorGivesTheSameBits) {
  using T = TypeParam;
  for (const std::uint32_t method : kMethods) {
    for (const std::uint64_t estimates :
         {kEverything, SsEstimateCentralMoment2 | SsEstimateCovariance}) {
      const Table<T> data = normalTable<T>(19, 200, true);
      Task<T> narrow(data.p), wide(data.p);
      for (const int bytes : widths()) {
        const LimitedWidth width(bytes);
        // The run at 16 bytes is the standard for the others, so widths() has to give it first;
        // until then the narrow outputs hold nothing but kUntouched. The outputs are compared
        // without tolerance.
        EXPECT_EQ((bytes == 16 ? narrow : wide).run(data, estimates, method), 0);
        if (bytes == 16) continue;
        for (int k = 0; k < kImpossible; ++k) EXPECT_EQ(narrow.outputs[k], wide.outputs[k]) << k;
      }
    }
  }
}

TYPED_TEST(Basic, PortionsEqualOneCall) {
  using T = TypeParam;
  for (const bool weighted : {false, true}) {
    Table<T> data = normalTable<T>(5, 200, weighted);
    // The first observation counts, its weight rounds, and one variable is constant for a while.
    if (weighted) data.weights[0] = 0.1;
    // Variable 3 has no spread in the portions that end at 1, 3 and 20, so its variance is zero
    // until the observation after them arrives.
    for (int i = 0; i < 20; ++i) data.x[i * 5 + 3] = 1.5;
    const Reference exact(data);
    for (const std::uint32_t method : kMethods) {
      for (const std::uint64_t estimates :
           {kEverything, SsEstimateKurtosis, SsEstimateSkewness, SsEstimateVariation,
            SsEstimateCovariance, SsEstimateCorrelation, SsEstimateCrossProduct,
            SsEstimateCentralSum4, SsEstimateRawMoment3}) {
        for (const int matrix : {0, 1}) {
          SCOPED_TRACE(testing::Message() << "method " << method << ", estimates " << std::hex
                                          << estimates << ", weighted " << weighted);
          Task<T> task(data.p, {SsStorageRows, matrix});
          Reports reports;  // of the constant variable
          task.continueFrom(0, 0);
          int first = 0;
          // Portions of 1, 2, 17, 1, 112 and 67 observations. The first has no variance yet, and a
          // single observation also has to join a longer series.
          for (const int end : {1, 3, 20, 21, 133, 200}) {
            // Repeated for each portion, as a run may have written to the array of means.
            if (method == SsMethodRunningAlt) giveMeans(task, data, exact);
            ASSERT_EQ(task.run(data.part(first, end), estimates, method), 0);
            first = end;
          }
          expectEstimates(task, data, exact, estimates);
        }
      }
    }
  }
}

// What isn't asked for may be missing as well.
TYPED_TEST(Basic, PortionsKeepWhatLaterOnesNeed) {
  using T = TypeParam;
  const Table<T> data = normalTable<T>(3, 60, false);
  const Reference exact(data);
  // Moving a central sum to a new mean takes the sums of lower order. Without their outputs the
  // first two cases still succeed, with the raw moments at hand; the last two lose the raw ones as
  // well and have to be refused.
  const struct {
    std::uint64_t estimates;
    std::vector<void * SSTask::*> missing;
    std::int32_t status;
  } cases[] = {
      {SsEstimateKurtosis, {&SSTask::centralMoment3, &SSTask::centralSum3}, 0},
      {SsEstimateCentralMoment3, {&SSTask::centralMoment2, &SSTask::centralSum2}, 0},
      {SsEstimateCentralSum3,
       {&SSTask::centralMoment2, &SSTask::centralSum2, &SSTask::rawMoment2, &SSTask::rawSum2},
       SsStatusNullCentralSum2},
      {SsEstimateCentralSum4,
       {&SSTask::centralMoment3, &SSTask::centralSum3, &SSTask::rawMoment3, &SSTask::rawSum3},
       SsStatusNullCentralSum3},
  };
  for (const auto& c : cases) {
    Task<T> task(data.p);
    task.continueFrom(0, 0);
    for (const auto output : c.missing) task.task->*output = nullptr;
    ASSERT_EQ(task.run(data.part(0, 30), c.estimates, SsMethodRunning), 0);
    const auto before = task.outputs[kMean];
    ASSERT_EQ(task.run(data.part(30, 60), c.estimates, SsMethodRunning), c.status) << c.estimates;
    if (c.status) {
      // A refused portion leaves the series at its first 30 observations, neither the means nor
      // the weights half advanced.
      EXPECT_EQ(task.outputs[kMean], before);
      EXPECT_EQ(task.accumulated[0], 30);
    } else {
      expectEstimates(task, data, exact, c.estimates);
    }
  }
}

// The lower central sums have no outputs here, and the raw moments cancel.
TYPED_TEST(Basic, PortionsWithALargeMeanAndFewOutputs) {
  using T = TypeParam;
  Table<T> data = {1, {1, 2, 3, 10, 4, 1, 2, 7}};
  // The fourth power of 1e6 is 1e24, while a double keeps about 16 digits. A spread of a few units
  // can't be recovered from such raw sums, so the tolerance below is met only by keeping the
  // central sums some other way.
  for (T& x : data.x) x += sizeof(T) == 8 ? 1e6 : 1e3;
  const Reference exact(data);
  for (const int k : {kKurtosis, kCentral3}) {
    Task<T> task(1);
    task.continueFrom(0, 0);
    task.task->centralSum2 = task.task->centralSum3 = nullptr;
    (k == kKurtosis ? task.task->centralMoment3 : task.task->centralMoment2) = nullptr;
    ASSERT_EQ(task.run(data.part(0, 3), kBits[k], SsMethodRunning), 0);
    ASSERT_EQ(task.run(data.part(3, 8), kBits[k], SsMethodRunning), 0);
    EXPECT_NEAR(task.outputs[k][0] / static_cast<double>(exact.value(k, 0)), 1,
                sizeof(T) == 8 ? 1e-9 : 1e-3);
  }
}

// What the task remembers of one series is not taken for another of the same weights and mean.
TYPED_TEST(Basic, SeriesTakeTurnsOnOneTask) {
  using T = TypeParam;
  // The first three values of both series sum to 0 with a weight of 3, so weights and mean can't
  // tell them apart. Their cubes can: -27 + 1 + 8 = -18 against -8 - 343 + 729 = 378.
  const Table<T> mine = {1, {-3, 1, 2, 5, 0, 4}}, other = {1, {-2, -7, 9}};
  Task<T> task(1);
  task.task->centralSum3 = task.task->centralMoment3 = nullptr;
  task.continueFrom(0, 0);
  ASSERT_EQ(task.run(mine.part(0, 3), SsEstimateKurtosis, SsMethodRunning), 0);
  T saved[kImpossible];
  for (int k = 0; k < kImpossible; ++k) saved[k] = task.outputs[k][0];
  task.continueFrom(0, 0);
  ASSERT_EQ(task.run(other, SsEstimateKurtosis, SsMethodRunning), 0);
  // Brings back the outputs of the first series. The accumulated weights are 3 and 3 after either
  // one, so they need no restoring.
  for (int k = 0; k < kImpossible; ++k) task.outputs[k][0] = saved[k];
  ASSERT_EQ(task.run(mine.part(3, 6), SsEstimateKurtosis, SsMethodRunning), 0);
  expectEstimates(task, mine, Reference(mine), SsEstimateKurtosis);
}

// The first weights, and the sums of the first portions and blocks, are zero or subnormal.
TYPED_TEST(Basic, WeightsThatFadeWithAge) {
  using T = TypeParam;
  // Long enough for the oldest weight to round to zero: 0.9^7199 is about 1e-329 and 0.9^999 about
  // 1e-46, each below the smallest subnormal of its type.
  const int n = sizeof(T) == 8 ? 7200 : 1000;
  Table<T> data = normalTable<T>(9, n, false);
  for (int i = 0; i < n; ++i) data.weights.push_back(static_cast<T>(std::pow(0.9, n - 1 - i)));
  // The weights rise, so this finds the first one of at least min / 200. Those before it add up to
  // no more than ten times the last of them, below min / 20: a first portion that ends here has a
  // subnormal sum.
  const int subnormal =
      static_cast<int>(std::ranges::lower_bound(data.weights, std::numeric_limits<T>::min() / 200) -
                       data.weights.begin());
  const Reference exact(data);
  for (const std::uint32_t method : kMethods) {
    for (const std::uint64_t estimates :
         {kEverything, SsEstimateKurtosis | SsEstimateCorrelation, SsEstimateCovariance}) {
      for (const int first : {subnormal, n / 3, n / 2, n - 1}) {
        SCOPED_TRACE(testing::Message() << "method " << method << ", first portion " << first);
        Task<T> task(data.p);
        task.continueFrom(0, 0);
        if (method == SsMethodRunningAlt) giveMeans(task, data, exact);
        const Reports reports;  // of variances that underflow
        ASSERT_EQ(task.run(data.part(0, first), estimates, method, kParallelThreads), 0);
        Task<T> other(data.p);
        // Before either task sees the second portion, so that both go on from the same point.
        other.takeOver(task);
        for (Task<T>* next : {&task, &other}) {
          // The other task got only outputs and weights, not the means that the first was given as
          // input.
          if (next == &other && method == SsMethodRunningAlt) continue;
          SCOPED_TRACE(next == &task ? "the same task" : "another task");
          ASSERT_EQ(next->run(data.part(first, n), estimates, method, kParallelThreads), 0);
          expectEstimates(*next, data, exact, estimates);
        }
      }
    }
  }
}

TYPED_TEST(Basic, WritesOnlyWhatIsNeeded) {
  using T = TypeParam;
  const Table<T> data = normalTable<T>(3, 60, false);
  Task<T> task(data.p);
  ASSERT_EQ(task.run(data, SsEstimateCrossProduct, SsMethodRunning), 0);
  for (int k = 0; k < kImpossible; ++k) {
    // The mean is written although nobody asked for it, as cross products are taken about it;
    // every other output has to stay as it was.
    EXPECT_EQ(task.outputs[k][0] != kUntouched, k == kMean || k == kCrossProduct) << k;
  }
}

// A caller may have them unmasked.
TYPED_TEST(Basic, OrdinaryDataRaiseNoExceptions) {
  using T = TypeParam;
  const Table<T> data = normalTable<T>(3, 60, false);
  for (const std::uint32_t method : {SsMethodRunning, SsMethodPlain}) {
    for (int k = 0; k < kImpossible; ++k) {
      Task<T> task(data.p);
      // After the task is set up, so that only the run itself counts. Underflow and inexact
      // results are allowed.
      std::feclearexcept(FE_ALL_EXCEPT);
      // One observation is an ordinary case for a mean, but not for estimates that divide by n -
      // 1.
      ASSERT_EQ(task.run(k == kMean ? data.part(0, 1) : data, kBits[k], method), 0);
      EXPECT_EQ(std::fetestexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW), 0)
          << "estimate " << k << ", method " << method;
    }
  }
}

TYPED_TEST(Basic, ThreadsAgreeWithTheDefinitions) {
  using T = TypeParam;
  for (const bool weighted : {false, true}) {
    Table<T> data = normalTable<T>(9, 1000, weighted);
    // Some blocks have no weight at all.
    if (weighted) std::fill_n(data.weights.begin(), 300, T{0});
    const Reference exact(data);
    for (const std::uint32_t method : kMethods) {
      for (const int threads : {-1, 4, 7}) {
        setThreadCount(threads);
        Task<T> task(data.p);
        task.continueFrom(0, 0);
        if (method == SsMethodRunningAlt) giveMeans(task, data, exact);
        ASSERT_EQ(task.run(data.part(0, 400), kEverything, method, kParallelThreads), 0);
        ASSERT_EQ(task.run(data.part(400, 1000), kEverything, method, kParallelThreads), 0);
        expectEstimates(task, data, exact);
      }
    }
  }
  // The count holds for the whole process, so later tests would otherwise run with 7 threads.
  setThreadCount(4);
}

TYPED_TEST(Basic, ShortMemoryChangesNothing) {
  using T = TypeParam;
  const Table<T> data = normalTable<T>(3, 60, true);
  for (const std::uint32_t method : kMethods) {
    for (const int matrix : {0, 1}) {
      Task<T> task(data.p, {SsStorageRows, matrix});
      task.continueFrom(0, 0);
      ASSERT_EQ(task.run(data.part(0, 30), kEverything, method), 0);
      std::vector<T> before[kImpossible];
      std::copy(std::begin(task.outputs), std::end(task.outputs), before);
      const T weights = task.accumulated[0];
      // The same second portion is tried again after each failure. This works only if a failed run
      // changes neither outputs nor weights, or the portion would count twice.
      forEachFailingAllocation([&](int k) {
        const auto status = task.run(data.part(30, 60), kEverything, method);
        if (status == 0) return;
        EXPECT_EQ(status, SsStatusNoMemory) << k;
        EXPECT_EQ(task.accumulated[0], weights);
        for (int e = 0; e < kImpossible; ++e) EXPECT_EQ(task.outputs[e], before[e]) << e;
      });
      // Shows that a run got through in the end: the loop alone would also pass if every one had
      // failed.
      EXPECT_GT(task.accumulated[0], weights);
    }
  }
}

TYPED_TEST(Basic, EstimatesFromSumsAreThoseOfTheObservations) {
  using T = TypeParam;
  const std::uint64_t fromSums = 0x3FF | SsEstimateCovariance | SsEstimateCorrelation;
  for (const int matrix : {0, 1, 2}) {
    const Table<T> data = normalTable<T>(5, 50, true);
    Task<T> task(data.p, {SsStorageRows, matrix});
    task.continueFrom(0, 0);
    ASSERT_EQ(task.run(data, kEverything, SsMethodRunning), 0);
    // Wipes everything below kSum, matrices included, and leaves the sums and the cross products.
    // The next run gets no new data and has to restore all of it from these and the accumulated
    // weights.
    for (int k = 0; k < kSum; ++k) task.outputs[k].assign(task.outputs[k].size(), kUntouched);
    // Only one triangle of a full matrix is read, and the other one is filled from it.
    if (matrix == 0) task.outputs[kCrossProduct][1] = kUntouched;
    ASSERT_EQ(task.run(fromSums, SsMethodFromSums | SsMethodFromSumsAlt), 0);
    expectEstimates(task, data, Reference(data));
  }
}

TYPED_TEST(Basic, PackedMatricesStandRowAfterRow) {
  using T = TypeParam;
  const struct {
    std::int32_t storage;
    std::vector<T> cells;
  } cases[] = {
      {SsMatrixStorage0, {11, 21, 31, 21, 22, 32, 31, 32, 33}},
      {SsMatrixStorage1, {11, 21, 22, 31, 32, 33, kUntouched, kUntouched, kUntouched}},
      {SsMatrixStorage2, {11, 21, 31, 22, 32, 33, kUntouched, kUntouched, kUntouched}},
  };
  for (const auto& c : cases) {
    Task<T> task(3);
    // The digits of each value name its row and column, so a cell in the wrong place can be read
    // off. The zeros above the diagonal must not reach the result.
    task.outputs[kCrossProduct] = {11, 0, 0, 21, 22, 0, 31, 32, 33};
    // Registered again, in case the assignment moved the array.
    task.task->crossProduct = task.outputs[kCrossProduct].data();
    task.task->covarianceStoragePtr = &c.storage;
    // W - W2 / W = 2 - 2 / 2, so the covariances are the cross products themselves.
    task.continueFrom(2, 2);  // the divisor is 1
    ASSERT_EQ(task.run(SsEstimateCovariance, SsMethodFromSums), 0);
    EXPECT_EQ(task.outputs[kCovariance], c.cells) << c.storage;
  }
}

// A task remembers the means it was given, as many as there were.
TYPED_TEST(Basic, MoreVariablesThanBefore) {
  using T = TypeParam;
  const Table<T> few = normalTable<T>(2, 20, false), many = normalTable<T>(40, 100, false);
  const Reference exact(many);
  Task<T> task(many.p);
  giveMeans(task, many, exact);
  // The task was made for 40 variables and sees 2 for one run, then 40 again. Its arrays are large
  // enough all along; only what it remembers has to grow.
  const void* const dimension = std::exchange(task.task->dimensionPtr, &few.p);
  ASSERT_EQ(task.run(few, SsEstimateCovariance, SsMethodRunningAlt), 0);
  task.task->dimensionPtr = dimension;
  Task<T> other(many.p);
  giveMeans(other, many, exact);
  other.continueFrom(0, 0);
  ASSERT_EQ(other.run(many.part(0, 50), SsEstimateCovariance, SsMethodRunningAlt), 0);
  std::ranges::copy(other.outputs[kCovariance], task.outputs[kCovariance].begin());
  // Fifty observations of weight 1, whose squares also sum to 50. The covariances come from the
  // other task, so this one continues a series that it never saw begin.
  task.continueFrom(50, 50);
  ASSERT_EQ(task.run(many.part(50, 100), SsEstimateCovariance, SsMethodRunningAlt), 0);
  expectEstimates(task, many, exact, SsEstimateCovariance);
}

TYPED_TEST(Basic, NullTaskAndNullServices) {
  using T = TypeParam;
  const auto basic = RUD_SS_ENTRY(T, Basic);
  const std::int32_t p = 1;
  EXPECT_EQ(basic(nullptr, SsEstimateMean, 0, SsMethodPlain, 0, nullptr), SsStatusNullTask);
  EXPECT_EQ(__nepdSSNewTask(nullptr, &p, nullptr, nullptr, nullptr, nullptr, nullptr, 0),
            SsStatusNullTask);
  Task<T> task(p);
  // The table is a temporary, but run() copied its observations, so the direct call below still
  // finds 1 and 3 and gives a mean of 2. It also has to manage without any thread services.
  ASSERT_EQ(task.run({p, {1, 3}}, SsEstimateSum, SsMethodPlain), 0);
  ASSERT_EQ(basic(task.task, SsEstimateMean, 0, SsMethodPlain, 0, nullptr), 0);
  EXPECT_EQ(task.outputs[kMean][0], 2);
}

TYPED_TEST(Basic, RefusesWhatDoesNotFitTogether) {
  using T = TypeParam;
  const std::int32_t zero = 0, most = INT32_MAX, both = 0x30000, other = 0x40000;
  // The lower half is 3, a valid number. Only a reader that honours the 64-bit flag sees that it
  // is too large.
  const std::int64_t big = std::int64_t{1} << 32 | 3;
  const struct {
    std::uint32_t method;
    std::uint64_t estimates;
    std::int32_t status;
    // Applied to the task after a successful run, so each case spoils just one thing; by default
    // nothing is changed.
    std::function<void(SSTask&)> change = [](SSTask&) {};
  } cases[] = {
      {0, SsEstimateMean, SsStatusBadMethod},
      {0x3, SsEstimateMean, SsStatusBadMethod},
      {0x202, SsEstimateMean, SsStatusBadMethod},
      {0x600, SsEstimateMean, SsStatusOk},
      {0x1, SsEstimateMinimum, SsStatusOk},
      {0x2, SsEstimateCentralMoment2, SsStatusNullRawMoment2,
       [](SSTask& t) { t.rawMoment2 = nullptr; }},
      {0x2, SsEstimateCovariance, SsStatusNullMean,
       [](SSTask& t) { t.mean = t.covariance = nullptr; }},
      {0x2, SsEstimateCentralSum2, SsStatusOk, [](SSTask& t) { t.rawMoment2 = nullptr; }},
      {0x1, SsEstimateCentralSum2, SsStatusNullRawMoment2,
       [](SSTask& t) { t.rawMoment2 = nullptr; }},
      {0x100, SsEstimateRawMoment2, SsStatusNullMean, [](SSTask& t) { t.mean = nullptr; }},
      {0x100, SsEstimateRawMoment2, sizeof(T) == 8 ? SsStatusNullMean : SsStatusNullRawMoment2,
       [](SSTask& t) { t.mean = t.rawMoment2 = nullptr; }},
      {0x200, SsEstimateSum, SsStatusBadMethod},
      {0x200, SsEstimateMean, SsStatusNullSum, [](SSTask& t) { t.sum = nullptr; }},
      {0x200, SsEstimateKurtosis, SsStatusNullCentralSum2,
       [](SSTask& t) { t.centralSum2 = nullptr; }},
      {0x200, SsEstimateMean, SsStatusNullAccumWeights,
       [](SSTask& t) { t.weights = t.observations; }},
      {0x2, SsEstimateMean, SsStatusBadObservationCount,
       [&](SSTask& t) { t.observationCountPtr = &zero; }},
      {0x2, SsEstimateMean, SsStatusBadObservationCount,
       [&](SSTask& t) { t.intWidthFlag = 1, t.observationCountPtr = &big; }},
      {0x2, SsEstimateMean, SsStatusNullObservations, [](SSTask& t) { t.observations = nullptr; }},
      {0x2, SsEstimateMean, SsStatusNullStorage,
       [](SSTask& t) { t.observationStoragePtr = nullptr; }},
      {0x2, SsEstimateMean, SsStatusBadStorage,
       [&](SSTask& t) { t.observationStoragePtr = &other; }},
      {0x2, SsEstimateMean, SsStatusOk, [&](SSTask& t) { t.observationStoragePtr = &both; }},
      {0x2, SsEstimateCovariance, SsStatusNullStorage,
       [](SSTask& t) { t.covarianceStoragePtr = nullptr; }},
      {0x1, SsEstimateCovariance, SsStatusBadDimension, [&](SSTask& t) { t.dimensionPtr = &zero; }},
      {0x1, SsEstimateCovariance, SsStatusBadDimension,
       [&](SSTask& t) { t.intWidthFlag = 1, t.dimensionPtr = &big; }},
      {0x1, SsEstimateCovariance, SsStatusNoMemory, [&](SSTask& t) { t.dimensionPtr = &most; }},
  };
  const Table<T> data = normalTable<T>(3, 20, false);
  for (const auto& c : cases) {
    Task<T> task(data.p);
    // Puts the observations in place for the run under test, which brings none of its own, and
    // leaves the means untouched for the check at the end.
    ASSERT_EQ(task.run(data, SsEstimateSum, SsMethodPlain), 0);
    c.change(*task.task);
    EXPECT_EQ(task.run(c.estimates, c.method), c.status)
        << std::hex << "method " << c.method << ", estimates " << c.estimates;
    if (c.status) {
      EXPECT_EQ(task.outputs[kMean][0], kUntouched);
    }
  }
}

// Only included variables may be reported, and a callback that throws finds everything unchanged.
TYPED_TEST(Basic, ReportsVariablesWithoutCorrelations) {
  using T = TypeParam;
  Table<T> data = normalTable<T>(4, 20, false);
  for (int i = 0; i < 20; ++i) data.x[i * 4 + 1] = data.x[i * 4 + 2] = 0;
  // Variables 1 and 2 are both constant zeros, but 1 is left out: exactly one report is expected,
  // with the index 2 that counts left-out variables too.
  data.included = {1, 0, 1, 1};
  Task<T> task(data.p);
  const std::uint32_t mode = rud_qor_kernel_GetMode();
  {
    const Reports reports([](ErrorContext&) -> std::int32_t { throw std::runtime_error("stop"); });
    const std::int64_t blocks = liveBlocks();
    // The exception passes through the library, which still has to release its memory, restore the
    // accuracy mode and leave the outputs alone.
    EXPECT_THROW(task.run(data, SsEstimateCorrelation, SsMethodRunning), std::runtime_error);
    EXPECT_EQ(liveBlocks(), blocks);
    EXPECT_EQ(rud_qor_kernel_GetMode() & VecModeAccuracyMask, mode & VecModeAccuracyMask);
    EXPECT_EQ(task.outputs[kMean][0], kUntouched);
  }
  const Reports reports;
  EXPECT_EQ(task.run(data, SsEstimateCorrelation, SsMethodRunning), 0);
  ASSERT_EQ(reports.list.size(), 1u);
  EXPECT_EQ(reports.list[0].index, 2);
  EXPECT_EQ(reports.list[0].code, VecStatusSingularity);
  // The diagonal holds the variance, here 0, and the correlation with variable 3 is then 0 / 0.
  EXPECT_EQ(task.at(kCorrelation, 2, 2), 0);
  EXPECT_TRUE(std::isnan(task.at(kCorrelation, 3, 2)));
}

// A mean that drifted by its roundings would follow the trend of the other variable.
TYPED_TEST(Basic, AConstantHasNoSpreadInPortionsOrOnThreads) {
  using T = TypeParam;
  // The ends of the portions, the number of threads and how many observations at the start have no
  // weight.
  const struct {
    std::vector<int> ends;
    int threads = 1, withoutWeight = 0;
  } cases[] = {{{100}}, {{1, 41, 49, 100}}, {{30011}, 7}, {{4500, 11011}, 3}, {{20011}, 4, 6000}};
  const Reports reports;
  for (const auto& c : cases) {
    for (const double constant : {1.0, 0.1, 7.3, 1.7e9 + 0.3}) {
      Table<T> data = tableOf<T>(c.ends.back(), [=](int i) {
        // The second variable rises steadily, so even a tiny drift in the mean of the first would
        // show up as a covariance between the two.
        return std::array{constant, 1.0 * i};
      });
      // Without such observations the loop ends at once and the table stays unweighted; otherwise
      // the weights are 0 up to the limit and 1 from there.
      for (int i = 0; c.withoutWeight && i < data.n(); ++i)
        data.weights.push_back(i >= c.withoutWeight);
      for (const std::uint64_t estimates : {kEverything, SsEstimateCorrelation | SsEstimateSum}) {
        for (const int bytes : widths()) {
          SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", constant " << constant);
          const LimitedWidth width(bytes);
          setThreadCount(c.threads);
          Task<T> task(data.p);
          task.continueFrom(0, 0);
          for (int first = 0; const int end : c.ends) {
            // The exchange returns the old start and moves it on: the ends 1, 41, 49 and 100 give
            // 0 to 1, 1 to 41, 41 to 49 and 49 to 100.
            const Table<T> portion = data.part(std::exchange(first, end), end);
            ASSERT_EQ(task.run(portion, estimates, SsMethodRunning, kParallelThreads), 0);
          }
          // Exact on purpose, also for 0.1 and 7.3, which have no finite binary form: one rounding
          // in the mean would make the variance differ from 0.
          EXPECT_EQ(task.outputs[kMean][0], T(constant));
          EXPECT_EQ(task.at(kCorrelation, 0, 0), 0);
          EXPECT_TRUE(std::isnan(task.at(kCorrelation, 1, 0)));
          // Skewness divides by the variance of 0, but only when it is asked for. In the other
          // round the output keeps kUntouched, which is a number.
          EXPECT_EQ(std::isnan(task.outputs[kSkewness][0]), estimates == kEverything);
        }
      }
    }
  }
  setThreadCount(4);
}

TYPED_TEST(Basic, KnownAnswers) {
  using T = TypeParam;
  const T nan = std::numeric_limits<T>::quiet_NaN();
  // By hand: weights 2 and 1 on the values 1 and 4 give the mean 6 / 3 = 2, the central sum 2 * 1
  // + 1 * 4 = 6 and the divisor 3 - (4 + 1) / 3. For 0, 0 and 3e7 the variance is 3e14; its cube,
  // 2.7e43, is too large for a float, though the skewness is only 0.385.
  const struct {
    const char* name;
    Table<T> data;
    std::uint32_t method;
    int estimate;
    double expected;
    double givenMean = 0;
  } cases[] = {
      {"weights that start with 0 hide their values",
       {1, {nan, 7, 1, 4}, {0, 0, 2, 1}},
       2,
       kMean,
       2},
      {"the same by sums", {1, {nan, 7, 1, 4}, {0, 0, 2, 1}}, 1, kMean, 2},
      {"their squares count too", {1, {5, 7, 1, 4}, {0, 0, 2, 1}}, 2, kCentral2, 6 / (3 - 5 / 3.0)},
      {"the cube of the variance leaves single precision",
       {1, {0, 0, 3e7}},
       2,
       kSkewness,
       0.38490017945975052},
      {"a given mean", {1, {1, 3}}, 0x100, kCentral2, 2, 2},
      {"a given mean that isn't the data's", {1, {1, 3}}, 0x100, kCentral2, 4, 1},
      {"a large given mean", {1, {T(1e6), T(1e6 + 1), T(1e6 + 2)}}, 0x100, kCovariance, 1, 1e6 + 1},
      {"a sum with given means", {1, {1, 3}}, 0x100, kSum, 4, 2},
  };
  for (const auto& c : cases) {
    Task<T> task(1);
    // Matters only to the cases with a given mean. For 1 and 3 about a mean of 1 the central sum
    // is 0 + 4, and the divisor stays 1, so 4 is expected.
    task.outputs[kMean][0] = static_cast<T>(c.givenMean);
    ASSERT_EQ(task.run(c.data, kBits[c.estimate], c.method), 0);
    EXPECT_NEAR(task.outputs[c.estimate][0], c.expected, 1e-6 * c.expected) << c.name;
  }
}

// 41 times its reciprocal is below 1 in single precision, 49 times in double.
TYPED_TEST(Basic, ObservationsWithoutWeightLeaveTheMeanAlone) {
  using T = TypeParam;
  for (const T weight : {41, 49}) {
    // One observation counts and 3999 follow without weight. If each of those scaled the mean by a
    // factor just below 1, the losses would add up far beyond the single epsilon allowed.
    Table<T> data = {1, std::vector<T>(4000, 1000), std::vector<T>(4000, 0)};
    data.weights[0] = weight;
    Task<T> task(data.p);
    ASSERT_EQ(task.run(data, SsEstimateMean, SsMethodRunning), 0);
    EXPECT_NEAR(task.outputs[kMean][0], 1000, 1000 * std::numeric_limits<T>::epsilon()) << weight;
  }
}

// After 2^24 observations in single precision a plain sum of ones stands still.
TEST(BasicSingle, LongSeriesDoNotStandStill) {
  // Either way the series grows by 2^18 observations: in one portion of weight 1, or in 128
  // portions of weight 2^-14. The second one adds only 1/8 to a sum of 1024 each time.
  const struct {
    int portion;
    float weight;
  } cases[] = {{1 << 18, 1}, {1 << 11, 0x1p-14f}};
  for (const auto& c : cases) {
    Table<float> data = normalTable<float>(1, c.portion, false);
    if (c.weight != 1) data.weights.assign(c.portion, c.weight);
    const Reference exact(data);
    for (const std::uint32_t method : {SsMethodRunning, SsMethodPlain}) {
      SCOPED_TRACE(testing::Message() << "portions of " << c.portion << ", method " << method);
      Task<float> task(1);
      const auto run = [&] {
        ASSERT_EQ(task.run(data, SsEstimateCentralMoment2 | SsEstimateCovariance, method), 0);
      };
      task.continueFrom(0, 0);
      run();
      // As if the portion had come again and again.
      task.continueFrom(0x1p24f * c.weight, 0x1p24f * c.weight * c.weight);
      // One portion reached the task above; from here the weights claim 2^24 observations with the
      // same mean and spread.
      for (int i = 0; i < 1 << 18; i += c.portion) run();
      // Both sums are exact in single precision, so no weight may get lost.
      EXPECT_EQ(task.accumulated[0], (0x1p24f + 0x1p18f) * c.weight);
      EXPECT_NEAR(task.outputs[kMean][0], static_cast<double>(exact.mean(0)), 1e-4);
      for (const int k : {kCentral2, kCovariance}) {
        // Repeating a portion keeps its mean and changes the variance only through the divisor, by
        // about 1 part in 2048 for the shorter one, which the tolerance allows for.
        EXPECT_NEAR(task.outputs[k][0], static_cast<double>(exact.value(kCentral2, 0)), 1e-3) << k;
      }
    }
  }
}

// The sums of the first portion don't tell how many observations it had.
TEST(BasicSingle, LongPortionAfterWeightsWhoseSquaresUnderflow) {
  // The square of 1e-25 is zero in single precision, so the first portion leaves a positive sum of
  // weights beside a zero sum of squares. The 2^20 values of 0.7 then decide the mean, and their
  // sum must not lose digits for want of a count.
  const Table<float> first = {1, {1}, {1e-25f}}, data = {1, std::vector(1 << 20, 0.7f)};
  Task<float> task(1);
  task.continueFrom(0, 0);
  ASSERT_EQ(task.run(first, SsEstimateMean, SsMethodPlain), 0);
  ASSERT_EQ(task.run(data, SsEstimateMean, SsMethodPlain), 0);
  EXPECT_NEAR(task.outputs[kMean][0], 0.7, 1e-4);
}

}  // namespace
}  // namespace rud
