/*
 * Builds one-dimensional quadratic splines through the task interface and checks their
 * coefficients, the returned status, and that a refused build leaves the task's results alone. A
 * test makes a Task from points and values, describes a spline on it and then builds;
 * buildSubbotin does the last two in one go. Describing must come first, because the build takes
 * the type, boundary code, knots and form from the task. Good results are judged by the conditions
 * they must meet, by fractions worked by hand, or by equality with a second build that describes
 * the same spline differently.
 */
#include "tests/datafit/built.h"
#include "tests/support/allocation.h"

namespace rud {
namespace {

// With kListed the knots come as a full list, n + 1 of them for n points, both ends included. With
// kTwo just the first and the last inner knot are given, and those between are spaced evenly.
constexpr std::int64_t kListed = DfInnerCondKnotsBit, kTwo = kListed + DfInnerCondVariantBit;

template <class T>
std::int32_t build(const Task<T>& task) {
  return Entries<T>::DFQuadraticSpline1D(task.handle, 9, 9, nullptr);
}

// Without knots, they are the midpoints.
template <class T>
std::int32_t buildSubbotin(Task<T>& task, std::int64_t code, std::vector<T> given,
                           std::vector<T> knots = {}, std::int64_t form = kListed) {
  EXPECT_EQ(task.describe(3, DfTypeSubbotin, code, given, knots, form), DfStatusOk);
  // The form is also written straight into the task, so the build sees it however describe treats
  // an empty list of knots.
  rud_df_kernel_iEditVal(task.handle, DfParamInnerCondType, form);
  return build(task);
}

template <class T>
class Quadratic : public Drawing<T> {};
TYPED_TEST_SUITE(Quadratic, Precisions);

// These conditions leave one spline, so they say all about it but its rounding.
TYPED_TEST(Quadratic, ConditionsAreMet) {
  using T = TypeParam;
  for (std::int64_t n = 2; n <= 8; ++n) {
    for (const bool uniform : {false, true}) {
      for (const std::int64_t code : {128, 12, 36, 24, 48}) {
        SCOPED_TRACE(testing::Message()
                     << n << " points, uniform " << uniform << ", code " << code);
        const Points<T> points(n, uniform);
        const std::vector<T>& x = points.x;
        Task<T> task(points.partition, this->draw(3 * n), points.hint, n);
        // The default spline changes pieces at the points themselves, so it has n - 1 pieces. The
        // Subbotin branch turns this list into n + 1 knots: the two end points and one knot inside
        // each step.
        std::vector<T> breaks = x;
        if (code == DfBoundaryQuadEndValue) {
          task.describe(3, DfTypeDefault, code, this->draw(1));
          ASSERT_EQ(build(task), DfStatusOk);
        } else {
          const std::vector<T> shifts = this->draw(n);
          // A shift s puts the knot (2 + s) / 4 of the step before x[i]: halfway for s = 0, three
          // quarters back for s = 1. It stays strictly between the two points while s is between
          // -2 and 2. The step is taken from x, not from breaks, whose earlier entries have
          // already moved.
          for (int i = 1; i < n; ++i) breaks[i] -= (x[i] - x[i - 1]) * (2 + shifts[i]) / 4;
          breaks.push_back(x.back());
          ASSERT_EQ(buildSubbotin(task, code, this->draw(2), breaks), DfStatusOk);
        }
        for (int f = 0; f < 3; ++f) {
          const Built<T> spline(task, f, x, breaks);
          spline.expectValues();
          spline.expectJoins(1);
          if (code == DfBoundaryQuadEndValue) {
            // The single given value is what the spline must take in the middle of the first step,
            // and it is shared by the three functions.
            EXPECT_NEAR(spline.at(0, (x[0] + x[1]) / 2, 0), task.given[0], spline.kTolerance);
          } else {
            spline.expectEnds(code);
          }
          spline.expectServed();
        }
      }
    }
  }
}

TYPED_TEST(Quadratic, SubbotinPiecesAreAsWorkedByHand) {
  using T = TypeParam;
  const struct {
    std::vector<T> x, y, knots;
    T second;
    // Three coefficients for each point, constant term first, in powers of the distance from that
    // point. In the first case the pieces around 0 and 1 meet at knot 0.5: 24 * 0.5 = 12 from the
    // left, and 17 + 4 * 0.5 - 28 * 0.25 = 12 from the right. Their slopes agree too, 24 and -4 +
    // 28.
    std::vector<double> seventeenths;
    std::vector<float> bits = {};  // the curvatures as the defining formulas round them in float
  } cases[] = {
      {{0, 1, 2, 3, 4},
       {0, 1, 0, 1, 0},
       {},
       0,
       {0, 24, 0, 17, -4, -28, 0, 0, 32, 17, 4, -28, 0, -24, 0}},
      {{0, 2}, {1, 9}, {0, 0.5, 2}, 2, {17, 2 * 17, 17, 9 * 17, 6 * 17, 17}},
      {{0, 1, 2, 3, 4},
       {0, 0, 1, 1, 2},
       {},
       0,
       {0, -3.5, 0, 0, 10.5, 14, 17, 8.5, -16, 17, 6.5, 14, 34, 20.5, 0},
       {0x1p-25, 0x1.a5a5a4p-1, -0x1.e1e1e4p-1, 0x1.a5a5a4p-1, -0x1p-23}},
  };
  for (const auto& c : cases) {
    Task<T> task(c.x, c.y);
    ASSERT_EQ(buildSubbotin(task, 48, {c.second, c.second}, c.knots), DfStatusOk);
    for (std::size_t i = 0; i < task.coeffs.size(); ++i) {
      EXPECT_NEAR(task.coeffs[i], c.seventeenths[i] / 17, 8 * std::numeric_limits<T>::epsilon())
          << "case " << &c - cases << ", coefficient " << i;
    }
    // The exact end curvatures are 0, yet float arithmetic leaves 2^-25 and -2^-23. Comparing bits
    // therefore notices a mere reordering of the operations, which the tolerance above would let
    // through.
    for (std::size_t i = 0; sizeof(T) == sizeof(float) && i < c.bits.size(); ++i) {
      EXPECT_EQ(task.coeffs[3 * i + 2], c.bits[i]) << "case " << &c - cases << ", piece " << i;
    }
  }
}

TYPED_TEST(Quadratic, EveryFormOfTheSameKnotsGivesTheSameBits) {
  using T = TypeParam;
  const std::vector<T> steps = {0, 1, 2, 3, 4}, y = {1, 2, 0, 3, 2};
  // Each case pairs a full list of knots with a shorter way to say the same. From 0.125 and 3.875
  // the even spacing is 3.75 / 3 = 1.25, which gives 1.375 and 2.625 between them. Two points have
  // a single inner knot, so there both given knots are 0.4.
  const struct {
    std::vector<T> x, listed, knots;
    std::int64_t form;
    std::vector<T> ends;  // of the same points as a uniform partition
  } cases[] = {
      {{0, 1, 3, 4, 7}, {0, 0.5, 2, 3.5, 5.5, 7}, {}, kListed, {}},
      {steps, {0, 0.5, 1.5, 2.5, 3.5, 4}, {}, kTwo, {0, 4}},
      {steps, {0, 0.125, 1.375, 2.625, 3.875, 4}, {0.125, 3.875}, kTwo, {}},
      {steps, {0, 0.125, 1.375, 2.625, 3.875, 4}, {0.125, 3.875}, kTwo, {0, 4}},
      {{0, 1}, {0, 0.4, 1}, {0.4, 0.4}, kTwo, {}},
  };
  for (const auto& c : cases) {
    const std::vector<T> values(y.begin(), y.begin() + c.x.size());
    const bool uniform = !c.ends.empty();
    Task<T> one(c.x, values), other(uniform ? c.ends : c.x, values, 4 * uniform, c.x.size());
    EXPECT_EQ(buildSubbotin<T>(one, 36, {1, 2}, c.listed), DfStatusOk);
    EXPECT_EQ(buildSubbotin<T>(other, 36, {1, 2}, c.knots, c.form), DfStatusOk);
    EXPECT_EQ(one.coeffs, other.coeffs) << "case " << &c - cases;
  }
}

TYPED_TEST(Quadratic, InterleavedValuesGiveTheSame) {
  using T = TypeParam;
  Task<T> rows({0, 1, 3, 4}, {1, 2, 0, 3, 4, 5, 7, 1});
  // The same two functions, now stored point by point: 1 and 4 belong to the first point, 2 and 5
  // to the second.
  Task<T> interleaved(rows.x, {1, 4, 2, 5, 0, 7, 3, 1}, 0, 0, 0, DfStorageInterleaved);
  for (const bool subbotin : {false, true}) {
    for (Task<T>* task : {&rows, &interleaved}) {
      task->describe(3, DfTypeDefault, DfBoundaryQuadEndValue, {2});
      EXPECT_EQ(subbotin ? buildSubbotin<T>(*task, 48, {1, 2}) : build(*task), DfStatusOk);
    }
    EXPECT_EQ(rows.coeffs, interleaved.coeffs) << subbotin;
  }
}

TYPED_TEST(Quadratic, KnotsOutOfPlaceAreRefused) {
  using T = TypeParam;
  constexpr T kNaN = Drawing<T>::kNaN;
  constexpr T kOff = sizeof(T) == sizeof(double) ? 0x1p-40 : 0x1p-12;
  // A general partition wants the listed end knots to equal its end points, while a uniform one
  // allows a deviation of kOff but not twice that. An inner knot must lie strictly inside its
  // step, so one on a point is refused. A NaN among the inner knots passes.
  const struct {
    std::vector<T> knots;   // for the points 0, 1, 2
    bool general, uniform;  // whether they pass
  } cases[] = {
      {{0, 0.5, 1.5, 2}, true, true},
      {{kOff, 0.5, 1.5, 2}, false, true},
      {{-2 * kOff, 0.5, 1.5, 2}, false, false},
      {{0, 0.5, 1.5, 2 - kOff}, false, true},
      {{0, 0.5, 1.5, 2 + 2 * kOff}, false, false},
      {{kNaN, 0.5, 1.5, 2}, false, true},
      {{0, kNaN, 1.5, 2}, true, true},
      {{0, 0, 1.5, 2}, false, false},
      {{0, 0.5, 2, 2}, false, false},
      {{0.5, 1.5}, true, true},
      {{0.5, kNaN}, true, true},
      {{0, 0.5}, false, false},
      {{0.5, 0.75}, false, false},
      {{0.5, 2}, false, false},
  };
  for (const auto& c : cases) {
    for (const bool uniform : {false, true}) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", uniform " << uniform);
      // A uniform partition is given by its two ends, so here the second entry has to be 2 instead
      // of the middle point.
      Task<T> task({0, uniform ? T(2) : 1, 2}, {1, 2, 0, 3, 4, 5}, 4 * uniform);
      const bool passes = uniform ? c.uniform : c.general;
      EXPECT_EQ(buildSubbotin<T>(task, 48, {1, 2}, c.knots, c.knots.size() == 2 ? kTwo : kListed),
                passes ? DfStatusOk : DfStatusNullInnerCond);
      EXPECT_EQ(isUntouched(task), !passes);
    }
  }
}

// No number lies between two neighbouring ones. Points that coincide or descend go unchecked.
TYPED_TEST(Quadratic, MidpointsThatRoundOntoAPointAreRefused) {
  using T = TypeParam;
  constexpr T kUlp = std::numeric_limits<T>::epsilon();
  // 1 and 1 + kUlp are neighbours, so their midpoint must round onto one of them, while 1 + 2 *
  // kUlp leaves 1 + kUlp free in between. Five uniform points from 1 to 1 + 4 * kUlp are one kUlp
  // apart and fail likewise; over 8 * kUlp they are two apart and pass.
  const struct {
    std::vector<T> x;  // five points, or the ends of a uniform partition
    std::int32_t status;
  } cases[] = {
      {{0, 1, 1 + kUlp, 2, 3}, DfStatusNullInnerCond},
      {{-1, 0, 1, 1.5 - kUlp, 1.5}, DfStatusNullInnerCond},
      {{0, 1, 1 + 2 * kUlp, 2, 3}, DfStatusOk},
      {{0, 1, 1, 2, 3}, DfStatusOk},
      {{1, 1 + 4 * kUlp}, DfStatusNullInnerCond},
      {{1, 1 + 8 * kUlp}, DfStatusOk},
      {{4, 0}, DfStatusOk},
  };
  for (const auto& c : cases) {
    Task<T> task(c.x, {1, 2, 0, 3, 2}, c.x.size() == 2 ? DfPartitionUniform : 0, 5);
    EXPECT_EQ(buildSubbotin<T>(task, 48, {1, 2}), c.status) << "case " << &c - cases;
    EXPECT_EQ(isUntouched(task), c.status != DfStatusOk) << "case " << &c - cases;
  }
}

// Here the last computed point is twice the tolerance away from the right end.
TYPED_TEST(Quadratic, TheLastKnotIsTheRightEndOrTheLastPoint) {
  using T = TypeParam;
  constexpr bool kDouble = sizeof(T) == sizeof(double);
  constexpr int n = kDouble ? 28 : 8;
  constexpr T kEnd = kDouble ? 10000 : 5000, kError = kDouble ? -0x1p-39 : 0x1p-11;
  std::vector<T> knots(n + 1);
  for (int i = 1; i < n; ++i) knots[i] = (i - T(0.5)) * kEnd / (n - 1);
  for (const int errors : {-1, 0, 1, 2}) {
    Task<T> task({0, kEnd}, std::vector<T>(n, 1), DfPartitionUniform, n);
    // kError is the spacing of numbers near kEnd, 2^-39 near 10000 in double and 2^-11 near 5000
    // in float. So 0 is the right end, 1 the last computed point, and -1 and 2 are the nearest
    // numbers outside these two.
    knots[n] = kEnd + errors * kError;
    EXPECT_EQ(buildSubbotin<T>(task, 12, {0, 0}, knots),
              errors == 0 || errors == 1 ? DfStatusOk : DfStatusNullInnerCond)
        << errors;
  }
}

TYPED_TEST(Quadratic, UnfitTasksAreRefused) {
  using T = TypeParam;
  EXPECT_EQ(Entries<T>::DFQuadraticSpline1D(nullptr, 0, 0, nullptr), DfStatusNullTask);
  constexpr std::int64_t kHigh = std::int64_t{1} << 32;
  // The type counts in its full width: cut to 32 bits, kHigh would be 0 and pass. Of the boundary
  // code the high half is ignored. Where a case has several faults, the inner condition is
  // reported before the boundary code, and that before missing boundary values.
  const struct {
    std::int64_t type, form, code;
    bool given;
    std::int32_t status;
  } cases[] = {
      {7, kListed, 48, true, DfStatusBadMethod},
      {kHigh, kListed, 128, true, DfStatusBadMethod},
      {0, 4, 132, true, DfStatusBadBoundaryCondType},
      {0, 4, 128, false, DfStatusNullBoundaryCond},
      {0, 4, kHigh + 128, true, DfStatusOk},
      {1, 4, 5, false, DfStatusBadInnerCondType},
      {1, kListed, 1, true, DfStatusBadBoundaryCondType},
      {1, kListed, 2, true, DfStatusBadBoundaryCondType},
      {1, kListed, 64, false, DfStatusBadBoundaryCondType},
      {1, kListed, 128, true, DfStatusBadBoundaryCondType},
      {1, kListed, 36, false, DfStatusNullBoundaryCond},
      {1, kListed, kHigh + 36, true, DfStatusOk},
  };
  for (const auto& c : cases) {
    Task<T> task({0, 1, 2}, {1, 2, 0});
    task.describe(3, c.type, 0, std::vector<T>(2 * c.given), {0, 0.5, 1.5, 2}, c.form);
    // The code is set after describe, which itself gets 0, so the build is the one to judge it.
    rud_df_kernel_iEditVal(task.handle, DfParamBoundaryCondType, c.code);
    EXPECT_EQ(build(task), c.status) << "case " << &c - cases;
    EXPECT_EQ(isUntouched(task), c.status != DfStatusOk);
  }
}

TYPED_TEST(Quadratic, RowsOfTheDefaultSplineAreTooShortForSubbotin) {
  using T = TypeParam;
  Task<T> task({0, 1, 2}, {1, 2, 0, 3, 4, 5});
  task.describe(3, DfTypeDefault, 48, {1, 2}, {0, 0.5, 1.5, 2}, kListed);
  // Changing just the type leaves the coefficients laid out for the default spline. On three
  // points that has two pieces, 6 coefficients a row, where Subbotin needs three pieces and 9.
  rud_df_kernel_iEditVal(task.handle, DfParamSplineType, DfTypeSubbotin);
  EXPECT_EQ(build(task), DfStatusNullCoeffs);
  EXPECT_TRUE(isUntouched(task));
}

// Points in order never come to that.
TYPED_TEST(Quadratic, AZeroPivotWritesNothing) {
  using T = TypeParam;
  // The midpoints 2.5, 2 and 1.5 each lie between their points, so the knots are accepted and the
  // failure comes from the solver.
  Task<T> task({4, 1, 3, 0}, {0, 1, 0, 1});
  EXPECT_EQ(buildSubbotin<T>(task, 12, {0, 0}), DfStatusSolveFailure);
  EXPECT_TRUE(isUntouched(task));
}

TYPED_TEST(Quadratic, ShortMemoryWritesNothing) {
  using T = TypeParam;
  Task<T> task({0, 1, 2}, {1, 2, 0});
  task.describe(3, DfTypeSubbotin, 48, {1, 2}, {0, 0.5, 1.5, 2}, kListed);
  // A build allocates twice, so it first succeeds at k = 2. The task is shared by the rounds, so a
  // write in a failed one would still show.
  forEachFailingAllocation([&](int k) {
    EXPECT_EQ(build(task), k < 2 ? DfStatusNoMemory : DfStatusOk);
    EXPECT_EQ(isUntouched(task), k < 2);
  });
}

}  // namespace
}  // namespace rud
