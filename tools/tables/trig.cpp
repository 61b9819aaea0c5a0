// Sines and cosines of 128 points of a turn, and the polynomials between them; see
// vecmath/real/trig.h.
#include "tools/tables/fit.h"

using namespace tables;

// The coefficients of f(r) as a polynomial in r^2, with the best relative error for |r| <= limit.
static std::vector<double> evenFit(const Function& f, Real limit, int degree) {
  const Function ofSquare = [&](Real z) { return f(sqrtq(z)); };
  const Function weight = [&](Real z) { return 1 / ofSquare(z); };
  return converted<double>(minimaxFit(ofSquare, weight, 1e-20Q, limit * limit, degree));
}

int main() {
  std::vector<std::vector<double>> rows;
  for (int j = 0; j < 128; ++j) {
    const Real head = roundToBits(sineOfSteps(j), 12);
    rows.push_back({static_cast<double>(head), static_cast<double>(sineOfSteps(j) - head)});
  }
  rows[0][0] = -0.0;  // added to a sine of -0 it keeps the sign
  // With each sine its cosine.
  for (int j = 0; j < 128; ++j) {
    for (const int part : {0, 1}) rows[j].push_back(rows[(j + 32) % 128][part]);
  }
  printRows("kSines", rows);

  // sin r = r + r^3 * p(r^2) and cos r = 1 + r^2 * q(r^2) between two points.
  constexpr Real kReach = M_PIq / 128 + 1e-5Q;
  // r^3/3! - r^5/5! .. summed from the small end, since sin r - r would lose its digits.
  const auto tail = [](Real r, int first) {
    Real sum = 0;
    for (int k = first + 20; k >= first; k -= 2) sum = -(1 + sum * r * r) / ((k - 1) * k);
    return sum;
  };
  printArray("kSineTail", evenFit([&](Real r) { return tail(r, 3); }, kReach, 2));
  printArray("kCosineTail", evenFit([&](Real r) { return tail(r, 2); }, kReach, 2));

  // Single precision, abs(t) <= 1/2 and a little more: sin(pi t) = t * p(t^2).
  constexpr Real kHalf = 0.5035Q;
  printArray("kSingleSine", evenFit([](Real t) { return sinq(M_PIq * t) / t; }, kHalf, 4));
  // cos(pi t) = (1/4 - t^2) * p(t^2)
  printArray("kSingleCosine",
             evenFit([](Real t) { return cosq(M_PIq * t) / (0.25Q - t * t); }, kHalf, 4));
  // tan(pi/2 t) = t * p(t^2) / q(t^2) for half a quarter turn: q from the continued fraction of the
  // tangent, p fitted to it.
  const std::vector<Real> q = {1, -420 / 945.0Q * powq(M_PI_2q, 2), 15 / 945.0Q * powq(M_PI_2q, 4)};
  printArray("kSingleTangentDivisor", converted<double>(q));
  printArray("kSingleTangent",
             evenFit([&](Real t) { return tanq(M_PI_2q * t) / t * evaluate(q, t * t); }, kHalf, 2));
}
