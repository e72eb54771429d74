#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "base/property_set.h"
#include "networks/controller.h"

// Utility networks, trace networks and network datasets. They keep associations, subnetwork sources and ranges of units
// consistent with the rows of their sources, and leave dirty areas. They neither trace nor validate.
namespace kelvo {

// In the last three the edge is the end `to`.
enum class AssociationType : int32_t {
  Connectivity = 1,
  Containment = 2,
  Attachment = 3,
  EdgeStart = 4,
  AlongEdge = 5,
  EdgeEnd = 6,
};

constexpr bool IsValid(AssociationType type) {
  return type >= AssociationType::Connectivity && type <= AssociationType::EdgeEnd;
}
// One of the JSON texts, or a numeral; else E_INVALIDARG.
AssociationType ParseAssociationType(std::string_view text);

// Numbers are -1 when they are not given. Without units the end is the whole row.
struct AssociationEnd {
  Guid id;
  int32_t sourceId = -1, terminalId = -1, firstUnit = -1, lastUnit = -1;

  friend bool operator==(const AssociationEnd&, const AssociationEnd&) = default;
};

struct Association {
  Guid id;
  AssociationType type{-1};
  AssociationEnd from, to;
  bool contentVisible = false;
  std::optional<double> percentAlong;
};

// A feature that feeds a subnetwork.
struct SubnetworkSource {
  Guid id, feature;
  int32_t sourceId = -1, terminalId = -1;
  String network, level, source, subnetwork, description, notes;
};

// From an edited row, by the names of the columns in any case. The id stays null when the row has none. E_INVALIDARG
// for a value of the wrong kind, a text that is no GUID, and a missing source or feature id.
Association ReadAssociation(IPropertySet* row);
SubnetworkSource ReadSubnetworkSource(IPropertySet* row);

// What a source is used for, and of what sort it is; all other numbers are ordinary.
inline constexpr int32_t kSubnetworkLinesUsage = 4, kFirstKeptUsage = 12, kLastKeptUsage = 14;
inline constexpr int32_t kFixedSourceType = 9;

// The dates that a utility network keeps in UTC, whatever the zone of the others.
std::vector<String> UtcFieldsOf(const Membership& member);

// The first generation of utility networks that can be synchronised. It has no error classes.
inline constexpr int32_t kSyncGeneration = 4;

// Whether the caller may change this row of a source. It may throw.
using MayEditRow = std::function<bool(int32_t classId, int64_t objectId)>;

// All parts in their order.
struct DividedRow {
  std::vector<Guid> parts, connectedEdges;
};

// Edits run in the open unit of work; each is whole or absent. What is refused has a text for the client.
class INetwork final : public Object<IControllerDataset, ClassFace<INetwork>> {
 public:
  static constexpr Guid kIids[] = {
      "C34C6EE5-A130-48E7-8B1A-11D20BAB23D9"_guid, "A3B170C0-5897-462B-A9FF-87515508C489"_guid,
      "B13670B2-5805-45BF-8B45-72CCF1D359FF"_guid, "7CA3483D-1E24-48F3-8B01-B5174B75D3F1"_guid,
      "E2C87DF0-33D9-4A47-9B67-FA54B2FD7966"_guid, "9E12ED7D-21A9-4F54-9A92-0F90166A10BA"_guid,
      "A609E41F-E347-48F5-B3AD-12F4A9B4E46E"_guid, "366148E8-8C89-4125-8E6E-568BC7395BE1"_guid,
      "DD3788D4-7622-4EC4-9FFC-5F97673D5405"_guid, "80E027D0-DCFD-47D4-A95E-71B9FAADFEED"_guid};

  using Object::Object;

  int32_t SchemaGeneration() noexcept;
  // From 1; 0 for a class that is no source.
  int32_t SourceIdOf(int32_t classId) noexcept;

  // Always checked: the type, both sources, no null feature id. `check` adds: both features exist in this version,
  // terminals belong to their sources, units and percent are in order, a rule allows the pair (no rules allow all).
  // A null id gets a new one, one in use fails. Gives the object ids; after a failure `failed`, which may be null, is
  // the index.
  std::vector<int64_t> AddAssociations(std::span<const Association> associations, bool check, size_t* failed = nullptr);
  // Sets what is given of ISCONTENTVISIBLE, FROMTERMINALID, TOTERMINALID and PERCENTALONG. Unknown id: E_NOT_FOUND.
  void UpdateAssociation(const Guid& id, IPropertySet* attributes);
  // The object ids of the stored ones that these name: by id, or else by type and by source, feature and terminal of
  // both ends, for connectivity in either order. E_NO_SUCH_ROW when one names none.
  IdSet FindAssociations(std::span<const Association> associations);

  // Gives the object id. The feature must exist, and becomes dirty. A second one for the same feature and terminal
  // fails.
  int64_t AddSubnetworkSource(const SubnetworkSource& source);

  // For a row of the associations or the subnetworks that is about to be stored by other means: the checks of an add.
  // A new one may name a feature that has gone and may have left its units to others.
  void CheckRow(IRow* row);

  // A row that stands for the units FIRSTUNIT to LASTUNIT becomes one row for each count. It keeps the first range; the
  // others are copies. Associations are shared out by their units, and one without units holds for every part. Edges
  // that are then bound to several parts are divided alike: E_ACCESSDENIED for one that `mayCut` refuses.
  DividedRow Divide(int32_t sourceId, const Guid& id, std::span<const int32_t> units, const MayEditRow& mayCut);
  // The reverse: the ranges must join without gap or overlap. The first row stays and takes the associations; gives the
  // others, which are deleted.
  // Both: E_INVALIDARG for a class without units and for counts or ranges that do not fit, E_NOT_FOUND for no such row.
  std::vector<Guid> Combine(int32_t sourceId, std::span<const Guid> ids);
};

struct NetworkDefinition {
  struct Source {
    ComPtr<ITable> table;
    std::vector<String> terminals;  // their ids count from 1
    bool hasUnits = false;
    int32_t usageType = 0, sourceType = 0;
  };
  // Which sources an association of that type may join, by class id.
  struct Rule {
    AssociationType type{};
    int32_t from = 0, to = 0;
  };

  DatasetType type = DatasetType::UtilityNetwork;
  String name, featureDataset;
  ComPtr<ISpatialReference> reference;
  int32_t generation = kSyncGeneration;
  std::vector<Source> sources;  // in the order of their ids
  std::vector<Rule> rules;
  ComPtr<ITable> serviceTerritory;  // may be null
};

// Makes the network with its system classes, or adds what it lacks; ids of sources and terminals never change. Rows
// that are there begin dirty. False when nothing had to change.
bool DefineNetwork(IWorkspace* workspace, const NetworkDefinition& wanted);

}  // namespace kelvo
