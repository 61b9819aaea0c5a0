#include <cmath>
#include <cstring>
#include <iterator>

#include "vecmath/lanes/bits.h"
#include "vecmath/real/trig.h"

namespace rud {
namespace {

#include "tables/trigreduce.inc"

constexpr double kTurn = 0x1.921fb54442d18p+2;  // 2 pi
constexpr double kTurn1 = 0x1.921fb54p+2;       // its first 27 bits, and the rest
constexpr double kTurn2 = 0x1.10b4611a62633p-28;

struct Wide {
  std::uint64_t high, low;
};

inline Wide product(std::uint64_t x, std::uint64_t y) {
#ifdef __SIZEOF_INT128__
  const unsigned __int128 xy = static_cast<unsigned __int128>(x) * y;
  return {static_cast<std::uint64_t>(xy >> 64), static_cast<std::uint64_t>(xy)};
#else
  const std::uint64_t xLow = x & 0xFFFFFFFF, xHigh = x >> 32;
  const std::uint64_t yLow = y & 0xFFFFFFFF, yHigh = y >> 32;
  const std::uint64_t middle = xHigh * yLow + (xLow * yLow >> 32);
  const std::uint64_t middle2 = xLow * yHigh + (middle & 0xFFFFFFFF);
  return {xHigh * yHigh + (middle >> 32) + (middle2 >> 32), x * y};
#endif
}

// The first 53 of 64 bits, as a number below 1.
inline double fraction(std::uint64_t x) {
  return static_cast<double>(static_cast<std::int64_t>(x >> 11)) * 0x1p-53;
}

// |x| = m * 2^e, and of the bits of 1/(2 pi) those before the end count: the products of x with
// earlier ones are whole turns. They are taken from a whole byte on; a shift of m makes up for it.
struct TurnFactors {
  std::uint64_t m;
  const char* end;
};

template <class T>
inline TurnFactors turnFactors(T x) {
  constexpr int kFraction = Format<T>::kFraction;
  constexpr BitsOf<T> kLeading = BitsOf<T>{1} << kFraction;
  const BitsOf<T> pattern = magnitudeBits(x);
  const std::uint64_t significand = (pattern & (kLeading - 1)) | kLeading;
  const int firstBit =
      static_cast<int>(pattern >> kFraction) - Format<T>::kBias - kFraction + kInverseTurnZeros;
  return {significand << firstBit % 8,
          reinterpret_cast<const char*>(std::end(kInverseTurn)) - firstBit / 8};
}

// x = k * 2 pi / 2^kBits + remainder[0] + remainder[1] modulo 2 pi, the remainder as small as it
// can be. For finite x of magnitude 1 or more.
//
// After Payne and Hanek: of the bits of 1/(2 pi) only 192 count, since the products of x with those
// after them are less than 2^-128 of a turn.
template <int kBits>
inline std::int64_t reduceTurn(double x, double* remainder) {
  constexpr std::uint64_t kOne = 1;
  const auto [m, end] = turnFactors(x);
  std::uint64_t words[3];  // the lowest first
  std::memcpy(words, end - sizeof words, sizeof words);
  const Wide middle = product(m, words[1]);
  std::uint64_t low = middle.low + product(m, words[0]).high;
  std::uint64_t high = middle.high + (low < middle.low) + m * words[2];

  // This fraction of a turn is k / 2^kBits and, with a sign, a rest.
  const std::uint64_t k = (high + (kOne << (63 - kBits))) >> (64 - kBits);
  high -= k << (64 - kBits);
  const bool negative = high >> 63;
  if (negative) {
    low = -low;
    high = ~high + (low == 0);
  }
  // As 128 bits without leading zeros. No double is so close to a quarter turn that high is 0;
  // elsewhere a few zeros more do no harm.
  const int zeros = std::countl_zero(high | 1);
  const double scale = powerOfTwo<double>(-zeros);
  high = high << zeros | low >> (64 - zeros);
  low <<= zeros;
  const double rest1 = fraction(high), rest2 = fraction(high << 53 | low >> 11) * 0x1p-53;

  const double head = fromBits<double>(bits(rest1) & ~std::uint64_t{0x7FFFFFF});
  const double tail = rest1 - head;
  const double leading = kTurn1 * head;  // exact
  const double others = (kTurn1 * tail + kTurn2 * head) + (kTurn * rest2 + kTurn2 * tail);
  const double sum = leading + others;
  const double sign = negative != isNegative(x) ? -scale : scale;
  remainder[0] = sign * sum;
  remainder[1] = sign * ((leading - sum) + others);
  return static_cast<std::int64_t>(isNegative(x) ? -k : k);
}

}  // namespace

std::int32_t TrigReduceLarge(double x, double* remainder) {
  return static_cast<std::int32_t>(reduceTurn<2>(x, remainder) & 3);
}

std::uint64_t trig::turnOf(float x) {
  const auto [m, end] = turnFactors(x);
  std::uint64_t high;
  std::uint32_t low;
  std::memcpy(&high, end - 8, 8);
  std::memcpy(&low, end - 12, 4);
  const std::uint64_t turn = m * high + (m * low >> 32);
  return isNegative(x) ? -turn : turn;
}

int trig::reduceLarge(Doubles x, Angle& angle) {
  int special = 0;
  for (int lane = 0; lane < kLanes<double>; ++lane) {
    const double element = x[lane];
    if (isNan(element) || isInfinite(element)) {
      special |= 1 << lane;
    } else if (std::abs(element) >= kFastLimit) {
      double remainder[2];
      angle.steps[lane] = reduceTurn<7>(element, remainder);
      angle.first[lane] = remainder[0];
      angle.second[lane] = -remainder[1];
      angle.third[lane] = 0;
    }
  }
  return special;
}

}  // namespace rud
