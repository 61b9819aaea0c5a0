// For kernel.h: the way from a function's table to its kernel for the widest registers.
//
// cmake/widths.cmake compiles a source for every width up to RUD_WIDEST. Beyond 16 bytes it leaves
// a table such as rudWide32_dExp, in the order of the KernelTable.
#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

#include "platform/processor.h"
#include "vecmath/frame/width.h"

namespace rud {

// A short array is done sooner in narrow registers.
template <auto k16, auto& k32, auto& k64, int kAccuracy, class T, class... Arguments>
void widestKernel(std::int32_t n, const T* a, Arguments... arguments) {
  constexpr std::int32_t kFrom32 = std::max<int>(32 / sizeof(T), 4), kFrom64 = 4 * kFrom32;
  if (n < kFrom32 || vectorBytes < 32) return k16(n, a, arguments...);
  (n < kFrom64 || vectorBytes < 64 ? k32 : k64)[kAccuracy](n, a, arguments...);
}

template <auto kKernel, class... Arguments>
void wideKernel(Arguments... arguments) {
  kKernel(arguments...);
  leaveWideRegisters();
}

}  // namespace rud

#define RUD_JOIN(a, b) RUD_JOIN_(a, b)
#define RUD_JOIN_(a, b) a##b

// Here a function is its name with the letter of its type: dExp.
#define RUD_TABLE_TYPE(function) decltype(rud_qor_kernel_##function##_ttab)
#define RUD_WIDE_TABLE(function, bytes) RUD_JOIN(RUD_JOIN(rudWide, bytes), _##function)

// Of a template, the instance that fits the table.
#define RUD_INSTANCE(function, kernel) \
  std::remove_extent_t<RUD_TABLE_TYPE(function)> { kernel }

#define RUD_WIDE_KERNELS(function, kernelLA, kernelHA, kernelEP)                                  \
  extern "C" constinit RUD_TABLE_TYPE(function)                                                   \
      RUD_WIDE_TABLE(function, RUD_BYTES) = {::rud::wideKernel<RUD_INSTANCE(function, kernelLA)>, \
                                             ::rud::wideKernel<RUD_INSTANCE(function, kernelHA)>, \
                                             ::rud::wideKernel<RUD_INSTANCE(function, kernelEP)>}

#define RUD_DECLARE_WIDE_KERNELS(function)                          \
  extern "C" RUD_TABLE_TYPE(function) RUD_WIDE_TABLE(function, 32), \
      RUD_WIDE_TABLE(function, RUD_WIDEST)

#define RUD_WIDEST_KERNEL(function, accuracy, kernel)                                \
  (::rud::widestKernel<RUD_INSTANCE(function, kernel), RUD_WIDE_TABLE(function, 32), \
                       RUD_WIDE_TABLE(function, RUD_WIDEST), accuracy>)
