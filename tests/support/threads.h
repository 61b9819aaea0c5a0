// Two callers' threads: one after the other, and really at once.
#pragma once

#include "include/rud/threads.h"

namespace rud {

// Runs everything on the calling thread, in order; answers one thread.
extern const ThreadServices kSerialThreads;

// Runs bodies on threads of its own. threadCount answers what setThreadCount was last given, 4 at
// first.
extern const ThreadServices kParallelThreads;
void setThreadCount(int count);

}  // namespace rud
