// If P is the characteristic polynomial of a step and x^n mod P = x^i + x^j + ..., then the window
// after n steps is the sum of the windows after i, j, ... steps. These all lie within the next
// degree(P) steps, whatever n.

#include "random/generators/f2jump.h"

#include <emmintrin.h>

#include <algorithm>

#include "core/memory.h"
#include "include/rud/random.h"

namespace rud {
namespace {

__m128i load(const void* p) { return _mm_loadu_si128(static_cast<const __m128i*>(p)); }

// Bit i moves to bit 2i.
std::uint64_t spread(std::uint32_t half) {
  std::uint64_t x = half;
  x = (x | x << 16) & 0x0000FFFF0000FFFF;
  x = (x | x << 8) & 0x00FF00FF00FF00FF;
  x = (x | x << 4) & 0x0F0F0F0F0F0F0F0F;
  x = (x | x << 2) & 0x3333333333333333;
  return (x | x << 1) & 0x5555555555555555;
}

// The products of a polynomial and every polynomial of degree 7 or less.
class Multiples {
 public:
  explicit Multiples(F2Terms polynomial)
      : degree_(polynomial.back()),
        words_((degree_ + 64 + 127) / 128 * 2),
        rows_(Block<std::uint64_t>::takeZeroed(256, words_ + 1)) {
    if (!rows_) return;
    for (int power = 0; power < 8; ++power) {
      const int highest = 1 << power;
      for (const std::uint32_t exponent : polynomial) {
        const std::uint32_t bit = exponent + power;
        row(highest)[bit / 64] |= std::uint64_t{1} << bit % 64;
      }
      for (int rest = 1; rest < highest; ++rest) {
        for (int i = 0; i < words_; ++i) {
          row(highest + rest)[i] = row(highest)[i] ^ row(rest)[i];
        }
      }
    }
  }

  explicit operator bool() const { return static_cast<bool>(rows_); }
  int words() const { return words_; }

  // Brings p, of less than twice the polynomial's degree, below that degree: 64 bits at a time, by
  // the multiples with the same leading bits.
  void reduce(std::uint64_t* p) const {
    for (int word = (degree_ - 1) / 64; word >= 0; --word) {
      std::uint64_t* from = p + word;
      const int first = degree_ / 64, shift = degree_ % 64;
      const std::uint64_t top =
          shift == 0 ? from[first] : from[first] >> shift | from[first + 1] << (64 - shift);
      if (top == 0) continue;
      const char* multiples[8];
      for (int byte = 0; byte < 8; ++byte) {
        // Reading from k bytes before shifts up by k bytes; the word in front of a row is 0.
        multiples[byte] = reinterpret_cast<const char*>(row(top >> 8 * byte & 255)) - byte;
      }
      for (int i = 0; i < words_; i += 2) {
        __m128i sum = load(from + i);
        for (const char* multiple : multiples) sum ^= load(multiple + 8 * i);
        _mm_storeu_si128(reinterpret_cast<__m128i*>(from + i), sum);
      }
    }
  }

 private:
  std::uint64_t* row(int factor) const { return rows_.get() + factor * (words_ + 1) + 1; }

  int degree_, words_;
  Block<std::uint64_t> rows_;
};

// x^n mod the polynomial: bit i % 64 of word i / 64 is the coefficient of x^i. Empty without
// memory.
Block<std::uint64_t> __nepPolyRem(std::uint64_t n, F2Terms polynomial) {
  const Multiples multiples(polynomial);
  auto power = Block<std::uint64_t>::takeZeroed(2, multiples.words());
  if (!multiples || !power) return {};
  power[0] = 1;
  for (int bit = 63; bit >= 0; --bit) {
    // The odd bits of a square are 0, so that a factor x carries nothing into the next word.
    const int factor = n >> bit & 1;
    for (int i = (polynomial.back() - 1) / 64; i >= 0; --i) {
      const std::uint64_t word = power[i];
      power[2 * i] = spread(static_cast<std::uint32_t>(word)) << factor;
      power[2 * i + 1] = spread(word >> 32) << factor;
    }
    multiples.reduce(power.get());
  }
  return power;
}

}  // namespace

std::int32_t jump(std::uint32_t* window, const F2Sequence& sequence, std::uint64_t steps) {
  const int size = sequence.windowWords, step = sequence.stepWords;
  const int degree = sequence.polynomial.back();
  const Block<std::uint64_t> power = __nepPolyRem(steps, sequence.polynomial);
  const auto words = Block<std::uint32_t>::take(size + degree * step);
  if (!power || !words) return RngStatusNoMemory;
  std::copy_n(window, size, words.get());
  sequence.extend(words.get() + size, degree * step);
  std::fill_n(window, size, 0);
  for (int i = 0; i < degree; ++i) {
    if (!(power[i / 64] >> i % 64 & 1)) continue;
    const std::uint32_t* later = words.get() + i * step;
    for (int k = 0; k < size; ++k) window[k] ^= later[k];
  }
  return RngStatusOk;
}

}  // namespace rud
