/*
 * Checks one-dimensional spline integration through DFIntegrate1D, for the precisions of the typed
 * suite and partly for float alone. A Request holds the optional arguments and wraps std::function
 * callbacks for the C interface; its call operator expects success, while run() hands back the
 * status for tests of refusals and early ends. The Integrate fixture builds tasks with random
 * coefficients and integrates their pieces in quadruple precision as a reference. Other tests
 * compare with values worked out by hand, with stored bit patterns, or with a second request that
 * has to agree. Results start as -77, so a test can tell what was written.
 */
#include <quadmath.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <functional>
#include <limits>
#include <memory>
#include <numeric>
#include <random>

#include "core/memory.h"
#include "tests/datafit/task.h"
#include "tests/support/allocation.h"
#include "tests/support/threads.h"

namespace rud {
namespace {

// The order is the number of coefficients of a piece. Order 0 marks the step kinds, which take
// their values from y instead.
struct Kind {
  const char* name;
  std::int64_t order, type;
};
// kQuadratic and kSubbotin share order 3, so code that treats them differently has to look at the
// type.
constexpr Kind kLinear = {"linear", 2, 0}, kQuadratic = {"quadratic", 3, 0},
               kCubic = {"cubic", 4, 0}, kSubbotin = {"Subbotin", 3, DfTypeSubbotin},
               kOrder5 = {"order 5", 5, 0}, kStepLeft = {"step left", 0, DfTypeStepLeftContinuous},
               kStepRight = {"step right", 0, DfTypeStepRightContinuous};
constexpr Kind kKinds[] = {kLinear, kQuadratic, kCubic, kSubbotin, kOrder5, kStepLeft, kStepRight};

// What a callback is asked for.
template <class T>
struct Part {
  // Cells number the stretches between points: with the points 0, 1, 2, 3 they are 1 to 3, with 0
  // below the first point and 4 above the last.
  std::int64_t lowerCell;
  T lower;
  std::int64_t upperCell;
  T upper;

  // Equality is exact, limits included, which lets CallbacksGetTheirParts compare whole lists.
  bool operator==(const Part&) const = default;
  // GoogleTest finds this by argument-dependent lookup, and neverCalled() reaches it through
  // PrintToString.
  friend void PrintTo(const Part& p, std::ostream* out) {
    *out << p.lower << " in " << p.lowerCell << " to " << p.upper << " in " << p.upperCell;
  }
};

// A callback; it answers with a status.
template <class T>
using Own = std::function<std::int32_t(Part<T>, T*)>;

// Stands for a callback that the limits must not reach. A call fails the test and answers with a
// negative status, which also ends the computation.
template <class T>
std::int32_t neverCalled(Part<T> part, T*) {
  ADD_FAILURE() << testing::PrintToString(part);
  return -1;
}

// A call with everything that is usually left out.
template <class T>
struct Request {
  // Designated initializers have to name the members in this order; those they skip keep these
  // defaults.
  std::int64_t leftHint = 0, rightHint = 0;
  const T *leftSearchHint = nullptr, *rightSearchHint = nullptr;
  std::int64_t resultHint = DfStorageDefault;
  // An empty function is passed on as a null callback, so the library integrates that part itself.
  Own<T> below = {}, above = {}, inside = {};
  DfSearchCallback search = nullptr;
  const ThreadServices* threads = nullptr;

  // The one C callback behind the three functions: own points to the std::function to run, whose
  // answer becomes the status. It expects a single interval per call.
  static std::int32_t call(const std::int64_t* count, const std::int64_t* lowerCell,
                           const void* lower, const std::int64_t* upperCell, const void* upper,
                           void* results, void* own) {
    EXPECT_EQ(*count, 1);
    const Part<T> part = {*lowerCell, *static_cast<const T*>(lower), *upperCell,
                          *static_cast<const T*>(upper)};
    // Holds for reversed intervals too: a callback gets its limits in ascending order, and the
    // sign is applied to its result afterwards. A NaN limit would fail here.
    EXPECT_LE(part.lower, part.upper);
    return (*static_cast<Own<T>*>(own))(part, static_cast<T*>(results));
  }
  std::int32_t run(const DFTask* task, std::int64_t count, const T* a, const T* b,
                   T* results) const {
    // Copies, because the library takes plain void pointers and the members are const here. They
    // live until the call returns, which is as long as call() needs them.
    Own<T> own[] = {below, above, inside};
    // The callbacks go in as below, above, inside, each followed by its parameter.
    return Entries<T>::DFIntegrate1D(task, 0, count, a, leftHint, b, rightHint, leftSearchHint,
                                     rightSearchHint, results, resultHint, below ? call : nullptr,
                                     &own[0], above ? call : nullptr, &own[1],
                                     inside ? call : nullptr, &own[2], search, nullptr, threads);
  }
  // One array may hold just the two ends of equal steps, so the longer one gives the number of
  // intervals. Without such a hint both must have the same size.
  std::int32_t run(const Task<T>& task, const std::vector<T>& a, const std::vector<T>& b,
                   std::vector<T>& results) const {
    const std::size_t count = std::max(a.size(), b.size());
    // One result per interval and function. A -77 that is still there afterwards marks a result
    // that was not written.
    results.assign(count * task.functions, T(-77));
    return run(task.handle, count, a.data(), b.data(), results.data());
  }
  // For requests that must succeed. A failure is recorded, yet the results are returned all the
  // same.
  std::vector<T> operator()(const Task<T>& task, const std::vector<T>& a,
                            const std::vector<T>& b) const {
    std::vector<T> results;
    EXPECT_EQ(run(task, a, b, results), DfStatusOk);
    return results;
  }
};

template <class T>
class Integrate : public Drawing<T> {
 public:
  using Drawing<T>::draw, Drawing<T>::kInf;
  static constexpr T kEpsilon = std::numeric_limits<T>::epsilon();

  // n points from -1 to 2.
  std::vector<T> points(int n, bool uniform) {
    // At first x holds shifts in units of a step; the loop turns them into points in place.
    std::vector<T> x = draw(n, T(-0.3), T(0.3));
    // Shifts of at most 0.3 leave neighbours at least 0.4 of a step apart, so the points stay in
    // ascending order. With n = 4 the step is 1, and a shift of 0.2 puts point 1 at 0.2. The
    // division needs an n of at least 2.
    for (int i = 0; i < n; ++i) x[i] = (i + (uniform ? 0 : x[i])) * (T(3) / (n - 1)) - 1;
    // The shifts moved the ends as well. They have to be exact, because a uniform task is given by
    // its two ends alone.
    x.front() = -1;
    x.back() = 2;
    return x;
  }

  // Random values and coefficients: integration has no need of a construction.
  std::unique_ptr<Task<T>> make(Kind kind, const std::vector<T>& x, std::int64_t partitionHint = 0,
                                int functions = 1, std::vector<T> knots = {},
                                std::int64_t knotType = DfInnerCondKnotsBit) {
    // A uniform partition is passed as two ends with the number of points beside them. The task
    // then doesn't see the points between, so exact() agrees with it only if x was made uniform.
    auto task = std::make_unique<Task<T>>(
        partitionHint == DfPartitionUniform ? std::vector<T>{x.front(), x.back()} : x,
        draw(functions * x.size()), partitionHint, x.size());
    task->describe(kind.order, kind.type, 0, {}, knots, knotType);
    // Copied into the existing storage, whose address stays the same. Replacing the vector would
    // mean setting the pointer in the task again.
    std::ranges::copy(draw(task->coeffs.size()), task->coeffs.begin());
    return task;
  }

  // Every piece's antiderivative over what it holds of the interval.
  static double exact(const Task<T>& task, Kind kind, const std::vector<T>& x, int function, T a,
                      T b) {
    // Swapping the limits only changes the sign, so the loop below can take a as the lower one.
    if (b < a) return -exact(task, kind, x, function, b, a);
    const bool subbotin = kind.type == DfTypeSubbotin;
    // Polynomial kinds have one piece for each gap between points, Subbotin splines and steps one
    // for each point: 6 points give 5 pieces or 6.
    const int n = x.size(), pieces = n - (kind.order > 0 && !subbotin);
    // Where piece k begins; it ends where the next one begins. The first and the last are
    // unbounded, which covers limits outside the partition.
    const auto start = [&](int k) -> __float128 {
      if (k == 0 || k == pieces) return k == 0 ? -kInf : kInf;
      // Without knots, a Subbotin piece begins halfway between two points. With them it begins at
      // inner[k]; the outermost two knots are not read here.
      if (subbotin) return task.inner.empty() ? (x[k - 1] + x[k]) / 2 : task.inner[k];
      // A left-continuous step holds y[k] from x[k - 1] to x[k], while the other kinds begin piece
      // k at x[k]. For the points 0, 1, 2 with the values 1, 2, 3, the integral from 0 to 2 is 2 +
      // 3 = 5 for left-continuous steps and 1 + 2 = 3 for right-continuous ones.
      return x[k - (kind.type == DfTypeStepLeftContinuous)];
    };
    __float128 total = 0;
    for (int k = 0; k < pieces; ++k) {
      // The part of the interval in this piece, as distances from x[k], since the coefficients
      // belong to powers of that distance. They can be negative, as in a Subbotin piece, which
      // begins left of its point.
      const __float128 u = fmaxq(a, start(k)) - x[k], v = fminq(b, start(k + 1)) - x[k];
      // The interval misses this piece or just touches it.
      if (u >= v) continue;
      const T* c = kind.order ? &task.coeffs[(function * pieces + k) * kind.order]
                              : &task.y[function * n + k];
      __float128 uPower = u, vPower = v;
      // Term i adds c[i] * (v^(i+1) - u^(i+1)) / (i+1). For c = {1, 2} from 0 to 3 that is 3 + 2 *
      // 9 / 2 = 12. Steps have order 0 but still need their constant term, hence the 1.
      for (int i = 0; i < std::max<int>(kind.order, 1); ++i, uPower *= u, vPower *= v) {
        total += c[i] * (vPower - uPower) / (i + 1);
      }
    }
    return double(total);
  }
};
TYPED_TEST_SUITE(Integrate, Precisions);

TYPED_TEST(Integrate, EveryKindMeetsItsAntiderivative) {
  using T = TypeParam;
  for (const int n : {2, 3, 6, 23}) {
    for (const std::int64_t partitionHint : {0, 2, 4}) {
      const std::vector<T> x = this->points(n, partitionHint == 4);
      // The limits reach half a unit past the partition on both sides, and a may be greater than
      // b.
      std::vector<T> a = this->draw(150, -1.5, 2.5), b = this->draw(150, -1.5, 2.5), knots = {-1};
      // Left limits 0 to 59 and right limits 30 to 89 are put on points, so there are intervals
      // with one limit on a point, with both and with neither forced there.
      for (int i = 0; i < 60; ++i) a[i] = x[this->random() % n];
      for (int i = 30; i < 90; ++i) b[i] = x[this->random() % n];
      // Each knot lies 0.3 of the way along its gap, and -1 and 2 enclose them: n + 1 in total.
      // Being off the middle, they show whether given knots are used instead of the midpoints.
      for (int i = 1; i < n; ++i) knots.push_back(T(0.7) * x[i - 1] + T(0.3) * x[i]);
      knots.push_back(2);
      for (const Kind& kind : kKinds) {
        // Of the sizes, 3 and 6 pass knots; 2 and 23 leave them out and get the midpoints.
        const bool withKnots = kind.type == DfTypeSubbotin && n % 3 == 0;
        const auto task =
            this->make(kind, x, partitionHint, 2, withKnots ? knots : std::vector<T>{});
        const auto exact = [&](int f, T from, T to) {
          return this->exact(*task, kind, x, f, from, to);
        };
        // Answers with the exact integral, so the sum must be right whichever parts come from the
        // callback and whichever from the library.
        const Own<T> own = [&](Part<T> part, T* results) {
          for (const int f : {0, 1}) results[f] = exact(f, part.lower, part.upper);
          return 0;
        };
        const Request<T> requests[] = {{}, {.below = own}, {.above = own}, {.inside = own}};
        // The random pieces are as large as this, and don't join.
        const double size = std::pow(1 + 3.0 / (n - 1), kind.order) * std::sqrt(n);
        for (const Request<T>& request : requests) {
          const std::vector<T> results = request(*task, a, b);
          for (std::size_t i = 0; i < results.size(); ++i) {
            // By default the functions of an interval lie side by side: result 7 is function 1 of
            // interval 3. The tolerance follows the size of the pieces; with 2 points and order 4,
            // size is 4^4 * sqrt(2), about 362, which allows about 1448 epsilons.
            ASSERT_NEAR(results[i], exact(i % 2, a[i / 2], b[i / 2]), 4 * size * this->kEpsilon)
                << kind.name << ", " << n << " points, hint " << partitionHint << ", request "
                << &request - requests << ", from " << a[i / 2] << " to " << b[i / 2];
          }
        }
      }
    }
  }
}

TYPED_TEST(Integrate, SplinesThroughAParabolaGiveItsIntegral) {
  using T = TypeParam;
  using E = Entries<T>;
  // The values below are 3x^2 at 0 to 4, and the given conditions fit that parabola: 0.75 is 3 *
  // 0.5^2, its value halfway along the first gap, and 0 and 24 are its slopes 6x at the two ends.
  const struct {
    Kind kind;
    decltype(E::DFQuadraticSpline1D) build;
    std::int64_t boundary;
    std::vector<T> given;
  } cases[] = {
      {kCubic, E::DFNaturalCubicSpline1D, DfBoundaryNotAKnot, {}},
      {kQuadratic, E::DFQuadraticSpline1D, DfBoundaryQuadEndValue, {0.75}},
      {kSubbotin,
       E::DFQuadraticSpline1D,
       DfBoundaryFirstDerivLeft + DfBoundaryFirstDerivRight,
       {0, 24}},
  };
  for (const bool uniform : {false, true}) {
    for (const auto& c : cases) {
      // Both forms describe the same five points; the uniform one gives two ends and the count.
      Task<T> task(uniform ? std::vector<T>{0, 4} : std::vector<T>{0, 1, 2, 3, 4},
                   {0, 3, 12, 27, 48}, uniform ? 4 : 0, 5);
      task.describe(c.kind.order, c.kind.type, c.boundary, c.given);
      rud_df_kernel_iEditVal(task.handle, DfParamInnerCondType, DfInnerCondKnotsBit);
      ASSERT_EQ(c.build(task.handle, 0, 0, nullptr), DfStatusOk) << c.kind.name;
      // The antiderivative is x^3. From -1 to 5, past both ends, it gives 125 + 1 = 126; from 2.5
      // back to 0.5 it gives 0.125 - 15.625 = -15.5.
      const std::vector<T> results = Request<T>{}(task, {-1, 2.5}, {5, 0.5});
      EXPECT_NEAR(results[0], 126, 1000 * this->kEpsilon) << c.kind.name;
      EXPECT_NEAR(results[1], -15.5, 100 * this->kEpsilon) << c.kind.name;
    }
  }
}

// Two intervals, and a digest of many. Each without callbacks, then with one that adds 0.
TEST(Integrate, SinglePrecisionIsDefinedToTheBit) {
  const struct {
    Kind kind;
    bool uniform;
    // The bits are for the two intervals without a callback, then for the first with one below and
    // the second with one above. The digests are for the plain request, then for both requests
    // with a callback, one after the other.
    std::uint32_t bits[4], digests[2];
  } cases[] = {
#include "tests/datafit/known_integrals.inc"
  };
  constexpr int kPoints = 16;
  std::vector<float> x(kPoints), y(kPoints), a, b;
  for (int i = 0; i < kPoints; ++i) {
    // The gaps grow from 21/37 to 49/37, so these points are not uniform. Points, values and
    // coefficients follow fixed formulas, because the expected bits depend on them.
    x[i] = float(i * (i + 20)) / 37 - 3;
    y[i] = float(5 * i % 13 - 4) / 3;
  }
  for (int i = 0; i < 2000; ++i) {
    a.push_back(float(i * 7919 % 2003) / 97 - 6.01f);
    // Odd intervals have independent limits, in either order and beyond both ends. Even ones are
    // at most 13/23 long, less than the smallest gap of 21/37, so they touch two cells at most.
    b.push_back(i % 2 ? float(i * 4801 % 1999) / 97 - 6.02f : a[i] + float(i % 13 + 1) / 23);
  }
  // The value of the assignment, 0, doubles as the status for success.
  const Own<float> nothing = [](Part<float>, float* result) { return *result = 0; };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.kind.name << (c.uniform ? ", uniform" : ""));
    Task<float> task(c.uniform ? std::vector{-3.1f, 11.3f} : x, y, c.uniform ? 4 : 0, kPoints);
    task.describe(c.kind.order, c.kind.type);
    // The remainder cycles through eleven values, giving coefficients from -5/7 to 5/7.
    for (int i = 0; float& value : task.coeffs) value = float(7 * i++ % 11 - 5) / 7;
    const Request<float> plain, below = {.below = nothing}, above = {.above = nothing};
    const auto bits = [&](const Request<float>& request, float from, float to) {
      return std::bit_cast<std::uint32_t>(request(task, {from}, {to})[0]);
    };
    // Past the last point, which is 11.3 in the uniform partition and 525 / 37 - 3, about 11.19,
    // in the other.
    const float far = c.uniform ? 11.9f : 12.1f;
    EXPECT_EQ(bits(plain, -2.9f, far), c.bits[0]);
    EXPECT_EQ(bits(plain, -3.7f, -2.8f), c.bits[1]);
    // Here each callback is on the side that its interval doesn't reach. The expected bits are
    // still listed apart from those of the plain request.
    EXPECT_EQ(bits(below, -2.9f, far), c.bits[2]);
    EXPECT_EQ(bits(above, -3.7f, -2.8f), c.bits[3]);
    const auto digest = [&](std::initializer_list<Request<float>> requests) {
      std::uint32_t sum = 0;
      for (const Request<float>& request : requests) {
        // Unsigned arithmetic wraps modulo 2^32, so the sum is well defined, and it depends on the
        // order of the results as well as on their bits.
        for (const float r : request(task, a, b)) sum = sum * 33 + std::bit_cast<std::uint32_t>(r);
      }
      return sum;
    };
    EXPECT_EQ(digest({plain}), c.digests[0]);
    EXPECT_EQ(digest({below, above}), c.digests[1]);
  }
}

TYPED_TEST(Integrate, StepsTakeTheirValuesInEveryStorage) {
  using T = TypeParam;
  // The last interval is the second one reversed, so its expected integrals are the negatives of
  // those.
  const std::vector<T> a = {0, 1.5, -1, 0.5, 2, 4}, b = {2, 4, 0, 1, 3, 1.5};
  const struct {
    Kind kind;
    std::vector<T> integrals;
  } cases[] = {{kStepLeft, {5, 7.5, 1, 1, 3, -7.5}}, {kStepRight, {3, 7, 1, 0.5, 3, -7}}};
  for (const auto& c : cases) {
    // The same two functions in two layouts: function after function on listed points, then point
    // by point on a uniform partition given by its ends.
    Task<T> rows({0, 1, 2}, {1, 2, 3, 10, 20, 30}),
        interleaved({0, 2}, {1, 10, 2, 20, 3, 30}, 4, 3, 0, DfStorageInterleaved);
    std::vector<T> both = c.integrals;
    // The second function is ten times the first, and its results are expected after all those of
    // the first.
    for (const T value : c.integrals) both.push_back(10 * value);
    // Right only below the first point, where the functions are 1 and 10. If it were asked
    // anywhere else, the sums would differ.
    const Own<T> first = [](Part<T> part, T* results) {
      results[0] = part.upper - part.lower;
      results[1] = 10 * results[0];
      return 0;
    };
    for (Task<T>* task : {&rows, &interleaved}) {
      task->describe(0, c.kind.type);
      EXPECT_EQ(Request<T>{.resultHint = DfStorageRows}(*task, a, b), both) << c.kind.name;
      EXPECT_EQ((Request<T>{.resultHint = DfStorageSeparate, .below = first}(*task, a, b)), both)
          << c.kind.name << ": a callback below changes nothing above";
    }
  }
}

TYPED_TEST(Integrate, KnotsInEqualStepsAreAsIfListed) {
  using T = TypeParam;
  // The member two holds the first and the last inner knot. Five points have four inner knots, so
  // their step is (3.875 - 0.125) / 3 = 1.25; two points have one, given twice. These numbers are
  // exact in binary, which allows a comparison for equality.
  const struct {
    std::vector<T> x, two, all;
  } cases[] = {{{0, 1, 2, 3, 4}, {0.125, 3.875}, {0, 0.125, 1.375, 2.625, 3.875, 4}},
               {{0, 4}, {1, 1}, {0, 1, 4}}};
  const std::vector<T> a = this->draw(50, -1, 5), b = this->draw(50, -1, 5);
  for (const auto& c : cases) {
    const auto listed = this->make(kSubbotin, c.x, 0, 1, c.all),
               equal = this->make(kSubbotin, c.x, 0, 1, c.two,
                                  DfInnerCondKnotsBit + DfInnerCondVariantBit);
    // make() drew different coefficients for the two tasks, so one set has to replace the other
    // before the integrals can agree.
    equal->coeffs = listed->coeffs;
    EXPECT_EQ(Request<T>{}(*equal, a, b), Request<T>{}(*listed, a, b));
  }
}

// Its search rounds, and its computed last point is not the given end.
TYPED_TEST(Integrate, RoundingAtTheEndOfAUniformPartition) {
  using T = TypeParam;
  // The step function is 1 everywhere, so the integral over a part is its width.
  const Own<T> width = [](Part<T> part, T* result) {
    *result = part.upper - part.lower;
    return 0;
  };
  for (int n = 2; n < 200; ++n) {
    for (const auto& [start, end] : {std::pair<T, T>{0, 1}, {0, 11.3}, {-11.3, 1}}) {
      const T length = end - start;
      Task<T> task({start, end}, std::vector<T>(n, 1), 4, n);
      task.describe(0, DfTypeStepRightContinuous);
      // The ends in this test are positive, so going towards 0 gives the number just below.
      const T before = std::nextafter(end, T(0)), after = std::nextafter(end, this->kInf);
      // The limits are at most two representable numbers apart, so the integrals are almost 0. A
      // whole piece counted by mistake would add length / (n - 1), far more than the tolerance.
      const std::vector<T> a = {before, end, end, before, after},
                           b = {end, end, after, after, after};
      for (const auto& request :
           {Request<T>{}, {.below = width}, {.above = width, .inside = width}}) {
        for (const T result : request(task, a, b))
          ASSERT_NEAR(result, 0, 4 * length * this->kEpsilon) << n;
      }
      // The given end belongs to the partition, so the callback above must stay unused even if the
      // computed last point is rounded below it. The tolerance grows with the number of pieces
      // added.
      EXPECT_NEAR(Request<T>{.above = neverCalled<T>}(task, {start}, {end})[0], length,
                  n * length * this->kEpsilon);
    }
  }
}

TYPED_TEST(Integrate, EqualLimitsGiveZero) {
  using T = TypeParam;
  // Drawn from -1, the first point, up to 3, past the last one. Nothing lies below, so a callback
  // there must not be called.
  const std::vector<T> at = this->draw(200, -1, 3);
  for (const Kind& kind : kKinds) {
    for (const std::int64_t partitionHint : {0, 4}) {
      const auto task = this->make(kind, this->points(8, false), partitionHint);
      for (const auto& request : {Request<T>{}, {.below = neverCalled<T>}}) {
        // The results have to be exactly 0, not just small, past the end too.
        EXPECT_EQ(request(*task, at, at), std::vector<T>(at.size())) << kind.name;
      }
    }
  }
}

TEST(Integrate, LongSumsOfFloatsDontDrift) {
  constexpr int kPoints = 300001;
  for (const Kind& kind : kKinds) {
    Task<float> task({0, 1}, std::vector<float>(kPoints, 1), 4, kPoints);
    task.describe(kind.order, kind.type);
    // The first coefficient of a piece is 1 and the rest are 0, so the spline is the constant 1.
    // Steps take it from y; their coefficients must be empty, or the remainder would divide by 0.
    for (int i = 0; float& value : task.coeffs) value = i++ % kind.order == 0;
    for (const auto& request : {Request<float>{}, {.below = neverCalled<float>}}) {
      // The epsilon of float is about 1.2e-7, so 3e-7 leaves room for two or three of them after
      // adding some 300000 pieces.
      EXPECT_NEAR(request(task, {0}, {1})[0], 1, 3e-7) << kind.name;
    }
  }
  // Up to 4096 whole pieces between the first and the last are still summed in float.
  Task<float> steps({0, 4098}, std::vector(4099, 0.1f), 4, 4099);
  steps.describe(0, DfTypeStepRightContinuous);
  // The interval covers 4098 cells of length 1: the first, the last and 4096 between them. The
  // reference adds 0.1f as many times in float, and its rounding errors have to be met exactly.
  EXPECT_EQ(Request<float>{}(steps, {0}, {4098})[0],
            std::accumulate(steps.y.begin() + 1, steps.y.end(), 0.f));
}

TYPED_TEST(Integrate, NaNLimitsSpoilTheirOwnIntervalAlone) {
  using T = TypeParam;
  std::vector<T> a = this->draw(40, -1, 3), b = this->draw(40, -1, 3);
  std::ranges::sort(a);
  std::ranges::sort(b);
  std::vector<T> oddA = a, oddB = b;
  // Interval 7 gets a NaN on the left, 20 on the right and 30 on both sides. The arrays are then
  // no longer in the order that the hints promise, yet the other intervals must not change.
  oddA[7] = oddB[20] = oddA[30] = oddB[30] = this->kNaN;
  for (const Kind& kind : kKinds) {
    for (const std::int64_t partitionHint : {0, 2, 4}) {
      const auto task = this->make(kind, this->points(9, false), partitionHint, 2);
      // A NaN must not be taken for a limit below the partition.
      for (const Own<T>& below : {Own<T>{}, Own<T>{neverCalled<T>}}) {
        const Request<T> request = {
            .leftHint = DfSitesSorted, .rightHint = DfSitesSorted, .below = below};
        const std::vector<T> usual = request(*task, a, b), odd = request(*task, oddA, oddB);
        for (std::size_t i = 0; i < odd.size(); ++i) {
          // The sum is NaN exactly when one of the limits is, since the others are finite.
          const bool spoilt = std::isnan(oddA[i / 2] + oddB[i / 2]);
          ASSERT_TRUE(spoilt ? std::isnan(odd[i]) : odd[i] == usual[i]) << kind.name << ' ' << i;
        }
      }
    }
  }
}

// Cells that a caller made up must not lead out of the arrays.
TYPED_TEST(Integrate, OddCellsStayInside) {
  using T = TypeParam;
  const DfSearchCallback nonsense = [](const std::int64_t* n, const void*, std::int64_t* cells,
                                       std::int32_t*, void*) {
    // Static, because only a lambda without captures converts to a function pointer. The default
    // seed gives the same sequence whenever the program runs.
    static std::mt19937 random;
    // Valid cells are mixed with negative ones, ones past the end and one that doesn't fit into 32
    // bits.
    constexpr std::int64_t kOdd[] = {-7, 0, 1,         2,         3,
                                     4,  5, INT32_MAX, INT32_MIN, std::int64_t{1} << 40};
    for (std::int64_t i = 0; i < *n; ++i) cells[i] = kOdd[random() % std::size(kOdd)];
    return std::int32_t{DfSearchAllCellsFound};
  };
  // Writes no cells and answers with a status that doesn't claim final ones, so the library has to
  // find them itself.
  const DfSearchCallback lazy = [](const std::int64_t*, const void*, std::int64_t*, std::int32_t*,
                                   void*) { return 3; };
  std::vector<T> a = this->draw(500, -2, 3), b = this->draw(500, -2, 3);
  // Adds an interval of no length on the first point, and one that begins there.
  a[0] = b[0] = a[1] = -1;
  for (const Kind& kind : kKinds) {
    for (const std::int64_t partitionHint : {0, 4}) {
      const auto task = this->make(kind, this->points(4, false), partitionHint);
      for (const Own<T>& below : {Own<T>{}, Own<T>{[](Part<T>, T*) { return 0; }}}) {
        // With such cells the values are arbitrary; they are only required to be finite.
        for (const T result : Request<T>{.below = below, .search = nonsense}(*task, a, b)) {
          ASSERT_TRUE(std::isfinite(result)) << kind.name;
        }
        EXPECT_EQ((Request<T>{.below = below, .search = lazy}(*task, a, b)),
                  Request<T>{.below = below}(*task, a, b))
            << kind.name << ": cells that aren't final are corrected";
      }
    }
  }
}

TYPED_TEST(Integrate, CallbacksGetTheirParts) {
  using T = TypeParam;
  // In the partition from 0 to 3, cells 1 to 3 lie inside. The parts are listed in the expected
  // order of calls: below, above, then inside. Reversed limits reach the callbacks in ascending
  // order, and the result is negated.
  const struct {
    T a, b;
    std::vector<Part<T>> parts;
    T result;
  } cases[] = {
      {5, -1, {{0, -1, 0, 0}, {4, 3, 4, 5}, {0, 0, 4, 3}}, -111},
      {-2, -1, {{0, -2, 0, -1}}, 1},
      {-1, -1, {{0, -1, 0, -1}}, 1},
      {4, 5, {{4, 4, 4, 5}}, 10},
      {0, 3, {{1, 0, 3, 3}}, 100},
      {-1, 0, {{0, -1, 0, 0}, {0, 0, 1, 0}}, 101},
      {1.5, 0.5, {{1, 0.5, 2, 1.5}}, -100},
  };
  std::vector<Part<T>> parts;
  // Each callback adds its own decimal digit, so the result names those that were asked: -111 is
  // all three with swapped limits, 101 is below and inside.
  const auto giving = [&](T value) {
    return [&parts, value](Part<T> part, T* result) {
      parts.push_back(part);
      *result = value;
      return 0;
    };
  };
  const Request<T> request = {.below = giving(1), .above = giving(10), .inside = giving(100)};
  for (const bool uniform : {false, true}) {
    // The values are 0, so the callbacks alone make up the result.
    const Task<T> task(uniform ? std::vector<T>{0, 3} : std::vector<T>{0, 1, 2, 3}, {0, 0, 0, 0},
                       uniform ? 4 : 0, 4);
    for (const auto& c : cases) {
      parts.clear();
      EXPECT_EQ(request(task, {c.a}, {c.b})[0], c.result);
      // From -1 to 0 the inside callback is expected as well, with 0 for both limits, though its
      // part has no length.
      EXPECT_EQ(parts, c.parts);
    }
  }
}

TYPED_TEST(Integrate, CallbacksEndTheComputation) {
  using T = TypeParam;
  const auto task = this->make(kLinear, {0, 1, 2}, 0, 3);
  // The member at is the interval that reaches the callback, and untouched counts the intervals
  // left without results. A negative answer stops at once: after interval 130 of 300, 169 are
  // left. A positive one is reported only from the last block. With blocks of 128 the last one
  // starts at 256, so it holds interval 260 but not 130.
  const struct {
    std::size_t count, at;
    std::int32_t answer, status;
    std::size_t untouched;
  } cases[] = {
      {300, 130, -9, -9, 169},       {300, 260, 7, 7, 0},
      {300, 130, 7, 0, 0},            // not in the last block
      {5120, 5119, 7, 0, 0},          // on a lent thread
      {5130, 700, -9, -9, 579 + 10},  // the rest of its item, and what follows the run
  };
  // For 5130 intervals, 700 + 1 + 579 = 1280 is where the failing item ends. Four such items make
  // 5120, and the 10 intervals after them are not begun once one has failed.
  for (const auto& c : cases) {
    for (const std::int64_t hint : {int{DfStorageDefault}, int{DfStorageRows}}) {
      std::vector<T> a(c.count, 0), b(c.count, 1), results;
      // The last point is 2, so this is the only interval that goes above.
      b[c.at] = 3;
      const Request<T> request = {.resultHint = hint,
                                  .above = [&](Part<T>, T*) { return c.answer; },
                                  .threads = &kParallelThreads};
      EXPECT_EQ(request.run(*task, a, b, results), c.status) << c.at;
      // The task has three functions, so an untouched interval keeps three marks in either layout.
      EXPECT_EQ(std::size_t(std::ranges::count(results, -77)), 3 * c.untouched) << c.at;
    }
  }
  const DfSearchCallback failing = [](const std::int64_t* n, const void* limits, std::int64_t*,
                                      std::int32_t*, void*) {
    // Refuses only a short block that starts with 0. Of 130 limits, the first block of 128 passes
    // and the last one of 2 fails.
    return *n < 128 && *static_cast<const T*>(limits) == 0 ? -5 : 0;
  };
  std::vector<T> zeros(130), ones(130, 1), results;
  // The zeros are the left limits first and the right limits next, so a failure is tested in
  // either search.
  for (const auto& [a, b] : {std::pair{zeros, ones}, {ones, zeros}}) {
    EXPECT_EQ(Request<T>{.search = failing}.run(*task, a, b, results), -5) << "from " << a[0];
    EXPECT_EQ(std::ranges::count(results, -77), 3 * 2) << "from " << a[0];
  }
  EXPECT_EQ(Request<T>{.search = failing}.run(*task, {}, {}, results), DfStatusOk) << "no search";
}

TYPED_TEST(Integrate, ThreadsGiveTheSameBits) {
  using T = TypeParam;
  using Runs = std::vector<std::pair<int, int>>;
  // Static, because run is a plain function pointer and its lambda can't capture.
  static Runs runs;
  ThreadServices recorded = kParallelThreads;
  recorded.run = [](std::int32_t count, std::int32_t threads, void* context, ThreadBody body) {
    runs.emplace_back(count, threads);
    kParallelThreads.run(count, threads, context, body);
  };
  // The runs are pairs of items and threads. With 4095 intervals nothing is expected to be shared
  // out, while 4096 are enough. With 257 functions two runs are expected, of 6 items and then 2.
  const struct {
    int count, functions, threads;
    Runs runs;
  } cases[] = {{4095, 1, 8, {}},
               {4580, 3, 4, {{7, 4}}},
               {4096, 257, 4, {{6, 4}, {2, 2}}},
               {4096, 1, 8, {{32, 8}}},
               {5000, 3, 8, {{39, 8}}}};
  for (const auto& c : cases) {
    const auto task = this->make(kCubic, this->points(7, false), 0, c.functions);
    std::vector<T> a = this->draw(c.count, -2, 3);
    std::ranges::sort(a);
    const Own<T> own = [&](Part<T> part, T* results) {
      for (int f = 0; f < c.functions; ++f) results[f] = f + part.lower;
      return 0;
    };
    for (Request<T> request : {Request<T>{.resultHint = DfStorageRows}, {.below = own}}) {
      request.leftHint = DfSitesSorted;
      // The right limits are given as the two ends -1 and 3. A block on another thread has to
      // compute its limits from its position in the whole array to give the same bits.
      request.rightHint = DfSitesUniform;
      const std::vector<T> alone = request(*task, a, {-1, 3});
      // Drops what the request before has recorded.
      runs.clear();
      request.threads = &recorded;
      setThreadCount(c.threads);
      EXPECT_TRUE(request(*task, a, {-1, 3}) == alone) << c.count;
      EXPECT_EQ(runs, c.runs) << c.count;
    }
  }
  // Sets the count back to 4, which the thread test for interpolation relies on.
  setThreadCount(4);
}

TYPED_TEST(Integrate, LimitsBetweenTwoEnds) {
  using T = TypeParam;
  const auto task = this->make(kCubic, this->points(9, false));
  std::vector<T> up(257), down(257);
  // Steps of 1/64 from -2 to 2 are exact in binary, so limits computed from the two ends are the
  // same numbers as these.
  for (int i = 0; i < 257; ++i) down[256 - i] = up[i] = T(i) / 64 - 2;
  const Request<T> plain, left = {.leftHint = DfSitesUniform},
                          right = {.rightHint = DfSitesUniform + DfSitesSorted};
  EXPECT_EQ(left(*task, {-2, 2}, down), plain(*task, up, down));
  EXPECT_EQ(right(*task, up, {2, -2}), plain(*task, up, down));
  EXPECT_EQ(Request<T>{.leftHint = DfSitesSorted}(*task, up, down), plain(*task, up, down));
  EXPECT_EQ(left(*task, {0.5}, {1}), plain(*task, {0.5}, {1})) << "one limit has no second end";
  // The difference of these two ends is NaN, so the limits can't simply be computed from a step. A
  // NaN result would fail the comparison even against another NaN.
  const T far = -this->kInf;
  EXPECT_EQ(left(*task, {far, far}, up), plain(*task, std::vector(257, far), up));
}

TYPED_TEST(Integrate, RequestsAreCheckedInOrder) {
  using T = TypeParam;
  const T badHint[] = {0, 0.5, 0, 0, 0};
  const Own<T> own = [](Part<T>, T*) { return 0; };
  // Some of these have more than one thing wrong, and the status tells which is checked first: the
  // spline type, then the search hints, then the result hint.
  const Request<T> plain,
      two = {.below = own, .inside = own}, all = {.below = own, .above = own, .inside = own},
      badResult = {.resultHint = 64}, badLeft = {.leftSearchHint = badHint, .resultHint = 64},
      badRight = {.leftHint = DfSitesSorted, .rightSearchHint = badHint, .resultHint = 64};
  // Order 0 with the type 3 passes only if three callbacks leave the library nothing to compute; a
  // look-up is refused even then.
  const struct {
    std::int64_t order, type;
    const Request<T>& request;
    std::int32_t status;
  } cases[] = {
      {1, 0, badLeft, DfStatusBadSplineType},
      {4, 1, plain, DfStatusBadSplineType},
      {0, DfTypeLookup, all, DfStatusBadSplineType},
      {0, 3, two, DfStatusBadSplineType},
      {0, 3, all, DfStatusOk},
      {2, DfTypeLookup, plain, DfStatusOk},
      {40, 1, plain, DfStatusOk},
      {4, 0, badLeft, DfStatusBadSearchHint},
      {4, 0, badRight, DfStatusBadSearchHint},
      {4, 0, badResult, DfStatusBadIntegResultHint},
  };
  std::vector<T> results;
  for (const auto& c : cases) {
    const auto task = this->make({"", c.order, c.type}, {0, 1, 2});
    EXPECT_EQ(c.request.run(*task, {0}, {1}, results), c.status) << c.order << ", " << c.type;
    // The mark must also be gone from an accepted request whose callbacks write nothing.
    EXPECT_EQ(results[0] == -77, c.status != 0) << "a refusal writes nothing";
  }
}

TYPED_TEST(Integrate, MissingArraysCountWhereTheyAreRead) {
  using T = TypeParam;
  const Request<T> plain, inside = {.inside = [](Part<T>, T*) { return 0; }};
  const T x[] = {0, 1, 2}, *at = x + 1;
  T result = -77;
  Task<T> task({0, 1, 2}, {0, 1, 2});
  // Sets an order without giving coefficients, so requests that pass the other checks end at the
  // missing coefficients.
  rud_df_kernel_iEditVal(task.handle, DfParamSplineOrder, 5);
  EXPECT_EQ(plain.run(nullptr, 1, x, at, &result), DfStatusNullTask);
  EXPECT_EQ(plain.run(task.handle, 1, nullptr, at, &result), DfStatusNullOutput);
  EXPECT_EQ(plain.run(task.handle, 1, x, nullptr, &result), DfStatusNullOutput);
  EXPECT_EQ(plain.run(task.handle, 1, x, at, nullptr), DfStatusNullOutput);
  EXPECT_EQ(plain.run(task.handle, 1, x, at, &result), DfStatusNullCoeffs);
  // Counts of zero or less succeed without any arrays, even if the hint speaks of two ends.
  for (const std::int64_t none : {std::int64_t{0}, std::int64_t{-1}, INT64_MIN}) {
    EXPECT_EQ(
        Request<T>{.leftHint = DfSitesUniform}.run(task.handle, none, nullptr, nullptr, nullptr),
        DfStatusOk);
  }
  std::vector<T> results;
  // The callback serves 0 to 2 completely, so the missing coefficients don't matter. Up to 3 the
  // library has to extrapolate and needs them.
  EXPECT_EQ(inside.run(task, {0}, {2}, results), DfStatusOk);
  EXPECT_EQ(inside.run(task, {0}, {3}, results), DfStatusNullCoeffs);

  Task<T> separate({0, 1, 2}, std::vector<T>(6), 0, 0, 0, DfStorageSeparate);
  separate.describe(0, DfTypeStepLeftContinuous);
  EXPECT_EQ(plain.run(separate, {0}, {1}, results), DfStatusNullValues) << "of the second function";

  DFTask* empty = nullptr;
  // A task with three points, but no functions and no values.
  ASSERT_EQ(Entries<T>::NewTask1D(&empty, 3, x, 0, 0, nullptr, 0, 0), DfStatusOk);
  for (const Kind& kind : {kCubic, kStepRight}) {
    Entries<T>::EditPPSpline1D(empty, kind.order, kind.type, 0, nullptr, 0, nullptr, nullptr, 0);
    // Without functions a cubic spline has nothing to compute, so missing coefficients pass. A
    // step kind is refused for its missing values even when the count is 0.
    for (const int count : {0, 1}) {
      EXPECT_EQ(plain.run(empty, count, x, at, &result),
                kind.order ? DfStatusOk : DfStatusNullValues);
    }
  }
  rud_df_kernel_DeleteTask(&empty);
  EXPECT_EQ(result, -77);
}

TYPED_TEST(Integrate, CallbackOfManyFunctionsNeedsMemory) {
  using T = TypeParam;
  const auto task = this->make(kLinear, {0, 1}, 0, 1000);
  const Request<T> silent = {.inside = [](Part<T>, T*) { return 0; }};
  // The call may depend on one allocation only: with k = 0 it reports the failure and writes
  // nothing, and from k = 1 on it succeeds.
  forEachFailingAllocation([&](int k) {
    std::vector<T> results;
    EXPECT_EQ(silent.run(*task, {0}, {1}, results), k < 1 ? DfStatusNoMemory : DfStatusOk);
    // The callback writes nothing, and its results then have to count as 0.
    EXPECT_EQ(results, std::vector<T>(1000, k < 1 ? -77 : 0));
  });
}

}  // namespace
}  // namespace rud
