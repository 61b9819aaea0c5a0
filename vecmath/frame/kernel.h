// For all vector mathematics: the exported names of a function, from one line at the end of its
// file.
//
//   RUD_UNARY(d, Exp, dExpKernel, 37.08f);
//   RUD_UNARY_HA(s, Sin, sSinKernel, 31.09f, sSinHAKernel, 34.21f);
//
// and RUD_UNARY_ALL, with a kernel and a cost for each accuracy, make the function's KernelTable
// and CostTable (order: LA, HA, EP) and its entries, which call through the table. The header
// include/rud/vecmath.h declares them all.
#pragma once

#include <cstdint>

#include "include/rud/vecmath.h"
#include "vecmath/frame/report.h"
#include "vecmath/frame/widest.h"

namespace rud {
constexpr float VecCostNone = 1111;  // in a CostTable: the function has no figure
}

// These rows are reached by pasting a type letter onto the prefix, so RUD_TYPE_##t with t = d
// becomes double. A letter without a row stays an unknown name and fails to compile.
#define RUD_TYPE_s float
#define RUD_TYPE_d double
#define RUD_TYPE_c VecComplexSingle
#define RUD_TYPE_z VecComplexDouble
// The real type behind a complex letter. There is no row for s or d, so the macros that use
// RUD_PART_ work with c and z alone.
#define RUD_PART_c float
#define RUD_PART_z double

// Suffixes of the exported names: RUD_LOW_ marks the entry that calls table place 0, RUD_FAST_ the
// one that calls place 2. RUD_JOIN expands them before it pastes, so d and Exp give _qordExp_50
// and _qordExp_26; a plain ## would paste the name of the macro instead.
#define RUD_LOW_s _21
#define RUD_LOW_d _50
#define RUD_LOW_c _21
#define RUD_LOW_z _50
#define RUD_FAST_s _11
#define RUD_FAST_d _26
#define RUD_FAST_c _11
#define RUD_FAST_z _26

// The two high-accuracy names are one entry.
#define RUD_ENTRIES(t, name, kernelLA, costLA, kernelHA, costHA, kernelEP, costEP, parameters, \
                    arguments)                                                                 \
  extern "C" {                                                                                 \
  RUD_API extern decltype(rud_qor_kernel_##t##name##_ttab) rud_qor_kernel_##t##name##_ttab;    \
  RUD_API extern decltype(rud_qor_kernel_##t##name##_ctab) rud_qor_kernel_##t##name##_ctab;    \
  constinit decltype(rud_qor_kernel_##t##name##_ttab) rud_qor_kernel_##t##name##_ttab = {      \
      kernelLA, kernelHA, kernelEP};                                                           \
  constinit decltype(rud_qor_kernel_##t##name##_ctab) rud_qor_kernel_##t##name##_ctab = {      \
      costLA, costHA, costEP};                                                                 \
  RUD_API void RUD_JOIN(_qor##t##name, RUD_LOW_##t) parameters {                               \
    rud_qor_kernel_##t##name##_ttab[0] arguments;                                              \
  }                                                                                            \
  RUD_API void _qor##t##name parameters { rud_qor_kernel_##t##name##_ttab[1] arguments; }      \
  RUD_API void RUD_JOIN(_qor##t##name, RUD_FAST_##t) parameters {                              \
    rud_qor_kernel_##t##name##_ttab[2] arguments;                                              \
  }                                                                                            \
  RUD_API void _qor##t##name##_HA parameters __attribute__((alias("_qor" #t #name)));          \
  }                                                                                            \
  static_assert(true)  // takes the semicolon

// A source that is compiled for several widths has its exported names at 16 bytes. At the others it
// gives its kernels alone.
#if RUD_BYTES > 16
#define RUD_FUNCTION(t, name, kernelLA, costLA, kernelHA, costHA, kernelEP, ...) \
  RUD_WIDE_KERNELS(t##name, kernelLA, kernelHA, kernelEP)
#elif defined(RUD_WIDEST)
// Each table place gets a widestKernel, which chooses a width at every call. The numbers 0, 1 and
// 2 pick the place in the wide tables and must keep the order LA, HA, EP. With double input, n = 3
// stays with the 16-byte kernel, 4 to 15 take the 32-byte one, and 16 or more take the widest, as
// far as vectorBytes allows.
#define RUD_FUNCTION(t, name, kernelLA, costLA, kernelHA, costHA, kernelEP, costEP, ...) \
  RUD_DECLARE_WIDE_KERNELS(t##name);                                                     \
  RUD_ENTRIES(t, name, RUD_WIDEST_KERNEL(t##name, 0, kernelLA), costLA,                  \
              RUD_WIDEST_KERNEL(t##name, 1, kernelHA), costHA,                           \
              RUD_WIDEST_KERNEL(t##name, 2, kernelEP), costEP, __VA_ARGS__)
#else
// Without RUD_WIDEST the kernels go into the table as they are, and no call chooses by length or
// register width.
#define RUD_FUNCTION RUD_ENTRIES
#endif

// One kernel for every accuracy.
#define RUD_ONE_KERNEL(t, name, kernel, cost, parameters, arguments) \
  RUD_FUNCTION(t, name, kernel, cost, kernel, cost, kernel, cost, parameters, arguments)

// The parameters declare the entries and the arguments call through the table, so both lists must
// agree in names and order, and with the table's function type. Their brackets keep the commas
// from splitting them into more macro arguments. n must stay first and the input array second,
// because widestKernel takes its choice from these two.
#define RUD_UNARY_ALL(t, name, kernelLA, costLA, kernelHA, costHA, kernelEP, costEP) \
  RUD_FUNCTION(t, name, kernelLA, costLA, kernelHA, costHA, kernelEP, costEP,        \
               (std::int32_t n, const RUD_TYPE_##t* a, RUD_TYPE_##t* r), (n, a, r))
// The general kernel serves both LA and EP. In the sSin line above, sSinKernel with 31.09 fills
// places 0 and 2, and sSinHAKernel with 34.21 fills place 1.
#define RUD_UNARY_HA(t, name, kernel, cost, kernelHA, costHA) \
  RUD_UNARY_ALL(t, name, kernel, cost, kernelHA, costHA, kernel, cost)
// Giving the same pair again as the HA pair makes all three accuracies run one kernel.
#define RUD_UNARY(t, name, kernel, cost) RUD_UNARY_HA(t, name, kernel, cost, kernel, cost)

// Both inputs have the same element type, and widestKernel measures the length by a alone.
#define RUD_BINARY_ALL(t, name, kernelLA, costLA, kernelHA, costHA, kernelEP, costEP)           \
  RUD_FUNCTION(t, name, kernelLA, costLA, kernelHA, costHA, kernelEP, costEP,                   \
               (std::int32_t n, const RUD_TYPE_##t* a, const RUD_TYPE_##t* b, RUD_TYPE_##t* r), \
               (n, a, b, r))
#define RUD_BINARY_HA(t, name, kernel, cost, kernelHA, costHA) \
  RUD_BINARY_ALL(t, name, kernel, cost, kernelHA, costHA, kernel, cost)
// The sharing differs from RUD_BINARY_HA: here LA and HA have one kernel and EP has its own.
#define RUD_BINARY_EP(t, name, kernel, cost, kernelEP, costEP) \
  RUD_BINARY_ALL(t, name, kernel, cost, kernel, cost, kernelEP, costEP)
#define RUD_BINARY(t, name, kernel, cost) RUD_BINARY_HA(t, name, kernel, cost, kernel, cost)

// r1 and r2 are both written, in this order; swapping them in one list would still compile, since
// their types are equal.
#define RUD_TWO_RESULTS(t, name, kernel, cost)                                                \
  RUD_ONE_KERNEL(t, name, kernel, cost,                                                       \
                 (std::int32_t n, const RUD_TYPE_##t* a, RUD_TYPE_##t* r1, RUD_TYPE_##t* r2), \
                 (n, a, r1, r2))

// The letter is that of the complex input, while the result has its part type: with z, a is
// VecComplexDouble and r is double.
#define RUD_COMPLEX_TO_REAL_HA(t, name, kernel, cost, kernelHA, costHA) \
  RUD_FUNCTION(t, name, kernel, cost, kernelHA, costHA, kernel, cost,   \
               (std::int32_t n, const RUD_TYPE_##t* a, RUD_PART_##t* r), (n, a, r))
#define RUD_COMPLEX_TO_REAL(t, name, kernel, cost) \
  RUD_COMPLEX_TO_REAL_HA(t, name, kernel, cost, kernel, cost)
// Here the letter names the complex result and the input is real. With c, widestKernel therefore
// counts in floats: 32-byte registers from n = 8 on, the widest from n = 32 on.
#define RUD_REAL_TO_COMPLEX(t, name, kernel, cost)                                                \
  RUD_ONE_KERNEL(t, name, kernel, cost, (std::int32_t n, const RUD_PART_##t* a, RUD_TYPE_##t* r), \
                 (n, a, r))

// The exponent is one value for the whole array.
#define RUD_SCALAR_EXPONENT(t, name, kernel, cost)                                         \
  RUD_ONE_KERNEL(t, name, kernel, cost,                                                    \
                 (std::int32_t n, const RUD_TYPE_##t* a, RUD_TYPE_##t b, RUD_TYPE_##t* r), \
                 (n, a, b, r))

// The four scalars have one type, so a changed order in either list would compile and silently
// hand the kernel the wrong values.
#define RUD_LINEAR_FRAC(t, name, kernel, cost)                                            \
  RUD_ONE_KERNEL(                                                                         \
      t, name, kernel, cost,                                                              \
      (std::int32_t n, const RUD_TYPE_##t* a, const RUD_TYPE_##t* b, RUD_TYPE_##t scalea, \
       RUD_TYPE_##t shifta, RUD_TYPE_##t scaleb, RUD_TYPE_##t shiftb, RUD_TYPE_##t* r),   \
      (n, a, b, scalea, shifta, scaleb, shiftb, r))
