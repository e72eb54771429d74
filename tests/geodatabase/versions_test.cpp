#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "version_helpers.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Ann is the caller. DEFAULT has the wells 1 and 2.
class Versions : public ::testing::Test {
 protected:
  Versions() {
    for (const char* name : {"one", "two"}) Insert(wells, {{"name", name}, {"depth", 10}, {"shape", Box(0, 0, 2, 2)}});
  }

  Branch Create(std::string_view name, VersionAccess access = VersionAccess::Public, Moment at = -1) {
    return Branch::Create(file.Get(), name, access, at);
  }

  HRESULT TryFind(std::string_view text) {
    ComPtr<IVersion> found;
    return main->FindVersion(text, found.Out());
  }

  std::vector<String> List(const VersionFilter& filter) {
    std::vector<VersionInfo> versions;
    Must(main->ListVersions(filter, &versions));
    std::vector<String> names;
    for (const VersionInfo& version : versions) names.push_back(version.name);
    return names;
  }

  void LetLocksExpire() { file.Sql("UPDATE kelvo_session SET locked = locked - 25 * 3600000"); }

  As ann{"ann"};
  TestGeodatabase file;
  ComPtr<ITable> wells =
      file.Create(Class("wells").Polygons().Measures().Text("name").Indexed(true).Integer("depth").Tracked().History(
          Registration::BranchVersioned));
  Branch main = Branch::Find(file.Get(), "");
};

TEST_F(Versions, AreFoundByNameOrGuidInAnyCase) {
  const Branch plan = Create("Brücke");
  const VersionInfo info = plan.Info();
  EXPECT_EQ(info.name, "ann.Brücke");
  for (const String& text :
       {String("BRÜCKE"), String("ANN.brücke"), GuidText(info.guid), ToLower(GuidText(info.guid, false))}) {
    EXPECT_TRUE(SameObject(Branch::Find(file.Get(), text).version, plan.version)) << text;
  }
  for (const String& text : {String("bob.Brücke"), String("%"), GuidText(kNullGuid)}) {
    EXPECT_EQ(TryFind(text), E_NO_SUCH_VERSION) << text;
  }
  {
    As bob("b.ob");
    Create("Brücke");
    EXPECT_EQ(Branch::Find(file.Get(), "Brücke").Info().name, "b.ob.Brücke");
  }
  As carl("carl");
  EXPECT_EQ(TryFind("Brücke"), E_NO_SUCH_VERSION) << "it could be either";
  EXPECT_OK(TryFind("b.ob.Brücke"));
}

TEST_F(Versions, RefuseBadAndTakenNames) {
  Create("plan");
  const Branch other = Create("other");
  const std::pair<String, HRESULT> cases[] = {{"PLAN", E_VERSION_EXISTS}, {"Default", E_VERSION_EXISTS},
                                              {"", E_VERSION_NAME},       {"a.b", E_VERSION_NAME},
                                              {"it's", E_VERSION_NAME},   {String(63, 'x'), E_VERSION_NAME}};
  for (const auto& [name, expected] : cases) {
    ComPtr<IVersion> made;
    EXPECT_EQ(main->CreateVersion(name, -1, made.Out()), expected) << name;
    EXPECT_EQ(other->Rename(name), expected) << name;
  }
  ASSERT_OK(other->Rename("Third"));
  file.Sql("UPDATE kelvo_version SET hidden = 1 WHERE name = 'Third'");
  EXPECT_THAT(List({}), ElementsAre("DVN.DEFAULT", "ann.plan"));
  EXPECT_THAT(List({.owner = "AN", .name = "hir", .includeHidden = true}), ElementsAre("ann.Third"));
}

TEST_F(Versions, GiveOthersWhatTheirAccessSays) {
  const struct {
    VersionAccess access;
    Caller caller;
    HRESULT find, write, alter;
  } cases[] = {
      {VersionAccess::Private, {.user = "ANN"}, S_OK, S_OK, S_OK},
      {VersionAccess::Private, kAdministrator, S_OK, S_OK, S_OK},
      {VersionAccess::Private, {.user = "bob"}, E_NO_SUCH_VERSION, E_ACCESSDENIED, E_ACCESSDENIED},
      {VersionAccess::Protected, {.user = "bob"}, S_OK, E_ACCESSDENIED, E_ACCESSDENIED},
      {VersionAccess::Public, {}, S_OK, S_OK, E_ACCESSDENIED},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const Branch plan = Create("plan", each.access);
    {
      As other(each.caller);
      EXPECT_EQ(TryFind("ann.plan"), each.find);
      EXPECT_EQ(List({.name = "plan"}).size(), each.find == S_OK);
      EXPECT_EQ(TryInsert(plan.Open("wells")), each.write);
      EXPECT_EQ(RestoreRows(plan.Open("wells"), {1}), each.write);
      EXPECT_EQ(plan->SetDescription("mine"), each.alter);
    }
    ASSERT_OK(plan->Delete());
  }
  As viewer({.user = "viewer", .hasPrivileges = true});
  ComPtr<IVersion> made;
  EXPECT_EQ(main->CreateVersion("mine", -1, made.Out()), E_NO_PERMISSION);
}

TEST_F(Versions, DefaultIsTheAdministratorsAndCanBeProtected) {
  const Branch plan = Create("plan");
  Insert(plan.Open("wells"), {});
  {
    As impostor("DVN");
    EXPECT_EQ(main->SetDescription("mine"), E_ACCESSDENIED);
  }
  {
    As administrator(kAdministrator);
    EXPECT_EQ(main->Rename("other"), E_DEFAULT_VERSION);
    EXPECT_EQ(main->Delete(), E_DEFAULT_VERSION);
    ASSERT_OK(main->SetAccess(static_cast<int32_t>(VersionAccess::Protected)));
  }
  EXPECT_EQ(TryInsert(wells), E_ACCESSDENIED);
  EXPECT_EQ(plan->Post("DEFAULT"), E_ACCESSDENIED);
  As administrator(kAdministrator);
  EXPECT_OK(plan->Post("DEFAULT"));
}

TEST_F(Versions, GoWithAllRightsToANewOwnerWhoHasNoneOfThatName) {
  const Branch plan = Create("plan", VersionAccess::Private);
  {
    As carl("carl");
    Create("plan");
  }
  ASSERT_OK(plan->SetEvaluated(1234));
  ASSERT_OK(plan->SetForReplica(true));
  EXPECT_EQ(plan->SetOwner("Carl"), E_VERSION_EXISTS);
  ASSERT_OK(plan->SetOwner("bob"));
  EXPECT_EQ(TryInsert(plan.Open("wells")), E_ACCESSDENIED);
  EXPECT_EQ(plan->SetEvaluated(5678), E_ACCESSDENIED);
  EXPECT_THAT(file.Sql("SELECT owner, name FROM kelvo_version WHERE for_replica"), ElementsAre("bob|plan"));
  As bob("bob");
  EXPECT_EQ(Branch::Find(file.Get(), "bob.plan").Info().evaluated, 1234);
}

TEST_F(Versions, BeginAsTheirParentWasAtTheMoment) {
  const Moment early = MomentOf(file.Get());
  Update(wells, 1, {{"name", "later"}});
  const Branch parent = Create("parent", VersionAccess::Public, early);
  EXPECT_EQ(parent.Info().ancestor, early);
  Update(parent.Open("wells"), 2, {{"name", "parent's"}});
  const Branch child = Branch::Create(parent.workspace, "child");
  Delete(parent.Open("wells"), 2);
  ASSERT_OK(parent->Delete());

  EXPECT_THAT(Rows(child.Open("wells"), "name"), ElementsAre("one", "parent's"));
  ASSERT_OK(child->Post("DEFAULT"));
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("later", "parent's"));
  EXPECT_EQ(TryInsert(parent.Open("wells")), E_NO_SUCH_VERSION);
  ComPtr<IVersion> made;
  EXPECT_EQ(main->CreateVersion("ancient", 1000, made.Out()), E_HISTORY_MISSING);
}

TEST_F(Versions, RefuseAGlobalIdThatAVisibleRowHas) {
  const auto planned = Create("plan").Open("wells");
  const Values twin = {{"global_id", ValueOf(wells, 1, "global_id")}};
  EXPECT_ANY_THROW(Insert(planned, twin));
  Delete(planned, 1);
  EXPECT_NO_THROW(Insert(planned, twin));
}

using Merging = Versions;

TEST_F(Merging, ByColumnPassesOverEditorStampsAndKeepsMeasuresWithTheirShape) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  Update(planned, 1, {{"name", "mine"}});
  Update(planned, 2, {{"shape", Box(5, 5, 7, 7)}});
  {
    As bob("bob");
    for (const int64_t id : {1, 2}) Update(wells, id, {{"shape", Box(0, 0, 3, 3)}});
  }
  EXPECT_TRUE(plan.Reconcile());
  Conflict conflict;
  EXPECT_EQ(GetConflict(planned, 1, &conflict), S_FALSE);
  EXPECT_THAT(Rows(planned, "name, shape_area, editor"), ElementsAre("mine|9|ann", "two|4|ann"));
}

TEST_F(Merging, ConflictsCanBeLookedAtMarkedAndResolved) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  for (const int64_t id : {1, 2}) {
    Update(planned, id, {{"depth", 20}});
    Update(wells, id, {{"depth", 30}});
  }
  const VersionInfo before = plan.Info();
  EXPECT_EQ(before.reconciled, 0);
  ASSERT_TRUE(plan.Reconcile());
  EXPECT_EQ(plan.Info().previousAncestor, before.ancestor);
  EXPECT_GT(plan.Info().reconciled, before.modified);

  ComPtr<IWorkspace> ancestor;
  ComPtr<ITable> ancestorWells;
  ASSERT_OK(plan->GetAncestor(ancestor.Out()));
  Must(ancestor->OpenTable("wells", ancestorWells.Out()));
  EXPECT_THAT(Rows(ancestorWells, "depth"), ElementsAre("10", "10"));

  EXPECT_EQ(SetInspected(planned, 3, true, ""), E_NO_CONFLICT);
  ASSERT_OK(SetInspected(planned, 1, true, "asked Bob"));
  EXPECT_TRUE(plan.State().hasUninspected);
  ASSERT_OK(SetAllInspected(planned, true));
  EXPECT_TRUE(plan.State().hasConflicts);
  EXPECT_FALSE(plan.State().hasUninspected);
  Conflict conflict;
  ASSERT_OK(GetConflict(planned, 1, &conflict));
  EXPECT_EQ(conflict.note, "asked Bob");

  ASSERT_OK(RestoreRows(planned, {2}));
  ASSERT_OK(plan->Post("DEFAULT"));
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("20", "30"));
}

TEST_F(Merging, APostThatFailsNamesTheRowAndLeavesNothing) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  Update(planned, 1, {{"depth", 20}});
  Insert(planned, {{"name", "taken"}});
  Update(wells, 2, {{"name", "taken"}});
  EXPECT_EQ(plan->Post("DEFAULT"), E_FIELD_VALUE);
  EXPECT_THAT(ErrorInfoText(*TakeErrorInfo()), HasSubstr("Row 3 of wells"));
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("10", "10"));

  Update(wells, 1, {{"depth", 30}});
  EXPECT_EQ(plan->Post("DEFAULT"), E_NOT_RECONCILED);
  EXPECT_THAT(ErrorInfoText(*TakeErrorInfo()), HasSubstr("Row 1 of wells"));
}

TEST_F(Merging, AnEditOfDefaultInTheUnitOfAReconcileIsNotTakenAsSeen) {
  const Branch plan = Create("plan");
  EditGuard guard(plan.workspace);
  ASSERT_OK(guard.Start());
  plan.Reconcile();
  Update(wells, 1, {{"depth", 30}});
  Update(plan.Open("wells"), 1, {{"depth", 20}});
  EXPECT_EQ(plan->Post("DEFAULT"), E_NOT_RECONCILED);
}

TEST_F(Merging, PostedRowsTakeTheirAttachmentsAndOutliveTheUnitOfWork) {
  file.EnableAttachments(wells);
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  const int64_t far = Insert(planned, {{"name", "far"}, {"shape", Box(90, 90, 99, 99)}});
  Update(planned, 2, {{"name", "kept back"}});
  ComPtr<IAttachments> attachments;
  Must(planned->GetAttachments(attachments.Out()));
  for (const int64_t parent : {int64_t{2}, far}) {
    int64_t id = 0;
    Must(attachments->Add(parent, {.name = Format("%d.txt", parent), .contentType = "text/plain", .data = "x"}, &id));
  }
  RowSet files;
  ASSERT_OK(GetAttachmentsToPost(planned, {far}, &files));
  {
    EditGuard dropped(plan.workspace);
    ASSERT_OK(dropped.Start());
    ASSERT_OK(plan->PostRows({{"wells", {1, far}}, files}));
    Delete(planned, 1);
  }
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("one", "two", "far"));
  EXPECT_THAT(Rows(planned, "name"), ElementsAre("one", "kept back", "far"));
  EXPECT_THAT(Rows(file.Open(files.dataset), "name"), ElementsAre("3.txt"));
  int64_t count = 0;
  Envelope extent;
  Must(wells->Estimate(&count, &extent));
  EXPECT_EQ(count, 3);
  EXPECT_EQ(extent.xMax, 99);
  std::vector<String> modified;
  ASSERT_OK(plan->GetModifiedClasses(0, &modified));
  EXPECT_THAT(modified, ElementsAre("wells", files.dataset));
}

using Sessions = Versions;

TEST_F(Sessions, AWriteLockKeepsOutEveryRequestThatHasNotJoined) {
  const Branch plan = Create("plan");
  const Guid session = plan.StartEditing();
  plan.sessions->Detach();

  const Branch next = Branch::Find(file.Connect(), "plan");
  Moment moment = 0;
  bool conflicts = false;
  EXPECT_TRUE(next.State().isLockedByOther);
  EXPECT_EQ(TryInsert(next.Open("wells")), E_LOCK_CONFLICT);
  EXPECT_EQ(EditGuard(next.workspace).Start(), E_LOCK_CONFLICT);
  EXPECT_EQ(next->Reconcile("DEFAULT", false, true, &conflicts), E_LOCK_CONFLICT);
  EXPECT_EQ(next.sessions->Resume(NewGuid(), true), E_NO_SESSION_LOCK);
  EXPECT_EQ(Create("other").sessions->Resume(session, true), E_ACCESSDENIED);
  EXPECT_OK(main.sessions->Resume(session, true));
  {
    As bob("bob");
    EXPECT_EQ(next.sessions->Resume(session, false), E_ACCESSDENIED);
    EXPECT_EQ(next.sessions->Start(session), E_ACCESSDENIED);
    ASSERT_OK(next.sessions->Start(NewGuid()));
    EXPECT_EQ(next.sessions->StartSessionEditing(&moment), E_LOCK_CONFLICT);
  }
  EXPECT_EQ(plan->Delete(), E_VERSION_IN_USE);

  ASSERT_OK(next.sessions->Resume(session, true));
  EXPECT_OK(TryInsert(next.Open("wells")));
  EXPECT_EQ(next.sessions->Stop(), E_SESSION_EDITING);
  ASSERT_OK(next.sessions->StopSessionEditing(true));
  EXPECT_EQ(next.sessions->UndoTo(1), E_SESSION_NOT_EDITING);
  ASSERT_OK(next.sessions->Stop());
  std::vector<VersionLock> locks;
  ASSERT_OK(plan->GetLocks(&locks));
  ASSERT_EQ(locks.size(), 1u);
  EXPECT_EQ(locks[0].owner, "bob");
  EXPECT_EQ(locks[0].type, kReadLock);
}

TEST_F(Sessions, DiscardingUndoesEditsAndReconcilesSinceTheStart) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  Update(planned, 1, {{"depth", 20}});
  Update(wells, 1, {{"depth", 30}});
  Update(wells, 2, {{"depth", 30}});
  plan.StartEditing();
  Insert(planned, {{"depth", 40}});
  ASSERT_TRUE(plan.Reconcile());
  ASSERT_OK(plan.sessions->StopSessionEditing(false));
  EXPECT_THAT(Rows(planned, "depth"), ElementsAre("20", "10"));
  EXPECT_FALSE(plan.State().hasConflicts);
  EXPECT_EQ(plan.Info().reconciled, 0);
}

TEST_F(Sessions, OneThatLostItsLockCannotUndoTheWorkOfOthers) {
  for (const bool purged : {false, true}) {
    SCOPED_TRACE(purged);
    const Branch plan = Create(purged ? "purged" : "expired");
    const Guid session = plan.StartEditing();
    Update(plan.Open("wells"), 1, {{"depth", 20}});
    if (purged) {
      ASSERT_OK(main.sessions->PurgeLocks(plan.Info().id));
    } else {
      LetLocksExpire();
      ASSERT_OK(plan.sessions->Resume(session, true)) << "nobody has written meanwhile";
      EXPECT_TRUE(Branch::Find(file.Connect(), plan.Info().name).State().isLockedByOther);
      LetLocksExpire();
    }
    Update(Branch::Find(file.Connect(), plan.Info().name).Open("wells"), 2, {{"depth", 30}});

    EXPECT_EQ(TryInsert(plan.Open("wells")), E_NO_SESSION_LOCK);
    EXPECT_EQ(plan.sessions->StopSessionEditing(false), E_NO_SESSION_LOCK);
    EXPECT_EQ(plan.sessions->Resume(session, true), E_NO_SESSION_LOCK);
    EXPECT_THAT(Rows(plan.Open("wells"), "depth"), ElementsAre("20", "30"));
  }
}

TEST_F(Sessions, LoseTheirLocksOnlyToThoseWhoMayWriteTheVersion) {
  const Branch guarded = Create("guarded", VersionAccess::Protected), open = Create("open");
  {
    As bob("bob");
    EXPECT_EQ(main.sessions->PurgeLocks(guarded.Info().id), E_ACCESSDENIED);
    EXPECT_OK(main.sessions->PurgeLocks(open.Info().id));
  }
  As reader(Caller{.user = "ann", .hasPrivileges = true});
  EXPECT_EQ(main.sessions->PurgeLocks(open.Info().id), E_ACCESSDENIED);
  EXPECT_EQ(TryInsert(open.Open("wells")), E_ACCESSDENIED);
}

TEST_F(Sessions, AreListedAlsoWhenExpiredAndTellWhoMayPost) {
  const Branch plan = Create("plan"), other = Create("other");
  plan.StartEditing();
  LetLocksExpire();
  As administrator(kAdministrator);
  ASSERT_OK(other.sessions->Start(NewGuid()));
  const auto list = [&] {
    std::vector<VersionLock> locks;
    Must(main.sessions->ListLocks(&locks));
    std::vector<String> lines;
    for (const VersionLock& lock : locks) lines.push_back(Format("%s %d %d", lock.owner, lock.type, int{lock.canPost}));
    return lines;
  };
  EXPECT_THAT(list(), ElementsAre("ann 2 1", "root 1 1"));
  ASSERT_OK(main->SetAccess(static_cast<int32_t>(VersionAccess::Protected)));
  EXPECT_THAT(list(), ElementsAre("ann 2 0", "root 1 1"));
  ASSERT_OK(main.sessions->PurgeLocks(plan.Info().id));
  EXPECT_THAT(list(), ElementsAre("root 1 1"));
}

TEST_F(Sessions, AContinuedOperationIsOneStepWithTheLastButNeverWithAReconcile) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  plan.StartEditing();
  const auto edit = [&](int64_t id, int depth, bool continues) {
    const auto work = query<IUnitOfWork>(plan.workspace);
    if (continues) Must(plan.sessions->ContinueOperation());
    Must(work->Start());
    Must(work->StartOperation());
    EXPECT_ANY_THROW(Insert(planned, {{"global_id", ValueOf(wells, 1, "global_id")}})) << "a refused row ends nothing";
    Update(planned, id, {{"depth", depth}});
    const Moment moment = MomentOf(plan.workspace);
    Must(work->StopOperation());
    Must(work->Stop(true));
    return moment;
  };
  const Moment first = edit(1, 20, false);
  const auto lastEdit = [&] {
    Date date = 0;
    Must(planned->GetLastEdit(&date));
    return date;
  };
  const Date lastOfFirst = lastEdit();
  EXPECT_EQ(edit(2, 20, true), first);
  EXPECT_GT(lastEdit(), lastOfFirst) << "cached answers go by it";
  EXPECT_GT(edit(1, 30, false), first);
  plan.Reconcile();
  EXPECT_GT(edit(2, 30, true), plan.Info().reconciled);

  ASSERT_OK(plan.sessions->UndoTo(first));
  EXPECT_THAT(Rows(planned, "depth"), ElementsAre("20", "20"));
  ASSERT_OK(plan.sessions->UndoTo(first - 1));
  EXPECT_THAT(Rows(planned, "depth"), ElementsAre("10", "10"));
}

}  // namespace
}  // namespace kelvo::test
