#include <cmath>
#include <limits>
#include <random>

#include "tests/datafit/task.h"

namespace rud {
namespace {

enum Inner { kNothing, kFirst, kSecond };  // which derivatives a construction is given inside

template <class T>
struct Kind {
  const char* name;
  std::int32_t (*build)(const DFTask*, std::int64_t, std::int64_t, const ThreadServices*);
  std::int64_t leastPoints;
  Inner inner;
  int degree;  // of the polynomials that it reproduces
};
template <class T>
const Kind<T> kCubics[] = {
    {"default", Entries<T>::DFDefaultCubicSpline1D, 3, kSecond, 3},
    {"Hermite", Entries<T>::DFHermiteCubicSpline1D, 3, kFirst, 3},
    {"Bessel", Entries<T>::DFBesselCubicSpline1D, 4, kNothing, 2},
    {"Akima", Entries<T>::DFAkimaCubicSpline1D, 5, kNothing, 1},
};

template <class T>
class Splines : public testing::Test {
 public:
  static constexpr T kNaN = std::numeric_limits<T>::quiet_NaN();

  // The points of cells, also of a partition given by its ends.
  static std::vector<T> pointsOf(const Task<T>& task, bool uniform) {
    if (!uniform) return task.x;
    std::vector<T> x(task.points());
    for (std::size_t i = 0; i < x.size(); ++i) {
      x[i] = task.x[0] + i * (task.x[1] - task.x[0]) / (x.size() - 1);
    }
    return x;
  }
};
TYPED_TEST_SUITE(Splines, Precisions);

// 2 - x + x^2 / 2 + x^3 / 4 up to a degree, and its derivatives.
template <class T>
T polynomial(int degree, int order, T x) {
  const T c[] = {2, -1, 0.5, 0.25};
  T value = 0;
  for (int k = degree; k >= order; --k) {
    T factor = c[k];
    for (int i = 0; i < order; ++i) factor *= k - i;
    value = value * x + factor;
  }
  return value;
}

TYPED_TEST(Splines, PolynomialsAreReproduced) {
  using T = TypeParam;
  for (const auto& kind : kCubics<T>) {
    for (std::int64_t n = kind.leastPoints; n <= 9; ++n) {
      for (const bool uniform : {false, true}) {
        for (const std::int64_t code : {1, 12, 36, 24, 48}) {
          // Two not-a-knot ends of the default spline with one point between make a parabola.
          const int degree = kind.inner == kSecond && n == 3 && code == 1 ? 2 : kind.degree;
          std::vector<T> x(n), y(n), inner;
          for (std::int64_t i = 0; i < n; ++i) {
            x[i] = uniform ? -1 + T(0.5) * i : -1 + T(0.5) * i + T(0.25) * (i * i % 3);
            y[i] = polynomial<T>(degree, 0, x[i]);
            if (kind.inner && i > 0 && i < n - 1)
              inner.push_back(polynomial<T>(degree, kind.inner, x[i]));
          }
          const std::vector<T> given = {polynomial<T>(degree, code & 4 ? 1 : 2, x[0]),
                                        polynomial<T>(degree, code & 8 ? 1 : 2, x[n - 1])};
          Task<T> task(uniform ? std::vector<T>{x[0], x[n - 1]} : x, y, uniform ? 4 : 0, n);
          ASSERT_EQ(task.describe(4, 0, code, code == 1 ? std::vector<T>() : given, inner),
                    DfStatusOk);
          ASSERT_EQ(kind.build(task.handle, 9, 9, nullptr), DfStatusOk);
          for (std::int64_t i = 0; i < n - 1; ++i) {
            T factorial = 1;
            for (int k = 0; k < 4; ++k) {
              const T exact = k > degree ? 0 : polynomial<T>(degree, k, x[i]) / factorial;
              ASSERT_NEAR(task.coeffs[4 * i + k], exact, 1000 * std::numeric_limits<T>::epsilon())
                  << kind.name << ", " << n << " points, uniform " << uniform << ", code " << code
                  << ", cell " << i << ", coefficient " << k;
              factorial *= k + 1;
            }
          }
        }
      }
    }
  }
}

// Whatever the data: values are met, the pieces join, and the ends do what was asked.
TYPED_TEST(Splines, ConditionsAreMet) {
  using T = TypeParam;
  std::mt19937 random(3);
  const auto draw = [&](std::size_t n) {
    std::vector<T> values(n);
    for (T& value : values) value = random() % 1000 / T(500) - 1;
    return values;
  };
  constexpr std::int64_t kPoints = 8;
  for (const auto& kind : kCubics<T>) {
    for (const bool uniform : {false, true}) {
      for (const std::int64_t code : {0, 1, 2, 12, 36, 24, 48, 64}) {
        if (code == 0 && kind.leastPoints < 5) continue;
        const std::vector<T> x = {-1, -0.5, 0, 0.75, 1, 2, 2.5, 2.75}, line = {-1, 2.5};
        std::vector<T> y = draw(3 * kPoints);
        for (int f = 0; f < 3; ++f) y[f * kPoints + kPoints - 1] = y[f * kPoints];
        Task<T> task(uniform ? line : x, y, uniform ? 4 : 0, kPoints);
        const std::vector<T> inner = kind.inner ? draw(kPoints - 2) : std::vector<T>();
        ASSERT_EQ(task.describe(4, 0, code, draw(2), inner), DfStatusOk);
        ASSERT_EQ(kind.build(task.handle, 0, 0, nullptr), DfStatusOk);
        const std::vector<T> points = this->pointsOf(task, uniform);
        for (int f = 0; f < 3; ++f) {
          const std::string where = std::string(": ") + kind.name + ", uniform " +
                                    std::to_string(uniform) + ", code " + std::to_string(code) +
                                    ", function " + std::to_string(f);
          // Derivatives 0 to 2 at the left and the right end of a cell.
          const auto at = [&](std::int64_t cell, bool right, int order) {
            const T* c = &task.coeffs[4 * ((kPoints - 1) * f + cell)];
            const T d = right ? points[cell + 1] - points[cell] : 0;
            return order == 0   ? ((c[3] * d + c[2]) * d + c[1]) * d + c[0]
                   : order == 1 ? (3 * c[3] * d + 2 * c[2]) * d + c[1]
                                : 6 * c[3] * d + 2 * c[2];
          };
          const auto expect = [&](const char* what, T actual, T expected) {
            EXPECT_NEAR(actual, expected, 10000 * std::numeric_limits<T>::epsilon())
                << what << where;
          };
          const int joins = kind.inner == kSecond ? 2 : 1;
          for (std::int64_t i = 0; i < kPoints - 1; ++i) {
            expect("value left", at(i, false, 0), y[f * kPoints + i]);
            expect("value right", at(i, true, 0), y[f * kPoints + i + 1]);
            if (i == kPoints - 2) continue;
            expect("join", at(i, true, joins), at(i + 1, false, joins));
            if (kind.inner) expect("given inside", at(i, true, joins), inner[i]);
          }
          const T *const given = task.given.data(), none = 0;
          const struct {
            std::int64_t bit;
            bool right;
            int order;
            T expected;
          } ends[] = {
              {DfBoundaryFreeEnd, false, 2, none},
              {DfBoundaryFreeEnd, true, 2, none},
              {DfBoundaryFirstDerivLeft, false, 1, given[0]},
              {DfBoundaryFirstDerivRight, true, 1, given[1]},
              {DfBoundarySecondDerivLeft, false, 2, given[0]},
              {DfBoundarySecondDerivRight, true, 2, given[1]},
              {DfBoundaryPeriodic, true, joins, kind.inner ? given[0] : at(0, false, joins)},
              {DfBoundaryPeriodic, false, joins, kind.inner ? given[0] : at(0, false, joins)},
          };
          for (const auto& end : ends) {
            if (code & end.bit)
              expect("end", at(end.right ? kPoints - 2 : 0, end.right, end.order), end.expected);
          }
        }
      }
    }
  }
}

// A periodic spline has the slope at its ends that it would have inside a longer stretch.
TYPED_TEST(Splines, PeriodicEndsAreInnerPoints) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 1.5, 3, 3.5, 4}, y = {1, 2, 0, 3, 2, 1};
  std::vector<T> longX = x, longY = y;
  for (std::size_t i = 1; i < x.size(); ++i) {
    longX.push_back(4 + x[i]);
    longY.push_back(y[i]);
  }
  for (const auto& kind : kCubics<T>) {
    if (kind.inner) continue;
    Task<T> once(x, y), twice(longX, longY);
    once.describe(4, 5, 64);
    twice.describe(4, 0, 2);
    ASSERT_EQ(kind.build(once.handle, 0, 0, nullptr), DfStatusOk);
    ASSERT_EQ(kind.build(twice.handle, 0, 0, nullptr), DfStatusOk);
    EXPECT_NEAR(once.coeffs[1], twice.coeffs[4 * 5 + 1], 10 * std::numeric_limits<T>::epsilon())
        << kind.name;
  }
}

TYPED_TEST(Splines, AkimaKeepsJumpsAndCornersWhereTheyAre) {
  using T = TypeParam;
  const struct {
    std::vector<T> y, coeffs;
  } cases[] = {
      {{0, 0, 0, 1, 1, 1}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, -2, 1, 0, 0, 0, 1, 0, 0, 0}},
      {{0, 0, 0, 2, 4, 6}, {0, 0, 0, 0, 0, 0, -1, 1, 0, 1, 2, -1, 2, 2, 0, 0, 4, 2, 0, 0}},
  };
  for (const auto& c : cases) {
    Task<T> task({0, 1, 2, 3, 4, 5}, c.y);
    task.describe(4, 0);
    ASSERT_EQ(Entries<T>::DFAkimaCubicSpline1D(task.handle, 0, 0, nullptr), DfStatusOk);
    EXPECT_EQ(task.coeffs, c.coeffs);
  }
}

TYPED_TEST(Splines, LinearJoinsTheValues) {
  using T = TypeParam;
  Task<T> task({0, 1, 3}, {1, 2, 6}), uniform({0, 2}, {0, 1, 4, 9, 16}, 4, 5);
  for (Task<T>* each : {&task, &uniform}) {
    each->describe(2, 0);
    EXPECT_EQ(Entries<T>::DFLinearSpline1D(each->handle, 0, 1, nullptr), DfStatusBadMethod);
    EXPECT_EQ(Entries<T>::DFLinearSpline1D(each->handle, 1, 0, nullptr), DfStatusOk);
  }
  EXPECT_EQ(task.coeffs, (std::vector<T>{1, 1, 2, 2}));
  EXPECT_EQ(uniform.coeffs, (std::vector<T>{0, 2, 1, 6, 4, 10, 9, 14}));
  // The inverse of a step may leave the range; the slope is still right.
  const T small = std::numeric_limits<T>::denorm_min(), large = std::numeric_limits<T>::max() / 2;
  Task<T> extreme({0, 4 * small, large}, {0, 4 * small, large});
  extreme.describe(2, 0);
  Entries<T>::DFLinearSpline1D(extreme.handle, 0, 0, nullptr);
  EXPECT_EQ(extreme.coeffs, (std::vector<T>{0, 1, 4 * small, 1}));
}

TYPED_TEST(Splines, InterleavedValuesGiveTheSame) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 1.5, 3, 3.5, 4};
  std::vector<T> rows = {1, 2, 0, 3, 2, 1, 4, 5, 7, 1, 0, 2}, interleaved(12);
  for (int i = 0; i < 12; ++i) interleaved[i % 6 * 2 + i / 6] = rows[i];
  for (const auto& kind : kCubics<T>) {
    Task<T> one(x, rows), other(x, interleaved, 0, 0, 0, DfStorageInterleaved);
    const std::vector<T> inner = kind.inner ? std::vector<T>{1, -1, 2, 0} : std::vector<T>();
    for (Task<T>* task : {&one, &other}) {
      task->describe(4, 0, 48, {1, 2}, inner);
      ASSERT_EQ(kind.build(task->handle, 0, 0, nullptr), DfStatusOk);
    }
    EXPECT_EQ(one.coeffs, other.coeffs) << kind.name;
  }
}

TYPED_TEST(Splines, UnfitTasksAreRefused) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 2, 3, 4}, given = {1, 2}, inner = {1, 2, 3}, none;
  for (const auto& kind : kCubics<T>) {
    const std::int64_t n = kind.leastPoints;
    const std::vector<T> enough = kind.inner ? inner : none;
    const struct {
      std::int64_t points, code, type;
      std::vector<T> given, inner;
      std::int32_t status;
    } cases[] = {
        {n - 1, 3, 0, none, none, DfStatusBadPointCount},
        {n, 0, 0, given, enough, n == 5 ? DfStatusOk : DfStatusBadBoundaryCondType},
        {n, 4, 0, given, enough, DfStatusBadBoundaryCondType},
        {n, 65, 0, given, enough, DfStatusBadBoundaryCondType},
        {n, (std::int64_t{1} << 32) + 1, 0, given, enough, DfStatusBadBoundaryCondType},
        {n, 64, 3, none, none, DfStatusNullBoundaryCond},
        {n, 64, 2, none, enough, kind.inner ? DfStatusNullBoundaryCond : DfStatusPeriodicMismatch},
        {n, 1, 0, none, none, kind.inner ? DfStatusNullInnerCond : DfStatusOk},
        {n, 2, 0, none, enough, DfStatusOk},
    };
    for (const auto& c : cases) {
      Task<T> task(std::vector<T>(x.begin(), x.begin() + c.points),
                   std::vector<T>(x.begin(), x.begin() + c.points));
      task.describe(4, c.type, c.code, c.given, c.inner);
      // The description has its own view of values that are missing.
      rud_df_kernel_iEditVal(task.handle, DfParamBoundaryCondType, c.code);
      const std::vector<T> before = task.coeffs;
      EXPECT_EQ(kind.build(task.handle, 0, 0, nullptr), c.status)
          << kind.name << ", " << c.points << " points, code " << c.code << ", type " << c.type;
      EXPECT_EQ(task.coeffs == before, c.status != DfStatusOk);
    }
  }
}

TYPED_TEST(Splines, PeriodicFunctionsEndWhereTheyBegin) {
  using T = TypeParam;
  for (const T end : {T(2), this->kNaN}) {
    for (const auto& kind : kCubics<T>) {
      Task<T> task({0, 1, 2, 3, 4}, {1, 2, 3, 4, 1, 1, 2, 3, 4, 1, end, 2, 3, 4, this->kNaN});
      task.describe(4, 0, 64, {0, 0}, kind.inner ? std::vector<T>{1, 2, 3} : std::vector<T>());
      EXPECT_EQ(kind.build(task.handle, 0, 0, nullptr), DfStatusPeriodicMismatch);
      // The default spline finds it function by function.
      EXPECT_EQ(task.coeffs[0], kind.inner == kSecond ? 1 : -77) << kind.name;
      EXPECT_EQ(task.coeffs[4 * 4 * 2], -77) << kind.name;
    }
  }
}

}  // namespace
}  // namespace rud
