// For all of datafit/: registers of 16 bytes, for the two loops that the compiler doesn't get
// right. They are no wider on any processor, since the number of partial sums fixes an integral's
// bits.
#pragma once

#include <xmmintrin.h>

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

// i, i + 1, ...
template <class T>
Register<T> indicesFrom(std::int32_t i) {
  if constexpr (kPerRegister<T> == 2) {
    return Register<T>{0, 1} + static_cast<T>(i);
  } else {
    return __builtin_convertvector(Register<std::int32_t>{0, 1, 2, 3} + i, Register<T>);
  }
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
