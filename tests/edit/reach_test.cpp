// An edit does what it was asked, to the rows that it names, and tells of no row that a query would hide.
#include <gmock/gmock.h>

#include "geodatabase/attachments.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Both rows are ann's and take the object ids 1 and 2, which the tests use as they stand. A row
// added later is therefore number 3, and heights 1 and 2 tell the rows apart once they are edited.
class ReachTest : public testing::Test {
 protected:
  ReachTest() {
    Insert(posts, {{"name", "a"}, {"height", 1}, {"creator", "ann"}});
    Insert(posts, {{"name", "b"}, {"height", 2}, {"creator", "ann"}});
  }

  // Must stay above posts: members are built in the order of their declaration, and the
  // initialiser of posts calls town. The table is then also released before its database goes.
  TestGeodatabase town;
  ComPtr<ITable> posts = town.Create(
      Class("posts").Points().Text("name").Integer("height").Tracked().History(Registration::BranchVersioned));
};

TEST_F(ReachTest, TwoUpdatesOfOneRowTakeEffectInTheirOrder) {
  TestService service(town);
  // The second update leaves the height out. Name "second" shows that it ran last, and height 7
  // that it left alone what the first had set; the other order would end in "first|7".
  const Answer answer = service.Ask("layers/0", "updateFeatures", R"({"features": [
      {"attributes": {"object_id": 1, "name": "first", "height": 7}}, {"attributes": {"object_id": 1, "name": "second"}}]})");
  EXPECT_EQ(answer.At("updateResults/*/success"), "true,true") << answer.body;
  EXPECT_THAT(Rows(posts, "name, height"), ElementsAre("second|7", "b|2"));
}

TEST_F(ReachTest, AGeoJsonFeatureIsRefused) {
  TestService service(town);
  // The first feature is in order, the second is GeoJSON with "properties" in place of
  // "attributes". The whole request fails, so "c" must not be added either.
  const Answer answer = service.Ask("layers/0", "addFeatures", R"({"features": [{"attributes": {"name": "c"}},
      {"type": "Feature", "properties": {"name": "d"}, "geometry": {"type": "Point", "coordinates": [1, 2]}}]})");
  EXPECT_EQ(answer.status, 400);
  EXPECT_THAT(answer.body, HasSubstr("attributes"));
  EXPECT_THAT(Rows(posts, "name"), ElementsAre("a", "b"));
}

TEST_F(ReachTest, AGeometryWithoutReferenceIsInTheMaps) {
  TestService service(town, {.map = R"({"spatialReference": 4326, "layers": [{"id": 0, "source": "posts"}]})"});
  // The point names no reference, so its x is one degree of the map's 4326. Stored in metres that
  // is 6378137 * pi / 180 = 111319.49; read as the table's own units it would have stayed 1.
  service.Ask("layers/0", "addFeatures", R"({"features": [{"geometry": {"type": "Point", "coordinates": [1, 0]}}]})");
  EXPECT_NEAR(ShapeOf(ValueOf(posts, 3, "shape")).VertexAt(0).x, 111319.49, 0.01);
}

TEST_F(ReachTest, AnAttachmentIsOnlyAtTheAddressOfItsFeature) {
  town.EnableAttachments(posts)->Add(1, {.name = "a.txt", .contentType = "text/plain", .data = "A"});
  TestService service(town);
  // Feature 2 exists but does not own the file, 99 has no row, and 0 and -1 lie below the first
  // id. Attachment 1 itself exists, so a lookup by its id alone would find it under each of these
  // addresses.
  for (const char* other : {"2", "99", "0", "-1"}) {
    const String feature = Format("layers/0/features/%s", other);
    EXPECT_EQ(service.Ask(feature + "/attachments/1").status, 404) << other;
    EXPECT_NE(service.Ask(feature, "deleteAttachments", R"({"attachmentIds": "1"})").status, 200) << other;
  }
  // Still listed after four attempts to delete it through other addresses.
  EXPECT_EQ(service.Ask("layers/0/features/1/attachments").At("attachmentInfos/*/name"), "a.txt");
}

TEST_F(ReachTest, AnUpdateByGlobalIdDoesNotMoveAnAttachmentToAnotherFeature) {
  const char* file = "{11111111-2222-4333-8444-555555555555}";
  town.EnableAttachments(posts)->Add(1, {.globalId = file, .name = "a.txt", .contentType = "text/plain", .data = "A"});
  TestService service(town);
  // The first round names feature 2 as the parent, the second the true parent, feature 1. Both
  // must rename the file and leave it with feature 1, so a wrong parent neither moves it nor
  // blocks the update.
  for (const auto& [parent, name] : {std::pair(2, "b.txt"), std::pair(1, "c.txt")}) {
    service.Ask("layers/0", "applyEdits",
                Format(R"({"useGlobalIds": true, "attachments": {"updates": [
        {"globalId": "%s", "parentGlobalId": "%s", "name": "%s"}]}})",
                       file, ValueOf(posts, parent, "global_id").AsText(), name));
    EXPECT_EQ(service.Ask("layers/0/features/1/attachments").At("attachmentInfos/*/name"), name);
    EXPECT_EQ(service.Ask("layers/0/features/2/attachments").At("attachmentInfos/*/name"), "");
  }
}

TEST_F(ReachTest, AReservationIsBounded) {
  TestService service(town);
  // The count is the largest 32-bit signed integer, so granting it in full would use up nearly the
  // whole range of ids.
  const char* all = R"({"requestedCount": 2147483647, "sessionId": "{11111111-2222-3333-4444-555555555555}"})";
  EXPECT_EQ(service.Ask("layers/0", "reserveObjectIds", all).At("allocatedCount"), "10000");
  // Rows 1 and 2 exist and the reservation takes 3 to 10002, so the next insert gets 10003.
  EXPECT_EQ(Insert(posts, {}), 10003);
}

TEST_F(ReachTest, EditedFeaturesAreThoseThatAQueryShows) {
  const auto signs =
      town.Create(Class("signs").Text("name").Integer("post").Tracked().History(Registration::BranchVersioned));
  town.Relate("post_signs", posts, signs, "post", true);
  // Three signs on post 1, of which a query by ann shows one: the second belongs to bob, and the
  // definition of the table leaves out the third.
  Insert(signs, {{"name", "mine"}, {"post", 1}, {"creator", "ann"}});
  Insert(signs, {{"name", "bob's"}, {"post", 1}, {"creator", "bob"}});
  Insert(signs, {{"name", "hidden"}, {"post", 1}, {"creator", "ann"}});
  ServiceOptions options{.map = R"({"layers": [{"id": 0, "source": "posts", "definition": "height < 9"}],
                 "tables": [{"id": 1, "source": "signs", "definition": "name <> 'hidden'"}]})",
                         .properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}},
                         .caller = {"ann"}};
  // Takes options by reference and builds a new service for each call, so the capabilities changed
  // further down apply to the second call.
  const auto edit = [&](const char* edits) {
    return TestService(town, options)
        .Ask("", "applyEdits",
             Format(R"({"returnServiceEditsOption": "originalAndCurrentFeatures", "edits": [{"id": 0, %s}]})", edits));
  };
  const Answer answer = edit(R"("deletes": [1], "updates": [{"attributes": {"object_id": 2, "height": 10}}])");
  // Post 1 is deleted outright. Post 2 goes from height 2 to 10, out of "height < 9", so for a
  // reader it has vanished: it is told as a delete with its old height, and no update is left to
  // tell.
  EXPECT_EQ(answer.At("items/0/editedFeatures/deletes/*/attributes/height"), "2,1") << answer.body;
  EXPECT_EQ(answer.At("items/0/editedFeatures/updates"), "absent");
  // Signs go with their post, but the answer may name just the one that ann could have queried.
  EXPECT_EQ(answer.At("items/1/editedFeatures/deletes/*/attributes/name"), "mine");

  // The list lacks Query. The edit still succeeds, but its features are withheld and
  // exceededTransferLimit is set in their place.
  options.capabilities = "Create,Update,Delete,Editing";
  const Answer blind = edit(R"("updates": [{"attributes": {"object_id": 2, "height": 3}}])");
  EXPECT_EQ(blind.At("items/0/updateResults/0/success"), "true") << blind.body;
  EXPECT_EQ(blind.At("items/0/editedFeatures"), "absent");
  EXPECT_EQ(blind.At("items/0/exceededTransferLimit"), "true");
}

}  // namespace
}  // namespace kelvo::test
