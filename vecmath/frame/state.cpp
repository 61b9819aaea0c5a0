// The record of each thread, its mode, and how the library comes and goes.
#include "vecmath/frame/state.h"

#include <atomic>
#include <cstring>
#include <string_view>

#include "core/services.h"
#include "platform/heap.h"
#include "platform/threadslot.h"

namespace rud {
namespace {

constexpr char kModeVariable[] = "RUD_QOR_MODE";
// Its upper half is set too, which tells it apart from every 32-bit mode.
constexpr std::uint64_t kNothingUsable = ~std::uint64_t{0};

// Read without a lock once they are set; written under theirs.
constinit std::atomic<std::uint32_t> tlsIndex{kNoThreadSlot};
constinit std::atomic<Heap*> stateHeap{nullptr};
// Constant initialization makes both locks usable before any constructor runs, attachProcess
// included.
constinit std::int32_t TlsSlotLock = 0;
constinit std::int32_t StateHeapLock = 0;

struct Keyword {
  std::string_view text;
  std::uint64_t value;
};

// The first keyword that the text starts with counts.
constexpr Keyword VecModeKeywordTable[] = {
    {"LA", LA},
    {"HA", HA},
    {"EP", EP},
    {"DEFAULT_PRECISION", DEFAULT_PRECISION},
    {"FLOAT_CONSISTENT", FLOAT_CONSISTENT},
    {"DOUBLE_CONSISTEN", DOUBLE_CONSISTEN},
    {"RESTORE", RESTORE},
    {"ERRMODE_IGNORE", ERRMODE_IGNORE},
    {"ERRMODE_ERRNO", ERRMODE_ERRNO},
    {"ERRMODE_STDERR", ERRMODE_STDERR},
    {"ERRMODE_EXCEPT", ERRMODE_EXCEPT},
    {"ERRMODE_CALLBACK", ERRMODE_CALLBACK},
    {"ERRMODE_DEFAULT", ERRMODE_DEFAULT},
};

// Tokens such as QOR_HA, joined by single commas. One that is out of place spoils the whole value.
std::uint64_t ModeFromEnvironment() {
  char buffer[256];
  if (rud_serv_getenv(kModeVariable, buffer, sizeof buffer) <= 0) return kNothingUsable;
  std::uint64_t mode = 0;
  // QOR_HA,QOR_ERRMODE_ERRNO takes two rounds: the first drops QOR_, HA and the comma, the second
  // empties the rest and returns both values joined by OR. A comma at the end leaves an empty rest
  // without the prefix, so the value is unusable.
  for (std::string_view rest = buffer;;) {
    constexpr std::string_view kPrefix = "QOR_";
    if (!rest.starts_with(kPrefix)) return kNothingUsable;
    rest.remove_prefix(kPrefix.size());
    const Keyword* found = nullptr;
    for (const Keyword& keyword : VecModeKeywordTable) {
      // A new keyword that begins with a shorter one must stand before it, or the shorter would
      // match and leave letters where a comma is due.
      if (rest.starts_with(keyword.text)) {
        found = &keyword;
        break;
      }
    }
    if (!found) return kNothingUsable;
    mode |= found->value;
    rest.remove_prefix(found->text.size());
    if (rest.empty()) return mode;
    if (rest[0] != ',') return kNothingUsable;
    rest.remove_prefix(1);
  }
}

void FreeStateBlock(ThreadState* state) { heapFree(stateHeap, state); }

// The second test under the lock is needed because another thread may have made the heap since the
// caller looked; a second heap would overwrite the first.
bool CreateStateHeap() {
  const LockScope lock(StateHeapLock);
  if (!stateHeap.load()) stateHeap = createHeap();
  return stateHeap.load() != nullptr;
}

// The new record is cleared, and its mode of 0 makes the first GetMode read the environment. Null
// means that the heap, the block or the slot failed.
ThreadState* CreateThreadState() {
  if (stateHeap.load() || CreateStateHeap()) {
    if (void* block = heapAllocate(stateHeap, sizeof(ThreadState))) {
      auto* state = static_cast<ThreadState*>(block);
      *state = {};
      if (setThreadValue(tlsIndex, state)) return state;
      // The slot did not take the pointer, so nothing else would hold the block.
      FreeStateBlock(state);
    }
  }
  rud_serv_print(1, VecMessageNoThreadState, 0);
  return nullptr;
}

// Frees the given record, or with null the calling thread's.
void ReleaseThreadState(ThreadState* state) {
  const std::uint32_t index = tlsIndex;
  if (index == kNoThreadSlot) return;
  auto* own = static_cast<ThreadState*>(threadValue(index));
  if (!state) state = own;
  if (!state) return;
  FreeStateBlock(state);
  // Emptied only for the calling thread's own record; otherwise its next GetThreadState would
  // return freed memory.
  if (state == own) setThreadValue(index, nullptr);
}

void onThreadEnd(void* state) { ReleaseThreadState(static_cast<ThreadState*>(state)); }

bool InitTlsIndex() {
  {
    const LockScope lock(TlsSlotLock);
    // Another thread made the slot first. This thread may have no record yet; GetThreadState looks
    // for one next and makes it.
    if (tlsIndex != kNoThreadSlot) return true;
    tlsIndex = allocateThreadSlot(onThreadEnd);
  }
  if (tlsIndex == kNoThreadSlot) {
    rud_serv_print(1, VecMessageNoThreadState, 0);
    return false;
  }
  return CreateThreadState() != nullptr;
}

void ReleaseTlsAndHeap() {
  // The exchange takes the index out before it is given back, so a second call finds nothing to
  // free. The heap below is treated the same way.
  const std::uint32_t index = tlsIndex.exchange(kNoThreadSlot);
  if (index != kNoThreadSlot) freeThreadSlot(index);
  if (Heap* heap = stateHeap.exchange(nullptr)) destroyHeap(heap);
}

// At the end of the process nothing is given back: other threads may still compute.
__attribute__((constructor)) void attachProcess() { DllMain(nullptr, 1, nullptr); }

}  // namespace

int DllMain(void* /*instance*/, std::uint32_t reason, void* reserved) {
  switch (reason) {
    case 1:
      // attachProcess drops this result; if no slot was made, GetThreadState tries again at first
      // use.
      return InitTlsIndex();
    case 3:
      ReleaseThreadState(nullptr);
      break;
    case 0:
      if (!reserved) {
        // Must come before the slot goes, because the record is found through it.
        ReleaseThreadState(nullptr);
        ReleaseTlsAndHeap();
      }
      break;
  }
  return 1;
}

ThreadState* GetThreadState() {
  if (tlsIndex == kNoThreadSlot) InitTlsIndex();
  if (void* state = threadValue(tlsIndex)) return static_cast<ThreadState*>(state);
  if (ThreadState* state = CreateThreadState()) return state;
  // Callers use the record without a test, so null is never returned to them.
  rud_serv_exit(3);
}

}  // namespace rud

using rud::GetThreadState;

uint32_t rud_qor_kernel_GetMode() {
  rud::ThreadState* state = GetThreadState();
  if (state->mode == 0) {
    const std::uint64_t mode = rud::ModeFromEnvironment();
    // A usable text replaces the default whole and is not merged with it, so bits that it does not
    // name stay 0.
    state->mode = VecModeDefault;
    if (mode != rud::kNothingUsable) state->mode = static_cast<std::uint32_t>(mode);
  }
  return state->mode;
}

// Each of the three fields changes only if mode has a bit in it, so one can be set alone but none
// can be set to 0. Bits outside them are ignored. Returns the mode before the change.
uint32_t rud_qor_kernel_SetMode(uint32_t mode) {
  const std::uint32_t old = rud_qor_kernel_GetMode();
  std::uint32_t merged = old;
  for (std::uint32_t field : {VecModeAccuracyMask, VecModeErrorMask, VecModeDenormalMask}) {
    if (mode & field) merged = (merged & ~field) | (mode & field);
  }
  GetThreadState()->mode = merged;
  return old;
}

int32_t rud_qor_kernel_GetTTableIndex() {
  return rud_qor_kernel_GetTTableIndexM(0, rud_qor_kernel_GetMode());
}

// Turns the accuracy field into a place in the KernelTable: 1 gives 0 and 3 gives 2. A field of 0
// gives -1, which is no place in the table.
int32_t rud_qor_kernel_GetTTableIndexM(uint32_t, uint32_t mode) {
  return static_cast<std::int32_t>(mode & VecModeAccuracyMask) - 1;
}

// Returns the new pointer, not the one before. Null turns off the index shift in ReportError.
const void* rud_qor_kernel_SetInterfInputVectorPointer(const void* start) {
  return GetThreadState()->inputVectorPointer = start;
}

int32_t dll_cpu_version() { return 0; }

// The short names are second names of the same functions.
uint32_t _qorGetMode() __attribute__((alias("rud_qor_kernel_GetMode")));
uint32_t _qorSetMode(uint32_t) __attribute__((alias("rud_qor_kernel_SetMode")));
const void* _qorSetInterfInputVectorPointer(const void*)
    __attribute__((alias("rud_qor_kernel_SetInterfInputVectorPointer")));
