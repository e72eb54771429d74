// Synchronising a replica file that is edited with plain SQL.

#include "base/caller.h"
#include "com/error_info.h"
#include "exchange/synced_service.h"
#include "geodatabase/following.h"
#include "geodatabase/versions.h"
#include "geodatabase/work.h"
#include "support/gdal.h"
#include "support/plans.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

// The statement ends in a semicolon, so calls can be chained with + and followed by more SQL.
// Column a is left out and reads null until an update sets it. The value b = 2 fits the filter of
// the usual layer. At the default of 5 the well lies inside the area of a copy, at 60 or 61, which
// some tests pass, outside it.
String AddWell(int id, std::string_view name, double at = 5) {
  return Format("INSERT INTO wells(global_id, name, b, shape) VALUES(%s, %s, 2, %s);", Quoted(id), QuoteText(name),
                ShapeLiteral(Point(at, at), kTestReference));
}

// Both sides edit the same row in different columns: the server sets a = 7 on Near while the copy
// renames it, and one synchronisation has to yield Nearer|7 on both sides. Far is expected on the
// server but not in the copy, which holds no more than its own area.
TEST(FileSync, TakesEditsUpAndBringsChangesDownOnEveryKindOfHistory) {
  for (const Registration history :
       {Registration::Versioned, Registration::VersionedWithArchiving, kPerLayer, Registration::BranchVersioned}) {
    SCOPED_TRACE(static_cast<int>(history));
    WellField data(history);
    SyncedService service(data);
    FieldCopy copy = service.TakeOffline();
    // Traditional versions give each replica one of its own.
    ComPtr<ITable> wells, visits;
    const String version = copy.Value("SELECT version FROM kelvo_replica");
    // Sets the caller before the table is opened and leaves it set, so that the rows inserted
    // afterwards bear ada as their creator. The last line of the loop resets it before the next
    // history.
    const auto open = [&](const ComPtr<ITable>& table, ComPtr<ITable>* opened) {
      SetCaller({.user = "ada"});
      *opened = OpenTableAt(table, version, 0);
    };
    open(data.wells, &wells);
    Update(wells, 1, {{"a", 7}});
    Insert(wells, {{"name", "Theirs"}, {"b", 2}, {"shape", Point(6, 7)}});
    copy.Run(AddWell(1, "Mine") +
             "UPDATE wells SET name = 'Nearer' WHERE name = 'Near'; DELETE FROM wells WHERE name = 'Other';" +
             Format("INSERT INTO wells_attachments(parent_global_id, name, data) VALUES(%s, 'new.txt', x'0102')",
                    Quoted(1)));

    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    open(data.visits, &visits);
    EXPECT_THAT(Rows(wells, "name, a, creator", "b = 2"),
                UnorderedElementsAre("Nearer|7|ada", "Far|1|ada", "Theirs|null|ada", "Mine|null|ada"));
    EXPECT_THAT(copy.Rows("SELECT name, a FROM wells"), UnorderedElementsAre("Nearer|7", "Theirs|null", "Mine|null"));
    // The download has to widen the extent that a GeoPackage keeps for its layers. Mine lies at
    // 5,5, so the maxima 6.0 and 7.0 come from the server's row at 6,7.
    EXPECT_THAT(copy.Rows("SELECT max_x, max_y FROM gpkg_contents WHERE table_name = 'wells'"), ElementsAre("6.0|7.0"));
    EXPECT_THAT(copy.Rows("SELECT name, length(data) FROM wells_attachments"),
                UnorderedElementsAre("Near.png|15", "new.txt|2"));
    EXPECT_THAT(copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());
    // With both sides level, a further upload has to be answered with no edits. If the copy's own
    // edits were taken for changes by others, they would come back here.
    EXPECT_EQ(service.SendUpload(copy).At("responseType"), "kelvoReplicaResponseTypeNoEdits");
    SetCaller({});
  }
}

// After Near and Other the copy numbers its wells 3, 4 and 5, while the server, which has four
// wells, also gives Theirs the number 5. The synchronisation must settle the clash and carry
// parent_object_id along, or Theirs.png would hang on a row named Mine. The join uses object ids
// alone, so it would show that.
TEST(FileSync, GivesAttachmentsTheObjectIdsThatTheirRowsHaveInTheCopy) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // The server's new well bears the id of the last of these.
  copy.Run(AddWell(1, "Mine") + AddWell(2, "Mine") + AddWell(3, "Mine"));
  data.AddWell("Theirs", 6, 1, 2, "ada");
  service.Synchronize(copy);
  EXPECT_THAT(copy.Rows("SELECT f.name, w.name FROM wells_attachments f JOIN wells w ON object_id = parent_object_id"),
              UnorderedElementsAre("Near.png|Near", "Other.png|Other", "Theirs.png|Theirs"));
}

TEST(FileSync, KeepsEditsMadeWhileTheAnswerIsOnItsWayAndTakesNoDownloadOutOfTurn) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline(), other = service.TakeOffline();
  copy.Run("UPDATE wells SET a = 5 WHERE name = 'Near'");
  Update(data.wells, 1, {{"name", "Renamed"}});
  Update(data.wells, 2, {{"a", 9}});
  // Keeps the answer as a file without applying it. The upload carried a = 5, and the answer
  // brings the new name of Near and a = 9 for Other, so the copy's next edits happen while the
  // answer is under way.
  const path first = service.FileOf(service.SendUpload(copy));
  copy.Run("UPDATE wells SET a = 6 WHERE name = 'Near'; DELETE FROM wells WHERE name = 'Other'");
  // Both copies were taken from the same rows, yet the answer belongs to the replica that asked
  // for it, and the other one must turn it down.
  EXPECT_ANY_THROW(other.Apply(first));
  copy.Apply(first);
  // The name comes from the answer, while a = 6 was set after the upload and outlasts it. Other
  // stays deleted although the answer holds an update of it.
  EXPECT_THAT(copy.Rows("SELECT name, a FROM wells"), ElementsAre("Renamed|6"));

  service.Synchronize(copy);
  EXPECT_THAT(Rows(data.wells, "name, a", "b = 2"), ElementsAre("Renamed|6", "Far|1"));
  // Applied a second time, the file would set the copy back to an older state. It has to throw
  // and, as the next line checks, leave the rows as they were.
  EXPECT_ANY_THROW(copy.Apply(first));
  EXPECT_THAT(copy.Rows("SELECT name, a FROM wells"), ElementsAre("Renamed|6"));
}

TEST(FileSync, RepeatsAnUploadWhoseAnswerWasLostWithoutUndoingAnybodysWork) {
  WellField data(kPerLayer);
  // The capabilities grant adding but neither updating nor deleting. Left is added and then
  // updated in the copy before the first upload, so it must arrive as one add with a = 3, and the
  // repeat must not turn into updates, which this service would refuse.
  SyncedService service(data, {}, "Query,Create,Sync,Uploads");
  FieldCopy copy = service.TakeOffline();
  copy.Run(AddWell(1, "Changed") + AddWell(2, "Deleted") + AddWell(3, "Left") +
           "UPDATE wells SET a = 3 WHERE name = 'Left'");
  ASSERT_EQ(service.SendUpload(copy).status, 200);
  // The field starts with four wells, so 5 is Changed, 6 is Deleted and 7 is Left. Others edit 5
  // and delete 6 between the upload and its repeat. A repeat taken for new adds would set a back
  // to null and bring Deleted back.
  Update(data.wells, 5, {{"a", 8}});
  Delete(data.wells, 6);

  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "name, a", "object_id > 4"), ElementsAre("Changed|8", "Left|3"));
  EXPECT_THAT(copy.Rows("SELECT name, a FROM wells WHERE object_id > 2"), ElementsAre("Changed|8", "Left|3"));
}

TEST(FileSync, TakesNewRowsWhoseDefaultsAreComputed) {
  const TestGeodatabase data = TestGeodatabase::Foreign(
      ForeignTable("notes",
                   "text TEXT, size INTEGER DEFAULT (abs(-3)), "
                   "made DATETIME NOT NULL DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', '2020-01-02'))"));
  Prepare(data, R"({"history": "branches"})");
  SyncedService service(data, {}, kOfflineCapabilities, "");
  FieldCopy copy(service.FileOf(service.CreateReplica(R"("layerQueries": {"0": {"queryOption": "all"}})")));
  // The first row leaves size out and takes the default, abs(-3) = 3. The second gives NULL
  // outright and must keep it, so a null must not be mistaken for a value left out on the way to
  // the server. Both leave out made and get its computed date.
  copy.Run("INSERT INTO notes(text) VALUES('mine'); INSERT INTO notes(text, size) VALUES('empty', NULL)");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(data.Sql("SELECT text, size, made FROM notes"),
              ElementsAre("mine|3|2020-01-02T00:00:00.000Z", "empty|null|2020-01-02T00:00:00.000Z"));
}

// Programs keep the global id of a row that is pasted into a copy.
TEST(FileSync, TakesAPastedRowThatTheCopyNeverHeldForANewOne) {
  // A pasted row bears a global id under which the server knows another row, one this copy was
  // never given. The server has to add it as a row of its own, and the later updates, deletes,
  // attachments and repeats from this copy must reach that new row and not the one the id came
  // from.
  for (const Registration history : {kPerLayer, Registration::BranchVersioned}) {
    SCOPED_TRACE(static_cast<int>(history));
    WellField data(history);
    SyncedService service(data);
    FieldCopy copy = service.TakeOffline(), colleague = service.TakeOffline();
    // Returns the server's id already quoted, ready to go into SQL as it is. at(0) throws if no
    // well has the name.
    const auto idOf = [&](std::string_view name) {
      return QuoteText(data.Sql("SELECT global_id FROM wells WHERE name = " + QuoteText(name)).at(0));
    };
    const String far = idOf("Far");
    const auto paste = [&](std::string_view id, std::string_view name) {
      return Format("INSERT INTO wells(global_id, name, b, shape) VALUES(%s, %s, 2, %s);", id, QuoteText(name),
                    ShapeLiteral(Point(5, 5), kTestReference));
    };
    // It comes along with the id that it has at the office.
    const auto photo = [&](std::string_view id) {
      // The photo keeps the global id of the office's attachment, so it clashes on the server in
      // the same way as its well does. The well must have an attachment there, as [0] reads the
      // first row without a check.
      const String own = data.Sql(Format("SELECT global_id FROM wells_attachments WHERE parent_global_id = %s", id))[0];
      return Format(
          "INSERT INTO wells_attachments(global_id, parent_global_id, name, data) VALUES(%s, %s, 'new', x'01');",
          QuoteText(own), id);
    };
    // The colleague's new row is in this copy before he hands it in; one of his comes unchanged.
    colleague.Run(AddWell(1, "His") + AddWell(2, "Same"));
    // Ids 1 and 2 are used in both copies. Under id 1 the names differ, so Mine and His have to
    // end up as two wells. Under id 2 the rows are alike, so Same has to end up as one.
    copy.Run(paste(far, "Pasted") + photo(far) + AddWell(1, "Mine") + AddWell(2, "Same"));
    ASSERT_EQ(service.SendUpload(copy).status, 200);
    // The answer to the upload was dropped, so the copy still has Pasted under Far's id when it
    // sets a = 4. The repeat must find the row that the first upload added, hence Pasted|4 and
    // Far|1 further down.
    copy.Run("UPDATE wells SET a = 4 WHERE name = 'Pasted'");
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_THAT(service.Synchronize(colleague), IsEmpty());
    // What is pasted and deleted again takes nobody's row along, before an upload or after one whose answer was lost.
    const String unshown = idOf("Unshown"),
                 remove =
                     "DELETE FROM wells WHERE name = 'Gone'; DELETE FROM wells_attachments WHERE parent_global_id = " +
                     unshown;
    // Pasted and removed again before an upload, Gone must not leave a delete under Unshown's id
    // that the server carries out. Unshown and Unshown.png are both expected at the end.
    copy.Run(paste(unshown, "Gone") + photo(unshown) + remove);
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    copy.Run(paste(unshown, "Gone") + photo(unshown));
    // Now the server has added Gone and the copy has not heard of it. The delete that follows has
    // to remove the row from this upload and spare Unshown, whose id the copy used for it.
    ASSERT_EQ(service.SendUpload(copy).status, 200);
    copy.Run(remove);
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    // The next one from the same template.
    copy.Run(paste(far, "Again"));
    // Again comes in under Far's id as Pasted did, but Pasted has been settled since, so this must
    // become a further row and not pass for a repeat or an update of the earlier one.
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_THAT(service.Synchronize(colleague), IsEmpty());

    // Seven rows are left: Far and Unshown as they were, and five new ones, with Same once and
    // Gone not at all.
    EXPECT_THAT(
        data.Sql("SELECT name, a FROM wells WHERE name NOT IN ('Near', 'Other')"),
        UnorderedElementsAre("Far|1", "Unshown|1", "Pasted|4", "Mine|null", "His|null", "Same|null", "Again|null"));
    EXPECT_EQ(idOf("Far"), far);
    EXPECT_THAT(data.Sql("SELECT name FROM wells_attachments"),
                UnorderedElementsAre("Near.png", "Other.png", "Unshown.png", "Far.png", "new"));
    // Neither copy lists Far or Unshown, which they were not given. The new photo hangs on Pasted
    // alone, as Again was pasted without one.
    for (const FieldCopy* each : {&copy, &colleague}) {
      EXPECT_THAT(each->Rows("SELECT name, a FROM wells WHERE name NOT IN ('Near', 'Other')"),
                  UnorderedElementsAre("Pasted|4", "Mine|null", "His|null", "Same|null", "Again|null"));
      EXPECT_THAT(each->Rows("SELECT w.name FROM wells_attachments f JOIN wells w ON w.global_id = f.parent_global_id "
                             "WHERE f.name = 'new'"),
                  ElementsAre("Pasted"));
      EXPECT_THAT(each->Rows("SELECT * FROM kelvo_change"), IsEmpty());
    }
  }
}

TEST(FileSync, KnowsAPastedRowThatIsUnchangedInAnotherReferenceToo) {
  WellField data;
  // The eight wells lie at multiples of 1234.567, the last at 9876.536 and so still within the
  // 10000 of the wide copy. Such coordinates can lose their last digits on the way to degrees and
  // back, so an exact comparison of shapes could take an unchanged row for a different one.
  for (int i = 1; i < 9; ++i) data.AddWell("Far", 1234.567 * i, 1, 2, "ada");
  SyncedService service(data);
  const String inDegrees = R"("replicaSR": 4326, "inSR": 3857)";
  FieldCopy copy = service.TakeOffline(inDegrees),
            wide = service.TakeOffline(R"("geometry": "0,0,10000,10000", )" + inDegrees);
  // ATTACH puts the two files into one connection, and the rows go over with their ids and with
  // shapes in degrees as the wide copy holds them.
  copy.Run("ATTACH " + QuoteText(wide.Path().native()) + R"( AS wide; INSERT INTO wells(global_id, name, a, b, shape)
      SELECT global_id, name, a, b, shape FROM wide.wells WHERE name = 'Far')");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  // The field's own Far and the eight added above make nine. A pasted row that was not recognised
  // would raise the count.
  EXPECT_THAT(data.Sql("SELECT count(*) FROM wells WHERE name = 'Far'"), ElementsAre("9"));
}

TEST(FileSync, KeepsAPastedRowApartAlsoOnceItWasRefused) {
  WellField data(kPerLayer);
  TableInfo wells = *data.wells->Info();
  // Works on a copy of the class's description, which ChangeClass then puts into force before the
  // service is made. With the range 0 to 9 the value 10 is refused and 9, the upper bound, passes.
  wells.fields[wells.fields.Find("a")].domain = Range("small", 0, 9);
  data->ChangeClass(data.wells, wells);
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // Well 4 is Far, which this copy does not hold. After the refusal the pasted row still waits in
  // the copy, and once a is corrected to 9 it must again be taken for a new row and not for an
  // update of Far.
  copy.Run(Format("INSERT INTO wells(global_id, name, b) VALUES('%s', 'Pasted', 2);", GlobalIdOf(data.wells, 4)) +
           "UPDATE wells SET a = 10 WHERE name = 'Pasted'");
  EXPECT_THAT(service.Synchronize(copy), ElementsAre(HasSubstr("outside the domain")));
  copy.Run("UPDATE wells SET a = 9 WHERE name = 'Pasted'");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "name, a"), ElementsAre("Near|1", "Other|0", "Unshown|1", "Far|1", "Pasted|9"));
}

TEST(FileSync, InAVersionOfItsOwnTakesAPastedRowForANewOneToo) {
  // The flag decides when the copy's version gets to see the colleague's wells: before the upload,
  // through the reconcile below, or with the one that the upload itself asks for. Either way id 1
  // must yield both His and Mine, and id 2 a single Same.
  for (const bool isInSight : {false, true}) {
    SCOPED_TRACE(isInSight);
    WellField data;
    SyncedService service(data, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}});
    FieldCopy copy = service.TakeOffline(), colleague = service.TakeOffline();
    // Under this creation rule a replica works in a version of its own, whose name its file keeps
    // in kelvo_replica.
    const auto versionOf = [&](const FieldCopy& each) {
      return query<IVersion>(data.Get())->FindVersion(each.Value("SELECT version FROM kelvo_replica"));
    };
    colleague.Run(AddWell(1, "His") + AddWell(2, "Same"));
    service.Synchronize(colleague, R"("reconcileBranchVersion": true)");
    SetCaller({.user = "ada"});
    // Posting brings His and Same from the colleague's version into the default one, and the
    // copy's version can get them from there by reconciling.
    versionOf(colleague)->Post(kDefaultVersionName);
    if (isInSight) {
      const auto own = versionOf(copy);
      EditGuard edit(query<IWorkspace>(own));
      edit.Start();
      own->Reconcile(kDefaultVersionName, false, true);
      edit.Commit();
    }
    SetCaller({});

    copy.Run(AddWell(1, "Mine") + AddWell(2, "Same"));
    // The answer is dropped on purpose. The update of Mine and the repeat have to find the row
    // that this upload added, and not His, which was made under the same id 1.
    ASSERT_EQ(service.SendUpload(copy, R"("reconcileBranchVersion": true)").status, 200);
    copy.Run("UPDATE wells SET a = 4 WHERE name = 'Mine'");
    EXPECT_THAT(service.Synchronize(copy, R"("reconcileBranchVersion": true)"), IsEmpty());
    EXPECT_THAT(copy.Rows("SELECT name, a FROM wells"),
                UnorderedElementsAre("Near|1", "Other|0", "His|null", "Same|null", "Mine|4"));
    SetCaller({.user = "ada"});
    versionOf(copy)->Post(kDefaultVersionName);
    SetCaller({});
    // After the second post the default version has gained three wells, with Same just once,
    // although both copies added it.
    EXPECT_THAT(Rows(data.wells, "name, a", "object_id > 4"), UnorderedElementsAre("His|null", "Same|null", "Mine|4"));
  }
}

// Older copies lack the triggers that give a copied row an id of its own.
void DropTriggersOfWells(const FieldCopy& copy) {
  // The names are collected before the first drop, so the list does not change while it is walked.
  // From here on nothing logs edits of wells, and callers write their entries into kelvo_change
  // themselves. The trigger made afterwards has the condition 0 and so does nothing.
  for (const String& name : copy.Rows("SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name = 'wells'")) {
    copy.Run("DROP TRIGGER " + QuoteName(name));
  }
  // Their scripts do not ask for it.
  copy.Run(Format("CREATE TRIGGER kelvo_log_%s_update AFTER UPDATE ON wells WHEN 0 BEGIN SELECT 1; END",
                  copy.Value("SELECT id FROM kelvo_delta_table WHERE name = 'WELLS'")));
}

TEST(FileSync, PutsRightTheIdOfACopiedRow) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  DropTriggersOfWells(copy);
  // The suffix turns an id of 38 characters into one of 41. As the triggers are gone, the log
  // entry is written by hand, with the star under which an added row is noted.
  copy.Run(AddWell(1, "Half") +
           "UPDATE wells SET global_id = global_id || '_1}' WHERE name = 'Half'; INSERT INTO kelvo_change SELECT NULL, "
           "d.id, w.global_id, '*' FROM wells w, kelvo_delta_table d WHERE w.name = 'Half' AND d.name = 'WELLS'");
  // The answer is dropped, so the repeat arrives with the malformed id once more. It has to find
  // the row that the server has stored under a repaired id, or Half would be there twice.
  service.SendUpload(copy);
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  const std::vector<String> halves = Rows(data.wells, "global_id", "name = 'Half'");
  ASSERT_EQ(halves.size(), 1u);
  // A proper id has 36 characters and two braces. The copy must end up with the very id that the
  // server chose.
  EXPECT_EQ(halves[0].size(), 38u);
  EXPECT_EQ(copy.Rows("SELECT global_id FROM wells WHERE name = 'Half'"), halves);
}

TEST(FileSync, TakesAnUpdateUnderTheIdThatARowHadUntilItWasRepaired) {
  WellField data;
  const int64_t half = Insert(data.wells, {{"name", "Half"}, {"b", 2}, {"shape", Point(5, 5)}});
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // Read while the id is still whole. The calls of GlobalIdOf after the synchronisation read what
  // the server has made of it by then.
  const String former = QuoteText(GlobalIdOf(data.wells, half) + "_1}");
  // These triggers are dropped so that the plain UPDATE below can leave the malformed id standing
  // in the server's table.
  for (const char* event : {"insert", "copied", "keep"}) {
    data.Sql(Format("DROP TRIGGER kelvo_ids_%d_%s", data.wells->Id(), event));
  }
  data.Sql(Format("UPDATE wells SET global_id = %s WHERE object_id = %d", former, half));
  // The history hears of it with the next edit of the row.
  data.Sql(Format("UPDATE wells SET b = b WHERE object_id = %d", half));
  DropTriggersOfWells(copy);
  // The copy, too, has the row under the malformed id and logs its change of a under it. The
  // synchronisation gives the row a proper id, and the update must still find its row. That the
  // object id is unchanged afterwards shows that no second row was added.
  copy.Run(
      Format("UPDATE wells SET global_id = %1, a = 7 WHERE name = 'Half'; INSERT INTO kelvo_change "
             "SELECT NULL, id, %1, 'a' FROM kelvo_delta_table WHERE name = 'WELLS'",
             former));
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "object_id, a", "name = 'Half'"), ElementsAre(Format("%d|7", half)));
  EXPECT_EQ(copy.Rows("SELECT global_id, a FROM wells WHERE name = 'Half'"),
            std::vector{GlobalIdOf(data.wells, half) + "|7"});
  EXPECT_EQ(GlobalIdOf(data.wells, half).size(), 38u);
}

TEST(FileSync, GoesOnAfterAnotherProgramHasSavedTheLayerOverItself) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  const path saved = data.Folder() / "saved.gpkg";
  // The way through a second file renames the key column to fid and the shape to geom and leaves
  // the table without its triggers, while -preserve_fid keeps the row numbers. FollowOthers lets
  // the geodatabase take note of this before the copy synchronises.
  Gdal({"ogr2ogr", "-preserve_fid", "-lco", "FID=fid", "-lco", "GEOMETRY_NAME=geom", saved, data.Path(), "wells"});
  Gdal({"ogr2ogr", "-overwrite", "-update", "-preserve_fid", "-nln", "wells", data.Path(), saved});
  FollowOthers(data.Get());
  copy.Run("UPDATE wells SET a = 8, shape = (SELECT shape FROM wells WHERE name = 'Other') WHERE name = 'Near'");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  // Opened afresh, since data.wells was opened on the table that has been replaced. The checks
  // still ask for object_id and shape, whatever the other program calls these columns.
  const auto wells = data.Open("wells");
  EXPECT_THAT(Rows(wells, "object_id, a", "name = 'Near'"), ElementsAre("1|8"));
  EXPECT_EQ(Rows(wells, "shape", "name = 'Near'"), Rows(wells, "shape", "name = 'Other'"));
  EXPECT_THAT(copy.Rows("SELECT name, a FROM wells"), UnorderedElementsAre("Near|8", "Other|0"));
}

// As R and geopandas do, which call the shape "geom" and forget what is unique. `edit` is SQL for what they have read.
void SaveOver(const FieldCopy& copy, const String& table, std::string_view edit, std::vector<String> options = {}) {
  const TempFolder folder;
  const path read = folder.Path() / "read.gpkg";
  // Leaving out the spatial index matters: its triggers call functions that plain SQLite lacks, so
  // the SQL run on this file could fail. The options come last and can narrow the columns or rows
  // that the other program has read.
  std::vector<String> command = {"ogr2ogr",          "-lco", "GEOMETRY_NAME=geom", "-lco",
                                 "SPATIAL_INDEX=NO", read,   copy.Path(),          table};
  command.insert(command.end(), options.begin(), options.end());
  Gdal(command);
  RunInFile(read, edit);
  // Overwriting drops the table and makes it anew, and its triggers go with it. Nothing has logged
  // what was changed in between, so the next synchronisation must find the edits from the rows
  // themselves.
  Gdal({"ogr2ogr", "-update", "-overwrite", "-lco", "GEOMETRY_NAME=geom", "-nln", table, "-sql",
        "SELECT * FROM " + QuoteName(table), copy.Path(), read});
}

TEST(FileSync, FindsTheEditsInALayerThatAnotherProgramHasSavedOverItself) {
  // The last pair keeps the copy in degrees, so shapes that were converted on the way must not
  // look edited either.
  for (const auto& [history, members] :
       {std::pair(kPerLayer, ""), std::pair(Registration::BranchVersioned, ""),
        std::pair(Registration::BranchVersioned, R"("replicaSR": 4326, "inSR": 3857)")}) {
    SCOPED_TRACE(Format("%d %s", static_cast<int>(history), members));
    WellField data(history);
    for (const char* name : {"Gone", "Missing", "Cleared"}) data.AddWell(name, 4, 1, 2, "ada");
    SyncedService service(data);
    FieldCopy copy = service.TakeOffline(members);
    const std::vector<String> shapes = data.Sql("SELECT hex(shape) FROM wells");

    // Both edits are lost when the layer is saved over, as the export leaves out the row Earlier
    // and the column a. The lists below therefore have Missing under its old name and Another with
    // a = 0: a row or column that is absent counts neither as deleted nor as cleared.
    copy.Run("UPDATE wells SET name = 'Earlier' WHERE name = 'Missing'; UPDATE wells SET a = 5 WHERE name = 'Other'");
    // Without the column "a" and one of the rows; another is copied with its id, and a new one has none.
    SaveOver(
        copy, "wells",
        "UPDATE wells SET name = 'Nearer' WHERE name = 'Near'; UPDATE wells SET name = NULL WHERE name = 'Cleared';"
        "INSERT INTO wells(name, b, geom, global_id) SELECT 'Copied', 2, geom, lower(global_id) FROM wells WHERE name "
        "= "
        "'Other' UNION ALL SELECT 'New', 2, geom, NULL FROM wells WHERE name = 'Other'",
        {"-select", "name,b,global_id", "-where", "name <> 'Earlier'"});
    SaveOver(copy, "wells_attachments", "UPDATE wells_attachments SET data = x'07' WHERE name = 'Near.png'");
    // A table that is gone altogether has to come back with its rows. Its notes are checked below,
    // and the wells they belong to must not count as edited.
    copy.Run("DROP TABLE visits");
    // The server changes what the saved layer lacks or holds unedited: a and the shape of Near,
    // the name of Other, and the whole row Gone. These changes must stand beside the copy's new
    // name Nearer.
    Update(data.wells, 1, {{"a", 7}, {"shape", Point(7, 7)}});
    Update(data.wells, 2, {{"name", "Another"}});
    Delete(data.wells, 5);
    // The first answer is lost.
    ASSERT_EQ(service.SendUpload(copy).status, 200);
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());

    // Cleared shows a null name, as its column was there and was emptied. Copied and New have no
    // a, because the saved layer had no such column. Copied bears Other's id in lower case and
    // must still become a row of its own beside Another.
    EXPECT_THAT(data.Sql("SELECT name, a, b FROM wells"),
                UnorderedElementsAre("Nearer|7|2", "Another|0|2", "null|1|2", "Unshown|1|0", "Far|1|2", "Missing|1|2",
                                     "Copied|null|2", "New|null|2"));
    // The second shape is that of Other. Its bytes have to be the same as at the start, although
    // the layer was written anew twice and in the last turn was held in degrees.
    EXPECT_EQ(data.Sql("SELECT hex(shape) FROM wells WHERE name = 'Another'"), std::vector{shapes[1]});
    EXPECT_THAT(Rows(data.wells, "shape", "name = 'Nearer'"), ElementsAre(HasSubstr("[7,7]")));
    EXPECT_THAT(
        copy.Rows("SELECT name, a, b FROM wells"),
        UnorderedElementsAre("Nearer|7|2", "Another|0|2", "Missing|1|2", "null|1|2", "Copied|null|2", "New|null|2"));
    EXPECT_THAT(copy.Rows("SELECT note FROM visits"),
                UnorderedElementsAre("at Near", "at Other", "at Missing", "at Cleared"));
    EXPECT_THAT(copy.Rows("SELECT name, length(data) FROM wells_attachments"),
                UnorderedElementsAre("Near.png|1", "Other.png|16", "Missing.png|18", "Cleared.png|18"));
    EXPECT_THAT(copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());
    // Four matches for four attachments: the global id and the object id of the parent must point
    // to the same well once the tables have been rebuilt.
    EXPECT_THAT(
        copy.Rows("SELECT count(*) FROM wells_attachments, wells w ON w.global_id = parent_global_id AND object_id = "
                  "parent_object_id"),
        ElementsAre("4"));
    // Its edits are noted again.
    copy.Run("UPDATE wells SET a = 8 WHERE name = 'Nearer'; DELETE FROM wells WHERE name = 'New'");
    // One entry for the update and one for the delete show that the rebuilt table logs its edits
    // again.
    EXPECT_THAT(copy.Rows("SELECT field FROM kelvo_change"), ElementsAre("a", ""));
    EXPECT_EQ(GdalComplaints(copy.Path()), "");
  }
}

TEST(FileSync, TakesNoLayerThatWasElsewhereForEdited) {
  WellField data;
  data.AddWell("", 1234.567, 1, 2, "ada");
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline(R"("geometry": "0,0,9999,9999")");
  const path elsewhere = data.Folder() / "elsewhere.gpkg";
  Gdal({"ogr2ogr", "-lco", "SPATIAL_INDEX=NO", "-t_srs", "EPSG:4326", elsewhere, copy.Path(), "wells"});
  RunInFile(elsewhere, "UPDATE wells SET name = NULL WHERE name = ''; UPDATE wells SET a = 9 WHERE name = 'Near'");
  // The layer has now been to degrees and back, so its coordinates may differ in their last digits
  // from those that were delivered.
  Gdal({"ogr2ogr", "-update", "-overwrite", "-t_srs", "EPSG:3857", copy.Path(), elsewhere, "wells"});
  // The server names and moves the well whose coordinates were converted. If their rounding
  // counted as an edit, it would overwrite 1235,1235. The 9 that was set on Near is a true edit
  // and must get through.
  Update(data.wells, 5, {{"name", "Named"}, {"shape", Point(1235, 1235)}});
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "name, a, shape", "object_id = 5"),
              ElementsAre(testing::AllOf(testing::StartsWith("Named|1|"), HasSubstr("[1235,1235]"))));
  EXPECT_THAT(Rows(data.wells, "a", "name = 'Near'"), ElementsAre("9"));
}

// Of a row that has left the filter the copy has heard nothing since.
TEST(FileSync, TakesNoOldValueForAnEditInALayerThatWasSavedOverItself) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  Update(data.wells, 1, {{"a", 5}});
  service.Synchronize(copy);
  // The move to 70,70 takes Near out of the area. When the layer is saved over later, the server
  // has a = 7 while the copy's row is older. The new name has to go up, but neither the old a nor
  // the old place.
  Update(data.wells, 1, {{"a", 6}, {"shape", Point(70, 70)}});
  service.Synchronize(copy);
  Update(data.wells, 1, {{"a", 7}});
  Update(data.wells, 2, {{"a", 7}});
  service.Synchronize(copy);
  SaveOver(copy, "wells", "UPDATE wells SET name = 'Nearer' WHERE name = 'Near'");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "a, shape", "name = 'Nearer'"),
              ElementsAre(testing::AllOf(testing::StartsWith("7|"), HasSubstr("[70,70]"))));
}

TEST(FileSync, OfARefusedRowInALayerThatWasSavedOverItselfKeepsOnlyTheEdits) {
  WellField data(kPerLayer);
  TableInfo wells = *data.wells->Info();
  wells.rules.push_back(
      {.name = "named", .kind = RuleKind::Constraint, .expression = "name <> 'Nameless'", .message = "Name it."});
  data->ChangeClass(data.wells, wells);
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // Both rows get the name that the rule forbids, and the export drops column a. Each is refused
  // with a message of its own and stays pending in the copy.
  SaveOver(copy, "wells", "UPDATE wells SET name = 'Nameless'", {"-select", "name,b,global_id"});
  Update(data.wells, 1, {{"shape", Point(7, 7)}});
  EXPECT_THAT(service.Synchronize(copy), ElementsAre(HasSubstr("Name it."), HasSubstr("Name it.")));
  // This move falls between the refusal and the next attempt. The server's shapes at 7,7 and 8,8
  // and the values 1 and 0 of a must survive the corrected names, so what waits of a refused row
  // must be its changed name and not the whole row as it stood.
  Update(data.wells, 2, {{"shape", Point(8, 8)}});
  copy.Run("UPDATE wells SET name = 'Named'");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "a, shape", "name = 'Named'"),
              ElementsAre(testing::AllOf(testing::StartsWith("1|"), HasSubstr("[7,7]")),
                          testing::AllOf(testing::StartsWith("0|"), HasSubstr("[8,8]"))));
  EXPECT_THAT(copy.Rows("SELECT name, a FROM wells"), ElementsAre("Named|1", "Named|0"));
  EXPECT_THAT(copy.Rows("SELECT * FROM kelvo_change"), IsEmpty());
}

TEST(FileSync, TakesNoRowUnderTheIdOfAnotherOnceItsLayerWasSavedOverItself) {
  WellField data(kPerLayer);
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // In the copy a = 1 fits Near alone, so the statement makes a second row with Near's global id.
  const char* const split = "INSERT INTO wells(name, a, global_id) SELECT 'Half', 9, global_id FROM wells WHERE a = 1";
  // As older versions made it.
  copy.Run("UPDATE kelvo_need SET sql = replace(sql, 'CREATE UNIQUE INDEX', 'CREATE INDEX')");
  // Saving over drops the index on the ids, and the synchronisation makes it again from the
  // altered statement in kelvo_need. It is then no longer unique, which lets the split below go
  // in.
  SaveOver(copy, "wells", "");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  copy.Run(split);
  // With two rows under one id, the values of Half must not be taken for an edit of Near. The
  // server refuses and its wells stay as they were.
  EXPECT_THAT(service.Synchronize(copy), ElementsAre(HasSubstr("Duplicate row.")));
  EXPECT_THAT(Rows(data.wells, "name", "b = 2"), ElementsAre("Near", "Other", "Far"));

  // The way out that the refusal names.
  SaveOver(copy, "wells", "");
  // After the layer was saved over once more, Half gets an id of its own and arrives as the fifth
  // well instead of being refused.
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "name, a"), ElementsAre("Near|1", "Other|0", "Unshown|1", "Far|1", "Half|9"));
  // By now the copy itself turns down a second row under an id that it already holds.
  EXPECT_ANY_THROW(copy.Run(split));
}

TEST(FileSync, AnAttachmentMovesToAnotherRow) {
  for (const Registration history : {kPerLayer, Registration::BranchVersioned}) {
    SCOPED_TRACE(static_cast<int>(history));
    WellField data(history);
    SyncedService service(data);
    FieldCopy copy = service.TakeOffline(), colleague = service.TakeOffline();
    // Finds the new parent by its name in the copy and ends in a semicolon, so that a delete can
    // follow in the same run.
    const auto move = [](std::string_view to) {
      return Format(
          "UPDATE wells_attachments SET parent_global_id = (SELECT global_id FROM wells WHERE name = %s) "
          "WHERE name = 'Near.png';",
          QuoteText(to));
    };
    // Joins on both keys, so the photo is listed only where the object id and the global id of its
    // parent belong to the same well.
    const auto places = [](const FieldCopy& file) {
      return file.Rows(
          "SELECT w.name FROM wells_attachments f JOIN wells w ON w.object_id = f.parent_object_id AND "
          "w.global_id = f.parent_global_id WHERE f.name = 'Near.png'");
    };
    // The place was surveyed twice.
    copy.Run(move("Other") + "DELETE FROM wells WHERE name = 'Near'");
    // The upload carries the move together with the delete of the former parent. Carried out in
    // the wrong order, the delete would take the photo along with Near. It has to arrive at well
    // 2, Other, and later in the colleague's copy too.
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_THAT(data.Sql("SELECT parent_object_id FROM wells_attachments WHERE name = 'Near.png'"), ElementsAre("2"));
    service.Synchronize(colleague);
    for (const FieldCopy* each : {&copy, &colleague}) EXPECT_THAT(places(*each), ElementsAre("Other"));

    // The office has deleted the new place.
    const int64_t gone = data.AddWell("Gone", 5, 1, 2, "ada");
    service.Synchronize(copy);
    // The copy has already received Gone, so there the move still finds its target. On the server
    // it cannot be carried out. This is not reported as a refusal, and the download puts the photo
    // in the copy back to Other.
    Delete(data.wells, gone);
    copy.Run(move("Gone"));
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_THAT(places(copy), ElementsAre("Other"));
  }
}

TEST(FileSync, ARowStaysAsLongAsItsAttachmentCannotMoveAway) {
  WellField data(kPerLayer);
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // The edits hang on one another: New is refused for a = 'many', so Near.png has no row to move
  // to, and Near cannot be deleted while the photo hangs on it. That makes three refusals, and
  // Near stays.
  copy.Run(AddWell(1, "New") + "UPDATE wells SET a = 'many' WHERE name = 'New';" +
           Format("UPDATE wells_attachments SET parent_global_id = %s WHERE name = 'Near.png';", Quoted(1)) +
           "DELETE FROM wells WHERE name = 'Near'");
  EXPECT_EQ(service.Synchronize(copy).size(), 3u);
  EXPECT_THAT(Rows(data.wells, "name", "name IN ('Near', 'New')"), ElementsAre("Near"));
  // Correcting the one cause is enough. The move and the delete were kept in the copy and go
  // through at the next attempt without being made again.
  copy.Run("UPDATE wells SET a = 3 WHERE name = 'New'");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "name", "name IN ('Near', 'New')"), ElementsAre("New"));
  EXPECT_THAT(data.Sql("SELECT parent_global_id FROM wells_attachments WHERE name = 'Near.png'"), ElementsAre(Id(1)));
}

TEST(FileSync, MendsATableInWhateverStateAnotherProgramHasLeftIt) {
  WellField data;
  SyncedService service(data);
  // The three kinds of damage are a table made anew with shifted row numbers, renamed columns and
  // no b, a table that is gone together with its GeoPackage entries, and a single dropped column.
  for (const char* sql : {
           "CREATE TABLE new AS SELECT object_id + 9 AS fid, shape AS \"the \"\"place\"\"\", name, a AS \"not a\", "
           "global_id FROM wells; DROP TABLE wells; ALTER TABLE new RENAME TO Wells; "
           "UPDATE gpkg_geometry_columns SET column_name = 'the \"place\"' WHERE table_name = 'wells'",
           "DROP TABLE wells; DELETE FROM gpkg_contents WHERE table_name = 'wells'; "
           "DELETE FROM gpkg_geometry_columns WHERE table_name = 'wells'",
           "ALTER TABLE wells DROP COLUMN editor",
       }) {
    SCOPED_TRACE(sql);
    FieldCopy copy = service.TakeOffline();
    // Compares the contents in the order of the names and leaves out the object ids, which the
    // first statement shifts by 9.
    const std::vector<String> before = copy.Rows("SELECT name, a, b, hex(shape) FROM wells ORDER BY name");
    copy.Run(sql);
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_EQ(copy.Rows("SELECT name, a, b, hex(shape) FROM wells ORDER BY name"), before);
    // Shows that edits are logged again after the repair. Near starts with a = 1 and gains one in
    // each of three turns, which gives the 4 checked after the loop.
    copy.Run("UPDATE wells SET a = a + 1 WHERE name = 'Near'");
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  }
  EXPECT_THAT(Rows(data.wells, "a", "name = 'Near'"), ElementsAre("4"));
}

TEST(FileSync, NamesTheTableOrColumnWithoutWhichACopyCannotGoOn) {
  WellField data;
  SyncedService service(data);
  // Builds the upload without sending it, since the copy itself has to notice what it lacks.
  // Guarded turns the exception into a result code, and the words are then taken from the error
  // information. The answer "none" means that the upload was made.
  const auto failure = [](FieldCopy& copy) {
    const HRESULT made = Guarded([&] { copy.MakeUpload(); });
    return Failed(made) ? TakeErrorInfo().value().description : "none";
  };
  FieldCopy copy = service.TakeOffline();
  // The 7 is entered while the column has its other name. It reaches the server once both names
  // are back, so the failed attempts must not cost the copy its edit.
  copy.Run("ALTER TABLE wells RENAME COLUMN a TO depth; UPDATE wells SET depth = 7 WHERE name = 'Near'");
  EXPECT_THAT(failure(copy), HasSubstr("wells has no column a any more. Give it that name again."));
  copy.Run("ALTER TABLE wells RENAME COLUMN depth TO a; ALTER TABLE wells RENAME TO pits");
  EXPECT_THAT(failure(copy), HasSubstr("The table wells has another name."));
  copy.Run("ALTER TABLE pits RENAME TO wells");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(data.wells, "a", "name = 'Near'"), ElementsAre("7"));

  // Without their ids all rows would be new ones.
  SaveOver(copy, "wells", "", {"-select", "name"});
  EXPECT_THAT(failure(copy), HasSubstr("wells lacks its column global_id"));
}

TEST(FileSync, FillsInTheSizeOfAFileThatIsAttachedWithSql) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // Neither statement gives a size. The copy fills it in without a synchronisation, 3 for 'abc'
  // and 6 for 'abcdef', and the log below holds just the added row and the changed data, so the
  // filled-in size does not count as an edit.
  copy.Run(
      "INSERT INTO wells_attachments(parent_global_id, name, data) SELECT global_id, 'new', 'abc' FROM wells LIMIT 1;"
      "UPDATE wells_attachments SET data = 'abcdef' WHERE name = 'Other.png'");
  EXPECT_THAT(copy.Rows("SELECT size FROM wells_attachments WHERE name IN ('new', 'Other.png')"),
              UnorderedElementsAre("3", "6"));
  EXPECT_THAT(copy.Rows("SELECT field FROM kelvo_change"), UnorderedElementsAre("*", "data"));
}

TEST(FileSync, CopesWithASpatialIndexThatWasMadeInTheCopy) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // The index comes with triggers that call functions plain SQLite lacks, which is why the update
  // below throws. The server's a = 7 has to come down in spite of them.
  Gdal({"ogrinfo", "-q", copy.Path(), "-sql", "SELECT CreateSpatialIndex('wells', 'shape')"});
  EXPECT_ANY_THROW(copy.Run("UPDATE wells SET a = 1"));
  Update(data.wells, 1, {{"a", 7}});
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(copy.Rows("SELECT a FROM wells WHERE name = 'Near'"), ElementsAre("7"));
  // An update like the one that threw above now passes, so the synchronisation has removed what
  // stood in its way.
  copy.Run("UPDATE wells SET a = 8 WHERE name = 'Near'");
}

TEST(FileSync, TellsARowThatIsAddedAnewFromARepeatWithOnlyUploadsBetween) {
  for (const Registration history : {kPerLayer, Registration::BranchVersioned}) {
    WellField data(history);
    SyncedService service(data);
    FieldCopy copy = service.TakeOffline();
    const auto stored = [&] { return data.Sql("SELECT name, a FROM wells WHERE global_id = " + Quoted(1)); };
    // The add and the delete of one id go up without a download in between. The server must have
    // done with First after that, or the add of Second under the same id would be dismissed as a
    // repeat.
    for (const String& edit : {AddWell(1, "First"), "DELETE FROM wells WHERE global_id = " + Quoted(1)}) {
      copy.Run(edit);
      service.Synchronize(copy, R"("syncDirection": "upload")");
    }
    copy.Run(AddWell(1, "Second"));
    // ASSERT_EQ returns from the function it stands in, here the lambda, so a failure is recorded
    // but the rest of the test still runs.
    const auto sendAndLoseAnswer = [&] { ASSERT_EQ(service.SendUpload(copy).status, 200); };
    sendAndLoseAnswer();
    EXPECT_THAT(stored(), ElementsAre("Second|null"));

    // The repeats of the second add are known for what they are.
    data.Sql("UPDATE wells SET a = 8 WHERE global_id = " + Quoted(1));
    // The copy has not applied an answer since it added Second, so the same add goes up again.
    // Taken for a new one, it would set a back to null.
    sendAndLoseAnswer();
    EXPECT_THAT(stored(), ElementsAre("Second|8"));
    // The add is still pending when the server deletes the row. The last repeat must not bring it
    // back, and the copy has to drop it as well.
    data.Sql("DELETE FROM wells WHERE global_id = " + Quoted(1));
    service.Synchronize(copy);
    EXPECT_THAT(stored(), IsEmpty());
    EXPECT_THAT(copy.Rows("SELECT name FROM wells"), ElementsAre("Near", "Other"));
  }
}

TEST(FileSync, FollowsRowsIntoAndOutOfTheFilterWithAllThatHangsOnThem) {
  for (const bool sendsMovedOut : {false, true}) {
    WellField data;
    SyncedService service(data, {{"syncRowsMovedOutsideFilter", sendsMovedOut ? "true" : "false"}});
    FieldCopy copy = service.TakeOffline(R"("replicaSR": 4326, "inSR": 3857)");
    // The changes meet different fates: Far comes into the area, Near leaves it, Unshown changes
    // outside the filter, and Passing comes and goes without ever reaching the copy.
    Update(data.wells, 4, {{"shape", Point(9, 9)}});
    Update(data.wells, 1, {{"shape", Point(70, 70)}});
    Update(data.wells, 3, {{"name", "Still unshown"}});
    Delete(data.wells, data.AddWell("Passing", 80, 1, 2, "ada"));
    const path download = service.FileOf(service.SendUpload(copy));
    copy.Apply(download);

    // Called with "%s", "at %s" and "%s.png", this holds wells, visits and attachments to one list
    // of names. Near stays in it unless the service sends rows that moved out.
    const auto expected = [&](std::string_view form) {
      std::vector<String> names = {Format(form, "Other"), Format(form, "Far")};
      if (!sendsMovedOut) names.push_back(Format(form, "Near"));
      return testing::UnorderedElementsAreArray(names);
    };
    EXPECT_THAT(copy.Rows("SELECT name FROM wells"), expected("%s"));
    EXPECT_THAT(copy.Rows("SELECT note FROM visits"), expected("at %s"));
    EXPECT_THAT(copy.Rows("SELECT name FROM wells_attachments"), expected("%s.png"));
    // Searches the raw bytes, so that leftovers which no query would show count too. Neither the
    // hidden values, which begin with hush, nor the new name of Unshown may be in the file.
    EXPECT_THAT(service.BytesAt(download), testing::Not(testing::AnyOf(HasSubstr("hush"), HasSubstr("unshown"))));
    if (sendsMovedOut) continue;
    EXPECT_EQ(GdalComplaints(FieldCopy(download).Path()), "");
    // On the equator 9 metres are 9 / 111319.49 = 0.0000808 degrees, so the shape has arrived in
    // the reference of the copy.
    EXPECT_THAT(Gdal({"ogrinfo", "-q", copy.Path(), "wells", "-where", "name = 'Far'"}), HasSubstr("POINT (0.0000808"));
  }
}

TEST(FileSync, KeepsToTheTransformationOfTheCopy) {
  WellField data;
  SyncedService service(data);
  std::set<String> places;
  // The first goes between other references.
  for (const char* transformations : {"[1672, 1172]", "[1173]"}) {
    FieldCopy copy =
        service.TakeOffline(Format(R"("replicaSR": 4267, "inSR": 3857, "datumTransformations": %s)", transformations));
    const auto place = [&] { return copy.Value("SELECT hex(shape) FROM wells WHERE object_id = 1"); };
    const String before = place();
    // The insert reports false if the same bytes are already in the set. The two transformations
    // must give different places, or the comparison after the synchronisation would prove nothing.
    EXPECT_TRUE(places.insert(before).second) << transformations;
    // Changes the rows on the server without touching their shapes. A download that used another
    // transformation than the copy was made with would show in the bytes of the shape.
    data.Sql("UPDATE wells SET name = name || '.'");
    service.Synchronize(copy);
    EXPECT_EQ(place(), before) << transformations;
    EXPECT_THAT(copy.Value("SELECT name FROM wells WHERE object_id = 1"), testing::EndsWith("."));
  }
}

TEST(FileSync, RowsThatLieOutsideGoWhenTheServerDeletesThem) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  copy.Run(AddWell(1, "Made outside", 60) + AddWell(2, "Stays", 61) + "UPDATE wells SET b = 0 WHERE name = 'Other'");
  // Now none of the copy's four wells fits its filter on the server: two were made outside, Other
  // got b = 0, and Near is moved away. They stay in the copy, and their deletion must still be
  // reported to it later.
  Update(data.wells, 1, {{"shape", Point(70, 70)}});
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(copy.Rows("SELECT name FROM wells"), UnorderedElementsAre("Near", "Other", "Made outside", "Stays"));

  // An edit in another table and one more synchronisation come in between, so the server has to
  // know of the rows outside for longer than one exchange.
  Insert(data.trees, {{"name", "Elm"}});
  service.Synchronize(copy);
  for (const char* name : {"Near", "Other", "Made outside"}) {
    Delete(data.wells, std::stoll(data.Sql("SELECT object_id FROM wells WHERE name = " + QuoteText(name)).at(0)));
  }
  // That answer is lost.
  EXPECT_EQ(service.SendUpload(copy).status, 200);
  // The deletes were in the answer that was dropped and have to be sent again. Stays is the one
  // well outside that still exists, and it remains.
  service.Synchronize(copy);
  EXPECT_THAT(copy.Rows("SELECT name FROM wells"), ElementsAre("Stays"));
  EXPECT_EQ(service.SendUpload(copy).At("responseType"), "kelvoReplicaResponseTypeNoEdits");
}

TEST(FileSync, KnowsAnAddOutsideAgainThoughTheCopyHasDownloadedSince) {
  for (const char* sendsMovedOut : {"false", "true"}) {
    WellField data;
    SyncedService service(data, {{"syncRowsMovedOutsideFilter", sendsMovedOut}});
    FieldCopy copy = service.TakeOffline();
    copy.Run(AddWell(1, "Made outside", 60));
    // That answer is lost.
    service.SendUpload(copy);
    data.AddWell("Inside", 5, 1, 2, "ada");
    // A download alone does not hand in the pending add, though it moves the copy on to a newer
    // state. The next upload repeats the add, and the name Theirs, set in the meantime, must not
    // be overwritten by it.
    service.Synchronize(copy, R"("syncDirection": "download")");
    data.Sql("UPDATE wells SET name = 'Theirs' WHERE global_id = " + Quoted(1));
    service.Synchronize(copy);
    EXPECT_THAT(data.Sql("SELECT name FROM wells WHERE global_id = " + Quoted(1)), ElementsAre("Theirs"));
  }
}

TEST(FileSync, ARowOutsideThatTheFieldHasDeletedCanBeAddedAnew) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  // The second turn adds a well under the id of the first, which the copy has deleted in between.
  // It must be stored as Again and not dismissed as a repeat of First.
  for (const char* name : {"First", "Again"}) {
    copy.Run(AddWell(1, name, 60));
    service.Synchronize(copy);
    EXPECT_THAT(data.Sql("SELECT name FROM wells WHERE global_id = " + Quoted(1)), ElementsAre(name));
    copy.Run("DELETE FROM wells WHERE global_id = " + Quoted(1));
    service.Synchronize(copy);
  }
}

TEST(FileSync, TellsWhatBecameOfRowsThatAnUploadAloneHasBrought) {
  for (const bool sendsMovedOut : {false, true}) {
    WellField data;
    SyncedService service(data, {{"syncRowsMovedOutsideFilter", sendsMovedOut ? "true" : "false"}});
    FieldCopy copy = service.TakeOffline();
    copy.Run(AddWell(1, "Made outside", 60) + AddWell(2, "Moved outside", 5) + AddWell(3, "Moved and deleted", 5));
    // An upload alone tells the copy nothing of what becomes of its rows. One of them lies outside
    // from the start, and the server moves the two others out afterwards.
    service.Synchronize(copy, R"("syncDirection": "upload")");
    const auto move = [&](int id) {
      Update(data.wells, std::stoll(data.Sql("SELECT object_id FROM wells WHERE global_id = " + Quoted(id)).at(0)),
             {{"shape", Point(70, 70)}});
    };
    move(2);
    move(3);
    service.Synchronize(copy, R"("syncDirection": "download")");
    data.Sql("DELETE FROM wells WHERE global_id = " + Quoted(3));
    service.Synchronize(copy);
    // The inner query sorts, as group_concat promises no order of its own. Where rows that moved
    // out are sent, all three wells leave the copy. Otherwise the two that still exist stay and
    // the deleted one goes.
    EXPECT_EQ(copy.Value("SELECT group_concat(name) FROM (SELECT name FROM wells ORDER BY name)"),
              sendsMovedOut ? "Near,Other" : "Made outside,Moved outside,Near,Other");
    EXPECT_EQ(service.SendUpload(copy).At("responseType"), "kelvoReplicaResponseTypeNoEdits");
  }
}

TEST(FileSync, TakesATableWithADotInItsName) {
  const WellField data;
  // Copies wells within the same file under the name my.wells. Without quotes SQL would read that
  // as the table wells in a database called my, so the statements below quote it.
  Gdal({"ogr2ogr", "-update", "-nln", "my.wells", data.Path(), data.Path(), "wells"});
  Prepare(data, R"({"history": "branches", "tables": [{"name": "my.wells"}]})");
  SyncedService service(data, {}, kOfflineCapabilities,
                        R"({"spatialReference": 3857, "layers": [{"id": 0, "source": "my.wells"}]})");
  FieldCopy copy(service.FileOf(service.CreateReplica()));
  copy.Run(R"(UPDATE "my.wells" SET a = 7 WHERE name = 'Near')");
  Update(data.Open("my.wells"), 2, {{"a", 8}});
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(copy.Rows(R"(SELECT a FROM "my.wells" ORDER BY a DESC LIMIT 2)"), ElementsAre("8", "7"));
  EXPECT_THAT(Rows(data.Open("my.wells"), "a", "name = 'Near'"), ElementsAre("7"));
}

TEST(FileSync, RefusesRowsOneByOneAsAnyEditWouldAndKeepsThemForTheNextTime) {
  WellField data(kPerLayer);
  TableInfo wells = *data.wells->Info();
  wells.fields[wells.fields.Find("a")].domain = Range("small", 0, 9);
  wells.rules.push_back(
      {.name = "named", .kind = RuleKind::Constraint, .expression = "name <> 'Nameless'", .message = "Name it."});
  data->ChangeClass(data.wells, wells);
  // The capabilities lack Delete, and the option makes the layer's filter binding for edits.
  // Together with the domain and the rule above, this gives the server several separate grounds
  // for refusal.
  SyncedService service(data, {{"enforceDefinitionQueryDuringEdit", "true"}}, "Query,Create,Update,Sync,Uploads");
  FieldCopy copy = service.TakeOffline();

  // Each pair holds an assignment that the copy's plain SQL accepts and words that the server's
  // refusal must contain. The byte FF does not occur in UTF-8, 00 alone is no shape, and b = 3
  // leaves the filter of the layer.
  const std::pair<String, const char*> kFaults[] = {
      {"a = 10", "outside the domain"},
      {"a = 'many'", "'many' for the field 'a' does not fit its type"},
      {"name = '<script>x</script>'", "name"},
      {"name = CAST(x'FF' AS TEXT)", "does not fit its type"},
      {"name = 'Nameless'", "Name it."},
      {"shape = x'00'", "does not fit its type"},
      {"shape = " + ShapeLiteral(Point(5, 5), 4326), "names another spatial reference"},
      {"b = 3", "not accessible"},
  };
  int id = 0;
  // The list starts with the refused delete of Other and gains one entry for each of the eight
  // faults, so nine refusals are expected.
  std::vector<testing::Matcher<String>> expected = {
      testing::AllOf(HasSubstr(GlobalIdOf(data.wells, 2)), HasSubstr("kind of edit"))};
  for (const auto& [fault, words] : kFaults) {
    copy.Run(AddWell(++id, "Bad"));
    copy.Run(Format("UPDATE wells SET %s WHERE global_id = %s", fault, Quoted(id)));
    expected.push_back(testing::AllOf(HasSubstr(Id(id)), HasSubstr(words)));
  }
  copy.Run(AddWell(20, "Good") + "DELETE FROM wells WHERE name = 'Other'");
  EXPECT_THAT(service.Synchronize(copy), testing::UnorderedElementsAreArray(expected));
  // Good was sent in the same upload as the nine refused edits and is added all the same, while
  // Other is still there.
  EXPECT_THAT(Rows(data.wells, "name"), ElementsAre("Near", "Other", "Unshown", "Far", "Good"));

  // Well 1 has the first fault, a = 10. Once it is corrected, eight refusals are left, one fewer
  // than before: the other edits were kept and went up again without being touched.
  copy.Run("UPDATE wells SET a = 9 WHERE a = 10");
  EXPECT_EQ(service.Synchronize(copy).size(), expected.size() - 1);
  EXPECT_THAT(Rows(data.wells, "global_id", "a = 9"), ElementsAre(Id(1)));
}

TEST(FileSync, OfAWholeReplicaIsUndoneByRefusalsWhichTheErrorNames) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  copy.Run(AddWell(1, "Good") + AddWell(2, "Bad") + "UPDATE wells SET a = 'x' WHERE name = 'Bad'");
  // Counted beforehand, since an upload that fails must not leave an output file behind.
  const size_t files = service.OutputFiles().size();
  const Answer answer = service.SendUpload(copy);
  EXPECT_EQ(answer.status, 400);
  EXPECT_EQ(answer.Error(), "Failed to import changes.");
  EXPECT_EQ(answer.At("error/infos/*/objectGUID"), Id(2)) << answer.body;
  // One bad row undoes the whole upload here, so Good is not stored either and the four wells of
  // the field remain. The error names the bad row and not Good.
  EXPECT_EQ(Rows(data.wells, "name").size(), 4u);
  EXPECT_EQ(service.OutputFiles().size(), files);

  // Ids 10 to 60 make 51 wells, and the earlier one with id 2 makes 52. The text names 50 and
  // counts the rest, 52 - 50 = 2. Id 2 has the first line and id 10 the second, so the fiftieth,
  // lines[49], belongs to id 58.
  for (int id = 10; id < 61; ++id) copy.Run(AddWell(id, "Bad"));
  copy.Run("UPDATE wells SET a = 'x' WHERE name = 'Bad'");
  const std::vector<String> lines = Split(service.SendUpload(copy).At("error/details/0"), "\n");
  ASSERT_EQ(lines.size(), 51u);
  EXPECT_THAT(lines[49], HasSubstr(Id(58) + " of wells was refused: "));
  EXPECT_EQ(lines[50], "2 more were refused.");
}

TEST(FileSync, TakesNothingOfOtherOwnersAndNothingHiddenWhateverTheFileSays) {
  WellField data(kPerLayer);
  SyncedService service(data, {{"enableOwnershipBasedAccessControl", "true"}, {"allowGeometryUpdates", "false"}});
  FieldCopy copy = service.TakeOffline();
  const std::vector<String> before = copy.Rows("SELECT name, hex(shape) FROM wells");
  // Other belongs to ben, so its new name, its deleted photo and the photo planted on it must come
  // to nothing, and so must the new shape of Near, as the service allows no geometry updates. Mine
  // is the one edit that may pass.
  copy.Run(Format("UPDATE wells SET name = 'Taken' WHERE name = 'Other'; DELETE FROM wells_attachments WHERE name = "
                  "'Other.png';"
                  "UPDATE wells SET shape = %s WHERE name = 'Near';"
                  "INSERT INTO wells_attachments(parent_global_id, name, data) VALUES('%s', 'planted', x'00');",
                  ShapeLiteral(Point(8, 8), kTestReference), GlobalIdOf(data.wells, 2)) +
           AddWell(1, "Mine"));
  const int64_t bens = data.AddWell("Bens", 60, 1, 2, "ben");
  const path upload = copy.MakeUpload();
  // Writes things into the finished upload that the copy did not put there: a hidden column, a
  // creator and a date for Mine, an add and a delete under the id of Bens, a delete whose id is a
  // piece of SQL text, and another creator for Far.
  RunInFile(upload, Format(R"(
      ALTER TABLE T_WELLS_Inserts ADD COLUMN secret TEXT;
      UPDATE T_WELLS_Inserts SET secret = 'forged', creator = 'ben', created = '2001-01-01T00:00:00Z';
      INSERT INTO T_WELLS_Inserts(global_id, name, creator) VALUES('%1', 'Stolen', 'ada');
      INSERT INTO T_WELLS_Deletes VALUES(NULL, '%1'), (NULL, 'x'') OR (''1''=''1');
      INSERT INTO T_WELLS_Updates(global_id, creator, kelvo_changed) VALUES('%2', 'ben', '["creator"]');)",
                           GlobalIdOf(data.wells, bens), GlobalIdOf(data.wells, 4)));
  // The request is put together by hand so that the altered file is the one that is sent.
  const Answer answer =
      service.Request(copy, Format(R"("editsUploadFormat": "sqlite", "editsUploadId": "%s", "syncDirection": "upload")",
                                   service.Upload(upload)));
  copy.Apply(service.FileOf(answer));

  EXPECT_THAT(Rows(data.wells, "name, creator, secret"),
              ElementsAre("Near|ada|hushNear", "Other|ben|hushOther", "Unshown|ada|hushUnshown", "Far|ada|hushFar",
                          "Bens|ben|hushBens", "Mine|ada|null"));
  EXPECT_THAT(Rows(data.wells, "name", "created < TIMESTAMP '2002-01-01 00:00:00'"), IsEmpty());
  // One photo for each of the five wells other than Mine: Other.png is still there and the planted
  // one was not stored.
  EXPECT_THAT(data.Sql("SELECT count(*) FROM wells_attachments"), ElementsAre("5"));
  // An upload alone puts the copy right, too: no later download would.
  EXPECT_EQ(copy.Rows("SELECT name, hex(shape) FROM wells WHERE name <> 'Mine'"), before);
  EXPECT_THAT(copy.Rows("SELECT name FROM wells_attachments"), UnorderedElementsAre("Near.png", "Other.png"));
}

TEST(FileSync, GivesNobodyTheChangesOfRowsThatOnlyTheirOwnersMaySee) {
  WellField data;
  // This copy comes from a service without the rule about owners, so it already holds Other, which
  // is ben's. The second service then answers for the same replica with that rule in force.
  FieldCopy copy = SyncedService(data).TakeOffline();
  SyncedService service(data, OnlyOwnRows());
  data.AddWell("Bens", 5, 1, 2, "ben");
  data.AddWell("Adas", 6, 1, 2, "ada");
  Update(data.wells, 2, {{"name", "Bens too"}});
  const String download = service.BytesAt(service.FileOf(service.SendUpload(copy)));
  EXPECT_THAT(download, HasSubstr("photo of Adas"));
  // Neither the new well of ben nor the new name of Other may be in the bytes, although the server
  // has both changes on record since the copy was taken.
  EXPECT_THAT(download, testing::Not(HasSubstr("Bens")));
}

TEST(FileSync, NeverAnswersNoChangesForWhatCannotBeDone) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline(), other = service.TakeOffline();
  copy.Run(AddWell(1, "Mine"));
  const TempFolder folder;
  const path upload = copy.MakeUpload();
  const auto file = [&](std::string_view bytes) {
    WriteWholeFile(folder.Path() / "upload", bytes);
    return service.Upload(folder.Path() / "upload");
  };
  // Opens the upload as a file of its own and alters it with SQL. The result is still a readable
  // database but no longer describes itself correctly.
  const auto changed = [&](std::string_view sql) {
    const FieldCopy damaged(upload);
    damaged.Run(sql);
    return service.Upload(damaged.Path());
  };
  // The bytes serve for the truncated files in the list. The sound upload serves for the cases in
  // which the file is right and the request is not.
  const String bytes = service.BytesAt(upload), sound = service.Upload(upload);
  const struct {
    String id, more;
    const char* words;
  } cases[] = {
      {sound, R"(, "replicaServerGen": 0)", "missing history"},
      {sound, R"(, "replicaServerGen": 1000)", "missing history"},
      {sound, R"(, "replicaServerGen": 99999999999999)", "future"},
      {sound, R"(, "editsUploadFormat": "json")", "Parser error"},
      {"0123456789abcdef0123456789abcdef", "", "Parser error"},
      {file(""), "", "Failed to synchronize."},
      {file("no database, though long enough to have a head"), "", "Failed to synchronize."},
      {file(bytes.substr(0, bytes.size() / 2)), "", "Failed to synchronize."},
      {file(bytes.substr(0, bytes.size() - 100)), "", "Failed to synchronize."},
      {service.Upload(copy.Path()), "", "Send the delta"},
      {service.Upload(other.MakeUpload()), "", "another replica"},
      {changed("DELETE FROM gpkg_contents"), "", "does not list"},
      {changed("DELETE FROM kelvo_delta_table"), "", "does not list"},
  };
  // A case answered as if there were no changes would let Mine get lost in silence. An error
  // status and words that name the cause are therefore required, and the count at the end shows
  // that nothing was stored.
  for (const auto& [id, more, words] : cases) {
    const Answer answer =
        service.Request(copy, Format(R"("editsUploadFormat": "sqlite", "editsUploadId": "%s"%s)", id, more));
    EXPECT_GE(answer.status, 400) << words;
    EXPECT_THAT(answer.body, HasSubstr(words));
  }
  EXPECT_EQ(Rows(data.wells, "name").size(), 4u);
}

TEST(FileSync, InAVersionOfItsOwnMeetsDefaultOnlyWhenAskedAndWaitsForSessions) {
  WellField data;
  SyncedService service(data, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}});
  FieldCopy copy = service.TakeOffline();
  copy.Run("UPDATE wells SET a = 5 WHERE name = 'Near'");
  Update(data.wells, 1, {{"name", "Renamed"}});
  service.Synchronize(copy);
  // Without a reconcile the copy's version does not see the new name in the default one and keeps
  // its own state.
  EXPECT_EQ(copy.Value("SELECT name, a FROM wells"), "Near|5");
  service.Synchronize(copy, R"("reconcileBranchVersion": true)");
  // The reconcile brings the name from the default version and keeps a = 5 from the copy. The
  // default version itself still has a = 1, because nothing was posted.
  EXPECT_EQ(copy.Value("SELECT name, a FROM wells"), "Renamed|5");
  EXPECT_EQ(Rows(data.wells, "name, a").at(0), "Renamed|1");

  // Whoever reviews the version finds the conflict.
  copy.Run("UPDATE wells SET name = 'Mine' WHERE name = 'Renamed'");
  Update(data.wells, 1, {{"name", "Theirs"}});
  // Now both sides have changed the same field. The synchronisation goes through and leaves Mine
  // in the version, and the reconcile further down still returns true for the conflict.
  service.Synchronize(copy, R"("reconcileBranchVersion": true)");
  SetCaller({.user = "ada"});
  const ComPtr<IVersion> own =
      query<IVersion>(data.Get())->FindVersion(copy.Value("SELECT version FROM kelvo_replica"));
  EXPECT_THAT(Rows(query<IWorkspace>(own)->OpenTable("wells"), "name", "object_id = 1"), ElementsAre("Mine"));
  {
    EditGuard edit(query<IWorkspace>(own));
    edit.Start();
    EXPECT_TRUE(own->Reconcile(kDefaultVersionName, false, true));
  }
  const auto codeOf = [](const auto& work) { return Guarded([&] { work(); }); };
  // A replica still works in this version, so it can neither be deleted nor given to another
  // owner.
  EXPECT_EQ(codeOf([&] { own->Delete(); }), E_VERSION_IN_USE);
  EXPECT_EQ(codeOf([&] { own->SetOwner("ben"); }), E_VERSION_IN_USE);
  // With an editing session open in the version, even a request for a download alone has to report
  // a lock conflict.
  query<IBranchSessions>(own)->Start(NewGuid());
  query<IBranchSessions>(own)->StartSessionEditing();
  SetCaller({});
  EXPECT_EQ(service.Request(copy, R"("syncDirection": "download")").result, E_LOCK_CONFLICT);
}

// Asks for a replica that goes on from a file somebody else has taken offline. The copied
// replica's id and generation tell the server what the file holds. The file goes on naming the old
// replica until the caller writes the new id into kelvo_delta.
Answer Register(SyncedService& service, const FieldCopy& copied) {
  return service.CreateReplica(Format(R"("transportType": "kelvoTransportTypeEmbedded", "replicaOptions":
      {"registerExistingData": {"refReplicaId": "%s", "refReplicaServerGen": %d}})",
                                      copied.Id(), copied.Generation()));
}

TEST(FileSync, OfAFileThatAColleagueTakesOverGoesOnFromWhatItHolds) {
  // The flags say whether the leader reconciles with the default version, hands in edits of his
  // own, and has his version posted before the colleague takes the file over.
  for (const auto& [reconciles, handsIn, isPosted] : {std::tuple(true, false, false),
                                                      {false, false, false},
                                                      {false, true, false},
                                                      {true, true, false},
                                                      {true, true, true}}) {
    SCOPED_TRACE(Format("%d %d %d", reconciles, handsIn, isPosted));
    WellField data;
    SyncedService service(data, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}});
    FieldCopy leaders = service.TakeOffline();
    data.AddWell("Office", 5, 1, 2, "ada");
    if (handsIn) leaders.Run("UPDATE wells SET a = 7 WHERE name = 'Near'; INSERT INTO wells(name, b) VALUES('New', 2)");
    service.Synchronize(leaders, reconciles ? R"("reconcileBranchVersion": true)" : "");
    if (isPosted) {
      SetCaller({.user = "ada"});
      const auto own = query<IVersion>(data.Get())->FindVersion(leaders.Value("SELECT version FROM kelvo_replica"));
      own->Post(kDefaultVersionName);
      SetCaller({});
      service.Synchronize(leaders, R"("reconcileBranchVersion": true)");
    }
    // Added after the leader's last synchronisation, so the file does not hold it. The colleague's
    // replica has to start from the state of the file, and the row must not turn up in his copy or
    // his version.
    data.AddWell("Later", 6, 1, 2, "ada");

    service.caller = {.user = "ben"};
    const Answer made = Register(service, leaders);
    ASSERT_EQ(made.status, 200) << made.body;
    FieldCopy copy(leaders.Path());
    // Near goes from 1 to 11, or from 7 to 17 where the leader handed in his edit. New has no a
    // and stays null, as null + 10 is null.
    copy.Run(Format("UPDATE kelvo_delta SET replica = '%s'; UPDATE wells SET a = a + 10", made.At("replicaID")));
    const std::vector<String> edited = copy.Rows("SELECT name, a FROM wells ORDER BY name");
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_EQ(copy.Rows("SELECT name, a FROM wells ORDER BY name"), edited);
    SetCaller({.user = "ben"});
    const auto own = query<IVersion>(data.Get())->ListVersions({.owner = "ben"}).at(0);
    const auto wells = query<IWorkspace>(query<IVersion>(data.Get())->FindVersion(own.name))->OpenTable("wells");
    // The new version has to hold just what the file holds. Far has b = 2 as well but lies outside
    // the area, so the query leaves it out.
    EXPECT_THAT(Rows(wells, "name, a", "b = 2 AND name <> 'Far'"), testing::UnorderedElementsAreArray(edited));
    SetCaller({});
  }
}

TEST(FileSync, OfAFileThatAReaderTakesOverNeedsTheRowsOfDefault) {
  const WellField data;
  SyncedService service(data, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}});
  FieldCopy leaders = service.TakeOffline();
  const TestCaller leader = service.caller, reader{.user = "ben", .privileges = ""};
  service.caller = reader;
  // The leader's version has no edits of its own yet, so the file holds the rows of the default
  // version and can be taken over.
  EXPECT_EQ(Register(service, leaders).status, 200);
  service.caller = leader;
  leaders.Run("UPDATE wells SET a = 7 WHERE name = 'Near'");
  service.Synchronize(leaders);
  service.caller = reader;
  // Now the file has a = 7 for Near, which stands in the leader's version and not in the default
  // one, so the takeover is refused.
  EXPECT_THAT(Register(service, leaders).body, HasSubstr("Create a replica of your own"));
}

TEST(FileSync, OfACopyThatCannotGoOnHandsInItsWorkForANewOne) {
  const WellField data;
  SyncedService service(data, {{"syncBranchVersionCreationRule", "versionPerDownloadedMap"}});
  FieldCopy old = service.TakeOffline();
  old.Run("INSERT INTO wells(name, a, b) VALUES('Mine', 1, 2)");
  service.Synchronize(old);
  // The new replica does not start from the old one's version, so it lacks Mine, which was handed
  // in there.
  FieldCopy next = service.TakeOffline();
  old.Run(
      Format("UPDATE kelvo_delta SET replica = '%s'; UPDATE wells SET a = 5 WHERE name IN ('Mine', 'Near');"
             "DELETE FROM wells WHERE name = 'Other'",
             next.Id()));
  EXPECT_THAT(service.SendUpload(old).body, HasSubstr("older than the version of its replica"));

  // In the subquery, wells means the table of the new copy, as SQLite looks in the main database
  // before the attached ones. Mine is the row that the new copy lacks, and it goes over with its
  // id, so that the old file's edits can find it.
  next.Run("ATTACH " + QuoteText(old.Path().native()) + R"( AS old; INSERT INTO wells(global_id, name, a, b)
      SELECT global_id, name, a, b FROM old.wells WHERE global_id NOT IN (SELECT global_id FROM wells))");
  service.Synchronize(next);
  old.Run("UPDATE kelvo_delta SET direction = 0");
  EXPECT_EQ(old.Value("SELECT replica || direction FROM kelvo_delta"), next.Id() + "0");
  // The old file was refused above, but with its direction set to 0 and as an upload alone it is
  // accepted. The new copy then gets a = 5 for Near and the delete of Other from the server.
  EXPECT_THAT(service.Synchronize(old, R"("syncDirection": "upload")"), IsEmpty());
  service.Synchronize(next);
  EXPECT_THAT(next.Rows("SELECT name, a FROM wells ORDER BY name"), ElementsAre("Mine|5", "Near|5"));
}

TEST(FileSync, KeepsTwoLayersOfOneClassApart) {
  WellField data(Registration::VersionedWithArchiving);
  // One class is served twice: as layer 0 without the field secret for a = 1, and as layer 3 with
  // it for a = 0. In the file the second gets a table of its own, wells_3.
  SyncedService service(data, {}, "Query,Sync", R"({"layers": [
      {"id": 0, "source": "wells", "definition": "a = 1", "fields": [{"name": "secret", "visible": false}]},
      {"id": 3, "source": "wells", "definition": "a = 0"}]})");
  FieldCopy copy = service.TakeOffline();
  data.AddWell("One", 5, 1, 2, "ada");
  data.AddWell("Zero", 6, 0, 2, "ada");
  copy.Apply(service.FileOf(service.Request(copy, R"("syncDirection": "download")")));
  EXPECT_THAT(copy.Rows("SELECT name FROM wells"), ElementsAre("Near", "Unshown", "One"));
  EXPECT_THAT(copy.Rows("SELECT secret FROM wells_3"), ElementsAre("hushOther", "hushZero"));
  // One belongs to the layer that hides the field, so its value must not reach the file by way of
  // the other layer either.
  EXPECT_THAT(service.BytesAt(copy.Path()), testing::Not(HasSubstr("hushOne")));
}

TEST(FileSync, TakesRowsThatPassOnTheirUniqueValues) {
  TestGeodatabase data;
  const auto poles =
      data.Create(Class("poles").Points().Text("code").Indexed(true).Text("tag").Indexed(true).History(kPerLayer));
  // Adding 1 to the pointer skips the letter P, so the tags are "1", "2" and "3". Both columns
  // have a unique index.
  for (const char* code : {"P1", "P2", "P3"})
    Insert(poles, {{"code", code}, {"tag", code + 1}, {"shape", Point(1, 1)}});
  SyncedService service(data, {}, kOfflineCapabilities, R"({"layers": [{"id": 0, "source": "poles"}]})");
  FieldCopy copy = service.TakeOffline();
  // In the end P2 and P3 have changed places and a new row has taken P1 from a deleted one.
  // Written row by row, the exchange would break the unique index whichever came first, so the
  // values must be freed before they are given out again.
  copy.Run(Format(R"(DELETE FROM poles WHERE code = 'P1'; INSERT INTO poles(global_id, code) VALUES(%s, 'P1');
      UPDATE poles SET code = 'x' WHERE code = 'P2'; UPDATE poles SET code = 'P2' WHERE code = 'P3';
      UPDATE poles SET code = 'P3' WHERE code = 'x')",
                  Quoted(1)));
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(data.Sql("SELECT code, tag FROM poles ORDER BY object_id"), ElementsAre("P3|2", "P2|3", "P1|null"));

  Insert(poles, {{"code", "P4"}});
  // Row 3 wants P4, which a pole on the server already has, and row 2 wants the P2 that row 3
  // therefore keeps. One clash thus makes two refusals, and the codes stay as they were.
  copy.Run("UPDATE poles SET code = 'P4' WHERE code = 'P2'; UPDATE poles SET code = 'P2' WHERE code = 'P3'");
  EXPECT_THAT(service.Synchronize(copy), ElementsAre(HasSubstr("UNIQUE"), HasSubstr("UNIQUE")));
  EXPECT_THAT(Rows(poles, "code"), ElementsAre("P3", "P2", "P1", "P4"));
}

TEST(FileSync, APartThatTakesAUniqueValueOutlivesTheWholeThatItLeaves) {
  for (const Registration history : {kPerLayer, Registration::BranchVersioned}) {
    SCOPED_TRACE(static_cast<int>(history));
    TestGeodatabase data;
    const auto houses = data.Create(Class("houses").Text("name").History(history));
    const auto rooms =
        data.Create(Class("rooms").Add("house", FieldType::GUID).Text("door").Indexed(true).History(history));
    data.Relate("house_rooms", houses, rooms, "house", true);
    for (const char* name : {"Old", "New"}) Insert(houses, {{"name", name}});
    // Door 1 belongs to Old, the three others to New.
    for (const char* door : {"1", "2", "3", "4"})
      Insert(rooms, {{"house", GlobalIdOf(houses, *door == '1' ? 1 : 2)}, {"door", door}});
    SyncedService service(data, {}, kOfflineCapabilities, R"({"tables": [{"id": 0, "source": "houses"},
        {"id": 3, "source": "rooms"}]})");
    FieldCopy copy =
        service.TakeOffline(R"("layerQueries": {"0": {"queryOption": "all"}, "3": {"queryOption": "all"}})");
    // Rooms 1 and 2 exchange their doors, so each waits for the other's value. Room 1 must also
    // have moved to New before Old is deleted, since the parts of a house go with it.
    copy.Run(R"(UPDATE rooms SET door = 'x' WHERE door = '1'; UPDATE rooms SET door = '1' WHERE door = '2';
        UPDATE rooms SET door = '2', house = (SELECT global_id FROM houses WHERE name = 'New') WHERE door = 'x';
        DELETE FROM houses WHERE name = 'Old')");
    EXPECT_THAT(service.Synchronize(copy), IsEmpty());
    EXPECT_THAT(Rows(rooms, "object_id, door"), UnorderedElementsAre("1|2", "2|1", "3|3", "4|4"));

    // Where one refusal undoes all, it alone is named, and not the rows that wait for it.
    Insert(rooms, {{"door", "5"}});
    // Room 1 asks for door 5, which the server's new room has. Room 2 waits for the 2 of room 1,
    // and room 3 for the 1 of room 2. Room 1 is the cause, and the others merely depend on it.
    copy.Run(
        "UPDATE rooms SET door = 'x' WHERE door = '1'; UPDATE rooms SET door = '5' WHERE door = '2';"
        "UPDATE rooms SET door = '2' WHERE door = 'x'; UPDATE rooms SET door = '1' WHERE door = '3'");
    const Answer answer = service.SendUpload(copy);
    if (history == Registration::BranchVersioned) {
      EXPECT_EQ(answer.At("error/infos/*/objectGUID"), GlobalIdOf(rooms, 1));
    }
    // No door has changed under either history, whether the rows were refused one by one or the
    // upload was undone as a whole.
    EXPECT_THAT(Rows(rooms, "object_id, door"), UnorderedElementsAre("1|2", "2|1", "3|3", "4|4", "5|5"));
  }
}

TEST(FileSync, APartThatLosesUnitsOutlivesTheWholeThatItLeaves) {
  TestGeodatabase data;
  const auto stations = data.Create(Class("stations").Text("name").History(kPerLayer));
  const auto meters = data.Create(
      Class("meters").Add("station", FieldType::GUID).Integer("FIRSTUNIT").Integer("LASTUNIT").History(kPerLayer));
  data.Relate("station_meters", stations, meters, "station", true);
  for (const char* name : {"Old", "New"}) Insert(stations, {{"name", name}});
  Insert(meters, {{"station", GlobalIdOf(stations, 1)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 3}});
  SyncedService service(data, {}, kOfflineCapabilities, R"({"tables": [{"id": 0, "source": "stations"},
      {"id": 3, "source": "meters"}]})");
  FieldCopy copy = service.TakeOffline(R"("layerQueries": {"0": {"queryOption": "all"}, "3": {"queryOption": "all"}})");
  // The meter shrinks from units 1 to 3 to units 1 to 2 and changes its station in the same upload
  // that deletes the old one. It has to be moved before that delete, or it would go with Old.
  copy.Run(R"(UPDATE meters SET LASTUNIT = 2, station = (SELECT global_id FROM stations WHERE name = 'New');
      DELETE FROM stations WHERE name = 'Old')");
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(Rows(meters, "station, LASTUNIT"), ElementsAre(GlobalIdOf(stations, 2) + "|2"));
}

TEST(FileSync, CarriesThePairsOfRelationshipsAndEveryTypeOfValue) {
  TestGeodatabase data;
  const auto history = Registration::BranchVersioned;
  const auto roads = data.Create(Class("roads")
                                     .Lines()
                                     .Measures()
                                     .Date("built")
                                     .Add("day", FieldType::DateOnly)
                                     .Add("hour", FieldType::TimeOnly)
                                     .Add("stamp", FieldType::TimestampOffset)
                                     .Add("width", FieldType::Single)
                                     .Add("big", FieldType::BigInteger)
                                     .Add("plan", FieldType::Blob)
                                     .Add("twin", FieldType::GUID)
                                     .Text("the \"name\"")
                                     .History(history));
  const auto crews = data.Create(Class("crews").Text("name").History(history));
  data->CreateRelationshipClass(
      "care",
      {.origin = roads->Id(), .destination = crews->Id(), .cardinality = Cardinality::ManyToMany, .byGlobalId = true});
  Insert(crews, {{"global_id", Id(9)}, {"name", "North"}});
  SyncedService service(
      data, {}, kOfflineCapabilities,
      R"({"layers": [{"id": 0, "source": "roads"}], "tables": [{"id": 3, "source": "crews"}, {"id": 4, "source": "care"}]})");
  // The query names the roads alone, yet the receiver is later expected to have the crew and the
  // pair as well, so these have to come along through the relationship.
  const char* const all = R"("layerQueries": {"0": {"queryOption": "all"}})";
  FieldCopy sender = service.TakeOffline(all), receiver = service.TakeOffline(all);
  // The big number is 2 to the power of 53 plus 1, which a double cannot hold: it would come back
  // as 9007199254740992. The twin is written in lower case and without braces, to see that both
  // copies agree on its form afterwards.
  sender.Run(
      Format(R"(INSERT INTO roads(global_id, shape, built, day, hour, stamp, width, big, plan, twin, "the ""name""")
      VALUES(%1, %3, '2020-05-01T13:45:00.250Z', '2020-05-02', '13:45:10', '2020-05-01T13:45:00+02:00', 2.5,
             9007199254740993, x'00FF', lower(trim(%2, '{}')), 'O''Neill');
      INSERT INTO care(origin_id, destination_id) VALUES(%1, %2))",
             Quoted(1), Quoted(9), ShapeLiteral(Line({{0, 0}, {3, 4}}), kTestReference)));
  EXPECT_THAT(service.Synchronize(sender), IsEmpty());
  service.Synchronize(receiver);
  const char* const values =
      R"(SELECT built, day, hour, stamp, width, big, hex(plan), twin, "the ""name""" FROM roads)";
  EXPECT_EQ(receiver.Rows(values), sender.Rows(values));
  // The line from 0,0 to 3,4 has the length 5, although the sender's statement gives none. The
  // joins find the crew in the receiver through the pair that the sender added.
  EXPECT_THAT(receiver.Rows("SELECT shape_length, big, name FROM roads r, care, crews c WHERE origin_id = r.global_id "
                            "AND destination_id = c.global_id"),
              ElementsAre("5.0|9007199254740993|North"));

  // Now the other way round: a deleted pair and a shape set to null are changes too and have to
  // reach the sender.
  receiver.Run("DELETE FROM care; UPDATE roads SET shape = NULL");
  service.Synchronize(receiver);
  service.Synchronize(sender);
  EXPECT_THAT(sender.Rows("SELECT shape, (SELECT count(*) FROM care) FROM roads"), ElementsAre("null|0"));
}

TEST(FileSync, ACopyFromBeforeThatLacksTheTableOfARelationshipGoesOn) {
  const PlannedGeodatabase data(R"({"history": "branches",
    "tables": [{"name": "plots", "fields": [{"name": "name", "type": "String"}]}, {"name": "owners"}],
    "relationships": [{"name": "titles", "origin": "plots", "destination": "owners", "cardinality": "ManyToMany"}]})");
  const auto plots = data.Open("plots"), titles = data.Open("titles");
  const int64_t first = Insert(plots, {{"name", "First"}});
  SyncedService service(data, {}, kOfflineCapabilities,
                        R"({"tables": [{"id": 0, "source": "plots"}, {"id": 3, "source": "titles"}]})");
  FieldCopy copy = service.TakeOffline(R"("geometry": null, "layerQueries": {"0": {"queryOption": "all"}})");
  // Puts the file into the state of one taken without the table for the pairs, and the next
  // statement does the same for the server's facts about the replica.
  copy.Run("DROP TABLE titles; DELETE FROM kelvo_delta_table WHERE name = 'TITLES'");
  data.Sql("UPDATE kelvo_replica SET facts = json_remove(facts, '$.hasPairsOfOneSide')");
  // The names of the two key columns are read from the relationship, so the pair below can be
  // inserted without assuming them.
  const RelationshipInfo keys = query<IRelationshipClass>(titles)->Relationship();
  Insert(titles,
         {{keys.originForeignKey, ValueOf(plots, first, "global_id")},
          {keys.destinationForeignKey, ValueOf(data.Open("owners"), Insert(data.Open("owners"), {}), "global_id")}});
  Insert(plots, {{"name", "Second"}});
  // The server now has a new pair that this copy cannot store. The download must leave it at that
  // and still bring the plot Second.
  copy.Apply(service.FileOf(service.Request(copy, R"("syncDirection": "download")")));
  EXPECT_THAT(copy.Rows("SELECT name FROM plots"), ElementsAre("First", "Second"));
}

}  // namespace
}  // namespace kelvo::test
