/*
 * Applies JSON plans to geodatabase files and checks what Prepare reports, how the resulting
 * tables behave and what becomes of earlier rows and their history. Prepare returns one line per
 * change, so an empty list means that the file already had what the plan asks for; several tests
 * apply a plan twice to see this. PlannedGeodatabase starts from a plan, while
 * TestGeodatabase::Foreign starts from the SQL of another program. Where nothing may change, Dump
 * is taken before and after and the two texts are compared.
 */
#include <gmock/gmock.h>

#include <map>

#include "base/text.h"
#include "geodatabase/all_datasets.h"
#include "geodatabase/history.h"
#include "support/gdal.h"
#include "support/paths.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

// As another program makes it, of any number of statements.
void Import(const TestGeodatabase& data, const String& sql) { RunTool({"sqlite3", data.Path(), sql}); }

// Several parts meet in one field on purpose. A road without a kind gets subtype 2, whose gravel
// goes before the field's own asphalt and whose domain holds speed to 5 to 30. The label rule runs
// on insert alone, and the named rule has no events given.
constexpr char kRoads[] = R"({"history": "branches",
  "domains": [{"name": "surface", "type": "String", "codes": {"asphalt": "Asphalt", "gravel": "Gravel"}},
              {"name": "slow", "type": "SmallInteger", "range": [5, 30], "split": "Duplicate"}],
  "tables": [
    {"name": "roads", "alias": "Roads", "geometry": "Polyline", "z": true, "tracking": true, "attachments": true,
     "fullText": ["name"],
     "fields": [{"name": "name", "type": "String", "length": 8}, {"name": "kind", "type": "Integer"},
                {"name": "surface", "type": "String", "domain": "surface", "default": "asphalt"},
                {"name": "speed", "type": "SmallInteger"}, {"name": "label", "type": "String"}],
     "subtypes": {"field": "kind", "default": 2, "codes": [{"code": 1, "name": "Street"},
                  {"code": 2, "name": "Track", "domains": {"speed": "slow"}, "defaults": {"surface": "gravel"}}]},
     "rules": [{"name": "label", "kind": "Calculation", "field": "label", "expression": "name || '!'", "events": ["insert"]},
               {"name": "named", "kind": "Constraint", "expression": "name <> ''", "message": "A road needs a name."}],
     "fieldGroups": [{"name": "pace", "fields": ["surface", "speed"], "values": [["gravel", [5, 30]], ["*", null]]}]},
    {"name": "repairs", "history": "archive", "fields": [{"name": "road", "type": "GUID"}]}],
  "relationships": [{"name": "road_repairs", "origin": "roads", "destination": "repairs", "foreignKey": "road",
                     "composite": true}]})";

// Reads through a table opened as of the moment, so that edits made after it do not show.
std::vector<String> RowsAt(ITable* table, Moment moment, std::string_view fields) {
  const ComPtr<ITable> past = OpenTableAt(table, "", moment);
  return Rows(past, fields);
}

// The dump holds the schema as well as the rows, so comparing two of them also finds a changed
// trigger, index or system table.
String Dump(const TestGeodatabase& data) { return RunTool({"sqlite3", data.Path(), ".dump"}).output; }

TEST(Plan, MakesTablesThatBehaveAsItSays) {
  const PlannedGeodatabase data(kRoads);
  const auto roads = data.Open("roads"), repairs = data.Open("repairs");
  // No kind is given, so subtype 2 applies and brings gravel, and the rule makes the label Mill!.
  // The update to Moor leaves the label alone, as that rule is for inserts; this explains the row
  // expected below.
  const int64_t road = Insert(roads, {{"name", "Mill"}, {"shape", Line({{0, 0}, {1, 1}})}});
  Update(roads, road, {{"name", "Moor"}});
  EXPECT_THAT(Rows(roads, "name, kind, surface, label"), ElementsAre("Moor|2|gravel|Mill!"));
  EXPECT_FALSE(ValueOf(roads, road, "edited").IsNothing());
  // In turn these break the named rule, the length of 8 (the text has 12 characters), the range of
  // 5 to 30 that subtype 2 puts on speed, and the list of subtypes, which has 1 and 2.
  for (const Values& refused : {Values{{"name", ""}}, {{"name", "far too long"}}, {{"speed", 50}}, {{"kind", 3}}}) {
    EXPECT_ANY_THROW(Update(roads, road, refused)) << refused[0].first;
  }
  const int64_t found = roads->Count({.text = {{.text = "moor"}}});
  EXPECT_EQ(found, 1);

  using Kind = ContingentValue::Entry::Kind;
  const FieldGroup group = roads->Info()->fieldGroups.at(0);
  // The entries follow the order of the group's fields, surface then speed, so entry 1 of the
  // first row is the range [5, 30]. In the second row "*" is read as any value and null as no
  // value.
  EXPECT_EQ(group.values.at(0).entries[1].high.Integer(), 30);
  EXPECT_EQ(group.values.at(1).entries[0].kind, Kind::Any);
  EXPECT_EQ(group.values.at(1).entries[1].kind, Kind::Null);
  // The attachments follow the history of roads, whereas repairs has a history of its own in the
  // plan.
  EXPECT_EQ(data.Open("roads_attachments")->Info()->registration, Registration::BranchVersioned);
  EXPECT_EQ(repairs->Info()->registration, Registration::ArchivingOnly);
  EXPECT_EQ(GdalComplaints(data.Path()), "");

  // The relationship is composite, so deleting the road must take its repairs with it. They point
  // to its global_id, as the plan names no other origin key.
  Insert(repairs, {{"road", ValueOf(roads, road, "global_id")}});
  Delete(roads, road);
  EXPECT_THAT(Rows(repairs, "road"), IsEmpty());
}

TEST(Plan, ChangesNothingTheSecondTime) {
  const PlannedGeodatabase data(kRoads);
  const String before = Dump(data);
  EXPECT_THAT(Prepare(data, kRoads), IsEmpty());
  // Names match whatever their case, and "tracking": false does not take away the tracking that
  // the table has.
  EXPECT_THAT(Prepare(data, R"({"tables": [{"name": "ROADS", "tracking": false, "fields": [{"name": "Name"}]}]})"),
              IsEmpty());
  EXPECT_EQ(Dump(data), before);
}

TEST(Plan, OfTheSampleAsksForNothingThatTheSampleLacks) {
  const String plan = ReadWholeFile(testing_paths::SamplesFolder() / "town.plan.json");
  // The plan is applied to a copy, so the sample itself stays as it was.
  EXPECT_THAT(Prepare(TestGeodatabase::CopyOf(testing_paths::SamplesFolder() / "town.gpkg"), plan), IsEmpty());
  EXPECT_EQ(GdalComplaints(testing_paths::SamplesFolder() / "town.gpkg"), "");
}

TEST(Plan, ThatAsksForMoreAddsJustThatAndKeepsThePast) {
  const PlannedGeodatabase data(kRoads);
  const auto roads = data.Open("roads");
  const int64_t road = Insert(roads, {{"name", "Mill"}});
  // Lies between the insert and the update, so the past read at the end must still say Mill.
  const Moment before = data->GetMoment();
  Update(roads, road, {{"name", "Moor"}});

  // Codes, fields and subtypes that the plan leaves out stay: sand joins asphalt and gravel, and
  // Path joins Street and Track. The changes are compared without regard to their order.
  EXPECT_THAT(Prepare(data, R"({"domains": [{"name": "surface", "codes": {"sand": "Sand"}}], "tables": [
      {"name": "repairs", "attachments": true},
      {"name": "roads", "fields": [{"name": "lanes", "type": "Integer", "default": 2}, {"name": "name", "alias": "Name"}],
       "subtypes": {"field": "kind", "codes": [{"code": 3, "name": "Path"}]}, "fullText": ["label"],
       "rules": [{"name": "named", "enabled": false}]}]})"),
              UnorderedElementsAre("surface: changed domain", "roads: changed field name", "roads: new field lanes",
                                   "roads: new subtype Path", "roads: changed rule named", "roads: full-text index",
                                   "repairs: attachments"));
  // Each value needs a part of the new plan: the empty name passes because the rule named is now
  // off, sand is a new code, lanes a new field and 3 a new subtype.
  Update(roads, road, {{"name", ""}, {"surface", "sand"}, {"lanes", 4}, {"kind", 3}});
  Insert(roads, {{"name", "New"}});
  EXPECT_THAT(Rows(roads, "name, surface, lanes"), ElementsAre("|sand|4", "New|gravel|2"));
  // lanes did not exist at that moment, yet the past shows its default 2, so a new field is filled
  // in for old states too.
  EXPECT_THAT(RowsAt(roads, before, "name, surface, lanes"), ElementsAre("Mill|gravel|2"));
}

TEST(Plan, TellsWhichColumnsTrackingTakesOver) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("statues", "title TEXT, creator TEXT"));
  EXPECT_THAT(Prepare(data, R"({"tables": [{"name": "statues", "tracking": true}]})"),
              Contains("statues: tracking takes over the column creator: what clients write there is dropped"));
}

TEST(Plan, GivesATableThatHasAllElseItsSpatialIndex) {
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("trees", "POINT", "name TEXT"));
  constexpr const char* kTrees = R"({"tables": [{"name": "trees"}]})";
  Prepare(data, kTrees);
  // GDAL's function returns 1 when it has removed the index. The insert that follows registers the
  // index again without making it, so the file claims one that it lacks.
  EXPECT_EQ(GdalScript(data.Path(), "print(data.ExecuteSQL(\"SELECT DisableSpatialIndex('trees', 'geom')\")[0][0])"),
            "1\n");
  // As when it was dropped by hand.
  data.Sql("INSERT INTO gpkg_extensions VALUES('trees', 'geom', 'gpkg_rtree_index', '', 'write-only')");
  // The entry in gpkg_extensions must not be taken for the index itself. The second run finds the
  // index in place and has nothing to report.
  EXPECT_THAT(Prepare(data, kTrees), ElementsAre("trees: spatial index"));
  EXPECT_THAT(Prepare(data, kTrees), IsEmpty());
}

TEST(Plan, PutsRulesInItsOrder) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("sums", "a INTEGER, b INTEGER, c INTEGER, d INTEGER"));
  const auto plan = [&](std::vector<std::string_view> names) {
    // Each rule reads the field that the one before it fills, so the values of a new row show the
    // order in which the rules ran.
    const std::map<std::string_view, std::string_view> expressions = {{"b", "a + 1"}, {"c", "b * 10"}, {"d", "c + 1"}};
    String rules;
    for (const std::string_view name : names) {
      rules += Format(R"(%s{"name": "%s", "kind": "Calculation", "field": "%s", "expression": "%s"})",
                      rules.empty() ? "" : ", ", name, name, expressions.at(name));
    }
    return Prepare(data, Format(R"({"tables": [{"name": "sums", "rules": [%s]}]})", rules));
  };
  const auto valuesOfNewRow = [&] {
    const auto sums = data.Open("sums");
    // Insert returns the id of the new row, and the filter keeps rows from earlier calls out of
    // the result.
    return Rows(sums, "b, c, d", Format("fid = %d", Insert(sums, {{"a", 1}})));
  };
  plan({"c", "d"});
  // b is new and is put before c, while d, which this plan does not name, stays after it. With a =
  // 1 that gives b = 2, c = 2 * 10 = 20 and d = 21.
  EXPECT_THAT(plan({"b", "c"}), ElementsAre("sums: new rule b"));
  EXPECT_THAT(valuesOfNewRow(), ElementsAre("2|20|21"));
  // Now d runs before c has a value, and null + 1 is null. c still comes to 20, so b has kept its
  // place before it.
  EXPECT_THAT(plan({"d", "c"}), ElementsAre("sums: new order of rules"));
  EXPECT_THAT(valuesOfNewRow(), ElementsAre("2|20|null"));
  EXPECT_THAT(plan({"d", "c"}), IsEmpty());
}

TEST(Plan, TakesInKeysAndLinksOfAnotherProgram) {
  // The trigger turns a name into 'touched' on an update of people. Finding Bo at the end shows
  // that adding global ids to that table did not set it off.
  const auto data = TestGeodatabase::Foreign(ForeignTable("houses", "uuid TEXT") + ForeignTable("people", "name TEXT") +
                                             ForeignTable("lives", "house TEXT, person TEXT, since INTEGER") + R"(
      CREATE TRIGGER stamp AFTER UPDATE ON people BEGIN UPDATE people SET name = 'touched' WHERE fid = NEW.fid; END;
      INSERT INTO houses(uuid) VALUES ('0a1b2c3d-0000-4000-8000-00000000000a'), (NULL);
      INSERT INTO people(name) VALUES ('Ada'), ('Bo');
      INSERT INTO lives VALUES (1, '0a1b2c3d-0000-4000-8000-00000000000a', NULL, 1999))");
  constexpr char kPlan[] = R"({"history": "archive", "tables": [
      {"name": "houses", "fields": [{"name": "uuid", "type": "GlobalID"}]},
      {"name": "lives", "fields": [{"name": "house", "type": "GUID"}, {"name": "person", "type": "GUID"}]}],
    "relationships": [{"name": "lives", "origin": "houses", "destination": "people", "cardinality": "ManyToMany",
                       "foreignKey": "house", "destinationForeignKey": "person"}]})";
  Prepare(data, kPlan);
  EXPECT_THAT(Prepare(data, kPlan), IsEmpty());
  // The existing key is brought into the usual form, and the house without one gets a new key of
  // 38 characters.
  EXPECT_THAT(Rows(data.Open("houses"), "uuid"),
              ElementsAre("{0A1B2C3D-0000-4000-8000-00000000000A}", ::testing::SizeIs(38)));

  const auto lives = data.Open("lives");
  // The link had a house but no person. It can be completed once the plan has given people their
  // global ids; then house 1 leads to Bo, while since, a column of the link table itself, keeps
  // its 1999.
  Update(lives, 1, {{"person", ValueOf(data.Open("people"), 2, "global_id")}});
  const ComPtr<ICursor> related = query<IRelationshipClass>(lives)->Related({1}, Role::Origin);
  EXPECT_THAT(Rows(related, "name"), ElementsAre("Bo"));
  EXPECT_THAT(Rows(lives, "since"), ElementsAre("1999"));
}

TEST(Plan, ThatIsRefusedNamesPlaceAndReasonAndLeavesTheFile) {
  // The rows are made to be in the way of later plans: a missing name, a depth too large for 16
  // bits, a code, a uuid and a well that occur twice, and 9007199254740993, which is 2^53 + 1 and
  // so has no exact double.
  const auto data = TestGeodatabase::Foreign(
      ForeignFeatures("wells", "POINT", "name TEXT, depth INTEGER, code TEXT, uuid TEXT") +
      ForeignTable("visits", "well TEXT, serial INTEGER") + ForeignTable("old", "kind TEXT") + R"(
      INSERT INTO wells(name, depth, code, uuid) VALUES ('Old', 12, 'a', '0A1B2C3D-0000-4000-8000-00000000000A'),
        (NULL, 99999, 'a', '0A1B2C3D-0000-4000-8000-00000000000A');
      INSERT INTO visits(well, serial) VALUES ('a', 9007199254740993), ('a', 1);
      INSERT INTO old(kind) VALUES ('x'))");
  // Gives old a history of another kind, a domain and a default, which some of the cases then run
  // into. Its 'x' lies within a to z, but not within the a to b that one case asks for.
  Prepare(data, R"({"domains": [{"name": "kinds", "type": "String", "range": ["a", "z"]}],
    "tables": [{"name": "old", "history": "versions", "fields": [{"name": "kind", "domain": "kinds"},
      {"name": "size", "type": "Integer", "default": 12345}]}]})");
  const String before = Dump(data);

  // These helpers wrap the given members in a whole plan, so that a case shows little more than
  // what is wrong with it.
  const auto wells = [](std::string_view members) { return Format(R"({"tables": [{"name": "wells", %s}]})", members); };
  const auto field = [&](std::string_view members) { return wells(Format(R"("fields": [{%s}])", members)); };
  const auto link = [](std::string_view members) {
    return Format(R"({"relationships": [{"name": "r", "origin": "wells", "destination": "visits", %s}]})", members);
  };
  // The messages are compared in part, and places in them count from 0: tables[1] is the second
  // table. Rows are named by their ids, so row 2 of wells is the one without a name.
  const std::pair<String, const char*> cases[] = {
      {R"({"kelvoPlan": 2})", "kelvoPlan must be 1"},
      {R"({"globalIds": true, "histroy": "archive"})", "histroy is not known"},
      {R"({"history": "yes"})", "history: 'yes' is none of none, archive, branches"},
      {R"({"history": "archive"})", "history: old has another kind of history"},
      {R"({"history": "none"})", "history: The history of 'old' cannot be ended"},
      {R"({"spatialReference": 999999})", "spatialReference: "},
      {R"({"domains": [{"name": "d", "type": "Integer", "range": [1, 2]}]})", "domains[0]: No field or subtype uses"},
      {R"({"domains": [{"name": "d", "type": "Integer", "range": [2, 1]}]})", "domains[0].range must begin with"},
      {R"({"domains": [{"name": "d", "type": "Integer", "codes": {"x": "X"}}]})", "domains[0].codes.x: 'x' is no"},
      {R"({"domains": [{"name": "d", "type": "Integer", "codes": {"1": "A", "01": "B"}}]})",
       "domains[0].codes.01 is a code"},
      {R"({"domains": [{"name": "kinds", "range": ["a", "b"]}]})", "domains: In row 1 of 'old' the field 'kind' has"},
      {R"({"tables": [{"name": "new"}, {"name": "gpkg_x"}]})", "tables[1]: 'gpkg_x' cannot be the name"},
      {R"({"tables": [{"name": "new"}, {"name": "NEW"}]})", "tables[1].name stands in the list twice"},
      {wells(R"("history": "branches")"), "tables[0]: Branch-versioned and traditionally versioned"},
      {wells(R"("geometry": "Polygon")"), "tables[0].geometry is not that of the table"},
      {wells(R"("fullText": ["title"])"), "tables[0].fullText: 'wells' has no field 'title'"},
      {wells(R"("subtypes": {"field": "depth", "codes": [{"code": 12, "name": "A"}]})"),
       "'99999', which is no subtype"},
      {wells(R"("subtypes": {"field": "depth", "codes": [{"code": 12, "name": "A"}]},
                "fields": [{"name": "depth", "default": 13}])"),
       "tables[0].fields[0].default: The default subtype is 12"},
      {wells(R"("fieldGroups": [{"name": "g", "fields": ["name", "depth"], "values": [["Old", [9, 1]]]}])"),
       "tables[0].fieldGroups[0].values[0][1] must begin with its lowest"},
      {wells(R"("rules": [{"name": "r", "kind": "Constraint", "expression": "size > 1"}])"),
       "tables[0]: The rule 'r' cannot be read: Field 'size'"},
      {wells(R"("rules": [{"name": "r", "kind": "Calculation", "field": "fid", "expression": "fid + 1"}])"),
       "the rule 'r' cannot fill 'fid'"},
      {wells(R"("rules": [{"name": "r", "kind": "Constraint", "expression": "CLASS_COUNT('x', 'y', 1) > 0"}])"),
       "tables[0]: The rule 'r' reads 'x'"},
      {field(R"("name": "nmae")"), "tables[0].fields[0].type is needed"},
      {field(R"("name": "name", "nulable": false)"), "tables[0].fields[0].nulable is not known"},
      {field(R"("name": "name", "domain": "d")"), "tables[0].fields[0].domain: There is no domain 'd'"},
      {field(R"("name": "name", "nullable": false)"), "tables[0]: In row 2 of 'wells' the field 'name' has no value"},
      {field(R"("name": "name", "length": 2)"), "'Old', which is longer than 2"},
      {field(R"("name": "name", "type": "GUID")"), "'Old', which is no GUID"},
      {field(R"("name": "depth", "type": "SmallInteger")"), "'99999', which is no SmallInteger"},
      {field(R"("name": "depth", "type": "String")"), "the type of 'depth' cannot be changed so: make a new field"},
      {field(R"("name": "name", "length": 5, "default": "no name")"), "the default of 'name' is longer than 5"},
      {R"({"tables": [{"name": "old", "fields": [{"name": "size", "type": "String"}]}]})", "the type of 'size' cannot"},
      {R"({"tables": [{"name": "visits", "fields": [{"name": "serial", "type": "Double"}]}]})",
       "'9007199254740993', which Double would round"},
      {field(R"("name": "uuid", "type": "GlobalID")"), "The key 'uuid' of 'wells' has the value"},
      {field(R"("name": "owner", "type": "String", "nullable": false)"), "'owner' needs a default"},
      {R"({"relationships": [{"name": "r", "origin": "x"}]})", "relationships[0].origin: There is no table 'x'"},
      {link(R"("foreignKey": "well", "originKey": "code")"), "relationships[0].originKey: The key 'code' of 'wells'"},
      {link(R"("foreignKey": "well", "cardinality": "OneToOne")"), "foreignKey: The key 'well' of 'visits'"},
      {link(R"("foreignKey": "well", "originKey": "depth")"), "relationships[0]: The field 'well' cannot hold"},
      {link(R"("foreignKey": "well")"), "The field 'well' needs \"type\": \"GUID\""},
      {link(R"("foreignKey": "well", "originKey": "name", "compsite": true)"),
       "relationships[0].compsite is not known"},
  };
  for (const auto& [plan, message] : cases) EXPECT_THAT(RefusalOf(data, plan), HasSubstr(message)) << plan;
  // The cases share one file and it is compared after the last of them, so a trace left by any
  // refused plan shows here.
  EXPECT_EQ(Dump(data), before);
}

TEST(Plan, MakesAGuidOfATextThatHoldsGlobalIds) {
  for (const char* history : {"none", "archive"}) {
    const auto data = TestGeodatabase::Foreign(
        ForeignTable("roads", "uuid TEXT") + ForeignTable("signs", "road TEXT") +
        "INSERT INTO roads(uuid) VALUES ('0a1b2c3d-0000-4000-8000-00000000000a'); INSERT INTO signs(road) SELECT uuid "
        "FROM roads");
    // The first plan makes uuid a GlobalID, which puts it into upper case with braces, while road
    // is still plain text.
    Prepare(data, Format(R"({"history": "%s", "tables": [{"name": "signs"},
        {"name": "roads", "fields": [{"name": "uuid", "type": "GlobalID"}]}]})",
                         history));
    Prepare(data, R"({"tables": [{"name": "signs", "fields": [{"name": "road", "type": "GUID"}]}], "relationships": [
        {"name": "road_signs", "origin": "roads", "destination": "signs", "originKey": "uuid", "foreignKey": "road"}]})");
    // The join compares plain texts, so it finds the pair only if road, once a GUID, is spelled
    // just like uuid.
    EXPECT_THAT(data.Sql("SELECT count(*) FROM signs JOIN roads ON road = uuid"), ElementsAre("1")) << history;
  }
}

// All tables of a plan are changed together.
TEST(Plan, GivesManyTablesWhatItGivesEachAlone) {
  // The SQL is awkward to edit by intention: a space in a table name, quotes inside a column name,
  // and a constraint after a line comment.
  constexpr char kTables[] = R"sql(CREATE TABLE "a b"(fid INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, "x ""y""" TEXT);
      CREATE TABLE c(fid INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, code TEXT UNIQUE COLLATE NOCASE, -- last
        CHECK (code <> ''));
      INSERT INTO gpkg_contents(table_name, data_type) VALUES ('a b', 'attributes'), ('c', 'attributes');
      INSERT INTO "a b" VALUES (1, 'one'); INSERT INTO c VALUES (1, 'one');)sql";
  const auto features = ForeignFeatures("points", "POINT", "name TEXT");
  const auto together = TestGeodatabase::Foreign(kTables + features),
             apart = TestGeodatabase::Foreign(kTables + features);
  constexpr char kEach[] = R"({"tables": [{"name": "%s", "history": "branches", "tracking": true, "fullText": []}]})";
  std::vector<String> lines;
  String all;
  for (const char* name : {"a b", "c", "points"}) {
    const String plan = Format(kEach, name);
    // Takes the table's object out of its plan: {"tables": [ has 12 characters and the closing ]}
    // has 2, which makes 14 to leave out. The joined objects then form one plan for all three
    // tables.
    all += (all.empty() ? "" : ", ") + plan.substr(12, plan.size() - 14);
    for (const String& line : Prepare(apart, plan)) lines.push_back(line);
  }
  // The lines must also come in the same order, table by table, as when the plans are applied one
  // after another.
  EXPECT_EQ(Prepare(together, R"({"tables": [)" + all + "]}"), lines);
  // Objects whose name ends in _first are compared by type and name alone, the others also by
  // their SQL.
  constexpr char kSchema[] = R"(SELECT type, name, tbl_name, iif(name GLOB '*_first', '', sql) FROM sqlite_master
                                ORDER BY type, name)";
  EXPECT_EQ(together.Sql(kSchema), apart.Sql(kSchema));
  EXPECT_THAT(together.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
  for (const char* name : {"a b", "c", "points"}) {
    const auto table = together.Open(name);
    const Moment before = together->GetMoment();
    Insert(table, {});
    // The table has one row more now than at the earlier moment, so its history works after the
    // joint change.
    EXPECT_EQ(RowsAt(table, before, "fid").size() + 1, Rows(table, "fid").size()) << name;
  }
}

TEST(Plan, CorrectsTypesAndDefaultsAndTakesThemAway) {
  const PlannedGeodatabase data(
      R"({"history": "branches", "tables": [{"name": "roads", "fields": [{"name": "width", "type": "Integer"}]}]})");
  const auto insert = [&](const Values& values) { return Insert(data.Open("roads"), values); };
  const auto field = [](std::string_view members) {
    return Format(R"({"tables": [{"name": "roads", "fields": [{%s}]}]})", members);
  };
  insert({{"width", 3}});
  const Moment before = data->GetMoment();
  // The row with width 3 is older than kind and still reads 3|a below, so a new field's default
  // also goes to the rows already there.
  Prepare(data, R"({"domains": [{"name": "kinds", "type": "String", "codes": {"a": "A", "g": "G"}}],
      "tables": [{"name": "roads", "fields": [
        {"name": "kind", "type": "String", "length": 3, "domain": "kinds", "default": "a"}]}]})");
  EXPECT_THAT(Prepare(data, field(R"("name": "width", "type": "Double")")), ElementsAre("roads: changed field width"));
  insert({{"width", 1.5}});
  EXPECT_THAT(Prepare(data, field(R"("name": "kind", "default": "g")")), ElementsAre("roads: changed field kind"));
  // Goes past this library, so the g in this row shows that the new default stands in the file
  // itself. The two earlier rows keep their a.
  data.Sql("INSERT INTO roads(width) VALUES (2.5)");
  EXPECT_THAT(Rows(data.Open("roads"), "width, kind"), ElementsAre("3|a", "1.5|a", "2.5|g"));
  EXPECT_THAT(RowsAt(data.Open("roads"), before, "width, kind"), ElementsAre("3|a"));

  // A null in the plan takes the default and the domain away; a member that is left out changes
  // nothing, as the width plan above shows by omitting both.
  const String nothing = field(R"("name": "kind", "default": null, "domain": null)");
  EXPECT_THAT(Prepare(data, nothing), ElementsAre("roads: changed field kind"));
  EXPECT_THAT(Prepare(data, nothing), IsEmpty());
  // x was not among the codes a and g, so this insert needs the domain to be gone; the SQL insert
  // after it needs the default to be gone.
  insert({{"kind", "x"}});
  data.Sql("INSERT INTO roads(width) VALUES (4)");
  EXPECT_THAT(Rows(data.Open("roads"), "width, kind", "object_id > 3"), ElementsAre("null|x", "4|null"));
  // GDAL must add nothing to SQLite's ok, so one comparison covers both checks.
  EXPECT_EQ(Join(data.Sql("PRAGMA integrity_check"), "\n") + GdalComplaints(data.Path()), "ok");
}

TEST(Plan, GivesWhatIsNewTheHistoryOfTheOthers) {
  const PlannedGeodatabase data(R"({"history": "branches", "tables": [{"name": "roads"}]})");
  Import(data, ForeignTable("benches", "name TEXT") + ForeignTable("notes", "name TEXT"));
  // This plan names no history for the whole file, so signs and benches take that of roads. plain
  // declines it, and notes is not named and stays as it is.
  EXPECT_THAT(Prepare(data, R"({"tables": [{"name": "signs"}, {"name": "benches", "alias": "Benches"},
                                           {"name": "plain", "history": "none"}]})"),
              ::testing::IsSupersetOf({"signs: history (branches)", "benches: history (branches)"}));
  std::vector<String> without;
  for (const char* name : {"roads", "signs", "benches", "plain", "notes"}) {
    if (data.Open(name)->Info()->registration == Registration::NotVersioned) without.emplace_back(name);
  }
  EXPECT_THAT(without, ElementsAre("plain", "notes"));
}

using Ids = std::map<String, int32_t>;

Ids IdsOf(const TestGeodatabase& data) {
  // Tables may have been added by the sqlite3 tool since the file was opened, so the list has to
  // be read anew.
  data->Refresh();
  Ids ids;
  for (const ComPtr<IDataset>& dataset : ListAllDatasets(data.Get())) ids[dataset->Name()] = dataset->Id();
  return ids;
}

// Layers are numbered by their ids, and clients keep these.
TEST(Plan, LeavesEveryTableItsIdWhicheverComesFirst) {
  // These ids follow the order in which the tables are created below. The plan names one of them
  // in each round, and that must not bring it to the front.
  const Ids served{{"buildings", 1}, {"landuse", 2}, {"places", 3}, {"waters", 4}, {"roads", 5}};
  for (const auto& [first, id] : served) {
    String tables;
    for (const char* name : {"buildings", "landuse", "places", "waters", "roads"})
      tables += ForeignTable(name, "n INT");
    const auto data = TestGeodatabase::Foreign(tables);
    Prepare(data, Format(R"({"tables": [{"name": "%s", "fields": [{"name": "kind", "type": "String"}]}]})", first));
    EXPECT_EQ(IdsOf(data), served) << first;
    Import(data, ForeignTable("benches", "name TEXT"));
    Prepare(data, R"({"tables": [{"name": "visits"}]})");
    Ids wanted = served;
    // visits is made by the plan and gets the next id, 6. No plan names benches, which gets an id
    // from 200000 upwards until it is taken in.
    wanted.insert({{"visits", 6}, {"benches", 200006}});
    EXPECT_EQ(IdsOf(data), wanted) << first;
    // The layer number is one less than the id: benches goes from 200006 to 7, since visits has 6,
    // and the message speaks of 200005 and 6.
    EXPECT_THAT(Prepare(data, R"({"history": "branches"})"), Contains("benches: layer 6 in place of 200005"));
    wanted["benches"] = 7;
    EXPECT_EQ(IdsOf(data), wanted) << first;
  }
}

// There a plan moved all tables that it did not name.
TEST(Plan, LeavesTheTablesOfAnOlderFileWhereThatHasMovedThem) {
  const auto data = TestGeodatabase::CopyOf(testing_paths::SourceFolder() / "tests/data/format_1.gpkg");
  Import(data, ForeignTable("roads", "name TEXT") + ForeignTable("waters", "name TEXT"));
  Ids wanted = IdsOf(data);
  // Makes sure that waters starts with such a high id, or keeping it would prove nothing.
  EXPECT_EQ(wanted["waters"], 200005);
  // waters is left out of this plan and named in the next one; neither may change the id it was
  // first seen with.
  Prepare(data, R"({"tables": [{"name": "roads", "alias": "Roads"}, {"name": "visits"}]})");
  Import(data, ForeignTable("benches", "name TEXT"));
  Prepare(data, R"({"tables": [{"name": "waters", "alias": "Waters"}]})");
  const Ids after = IdsOf(data);
  for (const auto& [name, id] : wanted) EXPECT_EQ(after.at(name), id) << name;
  // visits and benches are the two that came in after the ids were noted.
  EXPECT_EQ(after.size(), wanted.size() + 2);
}

}  // namespace
}  // namespace kelvo::test
