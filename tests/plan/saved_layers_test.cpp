/*
 * Lets writers that know nothing of the service, such as raw SQL, GDAL scripts and ogr2ogr, drop,
 * recreate or alter tables of a geodatabase, and checks what the service makes of it. Rows are
 * first put in through the service; then the outsider writes, the service looks at the file by
 * FollowOthers, Refresh or GetMoment, and the layer is opened afresh and read. Where a save must
 * count as finished, LetRest stands between the writing and the look. Many expectations rest on
 * object_id and global_id, since a row that is recognised keeps both.
 */
#include "../geodatabase/version_helpers.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/edits.h"
#include "geodatabase/following.h"
#include "geodatabase/history.h"
#include "geodatabase/store/other_writers.h"
#include "geodatabase/store/write_turn.h"
#include "support/gdal.h"
#include "support/plans.h"

// Layers that other programs save over themselves: tables made anew, in which nothing is as the catalogue has it.
namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// lots has what a plain save loses: attachments, tracking and a domain. notes has no shapes, so
// that bare SQL can make it anew.
constexpr char kOffice[] = R"({"history": "branches",
  "domains": [{"name": "floors", "type": "Integer", "range": [0, 99]}],
  "tables": [
    {"name": "lots", "geometry": "Polygon", "attachments": true, "tracking": true, "fields": [
      {"name": "name", "type": "String"}, {"name": "floors", "type": "Integer", "domain": "floors"}]},
    {"name": "notes", "fields": [{"name": "text", "type": "String"}]}]})";

// As R and geopandas do it: all columns are texts, the key is their own. `change` works on the list `rows`.
void SaveOver(const TestGeodatabase& data, std::string_view change) {
  // All rows are read into memory before the layer is deleted, with clones of the reference and
  // the shapes, because those belong to the layer that goes. The new columns are the keys of the
  // first row, so `change` must leave at least one row and put a new key into that one. A None is
  // not written and stays null. `change` stands at the top level of the script and may not be
  // indented.
  GdalScript(data.Path(), Format(R"py(
layer = data.GetLayer("lots")
place = layer.GetSpatialRef().Clone()
rows = [dict(row.items(), shape=row.geometry().Clone()) for row in layer]
%s
data.DeleteLayer([data.GetLayer(n).GetName() for n in range(data.GetLayerCount())].index("lots"))
layer = data.CreateLayer("lots", place, ogr.wkbMultiPolygon, ["FID=fid", "GEOMETRY_NAME=geom"])
for name in rows[0]:
    if name != "shape":
        layer.CreateField(ogr.FieldDefn(name, ogr.OFTString))
for values in rows:
    row = ogr.Feature(layer.GetLayerDefn())
    row.SetGeometry(values.pop("shape"))
    for name, value in values.items():
        if value is not None:
            row[name] = str(value)
    layer.CreateFeature(row))py",
                                 change));
}

// "Lot 1" to "Lot 4", of so many floors; the first is gone again.
std::vector<String> AddLots(const TestGeodatabase& data) {
  // The numbers start at 1, so the result holds the global ids of rows 2, 3 and 4, and ids[0] is
  // that of "Lot 2". Lot i is a unit square from x = i to i + 1.
  const auto lots = data.Open("lots");
  for (int i = 1; i <= 4; ++i) {
    Insert(lots, {{"name", Format("Lot %d", i)}, {"floors", i}, {"creator", "ida"}, {"shape", Box(i, 0, i + 1, 1)}});
  }
  Delete(lots, 1);
  return Rows(lots, "global_id");
}

void AddDeed(ITable* lots, int64_t row) { lots->GetAttachments()->Add(row, {.name = "deed.txt", .data = "Sold."}); }

TEST(SavedLayers, AreTheSameLayersWithTheSameRows) {
  const PlannedGeodatabase data(kOffice);
  const std::vector<String> ids = AddLots(data);
  AddDeed(data.Open("lots"), 3);
  data.Sql("CREATE VIEW tall AS SELECT object_id FROM lots WHERE floors > 3");
  const Moment before = data->GetMoment();
  // The script's list holds Lots 2, 3 and 4, so rows[2] is Lot 4 and rows[1] is Lot 3. Lot 2 is
  // left out, "Copy" repeats the global id of Lot 3, and "New" has none.
  SaveOver(data, R"(rows = [rows[2], rows[1], dict(rows[1], name="Copy"), dict(rows[1], name="New", global_id=None)])");
  FollowOthers(data.Get());

  const auto lots = data.Open("lots");
  // The order of the file does not count: Lots 3 and 4 keep their numbers. A global id can name
  // one row alone, so "Copy" gets a new number just as "New" does.
  EXPECT_THAT(Rows(lots, "object_id, name, floors"), ElementsAre("3|Lot 3|3", "4|Lot 4|4", "5|Copy|3", "6|New|3"));
  EXPECT_THAT(Rows(lots, "global_id")[0], ids[1]);
  // There are no updates: floors that came as texts and polygons that came as multipolygons do not
  // change a row.
  const DifferenceIds changes = GetDifferenceIds(lots, before, data->GetMoment());
  EXPECT_EQ(std::tuple(changes.inserts, changes.updates, changes.deletes), std::tuple(IdSet{5, 6}, IdSet{}, IdSet{2}));
  EXPECT_THAT(data.Sql("SELECT parent_global_id FROM lots_attachments"), ElementsAre(ids[1]));
  const TableInfoPtr info = lots->Info();
  EXPECT_TRUE(info->fields[info->fields.Find("floors")].domain);
  EXPECT_THAT(data.Sql("SELECT object_id FROM tall"), ElementsAre("4"));
  EXPECT_EQ(lots->Count({.geometry = ShapeOf(Box(4.2, 0.2, 4.8, 0.8))}), 1);
  // SQLite answers "ok" for a whole file. GDAL's complaints are put behind it, so the comparison
  // holds only if there are none.
  EXPECT_EQ(Join(data.Sql("PRAGMA integrity_check"), "\n") + GdalComplaints(data.Path()), "ok");
}

TEST(SavedLayers, GetBackWhatTellsWhoseTheirRowsAre) {
  const PlannedGeodatabase data(kOffice);
  const std::vector<String> ids = AddLots(data);
  SaveOver(data, R"(for row in rows: del row["creator"], row["created"])");
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(data.Open("lots"), "creator, global_id"),
              ElementsAre("ida|" + ids[0], "ida|" + ids[1], "ida|" + ids[2]));
  // One whose columns cannot come back is nobody's.
  data.Sql("ALTER TABLE lots DROP COLUMN creator");
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(data.Open("lots"), "creator"), ElementsAre("ida", "ida", "ida"));
}

TEST(SavedLayers, AreLeftAloneUntilTheyAreWhole) {
  const PlannedGeodatabase data(kOffice);
  const std::vector<String> ids = AddLots(data);
  for (const int row : {2, 3, 4}) AddDeed(data.Open("lots"), row);
  SqliteConnection program;
  program.Open(data.Path(), SqliteOpen::readWrite);
  program.Execute("CREATE TABLE kept AS SELECT name, global_id FROM lots; DROP TABLE lots");
  FollowOthers(data.Get());
  EXPECT_ANY_THROW(data->CheckIsWhole("lots"));
  program.Execute("CREATE TABLE lots(fid INTEGER PRIMARY KEY, name TEXT, global_id TEXT)");
  // The table holds one, two and then three rows. Reading has to fail each time, since a client
  // would take the rows not yet there for deleted. It fails with all three too, as no count
  // confirms them yet.
  for (const String& id : ids) {
    program.Execute("INSERT INTO lots(name, global_id) SELECT name, global_id FROM kept WHERE global_id = ?", id);
    // The clients of other layers go on.
    Insert(data.Open("notes"), {{"text", "Meanwhile"}});
    FollowOthers(data.Get());
    EXPECT_ANY_THROW(Rows(data.Open("lots"), "name"));
  }
  // GDAL may be silent for long before it tells the number.
  for (const char* number : {"NULL", "0"}) {
    program.Execute(Format("INSERT OR REPLACE INTO gpkg_ogr_contents VALUES ('lots', %s)", number));
    LetRest(data.Path());
    FollowOthers(data.Get());
    EXPECT_ANY_THROW(Rows(data.Open("lots"), "name")) << number;
  }
  // Now the count agrees with the three rows, which neither NULL nor 0 did.
  program.Execute("UPDATE gpkg_ogr_contents SET feature_count = 3");
  program.Close();
  LetRest(data.Path());
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(data.Open("lots"), "object_id, name"), ElementsAre("2|Lot 2", "3|Lot 3", "4|Lot 4"));
  EXPECT_THAT(data.Sql("SELECT count(*) FROM lots_attachments"), ElementsAre("3"));
}

TEST(SavedLayers, AreShownAsTheyAreWhereTheyCannotBeTakenIn) {
  const PlannedGeodatabase data(kOffice);
  const std::vector<String> ids = AddLots(data);
  // Aborts whatever statement updates `seen`, so the layer cannot be taken in while the trigger
  // stands.
  data.Sql("CREATE TRIGGER full BEFORE UPDATE OF seen ON kelvo_geodatabase BEGIN SELECT RAISE(ABORT, 'No room.'); END");
  SaveOver(data, R"(for row in rows: del row["global_id"])");
  data->Refresh();
  EXPECT_ANY_THROW(data->CheckIsWhole("lots"));
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(data.Open("lots"), "name"), ElementsAre("Lot 2", "Lot 3", "Lot 4"));
  // Another file has kept the service for minutes.
  ForgetMaking(data.Path(), data.Open("lots")->Id());
  LetRest(data.Path());
  FollowOthers(data.Get());
  EXPECT_NO_THROW(data->CheckIsWhole("lots"));
  // Being whole is not being taken in: the rows can be read, but a new one is refused while the
  // trigger stands.
  EXPECT_ANY_THROW(Insert(data.Open("lots"), {}));
  data.Sql("DROP TRIGGER full");
  FollowOthers(data.Get());
  EXPECT_EQ(Rows(data.Open("lots"), "global_id"), ids);
}

// A nightly job goes on with a table that has been copied, while an edit keeps the copy from being taken.
TEST(SavedLayers, WhatIsWrittenAfterTheyWereCopiedCounts) {
  const PlannedGeodatabase data(kOffice);
  Insert(data.Open("notes"), {{"text", "old"}});
  const String id = Rows(data.Open("notes"), "global_id")[0];
  // In the first round the text is 'new' where the history has 'old', so only the global id
  // written after the copying names the row. In the second the history knows 'new' already, and
  // the late change is a column.
  for (const String& change :
       {"UPDATE notes SET global_id = " + QuoteText(id), String("ALTER TABLE notes ADD author")}) {
    data.Sql("DROP TABLE notes");
    data.Sql("CREATE TABLE notes(fid INTEGER PRIMARY KEY, text TEXT, global_id TEXT)");
    data.Sql("INSERT INTO notes(text) VALUES ('new')");
    {
      // While this block holds the turn, FollowOthers can copy the table but not put the copy in
      // its place.
      WriteTurn edit;
      ASSERT_TRUE(edit.Await(data.Path(), std::chrono::seconds(1)));
      FollowOthers(data.Get());
    }
    ASSERT_THAT(data.Sql("SELECT count(*) FROM sqlite_master WHERE name GLOB 'kelvo_copy_*'"), ElementsAre("1"));
    data.Sql(change);
    // The copy is one change behind the table; taken as it is, it would lose the global id or the
    // column.
    FollowOthers(data.Get());
    EXPECT_THAT(Rows(data.Open("notes"), "object_id, text, global_id"), ElementsAre("1|new|" + id)) << change;
  }
  EXPECT_GE(data.Open("notes")->Info()->fields.Find("author"), 0);
}

TEST(SavedLayers, ATableThatTakesThePlaceOfOneThatIsBeingCopiedHasOtherRows) {
  const PlannedGeodatabase data(kOffice);
  const auto notes = data.Open("notes");
  for (const char* text : {"first", "second"}) Insert(notes, {{"text", text}});
  const std::vector<String> before = Rows(notes, "text, global_id");
  const auto save = [&](std::string_view rows) {
    data.Sql("DROP TABLE notes");
    data.Sql("CREATE TABLE notes(fid INTEGER PRIMARY KEY, text TEXT)");
    data.Sql(Format("INSERT INTO notes(text) VALUES %s", rows));
  };
  save("('first'), ('second')");
  {
    WriteTurn edit;
    ASSERT_TRUE(edit.Await(data.Path(), std::chrono::seconds(1)));
    FollowOthers(data.Get());
  }
  // The name and the columns are the same, but fid 1 was 'first' and is now 'second'.
  save("('second'), ('first')");
  // It came after the rows were known, and before they were copied.
  data.Sql(Format("UPDATE kelvo_copy_%d SET text = iif(text = 'first', 'second', 'first')", notes->Id()));
  // The copy has the rows of the second table, while the rows were recognised in the first. Going
  // on with both would give each text the global id of the other.
  FollowOthers(data.Get());
  EXPECT_EQ(Rows(data.Open("notes"), "text, global_id"), before);
}

TEST(SavedLayers, MayHaveNoRowsAnyMore) {
  const PlannedGeodatabase data(kOffice);
  AddLots(data);
  const Moment before = data->GetMoment();
  GdalScript(data.Path(), R"py(
none = gdal.VectorTranslate("", data, format="Memory", layers=["lots"], options=["-where", "floors > 90"])
gdal.VectorTranslate(data, none, options=["-overwrite"]))py");
  // A table without rows may also be one that is yet to be filled, so the file rests before the
  // look.
  LetRest(data.Path());
  FollowOthers(data.Get());
  const auto lots = data.Open("lots");
  EXPECT_EQ(lots->Count({}), 0);
  EXPECT_EQ(GetDifferenceIds(lots, before, data->GetMoment()).deletes, (IdSet{2, 3, 4}));
}

TEST(SavedLayers, NeedNoKey) {
  const PlannedGeodatabase data(kOffice);
  for (const char* text : {"first", "second"}) Insert(data.Open("notes"), {{"text", text}});
  // CREATE TABLE AS makes no primary key, and the descending order puts 'second' first. The global
  // ids must decide, not the places.
  data.Sql("CREATE TABLE kept AS SELECT text, global_id FROM notes ORDER BY text DESC");
  data.Sql("DROP TABLE notes");
  data.Sql("ALTER TABLE kept RENAME TO notes");
  Insert(data.Open("lots"), {{"name", "Elsewhere"}});
  LetRest(data.Path());
  FollowOthers(data.Get());
  EXPECT_EQ(Insert(data.Open("notes"), {{"text", "third"}}), 3);
  EXPECT_THAT(Rows(data.Open("notes"), "object_id, text"), ElementsAre("1|first", "2|second", "3|third"));
}

TEST(SavedLayers, HaveOtherRowsWhereNothingIsSaidOfTheSame) {
  const PlannedGeodatabase data(kOffice);
  Insert(data.Open("notes"), {});
  data.Sql("DROP TABLE notes");
  data.Sql("CREATE TABLE notes(fid INTEGER PRIMARY KEY, text TEXT, author TEXT)");
  // The former row had no text, and this one has none either. Two nulls are no sign of the same
  // row, so it gets number 2, and 1 is not used again.
  data.Sql("INSERT INTO notes(author) VALUES ('ida')");
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(data.Open("notes"), "object_id, author"), ElementsAre("2|ida"));
}

TEST(SavedLayers, FollowAValueThatDoesNotFitAndKeepACode) {
  const PlannedGeodatabase data(kOffice);
  AddLots(data);
  SaveOver(data, R"(rows[0]["floors"] = "two")");
  FollowOthers(data.Get());
  const auto lots = data.Open("lots");
  EXPECT_THAT(Rows(lots, "floors"), ElementsAre("two", "3", "4"));
  // A column of numbers would give 7. The zeros stay because "two" has made floors a column of
  // texts.
  Insert(lots, {{"floors", "007"}});
  EXPECT_THAT(Rows(lots, "floors"), ElementsAre("two", "3", "4", "007"));
}

TEST(SavedLayers, MayHaveDatesOfOtherZones) {
  const PlannedGeodatabase data(kOffice);
  AddLots(data);
  // 12:00 at two hours ahead is 10:00 in UTC.
  SaveOver(data, R"(rows[0]["created"] = "2020/05/01 12:00:00+02")");
  FollowOthers(data.Get());
  EXPECT_EQ(data.Sql("SELECT created FROM lots")[0], "2020-05-01T10:00:00.000Z");
}

TEST(SavedLayers, TellOfTheValuesOfANewColumn) {
  const PlannedGeodatabase data(kOffice);
  AddLots(data);
  const Moment before = data->GetMoment();
  // As QGIS's field calculator does it, and then as a save that has computed it.
  data.Sql("ALTER TABLE lots ADD COLUMN height INTEGER");
  // Lots 3 and 4 get 9 and 12. Lot 2 keeps a null in the new column, which is no update.
  data.Sql("UPDATE lots SET height = floors * 3 WHERE floors > 2");
  const Moment middle = data->GetMoment();
  EXPECT_EQ(GetDifferenceIds(data.Open("lots"), before, middle).updates, (IdSet{3, 4}));
  // Every row is written anew, but only Lot 2 gets a width, so it alone counts as updated.
  SaveOver(data, R"(for row in rows: row["width"] = 5 if row["name"] == "Lot 2" else None)");
  FollowOthers(data.Get());
  EXPECT_EQ(GetDifferenceIds(data.Open("lots"), middle, data->GetMoment()).updates, IdSet{2});
  EXPECT_THAT(Rows(OpenTableAt(data.Open("lots"), "", before), "height"), ElementsAre("null", "null", "null"));
}

TEST(SavedLayers, ARowOfAVersionMakesWayForOneThatHasTakenItsId) {
  const PlannedGeodatabase data(kOffice);
  const Branch plan = Branch::Create(data.Get(), "plan");
  const int64_t planned = Insert(plan.Open("notes"), {{"text", "planned"}});
  data.Sql(Format("INSERT INTO notes(object_id, text) VALUES (%d, 'theirs')", planned));
  data->GetMoment();
  plan.Reconcile();
  // Their row has the number in DEFAULT already. Posting may not overwrite it, so the planned row
  // moves on to the next number.
  plan->Post("DEFAULT");
  EXPECT_THAT(Rows(data.Open("notes"), "object_id, text"),
              ElementsAre(Format("%d|theirs", planned), Format("%d|planned", planned + 1)));
}

TEST(SavedLayers, RenamedColumnsAreFollowedWithoutAHistoryToo) {
  const PlannedGeodatabase data(R"({
      "domains": [{"name": "kinds", "type": "String", "codes": {"a": "First"}}],
      "tables": [{"name": "roads", "tracking": true, "fields": [{"name": "kind", "type": "String", "domain": "kinds"},
                                                                {"name": "old", "type": "String"}],
                  "rules": [{"name": "known", "kind": "Constraint", "expression": "kind IS NOT NULL"}]}]})");
  // The file may be from before that.
  MakeFormer(data);
  Insert(data.Open("roads"), {{"kind", "a"}});
  for (const char* change : {"RENAME COLUMN kind TO \"the \"\"class\"", "RENAME COLUMN creator TO maker",
                             "DROP COLUMN old", "ADD COLUMN kind TEXT"}) {
    // All four changes are made before the service looks once. By then the name kind belongs to
    // another column, so a comparison by names alone would give that one the domain.
    data.Sql(Format("ALTER TABLE roads %s", change));
  }
  data->GetMoment();
  const TableInfoPtr roads = data.Open("roads")->Info();
  EXPECT_TRUE(roads->fields[roads->fields.Find("the \"class")].domain);
  EXPECT_FALSE(roads->fields[roads->fields.Find("kind")].domain);
  EXPECT_EQ(roads->tracking.creator, "maker");
  // An expression is SQL, where a quote within a name is doubled; the field's own name has it
  // once.
  EXPECT_THAT(roads->rules.at(0).expression, HasSubstr("the \"\"class"));
}

TEST(SavedLayers, ATableIsFoundHoweverLateItIsListed) {
  const PlannedGeodatabase data(kOffice);
  data.Sql("CREATE TABLE results(fid INTEGER PRIMARY KEY, value REAL)");
  FollowOthers(data.Get());
  EXPECT_FALSE(data->FindDataset("results"));
  // Listing a table is a mere insert that leaves the schema as it is, so a watch on the schema
  // alone would miss it.
  data.Sql("INSERT INTO gpkg_contents(table_name, data_type, identifier) VALUES ('results', 'attributes', 'results')");
  FollowOthers(data.Get());
  EXPECT_TRUE(data->FindDataset("results"));
}

// Clients know a layer by it, also in a file that was not prepared.
TEST(SavedLayers, KeepTheirNumberWhileAServerRuns) {
  const auto data =
      TestGeodatabase::Foreign(ForeignFeatures("wells", "POINT", "n TEXT") + ForeignTable("notes", "n TEXT"));
  FollowOthers(data.Get());
  const int32_t id = data.Open("wells")->Id();
  const path saved = data.Folder() / "saved.gpkg";
  Gdal({"ogr2ogr", saved, data.Path(), "wells"});
  Gdal({"ogr2ogr", "-overwrite", "-update", data.Path(), saved});
  data->Refresh();
  // GDAL has dropped the layer and made it again. Before FollowOthers has looked, it passes for
  // another layer with another number.
  EXPECT_NE(data.Open("wells")->Id(), id);
  {
    SqliteConnection program;
    program.Open(data.Path(), SqliteOpen::readWrite);
    program.Execute("CREATE TABLE scratch(note)");
    FollowOthers(data.Get());
    EXPECT_ANY_THROW(data->CheckIsWhole("wells"));
  }
  LetRest(data.Path());
  for (int looks = 0; looks < 2; ++looks) {
    FollowOthers(data.Get());
    data->Refresh();
    EXPECT_EQ(data.Open("wells")->Id(), id);
  }
}

}  // namespace
}  // namespace kelvo::test
