#pragma once

#include <gmock/gmock.h>

#include "base/text.h"
#include "support/plans.h"
#include "support/test_service.h"

namespace kelvo::test {

// A global id that is known by a number.
inline String Id(int number) { return Format("{00000000-0000-0000-0000-%012d}", number); }

// Layers, and the ids of the first three as sources.
enum : int { kValves, kPipes, kStrands, kZones };
enum : int { kValveSource = 1, kPipeSource, kStrandSource };
inline constexpr int kNetworkLayer = 5, kDirtyAreas = 6, kAssociations = 500001, kSubnetworks = 500002, kRules = 500003,
                     kDirtyObjects = 500010;

inline constexpr char kAllCapabilities[] =
    "Query,Create,Update,Delete,Uploads,Editing,Sync,Extract,ChangeTracking,Append";

// `network` are more members of the network's entry, each with a comma before it.
inline String WaterPlan(std::string_view network = "") {
  return Format(R"({"history": "branches", "tables": [
      {"name": "valves", "geometry": "Point", "tracking": true, "fields": [{"name": "name", "type": "String"}]},
      {"name": "pipes", "geometry": "Polyline"}, {"name": "strands"}, {"name": "zones", "geometry": "Polygon"}],
    "networks": [{"name": "water", "sources": [{"table": "valves", "terminals": ["in", "out"], "units": true},
      {"table": "pipes"}, {"table": "strands", "units": true}]%s}]})",
                network);
}

// The valve 1 stands for the units 1 to 10, and so does the strand 5; 2 is a valve without units, 3 a pipe.
class WaterNetwork : public ::testing::Test {
 protected:
  explicit WaterNetwork(std::string_view network = "") : data(WaterPlan(network)) {
    Insert(valves,
           {{"global_id", Id(1)}, {"name", "bank"}, {"shape", Point(1, 1)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 10}});
    Insert(valves, {{"global_id", Id(2)}, {"shape", Point(5, 5)}});
    Insert(data.Open("pipes"), {{"global_id", Id(3)}, {"shape", Line({{1, 1}, {5, 5}})}});
    Insert(data.Open("strands"), {{"global_id", Id(5)}, {"FIRSTUNIT", 1}, {"LASTUNIT", 10}});
  }

  // The first request starts it with `options`.
  TestService& Service() {
    if (!m_service) m_service.emplace(data, options);
    return *m_service;
  }

  // One entry of the service's applyEdits; `more` are further parameters, each with a comma before it.
  Answer Edit(int layer, std::string_view members, std::string_view more = "") {
    return Service().Ask("", "applyEdits", Format(R"({"edits": [{"id": %d, %s}]%s})", layer, members, more));
  }

  // As a row of "adds"; `more` are further attributes.
  static String Link(int type, int fromSource, int from, int toSource, int to, std::string_view more = "") {
    return Format(R"({"attributes": {"ASSOCIATIONTYPE": %d, "FROMNETWORKSOURCEID": %d, "FROMGLOBALID": "%s",
                      "TONETWORKSOURCEID": %d, "TOGLOBALID": "%s"%s}})",
                  type, fromSource, Id(from), toSource, Id(to), more);
  }

  Answer Associate(std::initializer_list<String> links, std::string_view more = "") {
    return Edit(kAssociations, Format(R"("adds": [%s])", Join(std::vector(links), ",")), more);
  }

  PlannedGeodatabase data;
  ComPtr<ITable> valves = data.Open("valves"), associations = data.Open("water_associations");
  ServiceOptions options = {.capabilities = kAllCapabilities};

 private:
  std::optional<TestService> m_service;
};

}  // namespace kelvo::test
