// The basic estimates: what was asked for, what that needs, and what it is computed from.

#include "stats/basic.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "core/memory.h"
#include "stats/method.h"

namespace rud {
namespace {

// Computes the basic estimates of one task, either from observations or from sums that the caller
// supplies. A table ties each estimate to its request bit, its output pointer in the task and the
// estimates it depends on; estimate() closes the request over those dependencies, checks pointers
// and sizes, then goes one of two ways. Observations are split into blocks that threads accumulate
// into separate sets, which are merged and written out; given sums go straight to write. A series
// that runs over several calls keeps its state in the task's outputs and accumulated weights, so
// these are read back before they are overwritten.
struct Properties {
  std::uint64_t bit;
  void* SSTask::*output;
  std::int32_t nullStatus;
  // What else it is computed from when there are observations, what the plain method adds to that,
  // and what it is computed from when sums are given.
  Estimates needs, plainNeeds, fromSumsNeeds;
};

constexpr Estimates kToOrder2 = of(kMean, kRaw2), kToOrder3 = kToOrder2 | of(kRaw3),
                    kToOrder4 = kToOrder3 | of(kRaw4);

// Rows are looked up by their Estimate value, so they must stand in the order of the enum. That
// order also decides which missing output is reported first.
constexpr Properties kProperties[] = {
    {SsEstimateMean, &SSTask::mean, SsStatusNullMean, 0, 0, of(kSum)},
    {SsEstimateRawMoment2, &SSTask::rawMoment2, SsStatusNullRawMoment2, 0, 0, of(kSum + kRaw2)},
    {SsEstimateRawMoment3, &SSTask::rawMoment3, SsStatusNullRawMoment3, 0, 0, of(kSum + kRaw3)},
    {SsEstimateRawMoment4, &SSTask::rawMoment4, SsStatusNullRawMoment4, 0, 0, of(kSum + kRaw4)},
    {SsEstimateCentralMoment2, &SSTask::centralMoment2, SsStatusNullCentralMoment2, kToOrder2, 0,
     of(kSum + kCentral2)},
    {SsEstimateCentralMoment3, &SSTask::centralMoment3, SsStatusNullCentralMoment3, kToOrder3, 0,
     of(kSum + kCentral3)},
    {SsEstimateCentralMoment4, &SSTask::centralMoment4, SsStatusNullCentralMoment4, kToOrder4, 0,
     of(kSum + kCentral4)},
    {SsEstimateCovariance, &SSTask::covariance, SsStatusNullCovariance, of(kMean), 0,
     of(kCrossProduct)},
    {SsEstimateCorrelation, &SSTask::correlation, SsStatusNullCorrelation, of(kMean), 0,
     of(kCrossProduct)},
    {SsEstimateKurtosis, &SSTask::kurtosis, SsStatusNullKurtosis,
     kToOrder4 | of(kCentral2, kCentral4), 0, of(kMean, kCentral2, kCentral4)},
    {SsEstimateSkewness, &SSTask::skewness, SsStatusNullSkewness,
     kToOrder3 | of(kCentral2, kCentral3), 0, of(kMean, kCentral2, kCentral3)},
    {SsEstimateVariation, &SSTask::variation, SsStatusNullVariation, kToOrder2 | of(kCentral2), 0,
     of(kMean, kCentral2)},
    {SsEstimateSum, &SSTask::sum, SsStatusNullSum, 0, 0, 0},
    {SsEstimateRawSum2, &SSTask::rawSum2, SsStatusNullRawSum2, 0, 0, 0},
    {SsEstimateRawSum3, &SSTask::rawSum3, SsStatusNullRawSum3, 0, 0, 0},
    {SsEstimateRawSum4, &SSTask::rawSum4, SsStatusNullRawSum4, 0, 0, 0},
    {SsEstimateCentralSum2, &SSTask::centralSum2, SsStatusNullCentralSum2, of(kMean), kToOrder2, 0},
    {SsEstimateCentralSum3, &SSTask::centralSum3, SsStatusNullCentralSum3, of(kMean), kToOrder3, 0},
    {SsEstimateCentralSum4, &SSTask::centralSum4, SsStatusNullCentralSum4, of(kMean), kToOrder4, 0},
    {SsEstimateCrossProduct, &SSTask::crossProduct, SsStatusNullCrossProduct, of(kMean), 0, 0},
};
// Catches a row too few or too many, but not two rows that changed places.
static_assert(std::size(kProperties) == kImpossible);

constexpr std::uint32_t kFromSums = SsMethodFromSums | SsMethodFromSumsAlt;

// Every estimate that the requested ones need, themselves included.
Estimates needsOf(std::uint64_t requested, std::uint32_t method) {
  Estimates needed = 0;
  for (int k = 0; k < kImpossible; ++k) {
    if (!(requested & kProperties[k].bit)) continue;
    // Sums that are given can't be asked for as results as well, so such a request becomes
    // kImpossible.
    const bool given = (method & kFromSums) && k >= kSum;
    needed |= given ? of(kImpossible) : of(k);
  }
  // Repeats until nothing new turns up, which must happen because the set only grows. From sums,
  // skewness first brings in the mean and central moments 2 and 3, and the next round brings in
  // the sums behind those three.
  for (Estimates before = 0; before != needed;) {
    before = needed;
    for (int k = 0; k < kImpossible; ++k) {
      if (!has(before, k)) continue;
      const Properties& estimate = kProperties[k];
      needed |= method & kFromSums ? estimate.fromSumsNeeds : estimate.needs;
      if (method & SsMethodPlain) needed |= estimate.plainNeeds;
    }
  }
  return needed;
}

// The status of the first estimate whose output is missing.
std::int32_t findMissing(const SSTask& task, Estimates needed) {
  for (int k = 0; k < kImpossible; ++k) {
    if (has(needed, k) && !(task.*kProperties[k].output)) return kProperties[k].nullStatus;
  }
  // Reached only when no needed output is null, so a null pointer is reported ahead of a bad
  // method.
  return has(needed, kImpossible) ? SsStatusBadMethod : SsStatusOk;
}

// An estimate that is continued lives in the task's outputs. Where something kept has no needed
// output, one that is there is filled too; the second and third central sums can also be had from
// the raw moments. Fails when a needed estimate depends on what is lost.
std::int32_t keepState(const SSTask& task, Method method, Estimates kept, bool continued,
                       Estimates& needed) {
  // Looks at needed by reference, so outputs added for a lower k count as stored when a higher k
  // is examined.
  const auto stored = [&](int k) { return has(needed, k) || has(needed, kSum + k); };
  // Means that the caller gives are input, not state to be kept, so the search then starts after
  // them.
  for (int k = method == Method::givenMeans ? kRaw2 : kMean; k < kKept; ++k) {
    if (!has(kept, k)) continue;
    std::int32_t lost = SsStatusOk;
    if (method == Method::running && k >= kCentral2) {
      const bool third = stored(kCentral3) || (stored(kRaw2) && stored(kRaw3));
      const bool second = stored(kCentral2) || stored(kRaw2);
      // A later test overwrites an earlier one: if the third sum, the second sum and the mean are
      // all lost, the mean is reported.
      if (k == kCentral4 && !third) lost = SsStatusNullCentralSum3;
      if (k >= kCentral3 && !second) lost = SsStatusNullCentralSum2;
      if (!stored(kMean)) lost = SsStatusNullMean;
    }
    if (stored(k)) {
      // Only a continued series has to read the old state back; a fresh one can compute the value
      // without it.
      if (lost && continued) return lost;
    } else if (!lost) {
      // The sum is preferred to the estimate, the same preference that sourceOf has when it reads
      // the state back.
      if (task.*kProperties[kSum + k].output) {
        needed |= of(kSum + k);
      } else if (task.*kProperties[k].output) {
        needed |= of(k);
      }
    }
  }
  return SsStatusOk;
}

// Gives a block at least 8192 units of work and 16 observations, with no more blocks than threads
// and never fewer than one. For n = 1000, p = 10 and 8 threads, the work of 10000 makes one block;
// with products it is 100000, which would allow 12, so the threads limit it to 8.
std::int32_t blockCount(std::int64_t n, std::int64_t p, bool products, std::int32_t threads) {
  std::int64_t work = n * p;  // below 2^62
  if (products && __builtin_mul_overflow(work, p, &work)) work = INT64_MAX;
  return static_cast<std::int32_t>(
      std::max<std::int64_t>(1, std::min({std::int64_t{threads}, work >> 13, n >> 4})));
}

template <class T>
std::int32_t fromObservations(SSTask& task, Estimates needed, Method method, Index p, Index n,
                              bool rows, Threads threads) {
  Job<T> job{};
  job.p = p;
  job.n = n;
  job.x = static_cast<const T*>(task.observations);
  // The layouts are the same for one variable.
  job.steps = stepsOf(rows && p > 1, p, n);
  job.weights = static_cast<const T*>(task.weights);
  job.means = static_cast<const T*>(task.mean);
  job.method = method;
  job.products = needed & of(kCovariance, kCorrelation, kCrossProduct);
  // Shifting by kSum lays each sum over the estimate it belongs to: the third central sum, bit 17,
  // becomes bit 5, kCentral3. The mask drops everything that isn't a kept value, the cross product
  // included.
  const Estimates values = (needed | needed >> kSum) & (of(kKept) - 1);
  // Values that the method can't keep at any level are masked out, or the search for a level would
  // run past the last one. The running method needs level 1 for kCentral2 alone, but level 2 once
  // kRaw2 is wanted.
  const Estimates all = keptAt(method, 3);
  while (values & all & ~keptAt(method, job.level)) ++job.level;

  T* const accumulated = static_cast<T*>(task.accumWeights);
  const bool continued = accumulated && accumulated[0] > 0;
  if (accumulated) {
    const Estimates kept = keptAt(method, job.level);
    if (const auto status = keepState(task, method, kept, continued, needed)) return status;
  }

  const std::int32_t blocks = blockCount(n, p, job.products, threads.count());
  // What remains for one block when the others have n / blocks each: 10 observations in 3 blocks
  // leave 4.
  const Index longest = n - n / blocks * (blocks - 1);
  // As many observations of one weight would have these sums. A NaN where the squares underflow.
  const T earlier = continued ? accumulated[0] * accumulated[0] / accumulated[1] : 0;
  // The first test isn't redundant: when earlier is a NaN the second comparison is false, and the
  // length of the block alone decides.
  job.inPieces = std::is_same_v<T, float> &&
                 (longest > kPieceLength || earlier + static_cast<T>(longest) > kPieceLength);
  // For doubles a line holds 8 numbers, so p = 10 gives a width of 16.
  job.width = (p + kLine<T> - 1) / kLine<T> * kLine<T>;
  const auto memory = Block<T>::take(blocks, job.inPieces ? 2 : 1, job.setSize());
  if (!memory) return SsStatusNoMemory;
  job.memory = memory.get();

  const Accumulators<T> total = job.set(0);
  clear(job, total);
  if (accumulated) std::copy_n(accumulated, 2, total.weights);
  // Must follow clear, which would wipe the restored values, and precede the blocks, since block 0
  // goes on from this set.
  if (continued) restore(task, needed, job, total);
  threads.runBlocks(blocks, [&](std::int32_t block) { accumulateBlock(job, block, blocks); });
  // Merging in block order keeps the rounding independent of which thread finished first.
  for (std::int32_t b = 1; b < blocks; ++b) merge(job, job.set(b), total);

  NewMemo<T> memo;
  // Comes before write, so running out of memory here returns before the results and the new
  // weights are stored.
  if (!memo.take(task, needed, job, total)) return SsStatusNoMemory;
  write(task, needed, method, p, job.width, total);
  if (accumulated) std::copy_n(total.weights, 2, accumulated);
  memo.leaveWith(task, needed, job, total.weights);
  return SsStatusOk;
}

template <class T>
std::int32_t fromSums(const SSTask& task, Estimates needed, Index p, T n) {
  // With unit weights, the sum of the weights and the sum of their squares are both n.
  T weights[] = {n, n};
  if (task.accumWeights) std::copy_n(static_cast<const T*>(task.accumWeights), 2, weights);
  const auto scratch = Block<T>::take(p);
  if (!scratch) return SsStatusNoMemory;
  // The products are the task's own matrix, p numbers to a row without padding, hence p as the
  // width passed to write.
  Accumulators<T> given{weights, {}, outputOf<T>(task, kCrossProduct), scratch.get()};
  for (int k = 0; k < kKept; ++k) {
    if (has(needed, kSum + k)) given.values[k] = outputOf<T>(task, kSum + k);
  }
  write(task, needed, Method::fromSums, p, p, given);
  return SsStatusOk;
}

template <class T>
std::int32_t estimate(SSTask& task, std::uint64_t requested, std::uint32_t method,
                      Threads threads) {
  constexpr std::uint32_t kAccumulating = SsMethodPlain | SsMethodRunning | SsMethodRunningAlt;
  const bool sumsGiven = method & kFromSums, meansGiven = method & SsMethodRunningAlt;
  // Exactly one way of computing must be chosen. The two flags for given sums count once together,
  // but either of them with an accumulating method makes 2 and is refused.
  if (std::popcount(method & kAccumulating) + sumsGiven != 1) return SsStatusBadMethod;

  Estimates needed = needsOf(requested, method);
  if (meansGiven && std::is_same_v<T, double>) needed |= of(kMean);
  if (const auto status = findMissing(task, needed)) return status;
  // For doubles findMissing has already seen to this, as the mean was added to the needed set.
  if (meansGiven && !task.mean) return SsStatusNullMean;

  const void* count = task.observationCountPtr;
  bool rows = false;
  if (sumsGiven) {
    // A count can replace the accumulated weights only if all weights are 1, so it isn't accepted
    // when the task has weights.
    if (!task.accumWeights && (!count || task.weights)) return SsStatusNullAccumWeights;
  } else {
    if (!count || integerAt(task, count) < 1) return SsStatusBadObservationCount;
    if (!task.observations) return SsStatusNullObservations;
    if (const auto status = readStorageBits(task, task.observationStoragePtr, rows)) return status;
  }
  if ((has(needed, kCrossProduct) && !task.crossProductStoragePtr) ||
      (has(needed, kCovariance) && !task.covarianceStoragePtr) ||
      (has(needed, kCorrelation) && !task.correlationStoragePtr)) {
    return SsStatusNullStorage;
  }
  const std::int64_t p = integerAt(task, task.dimensionPtr);
  // The count may be null when sums come with accumulated weights, so it isn't read then.
  const bool counted = !sumsGiven || !task.accumWeights;
  const std::int64_t n = counted ? integerAt(task, count) : 0;
  // These limits keep n * p below 2^62, which blockCount relies on.
  if (p < 1 || p > INT32_MAX) return SsStatusBadDimension;
  if (n > INT32_MAX) return SsStatusBadObservationCount;

  if (sumsGiven) return fromSums<T>(task, needed, p, static_cast<T>(n));
  return fromObservations<T>(task, needed,
                             meansGiven               ? Method::givenMeans
                             : method & SsMethodPlain ? Method::plain
                                                      : Method::running,
                             p, n, rows, threads);
}

}  // namespace

template <class T>
T* outputOf(const SSTask& task, int estimate) {
  return static_cast<T*>(task.*kProperties[estimate].output);
}
// The table is private to this file, so other files can only link to these two instantiations.
template float* outputOf(const SSTask&, int);
template double* outputOf(const SSTask&, int);

}  // namespace rud

RUD_SS_METHOD(Basic, estimate);
