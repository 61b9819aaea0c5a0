/*
 * Checks the linear and cubic spline builders against known polynomials, random data, coefficients
 * worked by hand, and input they must refuse. A test makes a Task from points and values, calls
 * describe, runs a builder and reads task.coeffs, directly or through Built. describe must precede
 * the builder: it supplies the array to be written and fills it with -77, which tells a refused
 * build from a finished one. The table kCubics carries what differs between the cubic
 * constructions. A cubic piece has four coefficients, lowest power first, in powers of the
 * distance from its left point.
 */
#include <cmath>
#include <limits>

#include "tests/datafit/built.h"
#include "tests/support/allocation.h"

namespace rud {
namespace {

// The values count: kFirst is 1 and kSecond is 2, so an Inner doubles as the derivative order
// handed to polynomial(), and kNothing converts to false.
enum Inner { kNothing, kFirst, kSecond };  // which derivatives a construction is given inside

template <class T>
struct Kind {
  const char* name;
  std::int32_t (*build)(const DFTask*, std::int64_t, std::int64_t, const ThreadServices*);
  // Some end conditions need more: the natural spline takes 2 points, but 3 for not-a-knot.
  std::int64_t leastPoints;
  Inner inner;
  int degree;  // of the polynomials that it reproduces
  bool isNatural() const { return build == Entries<T>::DFNaturalCubicSpline1D; }
};
template <class T>
const Kind<T> kCubics[] = {
    {"natural", Entries<T>::DFNaturalCubicSpline1D, 2, kNothing, 3},
    {"default", Entries<T>::DFDefaultCubicSpline1D, 3, kSecond, 3},
    {"Hermite", Entries<T>::DFHermiteCubicSpline1D, 3, kFirst, 3},
    {"Bessel", Entries<T>::DFBesselCubicSpline1D, 4, kNothing, 2},
    {"Akima", Entries<T>::DFAkimaCubicSpline1D, 5, kNothing, 1},
};

template <class T>
class Splines : public Drawing<T> {};
TYPED_TEST_SUITE(Splines, Precisions);

// 2 - x + x^2 / 2 + x^3 / 4 up to a degree, and its derivatives.
template <class T>
T polynomial(int degree, int order, T x) {
  const T c[] = {2, -1, 0.5, 0.25};
  T value = 0;
  // Horner's scheme on the differentiated terms. Degree 3 and order 1 give the factors 0.75, 1 and
  // -1, hence (0.75x + 1)x - 1. An order above the degree runs no round and yields 0.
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
        // Bit 4 asks for a slope at the left end and bit 8 for one at the right; where 36, 24 and
        // 48 lack that bit, the end gets a second derivative. 1 is not-a-knot and takes no values.
        for (const std::int64_t code : {1, 12, 36, 24, 48}) {
          if (n == 2 && code == 1) continue;
          // Two not-a-knot ends with one point between make a parabola.
          const int degree = kind.inner != kFirst && n == 3 && code == 1 ? 2 : kind.degree;
          std::vector<T> x(n), y(n), inner;
          for (std::int64_t i = 0; i < n; ++i) {
            // The uneven steps repeat 0.75, 0.5, 0.25, so the points start -1, -0.25, 0.25, 0.5
            // and are exact in binary.
            x[i] = uniform ? -1 + T(0.5) * i : -1 + T(0.5) * i + T(0.25) * (i * i % 3);
            y[i] = polynomial<T>(degree, 0, x[i]);
            if (kind.inner && i > 0 && i < n - 1)
              inner.push_back(polynomial<T>(degree, kind.inner, x[i]));
          }
          const std::vector<T> given = {polynomial<T>(degree, code & 4 ? 1 : 2, x[0]),
                                        polynomial<T>(degree, code & 8 ? 1 : 2, x[n - 1])};
          // A uniform partition is stored as its two ends with hint 4, so n has to be passed; the
          // size of x would say 2.
          Task<T> task(uniform ? std::vector<T>{x[0], x[n - 1]} : x, y, uniform ? 4 : 0, n);
          ASSERT_EQ(task.describe(4, 0, code, code == 1 ? std::vector<T>() : given, inner),
                    DfStatusOk);
          // The natural builder gets 0 as third argument because it checks that one, as
          // NaturalFailuresWriteNothing shows.
          ASSERT_EQ(kind.build(task.handle, 9, kind.isNatural() ? 0 : 9, nullptr), DfStatusOk);
          for (std::int64_t i = 0; i < n - 1; ++i) {
            T factorial = 1;
            for (int k = 0; k < 4; ++k) {
              // Coefficient k is the k-th derivative at the left point over k!. For the cubic at x
              // = -1, k = 2 gives (1 - 1.5) / 2 = -0.25.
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

template <class T>
void expectConditions(const Kind<T>& kind, const Built<T>& spline, std::int64_t code,
                      const std::vector<T>& inner) {
  spline.expectValues();
  spline.expectEnds(code);
  spline.expectServed();
  for (const int derivative : {1, 2}) {
    // The natural spline must join in both derivatives. The others are held to one: the second
    // where second derivatives were given inside, else the slope.
    if (!kind.isNatural() && derivative != (kind.inner == kSecond ? 2 : 1)) continue;
    spline.expectJoins(derivative);
    for (std::size_t i = 0; i < inner.size(); ++i) {
      // inner[0] belongs to the second point, so piece i is evaluated at its right end. The join
      // check above carries the result over to piece i + 1.
      EXPECT_NEAR(spline.at(i, spline.x[i + 1], derivative), inner[i], spline.kTolerance) << i;
    }
    if (code != DfBoundaryPeriodic) continue;
    // With inner conditions both ends take given[0]. Without them nothing fixes the value, so the
    // left end is the reference and the check on the right is the one that counts.
    const double seam = kind.inner ? spline.given[0] : spline.atLeft(derivative);
    EXPECT_NEAR(spline.atLeft(derivative), seam, spline.kTolerance);
    EXPECT_NEAR(spline.atRight(derivative), seam, spline.kTolerance);
  }
  if (code == DfBoundaryNotAKnot && kind.isNatural()) {
    // Not-a-knot makes one cubic of the two pieces at either end, so their third derivatives
    // agree. That derivative is constant within a piece, hence the 0 as position. With three
    // points both rounds have j = 1.
    for (const int j : {1, spline.pieces - 1}) {
      EXPECT_NEAR(spline.at(j - 1, 0, 3), spline.at(j, 0, 3), spline.kTolerance) << j;
    }
  }
}

// Whatever the data: values are met, the pieces join, and the ends do what was asked.
TYPED_TEST(Splines, ConditionsAreMet) {
  using T = TypeParam;
  for (const auto& kind : kCubics<T>) {
    for (std::int64_t n = kind.leastPoints; n <= 8; ++n) {
      for (const bool uniform : {false, true}) {
        for (const std::int64_t code : {0, 1, 2, 12, 36, 24, 48, 64}) {
          // Code 0 is accepted by Akima, the one row with leastPoints 5; UnfitTasksAreRefused
          // expects the others to refuse it.
          if ((code == 0 && kind.leastPoints < 5) || (code == 1 && n == 2)) continue;
          SCOPED_TRACE(testing::Message() << kind.name << ", " << n << " points, uniform "
                                          << uniform << ", code " << code);
          const Points<T> points(n, uniform);
          std::vector<T> y = this->draw(3 * n);
          // The 3n values make three functions. A periodic build may compare the first and last
          // value of a function, so the last is copied from the first.
          for (int f = 0; code == 64 && f < 3; ++f) y[f * n + n - 1] = y[f * n];
          Task<T> task(points.partition, y, points.hint, n);
          const std::vector<T> inner = this->draw(kind.inner ? n - 2 : 0);
          ASSERT_EQ(task.describe(4, 0, code, this->draw(2), inner), DfStatusOk);
          ASSERT_EQ(kind.build(task.handle, 0, 0, nullptr), DfStatusOk);
          for (int f = 0; f < 3; ++f) {
            expectConditions(kind, Built<T>(task, f, points.x, points.x), code, inner);
          }
        }
      }
    }
  }
}

// A local periodic spline has the slope at its ends that it would have inside a longer stretch.
TYPED_TEST(Splines, PeriodicEndsAreInnerPoints) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 1.5, 3, 3.5, 4}, y = {1, 2, 0, 3, 2, 1};
  std::vector<T> longX = x, longY = y;
  // Starts at 1 because the second period begins with the point that ends the first. Six points
  // become eleven, and x = 4, index 5, now lies inside.
  for (std::size_t i = 1; i < x.size(); ++i) {
    longX.push_back(4 + x[i]);
    longY.push_back(y[i]);
  }
  for (const auto& kind : kCubics<T>) {
    if (kind.inner || kind.isNatural()) continue;
    Task<T> once(x, y), twice(longX, longY);
    once.describe(4, 5, 64);
    twice.describe(4, 0, 2);
    ASSERT_EQ(kind.build(once.handle, 0, 0, nullptr), DfStatusOk);
    ASSERT_EQ(kind.build(twice.handle, 0, 0, nullptr), DfStatusOk);
    // coeffs[1] is the slope at x = 0; 4 * 5 + 1 is the slope of piece 5, which begins at x = 4,
    // one period later.
    EXPECT_NEAR(once.coeffs[1], twice.coeffs[4 * 5 + 1], 10 * std::numeric_limits<T>::epsilon())
        << kind.name;
  }
}

TYPED_TEST(Splines, AkimaKeepsJumpsAndCornersWhereTheyAre) {
  using T = TypeParam;
  // A slope averages the two neighbouring secants, each weighted by the change of secant on the
  // other side. In the first row the secants are 0, 0, 1, 0, 0, so the points beside the jump keep
  // slope 0 and piece 2 is 3t^2 - 2t^3. In the second they are 0, 0, 2, 2, 2; at the corner x = 2
  // both weights vanish and the plain mean, 1, is expected.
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
  // The inverse of 4 * denorm_min overflows, so a slope formed by multiplying with it would be
  // infinite instead of 1.
  Task<T> extreme({0, 4 * small, large}, {0, 4 * small, large});
  extreme.describe(2, 0);
  Entries<T>::DFLinearSpline1D(extreme.handle, 0, 0, nullptr);
  EXPECT_EQ(extreme.coeffs, (std::vector<T>{0, 1, 4 * small, 1}));
}

TYPED_TEST(Splines, InterleavedValuesGiveTheSame) {
  using T = TypeParam;
  const std::vector<T> x = {0, 1, 1.5, 3, 3.5, 4};
  std::vector<T> rows = {1, 2, 0, 3, 2, 1, 4, 5, 7, 1, 0, 2}, interleaved(12);
  // Point i % 6 of function i / 6 goes to place 2 * point + function: rows[7], point 1 of the
  // second function, lands at 3.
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
    // The natural spline needs a third point for not-a-knot, and more to look at periodic ends.
    const std::int64_t n = kind.isNatural() ? 3 : kind.leastPoints;
    // The values below equal the points, so the first and last differ and a builder that compares
    // them reports it.
    const std::int32_t mismatch = kind.isNatural() ? DfStatusOk : DfStatusPeriodicMismatch;
    const std::vector<T> enough = kind.inner ? inner : none;
    // 4 sets a condition at one end alone and 65 mixes periodic with not-a-knot, so both are
    // refused. Bits above the low 32 of the code don't count: (1 << 32) + 1 passes as 1.
    const struct {
      std::int64_t points, code, type;
      std::vector<T> given, inner;
      std::int32_t status;
    } cases[] = {
        {n - 1, kind.isNatural() ? 1 : 3, 0, none, none, DfStatusBadPointCount},
        {n, 0, 0, given, enough, n == 5 ? DfStatusOk : DfStatusBadBoundaryCondType},
        {n, 4, 0, given, enough, DfStatusBadBoundaryCondType},
        {n, 65, 0, given, enough, DfStatusBadBoundaryCondType},
        {n, (std::int64_t{1} << 32) + 1, 0, given, enough, DfStatusOk},
        {n, 64, 3, none, none, DfStatusNullBoundaryCond},
        {n, 64, 2, none, enough, kind.inner ? DfStatusNullBoundaryCond : mismatch},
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
      // Checked both ways: a refused build leaves the coefficients alone, and a successful one
      // changes them.
      EXPECT_EQ(task.coeffs == before, c.status != DfStatusOk);
    }
  }
}

TYPED_TEST(Splines, PeriodicFunctionsEndWhereTheyBegin) {
  using T = TypeParam;
  // The third function ends in NaN and begins with 2 or NaN. NaN equals nothing, itself included,
  // so both are mismatches, while the first two functions fit.
  for (const T end : {T(2), this->kNaN}) {
    for (const auto& kind : kCubics<T>) {
      Task<T> task({0, 1, 2, 3, 4}, {1, 2, 3, 4, 1, 1, 2, 3, 4, 1, end, 2, 3, 4, this->kNaN});
      task.describe(4, 0, 64, {0, 0}, kind.inner ? std::vector<T>{1, 2, 3} : std::vector<T>());
      EXPECT_EQ(kind.build(task.handle, 0, 0, nullptr), DfStatusPeriodicMismatch);
      // The default spline finds it function by function; the natural one builds them all the same.
      EXPECT_EQ(task.coeffs[0], kind.inner == kSecond || kind.isNatural() ? 1 : -77) << kind.name;
      // 4 coefficients times 4 pieces times 2 functions is 32, where the mismatched third function
      // begins.
      EXPECT_EQ(task.coeffs[4 * 4 * 2] != -77, kind.isNatural()) << kind.name;
    }
  }
}

TYPED_TEST(Splines, RowsSpacedForALowerOrderAreRefused) {
  using T = TypeParam;
  const auto expectRefused = [](const char* name, auto build, std::int64_t order) {
    Task<T> task({0, 1, 2, 3, 4}, std::vector<T>(10, 1));
    // The rows are spaced for order - 1, so with order coefficients per piece the first function
    // would run into the second.
    task.describe(order - 1, 0, DfBoundaryFreeEnd, {}, {1, 2, 3});
    EXPECT_EQ(build(task.handle, 0, 0, nullptr), DfStatusNullCoeffs) << name;
    EXPECT_TRUE(isUntouched(task)) << name;
    // Rows may stand in any order.
    std::vector<T> rows(2 * 4 * order);
    // Function 0 takes the upper half. For order 4 a row is 16 long: function 1 placed at 1 covers
    // 1 to 16 and hits the other row, while at 0 it ends at 15 and fits.
    Entries<T>::EditIdxPtr(task.handle, DfParamCoeffs, 0, &rows[4 * order]);
    for (const int start : {1, 0}) {
      Entries<T>::EditIdxPtr(task.handle, DfParamCoeffs, 1, &rows[start]);
      EXPECT_EQ(build(task.handle, 0, 0, nullptr), start ? DfStatusNullCoeffs : DfStatusOk) << name;
    }
  };
  expectRefused("linear", Entries<T>::DFLinearSpline1D, 2);
  for (const auto& kind : kCubics<T>) expectRefused(kind.name, kind.build, 4);
}

TYPED_TEST(Splines, NaturalSlopesAreAsWorkedByHand) {
  using T = TypeParam;
  const struct {
    std::vector<T> x, y;
    std::int64_t hint, code;
    std::int32_t status;
    // In the first row the inner slopes a and b satisfy 4a + b = 48 and a + 4b = 156 - 27, so a =
    // 4.2 and b = 31.2.
    std::vector<double> slopes;  // of the last function
    std::vector<T> given = {0, 27};
    std::vector<float> bits = {};  // the first slopes as the defining formulas round them in float
  } cases[] = {
      {{0, 1, 2, 3}, {0, 2, 16, 54}, 0, 12, DfStatusOk, {0, 4.2, 31.2, 27}},
      {{0, 1, 2}, {0, 1, 4}, 0, 1, DfStatusOk, {0, 2, 4}},
      {{0, 0.01, 1}, {0, 0.01, 1}, 0, 1, DfStatusOk, {1, 1, 1}},
      // Two close points between two others: a line, and t^3 + t^2.
      {{0.3, 1, 1.0001, 2.1}, {0.3, 1, 1.0001, 2.1}, 0, 1, DfStatusOk, {1, 1, 1, 1}},
      {{-2, 0, 1e-9, 1}, {-4, 0, 1.000000001e-18, 2}, 0, 1, DfStatusOk, {8, 0, 2e-9, 5}},
      {{-2, 0, 0.125, 1}, {-4, 0, 9. / 512, 2}, 0, 1, DfStatusOk, {8, 0, 19. / 64, 5}},
      {{0, 1, 3, 4, 6},
       {1, 2, 0, 3, 1},
       0,
       64,
       DfStatusOk,
       {1. / 7, 1. / 7, 13. / 7, 13. / 7, 1. / 7}},
      {{0, 1, 2, 3}, {0.0, 1, -1, -0.0}, 0, 64, DfStatusOk, {2, -1, -1, 2}},
      {{0, 1, 2, 3}, {0, 1, -1, 0, 0, 1, -1, 3}, 0, 64, DfStatusPeriodicMismatch, {4, -2, 1, 4}},
      {{0, 3}, {0, 1, -1, 3}, 4, 64, DfStatusPeriodicMismatch, {1.5, -1.5, 1.5, 1.5}},
      {{0, 2}, {1, 3}, 0, 64, DfStatusOk, {0, 0}},
      // The solver has nothing to round in the first, and no part in the second.
      {{0, 2.1},
       {0, 0, 1.25, 0.3125},
       4,
       12,
       DfStatusOk,
       {0, 75. / 56, 0, 0},
       {0, 0},
       {0, 0x1.56db6cp0}},
      {{0, 1.2}, {0, 1, 3}, 4, 48, DfStatusOk, {1.1, 2.5, 3.9}, {1, 1}, {0x1.199998p0, 2.5}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const int n = c.slopes.size();
    // The row with 8 values and 4 slopes makes two functions; the first is periodic and the
    // second, whose slopes are compared, isn't.
    Task<T> task(c.x, c.y, c.hint, n);
    task.describe(4, 0, c.code, c.given);
    // A mismatch is reported but the coefficients are still written, so the checks below run for
    // that status too.
    EXPECT_EQ(Entries<T>::DFNaturalCubicSpline1D(task.handle, 0, 0, nullptr), c.status);
    std::vector<T> x = c.x;
    x.resize(n);
    // With a hint the row holds the two ends of a uniform partition from 0: {0, 3} with 4 slopes
    // becomes 0, 1, 2, 3.
    for (int i = 0; c.hint && i < n; ++i) x[i] = i * (c.x[1] / (n - 1));
    const Built<T> spline(task, task.functions - 1, x, x);
    spline.expectValues();
    for (int i = 0; i < n; ++i) {
      // The last point begins no piece, so it is read from the right end of piece n - 2.
      EXPECT_NEAR(spline.at(std::min(i, n - 2), x[i], 1), c.slopes[i], spline.kTolerance / 10) << i;
    }
    for (std::size_t i = 0; sizeof(T) == sizeof(float) && i < c.bits.size(); ++i) {
      EXPECT_EQ(task.coeffs[4 * i + 1], c.bits[i]) << i;
    }
  }
}

TYPED_TEST(Splines, NaturalFailuresWriteNothing) {
  using T = TypeParam;
  constexpr auto build = Entries<T>::DFNaturalCubicSpline1D;
  // The method is checked before the task and in its full 64 bits: cut to 32 it would be 0, and
  // the null task would be reported.
  EXPECT_EQ(build(nullptr, 0, std::int64_t{1} << 32, nullptr), DfStatusBadMethod);
  EXPECT_EQ(build(nullptr, 0, 0, nullptr), DfStatusNullTask);
  for (const std::int64_t code : {DfBoundaryFreeEnd, DfBoundaryPeriodic}) {
    SCOPED_TRACE(code);
    // Equal points make steps of length 0, which leave the slopes unsolvable. The first and last
    // value agree, so the periodic run can't stop at a mismatch instead.
    Task<T> task({0, 0, 0, 1}, {1, 2, 3, 1});
    task.describe(4, 2, code);
    EXPECT_EQ(build(task.handle, 0, 0, nullptr), DfStatusSolveFailure);
    EXPECT_TRUE(isUntouched(task));
    // A NaN among the points is no failure.
    task.x[1] = this->kNaN;
    task.x[2] = 0.5;
    forEachFailingAllocation([&](int k) {
      EXPECT_EQ(build(task.handle, 0, 0, nullptr), k < 2 ? DfStatusNoMemory : DfStatusOk);
      EXPECT_EQ(isUntouched(task), k < 2);
    });
    EXPECT_TRUE(std::isnan(task.coeffs[1]));
  }
}

}  // namespace
}  // namespace rud
