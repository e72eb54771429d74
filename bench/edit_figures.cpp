#include <benchmark/benchmark.h>
#include <malloc.h>
#include <unistd.h>

#include "figure.h"
#include "hosted_service.h"
#include "json/writer.h"
#include "memory_watch.h"
#include "site_file.h"

namespace kelvo::bench {
namespace {

String AddsOf(std::span<const bare::Site> sites) {
  JSONWriter writer;
  writer.StartObject();
  writer.StartArray("adds");
  for (const bare::Site& site : sites) {
    writer.StartObject();
    writer.StartObject("attributes");
    writer.Write("name", site.name);
    writer.Write("category", site.category);
    writer.Write("note", site.note);
    writer.Write("rating", site.rating);
    writer.Write("visitors", site.visitors);
    writer.Write("height", site.height);
    writer.Write("price", site.price);
    writer.Write("opened", site.opened);
    writer.EndObject();
    writer.WriteRaw("geometry", Format(R"({"type":"Point","coordinates":[%.2f,%.2f]})", site.x, site.y));
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
  return writer.TakeText();
}

void RequireSuccesses(const RestResponse& answer, size_t count) {
  Require(Occurrences(answer.body.Bytes(), R"("success":true)") == count, answer.body.Bytes().substr(0, 300));
}

Reading Adds(benchmark::State& rounds) {
  constexpr int kRows = 10'000;
  const SiteFile edited = SiteFile::WithHistory(), inserted = SiteFile::WithHistory();
  const HostedService service(edited.Map());
  bare::Database database(inserted.Path());
  int first = 0;
  std::vector<bare::Site> sites;
  const auto applyEdits = [&] {
    sites = bare::MakeSites(std::exchange(first, first + kRows), kRows);
    const String input = AddsOf(sites);
    return ProcessorTime([&] { RequireSuccesses(service.Ask("applyEdits", input), kRows); });
  };
  const auto insert = [&] { return ProcessorTime([&] { bare::InsertSites(database, sites); }); };
  const Race race = RunInTurn(rounds, applyEdits, insert);
  Require(edited.Content() == inserted.Content(), "The two sides have stored different rows.");
  return race.Ratio();
}

// The rows are so long that a single copy of them would miss the target. What remains is the results and SQLite's
// cache of 16 MB.
Reading MemoryOfEdits(benchmark::State& rounds) {
  constexpr int kRows = 100'000;
  const SiteFile file = SiteFile::WithHistory();
  const HostedService service(file.Map());
  std::vector<bare::Site> sites = bare::MakeSites(0, kRows);
  for (bare::Site& site : sites) site.note.resize(700, '.');
  const String input = AddsOf(sites);

  // Or the service would find memory that others have freed.
  malloc_trim(0);
  const MemoryWatch watch(getpid());
  for (auto round : rounds) RequireSuccesses(service.Ask("applyEdits", input), kRows);
  return {watch.Growth() / kMegabyte, Format("100,000 adds that take %.0f MB as text", input.size() / kMegabyte)};
}

const Figures kFigures = {
    {"edit/adds", Bound::atMost, 3, "times", Adds},
    {"edit/memory", Bound::atMost, 60, "MB", MemoryOfEdits, 1},
};

}  // namespace
}  // namespace kelvo::bench
