/*
 * Puts a map from a test geodatabase into the container and asks it in two ways: directly as
 * MapServer, and through the probe, whose handler forwards each request to layer 0 of the same
 * map. The fixture prepares data, service and handler, so a test only adjusts the extensions
 * before Start.
 */
#include "host/probe.h"

namespace kelvo::test {
namespace {

constexpr char kSum[] = R"({"outStatistics": [{"statisticType": "sum", "field": "depth", "name": "total"}]})";

class HostedMapTest : public ProbeHost {
 protected:
  HostedMapTest() {
    const auto wells = m_data.Create(Class("wells").Points().Integer("depth"));
    // The two points are (1,3) and (1,4), which gives the sum 3 + 4 = 7 and the extent [1,3,1,4]
    // expected below.
    for (const int depth : {3, 4}) Insert(wells, {{"depth", depth}, {"shape", Point(1, depth)}});
    Town() = {.name = "town", .map = m_data.Path()};
    handler = [](RestCall& call) {
      RestRequest forwarded = call.request;
      // The forwarded request claims Query whatever the service allows, so a refusal must come
      // from the service's own configuration.
      forwarded.capabilities = "Query";
      forwarded.resource = "layers/0";
      ThrowIfFailed(query<IRESTRequestHandler>(MapOf(call))->HandleRESTRequest(forwarded, &call.response));
    };
  }
  // Members of this class are destroyed before those of the base. Without the reset the
  // geodatabase would go while the container still uses it.
  ~HostedMapTest() override { container.reset(); }

  HttpResult AskMap(std::string_view resource, std::string_view operation = {}, std::string_view input = {}) {
    return Ask(resource, operation, input, "MapServer");
  }

 private:
  TestGeodatabase m_data;
};

TEST_F(HostedMapTest, DescribesItsLayersAndAnswersStatistics) {
  Start();
  EXPECT_EQ(AskMap("").At("layers/0/name"), "wells");
  EXPECT_EQ(AskMap("layers").At("layers/0/name"), "wells");
  EXPECT_EQ(AskMap("layers/0").At("name"), "wells");
  EXPECT_EQ(AskMap("dynamicLayer", "", R"({"layer": {"id": 0}})").At("name"), "wells");
  EXPECT_EQ(AskMap("layers/0", "query", kSum).At("features/0/attributes/total"), "7");
  EXPECT_EQ(Ask("", "query", kSum).At("features/0/attributes/total"), "7");
  EXPECT_EQ(AskMap("layers/0", "", R"({"returnUpdates": true})").At("extent/bbox"), "[1,3,1,4]");
  // The last number is 2 to the power of 32. Cut to 32 bits it would be 0 and name the existing
  // layer.
  for (const char* layer : {"layers/9", "layers/-1", "layers/x", "layers/4294967296"}) {
    EXPECT_EQ(AskMap(layer).status, 404) << layer;
    EXPECT_EQ(AskMap(layer, "query", kSum).status, 404) << layer;
  }
}

TEST_F(HostedMapTest, ShowsNoDataOfAServiceThatMayNotBeQueried) {
  // QueryNothing begins with Query but is another word, so capabilities have to be compared as
  // whole words.
  Town().extensions = {{"Probe", "Create,QueryNothing"}};
  Start();
  EXPECT_EQ(Ask("", "query", kSum).status, 403);
  EXPECT_EQ(Ask("", "", R"({"returnUpdates": true})").status, 403);
  EXPECT_EQ(AskMap("layers/0", "query", kSum).status, 403);
  EXPECT_EQ(AskMap("dynamicLayer", "", R"({"layer": {"id": 0}})").status, 403);
}

}  // namespace
}  // namespace kelvo::test
