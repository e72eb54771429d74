/*
 * Checks what a class with history shows of its past, its branches and its differences, by editing
 * a small class and comparing the values read back. Many tests take a Moment between two edits and
 * later ask for the state at that moment or for the differences since. Edits of other programs
 * arrive as SQL; where these alter the table's structure, FollowOthers has to run before the tests
 * go on working with it. The tests on HistoryOfRows run twice, with rows inserted before the
 * history begins and after it. Expected differences are written as "before>after", the form that
 * the Differences helper builds.
 */
#include <thread>

#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/edits.h"
#include "geodatabase/following.h"
#include "support/gdal.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using enum Registration;

Class Wells(Registration registration) { return Class("wells").Points().Text("name").History(registration); }

// The parameter says whether the rows are older than their history, and so have no image until they change.
class HistoryOfRows : public ::testing::TestWithParam<bool> {
 protected:
  static ComPtr<ITable> WithRows(TestGeodatabase& file, Class wanted, std::initializer_list<const char*> names) {
    // Read first, because the class may be created as NotVersioned below, while MakeHistory needs
    // the registration that was asked for.
    const Registration registration = wanted.info.registration;
    const auto table = file.Create(GetParam() ? wanted.History(NotVersioned) : wanted);
    for (const char* name : names) Insert(table, {{"name", name}});
    // With the parameter false the class already has this registration, and the call has to accept
    // that.
    MakeHistory(file.Get(), table->Name(), registration);
    return table;
  }
};

INSTANTIATE_TEST_SUITE_P(OlderOrNot, HistoryOfRows, ::testing::Bool());

// "name before>name after" of each row.
std::vector<String> Differences(ITable* table, Change kind, Moment from, const QueryFilter& filter = {}) {
  // A side without a row gives an empty name, so an insert reads ">new". A deleted row has both
  // sides: the image at the start of the span and the last one before the deletion.
  const auto name = [](IRow* row) {
    Variant value;
    if (row) value = row->GetValue(row->GetFields().Find("name"));
    return value.AsText();
  };
  const ComPtr<IDifferenceCursor> cursor = OpenDifferences(table, kind, from, -1, &filter);
  std::vector<String> found;
  while (const auto difference = cursor->Next())
    found.push_back(name(difference->before) + ">" + name(difference->row));
  return found;
}

TEST(History, EachKindOfClassOffersWhatItPromises) {
  // The three results belong to opening DEFAULT in the past, opening a branch in the past, and
  // asking for differences. Where versions have no rows of their own, a row inserted through the
  // branch shows up in DEFAULT.
  const struct {
    Registration registration;
    bool hasOwnRowsInVersions;
    HRESULT pastOfDefault, pastOfVersion, differences;
  } cases[] = {
      {NotVersioned, false, E_HISTORY_MISSING, E_HISTORY_MISSING, E_NOTIMPL},
      {Versioned, true, E_HISTORY_MISSING, E_HISTORY_MISSING, E_NOTIMPL},
      {VersionedWithArchiving, true, S_OK, E_HISTORY_MISSING, E_NOTIMPL},
      {ArchivingOnly, false, S_OK, S_OK, S_OK},
      {BranchVersioned, true, S_OK, S_OK, S_OK},
  };
  for (const auto& kind : cases) {
    SCOPED_TRACE(static_cast<int>(kind.registration));
    TestGeodatabase file;
    const auto wells = file.Create(Wells(kind.registration));
    const Branch plan = Branch::Create(file.Get(), "plan");
    // Sessions exist just where a class with branches is in the file.
    EXPECT_EQ(plan.sessions != nullptr, kind.registration == BranchVersioned);
    Insert(plan.Open("wells"), {{"name", "planned"}});
    EXPECT_EQ(Rows(wells, "name").empty(), kind.hasOwnRowsInVersions);

    const Moment now = file->GetMoment();
    EXPECT_EQ(Guarded([&] { OpenTableAt(wells, "", now); }), kind.pastOfDefault);
    EXPECT_EQ(Guarded([&] { OpenTableAt(wells, "plan", now); }), kind.pastOfVersion);
    EXPECT_EQ(Guarded([&] { GetDifferenceIds(wells, now, -1); }), kind.differences);
  }
}

TEST(History, BeginsWithThePresentRowsAndTakesAttachmentsAndRelationshipTablesAlong) {
  TestGeodatabase file;
  const auto wells = file.Create(Wells(NotVersioned));
  const auto owners = file.Create(Class("owners").History(BranchVersioned));
  const ComPtr<ITable> attachments = file.EnableAttachments(wells)->GetTable();
  const auto links = query<ITable>(file.RelateManyToMany("links", wells, owners));
  const int64_t id = Insert(wells, {{"name", "old"}});
  // The branch is made before the class has any history, and still has to keep the old name after
  // DEFAULT changes it.
  const Branch older = Branch::Create(file.Get(), "older");
  const Moment before = file->GetMoment();

  // MakeHistory does not lead to Versioned, and a class that has branches does not go back to
  // ArchivingOnly.
  EXPECT_EQ(Guarded([&] { MakeHistory(file.Get(), "wells", Versioned); }), E_INVALIDARG);
  MakeHistory(file.Get(), "wells", BranchVersioned);
  EXPECT_EQ(Guarded([&] { MakeHistory(file.Get(), "wells", ArchivingOnly); }), E_INVALIDARG);
  for (ITable* table : {wells, attachments, links}) EXPECT_EQ(table->Info()->registration, BranchVersioned);

  Update(wells, id, {{"name", "new"}});
  // The row had no image when the history began, so the update has to save the old state for this
  // to succeed.
  EXPECT_THAT(Rows(TableAt(wells, "", wells->Info()->historySince), "name"), ElementsAre("old"));
  EXPECT_THAT(Rows(older.Open("wells"), "name"), ElementsAre("old"));
  // A moment before the beginning is an error and not an empty table, since nothing is known about
  // it.
  EXPECT_EQ(Guarded([&] { OpenTableAt(wells, "", before); }), E_HISTORY_MISSING);
  EXPECT_EQ(Guarded([&] { GetDifferenceIds(wells, before, -1); }), E_HISTORY_MISSING);
}

TEST(History, OpeningElsewhereGivesOneObjectForEachStateAndThePastIsReadOnly) {
  TestGeodatabase file;
  const auto wells = file.Create(Wells(BranchVersioned));
  const Branch plan = Branch::Create(file.Get(), "plan");
  // Without a moment the present state is opened, which gives the very object that is already
  // open. Names of versions are compared without regard to case, and DEFAULT may carry its owner
  // in front.
  EXPECT_TRUE(SameObject(TableAt(wells, ""), wells));
  EXPECT_TRUE(SameObject(TableAt(wells, "PLAN"), plan.Open("wells")));
  EXPECT_TRUE(SameObject(TableAt(plan.Open("wells"), "dvn.default"), wells));
  EXPECT_EQ(Guarded([&] { OpenTableAt(wells, "other", -1); }), E_NO_SUCH_VERSION);
  EXPECT_TRUE(Failed(TryInsert(TableAt(wells, "", file->GetMoment()))));
  EXPECT_THAT(Rows(wells, "name"), IsEmpty());

  const auto foreign = TestGeodatabase::Foreign(ForeignTable("notes", "text TEXT"));
  const auto notes = foreign.Open("notes");
  EXPECT_FALSE(query<IVersion>(foreign.Get()));
  // A file without versions still accepts the name of the default version, so callers need not
  // tell the two kinds of file apart.
  EXPECT_TRUE(SameObject(TableAt(notes, kDefaultVersionName), notes));
  EXPECT_EQ(Guarded([&] { OpenTableAt(notes, "plan", -1); }), E_NO_SUCH_VERSION);
}

TEST_P(HistoryOfRows, HasTheEditsOfOtherPrograms) {
  TestGeodatabase file;
  const auto wells = WithRows(file, Class("wells").Text("name").Integer("h_to").History(ArchivingOnly),
                              {"replaced", "renumbered", "deleted"});
  const Moment before = file->GetMoment();
  // The row keeps its object_id, so this has to appear as an update, although SQLite deletes the
  // old row and inserts another.
  file.Sql(
      "INSERT OR REPLACE INTO wells(object_id, name, global_id) "
      "SELECT 1, 'replacement', global_id FROM wells WHERE object_id = 1");
  // A changed object_id cannot be an update, since differences are told by id: it appears as the
  // deletion of 2 and the insertion of 9.
  file.Sql("UPDATE wells SET object_id = 9 WHERE object_id = 2");
  file.Sql("DELETE FROM wells WHERE object_id = 3");

  EXPECT_THAT(Differences(wells, Change::Insert, before), ElementsAre(">renumbered"));
  EXPECT_THAT(Differences(wells, Change::Update, before), ElementsAre("replaced>replacement"));
  EXPECT_THAT(Differences(wells, Change::Delete, before), ElementsAre("renumbered>renumbered", "deleted>deleted"));
  EXPECT_THAT(Rows(TableAt(wells, "", before), "name"), ElementsAre("replaced", "renumbered", "deleted"));
}

TEST_P(HistoryOfRows, HasTheRowThatAnotherProgramReplacesByItsGlobalId) {
  // Both statements evict row 1 because its global id is taken, without naming it as a row to
  // delete. SQLite runs delete triggers for such rows only if recursive triggers are on, so the
  // deletion is easily lost.
  for (const char* sql :
       {"INSERT OR REPLACE INTO wells(name, global_id) SELECT 'new', global_id FROM wells WHERE object_id = 1",
        "UPDATE OR REPLACE wells SET global_id = (SELECT global_id FROM wells WHERE object_id = 1) WHERE object_id = "
        "2"}) {
    SCOPED_TRACE(sql);
    TestGeodatabase file;
    const auto wells = WithRows(file, Wells(BranchVersioned), {"evicted", "other"});
    const Branch plan = Branch::Create(file.Get(), "plan");
    const Moment before = file->GetMoment();
    file.Sql(sql);
    EXPECT_THAT(Differences(wells, Change::Delete, before), ElementsAre("evicted>evicted"));
    // The branch was made before the eviction and has to go on showing both rows as they were.
    EXPECT_THAT(Rows(plan.Open("wells"), "name"), ElementsAre("evicted", "other"));
  }
}

// That is how other programs change the type of a column. The triggers go with the old table.
TEST_P(HistoryOfRows, GoesOnAfterAnotherProgramHasBuiltTheTableAnew) {
  TestGeodatabase file;
  const auto wells =
      WithRows(file, Class("wells").Text("name").FullText().History(BranchVersioned), {"same", "old", "gone"});
  const Branch plan = Branch::Create(file.Get(), "plan");
  const auto planned = plan.Open("wells");
  Update(planned, 2, {{"name", "mine"}});
  // Kept for later: the table built anew holds no row with this id, yet DEFAULT must not give it
  // again.
  const int64_t ofBranch = Insert(planned, {{"name", "planned"}});
  const Moment before = file->GetMoment();
  file.Sql("CREATE TABLE anew(object_id INTEGER PRIMARY KEY, name TEXT(50), global_id TEXT(38))");
  // Changes one row, leaves out another and copies the third, so that the comparison with the
  // former table has to find one update, one deletion and nothing for "same".
  file.Sql(
      "INSERT INTO anew SELECT object_id, replace(name, 'old', 'theirs'), global_id FROM wells WHERE name <> 'gone'");
  file.Sql("DROP TABLE wells");
  // The new name differs in case from the old one, and the class has to be recognised all the
  // same.
  file.Sql("ALTER TABLE anew RENAME TO Wells");

  // An edit takes no time for that, and nothing reaches such a table meanwhile.
  EXPECT_EQ(Guarded([&] { plan->Post("DEFAULT"); }), E_DATA_LOCKED);
  EXPECT_EQ(Guarded([&] { plan.Reconcile(); }), E_DATA_LOCKED);
  EXPECT_EQ(Guarded([&] { Insert(wells, {{"name", "early"}}); }), E_DATA_LOCKED);
  FollowOthers(file.Get());
  // Once the table has been followed, the post fails for another reason: row 2 was changed by the
  // branch and by the other program.
  EXPECT_EQ(Guarded([&] { plan->Post("DEFAULT"); }), E_NOT_RECONCILED);
  EXPECT_GT(Insert(wells, {{"name", "later"}}), ofBranch);
  EXPECT_THAT(Differences(wells, Change::Insert, before), ElementsAre(">later"));
  EXPECT_THAT(Differences(wells, Change::Update, before), ElementsAre("old>theirs"));
  EXPECT_THAT(Differences(wells, Change::Delete, before), ElementsAre("gone>gone"));
  // The branch still has "gone", which DEFAULT lost after the branch was made, and its own two
  // edits.
  EXPECT_THAT(Rows(planned, "name"), ElementsAre("same", "mine", "gone", "planned"));
  // The full text index has to know the words that came with the new table as well.
  const int64_t found = wells->Count({.text = {{.text = "theirs"}}});
  EXPECT_EQ(found, 1);
}

TEST(History, KeepsTheEditsOfBranchesInAColumnThatAnotherProgramRenames) {
  TestGeodatabase file;
  const auto wells = file.Create(Class("wells").Text("a").Text("b").History(BranchVersioned));
  Insert(wells, {{"a", "old"}, {"b", "other"}});
  const Branch plan = Branch::Create(file.Get(), "plan");
  const auto planned = plan.Open("wells");
  String value = "first";
  Update(planned, 1, {{"a", value}});
  // Renames the column away and back. The value grows with each round, from "first" to "first+"
  // and then "first++", so a value left over from an earlier round would be noticed.
  for (const auto& [from, to] : {std::pair{"a", "z"}, {"z", "a"}}) {
    SCOPED_TRACE(to);
    file.Sql(Format("ALTER TABLE wells RENAME COLUMN %s TO %s", from, to));
    FollowOthers(file.Get());
    EXPECT_THAT(Rows(planned, to), ElementsAre(value));
    // Edits the other column, so the new image has to carry over the value of the renamed one.
    Update(planned, 1, {{"b", "changed"}});
    EXPECT_THAT(Rows(planned, to), ElementsAre(value));
    Update(planned, 1, {{to, value += "+"}});
  }
  plan->Post("DEFAULT");
  EXPECT_THAT(Rows(wells, "a, b"), ElementsAre("first++|changed"));
}

TEST(History, GivesNoColumnThePastOfAnotherWhenOtherProgramsChangeSeveralAtOnce) {
  // The values are those of the branch, where a is the integer 1 and b the text "02". The leading
  // zero shows that b was not read as a number, and the aliases show which definition each column
  // has kept.
  const struct {
    std::vector<String> changes;
    const char *columns, *values, *aliases;
  } cases[] = {
      {{"RENAME a TO z", "DROP z", "RENAME b TO y"}, "y", "02", "Second"},
      {{"RENAME a TO z", "RENAME b TO a"}, "z, a", "1|02", "First,Second"},
      {{"RENAME b TO z", "RENAME a TO b"}, "b, z", "1|02", "First,Second"},
      {{"RENAME a TO z", "DROP z", "RENAME b TO a"}, "a", "02", "Second"},
      {{"RENAME a TO z", "ADD a TEXT"}, "z, b, a", "1|02|null", "First,Second,a"},
      {{"RENAME a TO z", "DROP z", "ADD y TEXT"}, "b, y", "02|null", "Second,y"},
      // It may have been either: what it has now counts.
      {{"DROP a", "RENAME b TO a"}, "a", "07", "First"},
      {{"RENAME a TO z", "RENAME b TO a", "RENAME z TO b", "ADD c TEXT"}, "b, a, c", "1|02|null", "First,Second,c"},
      {{"RENAME a TO z", "RENAME b TO a", "RENAME z TO b"}, "b, a", "1|02", "First,Second"},
  };
  for (const auto& [changes, columns, values, aliases] : cases) {
    SCOPED_TRACE(Join(changes, ", "));
    TestGeodatabase file;
    const auto wells = file.Create(Class("wells").Integer("a").Text("b").History(BranchVersioned));
    file.Sql("UPDATE kelvo_field SET alias = iif(name = 'a', 'First', 'Second') WHERE name IN ('a', 'b')");
    // DEFAULT has other values than the branch, so a result of "07" means that the branch's edit
    // was given up and the present value taken.
    Insert(wells, {{"a", 7}, {"b", "07"}});
    const Branch plan = Branch::Create(file.Get(), "plan");
    const auto planned = plan.Open("wells");
    Update(planned, 1, {{"a", 1}, {"b", "02"}});
    // The changes run one after another with nothing followed in between, so the names before and
    // after are not enough to tell which column is which.
    for (const String& change : changes) Gdal({"sqlite3", file.Path(), "ALTER TABLE wells " + change});
    FollowOthers(file.Get());
    EXPECT_THAT(Rows(planned, columns), ElementsAre(values));
    std::vector<String> found;
    const TableInfoPtr info = file.Open("wells")->Info();
    for (const String& column : Split(columns, ", ")) found.push_back(info->fields[info->fields.Find(column)].alias);
    EXPECT_EQ(Join(found, ","), aliases);
    plan->Post("DEFAULT");
    EXPECT_THAT(Rows(wells, columns), ElementsAre(values));
  }
}

TEST(History, KeepsTheEditsOfAColumnThatComesBackOnceItsTriggersHaveForgottenIt) {
  TestGeodatabase file;
  const auto wells = file.Create(Class("wells").Text("a").Text("b").History(BranchVersioned));
  Insert(wells, {{"a", "former"}});
  const Branch plan = Branch::Create(file.Get(), "plan");
  // Each change is followed by itself, so when a is added again the class has already gone on
  // without it. That makes it a new column, not the former one.
  for (const char* change : {"DROP a", "ADD c TEXT", "ADD a TEXT"}) {
    Gdal({"sqlite3", file.Path(), Format("ALTER TABLE wells %s", change)});
    FollowOthers(file.Get());
  }
  // Two updates with a moment between them show that edits of the new column are recorded again:
  // the past has "first", not the present "second".
  Update(wells, 1, {{"a", "first"}});
  const Moment before = file->GetMoment();
  Update(wells, 1, {{"a", "second"}});
  EXPECT_THAT(Rows(TableAt(wells, "", before), "a"), ElementsAre("first"));
  // The branch was made while a held "former", but that value belonged to the dropped column and
  // must not appear in the new one.
  EXPECT_THAT(Rows(plan.Open("wells"), "a"), ElementsAre("null"));
}

TEST(History, FollowsNewColumnsWhoeverAddsThem) {
  for (const bool byAnotherProgram : {false, true}) {
    SCOPED_TRACE(byAnotherProgram);
    TestGeodatabase file;
    const auto wells = file.Create(Wells(BranchVersioned));
    const int64_t id = Insert(wells, {{"name", "old"}});
    const Branch plan = Branch::Create(file.Get(), "plan");
    const auto planned = plan.Open("wells");
    Update(planned, id, {{"name", "planned"}});
    if (byAnotherProgram) {
      file.Sql("ALTER TABLE wells ADD COLUMN depth MEDIUMINT");
      FollowOthers(file.Get());
    } else {
      TableInfo wanted = *wells->Info();
      wanted.fields.Add({.name = "depth", .type = FieldType::Integer, .nullable = true, .editable = true});
      file->ChangeClass(wells, wanted);
    }
    // The branch's image of the row is older than the column, so the column reads as null there
    // while the name stays as the branch wrote it.
    EXPECT_THAT(Rows(planned, "name, depth"), ElementsAre("planned|null"));
    Update(planned, id, {{"depth", 7}});
    plan->Post("DEFAULT");
    EXPECT_THAT(Rows(wells, "name, depth"), ElementsAre("planned|7"));
  }
}

TEST(History, NowNeverWaitsAndNeverCoversAnEditThatIsNotSaved) {
  TestGeodatabase file;
  const auto wells = file.Create(Wells(ArchivingOnly));
  const auto reader = file.Connect();
  EditGuard guard(file.Get());
  guard.Start();
  Insert(wells, {{"name", "pending"}});
  // Inside the unit the moment is that of the edit itself, which its images carry.
  const Moment ofEdit = file->GetMoment();
  // Lets the clock pass the moment of the pending edit, so that a reader that simply took the time
  // would get a later one.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const Moment generation = reader->GetMoment();
  guard.Commit();
  // If the reader's moment were later, asking for the differences since then would miss the edit
  // once it is saved.
  EXPECT_LT(generation, ofEdit);
  EXPECT_THAT(Differences(wells, Change::Insert, generation), ElementsAre(">pending"));
  // Differences begin after the moment given, so an edit made at that very moment is not among
  // them.
  EXPECT_THAT(Differences(wells, Change::Insert, ofEdit), IsEmpty());
  EXPECT_GT(reader->GetMoment(), ofEdit);
}

TEST(Differences, TestTheFilterOnTheImagesNotOnThePresentRows) {
  TestGeodatabase file;
  const auto wells = file.Create(Wells(ArchivingOnly));
  const int64_t near = Insert(wells, {{"name", "near"}, {"shape", Point(1, 1)}});
  const int64_t far = Insert(wells, {{"name", "far"}, {"shape", Point(50, 50)}});
  const Moment before = file->GetMoment();
  Update(wells, near, {{"name", "dry"}});
  Delete(wells, near);
  Delete(wells, far);
  // Neither row exists any more, so the window can be tested on stored images alone. The name
  // "dry" is the last one the row had before it was deleted.
  EXPECT_THAT(Differences(wells, Change::Delete, before, {.geometry = ShapeOf(Box(0, 0, 2, 2))}),
              ElementsAre("near>dry"));
  EXPECT_THAT(Differences(wells, Change::Delete, before, {.where = "name = 'far'"}), ElementsAre("far>far"));
}

TEST(Differences, IgnoreLaterEditsAndFailWhenTheirRowsAreUndone) {
  TestGeodatabase file;
  file.Create(Wells(BranchVersioned));
  const Branch plan = Branch::Create(file.Get(), "plan");
  const auto wells = plan.Open("wells");
  const int64_t saved = Insert(wells, {{"name", "saved"}});
  plan.StartEditing();
  Insert(wells, {{"name", "discarded"}});
  // Fixes the end of the span at the present, with two inserted rows to be read, one of them in a
  // session that is not saved yet.
  const ComPtr<IDifferenceCursor> cursor = OpenDifferences(wells, Change::Insert, 0, -1, nullptr);

  // Comes after the cursor was opened, so the row it gives must still have the name "saved".
  Update(wells, saved, {{"name", "later"}});
  const ComPtr<IRow> row = cursor->Next().value().row;
  EXPECT_EQ(row->GetValue(row->GetFields().Find("name")).Text(), "saved");

  plan.sessions->StopSessionEditing(false);
  // The second row went with the session. Asking twice shows that the cursor keeps failing and
  // does not report an ordinary end.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Guarded([&] { cursor->Next(); }), E_ABORT);
}

TEST(History, FullTextSearchFindsTheWordsOfItsOwnState) {
  TestGeodatabase file;
  const auto wells = file.Create(Class("wells").Text("name").FullText().History(BranchVersioned));
  for (const char* name : {"deep one", "deep two", "deep three"}) Insert(wells, {{"name", name}});
  const auto planned = Branch::Create(file.Get(), "plan").Open("wells");
  Update(planned, 1, {{"name", "shallow one"}});
  Insert(planned, {{"name", "deep four"}});
  Update(wells, 2, {{"name", "dry two"}});
  Insert(wells, {{"name", "deep five"}});
  const ComPtr<ICursor> cursor = planned->Search({.text = {{.text = "deep"}}});
  // Row 1 lost the word in the branch. Row 2 lost it in DEFAULT after the branch was made, so the
  // branch still finds it, and for the same reason "deep five" is not found.
  EXPECT_THAT(Rows(cursor, "name"), ElementsAre("deep two", "deep three", "deep four"));
}

TEST(History, ASearchInABranchGoesOnWhileOtherStatesAreOpenedAndWritten) {
  TestGeodatabase file;
  const auto wells = file.Create(Wells(BranchVersioned));
  file.Create(Class("notes").History(BranchVersioned));
  Insert(wells, {{"name", "old"}});
  Insert(Branch::Create(file.Get(), "plan").Open("wells"), {{"name", "planned"}});

  // Uses a second connection, where the tables of the branch have not been opened before the
  // search begins.
  const Branch plan = Branch::Find(file.Connect(), "plan");
  EditGuard guard(plan.workspace);
  guard.Start();
  const ComPtr<ICursor> cursor = plan.Open("wells")->Search();
  const ComPtr<IRow> row = cursor->NextRow();
  ASSERT_TRUE(row);
  // Writes to another class and opens a past state while the cursor stands on its first row; the
  // second row has to follow undisturbed.
  Insert(plan.Open("notes"), {});
  Rows(TableAt(plan.Open("wells"), "", plan.workspace->GetMoment()), "name");
  EXPECT_THAT(Rows(cursor, "name"), ElementsAre("planned"));
}

std::vector<String> EditedNames(const Branch& branch) {
  const std::vector<ComPtr<IDataset>> datasets = branch->GetEditedDatasets();
  std::vector<String> names;
  for (const auto& dataset : datasets) names.push_back(dataset->Name());
  return names;
}

TEST_P(HistoryOfRows, EditedDatasetsAreTheNetChangesOfThisRequestBeforeAndAfterTheSave) {
  for (const char* version : {"DEFAULT", "plan"}) {
    SCOPED_TRACE(version);
    TestGeodatabase file;
    WithRows(file, Wells(BranchVersioned), {"twice", "deleted", "earlier"});
    for (const char* name : {"log", "aborted"}) file.Create(Class(name));
    Branch::Create(file.Get(), "plan");
    const Branch branch = Branch::Find(file.Get(), version);
    const auto wells = branch.Open("wells");
    // Done before the tracker starts, so this name is the original one for row 3 and not
    // "earlier".
    Update(wells, 3, {{"name", "before the request"}});

    EditTracker tracker(branch.workspace);
    tracker.Start();
    const auto work = query<IUnitOfWork>(branch.workspace);
    work->Start();
    work->StartOperation();
    // An aborted operation leaves no trace: neither this class nor the row inserted next may be
    // reported.
    Insert(branch.Open("aborted"), {});
    Insert(wells, {{"name", "aborted"}});
    work->AbortOperation();
    Update(wells, 1, {{"name", "first"}});
    Update(wells, 1, {{"name", "second"}});
    // Row 2 is updated and then deleted, which counts as a deletion with the name it had before
    // both.
    Update(wells, 2, {{"name", "doomed"}});
    Delete(wells, 2);
    Update(wells, 3, {{"name", "in the request"}});
    // Inserted and deleted within the request, so it is no change at all.
    Delete(wells, Insert(wells, {{"name", "fleeting"}}));
    Insert(wells, {{"name", "new"}});
    Insert(branch.Open("log"), {});

    const auto expectEdits = [&] {
      EXPECT_THAT(EditedNames(branch), ElementsAre("log", "wells"));
      // A class without history is listed as edited, but its rows cannot be given.
      EXPECT_FALSE(GetEditedRows(*branch.Open("log"), Change::Insert).current);
      EXPECT_THAT(Rows(GetEditedRows(*wells, Change::Insert).current, "name"), ElementsAre("new"));
      const EditedRows updated = GetEditedRows(*wells, Change::Update);
      EXPECT_THAT(Rows(updated.original, "name"), ElementsAre("twice", "before the request"));
      EXPECT_THAT(Rows(updated.current, "name"), ElementsAre("second", "in the request"));
      EXPECT_THAT(Rows(GetEditedRows(*wells, Change::Delete).original, "name"), ElementsAre("deleted"));
    };
    expectEdits();
    work->Stop(true);
    // Another connection changes row 1 after the save, and the rows of this request must still
    // show "second".
    Update(Branch::Find(file.Connect(), version).Open("wells"), 1, {{"name", "somebody else's"}});
    expectEdits();

    // Starting again forgets the edits of the former request, and work that is stopped without
    // saving adds none.
    tracker.Start();
    work->Start();
    Insert(wells, {});
    work->Stop(false);
    EXPECT_THAT(EditedNames(branch), IsEmpty());
    EXPECT_FALSE(GetEditedRows(*wells, Change::Insert).current);
  }
}

TEST(EditErrors, HaveTheCodeOfTheirKind) {
  // The constant is too large for a signed 32-bit number, so the cast turns it into the negative
  // value -2147205108, which has the same bits.
  EXPECT_EQ(ErrorOf(EditErrorKind::NotFound).code, static_cast<int32_t>(0x8004400C));
  EXPECT_EQ(ErrorOf(EditErrorKind::NotFound).text, "The object does not exist.");
}

}  // namespace
}  // namespace kelvo::test
