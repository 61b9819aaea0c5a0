// For vecmath/frame: the calling thread's errno.
#pragma once

#include <cerrno>

namespace rud {

inline int* errnoAccessor() { return &errno; }

}  // namespace rud
