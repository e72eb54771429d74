/*
 * Reads layer definitions from an object, an array or a plain text and compares them, written out
 * in the order of their ids, with the expected text.
 */
#include "query/layer_definitions.h"

#include <gmock/gmock.h>

#include "support/published_wells.h"

namespace orvane {
namespace {

TEST(LayerDefinitions, ComeInThreeForms) {
  // In the array, entries without a layerId or that are no objects are skipped, and the second
  // entry for layer 1 does not replace the first. In the text only the first colon of a part
  // separates, so 12:30 stays whole.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"3": "a=1", "0": "b=2"})", "0 b=2 *; 3 a=1 *;"},
      {R"([{"where": "x"}, {"layerId": 1, "outFields": "a"}, {"layerId": 1}, 7])", "1  a;"},
      {R"("0:t='12:30'; 3 : c=3")", "0 t='12:30' *; 3 c=3 *;"},
      // These three are no definitions.
      {R"({"0": 1})", "unread"},
      {R"({"wells": "a=1"})", "unread"},
      {R"([{"layerId": 0, "where": ["a=1"]}])", "unread"},
  };
  for (const auto& [json, expected] : cases) {
    LayerDefinitions definitions;
    const bool isRead = Take(ParseJSON(Format(R"({"layerDefs": %s})", json)), "layerDefs", &definitions);
    String told;
    for (const auto& [id, layer] : definitions) {
      told += Format(told.empty() ? "%d %s %s;" : " %d %s %s;", id, layer.where, layer.outFields);
    }
    EXPECT_EQ(isRead ? told : "unread", expected);
  }
}

}  // namespace
}  // namespace orvane
