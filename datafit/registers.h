// For all of datafit/: registers of 16 bytes, for the few loops that the compiler doesn't get
// right. They are no wider on any processor, since the number of partial sums fixes an integral's
// bits.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>

namespace rud {

template <class T>
struct RegisterOf {
  typedef T Type __attribute__((vector_size(16)));
};
template <class T>
using Register = typename RegisterOf<T>::Type;
template <class T>
constexpr int kPerRegister = 16 / sizeof(T);

template <class T>
Register<T> loadRegister(const T* from) {
  Register<T> lanes;
  std::memcpy(&lanes, from, sizeof lanes);
  return lanes;
}

template <class T>
Register<T> filledWith(T value) {
  return value - Register<T>{};
}

// i, i + 1, ...
template <class T>
Register<T> indicesFrom(std::int32_t i) {
  if constexpr (kPerRegister<T> == 2) {
    return Register<T>{0, 1} + static_cast<T>(i);
  } else {
    return __builtin_convertvector(Register<std::int32_t>{0, 1, 2, 3} + i, Register<T>);
  }
}

// A NaN becomes low.
inline Register<float> clamped(Register<float> v, float low, float high) {
  return _mm_min_ps(_mm_max_ps(v, filledWith(low)), filledWith(high));
}
inline Register<double> clamped(Register<double> v, double low, double high) {
  return _mm_min_pd(_mm_max_pd(v, filledWith(low)), filledWith(high));
}

// A 32-bit integer for each lane. Those of doubles fill the first half of the register.
using Integers = Register<std::int32_t>;
inline Integers truncated(Register<float> v) { return Integers(_mm_cvttps_epi32(v)); }
inline Integers truncated(Register<double> v) { return Integers(_mm_cvttpd_epi32(v)); }
template <class Comparison>
Integers maskOf(Comparison holds) {
  const auto halves = Integers(holds);
  return sizeof holds[0] == 4 ? halves : __builtin_shufflevector(halves, halves, 0, 2, 0, 2);
}

// Stores the first kCount lanes as 32-bit or 64-bit integers. They must not be negative.
template <int kCount, class Integer>
void storeIntegers(Integers v, Integer* to) {
  const Integers wide[] = {__builtin_shufflevector(v, Integers{}, 0, 4, 1, 5),
                           __builtin_shufflevector(v, Integers{}, 2, 6, 3, 7)};
  std::memcpy(to, sizeof(Integer) == 8 ? wide : &v, kCount * sizeof(Integer));
}

// Lane i of columns[j] becomes rows[i * kColumns + j].
template <int kColumns, class T>
void loadColumns(const T* rows, Register<T>* columns) {
  if constexpr (kPerRegister<T> == 4 && kColumns == 4) {
    Register<T> a = loadRegister(rows), b = loadRegister(rows + 4), c = loadRegister(rows + 8),
                d = loadRegister(rows + 12);
    _MM_TRANSPOSE4_PS(a, b, c, d);
    columns[0] = a, columns[1] = b, columns[2] = c, columns[3] = d;
  } else {
    for (int j = 0; j < kColumns; ++j, ++rows) {
      if constexpr (kPerRegister<T> == 2) {
        columns[j] = Register<T>{rows[0], rows[kColumns]};
      } else {
        columns[j] = Register<T>{rows[0], rows[kColumns], rows[2 * kColumns], rows[3 * kColumns]};
      }
    }
  }
}

template <class V>
auto sumAcross(V v) {
  if constexpr (sizeof v == 2 * sizeof v[0]) {
    return v[0] + v[1];
  } else {
    return (v[0] + v[2]) + (v[1] + v[3]);
  }
}

}  // namespace rud
