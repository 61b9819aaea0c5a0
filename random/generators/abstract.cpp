// Streams over the caller's own numbers: a ring buffer that the caller's callback refills.

#include "random/generators/abstract.h"

#include <algorithm>
#include <type_traits>

#include "random/streams/stream.h"

namespace rud {
namespace {

// A value as the caller stored it, moved from the stream's interval to that of the call.
struct Unchanged {
  std::uint32_t operator()(std::uint32_t value) const { return value; }
};
template <class T>
struct Rescaled {
  T scale, from, to;
  template <class State>
  Rescaled(const State& state, T a, T b)
      : scale((b - a) / (state.b - state.a)), from(state.a), to(a) {}
  T operator()(T value) const { return (value - from) * scale + to; }
};

template <class State, class T, class Convert>
std::int32_t deliver(State* state, std::int32_t n, T* r, Convert convert) {
  if (!state->buffer) return RngStatusNullArgument;
  if (n <= 0) return RngStatusOk;
  const std::int64_t length = state->length;
  std::int64_t slot = state->position, ready = length - state->freeSlots, missing = n;
  const auto take = [&](std::int64_t count) {
    for (std::int64_t i = 0; i < count; ++i) {
      *r++ = convert(state->buffer[slot]);
      if (++slot == length) slot = 0;
    }
    missing -= count;
    ready -= count;
  };

  std::int64_t end = (slot + ready) % length;  // where the callback goes on
  while (missing > ready) {
    take(ready);
    // Copies: the callback may write over what it is given.
    auto size = static_cast<std::int32_t>(length), most = size;
    auto least = static_cast<std::int32_t>(std::min(length, missing));
    auto first = static_cast<std::int32_t>(end);
    const std::int32_t got =
        state->callback(&state->header, &size, state->buffer, &least, &most, &first);
    if (got < 0 || got > length) return RngStatusAbstractBadCount;
    if (got == 0) return RngStatusAbstractNoData;
    ready = got;
    end = (end + got) % length;
  }
  take(missing);
  state->position = static_cast<std::int32_t>(slot);
  state->freeSlots = static_cast<std::int32_t>(length - ready);
  return RngStatusOk;
}

// params holds the addresses of the length, the buffer and, for real numbers, the interval's ends,
// and the callback.
template <class State>
std::int32_t initialiseRing(std::int32_t method, StreamState* stream, const std::uint32_t* params) {
  const auto seed = [&] {
    auto* state = reinterpret_cast<State*>(stream);
    void* const* given = reinterpret_cast<void* const*>(params);
    state->length = state->freeSlots = *static_cast<const std::int32_t*>(*given++);
    state->position = 0;
    state->buffer = static_cast<decltype(state->buffer)>(*given++);
    if constexpr (!std::is_same_v<State, IAbstractState>) {
      state->a = *static_cast<const decltype(state->a)*>(*given++);
      state->b = *static_cast<const decltype(state->b)*>(*given++);
    }
    state->callback = reinterpret_cast<RngAbstractCallback>(*given);
    return RngStatusOk;
  };
  return initialise(
      method, seed, [] { return RngStatusNoLeapfrog; }, [] { return RngStatusNoSkipAhead; });
}

std::int32_t newRing(StreamState** stream, std::int32_t brngId, std::int32_t words, void** params) {
  std::int32_t row, set;
  const BrngProperties* table = __nepGetBrngBaseOffset(brngId, &row, &set);
  if (const std::int32_t status = __nepAllocateStream(stream, table, brngId, row, set))
    return status;
  return table[row].initStream(RngInitOpSeed, *stream, words,
                               reinterpret_cast<const std::uint32_t*>(params));
}

template <class T>
std::int32_t newRing(StreamState** stream, std::int32_t brngId, std::int32_t n, T* buffer, T a, T b,
                     RngAbstractCallback callback) {
  if (n <= 0 || !buffer || !(a < b) || !callback) return RngStatusInvalidArgument;
  void* params[] = {&n, buffer, &a, &b, reinterpret_cast<void*>(callback)};
  return newRing(stream, brngId, 10, params);
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t __nepiNewAbstractStream(StreamState** stream, int32_t n, uint32_t* buffer,
                                RngAbstractCallback callback) {
  if (n <= 0 || !buffer || !callback) return RngStatusInvalidArgument;
  void* params[] = {&n, buffer, reinterpret_cast<void*>(callback)};
  return newRing(stream, RngIdIAbstract, 6, params);
}
int32_t __nepdNewAbstractStream(StreamState** stream, int32_t n, double* buffer, double a, double b,
                                RngAbstractCallback callback) {
  return newRing(stream, RngIdDAbstract, n, buffer, a, b, callback);
}
int32_t __nepsNewAbstractStream(StreamState** stream, int32_t n, float* buffer, float a, float b,
                                RngAbstractCallback callback) {
  return newRing(stream, RngIdSAbstract, n, buffer, a, b, callback);
}

int32_t __nepBRngiAbstractInitStream(int32_t method, StreamState* stream, int32_t,
                                     const uint32_t* params) {
  return initialiseRing<IAbstractState>(method, stream, params);
}
int32_t __nepBRngdAbstractInitStream(int32_t method, StreamState* stream, int32_t,
                                     const uint32_t* params) {
  return initialiseRing<DAbstractState>(method, stream, params);
}
int32_t __nepBRngsAbstractInitStream(int32_t method, StreamState* stream, int32_t,
                                     const uint32_t* params) {
  return initialiseRing<SAbstractState>(method, stream, params);
}

int32_t __nepiBRngiAbstract(StreamState* stream, int32_t n, uint32_t* r) {
  return deliver(reinterpret_cast<IAbstractState*>(stream), n, r, Unchanged());
}
int32_t __nepdBRngdAbstract(StreamState* stream, int32_t n, double* r, double a, double b) {
  auto* state = reinterpret_cast<DAbstractState*>(stream);
  return deliver(state, n, r, Rescaled<double>(*state, a, b));
}
int32_t __nepsBRngsAbstract(StreamState* stream, int32_t n, float* r, float a, float b) {
  auto* state = reinterpret_cast<SAbstractState*>(stream);
  return deliver(state, n, r, Rescaled<float>(*state, a, b));
}

// A stream delivers only the type of number that it was made over.
int32_t __nepsBRngiAbstract(StreamState*, int32_t, float*, float, float) {
  return RngStatusAbstractWrongType;
}
int32_t __nepdBRngiAbstract(StreamState*, int32_t, double*, double, double) {
  return RngStatusAbstractWrongType;
}
int32_t __nepsBRngdAbstract(StreamState*, int32_t, float*, float, float) {
  return RngStatusAbstractWrongType;
}
int32_t __nepiBRngdAbstract(StreamState*, int32_t, uint32_t*) { return RngStatusAbstractWrongType; }
int32_t __nepdBRngsAbstract(StreamState*, int32_t, double*, double, double) {
  return RngStatusAbstractWrongType;
}
int32_t __nepiBRngsAbstract(StreamState*, int32_t, uint32_t*) { return RngStatusAbstractWrongType; }
