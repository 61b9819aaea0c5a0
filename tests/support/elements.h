// The elements of kernels' arrays, real or complex: comparing and printing them.
#pragma once

#include <array>
#include <cstring>
#include <ostream>
#include <vector>

#include "vecmath/frame/report.h"
#include "vecmath/lanes/bits.h"

// Beside the types, where Google Test finds them.
template <rud::AnyComplex C>
bool operator==(C a, C b) {
  return a.re == b.re && a.im == b.im;
}
template <rud::AnyComplex C>
std::ostream& operator<<(std::ostream& out, C z) {
  return out << '(' << z.re << ", " << z.im << ')';
}

namespace rud {

using ::operator==;
using ::operator<<;

// A real number twice.
template <class T>
std::array<PartOf<T>, 2> partsOf(T x) {
  if constexpr (AnyComplex<T>) {
    return {x.re, x.im};
  } else {
    return {x, x};
  }
}

// A real element takes the first part only.
template <class T>
constexpr T elementOf(double re, double im) {
  if constexpr (AnyComplex<T>) {
    return {static_cast<PartOf<T>>(re), static_cast<PartOf<T>>(im)};
  } else {
    return static_cast<T>(re);
  }
}

template <class T>
bool sameBits(const T& a, const T& b) {
  return std::memcmp(&a, &b, sizeof(T)) == 0;
}

// Part by part the same bits, or NaNs of any kind.
template <class T>
bool alike(T a, T b) {
  const auto same = [](auto x, auto y) { return isNan(x) ? isNan(y) : bits(x) == bits(y); };
  return same(partsOf(a)[0], partsOf(b)[0]) && same(partsOf(a)[1], partsOf(b)[1]);
}

// Every complex number whose parts are among the sizes, with either sign.
template <class T>
std::vector<Complex<T>> grid(std::initializer_list<T> sizes) {
  std::vector<Complex<T>> points;
  for (const T re : sizes) {
    for (const T im : sizes)
      points.insert(points.end(), {{re, im}, {re, -im}, {-re, im}, {-re, -im}});
  }
  return points;
}

}  // namespace rud
