/*
 * Checks the cell searches, both the entries that take a plain array of points and DFSearch1D,
 * which works on a task. Fixture helpers make a partition, sites on and around its points, and the
 * expected cell from a binary search, and the results are compared with that. Cells are numbered
 * from 0, below the first point, to n, beyond the last. Further tests cover the running cell that
 * sorted searches carry from call to call, callbacks whose answers are corrected, division into
 * threads and chunks, and refused input. Answers stands in for the caller's callback and records
 * how many sites it was asked for.
 */
#include <algorithm>
#include <cfenv>
#include <cmath>
#include <limits>
#include <numeric>
#include <random>

#include "core/memory.h"
#include "tests/datafit/task.h"
#include "tests/support/allocation.h"
#include "tests/support/threads.h"

namespace rud {
namespace {

template <class T>
class Search : public Drawing<T> {
 public:
  using E = Entries<T>;
  using Drawing<T>::kInf;

  // Counts the points not above s, so cell k holds x[k - 1] <= s < x[k]. The last point is the
  // exception and still belongs to the last cell: with points 0 to 4, site 2 gives 3, site 4 gives
  // 5 - 1 = 4 and site 4.5 gives 5.
  static std::int64_t expected(const std::vector<T>& x, T s) {
    return std::upper_bound(x.begin(), x.end(), s) - x.begin() - (s == x.back());
  }

  static std::vector<T> partition(int n) {
    // Seeding with n gives the same partition in each run. Steps go from 0.1 to about 2.1, so the
    // points ascend strictly.
    std::mt19937 random(n);
    std::vector<T> x(n);
    T at = -3;
    for (T& point : x) point = at += T(0.1) + random() % 1000 / T(500);
    return x;
  }

  // On, one step beside and far beyond each point.
  static std::vector<T> sites(const std::vector<T>& x) {
    std::vector<T> at = {-kInf, T(-1e30), T(1e30), kInf};
    for (const T point : x) {
      // nextafter returns the point itself when both arguments are equal, so the middle target
      // adds the point unchanged.
      for (const T to : {-kInf, point, kInf}) at.push_back(std::nextafter(point, to));
      // Less than the smallest step of 0.1, so this site falls inside the cell after the point.
      at.push_back(point + T(0.05));
    }
    // The sorted search needs ascending sites.
    std::sort(at.begin(), at.end());
    return at;
  }
};
TYPED_TEST_SUITE(Search, Precisions);

constexpr int kSizes[] = {2, 3, 5, 40, 41, 42, 100, 101, 1000};

TYPED_TEST(Search, EveryMethodFindsTheCell) {
  using T = TypeParam;
  using E = Entries<T>;
  const struct {
    const char* name;
    decltype(E::DFHybridSearch1D) entry;
  } methods[] = {{"quasi-uniform", E::DFQuasiUniformSearch1D},
                 {"sorted", E::DFSortedSearch1D},
                 {"peak", E::DFPeakSearch1D},
                 {"hybrid", E::DFHybridSearch1D}};
  for (const int n : kSizes) {
    const std::vector<T> x = this->partition(n), at = this->sites(x);
    const T step = (x.back() - x.front()) / (n - 1);
    for (const auto& method : methods) {
      // No cell is -1, so a site left without an answer shows up.
      std::vector<std::int32_t> cells(at.size(), -1);
      std::int32_t last = 0;
      ASSERT_EQ(method.entry(n, x.data(), at.size(), at.data(), &last, step, nullptr, 0, nullptr,
                             cells.data(), 0, nullptr, nullptr, nullptr),
                DfStatusOk);
      for (std::size_t i = 0; i < at.size(); ++i) {
        ASSERT_EQ(cells[i], this->expected(x, at[i]))
            << method.name << ", " << n << " points, " << at[i];
      }
    }
  }
}

// The quotient may round across a point.
TYPED_TEST(Search, UniformPartitionIsFoundBesideItsPoints) {
  using T = TypeParam;
  for (const int n : kSizes) {
    const T ends[] = {-1, 2}, step = T(3) / (n - 1);
    std::vector<T> x(n);
    for (int i = 0; i < n; ++i) x[i] = i * step - 1;
    // The computed last point may miss 2 by a rounding, while the search is given 2 itself as the
    // end.
    x.back() = 2;
    const std::vector<T> at = this->sites(x);
    std::vector<std::int32_t> cells(at.size());
    Entries<T>::DFUniformSearch1D(n, ends, at.size(), at.data(), nullptr, step, nullptr, 0, nullptr,
                                  cells.data(), 0, nullptr, nullptr, nullptr);
    for (std::size_t i = 0; i < at.size(); ++i) {
      const std::int64_t cell = this->expected(x, at[i]);
      const bool beside = std::any_of(x.begin(), x.end(), [&](T point) {
        return std::abs(at[i] - point) <= 4 * std::numeric_limits<T>::epsilon();
      });
      // The bool serves as the allowed difference: one cell for a site within a few roundings of a
      // point, none elsewhere.
      ASSERT_LE(std::abs(cells[i] - cell), beside) << n << " points, " << at[i];
      // Outside the range, and at its right end, rounding is no excuse: the cell must be exactly
      // 0, n or, at 2 itself, n - 1.
      if (at[i] < -1 || at[i] >= 2) {
        ASSERT_EQ(cells[i], cell) << n << " points, " << at[i];
      }
    }
  }
}

TYPED_TEST(Search, OddSitesStayWithinThePartition) {
  using T = TypeParam;
  using E = Entries<T>;
  std::vector<T> x = this->partition(7);
  const std::vector<T> at = {x[3], this->kNaN,  x[4], T(1e30), x[2], this->kInf, this->kNaN,
                             x[1], -this->kInf, x[5], x[6],    x[6], x[0] - 1};
  // Values for the last point: the proper one, NaN, and one below the first point, which breaks
  // the order. They are copied here, as are the sites above, because x[6] is overwritten in the
  // loop.
  const std::vector<T> ends = {x[6], this->kNaN, x[0] - 1};
  for (const auto entry : {E::DFUniformSearch1D, E::DFQuasiUniformSearch1D, E::DFSortedSearch1D,
                           E::DFPeakSearch1D, E::DFHybridSearch1D}) {
    for (const T step : {(x[6] - x[0]) / 6, T(0), -T(1), this->kNaN}) {
      for (const T end : ends) {
        x[6] = end;
        std::vector<std::int32_t> cells(at.size());
        std::int32_t last = 7;
        entry(7, x.data(), at.size(), at.data(), &last, step, nullptr, 0, nullptr, cells.data(), 0,
              nullptr, nullptr, nullptr);
        // With NaN sites, useless steps or disordered points there may be no right cell. What must
        // hold is the range from 0 to 7, so that a cell can't lead outside the partition's arrays.
        for (const std::int32_t cell : cells) {
          EXPECT_GE(cell, 0);
          EXPECT_LE(cell, 7);
        }
      }
    }
  }
}

// A float can't hold these counts.
TYPED_TEST(Search, AboveAHugeUniformPartition) {
  using T = TypeParam;
  const T ends[] = {0, 1}, at[] = {2, this->kInf, 1};
  // As floats the numbers of steps are rounded both ways: 2^24 + 1 goes down to 2^24, and 2^24 + 3
  // goes up to 2^24 + 4. Sites above the end must still get n itself and the end n - 1, so neither
  // can come from a rounded count.
  for (const std::int32_t n : {(1 << 24) + 2, (1 << 24) + 4, INT32_MAX}) {
    std::vector<std::int32_t> cells(3);
    Entries<T>::DFUniformSearch1D(n, ends, 3, at, nullptr, T(1) / (n - 1), nullptr, 0, nullptr,
                                  cells.data(), 0, nullptr, nullptr, nullptr);
    EXPECT_EQ(cells, (std::vector{n, n, n - 1}));
  }
}

TYPED_TEST(Search, SortedRunGoesOn) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2, 3, 4};
  // The running cell goes in as last and comes out as lastAfter. A site at the last point is
  // answered with 4 but doesn't move it, so {0.5, 4} leaves 1. A starting cell out of range does
  // no harm, and without sites last stays as it was.
  const struct {
    std::vector<T> at;
    std::int32_t last;
    std::vector<std::int32_t> cells;
    std::int32_t lastAfter;
  } cases[] = {
      {{0.5, 0.7, 2.5}, 0, {1, 1, 3}, 3},
      {{2.6}, 3, {3}, 3},
      {{0.5, 4}, 0, {1, 4}, 1},
      {{1.5, 0.5}, 0, {2, 2}, 2},             // not in order: the running cell still holds it
      {{5, 1.5, -1, 3}, 0, {5, 2, 0, 4}, 4},  // begins anew after the end
      {{1.5}, 99, {2}, 2},
      {{1.5}, -99, {2}, 2},
      {{}, 3, {}, 3},
  };
  for (const auto& c : cases) {
    std::vector<std::int32_t> cells(c.at.size());
    std::int32_t last = c.last;
    Entries<T>::DFSortedSearch1D(5, x.data(), c.at.size(), c.at.data(), &last, 0, nullptr, 0,
                                 nullptr, cells.data(), 0, nullptr, nullptr, nullptr);
    EXPECT_EQ(cells, c.cells);
    EXPECT_EQ(last, c.lastAfter);
  }
}

// Many sites at once take other ways than a single one.
TYPED_TEST(Search, SortedRunIsTheSameInPortions) {
  using T = TypeParam;
  const std::vector<T> x = this->partition(40);
  std::vector<T> at = this->sites(x);
  // Long runs of one site, each starting out of order with what precedes it, then a NaN and two
  // descending sites. Together with the sorted ones that makes 457, so a portion of 1000 is a
  // single call.
  at.insert(at.end(), 150, x[20]);
  at.insert(at.end(), 70, x[3]);
  at.insert(at.end(), 70, x[39]);
  at.insert(at.end(), {this->kNaN, x[9], x[2]});
  const auto search = [&](std::size_t portion) {
    // The extra entry at the end holds the running cell. It passes from one portion to the next
    // and is compared along with the cells.
    std::vector<std::int32_t> cells(at.size() + 1);
    for (std::size_t i = 0; i < at.size(); i += portion) {
      Entries<T>::DFSortedSearch1D(40, x.data(), std::min(portion, at.size() - i), &at[i],
                                   &cells.back(), 0, nullptr, 0, nullptr, &cells[i], 0, nullptr,
                                   nullptr, nullptr);
    }
    return cells;
  };
  for (const std::size_t portion : {17, 50, 1000}) EXPECT_EQ(search(portion), search(1)) << portion;
}

// Answers with these cells, then with the next ones.
struct Answers {
  std::int32_t status;
  std::vector<std::int64_t> cells;
  std::vector<std::int32_t> flags;
  std::vector<std::int64_t> counts = {};

  // Static, to fit the callback's signature; the object comes back through params. It writes no
  // more than *n entries, and entries beyond its lists keep what the search put there.
  static std::int32_t give(const std::int64_t* n, const void*, std::int64_t* cells,
                           std::int32_t* flags, void* params) {
    auto& self = *static_cast<Answers*>(params);
    self.counts.push_back(*n);
    for (std::size_t i = 0; i < self.cells.size() && i < std::size_t(*n); ++i)
      cells[i] = self.cells[i];
    for (std::size_t i = 0; i < self.flags.size() && i < std::size_t(*n); ++i)
      flags[i] = self.flags[i];
    return self.status;
  }
};

TYPED_TEST(Search, CallersAnswersAreCorrected) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2, 3, 4}, ends = {0, 4};
  const std::vector<T> at = {2, 3.5, 2, 4.5, 4, 0, 3, -1};
  // An answer stands if the site lies in that cell or on its edge: site 2 keeps cell 2, site 0
  // keeps cell 0. Others are replaced by the usual cell, so 3.5 goes from 1 to 4, and -7 or 2^40
  // are never used as an index. The uniform search settles on the usual cell for edges too, hence
  // 3 and 1.
  const std::vector<std::int64_t> answers = {2, 1, -7, 9, 1, 0, std::int64_t{1} << 40, 4};
  const std::vector<std::int32_t> found = {2, 4, 3, 5, 4, 0, 4, 0},
                                  uniform = {3, 4, 3, 5, 4, 1, 4, 0};
  // The 9s must not pass for flags set by the callback: the first call sets none, and its answers
  // are corrected all the same.
  std::vector<std::int32_t> flags(8, 9), cells(8);
  const auto search = [&](auto entry, const std::vector<T>& points, Answers asked) {
    return entry(5, points.data(), 8, at.data(), nullptr, 1, nullptr, 0, nullptr, cells.data(), 0,
                 Answers::give, &asked, flags.data());
  };
  using E = Entries<T>;
  EXPECT_EQ(search(E::DFUserDefSearch1D, x, {7, answers, {}}), 7);
  EXPECT_EQ(cells, found);
  EXPECT_EQ(search(E::DFUniUserDefSearch1D, ends, {0, answers, {}}), DfStatusOk);
  EXPECT_EQ(cells, uniform);
  EXPECT_EQ(search(E::DFUserDefSearch1D, x, {0, answers, {0, 1, 1}}), DfStatusOk);
  EXPECT_EQ(cells, (std::vector<std::int32_t>{2, 1, -7, 5, 4, 0, 4, 0}))
      << "flagged ones are final";
  // This status ends the search as a success without any correction: 5 and 7 stay although they
  // are wrong for these sites, and cells not answered are 0.
  EXPECT_EQ(search(E::DFUserDefSearch1D, x, {DfSearchAllCellsFound, {5, 7}, {}}), DfStatusOk);
  EXPECT_EQ(cells, (std::vector<std::int32_t>{5, 7, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(search(E::DFUserDefSearch1D, x, {-7, answers, {}}), -7);
  EXPECT_EQ(cells[0], 5) << "nothing is written";
}

TYPED_TEST(Search, CallerIsAskedOnceForManySites) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1}, at(5000, T(0.5));
  std::vector<std::int32_t> cells(5000), flags(5000);
  // So many sites need one allocation. If it fails, the callback isn't asked at all.
  forEachFailingAllocation([&](int k) {
    Answers answers = {0, {}, {}};
    EXPECT_EQ(
        Entries<T>::DFUserDefSearch1D(2, x.data(), 5000, at.data(), nullptr, 0, nullptr, 0, nullptr,
                                      cells.data(), 0, Answers::give, &answers, flags.data()),
        k < 1 ? DfStatusNoMemory : DfStatusOk);
    EXPECT_EQ(answers.counts.size(), k < 1 ? 0 : 1);
  });
  // The callback leaves the cells unanswered, and 0.5 lies in cell 1 of the points 0 and 1, so
  // each of the 5000 must have been corrected to 1.
  EXPECT_EQ(std::accumulate(cells.begin(), cells.end(), 0), 5000);
}

// ---- All sites of a request ----

template <class T>
std::int32_t searchAll(const Task<T>& task, const std::vector<T>& at, std::int64_t siteHint,
                       const T* searchHint, void* cells, std::int64_t count = -1,
                       const ThreadServices* threads = nullptr, Answers* answers = nullptr) {
  // With DfSitesUniform the array at holds just the two ends of the sites, so their number has to
  // be passed as count; otherwise the size of at is taken.
  return Entries<T>::DFSearch1D(task.handle, 0, count < 0 ? at.size() : count, at.data(), siteHint,
                                searchHint, cells, answers ? Answers::give : nullptr, answers,
                                threads);
}

// A caller may have it unmasked.
TYPED_TEST(Search, FarSitesRaiseNoInvalidOperation) {
  using T = TypeParam;
  constexpr T kInf = Drawing<T>::kInf;
  // 3e9 is beyond the 32-bit range, so converting it to an integer before limiting it would raise
  // the flag. With infinite ends the difference of equally spaced sites is infinity minus
  // infinity, which raises it too.
  const struct {
    T site;
    std::int32_t cell;
  } cases[] = {{3e9, 2}, {kInf, 2}, {-3e9, 0}, {-kInf, 0}};
  for (const auto& c : cases) {
    for (const std::int64_t partitionHint : {0, 2, 4}) {
      for (const std::int64_t siteHint : {0, int{DfSitesUniform}}) {
        SCOPED_TRACE(testing::Message()
                     << c.site << ", hints " << partitionHint << ", " << siteHint);
        const Task<T> task({0, 1}, {0, 0}, partitionHint);
        std::vector<std::int32_t> cells(11);
        std::feclearexcept(FE_INVALID);
        searchAll<T>(task, std::vector(11, c.site), siteHint, nullptr, cells.data());
        EXPECT_FALSE(std::fetestexcept(FE_INVALID));
        EXPECT_EQ(cells, std::vector(11, c.cell));
      }
    }
  }
}

// In the largest partition, sorted sites lie close together at first and far apart later.
TYPED_TEST(Search, ThreadsFindWhatOneThreadFinds) {
  using T = TypeParam;
  for (const int n : {50, 500, 200000}) {
    std::vector<T> x = this->partition(n), at = this->draw(20000, x[0], x[std::min(n - 1, 9999)]);
    // The first 300 sites are replaced by ones from the whole range; the others stay within the
    // first 10000 points.
    std::ranges::copy(this->draw(300, x[0], x[n - 1]), at.begin());
    for (const std::int64_t hint : {0, int{DfSitesSorted}}) {
      if (hint) std::sort(at.begin(), at.end());
      for (const std::int64_t partitionHint : {0, 2, 4}) {
        const std::vector<T> ends = {x[0], x[n - 1]};
        const Task<T> task(partitionHint == 4 ? ends : x, std::vector<T>(n), partitionHint, n);
        std::vector<std::int32_t> alone(at.size()), shared(at.size());
        ASSERT_EQ(searchAll<T>(task, at, hint, nullptr, alone.data(), -1, &kSerialThreads),
                  DfStatusOk);
        ASSERT_EQ(searchAll<T>(task, at, hint, nullptr, shared.data(), -1, &kParallelThreads),
                  DfStatusOk);
        EXPECT_EQ(alone, shared);
        // The uniform search sees just the ends, not the uneven points in x, so expected() doesn't
        // apply. There the agreement of both runs is the test.
        if (partitionHint == 4) continue;
        for (std::size_t i = 0; i < at.size(); ++i) ASSERT_EQ(alone[i], this->expected(x, at[i]));
      }
    }
  }
}

TYPED_TEST(Search, HintsAreCheckedWhereTheyCount) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2, 3};
  // The search hint is read only where the method is still open. Sorted sites or partition hint 2
  // settle it, and an invalid kind goes unnoticed; both site hints together don't, so there it is
  // refused. The position matters for the peak kind alone, where 4 passes, while 4.5, -1 and NaN
  // don't.
  const struct {
    std::int64_t partitionHint, siteHint;
    T kind, position;
    std::int32_t status;
  } cases[] = {
      {0, 0, 0, -5, DfStatusOk},
      {0, 0, DfSearchHintPeak, 4, DfStatusOk},
      {0, 0, DfSearchHintPeak, T(4.5), DfStatusBadSearchHint},
      {0, 0, DfSearchHintPeak, -1, DfStatusBadSearchHint},
      {0, 0, DfSearchHintPeak, this->kNaN, DfStatusBadSearchHint},
      {0, 0, T(0.5), 1, DfStatusBadSearchHint},
      {0, DfSitesSorted + DfSitesUniform, T(0.5), 1, DfStatusBadSearchHint},
      {0, DfSitesSorted, T(0.5), 1, DfStatusOk},
      {2, 0, T(0.5), 1, DfStatusOk},
  };
  for (const auto& c : cases) {
    const Task<T> task(x, x, c.partitionHint);
    const T hint[] = {0, c.kind, 0, 0, c.position};
    std::int32_t cells[2] = {-1, -1};
    EXPECT_EQ(searchAll<T>(task, {T(0.5), 3}, c.siteHint, hint, cells), c.status)
        << c.kind << ", " << c.position;
    EXPECT_EQ(cells[0], c.status ? -1 : 1);
    EXPECT_EQ(cells[1], c.status ? -1 : 3);
  }
}

TYPED_TEST(Search, CellsHaveTheCallersWidth) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2, 3};
  const Task<T> task(x, x, 0, 0, 1);
  constexpr bool kWide = sizeof(T) == sizeof(double);
  // For this task double cells are 64 bits wide and float cells 32. Seen as 32-bit halves, cell 1
  // reads 1, 0, low half first. With a callback, as below, both precisions write 64 bits.
  std::vector<std::int32_t> cells(kWide ? 6 : 3, -1);
  ASSERT_EQ(searchAll<T>(task, {0, 1, 2}, 0, nullptr, cells.data()), DfStatusOk);
  EXPECT_EQ(cells, kWide ? (std::vector<std::int32_t>{1, 0, 2, 0, 3, 0})
                         : (std::vector<std::int32_t>{1, 2, 3}));
  Answers answers = {0, {}, {}};
  std::vector<std::int64_t> wide(3, -1);
  ASSERT_EQ(searchAll<T>(task, {0, 1, 2}, 0, nullptr, wide.data(), -1, nullptr, &answers),
            DfStatusOk);
  EXPECT_EQ(wide, (std::vector<std::int64_t>{0, 2, 3})) << "a site at the first point keeps cell 0";
}

TYPED_TEST(Search, EqualStepsNeverPassTheirEnd) {
  using T = TypeParam;
  for (int round = 0; round < 1000; ++round) {
    const T first = this->draw(1, 0, 1)[0], last = this->draw(1, 2, 3)[0];
    const Task<T> task({first, (first + last) / 2, last}, {0, 0, 0});
    std::vector<std::int32_t> cells(2 + round);
    for (const auto& ends : {std::vector<T>{first, last}, {last, first}}) {
      ASSERT_EQ(searchAll<T>(task, ends, DfSitesUniform, nullptr, cells.data(), cells.size()),
                DfStatusOk);
      // A last site rounded past its end would land in cell 3, or in cell 0 when the steps
      // descend.
      for (const std::int32_t cell : cells)
        ASSERT_TRUE(cell == 1 || cell == 2) << first << ' ' << last;
      EXPECT_NE(cells.front(), cells.back());
    }
  }
  // One site has no step, as count - 1 would be a divisor of 0. The answer must come from 1.5, in
  // cell 2, and not from 7, which would give 3.
  const Task<T> task({0, 1, 2}, {0, 0, 0});
  std::int32_t cell = -1;
  ASSERT_EQ(searchAll<T>(task, {T(1.5), 7}, DfSitesUniform, nullptr, &cell, 1), DfStatusOk);
  EXPECT_EQ(cell, 2) << "a single site is the first";
}

TYPED_TEST(Search, CallerIsAskedInChunks) {
  using T = TypeParam;
  const Task<T> task({0, 1, 2}, {0, 0, 0});
  // The callback gets up to 128 sites at a time and is asked until a chunk isn't full, so 256
  // sites end with a call for 0, and no sites at all still mean one call. A negative answer or
  // DfSearchAllCellsFound ends the calls at once or with the last sites.
  const struct {
    std::int64_t sites;
    std::int32_t answer, status;
    std::vector<std::int64_t> counts;
  } cases[] = {
      {256, 3, 3, {128, 128, 0}},
      {130, DfSearchAllCellsFound, 0, {128, 2}},
      {0, 5, 5, {0}},
      {300, -9, -9, {128}},
  };
  for (const auto& c : cases) {
    Answers answers = {c.answer, {}, {}};
    const std::vector<T> at(c.sites, T(1.5));
    std::vector<std::int32_t> cells(c.sites, -1);
    EXPECT_EQ(searchAll<T>(task, at, 0, nullptr, cells.data(), -1, nullptr, &answers), c.status);
    EXPECT_EQ(answers.counts, c.counts);
    // After a negative answer nothing is written. With all cells declared found, the unanswered
    // ones stay 0; otherwise they are corrected to 2, the cell of 1.5.
    const std::int32_t expected = c.answer < 0 ? -1 : c.answer == DfSearchAllCellsFound ? 0 : 2;
    for (const std::int32_t cell : cells) ASSERT_EQ(cell, expected);
  }
}

TYPED_TEST(Search, MissingArraysAreRefused) {
  using T = TypeParam;
  const Task<T> task({0, 1, 2}, {0, 0, 0});
  std::int32_t cells[1];
  const auto search = [](const DFTask* task, std::int64_t n, const T* sites, void* cells) {
    return Entries<T>::DFSearch1D(task, 0, n, sites, 0, nullptr, cells, nullptr, nullptr, nullptr);
  };
  EXPECT_EQ(search(nullptr, 1, task.x.data(), cells), DfStatusNullTask);
  EXPECT_EQ(search(task.handle, 1, nullptr, cells), DfStatusNullOutput);
  EXPECT_EQ(search(task.handle, 1, task.x.data(), nullptr), DfStatusNullOutput);
  EXPECT_EQ(search(task.handle, 0, nullptr, nullptr), DfStatusOk);

  using E = Entries<T>;
  const T* const x = task.x.data();
  // A missing callback counts as a missing output array, even without sites. The uniform search
  // with nothing to look for succeeds despite its null partition and zero points.
  const struct {
    decltype(E::DFHybridSearch1D) entry;
    std::int32_t points;
    const T* x;
    std::int32_t sites, status;
  } singles[] = {
      {E::DFUserDefSearch1D, 3, x, 1, DfStatusNullOutput},
      {E::DFUniUserDefSearch1D, 3, x, 0, DfStatusNullOutput},
      {E::DFHybridSearch1D, 3, nullptr, 1, DfStatusNullPartition},
      {E::DFQuasiUniformSearch1D, 0, x, 1, DfStatusBadPointCount},
      {E::DFUniformSearch1D, 0, nullptr, 0, DfStatusOk},
  };
  for (const auto& c : singles) {
    std::int32_t flags[1];
    EXPECT_EQ(c.entry(c.points, c.x, c.sites, x, nullptr, 1, nullptr, 0, nullptr, cells, 0, nullptr,
                      nullptr, flags),
              c.status);
  }
}

}  // namespace
}  // namespace rud
