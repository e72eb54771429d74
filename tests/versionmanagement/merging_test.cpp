// Differences, reconcile, conflicts, restore and post.

#include "geodatabase/history.h"
#include "support/paths.h"
#include "support/plans.h"
#include "version_service.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using Differences = VersionService;
using Merging = VersionService;

TEST_F(Differences, ListIdsOrFeaturesAndLeaveOutWhatIsEmpty) {
  const KnownVersion plan = Editing();
  // A version without changes gives an empty object, not an empty list.
  EXPECT_EQ(InSession(plan, "differences").body, "{}");
  // Keeps the moment between the update and the insert that follows, for the request that looks
  // back to it.
  const String early = SetDepth(plan, 2, 20).At("editMoment");
  Succeeding(TryEdit(
      plan,
      R"("adds": [{"attributes": {"name": "four"}, "geometry": {"type": "Point", "coordinates": [111319.49079327357, 0]}}])"));
  // Kinds of change without rows are left out: there is no "deletes" key.
  EXPECT_EQ(InSession(plan, "differences").body, R"({"differences":[{"layerId":0,"inserts":[4],"updates":[2]}]})");
  // At that moment the update was made but the insert was not.
  EXPECT_EQ(InSession(plan, "differences", R"(, "moment": )" + early).body,
            R"({"differences":[{"layerId":0,"updates":[2]}]})");
  EXPECT_EQ(InSession(plan, "differences", R"(, "layers": [7])").body, "{}");
  // Differences of a version need its session.
  EXPECT_EQ(Ask(plan.address, "differences").result, E_LOCK_CONFLICT);

  // A deleted row must still be described as it was, so its name can be read below.
  Succeeding(TryEdit(plan, R"("deletes": [1])"));
  const Answer features = InSession(plan, "differences", R"(, "resultType": "features", "outSR": {"code": 4326})");
  EXPECT_EQ(features.At("features/0/deletes/0/attributes/name"), "one");
  EXPECT_EQ(features.At("features/0/updates/0/attributes/depth"), "20");
  // The insert was given as 111319.49 metres in Web Mercator, which is one degree of longitude on
  // the equator.
  EXPECT_NEAR(ParseNumber(features.At("features/0/inserts/0/geometry/coordinates/0")).value_or(0), 1, 1e-9);

  const Answer refused = InSession(plan, "differences", R"(, "fromMoment": 5)");
  EXPECT_EQ(refused.result, E_PARAMETER_VALUE);
  EXPECT_EQ(refused.At("error/details/0"), "The 'fromMoment' is only supported on the DEFAULT version.");
}

TEST_F(Differences, OfDefaultLieBetweenTwoMomentsWhateverCameLater) {
  const KnownVersion main = Default();
  // The third edit sets well 2 back to depth 10. Compared with the present it would seem
  // unchanged, yet between the two moments it did change.
  const String from = SetDepth(main, 1, 20).At("editMoment"), to = SetDepth(main, 2, 30).At("editMoment");
  SetDepth(main, 2, 10);
  const auto between = [&](const String& first, const String& last) {
    return Ask(main.address, "differences", Format(R"({"fromMoment": %s, "moment": %s})", first, last));
  };
  EXPECT_EQ(between(from, to).At("differences/0/updates"), "[2]");
  // A start of 0 is accepted and finds nothing, while 5 is refused because the history does not
  // reach back to it.
  EXPECT_EQ(between("0", to).body, "{}");
  // The end may not lie before the start; an end of 0 fails likewise.
  EXPECT_EQ(between(to, from).result, E_PARAMETER_VALUE);
  EXPECT_EQ(between(from, "0").result, E_PARAMETER_VALUE);
  EXPECT_EQ(between("5", to).result, E_HISTORY_MISSING);
}

TEST_F(Merging, AReconcilePostsOnlyWithoutConflicts) {
  const KnownVersion plan = Editing();
  SetDepth(plan, 1, 20);
  // Edits DEFAULT directly. The two sides have touched different rows, so both changes survive: 20
  // for well 1 and 30 for well 2.
  Update(wells, 2, {{"depth", 30}});
  const Answer posted = InSession(plan, "reconcile", R"(, "withPost": true)");
  EXPECT_EQ(posted.body, Format(R"({"hasConflicts":false,"moment":%s,"didPost":true})", posted.At("moment")));
  EXPECT_EQ(Depths(plan) + " " + Depths(Default()), "20,30,10 20,30,10");

  SetDepth(plan, 3, 40);
  // The same row as in the version but another column. By row this is a conflict, by attribute it
  // is none.
  Update(wells, 3, {{"name", "deep"}});
  const Answer stale = InSession(plan, "post");
  EXPECT_EQ(stale.result, E_NOT_RECONCILED);
  EXPECT_THAT(stale.Error(), HasSubstr("Reconcile first"));
  // The abort takes the reconcile back completely, so the version shows no conflicts afterwards.
  EXPECT_EQ(InSession(plan, "reconcile", R"(, "withPost": true, "abortIfConflicts": true)").At("didPost"), "false");
  EXPECT_EQ(Ask(plan.address).At("hasConflicts"), "false");
  EXPECT_EQ(InSession(plan, "reconcile", R"(, "withPost": true, "conflictDetection": "byAttribute")").At("didPost"),
            "true");
  // Merged by column: the name comes from DEFAULT, the depth from the version.
  EXPECT_THAT(Rows(wells, "name, depth", "object_id = 3"), ElementsAre("deep|40"));
}

TEST_F(Merging, AFailedPostKeepsTheReconcileBeforeIt) {
  // Ann needs the owner's rights to alter DEFAULT. They are taken away again, so that her post
  // meets a protected version.
  Service().caller.isOwner = true;
  Succeeding(Ask(Default().address, "alter", R"({"accessPermission": "protected"})"));
  Service().caller.isOwner = false;
  const KnownVersion plan = Editing();
  SetDepth(plan, 1, 20);
  // DEFAULT no longer accepts her edits through the service, so the change is made in the file.
  data.Sql("UPDATE wells SET depth = 30 WHERE object_id = 2");
  EXPECT_EQ(InSession(plan, "reconcile", R"(, "withPost": true)").result, E_ACCESSDENIED);
  // Well 2 has depth 30 in the version, which proves the reconcile was kept; well 1 is still 10 in
  // DEFAULT, so nothing was posted.
  EXPECT_EQ(Depths(plan) + " " + Depths(Default()), "20,30,10 10,30,10");
}

TEST_F(Merging, ConflictsShowThreeStatesAndKeepTheirMarks) {
  const KnownVersion plan = Editing();
  // Edited in descending order, while the conflicts are expected in ascending order of object id.
  for (const int id : {3, 2, 1}) SetDepth(plan, id, 20);
  for (const int id : {3, 1}) Update(wells, id, {{"depth", 30}});
  Delete(wells, 2);
  // Conflicts are recorded by a reconcile; opposing edits alone do not list any.
  EXPECT_EQ(InSession(plan, "conflicts").body, R"({"conflicts":[]})");
  EXPECT_THAT(InSession(plan, "reconcile", R"(, "withPost": true)").body, StartsWith(R"({"hasConflicts":true)"));
  // The conflicts stopped the post: the two remaining wells keep the depth given in DEFAULT.
  EXPECT_EQ(Depths(Default()), "30,30");

  // The first mark stays although the second is refused.
  const Answer marked = InSession(plan, "inspectConflicts", R"(, "conflicts": [{"layerId": 0, "features": [
      {"objectId": 3, "note": "asked Bob"}, {"objectId": 9, "note": ""}]}])");
  EXPECT_EQ(marked.result, E_NO_CONFLICT);
  EXPECT_EQ(marked.At("error/details/0"), "layerId 0, objectId 9");

  const Answer answer = InSession(plan, "conflicts");
  EXPECT_EQ(answer.At("conflicts/*/layerId"), "0");
  // Joins a value of both conflicts by a comma. Three such pairs run together below: 20,20 then
  // 10,10 then 30,30.
  const auto both = [&](const char* path) { return answer.At(String("conflicts/0/updateUpdateConflicts/*/") + path); };
  EXPECT_EQ(both("branchVersion/attributes/object_id"), "1,3");
  EXPECT_EQ(both("branchVersion/attributes/depth") + both("ancestorVersion/attributes/depth") +
                both("defaultVersion/attributes/depth"),
            "20,2010,1030,30");
  // Well 1 has an empty note and is not inspected; well 3 kept its note, and the note also counted
  // as an inspection.
  EXPECT_EQ(both("note") + both("isInspected"), ",asked Bobfalse,true");
  // The row is deleted in DEFAULT, so there is no state to show for it.
  EXPECT_EQ(answer.At("conflicts/0/updateDeleteConflicts/0/defaultVersion"), "absent");
  EXPECT_EQ(answer.At("conflicts/0/updateDeleteConflicts/0/category"), "updateDelete");
  EXPECT_EQ(answer.At("conflicts/0/deleteUpdateConflicts"), "absent");

  EXPECT_EQ(Ask(plan.address).At("hasUninspectedConflicts"), "true");
  // The marks can be set and taken back for all conflicts at once.
  for (const auto& [isInspected, isAnyLeft] : {std::pair{"true", "false"}, {"false", "true"}}) {
    const String all = Format(R"(, "inspectAll": true, "setInspected": %s)", isInspected);
    EXPECT_EQ(InSession(plan, "inspectConflicts", all).body, "{}");
    EXPECT_EQ(Ask(plan.address).At("hasUninspectedConflicts"), isAnyLeft);
  }
}

TEST_F(Merging, AnAttachmentThatWouldBeLostIsAConflictAndComesBackWithItsRow) {
  const KnownVersion plan = Editing();
  Succeeding(TryEdit(plan, R"("deletes": [1])"));
  // Attaches to the row in DEFAULT that the version has deleted. A post would delete the row and
  // the photo with it, so it must be refused until a reconcile has shown the conflict.
  Attach(wells, 1, "photo.txt");
  EXPECT_EQ(InSession(plan, "post").result, E_NOT_RECONCILED);
  EXPECT_EQ(InSession(plan, "reconcile").At("hasConflicts"), "true");
  const Answer answer = InSession(plan, "conflicts");
  // The conflict lies in the attachment table, which is not a layer of the map.
  EXPECT_EQ(answer.At("conflicts/0/layerId"), "-1");
  EXPECT_EQ(answer.At("conflicts/0/deleteUpdateConflicts/0/defaultVersion/attributes/name"), "photo.txt");

  // Restoring the well also restores its photo and settles the conflict, so the post may follow.
  Succeeding(InSession(plan, "restoreRows", R"(, "rows": [{"layerId": 0, "objectIds": [1]}])"));
  Succeeding(InSession(plan, "post"));
  EXPECT_THAT(Rows(data.Open("wells_attachments"), "name"), ElementsAre("photo.txt"));
}

TEST_F(Merging, ARestoreIsWholeOrNothing) {
  // A table without history, whose rows have no earlier state in a version to go back to.
  const int64_t plainLayer = data.Create(Class("plain").Text("name"))->Id() - 1;
  const KnownVersion plan = Editing();
  for (const int id : {1, 2}) SetDepth(plan, id, 20);
  // A layer id is a table id less one, so the largest 32-bit number would overflow on its way back
  // and has to be refused as unknown too.
  for (const char* unknown : {"99", "2147483647"}) {
    const String rows =
        Format(R"(, "rows": [{"layerId": 0, "objectIds": [1]}, {"layerId": %s, "objectIds": [1]}])", unknown);
    // The first entry alone would be valid. Well 1 must keep its 20, as the depths below show.
    EXPECT_EQ(InSession(plan, "restoreRows", rows).result, E_NO_SUCH_LAYER);
  }
  EXPECT_EQ(InSession(plan, "restoreRows", Format(R"(, "rows": [{"layerId": %d, "objectIds": [1]}])", plainLayer))
                .At("error/message"),
            "plain has no versions: its edits are made for everybody.");
  // An empty list is no error, and it restores nothing.
  EXPECT_EQ(KeysOf(InSession(plan, "restoreRows", R"(, "rows": [])").json), "moment");
  EXPECT_EQ(Depths(plan), "20,20,10");
  // Well 3 was not changed in the version and may be named all the same.
  Succeeding(InSession(plan, "restoreRows", R"(, "rows": [{"layerId": 0, "objectIds": [1, 3]}])"));
  EXPECT_EQ(Depths(plan), "10,20,10");
}

TEST_F(Merging, ChosenRowsArePostedWithTheirAttachmentsAndSubscribersHearOfIt) {
  options.webhookEvents = "versionPosted";
  // The attachments are made through the table before the session begins, hence the separate start
  // of reading and editing below.
  const KnownVersion plan = Create("plan");
  const ComPtr<ITable> planned = OpenTableAt(wells, plan.name, -1);
  Attach(planned, 1, "1.txt");
  Attach(planned, 3, "3.txt");
  for (const char* operation : {"startReading", "startEditing"}) Succeeding(InSession(plan, operation));
  for (const int id : {1, 2, 3}) SetDepth(plan, id, 20);
  // Well 3 now differs on both sides.
  Update(wells, 3, {{"depth", 30}});
  const auto rows = [](const char* ids) { return Format(R"(, "rows": [{"layerId": 0, "objectIds": [%s]}])", ids); };

  // One conflicting row holds back the whole request, well 1 included.
  EXPECT_EQ(InSession(plan, "post", rows("1, 3")).result, E_NOT_RECONCILED);
  EXPECT_EQ(InSession(plan, "post", R"(, "rows": [{"layerId": 9, "objectIds": [1]}])").result, E_NO_SUCH_LAYER);
  // An id that no row can have must not make it a post of everything.
  EXPECT_EQ(InSession(plan, "post", rows("-1")).status, 200);
  EXPECT_EQ(Depths(Default()), "10,10,30");
  // The attachment of well 1 goes along; "3.txt" belongs to a row that was not chosen and stays
  // behind.
  const Answer posted = InSession(plan, "post", rows("1"));
  EXPECT_EQ(Depths(Default()), "20,10,30");
  EXPECT_THAT(Rows(data.Open("wells_attachments"), "name"), ElementsAre("1.txt"));
  // Subscribers get the same moment as the caller.
  EXPECT_EQ(JsonAt(Service().QueuedWebhooks().back(), "editMoment"), posted.At("moment"));

  // Reconciles first and then posts the chosen rows. The conflict of well 3 is reported but does
  // not hold back well 2.
  const Answer partial = InSession(plan, "partialPost", rows("2"));
  EXPECT_EQ(partial.body, Format(R"({"hasConflicts":true,"moment":%s})", partial.At("moment")));
  // One for each successful request: the post of -1, which moved no row, that of well 1 and the
  // partial one.
  EXPECT_EQ(Service().QueuedWebhooks().size(), 3u);
  // A discard takes back the reconcile, not the posts.
  Succeeding(InSession(plan, "stopEditing", R"(, "saveEdits": false)"));
  // Well 2 stays at 20 in DEFAULT, while the conflict found by the partial post is gone.
  EXPECT_EQ(Depths(Default()) + " " + Ask(plan.address).At("hasConflicts"), "20,20,30 false");
}

TEST_F(Merging, SingleRowsOfATopologyAreNotPostedNorIsAJobMadeForThem) {
  const auto lots = data.Create(Class("lots").Polygons().History(Registration::BranchVersioned));
  Insert(lots, {{"shape", Box(0, 0, 1, 1)}});
  Prepare(data, R"({"topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})");
  // Makes the lots layer 0, which the requests and the refusal refer to.
  options.map = R"({"layers": [{"id": 0, "name": "Lots", "source": "lots"}]})";
  const KnownVersion plan = Editing();
  Succeeding(TryEdit(plan, R"("deletes": [1])"));
  // Asked for as a job, but the refusal arrives in the answer itself and names the layers
  // concerned.
  const Answer refused = InSession(plan, "post", R"(, "rows": [{"layerId": 0, "objectIds": [1]}], "async": true)");
  EXPECT_EQ(refused.result, E_IN_TOPOLOGY);
  EXPECT_EQ(refused.At("error/details"), R"(["0"])");
  // Without chosen rows the whole version goes over, which a topology permits.
  Succeeding(InSession(plan, "post"));
  EXPECT_THAT(Rows(lots, "object_id"), ::testing::IsEmpty());
}

TEST_F(Merging, APartialPostLeavesDirtyInDefaultWhereItsRowsWereAndAre) {
  const auto lots = data.Create(Class("lots").Polygons().History(Registration::BranchVersioned));
  Insert(lots, {{"shape", Box(0, 0, 1, 1)}});
  Prepare(data, R"({"topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots"}]}]})");
  const auto dirty = data.Open("land_dirty_areas");
  // Clears what creating the lot has left dirty, so that what is found later comes from the
  // partial post.
  dirty->DeleteRows({.where = "1 = 1"});
  options.map = R"({"layers": [{"id": 0, "name": "Lots", "source": "lots"}]})";
  const KnownVersion plan = Editing();
  // Moves the lot from x 0 to 1 over to x 50 to 51, as a triangle.
  Succeeding(TryEdit(plan, R"("updates": [{"attributes": {"object_id": 1}, "geometry": {"type": "Polygon",
    "coordinates": [[[50, 0], [51, 0], [51, 1], [50, 0]]]}}])"));
  EXPECT_EQ(InSession(plan, "partialPost", R"(, "rows": [{"layerId": 0, "objectIds": [1]}])").At("hasConflicts"),
            "false");
  // At y 0.1 the probe lies inside both shapes: in the old square at x 0.5, and in the triangle at
  // 50.5, where it reaches up to 0.5.
  const auto isDirty = [&](double x) {
    const int64_t count = dirty->Count({.geometry = ShapeOf(Point(x, 0.1))});
    return count > 0;
  };
  EXPECT_TRUE(isDirty(0.5));
  EXPECT_TRUE(isDirty(50.5));
  // The dirty areas that the partial post left in DEFAULT must not hinder a post of the rest.
  Succeeding(InSession(plan, "post"));
}

TEST_F(Merging, SubscribersHearOfAReconcileThatPosts) {
  options.webhookEvents = "versionPosted";
  const KnownVersion plan = Editing();
  SetDepth(plan, 1, 20);
  Succeeding(InSession(plan, "reconcile"));
  // A reconcile alone changes nothing in DEFAULT and is not announced.
  EXPECT_TRUE(Service().QueuedWebhooks().empty());
  const Answer posted = InSession(plan, "reconcile", R"(, "withPost": true)");
  ASSERT_EQ(Service().QueuedWebhooks().size(), 1u);
  EXPECT_EQ(JsonAt(Service().QueuedWebhooks().back(), "editMoment"), posted.At("moment"));
}

TEST_F(Merging, TheAssociationsOfANetworkAreALayerOfTheirOwn) {
  // Works on a copy with a service of its own, apart from the geodatabase of the fixture.
  const TestGeodatabase water = TestGeodatabase::CopyOf(testing_paths::SamplesFolder() / "water.gpkg");
  TestService service(water, {.siblings = {kVersionManagementServer}});
  const auto ask = [&](const String& resource, const char* operation, const String& input) {
    return Succeeding(service.AskSibling(kVersionManagementServer.type, resource, operation, input));
  };
  const Answer made = ask("", "create", R"({"versionName": "plan"})");
  const ComPtr<ITable> planned = OpenTableAt(water.Open("water_associations"), made.At("versionInfo/versionName"), -1);
  // Deletes an association in the version directly through its table; the service then reports it
  // under the layer id 500001.
  Delete(planned, 1);
  EXPECT_EQ(ask(AddressOf(made.At("versionInfo/versionGuid")), "differences", R"({"layers": [500001]})").body,
            R"({"differences":[{"layerId":500001,"deletes":[1]}]})");
}

}  // namespace
}  // namespace kelvo::test
