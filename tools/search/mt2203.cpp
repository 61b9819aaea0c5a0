// Finds the parameter sets of the MT2203 family: random/generators/tables/mt2203.inc.
//
//   g++ -std=gnu++20 -O3 -march=native tools/search/mt2203.cpp -o mt2203 && ./mt2203 4 > mt2203.inc
//
// takes about 20 minutes on four threads, whose number is the argument, and always prints the same
// table. A set is a matrix word A and two tempering masks B and C.
//
// A: the recurrence has the full period 2^2203 - 1 when its characteristic polynomial is
// irreducible, 2^2203 - 1 being a prime. No two sets share the low half of A, so that no two share
// a polynomial.
//
// B and C: the top v bits of k(v) successive outputs take all values equally often. The best k(v)
// possible is floor(2203 / v). The masks are chosen bit by bit from the top output bit down, so
// that the sum of what is missing stays small.

#include <immintrin.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <thread>
#include <vector>

namespace {

using std::uint32_t;
using std::uint64_t;

constexpr int kSets = 6024;
constexpr int kDegree = 2203;
constexpr int kWords = 69, kMiddle = 34;  // the recurrence: x[k+69] from x[k], x[k+1] and x[k+34]

struct Row {
  uint32_t a, b, c;
};
struct KnownRow {
  int set;
  Row row;
};
// Saved streams of these sets have to go on.
constexpr KnownRow kKnown[] = {
    {0, {0xAF81055F, 0xDD7EEF80, 0xEFD78000}},
    {1, {0x832604E1, 0x66AD7F80, 0xEBD58000}},
    {6022, {0x8A8C1D4A, 0x65757780, 0xEFE18000}},
    {6023, {0xE8761D4B, 0x72967680, 0xEFEB0000}},
};

// ---- Polynomials over F2 ----

constexpr int kPolyWords = kDegree / 64 + 1;
using Poly = std::array<uint64_t, kPolyWords>;
using Product = std::array<uint64_t, 2 * kPolyWords>;

bool bit(const Poly& p, int i) { return p[i / 64] >> (i % 64) & 1; }
void flip(Poly& p, int i) { p[i / 64] ^= uint64_t{1} << (i % 64); }
void add(Poly& p, const Poly& q) {
  for (int i = 0; i < kPolyWords; ++i) p[i] ^= q[i];
}

void addProduct(uint64_t* p, uint64_t x, uint64_t y) {
  const __m128i xy = _mm_clmulepi64_si128(_mm_cvtsi64_si128(x), _mm_cvtsi64_si128(y), 0);
  p[0] ^= _mm_cvtsi128_si64(xy);
  p[1] ^= _mm_extract_epi64(xy, 1);
}

Product multiply(const Poly& p, const Poly& q) {
  Product r{};
  for (int i = 0; i < kPolyWords; ++i) {
    for (int j = 0; j < kPolyWords; ++j) addProduct(&r[i + j], p[i], q[j]);
  }
  return r;
}

// The 64 bits of p from bit i on.
uint64_t bitsFrom(const Product& p, int i) {
  const int word = i / 64, shift = i % 64;
  return shift == 0 ? p[word] : p[word] >> shift | p[word + 1] << (64 - shift);
}

// The part of p from t^2203 on.
Poly quotientByPower(const Product& p) {
  Poly r;
  for (int i = 0; i < kPolyWords; ++i) r[i] = bitsFrom(p, kDegree + 64 * i);
  return r;
}

// p mod the characteristic polynomial. Its second term is t^2135 at most: 64 bits go at a time.
Poly reduce(Product p, const Poly& modulus) {
  for (int i = kPolyWords - 1; i >= 0; --i) {
    const uint64_t top = bitsFrom(p, kDegree + 64 * i);
    for (int j = 0; j < kPolyWords; ++j) addProduct(&p[i + j], top, modulus[j]);
  }
  Poly r;
  std::copy_n(p.begin(), kPolyWords, r.begin());
  return r;
}

Poly inverse(const Poly& p, const Poly& modulus) {
  // Invariant: u = uFactor * p and v = vFactor * p mod the modulus.
  Poly u = p, v = modulus, uFactor{1}, vFactor{};
  const auto degree = [](const Poly& q) {
    int i = kPolyWords - 1;
    while (q[i] == 0) --i;
    return 64 * i + 63 - std::countl_zero(q[i]);
  };
  const auto addShifted = [](Poly& q, const Poly& r, int shift) {
    const int words = shift / 64, bits = shift % 64;
    for (int i = kPolyWords - 1; i >= words; --i) {
      const uint64_t below = bits && i > words ? r[i - words - 1] >> (64 - bits) : 0;
      q[i] ^= r[i - words] << bits | below;
    }
  };
  int uDegree = degree(u), vDegree = kDegree;
  while (uDegree > 0) {
    if (uDegree < vDegree) {
      std::swap(u, v);
      std::swap(uFactor, vFactor);
      std::swap(uDegree, vDegree);
    }
    addShifted(u, v, uDegree - vDegree);
    addShifted(uFactor, vFactor, uDegree - vDegree);
    uDegree = degree(u);
  }
  return uFactor;
}

// ---- The matrix word ----

// The characteristic polynomial is head + the sum of terms[i] over the bits i of A that are set.
struct Characteristic {
  Poly head{};
  std::array<Poly, 32> terms{};

  // With X = t^69 + t^34 and Y = t^68 + t^33: the head is X^27 Y^5; bit i adds X^27 Y^(4-i) for the
  // five low bits, which pass through the border between two words, and X^(31-i) for the others.
  Characteristic() {
    const auto power = [](int x, int y) {
      Poly p{1};
      for (int i = 0; i < x + y; ++i) {
        const int high = i < x ? kWords : kWords - 1, low = i < x ? kMiddle : kMiddle - 1;
        Poly next{};
        for (int k = 0; k + high <= kDegree; ++k) {
          if (!bit(p, k)) continue;
          flip(next, k + high);
          flip(next, k + low);
        }
        p = next;
      }
      return p;
    };
    head = power(27, 5);
    for (int i = 0; i < 32; ++i) terms[i] = i < 5 ? power(27, 4 - i) : power(31 - i, 0);
  }

  Poly of(uint32_t a) const {
    Poly p = head;
    for (int i = 0; i < 32; ++i) {
      if (a >> i & 1) add(p, terms[i]);
    }
    return p;
  }
};

// Discards most matrix words: their polynomials have a factor of degree 10 or less.
class Sieve {
 public:
  explicit Sieve(const Characteristic& characteristic) {
    for (uint32_t q = 2; q < 1u << 11; ++q) {
      const auto divides = [q](uint32_t p) { return remainder(q, p) == 0; };
      bool prime = true;
      for (uint32_t p = 2; p < q && prime; ++p) prime = !divides(p);
      if (!prime) continue;
      Remainders r{remainder(characteristic.head, q)};
      for (int i = 0; i < 32; ++i) r.terms[i] = remainder(characteristic.terms[i], q);
      primes_.push_back(r);
    }
  }

  bool passes(uint32_t a) const {
    return std::ranges::none_of(primes_, [a](const Remainders& r) {
      uint32_t sum = r.head;
      for (int i = 0; i < 32; ++i) sum ^= a >> i & 1 ? r.terms[i] : 0;
      return sum == 0;
    });
  }

 private:
  struct Remainders {
    uint32_t head;
    std::array<uint32_t, 32> terms{};
  };

  static uint32_t remainder(uint32_t p, uint32_t q) {
    while (std::bit_width(p) >= std::bit_width(q))
      p ^= q << (std::bit_width(p) - std::bit_width(q));
    return p;
  }
  static uint32_t remainder(const Poly& p, uint32_t q) {
    uint32_t r = 0;
    for (int i = kDegree; i >= 0; --i) r = remainder(r << 1 | bit(p, i), q);
    return r;
  }

  std::vector<Remainders> primes_;
};

// The degree being a prime, p is irreducible exactly when t^(2^2203) = t mod p.
bool irreducible(const Poly& p) {
  Poly power{2};
  for (int i = 0; i < kDegree; ++i) {
    Product square{};
    for (int k = 0; k < kPolyWords; ++k) addProduct(&square[2 * k], power[k], power[k]);
    power = reduce(square, p);
  }
  return power == Poly{2};
}

// ---- The tempering masks ----

uint32_t temper(uint32_t x, uint32_t b, uint32_t c) {
  x ^= x >> 12;
  x ^= x << 7 & b;
  x ^= x << 15 & c;
  return x ^ x >> 18;
}

// The word bits that add up to output bit i, as a mask.
uint32_t sourcesOf(int i, uint32_t b, uint32_t c) {
  uint32_t sources = 0;
  for (int k = 0; k < 32; ++k) sources |= (temper(1u << k, b, c) >> i & 1) << k;
  return sources;
}

// Bit k of the words of one sequence is the series numerators[k] / modulus in 1/t.
std::array<Poly, 32> numerators(uint32_t a, const Poly& modulus) {
  std::vector<uint32_t> x(kWords + kDegree, 0);
  x[0] = 0x80000000;
  std::array<Poly, 32> series{};
  for (int n = 0; n < kDegree; ++n) {
    const uint32_t y = (x[n] & ~0x1Fu) | (x[n + 1] & 0x1F);
    const uint32_t word = x[n + kWords] = x[n + kMiddle] ^ y >> 1 ^ (y & 1 ? a : 0);
    for (int k = 0; k < 32; ++k) {
      if (word >> k & 1) flip(series[k], kDegree - 1 - n);
    }
  }
  for (Poly& s : series) s = quotientByPower(multiply(s, modulus));
  return series;
}

// All relations between the top v output bits: tuples of polynomials h with sum h[i] y[i] = 0,
// where y[i] is the series of output bit i. k(v) is the smallest degree of a relation that isn't 0.
//
// The basis is kept in weak Popov form: the leading positions of its members differ, a leading
// position being the last component among those of the highest degree. Then the smallest degree is
// that of a member.
class Relations {
 public:
  // One output bit: only multiples of the modulus vanish.
  explicit Relations(const Poly& modulus) : members_{Tuple(kDegree + 1)} {
    for (int i = 0; i <= kDegree; ++i) members_[0][i] = bit(modulus, i);
  }

  // Adds an output bit, given as its quotient by the first one.
  void addBit(const Poly& quotient) {
    const int component = static_cast<int>(members_.size());
    Tuple h(kDegree);
    for (int i = 0; i < kDegree; ++i) h[i] = bit(quotient, i);
    h[0] |= 1u << component;
    members_.emplace_back();
    for (;;) {
      while (h.back() == 0) h.pop_back();
      Tuple& rival = members_[std::bit_width(h.back()) - 1];
      if (rival.empty()) {
        rival = std::move(h);
        return;
      }
      if (rival.size() > h.size()) std::swap(rival, h);
      uint32_t* top = h.data() + (h.size() - rival.size());
      for (std::size_t i = 0; i < rival.size(); ++i) top[i] ^= rival[i];
    }
  }

  // What k(v) lacks.
  int defect() const {
    std::size_t size = kDegree + 1;
    for (const Tuple& h : members_) size = std::min(size, h.size());
    return kDegree / static_cast<int>(members_.size()) - static_cast<int>(size - 1);
  }

 private:
  using Tuple = std::vector<uint32_t>;  // bit i of word d: the coefficient of t^d in h[i]
  std::vector<Tuple> members_;          // at the index of its leading position
};

class Tempering {
 public:
  explicit Tempering(uint32_t a, const Poly& modulus)
      : modulus_(modulus), numerators_(numerators(a, modulus)) {}

  struct Masks {
    uint32_t b = 0, c = 0;
    int defect = 0;  // the sum over all v
  };

  int defect(uint32_t b, uint32_t c) {
    Relations relations(modulus_);
    int sum = 0;
    for (int i = 30; i >= 0; --i) {
      relations.addBit(quotient(i, b, c));
      sum += relations.defect();
    }
    return sum;
  }

  // A beam search: of all ways to continue the best masks so far, the best go on.
  Masks search(std::size_t width) {
    std::vector<Candidate> beam{{{}, 0, Relations(modulus_)}};
    for (int i = 31; i >= 0; --i) {
      std::vector<Candidate> next;
      for (const Candidate& from : beam) {
        // The masks' bits that decide output bit i: bit i of C and, as far as they are open, bit i
        // of B and the bit of B that a set bit of C brings in.
        const uint32_t own = 1u << i, other = i >= 22 ? 1u << (i - 15) : 0;
        for (const uint32_t c : {0u, own}) {
          if (c && i < 15) continue;
          const uint32_t open = (own | (c ? other : 0)) & ~from.decided & ~0x7Fu;
          for (uint32_t b = open;; b = (b - 1) & open) {
            next.push_back(from);
            Candidate& to = next.back();
            to.masks.b |= b;
            to.masks.c |= c;
            to.decided |= open;
            if (i < 31) {
              to.relations.addBit(quotient(i, to.masks.b, to.masks.c));
              to.masks.defect += to.relations.defect();
            }
            if (b == 0) break;
          }
        }
      }
      const auto better = [](const Candidate& x, const Candidate& y) {
        return x.masks.defect < y.masks.defect;
      };
      std::ranges::stable_sort(next, better);
      if (next.size() > width) next.erase(next.begin() + width, next.end());
      beam = std::move(next);
    }
    return beam.front().masks;
  }

 private:
  struct Candidate {
    Masks masks;
    uint32_t decided;  // bits of B
    Relations relations;
  };

  // Output bit i over the top output bit.
  Poly quotient(int i, uint32_t b, uint32_t c) {
    std::array<Poly, 32>& quotients = quotients_[sourcesOf(31, b, c)];
    if (quotients[0] == Poly{}) {
      const Poly factor = inverse(sum(numerators_, sourcesOf(31, b, c)), modulus_);
      for (int k = 0; k < 32; ++k) {
        quotients[k] = reduce(multiply(numerators_[k], factor), modulus_);
      }
    }
    return sum(quotients, sourcesOf(i, b, c));
  }

  static Poly sum(const std::array<Poly, 32>& terms, uint32_t which) {
    Poly p{};
    for (int k = 0; k < 32; ++k) {
      if (which >> k & 1) add(p, terms[k]);
    }
    return p;
  }

  Poly modulus_;
  std::array<Poly, 32> numerators_;
  std::map<uint32_t, std::array<Poly, 32>> quotients_;  // by the sources of the top output bit
};

// ---- The table ----

constexpr std::size_t kBeamWidth = 8;
constexpr int kWorstDefect = 800;

struct Found {
  Row row;
  int defect;
};

Found find(int set, const Characteristic& characteristic, const Sieve& sieve) {
  for (const KnownRow& known : kKnown) {
    if (known.set != set) continue;
    const Poly p = characteristic.of(known.row.a);
    if (!irreducible(p)) {
      std::fprintf(stderr, "set %d has no full period\n", set);
      std::exit(1);
    }
    return {known.row, Tempering(known.row.a, p).defect(known.row.b, known.row.c)};
  }
  for (uint32_t i = 0; i < 1u << 15; ++i) {
    // The upper half in an order of its own for every set: neighbours should have little in common.
    const uint32_t upper = 0x8000 | ((i * 25173 + set * 13849u) & 0x7FFF);
    const uint32_t a = upper << 16 | static_cast<uint32_t>(set + 1476);
    if (!sieve.passes(a)) continue;
    const Poly p = characteristic.of(a);
    if (!irreducible(p)) continue;
    const Tempering::Masks masks = Tempering(a, p).search(kBeamWidth);
    if (masks.defect <= kWorstDefect) return {{a, masks.b, masks.c}, masks.defect};
  }
  std::fprintf(stderr, "set %d: no matrix word fits\n", set);
  std::exit(1);
}

}  // namespace

int main(int argc, char** argv) {
  const int threadCount = argc > 1 ? std::atoi(argv[1]) : 1;
  const Characteristic characteristic;
  const Sieve sieve(characteristic);
  std::vector<Found> table(kSets);
  std::atomic<int> next = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < threadCount; ++t) {
    threads.emplace_back([&] {
      for (int set; (set = next++) < kSets;) {
        table[set] = find(set, characteristic, sieve);
        std::fprintf(stderr, "%d: %08X %d\n", set, table[set].row.a, table[set].defect);
      }
    });
  }
  for (std::thread& t : threads) t.join();

  std::printf("// Made by tools/search/mt2203.cpp. Matrix word and tempering masks of each set.\n");
  std::printf("constexpr std::uint32_t RngMt2203Params[%d][3] = {", kSets);
  for (int set = 0; set < kSets; ++set) {
    const Row& row = table[set].row;
    std::printf(set % 2 ? " " : "\n  ");
    std::printf("{0x%08X, 0x%08X, 0x%08X},", row.a, row.b, row.c);
  }
  std::printf("\n};\n");
}
