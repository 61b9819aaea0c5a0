// Logarithms of the small factorials; see random/distributions/factorial.h.
#include "tools/tables/fit.h"

using namespace tables;

int main() {
  std::vector<double> logs;
  Real factorial = 1;
  for (int k = 0; k < 16; factorial *= ++k) logs.push_back(static_cast<double>(logq(factorial)));
  printArray("kLnFactorials", logs);
}
