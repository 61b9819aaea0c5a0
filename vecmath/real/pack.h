// For all vector mathematics: elements of any type moved unchanged, bit for bit, between an array
// and places chosen by a stride, a mask or a list of indices.
//
// Strides, masks and indices are 32-bit integers when widthFlag is 1, as it is for the exported
// entries, and 64-bit integers otherwise. Elements move in ascending order: of two that go to the
// same place the later one stays.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "vecmath/frame/kernel.h"

namespace rud {

// By way of integers: an x87 register would change a signalling NaN.
template <class T>
inline void copyBits(T& to, const T& from) {
  std::memcpy(&to, &from, sizeof(T));
}

template <class T>
inline void copyRow(T* to, const T* from, std::int64_t count) {
  std::memmove(to, from, static_cast<std::size_t>(count) * sizeof(T));
}

template <class Loop>
inline void atWidth(std::int32_t widthFlag, std::int64_t n, Loop loop) {
  if (widthFlag == 1) {
    loop(static_cast<std::int32_t>(n), std::int32_t{});
  } else {
    loop(n, std::int64_t{});
  }
}

template <class T>
void packIKernel(std::int64_t n, const T* a, std::int64_t inca, T* y, std::int32_t widthFlag) {
  atWidth(widthFlag, n, [=](std::int64_t count, auto width) {
    const std::ptrdiff_t stride = static_cast<decltype(width)>(inca);
    if (stride == 1 && count > 0) return copyRow(y, a, count);
    for (std::ptrdiff_t i = 0; i < count; ++i) copyBits(y[i], a[i * stride]);
  });
}

template <class T>
void packMKernel(std::int64_t n, const T* a, const void* m, T* y, std::int32_t widthFlag) {
  atWidth(widthFlag, n, [=](std::int64_t count, auto width) {
    const auto* chosen = static_cast<const decltype(width)*>(m);
    // Up to the last chosen element every element may be stored: if it isn't chosen, the next one
    // that is takes its place. So the processor has no branch to guess.
    while (count > 0 && !chosen[count - 1]) --count;
    std::ptrdiff_t k = 0;
#pragma GCC unroll 4
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      copyBits(y[k], a[i]);
      k += chosen[i] != 0;
    }
  });
}

template <class T>
void packVKernel(std::int64_t n, const T* a, const void* ia, T* y, std::int32_t widthFlag) {
  atWidth(widthFlag, n, [=](std::int64_t count, auto width) {
    const auto* index = static_cast<const decltype(width)*>(ia);
    for (std::ptrdiff_t i = 0; i < count; ++i) copyBits(y[i], a[index[i]]);
  });
}

template <class T>
void unpackIKernel(std::int64_t n, const T* a, T* y, std::int64_t incy, std::int32_t widthFlag) {
  atWidth(widthFlag, n, [=](std::int64_t count, auto width) {
    const std::ptrdiff_t stride = static_cast<decltype(width)>(incy);
    if (stride == 1 && count > 0) return copyRow(y, a, count);
    for (std::ptrdiff_t i = 0; i < count; ++i) copyBits(y[i * stride], a[i]);
  });
}

template <class T>
void unpackMKernel(std::int64_t n, const T* a, T* y, const void* m, std::int32_t widthFlag) {
  atWidth(widthFlag, n, [=](std::int64_t count, auto width) {
    const auto* chosen = static_cast<const decltype(width)*>(m);
    std::ptrdiff_t k = 0;
    for (std::ptrdiff_t i = 0; i < count; ++i) {
      if (chosen[i]) copyBits(y[i], a[k++]);
    }
  });
}

template <class T>
void unpackVKernel(std::int64_t n, const T* a, T* y, const void* iy, std::int32_t widthFlag) {
  atWidth(widthFlag, n, [=](std::int64_t count, auto width) {
    const auto* index = static_cast<const decltype(width)*>(iy);
    for (std::ptrdiff_t i = 0; i < count; ++i) copyBits(y[index[i]], a[i]);
  });
}

}  // namespace rud

// The six functions for the elements of one type: RUD_PACK_AND_UNPACK(d); A second argument is the
// type of one more parameter of the entries, which they ignore.
#define RUD_PACK_AND_UNPACK(t, ...)                                        \
  RUD_PACK(t, PackI, packIKernel, std::int64_t, __VA_ARGS__);              \
  RUD_PACK(t, PackM, packMKernel, const std::int32_t*, __VA_ARGS__);       \
  RUD_PACK(t, PackV, packVKernel, const std::int32_t*, __VA_ARGS__);       \
  RUD_UNPACK(t, UnpackI, unpackIKernel, std::int64_t, __VA_ARGS__);        \
  RUD_UNPACK(t, UnpackM, unpackMKernel, const std::int32_t*, __VA_ARGS__); \
  RUD_UNPACK(t, UnpackV, unpackVKernel, const std::int32_t*, __VA_ARGS__)

#define RUD_PACK(t, name, kernel, Places, ...)                          \
  RUD_ONE_KERNEL(t, name, kernel<RUD_TYPE_##t>, VecCostNone,            \
                 (std::int64_t n, const RUD_TYPE_##t* a, Places places, \
                  RUD_TYPE_##t* y __VA_OPT__(, ) __VA_ARGS__),          \
                 (n, a, places, y, 1))
#define RUD_UNPACK(t, name, kernel, Places, ...)                          \
  RUD_ONE_KERNEL(t, name, kernel<RUD_TYPE_##t>, VecCostNone,              \
                 (std::int64_t n, const RUD_TYPE_##t* a, RUD_TYPE_##t* y, \
                  Places places __VA_OPT__(, ) __VA_ARGS__),              \
                 (n, a, y, places, 1))
