// For vecmath/frame: one pointer for each thread, with word of a thread's end.
#pragma once

#include <cstdint>

namespace rud {

constexpr std::uint32_t kNoThreadSlot = 0xFFFFFFFF;

// onThreadEnd runs on a departing thread that has a value; the slot is then empty already.
// Returns kNoThreadSlot when the system has no slot left.
std::uint32_t allocateThreadSlot(void (*onThreadEnd)(void* value));
void freeThreadSlot(std::uint32_t slot);

void* threadValue(std::uint32_t slot);
bool setThreadValue(std::uint32_t slot, void* value);

}  // namespace rud
