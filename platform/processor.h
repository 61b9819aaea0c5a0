// For all rooms: what this processor can do beyond SSE2.
#pragma once

namespace rud {

bool processorHasAes();
bool processorHasRdrand();
bool processorHasAvx2();
bool processorHasAvx512();

}  // namespace rud
