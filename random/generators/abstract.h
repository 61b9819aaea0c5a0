// For random/: the records of streams over the caller's own numbers. They hold addresses, so their
// size depends on the build, and they are never saved.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rud/random.h"

namespace rud {

struct IAbstractState {
  StreamState header;
  std::int32_t length;
  std::int32_t position;   // of the next value to deliver
  std::int32_t freeSlots;  // delivered already and open for the callback
  std::uint32_t* buffer;
  RngAbstractCallback callback;
};

struct DAbstractState {
  StreamState header;
  std::int32_t length, position, freeSlots;
  alignas(8) double a, b;  // the interval of the caller's values
  double* buffer;
  RngAbstractCallback callback;
};

struct SAbstractState {
  StreamState header;
  std::int32_t length, position, freeSlots;
  float a, b;
  float* buffer;
  RngAbstractCallback callback;
};

static_assert(sizeof(void*) == 8 || (sizeof(IAbstractState) == 40 && sizeof(DAbstractState) == 56 &&
                                     sizeof(SAbstractState) == 48));

}  // namespace rud
