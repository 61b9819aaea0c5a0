// A caller's threads that really run at once, beside the library's own kSerialThreads.
#pragma once

#include "core/threads.h"

namespace rud {

// Runs bodies on threads of its own. threadCount answers what setThreadCount was last given, 4 at
// first.
extern const ThreadServices kParallelThreads;
void setThreadCount(int count);

}  // namespace rud
