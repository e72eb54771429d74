// Cost follows the answer and the change. Each figure asks the same of data ten times as large.

#include <benchmark/benchmark.h>

#include "figure.h"
#include "geodatabase/attachments.h"
#include "geodatabase/work.h"
#include "hosted_service.h"
#include "plan/plan.h"
#include "site_file.h"
#include "support/gdal.h"
#include "support/plans.h"

namespace kelvo::bench {
namespace {

// Puts the large side in the place of the service and the small one in that of the bare loop. A
// value of 1 means that the cost ignores the size of the data, and 10 that it grows in step with
// it.
Reading Grow(benchmark::State& rounds, const std::function<double()>& large, const std::function<double()>& small) {
  const Race race = RunInTurn(rounds, large, small);
  return {race.service / race.bare, Format("%s, against %s for a tenth", TimeText(race.service), TimeText(race.bare))};
}

// `layers` is one or more members of a JSON object without the braces around them, since it is set
// straight into the outer object. The map lies in the folder of its data.
String WriteMap(const test::TestGeodatabase& data, std::string_view layers) {
  const String file = data.Folder() / "sites.map.json";
  WriteWholeFile(file, Format(R"({"kelvoMap": 1, "database": "%s", %s})", data.Path(), layers));
  return file;
}

// A hundred wells, each with so many visits.
class VisitedWells {
 public:
  explicit VisitedWells(int visits) {
    const auto wells = m_data.Create(test::Class("wells").Text("name"));
    const auto visited = m_data.Create(test::Class("visits").Integer("well").Text("note"));
    const int32_t relationship = m_data.Relate("well_visits", wells, visited, "well")->Id();
    m_data.Sql(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100) "
        "INSERT INTO wells(name) SELECT 'Well ' || i FROM n");
    // The join without a condition pairs every number with every well, so 2000 visits make 200,000
    // rows and 200 make 20,000.
    m_data.Sql(
        Format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
               "INSERT INTO visits(well, note) SELECT object_id, 'Visit ' || i FROM n, wells",
               visits));
    m_service.emplace(WriteMap(m_data, R"("tables": [{"id": 0, "name": "Wells", "source": "wells"},
                                                     {"id": 1, "name": "Visits", "source": "visits"}])"));
    // Counts on the wells having object ids 1 to 100, as the rows were put into a new table in one
    // go.
    String ids = "1";
    for (int id = 2; id <= 100; ++id) ids += Format(",%d", id);
    m_input = Format(R"({"relationshipId": %d, "objectIds": "%s", "outFields": "*", "resultRecordCount": 10})",
                     relationship, ids);
  }

  double ReadPage() const {
    return ProcessorTime([&] {
      const RestResponse answer = m_service->Ask("queryRelatedRecords", m_input);
      // The space after "Visit" keeps a name such as "Visits" from being counted. Both sizes must
      // give the same ten records, or their times could not be compared.
      Require(Occurrences(answer.body.Bytes(), "Visit ") == 10, "The page does not hold ten records.");
    });
  }

 private:
  test::TestGeodatabase m_data;
  std::optional<HostedService> m_service;
  String m_input;
};

Reading RelatedPage(benchmark::State& rounds) {
  const VisitedWells large(2000), small(200);
  return Grow(rounds, [&] { return large.ReadPage(); }, [&] { return small.ReadPage(); });
}

constexpr int kManyTables = 300;

// Makes tables t0, t1 and so on, with one statement text for all of them.
test::TestGeodatabase FileWithTables(int count) {
  String sql;
  for (int i = 0; i < count; ++i) sql += test::ForeignFeatures(Format("t%d", i), "POINT", "name TEXT");
  return test::TestGeodatabase::Foreign(sql);
}

// Builds a new file on each call, because preparing changes the file and a second pass would meet
// other work. Only PrepareFile is on the clock; making, copying and indexing the tables come
// before it.
double PrepareTables(int count) {
  const auto data = FileWithTables(count);
  const String file = data.Folder() / "copy.gpkg";
  data.Sql("VACUUM INTO " + QuoteText(file));
  test::IndexShapes(file);
  return ProcessorTime([&] { PrepareFile(file, R"({"kelvoPlan": 1, "history": "branches"})"); });
}

Reading PrepareManyTables(benchmark::State& rounds) {
  return Grow(rounds, [] { return PrepareTables(kManyTables); }, [] { return PrepareTables(kManyTables / 10); });
}

// As each worker does after another program has changed the schema.
double OpenAndEdit(const test::TestGeodatabase& data) {
  // The edit is empty, so the time is that of connecting and of starting and committing. It leaves
  // the data as it was for the next round.
  return ProcessorTime([&] {
    const ComPtr<IWorkspace> workspace = data.Connect();
    EditGuard edit(workspace);
    edit.Start();
    edit.Commit();
  });
}

Reading OpenManyTables(benchmark::State& rounds) {
  const auto many = FileWithTables(kManyTables), few = FileWithTables(kManyTables / 10);
  // The plan is applied once and off the clock, since this figure is about opening what is already
  // prepared.
  for (const auto* data : {&many, &few}) ApplyPlan(data->Get(), R"({"kelvoPlan": 1, "history": "branches"})");
  return Grow(rounds, [&] { return OpenAndEdit(many); }, [&] { return OpenAndEdit(few); });
}

// The first start after an update. Preparing took as long as was bearable.
Reading OpenFormerTables(benchmark::State& rounds) {
  const auto data = FileWithTables(kManyTables);
  ApplyPlan(data.Get(), R"({"kelvoPlan": 1, "history": "branches"})");
  const auto open = [&] {
    // Puts the data back into its former state for each round, off the clock, because the opening
    // that follows brings it up to date.
    test::MakeFormer(data);
    return ProcessorTime([&] { data.Connect(); });
  };
  // Opening is raced against preparing the same number of tables, so both sides have 300 and the
  // target of 1 means no longer than that.
  const Race race = RunInTurn(rounds, open, [] { return PrepareTables(kManyTables); });
  // Proof that the opening did the work of the update. Without this table the figure would have
  // timed a plain opening.
  Require(!data.Sql("SELECT 1 FROM sqlite_master WHERE name = 'kelvo_ids_1_copied'").empty(), "It was only opened.");
  return race.Ratio();
}

// A thousand points, all of which have been edited so often since a moment.
class EditedPoints {
 public:
  // Each calculation sets all 1000 points, so 100 times make 100,000 edits and 10 times make
  // 10,000. The service reads the map of `m_file`, which is why the file is the first member.
  EditedPoints(int times, const SiteOptions& options) : m_file(1000, options), m_service(m_file.Map()) {
    // Taken before the edits, so that a search at this moment has to look past all of them.
    const Moment moment = NowMoment();
    for (int i = 0; i < times; ++i) {
      m_service.Ask("calculate",
                    Format(R"({"where": "1=1", "calcExpression": [{"field": "visitors", "value": %d}]})", i));
    }
    // A window of 10 to each side of the first site keeps the answer small while the history
    // grows.
    const bare::Site site = bare::MakeSites(0, 1)[0];
    // Left without its outer braces, so that ExtentOfPast can add one more member before closing
    // them.
    m_input = Format(R"("outFields": "*", "historicMoment": %d, "geometry": {"bbox": [%.0f, %.0f, %.0f, %.0f]})",
                     moment, site.x - 10, site.y - 10, site.x + 10, site.y + 10);
  }

  double SearchPast() const { return Ask("{" + m_input + "}", "Site 0"); }
  double ExtentOfPast() const { return Ask("{" + m_input + R"(, "returnExtentOnly": true})", "bbox"); }

 private:
  // One answer takes less than a thread's waking strays by.
  double Ask(const String& input, std::string_view expected) const {
    return ProcessorTime([&] {
      // The times are sums over 100 answers. Both sizes ask equally often, so the ratio is not
      // affected.
      for (int i = 0; i < 100; ++i) {
        const RestResponse answer = m_service.Ask("query", input);
        Require(Occurrences(answer.body.Bytes(), expected) > 0, answer.body.Bytes().substr(0, 300));
      }
    });
  }

  SiteFile m_file;
  HostedService m_service;
  String m_input;
};

constexpr SiteOptions kWithHistory{.hasHistory = true}, kPrepared{.isPrepared = true};

// Options and search are template arguments, so that each pairing is a plain function that fits
// Figure::measure.
template <const SiteOptions& options, double (EditedPoints::*search)() const>
Reading SearchInThePast(benchmark::State& rounds) {
  const EditedPoints large(100, options), small(10, options);
  return Grow(rounds, [&] { return (large.*search)(); }, [&] { return (small.*search)(); });
}

// Each call needs a new file, since the deletion leaves nothing for a second round. Making the
// file and starting the service are not timed.
double DeleteAll(int rows) {
  const SiteFile file(rows, {.hasHistory = true});
  const HostedService service(file.Map());
  return ProcessorTime([&] { service.Ask("deleteFeatures", R"({"where": "1=1"})"); });
}

Reading Deletes(benchmark::State& rounds) {
  return Grow(rounds, [] { return DeleteAll(50'000); }, [] { return DeleteAll(5'000); });
}

// The first edit after another program has saved a layer over itself and left out every second row.
double FollowHalfALayer(int rows) {
  test::TestGeodatabase data;
  const auto places = data.Create(test::Class("places").Text("note").History(Registration::BranchVersioned));
  data.EnableAttachments(places);
  data.Sql(
      Format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
             "INSERT INTO places(note) SELECT 'House ' || i FROM n",
             rows));
  data->GetMoment();
  // Keeps the rows with odd object ids, half of them. Only the note and the global id are copied,
  // and SQLite gives a table made this way no keys or indexes, so the old object ids are gone.
  data.Sql("CREATE TABLE kept AS SELECT note, global_id FROM places WHERE object_id % 2");
  data.Sql("DROP TABLE places");
  data.Sql("ALTER TABLE kept RENAME TO places");
  const double time = OpenAndEdit(data);
  // Exact only for an even number of rows, such as the 100,000 and 10,000 used here.
  Require(data.Open("places")->Count() == rows / 2, "The layer has other rows.");
  return time;
}

Reading HalfALayer(benchmark::State& rounds) {
  return Grow(rounds, [] { return FollowHalfALayer(100'000); }, [] { return FollowHalfALayer(10'000); });
}

// The larger side uses the shared file of sites and the smaller one a file of 100,000. Asking
// changes nothing, so both services are started once and serve all rounds.
Reading ExtentOfAll(benchmark::State& rounds) {
  const SiteFile file(100'000);
  const HostedService large(MillionSites().Map()), small(file.Map());
  const auto ask = [](const HostedService& service) {
    return ProcessorTime([&] { service.Ask("query", R"({"where": "1=1", "returnExtentOnly": true})"); });
  };
  return Grow(rounds, [&] { return ask(large); }, [&] { return ask(small); });
}

// All notes have the word, and a hundred places lie in the window.
class NotedPlaces {
 public:
  explicit NotedPlaces(int count) {
    m_data.Create(test::Class("places").Points().Text("note").FullText());
    // The first 100 places lie at 0, 0 and the rest at 500, 500, outside the window from -10 to
    // 10. As every note holds "old", the word alone would find all rows, and only the window
    // brings them down to 100.
    m_data.Sql(
        Format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
               "INSERT INTO places(note, shape) SELECT 'An old house', iif(i > 100, %s, %s) FROM n",
               count, test::ShapeLiteral(test::Point(500, 500), test::kTestReference),
               test::ShapeLiteral(test::Point(0, 0), test::kTestReference)));
    m_service.emplace(WriteMap(m_data, R"("layers": [{"id": 0, "name": "Places", "source": "places"}])"));
  }

  double Search() const {
    return ProcessorTime([&] {
      const RestResponse answer =
          m_service->Ask("query", R"({"outFields": "note", "geometry": {"bbox": [-10, -10, 10, 10]},
                                      "fullText": [{"searchTerms": "old"}]})");
      // Exactly 100 for both sizes: more would mean that the window was ignored, fewer that rows
      // were lost.
      Require(Occurrences(answer.body.Bytes(), "An old") == 100, answer.body.Bytes().substr(0, 300));
    });
  }

 private:
  test::TestGeodatabase m_data;
  std::optional<HostedService> m_service;
};

Reading WordInAWindow(benchmark::State& rounds) {
  const NotedPlaces large(500'000), small(50'000);
  return Grow(rounds, [&] { return large.Search(); }, [&] { return small.Search(); });
}

// Targets from 1.5 to 2.5 are for answers that should cost about the same on ten times the data.
// Those from 15 to 35 are for work that itself grows tenfold. Figures without a last number take
// the 11 rounds that Figure sets, and the slow ones with new data for each round take 3.
const Figures kGrowthFigures = {
    {"growth/related-page", Bound::atMost, 1.5, "times", RelatedPage},
    // SQLite searches its whole schema for each table and index that is made.
    {"growth/prepare-tables", Bound::atMost, 35, "times", PrepareManyTables, 3},
    {"growth/former-tables", Bound::atMost, 1, "times", OpenFormerTables, 3},
    {"growth/open-tables", Bound::atMost, 15, "times", OpenManyTables},
    {"growth/past-window", Bound::atMost, 2.5, "times", SearchInThePast<kWithHistory, &EditedPoints::SearchPast>},
    {"growth/past-window-prepared", Bound::atMost, 2.5, "times", SearchInThePast<kPrepared, &EditedPoints::SearchPast>},
    {"growth/past-extent", Bound::atMost, 2.5, "times", SearchInThePast<kWithHistory, &EditedPoints::ExtentOfPast>},
    {"growth/word-in-window", Bound::atMost, 1.5, "times", WordInAWindow},
    {"growth/deletes", Bound::atMost, 20, "times", Deletes, 3},
    {"growth/half-a-layer", Bound::atMost, 20, "times", HalfALayer, 3},
    {"growth/extent", Bound::atMost, 2, "times", ExtentOfAll},
};

}  // namespace
}  // namespace kelvo::bench
