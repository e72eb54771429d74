/*
 * Sends several kinds of edit to layers that take part in a topology or a network and checks that
 * each gets through exactly where the table of cases allows it. For the edits that check runs, a
 * fresh row is inserted, the rows are noted, the request is sent, and after a refusal the rows
 * must be as noted.
 */
#include "faces/com_edits.h"
#include "service/graphic_orvane.h"
#include "water.h"

namespace kelvo::test {
namespace {

// The owner too is kept out, and so is a map that shows such a class as a plain layer.
TEST(Controllers, WhatADescriptionDoesNotOfferIsRefusedOnEveryRoad) {
  const PlannedGeodatabase data(R"({"history": "branches",
    "tables": [{"name": "lots", "geometry": "Polygon"}, {"name": "mains", "geometry": "Polyline"}, {"name": "kept"}],
    "topologies": [{"name": "land", "rules": [{"rule": "NoOverlap", "table": "lots"}]}],
    "networks": [{"name": "water", "sources": [{"table": "mains"}, {"table": "kept", "usageType": 13}]}]})");
  TestService service(data, {.map = R"({"layers": [{"id": 0, "source": "lots"}, {"id": 1, "source": "land_dirty_areas"},
                                 {"id": 2, "source": "land_point_errors"},
                                 {"id": 3, "type": "Utility Network Layer", "source": "water",
                                  "layers": [{"id": 4, "source": "water_dirty_areas"}]}],
                                 "tables": [{"id": 5, "source": "kept"}]})",
                             .capabilities = kAllCapabilities,
                             .caller = {.user = "root", .isOwner = true}});
  struct Case {
    int layer;
    // An empty field means that requests name a column called none instead; an empty allowed means
    // that each edit is refused.
    const char *table, *field, *allowed;
  };
  // The letters stand for create, update, delete and calculate.
  const Case cases[] = {
      {0, "lots", "", "CUDL"},
      {1, "land_dirty_areas", "", ""},
      {2, "land_point_errors", "IsException", ""},
      {4, "water_dirty_areas", "", ""},
      {5, "kept", "", ""},
      {kRules, "water_rules", "ASSOCIATIONTYPE", ""},
      {500005, "water_diagram_junctions", "NETWORKSOURCEID", "UL"},
      {kSubnetworks, "water_subnetworks", "TERMINALID", "D"},
      {kAssociations, "water_associations", "TOTERMINALID", "D"},
  };
  for (const Case& one : cases) {
    const auto table = data.Open(one.table);
    const String layer = Format("layers/%d", one.layer), field = *one.field ? one.field : "";
    const auto check = [&](char edit, std::string_view road, const std::function<bool(int64_t id)>& request) {
      const int64_t id = Insert(table, {});
      const std::vector<String> before = Rows(table, "object_id" + (field.empty() ? "" : ", " + field));
      const bool isAllowed = std::string_view(one.allowed).find(edit) != String::npos;
      EXPECT_EQ(request(id), isAllowed) << one.table << " by " << road;
      // An allowed edit ends the check here, because it may change the rows; a refused one must
      // also leave no trace in them.
      if (isAllowed) return;
      EXPECT_EQ(Rows(table, "object_id" + (field.empty() ? "" : ", " + field)), before) << one.table << " by " << road;
    };
    const auto rest = [&](char edit, const char* operation, const char* input) {
      check(edit, operation, [&](int64_t id) {
        const String text =
            Replace(Replace(input, "$id", std::to_string(id)), "$field", field.empty() ? "none" : field);
        return service.Ask(layer, operation, text).Error() == "absent";
      });
    };
    rest('C', "addFeatures", R"({"features": [{"attributes": {"$field": 1}}]})");
    // Without rollback an add that slipped through would stay in the table, where the comparison
    // of rows finds it.
    rest('C', "applyEdits", R"({"adds": [{"attributes": {"$field": 1}}], "rollbackOnFailure": false})");
    rest('U', "updateFeatures", R"({"features": [{"attributes": {"object_id": $id, "$field": 1}}]})");
    rest('D', "deleteFeatures", R"({"objectIds": "$id"})");
    rest('D', "applyEdits", R"({"deletes": [$id]})");
    // A calculation needs a real column, so cases without a field skip it.
    if (!field.empty())
      rest('L', "calculate", R"({"where": "1=1", "calcExpression": [{"field": "$field", "value": 1}]})");
    // This road calls the delete function directly and not through a request.
    check('D', "a message", [&](int64_t id) {
      orvane::EditResults results;
      return Succeeded(orvane::DeleteByID(service.Service(), {}, one.layer, {&id, 1}, &results));
    });
    // As in the job that an append becomes.
    service.Service().inProcess = true;
    // The flag is set for this one call and taken back at once, since later turns of the loop must
    // ask as outside clients.
    const Answer appended = service.Ask(layer, "append", R"({"appendUploadId": "none", "appendUploadFormat": "csv"})");
    service.Service().inProcess = false;
    // Layer 0 merely has to escape this one message; its append may still fail for another reason.
    // Layers that allow updates or deletes are refused too.
    EXPECT_EQ(appended.Error() == orvane::Message(orvane::Msg::LayerNotEditable, one.layer), one.layer != 0)
        << appended.body;
  }
}

}  // namespace
}  // namespace kelvo::test
