/*
 * Reads and loads the SSE and x87 control registers and runs calls under unusual settings of them.
 * underControl puts the caller's setting back on return and on exceptions alike, and
 * expectControlKept uses it to try each setting both without an error callback and with one that
 * throws.
 */
#include "tests/support/control.h"

#include <gtest/gtest.h>

#include "include/rud/vecmath.h"

namespace rud {

const FloatingControl kControls[6] = {
    {},
    {0x1F80 | 0x8040, 0x37F},  // flush to zero, denormals are zero
    {0x1F80 | 0x2000, 0x77F},  // down
    {0x1F80 | 0x4000, 0xB7F},  // up
    {0x1F80 | 0x6000, 0xF7F},  // toward zero
    {0x1F80, 0x07F},           // x87 with 24 bits
};

FloatingControl FloatingControl::current() {
  FloatingControl control;
  asm volatile("stmxcsr %0" : "=m"(control.mxcsr) : : "memory");
  asm volatile("fnstcw %0" : "=m"(control.x87) : : "memory");
  return control;
}

void FloatingControl::load() const {
  asm volatile("ldmxcsr %0" : : "m"(mxcsr) : "memory");
  asm volatile("fldcw %0" : : "m"(x87) : "memory");
}

// The low six bits of MXCSR are sticky exception flags, which ordinary arithmetic raises, so
// comparing them would report changes that do not matter.
bool FloatingControl::operator==(const FloatingControl& other) const {
  return (mxcsr & ~0x3Fu) == (other.mxcsr & ~0x3Fu) && x87 == other.x87;
}

void underControl(const FloatingControl& control, const std::function<void()>& call) {
  const FloatingControl before = FloatingControl::current();
  control.load();
  try {
    call();
  } catch (...) {
    before.load();
    throw;
  }
  before.load();
}

void expectControlKept(const std::function<void()>& call) {
  for (const FloatingControl& control : kControls) {
    for (const bool throwing : {false, true}) {
      const VecErrorCallback callback = throwing ? +[](ErrorContext*) -> std::int32_t { throw 1; }
                                                 : nullptr;
      const VecErrorCallback before = rud_qor_kernel_SetErrorCallBack(callback);
      FloatingControl after;
      underControl(control, [&] {
        try {
          call();
        } catch (int) {
        }
        // Taken inside underControl, before it reloads the earlier setting and hides what the call
        // left behind. The int thrown by the callback is caught first, so this line is reached in
        // both rounds.
        after = FloatingControl::current();
      });
      rud_qor_kernel_SetErrorCallBack(before);
      EXPECT_TRUE(after == control)
          << std::hex << "MXCSR " << control.mxcsr << " -> " << after.mxcsr << ", x87 "
          << control.x87 << " -> " << after.x87;
    }
  }
}

}  // namespace rud
