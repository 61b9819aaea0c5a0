// Logarithms to base 2 and what belongs to them, for powers; see vecmath/real/pow.cpp.
#include "tools/tables/fit.h"

using namespace tables;

static Real one(Real) { return 1; }

// The significands from about sqrt(1/2) to twice that, cut into pieces of equally many floats. The
// number 1 lies in a piece of its own, equally far from both ends.
constexpr int kPieces = 128;
constexpr std::uint32_t kPiece = (1 << 23) / kPieces;
constexpr std::uint32_t kFirst = std::bit_cast<std::uint32_t>(1.0f) - kPiece * 74 - kPiece * 2 / 3;

// A number c for each piece, such that c*z - scale is small for all z in it, and the largest
// |c*z - scale|. c has the given number of binary places.
struct Centres {
  std::vector<double> c;
  Real widest = 0;

  Centres(double scale, int places) {
    for (int j = 0; j < kPieces; ++j) {
      const Real from = std::bit_cast<float>(kFirst + j * kPiece);
      const Real to = std::bit_cast<float>(kFirst + (j + 1) * kPiece);
      const Real middle = from <= 1 && 1 < to ? 1 : (from + to) / 2;
      c.push_back(static_cast<double>(ldexpq(rintq(ldexpq(scale / middle, places)), -places)));
      widest = std::max({widest, scale - c[j] * from, c[j] * to - scale});
    }
  }
};

int main() {
  printValue("kFirstPiece", kFirst);

  // Double: log2(z) = log2(1 + w/scale) - log2(c/scale) where w = c*z - scale. With the scale close
  // to log2(e) the series starts w + square*w^2; what is left of these two terms is small.
  constexpr double kScale = 23637.0 / 16384;
  constexpr double kSquare = -89.0 / 256;
  printValue("kScale", kScale);
  printValue("kSquare", kSquare);
  const Centres centres(kScale, 14);
  std::vector<std::vector<double>> rows;
  std::vector<double> tails;
  for (const double c : centres.c) {
    const Real log = -log2q(c / Real(kScale));
    const Real head = ldexpq(rintq(ldexpq(log, 42)), -42);  // exact when an exponent is added
    rows.push_back({c, static_cast<double>(head)});
    tails.push_back(static_cast<double>(log - head));
  }
  printRows("kLog2Rows", rows);
  printArray("kLog2Tails", tails);
  const auto restOfLog = [](Real w) {
    return w == 0 ? M_LOG2Eq / kScale - 1 : (M_LOG2Eq * log1pq(w / kScale) - w) / w - kSquare * w;
  };
  printArray("kLog2Series",
             converted<double>(minimaxFit(restOfLog, one, -centres.widest, centres.widest, 7)));

  // (2^r - 1)/r for the exponential tables with 256 rows.
  const auto exponential = [](Real r) { return r == 0 ? M_LN2q : expm1q(r * M_LN2q) / r; };
  printArray("kExp2Series", converted<double>(minimaxFit(exponential, one, -0x1p-9Q, 0x1p-9Q, 3)));

  // Single: log2(z) = log2(1 + r) - log2(c) where r = c*z - 1.
  const Centres singleCentres(1, 20);
  rows.clear();
  for (const double c : singleCentres.c) rows.push_back({c, static_cast<double>(-log2q(c))});
  printRows("kLog2SingleRows", rows);
  const auto logarithm = [](Real r) { return r == 0 ? M_LOG2Eq : M_LOG2Eq * log1pq(r) / r; };
  printArray("kLog2SingleSeries",
             converted<double>(
                 minimaxFit(logarithm, one, -singleCentres.widest, singleCentres.widest, 3)));

  // 2^(j/128 + r) = (r^2 + kExp2Linear*r + kExp2Constant) * entry j, stored less j/128 in the
  // exponent's unit.
  const auto power = [](Real r) { return exp2q(r); };
  const auto inverse = [](Real r) { return exp2q(-r); };
  const std::vector<Real> quadratic = minimaxFit(power, inverse, -0x1p-8Q, 0x1p-8Q, 2);
  printValue("kExp2Linear", static_cast<double>(quadratic[1] / quadratic[2]));
  printValue("kExp2Constant", static_cast<double>(quadratic[0] / quadratic[2]));
  std::vector<double> powers;
  for (std::uint64_t j = 0; j < 128; ++j) {
    const double entry = static_cast<double>(quadratic[2] * exp2q(Real(j) / 128));
    powers.push_back(std::bit_cast<double>(std::bit_cast<std::uint64_t>(entry) - (j << 45)));
  }
  printArray("kExp2Leads", powers);
}
