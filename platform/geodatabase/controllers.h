#pragma once

#include <memory>
#include <vector>

#include "com/work.h"
#include "geodatabase/dataset.h"
#include "geodatabase/workspace.h"

// What a dataset that controls classes (a network, a topology, a parcel fabric) needs of the store: its part of the
// catalogue as plain lists.
namespace kelvo {

// What a class is to its controller.
enum class ClassRole : int32_t {
  None = -1,
  PlainMember = 0,
  PointErrors = 1,
  LineErrors = 2,
  PolygonErrors = 3,
  DirtyAreas = 4,
  Associations = 5,
  Subnetworks = 6,
  Rules = 7,
  DirtyObjects = 8,
  SystemJunctions = 9,
  DiagramEdges = 10,
  DiagramJunctions = 11,
  DiagramContainers = 12,
  TemporaryDiagramEdges = 13,
  TemporaryDiagramJunctions = 14,
  TemporaryDiagramContainers = 15,
  ServiceTerritory = 16,
  Records = 20,
  ParcelPoints = 21,
  Connections = 22,
  AdjustmentPoints = 23,
  AdjustmentLines = 24,
  AdjustmentVectors = 25,
  ParcelPolygons = 26,
  ParcelLines = 27,
};

constexpr bool IsErrorRole(ClassRole role) {
  return role >= ClassRole::PointErrors && role <= ClassRole::PolygonErrors;
}

struct ControllerClass {
  int32_t classId = 0;
  String name;  // from the catalogue; PutControl does not read it
  ClassRole role = ClassRole::PlainMember;
  int32_t sourceId = 0, usageType = 0, sourceType = 0;  // a source of a network has an id from 1
  int32_t parcelType = 0;                               // from 1; the polygons and the lines of a type share it
  bool isLarge = false;

  friend bool operator==(const ControllerClass&, const ControllerClass&) = default;
};

struct NetworkTerminal {
  int32_t sourceId = 0, id = 0;
  String name;

  friend bool operator==(const NetworkTerminal&, const NetworkTerminal&) = default;
};

enum class TopologyRuleKind : int32_t {
  NoOverlap = 1,
  NoGaps = 2,
  NoOverlapWith = 3,
  CoveredBy = 4,
  BoundaryCoveredBy = 5,
  NoDangles = 6,
  NoCrossing = 7,
  EndsCoveredBy = 8,
  OnEndsOf = 9,
};

struct TopologyRule {
  static constexpr int32_t kAllSubtypes = -1;

  int32_t id = 0;  // from 1 in each topology
  TopologyRuleKind kind{};
  int32_t classId = 0, subtype = kAllSubtypes;
  int32_t otherClassId = 0, otherSubtype = kAllSubtypes;  // 0 for a rule with one side

  friend bool operator==(const TopologyRule&, const TopologyRule&) = default;
};

// All that the catalogue holds of one controller. Lists keep the order in which they were put.
struct Control {
  // The first of that role, or of that class; null when there is none.
  const ControllerClass* Find(ClassRole role) const;
  const ControllerClass* FindClass(int64_t classId) const;

  int32_t generation = 0;  // of a network
  bool enabled = true;     // of a topology
  int32_t topology = 0;    // the dataset id of a fabric's own
  // The columns that a topology's rules read besides shape and subtype, in those classes that have them.
  std::vector<String> ruleFields;
  std::vector<ControllerClass> classes;
  std::vector<NetworkTerminal> terminals;
  std::vector<TopologyRule> rules;

  friend bool operator==(const Control&, const Control&) = default;
};

using ControlPtr = std::shared_ptr<const Control>;

// From the catalogue in memory, so cheap enough for each row. Never null: empty for a dataset that controls nothing.
ControlPtr GetControl(IWorkspace* workspace, int32_t id);
// A change of the schema that replaces all of it.
void PutControl(IWorkspace* workspace, int32_t id, const Control& control);
// The dataset ids of those that control the class; a fabric stands behind its topology.
std::vector<int32_t> ControllersOf(ITable* table);

// E_NOT_FOUND when there is none, E_DATASET_TYPE when it is no such thing.
ComPtr<IDataset> OpenById(IWorkspace* workspace, int32_t id);
template <class Interface>
ComPtr<Interface> OpenById(IWorkspace* workspace, int32_t id) {
  auto dataset = query<Interface>(OpenById(workspace, id));
  if (!dataset) Fail(E_DATASET_TYPE);
  return dataset;
}

// What `work` changes is whole or absent: a savepoint in the open unit of work, else a unit of its own.
void AllOrNothing(IWorkspace* workspace, const Work<void()>& work);

// A row that DatasetKind::observe is shown although it has not changed: a reconcile has brought it new neighbours.
inline bool IsShownAgain(const RowChange& change) { return change.before == change.after; }

}  // namespace kelvo
