// For vector mathematics and random numbers: a register of floats or doubles, with the operators of
// C.
//
// The kernels are compiled once for each width of registers, and this file alone knows the
// difference. A formula written in its words, without an intrinsic and without a count of lanes
// other than kLanes, gives the same bits at every width: a lane sees the same operations in the
// same order.
#pragma once

#include "vecmath/frame/width.h"
#include "vecmath/lanes/bits.h"

#if RUD_BYTES == 16
#include <emmintrin.h>
#define RUD_MM(operation) _mm_##operation
#elif RUD_BYTES == 32
#include <immintrin.h>
#define RUD_MM(operation) _mm256_##operation
#else
#include <immintrin.h>
#define RUD_MM(operation) _mm512_##operation
#endif

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace rud {

using Floats = float __attribute__((vector_size(RUD_BYTES)));
using Doubles = double __attribute__((vector_size(RUD_BYTES)));
using Ints = std::int32_t __attribute__((vector_size(RUD_BYTES)));
using Longs = std::int64_t __attribute__((vector_size(RUD_BYTES)));

// Patterns that shift right without their sign, and whose sums may wrap.
using UnsignedShorts = std::uint16_t __attribute__((vector_size(RUD_BYTES)));
using UnsignedInts = std::uint32_t __attribute__((vector_size(RUD_BYTES)));
using UnsignedLongs = std::uint64_t __attribute__((vector_size(RUD_BYTES)));

template <class T>
struct LanesOf;
template <>
struct LanesOf<float> {
  using Type = Floats;
};
template <>
struct LanesOf<double> {
  using Type = Doubles;
};
template <class T>
using Lanes = typename LanesOf<T>::Type;
template <class T>
constexpr std::ptrdiff_t kLanes = RUD_BYTES / sizeof(T);

// ---- What each width does in its own way; for this file alone ----
//
// mask: the sign of lane i as bit i.
// lower, upper, joined: the halves of a register.
// ofParts: a register from parts of 16 bytes, part(0) the lowest.
// spread: the integers of half a register, each in the low half of a lane of 64 bits.

namespace width {

// What the processor's integer operations take.
using Words = long long __attribute__((vector_size(RUD_BYTES)));
using HalfWords = decltype(RUD_MM(cvtpd_epi32)(Doubles{}));

#if RUD_BYTES == 16
inline int mask(Ints flags) { return _mm_movemask_ps((__m128)flags); }
inline int mask(Longs flags) { return _mm_movemask_pd((__m128d)flags); }
inline __m128 lower(Floats x) { return x; }
inline __m128 upper(Floats x) { return _mm_movehl_ps(x, x); }
inline Floats joined(__m128 lower, __m128 upper) { return _mm_movelh_ps(lower, upper); }
inline Floats ofParts(auto part) { return part(0); }
inline Words spread(__m128i x) { return _mm_unpacklo_epi32(x, x); }
#elif RUD_BYTES == 32
inline int mask(Ints flags) { return _mm256_movemask_ps((__m256)flags); }
inline int mask(Longs flags) { return _mm256_movemask_pd((__m256d)flags); }
inline __m128 lower(Floats x) { return _mm256_castps256_ps128(x); }
inline __m128 upper(Floats x) { return _mm256_extractf128_ps(x, 1); }
inline Floats joined(__m128 lower, __m128 upper) { return _mm256_set_m128(upper, lower); }
inline Floats ofParts(auto part) { return joined(part(0), part(1)); }
inline Words spread(__m128i x) { return _mm256_cvtepi32_epi64(x); }
#else
inline int mask(Ints flags) { return _mm512_movepi32_mask((__m512i)flags); }
inline int mask(Longs flags) { return _mm512_movepi64_mask((__m512i)flags); }
inline __m256 lower(Floats x) { return _mm512_castps512_ps256(x); }
inline __m256 upper(Floats x) { return _mm512_extractf32x8_ps(x, 1); }
inline Floats joined(__m256 lower, __m256 upper) {
  return _mm512_insertf32x8(_mm512_castps256_ps512(lower), upper, 1);
}
inline Floats ofParts(auto part) {
  return joined(_mm256_set_m128(part(1), part(0)), _mm256_set_m128(part(3), part(2)));
}
inline Words spread(__m256i x) { return _mm512_cvtepi32_epi64(x); }
#endif

}  // namespace width

// ---- Numbers ----

inline Floats load(const float* p) { return RUD_MM(loadu_ps)(p); }
inline Doubles load(const double* p) { return RUD_MM(loadu_pd)(p); }
inline void store(float* p, Floats x) { RUD_MM(storeu_ps)(p, x); }
inline void store(double* p, Doubles x) { RUD_MM(storeu_pd)(p, x); }

// The number in every lane.
inline Doubles splat(double x) { return RUD_MM(set1_pd)(x); }
inline Floats splat(float x) { return RUD_MM(set1_ps)(x); }

// {of(0), of(1), ...}
template <class V, class Of>
[[gnu::always_inline]] inline V byLane(Of of) {
  return [&]<int... kLane>(std::integer_sequence<int, kLane...>) { return V{of(kLane)...}; }
  (std::make_integer_sequence<int, sizeof(V) / sizeof(V{}[0])>{});
}

// Lane i is lane from(i) of x, where those of y count on after the last of x. The compiler must be
// able to work out from(i).
template <class V, class From>
[[gnu::always_inline]] inline V shuffled(V x, V y, From from) {
  return __builtin_shuffle(x, y, byLane<decltype(x == y)>(from));
}

// Where either is a NaN, y.
inline Floats least(Floats x, Floats y) { return RUD_MM(min_ps)(x, y); }
inline Doubles least(Doubles x, Doubles y) { return RUD_MM(min_pd)(x, y); }
inline Floats greatest(Floats x, Floats y) { return RUD_MM(max_ps)(x, y); }
inline Doubles greatest(Doubles x, Doubles y) { return RUD_MM(max_pd)(x, y); }

// x + y and x * y; of two NaNs x. The compiler would swap the operands at one width and not at
// another.
#if RUD_BYTES == 16
#define RUD_IN_ORDER(instruction) asm(instruction " %1, %0" : "+x"(x) : "x"(y))
#else
#define RUD_IN_ORDER(instruction) asm("v" instruction " %1, %0, %0" : "+v"(x) : "v"(y))
#endif
inline Floats orderedSum(Floats x, Floats y) {
  RUD_IN_ORDER("addps");
  return x;
}
inline Doubles orderedSum(Doubles x, Doubles y) {
  RUD_IN_ORDER("addpd");
  return x;
}
inline Floats orderedProduct(Floats x, Floats y) {
  RUD_IN_ORDER("mulps");
  return x;
}
inline Doubles orderedProduct(Doubles x, Doubles y) {
  RUD_IN_ORDER("mulpd");
  return x;
}

inline Floats squareRoot(Floats x) { return RUD_MM(sqrt_ps)(x); }
inline Doubles squareRoot(Doubles x) { return RUD_MM(sqrt_pd)(x); }

// About 1 / x. The bits depend on the processor, but not on the width: AVX-512 has an estimate of
// its own, which is left unused because it gives other bits.
inline Floats reciprocalEstimate(Floats x) {
#if RUD_BYTES == 64
  return width::joined(_mm256_rcp_ps(width::lower(x)), _mm256_rcp_ps(width::upper(x)));
#else
  return RUD_MM(rcp_ps)(x);
#endif
}

inline Ints bits(Floats x) { return (Ints)x; }
inline Longs bits(Doubles x) { return (Longs)x; }
inline Floats fromBits(Ints x) { return (Floats)x; }
inline Doubles fromBits(Longs x) { return (Doubles)x; }

inline Floats magnitude(Floats x) { return fromBits(bits(x) & 0x7FFFFFFF); }
inline Doubles magnitude(Doubles x) { return fromBits(bits(x) & 0x7FFFFFFFFFFFFFFF); }

inline Floats copySign(Floats size, Floats sign) {
  return fromBits((bits(size) & 0x7FFFFFFF) | (bits(sign) & INT32_MIN));
}
inline Doubles copySign(Doubles size, Doubles sign) {
  return fromBits((bits(size) & INT64_MAX) | (bits(sign) & INT64_MIN));
}

// ---- Flags, the results of comparisons, and masks, which have a bit for each lane ----

template <class T>
constexpr int kAllLanes = (1 << kLanes<T>)-1;

inline int mask(Ints flags) { return width::mask(flags); }
inline int mask(Longs flags) { return width::mask(flags); }

// The lanes where a comparison fails, as it does for NaNs.
inline int maskNot(Ints flags) { return mask(flags) ^ kAllLanes<float>; }
inline int maskNot(Longs flags) { return mask(flags) ^ kAllLanes<double>; }

// a & b and a | b. By intrinsics: the compiler takes the operators on two comparisons of doubles
// apart into scalar code.
inline Ints both(Ints a, Ints b) { return a & b; }
inline Longs both(Longs a, Longs b) { return (Longs)RUD_MM(and_pd)((Doubles)a, (Doubles)b); }
inline Ints either(Ints a, Ints b) { return a | b; }
inline Longs either(Longs a, Longs b) { return (Longs)RUD_MM(or_pd)((Doubles)a, (Doubles)b); }

// Where a flag is set, yes, else no.
inline Floats select(Ints flags, Floats yes, Floats no) {
  return fromBits((flags & bits(yes)) | (~flags & bits(no)));
}
inline Doubles select(Longs flags, Doubles yes, Doubles no) {
  return fromBits((flags & bits(yes)) | (~flags & bits(no)));
}

// x where a flag is set, else 0.
inline Floats where(Ints flags, Floats x) { return fromBits(flags & bits(x)); }
inline Doubles where(Longs flags, Doubles x) { return fromBits(flags & bits(x)); }

// ---- Lanes that a formula doesn't serve ----
//
// Callers may have exceptions unmasked. So such lanes are set aside before the formula sees them,
// and found without <, least and their kin, for which a NaN is an invalid operand:
//
//   const int marked = setAside(x, outside(x, 1, kLarge));

template <class V>
using LaneType = std::remove_reference_t<decltype(V{}[0])>;

inline UnsignedInts pattern(Floats x) { return (UnsignedInts)x; }
inline UnsignedLongs pattern(Doubles x) { return (UnsignedLongs)x; }
inline int signs(UnsignedInts x) { return mask((Ints)x); }
inline int signs(UnsignedLongs x) { return mask((Longs)x); }

// The lanes outside [low, high), NaNs among them, as a mask; high > 0. Told from the patterns, so a
// subnormal number never counts as 0.
template <class V>
[[gnu::always_inline]] inline int outside(V x, LaneType<V> low, LaneType<V> high) {
  const auto p = pattern(x), above = (bits(high) - 1) - p;
  if (low > 0) return signs(above | (p - bits(low)));
  return signs((above & ~p) | (((bits(low) | kSign<LaneType<V>>)-p) & p));
}

// Those whose magnitude is not below the limit.
template <class V>
inline int beyond(V x, LaneType<V> limit) {
  return signs((bits(limit) - 1) - pattern(magnitude(x)));
}

inline int nans(auto x) { return mask(x != x); }

template <class V>
inline int infinities(V x) {
#if RUD_BYTES == 64
  // Here mask() of the comparison would load a constant under a mask of 0, which can be very slow.
  constexpr int kEitherInfinity = 0x18;
  if constexpr (std::is_same_v<V, Floats>) {
    return _mm512_fpclass_ps_mask(x, kEitherInfinity);
  } else {
    return _mm512_fpclass_pd_mask(x, kEitherInfinity);
  }
#else
  return mask(magnitude(x) == kInfinity<LaneType<V>>);
#endif
}

// Where a bit of the mask is set, yes, else no.
template <class V>
inline V selectByMask(int marked, V yes, V no) {
  const auto bitOfLane = byLane<Ints>([](int i) { return 1 << i * 4 / sizeof(LaneType<V>); });
  return (V)select((bitOfLane & marked) != 0, (Floats)yes, (Floats)no);
}

// Puts a harmless number into the marked lanes, and answers their mask. Behind a branch this costs
// the usual register next to nothing.
template <class V>
[[gnu::always_inline]] inline int setAside(V& x, int marked, LaneType<V> harmless = 1) {
  if (marked) [[unlikely]] {
    asm volatile("" : : "r"(nans(x)));  // a signalling NaN still raises its flag
    x = selectByMask(marked, splat(harmless), x);
  }
  return marked;
}
template <class V>
[[gnu::always_inline]] inline int setAside(V& x, V& y, int marked) {
  setAside(x, marked);
  return setAside(y, marked);
}

// ---- Integers ----

// The integer part of x in the low 32 bits of each lane.
inline Longs truncated(Doubles x) { return (Longs)width::spread(RUD_MM(cvttpd_epi32)(x)); }

// Sums and differences that stop at 0 and 0xFFFF, and the upper 16 bits of products.
inline UnsignedShorts saturatedSum(UnsignedShorts x, UnsignedShorts y) {
  return (UnsignedShorts)RUD_MM(adds_epu16)((width::Words)x, (width::Words)y);
}
inline UnsignedShorts saturatedDifference(UnsignedShorts x, UnsignedShorts y) {
  return (UnsignedShorts)RUD_MM(subs_epu16)((width::Words)x, (width::Words)y);
}
inline UnsignedShorts highProduct(UnsignedShorts x, std::uint16_t y) {
  return (UnsignedShorts)RUD_MM(mulhi_epu16)((width::Words)x, RUD_MM(set1_epi16)(y));
}

// ---- Between the precisions ----

inline Doubles lowerHalf(Floats x) { return RUD_MM(cvtps_pd)(width::lower(x)); }
inline Doubles upperHalf(Floats x) { return RUD_MM(cvtps_pd)(width::upper(x)); }
inline Doubles lowerHalf(Ints x) {
  return RUD_MM(cvtepi32_pd)((width::HalfWords)width::lower((Floats)x));
}
inline Doubles upperHalf(Ints x) {
  return RUD_MM(cvtepi32_pd)((width::HalfWords)width::upper((Floats)x));
}
inline Floats narrow(Doubles lower, Doubles upper) {
  return width::joined(RUD_MM(cvtpd_ps)(lower), RUD_MM(cvtpd_ps)(upper));
}

// Single precision computed in double: the formula sees half of the lanes at a time.
template <class Formula>
inline Floats inDoubles(Floats x, Formula formula) {
  return narrow(formula(lowerHalf(x)), formula(upperHalf(x)));
}

// The same in two steps: what a formula makes of each half, and the results of another from these.
template <class Value = Doubles>
struct Halves {
  Value lower, upper;
};
inline Halves<> halves(Floats x) { return {lowerHalf(x), upperHalf(x)}; }
template <class Formula>
inline auto inHalves(Floats x, Formula formula) {
  return Halves<decltype(formula(Doubles{}))>{formula(lowerHalf(x)), formula(upperHalf(x))};
}
template <class Value, class Formula>
inline Floats narrow(const Halves<Value>& x, Formula formula) {
  return narrow(formula(x.lower), formula(x.upper));
}

// ---- Tables ----

// For each lane of T a place in a table.
template <class T = double>
class Places {
 public:
  template <class Of>
  explicit Places(Of place) {
#pragma GCC unroll 16  // or the compiler moves them back into a vector register
    for (int lane = 0; lane < kLanes<T>; ++lane) of_[lane] = place(lane);
  }
  // The low bits of the lanes under a mask. They go through memory, which leaves the vector units
  // to the formula.
  Places(decltype(bits(Lanes<T>{})) index, unsigned mask) {
    asm("" : "+m"(index));
    const auto* words = reinterpret_cast<const unsigned*>(&index);
    *this = Places([=](int lane) { return words[lane * sizeof(T) / 4] & mask; });
  }

  // What the table has at the place of a lane. Counted in bytes, all columns share one address.
  template <class Row>
  const Row& in(const Row* table, int lane) const {
    return *(const Row*)((const char*)table + of_[lane] * sizeof(Row));
  }

 private:
  unsigned of_[kLanes<T>];
};

inline Doubles lookUp(const double* table, const Places<>& at) {
  return byLane<Doubles>([&](int lane) { return at.in(table, lane); });
}

// Two numbers from the row of each lane.
template <class V>
struct PairsOf {
  V first, second;
};
using Pairs = PairsOf<Doubles>;

// In each part of 16 bytes the pair of its even lane, and that of its odd one.
template <int kColumns>
inline Pairs rowsAsTheyStand(const double (*rows)[kColumns], const Places<>& at, int column) {
  const auto ofLanes = [&](int odd) {
    const auto row = [&](int part) { return at.in(rows, 2 * part + odd); };
#if RUD_BYTES == 64
    // Four columns at a time: the look-up of the neighbouring pair shares these loads.
    if (const int first = column & ~3; first + 4 <= kColumns) {
      const auto four = [&](int part) { return (__m256)_mm256_loadu_pd(row(part) + first); };
      const Floats lower = width::joined(four(0), four(1)), upper = width::joined(four(2), four(3));
      return (Doubles)(column == first ? _mm512_shuffle_f32x4(lower, upper, 0x88)
                                       : _mm512_shuffle_f32x4(lower, upper, 0xDD));
    }
#endif
    return (Doubles)width::ofParts(
        [&](int part) { return (__m128)_mm_load_pd(row(part) + column); });
  };
  return {ofLanes(0), ofLanes(1)};
}
inline Pairs transposed(Pairs x) {
#if RUD_BYTES == 16
  asm("" : "+x"(x.first), "+x"(x.second));  // or the compiler loads each row twice
#endif
  return {RUD_MM(unpacklo_pd)(x.first, x.second), RUD_MM(unpackhi_pd)(x.first, x.second)};
}
template <int kColumns>
inline Pairs lookUp(const double (*rows)[kColumns], const Places<>& at, int column = 0) {
  return transposed(rowsAsTheyStand(rows, at, column));
}
template <int kColumns>
inline PairsOf<Floats> lookUp(const float (*rows)[kColumns], const Places<float>& at,
                              int column = 0) {
  const auto ofLanes = [&](int first) {
    return width::ofParts([&](int part) {
      const auto row = [&](int lane) { return at.in(rows, 4 * part + first + lane) + column; };
      return _mm_loadh_pi((__m128)_mm_loadl_epi64((const __m128i*)row(0)), (const __m64*)row(1));
    });
  };
  const Floats rows01 = ofLanes(0), rows23 = ofLanes(2);
  return {RUD_MM(shuffle_ps)(rows01, rows23, 0x88), RUD_MM(shuffle_ps)(rows01, rows23, 0xDD)};
}

// The places being the low bits of the lanes under a mask.
inline auto lookUp(const auto* table, Longs index, unsigned mask) {
  return lookUp(table, Places<>(index, mask));
}

// The same in a short table, whose length is a power of two. The widest registers pick from 16
// numbers at a time, and the higher bits choose among these.
template <int kLength>
inline Doubles pick(const double* table, Longs index) {
  if constexpr (RUD_BYTES < 64) {
    return lookUp(table, index, kLength - 1);
  } else if constexpr (kLength == 16) {
    return __builtin_shuffle(load(table), load(table + 8), index);
  } else {
    constexpr int kHalf = kLength / 2;
    return index & kHalf ? pick<kHalf>(table + kHalf, index) : pick<kHalf>(table, index);
  }
}

}  // namespace rud

#undef RUD_IN_ORDER
#undef RUD_MM
