// For vecmath/frame alone: the record that vector mathematics keeps of each thread.
#pragma once

#include <cstdint>

#include "include/rud/vecmath.h"

namespace rud {

struct ThreadState {
  std::uint32_t mode;  // 0: not read yet
  std::int32_t status;
  VecErrorCallback errorCallback;
  const void* inputVectorPointer;
};

// The calling thread's record, made at its first use. Ends the process when there is no memory for
// it.
ThreadState* GetThreadState();

// Loading and unloading of the library and ends of threads, by the reason's number: 1 attaches the
// process, 3 ends a thread, 0 with a null last argument unloads. Returns 0 when attaching fails.
int DllMain(void* instance, std::uint32_t reason, void* reserved);

// The names of the system's numbered messages that the frame prints.
enum {
  VecMessageBadArgument = 735,
  VecMessageAccessError = 736,
  VecMessageDomain = 737,
  VecMessageSingularity = 738,
  VecMessageOverflow = 739,
  VecMessageUnderflow = 740,
  VecMessageOtherStatus = 741,
  VecMessageValueLines = 742,
  VecMessageNoThreadState = 760,
};

}  // namespace rud
