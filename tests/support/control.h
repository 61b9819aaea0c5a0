// A kernel works the same under any floating-point control of its caller, and leaves it as it was.
#pragma once

#include <cstdint>
#include <functional>

namespace rud {

struct FloatingControl {
  std::uint32_t mxcsr = 0x1F80;
  std::uint16_t x87 = 0x37F;

  static FloatingControl current();
  void load() const;
  bool operator==(const FloatingControl& other) const;  // exception flags aside
};

// Usual and odd ones: directed rounding, flushed subnormals, 24-bit x87 precision.
extern const FloatingControl kControls[6];

// Makes the call under every control and checks that each is in force again afterwards, also when
// an error callback throws out of the call.
void expectControlKept(const std::function<void()>& call);

// Makes the call under the given control.
void underControl(const FloatingControl& control, const std::function<void()>& call);

}  // namespace rud
