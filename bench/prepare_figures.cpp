/*
 * Times how long a file of a million points takes to be given a history, as a multiple of the time
 * in which SQLite copies the same table. Both kinds of work change their file, so TimeOf makes a
 * new ForeignSites for each run and starts the clock only once that copy is complete.
 */
#include <benchmark/benchmark.h>

#include "base/sqlite.h"
#include "figure.h"
#include "plan/plan.h"
#include "support/gdal.h"
#include "support/geodatabase.h"

namespace kelvo::bench {
namespace {

// A million points as another program leaves them, in a fresh copy for each use.
class ForeignSites {
 public:
  ForeignSites() {
    // Static, so the million rows are generated once in a process; later objects only copy them
    // with VACUUM INTO.
    static const auto made = test::TestGeodatabase::Foreign(
        test::ForeignFeatures("sites", "POINT", "name TEXT, kind INTEGER, size DOUBLE, seen DATETIME") +
        Format(R"(WITH RECURSIVE n(i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 1000000)
                  INSERT INTO sites SELECT i, %s, 'Site ' || i, i & 7, i / 3.0, '2020-05-01T13:45:00.000Z' FROM n)",
               test::ShapeLiteral(test::Point(9, 53))));
    made.Sql("VACUUM INTO " + QuoteText(m_file));
    test::IndexShapes(m_file);
  }

  void GiveHistory() const {
    // If the plan made nothing, the time would be that of no work at all.
    Require(!PrepareFile(m_file, R"({"kelvoPlan": 1, "history": "branches"})").made.empty(), "Nothing was made.");
  }

  void CopyTable() const {
    SqliteConnection connection;
    connection.Open(m_file, SqliteOpen::readWrite);
    connection.Execute("CREATE TABLE copied AS SELECT * FROM sites");
  }

 private:
  TempFolder m_folder;
  // Declared after the folder, because its initialiser reads the folder's path.
  String m_file = m_folder.Path() / "sites.gpkg";
};

double TimeOf(void (ForeignSites::*work)() const) {
  const ForeignSites sites;
  return WallTime([&] { (sites.*work)(); });
}

Reading PrepareMillion(benchmark::State& rounds) {
  return RunInTurn(
             rounds, [] { return TimeOf(&ForeignSites::GiveHistory); }, [] { return TimeOf(&ForeignSites::CopyTable); })
      .Ratio();
}

const Figures kFigures{{"prepare/million-history", Bound::atMost, 5, "times", PrepareMillion, 3}};

}  // namespace
}  // namespace kelvo::bench
