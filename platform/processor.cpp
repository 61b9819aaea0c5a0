#include "platform/processor.h"

#include <cpuid.h>

namespace rud {
namespace {

// Asked once: the instruction traps in virtual machines.
unsigned features() {
  static const unsigned ecx = [] {
    unsigned a = 0, b = 0, c = 0, d = 0;
    return __get_cpuid(1, &a, &b, &c, &d) ? c : 0;
  }();
  return ecx;
}

}  // namespace

bool processorHasAes() { return features() & bit_AES; }
bool processorHasRdrand() { return features() & bit_RDRND; }
bool processorHasAvx2() { return __builtin_cpu_supports("avx2"); }
bool processorHasAvx512() { return __builtin_cpu_supports("avx512f"); }

}  // namespace rud
