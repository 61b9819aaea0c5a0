// For random/generators: powers modulo the moduli of the congruential generators.
#pragma once

#include <cstdint>

#include "random/streams/stream.h"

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

constexpr std::uint32_t timesMod(std::uint32_t x, std::uint32_t y, std::uint32_t m) {
  return static_cast<std::uint32_t>(std::uint64_t{x} * y % m);
}

constexpr std::uint32_t __nepiPowMod(std::uint32_t a, std::uint64_t e, std::uint32_t m) {
  return power(a, e, [m](std::uint32_t x, std::uint32_t y) { return timesMod(x, y, m); });
}

// For __nepBRng...InitStream of a generator x <- a x. first() is the x that the seed asks for.
template <class State, class Word, class First, class Times>
std::int32_t initialiseMultiplicative(std::int32_t method, State& state, std::int32_t n,
                                      const std::uint32_t* params, Word multiplier, First first,
                                      Times times) {
  const auto advance = [&](std::uint64_t steps) {
    state.x = times(power(state.a, steps, times), state.x);
    return RngStatusOk;
  };
  return initialise(
      method,
      [&] {
        const Word x = first();
        state.x = x ? x : 1;
        state.a = multiplier;
        return RngStatusOk;
      },
      [&] {
        advance(params[0]);
        state.a = power(state.a, n, times);
        return RngStatusOk;
      },
      [&] { return advance(skipCount(params)); });
}

}  // namespace rud
