// Skipping ahead, beside the standard library's way, which runs the generator.
#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "include/rud/random.h"

namespace {

const bool added = [] {
  const struct {
    const char* name;
    std::int32_t id;
  } generators[] = {{"MT19937", RngIdMt19937}, {"SFMT19937", RngIdSfmt19937}};
  for (const auto& g : generators) {
    // Even 2^63 fits the unsigned 64-bit count.
    for (const int log2 : {20, 40, 63}) {
      const std::string name = "random/skip2^" + std::to_string(log2) + "/" + g.name;
      benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
        StreamState* stream;
        __nepNewStreamEx(&stream, g.id, 0, nullptr);
        // The stream is not reset, so each skip starts where the last one ended.
        for (auto _ : state) __nepSkipAheadStream(stream, std::uint64_t{1} << log2);
        __nepDeleteStream(&stream);
      });
    }
  }
  return true;
}();

void plainSkip(benchmark::State& state) {
  std::mt19937 generator(1);
  for (auto _ : state) {
    // The cost grows with the distance here, so only the shortest of the three has this peer.
    generator.discard(1 << 20);
    // Keeps the compiler from dropping the work on a generator that is never read.
    benchmark::DoNotOptimize(generator);
  }
}
BENCHMARK(plainSkip)->Name("random/skip2^20/plain");

}  // namespace
