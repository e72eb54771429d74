/*
 * Checks what versions do, in three groups that share one fixture: names, rights and ownership;
 * reconciling, conflicts and posting; and edit sessions with their locks and undo. A test usually
 * changes the same wells in DEFAULT and in a branch, sometimes under another caller or through a
 * second connection, and then compares rows, result codes or what the version tells of itself.
 * Rights go by the caller at the time of a call, so the scopes that switch the caller decide what
 * each line may do.
 */
#include "base/text.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "geodatabase/row_lineage.h"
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
    // Both wells start with the depth 10 and a square of area 4. The merge tests are built on
    // these numbers.
    for (const char* name : {"one", "two"}) Insert(wells, {{"name", name}, {"depth", 10}, {"shape", Box(0, 0, 2, 2)}});
  }

  Branch Create(std::string_view name, VersionAccess access = VersionAccess::Public, Moment at = -1) {
    return Branch::Create(file.Get(), name, access, at);
  }

  HRESULT TryFind(std::string_view text) {
    return Guarded([&] { main->FindVersion(text); });
  }

  std::vector<String> List(const VersionFilter& filter) {
    const std::vector<VersionInfo> versions = main->ListVersions(filter);
    std::vector<String> names;
    for (const VersionInfo& version : versions) names.push_back(version.name);
    return names;
  }

  // Sets the time of the locks back by 25 * 3600000 = 90000000, enough for them to count as
  // expired, so that no test has to wait.
  void LetLocksExpire() { file.Sql("UPDATE kelvo_session SET locked = locked - 25 * 3600000"); }

  // Declared first, so that Ann is already the caller when the geodatabase and the wells are
  // created, and still is when they are destroyed.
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
  // A "%" must be taken as a plain name. Used as a pattern it would match any version.
  for (const String& text : {String("bob.Brücke"), String("%"), GuidText(kNullGuid)}) {
    EXPECT_EQ(TryFind(text), E_NO_SUCH_VERSION) << text;
  }
  {
    // The dot in the owner's name makes "b.ob.Brücke" hard to split. Version names may not have a
    // dot, so the last one is the one that parts owner and name.
    As bob("b.ob");
    Create("Brücke");
    // A bare name finds the caller's own version first, although Ann has one of the same name.
    EXPECT_EQ(Branch::Find(file.Get(), "Brücke").Info().name, "b.ob.Brücke");
  }
  As carl("carl");
  EXPECT_EQ(TryFind("Brücke"), E_NO_SUCH_VERSION) << "it could be either";
  EXPECT_OK(TryFind("b.ob.Brücke"));
}

TEST_F(Versions, RefuseBadAndTakenNames) {
  Create("plan");
  const Branch other = Create("other");
  // Creating and renaming follow the same rules. "PLAN" differs from Ann's version only in case,
  // "Default" is taken for all owners, and 63 letters are too many.
  const std::pair<String, HRESULT> cases[] = {{"PLAN", E_VERSION_EXISTS}, {"Default", E_VERSION_EXISTS},
                                              {"", E_VERSION_NAME},       {"a.b", E_VERSION_NAME},
                                              {"it's", E_VERSION_NAME},   {String(63, 'x'), E_VERSION_NAME}};
  for (const auto& [name, expected] : cases) {
    EXPECT_EQ(Guarded([&] { main->CreateVersion({name, -1}); }), expected) << name;
    EXPECT_EQ(Guarded([&] { other->Rename(name); }), expected) << name;
  }
  other->Rename("Third");
  file.Sql("UPDATE kelvo_version SET hidden = 1 WHERE name = 'Third'");
  EXPECT_THAT(List({}), ElementsAre("DVN.DEFAULT", "ann.plan"));
  // Both filters match a part of the text in any case: "AN" is in "ann" and "hir" in "Third".
  // Hidden versions are listed on request only.
  EXPECT_THAT(List({.owner = "AN", .name = "hir", .includeHidden = true}), ElementsAre("ann.Third"));
}

TEST_F(Versions, GiveOthersWhatTheirAccessSays) {
  // One row for each pairing of access and caller, with the answers expected for finding the
  // version, for writing its rows and for changing the version itself. "ANN" stands for the owner,
  // since user names ignore case.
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
      // The comparison turns into 1 or 0: one version is listed if it can be found, none
      // otherwise.
      EXPECT_EQ(List({.name = "plan"}).size(), each.find == S_OK);
      // The branch object was made by Ann, but holding it gives no rights: the current caller is
      // checked when the row is written.
      EXPECT_EQ(TryInsert(plan.Open("wells")), each.write);
      EXPECT_EQ(Guarded([&] { RestoreRows(plan.Open("wells"), {1}); }), each.write);
      EXPECT_EQ(Guarded([&] { plan->SetDescription("mine"); }), each.alter);
    }
    // Ann is the caller again here, and the name must be free for the next case.
    plan->Delete();
  }
  // The caller is held to a list of privileges and has none, so creating a version is refused even
  // though DEFAULT is open to the public.
  As viewer({.user = "viewer", .hasPrivileges = true});
  EXPECT_EQ(Guarded([&] { main->CreateVersion({"mine", -1}); }), E_NO_PERMISSION);
}

TEST_F(Versions, DefaultIsTheAdministratorsAndCanBeProtected) {
  const Branch plan = Create("plan");
  Insert(plan.Open("wells"), {});
  {
    // DVN is the owner that the name of DEFAULT shows, but calling oneself so does not make one
    // its owner.
    As impostor("DVN");
    EXPECT_EQ(Guarded([&] { main->SetDescription("mine"); }), E_ACCESSDENIED);
  }
  {
    As administrator(kAdministrator);
    EXPECT_EQ(Guarded([&] { main->Rename("other"); }), E_DEFAULT_VERSION);
    EXPECT_EQ(Guarded([&] { main->Delete(); }), E_DEFAULT_VERSION);
    main->SetAccess(static_cast<int32_t>(VersionAccess::Protected));
  }
  EXPECT_EQ(TryInsert(wells), E_ACCESSDENIED);
  // Ann owns the branch, yet a post writes into the target, so it is the access to DEFAULT that
  // counts.
  EXPECT_EQ(Guarded([&] { plan->Post("DEFAULT"); }), E_ACCESSDENIED);
  As administrator(kAdministrator);
  plan->Post("DEFAULT");
}

TEST_F(Versions, GoWithAllRightsToANewOwnerWhoHasNoneOfThatName) {
  const Branch plan = Create("plan", VersionAccess::Private);
  {
    As carl("carl");
    Create("plan");
  }
  plan->SetEvaluated(1234);
  plan->SetForReplica(true);
  // Carl already has a "plan", and the check ignores the case of his name. The refused call leaves
  // Ann the owner, so the next one can still succeed.
  EXPECT_EQ(Guarded([&] { plan->SetOwner("Carl"); }), E_VERSION_EXISTS);
  plan->SetOwner("bob");
  EXPECT_EQ(TryInsert(plan.Open("wells")), E_ACCESSDENIED);
  // The right to alter went over with the ownership, though Ann still holds the same object. The
  // value 1234 that she set before stays.
  EXPECT_EQ(Guarded([&] { plan->SetEvaluated(5678); }), E_ACCESSDENIED);
  EXPECT_THAT(file.Sql("SELECT owner, name FROM kelvo_version WHERE for_replica"), ElementsAre("bob|plan"));
  As bob("bob");
  EXPECT_EQ(Branch::Find(file.Get(), "bob.plan").Info().evaluated, 1234);
}

TEST_F(Versions, TakeNoLockOfTheirFormerOwnerAlong) {
  // The lock is tried both while it holds and after it has expired, since an expired one could
  // otherwise be taken up again by its session.
  for (const char* name : {"held", "expired"}) {
    const Branch plan = Create(name);
    const Guid session = plan.StartEditing();
    Update(plan.Open("wells"), 1, {{"depth", 20}});
    if (String(name) == "expired") LetLocksExpire();
    plan->SetOwner("bob");
    EXPECT_EQ(Guarded([&] { plan.sessions->Resume(session, true); }), E_NO_SESSION_LOCK) << name;
    As bob("bob");
    const Branch his = Branch::Find(file.Connect(), name);
    his.StartEditing();
    EXPECT_OK(TryInsert(his.Open("wells")));
    // Ann's 20 stays, because only her lock is dropped, not her edit. The null is the depth of the
    // row that Bob has just added.
    EXPECT_THAT(Rows(his.Open("wells"), "depth"), ElementsAre("20", "10", "null"));
  }
}

TEST_F(Versions, BeginAsTheirParentWasAtTheMoment) {
  // Taken before the rename, so a version that begins here must still see well 1 as "one".
  const Moment early = file->GetMoment();
  Update(wells, 1, {{"name", "later"}});
  const Branch parent = Create("parent", VersionAccess::Public, early);
  EXPECT_EQ(parent.Info().ancestor, early);
  Update(parent.Open("wells"), 2, {{"name", "parent's"}});
  const Branch child = Branch::Create(parent.workspace, "child");
  // The child has begun by now. Neither this delete nor that of the whole parent may change what
  // the child sees.
  Delete(parent.Open("wells"), 2);
  parent->Delete();

  EXPECT_THAT(Rows(child.Open("wells"), "name"), ElementsAre("one", "parent's"));
  child->Post("DEFAULT");
  // The child did not change well 1, so its older name must not overwrite "later". The change to
  // well 2 that it got from its parent counts as its own and is posted.
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("later", "parent's"));
  EXPECT_EQ(TryInsert(parent.Open("wells")), E_NO_SUCH_VERSION);
  EXPECT_EQ(Guarded([&] { main->CreateVersion({"ancient", 1000}); }), E_HISTORY_MISSING);
}

TEST_F(Versions, RefuseAGlobalIdThatAVisibleRowHas) {
  const auto planned = Create("plan").Open("wells");
  const Values twin = {{"global_id", ValueOf(wells, 1, "global_id")}};
  EXPECT_ANY_THROW(Insert(planned, twin));
  // Once the version has deleted its well 1, the global id is free there, although DEFAULT still
  // has the row.
  Delete(planned, 1);
  EXPECT_NO_THROW(Insert(planned, twin));
}

using Merging = Versions;

TEST_F(Merging, ByColumnPassesOverEditorStampsAndKeepsMeasuresWithTheirShape) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  Update(planned, 1, {{"name", "mine"}});
  // The new square is again 2 by 2, so the area stays 4 while DEFAULT's becomes 9. A merge that
  // treated the area as a column of its own would see it changed in DEFAULT alone and put 9 beside
  // a shape of area 4.
  Update(planned, 2, {{"shape", Box(5, 5, 7, 7)}});
  {
    As bob("bob");
    for (const int64_t id : {1, 2}) Update(wells, id, {{"shape", Box(0, 0, 3, 3)}});
  }
  EXPECT_TRUE(plan.Reconcile());
  // Name and shape were changed on different sides, so they merge without a conflict. The editor
  // differs on both sides and must not count as one.
  EXPECT_FALSE(GetConflict(planned, 1));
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
  // The reconcile moves the ancestor forward and keeps the former one, which the comparisons below
  // need.
  EXPECT_EQ(plan.Info().previousAncestor, before.ancestor);
  EXPECT_GT(plan.Info().reconciled, before.modified);

  const ComPtr<ITable> ancestorWells = plan->GetAncestor()->OpenTable("wells");
  // The ancestor shows the state that both sides started from, neither the 20 of the version nor
  // the 30 of DEFAULT.
  EXPECT_THAT(Rows(ancestorWells, "depth"), ElementsAre("10", "10"));

  EXPECT_EQ(Guarded([&] { SetInspected(planned, 3, true, ""); }), E_NO_CONFLICT);
  SetInspected(planned, 1, true, "asked Bob");
  EXPECT_TRUE(plan.State().hasUninspected);
  // Inspecting marks conflicts as seen but does not remove them, and marking all at once must
  // leave the note on well 1 as it is.
  SetAllInspected(planned, true);
  EXPECT_TRUE(plan.State().hasConflicts);
  EXPECT_FALSE(plan.State().hasUninspected);
  EXPECT_EQ(GetConflict(planned, 1).value().note, "asked Bob");

  // Restoring after a reconcile gives the row DEFAULT's value as of then, 30, not the common 10.
  // Well 1 keeps the version's 20.
  RestoreRows(planned, {2});
  plan->Post("DEFAULT");
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("20", "30"));
}

TEST_F(Merging, ConflictsOfAClassWithAYoungerHistoryCanBeLookedAtToo) {
  const ComPtr<ITable> trees = file.Create(Class("trees").Integer("height"));
  Insert(trees, {{"height", 10}});
  const Branch plan = Create("plan");
  // The history of the trees begins after the branch does. The common moment must therefore be one
  // that this history covers, at which the height was still 10.
  MakeHistory(file.Get(), "trees", Registration::BranchVersioned);
  Update(plan.Open("trees"), 1, {{"height", 20}});
  EXPECT_FALSE(plan.Reconcile());
  Update(trees, 1, {{"height", 30}});
  EXPECT_TRUE(plan.Reconcile());
  const Moment common = GetCommonMoment(plan.Open("trees"), 1).value();
  EXPECT_THAT(Rows(TableAt(trees, "", common), "height"), ElementsAre("10"));
}

TEST_F(Merging, APostThatFailsNamesAllRowsAndLeavesNothing) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  Update(planned, 1, {{"depth", 20}});
  // The name has a unique index. These become rows 3, 4 and 5 of the version, and DEFAULT takes
  // the first two names below, so the message must list 3 and 4 but not 5.
  for (const char* name : {"taken", "also taken", "free"}) Insert(planned, {{"name", name}});
  Update(wells, 2, {{"name", "taken"}});
  Insert(wells, {{"name", "also taken"}});
  EXPECT_EQ(Guarded([&] { plan->Post("DEFAULT"); }), E_NOT_POSTED);
  EXPECT_THAT(ErrorInfoText(*TakeErrorInfo()),
              HasSubstr("Rows 3, 4 of wells cannot be posted: UNIQUE constraint failed: wells.name."));
  // The change of well 1 could have been posted by itself, but one refused row undoes the whole
  // post. The null belongs to the row that DEFAULT added.
  EXPECT_THAT(Rows(wells, "depth"), ElementsAre("10", "10", "null"));

  // As another program may have it.
  file.Sql("CREATE TRIGGER kept BEFORE UPDATE ON wells BEGIN SELECT RAISE(IGNORE); END");
  EXPECT_EQ(Guarded([&] { plan->Post("DEFAULT"); }), E_NOT_POSTED);
  EXPECT_THAT(ErrorInfoText(*TakeErrorInfo()), HasSubstr("Row 1 of wells cannot be posted: a constraint or trigger"));
  file.Sql("DROP TRIGGER kept");

  // Now both sides have changed well 1. The missing reconcile is reported ahead of the taken
  // names, which would still stop the post.
  Update(wells, 1, {{"depth", 30}});
  EXPECT_EQ(Guarded([&] { plan->Post("DEFAULT"); }), E_NOT_RECONCILED);
  EXPECT_THAT(ErrorInfoText(*TakeErrorInfo()), HasSubstr("Row 1 of wells"));
}

TEST_F(Merging, AnEditOfDefaultInTheUnitOfAReconcileIsNotTakenAsSeen) {
  const Branch plan = Create("plan");
  EditGuard guard(plan.workspace);
  guard.Start();
  plan.Reconcile();
  // This comes after the reconcile, though in the same unit of work. If it passed for seen, the
  // post would overwrite 30 with 20.
  Update(wells, 1, {{"depth", 30}});
  Update(plan.Open("wells"), 1, {{"depth", 20}});
  EXPECT_EQ(Guarded([&] { plan->Post("DEFAULT"); }), E_NOT_RECONCILED);
}

TEST_F(Merging, PostedRowsTakeTheirAttachmentsAndOutliveTheUnitOfWork) {
  file.EnableAttachments(wells);
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  const int64_t far = Insert(planned, {{"name", "far"}, {"shape", Box(90, 90, 99, 99)}});
  Update(planned, 2, {{"name", "kept back"}});
  const ComPtr<IAttachments> attachments = planned->GetAttachments();
  for (const int64_t parent : {int64_t{2}, far}) {
    attachments->Add(parent, {.name = Format("%d.txt", parent), .contentType = "text/plain", .data = "x"});
  }
  // Asks for the far well alone, so the file of well 2 is left out. Its rows are posted together
  // with the wells below.
  const RowSet files = GetAttachmentsToPost(planned, {far}).value();
  {
    // The guard is left without being completed, which undoes the delete of well 1. The post made
    // within it must last all the same.
    EditGuard dropped(plan.workspace);
    dropped.Start();
    plan->PostRows({{"wells", {1, far}}, files});
    Delete(planned, 1);
  }
  EXPECT_THAT(Rows(wells, "name"), ElementsAre("one", "two", "far"));
  EXPECT_THAT(Rows(planned, "name"), ElementsAre("one", "kept back", "far"));
  EXPECT_THAT(Rows(file.Open(files.dataset), "name"), ElementsAre("3.txt"));
  // The estimates have to follow the post too: a third row, and an extent that now reaches 99.
  EXPECT_EQ(wells->EstimateCount(), 3);
  EXPECT_EQ(wells->EstimateExtent().xMax, 99);
  const std::vector<String> modified = plan->GetModifiedClasses(0);
  // Both are still listed, because the renamed well 2 and its file were not posted.
  EXPECT_THAT(modified, ElementsAre("wells", files.dataset));
}

TEST_F(Merging, AnExtentEndsWhereItsRowsDoAlsoInAVersionThatStillHasThem) {
  const int64_t far = Insert(wells, {{"shape", Box(90, 90, 99, 99)}});
  // Both branches begin while the far well exists. One deletes it and posts that; the other must
  // go on seeing it, so the two extents differ.
  const Branch old = Create("old"), plan = Create("plan");
  Delete(plan.Open("wells"), far);
  plan->Post("DEFAULT");
  EXPECT_LT(wells->EstimateExtent().xMax, 90);
  EXPECT_EQ(old.Open("wells")->GetExtent().xMax, 99);
}

using Sessions = Versions;

TEST_F(Sessions, AWriteLockKeepsOutEveryRequestThatHasNotJoined) {
  const Branch plan = Create("plan");
  const Guid session = plan.StartEditing();
  // Detaching ends the use of the session here but leaves its lock in place, as between two
  // requests of one client.
  plan.sessions->Detach();

  const Branch next = Branch::Find(file.Connect(), "plan");
  EXPECT_TRUE(next.State().isLockedByOther);
  // The caller is Ann here as well. The lock belongs to the session, so the same user on another
  // connection is kept out until she resumes it.
  EXPECT_EQ(TryInsert(next.Open("wells")), E_LOCK_CONFLICT);
  EXPECT_EQ(Guarded([&] { EditGuard(next.workspace).Start(); }), E_LOCK_CONFLICT);
  EXPECT_EQ(Guarded([&] { next->Reconcile("DEFAULT", false, true); }), E_LOCK_CONFLICT);
  EXPECT_EQ(Guarded([&] { next.sessions->Resume(NewGuid(), true); }), E_NO_SESSION_LOCK);
  // The session is tied to its version, so another branch refuses it. DEFAULT accepts it in the
  // next step.
  EXPECT_EQ(Guarded([&] { Create("other").sessions->Resume(session, true); }), E_ACCESSDENIED);
  main.sessions->Resume(session, true);
  {
    As bob("bob");
    // Knowing the id is not enough: a session can be neither resumed nor started again by a user
    // who does not own it.
    EXPECT_EQ(Guarded([&] { next.sessions->Resume(session, false); }), E_ACCESSDENIED);
    EXPECT_EQ(Guarded([&] { next.sessions->Start(session); }), E_ACCESSDENIED);
    // Bob may have a session of his own beside Ann's lock; he is stopped when he wants to edit.
    next.sessions->Start(NewGuid());
    EXPECT_EQ(Guarded([&] { next.sessions->StartSessionEditing(); }), E_LOCK_CONFLICT);
  }
  EXPECT_EQ(Guarded([&] { plan->Delete(); }), E_VERSION_IN_USE);

  next.sessions->Resume(session, true);
  EXPECT_OK(TryInsert(next.Open("wells")));
  // The editing has to be ended first, with a decision to keep or discard, before the session
  // itself can stop.
  EXPECT_EQ(Guarded([&] { next.sessions->Stop(); }), E_SESSION_EDITING);
  next.sessions->StopSessionEditing(true);
  EXPECT_EQ(Guarded([&] { next.sessions->UndoTo(1); }), E_SESSION_NOT_EDITING);
  next.sessions->Stop();
  const std::vector<VersionLock> locks = plan->GetLocks();
  // Ann's lock went when her session stopped. Bob's session was not stopped, so his read lock is
  // what remains.
  ASSERT_EQ(locks.size(), 1u);
  EXPECT_EQ(locks[0].owner, "bob");
  EXPECT_EQ(locks[0].type, kReadLock);
}

TEST_F(Sessions, DiscardingUndoesEditsAndReconcilesSinceTheStart) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  // This edit is older than the session and must survive the discard, unlike the row inserted
  // after it.
  Update(planned, 1, {{"depth", 20}});
  Update(wells, 1, {{"depth", 30}});
  Update(wells, 2, {{"depth", 30}});
  plan.StartEditing();
  Insert(planned, {{"depth", 40}});
  ASSERT_TRUE(plan.Reconcile());
  plan.sessions->StopSessionEditing(false);
  // Well 2 had become 30 through the reconcile. That it is 10 again shows that the reconcile was
  // undone too, with its conflicts and its time.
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
      main.sessions->PurgeLocks(plan.Info().id);
    } else {
      LetLocksExpire();
      // Nobody has written meanwhile.
      plan.sessions->Resume(session, true);
      EXPECT_TRUE(Branch::Find(file.Connect(), plan.Info().name).State().isLockedByOther);
      LetLocksExpire();
    }
    // Another connection writes now that the lock is gone. Going back to the start of the session
    // would destroy this edit, so the old session must lose its right to discard.
    Update(Branch::Find(file.Connect(), plan.Info().name).Open("wells"), 2, {{"depth", 30}});

    EXPECT_EQ(TryInsert(plan.Open("wells")), E_NO_SESSION_LOCK);
    EXPECT_EQ(Guarded([&] { plan.sessions->StopSessionEditing(false); }), E_NO_SESSION_LOCK);
    EXPECT_EQ(Guarded([&] { plan.sessions->Resume(session, true); }), E_NO_SESSION_LOCK);
    // Both edits remain: the refused discard took back neither the 30 nor the session's own 20.
    EXPECT_THAT(Rows(plan.Open("wells"), "depth"), ElementsAre("20", "30"));
  }
}

TEST_F(Sessions, OfThoseWhoMayNoLongerWriteTheVersionDiscardNothing) {
  const Branch plan = Create("plan");
  As bob("bob");
  const Branch his = Branch::Find(file.Connect(), "plan");
  his.StartEditing();
  Update(his.Open("wells"), 1, {{"depth", 20}});
  {
    As again("ann");
    // Bob loses the right to write in the middle of his session.
    plan->SetAccess(static_cast<int32_t>(VersionAccess::Protected));
  }
  // Undoing and discarding both change rows, so they need the right to write. Ending the session
  // with its edits kept changes none and stays possible, so Bob can still let go of the lock.
  EXPECT_EQ(Guarded([&] { his.sessions->UndoTo(1); }), E_ACCESSDENIED);
  EXPECT_EQ(Guarded([&] { his.sessions->StopSessionEditing(false); }), E_ACCESSDENIED);
  his.sessions->StopSessionEditing(true);
  EXPECT_THAT(Rows(plan.Open("wells"), "depth"), ElementsAre("20", "10"));
}

TEST_F(Sessions, LoseTheirLocksOnlyToThoseWhoMayWriteTheVersion) {
  const Branch guarded = Create("guarded", VersionAccess::Protected), open = Create("open");
  {
    As bob("bob");
    EXPECT_EQ(Guarded([&] { main.sessions->PurgeLocks(guarded.Info().id); }), E_ACCESSDENIED);
    main.sessions->PurgeLocks(open.Info().id);
  }
  // Ann owns both versions, but as a caller held to privileges she has none for writing, and being
  // the owner does not make up for that.
  As reader(Caller{.user = "ann", .hasPrivileges = true});
  EXPECT_EQ(Guarded([&] { main.sessions->PurgeLocks(open.Info().id); }), E_ACCESSDENIED);
  EXPECT_EQ(TryInsert(open.Open("wells")), E_ACCESSDENIED);
}

TEST_F(Sessions, AreListedAlsoWhenExpiredAndTellWhoMayPost) {
  const Branch plan = Create("plan"), other = Create("other");
  plan.StartEditing();
  LetLocksExpire();
  As administrator(kAdministrator);
  // The session is started but does not edit, so it shows the read lock, 1, where Ann's has the
  // write lock, 2.
  other.sessions->Start(NewGuid());
  const auto list = [&] {
    const std::vector<VersionLock> locks = main.sessions->ListLocks();
    std::vector<String> lines;
    for (const VersionLock& lock : locks) lines.push_back(Format("%s %d %d", lock.owner, lock.type, int{lock.canPost}));
    return lines;
  };
  EXPECT_THAT(list(), ElementsAre("ann 2 1", "root 1 1"));
  main->SetAccess(static_cast<int32_t>(VersionAccess::Protected));
  // Whether the holder may post is worked out anew from the access to DEFAULT: protecting it
  // changes Ann's answer but not the administrator's, and the locks stay as they are.
  EXPECT_THAT(list(), ElementsAre("ann 2 0", "root 1 1"));
  main.sessions->PurgeLocks(plan.Info().id);
  EXPECT_THAT(list(), ElementsAre("root 1 1"));
}

TEST_F(Sessions, AContinuedOperationIsOneStepWithTheLastButNeverWithAReconcile) {
  const Branch plan = Create("plan");
  const auto planned = plan.Open("wells");
  plan.StartEditing();
  const auto edit = [&](int64_t id, int depth, bool continues) {
    const auto work = query<IUnitOfWork>(plan.workspace);
    // Has to come before the unit starts, since it decides whether the operation gets a moment of
    // its own or shares that of the last.
    if (continues) plan.sessions->ContinueOperation();
    work->Start();
    work->StartOperation();
    // The version sees well 1, so a second row with its global id is refused. The edit after it
    // must still belong to the same operation.
    EXPECT_ANY_THROW(Insert(planned, {{"global_id", ValueOf(wells, 1, "global_id")}})) << "a refused row ends nothing";
    Update(planned, id, {{"depth", depth}});
    const Moment moment = plan.workspace->GetMoment();
    work->StopOperation();
    work->Stop(true);
    return moment;
  };
  const Moment first = edit(1, 20, false);
  const auto lastEdit = [&] { return planned->GetLastEdit(); };
  const Date lastOfFirst = lastEdit();
  // The continued edit has the moment of the first, so one undo covers both. The time of the last
  // edit must move on nevertheless.
  EXPECT_EQ(edit(2, 20, true), first);
  EXPECT_GT(lastEdit(), lastOfFirst) << "cached answers go by it";
  EXPECT_GT(edit(1, 30, false), first);
  plan.Reconcile();
  // The last step is now the reconcile, so asking to continue must begin a new one. Otherwise the
  // edit and the reconcile could not be undone apart.
  EXPECT_GT(edit(2, 30, true), plan.Info().reconciled);

  // The moment given is the last one that stays. Both edits of 20 were made at it and remain,
  // while the later 30s and the reconcile go. One moment less takes both away together.
  plan.sessions->UndoTo(first);
  EXPECT_THAT(Rows(planned, "depth"), ElementsAre("20", "20"));
  plan.sessions->UndoTo(first - 1);
  EXPECT_THAT(Rows(planned, "depth"), ElementsAre("10", "10"));
}

}  // namespace
}  // namespace kelvo::test
