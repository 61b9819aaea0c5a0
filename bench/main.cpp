// Runs the benchmarks and ends with a table of ratios: the time of a peer over ours.
//
// A benchmark whose name ends in /plain or /sleef is a peer of those that share the rest of its
// name. Beside Google Benchmark's own options, --bytes=16 or 32 narrows the registers.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "bench/vecmath/loops.h"
#include "platform/processor.h"

namespace {

class Ratios : public benchmark::ConsoleReporter {
 public:
  Ratios() : ConsoleReporter(OO_None) {}

  // Of repetitions the fastest counts: other programs only ever add time.
  void ReportRuns(const std::vector<Run>& runs) override {
    ConsoleReporter::ReportRuns(runs);
    for (const Run& run : runs) {
      if (run.run_type != Run::RT_Iteration || run.iterations == 0) continue;
      const bool byClock = !run.run_name.time_type.empty();
      const double seconds =
          (byClock ? run.real_accumulated_time : run.cpu_accumulated_time) / run.iterations;
      const auto each = run.counters.find("each");
      const Time time = {seconds, each == run.counters.end() ? 0 : each->second.value,
                         run.family_index};
      Time& best = times_.try_emplace(run.run_name.function_name, time).first->second;
      if (seconds < best.seconds) best = time;
    }
  }

  void Finalize() override {
    std::map<std::int64_t, std::string> ours;
    for (const auto& [name, time] : times_) {
      if (!name.ends_with("/plain") && !name.ends_with("/sleef")) ours[time.place] = name;
    }
    std::printf("\nTheir time over ours, with registers of %d bytes\n%-52s %9s %8s %8s\n",
                rud::vectorBytes, "", "ns each", "plain", "SLEEF");
    double plainLogs = 0, sleefLogs = 0;
    int count = 0;
    for (const auto& [place, name] : ours) {
      const double plain = ratio(name, "/plain"), sleef = ratio(name, "/sleef");
      printRow(name, 1e9 * times_[name].each, plain, sleef);
      if (plain == 0 || sleef == 0 || !name.ends_with("/ours")) continue;
      plainLogs += std::log(plain);
      sleefLogs += std::log(sleef);
      ++count;
    }
    if (count == 0) return;
    printRow("geometric mean of the " + std::to_string(count) + " that SLEEF has", 0,
             std::exp(plainLogs / count), std::exp(sleefLogs / count));
  }

 private:
  struct Time {
    double seconds, each;
    std::int64_t place;  // in the order of the sources
  };

  // To the peer that shares the most of the name, or 0.
  double ratio(const std::string& name, const char* peer) const {
    for (auto end = name.size(); end != name.npos; end = name.rfind('/', end - 1)) {
      const auto found = times_.find(name.substr(0, end) + peer);
      if (found != times_.end()) return found->second.seconds / times_.at(name).seconds;
    }
    return 0;
  }

  static void printRow(const std::string& name, double each, double plain, double sleef) {
    std::printf("%-53s", name.c_str());
    for (const double value : {each, plain, sleef}) {
      value > 0 ? std::printf("%9.2f", value) : std::printf("%9s", "-");
    }
    std::printf("\n");
  }

  std::map<std::string, Time> times_;
};

}  // namespace

int main(int argc, char** argv) {
  char briefly[] = "--benchmark_min_time=0.05";  // unless a later option says otherwise
  std::vector<char*> options = {argv[0], briefly};
  for (int i = 1, bytes; i < argc; ++i) {
    if (std::sscanf(argv[i], "--bytes=%d", &bytes) == 1) {
      rud::vectorBytes = std::min(rud::vectorBytes, bytes < 32 ? 16 : bytes < 64 ? 32 : 64);
    } else {
      options.push_back(argv[i]);
    }
  }
  int count = static_cast<int>(options.size());
  benchmark::Initialize(&count, options.data());
  if (benchmark::ReportUnrecognizedArguments(count, options.data())) return 2;
  bench::addVectorMathematics();
  Ratios ratios;
  benchmark::RunSpecifiedBenchmarks(&ratios);
}
