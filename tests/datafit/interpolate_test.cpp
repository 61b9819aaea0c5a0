/*
 * Checks one-dimensional spline evaluation, derivatives, steps, look-ups and cells through
 * DFInterpolate1D. A Request collects the optional arguments, sizes the results and marks them
 * with -77 before the call; its call operator expects success, and run() returns the status. An
 * Own carries a C++ function through the C callback interface and counts the sites it was asked
 * for. Many tests compare two requests that must agree, such as with and without threads or
 * callbacks; others use quadruple precision or values worked out by hand. Requests keep plain
 * pointers to their callbacks and cells, so those have to outlive them.
 */
#include <quadmath.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <limits>
#include <random>

#include "core/memory.h"
#include "tests/datafit/task.h"
#include "tests/support/allocation.h"
#include "tests/support/threads.h"

namespace rud {
namespace {

// A callback with its parameters: it computes each result as function(f, site, r, cell).
template <class T>
struct Own {
  std::function<T(std::int64_t, T, std::int64_t, std::int64_t)> function;
  // How much call() writes for a site. The numbers must not exceed the functions of the task and
  // the results of the request, because the library provides the space.
  std::int64_t functions = 1, results = 1;
  std::int32_t status = 0;
  // Added up over calls, and atomic because blocks may run on several threads at once. A test that
  // counts anew has to reset it.
  std::atomic<std::int64_t> sites{0};

  // Writes function by function, then site by site, with the results of a site side by side: for 2
  // sites and 2 results the order is f0 s0 r0, f0 s0 r1, f0 s1 r0 and so on. It isn't told the
  // result hint, so arranging the values for the caller is left to the library.
  static std::int32_t call(const std::int64_t* n, const std::int64_t* cells, const void* sites,
                           void* values, void* params) {
    auto& own = *static_cast<Own*>(params);
    own.sites += *n;
    auto* r = static_cast<T*>(values);
    for (std::int64_t f = 0; f < own.functions; ++f) {
      for (std::int64_t i = 0; i < *n; ++i) {
        for (std::int64_t k = 0; k < own.results; ++k) {
          *r++ = own.function(f, static_cast<const T*>(sites)[i], k, cells[i]);
        }
      }
    }
    return own.status;
  }
};

// A call with everything that is usually left out.
template <class T>
struct Request {
  // Designated initializers must follow this order of members. It has inside before above, while
  // the library takes below, above, inside.
  std::int64_t siteHint = 0;
  std::vector<std::int32_t> flags = {};
  std::int64_t resultHint = DfStorageDefault;
  std::int64_t computeType = 0;
  void* cells = nullptr;
  const ThreadServices* threads = nullptr;
  Own<T>*below = nullptr, *inside = nullptr, *above = nullptr;
  DfSearchCallback search = nullptr;
  const T* searchHint = nullptr;

  // Results per site: the number of flags that are not 0, or 1 if there are none, since the value
  // itself is then computed. {1, 0, 1, 1} gives 3 and {0, 0, 0} gives 1.
  std::int64_t number() const {
    return std::max<std::int64_t>(flags.size() - std::count(flags.begin(), flags.end(), 0), 1);
  }
  std::int32_t run(const Task<T>& task, const std::vector<T>& at, std::vector<T>& results,
                   std::int64_t count = -1) const {
    // A count is passed explicitly when the sites are uniform and at holds only their two ends.
    if (count < 0) count = at.size();
    results.assign(count * task.functions * number(), T(-77));
    // A missing Own becomes a null callback, which leaves that side to the library.
    const auto callback = [](Own<T>* own) { return own ? Own<T>::call : nullptr; };
    return Entries<T>::DFInterpolate1D(task.handle, computeType, 0, count, at.data(), siteHint,
                                       flags.size(), flags.data(), searchHint, results.data(),
                                       resultHint, cells, callback(below), below, callback(above),
                                       above, callback(inside), inside, search, nullptr, threads);
  }
  std::vector<T> operator()(const Task<T>& task, const std::vector<T>& at,
                            std::int64_t count = -1) const {
    std::vector<T> results;
    EXPECT_EQ(run(task, at, results, count), DfStatusOk);
    return results;
  }
};

template <class T>
class Interpolate : public Drawing<T> {
 public:
  // Random coefficients: evaluation has no need of a construction.
  void describe(Task<T>& task, std::int64_t order, std::int64_t type = 0) {
    task.describe(order, type);
    task.coeffs = this->draw(task.coeffs.size());
    // The assignment replaces the storage of the vector, so the task has to be given the new
    // address.
    Entries<T>::EditPtr(task.handle, DfParamCoeffs, task.coeffs.data());
  }
};
TYPED_TEST_SUITE(Interpolate, Precisions);

// A derivative of a polynomial, and the sum of the magnitudes of its terms.
template <class T>
std::pair<__float128, __float128> exactDerivative(const T* c, int size, int order, __float128 d) {
  // Horner's scheme on the coefficients c[power] * power * (power - 1) and so on. For c = {1, 2,
  // 3, 4}, order 1 and d = 2 they are 12, 6 and 2, giving (12 * 2 + 6) * 2 + 2 = 62. If order is
  // size or more, the loop doesn't run and both sums are 0.
  __float128 value = 0, magnitude = 0;
  for (int power = size - 1; power >= order; --power) {
    __float128 term = c[power];
    for (int i = 0; i < order; ++i) term *= power - i;
    value = value * d + term;
    // The same sum without cancellation. It sets the scale of the permitted error, which the value
    // couldn't do when its terms nearly cancel.
    magnitude = magnitude * fabsq(d) + fabsq(term);
  }
  return {value, magnitude};
}

TYPED_TEST(Interpolate, ValuesAndDerivativesOfEveryOrder) {
  using T = TypeParam;
  // Flag i asks for derivative i, and any number but 0 sets it, as -1 and 2 do here. The results
  // come in ascending order of derivative.
  const struct {
    std::vector<std::int32_t> flags, orders;
  } requests[] = {
      {{}, {0}},
      {{0, 0, 0}, {0}},
      {{1, 1}, {0, 1}},
      {{1, 0, 1, 1}, {0, 2, 3}},
      {{0, 0, 0, 0, 1}, {4}},
      {{-1, 1, 0, 0, 0, 2, 1}, {0, 1, 5, 6}},
  };
  const std::vector<T> x = {-2, -1, -0.25, 0.5, 1.5, 2};
  std::vector<T> at = this->draw(300, -3, 3);
  // Sites 100 to 105 lie on the points. There the piece to the right is expected, and at the last
  // point the last piece.
  std::copy(x.begin(), x.end(), at.begin() + 100);
  const std::int64_t sites = at.size(), pieces = x.size() - 1;
  for (const int order : {2, 3, 4, 5, 12}) {
    Task<T> task(x, std::vector<T>(2 * x.size()));
    this->describe(task, order);
    for (const auto& request : requests) {
      const std::int64_t number = request.orders.size();
      // By default the results are ordered by function, derivative and site; with DfStorageRows,
      // by function, site and derivative.
      const auto inRows = Request<T>{.flags = request.flags}(task, at);
      const auto bySite = Request<T>{.flags = request.flags, .resultHint = DfStorageRows}(task, at);
      for (std::int64_t f = 0; f < 2; ++f) {
        for (std::int64_t i = 0; i < sites; ++i) {
          // The search leaves out both ends, so sites outside get the first or the last piece: -3
          // finds x[1] and piece 0, and 2 finds x[5] and piece 4. The piece starts at right[-1].
          const auto right = std::upper_bound(x.begin() + 1, x.end() - 1, at[i]);
          const T* c = &task.coeffs[order * (f * pieces + (right - x.begin() - 1))];
          for (std::int64_t r = 0; r < number; ++r) {
            const auto [exact, magnitude] =
                exactDerivative(c, order, request.orders[r], __float128(at[i]) - right[-1]);
            const T result = inRows[(f * number + r) * sites + i];
            // A derivative past the degree has magnitude 0, so its result must be exactly 0.
            const double bound = order * std::numeric_limits<T>::epsilon() * double(magnitude);
            ASSERT_LE(double(fabsq(result - exact)), bound)
                << "spline of order " << order << ", derivative " << request.orders[r] << " at "
                << at[i];
            ASSERT_EQ(bySite[(f * sites + i) * number + r], result);
          }
        }
      }
    }
  }
}

TYPED_TEST(Interpolate, FlagsHaveTheCallersWidth) {
  using T = TypeParam;
  // The 1 at the end goes with 64-bit integers in the caller's arrays. Tests that pass 32-bit
  // flags or cells leave it out.
  Task<T> task({0, 1}, {0, 0}, 0, 0, 1);
  task.describe(4, 0);
  task.coeffs = {1, 2, 3, 4};
  // The middle flag has only bit 32 set and is expected to count as 0. So the value, 1, and the
  // second derivative, 2 * 3 = 6, are written, and the last 9 stays. Reading the array in steps of
  // 32 bits on a little-endian machine would miss the third flag and leave 9 in second place too.
  const std::int64_t flags[] = {1, std::int64_t{1} << 32, 1};
  const T at = 0;
  T results[3] = {9, 9, 9};
  EXPECT_EQ(Entries<T>::DFInterpolate1D(task.handle, 0, 0, 1, &at, 0, 3, flags, nullptr, results, 0,
                                        nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                        nullptr, nullptr, nullptr, nullptr),
            DfStatusOk);
  EXPECT_EQ((std::vector<T>(results, results + 3)), (std::vector<T>{1, 6, 9}));
}

TYPED_TEST(Interpolate, ThreadsGiveTheSameBits) {
  using T = TypeParam;
  // Static, because run is a plain function pointer and its lambda can't capture.
  static std::atomic<int> runs, bodies;
  ThreadServices counted = kParallelThreads;
  counted.run = [](std::int32_t count, std::int32_t threads, void* context, ThreadBody body) {
    ++runs;
    bodies += count;
    EXPECT_EQ(threads, 4);
    kParallelThreads.run(count, threads, context, body);
  };
  Task<T> task({0, 1, 2, 4}, std::vector<T>(12));
  this->describe(task, 4);
  for (const std::int64_t hint : {int{DfStorageDefault}, int{DfStorageRows}}) {
    for (const std::size_t sites : {4096, 4097, 8192}) {
      runs = bodies = 0;
      std::vector<T> at = this->draw(sites, -1, 5);
      std::sort(at.begin(), at.end());
      // The 3 functions and 2 results match the task, with 12 values on 4 points, and the flags
      // {1, 1}. As the cell is part of the sum, wrong cells on a thread would show in the results.
      Own<T> own = {
          [](std::int64_t f, T s, std::int64_t r, std::int64_t cell) { return f + s + r + cell; },
          3, 2};
      for (Own<T>* below : {static_cast<Own<T>*>(nullptr), &own}) {
        std::vector<std::int32_t> alone(sites), shared(sites);
        Request<T> request = {.siteHint = DfSitesSorted,
                              .flags = {1, 1},
                              .resultHint = hint,
                              .computeType = DfComputeCells,
                              .cells = alone.data(),
                              .below = below};
        const std::vector<T> results = request(task, at);
        // The same request again, now with threads and with another array for its cells, so that
        // both the results and the cells can be compared.
        request.threads = &counted;
        request.cells = shared.data();
        EXPECT_EQ(request(task, at), results);
        EXPECT_EQ(shared, alone);
      }
      // The request without a callback and the one with it make one run each, and only above 4096
      // sites. The items are whole blocks of 256: 4097 sites give 16 items per run, with the last
      // site outside them.
      EXPECT_EQ(runs, sites > 4096 ? 2 : 0);
      EXPECT_EQ(bodies, sites > 4096 ? 2 * (sites / 256) : 0);
    }
  }
}

TYPED_TEST(Interpolate, StepsAndLookUp) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2, 3, 4}, y = {10, 11, 12, 13, 14, 20, 21, 22, 23, 24};
  // One distance within the tolerance expected of look-ups on a uniform partition, and one beyond
  // it.
  const T near = sizeof(T) == 8 ? 1e-13 : 1e-4, far = 10 * near;
  // Left-continuous steps keep the value of the point before up to and including the next: 1 still
  // gives 10, and 1.5 gives 11. Right-continuous steps give 11 from 1 on. Past the last point both
  // give 14.
  const struct {
    std::int64_t type;
    std::vector<T> at, results;
  } cases[] = {
      {DfTypeStepLeftContinuous, {-1, 0, 1, 1.5, 2, 4, 5}, {10, 10, 10, 11, 11, 13, 14}},
      {DfTypeStepRightContinuous, {-1, 0, 1, 1.5, 3.5, 4, 5}, {10, 10, 11, 11, 13, 14, 14}},
      {DfTypeLookup, {2, 4, 0, 1, 3}, {12, 14, 10, 11, 13}},
  };
  // A site on a point keeps this cell.
  const DfSearchCallback closedOnTheRight = [](const std::int64_t* n, const void* sites,
                                               std::int64_t* cells, std::int32_t*, void*) {
    // For these points the cell is the site rounded up: 1.5 is in cell 2, and 2 itself stays
    // there. The results must be the same as with the library's own search.
    for (std::int64_t i = 0; i < *n; ++i) cells[i] = std::ceil(static_cast<const T*>(sites)[i]);
    return 0;
  };
  for (const bool uniform : {false, true}) {
    Task<T> task(uniform ? std::vector<T>{0, 4} : x, y, uniform ? 4 : 0, 5);
    for (const auto& c : cases) {
      task.describe(0, c.type);
      std::vector<T> both = c.results;
      for (const T value : c.results) both.push_back(value + 10);
      EXPECT_EQ(Request<T>{}(task, c.at), both) << c.type;
      EXPECT_EQ(Request<T>{.search = closedOnTheRight}(task, c.at), both) << c.type;
      // Look-ups don't take a NaN or derivatives; the table lookUps below covers those.
      if (c.type == DfTypeLookup) continue;
      EXPECT_TRUE(std::isnan(Request<T>{}(task, {this->kNaN})[0])) << c.type;
      // One row of zeros goes after the values of the first function and one after those of the
      // second, since the order is function, derivative, site.
      both.insert(both.begin() + c.at.size(), c.at.size(), 0);
      both.insert(both.end(), c.at.size(), 0);
      EXPECT_EQ((Request<T>{.flags = {1, 1}}(task, c.at)), both) << "derivatives are 0";
    }
    // {1, 1} is refused for asking for two results, {0, 1} for the order of its one derivative. A
    // miss is reported before the number of results, as the NaN site shows, but without sites that
    // number is still checked.
    const struct {
      T site;
      std::vector<std::int32_t> flags;
      std::int32_t status;
    } lookUps[] = {
        {2 + near, {}, uniform ? DfStatusOk : DfStatusLookupMiss},
        {2 - near, {}, uniform ? DfStatusOk : DfStatusLookupMiss},
        {2 + far, {}, DfStatusLookupMiss},
        {-1, {}, DfStatusLookupMiss},
        {5, {}, DfStatusLookupMiss},
        {this->kNaN, {1, 1}, DfStatusLookupMiss},
        {2, {1, 1}, DfStatusLookupDerivCount},
        {2, {0, 1}, DfStatusLookupDerivOrder},
    };
    for (const auto& c : lookUps) {
      std::vector<T> results;
      const Request<T> request = {.flags = c.flags};
      EXPECT_EQ(request.run(task, {c.site}, results), c.status) << c.site;
      EXPECT_EQ(results[0], c.status ? -77 : 12) << c.site;
    }
    std::vector<T> results;
    EXPECT_EQ((Request<T>{.flags = {1, 1}}.run(task, {}, results)), DfStatusLookupDerivCount);
  }
}

// Pieces between knots, each in powers of the distance from the point in it.
TYPED_TEST(Interpolate, SubbotinPiecesLieBetweenKnots) {
  using T = TypeParam;
  // The piece for each site follows from borders at 0.5 and 1.5.
  const std::vector<T> at = {-1, 0, 0.4, 0.6, 1, 1.4, 1.6, 2, 3};
  const std::vector<T> pieces = {0, 0, 0, 1, 1, 1, 2, 2, 2};
  // Three ways to the same borders: the midpoints by default, the full list with both ends, and
  // the first and last of equally spaced inner knots.
  const struct {
    std::vector<T> knots;
    std::int64_t type;
  } cases[] = {
      {{}, 0},
      {{0, 0.5, 1.5, 2}, DfInnerCondKnotsBit},
      {{0.5, 1.5}, DfInnerCondKnotsBit + DfInnerCondVariantBit},
  };
  for (const bool uniform : {false, true}) {
    for (const auto& c : cases) {
      Task<T> task(uniform ? std::vector<T>{0, 2} : std::vector<T>{0, 1, 2}, {0, 0, 0},
                   uniform ? 4 : 0, 3);
      task.describe(3, DfTypeSubbotin, 0, {}, c.knots, c.type);
      task.coeffs = {10, 1, 0, 20, 1, 0, 30, 1, 0};
      Own<T> below = {[](std::int64_t, T, std::int64_t, std::int64_t) { return T(9); }};
      const std::vector<T> results = Request<T>{}(task, at),
                           others = Request<T>{.below = &below}(task, at);
      for (std::size_t i = 0; i < at.size(); ++i) {
        // Piece p has the coefficients 10 + 10p and 1 around the point p. For 0.6 that is 20 +
        // (0.6 - 1) = 19.6, because piece 1 already begins left of its point.
        const T expected = 10 + 10 * pieces[i] + (at[i] - pieces[i]);
        EXPECT_NEAR(results[i], expected, T(1e-5)) << at[i];
        // The callback answers for -1 alone, the one site below the partition.
        EXPECT_NEAR(others[i], i == 0 ? 9 : expected, T(1e-5)) << at[i];
      }
    }
  }
}

TYPED_TEST(Interpolate, CallbacksServeTheirSide) {
  using T = TypeParam;
  for (const bool uniform : {false, true}) {
    for (const std::int64_t siteHint : {0, int{DfSitesSorted}}) {
      for (const std::int64_t resultHint : {int{DfStorageDefault}, int{DfStorageRows}}) {
        const std::vector<T> x = {0, 1, 2, 3};
        Task<T> task(uniform ? std::vector<T>{0, 3} : x, std::vector<T>(8), uniform ? 4 : 0, 4, 1);
        this->describe(task, 2);
        std::vector<T> at = this->draw(700, -1, 4);
        // Both ends and the number just below the last one are made sure of: the ends count as
        // inside, and rounding could move the third into another cell.
        at[5] = 0;
        at[9] = 3;
        at[300] = std::nextafter(T(3), T(0));
        if (siteHint) std::sort(at.begin(), at.end());
        const std::vector<T> plain =
            Request<T>{.siteHint = siteHint, .resultHint = resultHint}(task, at);
        // These compute the spline itself.
        const auto spline = [&](std::int64_t f, T s, std::int64_t, std::int64_t piece) {
          // A function has 3 pieces of 2 coefficients. The cell that a callback gets is used as a
          // piece counted from 0, the nearest one for sites outside. The cells returned to the
          // caller are different: they run from 0 below to 4 above.
          const T* c = &task.coeffs[6 * f + 2 * piece];
          return c[1] * (s - x[piece]) + c[0];
        };
        Own<T> below = {spline, 2}, inside = {spline, 2}, above = {spline, 2};
        std::vector<std::int64_t> cells(at.size(), -1);
        const Request<T> request = {.siteHint = siteHint,
                                    .resultHint = resultHint,
                                    .computeType = DfComputeCells,
                                    .cells = cells.data(),
                                    .below = &below,
                                    .inside = &inside,
                                    .above = &above};
        EXPECT_EQ(request(task, at), plain);
        const auto count = [&](auto condition) {
          return std::count_if(at.begin(), at.end(), condition);
        };
        // The comparisons are strict, because sites on 0 and 3 belong to the inside callback.
        EXPECT_EQ(below.sites, count([](T s) { return s < 0; }));
        EXPECT_EQ(above.sites, count([](T s) { return s > 3; }));
        // With the two counts above, this shows that no site is left out or asked for twice.
        EXPECT_EQ(below.sites + inside.sites + above.sites, 700);
        for (std::size_t i = 0; i < at.size(); ++i) {
          // The search counts the points up to the site: none below the partition and 4 above it.
          // The last point still belongs to cell 3, hence the 1 taken off there.
          const auto cell = std::upper_bound(x.begin(), x.end(), at[i]) - x.begin() - (at[i] == 3);
          // The bool serves as the permitted difference: one cell near the end of a uniform
          // partition, where rounding decides, and none elsewhere.
          ASSERT_LE(std::abs(cells[i] - cell), uniform && at[i] > 2.9) << at[i];
        }
        // One of them alone leaves the others to the library.
        Own<T> sevens = {[](std::int64_t, T, std::int64_t, std::int64_t) { return T(7); }, 2};
        std::vector<T> mixed =
            Request<T>{.siteHint = siteHint, .resultHint = resultHint, .inside = &sevens}(task, at);
        for (std::size_t i = 0; i < mixed.size(); ++i) {
          // With one result per site, both hints put the sites of the first function before those
          // of the second.
          const T s = at[i % at.size()];
          ASSERT_EQ(mixed[i], s >= 0 && s <= 3 ? 7 : plain[i]) << s;
        }
      }
    }
  }
}

TYPED_TEST(Interpolate, CallbacksEndTheComputation) {
  using T = TypeParam;
  Task<T> task({0, 1, 2}, {0, 0, 0});
  task.describe(2, 0);
  std::vector<T> at(1000, T(0.5)), results;
  at[600] = 5;
  Own<T> inside = {[](std::int64_t, T, std::int64_t, std::int64_t) { return T(1); }};
  Own<T> above = {inside.function, 1, 1, -7};
  const Request<T> request = {.inside = &inside, .above = &above};
  EXPECT_EQ(request.run(task, at, results), -7);
  EXPECT_EQ(results[600], 1) << "its values are kept";
  // Site 600 is in the block from 512 to 767. That block is finished although a callback failed in
  // it, and the next one, from 768, is not begun.
  EXPECT_EQ(results[767], 1);
  EXPECT_EQ(results[768], -77);
  // A positive status is returned as well, here from the only block. The request holds pointers,
  // so changes to inside and above reach it.
  inside.status = 5;
  EXPECT_EQ(request.run(task, std::vector<T>(3, T(0.5)), results), 5);

  above.status = 0;
  // With no functions, call() writes nothing and still reports success.
  above.functions = 0;
  EXPECT_EQ(request.run(task, {5}, results), DfStatusOk);
  EXPECT_EQ(results[0], 0) << "nothing was answered";
  above.functions = 1;
  above.status = -7;

  // Others go on when one block fails.
  at.resize(5000, T(0.5));
  Request<T> shared = request;
  shared.threads = &kParallelThreads;
  EXPECT_EQ(shared.run(task, at, results), -7);
  // With threads, the failure doesn't keep other items from being computed. What stays untouched
  // is the rest after the last whole block, 5000 - 19 * 256 = 136 sites. The callback inside still
  // answers 5 here, and the negative status takes precedence.
  EXPECT_EQ(std::count(results.begin(), results.end(), -77), 5000 % 256);

  forEachFailingAllocation([&](int k) {
    inside.sites = 0;
    inside.status = 0;
    // Only the first allocation may matter. If it fails, the callback must not be called at all.
    EXPECT_EQ(request.run(task, {1, 1}, results), k < 1 ? DfStatusNoMemory : DfStatusOk);
    EXPECT_EQ(inside.sites, k < 1 ? 0 : 2);
  });
}

// Cells that a caller made up must not lead out of the arrays.
TYPED_TEST(Interpolate, OddCellsAndSitesStayInside) {
  using T = TypeParam;
  // The sites include NaN, both infinities and the last point, and they are not sorted.
  const std::vector<T> x = {0, 1, 2, 3},
                       at = {0.5, 1.5, 2.5, 0.5, this->kNaN, this->kInf, -this->kInf, 3};
  std::vector<std::int32_t> odd = {INT32_MIN, -1, 0, 4, 5, INT32_MAX, 1, 2};
  const DfSearchCallback nonsense = [](const std::int64_t* n, const void*, std::int64_t* cells,
                                       std::int32_t*, void*) {
    // These cells are far outside in both directions, so that careless arithmetic on them could
    // overflow; subtracting i here doesn't.
    for (std::int64_t i = 0; i < *n; ++i) cells[i] = i % 2 ? INT64_MAX - i : INT64_MIN / 2 - i;
    return std::int32_t{DfSearchAllCellsFound};
  };
  const std::pair<std::int64_t, std::int64_t> kinds[] = {{2, 0},
                                                         {3, 0},
                                                         {3, DfTypeSubbotin},
                                                         {4, 0},
                                                         {7, 0},
                                                         {0, DfTypeStepLeftContinuous},
                                                         {0, DfTypeStepRightContinuous},
                                                         {0, DfTypeLookup}};
  for (const std::int64_t partitionHint : {0, 2, 4}) {
    for (const auto& [order, type] : kinds) {
      Task<T> task(partitionHint == 4 ? std::vector<T>{0, 3} : x, std::vector<T>(8, T(1)),
                   partitionHint, 4);
      task.describe(order, type);
      Own<T> above = {[](std::int64_t, T, std::int64_t, std::int64_t) { return T(1); }, 2};
      for (Own<T>* callback : {static_cast<Own<T>*>(nullptr), &above}) {
        std::vector<T> results;
        // Sites such as 0.5 are not points, so a look-up has to miss. For the other kinds success
        // alone is checked, as made-up cells leave no meaningful value to compare.
        const std::int32_t expected = type == DfTypeLookup ? DfStatusLookupMiss : DfStatusOk;
        const Request<T> given = {
            .computeType = DfComputeFromCells, .cells = odd.data(), .above = callback};
        EXPECT_EQ(given.run(task, at, results), expected);
        const Request<T> asked = {.above = callback, .search = nonsense};
        EXPECT_EQ(asked.run(task, at, results), expected);
        // The sorted hint is false for these sites, yet the status must be the same as without it.
        for (const std::int64_t siteHint : {0, int{DfSitesSorted}}) {
          const Request<T> searched = {.siteHint = siteHint, .above = callback};
          EXPECT_EQ(searched.run(task, at, results), expected);
        }
      }
    }
  }
}

TYPED_TEST(Interpolate, RoundingAtTheEndOfAUniformPartition) {
  using T = TypeParam;
  for (std::int64_t n = 2; n < 300; ++n) {
    Task<T> task({0, 1}, std::vector<T>(n), 4, n);
    this->describe(task, 2);
    // No site is below 0, so adding this callback must leave the results as they are.
    Own<T> below = {[](std::int64_t, T, std::int64_t, std::int64_t) { return T(1); }};
    const std::vector<T> at = {std::nextafter(T(1), T(0)), 1};
    const std::vector<T> plain = Request<T>{}(task, at);
    EXPECT_EQ((Request<T>{.below = &below}(task, at)), plain) << n;
    // The pieces have random coefficients and don't join, so putting one of the two neighbouring
    // sites into another piece would show as a jump.
    EXPECT_NEAR(plain[0], plain[1], 2 * std::numeric_limits<T>::epsilon()) << n;
  }
}

TYPED_TEST(Interpolate, StepsOfAUniformPartitionLieOnItsPoints) {
  using T = TypeParam;
  for (const T first : {T(0), T(-3.1)}) {
    for (int n = 2; n < 60; ++n) {
      std::vector<T> x(n), y(n), at;
      for (int i = 0; i < n; ++i) {
        // The last point is the given end itself, since the formula could round to another number.
        x[i] = i < n - 1 ? i * ((1 - first) / (n - 1)) + first : 1;
        y[i] = i;
        // Adds the number just below the point, the point itself and the number just above:
        // nextafter returns its argument unchanged when both are equal.
        for (const T to : {-this->kInf, x[i], this->kInf}) at.push_back(std::nextafter(x[i], to));
      }
      Task<T> uniform({first, 1}, y, 4, n), listed(x, y);
      for (const std::int64_t type : {DfTypeStepLeftContinuous, DfTypeStepRightContinuous}) {
        uniform.describe(0, type);
        listed.describe(0, type);
        ASSERT_EQ(Request<T>{}(uniform, at), Request<T>{}(listed, at)) << n << " points, " << type;
      }
    }
  }
}

TYPED_TEST(Interpolate, LookUpFindsEveryPointOfAUniformPartition) {
  using T = TypeParam;
  constexpr T kUlp = std::numeric_limits<T>::epsilon();
  // In the last case 8 points share a length of 4.5 epsilons, about 0.64 from one to the next.
  // They are still distinct numbers, but their gaps differ after rounding.
  const struct {
    T first, last;
    int n;
  } cases[] = {
      {0, 1, 4200},                       // in float, the step is below the tolerance
      {0, 1e-9, 10001},                   // in double too
      {100.1, 20000, 200},                // points are rounded by more than the tolerance
      {-1 - kUlp, -1 + 7 * kUlp / 2, 8},  // the distance from a neighbour rounds to 0
  };
  for (const auto& c : cases) {
    std::vector<T> x(c.n), y(c.n);
    for (int i = 0; i < c.n; ++i) {
      x[i] = i * ((c.last - c.first) / (c.n - 1)) + c.first;
      // The value is the index of the point, so looking up the points must return y exactly, and a
      // neighbour taken by mistake would show.
      y[i] = i;
    }
    Task<T> task({c.first, c.last}, y, 4, c.n);
    task.describe(0, DfTypeLookup);
    EXPECT_EQ(Request<T>{}(task, x), y) << c.last;
    // Here task.x holds just the two ends. As many uniform sites as there are points have to fall
    // on the points themselves.
    EXPECT_EQ((Request<T>{.siteHint = DfSitesUniform}(task, task.x, c.n)), y) << c.last;
  }
}

TYPED_TEST(Interpolate, SitesBetweenTwoEnds) {
  using T = TypeParam;
  Task<T> task({0, 1, 2, 4}, std::vector<T>(4));
  this->describe(task, 4);
  for (const std::vector<T>& ends : {std::vector<T>{0, 4}, {4, 0}, {1, 1}}) {
    std::vector<T> at(1000);
    // The order of operations matters, because the results are compared for equality with those of
    // sites that the library computes from the ends.
    for (int i = 0; i < 1000; ++i) at[i] = i * ((ends[1] - ends[0]) / 999) + ends[0];
    // The last product may be rounded past the partition, where the end itself is expected
    // instead.
    if (ends[0] != ends[1]) at[999] = std::clamp<T>(at[999], 0, 4);
    EXPECT_EQ((Request<T>{.siteHint = DfSitesUniform}(task, ends, 1000)), Request<T>{}(task, at));
  }
  // A single site is the first end; the 9 must have no effect.
  EXPECT_EQ((Request<T>{.siteHint = DfSitesUniform}(task, {T(1.5), 9}, 1)),
            Request<T>{}(task, {T(1.5)}));
}

TYPED_TEST(Interpolate, RequestsAreCheckedInOrder) {
  using T = TypeParam;
  const T badHint[] = {0, 0.5, 0, 0, 0};
  Own<T> own = {[](std::int64_t, T, std::int64_t, std::int64_t) { return T(1); }};
  // The members badSearch and cellsGiven have the same two wrong hints. When the cells are given
  // there is no search, so the search hint is not looked at, and the result hint is what gets
  // refused.
  const Request<T> plain,
      two = {.below = &own, .inside = &own}, all = {.below = &own, .inside = &own, .above = &own},
      badResult = {.resultHint = 64}, badSearch = {.resultHint = 64, .searchHint = badHint},
      cellsGiven = {.resultHint = 64, .computeType = DfComputeFromCells, .searchHint = badHint},
      noCells = {.computeType = DfComputeCells};
  // Order 0 with the type 0 passes only if three callbacks leave nothing to the library; with two
  // it is refused.
  const struct {
    std::int64_t order, type;
    const Request<T>& request;
    std::int32_t status;
  } cases[] = {
      {1, 0, badSearch, DfStatusBadSplineType},
      {3, 2, plain, DfStatusBadSplineType},
      {4, 1, plain, DfStatusBadSplineType},
      {4, 6, plain, DfStatusBadSplineType},
      {0, 0, two, DfStatusBadSplineType},
      {0, 0, all, DfStatusOk},
      {2, 9, plain, DfStatusOk},
      {4, 5, plain, DfStatusOk},
      {7, 6, plain, DfStatusOk},
      {4, 0, badSearch, DfStatusBadSearchHint},
      {4, 0, badResult, DfStatusBadInterpResultHint},
      {4, 0, cellsGiven, DfStatusBadInterpResultHint},
      {4, 0, noCells, DfStatusNullOutput},
  };
  std::vector<T> results;
  for (const auto& c : cases) {
    Task<T> task({0, 1, 2}, {0, 1, 2});
    task.describe(c.order, c.type);
    EXPECT_EQ(c.request.run(task, {1}, results), c.status) << c.order << ", " << c.type;
    if (c.status) {
      EXPECT_EQ(results[0], -77) << "nothing is written";
    }
  }
  Task<T> task({0, 1, 2}, {0, 1, 2});
  // Sets the order alone, so the task has no coefficients.
  rud_df_kernel_iEditVal(task.handle, DfParamSplineOrder, 4);
  EXPECT_EQ(plain.run(task, {1}, results), DfStatusNullCoeffs);
  EXPECT_EQ(plain.run(task, {}, results), DfStatusOk) << "nothing to read without sites";
  const Request<T> inside = {.inside = &own};
  EXPECT_EQ(inside.run(task, {1}, results), DfStatusOk) << "the callback serves the only site";
  // The site 3 lies above the last point, where inside doesn't serve, so the library needs the
  // coefficients.
  EXPECT_EQ(inside.run(task, {1, 3}, results), DfStatusNullCoeffs);
}

}  // namespace
}  // namespace rud
