// The results of a kernel depend neither on where an element stands nor on the caller's
// floating-point control.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "tests/support/control.h"
#include "tests/support/reports.h"

namespace rud {

// Calls the entry on every number of leading arguments, to another array and in place, and compares
// values, reports and their order with single calls.
template <class T>
void expectSameAtEveryLength(void (*entry)(std::int32_t, const T*, T*), const std::vector<T>& x) {
  for (std::size_t n = 0; n <= x.size(); ++n) {
    for (const bool inPlace : {false, true}) {
      std::vector<T> a = x, other(x.size(), 7);
      std::vector<T>& r = inPlace ? a : other;
      std::vector<ErrorContext> list;
      {
        Reports reports;
        entry(static_cast<std::int32_t>(n), a.data(), r.data());
        list = reports.list;
      }
      std::size_t reported = 0;
      for (std::size_t i = 0; i < n; ++i) {
        Result<T> result = {r[i]};
        if (reported < list.size() && list[reported].index == static_cast<std::int32_t>(i)) {
          result.status = list[reported++].code;
        }
        EXPECT_EQ(result, run(entry, x[i])) << i << " of " << n << (inPlace ? ", in place" : "");
      }
      EXPECT_EQ(reported, list.size()) << n;
      for (std::size_t i = n; i < x.size(); ++i) {
        EXPECT_EQ(bits(r[i]), bits(inPlace ? x[i] : T(7))) << "overrun at " << i << " of " << n;
      }
    }
  }
  T untouched = 7;
  entry(-1, x.data(), &untouched);
  EXPECT_EQ(untouched, 7);
}

// Also checks that the control is in force again afterwards.
template <class T>
void expectSameUnderAnyControl(void (*entry)(std::int32_t, const T*, T*), const std::vector<T>& x) {
  std::vector<T> y(x.size());
  const auto call = [&] { entry(static_cast<std::int32_t>(x.size()), x.data(), y.data()); };
  expectControlKept(call);
  for (const FloatingControl& control : kControls) {
    underControl(control, call);
    for (std::size_t i = 0; i < x.size(); ++i) {
      EXPECT_EQ(Result<T>{y[i]}, Result<T>{run(entry, x[i]).value})
          << "element " << i << ", MXCSR " << std::hex << control.mxcsr << ", x87 " << control.x87;
    }
  }
}

}  // namespace rud
