/*
 * Checks the life of a session on a version: startReading takes a shared lock, startEditing raises
 * it to the single write lock, stopEditing saves or discards, and stopReading lets go. The tests
 * drive these calls with two session ids and sometimes a second user, and look at the error codes,
 * the HTTP status, the log and the lock lists. Depths() then shows which edits survived.
 */
#include "base/errors.h"
#include "version_service.h"

namespace kelvo::test {
namespace {

using Sessions = VersionService;

TEST_F(Sessions, ManyReadOneWritesAndADiscardLeavesTheRowsAsTheyWere) {
  const KnownVersion plan = Create("plan");
  // Editing needs the read lock first, even when nobody else uses the version.
  EXPECT_EQ(InSession(plan, "startEditing").result, E_NO_SESSION_LOCK);
  EXPECT_EQ(InSession(plan, "startReading").body, "{}");
  EXPECT_EQ(KeysOf(InSession(plan, "startEditing").json), "moment");
  EXPECT_EQ(InSession(plan, "startReading", "", kS2).body, "{}");
  EXPECT_EQ(InSession(plan, "startEditing", "", kS2).result, E_LOCK_CONFLICT);
  // The write lock has to be given up through stopEditing before the session can end.
  EXPECT_EQ(InSession(plan, "stopReading").result, E_SESSION_EDITING);
  const Answer document = Ask(plan.address);
  // The three values are joined into one string, here "true", "true" and "ann".
  EXPECT_EQ(document.At("isBeingEdited") + document.At("isBeingRead") + document.At("lockOwner"), "truetrueann");

  SetDepth(plan, 1, 20);
  EXPECT_EQ(Depths(plan) + " " + Depths(Default()), "20,10,10 10,10,10");
  // Discarding brings well 1 back from 20 to 10. The session keeps its read lock, which is why the
  // calls below fail with E_SESSION_NOT_EDITING and not with E_NO_SESSION_LOCK.
  EXPECT_EQ(InSession(plan, "stopEditing", R"(, "saveEdits": false)").body, "{}");
  EXPECT_EQ(Depths(plan), "10,10,10");
  constexpr char kRows[] = R"(, "rows": [{"layerId": 0, "objectIds": [1]}])";
  for (const auto& [operation, more] : {std::pair("deleteForwardEdits", R"(, "moment": 1)"),
                                        {"reconcile", ""},
                                        {"inspectConflicts", R"(, "inspectAll": true)"},
                                        {"restoreRows", kRows},
                                        {"post", kRows},
                                        {"partialPost", kRows}}) {
    EXPECT_EQ(InSession(plan, operation, more).result, E_SESSION_NOT_EDITING) << operation;
  }
  // kS2 stops twice on purpose: stopping without a lock also succeeds, so a client can repeat the
  // call.
  for (const char* session : {kS1, kS2, kS2}) EXPECT_EQ(InSession(plan, "stopReading", "", session).body, "{}");
  EXPECT_EQ(Ask(plan.address).At("isLocked"), "false");
}

TEST_F(Sessions, WhatTheStateOfAVersionRefusesIsNoFaultOfTheServer) {
  const KnownVersion plan = Editing();
  SetDepth(plan, 1, 20);
  SetDepth(Default(), 1, 30);
  Succeeding(InSession(plan, "startReading", "", kS2));
  // In order: well 1 differs on both sides and is not reconciled, the session is still editing,
  // kS2 merely reads, kS1 holds the write lock, and the name is taken.
  for (const Answer& answer :
       {InSession(plan, "post"), InSession(plan, "stopReading"), InSession(plan, "reconcile", "", kS2),
        InSession(plan, "startEditing", "", kS2), Ask("", "create", R"({"versionName": "plan"})")})
    EXPECT_EQ(answer.status, 409) << answer.body;
  Service().caller.user = "bob";
  // For Bob the same post is a matter of rights, so 403 takes the place of 409.
  EXPECT_EQ(InSession(plan, "post").status, 403);
}

TEST_F(Sessions, TheLogTellsEachRequestAndWhyItFailed) {
  const KnownVersion plan = Create("plan");
  Succeeding(InSession(plan, "startReading"));
  const String inSession = Format(";Version Name:ann.plan;Session ID:%s", kS1);
  const auto notEditing = [](const char* name) {
    return Format("%s must be in an edit session (StartEditing) (version name: ann.plan)", name);
  };
  // The order matters at the end: the first stopReading releases the lock, so the second logs that
  // it had none. The session only reads, which makes reconcile, restoreRows and post fail with
  // their messages.
  const struct {
    String resource, operation, first, last;
  } cases[] = {
      {plan.address, "", "Begin VersionResource", "End VersionResource"},
      {"locks", "", "Begin LocksResource", "End LocksResource"},
      {"", "lockInfos", "Begin HandleREST_LockInfosOperation", "End HandleREST_LockInfosOperation"},
      {plan.address, "differences", "Begin Differences", "End Differences" + inSession},
      {plan.address, "reconcile", "Begin Reconcile", notEditing("Reconcile")},
      {plan.address, "restoreRows", "Begin RestoreRows", notEditing("RestoreRows ")},
      {plan.address, "post", "Begin Post", Format("%s (%s)", notEditing("Post"), ErrorText(E_SESSION_NOT_EDITING))},
      {"diagnostics", "verify", "Begin HandleREST_DiagnosticsVerifyOperation",
       Format("DeserializeDiagnosticsVerifyParams failure (%s [layerIds])", ErrorText(E_PARAMETER_MISSING))},
      {plan.address, "stopReading", "Begin StopReading", "End StopReading" + inSession},
      {plan.address, "stopReading", "Begin StopReading", "End StopReading without a lock" + inSession},
  };
  for (const auto& [resource, operation, first, last] : cases) {
    Service().log.Clear();
    // One input serves all the cases. It has no layerIds, which is what the verify case needs in
    // order to fail.
    Ask(resource, operation, Format(R"({"sessionId": "%s", "rows": []})", kS1));
    // Other log lines may stand beside the two, and their order is not checked.
    EXPECT_THAT(Service().log.Texts(), ::testing::IsSupersetOf({first, last}));
  }
}

TEST_F(Sessions, DefaultHasNone) {
  // Reading Default is accepted but leaves no lock behind, as the empty list shows.
  EXPECT_EQ(InSession(Default(), "startReading").body, "{}");
  EXPECT_EQ(Ask("locks").body, R"({"locks":[]})");
  for (const char* operation : {"startEditing", "conflicts", "restoreRows"}) {
    EXPECT_EQ(InSession(Default(), operation, R"(, "rows": [])").result, E_DEFAULT_VERSION) << operation;
  }
}

TEST_F(Sessions, UndoGoesBackToAMomentButNotBehindTheStartOfEditing) {
  const KnownVersion plan = Editing();
  SetDepth(plan, 1, 20);
  Succeeding(InSession(plan, "stopEditing", R"(, "saveEdits": true)"));
  Succeeding(InSession(plan, "startEditing"));
  const String moment = SetDepth(plan, 2, 30).At("editMoment");
  SetDepth(plan, 3, 40);
  // The edit made at the given moment stays and later ones go: well 2 keeps its 30, well 3 falls
  // back to 10.
  Succeeding(InSession(plan, "deleteForwardEdits", R"(, "moment": )" + moment));
  EXPECT_EQ(Depths(plan), "20,30,10");
  // A moment far beyond the last edit, and beyond any 64-bit integer, undoes nothing and must not
  // fail.
  Succeeding(InSession(plan, "deleteForwardEdits", R"(, "moment": 1e308)"));
  EXPECT_EQ(Depths(plan), "20,30,10");
  // Moment 0 lies before everything, yet the undo stops where this edit session began. The 20 of
  // well 1, saved in the earlier one, survives.
  Succeeding(InSession(plan, "deleteForwardEdits", R"(, "moment": 0)"));
  EXPECT_EQ(Depths(plan), "20,10,10");
}

TEST_F(Sessions, LocksAreListedByFilters) {
  const KnownVersion plan = Editing(), other = Create("other");
  Service().caller.user = "bob";
  Succeeding(InSession(other, "startReading", "", kS2));
  const Answer all = Ask("", "lockInfos");
  EXPECT_EQ(all.At("locks/0/sessionId") + all.At("locks/0/lockDuration") + all.At("locks/0/canPost"),
            String(kS1) + "24true");
  EXPECT_EQ(Ask("locks").At("locks/*/lockType"), "write,read");
  const auto owners = [&](const char* filter) { return Ask("", "lockInfos", filter).At("locks/*/lockOwner"); };
  EXPECT_EQ(owners(R"({"lockTypeFilter": "read"})"), "bob");
  // The owner is matched without regard to case, and below a part of the version name is enough.
  EXPECT_EQ(owners(R"({"lockOwnerFilter": "ANN"})"), "ann");
  EXPECT_EQ(owners(R"({"versionNameFilter": "oth"})"), "bob");
  // Bob holds a lock, but both versions belong to Ann; this filter looks at the owner of the
  // version.
  EXPECT_EQ(owners(R"({"versionOwnerFilter": "bob"})"), "");

  Service().caller.user = "ann";
  // Ann owns the version, but Bob's read lock still keeps her from altering or deleting it.
  EXPECT_EQ(Ask(other.address, "alter", R"({"description": "mine"})").result, E_VERSION_IN_USE);
  EXPECT_EQ(Ask("", "delete", R"({"versionName": "other"})").result, E_VERSION_IN_USE);
  // Moves Bob's lock 25 hours back in milliseconds, one hour more than the lock duration of 24, so
  // that it has expired.
  data.Sql("UPDATE kelvo_session SET locked = locked - 25 * 3600000 WHERE owner = 'bob'");
  EXPECT_EQ(owners("{}"), "ann");
  EXPECT_EQ(owners(R"({"includeExpiredLocks": true})"), "bob,ann");
  data.Sql("UPDATE kelvo_version SET hidden = 1 WHERE name = 'plan'");
  EXPECT_EQ(owners("{}"), "");
  // Bob's expired lock stays out, because each of the two switches widens the list only in its own
  // respect.
  EXPECT_EQ(owners(R"({"includeHiddenVersions": true})"), "ann");
}

TEST_F(Sessions, OneWhoseLockIsPurgedKeepsItsEditsAndMakesNoMore) {
  const KnownVersion plan = Editing();
  SetDepth(plan, 1, 20);
  EXPECT_EQ(Ask("", "purgeLock", R"({"versionName": "nothing"})").result, E_NO_SUCH_VERSION);
  // The short name is enough here; the version was created as ann.plan.
  EXPECT_EQ(Ask("", "purgeLock", R"({"versionName": "plan"})").body, "{}");
  EXPECT_EQ(TryEdit(plan, R"("deletes": [2])").result, E_NO_SESSION_LOCK);
  // The discard is refused along with the rest, so the 20 of well 1 remains in the version, as the
  // last line confirms.
  EXPECT_EQ(InSession(plan, "stopEditing", R"(, "saveEdits": false)").result, E_NO_SESSION_LOCK);
  EXPECT_EQ(InSession(plan, "post").result, E_NO_SESSION_LOCK);
  EXPECT_EQ(InSession(plan, "differences").At("differences/0/updates"), "[1]");
  EXPECT_EQ(InSession(plan, "stopReading").body, "{}");
  EXPECT_EQ(Depths(plan), "20,10,10");
}

}  // namespace
}  // namespace kelvo::test
