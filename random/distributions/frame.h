// For random/distributions: how the laws use the kernels of vector mathematics.
//
// The logarithm of an exact 0 and the like must not reach the caller's error handling: for the
// length of a call such elements are replaced by finite values.
#pragma once

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "include/rud/random.h"
#include "include/rud/vecmath.h"
#include "vecmath/frame/inner_calls.h"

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

// What a law needs of its precision. Constants are written T(double literal).
template <class T>
struct Real {
  template <class Single, class Double>
  static constexpr auto& of(Single& forFloat, Double& forDouble) {
    if constexpr (std::is_same_v<T, float>) {
      return forFloat;
    } else {
      return forDouble;
    }
  }
  static constexpr auto uniform = of(_nepsRngUniform, _nepdRngUniform);
  static constexpr auto exponential = of(_nepsRngExponential, _nepdRngExponential);
  static constexpr auto gamma = of(_nepsRngGamma, _nepdRngGamma);
  static constexpr auto gaussian = of(_nepsRngGaussian, _nepdRngGaussian);
  static constexpr auto logZeroCallback = of(__nepRngLogZeroCallback, __nepdRngLogZeroCallback);
  static constexpr auto logZeroAnyCallback =
      of(__nepRngLogZeroAnyCallback, __nepdRngLogZeroAnyCallback);
  static constexpr auto erfInvCallback = of(__nepRngErfInvCallback, __nepdRngErfInvCallback);
  static constexpr auto ln = of(__nepsLn, __nepdLn);
  // For whole arrays of variates.
  static constexpr Slot kBulkSlot = std::is_same_v<T, float> ? kSlotLA : kSlotEP;

#define RUD_TABLE(name) of(rud_qor_kernel_s##name##_ttab, rud_qor_kernel_d##name##_ttab)
  static constexpr auto& lnTable = RUD_TABLE(Ln);
  static constexpr auto& expTable = RUD_TABLE(Exp);
  static constexpr auto& expm1Table = RUD_TABLE(Expm1);
  static constexpr auto& log1pTable = RUD_TABLE(Log1p);
  static constexpr auto& powxTable = RUD_TABLE(Powx);
  static constexpr auto& sinTable = RUD_TABLE(Sin);
  static constexpr auto& sinCosTable = RUD_TABLE(SinCos);
  static constexpr auto& tanTable = RUD_TABLE(Tan);
  static constexpr auto& erfInvTable = RUD_TABLE(ErfInv);
#undef RUD_TABLE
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
