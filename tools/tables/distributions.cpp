// Logarithms for the scalar functions that the distributions use; see
// random/distributions/frame.cpp.
#include "tools/tables/fit.h"

using namespace tables;

int main() {
  std::vector<double> reciprocals, single;
  std::vector<std::vector<double>> rows;
  for (int k = 0; k <= 64; ++k) {
    // 64/(64 + k) to 12 bits behind the point, and its logarithm in two parts.
    const Real r = rintq(Real(4096) * 64 / (64 + k)) / 4096;
    const Real ln = -logq(r), high = cutToBits(ln, 43);
    reciprocals.push_back(static_cast<double>(r));
    rows.push_back({static_cast<double>(high), static_cast<double>(ln - high)});
    single.push_back(static_cast<double>(logq(Real(64 + k) / (k < 32 ? 64 : 128))));
  }
  printArray("kLnReciprocals", reciprocals);
  printRows("kLnRows", rows);
  printArray("kLnSingle", single);
}
