// SLEEF's most accurate functions, nearly all of 1 ulp. Compiled once for each width, BYTES.
#include <sleef.h>

#include "bench/vecmath/loops.h"

#if BYTES == 16
// SINGLE(exp, u10) becomes Sleef_expf4_u10sse2: four floats at a time, in the SSE2 version.
#define SINGLE(name, ulps) Sleef_##name##f4_##ulps##sse2
#define DOUBLE(name, ulps) Sleef_##name##d2_##ulps##sse2
// Each width exports its table under its own name, so that the builds can be linked together.
#define LOOPS kSleefLoops16
#elif BYTES == 32
#define SINGLE(name, ulps) Sleef_##name##f8_##ulps##avx2
#define DOUBLE(name, ulps) Sleef_##name##d4_##ulps##avx2
#define LOOPS kSleefLoops32
#else
#define SINGLE(name, ulps) Sleef_##name##f16_##ulps##avx512f
#define DOUBLE(name, ulps) Sleef_##name##d8_##ulps##avx512f
#define LOOPS kSleefLoops64
#endif

namespace bench {
namespace {

// n is a multiple of the lanes.
template <class T, auto kFunction>
void each(const Arrays& arrays) {
  // A vector of BYTES bytes that needs only the alignment of one element, as the arrays may start
  // anywhere. may_alias allows access to arrays of T through it.
  typedef T Lanes __attribute__((vector_size(BYTES), aligned(sizeof(T)), may_alias));
  const Lanes *a = static_cast<const Lanes*>(arrays.a), *b = static_cast<const Lanes*>(arrays.b);
  Lanes *r = static_cast<Lanes*>(arrays.r), *r2 = static_cast<Lanes*>(arrays.r2);
  // i counts vectors, not elements: with 32 bytes and floats, n = 64 makes 8 rounds.
  for (int i = 0, count = arrays.n / (BYTES / sizeof(T)); i < count; ++i) {
    // The signature of kFunction picks the branch at compile time: two arguments, or one argument
    // and a pair as result, or one of each.
    if constexpr (requires { kFunction(a[i], b[i]); }) {
      r[i] = kFunction(a[i], b[i]);
    } else if constexpr (requires { kFunction(a[i]).x; }) {
      const auto pair = kFunction(a[i]);
      // For sincos x is the sine and y the cosine, the same order as in the plain loops.
      r[i] = pair.x;
      r2[i] = pair.y;
    } else {
      r[i] = kFunction(a[i]);
    }
  }
}

// clang-format off
#define REAL(ours, name, ulps) \
  {"s" #ours, each<float, SINGLE(name, ulps)>}, {"d" #ours, each<double, DOUBLE(name, ulps)>}

// The first argument gives the name in the table, the second SLEEF's own: Ln is log there.
const Loop kLoops[] = {
    REAL(Exp, exp, u10),       REAL(Expm1, expm1, u10),   REAL(Ln, log, u10),
    REAL(Log10, log10, u10),   REAL(Log1p, log1p, u10),   REAL(Cbrt, cbrt, u10),
    REAL(Hypot, hypot, u05),   REAL(Pow, pow, u10),       REAL(Sin, sin, u10),
    REAL(Cos, cos, u10),       REAL(SinCos, sincos, u10), REAL(Tan, tan, u10),
    REAL(Asin, asin, u10),     REAL(Acos, acos, u10),     REAL(Atan, atan, u10),
    REAL(Atan2, atan2, u10),   REAL(Sinh, sinh, u10),     REAL(Cosh, cosh, u10),
    REAL(Tanh, tanh, u10),     REAL(Asinh, asinh, u10),   REAL(Acosh, acosh, u10),
    REAL(Atanh, atanh, u10),   REAL(Erf, erf, u10),       REAL(Erfc, erfc, u15),
    REAL(LGamma, lgamma, u10), REAL(TGamma, tgamma, u10),
};
// clang-format on

}  // namespace

// The array is local to this build; only the span carries the name chosen by width.
constinit const std::span<const Loop> LOOPS = kLoops;

}  // namespace bench
