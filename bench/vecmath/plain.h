// For the plain*.cpp files: the loops that a caller would write, in both precisions.
//
//   PLAIN_UNARY(Exp, std::exp(x))
//   PLAIN_BINARY(Pow, std::pow(x, y))
#pragma once

#include <cmath>
#include <cstdint>

// The element is read into x before r[i] is written, so a formula may use x several times even
// when r is a.
#define PLAIN_UNARY_OF(T, name, ...)            \
  void name(std::int32_t n, const T* a, T* r) { \
    for (std::int32_t i = 0; i < n; ++i) {      \
      const T x = a[i];                         \
      r[i] = __VA_ARGS__;                       \
    }                                           \
  }
#define PLAIN_BINARY_OF(T, name, ...)                       \
  void name(std::int32_t n, const T* a, const T* b, T* r) { \
    for (std::int32_t i = 0; i < n; ++i) {                  \
      const T x = a[i], y = b[i];                           \
      r[i] = __VA_ARGS__;                                   \
    }                                                       \
  }

// It opens namespace plain itself, so it belongs at global scope. PLAIN_UNARY(Exp, ...) defines
// plain::sExp and plain::dExp with external linkage; a file that calls them needs matching
// declarations.
#define PLAIN_UNARY(name, ...)                 \
  namespace plain {                            \
  PLAIN_UNARY_OF(float, s##name, __VA_ARGS__)  \
  PLAIN_UNARY_OF(double, d##name, __VA_ARGS__) \
  }
// Both inputs and the result share one element type.
#define PLAIN_BINARY(name, ...)                 \
  namespace plain {                             \
  PLAIN_BINARY_OF(float, s##name, __VA_ARGS__)  \
  PLAIN_BINARY_OF(double, d##name, __VA_ARGS__) \
  }
