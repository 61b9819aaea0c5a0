// For every room: the type of places in arrays.
#pragma once

#include <cstddef>

namespace rud {

using Index = std::ptrdiff_t;

}  // namespace rud
