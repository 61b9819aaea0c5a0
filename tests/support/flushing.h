// Subnormal numbers under the thread's mode.
#pragma once

#include "include/rud/vecmath.h"

namespace rud {

// The mode flushes subnormal numbers for as long as this lives.
struct Flushing {
  Flushing() { rud_qor_kernel_SetMode(VecModeDenormalsFlushed); }
  ~Flushing() { rud_qor_kernel_SetMode(VecModeDenormalsKept); }
};

}  // namespace rud
