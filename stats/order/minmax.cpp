// Minima and maxima, continued from what the outputs hold. A value replaces the one held only if it
// is strictly beyond it: a NaN never does, and a NaN that is held stays.

#include <algorithm>
#include <cstring>

#include "stats/method.h"
#include "stats/order/variables.h"

namespace rud {
namespace {

// Of numbers or of lanes. In this order of operands each is one instruction.
constexpr auto lesser = [](auto x, auto held) { return x < held ? x : held; };
constexpr auto greater = [](auto x, auto held) { return x > held ? x : held; };

// Takes in n values that stand side by side.
template <class T>
void foldRow(const T* x, Index n, T& least, T& most) {
  typedef T Lanes __attribute__((vector_size(16)));
  // Several chains hide the latency of an instruction.
  constexpr Index kLanes = sizeof(Lanes) / sizeof(T), kChains = 4, kPass = kLanes * kChains;
  Index i = 0;
  if (n >= kPass) {
    Lanes low[kChains], high[kChains];
    std::fill_n(low, kChains, least - Lanes{});
    std::fill_n(high, kChains, most - Lanes{});
    for (; i <= n - kPass; i += kPass) {
      for (Index c = 0; c < kChains; ++c) {
        Lanes values;
        std::memcpy(&values, x + i + c * kLanes, sizeof values);
        low[c] = lesser(values, low[c]);
        high[c] = greater(values, high[c]);
      }
    }
    for (Index k = 0; k < kPass; ++k) {
      least = lesser(low[k / kLanes][k % kLanes], least);
      most = greater(high[k / kLanes][k % kLanes], most);
    }
  }
  for (; i < n; ++i) {
    least = lesser(x[i], least);
    most = greater(x[i], most);
  }
}

// Takes in kCount observations of `width` variables that stand side by side.
template <Index kCount, class T>
void foldObservations(const T* x, Index p, Index width, T* __restrict least, T* __restrict most) {
  for (Index j = 0; j < width; ++j) {
    T low = least[j], high = most[j];
    for (Index i = 0; i < kCount; ++i) {
      low = lesser(x[i * p + j], low);
      high = greater(x[i * p + j], high);
    }
    least[j] = low;
    most[j] = high;
  }
}

// Either output may be null. Both extremes are found all the same, for a strip of variables at a
// time: reading the data is what takes the time.
template <class T>
void fold(const SSTask& task, const Variables<T>& data, T* minimum, T* maximum) {
  constexpr Index kStrip = 256, kAtOnce = 4;
  const bool rows = data.steps.observation == 1;
  for (Index first = 0, width; first < data.p; first += width) {
    width = std::min(kStrip, data.p - first);
    T least[kStrip], most[kStrip];
    std::copy_n((minimum ? minimum : maximum) + first, width, least);
    std::copy_n((maximum ? maximum : minimum) + first, width, most);
    if (!rows) {
      const T* const x = data.of(first);
      Index i = 0;
      for (; i <= data.n - kAtOnce; i += kAtOnce) {
        foldObservations<kAtOnce>(x + i * data.p, data.p, width, least, most);
      }
      for (; i < data.n; ++i) foldObservations<1>(x + i * data.p, data.p, width, least, most);
    }
    for (Index j = 0; j < width; ++j) {
      if (!isIncluded(task, first + j)) continue;
      if (rows) foldRow(data.of(first + j), data.n, least[j], most[j]);
      if (minimum) minimum[first + j] = least[j];
      if (maximum) maximum[first + j] = most[j];
    }
  }
}

template <class T>
std::int32_t extremes(SSTask& task, std::uint64_t estimates, std::uint32_t method, Threads) {
  bool rows;
  if (const auto status = readStorageBits(task, task.observationStoragePtr, rows)) return status;
  const bool ofMinimum = estimates & SsEstimateMinimum, ofMaximum = estimates & SsEstimateMaximum;
  if (ofMinimum && !task.minimum) return SsStatusNullMinimum;
  if (ofMaximum && !task.maximum) return SsStatusNullMaximum;
  if (!(method & (SsMethodPlain | SsMethodRunning))) return SsStatusBadMethod;
  if (!ofMinimum && !ofMaximum) return SsStatusOk;
  Variables<T> data;
  if (const auto status = readVariables(task, rows, data, 0)) return status;
  if (data.n > 0) {
    fold(task, data, static_cast<T*>(ofMinimum ? task.minimum : nullptr),
         static_cast<T*>(ofMaximum ? task.maximum : nullptr));
  }
  return SsStatusOk;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(Minmax, extremes);
