// For random/generators: what this processor can do beyond SSE2.
#pragma once

namespace rud {

bool processorHasAes();
bool processorHasRdrand();

}  // namespace rud
