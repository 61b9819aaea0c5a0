// What a kernel's results may depend on: the mode, but neither the caller's floating-point control
// nor the place of an element.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "include/rud/vecmath.h"
#include "tests/support/control.h"
#include "tests/support/reports.h"
#include "vecmath/lanes/bits.h"

namespace rud {

// The calling thread's mode flushes subnormal numbers for as long as this lives, and keeps them
// afterwards.
struct FlushedDenormals {
  FlushedDenormals() { rud_qor_kernel_SetMode(VecModeDenormalsFlushed); }
  ~FlushedDenormals() { rud_qor_kernel_SetMode(VecModeDenormalsKept); }
};

// The entry gives the same bits under every control, and leaves the control as it was.
template <class T>
void expectControlWithoutEffect(void (*entry)(std::int32_t, const T*, T*),
                                const std::vector<std::type_identity_t<T>>& x) {
  std::vector<T> usual(x.size()), results(x.size());
  const auto n = static_cast<std::int32_t>(x.size());
  entry(n, x.data(), usual.data());
  const auto call = [&] { entry(n, x.data(), results.data()); };
  expectControlKept(call);
  for (const FloatingControl& control : kControls) {
    underControl(control, call);
    for (std::size_t i = 0; i < x.size(); ++i) {
      EXPECT_EQ(bits(results[i]), bits(usual[i])) << x[i] << " under MXCSR " << control.mxcsr;
    }
  }
}

// Calls the entry on every number of leading arguments, to another array and in place, and compares
// values, reports and their order with single calls.
template <class T>
void expectSameAtEveryLength(void (*entry)(std::int32_t, const T*, T*),
                             const std::vector<std::type_identity_t<T>>& x) {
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

}  // namespace rud
