// For the tables of special functions: polynomials for the pieces of a range.
#pragma once

#include "tools/tables/fit.h"

namespace tables {

struct Piece {
  Real middle, half;

  static Piece between(Real low, Real high) { return {(low + high) / 2, (high - low) / 2}; }
  // From 2^exponent * (1 + part/parts) to the next part.
  static Piece ofBinade(int exponent, int part, int parts) {
    return between(ldexpq(1 + Real(part) / parts, exponent),
                   ldexpq(1 + Real(part + 1) / parts, exponent));
  }
  Real low() const { return middle - half; }
  Real high() const { return middle + half; }
};

// f(middle + u) in powers of u.
inline std::vector<Real> fitFromMiddle(const Function& f, const Piece& piece, int degree) {
  const auto inUnits = [&](Real s) { return f(piece.middle + piece.half * s); };
  std::vector<Real> polynomial = chebyshevFit(inUnits, -1, 1, degree);
  Real power = 1;
  for (Real& c : polynomial) {
    c /= power;
    power *= piece.half;
  }
  return polynomial;
}

template <class T>
void append(std::vector<T>& row, const std::vector<Real>& polynomial) {
  for (const Real c : polynomial) row.push_back(static_cast<T>(c));
}

}  // namespace tables
