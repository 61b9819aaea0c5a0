// For the tests of data fitting: the entries by precision, and tasks that own their arrays. Arrays
// end with their last element, where a sanitizer guards them.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <limits>
#include <random>
#include <vector>

#include "include/rud/datafit.h"
#include "tests/support/precisions.h"

namespace rud {

// Left undefined, so that a test instantiated for a type other than the two below fails to
// compile.
template <class T>
struct Entries;

// RUD_ENTRY(s, EditPtr) defines EditPtr as rud_df_kernel_sEditPtr. Being constants, the pointers
// can fill tables and be compared, as Kind::isNatural does.
#define RUD_ENTRY(t, name) static constexpr auto name = rud_df_kernel_##t##name;
#define RUD_ENTRIES(t, T)                \
  template <>                            \
  struct Entries<T> {                    \
    RUD_ENTRY(t, NewTask1D)              \
    RUD_ENTRY(t, EditPPSpline1D)         \
    RUD_ENTRY(t, EditPtr)                \
    RUD_ENTRY(t, QueryPtr)               \
    RUD_ENTRY(t, EditIdxPtr)             \
    RUD_ENTRY(t, QueryIdxPtr)            \
    RUD_ENTRY(t, DFLinearSpline1D)       \
    RUD_ENTRY(t, DFQuadraticSpline1D)    \
    RUD_ENTRY(t, DFNaturalCubicSpline1D) \
    RUD_ENTRY(t, DFDefaultCubicSpline1D) \
    RUD_ENTRY(t, DFHermiteCubicSpline1D) \
    RUD_ENTRY(t, DFAkimaCubicSpline1D)   \
    RUD_ENTRY(t, DFBesselCubicSpline1D)  \
    RUD_ENTRY(t, DFUniformSearch1D)      \
    RUD_ENTRY(t, DFQuasiUniformSearch1D) \
    RUD_ENTRY(t, DFSortedSearch1D)       \
    RUD_ENTRY(t, DFPeakSearch1D)         \
    RUD_ENTRY(t, DFHybridSearch1D)       \
    RUD_ENTRY(t, DFUserDefSearch1D)      \
    RUD_ENTRY(t, DFUniUserDefSearch1D)   \
    RUD_ENTRY(t, DFSearch1D)             \
    RUD_ENTRY(t, DFInterpolate1D)        \
    RUD_ENTRY(t, DFIntegrate1D)          \
  };
RUD_ENTRIES(s, float)
RUD_ENTRIES(d, double)
#undef RUD_ENTRIES
#undef RUD_ENTRY

// For suites that work on random numbers.
template <class T>
class Drawing : public testing::Test {
 public:
  static constexpr T kInf = std::numeric_limits<T>::infinity();
  static constexpr T kNaN = std::numeric_limits<T>::quiet_NaN();

  // The seed is fixed and the fixture is built anew for each test, so what a test draws doesn't
  // depend on the tests run before it.
  std::mt19937 random{4};
  std::vector<T> draw(std::size_t n, T low = -1, T high = 1) {
    std::uniform_real_distribution<T> within(low, high);
    std::vector<T> values(n);
    for (T& value : values) value = within(random);
    return values;
  }
};

// A task whose functions have one row of values each, with room for its coefficients.
template <class T>
struct Task {
  // The handle works on these arrays, so they mustn't be resized while it is in use; changing
  // elements in place is fine.
  std::vector<T> x, y, inner, given, coeffs;
  std::int64_t functions;
  DFTask* handle = nullptr;

  Task(std::vector<T> points, std::vector<T> values, std::int64_t partitionHint = 0,
       std::int64_t pointCount = 0, std::uint32_t intFlags = 0, std::int64_t valueHint = 0)
      : x(std::move(points)), y(std::move(values)) {
    // Without pointCount, x must list the points one by one. A uniform partition lists its two
    // ends: {0, 2} with 5 values needs pointCount 5 to make one function.
    const std::int64_t n = pointCount ? pointCount : x.size();
    functions = y.size() / n;
    // EXPECT rather than ASSERT, because ASSERT returns from the function and can't be used in a
    // constructor.
    EXPECT_EQ(Entries<T>::NewTask1D(&handle, n, x.data(), partitionHint, functions, y.data(),
                                    valueHint, intFlags),
              DfStatusOk);
  }
  // Runs before the vectors are destroyed, so the arrays outlive the handle.
  ~Task() { rud_df_kernel_DeleteTask(&handle); }
  // A copy would delete the same handle a second time.
  Task(const Task&) = delete;

  std::int64_t points() const { return y.size() / functions; }

  // The arrays of conditions are given when they aren't empty.
  std::int32_t describe(std::int64_t order, std::int64_t type, std::int64_t boundary = 0,
                        std::vector<T> boundaryValues = {}, std::vector<T> innerValues = {},
                        std::int64_t innerType = 1) {
    // Kept in members because the builder runs after this call has returned, when the parameters
    // are gone.
    given = std::move(boundaryValues);
    inner = std::move(innerValues);
    // One piece fewer than points, except for the Subbotin type, which has as many as points.
    // Order 4, 3 functions and 5 points give 4 * 3 * 4 = 48. The -77 marks what a builder hasn't
    // written.
    coeffs.assign(order * functions * (points() - (type != DfTypeSubbotin)), T(-77));
    return Entries<T>::EditPPSpline1D(
        handle, order, type, boundary, given.empty() ? nullptr : given.data(),
        inner.empty() ? 0 : innerType, inner.empty() ? nullptr : inner.data(),
        coeffs.empty() ? nullptr : coeffs.data(), 0);
  }
};

}  // namespace rud
