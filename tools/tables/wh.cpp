// The 273 parameter sets of the Wichmann-Hill generators: four prime moduli m below 2^24 with their
// multipliers a.
//
// In each set the numbers (m - 1) / 2 have no common factor, so that the four periods m - 1 combine
// to the longest one. Each a is the largest primitive root of its m between 112 and 127 that the
// set doesn't use yet. No two sets share a modulus.
#include "tools/tables/fit.h"

#include <array>
#include <cstdlib>
#include <numeric>
#include <optional>
#include <set>

using namespace tables;

namespace {

constexpr int kSets = 273;
constexpr std::uint32_t kSmallest = 16718909, kLargest = 16776971;

using Moduli = std::array<std::uint32_t, 4>;
using Multipliers = std::array<std::uint32_t, 4>;

// Saved streams of these sets have to go on.
struct KnownSet {
  int number;
  Moduli moduli;
  Multipliers multipliers;
};
constexpr KnownSet kKnown[] = {
    {0, {16770647, 16770643, 16770623, 16770617}, {125, 117, 127, 126}},
    {1, {16770311, 16770283, 16770263, 16770209}, {127, 126, 125, 123}},
    {2, {16769807, 16769771, 16769749, 16769663}, {125, 119, 123, 126}},
    {271, {16766831, 16766803, 16766459, 16766429}, {127, 124, 126, 118}},
    {272, {16766363, 16766359, 16766327, 16766231}, {126, 127, 125, 124}},
};
// The two sets that reach the ends of the range.
constexpr int kTopSet = 46, kBottomSet = 133;

std::vector<std::uint32_t> primeFactors(std::uint32_t n) {
  std::vector<std::uint32_t> factors;
  for (std::uint32_t p = 2; p * p <= n; ++p) {
    if (n % p == 0) factors.push_back(p);
    while (n % p == 0) n /= p;
  }
  if (n > 1) factors.push_back(n);
  return factors;
}

std::uint64_t power(std::uint64_t a, std::uint32_t e, std::uint32_t m) {
  std::uint64_t result = 1;
  for (; e; e >>= 1, a = a * a % m) {
    if (e & 1) result = result * a % m;
  }
  return result;
}

bool isPrimitiveRoot(std::uint32_t a, std::uint32_t m) {
  return std::ranges::none_of(primeFactors(m - 1), [=](std::uint32_t factor) {
    return power(a, (m - 1) / factor, m) == 1;
  });
}

// For moduli in falling order, of which the last may still be missing (0). None where one of them
// finds no multiplier.
std::optional<Multipliers> multipliersOf(const Moduli& moduli) {
  Multipliers chosen{};
  for (int j = 0; j < 4 && moduli[j]; ++j) {
    for (std::uint32_t a = 127; a >= 112 && chosen[j] == 0; --a) {
      if (std::ranges::count(chosen, a) == 0 && isPrimitiveRoot(a, moduli[j])) chosen[j] = a;
    }
    if (chosen[j] == 0) return {};
  }
  return chosen;
}

bool fits(const Moduli& moduli, std::uint32_t m) {
  return std::ranges::all_of(
      moduli, [m](auto other) { return other == 0 || std::gcd(m / 2, other / 2) == 1; });
}

// Takes a set out of the free moduli: the first one, then each next one that fits.
template <class Iterator>
Moduli takeSet(Iterator next, std::set<std::uint32_t>& free) {
  Moduli set{};
  while (set.back() == 0) {
    const std::uint32_t m = *next++;
    if (!fits(set, m)) continue;
    Moduli larger = set;
    larger.back() = m;
    std::ranges::sort(larger, std::greater{});
    if (multipliersOf(larger)) set = larger;
  }
  for (const std::uint32_t m : set) free.erase(m);
  return set;
}

}  // namespace

int main() {
  std::set<std::uint32_t> free;
  for (std::uint32_t m = kSmallest; m <= kLargest; ++m) {
    if (primeFactors(m).front() == m) free.insert(m);
  }

  std::vector<Moduli> sets(kSets);
  for (const KnownSet& known : kKnown) {
    sets[known.number] = known.moduli;
    for (const std::uint32_t m : known.moduli) free.erase(m);
  }
  sets[kTopSet] = takeSet(free.rbegin(), free);
  sets[kBottomSet] = takeSet(free.begin(), free);
  for (Moduli& set : sets) {
    if (set[0] == 0) set = takeSet(free.rbegin(), free);
  }

  std::vector<std::vector<std::uint32_t>> moduli, multipliers;
  std::vector<std::vector<double>> reciprocals;
  for (const Moduli& set : sets) {
    const Multipliers a = multipliersOf(set).value();
    moduli.emplace_back(set.begin(), set.end());
    multipliers.emplace_back(a.begin(), a.end());
    reciprocals.emplace_back();
    for (const std::uint32_t m : set) {
      // 1/m rounded toward zero.
      const double r = 1.0 / m;
      reciprocals.back().push_back(Real(r) * m > 1 ? std::nextafter(r, 0.0) : r);
    }
  }
  for (const KnownSet& known : kKnown) {
    if (multipliersOf(known.moduli) != known.multipliers) return EXIT_FAILURE;
  }
  printRows("RngWhModuli", moduli);
  printRows("RngWhMultipliers", multipliers);
  printRows("RngWhReciprocals", reciprocals);
}
