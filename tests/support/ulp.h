// Errors in units of the last place, against 113-bit references.
#pragma once

#include <quadmath.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <limits>
#include <random>
#include <utility>
#include <vector>

#include "tests/support/elements.h"

namespace rud {

using Quad = __float128;
using ComplexQuad = __complex128;

// The 113-bit type for an element, and the element in it.
template <class T>
using Exact = std::conditional_t<AnyComplex<T>, ComplexQuad, Quad>;
template <class T>
Exact<T> exactly(T x) {
  if constexpr (AnyComplex<T>) {
    return ComplexQuad{x.re, x.im};
  } else {
    return x;
  }
}

// How far the result is from the exact value, in units of the exact value's last place. 0 for an
// infinity where the exact value rounds to it, and for a NaN where the exact value is one; infinite
// otherwise.
template <class T>
double ulpError(T result, Quad exact) {
  constexpr double kWrong = std::numeric_limits<double>::infinity();
  constexpr int kDigits = std::numeric_limits<T>::digits;
  constexpr int kLowest = std::numeric_limits<T>::min_exponent - 1;
  if (isNan(result) || isnanq(exact)) return isNan(result) && isnanq(exact) ? 0 : kWrong;
  if (isInfinite(result) || isinfq(exact)) {
    const Quad limit = ldexpq(2 - ldexpq(1, -kDigits), std::numeric_limits<T>::max_exponent - 1);
    const bool sameSign = (signbitq(exact) != 0) == isNegative(result);
    return isInfinite(result) && sameSign && fabsq(exact) >= limit ? 0 : kWrong;
  }
  const int exponent = exact == 0 ? kLowest : std::max(ilogbq(exact), kLowest);
  return static_cast<double>(fabsq(ldexpq(Quad(result) - exact, kDigits - 1 - exponent)));
}

// The worse of the two parts, each in units of its own last place.
template <AnyComplex C>
double ulpError(C result, ComplexQuad exact) {
  return std::max(ulpError(result.re, crealq(exact)), ulpError(result.im, cimagq(exact)));
}

// count arguments from first to last (of one sign), spread evenly over the bit patterns, so that
// every binade gets its share; both ends are among them.
template <class T>
std::vector<T> spread(T first, T last, int count, unsigned seed = 1) {
  std::mt19937_64 random(seed);
  const auto low = std::min(magnitudeBits(first), magnitudeBits(last));
  const auto high = std::max(magnitudeBits(first), magnitudeBits(last));
  const BitsOf<T> sign = bits(first) & kSign<T>;
  std::vector<T> values = {first, last};
  const long double step = (static_cast<long double>(high) - low) / count;
  std::uniform_real_distribution<double> within(0, 1);
  for (int i = 0; i < count - 2; ++i) {
    const auto offset =
        static_cast<BitsOf<T>>((i + static_cast<long double>(within(random))) * step);
    values.push_back(fromBits<T>(std::min(low + offset, high) | sign));
  }
  return values;
}

// So many from each of several ranges: spread<double>({{1, 2}, {-1, -1e300}}, 1000).
template <class T>
std::vector<T> spread(std::initializer_list<std::pair<T, T>> ranges, int count) {
  std::vector<T> values;
  for (const auto& [first, last] : ranges) {
    for (const T x : spread(first, last, count)) values.push_back(x);
  }
  return values;
}

// count complex numbers of all four quadrants. The size of each part lies from low to high, spread
// evenly over the bit patterns and independent of the other's.
template <class T>
std::vector<Complex<T>> scattered(T low, T high, int count, unsigned seed = 1) {
  std::mt19937_64 random(seed);
  std::uniform_int_distribution<BitsOf<T>> size(bits(low), bits(high));
  const auto part = [&] { return fromBits<T>(size(random)) * (random() % 2 ? 1 : -1); };
  std::vector<Complex<T>> values(count);
  for (Complex<T>& z : values) z = {part(), part()};
  return values;
}

template <class T>
struct Worst {
  double error = 0;
  T x = {}, y = {};

  void take(double newError, T newX, T newY = {}) {
    if (newError > error) *this = {newError, newX, newY};
  }
};

// The largest error of an entry such as _qordExp or _qorzAbs over the arguments.
template <class T, class R>
Worst<T> worstError(void (*entry)(std::int32_t, const T*, R*),
                    const std::function<Exact<R>(Exact<T>)>& exact,
                    const std::vector<T>& arguments) {
  std::vector<R> results(arguments.size());
  entry(static_cast<std::int32_t>(arguments.size()), arguments.data(), results.data());
  Worst<T> worst;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    worst.take(ulpError(results[i], exact(exactly(arguments[i]))), arguments[i]);
  }
  return worst;
}

template <class T>
Worst<T> worstError(void (*entry)(std::int32_t, const T*, const T*, T*),
                    const std::function<Exact<T>(Exact<T>, Exact<T>)>& exact,
                    const std::vector<T>& x, const std::vector<T>& y) {
  std::vector<T> results(x.size());
  entry(static_cast<std::int32_t>(x.size()), x.data(), y.data(), results.data());
  Worst<T> worst;
  for (std::size_t i = 0; i < x.size(); ++i) {
    worst.take(ulpError(results[i], exact(exactly(x[i]), exactly(y[i]))), x[i], y[i]);
  }
  return worst;
}

// EXPECT_WITHIN(0.51, worstError(...)) names the argument when the bound is broken.
#define EXPECT_WITHIN(bound, ...)                                                          \
  do {                                                                                     \
    const auto worst = __VA_ARGS__;                                                        \
    EXPECT_LE(worst.error, bound) << std::hexfloat << "at " << worst.x << ", " << worst.y; \
  } while (false)

}  // namespace rud
