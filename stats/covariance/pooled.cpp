// Means and covariances of groups of observations, and the covariance within all groups.
//
// A worker sums one group at a time, member after member, and adds the result to the pool. Sums are
// in double for both precisions: in float they would stand still over many observations, and the
// variance of 1000 +- 1 would cancel to 0.

#include <algorithm>
#include <span>
#include <utility>

#include "core/memory.h"
#include "stats/covariance/matrix_storage.h"
#include "stats/method.h"

namespace rud {
namespace {

// Up to so many observations, of all groups together, products are summed as they are and centred
// at the end. Beyond, they are taken about a running mean.
constexpr Index kMostForRawSums = 200000;
// Up to so many variables one thread does all the work.
constexpr Index kMostForOneThread = 10;
// So many members go into a cell of the products between its load and its store.
constexpr Index kBatch = 8;
// A group's members lie scattered, so their values are asked for so many members ahead.
constexpr Index kAhead = 16;
constexpr Index kCacheLine = 64;

// A covariance brings its mean with it.
struct Wanted {
  explicit Wanted(std::uint64_t estimates)
      : pooledCovariance(estimates & SsEstimatePooledCovariance),
        groupCovariances(estimates & SsEstimateGroupCovariance),
        pooledMean(pooledCovariance || estimates & SsEstimatePooledMean),
        groupMeans(groupCovariances || estimates & SsEstimateGroupMean) {}

  bool pooledCovariance, groupCovariances, pooledMean, groupMeans;
};

std::int32_t checkFields(const SSTask& task, Wanted wanted) {
  if (!task.observationStoragePtr) return SsStatusNullStorage;
  if (!(wordAt(task, task.observationStoragePtr) & (SsStorageRows | SsStorageColumns))) {
    return SsStatusBadStorage;
  }
  if (!task.groupIndices) return SsStatusNullGroupIndices;
  if (wanted.pooledMean && !task.pooledMean) return SsStatusNullPooledMean;
  if (wanted.pooledCovariance && !task.pooledCovStoragePtr) return SsStatusNullStorage;
  if (wanted.pooledCovariance && !task.pooledCovariance) return SsStatusNullPooledCovariance;
  if (wanted.groupMeans && !task.groupSelector) return SsStatusNullGroupIndices;
  if (wanted.groupMeans && !task.groupMeans) return SsStatusNullGroupMeans;
  if (wanted.groupCovariances && !task.groupCovStoragePtr) return SsStatusNullStorage;
  if (wanted.groupCovariances && !task.groupCovariances) return SsStatusNullGroupCovariances;
  return SsStatusOk;
}

// ---- Who belongs to which group ----

class Groups {
 public:
  // Checks the group numbers and the selector, and lists the members.
  std::int32_t read(const SSTask& task, Index n) {
    const auto groupOf = [&](Index i) { return wordAt(task, task.groupIndices, i); };
    std::int32_t least = 0, last = 0;
    for (Index i = 0; i < n; ++i) {
      least = std::min(least, groupOf(i));
      last = std::max(last, groupOf(i));
    }
    if (least < 0) return SsStatusBadGroupIndices;
    if (last == INT32_MAX) return SsStatusNoMemory;
    count_ = last + 1;
    const auto mark = [&](Index g) {
      return task.groupSelector ? wordAt(task, task.groupSelector, g) : 0;
    };
    for (Index g = 0; g < count_; ++g) {
      if (mark(g) != 0 && mark(g) != 1) return SsStatusBadGroupIndices;
    }

    groups_ = Block<Group>::takeZeroed(count_);
    members_ = Block<std::int32_t>::take(n);
    if (!groups_ || !members_) return SsStatusNoMemory;
    for (Index i = 0; i < n; ++i) ++groups_[groupOf(i)].end;
    // Each list is empty at first, and grows to where the next one starts.
    for (std::int32_t g = 0, start = 0, slot = 0; g < count_; ++g) {
      start += std::exchange(groups_[g].end, start);
      groups_[g].slot = mark(g) ? slot++ : -1;
    }
    for (std::int32_t i = 0; i < n; ++i) members_[groups_[groupOf(i)].end++] = i;
    return SsStatusOk;
  }

  std::int32_t count() const { return count_; }
  // In ascending order.
  std::span<const std::int32_t> membersOf(Index g) const {
    return {members_.get() + (g ? groups_[g - 1].end : 0), members_.get() + groups_[g].end};
  }
  // The place among the selected groups; negative for any other.
  Index slotOf(Index g) const { return groups_[g].slot; }

 private:
  struct Group {
    std::int32_t end, slot;
  };
  std::int32_t count_ = 0;
  Block<Group> groups_;
  Block<std::int32_t> members_;
};

// ---- Sums over the included variables ----

template <class T>
struct Data {
  const T* x;
  const T* weights;
  Index p;
  Steps steps;
  std::span<const Index> variables;

  double weightOf(Index i) const { return weights ? weights[i] : 1; }

  void fetch(Index i, double* values) const {
    const T* const observation = x + i * steps.observation;
    if (steps.variable == 1 && std::ssize(variables) == p) {
      for (Index j = 0; j < p; ++j) values[j] = observation[j];
    } else {
      for (const Index j : variables) *values++ = observation[j * steps.variable];
    }
  }
  void prefetch(Index i) const {
    if (steps.variable != 1) return;
    constexpr Index kStep = kCacheLine / sizeof(T);
    const T* const observation = x + i * steps.observation;
    for (Index j = 0; j < p; j += kStep) __builtin_prefetch(observation + j);
    __builtin_prefetch(observation + p - 1);
  }
};

// Of one group or of the pool.
struct Sums {
  Index width;
  double* values;    // of w * x
  double* products;  // about the mean, (a, b) at a * width + b for a <= b; null when not wanted
  double weight = 0, squaredWeight = 0, denominator = 0;

  void clear() const {
    std::fill_n(values, width, 0.0);
    if (products) std::fill_n(products, width * width, 0.0);
  }

  void add(const Sums& group) {
    for (Index a = 0; a < width; ++a) values[a] += group.values[a];
    if (products) {
      for (Index cell = 0; cell < width * width; ++cell) products[cell] += group.products[cell];
    }
    weight += group.weight;
    denominator += group.denominator;
  }
};

// products(a, b) += left[a] * right[b] for kCount rows of both factors, one after the other.
template <Index kCount>
void addProducts(Index width, const double* __restrict left, const double* __restrict right,
                 double* __restrict products) {
  for (Index a = 0; a < width; ++a, products += width) {
    for (Index b = a; b < width; ++b) {
      double sum = products[b];
      for (Index i = 0; i < kCount; ++i) sum += right[i * width + b] * left[i * width + a];
      products[b] = sum;
    }
  }
}

// For each member, step(w, left, right) finds its values in right and leaves the factors of its
// products in both. batch is room for 2 * kBatch rows.
template <class T>
void takeIn(const Data<T>& data, std::span<const std::int32_t> members, Sums& sums, double* batch,
            auto step) {
  const Index width = sums.width, count = std::ssize(members);
  double* const left = batch;
  double* const right = batch + kBatch * width;
  for (Index i = 0; i < count; ++i) {
    if (count - i > kAhead) data.prefetch(members[i + kAhead]);
    const Index row = i % kBatch;
    const double w = data.weightOf(members[i]);
    data.fetch(members[i], right + row * width);
    step(w, left + row * width, right + row * width);
    sums.weight += w;
    sums.squaredWeight += w * w;
    if (sums.products && row == kBatch - 1) addProducts<kBatch>(width, left, right, sums.products);
  }
  for (Index row = 0; sums.products && row < count % kBatch; ++row) {
    addProducts<1>(width, left + row * width, right + row * width, sums.products);
  }
}

template <class T>
void sumRaw(const Data<T>& data, std::span<const std::int32_t> members, Sums& sums, double* batch) {
  const Index width = sums.width;
  double* const values = sums.values;
  takeIn(data, members, sums, batch, [=](double w, double* __restrict left, const double* x) {
    for (Index a = 0; a < width; ++a) values[a] += left[a] = x[a] * w;
  });
  if (!sums.products) return;
  const double share = 1 / sums.weight;
  for (Index a = 0; a < width; ++a) {
    const double mean = share * values[a];
    for (Index b = a; b < width; ++b) sums.products[a * width + b] -= values[b] * mean;
  }
}

// There is no mean to run from before the first positive weight.
template <class T>
void sumRunning(const Data<T>& data, std::span<const std::int32_t> members, Sums& sums,
                double* batch) {
  const Index width = sums.width;
  double* const mean = sums.values;
  const auto first = std::ranges::find_if(members, [&](Index i) { return data.weightOf(i) > 0; });
  takeIn(data, {first, members.end()}, sums, batch,
         [&](double w, double* __restrict left, double* __restrict right) {
           const double before = sums.weight, share = 1 / (before + w), factor = before * w * share;
           for (Index a = 0; a < width; ++a) {
             const double x = right[a];
             right[a] = x - mean[a];
             left[a] = factor * right[a];
             mean[a] = (before * mean[a] + w * x) * share;
           }
         });
  for (Index a = 0; a < width; ++a) mean[a] *= sums.weight;
}

// ---- Estimates, each to the place `slot` of its array ----

template <class T>
void writeMean(const Data<T>& data, const Sums& sums, void* means, Index slot) {
  T* const mean = static_cast<T*>(means) + slot * data.p;
  const double share = 1 / sums.weight;
  for (Index a = 0; a < sums.width; ++a) {
    mean[data.variables[a]] = static_cast<T>(sums.values[a] * share);
  }
}

// A full matrix has holes for the variables that are left out; a packed one closes up.
template <class T>
void writeCovariance(const Data<T>& data, const Sums& sums, SymmetricMatrix<T> matrix, Index slot) {
  matrix.cells += slot * matrix.cellCount();
  const bool full = matrix.storage == SsMatrixStorage0;
  if (!full) matrix.p = sums.width;
  const auto place = [&](Index a) { return full ? data.variables[a] : a; };
  const double share = 1 / sums.denominator;
  for (Index a = 0; a < sums.width; ++a) {
    for (Index b = a; b < sums.width; ++b) {
      matrix.set(place(b), place(a), static_cast<T>(sums.products[a * sums.width + b] * share));
    }
  }
}

template <class T>
std::int32_t pooledCovariance(SSTask& task, std::uint64_t estimates, std::uint32_t method,
                              Threads threads) {
  const Wanted wanted(estimates);
  if (const auto status = checkFields(task, wanted)) return status;
  if (!(method & SsMethodRunning)) return SsStatusBadMethod;
  Index p, n;
  if (const auto status = readSizes(task, p, n, 0)) return status;
  Groups groups;
  if (const auto status = groups.read(task, n)) return status;

  const auto variables = Block<Index>::take(p);
  if (!variables) return SsStatusNoMemory;
  const Index width = listIncluded(task, p, variables.get());
  const Data<T> data = {static_cast<const T*>(task.observations),
                        static_cast<const T*>(task.weights),
                        p,
                        stepsOf(wordAt(task, task.observationStoragePtr) & SsStorageRows, p, n),
                        {variables.get(), variables.get() + width}};

  // An area for each worker and one for the pool: the sums, a batch, the products, and a gap so
  // that no two workers write to one cache line.
  const std::int32_t workers =
      p > kMostForOneThread ? std::min(threads.count(), groups.count()) : 1;
  const std::int64_t productRows = wanted.pooledCovariance || wanted.groupCovariances ? width : 0;
  const std::int64_t areaLength =
      width * (1 + 2 * kBatch + productRows) + kCacheLine / Index{sizeof(double)};
  const auto areas = Block<double>::take(std::int64_t{workers} + 1, areaLength);
  if (!areas) return SsStatusNoMemory;
  const auto emptySums = [&](Index area, bool products) {
    double* const values = areas.get() + area * areaLength;
    const Sums sums = {width, values, products ? values + width * (1 + 2 * kBatch) : nullptr};
    sums.clear();
    return sums;
  };

  Sums pool = emptySums(workers, wanted.pooledCovariance);
  threads.runGrouped(groups.count(), workers, [&](std::int32_t g, std::int32_t worker) {
    const auto members = groups.membersOf(g);
    const Index slot = wanted.groupMeans ? groups.slotOf(g) : -1;
    if (slot < 0 && (members.empty() || !wanted.pooledMean)) return;
    const bool ownCovariance = slot >= 0 && wanted.groupCovariances;
    Sums sums = emptySums(worker, ownCovariance || wanted.pooledCovariance);
    (n <= kMostForRawSums ? sumRaw<T> : sumRunning<T>)(data, members, sums, sums.values + width);
    sums.denominator = sums.weight - sums.squaredWeight / sums.weight;

    if (slot >= 0) writeMean(data, sums, task.groupMeans, slot);
    if (ownCovariance) {
      writeCovariance(data, sums,
                      matrixAt<T>(task, task.groupCovariances, task.groupCovStoragePtr, p), slot);
    }
    // A group without any weight has nothing to give but the NaNs of 0 / 0.
    if (wanted.pooledMean && (sums.weight != 0 || sums.squaredWeight != 0)) {
      threads.runExclusive(g, worker, [&](std::int32_t, std::int32_t) { pool.add(sums); });
    }
  });

  if (wanted.pooledMean) writeMean(data, pool, task.pooledMean, 0);
  if (wanted.pooledCovariance) {
    writeCovariance(data, pool,
                    matrixAt<T>(task, task.pooledCovariance, task.pooledCovStoragePtr, p), 0);
  }
  return SsStatusOk;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(PooledCovariance, pooledCovariance);
