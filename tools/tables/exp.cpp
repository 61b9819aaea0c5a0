// Powers of two between 1 and 2 for the exponential functions.
#include "tools/tables/fit.h"

using namespace tables;

static double lessExponent(double x, std::uint64_t pattern) {
  return std::bit_cast<double>(std::bit_cast<std::uint64_t>(x) - pattern);
}

int main() {
  // 2^(j/256) = head * (1 + tail). The head is stored as its pattern less j/256 in the exponent's
  // unit: the sum with k + j/256 in that unit is then the pattern of 2^(k + j/256).
  std::vector<std::vector<double>> rows;
  for (int j = 0; j < 256; ++j) {
    const Real power = exp2q(Real(j) / 256);
    const double head = static_cast<double>(power);
    const double tail = static_cast<double>(power / head - 1);
    rows.push_back({tail, lessExponent(head, static_cast<std::uint64_t>(j) << 44)});
  }
  printRows("kExp2Rows", rows);

  // The same for single precision, scaled by a leading coefficient; see exp.h.
  constexpr double kLead = 0x1.ebfba4e02d234p-3;
  std::vector<double> single;
  for (int j = 0; j < 64; ++j) {
    const double entry = static_cast<double>(kLead * exp2q(Real(j) / 64));
    single.push_back(lessExponent(entry, static_cast<std::uint64_t>(j) << 46));
  }
  printArray("kExp2Single", single);
}
