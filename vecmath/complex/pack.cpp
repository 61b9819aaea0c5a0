#include "vecmath/real/pack.h"

namespace rud {

// Unlike the real ones these entries take the kernels' width flag as well, and ignore it.
RUD_PACK_AND_UNPACK(c, std::int32_t);
RUD_PACK_AND_UNPACK(z, std::int32_t);

}  // namespace rud
