// What a task remembers of a series from one portion to the next, beside the caller's arrays.

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "stats/basic.h"
#include "vecmath/lanes/bits.h"

namespace rud {
namespace {

// The start of SSTask::basicBuffer. Room for p given means, p second and p third central sums
// follows, and then the p * p products if it has them.
struct Head {
  std::uint64_t stamp;  // of the sums
  std::int32_t p;
  std::uint8_t realSize;
  bool hasMeans, hasProducts;
};
static_assert(sizeof(Head) == 16);

// Whether variances say too little about their sums: nearly all the weight lies on one observation,
// or the squares of the weights underflow.
template <class T>
bool divisorIsLost(const T* weights) {
  using Limits = std::numeric_limits<T>;
  const T square = weights[0] * weights[0];
  return !(square - weights[1] > std::max(square / 1024, Limits::min() / Limits::epsilon()));
}

// Tells one state of one series from all others by what the caller's arrays hold: several series
// may take turns on a task, with the same weights too.
template <class T>
std::uint64_t stampOf(const SSTask& task, Estimates needed, const Job<T>& job, const T* weights) {
  std::uint64_t stamp = keptAt(job.method, job.level) << 2 | static_cast<int>(job.method);
  const auto add = [&](T value) {
    // Each is mixed on its own, so that none waits for the one before.
    const std::uint64_t word = bits(value), mixed = (word ^ word >> 32) * 0x9E3779B97F4A7C15;
    stamp = 5 * stamp + (mixed ^ mixed >> 32);
  };
  add(weights[0]);
  add(weights[1]);
  for (int k = job.method == Method::givenMeans ? kRaw2 : kMean; k < kKept; ++k) {
    const T* values = sourceOf<T>(task, needed, k);
    for (Index j = 0; values && j < job.p; ++j) {
      if (isIncluded(task, j)) add(values[j]);
    }
  }
  return stamp;
}

template <class T>
const Head* headOf(const SSTask& task, Index p) {
  const auto* head = static_cast<const Head*>(task.basicBuffer);
  return head && head->p == p && head->realSize == sizeof(T) ? head : nullptr;
}

}  // namespace

template <class T>
Memo<T> recall(const SSTask& task, Estimates needed, const Job<T>& job, const T* weights) {
  Memo<T> memo{};
  const Head* head = headOf<T>(task, job.p);
  if (!head) return memo;
  const T* numbers = reinterpret_cast<const T*>(head + 1);
  if (head->hasMeans) memo.means = numbers;
  if (head->stamp != stampOf(task, needed, job, weights)) return memo;
  if (!sourceOf<T>(task, needed, kCentral2) || divisorIsLost(weights)) {
    memo.sums[kCentral2] = numbers + job.p;
  }
  if (!sourceOf<T>(task, needed, kCentral3)) memo.sums[kCentral3] = numbers + 2 * job.p;
  if (head->hasProducts) memo.products = numbers + 3 * job.p;
  return memo;
}

template <class T>
bool NewMemo<T>::take(const SSTask& task, Estimates needed, const Job<T>& job,
                      const Accumulators<T>& set) {
  const bool lost = task.accumWeights && divisorIsLost(set.weights);
  const auto hasNoOutput = [&](int k) {
    return task.accumWeights && set.values[k] && !sourceOf<T>(task, needed, k);
  };
  const bool meansGiven = job.method == Method::givenMeans;
  if (!meansGiven && !lost && !hasNoOutput(kCentral2) && !hasNoOutput(kCentral3)) return true;

  const Index p = job.p;
  const bool products = lost && job.products;
  const std::int64_t count = (std::int64_t{3} + (products ? p : 0)) * p;
  buffer_ = Block<T>::takeZeroed(sizeof(Head) / sizeof(T) + count);
  if (!buffer_) return false;
  // Given means outlast computations by other methods.
  const Head* before = headOf<T>(task, p);
  const T* means = meansGiven                   ? job.means
                   : before && before->hasMeans ? reinterpret_cast<const T*>(before + 1)
                                                : nullptr;
  Head* head = reinterpret_cast<Head*>(buffer_.get());
  *head = {0, static_cast<std::int32_t>(p), sizeof(T), means != nullptr, products};
  T* next = reinterpret_cast<T*>(head + 1);
  for (const T* numbers :
       std::initializer_list<const T*>{means, set.values[kCentral2], set.values[kCentral3]}) {
    if (numbers) std::copy_n(numbers, p, next);
    next += p;
  }
  for (Index r = 0; products && r < p; ++r) {
    std::copy_n(set.products + r * job.width, r + 1, next + r * p);
  }
  return true;
}

template <class T>
void NewMemo<T>::leaveWith(SSTask& task, Estimates needed, const Job<T>& job, const T* weights) {
  if (!buffer_) return;
  reinterpret_cast<Head*>(buffer_.get())->stamp = stampOf(task, needed, job, weights);
  rud_serv_deallocate(std::exchange(task.basicBuffer, buffer_.release()));
}

template Memo<float> recall(const SSTask&, Estimates, const Job<float>&, const float*);
template Memo<double> recall(const SSTask&, Estimates, const Job<double>&, const double*);
template class NewMemo<float>;
template class NewMemo<double>;

}  // namespace rud
