// For all vector mathematics: the width of the registers that this source is compiled for.
//
// The kernels are compiled for 16, 32 and 64 bytes, see cmake/widths.cmake; all other sources
// for 16.
#pragma once

#ifndef RUD_BYTES
#define RUD_BYTES 16
#endif

namespace rud {

// Before a caller's code runs: with anything in the upper parts of the registers its SSE code may
// be slow. The compiler forgets this around functions that take such registers as arguments.
inline void leaveWideRegisters() {
#if RUD_BYTES > 16
  __builtin_ia32_vzeroupper();
#endif
}

}  // namespace rud
