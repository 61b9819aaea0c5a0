// For every room above: floating-point control for the length of a call.
//
// The compiler moves arithmetic across the instructions that set control. So a kernel sets it in a
// scope and leaves the arithmetic to a function marked RUD_LOOP.
#pragma once

#include <cstdint>

#include "include/rud/vecmath.h"

#define RUD_LOOP __attribute__((noipa, flatten))

namespace rud {

enum class Rounding : std::uint32_t {
  nearest = 0,
  down = 0x2000,
  up = 0x4000,
  towardZero = 0x6000
};

// What becomes of subnormal numbers: the thread's mode decides, the caller's own control does, or
// they are kept.
enum class Denormals { fromMode, callers, kept };

inline bool modeFlushesDenormals() {
  return (rud_qor_kernel_GetMode() & VecModeDenormalMask) == VecModeDenormalsFlushed;
}

class MxcsrScope {
 public:
  static constexpr std::uint32_t kFlushToZero = 0x8000, kDenormalsAreZero = 0x0040;

  // Whether the control in force flushes subnormal arguments or results.
  static bool flushes() {
    std::uint32_t word;
    asm volatile("stmxcsr %0" : "=m"(word));
    return word & (kFlushToZero | kDenormalsAreZero);
  }

  explicit MxcsrScope(Denormals denormals) : MxcsrScope(Rounding::nearest, denormals) {}
  MxcsrScope(Rounding rounding, Denormals denormals) {
    constexpr std::uint32_t kCared = 0xE040;
    std::uint32_t wanted = static_cast<std::uint32_t>(rounding);
    if (denormals == Denormals::fromMode && modeFlushesDenormals()) {
      wanted |= kFlushToZero | kDenormalsAreZero;
    }
    asm volatile("stmxcsr %0" : "=m"(saved_) : : "memory");
    if (denormals == Denormals::callers) wanted |= saved_ & (kFlushToZero | kDenormalsAreZero);
    changed_ = (saved_ & kCared) != wanted;
    if (changed_) load((saved_ & ~kCared) | wanted);
  }
  ~MxcsrScope() {
    if (changed_) load(saved_);
  }
  MxcsrScope(const MxcsrScope&) = delete;
  MxcsrScope& operator=(const MxcsrScope&) = delete;

 private:
  static void load(std::uint32_t word) { asm volatile("ldmxcsr %0" : : "m"(word) : "memory"); }

  std::uint32_t saved_;
  bool changed_;
};

enum class Precision : std::uint16_t { doubles = 0x200, extended = 0x300 };

class X87Scope {
 public:
  enum class Rounding { nearest, callers };

  explicit X87Scope(Precision precision, Rounding rounding = Rounding::nearest) {
    const std::uint16_t cared = rounding == Rounding::nearest ? 0xF00 : 0x300;
    const std::uint16_t wanted = static_cast<std::uint16_t>(precision);
    asm volatile("fnstcw %0" : "=m"(saved_) : : "memory");
    changed_ = (saved_ & cared) != wanted;
    if (changed_) load((saved_ & ~cared) | wanted);
  }
  ~X87Scope() {
    if (changed_) load(saved_);
  }
  X87Scope(const X87Scope&) = delete;
  X87Scope& operator=(const X87Scope&) = delete;

 private:
  static void load(std::uint16_t word) { asm volatile("fldcw %0" : : "m"(word) : "memory"); }

  std::uint16_t saved_;
  bool changed_;
};

}  // namespace rud
