// For the benchmarks of vector mathematics: our function beside the loop that a caller would write
// instead.
//
//   COMPARE_UNARY(Exp, -20, 20);        in exp.cpp: arguments between these limits
//   PLAIN_UNARY(Exp, std::exp(x))       in plain_exp.cpp, see plain.h
#pragma once

#include <benchmark/benchmark.h>

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "bench/each.h"
#include "include/rud/vecmath.h"

namespace bench {

// The length of each array: 32 KB of doubles or 16 KB of floats.
constexpr int kElements = 4096;

// The fixed seed gives our function and the plain loop the same arguments. Drawing in double and
// then converting also lets float and double start from the same sequence.
template <class T>
std::vector<T> uniform(double low, double high, unsigned seed = 1) {
  std::mt19937_64 random(seed);
  std::uniform_real_distribution<double> distribution(low, high);
  std::vector<T> values(kElements);
  for (T& value : values) value = static_cast<T>(distribution(random));
  return values;
}

// Times call() and shows the time of one element.
template <class Call>
bool add(const std::string& name, Call call) {
  // The callable is copied into the registered lambda, because it runs long after this function
  // has returned. The lambda is mutable since the call writes to arrays that it owns.
  benchmark::RegisterBenchmark(name.c_str(), [call](benchmark::State& state) mutable {
    for (auto _ : state) {
      call();
      // Makes the compiler treat the results as read, so that it can't drop the writes to them.
      benchmark::ClobberMemory();
    }
    showEach(state, kElements);
  });
  // Lets a static initialiser chain several registrations with &&.
  return true;
}

template <class T>
bool addUnary(const std::string& name, void (*function)(std::int32_t, const T*, T*), double low,
              double high) {
  // The closure owns its arrays. They are filled at registration, so the random numbers are never
  // part of the time.
  return add(name, [=, x = uniform<T>(low, high), y = std::vector<T>(kElements)]() mutable {
    function(kElements, x.data(), y.data());
  });
}

template <class T>
bool addBinary(const std::string& name, void (*function)(std::int32_t, const T*, const T*, T*),
               double low, double high, double low2, double high2) {
  // The second argument has a seed of its own. With equal limits and one seed both arrays would be
  // identical, and every Sub would give 0 and every Div 1.
  return add(name, [=, x = uniform<T>(low, high), y = uniform<T>(low2, high2, 2),
                    z = std::vector<T>(kElements)]() mutable {
    function(kElements, x.data(), y.data(), z.data());
  });
}

}  // namespace bench

// COMPARE_UNARY(Exp, -20, 20) registers dExp/ours, dExp/plain, sExp/ours and sExp/plain in this
// order. It opens namespace plain to declare the two loops, so it has to stand at global scope,
// and those loops need definitions elsewhere to link. The constant is named after the function,
// here ExpAdded, so a name can be used only once in a file.
#define COMPARE_UNARY(name, ...)                                                  \
  namespace plain {                                                               \
  void d##name(std::int32_t, const double*, double*);                             \
  void s##name(std::int32_t, const float*, float*);                               \
  }                                                                               \
  static const bool name##Added =                                                 \
      bench::addUnary<double>("d" #name "/ours", _qord##name, __VA_ARGS__) &&     \
      bench::addUnary<double>("d" #name "/plain", plain::d##name, __VA_ARGS__) && \
      bench::addUnary<float>("s" #name "/ours", _qors##name, __VA_ARGS__) &&      \
      bench::addUnary<float>("s" #name "/plain", plain::s##name, __VA_ARGS__)

// The same for two arguments, which takes four limits: low and high of the first, then of the
// second.
#define COMPARE_BINARY(name, ...)                                                  \
  namespace plain {                                                                \
  void d##name(std::int32_t, const double*, const double*, double*);               \
  void s##name(std::int32_t, const float*, const float*, float*);                  \
  }                                                                                \
  static const bool name##Added =                                                  \
      bench::addBinary<double>("d" #name "/ours", _qord##name, __VA_ARGS__) &&     \
      bench::addBinary<double>("d" #name "/plain", plain::d##name, __VA_ARGS__) && \
      bench::addBinary<float>("s" #name "/ours", _qors##name, __VA_ARGS__) &&      \
      bench::addBinary<float>("s" #name "/plain", plain::s##name, __VA_ARGS__)
