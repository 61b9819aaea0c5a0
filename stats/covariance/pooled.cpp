// Means and covariances of groups of observations, and the covariance within all groups.
//
// A worker sums a group member after member, and adds the result to the pool. Sums are
// in double for both precisions: in float they would stand still over many observations, and the
// variance of 1000 +- 1 would cancel to 0.

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>

#include "core/memory.h"
#include "stats/covariance/matrix_storage.h"
#include "stats/method.h"
#include "stats/weights.h"

namespace rud {
namespace {

// All values are taken about a centre, so that a large mean costs no digits. It is the first member
// with more than this share of the group's largest weight. A lighter one could lie any number of
// deviations from the mean.
constexpr double kLeastCentreWeight = 0x1p-10;
// A centre far out costs a rounding error for each member. So in a group of more members than this,
// it is the median of three for each variable.
constexpr Index kMostForFirstAsCentre = 32;
// The group is cut into so many parts, and the three stand after the 2nd, 5th and 9th. Series often
// begin or end with marks such as -9999, and a group may hold several series of equal length, but
// seldom 11.
constexpr Index kCentreParts = 11;
// Up to so many observations, of all groups together, products are summed about the centre and
// moved to the mean at the end. Beyond, they are taken about a running mean.
constexpr Index kMostForFixedCentre = 200000;
// Up to so many variables one thread does all the work.
constexpr Index kMostForOneThread = 10;
// So many members go into a cell of the products between its load and its store.
constexpr Index kBatch = 32;
// A lone worker sums up to so many groups side by side, as far as their sums stay in the cache.
constexpr Index kMostSideBySide = 16, kNumbersInCache = 1 << 15;
// So many numbers between two workers' areas keep them out of each other's cache lines.
constexpr Index kGap = 8;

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

// Numbers of observations, ascending.
using Members = std::span<const std::int32_t>;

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
    if (!task.groupSelector && last > n) return listOccupied(n, groupOf);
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
  Members membersOf(Index g) const {
    return {members_.get() + (g ? groups_[g - 1].end : 0), members_.get() + groups_[g].end};
  }
  // The place among the selected groups; negative for any other.
  Index slotOf(Index g) const { return groups_[g].slot; }

 private:
  struct Group {
    std::int32_t end, slot;
  };

  // Numbers far apart, such as keys, are closed up: an empty group counts only if it is selected.
  std::int32_t listOccupied(Index n, auto groupOf) {
    groups_ = Block<Group>::take(n);
    members_ = Block<std::int32_t>::take(n);
    if (!groups_ || !members_) return SsStatusNoMemory;
    std::iota(members_.get(), members_.get() + n, 0);
    std::ranges::sort(members_.get(), members_.get() + n, {},
                      [&](std::int32_t i) { return std::pair(groupOf(i), i); });
    for (std::int32_t i = 0; i < n; ++i) {
      if (i == 0 || groupOf(members_[i]) != groupOf(members_[i - 1])) ++count_;
      groups_[count_ - 1] = {i + 1, -1};
    }
    return SsStatusOk;
  }

  std::int32_t count_ = 0;
  Block<Group> groups_;
  Block<std::int32_t> members_;
};

// ---- Sums over the included variables ----

// Rows of sums, of products and of their factors have an even length, to be taken in pairs. What
// stands in the padding meets no other cell.
typedef double Pair __attribute__((vector_size(16)));
Pair* pairsAt(double* row) { return reinterpret_cast<Pair*>(row); }
constexpr std::int64_t padded(Index width) { return (std::int64_t{width} + 1) & -2; }

template <class T>
struct Data {
  const T* x;
  const T* weights;
  Index p;
  Steps steps;
  std::span<const Index> variables;
  bool running;

  double weightOf(Index i) const { return weights ? weights[i] : 1; }

  // Asks for the observations from first to before end, where they stand together.
  void prefetch(Index first, Index end) const {
    if (steps.variable != 1) return;
    for (Index k = first * p; k < end * p; k += 64 / sizeof(T)) __builtin_prefetch(x + k);
  }

  void fetch(Index i, double* values) const {
    const T* const observation = x + i * steps.observation;
    if (steps.variable == 1 && std::ssize(variables) == p) {
      for (Index j = 0; j + 1 < p; j += 2) {
        pairsAt(values)[j / 2] = Pair{observation[j], observation[j + 1]};
      }
      if (p % 2) pairsAt(values)[p / 2] = Pair{observation[p - 1], 0};
    } else {
      for (const Index j : variables) *values++ = observation[j * steps.variable];
    }
  }
};

// Of one group or of the pool.
struct Sums {
  Index width, stride;
  double* centre;    // what x is taken about until the group is finished
  double* values;    // of w * x
  double* products;  // about the mean, (a, b) at a * stride + b for a <= b; null when not wanted
  double weight = 0, squaredWeight = 0, denominator = 0;

  void clear() const {
    std::fill_n(centre, stride, 0.0);
    std::fill_n(values, stride, 0.0);
    if (products) std::fill_n(products, stride * stride, 0.0);
  }

  void add(const Sums& group) {
    for (Index a = 0; a < width; ++a) values[a] += group.values[a];
    if (products) {
      for (Index cell = 0; cell < width * stride; ++cell) products[cell] += group.products[cell];
    }
    weight += group.weight;
    denominator += group.denominator;
  }
};

// Two rows of kPairs pairs of products stay in registers while all members go into them.
template <int kPairs>
void addTile(Index count, Index stride, const double* left, const double* right, double* products) {
  Pair* const upper = pairsAt(products);
  Pair* const lower = pairsAt(products + stride);
  Pair sums[2][kPairs];
  for (int k = 0; k < kPairs; ++k) sums[0][k] = upper[k], sums[1][k] = lower[k];
  for (Index i = 0; i < count; ++i, left += stride, right += stride) {
    for (int k = 0; k < kPairs; ++k) {
      const Pair factors = reinterpret_cast<const Pair*>(right)[k];
      sums[0][k] += factors * left[0];
      sums[1][k] += factors * left[1];
    }
  }
  for (int k = 0; k < kPairs; ++k) upper[k] = sums[0][k], lower[k] = sums[1][k];
}

// products(a, b) += left[a] * right[b] for count rows of both factors, one after the other.
void addProducts(Index count, Index stride, const double* left, const double* right,
                 double* products) {
  constexpr decltype(&addTile<1>) kTiles[] = {addTile<1>, addTile<2>, addTile<3>, addTile<4>,
                                              addTile<5>};
  for (Index a = 0; a < stride; a += 2) {
    for (Index b = a, pairs; b < stride; b += 2 * pairs) {
      pairs = std::min((stride - b) / 2, std::ssize(kTiles));
      kTiles[pairs - 1](count, stride, left + a, right + b, products + a * stride + b);
    }
  }
}

// Before a group's first member. batch is room for two rows.
template <class T>
void begin(const Data<T>& data, Members& members, Sums& sums, double* batch) {
  const auto above = [&](double least) {
    return [&data, least](Index i) { return data.weightOf(i) > least; };
  };
  // There is no mean to run from before the first positive weight.
  if (data.running) members = {std::ranges::find_if(members, above(0)), members.end()};
  double heaviest = 0;
  if (data.weights) {
    for (const Index i : members) heaviest = std::max(heaviest, data.weightOf(i));
  }
  const auto heavy = above(kLeastCentreWeight * heaviest);
  const auto first = std::ranges::find_if(members, heavy);
  if (first == members.end()) return;
  data.fetch(*first, sums.centre);
  if (std::ssize(members) > kMostForFirstAsCentre) {
    const auto last = std::find_if(members.rbegin(), members.rend(), heavy).base() - 1;
    const auto fetchAfter = [&](Index parts, double* values) {
      const auto start = first + (last - first) / kCentreParts * parts;
      data.fetch(*std::find_if(start, last, heavy), values);
    };
    double *const one = batch, *const other = batch + sums.stride;
    fetchAfter(2, one);
    fetchAfter(5, sums.centre);
    fetchAfter(9, other);
    for (Index a = 0; a < sums.width; ++a) {
      const auto [least, most] = std::minmax(one[a], other[a]);
      sums.centre[a] = std::clamp(sums.centre[a], least, most);
    }
  }
  for (double& value : std::span(sums.centre, sums.width)) value = std::isfinite(value) ? value : 0;
}

// Up to kBatch further members of a group. While the mean runs, it stands in the place of the sums.
// batch is room for 2 * kBatch rows.
template <class T>
void takeIn(const Data<T>& data, Members members, Sums& sums, double* batch) {
  const Index count = std::ssize(members), stride = sums.stride;
  double* const lefts = batch;
  double* const rights = batch + kBatch * stride;
  Pair *const values = pairsAt(sums.values), *const centre = pairsAt(sums.centre);
  double weight = sums.weight, squaredWeight = sums.squaredWeight;
  for (Index i = 0; i < count; ++i) data.fetch(members[i], rights + i * stride);
  for (Index i = 0; i < count; ++i) {
    const double w = data.weightOf(members[i]);
    Pair* const left = pairsAt(lefts + i * stride);
    Pair* const right = pairsAt(rights + i * stride);
    if (data.running) {
      const double unit = weightUnitOf(weight + w), earlier = weight * unit, own = w * unit;
      const double share = 1 / (earlier + own), factor = weight * own * share;
      for (Index k = 0; k < stride / 2; ++k) {
        const Pair x = right[k] - centre[k], mean = values[k];
        right[k] = x - mean;
        left[k] = factor * (x - mean);
        values[k] = (earlier * mean + own * x) * share;
      }
    } else {
      for (Index k = 0; k < stride / 2; ++k) values[k] += left[k] = (right[k] -= centre[k]) * w;
    }
    weight += w;
    squaredWeight += w * w;
  }
  sums.weight = weight;
  sums.squaredWeight = squaredWeight;
  if (sums.products) addProducts(count, stride, lefts, rights, sums.products);
}

// After a group's last member.
void finish(Sums& sums, bool running) {
  sums.denominator = sums.weight - sums.squaredWeight / sums.weight;
  if (running) {
    for (Index a = 0; a < sums.width; ++a) sums.values[a] *= sums.weight;
  } else if (sums.products) {
    for (Index a = 0; a < sums.width; ++a) {
      const double mean = perWeight(sums.values[a], sums.weight);
      double* const row = sums.products + a * sums.stride;
      for (Index b = a; b < sums.width; ++b) row[b] -= sums.values[b] * mean;
    }
  }
  for (Index a = 0; a < sums.width; ++a) sums.values[a] += sums.weight * sums.centre[a];
}

// Groups lie mixed in memory, so one after the other would draw it all through the caches each
// time. Here the group that lags most takes the next turn. Uses up the lists of members.
template <class T>
void sumSideBySide(const Data<T>& data, Index count, Members* members, Sums* sums, double* batch) {
  for (Index k = 0; k < count; ++k) begin(data, members[k], sums[k], batch);
  const auto nextOf = [](Members list) { return list.empty() ? INT32_MAX : list.front(); };
  for (Index asked = 0;;) {
    Members* const list = std::ranges::min_element(members, members + count, {}, nextOf);
    if (list->empty()) break;
    const Index taken = std::min(std::ssize(*list), kBatch);
    // The processor can't foresee the members of a group, but others will use what lies between.
    const Index ahead = (*list)[std::min(std::ssize(*list), 2 * kBatch) - 1];
    if (ahead - list->front() < 4 * kBatch * count) {
      data.prefetch(std::max<Index>(asked, list->front()), ahead);
      asked = std::max(asked, ahead);
    }
    takeIn(data, list->first(taken), sums[list - members], batch);
    *list = list->subspan(taken);
  }
  for (Index k = 0; k < count; ++k) finish(sums[k], data.running);
}

// ---- Estimates, each to the place `slot` of its array ----

template <class T>
void writeMean(const Data<T>& data, const Sums& sums, void* means, Index slot) {
  T* const mean = static_cast<T*>(means) + slot * data.p;
  for (Index a = 0; a < sums.width; ++a) {
    mean[data.variables[a]] = static_cast<T>(perWeight(sums.values[a], sums.weight));
  }
}

// A full matrix has holes for the variables that are left out; a packed one closes up.
template <class T>
void writeCovariance(const Data<T>& data, const Sums& sums, SymmetricMatrix<T> matrix, Index slot) {
  matrix.cells += slot * matrix.cellCount();
  const bool full = matrix.storage == SsMatrixStorage0;
  if (!full) matrix.p = sums.width;
  const auto place = [&](Index a) { return full ? data.variables[a] : a; };
  for (Index a = 0; a < sums.width; ++a) {
    for (Index b = a; b < sums.width; ++b) {
      const double covariance = perWeight(sums.products[a * sums.stride + b], sums.denominator);
      matrix.set(place(b), place(a), static_cast<T>(covariance));
    }
  }
}

template <class T>
std::int32_t pooledCovariance(SSTask& task, std::uint64_t estimates, std::uint32_t method,
                              Threads threads) {
  bool rows;
  if (const auto status = readStorageBits(task, task.observationStoragePtr, rows)) return status;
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
                        stepsOf(rows, p, n),
                        {variables.get(), variables.get() + width},
                        n > kMostForFixedCentre};

  const std::int32_t workers =
      p > kMostForOneThread ? std::min(threads.count(), groups.count()) : 1;
  const std::int64_t stride = padded(width),
                     productRows = wanted.pooledCovariance || wanted.groupCovariances ? stride : 0,
                     sumsLength = stride * (2 + productRows), batchLength = 2 * kBatch * stride;
  const Index bundle =
      std::clamp<std::int64_t>(kNumbersInCache / (sumsLength + 1), 1,
                               workers > 1 ? 1 : std::min<Index>(groups.count(), kMostSideBySide));
  const std::int64_t areaLength = batchLength + bundle * sumsLength + kGap;
  const auto areas = Block<double>::takeZeroed(workers, areaLength);
  const auto poolArea = Block<double>::take(sumsLength);
  if (!areas || !poolArea) return SsStatusNoMemory;
  const auto emptySums = [&](double* room, bool products) {
    const Sums sums = {width, static_cast<Index>(stride), room, room + stride,
                       products ? room + 2 * stride : nullptr};
    sums.clear();
    return sums;
  };

  Sums pool = emptySums(poolArea.get(), wanted.pooledCovariance);
  const auto sumBundle = [&](std::int32_t index, std::int32_t worker) {
    double* const batch = areas.get() + worker * areaLength;
    Members members[kMostSideBySide];
    Sums sums[kMostSideBySide];
    Index slots[kMostSideBySide], count = 0;
    for (Index g = index * bundle, left = bundle; left > 0 && g < groups.count(); ++g, --left) {
      members[count] = groups.membersOf(g);
      slots[count] = wanted.groupMeans ? groups.slotOf(g) : -1;
      const bool selected = slots[count] >= 0;
      if (!selected && (members[count].empty() || !wanted.pooledMean)) continue;
      sums[count] = emptySums(batch + batchLength + count * sumsLength,
                              wanted.pooledCovariance || (selected && wanted.groupCovariances));
      ++count;
    }
    if (count > 0) sumSideBySide(data, count, members, sums, batch);

    for (Index k = 0; k < count; ++k) {
      if (slots[k] >= 0) writeMean(data, sums[k], task.groupMeans, slots[k]);
      if (slots[k] >= 0 && wanted.groupCovariances) {
        const auto first = matrixAt<T>(task, task.groupCovariances, task.groupCovStoragePtr, p);
        writeCovariance(data, sums[k], first, slots[k]);
      }
      // A group without any weight has nothing to give but the NaNs of 0 / 0.
      if (wanted.pooledMean && (sums[k].weight != 0 || sums[k].squaredWeight != 0)) {
        threads.runExclusive(index, worker, [&](std::int32_t, std::int32_t) { pool.add(sums[k]); });
      }
    }
  };
  threads.runGrouped((groups.count() - 1) / bundle + 1, workers, sumBundle);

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
