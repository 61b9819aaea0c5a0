// For all vector mathematics: what happens when an element has no ordinary result.
#pragma once

#include <cstdint>
#include <type_traits>

#include "include/rud/vecmath.h"

namespace rud {

template <class T>
using Complex = std::conditional_t<std::is_same_v<T, float>, VecComplexSingle, VecComplexDouble>;

template <class Element>
concept AnyComplex =
    std::is_same_v<Element, Complex<float>> || std::is_same_v<Element, Complex<double>>;

// The precision of an element, real or complex.
template <class Element>
using PartOf =
    std::conditional_t<std::is_same_v<Element, float> || std::is_same_v<Element, Complex<float>>,
                       float, double>;

// Tells the calling thread's status, callback, errno and standard error, as its mode asks, about
// element index of a call. A function of one argument or result passes its array twice. The result
// must be stored already; a callback may replace it.
//
// T: float, double, Complex<float>, Complex<double>.
template <class T>
void ReportError(std::int32_t code, std::int32_t index, const T* a1, const T* a2, T* r1, T* r2,
                 const char* name);

}  // namespace rud
