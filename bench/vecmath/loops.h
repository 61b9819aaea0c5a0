// For the benchmarks of vector mathematics: the loops that ours are compared with.
#pragma once

#include <cstdint>
#include <span>

namespace bench {

// Each function reads and writes those that it needs, as elements of its own types.
struct Arrays {
  std::int32_t n;
  const void *a, *b;
  void *r, *r2;
};

struct Loop {
  const char* name;  // as ours: dExp
  void (*run)(const Arrays&);
};

// Arguments beside the arrays.
constexpr double kExponent = 2.4, kImaginaryExponent = 0.3;

extern const std::span<const Loop> kPlainLoops;
extern const std::span<const Loop> kSleefLoops16, kSleefLoops32, kSleefLoops64;  // by their bytes

// Once the width is chosen.
void addVectorMathematics();

}  // namespace bench
