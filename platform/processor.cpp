/*
 * Asks CPUID for AES and RDRAND on first use, and picks the vector width during static
 * initialisation.
 */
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

int vectorBytes = [] {
  // Must precede __builtin_cpu_supports here, as static initialisers may run before the runtime's
  // own detection.
  __builtin_cpu_init();
  if (!__builtin_cpu_supports("avx2")) return 16;
  const bool has64 = __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512bw") &&
                     __builtin_cpu_supports("avx512vl");
  return has64 ? 64 : 32;
}();

}  // namespace rud
