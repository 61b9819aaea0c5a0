// The loops over the observations.
//
// A chunk of observations at a time, and in it a line of variables at a time, with the running
// values in registers. Every value receives its observations in their order, so neither the chunks
// nor the width of the vectors can be seen in the results.

#include <algorithm>
#include <bit>
#include <utility>

#include "core/linalg.h"
#include "platform/processor.h"
#include "stats/basic.h"

namespace rud {

namespace {

constexpr Index kChunk = 64;

// What the observations of a chunk have in common for all variables.
template <class T>
struct Chunk {
  Index count;
  const T* weights;
  // The running method. An observation of weight w joins a set of weight W: r = 1 / (W + w), the
  // others are factors in the updates below. Its weights and r are in the unit of W + w.
  T scaled[kChunk], r[kChunk], f[kChunk], g[kChunk];
  T cube3[kChunk], square3[kChunk];                  // of the third central sum
  T fourth4[kChunk], square4[kChunk], one4[kChunk];  // of the fourth
};

template <class T, int kBytes>
struct Vector {
  typedef T Type __attribute__((vector_size(kBytes)));
  typedef T Unaligned __attribute__((vector_size(kBytes), aligned(alignof(T))));
};

#define RUD_INLINE inline __attribute__((always_inline))

// Brings the chunk to the values of a line of variables. Where products are wanted, pairs receives
// their factors: for each observation a line for the row and one for the column.
//
// A value that equals the running mean has to leave it alone: else the mean of a constant drifts by
// its roundings, and gives it a variance. That choice delays every step by a third. So without
// kTies the loop only looks out for such a value; if there was one, it stores nothing and fails.
template <class T, int kBytes, Method kMethod, int kLevel, bool kProducts, bool kTies>
RUD_INLINE bool updateLine(const Chunk<T>& chunk, const T* x, Index step, T* const* values,
                           Index variable, T* pairs) {
  using V = typename Vector<T, kBytes>::Type;
  using Unaligned = typename Vector<T, kBytes>::Unaligned;
  constexpr Index kLanes = kBytes / sizeof(T);
  constexpr int kVectors = 64 / kBytes;
  const auto at = [&](int k, int v) {
    return reinterpret_cast<V*>(values[k] + variable + v * kLanes);
  };
  V sums[kKept][kVectors];
  for (int k = 0; k < kKept; ++k) {
    if (!has(keptAt(kMethod, kLevel), k)) continue;
    for (int v = 0; v < kVectors; ++v) sums[k][v] = *at(k, v);
  }
  // In words of another size: an | of comparisons themselves becomes a choice, or scalar.
  using Word = std::conditional_t<sizeof(T) == 8, std::uint32_t, std::uint64_t>;
  using Words = typename Vector<Word, kBytes>::Type;
  Words ties = {};
  for (Index i = 0; i < chunk.count; ++i, x += step) {
    const T w = chunk.weights[i];
    for (int v = 0; v < kVectors; ++v) {
      V &mean = sums[kMean][v], &raw2 = sums[kRaw2][v], &raw3 = sums[kRaw3][v],
        &raw4 = sums[kRaw4][v], &central2 = sums[kCentral2][v], &central3 = sums[kCentral3][v],
        &central4 = sums[kCentral4][v];
      const V value = *reinterpret_cast<const Unaligned*>(x + v * kLanes);
      const V weighted = value * w;
      V row, column;
      if constexpr (kMethod == Method::running) {
        const T r = chunk.r[i], f = chunk.f[i], g = chunk.g[i];
        const V d = value - mean, d2 = d * d;
        row = d;
        column = d * g;
        if constexpr (kLevel == 3) {
          central4 = d2 * d2 * chunk.fourth4[i] + central4 + central2 * d2 * chunk.square4[i] +
                     central3 * d * chunk.one4[i];
          central3 = d2 * d * chunk.cube3[i] + central3 + central2 * d * chunk.square3[i];
          raw3 = raw3 * f + weighted * value * value * r;
          raw4 = raw4 * f + weighted * value * value * value * r;
        }
        if constexpr (kLevel >= 2) raw2 = raw2 * f + weighted * value * r;
        if constexpr (kLevel >= 1) central2 += d2 * g;
        const V moved = mean * f + weighted * r;
        if constexpr (!kTies) ties |= Words(value == mean);
        mean = kTies ? (value == mean ? mean : moved) : moved;
      } else if constexpr (kMethod == Method::plain) {
        row = value;
        column = weighted;
        mean += weighted;
        if constexpr (kLevel >= 1) raw2 += weighted * value;
        if constexpr (kLevel >= 2) raw3 += weighted * value * value;
        if constexpr (kLevel >= 3) raw4 += weighted * value * value * value;
      } else {
        const V d = value - mean;
        row = d;
        column = d * w;
        const V square = column * d;
        central2 += square;
        if constexpr (kLevel >= 1) central3 += square * d;
        if constexpr (kLevel >= 2) central4 += square * d * d;
        if constexpr (kLevel >= 3) {
          raw2 += weighted * value;
          raw3 += weighted * value * value;
          raw4 += weighted * value * value * value;
        }
      }
      if constexpr (kProducts) {
        V* const pair = reinterpret_cast<V*>(pairs + 2 * kLine<T> * i + v * kLanes);
        pair[0] = row;
        pair[kVectors] = column;
      }
    }
  }
  Word tied = 0;
  for (std::size_t k = 0; k < kBytes / sizeof(Word); ++k) tied |= ties[k];
  if (tied) return false;
  for (int k = 0; k < kKept; ++k) {
    if (!has(keptAt(kMethod, kLevel), k)) continue;
    for (int v = 0; v < kVectors; ++v) *at(k, v) = sums[k][v];
  }
  return true;
}

// Adds the products of a few rows with a line of columns.
template <class T, int kBytes>
RUD_INLINE void addProducts(Index count, const T* rows, const T* columns, T* products,
                            Index width) {
  using V = typename Vector<T, kBytes>::Type;
  constexpr Index kLanes = kBytes / sizeof(T);
  constexpr int kVectors = 64 / kBytes, kRows = kBytes / 8;
  V sums[kRows][kVectors];
  for (int r = 0; r < kRows; ++r) {
    for (int v = 0; v < kVectors; ++v) {
      sums[r][v] = *reinterpret_cast<V*>(products + r * width + v * kLanes);
    }
  }
  for (Index i = 0; i < count; ++i, rows += 2 * kLine<T>, columns += 2 * kLine<T>) {
    V line[kVectors];
    for (int v = 0; v < kVectors; ++v) line[v] = *reinterpret_cast<const V*>(columns + v * kLanes);
    for (int r = 0; r < kRows; ++r) {
      for (int v = 0; v < kVectors; ++v) sums[r][v] += line[v] * rows[r];
    }
  }
  for (int r = 0; r < kRows; ++r) {
    for (int v = 0; v < kVectors; ++v) {
      *reinterpret_cast<V*>(products + r * width + v * kLanes) = sums[r][v];
    }
  }
}

// ---- The loops for each kind of processor ----

// Updates are numbered by method, level and whether products are wanted. From this number on, those
// of the running method come once more, for data with ties.
constexpr int kWithTies = 3 * 4 * 2, kUpdates = kWithTies + 4 * 2;

template <class T>
struct Kernels {
  using Update = bool (*)(const Chunk<T>&, const T*, Index, T* const*, Index, T*);
  Update updates[kUpdates];
  void (*addProducts)(Index, const T*, const T*, T*, Index);
  Index productRows;
};

#define RUD_SS_KERNELS(bytes, ...)                                                               \
  template <class T, int kNumber>                                                                \
  __VA_ARGS__ bool updateLine##bytes(const Chunk<T>& chunk, const T* x, Index step,              \
                                     T* const* values, Index variable, T* pairs) {               \
    return updateLine<T, bytes, Method(kNumber / 8 % 3), kNumber / 2 % 4, kNumber % 2,           \
                      kNumber >= kWithTies>(chunk, x, step, values, variable, pairs);            \
  }                                                                                              \
  template <class T>                                                                             \
  __VA_ARGS__ void addProducts##bytes(Index count, const T* rows, const T* columns, T* products, \
                                      Index width) {                                             \
    addProducts<T, bytes>(count, rows, columns, products, width);                                \
  }                                                                                              \
  template <class T, int... kNumbers>                                                            \
  constexpr Kernels<T> kernels##bytes(std::integer_sequence<int, kNumbers...>) {                 \
    return {{updateLine##bytes<T, kNumbers>...}, addProducts##bytes<T>, bytes / 8};              \
  }
RUD_SS_KERNELS(16)
RUD_SS_KERNELS(32, __attribute__((target("avx2"))))
RUD_SS_KERNELS(64, __attribute__((target("avx512f"))))

template <class T>
const Kernels<T>& kernels() {
  constexpr std::make_integer_sequence<int, kUpdates> kAll;
  static constexpr Kernels<T> k16 = kernels16<T>(kAll), k32 = kernels32<T>(kAll),
                              k64 = kernels64<T>(kAll);
  return vectorBytes >= 64 ? k64 : vectorBytes >= 32 ? k32 : k16;
}

// ---- A range of observations ----

// Counts the chunk's weights and prepares the factors of the running method.
template <class T>
void weigh(Chunk<T>& chunk, bool weighted, Method method, int level, T* weights) {
  T before[kChunk];
  const auto isWhole = [](T sum) {
    return sum >= 0 && sum < (1 << 30) && sum == static_cast<int>(sum);
  };
  if (!weighted && isWhole(weights[0]) && isWhole(weights[1])) {
    for (int i = 0; i < chunk.count; ++i) before[i] = weights[0] + i;
    weights[0] += chunk.count;
    weights[1] += chunk.count;
  } else {
    for (Index i = 0; i < chunk.count; ++i) {
      const T w = chunk.weights[i];
      before[i] = weights[0];
      weights[0] += w;
      weights[1] += w * w;
    }
  }
  if (method != Method::running) return;
  const T* const given = chunk.weights;
  T scaledBefore[kChunk];
  const T* earlier = before;
  if (weighted) {
    for (Index i = 0; i < chunk.count; ++i) {
      const T unit = weightUnitOf(before[i] + given[i]);
      scaledBefore[i] = before[i] * unit;
      chunk.scaled[i] = given[i] * unit;
    }
    earlier = scaledBefore;
    chunk.weights = chunk.scaled;
  }
  for (Index i = 0; i < chunk.count; ++i) {
    const T W = earlier[i], w = chunk.weights[i];
    const T r = 1 / (W + w);
    chunk.r[i] = r;
    chunk.f[i] = W * r;
    chunk.g[i] = w * r * before[i];
    // W * r may round below 1, and each observation without weight would take an ulp off the means.
    if (given[i] == 0) chunk.f[i] = 1;
  }
  if (level < 3) return;
  for (Index i = 0; i < chunk.count; ++i) {
    const T W = earlier[i], w = chunk.weights[i], r = chunk.r[i], share = w * r;
    chunk.cube3[i] = share * r * W * (before[i] - given[i]);
    chunk.square3[i] = -3 * share;
    chunk.fourth4[i] = r * r * share * before[i] * (W * W - (W - w) * w);
    chunk.square4[i] = 6 * share * share;
    chunk.one4[i] = -4 * share;
  }
}

// Puts a line of variables together, observation after observation.
template <class T>
void gather(const T* x, Steps steps, Index count, Index variables, T* lines) {
  for (Index v = 0; v < variables; ++v, x += steps.variable) {
    for (Index i = 0; i < count; i += kLine<T>) __builtin_prefetch(x + count + i);
    for (Index i = 0; i < count; ++i) lines[i * kLine<T> + v] = x[i * steps.observation];
  }
}

template <class T>
void accumulate(const Job<T>& job, Index first, Index end, const Accumulators<T>& set) {
  if (job.weights) {
    while (first < end && job.weights[first] == 0) ++first;
  }
  if (first == end) return;

  // Means of powers become sums for the time of the loop.
  const auto scaleMeans = [&](auto scaled) {
    if (job.method == Method::running) return;
    for (int k = job.method == Method::plain ? kMean : kRaw2; k <= kRaw4; ++k) {
      if (!set.values[k]) continue;
      for (Index j = 0; j < job.p; ++j) set.values[k][j] = scaled(set.values[k][j]);
    }
  };
  // The plain method's products are those of the values themselves.
  const auto moveProducts = [&](T weight) {
    if (job.products && job.method == Method::plain) {
      syr(Triangle::upper, job.p, weight, set.values[kMean], set.products, job.width);
    }
  };
  T& weightSum = set.weights[0];
  moveProducts(weightSum);
  if (weightSum > 0) scaleMeans([=](T mean) { return mean * weightSum; });

  const Kernels<T>& loops = kernels<T>();
  const int number = static_cast<int>(job.method) * 8 + job.level * 2 + job.products;
  auto update = loops.updates[number];
  const bool together = job.steps.variable == 1;
  // A chunk of wide observations shouldn't drive its own start out of the fastest cache.
  const Index limit =
      job.products || !together ? kChunk : std::clamp<Index>(4096 / (job.p * sizeof(T)), 4, kChunk);
  alignas(64) T gathered[kChunk * kLine<T>] = {}, ones[kChunk];
  std::fill_n(ones, kChunk, T{1});
  Chunk<T> chunk;
  const Index lastLine = job.n * job.p - kLine<T>;
  for (Index i = first; i < end; i += chunk.count) {
    chunk.count = std::min(limit, end - i);
    chunk.weights = job.weights ? job.weights + i : ones;
    weigh(chunk, job.weights != nullptr, job.method, job.level, set.weights);
    const T* x = job.x + i * job.steps.observation;
    if (together) {
      for (Index k = 0; k < chunk.count * job.p; k += kLine<T>) {
        __builtin_prefetch(x + chunk.count * job.p + k);
      }
    }
    const Index pairSize = 2 * kChunk * kLine<T>;
    for (Index j = 0; j < job.p; j += kLine<T>) {
      const T* line = x + j * job.steps.variable;
      Index step = job.steps.observation;
      // A line may run into the next observation, but not past the last one.
      if (!together || (i + chunk.count - 1) * job.p + j > lastLine) {
        gather(line, job.steps, chunk.count, std::min(kLine<T>, job.p - j), gathered);
        line = gathered;
        step = kLine<T>;
      }
      // After one tie more are likely, so the slower loop stays.
      while (!update(chunk, line, step, set.values, j, set.pairs + j / kLine<T> * pairSize)) {
        update = loops.updates[kWithTies + number];
      }
    }
    if (!job.products) continue;
    for (Index r = 0; r < job.p; r += loops.productRows) {
      const T* rows = set.pairs + r / kLine<T> * pairSize + r % kLine<T>;
      for (Index c = 0; c <= r; c += kLine<T>) {
        loops.addProducts(chunk.count, rows, set.pairs + c / kLine<T> * pairSize + kLine<T>,
                          set.products + r * job.width + c, job.width);
      }
    }
  }
  if (weightSum > 0) scaleMeans([=](T sum) { return perWeight(sum, weightSum); });
  moveProducts(-weightSum);
}

}  // namespace

template <class T>
std::int64_t Job<T>::setSize() const {
  // Between the sets of two threads: a processor fetches ahead, also into what follows.
  constexpr std::int64_t kGap = 512;
  const std::int64_t wide = width;
  const int kept = std::popcount(keptAt(method, level));
  return kGap + kLine<T> + kept * wide + (products ? (wide + 2 * kChunk) * wide : 0);
}

template <class T>
Accumulators<T> Job<T>::set(std::int32_t number) const {
  T* next = memory + number * static_cast<Index>(setSize());
  const auto take = [&](Index size) { return std::exchange(next, next + size); };
  Accumulators<T> set{};
  set.weights = take(kLine<T>);
  for (int k = 0; k < kKept; ++k) {
    if (has(keptAt(method, level), k)) set.values[k] = take(width);
  }
  if (products) set.products = take(width * width);
  set.pairs = next;
  return set;
}

template <class T>
void clear(const Job<T>& job, const Accumulators<T>& set) {
  std::fill(set.weights, set.pairs, T{0});
  if (job.method == Method::givenMeans) std::copy_n(job.means, job.p, set.values[kMean]);
}

template <class T>
void merge(const Job<T>& job, const Accumulators<T>& from, const Accumulators<T>& into) {
  if (from.weights[0] == 0) return;
  // Weights and central sums in this unit.
  const T unit = weightUnitOf(into.weights[0] + from.weights[0]);
  const T a = into.weights[0] * unit, b = from.weights[0] * unit;
  const T r = 1 / (a + b);
  const bool meansDiffer = job.method != Method::givenMeans;
  const auto difference = [&](Index j) {
    return meansDiffer ? from.values[kMean][j] - into.values[kMean][j] : T{0};
  };
  if (job.products) {
    const T f = a == 0 ? 0 : a * b / (a + b) / unit;
    T* d = from.pairs;
    for (Index j = 0; j < job.p; ++j) d[j] = difference(j);
    for (Index i = 0; i < job.p; ++i) {
      T* sums = into.products + i * job.width;
      const T* others = from.products + i * job.width;
      for (Index j = 0; j <= i; ++j) sums[j] = sums[j] + others[j] + d[i] * d[j] * f;
    }
  }
  for (Index j = 0; j < job.p; ++j) {
    const T d = difference(j), q = r * d;
    const auto mine = [&](int k) { return into.values[k][j] * unit; };
    const auto other = [&](int k) { return from.values[k][j] * unit; };
    // Between equal means there is no shift, even where a lower sum was lost.
    const auto add = [&](int k, T shift) {
      into.values[k][j] = into.values[k][j] + from.values[k][j] + (d == 0 ? 0 : shift / unit);
    };
    // From the highest order down: each needs the old values of those below.
    if (into.values[kCentral4]) {
      const T square = ((a - b) * a + b * b) * d * b * q + 6 * a * other(kCentral2);
      const T mixed = (square * a + 6 * b * mine(kCentral2) * b) * q;
      add(kCentral4, (mixed + 4 * (a * other(kCentral3) - b * mine(kCentral3))) * q);
    }
    if (into.values[kCentral3]) {
      const T mixed = 3 * r * (a * other(kCentral2) - b * mine(kCentral2));
      add(kCentral3, (r * r * a * b * (a - b) * d * d + mixed) * d);
    }
    if (into.values[kCentral2]) add(kCentral2, a * b * r * d * d);
    // Equal means stay as they are, and an empty set takes that of a constant as it is.
    const bool sameMean =
        a == 0 ? isConstant(job, from, j) : job.method == Method::running && d == 0;
    if (sameMean) into.values[kMean][j] = from.values[kMean][j];
    for (int k = meansDiffer && !sameMean ? kMean : kRaw2; k <= kRaw4; ++k) {
      if (!into.values[k]) continue;
      into.values[k][j] = meanOf(a * into.values[k][j] + b * from.values[k][j], a + b);
    }
  }
  into.weights[0] += from.weights[0];
  into.weights[1] += from.weights[1];
}

template <class T>
void accumulateBlock(const Job<T>& job, std::int32_t block, std::int32_t blockCount) {
  const Index length = job.n / blockCount, first = block * length;
  const Index end = block == blockCount - 1 ? job.n : first + length;
  const Accumulators<T> set = job.set(block);
  if (block > 0) clear(job, set);
  if (!job.inPieces) return accumulate(job, first, end, set);
  const Accumulators<T> piece = job.set(blockCount + block);
  for (Index i = first; i < end; i += kPieceLength) {
    clear(job, piece);
    accumulate(job, i, std::min(end, i + kPieceLength), piece);
    merge(job, piece, set);
  }
}

#define RUD_SS_ACCUMULATE(T)                                                          \
  template struct Job<T>;                                                             \
  template void clear(const Job<T>&, const Accumulators<T>&);                         \
  template void merge(const Job<T>&, const Accumulators<T>&, const Accumulators<T>&); \
  template void accumulateBlock(const Job<T>&, std::int32_t, std::int32_t);
RUD_SS_ACCUMULATE(float)
RUD_SS_ACCUMULATE(double)

}  // namespace rud
