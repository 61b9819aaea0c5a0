// Characteristic polynomials over F2 of a step of MT19937 (a word) and of SFMT19937 (a block of
// four words), as the exponents of their terms.
#include <bitset>

#include "tools/tables/fit.h"

using namespace tables;

namespace {

// The smallest linear recurrence that a sequence of bits satisfies, from twice as many bits as its
// degree (Berlekamp and Massey).
template <std::size_t kDegree, class NextBit>
std::vector<std::uint32_t> recurrence(NextBit nextBit) {
  // The sum of bit n - i over the set bits i of `current` is 0 so far.
  std::bitset<2 * kDegree + 1> current{1}, previous{1}, bits;
  std::size_t length = 0, since = 1;
  for (std::size_t n = 0; n < 2 * kDegree; ++n, ++since) {
    bits <<= 1;
    bits[0] = nextBit();
    if ((current & bits).count() % 2 == 0) continue;
    const auto longer = current ^ previous << since;
    if (2 * length <= n) {
      previous = current;
      length = n + 1 - length;
      since = 0;
    }
    current = longer;
  }
  std::vector<std::uint32_t> exponents;
  for (std::size_t i = 0; i <= length; ++i) {
    if (current[length - i]) exponents.push_back(i);
  }
  return exponents;
}

// 624 words in a ring, the oldest at `next`.
struct Ring {
  std::uint32_t words[624];
  int next = 0;

  Ring() {
    std::uint32_t x = 1;
    for (std::uint32_t& word : words) word = x = 69069 * x + 1;
  }
  std::uint32_t& operator[](int i) { return words[(next + i) % 624]; }
};

bool nextOfTwister(Ring& x) {
  const std::uint32_t y = (x[0] & 0x80000000) | (x[1] & 0x7FFFFFFF);
  const std::uint32_t word = x[0] = x[397] ^ y >> 1 ^ (y & 1 ? 0x9908B0DF : 0);
  ++x.next;
  return word & 1;
}

bool nextOfBlocks(Ring& x) {
  constexpr std::uint32_t kMasks[4] = {0xDFFFFFEF, 0xDDFECB7F, 0xBFFAFFFF, 0xBFFFFFF6};
  std::uint32_t block[4];
  for (int lane = 0; lane < 4; ++lane) {
    const std::uint32_t below = lane > 0 ? x[lane - 1] >> 24 : 0;
    const std::uint32_t above = lane < 3 ? x[616 + lane + 1] << 24 : 0;
    block[lane] = x[lane] ^ (x[lane] << 8 | below) ^ (x[488 + lane] >> 11 & kMasks[lane]) ^
                  (x[616 + lane] >> 8 | above) ^ x[620 + lane] << 18;
  }
  for (int lane = 0; lane < 4; ++lane) x[lane] = block[lane];
  x.next += 4;
  return block[0] & 1;
}

}  // namespace

int main() {
  Ring words, blocks;
  printArray("Mt19937CharPoly", recurrence<19937>([&] { return nextOfTwister(words); }));
  printArray("Sfmt19937CharPoly", recurrence<19968>([&] { return nextOfBlocks(blocks); }));
}
