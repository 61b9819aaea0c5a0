// For every statistic: the way from an exported name to its method.
//
//   template <class T>
//   std::int32_t quantiles(SSTask& task, std::uint64_t estimates, std::uint32_t method,
//                          Threads threads);
//
//   RUD_SS_METHOD(Quantiles, quantiles);      at the end of the file, outside the namespace
#pragma once

#include "core/threads.h"
#include "stats/task_access.h"

// No method reads the high word of its method bits.
#define RUD_SS_METHOD_OF(t, T, name, function)                                                   \
  std::int32_t _nep##t##SS##name(SSTask* task, std::uint32_t estimatesLow,                       \
                                 std::uint32_t estimatesHigh, std::uint32_t methodLow,           \
                                 std::uint32_t, const ThreadServices* services) {                \
    if (!task) return SsStatusNullTask;                                                          \
    return rud::function<T>(*task, std::uint64_t{estimatesHigh} << 32 | estimatesLow, methodLow, \
                            rud::Threads(services));                                             \
  }
#define RUD_SS_METHOD(name, function)         \
  RUD_SS_METHOD_OF(d, double, name, function) \
  RUD_SS_METHOD_OF(s, float, name, function)  \
  static_assert(true)  // takes the semicolon
