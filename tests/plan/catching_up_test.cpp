/*
 * Tests how the library catches up with edits and schema changes made to a GeoPackage file without
 * its help. A typical test prepares a file from a JSON plan, changes it with plain SQL or a GDAL
 * script, and then calls FollowOthers or GetMoment, which is when the library takes the changes
 * in. Results are read back through tables opened anew, through views of the past, and through SQL
 * on the library's own tables. A moment for comparison has to be taken before the foreign change.
 * Some tests call neither method, because ids must be right at once or opening the file must do
 * the work.
 */
#include <gmock/gmock.h>

#include "base/sqlite.h"
#include "base/text.h"
#include "base/time.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "geodatabase/edits.h"
#include "geodatabase/following.h"
#include "geodatabase/history.h"
#include "support/gdal.h"
#include "support/paths.h"
#include "support/plans.h"

// What other programs do to a prepared file, and what follows from it once we look.
namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Shared plan with several things that depend on a row: attachments have to go when it is deleted,
// shape_length and shape_area are worked out from its polygon, and the topology collects dirty
// areas where shapes change. Tests that look for these results need the parts to stay in the plan.
constexpr char kTown[] = R"({"history": "branches", "tables": [
    {"name": "lots", "geometry": "Polygon", "attachments": true, "fields": [
      {"name": "name", "type": "String", "length": 20, "default": "Lot"}, {"name": "size", "type": "Integer"},
      {"name": "shape_length", "type": "Double"}, {"name": "shape_area", "type": "Double"}]}],
  "topologies": [{"name": "cover", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})";

// The result is exactly "ok" when integrity_check returns its single row and GDAL has nothing to
// add. Otherwise SQLite's problems come one per line with GDAL's text behind them, so a failed
// comparison shows what is wrong.
String Soundness(const TestGeodatabase& data) {
  return Join(data.Sql("PRAGMA integrity_check"), "\n") + GdalComplaints(data.Path());
}

// The attachment serves as a witness: it has to vanish together with its row, and to stay when the
// row merely comes back through a reload.
void AddAttachment(ITable* table, int64_t row) {
  const ComPtr<IAttachments> attachments = table->GetAttachments();
  attachments->Add(row, {.name = "deed.txt", .data = "Sold."});
}

// GetMoment comes first because it also takes in what others have done so far. Callers can
// therefore run plain SQL and ask for the differences directly, without a FollowOthers call in
// between.
DifferenceIds ChangesSince(const TestGeodatabase& data, std::string_view table, Moment since) {
  const Moment now = data->GetMoment();
  return GetDifferenceIds(data.Open(table), since, now);
}

TEST(CatchingUp, WhatFollowsFromAnEditFollowsFromTheirsToo) {
  const PlannedGeodatabase data(kTown);
  const auto lots = data.Open("lots");
  // Makes three squares of 10 by 10 side by side, with ids 1 to 3, which touch but do not overlap.
  for (const int x : {0, 10, 20}) Insert(lots, {{"name", "Old"}, {"shape", Box(x, 0, x + 10, 10)}});
  AddAttachment(lots, 3);
  // The areas are cleared on both sides of a GetMoment call, and one more call must bring none
  // back. Without this clean start, the count of two further down could include areas left by the
  // inserts above.
  data.Sql("DELETE FROM cover_dirty_areas");
  data->GetMoment();
  data.Sql("DELETE FROM cover_dirty_areas");
  data->GetMoment();
  ASSERT_THAT(data.Sql("SELECT * FROM cover_dirty_areas"), IsEmpty());

  // Lot 1 grows from 10 to 20 wide and so covers lot 2 as well, while lot 3, the one with the
  // attachment, is deleted.
  GdalScript(data.Path(), R"py(
lots = data.GetLayer("lots")
moved = lots.GetFeature(1)
moved.SetGeometry(ogr.CreateGeometryFromWkt("MULTIPOLYGON (((0 0,20 0,20 10,0 10,0 0)))"))
lots.SetFeature(moved)
lots.DeleteFeature(3))py");
  data->GetMoment();
  // The new shape is 20 by 10, so its area is 200 and its outline 2 * (20 + 10) = 60. GDAL wrote
  // only the geometry; both numbers have to come from the follow-up.
  EXPECT_THAT(data.Sql("SELECT shape_area, shape_length FROM lots WHERE object_id = 1"), ElementsAre("200.0|60.0"));
  EXPECT_THAT(data.Sql("SELECT * FROM lots_attachments"), IsEmpty());
  // One changed and one deleted lot leave two areas to check again.
  EXPECT_THAT(data.Sql("SELECT * FROM cover_dirty_areas"), SizeIs(2));
  // Three lots were inserted and one was deleted by GDAL, so the stored count has to go down to 2
  // as well.
  EXPECT_THAT(
      data.Sql("SELECT row_count FROM kelvo_class_state JOIN kelvo_dataset ON id = dataset WHERE name = 'lots'"),
      ElementsAre("2"));
  // Once is enough.
  data->GetMoment();
  EXPECT_THAT(data.Sql("SELECT * FROM cover_dirty_areas"), SizeIs(2));
}

// The plan asks for global ids but for no history, so the follow-up cannot lean on recorded
// versions to learn which rows were touched.
TEST(CatchingUp, NeedsNoHistory) {
  const PlannedGeodatabase data(R"({"globalIds": true, "tables": [
      {"name": "lots", "geometry": "Polygon", "attachments": true}]})");
  const auto lots = data.Open("lots");
  for (const int x : {0, 10}) Insert(lots, {{"shape", Box(x, 0, x + 10, 10)}});
  AddAttachment(lots, 2);
  const Date before = lots->GetLastEdit();
  // Our own inserts must not be noted as edits of others. The same table is empty again at the
  // end, once FollowOthers has dealt with the two statements below.
  EXPECT_THAT(data.Sql("SELECT * FROM kelvo_other_edit"), IsEmpty());
  data.Sql("UPDATE lots SET shape = (SELECT shape FROM lots WHERE object_id = 2) WHERE object_id = 1");
  data.Sql("DELETE FROM lots WHERE object_id = 2");
  FollowOthers(data.Get());
  // The comparison is strict: an edit made by others has to move the table's last edit forward,
  // just as one of ours would.
  EXPECT_GT(lots->GetLastEdit(), before);
  EXPECT_THAT(data.Sql("SELECT * FROM lots_attachments"), IsEmpty());
  EXPECT_THAT(data.Sql("SELECT * FROM kelvo_other_edit"), IsEmpty());
}

TEST(CatchingUp, ABulkEditKeepsToTheClock) {
  const PlannedGeodatabase data(kTown);
  // The recursive query counts from 1 to 3000 and makes one row for each number, all in a single
  // statement.
  data.Sql(
      "WITH n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) INSERT INTO lots(size) SELECT i FROM n");
  // Taken after the insert, so that the 3000 rows existed at this moment and the next statement
  // counts as updates of them, not as new rows.
  const Moment first = data->GetMoment();
  data.Sql("UPDATE lots SET size = -size");
  const Moment last = data->GetMoment();
  // However many rows one statement touches, the moment handed out afterwards must not run ahead
  // of the clock.
  EXPECT_LE(last, NowMoment());
  EXPECT_EQ(ChangesSince(data, "lots", first).updates.Count(), 3000);
  // Whoever was given a moment has all that lies before it.
  for (int i = 0; i < 20; ++i) {
    // The rounds follow each other without a pause. If an edit could share the moment given just
    // before it, the difference would miss that row; if the moment came too early, the row of the
    // previous round would show up too. Round 0 must therefore give {1} alone, round 1 {2} alone.
    const Moment given = data->GetMoment();
    data.Sql(Format("UPDATE lots SET size = 0 WHERE object_id = %d", i + 1));
    ASSERT_EQ(ChangesSince(data, "lots", given).updates, IdSet{i + 1});
  }
}

TEST(CatchingUp, CopiedRowsGetIdsOfTheirOwn) {
  const PlannedGeodatabase data(kTown);
  Insert(data.Open("lots"), {{"name", "Old"}});
  // Each copy arrives with a global id that is an existing one plus "_1", which makes it 40
  // characters long instead of 38. The check follows at once, without FollowOthers, so the ids
  // have to be put right as the rows are written.
  for (int i = 0; i < 2; ++i) data.Sql("INSERT INTO lots(global_id) SELECT global_id || '_1' FROM lots LIMIT 1");
  // Three rows with three different ids, and a greatest length of 38, that is 36 characters and
  // two braces: no suffix has survived.
  EXPECT_THAT(data.Sql("SELECT count(DISTINCT global_id), max(length(global_id)) FROM lots"), ElementsAre("3|38"));
}

TEST(CatchingUp, GdalMayChangeTheColumnsOfAPreparedTable) {
  const PlannedGeodatabase data(kTown);
  const auto lots = data.Open("lots");
  Insert(lots, {{"name", "Old"}, {"size", 3}, {"shape", Box(0, 0, 10, 10)}});
  const Moment before = data->GetMoment();
  // In one go, GDAL renames and widens a column, drops another and adds a row under the new
  // layout. The assert inside also makes sure that GDAL sees global_id as unique.
  GdalScript(data.Path(), R"py(
lots = data.GetLayer("lots")
name = lots.GetLayerDefn().GetFieldIndex("name")
assert lots.GetLayerDefn().GetFieldDefn(lots.GetLayerDefn().GetFieldIndex("global_id")).IsUnique()
wide = ogr.FieldDefn("title", ogr.OFTString)
wide.SetWidth(60)
lots.AlterFieldDefn(name, wide, ogr.ALTER_ALL_FLAG)
lots.DeleteField(lots.GetLayerDefn().GetFieldIndex("size"))
row = ogr.Feature(lots.GetLayerDefn())
row["title"] = "New"
lots.CreateFeature(row))py");
  FollowOthers(data.Get());
  EXPECT_EQ(Soundness(data), "ok");
  const auto changed = data.Open("lots");
  EXPECT_THAT(Rows(changed, "title"), ElementsAre("Old", "New"));
  // Find gives -1 for a name that the table does not have.
  EXPECT_EQ(changed->Info()->fields.Find("size"), -1);
  // Row 1 is deleted now so that it can come only from history below. It is asked for as "title",
  // although the column was still called "name" at that moment: the past is read under the present
  // names.
  Delete(changed, 1);
  const ComPtr<ITable> past = OpenTableAt(changed, "", before);
  EXPECT_THAT(Rows(past, "title"), ElementsAre("Old"));
}

TEST(CatchingUp, ColumnsOfOtherProgramsKeepTheirDomainsThroughTheNextPlan) {
  const PlannedGeodatabase data(R"({"domains": [{"name": "Surface", "type": "String", "codes": {"g": "Gravel"}}],
    "tables": [{"name": "roads", "history": "archive", "fields": [
      {"name": "surface", "type": "String", "alias": "Made of", "domain": "Surface"}]}]})");
  // The script adds a column with a domain of its own and renames one of ours that has a domain,
  // so both a foreign and a planned domain have to be carried along.
  GdalScript(data.Path(), R"py(
data.AddFieldDomain(ogr.CreateCodedFieldDomain("owners", "", ogr.OFTString, ogr.OFSTNone, {"t": "Town"}))
roads = data.GetLayer("roads")
owner = ogr.FieldDefn("owner", ogr.OFTString)
owner.SetDomainName("owners")
roads.CreateField(owner)
roads.AlterFieldDefn(roads.GetLayerDefn().GetFieldIndex("surface"), ogr.FieldDefn("cover", ogr.OFTString),
                     ogr.ALTER_NAME_FLAG))py");
  FollowOthers(data.Get());
  // Opens the table anew on each call, so the same check can be made before and after the next
  // plan. Fields without a domain are left out.
  const auto facts = [&] {
    String text;
    for (const Field& field : data.Open("roads")->Info()->fields)
      if (field.domain) text += Format("%s (%s): %s; ", field.name, field.alias, field.domain->name);
    return text;
  };
  // The alias "Made of" was given in the plan and outlives the rename. The column made by GDAL has
  // none, so its alias is its name.
  EXPECT_EQ(facts(), "cover (Made of): Surface; owner (owner): owners; ");
  // The plan mentions neither the columns nor the domains. What it leaves out must stay as it is,
  // not be removed.
  Prepare(data, R"({"tables": [{"name": "roads", "alias": "Roads"}]})");
  EXPECT_EQ(facts(), "cover (Made of): Surface; owner (owner): owners; ");
  // Column and constraint name are joined without a separator: cover with surface, owner with
  // owners. The file has the constraint name in lower case, while the domain is still read as
  // "Surface" above.
  EXPECT_THAT(data.Sql("SELECT column_name || constraint_name FROM gpkg_data_columns ORDER BY column_name"),
              ElementsAre("coversurface", "ownerowners"));
  EXPECT_EQ(Soundness(data), "ok");
}

TEST(CatchingUp, ATableCanBeEditedOnceAColumnWasRenamedAndThenDropped) {
  const PlannedGeodatabase data(kTown);
  Insert(data.Open("lots"), {{"name", "Old"}, {"size", 3}, {"shape", Box(0, 0, 10, 10)}});
  // Nobody looks between the rename and the drop. The follow-up finds neither "size" nor "area" in
  // the table and must not leave anything behind that still refers to one of them, or the update
  // below would fail.
  GdalScript(data.Path(), R"py(
lots = data.GetLayer("lots")
size = lots.GetLayerDefn().GetFieldIndex("size")
lots.AlterFieldDefn(size, ogr.FieldDefn("area", ogr.OFTInteger), ogr.ALTER_NAME_FLAG)
lots.DeleteField(size))py");
  FollowOthers(data.Get());
  const auto lots = data.Open("lots");
  Update(lots, 1, {{"name", "New"}});
  EXPECT_THAT(Rows(lots, "name"), ElementsAre("New"));
}

TEST(CatchingUp, AColumnOfAnotherProgramDoesNotReplaceTheDomainThatItNames) {
  const PlannedGeodatabase data(R"({"domains": [{"name": "Grade", "type": "Integer", "codes": {"1": "good"}}],
    "tables": [{"name": "roads", "history": "archive", "fields": [
      {"name": "grade", "type": "Integer", "domain": "Grade"}]}]})");
  // Both new columns name the planned domain, but only the 64-bit one is a whole number like it.
  // The text column cannot share an Integer domain.
  GdalScript(data.Path(), R"py(
roads = data.GetLayer("roads")
for name, type in [("wide", ogr.OFTInteger64), ("text", ogr.OFTString)]:
    field = ogr.FieldDefn(name, type)
    field.SetDomainName("Grade")
    roads.CreateField(field))py");
  FollowOthers(data.Get());
  Prepare(data, R"({"tables": [{"name": "roads", "fields": [{"name": "more", "type": "Integer"}]}]})");
  String domains;
  for (const Field& field : data.Open("roads")->Info()->fields)
    if (field.domain) domains += Format("%s %d; ", field.name, field.domain->fieldType == FieldType::Integer);
  // The 1 stands for a domain of type Integer. The text column has a domain too, but of another
  // type, and the planned one is still Integer for the two number columns. The field "more" has no
  // domain and is skipped.
  EXPECT_EQ(domains, "grade 1; wide 1; text 0; ");
}

TEST(CatchingUp, WhatOtherProgramsSayOfOurColumnsCountsAndOutlivesTheNextPlan) {
  // Two values test precision. 9007199254740993 is 2^53 + 1, which a double cannot hold, so a
  // detour through one would end in 992. 0.12345678901234566 needs all of its 17 digits to be read
  // back as the same number.
  const PlannedGeodatabase data(R"({"domains": [
      {"name": "Surface", "type": "String", "codes": {"g": "Gravel", "m": "Mud"}},
      {"name": "Widths", "type": "Double", "codes": {"0.12345678901234566": "Odd"}},
      {"name": "Lanes", "type": "BigInteger", "range": [1, 9007199254740993]}],
    "tables": [{"name": "roads", "history": "archive", "fields": [
      {"name": "surface", "type": "String", "domain": "Surface"},
      {"name": "width", "type": "Double", "domain": "Widths"},
      {"name": "lanes", "type": "BigInteger", "domain": "Lanes"}, {"name": "owner", "type": "String"},
      {"name": "grade", "type": "Integer"}, {"name": "slope", "type": "Double"}]}]})");
  // Only the domain flag is passed to AlterFieldDefn, so the columns keep their types. That gives
  // the Integer column "grade" and the Double column "slope" the same range of real numbers.
  GdalScript(data.Path(), R"py(
data.AddFieldDomain(ogr.CreateCodedFieldDomain("owners", "", ogr.OFTString, ogr.OFSTNone, {"t": "Town"}))
data.AddFieldDomain(ogr.CreateRangeFieldDomain("grades", "", ogr.OFTReal, ogr.OFSTNone, 1, True, 9.5, True))
roads = data.GetLayer("roads")
for name, kind, domain in (("owner", ogr.OFTString, "owners"), ("grade", ogr.OFTInteger, "grades"),
                           ("slope", ogr.OFTReal, "grades")):
  field = ogr.FieldDefn(name, kind)
  field.SetDomainName(domain)
  roads.AlterFieldDefn(roads.GetLayerDefn().GetFieldIndex(name), field, ogr.ALTER_DOMAIN_FLAG))py");
  // Codes are added to and taken from the standard constraint table directly, where the names are
  // in lower case. The library has to find the domains "Surface" and "Widths" by them.
  data.Sql(R"(
      INSERT INTO gpkg_data_column_constraints(constraint_name, constraint_type, value, description)
        VALUES ('surface', 'enum', 'a', 'Asphalt'), ('widths', 'enum', '2.5', 'Wide'))");
  data.Sql("DELETE FROM gpkg_data_column_constraints WHERE value = 'm'");
  const auto facts = [&] {
    String text;
    for (const Field& field : data.Open("roads")->Info()->fields) {
      if (!field.domain) continue;
      text += Format("%s: %s", field.name, field.domain->name);
      for (const CodedValue& code : field.domain->codes) text += Format(" %s=%s", code.code.AsText(), code.name);
      if (field.domain->type == DomainType::Range)
        text += Format(" %s-%s", field.domain->low.AsText(), field.domain->high.AsText());
      text += "\n";
    }
    return text;
  };
  // The range of grades is 1 to 9.5. For an Integer field the upper end becomes 9, the last whole
  // number inside it; the Double field keeps 9.5. The two fields cannot share one domain, so the
  // second is told apart by the suffix _real. In Surface, Mud is gone and Asphalt follows Gravel.
  constexpr char kExpected[] = R"(surface: Surface g=Gravel a=Asphalt
width: Widths 0.12345678901234566=Odd 2.5=Wide
lanes: Lanes 1-9007199254740993
owner: owners t=Town
grade: grades 1-9
slope: grades_real 1-9.5
)";
  FollowOthers(data.Get());
  EXPECT_EQ(facts(), kExpected);
  Prepare(data, R"({"tables": [{"name": "roads", "alias": "Roads"}]})");
  EXPECT_EQ(facts(), kExpected);
  EXPECT_EQ(Soundness(data), "ok");
}

TEST(CatchingUp, KeysThatOtherProgramsSpellInTheirWayRelateTheirRows) {
  // The key has to be put right with history and without it.
  for (const char* history : {"none", "archive"}) {
    const PlannedGeodatabase data(Format(R"({"history": "%s", "globalIds": true, "tables": [{"name": "lots"},
        {"name": "trees", "fields": [{"name": "lot", "type": "GUID"}]}],
      "relationships": [{"name": "lot_trees", "origin": "lots", "destination": "trees", "foreignKey": "lot"}]})",
                                         history));
    Insert(data.Open("lots"), {});
    // The new tree points to its lot with the same id, but in lower case and without the braces.
    Gdal({"sqlite3", data.Path(), "INSERT INTO trees(lot) SELECT lower(trim(global_id, '{}')) FROM lots"});
    FollowOthers(data.Get());
    data->GetMoment();
    // The join compares the keys with a plain equals sign, so it finds the pair only once the
    // tree's key is spelled as the lot's global id is.
    EXPECT_THAT(data.Sql("SELECT count(*) FROM trees JOIN lots ON lot = lots.global_id"), ElementsAre("1")) << history;
  }
}

TEST(CatchingUp, ColumnsThatExchangeNamesTakeTheirDomainsAlong) {
  // Both scripts let "a" and "b" change places by way of "z". The first goes through GDAL. The
  // second lets go of the GDAL dataset and uses SQLite's own RENAME, which does not touch column
  // names kept as text in other tables, such as gpkg_data_columns.
  const char* swaps[] = {R"(
for before, after in (("a", "z"), ("b", "a"), ("z", "b")):
    roads = data.GetLayer("roads")
    roads.AlterFieldDefn(roads.GetLayerDefn().GetFieldIndex(before), ogr.FieldDefn(after, ogr.OFTString),
                         ogr.ALTER_NAME_FLAG))",
                         R"(
data = None
import sqlite3
file = sqlite3.connect(sys.argv[1])
for before, after in (("a", "z"), ("b", "a"), ("z", "b")):
    file.execute(f"ALTER TABLE roads RENAME {before} TO {after}"))"};
  for (const char* swap : swaps) {
    const PlannedGeodatabase data(R"({"domains": [{"name": "Surface", "type": "String", "codes": {"g": "Gravel"}}],
      "tables": [{"name": "roads", "history": "archive", "fields": [
        {"name": "a", "type": "String", "alias": "First", "domain": "Surface"}, {"name": "b", "type": "String"}]}]})");
    GdalScript(data.Path(), swap);
    FollowOthers(data.Get());
    data->GetMoment();
    Prepare(data, R"({"tables": [{"name": "roads", "alias": "Roads"}]})");
    const TableInfoPtr roads = data.Open("roads")->Info();
    // Afterwards the table has the same two names and types as before, so comparing names alone
    // would show no change. What was "a" is now "b" and must have brought its domain and alias
    // along, while the present "a" has no domain.
    EXPECT_FALSE(roads->fields[roads->fields.Find("a")].domain) << swap;
    EXPECT_TRUE(roads->fields[roads->fields.Find("b")].domain) << swap;
    EXPECT_EQ(roads->fields[roads->fields.Find("b")].alias, "First") << swap;
  }
}

TEST(CatchingUp, TwoTablesHaveTheSameTitlesWhereOlderProgramsWantThemUnique) {
  // In this layout the name column is unique over the whole table, not per described table. Two
  // columns that both want the title "Name" would collide there, yet the plan has to be carried
  // out and both aliases have to be read back.
  const auto data = TestGeodatabase::Foreign(
      ForeignTable("roads", "n TEXT") + ForeignTable("paths", "n TEXT") +
      "CREATE TABLE gpkg_data_columns(table_name, column_name, name TEXT UNIQUE, title, description, mime_type, "
      "constraint_name, PRIMARY KEY(table_name, column_name));");
  Prepare(data, R"({"tables": [{"name": "roads", "fields": [{"name": "n", "alias": "Name"}]},
                               {"name": "paths", "fields": [{"name": "n", "alias": "Name"}]}]})");
  for (const char* table : {"roads", "paths"}) EXPECT_EQ(data.Open(table)->Info()->fields[1].alias, "Name");
}

TEST(CatchingUp, AWiderFieldIsWiderForOthersToo) {
  // The declaration is awkward on purpose: one name contains a comma and needs its quotes, and a
  // comment stands behind the last column, ended by the line break. Changing the declared types
  // has to cope with both.
  const auto data = TestGeodatabase::Foreign(ForeignTable("counts", "n MEDIUMINT, \"note, short\" TEXT(5) -- words\n"));
  Prepare(data, R"({"history": "archive", "tables": [{"name": "counts", "fields": [
      {"name": "n", "type": "BigInteger"}, {"name": "note, short", "type": "String", "length": 50}]}]})");
  // Both values are too big for the former columns: 5000000000 is beyond 32 bits, and the text has
  // 16 characters where 5 were declared. GDAL goes by the declared types, so it shows whether
  // these were changed in the file too.
  Insert(data.Open("counts"), {{"n", int64_t{5000000000}}, {"note, short", "longer than five"}});
  EXPECT_EQ(GdalScript(data.Path(), R"(
for row in data.GetLayer("counts"):
    print(row["n"], row["note, short"]))"),
            "5000000000 longer than five\n");
  EXPECT_THAT(data.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
}

// Writes the layer anew through GDAL: `options` of the layer, its `columns`, and whose `rows` (a list `old`) it gets.
void Overwrite(const TestGeodatabase& data, std::string_view options, std::string_view columns, std::string_view rows) {
  // The rows are read into memory before the layer is deleted, and the spatial reference and the
  // shapes are cloned because they belong to objects that go away. `rows` is a Python expression
  // that may use `old`. Names in `columns` must be keys of its dictionaries, so former attributes
  // or object_id. The new rows get fresh keys, since no FID is set, and nulls are left unset.
  GdalScript(data.Path(), Format(R"py(
layer = data.GetLayer("lots")
place = layer.GetSpatialRef().Clone()
old = [dict(row.items(), object_id=row.GetFID(), shape=row.geometry().Clone()) for row in layer]
data.DeleteLayer([data.GetLayer(n).GetName() for n in range(data.GetLayerCount())].index("lots"))
layer = data.CreateLayer("lots", place, ogr.wkbMultiPolygon, [%s])
for name, kind in [%s]:
    layer.CreateField(ogr.FieldDefn(name, kind))
for values in %s:
    row = ogr.Feature(layer.GetLayerDefn())
    row.SetGeometry(values["shape"])
    for n in range(layer.GetLayerDefn().GetFieldCount()):
        name = layer.GetLayerDefn().GetFieldDefn(n).GetName()
        if values[name] is not None:
            row[name] = values[name]
    layer.CreateFeature(row))py",
                                 options, columns, rows));
}

// Counts by a geometry filter, so the answer depends on the shapes that the table finds, not on
// its attributes.
int64_t CountIn(ITable* table, const Variant& area) { return table->Count({.geometry = ShapeOf(area)}); }

TEST(CatchingUp, ALayerSavedOverItselfKeepsItsIdsAndItsPast) {
  const PlannedGeodatabase data(kTown);
  const auto lots = data.Open("lots");
  for (const char* name : {"North", "East", "South"}) Insert(lots, {{"name", name}, {"shape", Box(0, 0, 1, 1)}});
  const Moment before = data->GetMoment();
  // East moves only after the moment was taken. In the past it must still lie with the others, in
  // the present at its new place.
  Update(lots, 2, {{"shape", Box(5, 5, 6, 6)}});
  // Desktop programs show the key as a column, and save it as one. Key and shape get the names that they give.
  Overwrite(data, R"("FID=fid", "GEOMETRY_NAME=geom")", R"(("object_id", 12), ("name", 4), ("global_id", 4))",
            "reversed(old[1:])");
  FollowOthers(data.Get());

  // North was left out, and South was written before East, so the fresh keys are 1 for South and 2
  // for East. The ids must come from the saved object_id column instead: 3 and 2, with 1 as the
  // single deleted row.
  EXPECT_EQ(ChangesSince(data, "lots", before).deletes, IdSet{1});
  const auto saved = data.Open("lots");
  EXPECT_EQ(CountIn(saved, Box(5, 5, 6, 6)), 1);
  const int64_t added = Insert(saved, {{"name", "West"}});
  // The new row must not get an id that was in use before, though the layer was created afresh.
  EXPECT_GT(added, 3);
  EXPECT_THAT(Rows(saved, "object_id, name"), ElementsAre("2|East", "3|South", Format("%d|West", added)));
  // The past has three rows and the name of each, even though the table they were recorded from no
  // longer exists.
  const ComPtr<ITable> past = OpenTableAt(saved, "", before);
  EXPECT_THAT(Rows(past, "name"), ElementsAre("North", "East", "South"));
  EXPECT_EQ(CountIn(past, Box(0, 0, 1, 1)), 3);
  EXPECT_EQ(Soundness(data), "ok");
}

TEST(CatchingUp, AReloadedTableGetsBackItsGlobalIds) {
  const PlannedGeodatabase data(kTown);
  const auto lots = data.Open("lots");
  for (const char* name : {"North", "East"}) Insert(lots, {{"name", name}, {"shape", Box(0, 0, 1, 1)}});
  AddAttachment(lots, 1);
  const std::vector<String> ids = Rows(lots, "global_id");
  // The global ids are not saved this time, only the names and shapes. Both rows get their former
  // keys 1 and 2 again, but the second has another name, so an equal key alone is not enough to
  // give a global id back.
  Overwrite(data, R"("FID=object_id", "GEOMETRY_NAME=shape")", R"(("name", 4))",
            R"([old[0], dict(old[1], name="New")])");
  FollowOthers(data.Get());
  const std::vector<String> after = Rows(data.Open("lots"), "global_id");
  EXPECT_EQ(after.at(0), ids[0]) << "the row is as it was";
  EXPECT_NE(after.at(1), ids[1]) << "it may be another one";
  EXPECT_THAT(data.Sql("SELECT name FROM lots_attachments"), ElementsAre("deed.txt"));
  EXPECT_EQ(Soundness(data), "ok");
}

TEST(CatchingUp, ALayerClaimsNothingThatAReloadHasTakenUntilItIsBack) {
  const PlannedGeodatabase data(kTown);
  AddAttachment(data.Open("lots"), Insert(data.Open("lots"), {{"name", "North"}, {"shape", Box(0, 0, 1, 1)}}));
  // Tells what a table says of itself: how it is versioned, whether it has a history and whether
  // it has attachments, for which a negative number means none.
  const auto claims = [](IWorkspace* workspace) {
    const ComPtr<ITable> lots = workspace->OpenTable("lots");
    const TableInfoPtr info = lots->Info();
    return std::tuple(info->registration, info->historySince > 0, info->attachments >= 0);
  };
  const std::tuple all(Registration::BranchVersioned, true, true), none(Registration::NotVersioned, false, false);
  ASSERT_EQ(claims(data.Get()), all);
  Overwrite(data, R"("FID=object_id", "GEOMETRY_NAME=shape")", R"(("name", 4))", "old");

  const path frozen = data.Folder() / "frozen.gpkg";
  // The copy is taken while the layer is still as the reload left it. Being readable only, it
  // cannot be mended when it is opened, so its table has to admit what it lacks.
  data.Sql(Format("VACUUM INTO '%s'", frozen.native()));
  std::filesystem::permissions(frozen, std::filesystem::perms::owner_read);
  const ComPtr<IWorkspace> copy = OpenWorkspace(kNullGuid, frozen.native());
  EXPECT_EQ(claims(copy), none);
  {
    SqliteConnection writer;
    writer.Open(data.Path(), SqliteOpen::readWrite);
    // Holds the write lock, so FollowOthers cannot mend the file. It has to return without
    // throwing, and the table must not claim anything yet. The lock goes with the connection at
    // the end of the block, and the next call succeeds.
    writer.Execute("BEGIN IMMEDIATE");
    FollowOthers(data.Get());
    EXPECT_EQ(claims(data.Get()), none);
  }
  FollowOthers(data.Get());
  EXPECT_EQ(claims(data.Get()), all);
}

// As a desktop program refactors a field: a new column takes the name of the old one.
void RefactorSize(const TestGeodatabase& data, std::string_view type, std::string_view value) {
  // `type` is a Python expression and is used twice; `value` is SQL over the old column and stands
  // inside double quotes, so it must not contain any. The values have to be copied before "size"
  // is dropped, and the name is free only after that.
  GdalScript(data.Path(), Format(R"py(
lots = data.GetLayer("lots")
lots.CreateField(ogr.FieldDefn("new", %1))
data.ExecuteSQL("UPDATE lots SET new = %2")
lots.DeleteField(lots.GetLayerDefn().GetFieldIndex("size"))
lots.AlterFieldDefn(lots.GetLayerDefn().GetFieldIndex("new"), ogr.FieldDefn("size", %1), ogr.ALTER_NAME_FLAG))py",
                                 type, value));
}

TEST(CatchingUp, AColumnMayChangeItsType) {
  const PlannedGeodatabase data(kTown);
  const auto lots = data.Open("lots");
  Insert(lots, {{"size", 3}});
  const Moment before = data->GetMoment();
  RefactorSize(data, "ogr.OFTString", "'No. ' || size");
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(data.Open("lots"), "size"), ElementsAre("No. 3"));
  // "007" keeps its zeros only if the field is now text to the library as well.
  EXPECT_EQ(Insert(data.Open("lots"), {{"size", "007"}}), 2);
  const Moment after = data->GetMoment();
  Insert(data.Open("lots"), {{"size", "four"}});
  // Each view shows the values in the form they had then: 3 from the number column, "No. 3" from
  // the text column that replaced it. "four" came after the second moment and is in neither.
  EXPECT_THAT(Rows(OpenTableAt(data.Open("lots"), "", before), "size"), ElementsAre("3"));
  EXPECT_THAT(Rows(OpenTableAt(data.Open("lots"), "", after), "size"), ElementsAre("No. 3", "007"));
}

TEST(CatchingUp, ANumberColumnThatWasMadeWiderGivesItsFieldTheType) {
  for (const char* history : {"none", "archive"}) {
    SCOPED_TRACE(history);
    const PlannedGeodatabase data(Format(R"({"history": "%s",
        "domains": [{"name": "lanes", "type": "SmallInteger", "range": [0, 30000]}],
        "tables": [{"name": "roads", "fields": [
          {"name": "lanes", "type": "SmallInteger", "default": 2, "domain": "lanes"}, {"name": "length", "type": "SmallInteger"},
          {"name": "width", "type": "Integer", "default": 4}]}]})",
                                         history));
    Insert(data.Open("roads"), {{"length", 9}});
    const Moment before = data->GetMoment();
    GdalScript(data.Path(), R"py(
roads = data.GetLayer("roads")
for name, kind in [("lanes", ogr.OFTInteger), ("length", ogr.OFTInteger), ("width", ogr.OFTReal)]:
    roads.AlterFieldDefn(roads.GetLayerDefn().GetFieldIndex(name), ogr.FieldDefn(name, kind), ogr.ALTER_TYPE_FLAG))py");
    FollowOthers(data.Get());
    const auto roads = data.Open("roads");
    // 100000 does not fit a SmallInteger and 1.5 is no whole number, so the insert works only if
    // the fields have taken over the wider types.
    Insert(roads, {{"length", 100000}, {"width", 1.5}});
    // 30001 would fit the wider column but lies outside the domain's range of 0 to 30000, which
    // has to outlast the change of type. The refused row must not appear below.
    EXPECT_ANY_THROW(Insert(roads, {{"lanes", 30001}}));
    // The second row gave no lanes, so its 2 comes from the default, which is kept as well.
    EXPECT_THAT(Rows(roads, "lanes, length, width"), ElementsAre("2|9|4", "2|100000|1.5"));
    // Without history there is no past to open, so this part is for the archive case.
    if (before > 0 && roads->Info()->registration != Registration::NotVersioned) {
      EXPECT_THAT(Rows(OpenTableAt(roads, "", before), "lanes, length, width"), ElementsAre("2|9|4"));
    }
  }
}

TEST(CatchingUp, ATableIsItselfAgainOnceItHasItsNameBack) {
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "roads", "attachments": true}]})");
  const auto roads = data.Open("roads");
  const int32_t id = roads->Id();
  roads->GetAttachments()->Add(Insert(roads, {}), {.name = "deed.txt", .data = "Sold."});
  const Moment before = data->GetMoment();
  // The old plan below finds no "roads" and makes a new one, so for a while the name belongs to
  // another table. Once that is dropped and the first table has its name back, it must have its
  // former id, attachments and past, not those of the short-lived one.
  data.Sql("ALTER TABLE roads RENAME TO streets");
  // By an old plan.
  Prepare(data, R"({"tables": [{"name": "roads"}]})");
  data.Sql("DROP TABLE roads");
  data.Sql("ALTER TABLE streets RENAME TO roads");
  FollowOthers(data.Get());
  const auto back = data.Open("roads");
  EXPECT_EQ(back->Id(), id);
  EXPECT_GE(back->Info()->attachments, 0);
  EXPECT_EQ(Rows(OpenTableAt(back, "", before), "object_id").size(), 1u);
}

TEST(CatchingUp, AColumnThatGivesWayToAnotherOfItsNameIsInThePast) {
  const PlannedGeodatabase data(kTown);
  const auto lots = data.Open("lots");
  Insert(lots, {{"size", 3}});
  const Moment before = data->GetMoment();
  // Name and type are the same before and after, so nothing but the column itself has changed. The
  // value goes from 3 to 6 here and to 7 by the update below; the two views must show 3 and 6.
  RefactorSize(data, "ogr.OFTInteger", "size * 2");
  FollowOthers(data.Get());
  const Moment after = data->GetMoment();
  Update(data.Open("lots"), 1, {{"size", 7}});
  EXPECT_THAT(Rows(OpenTableAt(data.Open("lots"), "", before), "size"), ElementsAre("3"));
  EXPECT_THAT(Rows(OpenTableAt(data.Open("lots"), "", after), "size"), ElementsAre("6"));
}

TEST(CatchingUp, ATableMadeAnewIsSearchedInFullAndItsRowsCountAsUnchanged) {
  // In the second case the triggers go along with the former table.
  for (const char* leave : {"DROP TABLE lots", "ALTER TABLE lots RENAME TO former"}) {
    SCOPED_TRACE(leave);
    const PlannedGeodatabase data(kTown);
    for (int size : {3, 4}) Insert(data.Open("lots"), {{"size", size}, {"shape", Box(size, 0, size + 1, 1)}});
    // Gives the row counts of the history tables as one string. If the follow-up recorded the
    // copied rows as changed, a count would grow and the comparison below would fail.
    const auto images = [&] {
      String counts;
      for (const String& table :
           data.Sql("SELECT name FROM sqlite_master WHERE type = 'table' AND name GLOB 'kelvo_h[0-9]*'"))
        counts += data.Sql("SELECT count(*) FROM " + table).at(0) + " ";
      return counts;
    };
    const String before = images();
    const String made = data.Sql("SELECT sql FROM sqlite_master WHERE name = 'lots'").at(0);
    // Uses the table's own SQL, so the copy has the same columns in the same order, which SELECT *
    // relies on. Only the name differs, and "size" becomes text, so 3 turns into "3" without
    // counting as an edit.
    data.Sql(Replace(Replace(made, "\"lots\"", "anew"), "\"size\" MEDIUMINT", "size TEXT"));
    for (const char* sql : {"INSERT INTO anew SELECT * FROM lots", leave, "ALTER TABLE anew RENAME TO lots"})
      data.Sql(sql);
    FollowOthers(data.Get());
    const auto lots = data.Open("lots");
    EXPECT_THAT(Rows(lots, "size"), ElementsAre("3", "4"));
    EXPECT_EQ(images(), before);
    Insert(lots, {{"size", "5"}, {"shape", Box(5, 0, 6, 1)}});
    // The two copied rows and the new one: the spatial index has to cover rows that were written
    // while the new table had no triggers to keep it up to date.
    EXPECT_THAT(data.Sql("SELECT count(*) FROM rtree_lots_shape"), ElementsAre("3"));
    EXPECT_EQ(Soundness(data), "ok");
  }
}

TEST(CatchingUp, RenamesAreFollowedAndDroppedNamesAreFree) {
  PlannedGeodatabase data(R"({"history": "archive",
      "domains": [{"name": "kinds", "type": "String", "codes": {"a": "First", "b": "Second"}}],
      "tables": [{"name": "roads", "fields": [{"name": "opened", "type": "Date"},
                                              {"name": "kind", "type": "String", "domain": "kinds"}],
                  "rules": [{"name": "known", "kind": "Constraint", "expression": "kind IS NOT NULL", "message": "?"}]},
                 {"name": "gone", "geometry": "Point"}]})");
  const int32_t id = data.Open("roads")->Id();
  // A column is dropped, another renamed, then the table itself, and FollowOthers is called once
  // after all of it. It has to find the table by something other than its name.
  for (const char* sql : {"ALTER TABLE roads DROP COLUMN opened", "ALTER TABLE roads RENAME COLUMN kind TO class",
                          "ALTER TABLE roads RENAME TO streets", "DROP TABLE gone"}) {
    data.Sql(sql);
  }
  FollowOthers(data.Get());
  const auto streets = data.Open("streets");
  EXPECT_EQ(streets->Id(), id);
  const TableInfoPtr info = streets->Info();
  ASSERT_TRUE(info->fields[info->fields.Find("class")].domain);
  // The plan gave this field no alias, so the alias goes along with the new name.
  EXPECT_EQ(info->fields[info->fields.Find("class")].alias, "class");
  // The rule was written for "kind" and now has to read "class": a row without a value is refused,
  // one with a value is accepted. The refused row does not use up an id, so the next one gets 1.
  EXPECT_ANY_THROW(Insert(streets, {}));
  EXPECT_EQ(Insert(streets, {{"class", "a"}}), 1);
  // The dropped table must leave nothing behind that blocks its name, and the new one counts its
  // ids from 1.
  EXPECT_EQ(Insert(data.Create(Class("gone").Points()), {{"shape", Point(1, 2)}}), 1);
}

TEST(CatchingUp, ARuleThatReadsADroppedColumnSaysSoAndCanBeSwitchedOff) {
  PlannedGeodatabase data(R"({"history": "archive", "tables": [{"name": "roads",
      "fields": [{"name": "kind", "type": "String"}],
      "rules": [{"name": "known", "kind": "Constraint", "expression": "kind IS NOT NULL"}]}]})");
  data.Sql("ALTER TABLE roads DROP COLUMN kind");
  FollowOthers(data.Get());
  // The rule cannot be checked any more. The edit has to fail with a message that names the rule
  // and the field, rather than pass unchecked. Guarded turns the exception into a result code and
  // leaves the description for TakeErrorInfo.
  const HRESULT refused = Guarded([&] { Insert(data.Open("roads"), {}); });
  EXPECT_TRUE(Failed(refused));
  EXPECT_EQ(TakeErrorInfo().value().description, "The rule 'known' cannot be read: Field 'kind' does not exist.");
  // The plan names the rule and switches it off without giving its expression again. The earlier
  // insert left no row, so this one gets id 1.
  Prepare(data, R"({"tables": [{"name": "roads", "rules": [{"name": "known", "enabled": false}]}]})");
  FollowOthers(data.Get());
  EXPECT_EQ(Insert(data.Open("roads"), {}), 1);
}

TEST(CatchingUp, AFileOfAFormerReleaseIsUpToDateOnceItIsOpen) {
  const PlannedGeodatabase data(kTown);
  Insert(data.Open("lots"), {{"name", "Old"}});
  AddAttachment(data.Open("lots"), 1);
  // Puts the file into the state of an earlier release; Connect then opens it again and has to
  // bring it up to date before the copies are made.
  MakeFormer(data);
  data.Connect();
  // As QGIS copies them.
  data.Sql("INSERT INTO lots(name, global_id) SELECT 'Copy', global_id || '_1' FROM lots");
  // Lot and attachment are copied by separate statements, both with "_1" behind the id. The lot
  // gets an id of its own, and the attachment's parent key has to end up as that same id, or the
  // join would not find the pair "Copy".
  data.Sql(
      "INSERT INTO lots_attachments(name, data, parent_global_id) SELECT name, data, parent_global_id || '_1' "
      "FROM lots_attachments");
  EXPECT_THAT(data.Sql("SELECT l.name FROM lots l JOIN lots_attachments ON parent_global_id = l.global_id ORDER BY 1"),
              ElementsAre("Copy", "Old"));
}

TEST(CatchingUp, ATableThatCannotBeMendedIsTriedOnce) {
  const PlannedGeodatabase data(R"({"globalIds": true, "tables": [{"name": "fixed"}, {"name": "notes"}]})");
  // The order matters: the two triggers go first so that they cannot act on the new row, and the
  // last statement makes updates of "fixed" fail, so a mend that has to write to this table cannot
  // succeed.
  for (const char* sql :
       {"DROP TRIGGER kelvo_ids_1_insert", "DROP TRIGGER kelvo_ids_1_keep", "INSERT INTO fixed DEFAULT VALUES",
        "CREATE TRIGGER refuse BEFORE UPDATE ON fixed BEGIN SELECT RAISE(ABORT, 'No.'); END"}) {
    data.Sql(sql);
  }
  MakeFormer(data);
  data.Connect();
  // SQLite raises schema_version when the schema is altered, so an equal value after the second
  // Connect shows that no trigger was made or dropped again.
  constexpr char kMade[] =
      "SELECT schema_version, (SELECT group_concat(name) FROM sqlite_master WHERE name GLOB "
      "'kelvo_ids_*_copied') FROM pragma_schema_version";
  const std::vector<String> made = data.Sql(kMade);
  // The bar in front of the name means that this is the sole trigger of its kind: "notes" was
  // mended, although "fixed" could not be.
  EXPECT_THAT(made, ElementsAre(::testing::EndsWith("|kelvo_ids_2_copied")));
  data.Connect();
  Insert(data.Open("notes"), {});
  EXPECT_EQ(data.Sql(kMade), made);
}

TEST(CatchingUp, AFileOfTheFirstFormatIsMended) {
  const auto data = TestGeodatabase::CopyOf(testing_paths::SourceFolder() / "tests/data/format_1.gpkg");
  // Nothing but opening the copy has happened so far, so the change of format must be part of
  // that.
  EXPECT_EQ(data.Sql("SELECT format FROM kelvo_geodatabase"), std::vector<String>{"2"});
  EXPECT_THAT(Rows(data.Open("lots"), "name"), ElementsAre("North", "Far East", "South", "East half"));
  EXPECT_THAT(data.Sql("SELECT max(length(global_id)) FROM lots"), ElementsAre("38"));
  // Renames the first field and deletes a lot, to show that a mended file also follows what others
  // do from now on.
  GdalScript(data.Path(), R"py(
lots = data.GetLayer("lots")
lots.AlterFieldDefn(0, ogr.FieldDefn("label", ogr.OFTString), ogr.ALTER_ALL_FLAG)
lots.DeleteFeature(1))py");
  // The starting moment is written out because the history comes with the test file; the two have
  // to be changed together.
  EXPECT_EQ(ChangesSince(data, "lots", 1798330943196).deletes, IdSet{1});
  EXPECT_EQ(Soundness(data), "ok");
}

}  // namespace
}  // namespace kelvo::test
