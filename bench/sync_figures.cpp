/*
 * Measures making a replica, synchronizing it and extracting changes, mostly as a ratio to a
 * plainer or smaller job done in the same rounds. OfflineSites carries the state: CreateReplica
 * stores the id and generation that Synchronize sends, and Synchronize moves the generation on. So
 * CreateReplica has to come first, while Update works without it. The figures on the million rows
 * share one file, in which the replicas and edits of one figure remain for the next.
 */
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <unistd.h>

#include <future>

#include "figure.h"
#include "hosted_service.h"
#include "json/document.h"
#include "memory_watch.h"
#include "site_file.h"

namespace kelvo::bench {
namespace {

// A service on sites with history, and its replicas.
class OfflineSites {
 public:
  // A filled file does without the spatial index to be made sooner. An empty one keeps the
  // trigger, so rows that are added later are indexed.
  explicit OfflineSites(int rows)
      : m_file(rows, {.hasHistory = true, .fillsSpatialIndex = rows == 0}), m_service(m_file.Map(), 2) {}

  const String& Path() const { return m_file.Path(); }
  const HostedService& Service() const { return m_service; }

  // Of all rows; the later requests are about the last one.
  void CreateReplica() {
    // The geometry is a box of one unit; it is the query option "all" that makes this a replica of
    // all rows.
    const auto answer = Ask("createReplica",
                            R"({"layers": "0", "geometry": "0,0,1,1", "layerQueries": {"0": {"queryOption": "all"}}})");
    m_replica = Member<String>(answer, "replicaID").value();
    m_generation = Member<int64_t>(answer, "replicaServerGen").value();
  }

  // Gives the answer, in which the changes stand themselves.
  String Synchronize(std::string_view edits = "[]") {
    const RestResponse response = m_service.AskRoot(
        "synchronizeReplica",
        Format(
            R"({"replicaID": "%s", "replicaServerGen": %d, "dataFormat": "json", "transportType": "kelvoTransportTypeEmbedded", "edits": %s})",
            m_replica, m_generation, edits));
    const String answer(response.body.Bytes());
    // The next call thus asks for changes after this answer. The number is read off the text
    // because callers time this method, and parsing a large answer would count as well.
    m_generation = LeadingInteger(SplitOnce(answer, R"("replicaServerGen":)").second);
    return answer;
  }

  // Spread over the first `rows`.
  void Update(int count, int rows) {
    std::vector<String> updates;
    for (int i = 0; i < count; ++i) {
      // With 100 of a million rows the step is 10,000 and the ids are 1, 10001 up to 990001.
      // `count` must not exceed `rows`, or the step is 0 and every update hits row 1. m_edits
      // grows over all calls, so each update writes a value not written by an earlier one.
      updates.push_back(
          Format(R"({"attributes": {"object_id": %d, "visitors": %d}})", 1 + i * (rows / count), ++m_edits));
    }
    m_service.Ask("applyEdits", Format(R"({"updates": [%s]})", Join(updates, ",")));
  }

 private:
  ComPtr<IJSONObject> Ask(std::string_view operation, std::string_view input) const {
    return ParseJSON(m_service.AskRoot(operation, input).body.Bytes());
  }

  // Declared before the service, so the file outlives the service that has it open.
  const SiteFile m_file;
  const HostedService m_service;
  String m_replica;
  Moment m_generation = 0;
  int m_edits = 0;
};

OfflineSites& MillionOffline() {
  static OfflineSites sites(bare::kSites);
  return sites;
}

// The same table and the index that makes its global ids unique.
void CopyWithSql(const String& source) {
  // Declared before the database, so the folder goes only after the connection to the copy is
  // closed.
  const TempFolder folder;
  const path copy = folder.Path() / "copy";
  WriteWholeFile(copy, "");
  bare::Database database(source);
  // CREATE TABLE AS copies values but no constraints or indexes, so the unique index is built
  // separately. Without journal and synchronous writes the reference is little more than the
  // copying itself.
  database.Execute(Format(R"(ATTACH '%s' AS copy;
      PRAGMA copy.journal_mode = OFF; PRAGMA copy.synchronous = OFF;
      CREATE TABLE copy.sites AS SELECT * FROM main.sites;
      CREATE UNIQUE INDEX copy.ids ON sites(global_id))",
                          copy.native()));
}

Reading Copy(benchmark::State& rounds) {
  OfflineSites& sites = MillionOffline();
  return RunInTurn(
             rounds, [&] { return ProcessorTime([&] { sites.CreateReplica(); }); },
             [&] { return ProcessorTime([&] { CopyWithSql(sites.Path()); }); })
      .Ratio();
}

// What is needed is SQLite's caches of the two files and the memory in which it sorts an index.
Reading MemoryOfCopy(benchmark::State& rounds) {
  // The file is made before the watch starts, so that making it does not count. malloc_trim then
  // gives freed memory back to the system; otherwise the replica could reuse it and the growth
  // would look too small.
  OfflineSites& sites = MillionOffline();
  malloc_trim(0);
  const MemoryWatch watch(getpid());
  for (auto round : rounds) sites.CreateReplica();
  return {watch.Growth() / kMegabyte, "a replica of a million rows"};
}

Reading EditsDuringCopy(benchmark::State& rounds) {
  OfflineSites& sites = MillionOffline();
  // Takes the median time of an edit of 100 rows. The body runs before the condition, so there is
  // at least one time even if the copy is done at once. It is wall time, since waiting for the
  // copy is part of what an edit costs.
  const auto editWhile = [&](const std::function<bool(size_t done)>& goesOn) {
    std::vector<double> times;
    do times.push_back(WallTime([&] { sites.Update(100, bare::kSites); }));
    while (goesOn(times.size()));
    return Median(times);
  };
  const auto meanwhile = [&] {
    // The launch policy matters: a deferred task would never report ready, and the edits would go
    // on for ever. The two threads share the service, but Update writes only m_edits and
    // CreateReplica only the replica's id and generation.
    auto copy = std::async(std::launch::async, [&] { sites.CreateReplica(); });
    const double time =
        editWhile([&](size_t) { return copy.wait_for(std::chrono::seconds(0)) != std::future_status::ready; });
    // Passes on an exception from the copy, which would otherwise be lost.
    copy.get();
    return time;
  };
  // The reference stops after 50 edits with no copy running.
  return RunInTurn(rounds, meanwhile, [&] { return editWhile([](size_t done) { return done < 50; }); }).Ratio();
}

Reading FewChanges(benchmark::State& rounds) {
  constexpr int kChanges = 100, kFewRows = 10'000;
  OfflineSites few(kFewRows), &many = MillionOffline();
  few.CreateReplica();
  // The shared sites get a new replica too, so the generation starts after the edits of earlier
  // figures.
  many.CreateReplica();
  const auto download = [](OfflineSites& sites, int rows) {
    // The edits are made outside the measured time; only finding and sending them counts.
    sites.Update(kChanges, rows);
    return ProcessorTime(
        [&] { Require(Occurrences(sites.Synchronize(), "attributes") == kChanges, "Changes are missing."); });
  };
  return RunInTurn(
             rounds, [&] { return download(many, bare::kSites); }, [&] { return download(few, kFewRows); })
      .Ratio();
}

// The ids come at once, the rows from a job. Both find the changes in the same way.
Reading ExtractFewChanges(benchmark::State& rounds) {
  constexpr int kChanges = 100, kFewRows = 10'000;
  OfflineSites few(kFewRows), &many = MillionOffline();
  const auto extract = [](OfflineSites& sites, int rows) {
    // The generation is asked for before the update, so the request covers just these 100 edits.
    // No replica is needed.
    const RestResponse root = sites.Service().AskRoot("", R"({"returnUpdates": true})");
    const String input = Format(R"({"serverGens": [%d], "returnIdsOnly": true, "returnHasGeometryUpdates": true,
                                    "returnInserts": true, "returnUpdates": true, "returnDeletes": true})",
                                LeadingInteger(SplitOnce(root.body.Bytes(), R"("serverGen":)").second));
    sites.Update(kChanges, rows);
    return ProcessorTime([&] {
      const RestResponse answer = sites.Service().AskRoot("extractChanges", input);
      const auto ids = SplitOnce(SplitOnce(answer.body.Bytes(), R"("updates":[)").second, ']').first;
      // The ids stand in one list, so 100 of them have 99 commas between them.
      Require(Occurrences(ids, ",") == kChanges - 1, "Changes are missing.");
    });
  };
  return RunInTurn(rounds, [&] { return extract(many, bare::kSites); }, [&] { return extract(few, kFewRows); }).Ratio();
}

Reading Upload(benchmark::State& rounds) {
  constexpr int kRows = 10'000;
  OfflineSites synchronised(0), edited(0);
  synchronised.CreateReplica();
  int first = 0;
  String adds;
  const auto upload = [&] {
    // Each round takes the next 10,000 sites, 0 to 9999 and then 10000 to 19999, with new global
    // ids, so no add meets a row of an earlier round. The text stays in `adds` for applyEdits,
    // which therefore has to run after upload.
    adds = AddsOf(bare::MakeSites(std::exchange(first, first + kRows), kRows), true);
    const String edits = Format(R"([{"id": 0, "features": {"adds": %s}}])", adds);
    return ProcessorTime(
        [&] { Require(Occurrences(synchronised.Synchronize(edits), "NoEdits") == 1, "Rows came back."); });
  };
  const auto applyEdits = [&] {
    const String input = Format(R"({"useGlobalIds": true, "adds": %s})", adds);
    return ProcessorTime([&] {
      Require(Occurrences(edited.Service().Ask("applyEdits", input).body.Bytes(), R"("success":true)") == kRows,
              "Adds failed.");
    });
  };
  return RunInTurn(rounds, upload, applyEdits).Ratio();
}

const Figures kSyncFigures = {
    {"replica/copy", Bound::atMost, 4, "times", Copy, 3},
    {"replica/memory", Bound::atMost, 80, "MB", MemoryOfCopy, 1},
    {"replica/edits-meanwhile", Bound::atMost, 2, "times", EditsDuringCopy, 3},
    {"sync/few-changes", Bound::atMost, 1.5, "times", FewChanges},
    {"sync/extract-changes", Bound::atMost, 1.5, "times", ExtractFewChanges},
    {"sync/upload", Bound::atMost, 2, "times", Upload, 5},
};

}  // namespace
}  // namespace kelvo::bench
