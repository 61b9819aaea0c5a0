// Every function of vector mathematics that computes, in every accuracy, behind one signature. The
// build takes their names from the public header, so a new function is tested without being listed.
#pragma once

#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <random>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

#include "include/rud/vecmath.h"
#include "vecmath/lanes/bits.h"

namespace rud {

// T is float or double, also for a complex function: its arrays have two parts for an element.
template <class T>
struct Function {
  std::string name;  // dExp
  int accuracy;      // the place in its table
  // Arguments by value are taken from the numbers.
  std::function<void(std::int32_t n, const T* a, const T* b, const T* numbers, T* r1, T* r2)> call;
  int arguments, results;  // arrays
  bool takesNumbers;

  // Of an element.
  int argumentParts() const { return isReal() || name.ends_with("CIS") ? 1 : 2; }
  int resultParts() const {
    return isReal() || name.ends_with("Abs") || name.ends_with("Arg") ? 1 : 2;
  }
  bool isReal() const { return name[0] == 's' || name[0] == 'd'; }
};

namespace functions {

template <class T>
struct Operands {
  const T* in[2];
  T* out[2];
  const T* numbers;
  int ins = 0, outs = 0;

  template <class Parameter>
  Parameter next() {
    if constexpr (!std::is_pointer_v<Parameter>) {
      numbers += sizeof(Parameter) / sizeof(T);
      return reinterpret_cast<const Parameter*>(numbers)[-1];
    } else if constexpr (std::is_const_v<std::remove_pointer_t<Parameter>>) {
      return reinterpret_cast<Parameter>(in[ins++]);
    } else {
      return reinterpret_cast<Parameter>(out[outs++]);
    }
  }
};

template <class T, class... Parameters>
void add(std::vector<Function<T>>& list, const std::string& name,
         void (*const (&table)[3])(std::int32_t, Parameters...)) {
  if ((name[0] == 's' || name[0] == 'c') != std::is_same_v<T, float>) return;
  constexpr int kArrays = (std::is_pointer_v<Parameters> + ...);
  constexpr int kArguments = (std::is_const_v<std::remove_pointer_t<Parameters>> + ...);
  for (int accuracy = 0; accuracy < 3; ++accuracy) {
    const auto call = [kernel = table[accuracy]](std::int32_t n, const T* a, const T* b,
                                                 const T* numbers, T* r1, T* r2) {
      Operands<T> operands = {{a, b}, {r1, r2}, numbers};
      std::apply(kernel, std::tuple{n, operands.template next<Parameters>()...});
    };
    list.push_back(
        {name, accuracy, call, kArguments, kArrays - kArguments, kArrays < sizeof...(Parameters)});
  }
}

// Those that only move data count in 64 bits.
template <class T, class... Parameters>
void add(std::vector<Function<T>>&, const std::string&,
         void (*const (&)[3])(std::int64_t, Parameters...)) {}

}  // namespace functions

template <class T>
std::vector<Function<T>> allFunctions() {
  std::vector<Function<T>> list;
#define RUD_EACH_FUNCTION(name) functions::add(list, #name, rud_qor_kernel_##name##_ttab);
#include "tests/functions.inc"
#undef RUD_EACH_FUNCTION
  return list;
}

// Numbers that reach every branch of every function: runs of one kind, so that whole registers take
// the same way, and between them runs where all kinds are mixed.
template <class T>
std::vector<T> numbersOfEveryKind(std::size_t count, unsigned seed) {
  using Limits = std::numeric_limits<T>;
  const T special[] = {0,
                       0.5,
                       1,
                       2,
                       3,
                       Limits::denorm_min(),
                       Limits::min() / 2,
                       Limits::min(),
                       Limits::max(),
                       Limits::infinity(),
                       Limits::quiet_NaN()};
  // Where results begin to leave the range.
  const T edges[] = {10,    14.1,  26.6,  35,  38.4,  43,    87.4,  88.7, 89.4,
                     103.9, 127.9, 171.6, 184, 708.4, 709.7, 710.4, 745,  1023.9};
  std::mt19937_64 random(seed);
  const auto upTo = [&](double limit) {
    return static_cast<T>((random() >> 11) * 0x1p-53 * limit);
  };
  const auto ofKind = [&](int kind) -> T {
    switch (kind) {
      case 0:
        return upTo(1);
      case 1:
        return upTo(8);
      case 2:
        return upTo(300);
      case 3:
        return std::floor(upTo(100)) / 2;
      case 4:
        return 1 + std::ldexp(upTo(2) - 1, -static_cast<int>(random() % Limits::digits));
      case 5:
        return std::ldexp(upTo(1), static_cast<int>(random() % 140) - 70);
      case 6:
        return edges[random() % std::size(edges)] + upTo(0.2) - T(0.1);
      case 7:
        return special[random() % std::size(special)];
      default:
        return fromBits<T>(static_cast<BitsOf<T>>(random()) % kInfinityBits<T>);
    }
  };
  std::vector<T> numbers(count);
  for (std::size_t i = 0; i < count; ++i) {
    const int run = i / 50, kind = run % 11;
    const T size = ofKind(kind < 9 ? kind : random() % 9);
    numbers[i] = run % 3 && random() % 2 ? -size : size;
  }
  return numbers;
}

}  // namespace rud
