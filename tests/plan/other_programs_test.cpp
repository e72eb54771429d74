/*
 * Lets GDAL, the sqlite3 shell and plain SQL write to geodatabase files, and checks that tables
 * opened through this library still give the right rows, ids, indexes and history. A file starts
 * out as one made here or as a foreign one, which Prepare may then take over with a plan. In the
 * other direction SendValue and SendShape act as a client's edit: the value passes RowMapper's
 * Check, then Write, then the row's Store, and the first failure comes back as the HRESULT.
 */
#include <gmock/gmock.h>

#include "base/property_set.h"
#include "base/text.h"
#include "geodatabase/edits.h"
#include "geodatabase/history.h"
#include "geodatabase/row_mapper.h"
#include "geometry/geometry.h"
#include "support/gdal.h"
#include "support/plans.h"

// Files go back and forth between us and GDAL.
namespace kelvo::test {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::MatchesRegex;

// Asks for braces, upper-case hex digits, a version digit 4 and a variant digit of 8, 9, A or B.
// The whole text must match, so a lower-case id or one without braces fails.
const auto IsGlobalId = MatchesRegex(R"(\{[0-9A-F]{8}-[0-9A-F]{4}-4[0-9A-F]{3}-[89AB][0-9A-F]{3}-[0-9A-F]{12}\})");

// Three wells through ogr2ogr, with columns of their own only.
void AppendWithGdal(const TestGeodatabase& data) {
  const path source = data.Folder() / "more.csv";
  WriteWholeFile(source, "WKT,name\nPOINT (7 7),Heron\nPOINT (8 8),Crane\nPOINT (9 9),Stork\n");
  // -nln is needed because the CSV layer goes by its file's name, and -a_srs labels the points
  // without moving them, which the box in the first test relies on.
  Gdal({"ogr2ogr", "-append", "-nln", "wells", "-a_srs", "EPSG:3857", data.Path(), source});
}

constexpr char kWells[] = R"({"history": "branches", "tables": [
    {"name": "wells", "geometry": "Point", "fields": [{"name": "name", "type": "String"}], "fullText": ["name"]}]})";

// The first two inserts get ids 1 and 2, ogr2ogr adds 3 to 5, and the SQL insert 6 and 7. The
// script changes row 1 and deletes row 2, hence the id sets expected below.
TEST(OtherPrograms, RowsGetGlobalIdsAndEnterIndexesAndHistory) {
  const PlannedGeodatabase data(kWells);
  const auto wells = data.Open("wells");
  Insert(wells, {{"name", "Old"}});
  Insert(wells, {{"name", "Dry"}});
  const Moment before = data->GetMoment();
  AppendWithGdal(data);
  GdalScript(data.Path(), R"(
wells = data.GetLayer("wells")
row = wells.GetFeature(1)
row["name"] = "Older"
wells.SetFeature(row)
wells.DeleteFeature(2))");
  // One id comes in lower case without braces and must end up in the usual form; the other is
  // empty and must be replaced by a new one.
  data.Sql("INSERT INTO wells(name, global_id) VALUES ('Own', '0a1b2c3d-0000-4000-8000-00000000000a'), ('Blank', '')");
  const String first = Rows(wells, "global_id").at(0);
  data.Sql("UPDATE wells SET global_id = NULL WHERE object_id = 1");

  const std::vector<String> ids = Rows(wells, "global_id");
  EXPECT_EQ(ids.at(0), first);
  EXPECT_THAT(ids, Each(IsGlobalId));
  // Row 2 is gone, so the list holds rows 1, 3, 4, 5, 6 and 7, and index 4 is row 6.
  EXPECT_EQ(ids.at(4), "{0A1B2C3D-0000-4000-8000-00000000000A}");
  const DifferenceIds changes = GetDifferenceIds(wells, before, data->GetMoment());
  EXPECT_EQ(changes.inserts, (IdSet{3, 4, 5, 6, 7}));
  EXPECT_EQ(changes.updates, IdSet{1});
  EXPECT_EQ(changes.deletes, IdSet{2});
  // The history must hold the ids that the table ended up with, not those first written. Starting
  // at begin() + 1 leaves out row 1, as fid > 2 does.
  EXPECT_EQ(data.Sql("SELECT c_global_id FROM kelvo_h1 WHERE fid > 2 ORDER BY fid"),
            std::vector(ids.begin() + 1, ids.end()));
  // The box leaves out Heron at 7 7 but takes in Crane and Stork; the text then narrows these two
  // down to Crane.
  const int64_t found = wells->Count({.geometry = ShapeOf(Box(7.5, 7.5, 10, 10)), .text = {{.text = "crane"}}});
  EXPECT_EQ(found, 1);
  EXPECT_EQ(GdalComplaints(data.Path()), "");
}

TEST(OtherPrograms, CanAppendToAnOlderFileOnceItWasOpenedOrPrepared) {
  for (const bool byPlan : {false, true}) {
    const PlannedGeodatabase data(kWells);
    Insert(data.Open("wells"), {{"name", "Old"}});
    data.Sql("DROP TRIGGER kelvo_ids_1_insert");
    data.Sql("DROP TRIGGER kelvo_ids_1_copied");
    data.Sql("DROP TRIGGER kelvo_ids_1_keep");
    // Edits the stored SQL of the table so that its TEXT(38) column gets a random id as default.
    // Defensive mode must be off and writable_schema on, or SQLite refuses the UPDATE. The substr
    // calls drop one hex digit where the fixed 4 and the variant go, and 1 + (random() & 3) is 1
    // to 4, which picks one of 8, 9, A and B.
    Gdal(
        {"sqlite3", data.Path(), ".dbconfig defensive off",
         R"sql(PRAGMA writable_schema = ON;
        UPDATE sqlite_master SET sql = replace(sql, 'TEXT(38)', 'TEXT(38) NOT NULL DEFAULT (''{'' || )sql"
         R"sql(hex(randomblob(4)) || ''-'' || hex(randomblob(2)) || ''-4'' || substr(hex(randomblob(2)), 2) || ''-'' || )sql"
         R"sql(substr(''89AB'', 1 + (random() & 3), 1) || substr(hex(randomblob(2)), 2) || ''-'' || )sql"
         R"sql(hex(randomblob(6)) || ''}'')') WHERE name = 'wells')sql"});
    // Without a complaint at this point the older state was not reproduced and the rest would
    // prove nothing, so the test stops.
    ASSERT_NE(GdalComplaints(data.Path()), "");

    if (byPlan) {
      EXPECT_THAT(Prepare(data, "{}"), ElementsAre("wells: global ids for other programs' rows"));
    } else {
      data.Connect();
    }
    AppendWithGdal(data);
    EXPECT_THAT(Rows(data.Open("wells"), "global_id"), ElementsAre(IsGlobalId, IsGlobalId, IsGlobalId, IsGlobalId));
    EXPECT_EQ(GdalComplaints(data.Path()), "");
  }
}

// The insert gives size alone and leaves the rest to SQLite: twice is 4 * 2 = 8, code is A7B, and
// strftime returns a format without placeholders as it stands, here read back with milliseconds.
TEST(OtherPrograms, TablesKeepTheirComputedDefaultsWhenPrepared) {
  const auto data = TestGeodatabase::Foreign(ForeignTable(
      "log",
      "size INTEGER, twice INTEGER AS (size * 2), made DATETIME NOT NULL DEFAULT (strftime('2020-01-02T03:04:05Z')), "
      "code TEXT DEFAULT ('A' || 7 || 'B')"));
  EXPECT_THAT(Prepare(data, R"({"history": "archive"})"),
              ElementsAre("log: the generated column twice stays in the file, but is no longer served",
                          "log: new field global_id", "log: history (archive)"));
  const auto log = data.Open("log");
  EXPECT_TRUE(log->Info()->fields[log->Info()->fields.Find("code")].defaultValue.IsNothing());
  Insert(log, {{"size", 4}});
  EXPECT_THAT(data.Sql("SELECT twice, made, code FROM log"), ElementsAre("8|2020-01-02T03:04:05.000Z|A7B"));
}

TEST(OtherPrograms, KeepTheirNotesToThemselvesUnlessAPlanNamesThem) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("layer_styles", "name TEXT"));
  EXPECT_THAT(Prepare(data, R"({"history": "archive"})"), ElementsAre());
  EXPECT_THAT(Prepare(data, R"({"history": "archive", "tables": [{"name": "layer_styles"}]})"),
              ElementsAre("layer_styles: new field global_id", "layer_styles: history (archive)"));
}

// Row 2 is deleted before the third insert and row 3 before the fourth, so the ids must go on to 3
// and 4. A plain INTEGER PRIMARY KEY takes the highest id plus one and would hand out 2 again.
TEST(OtherPrograms, IdsOfDeletedRowsNeverComeBackOnceThereIsAHistory) {
  // These spell the key in ways that are hard to read from SQL: beside a column named rowid, with
  // a named constraint, with PRIMARY KEY also inside a string or comment, or at table level before
  // a line comment.
  for (const char* columns : {"fid INTEGER PRIMARY KEY, name TEXT, rowid REAL DEFAULT 1e300",
                              "fid integer CONSTRAINT k primary key ASC ON CONFLICT ABORT NOT NULL, name",
                              "name TEXT DEFAULT 'PRIMARY KEY', \"the id\" INTEGER NOT NULL, CHECK (name <> ')'), "
                              "PRIMARY KEY(\"the id\") -- last\n",
                              "fid INTEGER /* PRIMARY KEY */ PRIMARY KEY CHECK (fid > 0), name TEXT UNIQUE"}) {
    SCOPED_TRACE(columns);
    const auto data = TestGeodatabase::Foreign(ForeignTable("log", "name TEXT") +
                                               Format("DROP TABLE log; CREATE TABLE log(%s);", columns) +
                                               "INSERT INTO log(name) VALUES ('first'), ('second')");
    Prepare(data, R"({"history": "archive"})");
    const auto log = data.Open("log");
    Delete(log, 2);
    EXPECT_EQ(Insert(log, {{"name", "third"}}), 3);
    Delete(log, 3);
    data.Sql("INSERT INTO log(name) VALUES ('theirs')");
    EXPECT_THAT(Rows(log, "name"), ElementsAre("first", "theirs"));
    // Not rowid, since the first case has a REAL column of that name, whose default 1e300 would
    // come back instead of the key.
    EXPECT_THAT(data.Sql("SELECT max(_rowid_) FROM log"), ElementsAre("4"));
    EXPECT_THAT(data.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
  }
}

HRESULT SendValue(ITable* table, const Variant& value) {
  RowMapper mapper;
  ComPtr<IPropertySet> attributes;
  Must(mapper.Init(table, {}));
  const ComPtr<IRow> row = table->GetRow(1);
  Must(CreatePropertySet(attributes.Out()));
  Must(attributes->SetProperty("n", value));
  EditError error;
  RETURN_IF_FAILED(mapper.Check(attributes, nullptr, row, &error));
  RETURN_IF_FAILED(mapper.Write(attributes, nullptr, row, &error));
  return Guarded([&] { row->Store(); });
}

// What a client was shown of the cell, and something else that must reach the file.
struct SentBack {
  const char *column, *cell;
  Variant shown, other;
};

TEST(OtherPrograms, MayKeepWhateverAClientIsShownAndSendsBack) {
  // 40000 is above the 32767 of a 16-bit integer, and the bytes 42 e4 are not valid UTF-8, hence
  // the U+FFFD. As a double 123456789012345678 becomes 123456789012345680, which must count as
  // unchanged, while 123456789012345679 rounds to the same double and must still be written.
  const SentBack cases[] = {
      {"INTEGER", "'n/a'", nullptr, 5},
      {"INTEGER", "2.5", 2.5, 3},
      {"SMALLINT", "40000", 40000, 7},
      {"FLOAT", "1234567.89", 1234567.89, 1234567.91},
      {"FLOAT", "0.10000000149011612", 0.1, 0.2},
      {"NUMERIC(18)", "123456789012345678", 123456789012345678, 123456789012345677},
      {"NUMERIC(18)", "123456789012345678", 123456789012345680, 123456789012345679},
      {"DATETIME", "1714564800", nullptr, "2024-05-01T12:00:00Z"},
      {"DATE", "''", nullptr, "2024-05-01"},
      {"DATE", "'0050-01-01'", nullptr, "2024-05-01"},
      {"TEXT", "CAST(x'42e4' AS TEXT)", "B\uFFFD", "Bär"},
      {"TEXT", "'<script>'", "&lt;script&gt;", "x"},
      {"", "12", 12, 13},
  };
  for (const auto& [column, cell, shown, other] : cases) {
    SCOPED_TRACE(Format("%s %s", column, cell));
    const auto data = TestGeodatabase::Foreign(ForeignTable("log", Format("n %s", column)));
    data.Sql(Format("INSERT INTO log(n) VALUES (%s)", cell));
    const auto log = data.Open("log");
    // typeof tells 5 from '5', and hex compares the bytes even where they are not valid text.
    const auto stored = [&] { return data.Sql("SELECT typeof(n), hex(n) FROM log"); };
    const auto before = stored();
    EXPECT_OK(SendValue(log, shown));
    EXPECT_EQ(stored(), before);
    EXPECT_OK(SendValue(log, other));
    EXPECT_NE(stored(), before);
  }
  const auto data = TestGeodatabase::Foreign(ForeignTable("log", "n INTEGER"));
  data.Sql("INSERT INTO log(n) VALUES (2.5)");
  EXPECT_EQ(SendValue(data.Open("log"), 3.5), E_FIELD_VALUE);
}

// The column has no declared type, so 12 is stored as an integer, which SQLite does not hold equal
// to the text '12' there. After Prepare the filter has to find it.
TEST(OtherPrograms, NumbersAmongTextsAreFoundOnceThePlanHasSettledTheirType) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("houses", "number"));
  data.Sql("INSERT INTO houses(number) VALUES (12), ('12a')");
  Prepare(data, R"({"history": "archive"})");
  EXPECT_THAT(Rows(data.Open("houses"), "number", "number = '12'"), ElementsAre("12"));
}

// Both stored values break their limits: 'longer' has 6 characters where 3 are allowed, and 9 lies
// outside 1 to 5. Sending them back passes, but a different value that breaks the same limit is
// refused.
TEST(OtherPrograms, MayKeepTextsAndCodesThatTheServiceTakesFromNobody) {
  TestGeodatabase data;
  const auto notes = data.Create(Class("notes").Text("n", 3)),
             pipes = data.Create(Class("pipes").Integer("n", Range("bores", 1, 5)));
  data.Sql("INSERT INTO notes(n) VALUES ('longer')");
  data.Sql("INSERT INTO pipes(n) VALUES (9)");
  EXPECT_OK(SendValue(notes, "longer"));
  EXPECT_EQ(SendValue(notes, "longest"), E_TEXT_TOO_LONG);
  EXPECT_OK(SendValue(pipes, 9));
  EXPECT_EQ(SendValue(pipes, 8), E_FIELD_VALUE);
}

Variant Curved(GeometryType type) {
  Shape shape;
  shape.type = type;
  shape.StartPart(type == GeometryType::Polygon ? PartKind::outerRing : PartKind::path);
  shape.AddVertex({0, 0});
  shape.AddArc({1, 1}, {2, 0});
  if (type == GeometryType::Polygon) shape.AddVertex({0, 0});
  return MakeGeometry(std::move(shape));
}

// As a client's edit; `id` 0 adds a row.
HRESULT SendShape(ITable* table, int64_t id, const Variant& shape) {
  RowMapper mapper;
  Must(mapper.Init(table, {.defaultZ = std::nan(""), .insert = id == 0, .trueCurves = true}));
  const ComPtr<IRow> row = id == 0 ? table->CreateRow() : table->GetRow(id);
  ComPtr<IPropertySet> attributes;
  Must(CreatePropertySet(attributes.Out()));
  const auto geometry = query<IGeometry>(shape.Object());
  EditError error;
  // A new row has no earlier state to check against, so Check gets null for it, while Write gets
  // the row in both cases.
  RETURN_IF_FAILED(mapper.Check(attributes, geometry, id == 0 ? nullptr : row.Get(), &error));
  RETURN_IF_FAILED(mapper.Write(attributes, geometry, row, &error));
  return Guarded([&] { row->Store(); });
}

TEST(OtherPrograms, FindEveryShapeFitForItsColumn) {
  const TestGeodatabase made;
  GdalScript(made.Path(), R"py(
metres = osr.SpatialReference()
metres.ImportFromEPSG(3857)
for name, kind in [("bags", ogr.wkbGeometryCollection), ("lines", ogr.wkbLineString), ("areas", ogr.wkbMultiPolygon)]:
    data.CreateLayer(name, metres, kind)
mixed = data.CreateLayer("mixed", metres, ogr.wkbUnknown)
for text in ["POINT (1 2)", "POINT ZM (1 2 3 4)"]:
    row = ogr.Feature(mixed.GetLayerDefn())
    row.SetGeometry(ogr.CreateGeometryFromWkt(text))
    mixed.CreateFeature(row))py");
  Prepare(made, R"({"history": "archive", "tables": [{"name": "roads", "geometry": "Polyline"}]})");
  const auto mixed = made.Open("mixed");
  EXPECT_OK(SendShape(mixed, 1, Point(5, 6)));
  EXPECT_OK(SendShape(mixed, 0, Point(7, 8)));
  EXPECT_EQ(SendShape(mixed, 2, Point(5, 6)), E_INVALID_GEOMETRY) << "it would lose its height";
  EXPECT_OK(SendShape(made.Open("bags"), 0, Point(1, 2)));
  Shape twoParts = ShapeOf(Line({{0, 0}, {1, 1}}));
  twoParts.AddPart(ShapeOf(Line({{2, 2}, {3, 3}})));
  EXPECT_OK(SendShape(made.Open("lines"), 0, MakeGeometry(twoParts)));
  made->Refresh();
  EXPECT_OK(SendShape(made.Open("lines"), 0, Curved(GeometryType::Polyline)));
  for (int twice = 0; twice < 2; ++twice) {
    EXPECT_OK(SendShape(made.Open("roads"), 0, Curved(GeometryType::Polyline)));
    EXPECT_OK(SendShape(made.Open("areas"), 0, Curved(GeometryType::Polygon)));
  }
  EXPECT_OK(SendShape(made.Open("roads"), 0, Line({{0, 0}, {1, 1}})));

  EXPECT_EQ(GdalComplaints(made.Path()), "");
  // Cutting at the first " (" leaves the type, so POINT ZM (1 2 3 4) gives POINT ZM. That it still
  // stands second shows that the refused flat point did not replace it.
  EXPECT_THAT(Split(GdalScript(made.Path(), R"(
for name in ["mixed", "bags", "lines", "roads", "areas"]:
    print(*(row.geometry().ExportToIsoWkt().split(" (")[0] for row in data.GetLayer(name)), sep=", "))"),
                    "\n"),
              ElementsAre("POINT, POINT ZM, POINT", "MULTIPOINT", "MULTILINESTRING, MULTICURVE",
                          "MULTICURVE, MULTICURVE, MULTILINESTRING", "MULTISURFACE, MULTISURFACE"));
}

}  // namespace
}  // namespace kelvo::test
