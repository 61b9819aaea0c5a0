// Regressions by the sweep operator (Goodnight, "A tutorial on the SWEEP operator", 1979).
//
// A model that is swept on some variables holds the regression of the others on them. It is swept
// on all variables once, and for each pattern swept back on the missing ones, which needs only
// their rows. So no pattern inherits the rounding errors of those before it.

#include <algorithm>

#include "stats/missing/missing.h"

namespace rud::missing {
namespace {

// Sweeping back loses as many bits as the pivot lost. If the other variables leave a smaller share
// of some variance than this, every pattern is swept forward from the model itself.
constexpr double kLeastPivotShare = 0x1p-26;

constexpr double kForward = 1, kBack = -1;

// Sweeps the first rows, among which the pivot stands at (row, column).
void sweep(Bordered& a, Index rows, Index row, Index column, double direction) {
  const Index order = a.order();
  double* const pivotRow = a[row];
  const double reciprocal = 1 / pivotRow[column];
  for (Index i = 0; i < rows; ++i) {
    if (i == row) continue;
    double* const other = a[i];
    const double factor = other[column] * reciprocal;
    for (Index j = 0; j < order; ++j) other[j] -= factor * pivotRow[j];
    other[column] = direction * factor;
  }
  for (Index j = 0; j < order; ++j) pivotRow[j] *= direction * reciprocal;
  pivotRow[column] = -reciprocal;
}

void copy(const Bordered& from, Bordered& to) {
  std::copy_n(from[0], from.order() * from.order(), to[0]);
}

}  // namespace

void Regression::setModel(const Bordered& model) {
  copy(model, start_);
  inverted_ = true;
  for (Index k = 1; k < model.order() && inverted_; ++k) {
    inverted_ = start_[k][k] > 0 && start_[k][k] > kLeastPivotShare * model[k][k];
    if (inverted_) sweep(start_, model.order(), k, k, kForward);
  }
  // A pivot knew only the variables before it. Now the diagonal is -1 over what all others leave.
  for (Index k = 1; k < model.order() && inverted_; ++k) {
    inverted_ = -start_[k][k] * model[k][k] * kLeastPivotShare < 1;
  }
  if (!inverted_) copy(model, start_);
}

const Bordered& Regression::sweepToPattern(const Pattern& pattern) {
  const Index order = start_.order(), count = pattern.variableCount;
  const std::int32_t* const lacking = pattern.variables;
  if (inverted_) {
    for (Index r = 0; r < count; ++r) std::copy_n(start_[lacking[r] + 1], order, rows_[r]);
    for (Index r = 0; r < count; ++r) sweep(rows_, count, r, lacking[r] + 1, kBack);
    return rows_;
  }
  copy(start_, rows_);
  for (Index k = 1, r = 0; k < order; ++k) {
    if (r < count && lacking[r] + 1 == k) {
      ++r;
    } else if (rows_[k][k] > 0) {
      sweep(rows_, order, k, k, kForward);
    } else {
      // A constant, or a function of the variables before it: it explains nothing.
      for (Index i = 0; i < order; ++i) rows_[i][k] = 0;
    }
  }
  for (Index r = 0; r < count; ++r) std::copy_n(rows_[lacking[r] + 1], order, rows_[r]);
  return rows_;
}

}  // namespace rud::missing
