// For random/distributions: the two methods of Poisson variates with one mean.
#pragma once

#include <cstdint>

#include "include/rud/random.h"

namespace rud {

std::int32_t __nepiPoissonRejection(StreamState* stream, std::int32_t n, std::int32_t* r,
                                    double mu);
std::int32_t __nepiPoissonGaussianTransform(StreamState* stream, std::int32_t n, std::int32_t* r,
                                            double lambda);

}  // namespace rud
