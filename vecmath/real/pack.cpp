/*
 * Defines the six pack and unpack entries for both element types.
 */
#include "vecmath/real/pack.h"

namespace rud {

RUD_PACK_AND_UNPACK(d);
RUD_PACK_AND_UNPACK(s);

}  // namespace rud
