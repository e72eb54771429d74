/*
 * Builds classes from short descriptions, changes, describes and deletes them, and checks what the
 * database then holds. A description made with `Class` goes through `CreateClass` or `ChangeClass`
 * and is read back in two ways: as the `TableInfo` of a table, at times over a second connection,
 * and by plain SQL on the GeoPackage tables, as another program would see them. The tests of
 * foreign files start instead from SQL that fills a file without a catalogue, and then register
 * its classes. Refused requests run inside `Guarded`, which turns the failure into a result code,
 * and are often followed by a check that the file is as it was or can still be edited.
 */
#include <gmock/gmock.h>

#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/names.h"
#include "geodatabase/work.h"
#include "geometry/projection.h"
#include "geometry/unreadable_reference.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// Opens the table over a new connection, so the answer has to come from the file and not from what
// the creating connection remembers. The caller goes on using the information after the table is
// released, so it must be able to outlive it.
TableInfoPtr InfoAfterReopening(const TestGeodatabase& database, std::string_view name) {
  const ComPtr<ITable> table = database.Connect()->OpenTable(name);
  return table->Info();
}

// Searches with one text entry that names no fields, so the word goes through the full-text search
// and not through a condition on a column.
int64_t CountWithWord(ITable* table, const String& word) {
  QueryFilter filter;
  filter.text.emplace_back().text = word;
  return table->Count(filter);
}

// One class that uses nearly every part of a description, shared by several tests. Their expected
// values depend on its numbers and on the order of its calls: calls such as `Alias`, `Default` and
// `NotNull` apply to the field added just before them.
Class Pipes() {
  Class pipes("pipes");
  pipes.Lines(25832).Measures().SubtypeField("kind");
  pipes.Text("material", 8, Codes("Materials", {{"pe", "Plastic"}, {"fe", "Iron"}})).Alias("Material").Default("pe");
  pipes.Integer("bore", Range("bores", 10, 900)).NotNull().Indexed().Text("note").FullText().Tracked();
  // Code 2 is declared before code 1 on purpose for the tests: "Main" is expected as the first
  // subtype, and a row that leaves `kind` out is expected to get 2, not the lowest code. "Main"
  // also narrows the range of `bore` from 10 to 900 down to 200 to 900.
  pipes.Subtype(2, "Main", {{"bore", 400}}, {{"bore", Range("main bores", 200, 900)}}).Subtype(1, "Service");
  // Both end up in one list of rules in this order, the constraint at index 0 and the calculation
  // at index 1.
  pipes.Constraint("bore <> 13", "Unlucky.").Calculation("note", "UPPER(note)", kOnInsert);
  return pipes;
}

// Everything stated in `Pipes` must survive being written and read back, including what was merely
// implied, such as the length field of a line class.
TEST(CreateClass, AnotherConnectionReadsTheWholeDescription) {
  TestGeodatabase database;
  database.Create(Pipes().History(Registration::ArchivingOnly));
  // The owner in front and the capitals must not matter: the name still leads to `pipes`.
  const TableInfoPtr info = InfoAfterReopening(database, "Owner.PIPES");
  const int material = info->fields.Find("material"), bore = info->fields.Find("bore");

  EXPECT_TRUE(info->registered);
  EXPECT_EQ(info->classId, kFeatureClassId);
  EXPECT_EQ(info->fields[info->shape].geometryType, GeometryType::Polyline);
  EXPECT_EQ(info->fields[info->length].name, "shape_length");
  // -1 stands for a field the class does not have; lines have a length but no area.
  EXPECT_EQ(info->area, -1);
  EXPECT_EQ(info->fields[info->globalId].type, FieldType::GlobalID);
  EXPECT_TRUE(info->globalIdUnique);
  EXPECT_EQ(info->fields[material].alias, "Material");
  EXPECT_EQ(info->fields[material].length, 8);
  EXPECT_EQ(info->fields[material].domain->codes[1].name, "Iron");
  EXPECT_FALSE(info->fields[bore].nullable);

  // Stops the test here if the count is wrong, since the next line takes an element by index.
  ASSERT_EQ(info->subtypes.size(), 2u);
  EXPECT_EQ(info->subtypes[0].name, "Main");
  // Subtype 2 brings its own range, which starts at 200. Subtype 1 names none and so falls back on
  // the domain of the field, "bores". Defaults follow the same path: 400 from the subtype for
  // `bore`, "pe" from the field for `material`.
  EXPECT_EQ(info->DomainOf(bore, 2)->low, Variant(200));
  EXPECT_EQ(info->DomainOf(bore, 1)->name, "bores");
  EXPECT_EQ(info->DefaultOf(bore, 2), Variant(400));
  EXPECT_EQ(info->DefaultOf(material, 2), Variant("pe"));

  ASSERT_EQ(info->rules.size(), 2u);
  EXPECT_EQ(info->rules[0].message, "Unlucky.");
  EXPECT_EQ(info->rules[1].field, info->fields.Find("note"));
  EXPECT_THAT(info->fullText, ElementsAre(info->fields.Find("note")));
  EXPECT_EQ(info->tracking.edited, "edited");
  EXPECT_FALSE(info->fields[info->fields.Find("creator")].editable);
  // A class created with archiving has a start of its history at once, without a later edit.
  EXPECT_GT(info->historySince, 0);
}

// A reference that cannot be read must be reported as such and must make a projection fail,
// instead of being treated as degrees on the globe.
TEST(ForeignReferences, ATableWithoutOneIsNeitherCoarseNorTakenForTheGlobe) {
  const String lost =
      R"(PROJCS["National",GEOGCS["Old",DATUM["Old",SPHEROID["Bessel 1841",6377397.155,299.1528128],)"
      R"(EXTENSION["PROJ4_GRIDS","absent.gsb"]],PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433]],)"
      R"(PROJECTION["Mercator_1SP"],PARAMETER["central_meridian",9],UNIT["metre",1]])";
  // Five tables differ in reference id and stated bounds. "degrees" and "beside" both use 0, but
  // the update gives bounds to the first alone. "metres" uses -1 and reaches x = 1000, far outside
  // any longitude. "site" has the same bounds as "degrees" but a local definition of its own, and
  // "national" has a definition that needs a grid file.
  const auto database = TestGeodatabase::Foreign(
      "INSERT INTO gpkg_spatial_ref_sys VALUES('National', 100, 'NONE', 100, '" + lost +
      "', ''), "
      "('Site', 101, 'NONE', 101, 'LOCAL_CS[\"Site\",UNIT[\"metre\",1]]', '');" +
      ForeignFeatures("national", "POINT", "name TEXT", 100) + ForeignFeatures("degrees", "POINT", "name TEXT", 0) +
      ForeignFeatures("metres", "POINT", "name TEXT", -1) + ForeignFeatures("beside", "POINT", "name TEXT", 0) +
      ForeignFeatures("site", "POINT", "name TEXT", 101) +
      "UPDATE gpkg_contents SET min_x = 9, max_x = 10, min_y = 50, max_y = 51 WHERE table_name IN ('degrees', 'site');"
      "UPDATE gpkg_contents SET min_x = 900, max_x = 1000, min_y = 50, max_y = 51 WHERE table_name = 'metres';");
  const auto referenceOf = [&](const char* name) { return database.Open(name)->GetSpatialReference(); };
  // Id 0 with bounds of 9 to 10 and 50 to 51 fits the globe, so this table gets the tolerance of
  // WGS 84; the one in metres gets 0.001 in its own unit.
  EXPECT_EQ(referenceOf("degrees")->Tolerance().xy, Reference(kWgs84)->Tolerance().xy);
  EXPECT_EQ(referenceOf("metres")->Tolerance().xy, 0.001);
  EXPECT_THAT(ReasonUnreadable(referenceOf("national")), HasSubstr("absent.gsb"));
  EXPECT_THAT(ReasonUnreadable(referenceOf("metres")), HasSubstr("'metres'"));
  EXPECT_EQ(ReasonUnreadable(referenceOf("degrees")), "");
  Shape point = ShapeOf(Point(9, 50));
  point.reference = Reference(kWgs84);
  // The same point is used for all four attempts and once more after the loop, so a refused
  // projection has to leave its coordinates and reference usable.
  for (const char* lostOne : {"national", "metres", "beside", "site"}) {
    EXPECT_EQ(Guarded([&] { Project(&point, referenceOf(lostOne)); }), E_INVALIDARG) << lostOne;
  }
  EXPECT_TRUE(Project(&point, referenceOf("degrees")));
}

// Looks at the file through SQL alone, both at the tables that describe the class and at what
// defaults and triggers do for a row inserted by a program that knows nothing of this library.
TEST(CreateClass, OtherProgramsFindWhatGeoPackagePromises) {
  TestGeodatabase database;
  const auto pipes = database.Create(Pipes());
  // The joins use the table name and the reference id together, so a row appears only if the
  // contents, the geometry column and the reference system agree.
  EXPECT_THAT(
      database.Sql("SELECT data_type, geometry_type_name, organization_coordsys_id FROM gpkg_contents "
                   "JOIN gpkg_geometry_columns USING(table_name, srs_id) JOIN gpkg_spatial_ref_sys USING(srs_id)"),
      ElementsAre("features|MULTILINESTRING|25832"));
  // Sorted by column and then by value: the range of `bore` comes first, with no value, then the
  // codes "fe" and "pe". The narrower range of the subtype does not show up, since a GeoPackage
  // column is linked to one constraint.
  EXPECT_THAT(database.Sql("SELECT column_name, name, value, min, max FROM gpkg_data_columns "
                           "JOIN gpkg_data_column_constraints USING(constraint_name) ORDER BY 1, 3"),
              ElementsAre("bore|null|null|10|900", "material|Material|fe|null|null", "material|Material|pe|null|null"));
  EXPECT_THAT(
      database.Sql("SELECT extension_name FROM gpkg_extensions WHERE table_name IS NULL OR table_name = 'pipes'"),
      ::testing::UnorderedElementsAre("gdal_aspatial", "gpkg_rtree_index"));
  // SQLite gives one row for each broken foreign key, so an empty answer means that the references
  // hold.
  EXPECT_THAT(database.Sql("PRAGMA foreign_key_check"), IsEmpty());

  // Names three columns and leaves the rest to the database. The bore of 300 satisfies the field's
  // range as well as the narrower one of subtype 2, which the row gets by default.
  database.Sql("INSERT INTO pipes(shape, bore, note) VALUES(" + ShapeLiteral(Line({{1, 2}, {3, 4}}), 25832) +
               ", 300, 'Überlauf')");
  EXPECT_TRUE(GuidOf(ValueOf(pipes, 1, "global_id").Text()));
  EXPECT_THAT(Rows(pipes, "kind, material"), ElementsAre("2|pe"));
  // The columns are id, minimum and maximum x, then minimum and maximum y. The line from (1, 2) to
  // (3, 4) therefore gives 1, 3, 2, 4, and these small whole numbers are stored without rounding.
  EXPECT_THAT(database.Sql("SELECT * FROM rtree_pipes_shape"), ElementsAre("1|1.0|3.0|2.0|4.0"));
  // The note was written as "Überlauf": the index has to ignore case and the mark on the first
  // letter.
  EXPECT_EQ(CountWithWord(pipes, "uberlauf"), 1);
  // One statement changes both indexed columns. The old word must leave the text index, and a row
  // whose shape becomes null must lose its entry in the spatial index.
  database.Sql("UPDATE pipes SET note = 'dry', shape = NULL");
  EXPECT_EQ(CountWithWord(pipes, "uberlauf"), 0);
  EXPECT_THAT(database.Sql("SELECT * FROM rtree_pipes_shape"), IsEmpty());
}

TEST(CreateClass, KeepsTolerancesAndTheVerticalReference) {
  TestGeodatabase database;
  Class masts("masts");
  masts.Shapes(GeometryType::Point, 25832, true);
  // Comes after `Shapes`, which is given the plain code 25832, so that the reference with the
  // height system and the tolerance of 0.05 is the one that stands.
  masts.reference = WithTolerances(FindReference(25832, 7837), {.xy = 0.05});
  const ComPtr<ISpatialReference> read = database.Create(masts)->GetSpatialReference();
  EXPECT_EQ(read->VerticalCode(), 7837);
  EXPECT_EQ(read->Tolerance().xy, 0.05);
}

// Each case breaks one rule of a description. The failure must say which one, and the file must
// not keep a part of the refused class.
TEST(CreateClass, RefusesWhatCannotBeBuiltAndLeavesNothing) {
  TestGeodatabase database;
  database.Create(Class("taken").Integer("size", Range("sizes", 1, 5)));
  // Lists the tables, indexes and triggers known to SQLite and the datasets of the catalogue, so
  // that a half-built class would show in either half.
  const auto before = database.Sql("SELECT name FROM sqlite_master UNION ALL SELECT name FROM kelvo_dataset");
  // Names are compared without regard to case, hence "TAKEN" and the pair "a" and "A". A domain is
  // shared by its name: "sizes" exists as 1 to 5, so asking for "sizes" as 1 to 6 is a conflict
  // and not a second domain.
  const std::pair<Class, const char*> cases[] = {
      {Class("TAKEN"), "in use"},
      {Class("owner.table"), "cannot be the name"},
      {Class("gpkg_mine"), "cannot be the name"},
      {Class("t").Text("a").Integer("A"), "two fields"},
      {Class("t").Integer("a").Default("many"), "cannot hold"},
      {Class("t").Integer("a", Range("small", 1, 5)).Default(9), "outside the domain"},
      {Class("t").Text("a", 5, Range("small", 1, 5)), "not for a field"},
      {Class("t").Integer("a", Range("sizes", 1, 6)), "another domain"},
      {Class("t").Integer("a").FullText(), "full-text"},
      {Class("t").SubtypeField("kind").Subtype(1, "a").Subtype(1, "b"), "two subtypes"},
      {Class("t").Constraint("nothing > 1", ""), "nothing"},
  };
  for (const auto& [wanted, text] : cases) {
    const HRESULT result = Guarded([&] { database->CreateClass(wanted.info, nullptr); });
    EXPECT_TRUE(Failed(result)) << text;
    EXPECT_THAT(Explain(result), HasSubstr(text));
  }
  EXPECT_EQ(database.Sql("SELECT name FROM sqlite_master UNION ALL SELECT name FROM kelvo_dataset"), before);
}

TEST(CreateClass, IsUndoneWithItsUnitOfWork) {
  TestGeodatabase database;
  {
    // The guard is started but not committed, so leaving the block undoes the work.
    EditGuard edit(database.Get());
    edit.Start();
    Insert(database.Create(Class("draft").History(Registration::BranchVersioned)), {});
  }
  // The file and the connection must both have forgotten the class; a remembered entry would still
  // open here. The next line takes the name again, with other fields, and must find no row of the
  // first draft.
  EXPECT_EQ(Guarded([&] { database->OpenTable("draft"); }), E_NOT_FOUND);
  EXPECT_THAT(Rows(database.Create(Class("draft").Text("name")), "name"), IsEmpty());
}

TEST(ChangeClass, AddsFieldsAndChangesDescriptionsButDropsNothing) {
  TestGeodatabase database;
  const auto wells = database.Create(Class("wells").Text("name").Integer("depth").History(Registration::ArchivingOnly));
  Insert(wells, {{"name", "Old well"}, {"depth", 12}});
  // Connected before the change, so that it holds the old state until `Refresh`.
  const ComPtr<IWorkspace> other = database.Connect();

  // `depth` is left out and must stay, because a missing field is not a request to drop it. "NAME"
  // is matched to the existing `name` and gets an alias and a text index, while `yield` is new.
  database->ChangeClass(wells, Class("wells")
                                   .Integer("yield")
                                   .NotNull()
                                   .Default(3)
                                   .Text("NAME")
                                   .Alias("Name of the well")
                                   .FullText()
                                   .History(Registration::ArchivingOnly)
                                   .info);
  // The row is older than `yield`, which allows no null, so it has to receive the default of 3.
  // The text index must likewise cover rows that were there before it.
  EXPECT_THAT(Rows(wells, "name, depth, yield"), ElementsAre("Old well|12|3"));
  EXPECT_EQ(CountWithWord(wells, "old"), 1);
  other->Refresh();
  const ComPtr<ITable> seen = other->OpenTable("wells");
  EXPECT_EQ(seen->Info()->fields[1].alias, "Name of the well");

  // Works on a copy, because the table's own description is shared; changing the type of a field
  // that exists is refused.
  TableInfo retyped = *wells->Info();
  retyped.fields[2].type = FieldType::String;
  EXPECT_EQ(Guarded([&] { database->ChangeClass(wells, retyped); }), E_INVALIDARG);
}

// The lower limit 0 is marked as exclusive and the upper limit 900 as inclusive, so for the whole
// numbers of `age` the range begins at 1. The table name with quotes and the column name with a
// dot test the quoting.
constexpr std::string_view kForeignDescriptions = R"(
    CREATE TABLE gpkg_data_columns(table_name, column_name, name, title, description, mime_type, constraint_name,
      PRIMARY KEY(table_name, column_name));
    CREATE TABLE gpkg_data_column_constraints(constraint_name, constraint_type, value, min, min_is_inclusive, max,
      max_is_inclusive, description);
    INSERT INTO gpkg_data_columns VALUES ('Bäume "alt"', 'a.rt', 'Species', NULL, 'Kept', NULL, 'species'),
      ('Bäume "alt"', 'age', NULL, NULL, NULL, NULL, 'ages');
    INSERT INTO gpkg_data_column_constraints VALUES ('species', 'enum', 'oak', NULL, NULL, NULL, NULL, 'Oak'),
      ('ages', 'range', NULL, 0, 0, 900, 1, NULL);)";

// Makes a file without a catalogue, with two usable tables and two entries that lead nowhere:
// "gone" has no table and "broken" is a view of it. The tree table has heights and two rows, and
// takes its descriptions from the argument so that a test can spell them differently.
TestGeodatabase ForeignTrees(std::string_view descriptions = kForeignDescriptions) {
  return TestGeodatabase::Foreign(
      ForeignTable("notes", "text VARCHAR(9), price NUMERIC, day DATE") +
      "INSERT INTO gpkg_contents(table_name, data_type) VALUES ('gone', 'features'), ('broken', 'attributes');"
      "CREATE VIEW broken AS SELECT * FROM gone;" +
      ForeignFeatures("Bäume \"alt\"", "POINT", R"("a.rt" TEXT(12) DEFAULT 'oak', age MEDIUMINT NOT NULL)", 4326,
                      true) +
      R"(INSERT INTO "Bäume ""alt"""(age) VALUES (80), (90);)" + String(descriptions));
}

TEST(ForeignFile, IsDescribedByGeoPackageAlone) {
  const TestGeodatabase database = ForeignTrees();
  const std::vector<ComPtr<IDataset>> datasets = database->GetDatasets(DatasetType::AnyDataset);
  // Four tables are entered in the contents, but the two that cannot be read are passed over
  // without failing the listing.
  ASSERT_EQ(datasets.size(), 2u);
  EXPECT_FALSE(database->HasCatalogue());

  // Capitals must match beyond ASCII here, "BÄUME" with "Bäume", which SQLite's own NOCASE would
  // not do.
  const TableInfoPtr notes = database.Open("notes")->Info(), trees = database.Open("BÄUME \"alt\"")->Info();
  EXPECT_EQ(notes->fields[1].length, 9);
  EXPECT_EQ(notes->fields[2].type, FieldType::Double);
  EXPECT_EQ(notes->fields[3].type, FieldType::DateOnly);
  EXPECT_FALSE(trees->registered);
  // Follows the order of entry in the contents: notes, gone, broken, trees. The unreadable entries
  // keep their numbers, so the trees are 4 and not 2.
  EXPECT_EQ(trees->id, 4);
  EXPECT_EQ(trees->globalId, -1);
  EXPECT_TRUE(trees->fields[trees->shape].hasZ);
  EXPECT_EQ(trees->fields[2].alias, "Species");
  EXPECT_EQ(trees->fields[2].defaultValue, Variant("oak"));
  EXPECT_EQ(trees->fields[2].domain->codes.at(0).name, "Oak");
  // The file says more than 0, and the next whole number is 1.
  EXPECT_EQ(trees->fields[3].domain->low, Variant(1));
}

TEST(ForeignFile, AClassCanBeRegisteredAndGivenAHistory) {
  TestGeodatabase database = ForeignTrees();
  const auto trees = database.Open("Bäume \"alt\"");
  // Takes the description as it was read and changes the registration alone, so the fields,
  // domains and aliases of the foreign file have to pass through unharmed.
  TableInfo wanted = *trees->Info();
  wanted.registration = Registration::BranchVersioned;
  database->ChangeClass(trees, wanted);

  EXPECT_TRUE(trees->Info()->registered);
  EXPECT_EQ(trees->Info()->registration, Registration::BranchVersioned);
  EXPECT_EQ(trees->Info()->fields[2].domain->name, "species");
  // Rows that existed before must each get a global id of their own, not one shared default.
  EXPECT_NE(ValueOf(trees, 1, "global_id"), ValueOf(trees, 2, "global_id"));
  EXPECT_EQ(Insert(trees, {{"age", 1}}), 3);
  EXPECT_EQ(database.Open("notes")->Id(), 1);
  // The description has no counterpart among the values checked above, yet registering the class
  // must not wipe it from the file.
  EXPECT_THAT(database.Sql("SELECT description FROM gpkg_data_columns WHERE name = 'Species'"), ElementsAre("Kept"));
}

// Registering the class creates its index from existing rows; the test then checks it against the
// shapes, changes rows by plain SQL and checks again, for trees of different height.
TEST(ForeignFile, GetsASpatialIndexThatFindsEachShapeAndStaysSoundWhenTheyMove) {
  // One node, two levels, three.
  for (const int count : {1, 100, 3000}) {
    // The first row has no shape. It also opens the list of values, so the loop can add each row
    // with a leading comma.
    String sql =
        ForeignFeatures("roads", "LINESTRING", "name TEXT", 25832) + "INSERT INTO roads(fid, geom) VALUES(0, NULL)";
    for (int i = 1; i <= count; ++i) {
      // The remainders scatter neighbouring ids over some 3 km. For i = 1 they are 1917 and 2763,
      // which gives x = 567917.1 and y = -5930237.7. Such values have no exact 32-bit form, so the
      // index must round its boxes outwards.
      const double x = 566000.1 + i * 7919 % 3001, y = -5933000.7 + i * 104729 % 2999;
      sql += Format(", (%d, %s)", i, ShapeLiteral(Line({{x, y}, {x + i % 50, y + 0.3}}), 25832));
    }
    const auto file = TestGeodatabase::Foreign(sql);
    const auto roads = file.Open("roads");
    TableInfo wanted = *roads->Info();
    wanted.registration = Registration::BranchVersioned;
    file->ChangeClass(roads, wanted);

    // Finds shapes whose box in the index is absent, too small, or more than 1 too large on a
    // side. The left join gives nulls for an absent entry, and `ifnull` turns them into 0 so that
    // the row is reported. The slack is needed because near y = -5930000 the 32-bit numbers of the
    // index lie 0.5 apart.
    const auto strays = [&] {
      return file.Sql(R"(SELECT fid FROM roads LEFT JOIN rtree_roads_geom ON id = fid WHERE geom NOT NULL AND NOT (
          ifnull(minx BETWEEN ST_MinX(geom) - 1 AND ST_MinX(geom) AND maxx BETWEEN ST_MaxX(geom) AND ST_MaxX(geom) + 1
          AND miny BETWEEN ST_MinY(geom) - 1 AND ST_MinY(geom) AND maxy BETWEEN ST_MaxY(geom) AND ST_MaxY(geom) + 1, 0)))");
    };
    // Catches the opposite error, entries whose row has gone, which a join starting from the rows
    // cannot show. `count(geom)` leaves out null shapes.
    const auto sizes = [&] {
      return file.Sql("SELECT (SELECT count(geom) FROM roads) - count(*) FROM rtree_roads_geom");
    };
    EXPECT_THAT(strays(), IsEmpty()) << count;
    EXPECT_THAT(sizes(), ElementsAre("0")) << count;
    // SQLite's own judgement comes when the file goes.
    file.Sql("DELETE FROM roads WHERE fid % 3 = 0");
    // Row 1 survives the deletion above, as 1 is not divisible by 3. Its box is now shared by many
    // rows, and their entries have to move across the tree.
    file.Sql("UPDATE roads SET geom = (SELECT geom FROM roads WHERE fid = 1) WHERE fid % 2 = 0 AND geom NOT NULL");
    EXPECT_THAT(strays(), IsEmpty()) << count;
    EXPECT_THAT(sizes(), ElementsAre("0")) << count;
  }
}

TEST(ForeignFile, GetsAHistoryOnlyWithAsManyFieldsAsTriggersCanCompare) {
  // The key and the global id come to them.
  for (const auto& [count, result] : {std::pair(988, S_OK), std::pair(989, E_INVALIDARG)}) {
    String columns = "c1";
    for (int i = 2; i <= count; ++i) columns += Format(", c%d", i);
    const auto file = TestGeodatabase::Foreign(ForeignTable("wide", columns));
    const auto wide = file.Open("wide");
    TableInfo wanted = *wide->Info();
    wanted.registration = Registration::BranchVersioned;
    EXPECT_EQ(Guarded([&] { file->ChangeClass(wide, wanted); }), result) << count;
    // Runs after the refusal too: the table must still take a row and a change. With 988 fields
    // the update also puts the widest permitted comparison to work.
    EXPECT_EQ(Insert(wide, {{"c1", "x"}}), 1);
    Update(wide, 1, {{"c1", "y"}});
  }
}

// The two columns of this older form are spelled without underscores. Both reading and writing
// must use the names found in the file; the query at the end would fail if they had been renamed.
TEST(ForeignFile, OfGeoPackage10KeepsItsRangesAndTakesOthers) {
  TestGeodatabase database = ForeignTrees(Replace(Replace(kForeignDescriptions, "min_is_inclusive", "minIsInclusive"),
                                                  "max_is_inclusive", "maxIsInclusive"));
  const auto trees = database.Open("Bäume \"alt\"");
  TableInfo wanted = *trees->Info();
  EXPECT_EQ(wanted.fields[3].domain->low, Variant(1));
  wanted.fields[3].domain = Range("years", 0, 900);
  database->ChangeClass(trees, wanted);
  EXPECT_THAT(
      database.Sql("SELECT min, minIsInclusive FROM gpkg_data_column_constraints WHERE constraint_name = 'years'"),
      ElementsAre("0|1"));
}

TEST(DeleteDatasets, TakesAlongAllThatDependsOnThem) {
  TestGeodatabase database;
  // Same name and limits as the domain in `Pipes`, so both classes share it. It must outlast the
  // pipes, because the valves still use it.
  const DomainPtr shared = Range("bores", 10, 900);
  const auto valves = database.Create(Class("valves").Integer("bore", shared).Integer("pipe"));
  // Collects the names from the schema, the catalogue and the GeoPackage tables in one sorted
  // list. `sqlite_stat1` is left out because SQLite keeps it for its planner and it belongs to no
  // dataset.
  const String everything =
      "SELECT name FROM sqlite_master WHERE name <> 'sqlite_stat1' AND type <> 'index' UNION ALL "
      "SELECT name FROM kelvo_domain UNION ALL SELECT table_name FROM gpkg_extensions UNION ALL "
      "SELECT constraint_name FROM gpkg_data_column_constraints UNION ALL "
      "SELECT table_name FROM gpkg_contents UNION ALL SELECT name FROM kelvo_field ORDER BY 1";
  const auto before = database.Sql(everything);

  const auto pipes = database.Create(Pipes().History(Registration::BranchVersioned));
  const int32_t id = pipes->Id();
  database.Relate("pipe_valves", pipes, valves, "pipe");
  database.RelateManyToMany("bypasses", valves, pipes);
  database.EnableAttachments(pipes);
  Insert(pipes, {{"shape", Line({{0, 0}, {1, 1}})}});

  // One class under two spellings and a name that does not exist: neither may make the call fail
  // or stop the rest from being deleted.
  const String names[] = {"pipes", "PIPES", "never there"};
  database->DeleteDatasets(names, true);
  EXPECT_EQ(database.Sql(everything), before);
  EXPECT_THAT(valves->Info()->relationships, IsEmpty());
  // An id is not given out again after its class is deleted, so a stale id cannot lead to another
  // class.
  EXPECT_GT(database.Create(Pipes())->Id(), id);
}

TEST(FeatureDataset, HoldsClassesOfItsReference) {
  TestGeodatabase database;
  const ComPtr<IJSONObject> definition = ParseJSON(R"({"spatialReference": 25832})");
  const ComPtr<IDataset> water = database->CreateDataset(DatasetType::FeatureDataset, "water", 0, definition);
  Class pipes = Pipes(), elsewhere = Class("elsewhere").Points(4326);
  // Both classes ask for the same parent, which has reference 25832. The pipes share it and are
  // accepted; the class in 4326 is refused.
  pipes.info.parent = elsewhere.info.parent = water->Id();
  const auto table = database.Create(pipes);
  EXPECT_EQ(Guarded([&] { database->CreateClass(elsewhere.info, elsewhere.reference); }), E_INVALIDARG);

  const auto folder = query<IFeatureDataset>(water);
  const std::vector<ComPtr<IDataset>> members = folder->GetMembers();
  ASSERT_EQ(members.size(), 1u);
  // The folder must hand out the very object that is already open, not a second one for the same
  // table.
  EXPECT_TRUE(SameObject(members[0], table));

  database->DeleteDatasets(std::vector<String>{"water"});
  EXPECT_EQ(Guarded([&] { database->OpenTable("pipes"); }), E_NOT_FOUND);
}

TEST(DatasetKind, OpensWhatIsMadeOfItsTypeOnceItIsRegistered) {
  DatasetKind kind;
  kind.type = static_cast<DatasetType>(1000);
  // Opens the table "errors" whatever the entry says. The name "errors" instead of "net" at the
  // end thus proves that this function was called.
  kind.open = [](IWorkspace& workspace, const DatasetEntryPtr&) {
    return workspace.OpenDataset(DatasetType::Table, "errors");
  };
  TestGeodatabase database;
  database.Create(Class("errors"));
  // Must come before the registration, as the type is refused only while it is unknown.
  EXPECT_EQ(Guarded([&] { database->CreateDataset(kind.type, "net", 0, nullptr); }), E_DATASET_TYPE);
  RegisterDatasetKind(kind);
  const ComPtr<IDataset> made = database->CreateDataset(kind.type, "net", 0, MakeJSONObject());
  EXPECT_EQ(made->Name(), "errors");
}

TEST(Describe, LeavesOutWhatIsNotPublished) {
  TestGeodatabase database;
  const auto pipes = database.Create(Pipes());
  database.Relate("pipe_valves", pipes, database.Create(Class("valves").Integer("pipe")), "pipe");
  database.Relate("pipe_secrets", pipes, database.Create(Class("secrets").Integer("pipe")), "pipe");
  const auto json = MakeJSONObject();
  // The pipes are published as layer 4 and the valves as layer 7, with three visible fields. The
  // relationship to `secrets` has no layer number to point to and is dropped.
  pipes->Describe({{{"PIPES", 4}, {"valves", 7}}, {}, {"object_id", "kind", "material"}}, json);
  const String text = json->ToText();
  for (const char* part :
       {R"("layerId":4)", R"("subtypeField":"kind")", "Plastic", "Service", R"("destinationLayerId":7)"}) {
    EXPECT_THAT(text, HasSubstr(part));
  }
  // Searches the whole text, so a hidden field must not slip out through a subtype's default or
  // the name of its domain either.
  for (const char* part : {"bore", "secrets", "creator"}) EXPECT_THAT(text, Not(HasSubstr(part)));
}

TEST(Names, AreSplitFromTheEnd) {
  const ColumnName column = SplitColumnName("db.owner.roads.name");
  // The extra parentheses keep the commas inside the braces from splitting the argument of the
  // macro.
  EXPECT_THAT((std::vector{column.table.database, column.table.owner, column.table.table, column.column}),
              ElementsAre("db", "owner", "roads", "name"));
  EXPECT_EQ(SplitTableName("roads").owner, "");
  EXPECT_EQ(NormalName("owner.Bäume"), "BÄUME");
}

}  // namespace
}  // namespace kelvo::test
