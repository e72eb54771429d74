/*
 * Derives from a class's part in a controller dataset which edits, queries and capabilities its
 * layer has. A table of rules, looked up by controller and role, is the common source:
 * PutMembership applies it to the layer's state, while CapabilitiesOfMember and TakesEdits look it
 * up again at each call. The membership must therefore be in place before the others are asked. A
 * class that matches no rule counts as ordinary, so a new role with limits needs a row.
 */
#include "layer/membership.h"

#include <algorithm>

#include "geodatabase/validation.h"
#include "map/row_access.h"
#include "networks/network.h"

namespace orvane {
namespace {

// What a class with a role of its own keeps of the service's capabilities. Uploads come with Sync.
enum Offer : unsigned {
  kNothing = 0,
  kCreate = 1,
  kUpdate = 2,
  kDelete = 4,
  kSync = 8,
  // Serves as a mask too: kUpdate | kSync is 10, and 10 & 7 leaves 2, which is kUpdate without the
  // sync bit.
  kEdits = kCreate | kUpdate | kDelete,
};

// The roles run from `first` to `last`, both included, so the rows depend on the order in which
// ClassRole declares them. `isSynchronised` is separate from kSync: a trace network's associations
// offer Sync and are still excluded from it.
struct RoleRule {
  DatasetType controller;
  ClassRole first, last;
  unsigned offer;
  bool isSynchronised;
};

using enum ClassRole;
constexpr DatasetType kUtility = DatasetType::UtilityNetwork, kTrace = DatasetType::TraceNetwork;

// Every other class is an ordinary member.
constexpr RoleRule kRoleRules[] = {
    {DatasetType::Topology, PointErrors, DirtyAreas, kNothing, true},
    {DatasetType::ParcelFabric, Records, Records, kEdits | kSync, true},
    {DatasetType::NetworkDataset, DirtyAreas, SystemJunctions, kNothing, false},
    {kTrace, PointErrors, DirtyAreas, kSync, false},
    {kTrace, Associations, Associations, kSync, false},
    {kTrace, SystemJunctions, SystemJunctions, kSync, false},
    {kTrace, DiagramEdges, TemporaryDiagramContainers, kUpdate | kSync, false},
    {kUtility, PointErrors, DirtyAreas, kSync, false},
    {kUtility, Associations, Associations, kEdits | kSync, true},
    {kUtility, Subnetworks, Rules, kSync, true},
    {kUtility, DirtyObjects, DirtyObjects, kSync, false},
    {kUtility, DiagramEdges, TemporaryDiagramContainers, kUpdate | kSync, false},
};

// Null for an ordinary layer.
const RoleRule* RuleOf(const GraphicFeatureLayer& layer) {
  const Membership& member = layer.membership;
  // The role alone does not decide: DirtyAreas offers kSync in a utility network but nothing in a
  // topology.
  const auto found = std::ranges::find_if(kRoleRules, [&](const RoleRule& rule) {
    return rule.controller == member.controller && rule.first <= member.role && member.role <= rule.last;
  });
  return found == std::end(kRoleRules) ? nullptr : found;
}

// Subnetwork sources are declared and withdrawn through the network, though the description offers neither.
unsigned EditsOf(const GraphicFeatureLayer& layer) {
  const Membership& member = layer.membership;
  if (IsValidationErrorTable(layer)) return kNothing;
  // Must come before the rule, which gives Subnetworks kSync alone; 8 & 7 is 0 and would refuse
  // these edits.
  if (member.role == Subnetworks) return kCreate | kDelete;
  if (const RoleRule* rule = RuleOf(layer)) return rule->offer & kEdits;
  // Without a rule a class takes all edits, unless it belongs to a utility network and has a kept
  // usage, both ends of the range included, or the fixed source type.
  const bool isKept = member.usageType >= kFirstKeptUsage && member.usageType <= kLastKeptUsage;
  return member.controller == kUtility && (isKept || member.sourceType == kFixedSourceType) ? kNothing : kEdits;
}

}  // namespace

void InitMembership(GraphicFeatureLayer& layer) { PutMembership(layer, MembershipOf(layer.source.table)); }

void PutMembership(GraphicFeatureLayer& layer, const Membership& membership) {
  // Set first, because EditsOf, RuleOf and IsSystemLayer below read it from the layer.
  layer.membership = membership;
  const ClassRole role = layer.membership.role;
  // `dateFields` is a set that minds case, so an erase by key could miss a name spelled
  // differently; hence the comparison one by one.
  for (const String& kept : UtcFieldsOf(membership))
    std::erase_if(layer.time.dateFields, [&](const String& field) { return EqualNoCase(field, kept); });
  // Only withdraws: a later call with a freer membership does not make the layer editable again.
  if (EditsOf(layer) == kNothing) layer.source.isEditable = false;
  const RoleRule* rule = RuleOf(layer);
  if (!rule) return;
  // Of the classes with a rule that are not system layers, Records alone takes changed shapes.
  // System layers keep the service's setting.
  if (!IsSystemLayer(layer)) layer.settings.allowGeometryUpdates = role == Records;
  layer.versioning.excludeFromSync = !rule->isSynchronised;
}

bool IsSystemLayer(const GraphicFeatureLayer& layer) { return SystemServiceId(layer.membership.role) != 0; }

bool IsValidationErrorTable(const GraphicFeatureLayer& layer) {
  // Goes by the table's name and not by its membership, so it holds before InitMembership as well.
  return layer.source.table && ErrorTypeOfTable(layer.source.table->Name());
}

bool IsWrittenByNetwork(const GraphicFeatureLayer& layer) {
  return layer.membership.role == Associations || layer.membership.role == Subnetworks;
}

ServiceCapabilities CapabilitiesOfMember(const GraphicFeatureLayer& layer, const ServiceCapabilities& ofService) {
  const RoleRule* rule = RuleOf(layer);
  // A class with a rule starts from nothing, so a capability that is not set below stays off. An
  // ordinary one starts from the service's and loses only edits.
  ServiceCapabilities told = rule || IsValidationErrorTable(layer) ? ServiceCapabilities() : ofService;
  if (IsValidationErrorTable(layer)) {
    told.canQuery = ofService.canQuery;
    told.sync = ofService.sync;
  }
  if (!rule) {
    if (EditsOf(layer) == kNothing)
      told.canCreate = told.canUpdate = told.canDelete = told.editing = told.append = false;
    return told;
  }
  told.changeTracking = ofService.changeTracking;
  told.canQuery = AnswersQueries(layer);
  told.canCreate = (rule->offer & kCreate) && ofService.canCreate;
  told.canUpdate = (rule->offer & kUpdate) && ofService.canUpdate;
  told.canDelete = (rule->offer & kDelete) && ofService.canDelete;
  // Diagram classes offer kUpdate but not kCreate, so they show editing only if the service can
  // update. Records offer kCreate and show it whenever the service has editing.
  told.editing = ((rule->offer & kCreate) || told.canUpdate) && ofService.editing;
  told.sync = (rule->offer & kSync) && ofService.sync;
  told.uploads = (rule->offer & kSync) && ofService.canUpdate;
  return told;
}

bool AnswersQueries(const GraphicFeatureLayer& layer) { return !IsKeptByNetwork(layer.membership); }

bool TakesEdits(const GraphicFeatureLayer& layer, EditKind kind) {
  if (!layer.source.isEditable) return false;
  // Append is closed to each class with a rule, even to Records, which do take single creates.
  if (kind == EditKind::Append) return !RuleOf(layer);
  if (kind == EditKind::Calculate && IsWrittenByNetwork(layer)) return false;
  // Calculate counts as an update here. Subnetworks have 1 | 4 = 5: a create gives 5 & 1 = 1 and
  // is taken, an update gives 5 & 2 = 0 and is refused.
  return EditsOf(layer) & (kind == EditKind::Create ? kCreate : kind == EditKind::Delete ? kDelete : kUpdate);
}

}  // namespace orvane
