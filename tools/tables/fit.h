// For the programs of this folder: what they share to compute constants in 113-bit arithmetic and
// to print them as C++ that a source file includes.
#pragma once

#include <quadmath.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <vector>

namespace tables {

using Real = __float128;
using Function = std::function<Real(Real)>;

// ---- Parts of a number ----

// x with the given number of significant bits, rounded to nearest or cut.
inline Real roundToBits(Real x, int bits) {
  if (x == 0) return x;
  const int exponent = ilogbq(x) + 1 - bits;
  return ldexpq(rintq(ldexpq(x, -exponent)), exponent);
}
inline Real cutToBits(Real x, int bits) {
  if (x == 0) return x;
  const int exponent = ilogbq(x) + 1 - bits;
  return ldexpq(truncq(ldexpq(x, -exponent)), exponent);
}

inline Real toMultipleOf(Real unit, Real x) { return unit * rintq(x / unit); }

template <class T>
std::vector<T> converted(const std::vector<Real>& values) {
  return {values.begin(), values.end()};
}

// ---- Values that several tables hold ----

// sin(j * pi/64), from the first quarter turn: so the symmetries hold to the last bit.
inline Real sineOfSteps(int j) {
  j &= 127;
  if (j >= 64) return -sineOfSteps(j - 64);
  return sinq(std::min(j, 64 - j) * M_PIq / 64);
}

// ---- Polynomials: coefficients in ascending order ----

inline Real evaluate(const std::vector<Real>& polynomial, Real x) {
  Real sum = 0;
  for (auto c = polynomial.rbegin(); c != polynomial.rend(); ++c) sum = sum * x + *c;
  return sum;
}

// The polynomial through the given points, by divided differences.
inline std::vector<Real> interpolate(const std::vector<Real>& x, std::vector<Real> y) {
  const std::size_t n = x.size();
  for (std::size_t order = 1; order < n; ++order) {
    for (std::size_t i = n - 1; i >= order; --i) y[i] = (y[i] - y[i - 1]) / (x[i] - x[i - order]);
  }
  std::vector<Real> polynomial(n, 0);
  for (std::size_t i = n; i-- > 0;) {
    // polynomial * (t - x[i]) + y[i]
    for (std::size_t k = n - 1; k > 0; --k) {
      polynomial[k] = polynomial[k - 1] - x[i] * polynomial[k];
    }
    polynomial[0] = y[i] - x[i] * polynomial[0];
  }
  return polynomial;
}

// Interpolation at the Chebyshev nodes of [a, b]: close to the best fit, and exact enough for most
// tables.
inline std::vector<Real> chebyshevFit(const Function& f, Real a, Real b, int degree) {
  std::vector<Real> x, y;
  for (int i = 0; i <= degree; ++i) {
    const Real node = cosq(M_PIq * (2 * i + 1) / (2 * degree + 2));
    x.push_back((a + b) / 2 + (b - a) / 2 * node);
    y.push_back(f(x.back()));
  }
  return interpolate(x, y);
}

// The polynomial with the smallest largest weight(t) * |f(t) - p(t)| on [a, b] (Remez). The weight
// 1/f gives the best relative error. Where f is 0 inside [a, b], fit f(t)/t.
inline std::vector<Real> minimaxFit(const Function& f, const Function& weight, Real a, Real b,
                                    int degree) {
  const int unknowns =
      degree + 2;  // coefficients in u = (2t - a - b)/(b - a), and the error's height
  const auto at = [&](Real u) { return (a + b) / 2 + (b - a) / 2 * u; };
  std::vector<Real> extrema(unknowns), solution(unknowns);
  for (int i = 0; i < unknowns; ++i) extrema[i] = -cosq(M_PIq * i / (unknowns - 1));

  for (int round = 0; round < 30; ++round) {
    std::vector<std::vector<Real>> rows(unknowns, std::vector<Real>(unknowns + 1));
    for (int i = 0; i < unknowns; ++i) {
      const Real t = at(extrema[i]);
      Real power = 1;
      for (int k = 0; k <= degree; ++k, power *= extrema[i]) rows[i][k] = power;
      rows[i][degree + 1] = (i % 2 ? -1 : 1) / weight(t);
      rows[i][unknowns] = f(t);
    }
    for (int k = 0; k < unknowns; ++k) {
      int pivot = k;
      for (int i = k + 1; i < unknowns; ++i) {
        if (fabsq(rows[i][k]) > fabsq(rows[pivot][k])) pivot = i;
      }
      std::swap(rows[k], rows[pivot]);
      for (int i = 0; i < unknowns; ++i) {
        if (i == k) continue;
        const Real factor = rows[i][k] / rows[k][k];
        for (int j = k; j <= unknowns; ++j) rows[i][j] -= factor * rows[k][j];
      }
    }
    for (int k = 0; k < unknowns; ++k) solution[k] = rows[k][unknowns] / rows[k][k];

    const std::vector<Real> polynomial(solution.begin(), solution.end() - 1);
    const auto error = [&](Real u) { return weight(at(u)) * (f(at(u)) - evaluate(polynomial, u)); };
    // Each extremum moves to the error's largest value between its neighbours.
    std::vector<Real> moved = extrema;
    for (int i = 0; i < unknowns; ++i) {
      const Real sign = error(extrema[i]) < 0 ? -1 : 1;
      Real low = i ? (extrema[i - 1] + extrema[i]) / 2 : -1;
      Real high = i + 1 < unknowns ? (extrema[i] + extrema[i + 1]) / 2 : 1;
      for (int step = 0; step < 60; ++step) {  // golden section
        const Real width = (high - low) * 0.381966011250105151795413165634Q;
        if (sign * error(low + width) < sign * error(high - width)) {
          low += width;
        } else {
          high -= width;
        }
      }
      moved[i] = (low + high) / 2;
    }
    Real change = 0;
    for (int i = 0; i < unknowns; ++i) change = std::max(change, fabsq(moved[i] - extrema[i]));
    extrema = moved;
    if (change < 1e-14Q) break;
  }

  // From powers of u to powers of t.
  std::vector<Real> polynomial(degree + 1, 0);
  const Real scale = 2 / (b - a), offset = -(a + b) / (b - a);
  for (int k = degree; k >= 0; --k) {
    for (int j = degree; j > 0; --j)
      polynomial[j] = polynomial[j] * offset + polynomial[j - 1] * scale;
    polynomial[0] = polynomial[0] * offset + solution[k];
  }
  return polynomial;
}

// ---- Output ----

inline void print(double x) { std::printf("%a", x); }
inline void print(float x) { std::printf("%af", static_cast<double>(x)); }
inline void print(long double x) { std::printf("%LaL", x); }
inline void print(std::uint64_t x) { std::printf("0x%llxu", static_cast<unsigned long long>(x)); }
inline void print(std::uint32_t x) { std::printf("0x%xu", x); }

inline const char* nameOf(double) { return "double"; }
inline const char* nameOf(float) { return "float"; }
inline const char* nameOf(long double) { return "long double"; }
inline const char* nameOf(std::uint64_t) { return "std::uint64_t"; }
inline const char* nameOf(std::uint32_t) { return "std::uint32_t"; }

template <class T>
void printValue(const char* name, T value) {
  std::printf("constexpr %s %s = ", nameOf(T{}), name);
  print(value);
  std::printf(";\n");
}

template <class T>
void printArray(const char* name, const std::vector<T>& values) {
  std::printf("alignas(16) constexpr %s %s[%zu] = {", nameOf(T{}), name, values.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    std::printf(i % 4 ? " " : "\n  ");
    print(values[i]);
    std::printf(",");
  }
  std::printf("\n};\n");
}

// name[rows][columns]; all rows have the same length.
template <class T>
void printRows(const char* name, const std::vector<std::vector<T>>& rows) {
  std::printf("alignas(64) constexpr %s %s[%zu][%zu] = {\n", nameOf(T{}), name, rows.size(),
              rows.front().size());
  for (const auto& row : rows) {
    std::printf("  {");
    for (const T& value : row) {
      print(value);
      std::printf(", ");
    }
    std::printf("},\n");
  }
  std::printf("};\n");
}

}  // namespace tables
