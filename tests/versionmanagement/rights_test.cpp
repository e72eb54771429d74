/*
 * Checks what a caller may see and do with a branch version and its rows, through the version
 * management service and the feature service beside it. Typically Ann builds the state with the
 * fixture's helpers, then the test changes Service().caller and asks again, so what one user made
 * is judged for another. A refusal has to be of the right kind: unknown version, denied access or
 * missing privilege. OwnedRows and VisibleRows add row ownership and layer definitions, whose
 * options must be set before the first request.
 */
#include "sibling/rights.h"

#include "version_service.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using Rights = VersionService;

TEST_F(Rights, APrivateVersionIsNotThereForOthersOnAnyRoad) {
  const KnownVersion plan = Editing("plan", "private");
  Service().caller.user = "bob";
  // The empty operation asks for the version resource itself. Bob must get the same answer as for
  // a name that does not exist, or the refusal would tell him that the version is there.
  for (const char* operation : {"", "startReading", "differences", "conflicts", "alter", "reconcile", "post"}) {
    EXPECT_EQ(InSession(plan, operation).result, E_NO_SUCH_VERSION) << operation;
  }
  // These two find the version by its name in the input instead of by its address.
  for (const char* operation : {"delete", "purgeLock"}) {
    EXPECT_EQ(Ask("", operation, R"({"versionName": "ann.plan"})").result, E_NO_SUCH_VERSION) << operation;
  }
  // The lists must succeed, just without Ann's entries. Both the version name ann.plan and its
  // lock owner contain "ann", so one substring covers them.
  for (const Answer& list : {Ask("versions"), Ask("locks"), Ask("", "versionInfos"), Ask("", "lockInfos")}) {
    EXPECT_THAT(Succeeding(list).body, Not(HasSubstr("ann")));
  }
  // The closing brace is left out, so that each road's `end` can close the object or add members
  // first.
  const String inVersion = R"({"gdbVersion": "ann.plan", "where": "1=1", "objectIds": "1", "layerDefs": {"0": "1=1"})";
  const std::array<const char*, 3> roads[] = {
      {"layers/0", "query", "}"},
      {"layers/0", "query", R"(, "outStatistics": [{"statisticType": "count", "name": "n"}]})"},
      {"", "query", "}"},
      {"layers/0", "queryAttachments", "}"},
      {"layers/0/features/1", "", "}"},
      {"layers/0/features/1/attachments", "", "}"},
  };
  // Root sends the identical request as Bob. His 200 proves that it is well formed, so Bob's
  // failure comes from who he is and not from a bad parameter.
  for (const auto& [resource, operation, end] : roads) {
    Service().caller = {.user = "bob"};
    EXPECT_NE(Service().Ask(resource, operation, inVersion + end).status, 200) << resource << " " << operation;
    Service().caller = {.user = "root", .isOwner = true};
    EXPECT_EQ(Service().Ask(resource, operation, inVersion + end).status, 200) << resource << " " << operation;
  }
  EXPECT_EQ(Ask("locks").At("locks/0/versionName"), "ann.plan");
}

// The version is public here, so Bob may know of it and the answer is E_ACCESSDENIED, not
// E_NO_SUCH_VERSION. InSession sends kS1 by default, the session that Ann opened.
TEST_F(Rights, ASessionIdIsOfNoUseToAnotherUser) {
  const KnownVersion plan = Editing();
  SetDepth(plan, 1, 20);
  Service().caller.user = "bob";
  constexpr char kRows[] = R"(, "rows": [{"layerId": 0, "objectIds": [1]}])";
  // The first element is spelled as a std::pair because the type of the list is deduced from it;
  // the braced elements after it cannot supply one.
  for (const auto& [operation, more] : {std::pair("startReading", ""),
                                        {"stopReading", ""},
                                        {"startEditing", ""},
                                        {"stopEditing", R"(, "saveEdits": false)"},
                                        {"deleteForwardEdits", R"(, "moment": 0)"},
                                        {"differences", ""},
                                        {"reconcile", ""},
                                        {"conflicts", ""},
                                        {"inspectConflicts", R"(, "inspectAll": true)"},
                                        {"restoreRows", kRows},
                                        {"post", kRows},
                                        {"partialPost", kRows}}) {
    EXPECT_EQ(InSession(plan, operation, more).result, E_ACCESSDENIED) << operation;
  }
  EXPECT_EQ(TryEdit(plan, R"("deletes": [2])").status, 403);
  // Well 1 still has Ann's 20 and well 2 is still there, so none of the refused calls changed a
  // row.
  EXPECT_EQ(Depths(plan), "20,10,10");
}

TEST_F(Rights, FollowPrivilegesAndTheAccessOfTheVersion) {
  const KnownVersion plan = Editing("plan", "protected");
  const auto purge = [&] { return Ask("", "purgeLock", R"({"versionName": "ann.plan"})").result; };
  Service().caller = {.user = "bob", .privileges = ""};
  EXPECT_EQ(Ask("", "create", R"({"versionName": "mine"})").result, orvane::E_OPERATION_NOT_PERMITTED);
  EXPECT_EQ(Ask("", "versionInfos").status, 200);
  // Reading a protected version needs neither a privilege nor ownership. Bob takes kS2, since kS1
  // is Ann's.
  EXPECT_EQ(InSession(plan, "startReading", "", kS2).status, 200);

  Service().caller.privileges = "manageVersions";
  Create("mine");
  // The privilege that let Bob create a version of his own does not cover purging; the refusal is
  // about the privilege, not the version.
  EXPECT_EQ(purge(), orvane::E_OPERATION_NOT_PERMITTED);

  Service().caller.privileges = "edit";
  // With "edit" the privilege check passes, and the access of Ann's protected version now refuses
  // him.
  EXPECT_EQ(purge(), E_ACCESSDENIED);
  // Ann is still editing, yet the answer is not E_LOCK_CONFLICT: access is judged before the lock.
  EXPECT_EQ(InSession(plan, "startEditing", "", kS2).result, E_ACCESSDENIED);
  Service().caller.isOwner = true;
  EXPECT_EQ(purge(), S_OK);
}

// Ann has changed her well 1, deleted her well 2 and added well 4. Bob, who has changed his well 3, now edits.
class OwnedRows : public VersionService {
 protected:
  // Sets the options first, because Editing() sends the first request and starts the service.
  // Afterwards the version holds wells 1, 3 and 4 with the depths 20, 30 and 40.
  void Begin(const char* othersMayUpdate) {
    options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToUpdate", othersMayUpdate}};
    data.Sql("UPDATE wells SET creator = iif(object_id = 3, 'bob', 'ann')");
    plan = Editing();
    SetDepth(plan, 1, 20);
    Succeeding(TryEdit(plan, R"("deletes": [2], "adds": [{"attributes": {"depth": 40}}])"));
    Succeeding(InSession(plan, "stopEditing", R"(, "saveEdits": true)"));
    // Ann has to give up kS1 completely: TryEdit sends only that id, so Bob must open the same one
    // to make his own edit.
    Succeeding(InSession(plan, "stopReading"));
    Service().caller.user = "bob";
    for (const char* operation : {"startReading", "startEditing"}) Succeeding(InSession(plan, operation));
    SetDepth(plan, 3, 30);
  }

  HRESULT Restore(const char* ids) {
    return InSession(plan, "restoreRows", Format(R"(, "rows": [{"layerId": 0, "objectIds": [%s]}])", ids)).result;
  }

  KnownVersion plan;
};

TEST_F(OwnedRows, AreRestoredByTheirOwnersAndAdministratorsAlone) {
  Begin("false");
  // Restoring well 1 would update, 2 would insert and 4 would delete a row of Ann's. In "2, 3" one
  // foreign row fails the whole call, so Bob's own well 3 keeps its 30.
  for (const char* ids : {"1", "2", "4", "2, 3"}) EXPECT_EQ(Restore(ids), E_ACCESSDENIED) << ids;
  EXPECT_EQ(Depths(plan), "20,30,40");
  // The unknown id 99 is passed over without an error, and well 3 goes back from 30 to 10.
  EXPECT_EQ(Restore("3, 99"), S_OK);
  EXPECT_EQ(Depths(plan), "20,10,40");
  Service().caller.isOwner = true;
  // An administrator restores all three: well 1 returns to 10, well 2 reappears and the added well
  // 4 vanishes, which leaves wells 1 to 3.
  EXPECT_EQ(Restore("1, 2, 4"), S_OK);
  EXPECT_EQ(Depths(plan), "10,10,10");
}

TEST_F(OwnedRows, AreNotTakenAwayByWhoMayOnlyUpdateThem) {
  Begin("true");
  // Well 4 does not exist in the state that is restored, so restoring it means deleting it, and
  // the right to update does not extend to that.
  EXPECT_EQ(Restore("4"), E_ACCESSDENIED);
  EXPECT_EQ(Restore("1, 2"), S_OK);
  EXPECT_EQ(Depths(plan), "10,10,30,40");
}

// Each well has a conflict; well 2 is outside the definition, and well 3 is Bob's.
class VisibleRows : public VersionService {
 protected:
  // The administrator flag lets Ann change Bob's well 3 too; it is cleared at the end so that the
  // answers are judged for an ordinary caller. Set the options before calling this, since it
  // starts the service.
  void MakeConflicts() {
    data.Sql("UPDATE wells SET creator = iif(object_id = 3, 'bob', 'ann')");
    Service().caller.isOwner = true;
    plan = Editing();
    for (const int id : {1, 2, 3}) SetDepth(plan, id, 20);
    data.Sql("UPDATE wells SET depth = 30");
    Succeeding(InSession(plan, "reconcile"));
    Service().caller.isOwner = false;
  }

  KnownVersion plan;
};

TEST_F(VisibleRows, AreThoseThatAQueryShowsWithItsFields) {
  // The definition drops well 2 and the ownership rule drops Bob's well 3, so just well 1 is left
  // for Ann. The hidden name field must not leak through conflicts either.
  options.map = R"({"layers": [{"id": 0, "name": "Wells", "source": "wells", "definition": "name <> 'two'",
                                "fields": [{"name": "name", "visible": false}]}]})";
  options.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}};
  MakeConflicts();
  EXPECT_EQ(Query(plan).At("features/*/attributes/object_id"), "1");
  EXPECT_EQ(InSession(plan, "differences").At("differences/0/updates"), "[1]");
  const Answer features = InSession(plan, "differences", R"(, "resultType": "features")"),
               conflicts = InSession(plan, "conflicts");
  EXPECT_EQ(features.At("features/0/updates"), Query(plan).At("features"));
  EXPECT_EQ(conflicts.At("conflicts/0/updateUpdateConflicts/*/ancestorVersion/attributes/object_id"), "1");
  EXPECT_THAT(conflicts.body, Not(HasSubstr("name")));
}

TEST_F(VisibleRows, MoveBetweenLayersAsADeleteAndAnInsert) {
  options.map = R"({"layers": [{"id": 0, "name": "Shallow", "source": "wells", "definition": "depth < 15"},
                               {"id": 1, "name": "Deep", "source": "wells", "definition": "depth > 15"}]})";
  plan = Editing();
  // Going from 10 to 20 takes well 1 out of "depth < 15" and into "depth > 15". The one update is
  // therefore a delete in layer 0, shown with the old depth, and an insert in layer 1, shown with
  // the new one.
  SetDepth(plan, 1, 20);
  EXPECT_EQ(InSession(plan, "differences").body,
            R"({"differences":[{"layerId":0,"deletes":[1]},{"layerId":1,"inserts":[1]}]})");
  const Answer features = InSession(plan, "differences", R"(, "resultType": "features")");
  EXPECT_EQ(features.At("features/0/deletes/*/attributes/depth"), "10");
  EXPECT_EQ(features.At("features/1/inserts/*/attributes/depth"), "20");
}

TEST_F(VisibleRows, OfAClassAreSharedOutAmongItsLayers) {
  options.map = R"({"layers": [{"id": 0, "name": "All", "source": "wells"},
                               {"id": 1, "name": "Two", "source": "wells", "definition": "name = 'two'"}]})";
  MakeConflicts();
  const Answer conflicts = InSession(plan, "conflicts");
  // Well 2 fits both layers but is told once, under layer 1 whose definition selects it. Layer 0
  // gets what remains, wells 1 and 3.
  EXPECT_EQ(conflicts.At("conflicts/*/layerId"), "1,0");
  EXPECT_EQ(conflicts.At("conflicts/*/updateUpdateConflicts/*/branchVersion/attributes/object_id"), "2,1,3");
}

TEST_F(VisibleRows, HideTheAttachmentsOfHiddenRows) {
  options.map = R"({"layers": [{"id": 0, "name": "Wells", "source": "wells", "definition": "depth < 50"}]})";
  plan = Editing();
  Succeeding(TryEdit(plan, R"("deletes": [1])"));
  // The depth 99 puts the well outside "depth < 50" while the version has deleted it, so its
  // attachment must stay untold as well.
  Update(wells, 1, {{"depth", 99}});
  Succeeding(InSession(plan, "reconcile"));
  Attach(wells, 1, "secret.txt");
  Succeeding(InSession(plan, "reconcile"));
  EXPECT_EQ(InSession(plan, "conflicts").body, R"({"conflicts":[{"layerId":-1}]})");
}

TEST_F(VisibleRows, AreNoneWhereTheServiceCannotBeQueried) {
  options.capabilities = "Create,Update";
  // Preparing the conflicts needs no query, so it succeeds without that capability; only reading
  // them back is refused.
  MakeConflicts();
  for (const char* operation : {"differences", "conflicts"})
    EXPECT_EQ(InSession(plan, operation).status, 403) << operation;
}

}  // namespace
}  // namespace kelvo::test
