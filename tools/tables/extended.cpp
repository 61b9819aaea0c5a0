// The tables of the extended-precision routines in vecmath/complex/scalar. A value is a row of two
// doubles: a head so short that its products and sums there are exact, and the rest.
#include "tools/tables/fit.h"

using namespace tables;

using Row = std::vector<double>;

static Row parts(Real value, Real head) {
  return {static_cast<double>(head), static_cast<double>(value - head)};
}
static Row shortHead(Real value) { return parts(value, roundToBits(value, 32)); }
static Row alignedHead(Real value) { return parts(value, toMultipleOf(0x1p-40Q, value)); }

static void printTable(const char* name, int count, const std::function<Row(int)>& row) {
  std::vector<Row> rows;
  for (int j = 0; j < count; ++j) rows.push_back(row(j));
  printRows(name, rows);
}

int main() {
  printTable("kPowersOfTwo", 256, [](int j) { return shortHead(exp2q(j / 256.0Q)); });
  printArray("kExponentStep", parts(M_LN2q / 256, roundToBits(M_LN2q / 256, 40)));

  printTable("kStepSines", 128, [](int j) { return shortHead(sineOfSteps(j)); });
  // pi/64 to 152 bits. What M_PIq lacks of pi is its sine.
  const Real step = M_PIq / 64, first = roundToBits(step, 44);
  const Real second = roundToBits(step - first, 44);
  printArray("kAngleStep",
             converted<long double>({first, second, (step - first - second) + sinq(M_PIq) / 64}));

  // -ln F, and F: the reciprocal of 1 + j/256 in 11 bits.
  printTable("kLogarithms", 257, [](int j) {
    const Real reciprocal = toMultipleOf(0x1p-11Q, 1 / (1 + j / 256.0Q));
    Row row = alignedHead(logq(1 / reciprocal));
    row.push_back(static_cast<double>(reciprocal));
    return row;
  });

  printTable("kArcTangents", 65, [](int j) { return alignedHead(atanq(j / 64.0Q)); });
}
