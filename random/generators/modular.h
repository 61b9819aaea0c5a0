// For random/generators: powers modulo the moduli of the congruential generators.
#pragma once

#include <cstdint>

namespace rud {

// base^exponent, times(x, y) being the product of the ring. x^0 is 1.
template <class T, class Times>
constexpr T power(T base, std::uint64_t exponent, Times times) {
  T result = 1;
  for (; exponent; exponent >>= 1) {
    if (exponent & 1) result = times(base, result);
    base = times(base, base);
  }
  return result;
}

constexpr std::uint32_t __nepiPowMod(std::uint32_t a, std::uint64_t e, std::uint32_t m) {
  return power(a, e, [m](std::uint32_t x, std::uint32_t y) {
    return static_cast<std::uint32_t>(std::uint64_t{x} * y % m);
  });
}

}  // namespace rud
