#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "json/code_table.h"
#include "networks/controller.h"

// A topology: rules over classes. Each edit of one of them leaves a dirty area, in the version of the edit.
namespace kelvo {

// Its extent is that of its classes and its dirty areas.
class ITopology final : public Object<IControllerDataset, ClassFace<ITopology>> {
 public:
  static constexpr Guid kIids[] = {
      "C08348E2-5AC1-4D88-A2D0-B675317BB6CD"_guid, "F619203C-E3B3-4382-8404-52F75FDBC114"_guid,
      "B65D9FEE-6D67-47FD-AC13-06BDE90A1B34"_guid, "A53B59A5-2EFC-41C4-9769-C0FAA13E62E9"_guid,
      "F309F1D6-6234-454D-A285-E7A912D900D6"_guid};

  using Object::Object;

  // Checks the features that meet a dirty area inside `area` (empty: anywhere), each whole and against all its
  // neighbours, brings their error rows up to date and cuts the area out of the dirty areas; all or nothing. An error
  // that is found again keeps its row. Gives the area's extent. E_TOPOLOGY_DISABLED when it is switched off.
  Envelope Validate(const Shape& area);
  // Of points, polylines or polygons; else E_INVALIDARG. Null when the topology lacks it.
  ComPtr<IFeatureClass> GetErrorClass(GeometryType type);
};

struct TopologyDefinition {
  String name, featureDataset;
  std::vector<TopologyRule> rules;  // their ids are given here
  std::vector<String> ruleFields;   // see Control
  std::optional<bool> enabled;      // unless given: as it is, and on for a new one
};

// The kinds of rules as plans name them.
std::vector<CodeText> TopologyRuleNames();
// E_INVALIDARG for a rule that does not fit its classes.
void CheckTopologyRule(IWorkspace* workspace, const TopologyRule& rule);
// Makes the topology with its dirty areas and error classes, or adds the rules that it lacks. All is dirty after a new
// rule and after switching on. False when nothing had to change.
bool DefineTopology(IWorkspace* workspace, const TopologyDefinition& wanted);

// Dirty areas 1, then the errors: polygons 2, lines 3, points 4. 0 and null for all else.
int32_t SublayerType(ClassRole role);
const char* SublayerName(int32_t type);

// The classes of a fabric are in its topology.
bool IsInTopology(ITable* table);
bool IsTopologyErrorClass(ITable* table);

}  // namespace kelvo
