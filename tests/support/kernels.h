// What a kernel's results may depend on: the mode, but neither the caller's floating-point control
// nor the place of an element.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "include/rud/vecmath.h"
#include "tests/support/control.h"
#include "tests/support/reports.h"

namespace rud {

// The calling thread's mode flushes subnormal numbers for as long as this lives, and keeps them
// afterwards.
struct FlushedDenormals {
  FlushedDenormals() { rud_qor_kernel_SetMode(VecModeDenormalsFlushed); }
  ~FlushedDenormals() { rud_qor_kernel_SetMode(VecModeDenormalsKept); }
};

// The checks below take an entry and its arguments: (_qordExp, x), (_qorzAbs, x), (_qorcMul, x, y),
// or (_qorzPowx, x, y) with the same exponent all through y.
template <class T, class R>
struct Trial {
  using List = std::vector<std::type_identity_t<T>>;

  Trial(void (*entry)(std::int32_t, const T*, R*), const List& x)
      : call([=](std::int32_t n, const T* a, const T*, R* r) { entry(n, a, r); }), x(x), y(x) {}
  Trial(void (*entry)(std::int32_t, const T*, const T*, R*), const List& x, const List& y)
      : call(entry), x(x), y(y) {}
  Trial(void (*entry)(std::int32_t, const T*, T, R*), const List& x, const List& y)
      : call([=](std::int32_t n, const T* a, const T* b, R* r) { entry(n, a, *b, r); }),
        x(x),
        y(y) {}

  Result<R> alone(std::size_t i) const {
    return resultOf<R>([&](R* r) { call(1, &x[i], &y[i], r); });
  }
  std::vector<R> together() const {
    std::vector<R> r(x.size());
    call(static_cast<std::int32_t>(x.size()), x.data(), y.data(), r.data());
    return r;
  }

  std::function<void(std::int32_t, const T*, const T*, R*)> call;
  List x, y;
};

// The entry gives the same bits under every control, and leaves the control as it was.
template <class T, class... Rest, class... Y>
void expectControlWithoutEffect(void (*entry)(std::int32_t, const T*, Rest...),
                                const std::vector<std::type_identity_t<T>>& x, const Y&... y) {
  const Trial trial(entry, x, y...);
  const auto usual = trial.together();
  auto results = usual;
  const auto call = [&] { results = trial.together(); };
  expectControlKept(call);
  for (const FloatingControl& control : kControls) {
    underControl(control, call);
    for (std::size_t i = 0; i < x.size(); ++i) {
      EXPECT_TRUE(sameBits(results[i], usual[i]))
          << std::hexfloat << x[i] << " gives " << results[i] << " for " << usual[i]
          << " under MXCSR " << std::hex << control.mxcsr;
    }
  }
}

// The first n results of one call, to another array or in place of an argument.
template <class T, class R>
void expectSameAsAlone(const Trial<T, R>& trial, std::size_t n, int inPlaceOf) {
  SCOPED_TRACE(testing::Message() << n << " elements, in place of argument " << inPlaceOf);
  std::vector<T> a = trial.x, b = trial.y;
  std::vector<R> other(a.size(), elementOf<R>(7, 7)), *place = &other;
  if constexpr (std::is_same_v<T, R>) place = std::array{&other, &a, &b}[inPlaceOf];
  std::vector<R>&r = *place, before = r;
  std::vector<ErrorContext> list;
  {
    Reports reports;
    trial.call(static_cast<std::int32_t>(n), a.data(), b.data(), r.data());
    list = reports.list;
  }
  std::size_t reported = 0;
  for (std::size_t i = 0; i < n; ++i) {
    Result<R> result = {r[i]};
    if (reported < list.size() && list[reported].index == static_cast<std::int32_t>(i)) {
      result.status = list[reported++].code;
    }
    EXPECT_EQ(result, trial.alone(i)) << "element " << i;
  }
  EXPECT_EQ(reported, list.size());
  trial.call(-1, a.data(), b.data(), r.data() + n);
  for (std::size_t i = n; i < r.size(); ++i) {
    EXPECT_TRUE(sameBits(r[i], before[i])) << "overrun at " << i;
  }
}

// Calls the entry on every number of leading arguments, to another array and in place, and compares
// values, reports and their order with single calls.
template <class T, class... Rest, class... Y>
void expectSameAtEveryLength(void (*entry)(std::int32_t, const T*, Rest...),
                             const std::vector<std::type_identity_t<T>>& x, const Y&... y) {
  const Trial trial(entry, x, y...);
  for (std::size_t n = 0; n <= x.size(); ++n) {
    for (int inPlaceOf = 0; inPlaceOf <= 1 + int{sizeof...(y)}; ++inPlaceOf) {
      expectSameAsAlone(trial, n, inPlaceOf);
    }
  }
}

}  // namespace rud
