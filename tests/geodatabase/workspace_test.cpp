#include "geodatabase/workspace.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/deadline.h"
#include "com/error_info.h"
#include "geodatabase/store/workspace_object.h"
#include "geodatabase/work.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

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
  ComPtr<IWorkspace> workspace;
  EXPECT_EQ(OpenWorkspace(kGeoPackageFactory, (folder.Path() / "missing.gpkg").native(), workspace.Out()), E_DATABASE);
  EXPECT_EQ(OpenWorkspace(kGeoPackageFactory, text, workspace.Out()), E_DATABASE);
  EXPECT_EQ(CreateWorkspace(kGeoPackageFactory, text, workspace.Out()), E_DATABASE);
  EXPECT_THAT(NamesIn(folder.Path()), ElementsAre("text.gpkg"));
  const String content = ReadWholeFile(text);
  EXPECT_THAT(content, HasSubstr("no database"));
}

TEST(WorkspaceTest, ASealedFolderHoldsOneFileAndOpensByItsPath) {
  const TempFolder folder;
  const path place = folder.Path() / "a;b.gdb";
  ComPtr<IWorkspace> workspace;
  ASSERT_OK(CreateWorkspace(kFolderGeodatabaseFactory, place.native(), workspace.Out()));
  ComPtr<ITable> wells;
  ASSERT_OK(workspace->CreateClass(Class("wells").Text("name").info, nullptr, wells.Out()));
  Insert(wells, {{"name", "last"}});
  ASSERT_OK(workspace->Seal());
  EXPECT_EQ(NamesIn(place).size(), 1u);
  int64_t count = 0;
  EXPECT_EQ(wells->Count(nullptr, &count), E_DATABASE);

  ASSERT_OK(OpenWorkspace(kNullGuid, place.native(), workspace.Out()));
  EXPECT_EQ(workspace->Factory(), kFolderGeodatabaseFactory);
  ASSERT_OK(workspace->OpenTable("wells", wells.Out()));
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("last"));
}

TEST(WorkspaceTest, AScratchFileIsWholeOnceItIsSealed) {
  const TempFolder folder;
  const String place = folder.Path() / "scratch.gpkg";
  ComPtr<IWorkspace> scratch;
  ComPtr<ITable> wells;
  ASSERT_OK(CreateScratchWorkspace(kGeoPackageFactory, place, scratch.Out()));
  ASSERT_OK(scratch->CreateClass(Class("wells").Text("name").info, nullptr, wells.Out()));
  Insert(wells, {{"name", "kept"}});
  ASSERT_OK(scratch->Seal());
  EXPECT_THAT(Rows(TestGeodatabase::CopyOf(place).Open("wells"), "name"), ElementsAre("kept"));
}

TEST(WorkspaceTest, AFileThatMayNotBeWrittenIsReadAsItIs) {
  const TempFolder folder;
  const path file = folder.Path() / "fixed?#%41.gpkg";
  {
    TestGeodatabase town;
    Insert(town.Create(Class("wells").Text("name")), {{"name", "a"}});
    town.Sql("PRAGMA wal_checkpoint(TRUNCATE)");
    CopyFileTo(town.Path(), file);
  }
  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  ComPtr<IWorkspace> workspace;
  ASSERT_OK(OpenWorkspace(kGeoPackageFactory, file.native(), workspace.Out()));
  EXPECT_FALSE(query<IUnitOfWork>(workspace));
  ComPtr<ITable> wells;
  ASSERT_OK(workspace->OpenTable("wells", wells.Out()));
  ComPtr<IRow> row;
  ASSERT_OK(wells->GetRow(1, row.Out()));
  EXPECT_EQ(row->Delete(), E_NO_PERMISSION);
  EXPECT_THAT(NamesIn(folder.Path()), ElementsAre("fixed?#%41.gpkg"));
}

TEST(WorkspaceTest, OneObjectStandsForADatasetInAState) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Points());
  const auto notes = town.Create(Class("notes"));
  EXPECT_TRUE(SameObject(town.Open("town.owner.WELLS"), wells));
  EXPECT_FALSE(query<IFeatureClass>(notes));
  ComPtr<IFeatureClass> features;
  EXPECT_EQ(town->OpenFeatureClass("notes", features.Out()), E_DATASET_TYPE);
  EXPECT_EQ(town->OpenFeatureClass("nothing", features.Out()), E_NOT_FOUND);

  ComPtr<IWorkspace> past, again;
  ASSERT_OK(town->At({0, 5000}, past.Out()));
  ASSERT_OK(past->At({0, 0}, again.Out()));
  EXPECT_TRUE(SameObject(again, town.Get()));
  EXPECT_FALSE(query<IUnitOfWork>(past));
  ComPtr<ITable> earlier;
  ASSERT_OK(past->OpenTable("wells", earlier.Out()));
  EXPECT_FALSE(SameObject(earlier, wells));
  EXPECT_TRUE(earlier->IsSame(wells));
  EXPECT_FALSE(earlier->IsSame(notes));

  ASSERT_OK(notes->Delete());
  EXPECT_FALSE(SameObject(town.Create(Class("notes")), notes));
  int64_t count = 0;
  EXPECT_EQ(notes->Count(nullptr, &count), E_NOT_FOUND);
}

TEST(WorkspaceTest, ARowMadeBeforeAnotherConnectionChangedTheClassIsStored) {
  TestGeodatabase town;
  const auto wells = town.Create(Class("wells").Text("name"));
  ComPtr<IRow> row;
  ASSERT_OK(wells->CreateRow(row.Out()));
  ASSERT_OK(row->PutValue(row->GetFields().Find("name"), "early"));
  town.Sql("ALTER TABLE wells ADD COLUMN depth MEDIUMINT");
  ASSERT_OK(row->Store());
  EXPECT_THAT(Rows(wells, "name, depth"), ElementsAre("early|null"));
}

TEST(WorkspaceTest, CountsTheConnectionsOfTheThread) {
  std::thread([] {
    TestGeodatabase kept, lost;
    std::filesystem::remove(lost.Path());
    int32_t down = 0, available = 0;
    CountConnections(&down, &available);
    EXPECT_EQ(std::pair(down, available), std::pair(1, 1));
  }).join();
}

class UnitOfWorkTest : public ::testing::Test {
 protected:
  TestGeodatabase town;
  ComPtr<ITable> wells = town.Create(Class("wells").Text("name"));
  ComPtr<IUnitOfWork> work = query<IUnitOfWork>(town.Get());
};

TEST_F(UnitOfWorkTest, OperationsAreUndoneAloneAndTheRestIsSeenOnlyWhenSaved) {
  EXPECT_EQ(work->StartOperation(), E_NOT_EDITING);
  ASSERT_OK(work->Start());
  EXPECT_EQ(work->Start(), E_UNEXPECTED);
  ASSERT_OK(work->StartOperation());
  Insert(wells, {{"name", "kept"}});
  ASSERT_OK(work->StopOperation());
  ASSERT_OK(work->StartOperation());
  Insert(wells, {{"name", "undone"}});
  town.Create(Class("undone"));
  ASSERT_OK(work->AbortOperation());
  EXPECT_EQ(work->AbortOperation(), E_NOT_EDITING);

  ComPtr<ITable> undone;
  EXPECT_EQ(town->OpenTable("undone", undone.Out()), E_NOT_FOUND);
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("kept"));
  EXPECT_THAT(town.Sql("SELECT name FROM wells"), IsEmpty());
  ASSERT_OK(work->Stop(true));
  EXPECT_THAT(town.Sql("SELECT name FROM wells"), ElementsAre("kept"));
  EXPECT_OK(work->Stop(true));
}

TEST_F(UnitOfWorkTest, AGuardUndoesAndLeavesTheReason) {
  {
    EditGuard guard(town.Get());
    ASSERT_OK(guard.Start());
    Insert(wells, {{"name", "undone"}});
    Ignore(Refuse(E_FAIL, "the reason"));
  }
  EXPECT_THAT(Explain(E_FAIL), HasSubstr("the reason"));
  EXPECT_FALSE(work->IsOpen());
  EXPECT_THAT(Rows(wells, "name"), IsEmpty());
}

TEST_F(UnitOfWorkTest, NothingIsSavedAfterSqliteHasUndoneTheTransaction) {
  town.Sql(
      "CREATE TRIGGER fatal BEFORE INSERT ON wells WHEN NEW.name = 'fatal' BEGIN SELECT RAISE(ROLLBACK, 'no'); END");
  ASSERT_OK(work->Start());
  Insert(wells, {{"name", "before"}});
  EXPECT_ANY_THROW(Insert(wells, {{"name", "fatal"}}));
  EXPECT_ANY_THROW(Insert(wells, {{"name", "after"}}));
  EXPECT_EQ(work->Stop(true), E_DATABASE);
  EXPECT_FALSE(work->IsOpen());
  Insert(wells, {{"name", "later"}});
  EXPECT_THAT(town.Sql("SELECT name FROM wells"), ElementsAre("later"));
}

TEST_F(UnitOfWorkTest, AFullDiskFailsTheUnitAndLeavesTheFileFitForTheNext) {
  const auto notes = town.Create(Class("notes").Text("text").History(Registration::ArchivingOnly));
  SqliteConnection& connection = Workspace::From(town.Get())->GetStore().Connection();
  // SQLite raises the limit to what the file has.
  ASSERT_OK(connection.Execute("PRAGMA max_page_count = 1"));
  {
    EditGuard guard(town.Get());
    ASSERT_OK(guard.Start());
    Insert(notes, {{"text", "fits"}});
    ComPtr<IRow> row;
    Must(notes->CreateRow(row.Out()));
    Must(row->PutValue(row->GetFields().Find("text"), String(1 << 20, 'x')));
    EXPECT_EQ(row->Store(), E_DATABASE);
    EXPECT_THAT(ErrorInfoText(*TakeErrorInfo()), HasSubstr("full"));
  }
  Insert(notes, {{"text", "later"}});
  EXPECT_THAT(town.Sql("SELECT text FROM notes"), ElementsAre("later"));
  EXPECT_THAT(town.Sql("PRAGMA integrity_check"), ElementsAre("ok"));
}

TEST_F(UnitOfWorkTest, ALockThatAnotherProgramKeepsIsToldAndLeavesNothingOpen) {
  const DeadlineScope limits({.lockMilliseconds = 50});
  SqliteConnection other;
  ASSERT_OK(other.Open(town.Path(), SqliteOpen::readWrite));
  ASSERT_OK(other.Execute("BEGIN IMMEDIATE"));
  EXPECT_EQ(work->Start(), E_DATA_LOCKED);
  EXPECT_FALSE(work->IsOpen());
  other.Close();
  EXPECT_NO_THROW(Insert(wells, {}));
}

TEST_F(UnitOfWorkTest, WritersOfSeveralThreadsWaitForEachOther) {
  std::vector<std::jthread> writers;
  for (int i = 0; i < 4; ++i) {
    writers.emplace_back([&] {
      for (int round = 0; round < 10; ++round) {
        ComPtr<ITable> own;
        ASSERT_OK(town.Connect()->OpenTable("wells", own.Out()));
        EXPECT_NO_THROW(Insert(own, {}));
      }
    });
  }
  writers.clear();
  int64_t rows = 0;
  ASSERT_OK(wells->Estimate(&rows, nullptr));
  EXPECT_EQ(rows, 40);
  EXPECT_EQ(Rows(wells, "object_id").size(), 40u);
}

}  // namespace
}  // namespace kelvo::test
