// One quicksort serves sorting, selection and quantiles: it leaves alone every range that holds no
// wanted rank. Its partition has no branch that depends on the data.

#include "stats/order/quicksort.h"

#include <algorithm>
#include <type_traits>
#include <utility>

namespace rud {
namespace {

// Up to this length insertion is faster than another partition.
constexpr Index kShortRange = 16;
// From this length on a pivot out of nine values pays.
constexpr Index kLongRange = 256;

struct Range {
  Index first, end;
  Index size() const { return end - first; }
};

// Calls split(range) on the whole and on both parts of every answer. The smaller part goes first,
// so fewer than log2(n) ranges wait.
template <class Split>
void divide(Index n, Split split) {
  Range waiting[32];
  int count = 0;
  for (Range range = {0, n};;) {
    auto [smaller, larger] = split(range);
    if (smaller.size() > larger.size()) std::swap(smaller, larger);
    if (smaller.size() > 1) {
      waiting[count++] = larger;
      range = smaller;
    } else if (larger.size() > 1) {
      range = larger;
    } else if (count > 0) {
      range = waiting[--count];
    } else {
      return;
    }
  }
}
using Halves = std::pair<Range, Range>;

template <class T>
struct Strided {
  T* a;
  Index step;
  T& operator[](Index i) const { return a[i * step]; }
};

// Brings the values that pass the test to the front of the range, and returns where they end.
template <class Array, class Test>
Index moveToFront(Array a, Range range, Test passes) {
  Index end = range.first;
#pragma GCC unroll 4
  for (Index i = range.first; i < range.end; ++i) {
    const auto x = a[i];
    a[i] = a[end];
    a[end] = x;
    end += passes(x);
  }
  return end;
}

constexpr auto isNumber = [](auto x) { return x == x; };

// Each value sinks through all before it: more comparisons than needed, but none to mispredict.
// Of scalars the compiler would make branches. Minimum and maximum instructions would lose
// denormals for a caller who has them count as zero.
template <class Array>
void sortShort(Array a, Range range) {
  typedef std::remove_reference_t<decltype(a[0])> Lanes __attribute__((vector_size(16)));
  using Bits = decltype(Lanes{} < Lanes{});
  for (Index i = range.first + 1; i < range.end; ++i) {
    Lanes x = {a[i]};
    for (Index j = i; j > range.first; --j) {
      const Lanes y = {a[j - 1]};
      const Bits exchange = (Bits(x) ^ Bits(y)) & (x < y);
      a[j] = Lanes(Bits(x) ^ exchange)[0];
      x = Lanes(Bits(y) ^ exchange);
    }
    a[range.first] = x[0];
  }
}

// Pivots come from scattered places, so that no regular pattern in the data makes them all bad.
class PivotChooser {
 public:
  template <class Array>
  Index choose(Array a, Range range) {
    const auto median = [&](Index i, Index j, Index k) {
      const bool ij = a[i] < a[j], jk = a[j] < a[k], ik = a[i] < a[k];
      const Index outer = ij == ik ? k : i;
      return ij == jk ? j : outer;
    };
    const Index third = range.size() / 3;
    const auto ofThree = [&] {
      const Index i = range.first + below(third);
      return median(i, i + third, i + 2 * third);
    };
    if (range.size() < kLongRange) return ofThree();
    const Index i = ofThree(), j = ofThree();
    return median(i, j, ofThree());
  }

 private:
  Index below(Index limit) {
    state_ = state_ * 1664525 + 1013904223;
    return static_cast<Index>(std::uint64_t{state_} * static_cast<std::uint32_t>(limit) >> 32);
  }

  std::uint32_t state_ = 0;
};

// Puts every rank in its place for which wanted(range) holds of the ranges around it.
template <class Array, class Wanted>
void placeRanks(Array a, Index n, Wanted wanted) {
  PivotChooser pivots;
  divide(n, [&](Range range) -> Halves {
    if (!wanted(range)) return {};
    if (range.size() <= kShortRange) {
      // NaNs fail every test below, so they gather in the last range.
      if (range.end == n) range.end = moveToFront(a, range, isNumber);
      sortShort(a, range);
      return {};
    }
    const Index chosen = pivots.choose(a, range);
    const auto pivot = a[chosen];
    if (!isNumber(pivot)) return {{range.first, moveToFront(a, range, isNumber)}, {}};

    a[chosen] = a[range.first];
    const Index place =
        moveToFront(a, {range.first + 1, range.end}, [=](auto x) { return x < pivot; }) - 1;
    a[range.first] = a[place];
    a[place] = pivot;
    Range right = {place + 1, range.end};
    // Few smaller values may mean many equal ones, which would all go to the right again.
    if (place - range.first <= range.size() / 16) {
      right.first = moveToFront(a, right, [=](auto x) { return x <= pivot; });
    }
    return {{range.first, place}, right};
  });
}

// Partitions gain nothing from order that is already there. Other data fail both tests at once.
template <class Array>
void placeAll(Array a, Index n) {
  Index rising = 1, falling = 1;
  while (rising < n && a[rising - 1] <= a[rising]) ++rising;
  if (rising >= n) return;
  while (falling < n && a[falling - 1] >= a[falling]) ++falling;
  if (falling < n) return placeRanks(a, n, [](Range) { return true; });
  for (Index i = 0; i < n / 2; ++i) std::swap(a[i], a[n - 1 - i]);
}

// A quantile lies this fraction of the way from the value of one rank to the next.
template <class T>
struct Position {
  Index rank;
  T fraction;
};

template <class T>
Position<T> positionOf(T order, Index n) {
  const T position = order * static_cast<T>(n - 1);
  const auto rank = static_cast<std::int64_t>(position);
  // Single precision rounds a large n - 1 up or down.
  if (rank >= n - 1 || order == 1) return {n - 1, 0};
  return {static_cast<Index>(rank), position - static_cast<T>(rank)};
}

}  // namespace

template <class T>
void sortAscending(T* a, Index n, Index step) {
  if (step == 1) {
    placeAll(a, n);
  } else {
    placeAll(Strided<T>{a, step}, n);
  }
}

// A weighted quantile depends on the order in which equal values end up, so every step here is
// fixed: median of three, scans from both ends, insertion up to seven values.
template <class T>
void sortWithWeights(T* values, T* weights, Index n) {
  const auto exchange = [=](Index i, Index j) {
    std::swap(values[i], values[j]);
    std::swap(weights[i], weights[j]);
  };
  const auto order = [=](Index i, Index j) {
    if (values[i] > values[j]) exchange(i, j);
  };
  for (Index i = n - 1; i >= 0; --i) {
    if (!isNumber(values[i])) exchange(i, --n);
  }
  divide(n, [=](Range range) -> Halves {
    const Index first = range.first, last = range.end - 1;
    if (range.size() <= 7) {
      for (Index i = first + 1; i <= last; ++i) {
        for (Index j = i; j > first && values[j - 1] > values[j]; --j) exchange(j - 1, j);
      }
      return {};
    }
    exchange(first + (last - first) / 2, first + 1);
    order(first, last);
    order(first + 1, last);
    order(first, first + 1);
    const T pivot = values[first + 1];
    Index i = first + 1, j = last;
    for (;; exchange(i, j)) {
      while (values[++i] < pivot) continue;
      while (values[--j] > pivot) continue;
      if (j < i) break;
    }
    exchange(first + 1, j);
    return {{first, j}, {i, range.end}};
  });
}

template <class T>
T selectRank(T* a, Index n, Index k) {
  placeRanks(a, n, [=](Range range) { return range.first <= k && k < range.end; });
  return a[k];
}

template <class T>
void quantilesOfSorted(const T* a, Index n, Index step, const T* orders, Index m, T* quantiles) {
  for (Index t = 0; t < m; ++t) {
    const auto [rank, fraction] = positionOf(orders[t], n);
    const T below = a[rank * step];
    // The next value may be infinite, or not there.
    quantiles[t] = fraction == 0 ? below : (1 - fraction) * below + fraction * a[(rank + 1) * step];
  }
}

template <class T>
void selectQuantiles(T* a, Index n, const T* orders, Index m, T* quantiles) {
  // Some m log n ranges ask each of the m orders; a sort takes n log n steps.
  if (std::int64_t{m} * m > n) {
    sortAscending(a, n);
  } else {
    placeRanks(a, n, [=](Range range) {
      return std::any_of(orders, orders + m, [=](T order) {
        const auto [rank, fraction] = positionOf(order, n);
        return range.first <= rank + (fraction != 0) && rank < range.end;
      });
    });
  }
  quantilesOfSorted(a, n, 1, orders, m, quantiles);
}

}  // namespace rud

#define RUD_QUICKSORT(t, T)                                                                   \
  template void rud::sortAscending(T*, Index, Index);                                         \
  template void rud::sortWithWeights(T*, T*, Index);                                          \
  template T rud::selectRank(T*, Index, Index);                                               \
  template void rud::quantilesOfSorted(const T*, Index, Index, const T*, Index, T*);          \
  template void rud::selectQuantiles(T*, Index, const T*, Index, T*);                         \
  std::int32_t __nep##t##QSortStep(std::int32_t n, T* a, std::int32_t step) {                 \
    if (n > 1) rud::sortAscending(a, n, step);                                                \
    return 0;                                                                                 \
  }                                                                                           \
  std::int32_t __nep##t##QSort(std::int32_t n, T* a) { return __nep##t##QSortStep(n, a, 1); } \
  T __nep##t##QSortSelect(std::int32_t n, T* a, std::int32_t k) { return rud::selectRank(a, n, k); }
RUD_QUICKSORT(d, double)
RUD_QUICKSORT(s, float)
