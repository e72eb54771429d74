/*
 * Runs workspaces through real files in temporary folders: creating, opening, sealing, reading
 * past states and editing in units of work. Failures are checked as error codes, which Guarded
 * makes from what its lambda throws. TestGeodatabase gives a geodatabase with a file of its own;
 * changes go through the object interfaces, and town.Sql looks at or alters the same file from
 * outside the unit under test. The fixture at the end shares one class and one unit of work among
 * its tests, where Start must come before operations and Stop(true) saves.
 */
#include "geodatabase/workspace.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/deadline.h"
#include "com/error_info.h"
#include "geodatabase/store/store.h"
#include "geodatabase/work.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Gives bare file names without their folder, so that a test can compare the whole content of a
// folder and notice a stray file.
std::vector<String> NamesIn(const path& folder) {
  const std::vector<path> entries = ListFolder(folder);
  std::vector<String> names;
  for (const path& entry : entries) names.push_back(entry.filename());
  return names;
}

TEST(WorkspaceTest, OpeningMakesNothingAndCreatingOverwritesNothing) {
  const TempFolder folder;
  const String text = folder.Path() / "text.gpkg";
  WriteWholeFile(text, "This is no database, and is long enough to be taken for a damaged one.");
  EXPECT_EQ(Guarded([&] { OpenWorkspace(kGeoPackageFactory, (folder.Path() / "missing.gpkg").native()); }), E_DATABASE);
  EXPECT_EQ(Guarded([&] { OpenWorkspace(kGeoPackageFactory, text); }), E_DATABASE);
  EXPECT_EQ(Guarded([&] { CreateWorkspace(kGeoPackageFactory, text); }), E_DATABASE);
  // The exact list also proves that the failed opening left no empty missing.gpkg behind, which
  // SQLite would make if opened with leave to create.
  EXPECT_THAT(NamesIn(folder.Path()), ElementsAre("text.gpkg"));
  const String content = ReadWholeFile(text);
  EXPECT_THAT(content, HasSubstr("no database"));
}

TEST(WorkspaceTest, ASealedFolderHoldsOneFileAndOpensByItsPath) {
  const TempFolder folder;
  // The semicolon must stay part of the path and not be taken for a separator.
  const path place = folder.Path() / "a;b.gdb";
  ComPtr<IWorkspace> workspace = CreateWorkspace(kFolderGeodatabaseFactory, place.native());
  ComPtr<ITable> wells = workspace->CreateClass(Class("wells").Text("name").info, nullptr);
  Insert(wells, {{"name", "last"}});
  workspace->Seal();
  EXPECT_EQ(NamesIn(place).size(), 1u);
  // A table taken before sealing is of no use afterwards, so the workspace has to be opened again
  // to read the row.
  EXPECT_EQ(Guarded([&] { wells->Count(); }), E_DATABASE);

  // The null GUID names no factory, so the kind of geodatabase has to be found from the path
  // alone; the next line checks which one was found.
  workspace = OpenWorkspace(kNullGuid, place.native());
  EXPECT_EQ(workspace->Factory(), kFolderGeodatabaseFactory);
  wells = workspace->OpenTable("wells");
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("last"));
}

TEST(WorkspaceTest, AScratchFileIsWholeOnceItIsSealed) {
  const TempFolder folder;
  const String place = folder.Path() / "scratch.gpkg";
  const ComPtr<IWorkspace> scratch = CreateScratchWorkspace(kGeoPackageFactory, place);
  const ComPtr<ITable> wells = scratch->CreateClass(Class("wells").Text("name").info, nullptr);
  Insert(wells, {{"name", "kept"}});
  scratch->Seal();
  // Reading from a copy shows that the row is in the file as soon as Seal has returned, while the
  // scratch workspace still exists.
  EXPECT_THAT(Rows(TestGeodatabase::CopyOf(place).Open("wells"), "name"), ElementsAre("kept"));
}

TEST(WorkspaceTest, AFileThatMayNotBeWrittenIsReadAsItIs) {
  const TempFolder folder;
  // In an SQLite URI the question mark starts the parameters, the hash a fragment, and %41 stands
  // for the letter A. A path put into a URI without escaping would open another file.
  const path file = folder.Path() / "fixed?#%41.gpkg";
  {
    TestGeodatabase town;
    Insert(town.Create(Class("wells").Text("name")), {{"name", "a"}});
    // Moves the pages of the write-ahead log into the main file. Without it the copy of that one
    // file could lack the row.
    town.Sql("PRAGMA wal_checkpoint(TRUNCATE)");
    CopyFileTo(town.Path(), file);
  }
  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  const ComPtr<IWorkspace> workspace = OpenWorkspace(kGeoPackageFactory, file.native());
  // A workspace that cannot write offers no unit of work at all, so callers can ask for the
  // interface before they try to edit.
  EXPECT_FALSE(query<IUnitOfWork>(workspace));
  const ComPtr<ITable> wells = workspace->OpenTable("wells");
  const ComPtr<IRow> row = wells->GetRow(1);
  EXPECT_EQ(Guarded([&] { row->Delete(); }), E_NO_PERMISSION);
  // Reading must not leave a log or shared memory file next to the database, although the folder
  // itself can be written.
  EXPECT_THAT(NamesIn(folder.Path()), ElementsAre("fixed?#%41.gpkg"));
}

TEST(WorkspaceTest, OneObjectStandsForADatasetInAState) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Points());
  const auto notes = town.Create(Class("notes"));
  // A qualified name in other letter case leads to the very object that Create returned.
  EXPECT_TRUE(SameObject(town.Open("town.owner.WELLS"), wells));
  EXPECT_FALSE(query<IFeatureClass>(notes));
  // A name that exists with another type is told apart from a name that does not exist:
  // E_DATASET_TYPE here, E_NOT_FOUND below.
  EXPECT_EQ(Guarded([&] { town->OpenDataset(DatasetType::FeatureClass, "notes"); }), E_DATASET_TYPE);
  EXPECT_EQ(Guarded([&] { town->OpenDataset(DatasetType::FeatureClass, "nothing"); }), E_NOT_FOUND);

  // Another state is another workspace object, without editing. Going back from it to state {0, 0}
  // gives the first object again, not a second one for the same state.
  const ComPtr<IWorkspace> past = town->At({0, 5000});
  EXPECT_TRUE(SameObject(past->At({0, 0}), town.Get()));
  EXPECT_FALSE(query<IUnitOfWork>(past));
  const ComPtr<ITable> earlier = past->OpenTable("wells");
  EXPECT_FALSE(SameObject(earlier, wells));
  // SameObject compares identity, which differs between states; IsSame asks whether both stand for
  // the same dataset, whatever the state.
  EXPECT_TRUE(earlier->IsSame(wells));
  EXPECT_FALSE(earlier->IsSame(notes));

  notes->Delete();
  // The name is free again after the deletion, but the new class gets a new object. The old one
  // must not come alive through the name: its Count still fails.
  EXPECT_FALSE(SameObject(town.Create(Class("notes")), notes));
  EXPECT_EQ(Guarded([&] { notes->Count(); }), E_NOT_FOUND);
}

TEST(WorkspaceTest, ARowMadeBeforeAnotherConnectionChangedTheClassIsStored) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Text("name"));
  const ComPtr<IRow> row = wells->CreateRow();
  row->PutValue(row->GetFields().Find("name"), "early");
  // The row was laid out before this column existed. Store has to cope with the newer table and
  // leave the unknown column null.
  town.Sql("ALTER TABLE wells ADD COLUMN depth MEDIUMINT");
  row->Store();
  EXPECT_THAT(Rows(wells, "name, depth"), ElementsAre("early|null"));
}

TEST(WorkspaceTest, CountsTheConnectionsOfTheThread) {
  // The count belongs to the thread, so a fresh thread starts without the connections of other
  // tests. Of its two geodatabases one has lost its file, which gives one down and one available.
  std::thread([] {
    TestGeodatabase kept, lost;
    std::filesystem::remove(lost.Path());
    int32_t down = 0, available = 0;
    CountConnections(&down, &available);
    EXPECT_EQ(std::pair(down, available), std::pair(1, 1));
  }).join();
}

// The members are initialised in the order of declaration, so town must stay first: the class is
// created in it and the unit of work is asked from its workspace.
class UnitOfWorkTest : public ::testing::Test {
 protected:
  TestGeodatabase town;
  ComPtr<ITable> wells = town.Create(Class("wells").Text("name"));
  ComPtr<IUnitOfWork> work = query<IUnitOfWork>(town.Get());
};

TEST_F(UnitOfWorkTest, OperationsAreUndoneAloneAndTheRestIsSeenOnlyWhenSaved) {
  EXPECT_EQ(Guarded([&] { work->StartOperation(); }), E_NOT_EDITING);
  work->Start();
  EXPECT_EQ(Guarded([&] { work->Start(); }), E_UNEXPECTED);
  work->StartOperation();
  Insert(wells, {{"name", "kept"}});
  work->StopOperation();
  work->StartOperation();
  Insert(wells, {{"name", "undone"}});
  town.Create(Class("undone"));
  // Undoes the row and the class made since the second StartOperation, while the operation that
  // was stopped before stays in the unit.
  work->AbortOperation();
  EXPECT_EQ(Guarded([&] { work->AbortOperation(); }), E_NOT_EDITING);

  EXPECT_EQ(Guarded([&] { town->OpenTable("undone"); }), E_NOT_FOUND);
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("kept"));
  // The class reads its own unsaved row, but this query sees what is saved, so it finds nothing
  // until Stop(true).
  EXPECT_THAT(town.Sql("SELECT name FROM wells"), IsEmpty());
  work->Stop(true);
  EXPECT_THAT(town.Sql("SELECT name FROM wells"), ElementsAre("kept"));
  // Stopping when no unit is open is no error.
  work->Stop(true);
}

TEST_F(UnitOfWorkTest, AGuardUndoesAndLeavesTheReason) {
  {
    // The guard leaves its scope without having saved, and that undoes the insertion.
    EditGuard guard(town.Get());
    guard.Start();
    Insert(wells, {{"name", "undone"}});
    // Sets an error before the guard undoes its work. The undoing must not replace that text, or
    // the caller would lose the cause of the failure.
    Ignore(Refuse(E_FAIL, "the reason"));
  }
  EXPECT_THAT(Explain(E_FAIL), HasSubstr("the reason"));
  EXPECT_FALSE(work->IsOpen());
  EXPECT_THAT(Rows(wells, "name"), IsEmpty());
}

TEST_F(UnitOfWorkTest, NothingIsSavedAfterSqliteHasUndoneTheTransaction) {
  // RAISE(ROLLBACK) makes SQLite end the whole transaction, not just the statement, behind the
  // back of the unit of work.
  town.Sql(
      "CREATE TRIGGER fatal BEFORE INSERT ON wells WHEN NEW.name = 'fatal' BEGIN SELECT RAISE(ROLLBACK, 'no'); END");
  work->Start();
  Insert(wells, {{"name", "before"}});
  EXPECT_ANY_THROW(Insert(wells, {{"name", "fatal"}}));
  // With the transaction gone, SQLite would commit this row by itself. The unit must refuse it,
  // since the row before it is already lost.
  EXPECT_ANY_THROW(Insert(wells, {{"name", "after"}}));
  // Saving reports the failure and still closes the unit, so that the next insertion stands alone
  // and is kept.
  EXPECT_EQ(Guarded([&] { work->Stop(true); }), E_DATABASE);
  EXPECT_FALSE(work->IsOpen());
  Insert(wells, {{"name", "later"}});
  EXPECT_THAT(town.Sql("SELECT name FROM wells"), ElementsAre("later"));
}

TEST_F(UnitOfWorkTest, AFullDiskFailsTheUnitAndLeavesTheFileFitForTheNext) {
  const auto notes = town.Create(Class("notes").Text("text").History(Registration::ArchivingOnly));
  SqliteConnection& connection = town->GetStore().Connection();
  // SQLite raises the limit to what the file has.
  connection.Execute("PRAGMA max_page_count = 1");
  {
    EditGuard guard(town.Get());
    guard.Start();
    Insert(notes, {{"text", "fits"}});
    const ComPtr<IRow> row = notes->CreateRow();
    // One mebibyte of text needs new pages, which the limit forbids, while the short row before it
    // finds room in the pages the file already has.
    row->PutValue(row->GetFields().Find("text"), String(1 << 20, 'x'));
    EXPECT_EQ(Guarded([&] { row->Store(); }), E_DATABASE);
    EXPECT_THAT(ErrorInfoText(*TakeErrorInfo()), HasSubstr("full"));
  }
  // The limit still holds, but the guard has undone the unit, so a short row can be stored again
  // and "fits" is gone.
  Insert(notes, {{"text", "later"}});
  EXPECT_THAT(town.Sql("SELECT text FROM notes"), ElementsAre("later"));
  EXPECT_THAT(town.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
}

TEST_F(UnitOfWorkTest, ALockThatAnotherProgramKeepsIsToldAndLeavesNothingOpen) {
  const DeadlineScope limits({.lockMilliseconds = 50});
  SqliteConnection other;
  other.Open(town.Path(), SqliteOpen::readWrite);
  // Takes the write lock at once, without having to change anything.
  other.Execute("BEGIN IMMEDIATE");
  EXPECT_EQ(Guarded([&] { work->Start(); }), E_DATA_LOCKED);
  EXPECT_FALSE(work->IsOpen());
  // Closing ends the other transaction and frees the lock. The insertion then works only if the
  // failed Start left nothing open.
  other.Close();
  EXPECT_NO_THROW(Insert(wells, {}));
}

TEST_F(UnitOfWorkTest, WritersOfSeveralThreadsWaitForEachOther) {
  std::vector<std::jthread> writers;
  for (int i = 0; i < 4; ++i) {
    writers.emplace_back([&] {
      for (int round = 0; round < 10; ++round) {
        const ComPtr<ITable> own = town.Connect()->OpenTable("wells");
        EXPECT_NO_THROW(Insert(own, {}));
      }
    });
  }
  // Destroying a jthread joins it, so the counts below come after the last write: 4 threads with
  // 10 rows give 40.
  writers.clear();
  EXPECT_EQ(wells->EstimateCount(), 40);
  EXPECT_EQ(Rows(wells, "object_id").size(), 40u);
}

}  // namespace
}  // namespace kelvo::test
