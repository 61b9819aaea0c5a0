// What a kernel's results may depend on: the mode, and not the caller's floating-point control.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "include/rud/vecmath.h"
#include "tests/support/control.h"
#include "vecmath/real/bits.h"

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

}  // namespace rud
