/*
 * Keeps the register of figures, runs them through Google Benchmark, and holds the clocks, medians
 * and checks that they share. A Figures object enters each figure by name and registers Measure
 * for it. When MeasureFigures runs the chosen ones, Measure leaves the reading in a counter and a
 * label, and TableReporter finds the figure again by its name to judge that counter against the
 * target. A figure that throws leaves no counter, which the reporter takes for a failure.
 */
#include "figure.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <future>
#include <stdexcept>

#include "base/log.h"

namespace kelvo::bench {
namespace {

// Made on first use, because Figures objects in other files enter theirs during static
// initialization, whose order across files is not fixed.
std::map<String, Figure>& FiguresByName() {
  static std::map<String, Figure> figures;
  return figures;
}

void Measure(benchmark::State& state, const Figure& figure) {
  // The lines are made as in the program, so that their cost counts.
  SetLogSink([](std::string_view) {});
  try {
    const Reading reading = figure.measure(state);
    state.counters["value"] = reading.value;
    state.SetLabel(reading.detail);
  } catch (const std::exception& failure) {
    // PrintRow shows the label and not the library's error text, so the message has to go into
    // both.
    state.SetLabel(failure.what());
    state.SkipWithError(failure.what());
  }
}

class TableReporter : public benchmark::BenchmarkReporter {
 public:
  bool ReportContext(const Context& context) override {
    const std::vector<double>& load = context.cpu_info.load_avg;
    std::printf("%d processors, load %.1f\n\n", context.cpu_info.num_cpus, load.empty() ? 0 : load.front());
    std::printf("%-26s %16s %14s\n", "figure", "measured", "target");
    return true;
  }

  void ReportRuns(const std::vector<Run>& runs) override {
    for (const Run& run : runs) {
      // Aggregates over repetitions are passed over. `function_name` is the registered name
      // without the suffix for iterations that the library adds, so it matches the key in the map.
      if (run.run_type == Run::RT_Iteration) PrintRow(FiguresByName().at(run.run_name.function_name), run);
    }
    // Shows each row once it is measured, even when the output goes to a pipe.
    std::fflush(stdout);
  }

  bool AllHold() const { return m_allHold; }

 private:
  void PrintRow(const Figure& figure, const Run& run) {
    const auto counter = run.counters.find("value");
    if (counter == run.counters.end()) {
      m_allHold = false;
      std::printf("%-26s %31s  FAILED  %s\n", figure.name, "", run.report_label.c_str());
      return;
    }
    const double value = counter->second;
    const bool atMost = figure.bound == Bound::atMost;
    // A value equal to the target holds. A NaN compares false both ways, and so misses.
    const bool holds = atMost ? value <= figure.target : value >= figure.target;
    m_allHold &= holds;
    std::printf("%-26s %10.2f %-5s %8s %-5g  %-6s  %s\n", figure.name, value, figure.unit,
                atMost ? "<=" : ">=", figure.target, holds ? "holds" : "MISSED", run.report_label.c_str());
  }

  bool m_allHold = true;
};

double Elapsed(clockid_t clock, const Work& work) {
  timespec start{}, end{};
  clock_gettime(clock, &start);
  work();
  clock_gettime(clock, &end);
  // The difference in nanoseconds may be negative and still adds up: from 1.9 s to 2.1 s is 1 -
  // 0.8 = 0.2.
  return static_cast<double>(end.tv_sec - start.tv_sec) + static_cast<double>(end.tv_nsec - start.tv_nsec) / 1e9;
}

}  // namespace

Figures::Figures(std::initializer_list<Figure> figures) {
  for (const Figure& figure : figures) {
    // Names must be unique over all files: emplace keeps the first figure of a name, and the
    // reporter would judge both by it.
    FiguresByName().emplace(figure.name, figure);
    // A fixed number of iterations keeps the library from choosing its own, so the loop in
    // `measure` runs exactly `rounds` times.
    benchmark::RegisterBenchmark(figure.name, Measure, figure)->Iterations(figure.rounds);
  }
}

bool MeasureFigures() {
  TableReporter table;
  // Zero benchmarks run counts as failure, so a filter that matches nothing does not pass.
  return benchmark::RunSpecifiedBenchmarks(&table) > 0 && table.AllHold();
}

double ProcessorTime(const Work& work) { return Elapsed(CLOCK_PROCESS_CPUTIME_ID, work); }

double WallTime(const Work& work) { return Elapsed(CLOCK_MONOTONIC, work); }

double Median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  // With 11 values both indexes are 5; with 4 they are 1 and 2, and their mean is taken. An empty
  // list makes `at` throw.
  return (values.at((values.size() - 1) / 2) + values.at(values.size() / 2)) / 2;
}

Reading Race::Ratio() const { return {service / bare, Format("%s, bare %s", TimeText(service), TimeText(bare))}; }

Race RunInTurn(benchmark::State& rounds, const std::function<double()>& service, const std::function<double()>& bare) {
  std::vector<double> ofService, ofBare;
  for (auto round : rounds) {
    ofService.push_back(service());
    ofBare.push_back(bare());
  }
  return {Median(ofService), Median(ofBare)};
}

void RunSideBySide(int threads, const std::function<void(int thread)>& work) {
  std::vector<std::future<void>> running;
  for (int thread = 0; thread < threads; ++thread) running.push_back(std::async(std::launch::async, work, thread));
  // `get` rethrows what its thread threw. The futures left over wait for their threads when they
  // are destroyed, so none outlives `work`.
  for (std::future<void>& one : running) one.get();
}

double Throughput(int threads, const std::function<void(int thread, int call)>& call) {
  std::atomic<int> calls = 0;
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(200);
  const double seconds = WallTime([&] {
    RunSideBySide(threads, [&](int thread) {
      while (std::chrono::steady_clock::now() < end) call(thread, calls++);
    });
  });
  // Calls under way at the deadline still finish and count. That is why the divisor is the time
  // really taken and not the 200 ms.
  return calls / seconds;
}

size_t Occurrences(std::string_view text, std::string_view piece) {
  size_t count = 0;
  // Steps on by one character, so overlapping pieces count: "aa" occurs twice in "aaa".
  for (size_t at = text.find(piece); at != text.npos; at = text.find(piece, at + 1)) ++count;
  return count;
}

String TimeText(double seconds) {
  if (seconds >= 1) return Format("%.2f s", seconds);
  return seconds >= 1e-3 ? Format("%.1f ms", seconds * 1e3) : Format("%.1f us", seconds * 1e6);
}

void Require(bool holds, std::string_view complaint) {
  if (!holds) throw std::runtime_error(String(complaint));
}

void RequireSameBytes(std::string_view service, std::string_view bare) {
  if (service == bare) return;
  // Stops at the end of the shorter text, so if one is the beginning of the other, `at` is the
  // shorter length.
  const size_t at = std::mismatch(service.begin(), service.end(), bare.begin(), bare.end()).first - service.begin();
  // Shows up to 60 bytes before the difference. The minimum keeps the unsigned subtraction from
  // wrapping: 100 gives 40, and 10 gives 0.
  const size_t from = at - std::min<size_t>(at, 60);
  throw std::runtime_error(Format("Byte %d differs: the service has %s, the bare loop %s", at,
                                  service.substr(from, 120), bare.substr(from, 120)));
}

}  // namespace kelvo::bench
