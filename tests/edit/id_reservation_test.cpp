/*
 * Reserves blocks of object ids for a session and adds rows with ids that the client chose, then
 * checks who may use which id. A reservation answers the first id of its block, and the later adds
 * and the return of the block name that id together with the session. The global id decides
 * whether an add with a used id restores a deleted row or collides with it, so the tests keep the
 * global id of a row they mean to bring back.
 */
#include "module/results.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr char kSession[] = "{0B7E1D52-3C44-4A59-9E0F-6D2A8C51F7A3}";

// The caller passes bare JSON members without braces. At least one is needed, because the session
// is followed by a comma.
String InSession(std::string_view more, std::string_view session = kSession) {
  return Format(R"({"sessionId": "%s", %s})", session, more);
}

TEST(IdReservation, ReservedIdsGoToTheirSessionAlone) {
  Wells town(Registration::BranchVersioned);
  TestService service(town);
  const Answer reserved = service.Ask("layers/0", "reserveObjectIds", InSession(R"("requestedCount": 10)"));
  const int64_t first = LeadingInteger(reserved.At("firstObjectId"));
  ASSERT_EQ(reserved.body, Format(R"({"firstObjectId":%d,"allocatedCount":10})", first));

  // As many plain adds as the block has ids: if the numbering ignored the reservation, they would
  // land inside the block. The range query further down finds just the row named Own there.
  const String ten = Join(std::vector<String>(10, Well("Plain")), ",");
  ASSERT_EQ(service.Ask("layers/0", "applyEdits", Format(R"({"adds": [%s]})", ten)).status, 200);
  // All adds below share this global id, which is what lets another session restore the row after
  // the delete.
  const Guid globalId = NewGuid();
  const auto add = [&](const String& session) {
    return service.Ask("layers/0", "applyEdits",
                       Format(R"({"useGlobalIds": true, "useObjectIdsForAdds": true, "sessionId": "%s",
      "adds": [{"attributes": {"object_id": %d, "global_id": "%s", "name": "Own"},
                "geometry": {"type": "Point", "coordinates": [1, 2]}}]})",
                              session, first, globalId));
  };
  const String other = GuidText(NewGuid());
  // Both a foreign session and an empty one are refused while the id is reserved and has no row
  // yet.
  for (const String& session : {other, String()}) EXPECT_THAT(add(session).body, HasSubstr("reserved")) << session;
  const Answer own = add(kSession);
  EXPECT_EQ(own.At("addResults/0/objectId"), std::to_string(first)) << own.body;
  // Whoever takes back a delete restores the row with its id.
  service.Ask("layers/0", "applyEdits", Format(R"({"deletes": "%d"})", first));
  EXPECT_EQ(add(other).At("addResults/0/objectId"), std::to_string(first));
  EXPECT_THAT(Rows(town.wells, "name", Format("object_id BETWEEN %d AND %d", first, first + 9)), ElementsAre("Own"));

  const String block = Format(R"("startingId": %d)", first);
  EXPECT_EQ(service.Ask("layers/0", "returnObjectIds", "{" + block + "}").status, 400);
  EXPECT_EQ(service.Ask("layers/0", "returnObjectIds", InSession(block, Format("%s", NewGuid()))).status, 400);
  // The block can be returned although its first id has been used.
  EXPECT_EQ(service.Ask("layers/0", "returnObjectIds", InSession(block)).body, R"({"success":true})");
}

TEST(IdReservation, AnIdBelongsToOneRowInAllVersions) {
  Wells town(Registration::BranchVersioned);
  town.Branch("plan");
  town.Branch("other");
  TestService service(town);
  const auto add = [&](const char* version, int64_t id, const Guid& globalId) {
    return service.Ask("layers/0", "applyEdits",
                       Format(R"({"useGlobalIds": true, "useObjectIdsForAdds": true, "gdbVersion": "%s",
                                  "adds": [{"attributes": {"object_id": %d, "global_id": "%s"}}]})",
                              version, id, globalId));
  };
  const Guid own = NewGuid();
  EXPECT_EQ(add("plan", 50, own).At("addResults/0/objectId"), "50");
  // The branches still show the well that this removes.
  service.Ask("layers/0", "applyEdits", R"({"deletes": "2"})");
  // A new global id makes each of these adds a new row. Id 50 is refused even where the row of the
  // plan branch does not show, and id 2 even in the default version, where it was just deleted.
  for (const char* version : {"plan", "other", ""}) {
    for (const int id : {50, 2}) EXPECT_EQ(add(version, id, NewGuid()).status, 400) << version << id;
  }

  // A client takes back its delete.
  service.Ask("layers/0", "applyEdits", R"({"deletes": "50", "gdbVersion": "plan"})");
  EXPECT_EQ(add("plan", 50, own).At("addResults/0/objectId"), "50");
  // The numbering continues behind the highest id in use, also when a client chose it in a branch.
  EXPECT_EQ(service.Ask("layers/0", "addFeatures", R"({"features": [{}]})").At("addResults/0/objectId"), "51");
}

TEST(IdReservation, Refusals) {
  const Wells branched(Registration::BranchVersioned), plain;
  const String ten = InSession(R"("requestedCount": 10)");
  const struct {
    const Wells& town;
    String input;
    const char* text;
  } cases[] = {
      {plain, ten, "Invalid request: the layer does not support object id reservation."},
      {branched, R"({"requestedCount": 10})", "Invalid request: sessionId is missing."},
      {branched, InSession(R"("requestedCount": -5)"), "at least one"},
  };
  // The request for ten ids is valid in itself, so with the plain wells it fails because of how
  // they are registered.
  for (const auto& [town, input, text] : cases) {
    const Answer answer = TestService(town).Ask("layers/0", "reserveObjectIds", input);
    EXPECT_EQ(answer.status, 400) << text;
    EXPECT_THAT(answer.Error(), HasSubstr(text));
  }
  // The capabilities to query and update are not enough to reserve ids.
  TestService updater(branched, {.capabilities = "Query,Update"});
  EXPECT_EQ(updater.Ask("layers/0", "reserveObjectIds", ten).result, orvane::E_CAPABILITY_NOT_SUPPORTED);
}

}  // namespace
}  // namespace kelvo::test
