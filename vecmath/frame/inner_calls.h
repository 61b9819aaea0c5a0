// For random and stats: kernels called from within the library. They keep subnormal numbers,
// whatever the caller's mode says.
#pragma once

#include <cstdint>

#include "include/rud/vecmath.h"

namespace rud {

// The thread's mode keeps subnormal numbers for as long as this lives: error callbacks may throw.
class KeptDenormals {
 public:
  // A field of 0 keeps them too, and could not be set back.
  KeptDenormals() {
    if (before_ & VecModeDenormalMask) rud_qor_kernel_SetMode(VecModeDenormalsKept);
  }
  ~KeptDenormals() { rud_qor_kernel_SetMode(before_); }

 private:
  std::uint32_t before_ = rud_qor_kernel_GetMode();
};

// The places of a kernel table, for kernel(rud_qor_kernel_dLn_ttab, kSlotEP, n, a, r).
enum Slot { kSlotLA, kSlotHA, kSlotEP };
template <class... Parameters, class... Arguments>
void kernel(void (*const (&table)[3])(Parameters...), Slot slot, Arguments... arguments) {
  const KeptDenormals mode;
  table[slot](arguments...);
}

// A function of one number.
template <class T>
T valueOf(void (*const (&table)[3])(std::int32_t, const T*, T*), T x) {
  kernel(table, kSlotHA, 1, &x, &x);
  return x;
}

}  // namespace rud
