// For the real functions: piecewise polynomials, where each lane reads the table row of its own
// piece, and the frame of a kernel.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/lanes/staged.h"
#include "vecmath/real/roots.h"

namespace rud {

constexpr std::int64_t kSignBit = INT64_MIN;

// whole + lead + rest with a single rounding that counts; whole is 0 or the largest.
inline Doubles sumWith(Doubles whole, Doubles lead, Doubles rest) {
  const Doubles sum = whole + lead;
  return sum + (((whole - sum) + lead) + rest);
}

// ---- Rows ----

// A row for each lane, column by column.
template <int kColumns>
struct LaneRows {
  Doubles column[kColumns];
  Doubles operator[](int i) const { return column[i]; }
};

// The rows that the low bits of the lanes name. Every pattern names one, so that an unfit argument
// can't lead outside of the table.
template <int kRows, int kColumns>
inline LaneRows<kColumns> lookUpRows(const double (&table)[kRows][kColumns], Longs index) {
  static_assert(std::has_single_bit(unsigned{kRows}) && kColumns % 2 == 0);
  const Places<> at(index, kRows - 1);
  LaneRows<kColumns> rows;
#pragma GCC unroll 8
  for (int i = 0; i < kColumns; i += 2) {
    const Pairs pairs = lookUp(table, at, i);
    rows.column[i] = pairs.first;
    rows.column[i + 1] = pairs.second;
  }
  return rows;
}

// The piece of a binade that a positive number lies in: exponent and leading fraction bits.
template <int kFractionBits>
inline Longs pieceOf(Doubles x) {
  return (Longs)((UnsignedLongs)x >> (52 - kFractionBits));
}

// c[kFirst] + u * c[kFirst + 1] + ... + u^n * c[kLast]. The last 2, 4 or 8 terms are summed in
// pairs and pairs of pairs: a loop this long runs at the speed of its waits, and Horner's rule
// alone would double them. The leading terms follow that rule, which rounds least.
template <int kFirst, int kLast, int kColumns>
inline Doubles polynomial(const LaneRows<kColumns>& c, Doubles u) {
  constexpr int kTerms = std::bit_floor(unsigned{kLast - kFirst + 1});
  Doubles sum[kTerms], power = u;
  for (int i = 0; i < kTerms; ++i) sum[i] = c[kLast - kTerms + 1 + i];
  for (int terms = kTerms / 2; terms > 0; terms /= 2, power = power * power) {
    for (int i = 0; i < terms; ++i) sum[i] = sum[2 * i] + power * sum[2 * i + 1];
  }
  for (int i = kLast - kTerms; i >= kFirst; --i) sum[0] = c[i] + u * sum[0];
  return sum[0];
}

// ---- Kernels ----

// F holds kName, careful and the formula: either fast, as unaryBlocks takes it, or in stages
//
//   int confine(V& x);                          sets aside the lanes that are not served
//   Halfway first(V x);                         `halves` for floats that are computed in double
//   V second(V x, const Halfway&);              or, if it finds more lanes that are not served,
//   int second(V x, const Halfway&, V& y);
//
// A status raises its flag, unless F has kRaisesNoFlag. The loop works under the caller's control,
// the kernels under nearest rounding: kernelOf with the mode's rule for subnormal numbers,
// keepingKernelOf with all of them.
template <class F, class T>
RUD_LOOP void loopOf(std::int32_t n, const T* a, T* r) {
  using V = Lanes<T>;
  const auto careful = [](T x) {
    constexpr bool kQuiet = requires { F::kRaisesNoFlag; };
    return kQuiet ? F::careful(x) : flagged(F::careful(x));
  };
  if constexpr (requires(V x) { F::fast(x, x); }) {
    const auto fast = [](V x, V& y) { return F::fast(x, y); };
    unaryBlocks(n, a, r, F::kName, fast, careful);
  } else {
    const auto first = [](V x) {
      const int marked = F::confine(x);
      return std::pair{F::first(x), marked};
    };
    const auto second = [](V x, const auto& halfway, V& y) {
      setAside(x, halfway.second);
      if constexpr (requires { F::second(x, halfway.first, y); }) {
        return halfway.second | F::second(x, halfway.first, y);
      } else {
        y = F::second(x, halfway.first);
        return halfway.second;
      }
    };
    stagedUnary(n, a, r, F::kName, first, second, careful);
  }
}
template <class F, class T>
void kernelOf(std::int32_t n, const T* a, T* r) {
  const MxcsrScope control(Denormals::fromMode);
  loopOf<F>(n, a, r);
}
template <class F, class T>
void keepingKernelOf(std::int32_t n, const T* a, T* r) {
  const MxcsrScope control(Denormals::kept);
  loopOf<F>(n, a, r);
}

}  // namespace rud
