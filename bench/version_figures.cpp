// The cost of working in a version follows its edits, not the size of the table.

#include <benchmark/benchmark.h>

#include "figure.h"
#include "hosted_service.h"
#include "site_file.h"

namespace kelvo::bench {
namespace {

constexpr int kFewRows = 10'000, kFewEdits = 100, kManyEdits = 25'000;

// A file with branches, and a version of it that one session edits.
class EditedVersion {
 public:
  // Creates the version, then starts reading and editing in it. All members are set before the
  // body runs, so Ask can already send the session id; only m_address has to be filled in first.
  explicit EditedVersion(int rows) : m_rows(rows), m_file(rows, {.hasHistory = true}), m_service(m_file.Map()) {
    const RestResponse made = m_service.AskVersions("", "create", R"({"versionName": "plan"})");
    // 38 characters are a GUID of 36 with its two braces.
    m_address = "versions/" + String(SplitOnce(made.body.Bytes(), R"("versionGuid":")").second.substr(0, 38));
    Ask("startReading");
    Ask("startEditing");
  }

  String Ask(std::string_view operation) const {
    return String(m_service.AskVersions(m_address, operation, "{" + m_members + "}").body.Bytes());
  }

  // The input of an applyEdits that changes so many rows, spread over the table, and other ones each time.
  String NextUpdates(int count) {
    std::vector<String> updates;
    ++m_round;
    for (int i = 0; i < count; ++i) {
      // For 100 of a million rows the step is 10,000: the first round changes 2, 10002 and so on,
      // the second 3, 10003. The rows repeat once there have been as many rounds as the step is
      // wide. The remainder keeps ids within 1 to m_rows, and `count` must not exceed m_rows, or
      // the step is 0.
      const int id = (i * (m_rows / count) + m_round) % m_rows + 1;
      updates.push_back(Format(R"({"attributes":{"object_id":%d,"visitors":%d}})", id, -m_round));
    }
    return Format(R"({%s, "updates": [%s]})", m_members, Join(updates, ","));
  }

  void Edit(const String& input, int count) const {
    const RestResponse answer = m_service.Ask("applyEdits", input);
    // One success for each row; a failure shows only the start of the answer, which can be very
    // long.
    Require(Occurrences(answer.body.Bytes(), R"("success":true)") == static_cast<size_t>(count),
            answer.body.Bytes().substr(0, 300));
  }

  const HostedService& Service() const { return m_service; }

 private:
  int m_rows, m_round = 0;
  SiteFile m_file;
  HostedService m_service;
  // One session id for the life of the object, so the edits belong to the session that
  // startEditing opened.
  String m_members = Format(R"("gdbVersion": "plan", "sessionId": "%s")", GuidText(NewGuid()));
  String m_address;
};

Reading Compare(const Race& race, std::string_view other) {
  return {race.service / race.bare, Format("%s, against %s %s", TimeText(race.service), TimeText(race.bare), other)};
}

// Both tables get 100 edits, so a time that follows the edits gives a ratio near 1.
Reading FewEditsInALargeTable(benchmark::State& rounds) {
  EditedVersion large(bare::kSites), small(kFewRows);
  const auto merge = [](EditedVersion& version) {
    // The edits are made before the clock starts. Posting at the end of each round leaves no
    // differences behind, which is why the next round can again expect just its own.
    version.Edit(version.NextUpdates(kFewEdits), kFewEdits);
    return ProcessorTime([&] {
      Require(Occurrences(version.Ask("differences"), ",") == kFewEdits, "The differences are not the edits.");
      version.Ask("reconcile");
      version.Ask("post");
    });
  };
  return Compare(RunInTurn(rounds, [&] { return merge(large); }, [&] { return merge(small); }), "in 10,000 rows");
}

Reading MergeOfManyEdits(benchmark::State& rounds) {
  // With 100,000 rows the step between updated ids is 4, so four rounds pass before a row is
  // changed again.
  EditedVersion version(4 * kManyEdits);
  std::vector<double> edits, merges;
  for (auto round : rounds) {
    const String input = version.NextUpdates(kManyEdits);
    edits.push_back(ProcessorTime([&] { version.Edit(input, kManyEdits); }));
    // The comma keeps the order: reconcile first, then post. Both are set against the applyEdits
    // that made the same changes.
    merges.push_back(ProcessorTime([&] { version.Ask("reconcile"), version.Ask("post"); }));
  }
  return Compare({Median(merges), Median(edits)}, "for the applyEdits");
}

Reading WindowInAVersion(benchmark::State& rounds) {
  constexpr size_t kWindows = 100;
  EditedVersion version(bare::kSites);
  // Changes one row in 40 and is not posted, so only the version shows these edits, while DEFAULT
  // answers without them.
  version.Edit(version.NextUpdates(kManyEdits), kManyEdits);
  // No window is asked for twice.
  const auto searchesIn = [&](const char* name) {
    // Each of the two functions has its own counter from 0, so both walk through the same windows.
    // The counter lives on between calls: the first takes windows 0 to 99, the next 100 to 199.
    return [&version, member = Format(R"(, "gdbVersion": "%s")", name), number = 0]() mutable {
      const auto search = [&] {
        const RestResponse answer = version.Service().Ask("query", WindowQuery(number++, member));
        // The count is the same with and without edits, so an edited row may be neither missing
        // nor given twice.
        Require(Occurrences(answer.body.Bytes(), "attributes") == 100, "A window does not hold 100 features.");
      };
      std::vector<double> times;
      while (times.size() < kWindows) times.push_back(ProcessorTime(search));
      return Median(times);
    };
  };
  return Compare(RunInTurn(rounds, searchesIn("plan"), searchesIn("")), "in DEFAULT");
}

// A hundred wells, each with 4,000 visits.
Reading RelatedOfTwo(benchmark::State& rounds) {
  test::TestGeodatabase data;
  const auto wells = data.Create(test::Class("wells").Text("name").History(Registration::BranchVersioned));
  const auto visits =
      data.Create(test::Class("visits").Integer("well").Text("note").History(Registration::BranchVersioned));
  const int32_t relationship = data.Relate("well_visits", wells, visits, "well")->Id();
  data.Sql(
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100) "
      "INSERT INTO wells(name) SELECT 'Well ' || i FROM n");
  // Joins every well with every number, which makes 400,000 visits. The wells have to be there
  // first, as their object ids go into the visits.
  data.Sql(
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4000) "
      "INSERT INTO visits(well, note) SELECT object_id, 'Visit ' || i FROM n, wells");
  const String map = data.Folder() / "wells.map.json";
  WriteWholeFile(map, Format(R"({"kelvoMap": 1, "database": "%s", "tables": [
      {"id": 0, "name": "Wells", "source": "wells"}, {"id": 1, "name": "Visits", "source": "visits"}]})",
                             data.Path()));
  const HostedService service(map);
  service.AskVersions("", "create", R"({"versionName": "plan"})");
  const auto ask = [&](const char* ids) {
    const String input = Format(R"({"relationshipId": %d, "objectIds": "%s", "outFields": "*", "gdbVersion": "plan",
                                    "resultRecordCount": 10})",
                                relationship, ids);
    return ProcessorTime([&] {
      const RestResponse answer = service.Ask("queryRelatedRecords", input);
      // The blank after "Visit" matches the notes only, one for each record. Two wells have 8,000
      // visits and one has 4,000, but either page holds ten.
      Require(Occurrences(answer.body.Bytes(), "Visit ") == 10, "The page does not hold ten records.");
    });
  };
  return Compare(RunInTurn(rounds, [&] { return ask("7,8"); }, [&] { return ask("7"); }), "for one feature");
}

const Figures kVersionFigures = {
    {"versions/few-edits", Bound::atMost, 1.5, "times", FewEditsInALargeTable},
    {"versions/merge", Bound::atMost, 3, "times", MergeOfManyEdits, 3},
    {"versions/window", Bound::atMost, 3, "times", WindowInAVersion},
    {"versions/related-of-two", Bound::atMost, 3, "times", RelatedOfTwo},
};

}  // namespace
}  // namespace kelvo::bench
