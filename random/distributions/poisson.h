// For random/distributions: the fast method of Poisson variates with one mean.
#pragma once

#include <cstdint>

#include "include/rud/random.h"

namespace rud {

std::int32_t __nepiPoissonGaussianTransform(StreamState* stream, std::int32_t n, std::int32_t* r,
                                            double lambda);

}  // namespace rud
