// Numbers between 0.7 and 1.42 with their logarithms, for the logarithmic functions; see log.h.
#include "tools/tables/fit.h"

using namespace tables;

int main() {
  const Real unit = ldexpq(1, -40);
  const Real ln2High = toMultipleOf(unit, M_LN2q);
  std::vector<std::vector<double>> rows, rests, sumRows;
  for (int i = 0; i < 256; ++i) {
    const int n = i - 150;  // 0 for the row around 1
    const Real middle = 1 + n / (n < 0 ? Real(512) : Real(256));
    // For the row below 1 the reciprocal 1 is near enough, and exact.
    const Real reciprocal = n == -1 ? 1 : toMultipleOf(ldexpq(1, -10), 1 / middle);
    const double c = static_cast<double>(1 / reciprocal);
    // The results of row 1 differ by a factor 3: it is exact where they are small.
    const Real exact = n == 1 ? middle - Real(1) / 1024 : c;
    const Real logarithm = logq(exact) - log1pq((exact - c) * reciprocal);
    const Real high = toMultipleOf(unit, logarithm);
    rows.push_back({static_cast<double>(reciprocal), static_cast<double>(high - 6144 * ln2High)});
    rests.push_back({c, static_cast<double>(logarithm - high - 6144 * (M_LN2q - ln2High))});
    const Real low = -logq(reciprocal) - high - 6144 * (M_LN2q - ln2High);
    sumRows.push_back({rows[i][0], rows[i][1], static_cast<double>(low), 0});
  }
  printRows("kLnRows", rows);
  printRows("kLnRests", rests);
  printRows("kLnSumRows", sumRows);
}
