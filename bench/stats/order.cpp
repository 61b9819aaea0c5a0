// Order statistics of normal data on one thread.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <random>
#include <string>
#include <vector>

#include "bench/each.h"
#include "bench/stats/plain_order.h"
#include "include/rud/stats.h"

namespace {

// The odd count gives the median a single element, at index 500000. The smaller one is 16 KB of
// floats or 32 KB of doubles.
constexpr std::int32_t kMillion = 1000001, kInCache = 4000;

// A task with every output that is timed here.
template <class T>
struct Sample {
  // The parameters hide the members of the same name and end with the constructor, hence this->p
  // and this->n where an address is handed to the task.
  Sample(std::int32_t p, std::int32_t n) : p(p), n(n), x(p * n), out(p * n) {
    std::mt19937 random(1);
    std::normal_distribution<T> normal;
    for (T& value : x) value = normal(random);
    if constexpr (sizeof(T) == 8) {
      __nepdSSNewTask(&task, &this->p, &this->n, &storage, x.data(), nullptr, nullptr, 0);
    } else {
      __nepsSSNewTask(&task, &this->p, &this->n, &storage, x.data(), nullptr, nullptr, 0);
    }
    // The task is given addresses of this object's own members here and below. They must outlive
    // it, and a Sample must therefore stay where it was built and not be copied.
    task->quantileOrderCountPtr = task->streamOrderCountPtr = task->streamParamCountPtr = &one;
    task->quantileOrders = task->streamOrders = &half;
    task->streamParams = &accuracy;
    task->orderStatStoragePtr = task->sortedStoragePtr = &storage;
    // The outputs share one buffer, since a call asks for one kind of result at a time. Only
    // minimum and maximum are wanted together, so the maximum starts p elements further on.
    task->quantiles = task->streamQuantiles = task->minimum = out.data();
    task->orderStatistics = task->sortedObservations = out.data();
    task->maximum = out.data() + p;
  }
  ~Sample() { __nepSSDeleteTask(&task); }

  using Entry = decltype(&_nepdSSBasic);
  // Both entry points have the same type whatever T is, so an ordinary conditional can choose. A
  // failing call ends the program instead of leaving a meaningless time.
  void run(Entry forDouble, Entry forFloat, std::uint32_t estimates, std::uint32_t method) {
    if ((sizeof(T) == 8 ? forDouble : forFloat)(task, estimates, 0, method, 0, nullptr)) abort();
  }

  // These constants stand before x, out and task because members are initialised in the order of
  // declaration, and the constructor's body already passes their addresses on. A single variable
  // is one run of values and is stored as a row.
  const std::int32_t p, n, one = 1, storage = p == 1 ? SsStorageRows : SsStorageColumns;
  const T half = 0.5, accuracy = 0.001;
  std::vector<T> x, out;
  SSTask* task;
};

template <class T>
std::string named(const std::string& name) {
  return (sizeof(T) == 8 ? "d" : "s") + name;
}

template <class T>
void add(const std::string& name, std::int32_t p, std::int32_t n, void (*call)(Sample<T>&)) {
  // The lambda outlives this function, so it captures by copy. The sample is built only when the
  // benchmark runs, and outside the timed loop.
  benchmark::RegisterBenchmark(named<T>(name).c_str(), [=](benchmark::State& state) {
    Sample<T> sample(p, n);
    for (auto _ : state) call(sample);
    bench::showEach(state, p * n);
  });
}

// So many million values, then their median. Shows what the task holds at the end.
template <class T>
void stream(benchmark::State& state, int portions) {
  // glibc counts blocks from its arenas in uordblks and those mapped on their own in hblkhd. Large
  // buffers are usually mapped, so either number alone could miss them.
  const auto heapBytes = [] {
    return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd);
  };
  Sample<T> s(1, kMillion);
  // Taken after the sample is built, so its data and output don't count.
  const double before = heapBytes();
  for (auto _ : state) {
    // Freed at the start of a pass and not at its end: each pass begins without the values of the
    // one before, and after the last the buffers still exist to be measured.
    __nepSQuantilesFreeBuffers(s.task);
    // The same values are passed again for each portion. All but the last go in with the B method
    // and the last with A: for 10 portions nine times B, then once A; for 1 portion only A.
    for (int k = 1; k <= portions; ++k) {
      s.run(_nepdSSStreamQuantiles, _nepsSSStreamQuantiles, 0,
            k < portions ? SsMethodStreamQuantilesB : SsMethodStreamQuantilesA);
    }
  }
  state.counters["bytes"] = heapBytes() - before;
  bench::showEach(state, portions * kMillion);
}

template <class T>
void addAll() {
  using S = Sample<T>;
  // Both names get the same std::sort loop, so that each of our two functions has a partner under
  // its own name.
  for (const char* name : {"OrderStatistics/plain", "RadixSort/plain"}) {
    add<T>(name, 1, kMillion, [](S& s) { plain::sortedCopy(s.n, s.x.data(), s.out.data()); });
  }
  add<T>("OrderStatistics/ours", 1, kMillion, [](S& s) {
    s.run(_nepdSSQuantiles, _nepsSSQuantiles, SsEstimateOrderStatistics, SsMethodPlain);
  });
  add<T>("RadixSort/ours", 1, kMillion,
         [](S& s) { s.run(_nepdSSSort, _nepsSSSort, 0, SsMethodRadixSort); });
  add<T>("Median/plain", 1, kMillion, [](S& s) { plain::median(s.n, s.x.data(), s.out.data()); });
  add<T>("Median/ours", 1, kMillion, [](S& s) {
    s.run(_nepdSSQuantiles, _nepsSSQuantiles, SsEstimateQuantiles, SsMethodPlain);
  });
  // The number of values stays nearly the same as p grows: 4000 x 1, 1333 x 3, 400 x 10.
  for (const std::int32_t p : {1, 3, 10}) {
    const std::string name = "Minmax/" + std::to_string(p);
    add<T>(name + "/plain", p, kInCache / p,
           [](S& s) { plain::extremes(s.n, s.p, s.x.data(), &s.out[0], &s.out[s.p]); });
    add<T>(name + "/ours", p, kInCache / p, [](S& s) {
      s.run(_nepdSSMinmax, _nepsSSMinmax, SsEstimateMinimum | SsEstimateMaximum, SsMethodPlain);
    });
  }
  for (const int millions : {1, 10, 100}) {
    const std::string name = named<T>("StreamQuantiles/" + std::to_string(millions) + "e6/ours");
    benchmark::RegisterBenchmark(name.c_str(), stream<T>, millions)->Unit(benchmark::kMillisecond);
  }
}

// Static initialisation does the registering, before main parses the arguments.
const bool added = (addAll<double>(), addAll<float>(), true);

}  // namespace
