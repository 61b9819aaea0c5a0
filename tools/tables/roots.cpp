// x^(1/3), x^(-1/3) and x^(2/3) at the middle of each of the 64 parts of [1, 2), [2, 4) and [4, 8);
// see cbrt.cpp.
#include "tools/tables/fit.h"

using namespace tables;

constexpr int kParts = 64;

static Real middle(int part) { return 1 + Real(2 * part + 1) / (2 * kParts); }

static void printPower(const char* rowsName, const char* seriesName, const char* singleSeriesName,
                       Real power) {
  // The power of 8^-341 times these numbers, as head * (1 + tail).
  std::vector<std::vector<double>> rows;
  for (int exponent = 0; exponent < 3; ++exponent) {
    for (int part = 0; part < kParts; ++part) {
      const Real exact = powq(ldexpq(middle(part), exponent - 3 * 341), power);
      const double head = static_cast<double>(exact);
      rows.push_back({static_cast<double>(exact / head - 1), head});
    }
  }
  printRows(rowsName, rows);

  // ((1 + t)^power - 1) / t, with |t| at most half a part's width relative to its middle.
  const Real limit = 1 / (2 * kParts * middle(0));
  const auto series = [&](Real t) { return expm1q(power * log1pq(t)) / t; };
  const auto print = [&](const char* name, int degree) {
    printArray(name, converted<double>(chebyshevFit(series, -limit, limit, degree)));
  };
  print(seriesName, 6);
  print(singleSeriesName, 2);
}

int main() {
  std::vector<double> reciprocals;
  for (int part = 0; part < kParts; ++part) {
    reciprocals.push_back(static_cast<double>(1 / middle(part)));
  }
  printArray("kReciprocals", reciprocals);
  printPower("kCbrtRows", "kCbrtSeries", "kCbrtSingle", Real(1) / 3);
  printPower("kInvCbrtRows", "kInvCbrtSeries", "kInvCbrtSingle", Real(-1) / 3);
  printPower("kPow2o3Rows", "kPow2o3Series", "kPow2o3Single", Real(2) / 3);
}
