/*
 * Keeps the library's dealings with the process in one place, from locking to exit. A lock has no
 * state besides the caller's word, so whoever takes it must also give it back. Messages are looked
 * up by number in a constant table, which threads may read together without a lock.
 */
#include "core/services.h"

#include <sched.h>

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace rud {
namespace {

struct Message {
  int number;
  const char* wording;
};

// The conversions must match what callers pass in type and order: 742 reads an int, then a double.
constexpr Message kMessages[] = {
    {735, "%s: an argument of the call is not valid (number %d)"},
    {736, "%s: an array of the call cannot be accessed"},
    {737, "%s: argument outside the function's domain"},
    {738, "%s: singularity, the exact result is infinite"},
    {739, "%s: overflow, the result is too large for its type"},
    {740, "%s: underflow, the result is too small for its type"},
    {741, "%s: error in an element"},
    {742, "  element %d: argument %.17g"},
    {743, "  element %d: result %.17g"},
    {744, "  element %d: argument %.17g"},
    {745, "  element %d: first result %.17g"},
    {746, "  element %d: second result %.17g"},
    {747, "  element %d: first argument %.17g"},
    {748, "  element %d: second argument %.17g"},
    {749, "  element %d: result %.17g"},
    {750, "  element %d: first argument %.17g"},
    {751, "  element %d: second argument %.17g"},
    {752, "  element %d: first result %.17g"},
    {753, "  element %d: second result %.17g"},
    {760, "vector math: no memory to keep this thread's settings"},
};

}  // namespace

void rud_serv_lock(std::int32_t* word) {
  std::atomic_ref<std::int32_t> lock(*word);
  // A waiter only reads until the word turns 0, which spares the cache line, and yields its
  // processor meanwhile. A thread that locks the same word twice waits for ever.
  while (lock.exchange(1, std::memory_order_acquire) != 0) {
    while (lock.load(std::memory_order_relaxed) != 0) sched_yield();
  }
}

void rud_serv_unlock(std::int32_t* word) {
  // Pairs with the acquire above: the next holder sees what was written under the lock.
  std::atomic_ref<std::int32_t>(*word).store(0, std::memory_order_release);
}

int rud_serv_getenv(const char* name, char* buffer, std::size_t size) {
  const char* value = std::getenv(name);
  const std::size_t length = value ? std::strlen(value) : 0;
  // The terminating zero needs room too: size 8 takes at most 7 characters.
  if (length == 0 || length >= size) return 0;
  std::memcpy(buffer, value, length + 1);
  return static_cast<int>(length);
}

void rud_serv_print(int /*stream*/, int message, int argumentCount, ...) {
  for (const Message& known : kMessages) {
    if (known.number != message) continue;
    // One write a message, so that those of several threads don't mix.
    char line[512];
    std::va_list arguments;
    va_start(arguments, argumentCount);
    // Cuts a text beyond 511 characters.
    std::vsnprintf(line, sizeof line, known.wording, arguments);
    va_end(arguments);
    std::fprintf(stderr, "%s\n", line);
    return;
  }
}

void rud_serv_exit(int code) { std::exit(code); }

}  // namespace rud
