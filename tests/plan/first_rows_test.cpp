// The rows that a table has when it is given global ids and a history.

#include <gmock/gmock.h>

#include "../geodatabase/version_helpers.h"
#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/following.h"
#include "support/gdal.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;

constexpr char kBranches[] = R"({"history": "branches"})";

// As other programs change a column. The triggers go with the old table.
void BuildAnew(const TestGeodatabase& data, std::string_view definitions, std::string_view rows) {
  // The new table is filled while the old one still stands, because the rows text may select from
  // odd. Only then is odd dropped and its name taken over.
  data.Sql(Format("CREATE TABLE anew(%s)", definitions));
  data.Sql(Format("INSERT INTO anew %s", rows));
  data.Sql("DROP TABLE odd");
  data.Sql("ALTER TABLE anew RENAME TO odd");
}

// The key is not the first column, rows are older than some columns, and values are not of their columns' types.
constexpr char kOddTable[] = R"sql(
    CREATE TABLE odd(code TEXT COLLATE NOCASE, id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, size REAL CHECK (size > 0),
      count INTEGER, bytes BLOB, made TEXT DEFAULT (upper('x')));
    INSERT INTO gpkg_contents(table_name, data_type) VALUES ('odd', 'attributes');
    INSERT INTO odd VALUES ('007', -4, 3, 'many', zeroblob(9000), NULL), ('b', 2, 0.1, 1.5, '12', 'y'),
      (NULL, 5000000000, NULL, 9007199254740993, 12, 'z'), ('last', 5000000001, 1, 1, 1, 1);
    DELETE FROM odd WHERE code = 'last';
    ALTER TABLE odd ADD COLUMN word TEXT DEFAULT "it's";
    ALTER TABLE odd ADD COLUMN digits TEXT DEFAULT -5.50;
    ALTER TABLE odd ADD COLUMN weight REAL NOT NULL DEFAULT 2;
    CREATE INDEX by_code ON odd(code);
    CREATE INDEX by_size ON odd(size DESC, weight) WHERE size > 1;
    CREATE TABLE child(odd INTEGER REFERENCES odd ON DELETE CASCADE);
    INSERT INTO child VALUES (2);)sql";

// quote() shows the storage class along with the value: the text '12' and the number 12 differ,
// NULL is spelled out and blobs come as hex. A comma follows the last column too, so rest has to
// begin with one more expression, such as "id FROM odd".
String SelectValues(std::string_view prefix, std::string_view rest) {
  String sql = "SELECT ";
  for (const char* column : {"code", "size", "count", "bytes", "made", "word", "digits", "weight"}) {
    sql += Format("quote(%s%s), ", prefix, column);
  }
  return sql.append(rest);
}

// The rows are chosen to break careless copying: a negative id, an id beyond 32 bits, and
// 9007199254740993, which is 2^53 + 1 and would lose its last digit as a double. The deleted row
// 'last' leaves the sequence at 5000000001, one above the largest id in use.
TEST(FirstRows, StayAsTheyAreWithAllThatHangsOnTheirTable) {
  for (const char* pages : {"PRAGMA auto_vacuum = NONE; VACUUM;", "PRAGMA auto_vacuum = FULL; VACUUM;"}) {
    SCOPED_TRACE(pages);
    const auto data = TestGeodatabase::Foreign(String(kOddTable) + pages);
    const auto facts = [&] {
      // The child row would go if its parent were deleted with foreign keys on. The last query
      // finds -4 by its size of 3 and 2 by its code 'b', which equals 'B' only while the column
      // keeps its NOCASE.
      return std::vector{data.Sql(SelectValues("", "id FROM odd ORDER BY id")), data.Sql("SELECT * FROM child"),
                         data.Sql("SELECT seq FROM sqlite_sequence WHERE name = 'odd'"),
                         data.Sql("SELECT id FROM odd WHERE code = 'B' OR size > 1 ORDER BY id")};
    };
    const auto before = facts();
    Prepare(data, kBranches);
    EXPECT_EQ(facts(), before);
    EXPECT_THAT(data.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
    // Preparing copies no row into the history. A first row has to be recoverable without an entry
    // there until something changes it.
    EXPECT_THAT(data.Sql("SELECT count(*) FROM kelvo_h1"), ElementsAre("0"));
    // The CHECK on size must still be in force after the table has got its new column.
    EXPECT_ANY_THROW(data.Sql("UPDATE odd SET size = -1"));

    // What the old pages hold comes to light when all rows vanish behind the triggers' back.
    const std::vector<String> ids = data.Sql("SELECT global_id FROM odd ORDER BY id");
    data.Sql("VACUUM");
    // WHERE 0 copies no row, and DROP TABLE fires no delete triggers, so the three rows are gone
    // without a trace in the history.
    BuildAnew(data, "id INTEGER PRIMARY KEY, global_id TEXT(38)", "SELECT id, global_id FROM odd WHERE 0");
    data.Connect();
    // The history names its columns with the prefix c_, and h_from = 0 picks the first rows.
    // Quoted values are compared, so a number that came back as text would fail here.
    EXPECT_EQ(data.Sql(SelectValues("c_", "fid FROM kelvo_h1 WHERE h_from = 0 ORDER BY fid")), before[0]);
    EXPECT_EQ(data.Sql("SELECT c_global_id FROM kelvo_h1 WHERE h_deleted ORDER BY fid"), ids);
    EXPECT_THAT(data.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
  }
}

// Four rows get the fids 1 to 4, and each meets another fate: 1 is edited by a client, 2 stays the
// same, 3 is changed in the new table and 4 is left out of it.
TEST(FirstRows, KeepTheirPastThroughNewAndRenamedColumnsAndANewTable) {
  const TestGeodatabase data;
  Gdal({"sqlite3", data.Path(), ForeignTable("odd", "name TEXT")});
  data.Sql("INSERT INTO odd(name) VALUES ('edited'), ('same'), ('changed'), ('gone')");
  FollowOthers(data.Get());
  Prepare(data, kBranches);
  // This moment lies before the column size and the name title exist. Reading it later must still
  // work with today's names, and must give 7, the default, for size.
  const Moment before = data->GetMoment();
  Prepare(data, R"({"tables": [{"name": "odd", "fields": [{"name": "size", "type": "Integer", "default": 7}]}]})");
  data.Sql("ALTER TABLE odd RENAME COLUMN name TO title");
  FollowOthers(data.Get());
  const auto odd = data.Open("odd");
  Update(odd, 1, {{"size", 8}});
  EXPECT_EQ(GdalComplaints(data.Path()), "");
  // The past is read once before the table is replaced, so that the same reading can be compared
  // afterwards.
  const std::vector<String> past = Rows(TableAt(odd, "", before), "title, size, global_id");

  // The columns come in another order and size has another integer type. Row 2 is copied unchanged
  // and must not count as an update for that.
  BuildAnew(data, "fid INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT, global_id TEXT(38), size MEDIUMINT",
            "SELECT fid, replace(title, 'changed', 'theirs'), global_id, size FROM odd WHERE fid <> 4");
  FollowOthers(data.Get());
  // The new table's own sequence stands at 3 and would give 4 next. The insert is expected as 5,
  // so the id of the lost row is not used again.
  Insert(odd, {});
  EXPECT_EQ(Rows(TableAt(odd, "", before), "title, size, global_id"), past);
  EXPECT_THAT(Rows(TableAt(odd, "", before), "title, size"), ElementsAre("edited|7", "same|7", "changed|7", "gone|7"));
  // With -1 as the end, the difference reaches to the present and takes in the insert just made.
  const DifferenceIds changes = GetDifferenceIds(odd, before, -1);
  EXPECT_EQ(changes.inserts, IdSet{5});
  EXPECT_EQ(changes.updates, (IdSet{1, 3}));
  EXPECT_EQ(changes.deletes, IdSet{4});
  EXPECT_EQ(GdalComplaints(data.Path()), "");
}

TEST(FirstRows, AreToldFromNewRowsAndFromWhatTheTablesOwnTriggersMakeOfThem) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("odd", "name TEXT, stamp INTEGER") +
                                             "INSERT INTO odd VALUES (1, 'one', 0), (3, 'three', 0), (4, 'four', 0)");
  Prepare(data, kBranches);
  // One statement on name now changes row 1 twice, the second time from within this trigger. The
  // past must show the row before both changes, as "one|0".
  data.Sql("CREATE TRIGGER stamp AFTER UPDATE OF name ON odd BEGIN UPDATE odd SET stamp = 1 WHERE fid = NEW.fid; END");
  const Moment before = data->GetMoment();
  data.Sql("UPDATE odd SET name = 'first' WHERE fid = 1");
  // Fid 2 lies between the first rows, so a test by the largest first id would take this new row
  // for an old one.
  data.Sql("INSERT INTO odd(fid, name) VALUES (2, 'into the gap')");
  // Row 3 moves onto fid 4 and pushes out the row there. SQLite fires delete triggers for such a
  // replaced row only with recursive_triggers on, yet the past must have both "three" and "four".
  data.Sql("UPDATE OR REPLACE odd SET fid = 4 WHERE fid = 3");
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(TableAt(data.Open("odd"), "", before), "name, stamp"), ElementsAre("one|0", "three|0", "four|0"));
}

TEST(FirstRows, GetASpatialIndexWhereTheyHaveNone) {
  const auto data = TestGeodatabase::Foreign(ForeignFeatures("sites", "POINT", "name TEXT") +
                                             "INSERT INTO sites(fid, geom) VALUES (1, " + ShapeLiteral(Point(1, 2)) +
                                             "), (2, NULL), (3, " + ShapeLiteral(Point(7, 2)) + ");");
  Prepare(data, kBranches);
  // The new row gets id 4. In the result, 3 shows that the index was filled from the rows already
  // there and 4 that it is kept up afterwards. Row 1 lies at x = 1 and row 2 has no shape.
  Insert(data.Open("sites"), {{"geom", Point(8, 2)}});
  EXPECT_THAT(data.Sql("SELECT group_concat(id) FROM rtree_sites_geom WHERE minx > 5"), ElementsAre("3,4"));
}

// The insert names no columns, so the given ones must be exactly two. The closing semicolon lets
// callers append further statements.
String ThreeRows(std::string_view columns) {
  return ForeignTable("odd", String(columns)) + "INSERT INTO odd VALUES (1, 'one', 0), (2, 'two', 0), (3, 'three', 0);";
}

// In each case row 2 is pushed out by a conflict, by the other program's statement, by a trigger
// or by our own renaming, and the past must still have it.
TEST(FirstRows, KeepTheirPastWhateverReplacesThem) {
  static constexpr char kPlain[] = "name TEXT, stamp INTEGER";
  // NOCASE lets 'TWO' collide with 'two'. As stamp is part of the key, setting it to 1 on the new
  // row 4 clears the way for renaming row 1 to "two".
  static constexpr char kKey[] = "CREATE UNIQUE INDEX by_name ON odd(stamp, name COLLATE NOCASE);";
  // After the other program's statement we rename the first row to "two".
  constexpr struct {
    const char *columns, *beforePrepare, *theirs;
    // False where another row has taken over fid 2, which then counts as an update. True where the
    // fid is gone, as when the replacing row got fid 4.
    bool isDeleted;
  } kCases[] = {
      {kPlain, "", "UPDATE OR REPLACE odd SET oid = 2 WHERE fid = 3", false},
      {kPlain,
       "CREATE TRIGGER sum AFTER UPDATE OF name ON odd BEGIN REPLACE INTO odd(fid, name) VALUES (2, 'sum'); END",
       "SELECT 1", false},
      {kPlain, kKey, "REPLACE INTO odd(name, stamp) VALUES ('TWO', 0); UPDATE odd SET stamp = 1 WHERE fid = 4", true},
      {"name TEXT UNIQUE ON CONFLICT REPLACE, stamp INTEGER", "", "SELECT 1", true},
      {kPlain, "",
       "CREATE UNIQUE INDEX late ON odd(name); REPLACE INTO odd(name) VALUES ('two'); DELETE FROM odd WHERE fid = 4",
       true}};
  for (const auto& each : kCases) {
    SCOPED_TRACE(Format("%s; %s; %s", each.columns, each.beforePrepare, each.theirs));
    const auto data = TestGeodatabase::Foreign(ThreeRows(each.columns) + each.beforePrepare);
    Prepare(data, kBranches);
    const Moment before = data->GetMoment();
    Gdal({"sqlite3", data.Path(), each.theirs});
    FollowOthers(data.Get());
    const auto odd = data.Open("odd");
    // In the cases whose statement is SELECT 1, it is this update that pushes row 2 out, through
    // the trigger or through the column's own conflict clause.
    Update(odd, 1, {{"name", "two"}});
    EXPECT_THAT(Rows(TableAt(odd, "", before), "name"), ElementsAre("one", "two", "three"));
    const DifferenceIds changes = GetDifferenceIds(odd, before, -1);
    EXPECT_TRUE((each.isDeleted ? changes.deletes : changes.updates).Contains(2));
    EXPECT_THAT(data.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
  }
}

TEST(FirstRows, KeepTheirGlobalIdsWhenTheColumnIsRenamedAndWhenThePlanHasWrittenThemAnew) {
  // The second plan turns name into a GUID column, so its values are given a new type while the
  // table gets its global ids.
  const char* const plans[] = {
      kBranches,
      R"({"history": "branches", "tables": [{"name": "odd", "fields": [{"name": "name", "type": "GUID"}]}]})"};
  for (const char* plan : plans) {
    const auto data = TestGeodatabase::Foreign(ThreeRows("name TEXT, stamp INTEGER"));
    data.Sql("UPDATE odd SET name = 'aaaaaaaa-bbbb-cccc-dddd-eeeeeeeeeeee'");
    Prepare(data, plan);
    const Moment before = data->GetMoment();
    const std::vector<String> ids = data.Sql("SELECT global_id FROM odd ORDER BY fid");
    // The ids were read under the old column name and are looked up in the past under the new one.
    data.Sql("ALTER TABLE odd RENAME COLUMN global_id TO guid");
    FollowOthers(data.Get());
    // Row 1 is changed before it is deleted, while rows 2 and 3 are deleted straight away. Both
    // ways into the history must keep the id.
    Update(data.Open("odd"), 1, {{"stamp", 1}});
    data.Sql("DELETE FROM odd");
    FollowOthers(data.Get());
    EXPECT_EQ(Rows(TableAt(data.Open("odd"), "", before), "guid"), ids) << plan;
  }
}

// SQLite runs the newest trigger first, so these have done their work when ours begin.
TEST(FirstRows, EnterTheHistoryAsNewerTriggersLeaveThem) {
  const auto data = TestGeodatabase::Foreign(ThreeRows("name TEXT, stamp INTEGER"));
  Prepare(data, kBranches);
  Gdal({"sqlite3", data.Path(), R"(
      CREATE TRIGGER stamp AFTER UPDATE OF name ON odd BEGIN UPDATE odd SET stamp = 1 WHERE fid = NEW.fid; END;
      CREATE TRIGGER purge AFTER UPDATE OF stamp ON odd WHEN NEW.stamp < 0 BEGIN DELETE FROM odd WHERE fid = NEW.fid; END;
      CREATE TRIGGER keep AFTER DELETE ON odd WHEN OLD.fid = 3 BEGIN INSERT INTO odd VALUES (3, 'kept', 0, OLD.global_id); END;
      UPDATE odd SET name = 'first' WHERE fid = 1; UPDATE odd SET stamp = -1 WHERE fid = 2; DELETE FROM odd WHERE fid = 3)"});
  FollowOthers(data.Get());
  // By now row 1 is "first" with stamp 1, row 2 has been purged, and row 3 has been put back by
  // the trigger keep under its old fid and global id.
  const Moment after = data->GetMoment();
  data.Sql("UPDATE odd SET stamp = 9");
  // Fid 2 is used again after the moment, so this row must not show up in the past.
  data.Sql("INSERT INTO odd(fid) VALUES (2)");
  FollowOthers(data.Get());
  EXPECT_THAT(Rows(TableAt(data.Open("odd"), "", after), "name, stamp"), ElementsAre("first|1", "kept|0"));
}

TEST(FirstRows, AreKnownAsParentsThoughNobodyHasChangedThem) {
  const auto data = TestGeodatabase::Foreign(ForeignTable("odd", "name TEXT") + "INSERT INTO odd VALUES (1, 'one')");
  Prepare(data, R"({"history": "branches", "tables": [{"name": "odd", "attachments": true}]})");
  const Branch plan = Branch::Create(data.Get(), "plan");
  const ComPtr<IAttachments> attachments = plan.Open("odd")->GetAttachments();
  // The row with id 1 is itself edited neither in DEFAULT nor in the branch. It must be found as
  // the parent all the same, or the file would be missing from what is to be posted.
  const int64_t file = attachments->Add(1, {.name = "a.txt", .contentType = "text/plain", .data = "x"});
  EXPECT_EQ(GetAttachmentsToPost(plan.Open("odd"), {1}).value().objectIds, IdSet{file});
}

}  // namespace
}  // namespace kelvo::test
