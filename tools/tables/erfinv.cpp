// Piecewise polynomials for the inverses of erf, erfc and the normal distribution function.
#include "tools/tables/pieces.h"

using namespace tables;

// The z with erfc(z) = t, 0 < t <= 1, by Newton's method.
static Real inverseErfc(Real t) {
  const bool central = t > 0.5Q;
  Real z = central ? 1 - t : sqrtq(-logq(t));
  for (int i = 0; i < 50; ++i) {
    const Real value = erfcq(z);
    const Real miss = central ? (1 - t) - erfq(z) : value * logq(value / t);
    const Real step = miss * expq(z * z) / M_2_SQRTPIq;
    z += step;
    if (fabsq(step) <= 1e-32Q * z) break;
  }
  return z;
}

// erfinv(x)/x at x = 1 - t, 0 < t < 2: smooth in t, and in ln t near 0.
static Real quotient(Real t) { return inverseErfc(t < 1 ? t : 2 - t) / fabsq(1 - t); }

// A row for each part of these binades of t, the last one being that of 1. There are as many as the
// bits that select one have values, so that no argument leads outside.
template <class MakeRow>
static auto rowsOf(int binades, int parts, MakeRow makeRow) {
  std::vector<decltype(makeRow(Piece{}, 0))> rows;
  for (int exponent = 1 - binades; exponent <= 0; ++exponent) {
    for (int part = 0; part < parts; ++part) {
      rows.push_back(makeRow(Piece::ofBinade(exponent, part, parts), exponent));
    }
  }
  return rows;
}

int main() {
  // 1 - middle, middle, the leading coefficient as a part with 26 bits and the rest, the others.
  const auto doubleRows = [](Real factor) {
    return rowsOf(64, 8, [=](const Piece& piece, int) {
      std::vector<Real> polynomial = fitFromMiddle(quotient, piece, 10);
      for (Real& c : polynomial) c *= factor;
      const Real high = cutToBits(polynomial[0], 26);
      polynomial[0] -= high;
      std::vector<double> row = {double(1 - piece.middle), double(piece.middle), double(high)};
      append(row, polynomial);
      return row;
    });
  };
  printRows("kErfInvRows", doubleRows(1));
  printRows("kNormInvRows", doubleRows(M_SQRT2q));

  // In t itself.
  printRows("kSingleErfInvRows", rowsOf(32, 8, [](const Piece& piece, int) {
              std::vector<double> row;
              append(row, chebyshevFit(quotient, piece.low(), piece.high(), 5));
              return row;
            }));

  // In the distance from the middle as a part of the binade.
  printRows("kQuickErfInvRows", rowsOf(32, 16, [](const Piece& piece, int exponent) {
              std::vector<Real> polynomial = fitFromMiddle(quotient, piece, 3);
              for (int i = 1; i <= 3; ++i) polynomial[i] = ldexpq(polynomial[i], exponent * i);
              std::vector<float> row;
              append(row, polynomial);
              return row;
            }));

  // Where erfc(z) = e^-l: l - z^2 for l from 16 to 1024; first the middle.
  std::vector<std::vector<double>> tail;
  for (int j = 0; j < 24; ++j) {
    const Piece piece = Piece::ofBinade(4 + j / 4, j % 4, 4);
    const auto rest = [](Real l) {
      const Real z = inverseErfc(expq(-l));
      return l - z * z;
    };
    tail.push_back({double(piece.middle)});
    append(tail.back(), fitFromMiddle(rest, piece, 12));
  }
  printRows("kErfcInvTailRows", tail);
}
