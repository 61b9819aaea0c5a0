// Quantiles of a stream that comes in portions. The task keeps a summary of each variable.

#include <memory>

#include "core/memory.h"
#include "stats/method.h"
#include "stats/order/quantiles.h"
#include "stats/order/stream_summary.h"

namespace rud {
namespace {

// Ranks have 32 bits.
constexpr Index kLongestStream = INT32_MAX;
// The first s segments hold at least 2^(s + 1) - 2 values.
constexpr int kMostSegments = 32;
// The first segment ends at 3 / accuracy. Finer than this it would take some 20 GB for a variable.
constexpr double kFinestAccuracy = 3.0 / kLongestStream;

// What task.streamState points to, in either precision.
struct State {
  // Every portion must bring this many variables, included or not; slots has one entry for each.
  Index p;
  double accuracy;
  // An accuracy such as 0.25 is equal in both precisions, so it takes this size to keep float data
  // out of blocks of double.
  std::size_t valueSize;
  Index* slots;  // for each variable its number among the included ones, or -1
  Index included;
  Index count;  // observations so far
  // Entries of segments below this number own their memory; the others must not be read.
  int opened;
  struct {
    Segment segment;
    void *blocks, *rows;  // of all included variables
  } segments[kMostSegments];

  // The longest stream that the open segments can take.
  std::int64_t room() const { return opened ? segments[opened - 1].segment.end() : 0; }

  // Both arrays hold one variable after another, by slot. T must be the type of the first call,
  // and the result refers to the segment inside the state.
  template <class T>
  SegmentSummary<T> summary(int s, Index slot) const {
    const auto& [segment, blocks, rows] = segments[s];
    return {segment, static_cast<T*>(blocks) + slot * segment.blockSize,
            static_cast<Tuple<T>*>(rows) + slot * (segment.rows() * segment.levelSize())};
  }
};

template <class T>
State* newState(const SSTask& task, Index p, T accuracy) {
  auto state = Block<State>::takeZeroed(1);
  auto slots = Block<Index>::take(p);
  if (!state || !slots) return nullptr;
  // Slots leave no gaps: if variables 0 and 2 of three are included, they are 0, -1, 1. The
  // numbering relies on the zeroed state.
  for (Index j = 0; j < p; ++j) slots[j] = isIncluded(task, j) ? state->included++ : -1;
  state->p = p;
  state->accuracy = accuracy;
  state->valueSize = sizeof(T);
  state->slots = slots.release();
  return state.release();
}

// Frees from the last segment down, so the first `kept` ones stay as they are. This undoes a
// failed opening as well as clearing a whole state.
void closeSegments(State& state, int kept) {
  while (state.opened > kept) {
    --state.opened;
    rud_serv_deallocate(state.segments[state.opened].blocks);
    rud_serv_deallocate(state.segments[state.opened].rows);
  }
}

void deleteState(State* state) {
  closeSegments(*state, 0);
  rud_serv_deallocate(state->slots);
  rud_serv_deallocate(state);
}

// Makes room for a stream of `count` values.
template <class T>
bool openSegments(State& state, Index count) {
  // Segments adjoin: at accuracy 0.25 they end at 8, 24 and 56, so 30 values need three. After a
  // failure the segments opened here remain, and the caller has to close them.
  while (count > state.room()) {
    if (state.accuracy < kFinestAccuracy) return false;
    const Segment segment =
        Segment::numbered(state.opened, state.room(), static_cast<T>(state.accuracy));
    auto blocks = Block<T>::take(state.included, segment.blockSize);
    auto rows = Block<Tuple<T>>::take(state.included, segment.rows(), segment.levelSize());
    if (!blocks || !rows) return false;
    state.segments[state.opened++] = {segment, blocks.release(), rows.release()};
  }
  return true;
}

// Variables can run in parallel because each writes only to its own share of the segments. The
// common state.count keeps its old value until all are done.
template <class T>
void absorb(State& state, const Variables<T>& data, Threads threads) {
  const Index before = state.count, after = before + data.n, step = data.steps.observation;
  threads.run(data.p, 0, [&](Index j, Index) {
    if (state.slots[j] < 0) return;
    Index count = before;
    for (int s = 0; count < after; ++s) {
      const auto summary = state.summary<T>(s, state.slots[j]);
      // The part of the portion that falls into this segment. With ends at 8 and 24, five values
      // after the first six split into 2 and 3. A segment that was already full gets none. The
      // loop relies on openSegments having made room up to `after`.
      const Index n = summary.segment.taken(after) - summary.segment.taken(before);
      if (n > 0) summary.absorb(count, data.of(j) + (count - before) * step, step, n);
      count += n;
    }
  });
  state.count = after;
}

// Merges all that is kept of a variable into one summary.
template <class T>
class Query {
 public:
  // For a stream of `count` values.
  bool reserve(const State& state, Index count) {
    // The sizes are those after the new portion, so its segments must be open by now, and answer
    // may run only when state.count has reached `count`.
    std::int64_t tuples = 0;
    Index values = 0;
    for (int s = 0; s < state.opened; ++s) {
      tuples += state.segments[s].segment.kept(count);
      // Blocks are sorted one at a time, so the fullest one sets the size.
      values = std::max(values, state.segments[s].segment.inBlock(count));
    }
    merged_ = Block<Tuple<T>>::take(tuples);
    next_ = Block<Tuple<T>>::take(tuples);
    sorted_ = Block<T>::take(values);
    return merged_ && next_ && sorted_;
  }

  void answer(const State& state, Index slot, const T* orders, Index m, T* quantiles) {
    size_ = 0;
    for (int s = 0; s < state.opened; ++s) {
      const auto summary = state.summary<T>(s, slot);
      const Segment& segment = summary.segment;
      // Sorting the block itself could change where it later has its zeros of either sign.
      const Index fill = segment.inBlock(state.count);
      std::copy_n(summary.block, fill, sorted_.get());
      sortAscending(sorted_.get(), fill);
      add(ExactSummary<T>{sorted_.get()}, fill);
      // Each step clears the lowest set bit: 0b101 gives level 0, then level 2. Rows of a level
      // without its bit are unset or left over from earlier merges.
      for (auto levels = segment.occupied(state.count); levels; levels &= levels - 1) {
        add(summary.level(std::countr_zero(levels)), static_cast<Index>(segment.levelSize()));
      }
    }
    for (Index k = 0; k < m; ++k) {
      // At least one tuple is needed here, which holds because advance returns early for an empty
      // stream.
      quantiles[k] = valueAtOrder(merged_.get(), size_, orders[k], state.count);
    }
  }

 private:
  template <class Summary>
  void add(Summary summary, Index size) {
    // The merge needs a second row, since writing into merged_ could overwrite tuples not yet
    // read. An empty block just copies the row across.
    mergeSummaries(summary, size, merged_.get(), size_,
                   [to = next_.get()](Index k, Tuple<T> tuple) { to[k] = tuple; });
    std::swap(merged_, next_);
    size_ += size;
  }

  Block<Tuple<T>> merged_, next_;
  Block<T> sorted_;
  Index size_ = 0;
};

// Takes in the data and writes m estimates a variable. Changes nothing when memory is short.
template <class T>
std::int32_t advance(State& state, const SSTask& task, const Variables<T>& data, Index m,
                     Threads threads) {
  const Index count = state.count + data.n;
  if (state.included == 0 || count == 0) return SsStatusOk;
  const int opened = state.opened;
  Query<T> query;
  // All memory is taken before the first value is absorbed, because absorbing cannot be undone.
  // The query comes second, as it counts the new segments too.
  if (!openSegments<T>(state, count) || (m > 0 && !query.reserve(state, count))) {
    closeSegments(state, opened);
    return SsStatusNoMemory;
  }
  if (data.n > 0) absorb(state, data, threads);
  for (Index slot = 0; m > 0 && slot < state.included; ++slot) {
    // Estimates are laid out by slot: if variables 0 and 2 are included, those of variable 2 start
    // at m. The variables take turns because they share the query's buffers.
    query.answer(state, slot, static_cast<const T*>(task.streamOrders), m,
                 static_cast<T*>(task.streamQuantiles) + slot * m);
  }
  return SsStatusOk;
}

// The first test that fails decides the status. Orders and room for quantiles are required even of
// a call that only absorbs.
template <class T>
std::int32_t checkTask(const SSTask& task, std::uint32_t method, bool& rows) {
  const std::int64_t n = task.observationCountPtr ? integerAt(task, task.observationCountPtr) : -1;
  if (n < 0) return SsStatusBadObservationCount;
  // An empty portion needs no observations and no storage format; rows then keeps the caller's
  // value.
  if (n > 0) {
    if (!task.observations) return SsStatusNullObservations;
    if (const auto status = readStorageBits(task, task.observationStoragePtr, rows)) return status;
  }
  if (!task.streamQuantiles) return SsStatusNullStreamQuantiles;
  if (!task.streamOrders) return SsStatusNullStreamOrders;
  const Index m = orderCountAt(task, task.streamOrderCountPtr);
  if (m < 0) return SsStatusBadStreamOrderCount;
  if (!task.streamParamCountPtr) return SsStatusNullStreamParamCount;
  if (integerAt(task, task.streamParamCountPtr) != 1) return SsStatusBadStreamParamCount;
  if (!areOrders(static_cast<const T*>(task.streamOrders), m)) return SsStatusBadStreamOrderCount;
  if (!task.streamParams) return SsStatusNullStreamParams;
  if (!(method & (SsMethodStreamQuantilesA | SsMethodStreamQuantilesB))) return SsStatusBadMethod;
  const T accuracy = *static_cast<const T*>(task.streamParams);
  // A NaN fails the first comparison and is refused.
  return accuracy > 0 && accuracy <= 1 ? SsStatusOk : SsStatusBadStreamAccuracy;
}

// Whether a call can continue the stream.
template <class T>
std::int32_t checkState(const State& state, const SSTask& task, const Variables<T>& data,
                        T accuracy) {
  if (data.p != state.p) return SsStatusBadDimension;
  if (accuracy != state.accuracy || sizeof(T) != state.valueSize) return SsStatusBadStreamAccuracy;
  if (state.included == 0) return SsStatusBadIndices;
  // Only a variable without a slot is refused. Naming fewer than at first changes nothing, since
  // absorb goes by the slots.
  for (Index j = 0; task.indices && j < data.p; ++j) {
    if (isIncluded(task, j) && state.slots[j] < 0) return SsStatusBadIndices;
  }
  // Subtracting avoids a sum beyond 32 bits, and advance can then add the two counts.
  return data.n > kLongestStream - state.count ? SsStatusBadObservationCount : SsStatusOk;
}

template <class T>
std::int32_t streamQuantiles(SSTask& task, std::uint64_t, std::uint32_t method, Threads threads) {
  bool rows = false;
  if (const auto status = checkTask<T>(task, method, rows)) return status;
  Variables<T> data;
  if (const auto status = readVariables(task, rows, data, 0)) return status;
  const T accuracy = *static_cast<const T*>(task.streamParams);
  const bool answering = method & SsMethodStreamQuantilesA;
  const Index m = answering ? orderCountAt(task, task.streamOrderCountPtr) : 0;

  if (State* const state = static_cast<State*>(task.streamState)) {
    if (const auto status = checkState(*state, task, data, accuracy)) return status;
    return advance(*state, task, data, m, threads);
  }
  // Until it is released, deleteState frees the state on every return, so a failed first call
  // leaves task.streamState null.
  std::unique_ptr<State, void (*)(State*)> state(newState(task, data.p, accuracy), deleteState);
  if (!state) return SsStatusNoMemory;
  if (const auto status = advance(*state, task, data, m, threads)) return status;
  task.streamState = state.release();
  // An earlier stream of this task may have left it there.
  registerCleanup(task, __nepSQuantilesFreeBuffers);
  return SsStatusOk;
}

}  // namespace
}  // namespace rud

RUD_SS_METHOD(StreamQuantiles, streamQuantiles);

void __nepSQuantilesFreeBuffers(SSTask* task) {
  if (!task || !task->streamState) return;
  // The pointer is cleared, so a repeated call does nothing and the next portion starts a new
  // stream.
  rud::deleteState(static_cast<rud::State*>(std::exchange(task->streamState, nullptr)));
}
