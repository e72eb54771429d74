/*
 * Measures edits that add many rows, in time and in memory. Adds lets the service and a bare
 * SQLite insert store the same sites in two files and compares the processor time, then requires
 * equal contents. The two figures of memory send one long request, first to a service in this
 * process and then over HTTP to a running program, and watch how far the process grows.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <unistd.h>

#include "figure.h"
#include "hosted_service.h"
#include "memory_watch.h"
#include "site_file.h"
#include "support/geodatabase.h"
#include "support/running_program.h"

namespace kelvo::bench {
namespace {

String InputOf(std::span<const bare::Site> sites) { return R"({"adds":)" + AddsOf(sites) + "}"; }

// An edit can fail row by row within one answer, so the successes are counted.
void RequireSuccesses(std::string_view answer, size_t count) {
  Require(Occurrences(answer, R"("success":true)") == count, answer.substr(0, 300));
}

Reading Adds(benchmark::State& rounds) {
  constexpr int kRows = 10'000;
  const SiteFile edited(0, {.hasHistory = true}), inserted(0, {.hasHistory = true});
  const HostedService service(edited.Map());
  bare::Database database(inserted.Path());
  int first = 0;
  std::vector<bare::Site> sites;
  const auto applyEdits = [&] {
    // Each round goes on where the last one ended: sites 0 to 9,999, then 10,000 to 19,999. They
    // stay in the shared vector for insert, which therefore has to run after applyEdits.
    sites = bare::MakeSites(std::exchange(first, first + kRows), kRows);
    const String input = InputOf(sites);
    return ProcessorTime([&] { RequireSuccesses(service.Ask("applyEdits", input).body.Bytes(), kRows); });
  };
  const auto insert = [&] { return ProcessorTime([&] { bare::InsertSites(database, sites); }); };
  const Race race = RunInTurn(rounds, applyEdits, insert);
  Require(edited.Content() == inserted.Content(), "The two sides have stored different rows.");
  return race.Ratio();
}

constexpr int kManyRows = 100'000;

// So long that one more copy of them misses the targets.
std::vector<bare::Site> LongRows() {
  std::vector<bare::Site> sites = bare::MakeSites(0, kManyRows);
  // 100,000 notes of 700 bytes are 70 MB, more than the 60 MB that edit/memory allows.
  for (bare::Site& site : sites) site.note.resize(700, 'n');
  return sites;
}

// What is needed is the results, the answer and SQLite's cache of 16 MB.
Reading MemoryOfEdits(benchmark::State& rounds) {
  const SiteFile file(0);
  const HostedService service(file.Map());
  const String input = InputOf(LongRows());

  // Or the service would find memory that others have freed.
  malloc_trim(0);
  // Begins when the input is already there, so the growth leaves it out.
  const MemoryWatch watch(getpid());
  for (auto round : rounds) RequireSuccesses(service.Ask("applyEdits", input).body.Bytes(), kManyRows);
  return {watch.Growth() / kMegabyte, Format("100,000 adds that take %.0f MB as text", input.size() / kMegabyte)};
}

// The door holds a form as it came and decoded, and for a moment decoded and as the service's input.
Reading MemoryOfEditsOverHttp(benchmark::State& rounds) {
  const SiteFile file(0);
  const path host = path(file.Map()).replace_filename("host.json");
  // Raises the limit on a request's size, as the adds are longer than 70 MB.
  WriteWholeFile(host, Format(R"({"maxRequestSize": 500000000, "services": [{"map": "%s"}]})", file.Map()));
  const test::RunningProgram program({host});
  const String adds = AddsOf(LongRows());
  // Watches the program's process, not this one, which holds the text of the adds.
  const MemoryWatch watch(program.ProcessId());
  for (auto round : rounds) {
    RequireSuccesses(program.Service("sites").Post("/layers/0/applyEdits", {{"adds", adds}}).body, kManyRows);
  }
  const auto size = static_cast<double>(adds.size());
  return {watch.Growth() / size, Format("of the request's %.0f MB", size / kMegabyte)};
}

const Figures kEditFigures = {
    {"edit/adds", Bound::atMost, 3, "times", Adds},
    {"edit/memory", Bound::atMost, 60, "MB", MemoryOfEdits, 1},
    {"edit/memory-http", Bound::atMost, 2.5, "times", MemoryOfEditsOverHttp, 1},
};

}  // namespace
}  // namespace kelvo::bench
