// For the basic estimates: what a computation keeps while it reads observations.
#pragma once

#include <concepts>

#include "core/memory.h"
#include "include/rud/stats.h"
#include "stats/task_access.h"
#include "stats/weights.h"

namespace rud {

// The estimates in the order in which missing outputs are reported. The first seven are also what
// is kept of each variable while observations come in: weighted means of its powers, and sums of
// the powers of its deviations from the mean. The sum that goes with estimate k is kSum + k.
enum Estimate {
  kMean,
  kRaw2,
  kRaw3,
  kRaw4,
  kCentral2,
  kCentral3,
  kCentral4,
  kCovariance,
  kCorrelation,
  kKurtosis,
  kSkewness,
  kVariation,
  kSum,
  kCrossProduct = kSum + 7,
  kImpossible,  // what a method cannot compute
  kKept = kCovariance
};

// A set of estimates, one bit each.
using Estimates = std::uint32_t;
constexpr Estimates of(std::convertible_to<int> auto... estimates) {
  return ((Estimates{1} << estimates) | ... | 0);
}
constexpr bool has(Estimates set, int estimate) { return set >> estimate & 1; }

// Deviations are taken from the mean so far, not at all, or from means that the caller knows. The
// last one has no observations.
enum class Method { running, plain, givenMeans, fromSums };

// What is kept at a level from 0 to 3. A higher level serves more estimates.
constexpr Estimates keptAt(Method method, int level) {
  constexpr Estimates kept[][4] = {
      {0x01, 0x11, 0x13, 0x7F}, {0x01, 0x03, 0x07, 0x0F}, {0x11, 0x31, 0x71, 0x7F}};
  return kept[static_cast<int>(method)][level];
}

// Variables are worked on by the cache line.
template <class T>
constexpr Index kLine = 64 / sizeof(T);

// One set of observations. Means are 0 and sums are empty while there are none.
template <class T>
struct Accumulators {
  T* weights;        // their sum W and the sum of their squares
  T* values[kKept];  // null when not kept
  // The sum of w * (x_r - mean_r) * (x_c - mean_c) is at r * width + c for c <= r. Null when no
  // estimate needs it.
  T* products;
  T* pairs;  // scratch: the factors of the products while they are summed
};

// What all blocks of observations have in common.
template <class T>
struct Job {
  Index p, n;
  const T* x;
  Steps steps;
  const T* weights;  // null: all are 1
  const T* means;    // those the caller knows
  Method method;
  int level;
  bool products;

  bool inPieces;  // see kPieceLength

  // One set for each block of observations, and another one for each when they go in pieces.
  T* memory;
  Index width;  // p, filled up to whole lines
  std::int64_t setSize() const;
  Accumulators<T> set(std::int32_t number) const;
};

// Whether the running method has seen one value of variable j and no other, as far as the set can
// tell. The mean is that value then, and a rounding of it would pass for a spread.
template <class T>
bool isConstant(const Job<T>& job, const Accumulators<T>& set, Index j) {
  if (job.method != Method::running) return false;
  if (set.products) return set.products[j * job.width + j] == 0;
  return set.values[kCentral2] && set.values[kCentral2][j] == 0;
}

// The few places where the precisions round in another order.
inline double meanOf(double sum, double weight) { return sum / weight; }
inline float meanOf(float sum, float weight) { return perWeight(sum, weight); }
inline double secondSum(double moment, double W, double W2) { return moment * (W - W2 / W); }
inline float secondSum(float moment, float W, float W2) {
  return moment * perWeight(W * W - W2, W);
}
inline double productSum(double correlation, double deviations, double divisor) {
  return correlation * deviations * divisor;
}
inline float productSum(float correlation, double deviations, float divisor) {
  return static_cast<float>(double{correlation} * divisor * deviations);
}

template <class T>
void clear(const Job<T>& job, const Accumulators<T>& set);
// Adds the observations of one set to another.
template <class T>
void merge(const Job<T>& job, const Accumulators<T>& from, const Accumulators<T>& into);

// Set b receives block b; block 0 continues what the set holds.
template <class T>
void accumulateBlock(const Job<T>& job, std::int32_t block, std::int32_t blockCount);

template <class T>
T* outputOf(const SSTask& task, int estimate);

// The output from which a series continues kept value k: its sum, its estimate, or null.
template <class T>
const T* sourceOf(const SSTask& task, Estimates needed, int k) {
  return has(needed, kSum + k) ? outputOf<T>(task, kSum + k)
         : has(needed, k)      ? outputOf<T>(task, k)
                               : nullptr;
}

// What the outputs can't give back to the next portion, as the task remembers it. Each is null
// where the outputs do, or where the task's memory is of another series.
template <class T>
struct Memo {
  const T* means;  // those that were given last
  const T* sums[kKept];
  const T* products;  // at r * p + c
};
template <class T>
Memo<T> recall(const SSTask& task, Estimates needed, const Job<T>& job, const T* weights);

template <class T>
class NewMemo {
 public:
  // Before the outputs are written. False when memory is short.
  bool take(const SSTask& task, Estimates needed, const Job<T>& job, const Accumulators<T>& set);
  // After they are.
  void leaveWith(SSTask& task, Estimates needed, const Job<T>& job, const T* weights);

 private:
  Block<T> buffer_;
};

// Turns a set into the task's outputs, and outputs back into a set that can be continued. Products
// have width numbers in a row. From sums, the set's values and products are the task's own, and
// pairs has room for p numbers.
template <class T>
void write(const SSTask& task, Estimates needed, Method method, Index p, Index width,
           const Accumulators<T>& set);
template <class T>
void restore(const SSTask& task, Estimates needed, const Job<T>& job, const Accumulators<T>& set);

}  // namespace rud
