// For stats and datafit: the caller's threads, or the calling thread alone.
#pragma once

#include <algorithm>
#include <cstdint>

#include "include/rud/threads.h"

namespace rud {

// Runs every body on the calling thread, in order.
inline constexpr ThreadServices kSerialThreads = [] {
  constexpr auto run = [](std::int32_t count, std::int32_t, void* context, ThreadBody body) {
    for (std::int32_t i = 0; i < count; ++i) body(i, 0, 0, context);
  };
  return ThreadServices{
      run, run,
      [](std::int32_t count, void* context, BlockBody body) {
        for (std::int32_t i = 0; i < count; ++i) body(i, i, count, context);
      },
      [](std::int32_t index, std::int32_t worker, std::int32_t reserved, void* context,
         ThreadBody body) { body(index, worker, reserved, context); },
      [] { return 1; }};
}();

// A caller's record may be partial: only the slot that a function here names is called.
class Threads {
 public:
  explicit Threads(const ThreadServices* services)
      : services_(services ? *services : kSerialThreads) {}

  std::int32_t count() const { return std::max(services_.threadCount(), 1); }

  // body(index, worker)
  template <class Body>
  void run(std::int32_t count, std::int32_t threads, Body body) const {
    services_.run(count, threads, &body, call<Body>);
  }
  template <class Body>
  void runGrouped(std::int32_t count, std::int32_t threads, Body body) const {
    services_.runGrouped(count, threads, &body, call<Body>);
  }
  template <class Body>
  void runExclusive(std::int32_t index, std::int32_t worker, Body body) const {
    services_.runExclusive(index, worker, 0, &body, call<Body>);
  }
  // body(block)
  template <class Body>
  void runBlocks(std::int32_t count, Body body) const {
    services_.runBlocks(count, &body, [](std::int32_t block, std::int32_t, std::int32_t, void* b) {
      (*static_cast<Body*>(b))(block);
    });
  }

  // For a method that calls another one.
  const ThreadServices* services() const { return &services_; }

 private:
  template <class Body>
  static void call(std::int32_t index, std::int32_t worker, std::int32_t, void* body) {
    (*static_cast<Body*>(body))(index, worker);
  }

  const ThreadServices& services_;
};

}  // namespace rud
