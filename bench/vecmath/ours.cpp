// Our functions and their arguments. Each is timed beside the loops of the same name in plain.cpp
// and sleef.cpp.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <type_traits>
#include <vector>

#include "bench/each.h"
#include "bench/vecmath/loops.h"
#include "include/rud/vecmath.h"
#include "platform/processor.h"

namespace bench {
namespace {

// Counts elements, not numbers: a complex element has two parts, which is why the arrays below are
// twice as long.
constexpr int kElements = 2048;

struct Range {
  double low, high;
};

template <class T>
std::vector<T> uniform(int count, Range range, unsigned seed) {
  std::mt19937_64 random(seed);
  std::uniform_real_distribution<double> distribution(range.low, range.high);
  std::vector<T> values(count);
  for (T& value : values) value = static_cast<T>(distribution(random));
  return values;
}

// The address of results of any type.
struct Result {
  void* address;

  // Becomes whatever pointer type the kernel's parameter has. Const types are excluded, so that a
  // result can't be passed where a kernel expects an input.
  template <class R>
  operator R*() const requires(!std::is_const_v<R>) {
    return static_cast<R*>(address);
  }
};

// A kernel with the arguments that its type asks for.
template <class A, class... Rest>
void call(void (*kernel)(std::int32_t, const A*, Rest...), const Arrays& arrays) {
  const Result r = {arrays.r}, r2 = {arrays.r2};
  const std::int32_t n = arrays.n;
  const auto *a = static_cast<const A*>(arrays.a), *b = static_cast<const A*>(arrays.b);
  // Rest leaves out the count and the first array. One parameter is thus a single result, and six
  // are LinearFrac's second array, four scalars and result. The remaining kernels have two, and
  // the tests below tell them apart by what they accept.
  if constexpr (sizeof...(Rest) == 1) {
    kernel(n, a, r);
  } else if constexpr (sizeof...(Rest) == 6) {
    kernel(n, a, b, 2, 1, 3, 4, r);
  } else if constexpr (requires { kernel(n, a, b, r); }) {
    // Accepted only if the third parameter is a second input, since a pointer to const doesn't
    // convert to a result. Kernels with two results fail here and match the next test.
    kernel(n, a, b, r);
  } else if constexpr (requires { kernel(n, a, r, r2); }) {
    kernel(n, a, r, r2);
  } else if constexpr (std::is_class_v<A>) {
    // The braces build the kernel's complex scalar from its real and imaginary parts.
    kernel(n, a, {kExponent, kImaginaryExponent}, r);
  } else {
    kernel(n, a, kExponent, r);
  }
}

// T is a number, or a part of a complex one. Second arguments of type B come in so many sets.
template <class T, class B = T, int kSets = 1, class Run>
void time(const std::string& name, Range first, Range second, Run run) {
  // The arrays are made inside the lambda, so a benchmark that is filtered out costs no memory.
  // Equal seeds give all the peers of a name the same arguments.
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    const auto a = uniform<T>(2 * kElements, first, 1);
    const auto b = uniform<B>(2 * kElements * kSets, second, 2);
    std::vector<T> r(2 * kElements), r2(kElements);
    unsigned round = 0;
    for (auto _ : state) {
      // Each pass takes the next set of second arguments and starts over after the last. With 128
      // sets the offsets are 0, 2048 and so on up to 260096; with one set the offset stays 0.
      run({kElements, a.data(), &b[round++ % kSets * kElements], r.data(), r2.data()});
      benchmark::ClobberMemory();
    }
    showEach(state, kElements);
  });
}

template <class T, class B = T, int kSets = 1>
void timePeers(const std::string& name, Range first, Range second) {
  // A peer without a loop of this name simply adds nothing.
  const auto add = [&](const char* peer, std::span<const Loop> loops) {
    for (const Loop& loop : loops) {
      if (loop.name == name) time<T, B, kSets>(name + peer, first, second, loop.run);
    }
  };
  add("/plain", kPlainLoops);
  // Picks the loops as wide as our own vectors. vectorBytes is read here, at registration, so it
  // must have its final value by then.
  add("/sleef", rud::vectorBytes == 64   ? kSleefLoops64
                : rud::vectorBytes == 32 ? kSleefLoops32
                                         : kSleefLoops16);
}

// Bit i stands for place i of a kernel table: 2 is binary 010 and selects place 1 alone, 7 is 111
// and selects all three.
enum Accuracies { kHigh = 2, kAll = 7 };  // bits by the places in a table

template <class T, class Kernel>
void compare(const std::string& name, Kernel const (&table)[3], Accuracies accuracies, Range first,
             Range second = {}) {
  // The default range is 0 to 0, which means that the second argument shares the limits of the
  // first.
  if (second.low == second.high) second = first;
  const char* const suffixes[] = {"/LA", "/ours", "/EP"};
  // Ours is registered first, then the other accuracies if they are wanted, then the peers.
  for (const int place : {1, 0, 2}) {
    if (!(accuracies >> place & 1)) continue;
    time<T>(name + suffixes[place], first, second,
            [kernel = table[place]](const Arrays& arrays) { call(kernel, arrays); });
  }
  timePeers<T>(name, first, second);
}

}  // namespace

// Pastes the type letters into the table's name and into the benchmark's: REAL(Exp, ...) uses
// rud_qor_kernel_sExp_ttab for sExp and the d table for dExp. The variadic part is needed because
// the preprocessor splits a range such as {-1, 1} at its comma.
#define COMPARE(s, d, name, ...)                                          \
  compare<float>(#s #name, rud_qor_kernel_##s##name##_ttab, __VA_ARGS__); \
  compare<double>(#d #name, rud_qor_kernel_##d##name##_ttab, __VA_ARGS__)
#define REAL(...) COMPARE(s, d, __VA_ARGS__)
// The letters c and z go with float and double, the types of the parts. Real and imaginary parts
// both lie between -3 and 3, for second arguments too.
#define COMPLEX(name, accuracies) COMPARE(c, z, name, accuracies, {-3, 3})

// kAll: a lower accuracy has a kernel of its own.
void addVectorMathematics() {
  REAL(Abs, kHigh, {-1, 1});
  REAL(Add, kHigh, {1, 2});
  REAL(Sub, kHigh, {1, 2});
  REAL(Mul, kHigh, {1, 2});
  REAL(Div, kHigh, {1, 2});
  REAL(Sqr, kHigh, {1, 2});
  REAL(Inv, kHigh, {1, 2});
  REAL(LinearFrac, kHigh, {1, 2});

  REAL(Floor, kHigh, {-100, 100});
  REAL(Ceil, kHigh, {-100, 100});
  REAL(Trunc, kHigh, {-100, 100});
  REAL(Round, kHigh, {-100, 100});
  REAL(NearbyInt, kHigh, {-100, 100});
  REAL(Rint, kHigh, {-100, 100});
  REAL(Modf, kHigh, {-100, 100});
  REAL(Frac, kHigh, {-100, 100});

  REAL(Exp, kHigh, {-20, 20});
  REAL(Expm1, kHigh, {-2, 2});
  REAL(Ln, kHigh, {0.01, 100});
  REAL(Log10, kHigh, {0.01, 100});
  REAL(Log1p, kHigh, {-0.5, 2});

  REAL(Sqrt, kHigh, {0.001, 1000});
  REAL(InvSqrt, kHigh, {0.001, 1000});
  REAL(Cbrt, kHigh, {-1000, 1000});
  REAL(InvCbrt, kHigh, {-1000, 1000});
  REAL(Pow2o3, kHigh, {-1000, 1000});
  // Contains a square root, so its arguments are positive, unlike those of Pow2o3 and the cube
  // roots.
  REAL(Pow3o2, kHigh, {0.001, 1000});
  REAL(Hypot, kHigh, {-1000, 1000});
  // Positive bases, since a negative one with a fractional exponent gives NaN. The results lie
  // between 1e-10 and 1e10, which a float can hold.
  REAL(Pow, kHigh, {0.1, 10}, {-10, 10});
  REAL(Powx, kHigh, {0.1, 10});

  REAL(Sin, kAll, {-20, 20});
  REAL(Cos, kHigh, {-20, 20});
  REAL(SinCos, kHigh, {-20, 20});
  REAL(Tan, kAll, {-20, 20});
  REAL(Asin, kAll, {-1, 1});
  REAL(Acos, kAll, {-1, 1});
  REAL(Atan, kHigh, {-10, 10});
  REAL(Atan2, kAll, {-10, 10});

  REAL(Sinh, kHigh, {-10, 10});
  REAL(Cosh, kHigh, {-10, 10});
  REAL(Tanh, kHigh, {-5, 5});
  REAL(Asinh, kHigh, {-10, 10});
  REAL(Acosh, kHigh, {1, 10});
  REAL(Atanh, kHigh, {-1, 1});

  REAL(Erf, kHigh, {-3, 3});
  REAL(Erfc, kHigh, {-3, 3});
  REAL(ErfInv, kAll, {-1, 1});
  REAL(ErfcInv, kHigh, {0, 2});
  REAL(CdfNorm, kAll, {-4, 4});
  REAL(CdfNormInv, kHigh, {0, 1});
  REAL(LGamma, kHigh, {0, 50});
  // The largest result is about 33! = 8.7e36, still below the largest float of 3.4e38.
  REAL(TGamma, kHigh, {0, 34});

  COMPLEX(Add, kAll);
  COMPLEX(Sub, kAll);
  COMPLEX(Mul, kHigh);
  COMPLEX(MulByConj, kHigh);
  COMPLEX(Div, kHigh);
  COMPLEX(Conj, kHigh);
  COMPLEX(Abs, kHigh);
  COMPLEX(Arg, kAll);
  COMPLEX(Exp, kHigh);
  COMPLEX(CIS, kHigh);
  COMPLEX(Ln, kAll);
  COMPLEX(Log10, kHigh);
  COMPLEX(Sqrt, kHigh);
  COMPLEX(Pow, kHigh);
  COMPLEX(Powx, kHigh);
  COMPLEX(Sin, kHigh);
  COMPLEX(Cos, kHigh);
  COMPLEX(Tan, kHigh);
  COMPLEX(Asin, kHigh);
  COMPLEX(Acos, kHigh);
  COMPLEX(Atan, kHigh);
  COMPLEX(Sinh, kHigh);
  COMPLEX(Cosh, kHigh);
  COMPLEX(Tanh, kHigh);
  COMPLEX(Asinh, kHigh);
  COMPLEX(Acosh, kHigh);
  COMPLEX(Atanh, kHigh);

  // Half of the elements, by more masks than the processor can learn.
  time<double, std::int32_t, 128>("dPackM/ours", {0, 1}, {0, 2}, [](const Arrays& arrays) {
    // The masks are integers beside floating-point data, so compare() doesn't fit and the casts
    // are written out. Converting numbers from 0 to 2 to integers gives 0 or 1 with equal chance,
    // hence half of the elements.
    _qordPackM(arrays.n, static_cast<const double*>(arrays.a),
               static_cast<const std::int32_t*>(arrays.b), static_cast<double*>(arrays.r));
  });
  // The peers need the same mask type and number of sets, or they would be timed on other masks.
  timePeers<double, std::int32_t, 128>("dPackM", {0, 1}, {0, 2});
}

}  // namespace bench
