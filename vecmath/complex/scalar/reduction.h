// What the extended-precision routines share to bring an argument near a row of their tables.
#pragma once

#include <cstdint>
#include <cstring>
#include <limits>

#include "vecmath/complex/scalar/wide.h"

namespace rud::wide {

#include "tables/extended.inc"

// The first two numbers of a table's row.
inline Number entry(const double* row) { return {row[0], row[1]}; }

inline long double nearestInteger(long double x) { return (x + 0x1.8p63) - 0x1.8p63; }
// By way of a double: the x87 unit would need another control word.
inline int toInt(long double integer) { return static_cast<int>(static_cast<double>(integer)); }

// The nearest multiple of 2^-31, for |x| < 2^31.
inline long double fixedHead(long double x) { return (x + 0x1.8p32) - 0x1.8p32; }

// The ten bytes of a long double.
struct Encoding {
  static constexpr int kBias = 16383;

  std::uint64_t significand;
  std::uint16_t signAndExponent;
};

inline Encoding encodingOf(long double x) {
  Encoding encoding;
  std::memcpy(&encoding, &x, 10);
  return encoding;
}

// 2^k for a normal result.
inline long double twoToThe(int k) {
  const Encoding encoding = {std::uint64_t{1} << 63,
                             static_cast<std::uint16_t>(k + Encoding::kBias)};
  long double power = 0;
  std::memcpy(&power, &encoding, 10);
  return power;
}

// The result for an argument outside the domain, with the invalid flag; a NaN stays what it is.
inline long double undefinedAt(long double x) { return (x - x) / (x - x); }

}  // namespace rud::wide
