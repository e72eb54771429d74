/*
 * Sends resource requests to a TestService over a geodatabase of three wells and compares the
 * JSON, status, properties and metering category that come back. A test prepares the data first,
 * builds the service on it and then calls Ask with a resource path and, as third argument, the
 * JSON of the parameters. Properties of a request are a field of the service, so they have to be
 * set before the call they are meant for. Values are picked by slash paths, where * joins all
 * matches with commas and a missing member reads "absent".
 */
#include <gmock/gmock.h>

#include "base/hash.h"
#include "faces/interfaces.h"
#include "geodatabase/history.h"
#include "module/results.h"
#include "service/graphic_orvane.h"
#include "support/json_keys.h"
#include "support/wells.h"

namespace orvane {
namespace {

using namespace kelvo::test;
using testing::EndsWith;

TEST(RootResource, BundlesLayersAndRelationshipsUnlessAskedNotTo) {
  const ThreeWells data;
  TestService service(data);
  const Answer plain = service.Ask("");
  // EndsWith pins the last key, so a member that slips in behind it fails here.
  EXPECT_THAT(KeysOf(plain.json), EndsWith(",supportsUseEstimateForExceedsLimit"));
  EXPECT_EQ(plain.At("layers/*/name"), "wells");
  EXPECT_EQ(plain.At("cimVersion"), "absent");
  EXPECT_EQ(plain.meter.category, "root");

  // An empty properties object is enough to turn the plain answer into the bundle.
  service.requestProperties = "{}";
  const Answer bundle = service.Ask("");
  EXPECT_EQ(KeysOf(bundle.json), "contents,name,resourceInfo,resources");
  EXPECT_EQ(bundle.At("contents"), plain.body);
  EXPECT_EQ(bundle.At("name"), "Orvane");
  EXPECT_NEAR(std::stod(bundle.At("resourceInfo/geoFullExtent/bbox/2")), 1, 1e-6);
  EXPECT_EQ(bundle.At("resources/*/name"), "layers,relationships");
  // The text "null" means that the member is there without a value, unlike "absent". Only the
  // single layers below carry contents.
  EXPECT_EQ(bundle.At("resources/0/contents"), "null");
  EXPECT_EQ(bundle.At("resources/0/resources/*/name"), "0,1");
  EXPECT_EQ(bundle.At("resources/0/resources/1/contents"), service.Ask("layers/1").body);
  EXPECT_EQ(bundle.At("resources/1/resources/*/contents/name"), "well_visits");

  // The relationships have to go from the contents as well as from the list of resources, and the
  // metering category, "root" above, becomes empty.
  service.requestProperties = R"({"forSqlite": true, "disableMetering": true})";
  const Answer symbols = service.Ask("", "", R"({"includeAdvancedSymbols": true})");
  EXPECT_EQ(symbols.At("resources/*/name"), "layers");
  EXPECT_EQ(symbols.At("contents/relationships"), "absent");
  EXPECT_EQ(symbols.At("contents/cimVersion"), "3.7.0");
  EXPECT_EQ(symbols.At("resourceInfo/advancedDrawingInfos/*/id"), "0");
  EXPECT_EQ(symbols.meter.category, "");
}

TEST(RootResource, GenerationOfALayerMovesWithItsAttachments) {
  ThreeWells data;
  TestService service(data);
  const auto generation = [&] {
    return std::stoll(
        service.Ask("", "", R"({"returnUpdates": true})").At("changeTrackingInfo/layerServerGens/0/serverGen"));
  };
  // The generation is a time stamp, so it is compared with the clock, give or take a minute in
  // milliseconds.
  const Moment before = generation();
  EXPECT_NEAR(before, NowMoment(), 60'000);
  // Without the pause the attachment could fall into the same millisecond, and the strict
  // comparison below would fail.
  SleepFor(3);
  service.Service().layers.GetLayer(0)->attachments.manager->Add(1, {.name = "a.txt", .data = "a"});
  EXPECT_GT(generation(), before);
  EXPECT_EQ(service.Ask("").At("changeTrackingInfo"), "absent");
}

TEST(Resources, TellTheCapabilitiesThatHold) {
  const ThreeWells data;
  MakeHistory(data.Get(), "wells", Registration::BranchVersioned);
  TestService service(data, {.capabilities = "Update,Query"});
  // The answer has its own order, whatever the configuration says: "Update,Query" comes back with
  // Query first. Editing joins because Update is there, ChangeTracking because this table has
  // history.
  EXPECT_EQ(service.Ask("layers/0").At("capabilities"), "Query,Update,Editing,ChangeTracking");
  // The service as a whole does not tell ChangeTracking, since visits has no history. The service
  // with wells alone, further down, does.
  EXPECT_EQ(service.Ask("").At("capabilities"), "Query,Update,Editing");

  TestService tracking(data, {.capabilities = "Query,Create,Extract,Sync,ChangeTracking"});
  // Layer 1 is the table without history, so the configured ChangeTracking is dropped here.
  EXPECT_EQ(tracking.Ask("layers/1").At("capabilities"), "Query,Create,Editing,Sync,Extract");
  // The kind of workspace is changed on the running service, and the next answer already follows
  // it: only Query and Extract are left.
  tracking.Service().data.workspaceKind = WorkspaceKind::FileGeodatabase;
  EXPECT_EQ(tracking.Ask("").At("capabilities"), "Query,Extract");

  TestService alone(data, {.map = R"({"layers": [{"id": 0, "source": "wells"}]})", .capabilities = "Query"});
  EXPECT_EQ(alone.Ask("").At("capabilities"), "Query,ChangeTracking");
}

TEST(Resources, ListLayersTablesAndRelationships) {
  const ThreeWells data;
  TestService service(data);
  EXPECT_EQ(service.Ask("layers").At("layers/*/name"), "wells,visits");
  const Answer apart = service.Ask("layers", "", R"({"layersAndTablesSeparately": true})");
  EXPECT_EQ(apart.At("layers/*/name") + "|" + apart.At("tables/*/name"), "wells|visits");
  EXPECT_EQ(service.Ask("relationships").At("relationships/*/name"), "well_visits");
  EXPECT_EQ(service.Ask("layers/1/relationshipsFor3D").body, service.Ask("relationships").body);

  // The same resources through the interface, without a request. Names are matched regardless of
  // case, and the capabilities passed in show up on each layer.
  const auto inner = query<IGraphicOrvaneImpl>(service.Service().Unknown());
  String json;
  ASSERT_OK(inner->QueryResourceJSON2("Relationships", true, "Query", &json));
  EXPECT_THAT(json, EndsWith(R"(,"name":"well_visits"}]})"));
  ASSERT_OK(inner->QueryResourceJSON("LAYERS", "Query", &json));
  EXPECT_EQ(JsonAt(ParseJSON(json), "layers/*/capabilities"), "Query,Query");
}

TEST(Resources, AreTaggedButAlwaysSent) {
  const ThreeWells data;
  TestService service(data);
  for (const char* resource : {"", "layers", "layers/0", "relationships"}) {
    const String tag = Sha256Hex(service.Ask(resource).body);
    // The tag is the hash of the body just received. Sending it back must still give status 200
    // with the same tag, and aggregate has to be false so that the root answers with its plain
    // body again.
    service.requestProperties = Format(R"({"aggregate": false, "ETag": "%s"})", tag);
    const Answer again = service.Ask(resource, "", "{}");
    EXPECT_EQ(again.status, 200) << resource;
    EXPECT_EQ(JsonAt(again.properties, "ETag"), tag) << resource;
    EXPECT_EQ(JsonAt(again.properties, "Content-Type"), "text/plain") << resource;
  }
}

TEST(Resources, RefuseWhatIsNotThere) {
  // The status tells the kinds of refusal apart: 403 for a resource that is known but not offered
  // in this form, 400 for an id without a layer, 404 for an unknown word.
  const struct {
    const char* resource;
    int32_t status;
    const char* message;
  } cases[] = {
      {"jobs", 403, "Resource: jobs is not supported. Resource: job is supported."},
      {"jobs/", 403, "Missing job id."},
      {"jobs/none", 403, "Error while obtaining job status."},
      {"layers/0/features", 403, "Resource: features is not supported. Resource: feature is supported."},
      {"relationships/0", 403, "Resource: relationship is not supported"},
      {"layers/0/relationshipsFor3D/0", 403, "Resource: relationshipFor3D is not supported"},
      {"layers/7", 400, "Invalid Layer or Table ID: 7."},
      {"layers/-1", 400, "Invalid Layer or Table ID: -1."},
      {"layers/0/nothing", 404, "Resource or operation not found: layers/0/nothing"},
  };
  const ThreeWells data;
  TestService service(data);
  for (const auto& [resource, status, message] : cases) {
    const Answer answer = service.Ask(resource);
    EXPECT_EQ(answer.status, status) << resource;
    EXPECT_EQ(answer.Error(), message);
  }
  // The second would be layer 1 if it were cut to 32 bits.
  for (const char* resource : {"layers/abc", "layers/4294967297", "layers/+-1"}) {
    EXPECT_EQ(service.Ask(resource).result, E_INVALID_RESOURCE_ID) << resource;
  }
  // Ids are read leniently: a leading blank, one plus sign and trailing letters are passed over,
  // so all three mean layer 1.
  for (const char* resource : {"layers/1abc", "layers/ 1", "layers/+1"}) {
    EXPECT_EQ(service.Ask(resource).At("name"), "visits") << resource;
  }
  EXPECT_EQ(service.Ask("", "", "{broken").status, 400);
}

}  // namespace
}  // namespace orvane
