// Minima and maxima by the processor's own instructions: the compiler would branch.
#pragma once

#include <emmintrin.h>

namespace rud {

template <class T>
using Pack [[gnu::vector_size(16)]] = T;

// In each lane x where it is strictly beyond `held`; else, also when one is a NaN, `held`.
inline Pack<double> lesser(Pack<double> x, Pack<double> held) { return _mm_min_pd(x, held); }
inline Pack<float> lesser(Pack<float> x, Pack<float> held) { return _mm_min_ps(x, held); }
inline Pack<double> greater(Pack<double> x, Pack<double> held) { return _mm_max_pd(x, held); }
inline Pack<float> greater(Pack<float> x, Pack<float> held) { return _mm_max_ps(x, held); }

}  // namespace rud
