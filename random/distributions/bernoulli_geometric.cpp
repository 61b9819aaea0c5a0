// Single trials, and failures before the first success.

#include <algorithm>
#include <cmath>

#include "random/distributions/counts.h"
#include "random/distributions/frame.h"
#include "vecmath/lanes/bits.h"

using namespace rud;

int32_t _nepiRngBernoulli(int32_t, StreamState* stream, int32_t n, int32_t* r, double p) {
  if (!(p >= 0 && p <= 1)) return RngStatusInvalidArgument;
  const std::int32_t status = _nepsRngUniform(0, stream, n, reinterpret_cast<float*>(r), 0, 1);
  if (status < 0) return status;
  // Patterns of positive numbers are in the order of the numbers. A generator may round up to 1.
  const auto limit = static_cast<float>(p);
  const std::int32_t pattern = limit < 1 ? std::bit_cast<std::int32_t>(limit) : INT32_MAX;
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = r[i] < pattern;
  return status;
}

// ln u / ln(1 - p), rounded down.
int32_t _nepiRngGeometric(int32_t, StreamState* stream, int32_t n, int32_t* r, double p) {
  if (!(p > 0 && p <= 1)) return RngStatusInvalidArgument;
  // Minus infinity for the smallest p, where every count is too large for its type.
  const auto factor = static_cast<float>(-1 / std::fabs(__nepdLn(1 - p)));
  const ErrorFrame frame(__nepRngLogZeroAnyCallback);
  constexpr std::int32_t kBlock = 1024;
  float x[kBlock];
  std::int32_t status = RngStatusOk;
  for (std::int32_t count; n > 0; n -= count, r += count) {
    count = std::min(n, kBlock);
    status = _nepsRngUniform(0, stream, count, x, 0, 1);
    if (status < 0) break;
    kernel(rud_qor_kernel_sLn_ttab, kSlotHA, count, x, x);
    toCounts(count, x, r, [=](Floats x) { return x * factor; });
  }
  return status;
}
