// Piecewise polynomials for erf and erfc.
#include "tools/tables/pieces.h"

using namespace tables;

using Rows = std::vector<std::vector<double>>;

static Real erfQuotient(Real x) { return x == 0 ? M_2_SQRTPIq : erfq(x) / x; }

// Row j is for the x that round to j/16: erf(x) = base + slope * base + c0 + c1 * u + ... with
// u = x - j/16 and base = min(x, limit). The slope is such that what follows is small.
static Rows erfRows() {
  constexpr int kDegree = 9;
  Rows rows;
  for (int j = 0; j < 128; ++j) {
    const Piece piece = Piece::between((j - 0.5Q) / 16, (j + 0.5Q) / 16);
    std::vector<Real> polynomial;
    if (j == 0) {
      polynomial = fitFromMiddle(erfQuotient, piece, kDegree - 1);
      polynomial.insert(polynomial.begin(), 0);
    } else {
      polynomial = fitFromMiddle(erfq, piece, kDegree);
    }
    double limit = 1, slope = 0;
    if (piece.middle < 0.72Q) {  // base is x
      slope = piece.middle < 0.42Q ? 0.125 : 0;
      polynomial[0] -= (1 + slope) * piece.middle;
      polynomial[1] -= 1 + slope;
    } else if (piece.middle < 6) {
      limit = static_cast<double>(polynomial[0]);
      polynomial[0] -= limit;
    } else {
      polynomial.assign(kDegree + 1, 0);
    }
    rows.push_back({limit, slope});
    append(rows.back(), polynomial);
  }
  return rows;
}

// Row j is for the x that round to j/64: a cubic in x.
static Rows singleErfRows() {
  Rows rows;
  for (int j = 0; j < 256; ++j) {
    const Real low = (j - 0.5Q) / 64, high = (j + 0.5Q) / 64;
    std::vector<Real> polynomial;
    if (j == 0) {
      polynomial = chebyshevFit(erfQuotient, low, high, 2);
      polynomial.insert(polynomial.begin(), 0);
    } else {
      polynomial = chebyshevFit(erfq, low, high, 3);
    }
    rows.emplace_back();
    append(rows.back(), polynomial);
  }
  return rows;
}

// erfc(x) = e^(-x^2) * U(x)
static Real scaledErfc(Real x) { return expq(x * x) * erfcq(x); }

// Row j is for the x where x + 1/2 has j as the last 3 bits of its exponent and the first ones of
// its fraction. The x beyond 27.3 are not asked for.
static Piece erfcPiece(int j, int parts) {
  const int exponent = j / parts < 6 ? std::min(j / parts + 1, 4) : j / parts - 7;
  const Piece piece = Piece::ofBinade(exponent, j % parts, parts);
  return {piece.middle - 0.5Q, piece.half};
}

// Middle, the leading coefficient as a part with 8 bits and the rest, the others.
static Rows erfcRows() {
  Rows rows;
  for (int j = 0; j < 256; ++j) {
    const Piece piece = erfcPiece(j, 32);
    std::vector<Real> polynomial = fitFromMiddle(scaledErfc, piece, 8);
    const Real lead = roundToBits(polynomial[0], 8);
    polynomial[0] -= lead;
    rows.push_back({double(piece.middle), double(lead)});
    append(rows.back(), polynomial);
    rows.back().push_back(0);  // rows have to be aligned
  }
  return rows;
}

// Polynomials in x itself.
static Rows singleErfcRows() {
  Rows rows;
  for (int j = 0; j < 128; ++j) {
    const Piece piece = erfcPiece(j, 16);
    rows.emplace_back();
    append(rows.back(), chebyshevFit(scaledErfc, piece.low(), piece.high(), 5));
  }
  return rows;
}

int main() {
  printRows("kErfRows", erfRows());
  printRows("kSingleErfRows", singleErfRows());
  printRows("kErfcRows", erfcRows());
  printRows("kSingleErfcRows", singleErfcRows());

  // (e^x - 1)/x for |x| <= ln 2 / 512
  std::vector<double> expm1;
  const Function expQuotient = [](Real x) { return x == 0 ? 1 : expm1q(x) / x; };
  append(expm1, chebyshevFit(expQuotient, -M_LN2q / 512, M_LN2q / 512, 3));
  printArray("kExpm1", expm1);
  // 2^x for |x| <= 1/512, over its leading coefficient, which goes into the table of powers
  const std::vector<Real> quadratic = chebyshevFit(exp2q, -1 / 512.0Q, 1 / 512.0Q, 2);
  printValue("kQuadratic0", double(quadratic[0] / quadratic[2]));
  printValue("kQuadratic1", double(quadratic[1] / quadratic[2]));

  // 2^(j/256) = head * e^tail, the head with 45 bits, as its pattern less j/256 in the
  // exponent's unit.
  Rows powers;
  std::vector<double> singlePowers;
  const auto lessExponent = [](Real x, int j) {
    return std::bit_cast<double>(std::bit_cast<std::uint64_t>(static_cast<double>(x)) -
                                 (static_cast<std::uint64_t>(j) << 44));
  };
  for (int j = 0; j < 256; ++j) {
    const Real power = exp2q(Real(j) / 256), head = cutToBits(power, 45);
    powers.push_back({double(logq(power / head)), lessExponent(head, j)});
    singlePowers.push_back(lessExponent(power * quadratic[2], j));
  }
  printRows("kPowerRows", powers);
  printArray("kSinglePowers", singlePowers);
}
