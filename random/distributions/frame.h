// For random/distributions: how the laws use the kernels of vector mathematics.
//
// The logarithm of an exact 0 and the like must not reach the caller's error handling: for the
// length of a call such elements are replaced by finite values.
#pragma once

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>
#include <limits>

#include "include/rud/random.h"
#include "include/rud/vecmath.h"

namespace rud {

constexpr double RngLogZeroD = -0x1.74385446d71c3p+9;   // ln 2^-1074
constexpr float RngLogZeroS = -0x1.9d1dap+6f;           // ln 2^-149
constexpr double RngErfInvMaxD = 0x1.7744f8f74e94ap+2;  // of the largest number below 1
constexpr float RngErfInvMaxS = 0x1.ea8f96p+1f;

// Replacements for special elements. The integer laws use the single ones.
// Logarithms of 0, and nothing else:
std::int32_t __nepdRngLogZeroCallback(ErrorContext* context);
std::int32_t __nepRngLogZeroCallback(ErrorContext* context);
// Every special element:
std::int32_t __nepdRngLogZeroAnyCallback(ErrorContext* context);
std::int32_t __nepRngLogZeroAnyCallback(ErrorContext* context);
// Inverse error functions of -1 and 1:
std::int32_t __nepdRngErfInvCallback(ErrorContext* context);
std::int32_t __nepRngErfInvCallback(ErrorContext* context);

// Takes the thread's error handling over, and gives it back at the end of the scope.
class ErrorFrame {
 public:
  explicit ErrorFrame(VecErrorCallback callback)
      : mode_(rud_qor_kernel_SetMode(ERRMODE_CALLBACK)),
        callback_(rud_qor_kernel_SetErrorCallBack(callback)) {}
  ~ErrorFrame() {
    // Setting a callback also sets its mode bit, so the mode comes last.
    rud_qor_kernel_SetErrorCallBack(callback_);
    rud_qor_kernel_SetMode(mode_);
  }
  ErrorFrame(const ErrorFrame&) = delete;
  ErrorFrame& operator=(const ErrorFrame&) = delete;

 private:
  std::uint32_t mode_;
  VecErrorCallback callback_;
};

// The places of a kernel table, for kernel(rud_qor_kernel_dLn_ttab, kSlotEP, n, a, r). Subnormal
// numbers are kept for the length of the call.
enum Slot { kSlotLA, kSlotHA, kSlotEP };
template <class... Parameters, class... Arguments>
void kernel(void (*const (&table)[3])(Parameters...), Slot slot, Arguments... arguments) {
  const std::uint32_t mode = rud_qor_kernel_SetMode(VecModeDenormalsKept);
  table[slot](arguments...);
  rud_qor_kernel_SetMode(mode);
}
// A function of one number, for the constants of a law.
template <class T>
T valueOf(void (*const (&table)[3])(std::int32_t, const T*, T*), T x) {
  kernel(table, kSlotHA, 1, &x, &x);
  return x;
}

// What a law needs of its precision. Constants are written T(double literal).
template <class T>
struct Real;

template <>
struct Real<double> {
  static constexpr auto uniform = _nepdRngUniform;
  static constexpr auto exponential = _nepdRngExponential;
  static constexpr auto gamma = _nepdRngGamma;
  static constexpr auto gaussian = _nepdRngGaussian;
  static constexpr auto logZeroCallback = __nepdRngLogZeroCallback;
  static constexpr auto logZeroAnyCallback = __nepdRngLogZeroAnyCallback;
  static constexpr auto erfInvCallback = __nepdRngErfInvCallback;
  static constexpr Slot kBulkSlot = kSlotEP;  // for whole arrays of variates
  static double ln(double x) { return __nepdLn(x); }
  static constexpr auto& lnTable = rud_qor_kernel_dLn_ttab;
  static constexpr auto& expTable = rud_qor_kernel_dExp_ttab;
  static constexpr auto& expm1Table = rud_qor_kernel_dExpm1_ttab;
  static constexpr auto& log1pTable = rud_qor_kernel_dLog1p_ttab;
  static constexpr auto& powxTable = rud_qor_kernel_dPowx_ttab;
  static constexpr auto& sinTable = rud_qor_kernel_dSin_ttab;
  static constexpr auto& sinCosTable = rud_qor_kernel_dSinCos_ttab;
  static constexpr auto& tanTable = rud_qor_kernel_dTan_ttab;
  static constexpr auto& erfInvTable = rud_qor_kernel_dErfInv_ttab;
};

template <>
struct Real<float> {
  static constexpr auto uniform = _nepsRngUniform;
  static constexpr auto exponential = _nepsRngExponential;
  static constexpr auto gamma = _nepsRngGamma;
  static constexpr auto gaussian = _nepsRngGaussian;
  static constexpr auto logZeroCallback = __nepRngLogZeroCallback;
  static constexpr auto logZeroAnyCallback = __nepRngLogZeroAnyCallback;
  static constexpr auto erfInvCallback = __nepRngErfInvCallback;
  static constexpr Slot kBulkSlot = kSlotLA;
  static float ln(float x) { return __nepsLn(x); }
  static constexpr auto& lnTable = rud_qor_kernel_sLn_ttab;
  static constexpr auto& expTable = rud_qor_kernel_sExp_ttab;
  static constexpr auto& expm1Table = rud_qor_kernel_sExpm1_ttab;
  static constexpr auto& log1pTable = rud_qor_kernel_sLog1p_ttab;
  static constexpr auto& powxTable = rud_qor_kernel_sPowx_ttab;
  static constexpr auto& sinTable = rud_qor_kernel_sSin_ttab;
  static constexpr auto& sinCosTable = rud_qor_kernel_sSinCos_ttab;
  static constexpr auto& tanTable = rud_qor_kernel_sTan_ttab;
  static constexpr auto& erfInvTable = rud_qor_kernel_sErfInv_ttab;
};

// Gives variates their place: r[i] * beta + a. Rounding takes none below a; a NaN stays one.
template <class T>
void placeAbove(std::int32_t n, T* r, T a, T beta) {
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    const T placed = r[i] * beta + a;
    r[i] = a > placed ? a : placed;
  }
}

// Toward zero, as the processor converts: what doesn't fit becomes -2^31.
inline std::int32_t truncI32(double x) { return _mm_cvttsd_si32(_mm_set_sd(x)); }

// A count: toward zero, at most 2^31 - 1; 0 for what is not a number.
inline std::int32_t toCount(double x) {
  constexpr std::int32_t kMost = std::numeric_limits<std::int32_t>::max();
  if (x != x) return 0;
  return x >= kMost ? kMost : truncI32(x);
}

}  // namespace rud
