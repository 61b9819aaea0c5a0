// The bits of 1/(2 pi) that the reduction of angles needs; see vecmath/real/trigreduce.cpp.
#include "tools/tables/fit.h"

// A number as an integer and 1376 fraction bits, in words of 32, the highest first.
using Fixed = std::vector<std::uint32_t>;
constexpr int kWords = 44;

static Fixed operator/(Fixed x, std::uint32_t divisor) {
  std::uint64_t rest = 0;
  for (std::uint32_t& word : x) {
    rest = rest << 32 | word;
    word = static_cast<std::uint32_t>(rest / divisor);
    rest %= divisor;
  }
  return x;
}

static Fixed operator+(Fixed x, const Fixed& y) {
  std::uint64_t carry = 0;
  for (int i = kWords - 1; i >= 0; --i) {
    carry += std::uint64_t{x[i]} + y[i];
    x[i] = static_cast<std::uint32_t>(carry);
    carry >>= 32;
  }
  return x;
}

static Fixed operator-(const Fixed& x, Fixed y) {
  for (std::uint32_t& word : y) word = ~word;
  Fixed lastPlace(kWords);
  lastPlace.back() = 1;
  return x + y + lastPlace;
}

// factor * atan(1/n)
static Fixed arctangent(std::uint32_t factor, std::uint32_t n) {
  Fixed power(kWords), sum(kWords);
  power[0] = factor;
  power = power / n;
  for (std::uint32_t k = 1; power != Fixed(kWords); k += 2, power = power / (n * n)) {
    sum = k % 4 == 1 ? sum + power / k : sum - power / k;
  }
  return sum;
}

int main() {
  const Fixed turn = arctangent(32, 5) - arctangent(8, 239);
  // Long division of 1 by it, after zeros for arguments whose lowest bit is a fraction.
  constexpr int kZeros = 64;
  std::vector<std::uint64_t> inverse(20);
  Fixed rest(kWords);
  rest[0] = 1;
  for (std::size_t bit = kZeros; bit < inverse.size() * 64; ++bit) {
    rest = rest + rest;
    if (rest < turn) continue;
    rest = rest - turn;
    inverse[inverse.size() - 1 - bit / 64] |= std::uint64_t{1} << (63 - bit % 64);
  }
  std::printf("constexpr int kInverseTurnZeros = %d;\n", kZeros);
  tables::printArray("kInverseTurn", inverse);
}
