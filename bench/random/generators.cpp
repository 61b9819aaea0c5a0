// Uniform doubles, floats and raw words of every generator, beside the standard library's.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "bench/each.h"
#include "include/rud/random.h"

namespace {

constexpr int kNumbers = 4096;

template <class Draw>
void add(const std::string& name, std::int32_t id, Draw draw) {
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    StreamState* stream;
    const std::uint32_t seed[] = {1, 2, 3};
    // Made once per run, so seeding is not timed; each round carries on where the last one
    // stopped.
    __nepNewStreamEx(&stream, id, 3, seed);
    // The row holds the generator's own entries, which draw calls through function pointers.
    BrngProperties row;
    __nepGetBrngProperties(id, &row);
    for (auto _ : state) {
      draw(row, stream);
      benchmark::ClobberMemory();
    }
    bench::showEach(state, kNumbers);
    __nepDeleteStream(&stream);
  });
}

// The lambda runs during static initialisation; the flag is there only so that registration
// happens before main.
const bool added = [] {
  const struct {
    const char* name;
    std::int32_t id;
  } generators[] = {
      {"MCG31M1", RngIdMcg31m1},      {"R250", RngIdR250},       {"MRG32K3A", RngIdMrg32k3a},
      {"MCG59", RngIdMcg59},          {"WH", RngIdWh},           {"Sobol", RngIdSobol},
      {"Niederr", RngIdNiederr},      {"MT19937", RngIdMt19937}, {"MT2203", RngIdMt2203},
      {"SFMT19937", RngIdSfmt19937},  {"TRNG", RngIdTrng},       {"ARS5", RngIdArs5},
      {"Philox", RngIdPhilox4x32x10},
  };
  // Static, since the lambdas below capture nothing and run after this initialiser has returned.
  // All generators write to the same buffers.
  static std::vector<double> d(kNumbers);
  static std::vector<float> s(kNumbers);
  // Room for four words for each number asked for: the call below passes kNumbers, not the size.
  static std::vector<std::uint32_t> i(4 * kNumbers);
  for (const auto& g : generators) {
    const std::string name = g.name;
    add("random/double/" + name, g.id,
        [](const BrngProperties& row, StreamState* p) { row.dBRng(p, kNumbers, d.data(), 0, 1); });
    add("random/float/" + name, g.id,
        [](const BrngProperties& row, StreamState* p) { row.sBRng(p, kNumbers, s.data(), 0, 1); });
    add("random/words/" + name, g.id,
        [](const BrngProperties& row, StreamState* p) { row.iBRng(p, kNumbers, i.data()); });
  }
  return true;
}();

void plainDoubles(benchmark::State& state) {
  std::mt19937 generator(1);
  std::uniform_real_distribution<double> distribution(0, 1);
  std::vector<double> r(kNumbers);
  for (auto _ : state) {
    for (double& x : r) x = distribution(generator);
    benchmark::ClobberMemory();
  }
  bench::showEach(state, kNumbers);
}
// The only peer here, for the doubles of every generator: the table drops the last part of
// random/double/WH and finds random/double/plain. Floats and words have none.
BENCHMARK(plainDoubles)->Name("random/double/plain");

}  // namespace
