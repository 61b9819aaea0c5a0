// Where the elementary functions of complex numbers are hard to get right.
#pragma once

#include <cfloat>
#include <cmath>
#include <random>
#include <vector>

#include "tests/support/elements.h"

namespace rud {

// For a real C only the real parts remain. In float, parts far below its range, such as 2^-1000,
// become zero.
template <class C>
std::vector<C> converted(const std::vector<Complex<double>>& all) {
  std::vector<C> result;
  for (const auto z : all) result.push_back(elementOf<C>(z.re, z.im));
  return result;
}

// Ordinary and hard arguments, in all quadrants and with the parts in both orders.
inline std::vector<Complex<double>> hardArguments(int rounds) {
  using Z = Complex<double>;
  std::mt19937_64 random(1);
  const auto between = [&](double a, double b) {
    return std::uniform_real_distribution<double>(a, b)(random);
  };
  const auto binades = [&](double a, double b) { return std::exp2(between(a, b)); };
  // The distance from one is 2^-54 to 2^-1 on either side. At the small end the sum rounds to
  // exactly 1.
  const auto aboutOne = [&] { return 1 + binades(-54, -1) * (random() & 1 ? 1 : -1); };
  std::vector<Z> all;
  for (int i = 0; i < rounds; ++i) {
    const double angle = binades(-27, 0), quarters = std::floor(binades(0, 20));
    // Thirteen kinds per round, among them points near the unit circle, where a logarithm of the
    // modulus cancels, and imaginary parts near multiples of pi/2. The product (1 - cos)(1 + cos)
    // keeps digits that 1 - cos * cos would lose for small angles.
    for (Z z : {Z{between(0, 3), between(0, 3)},
                {between(0, 1.3), between(0, 1.3)},
                {binades(-40, 10), binades(-40, 10)},
                {binades(-1074, 1024), binades(-1074, 1024)},
                {binades(-1074, -1000), binades(-1074, -1000)},
                {aboutOne(), binades(-60, 0)},
                {1, binades(-1074, 0)},
                {between(0, 3), binades(-1074, -20)},
                {binades(-30, 10), 0},
                {std::cos(angle), std::sqrt((1 - std::cos(angle)) * (1 + std::cos(angle)))},
                {binades(-60, 2), quarters * M_PI_2},
                {between(700, 750), between(0, 7)},
                {between(700, 1500), binades(-1074, 0)}}) {
      // Three bits of one draw decide independently on the two signs and on swapping the parts.
      const auto choice = random();
      if (choice & 1) z.re = -z.re;
      if (choice & 2) z.im = -z.im;
      all.push_back(choice & 4 ? z : Z{z.im, z.re});
    }
  }
  return all;
}

// Every pair of values where something changes.
inline std::vector<Complex<double>> specialArguments() {
  // NaN and eleven sizes with both signs, including -0, make 23 values and so 529 pairs.
  std::vector<double> values = {NAN};
  for (const double x :
       {0.0, DBL_TRUE_MIN, 0.5, 1.0, 2.0, 4.0, 600.0, 3000.0, 2e4, DBL_MAX, HUGE_VAL}) {
    values.insert(values.end(), {x, -x});
  }
  std::vector<Complex<double>> all;
  for (const double x : values) {
    for (const double y : values) all.push_back({x, y});
  }
  return all;
}

}  // namespace rud
