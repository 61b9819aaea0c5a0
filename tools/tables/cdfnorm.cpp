// The tail Q of the normal distribution and its density at evenly spaced nodes, scaled so that no
// value in use is subnormal.
#include "tools/tables/fit.h"

using namespace tables;

static Real tail(Real x) { return erfcq(x * M_SQRT1_2q) / 2; }
static Real density(Real x) { return expq(-x * x / 2) * M_2_SQRTPIq * M_SQRT1_2q / 2; }

// From 0 to the last node with a value that counts; those behind it are 0.
template <class T>
static std::vector<std::vector<T>> nodes(int perUnit, int count, int scale) {
  std::vector<std::vector<T>> rows;
  for (int k = 0; k < count; ++k) {
    const Real x = Real(k) / perUnit;
    rows.push_back(
        {static_cast<T>(ldexpq(tail(x), scale)), static_cast<T>(ldexpq(density(x), scale))});
  }
  rows.push_back({0, 0});
  rows.push_back({0, 0});
  return rows;
}

int main() {
  const auto rows = nodes<double>(128, 4927, 128);
  printRows("kNodes", rows);
  // What the rounded tails lack, in units of the density.
  std::vector<float> rests;
  for (std::size_t k = 0; k < rows.size(); ++k) {
    const Real exact = ldexpq(tail(Real(k) / 128), 128);
    rests.push_back(rows[k][1] ? static_cast<float>((exact - rows[k][0]) / rows[k][1]) : 0);
  }
  printArray("kNodeRests", rests);
  printRows("kSingleNodes", nodes<float>(64, 907, 48));
}
