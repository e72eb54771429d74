// Which rows and fields an export holds, and how it fails.

#include "exports.h"

#include "geodatabase/snapshot.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using testing::_;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

// Each format gets the same request from a caller who may see his own rows only, and the whole
// text of the answer is searched, so that a new leak shows wherever it turns up.
TEST(Export, HoldsOnlyWhatTheCallerCouldQuery) {
  const WellField data;
  ExportService service(data, WellField::kMap, OnlyOwnRows());
  for (const std::string_view format : kExportFormats) {
    const Answer answer =
        service.AskExport(format, R"("layers": "0,3", "geometry": "0,0,10,10", "returnAttachments": true)");
    const path file = service.FileOf(answer);
    // "*" lists the names of the fields too, so a hidden column is found even if all its values
    // are null.
    const String all = Join(format == "excel" ? ReadWorkbook(file) : ReadBack(file, "*"), "\n");
    EXPECT_THAT(all, HasSubstr("Near")) << format;
    // KML takes no tables, so the text "at Near" must be missing there and the first warning must
    // say why. The other formats must hold that text and not give that warning; comparing two
    // truths fails in either direction.
    EXPECT_EQ(all.find("at Near") != all.npos, format != "kml") << all;
    EXPECT_EQ(answer.At("warnings/0").find("no tables") != all.npos, format == "kml") << answer.body;
    for (const char* kept : {"secret", "hush", "Other", "Unshown", "Far", "nowhere", ".png"}) {
      EXPECT_THAT(all, Not(HasSubstr(kept))) << format;
    }
  }
}

TEST(Export, OfSeveralLayersIsOneFeatureCollectionWithTheFieldsAskedFor) {
  const WellField data;
  ExportService service(data, WellField::kMap);
  const Answer document = service.DocumentAt(
      service.Export("geojson", R"("layers": "0,1", "layerQueries": {"0": {"fields": ["name", "secret"]}})"));
  EXPECT_EQ(document.At("crs/properties/name"), "EPSG:3857");
  // The features of both layers stand in one list in the order of the layers: three wells, then
  // the only tree.
  EXPECT_EQ(document.At("features/*/properties/name"), "Near,Other,Far,Oak");
  // The pattern covers the whole object: the ids come along unasked, while "secret" is absent
  // although the request names it.
  EXPECT_THAT(document.At("features/0/properties"),
              MatchesRegex(R"(\{"object_id":1,"name":"Near","global_id":"[^"]*"\})"));
  // Both layers have a first row.
  EXPECT_THAT(document.At("features/0"), StartsWith(R"({"type":"Feature","geometry")"));
}

TEST(Export, FailsWholeWithTheReason) {
  const String point = ShapeLiteral(Point(1, 2));
  // Each table fails in its own way. The second shape of "broken" has five bytes, fewer than the
  // header of a GeoPackage geometry; "stray" holds a line among points. In "unreadable" the
  // smallest 64-bit integer has no absolute value, so SQLite raises an overflow when it computes
  // the column, which is as late as the reading of the second row.
  const auto data = TestGeodatabase::Foreign(
      ForeignFeatures("broken", "POINT", "") + ForeignFeatures("stray", "POINT", "") + ForeignTable("notes", "") +
      ForeignTable("unreadable", "n INTEGER") +
      Format("INSERT INTO broken(geom) VALUES (%s), (x'4750000100'); INSERT INTO stray(geom) VALUES (%s), (%s);", point,
             point, ShapeLiteral(Line({{1, 2}, {3, 4}}))) +
      "INSERT INTO unreadable(n) VALUES (1), (-9223372036854775808);"
      "ALTER TABLE unreadable ADD COLUMN overflowing INTEGER AS (abs(n))");
  ExportService service(data, R"json({"layers": [{"id": 0, "source": "broken"}, {"id": 1, "source": "stray"}],
      "tables": [{"id": 2, "source": "notes"}, {"id": 3, "source": "unreadable"}]})json");
  // `AllOf` is needed for the tables: without "queryOption" their rows would not be read, and
  // nothing could fail.
  const auto expectRefusal = [&](const char* format, int layer, const char* words) {
    const Answer answer = service.AskExport(format, AllOf({layer}));
    EXPECT_EQ(answer.status, 500) << format;
    EXPECT_EQ(answer.Error(), "Error in extracting data.") << format << answer.body;
    EXPECT_THAT(answer.At("error/details/0"), HasSubstr(words)) << format;
  };
  for (const char* format : kExportFormats) {
    expectRefusal(format, 0, "Layer: broken");
    // KML would refuse this table for being a table, before the bad row matters. The `string_view`
    // makes this a comparison of texts, not of pointers.
    if (format != std::string_view("kml")) expectRefusal(format, 3, "Table: unreadable");
  }
  expectRefusal("shapefile", 1, "one kind only");
  expectRefusal("csv", 1, "a shape that is none");
  expectRefusal("kml", 2, "only layers with shapes");
  // Checked once after all refusals: a file begun before the bad row was met must be gone as well.
  EXPECT_THAT(service.OutputFiles(), IsEmpty());
}

TEST(Export, KeepsALastingAddressUntilItsLayerIsEdited) {
  WellField data;
  ExportService service(data, WellField::kMap);
  const String durable = R"("replicaOptions": {"returnDurableUrl": true})";
  const path file = service.Export("csv", durable);
  // The test writes to this path next, so it stops here if the address is not the lasting one.
  ASSERT_THAT(file.native(), MatchesRegex(".*/DurableUrl/[0-9a-f]{32}\\.csv"));
  // A file that is made anew loses this mark.
  WriteWholeFile(file, "kept");
  // Trees are not in this export, which is of layer 0 alone, so the edit must leave the file and
  // its mark as they are.
  Insert(data.trees, {{"name", "Elm"}});
  EXPECT_EQ(service.Export("csv", durable), file);
  EXPECT_EQ(service.BytesAt(file), "kept");

  // An edit of the exported layer renews the content but not the address, which others may have
  // kept.
  Update(data.wells, 1, {{"name", "Renamed"}});
  EXPECT_EQ(service.Export("csv", durable), file);
  EXPECT_THAT(ReadBack(file, "name"), ElementsAre(_, "Renamed", "Other", "Far"));
  const path both = service.Export("csv", durable + R"(, "layers": "0,1")");
  EXPECT_EQ(both.extension(), ".zip");
  // `ReadBack` sorts the names in the archive, hence trees before wells although the wells are
  // layer 0.
  EXPECT_THAT(ReadBack(both, "name"), ElementsAre("# trees.csv", "Oak", "Elm", "# wells.csv", _, _, _));
}

TEST(Export, TellsOfTheTextsThatItHadToCut) {
  const PlannedGeodatabase data(
      R"({"history": "branches", "tables": [{"name": "notes", "fields": [{"name": "text", "type": "String"}]}]})");
  // The lengths lie on both sides of two limits: a text in a shapefile has at most 254 bytes, a
  // cell in Excel 32,767 characters. So Excel cuts one of the four, a shapefile the other three,
  // and CSV none.
  for (const size_t length : {254, 255, 32'767, 32'768}) Insert(data.Open("notes"), {{"text", String(length, 'x')}});
  ExportService service(data);
  EXPECT_THAT(service.AskExport("excel", AllOf({0})).At("warnings/0"), HasSubstr("notes: in 1 of its rows"));
  EXPECT_EQ(service.AskExport("csv", AllOf({0})).At("warnings"), "absent");
  // The second answer is of the file that is there already.
  for (int round = 0; round < 2; ++round) {
    // The warning must therefore be kept with the file, since in the second round no row is read
    // that could cause it again.
    const Answer answer =
        service.AskExport("shapefile", AllOf({0}) + R"(, "replicaOptions": {"returnDurableUrl": true})");
    EXPECT_THAT(answer.At("URL"), HasSubstr("DurableUrl"));
    EXPECT_THAT(answer.At("warnings/0"), HasSubstr("notes: in 3 of its rows")) << answer.body;
  }
}

TEST(Export, TellsOfATableWithoutRowsWhereNoneCanBeRelated) {
  // The table has a row, so "no rows" below comes from the request and not from an empty table.
  const auto data = TestGeodatabase::Foreign(ForeignTable("notes", "") + "; INSERT INTO notes DEFAULT VALUES;");
  ExportService service(data);
  for (const char* format : {"csv", "sqlite"}) {
    EXPECT_THAT(service.AskExport(format, R"("layers": "0")").At("warnings/0"), HasSubstr("notes: no rows")) << format;
    // With "queryOption" set to "all" the row is taken without any relation, and there is nothing
    // to warn of.
    EXPECT_EQ(service.AskExport(format, AllOf({0})).At("warnings"), "absent") << format;
  }
}

TEST(Export, GoesOnInAFurtherSheetWhenOneIsFull) {
  // A sheet has 1,048,576 rows, one of them for the names. Of these 1,048,577 rows the first sheet
  // thus takes 1 to 1,048,575, and the second repeats the names and takes the last two.
  const auto data = TestGeodatabase::Foreign(ForeignTable("many", "") + R"(
      WITH RECURSIVE n(i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 1048577) INSERT INTO many SELECT i FROM n)");
  ExportService service(data);
  // Only the small sheet is read: its rows tell where the full one ended.
  EXPECT_THAT(PythonLines(R"(
import sys, openpyxl
full, further = openpyxl.load_workbook(sys.argv[1], read_only=True)
print(full.max_row, *further.values))",
                          service.Export("excel", AllOf({0}))),
              ElementsAre("1048576 ('fid',) (1048576,) (1048577,)"));
}

TEST(Snapshot, HidesWhatOthersCommitWhileItLasts) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("notes", "") + "INSERT INTO notes VALUES (1)");
  const ComPtr<ITable> notes = data.Open("notes");
  {
    Snapshot snapshot;
    snapshot.Take(data.Get());
    data.Sql("INSERT INTO notes VALUES (2)");
    // Row 2 is stored already, yet a reader under the snapshot goes on seeing the state at `Take`;
    // the same holds for the deletion below.
    EXPECT_THAT(Rows(notes, "fid"), ElementsAre("1"));
    data.Sql("DELETE FROM notes WHERE fid = 1");
    EXPECT_THAT(Rows(notes, "fid"), ElementsAre("1"));
  }
  // Both edits show as soon as the block ends and destroys the snapshot.
  EXPECT_THAT(Rows(notes, "fid"), ElementsAre("2"));
}

}  // namespace
}  // namespace kelvo::test
