// For every room: what the library asks of the process around it, memory aside.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rud {

// A lock on a plain word that starts as 0. Held for a few instructions only.
void rud_serv_lock(std::int32_t* word);
void rud_serv_unlock(std::int32_t* word);

class LockScope {
 public:
  explicit LockScope(std::int32_t& word) : word_(&word) { rud_serv_lock(word_); }
  ~LockScope() { rud_serv_unlock(word_); }
  LockScope(const LockScope&) = delete;
  LockScope& operator=(const LockScope&) = delete;

 private:
  std::int32_t* word_;
};

// Copies an environment variable with its terminating zero into the buffer. Returns its length, 0
// when it is unset, empty or too long.
int rud_serv_getenv(const char* name, char* buffer, std::size_t size);

// Prints a numbered message to standard error. The arguments are those its wording asks for: a
// function's name (const char*), then an element's index (int) and its value (double).
void rud_serv_print(int stream, int message, int argumentCount, ...);

[[noreturn]] void rud_serv_exit(int code);

}  // namespace rud
