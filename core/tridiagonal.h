// For datafit: tridiagonal systems, factored once and solved for any number of right sides.
//
// Gaussian elimination without exchanging rows, which suits matrices with a dominant diagonal. Each
// step waits for the one before, so the processor has time to spare: rows and right sides are asked
// from callables and the unknowns handed to another, whose work then costs next to nothing.
#pragma once

#include <cstddef>

#include "core/memory.h"

namespace rud {

// The factors of unknowns i - 1, i and i + 1 in equation i. Those outside the matrix are ignored.
template <class T>
struct TridiagonalRow {
  T lower, diagonal, upper;
};

template <class T>
class Tridiagonal {
 public:
  // For n equations, also none. False when memory is short.
  explicit Tridiagonal(std::ptrdiff_t n) : n_(n), steps_(Block<Step>::take(n)) {}
  explicit operator bool() const { return static_cast<bool>(steps_); }

  // Asks for row(0), row(1), ... Fails at a pivot that is 0; a NaN is data like any other.
  template <class Rows>
  [[nodiscard]] bool factor(Rows row) {
    T inverse = 0, upper = 0;
    for (std::ptrdiff_t i = 0; i < n_; ++i) {
      const TridiagonalRow<T> r = row(i);
      const T lower = i > 0 ? r.lower : 0, pivot = r.diagonal - lower * upper;
      if (pivot == 0) return false;
      steps_[i].lower = lower * inverse;
      steps_[i].upper = upper = i < n_ - 1 ? r.upper / pivot : 0;
      steps_[i].inverse = inverse = 1 / pivot;
    }
    return true;
  }

  // Asks for side(0), side(1), ..., then calls take(i, unknown i) from the last to the first.
  template <class Sides, class Take>
  void solve(Sides side, Take take) {
    T value = 0;
    for (std::ptrdiff_t i = 0; i < n_; ++i) {
      value = side(i) - steps_[i].lower * value;
      steps_[i].side = value * steps_[i].inverse;
    }
    value = 0;
    for (std::ptrdiff_t i = n_; i-- > 0;) {
      value = steps_[i].side - steps_[i].upper * value;
      take(i, value);
    }
  }

 private:
  struct Step {
    T lower;        // over the pivot of the row before
    T inverse;      // of the row's own pivot
    T upper, side;  // over that pivot
  };

  std::ptrdiff_t n_;
  Block<Step> steps_;
};

}  // namespace rud
