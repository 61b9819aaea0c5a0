/*
 * Maps thread slots directly onto pthread keys.
 */
#include "platform/threadslot.h"

#include <pthread.h>

namespace rud {

std::uint32_t allocateThreadSlot(void (*onThreadEnd)(void* value)) {
  pthread_key_t key;
  return pthread_key_create(&key, onThreadEnd) == 0 ? key : kNoThreadSlot;
}

// pthread_key_delete doesn't call onThreadEnd, so the caller must release values that threads
// still hold.
void freeThreadSlot(std::uint32_t slot) { pthread_key_delete(slot); }

void* threadValue(std::uint32_t slot) { return pthread_getspecific(slot); }

bool setThreadValue(std::uint32_t slot, void* value) {
  return pthread_setspecific(slot, value) == 0;
}

}  // namespace rud
