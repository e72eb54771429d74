/*
 * Runs the prepare command on GeoPackage files and checks what it makes of them, and that a
 * refused or interrupted run leaves them byte for byte as they were. The fixture keeps the file
 * and its plan in one temporary folder, writes the plan anew for each run and reads tables back
 * through another program. Comparing the folder's listing as well shows whether a journal or a
 * half-made file stays behind. The last test calls PrepareFile() directly and restores the file
 * itself after each plan that was taken.
 */
#include <gmock/gmock.h>

#include <csignal>

#include "base/process.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "base/time.h"
#include "plan/plan.h"
#include "program/garbage.h"
#include "program/outside.h"
#include "support/gdal.h"
#include "support/paths.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Names no table, so it applies to those that the file already has.
constexpr char kHistory[] = R"({"kelvoPlan": 1, "history": "branches"})";

// Tiles and a view stand before the tables, so that ids would shift. One table has a spatial index, one has none.
constexpr char kMadeByGdal[] = R"py(
import sys
from osgeo import gdal, ogr, osr
gdal.UseExceptions()
data = gdal.GetDriverByName("GPKG").Create(sys.argv[1], 8, 8, 1, options=["RASTER_TABLE=tiles"])
metres = osr.SpatialReference()
metres.ImportFromEPSG(25832)
data.SetGeoTransform([0, 1, 0, 8, 0, -1])
data.SetSpatialRef(metres)
data.GetRasterBand(1).Fill(7)
for name, kind, options in [("Straßen 2.0", ogr.wkbPoint, []), ("order", ogr.wkbPoint, ["SPATIAL_INDEX=NO", "FID=No."]),
                            ("it's", ogr.wkbNone, [])]:
    layer = data.CreateLayer(name, metres, kind, options)
    for column in ["name", "group by", "global_id"][:3 if kind == ogr.wkbNone else 2]:
        layer.CreateField(ogr.FieldDefn(column))
    for number in [3, 10, 11]:
        row = ogr.Feature(layer.GetLayerDefn())
        row.SetFID(number)
        row["name"] = f"Row {number}"
        if kind != ogr.wkbNone:
            row.SetGeometry(ogr.CreateGeometryFromWkt(f"POINT ({number} 5)"))
        layer.CreateFeature(row)
data.ExecuteSQL('CREATE INDEX by_name ON "order"(name)')
data.ExecuteSQL('CREATE VIEW seen AS SELECT fid, name FROM "Straßen 2.0"')
data.ExecuteSQL("INSERT INTO gpkg_contents(table_name, data_type) VALUES ('seen', 'attributes')")
data = None
)py";

class PrepareCommand : public ::testing::Test {
 protected:
  // Writes the plan as a side effect, which is why plan.json is in each expected listing, even
  // after a refusal.
  std::vector<String> Command(std::string_view plan) const {
    WriteWholeFile(folder.Path() / "plan.json", plan);
    return {testing_paths::Program(), "prepare", file, folder.Path() / "plan.json"};
  }
  ToolResult Run(std::string_view plan) const { return RunTool(Command(plan)); }

  // A write beyond that size raises SIGXFSZ. It kills the program, or else the write fails as on a full disk.
  int RunUpTo(const String& bytes, bool kills) const {
    std::vector<String> command = Command(kHistory);
    // `env` settles what the signal does, `prlimit` sets the limits, and each then runs the rest
    // of the line, so the program inherits both. A core size of 0 keeps a killed program from
    // leaving a dump.
    command.insert(command.begin(), {"env", kills ? "--default-signal=XFSZ" : "--ignore-signal=XFSZ", "prlimit",
                                     "--core=0", "--fsize=" + bytes});
    return RunTool(command).exitCode;
  }

  String Bytes() const { return ReadWholeFile(file); }
  std::vector<String> Sql(std::string_view sql) const { return Split(Gdal({"sqlite3", file, String(sql)}), "\n"); }
  // Bare names, so that a listing can be compared without the path of the temporary folder.
  std::vector<path> Files() const {
    std::vector<path> files = ListFolder(folder.Path());
    for (path& each : files) each = each.filename();
    return files;
  }

  TempFolder folder;
  const String file = folder.Path() / "roads.gpkg";
};

TEST_F(PrepareCommand, GivesAFileOfGdalAHistory) {
  Gdal({"/usr/bin/python3", "-c", kMadeByGdal, file});
  // What must survive: ids, shapes, names, the entries of the spatial index, a view, a tile table,
  // and the text of an index and of the triggers.
  const String rows = R"(SELECT fid, hex(geom), name FROM "Straßen 2.0"; SELECT "No.", hex(geom), name FROM "order";
      SELECT fid, name, global_id FROM "it's"; SELECT * FROM "rtree_Straßen 2.0_geom"; SELECT count(*) FROM seen, tiles;
      SELECT sql FROM sqlite_master WHERE name = 'by_name' OR name GLOB 'rtree_Stra*' ORDER BY name)";
  const std::vector<String> before = Sql(rows);
  const ToolResult first = Run(kHistory);
  ASSERT_EQ(first.exitCode, 0) << first.errors;
  // Only `order` was made without a spatial index, so only it gets one. "it's" already has a
  // column global_id of its own, which is kept, so the new one becomes global_id_2.
  EXPECT_THAT(Split(first.output, "\n"),
              ElementsAre("Straßen 2.0: new field global_id", "Straßen 2.0: history (branches)",
                          "order: new field global_id", "order: history (branches)", "order: spatial index",
                          "it's: new field global_id_2", "it's: history (branches)"));
  EXPECT_EQ(Sql(rows), before);
  // An id has 36 characters and two braces. Three different ones show that the old rows were
  // filled and do not share a value.
  EXPECT_THAT(Sql(R"(SELECT count(DISTINCT global_id) FROM "order" WHERE length(global_id) = 38)"), ElementsAre("3"));
  EXPECT_EQ(GdalComplaints(file), "");

  // A second run must find nothing to do and must not even touch the file, since the comparison
  // covers every byte.
  const String prepared = Bytes();
  EXPECT_THAT(Run(kHistory).output, HasSubstr("Nothing changed"));
  EXPECT_TRUE(Bytes() == prepared);

  RunningProgram program({file});
  HttpClient service = program.Service("roads");
  EXPECT_EQ(service.Get("/2", {{"f", "json"}}).At("name"), "order") << "its id from before it had a catalogue";
  // One less than now, so that an edit in this very moment is not part of that state.
  const String then = std::to_string(NowMoment() - 1);
  const HttpResult edit =
      service.Post("/1/updateFeatures", {{"features", R"([{"attributes": {"fid": 10, "name": "Ours"}}])"}});
  EXPECT_EQ(edit.At("updateResults/0/success"), "true") << edit.body;
  // This write goes past the server while it has the file open. The old name must be found under
  // `then` all the same.
  GdalScript(file, R"(data.ExecuteSQL("UPDATE \"Straßen 2.0\" SET name = 'Theirs' WHERE fid = 11"))");
  // An empty moment asks for the present state.
  const auto names = [&](const String& moment) {
    const HttpResult answer =
        service.Get("/1/query", {{"outFields", "name"}, {"objectIds", "10,11"}, {"historicMoment", moment}});
    return answer.At("features/0/attributes/name") + "," + answer.At("features/1/attributes/name");
  };
  EXPECT_EQ(names(""), "Ours,Theirs");
  EXPECT_EQ(names(then), "Row 10,Row 11");

  // `program` still serves the file, so a plan that would add a table is refused, and the service
  // goes on answering as before.
  const ToolResult served = Run(R"({"kelvoPlan": 1, "tables": [{"name": "more"}]})");
  EXPECT_EQ(served.exitCode, 1);
  EXPECT_THAT(served.errors, HasSubstr("in use"));
  EXPECT_EQ(names(""), "Ours,Theirs");
}

TEST_F(PrepareCommand, EndsWithTheTableThatKeepsCopiesFromSynchronising) {
  constexpr char kPlan[] =
      R"({"kelvoPlan": 1, "history": "archive", "tables": [{"name": "a"}, {"name": "b", "history": "none"}]})";
  // The same plan runs twice. The first run makes the file and the second changes nothing, yet
  // both must end with the warning. Table b sets "none" against the "archive" of the whole plan.
  for (const char* begin : {"roads.gpkg: new file", "Nothing changed"}) {
    const String told = Run(kPlan).output;
    EXPECT_THAT(told, ::testing::StartsWith(begin));
    EXPECT_THAT(told, ::testing::EndsWith("b has no history: copies cannot synchronise\n"));
  }
}

TEST_F(PrepareCommand, MakesAFileOrLeavesNoTrace) {
  constexpr char kBad[] =
      R"({"kelvoPlan": 1, "tables": [{"name": "b"}], "relationships": [{"name": "r", "origin": "x"}]})";
  // The plan names a table b that could be made, but its relationship starts from a table x that
  // does not exist. As there was no file before, there must be none afterwards.
  EXPECT_EQ(Run(kBad).exitCode, 1);
  EXPECT_THAT(Files(), ElementsAre("plan.json"));

  EXPECT_EQ(Run(R"({"kelvoPlan": 1, "tables": [{"name": "a"}]})").exitCode, 0);
  const String made = Bytes();
  // In the second plan, column 17 is the closing brace after the comma, where a further name would
  // have to stand.
  for (const auto& [plan, words] : {std::pair{kBad, "relationships[0].origin: There is no table 'x'."},
                                    {R"({"kelvoPlan": 1,})", "Line 1, column 17: this is no JSON."}}) {
    const ToolResult refused = Run(plan);
    EXPECT_EQ(refused.exitCode, 1);
    EXPECT_EQ(refused.output, "");
    EXPECT_THAT(refused.errors, HasSubstr(words));
  }
  {
    SqliteConnection reader;
    reader.Open(file, SqliteOpen::readOnly, 0);
    // BEGIN alone takes no lock in SQLite; it is the SELECT that takes the read lock, and the open
    // transaction keeps it. The block ends the reader before the next case, which must fail for
    // another reason.
    reader.Execute("BEGIN; SELECT count(*) FROM a");
    EXPECT_THAT(Run(kHistory).errors, HasSubstr("The file is in use."));
  }
  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  EXPECT_THAT(Run(kHistory).errors, HasSubstr("it is write protected"));
  EXPECT_TRUE(Bytes() == made);
  EXPECT_THAT(Files(), ElementsAre("plan.json", "roads.gpkg"));
}

// Table a is written anew with its ids, b gets them in place and is copied. The file outgrows SQLite's cache. A limit
// on its size kills the program at a chosen byte: in each table and index that is written, and last inside the commit.
TEST_F(PrepareCommand, LeavesTheFileAsItWasWhenKilled) {
  // 60,000 rows of 200 characters make some 12 MB for each table. The insert into b gives two
  // values only, because SQLite leaves the computed column `one` out.
  const auto data =
      TestGeodatabase::Foreign(ForeignTable("a", "text TEXT") + ForeignTable("b", "text TEXT, one AS (1)") + R"(
      WITH RECURSIVE n(i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 60000)
        INSERT INTO a(text) SELECT printf('%0200d', i) FROM n;
      INSERT INTO b SELECT fid, text FROM a)");
  std::filesystem::rename(UnopenedCopy(data, "copy.gpkg"), file);
  const String before = Bytes();
  const auto expectAsBefore = [&] {
    EXPECT_TRUE(Bytes() == before);
    EXPECT_THAT(Files(), ElementsAre("plan.json", "roads.gpkg"));
  };
  // A trial run, to learn where the program writes. The file is put back before the first kill.
  ASSERT_EQ(Run(kHistory).exitCode, 0);
  // For each table or index with more than 100 pages beyond the old end, the average page offset
  // is a byte amid its new pages. The last limit is the offset of the last page, which needs room
  // beyond it.
  const std::vector<String> limits = Sql(Format(R"(
      SELECT CAST(avg(pgoffset) AS INTEGER) FROM dbstat WHERE pgoffset > %d GROUP BY name HAVING count(*) > 100;
      SELECT max(pgoffset) FROM dbstat)",
                                                before.size()));
  ASSERT_EQ(limits.size(), 6u) << "two tables, their indexes, the copy of b, the end";
  WriteWholeFile(file, before);

  for (const String& limit : limits) {
    SCOPED_TRACE(limit);
    // 128 plus the number of the signal tells that the signal ended the program and that it did
    // not give up by itself.
    EXPECT_EQ(RunUpTo(limit, true), 128 + SIGXFSZ);
    // Without this, a run that died before it wrote anything would pass as well.
    EXPECT_GT(std::filesystem::file_size(file), before.size());
    // Compares addresses, not texts, to know the last round. The first 100 bytes of a SQLite file
    // are its header.
    if (&limit == &limits.back()) {
      EXPECT_FALSE(Bytes().starts_with(before.substr(0, 100))) << "the header is written by the commit";
    }
    // The next program to open the file plays its journal back.
    Sql("PRAGMA schema_version");
    expectAsBefore();
  }
  // Here the signal is ignored and the write fails, so the program must put the file back itself.
  // No other program opens the file before the comparison.
  for (const String& limit : {limits.front(), limits.back()}) {
    EXPECT_EQ(RunUpTo(limit, false), 1);
    expectAsBefore();
  }

  // The file grows once new pages are written, so the interrupt falls into the work. If the
  // program ended before that, the test would prove nothing and stops.
  Process process = StartProcess(Command(kHistory));
  while (std::filesystem::file_size(file) == before.size()) ASSERT_FALSE(process.Wait(1));
  process.Signal(SIGINT);
  // An exit code of 1 shows that the program handled the interrupt and ended in its own way. The
  // file must be whole without anybody playing back a journal.
  EXPECT_EQ(process.Wait(-1), 1);
  expectAsBefore();
}

TEST_F(PrepareCommand, RefusesFilesThatAreGarbage) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("a", "text TEXT") + R"(
      WITH RECURSIVE n(i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 2000)
        INSERT INTO a(text) SELECT printf('%0200d', i) FROM n)");
  // The file does not exist yet, so this makes a SQLite database without the tables of a
  // GeoPackage. The rename further down replaces it.
  Sql("CREATE TABLE plain(a)");
  const String plain = Bytes();
  std::filesystem::rename(UnopenedCopy(data, "copy.gpkg"), file);
  const String sound = Bytes();
  // Overwrites 8192 bytes and keeps the length. From byte 100 on, the header stays readable and
  // the schema behind it does not; from the middle on, the damage lies further inside the file.
  const auto spoilt = [&](size_t place) { return String(sound).replace(place, 8192, 8192, '\xA5'); };
  const std::pair<const char*, String> cases[] = {{"empty", ""},
                                                  {"text", Repeated("no database ", 1000)},
                                                  {"no GeoPackage", plain},
                                                  {"cut", sound.substr(0, sound.size() / 2)},
                                                  {"schema spoilt", spoilt(100)},
                                                  {"rows spoilt", spoilt(sound.size() / 2)}};
  for (const auto& [name, bytes] : cases) {
    SCOPED_TRACE(name);
    WriteWholeFile(file, bytes);
    const ToolResult refused = Run(kHistory);
    EXPECT_EQ(refused.exitCode, 1) << refused.output;
    // The message has to say that the file is unchanged, and the next two checks hold it to that.
    EXPECT_THAT(refused.errors, HasSubstr("is as it was. "));
    EXPECT_TRUE(Bytes() == bytes);
    EXPECT_THAT(Files(), ElementsAre("plan.json", "roads.gpkg"));
  }
}

// In this process, since there are so many.
TEST_F(PrepareCommand, TakesASpoiltPlanWholeOrSaysWhyNot) {
  // Holds domains, subtypes, rules, field groups, a relationship and a topology, so that spoiling
  // it reaches the checks of all these parts.
  constexpr char kPlan[] = R"({"kelvoPlan": 1, "spatialReference": 3857, "history": "branches",
    "domains": [{"name": "d", "type": "String", "codes": {"x": "X"}}, {"name": "e", "type": "Integer", "range": [1, 9]}],
    "tables": [{"name": "a", "fullText": ["text"], "fields": [{"name": "text", "domain": "d", "length": 5},
                  {"name": "kind", "type": "Integer", "default": 1}, {"name": "size", "type": "Integer"}],
                "subtypes": {"field": "kind", "codes": [{"code": 1, "name": "One", "domains": {"size": "e"}}]},
                "rules": [{"name": "r", "kind": "Constraint", "expression": "size > 0", "events": ["insert"]}],
                "fieldGroups": [{"name": "g", "fields": ["text", "size"], "values": [["x", [1, 2]]]}]},
               {"name": "b", "geometry": "Polyline", "fields": [{"name": "a", "type": "GUID"}]}],
    "relationships": [{"name": "ab", "origin": "a", "destination": "b", "foreignKey": "a"}],
    "topologies": [{"name": "t", "rules": [{"rule": "NoDangles", "table": "b"}]}]})";
  const auto data = TestGeodatabase::Foreign(ForeignTable("a", "text TEXT") + "INSERT INTO a(text) VALUES ('x')");
  std::filesystem::rename(UnopenedCopy(data, "copy.gpkg"), file);
  const String before = Bytes();
  std::vector<String> plans = SpoiltDocuments(kPlan);
  // The plan must be sound before it is spoilt: if it were refused here, the exception would end
  // the test. Otherwise every spoilt plan could be refused for one and the same mistake.
  PrepareFile(file, kPlan);
  WriteWholeFile(file, before);
  plans.insert(plans.end(), HostileValues().begin(), HostileValues().end());
  for (const String& plan : plans) {
    // A spoilt plan may be very long, so the trace shows only its beginning.
    SCOPED_TRACE(plan.substr(0, 2000));
    try {
      PrepareFile(file, plan);
    } catch (const HResultError& error) {
      // A refusal must be a judgement on the plan, with words for the user, and not an unexpected
      // failure. An exception of another type is not caught and fails the test.
      EXPECT_NE(error.code, E_UNEXPECTED) << error.text;
      EXPECT_NE(error.text, "");
      // Stops the test at the first difference, since the plans after it count on the original
      // file.
      ASSERT_TRUE(Bytes() == before);
      continue;
    }
    // The plan was taken, so a second run must have nothing left to make. Anything it still made
    // would be a part that the first run passed over in silence.
    EXPECT_THAT(PrepareFile(file, plan).made, ::testing::IsEmpty());
    WriteWholeFile(file, before);
  }
}

}  // namespace
}  // namespace kelvo::test
