// For integration: where the pieces of a spline end, and the measures of a stretch [a, b] of one.
//
// Every form here is one of four things: b - a, the distances u and v of a and b from the point of
// the piece, or u + v. Integrals in single precision are defined to the last bit, and each form is
// grouped to fix its rounding: simplify none of them. No other file knows about this.
#pragma once

#include <cstddef>
#include <cstdint>

#include "datafit/evaluate.h"

namespace rud {

// A measure that the kind's integral doesn't read may hold anything.
template <class T>
struct Stretch {
  T width, sum = 0, u = 0, v = 0;
};

// Piece k reaches from start(k) to start(k + 1); the first and the last go on without bound.
template <class T, DfKind kKind>
class PieceBounds {
 public:
  explicit PieceBounds(const DFTask& task)
      : points(task), knots_(task), midpoints_(points.uniform && !task.innerCond) {}

  // For every piece but the first.
  T start(std::ptrdiff_t k) const {
    if (kKind != DfKindSubbotin) return points.point(k - (kKind == DfKindStepLeft));
    if (!midpoints_) return knots_[k];
    const T x0 = points.x[0];
    return ((static_cast<T>(k) + static_cast<T>(k - 1)) * points.equalStep + (x0 + x0)) * T(0.5);
  }

  std::int32_t lastPiece() const {
    return points.n - (kKind == DfKindSubbotin || isStep(kKind) ? 1 : 2);
  }

  const Partition<T> points;

 private:
  const Knots<T> knots_;
  const bool midpoints_;
};

// The stretches that an interval is made of. kInParts: it was cut at the ends of the partition,
// because there are callbacks.
template <class T, DfKind kKind, bool kInParts>
class PieceEnds;

template <DfKind kKind, bool kInParts>
class PieceEnds<double, kKind, kInParts> : public PieceBounds<double, kKind> {
 public:
  using PieceBounds<double, kKind>::PieceBounds, PieceBounds<double, kKind>::start;

  Stretch<double> only(std::ptrdiff_t k, double a, double b) const {
    const double c = this->points.point(k), u = a - c, v = b - c;
    return {isStep(kKind) ? b - a : v - u, u + v, u, v};
  }
  Stretch<double> first(std::ptrdiff_t k, double a) const { return only(k, a, start(k + 1)); }
  Stretch<double> whole(std::ptrdiff_t k) const { return last(k, start(k + 1)); }
  Stretch<double> last(std::ptrdiff_t k, double b) const {
    return kKind == DfKindSubbotin ? only(k, start(k), b) : Stretch<double>{b - start(k)};
  }
  Stretch<double> below(double a, double b) const { return only(0, a, b); }
  Stretch<double> above(double a, double b) const { return only(this->lastPiece(), a, b); }
};

template <DfKind kKind, bool kInParts>
class PieceEnds<float, kKind, kInParts> : public PieceBounds<float, kKind> {
 public:
  using PieceBounds<float, kKind>::PieceBounds, PieceBounds<float, kKind>::start;

  // Both ends lie in piece k.
  Stretch<float> only(std::ptrdiff_t k, float a, float b) const {
    const auto [c, g] = origin(k);
    const float u = offset(k, a), v = offset(k, b);
    if (!kOwnForms && !uniform()) return {width1(a, b, c), sum1(a, b, c), u, v};
    if (!kOwnForms) return {b - a, uniformSum(k, a, b), u, v};
    if (!uniform()) return {width2(a, b, c), kLinear ? sum2(b, a, c) : sum3(a, b, c), u, v};
    const float sum = kLinear ? linearSum(a, b, c, g) : -2 * real(k) * h() + sum2(a, b, c);
    return {uniformWidth(a, b, c, g), sum, u, v};
  }

  // From a to the end of piece k.
  Stretch<float> first(std::ptrdiff_t k, float a) const {
    const auto [c, g] = origin(k);
    const float u = offset(k, a);
    if (!uniform()) {
      const float b = start(k + 1), linear = kOwnForms ? sum2(b, a, c) : sum1(a, b, c);
      const float sum = kLinear ? linear : kSubbotin ? sum3(a, b, c) : sum2(a, b, c);
      return {kOwnForms ? width2(a, b, c) : width1(a, b, c), sum, u, b - c};
    }
    if (kSubbotin) return only(k, a, start(k + 1));
    if (kKind == DfKindStepLeft) return {g + (c - a)};
    const float next = real(k + 1) * h(), back = (1 - real(k)) * h();
    const float v = kStepFirst ? ((next - g) + c) - c : h();
    if (!kOwnForms) return {next + (c - a), back + (a - c), u, v};
    const float sum = kLinear ? (((((next - g) - g) + c) - c) + a) - c : back + (((a - c) + c) - c);
    return {((((g + (next - g)) + c) - c) - a) + c, sum, u, v};
  }

  Stretch<float> whole(std::ptrdiff_t k) const {
    if (!kSubbotin) return {uniform() ? h() : start(k + 1) - start(k)};
    const float a = start(k), b = start(k + 1);
    return fromKnot(k, a, b, a, b);
  }

  // From the start of piece k to b.
  Stretch<float> last(std::ptrdiff_t k, float b) const {
    if (kSubbotin) return fromKnot(k, start(k), b, b, start(k));
    if (kKind != DfKindStepLeft) return {offset(k, b)};
    const float c = origin(k).c;
    return {uniform() ? (1 - real(k)) * h() + (((b - c) + c) - c) : width2(start(k), b, c)};
  }

  // Below the partition, and above it.
  Stretch<float> below(float a, float b) const {
    const float c = this->points.x[0];
    return {width1(a, b, c), kLinear ? sum1(a, b, c) : sum2(a, b, c), a - c, b - c};
  }
  Stretch<float> above(float a, float b) const {
    const auto [c, g] = origin(this->points.n - (kSubbotin ? 1 : 2));
    const float u = (a - g) - c, v = (b - g) - c;
    if (!uniform()) return {((b + c) - a) - c, kLinear ? sum2(b, a, c) : sum3(b, a, c), u, v};
    const float sum = kLinear ? linearSum(a, b, c, g) : ((((b - g) - g) + a) - c) - c;
    return {uniformWidth(a, b, c, g), sum, u, v};
  }

 private:
  static constexpr bool kLinear = kKind == DfKindLinear, kSubbotin = kKind == DfKindSubbotin;
  // Whether the part inside has other forms than an interval that was not cut.
  static constexpr bool kOwnForms = kInParts && !kSubbotin && kKind != DfKindStepLeft;
  // Whether distances on a uniform partition lose the steps before they lose x[0].
  static constexpr bool kStepFirst = kOwnForms || kKind == DfKindGeneral;

  static float real(std::ptrdiff_t k) { return static_cast<float>(k); }
  bool uniform() const { return this->points.uniform; }
  float h() const { return this->points.equalStep; }

  // Point k is c + g: x[0] and k steps, or x[k] and nothing.
  struct Origin {
    float c, g;
  };
  Origin origin(std::ptrdiff_t k) const {
    return uniform() ? Origin{this->points.x[0], real(k) * h()} : Origin{this->points.x[k], 0};
  }
  float offset(std::ptrdiff_t k, float s) const {
    const auto [c, g] = origin(k);
    return kStepFirst ? (s - g) - c : (s - c) - g;
  }

  static float width1(float a, float b, float c) { return ((b - a) - c) + c; }
  static float width2(float a, float b, float c) { return ((b - c) - a) + c; }
  static float uniformWidth(float a, float b, float c, float g) {
    return ((((b - g) + g) - c) - a) + c;
  }
  static float sum1(float p, float q, float c) { return ((p + q) - c) - c; }
  static float sum2(float p, float q, float c) { return ((p - c) + q) - c; }
  static float sum3(float p, float q, float c) { return ((p - c) - c) + q; }
  static float linearSum(float a, float b, float c, float g) {
    return ((((b - g) - g) - c) + a) - c;
  }
  float uniformSum(std::ptrdiff_t k, float p, float q) const {
    return -2 * real(k) * h() + sum3(p, q, this->points.x[0]);
  }

  // p and q are a and b in the order in which they are summed.
  Stretch<float> fromKnot(std::ptrdiff_t k, float a, float b, float p, float q) const {
    const float c = origin(k).c, sum = uniform() ? uniformSum(k, p, q) : sum3(p, q, c);
    return {((b - c) + c) - a, sum, offset(k, a), offset(k, b)};
  }
};

}  // namespace rud
