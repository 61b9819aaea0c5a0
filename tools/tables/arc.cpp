// Arc tangents of points, and the polynomials of the inverse trigonometric functions.
#include "tools/tables/fit.h"

using namespace tables;

// atan(t) / t = 1 + z * atanSeries(z), z = t^2.
static Real atanSeries(Real z) {
  if (z > 0.01Q) return (atanq(sqrtq(z)) / sqrtq(z) - 1) / z;
  Real sum = 0;
  for (int k = 20; k > 0; --k) sum = (k % 2 ? -1 : 1) / Real(2 * k + 1) + sum * z;
  return sum;
}

// asin(t) / t = 1 + z / 6 + z^2 * asinSeries(z), z = t^2 <= 1/4.
static Real asinSeries(Real z) {
  Real sum = 0, power = 1, coefficient = 0.5Q;
  for (int k = 2; k < 60; ++k, power *= z) {
    coefficient *= Real(2 * k - 1) / (2 * k);
    sum += coefficient / (2 * k + 1) * power;
  }
  return sum;
}

template <class T>
static void printFit(const char* name, const Function& f, const Function& weight, Real last,
                     int degree) {
  printArray(name, converted<T>(minimaxFit(f, weight, 0, last, degree)));
}

// Rows {c, atan c}: first the point 0, then one for each of 2^steps equal parts of the binades from
// 2^-binades to 2^binades, last infinity. c has half the bits of a T, so that its products with
// halves of numbers are exact, and is chosen near the middle of its part for an arc tangent that is
// almost a T.
template <class T>
static void printRows(const char* name, int binades, int steps, int bits, int candidates) {
  std::vector<std::vector<T>> rows = {{0, 0}};
  for (int binade = -binades; binade < binades; ++binade) {
    for (int part = 0; part < 1 << steps; ++part) {
      const Real middle = ldexpq(1 + (part + 0.5Q) / (1 << steps), binade);
      const Real unit = ldexpq(1, binade + 1 - bits);
      Real best = 1;
      std::vector<T> row;
      for (int i = 0; i < candidates; ++i) {
        const Real c = middle + (i % 2 ? -1 : 1) * (i + 1) / 2 * unit;
        const Real angle = atanq(c);
        const T rounded = static_cast<T>(angle);
        const Real error = fabsq(rounded / angle - 1);
        if (error < best) {
          best = error;
          row = {static_cast<T>(c), rounded};
        }
      }
      rows.push_back(row);
    }
  }
  // Not infinity, but the number whose arc tangent is the T nearest pi/2.
  const T right = static_cast<T>(M_PI_2q);
  rows.push_back({static_cast<T>(tanq(right)), right});
  printRows(name, rows);
}

int main() {
  // An error counts by what z and z^2 leave of it; the small constants keep the weights from 0.
  const auto byZ = [](Real z) { return z + 0.05Q; };
  const auto bySquare = [](Real z) { return z * z + 0.002Q; };
  const auto even = [](Real) { return Real(1); };

  printRows<double>("kAtanPoints", 5, 5, 26, 1000);
  printFit<double>("kAtanSeries", atanSeries, even, 0x1p-10Q, 3);
  printRows<float>("kAtanPointsSingle", 4, 4, 12, 40);
  printFit<float>("kAtanSeriesSingle", atanSeries, even, 0x1p-8Q, 1);
  printFit<float>("kAtanSeriesToOne", atanSeries, byZ, 1, 7);

  printFit<double>("kAsinSeries", asinSeries, bySquare, 0.25Q, 11);
  printFit<float>("kAsinSeriesSingle", asinSeries, bySquare, 0.25Q, 4);
}
