/*
 * Answers questions about controller datasets, such as networks and topologies, from their stored
 * control: which class has a role, which role a table has, and which topology lies beneath. It
 * also copies a controller to another workspace, where LeadToCopies first turns the class ids of
 * the control into those of the copied tables and Copy then stores it under the new dataset. Fixed
 * tables give the ids and names of system layers and the interface ids of controller layers.
 */
#include <algorithm>

#include "networks/controller_object.h"
#include "networks/making.h"
#include "networks/topology.h"

namespace kelvo {
namespace {

struct SystemLayer {
  ClassRole role;
  int32_t id;
  std::string_view name;
};

constexpr SystemLayer kSystemLayers[] = {
    {ClassRole::Associations, 500001, "Associations"},
    {ClassRole::Subnetworks, 500002, "Subnetworks"},
    {ClassRole::Rules, 500003, "Rules"},
    {ClassRole::DiagramEdges, 500004, "DiagramEdgeLayer"},
    {ClassRole::DiagramJunctions, 500005, "DiagramJunctionLayer"},
    {ClassRole::DiagramContainers, 500006, "DiagramContainerLayer"},
    {ClassRole::TemporaryDiagramEdges, 500007, "TemporaryDiagramEdgeLayer"},
    {ClassRole::TemporaryDiagramJunctions, 500008, "TemporaryDiagramJunctionLayer"},
    {ClassRole::TemporaryDiagramContainers, 500009, "TemporaryDiagramContainerLayer"},
    {ClassRole::DirtyObjects, 500010, "DirtyObjects"},
};

SystemLayer SystemLayerOf(ClassRole role) {
  const auto found = std::ranges::find(kSystemLayers, role, &SystemLayer::role);
  // A role without a system layer gets id 0 and an empty name, so callers need no separate check
  // for a missing entry.
  return found == std::end(kSystemLayers) ? SystemLayer{role, 0, ""} : *found;
}

// The kind that each of IControllerLayer's ids asks for; those of one kind stand together.
constexpr DatasetType kKindsOfLayerIds[std::size(IControllerLayer::kIids)] = {
    {},
    DatasetType::UtilityNetwork,
    DatasetType::TraceNetwork,
    DatasetType::TraceNetwork,
    DatasetType::ParcelFabric,
    DatasetType::ParcelFabric,
    DatasetType::Topology,
    DatasetType::Topology,
    DatasetType::NetworkDataset,
};

// Gives the classes of a control the ids of their copies, and drops all that belongs to a class without one.
// Returns their reference.
ComPtr<ISpatialReference> LeadToCopies(IWorkspace* to, const std::map<String, String>& classNames, Control* control) {
  ComPtr<ISpatialReference> reference;
  // From the old id of a class to the id of its copy, 0 where there is none. Looking up an id that
  // is not in the map also gives 0, so rules for unknown classes are dropped as well.
  std::map<int32_t, int32_t> copies;
  for (ControllerClass& member : control->classes) {
    const auto name = classNames.find(member.name);
    const ComPtr<ITable> copy = name == classNames.end() ? nullptr : to->OpenTable(name->second);
    if (copy && !reference) reference = copy->GetSpatialReference();
    // The old id is used as the key before the member takes the new one: if class 12 was copied as
    // 40, copies[12] becomes 40 and then the member's id does.
    member.classId = copies[member.classId] = copy ? copy->Id() : 0;
  }
  std::erase_if(control->classes, [](const ControllerClass& member) { return member.classId == 0; });
  // A rule needs copies of both its classes; an otherClassId of 0 or less means that it concerns
  // only one.
  std::erase_if(control->rules, [&](const TopologyRule& rule) {
    return !copies[rule.classId] || (rule.otherClassId > 0 && !copies[rule.otherClassId]);
  });
  // Has to follow the removal above, which looks classes up by their old ids.
  for (TopologyRule& rule : control->rules) {
    rule.classId = copies[rule.classId];
    rule.otherClassId = copies[rule.otherClassId];
  }
  return reference;
}

// Returns the id of the copy.
int32_t Copy(IDataset* from, IWorkspace* to, const std::map<String, String>& classNames) {
  const ComPtr<IWorkspace> home = from->GetWorkspace();
  const ComPtr<IFeatureDataset> parent = from->GetParent();
  // A copy of the control, since the changes below must not reach the one of the source.
  Control control = *GetControl(home, from->Id());
  const ComPtr<ISpatialReference> reference = LeadToCopies(to, classNames, &control);
  // The topology beneath goes first, because the control is stored with the id of its copy and not
  // with the old one.
  if (control.topology > 0) control.topology = Copy(OpenById<IDataset>(home, control.topology), to, classNames);
  // The dataset has to exist before the control can be stored, as its id is the key.
  const ComPtr<IControllerDataset> copy =
      EnsureController(to, from->Type(), from->Name(), parent ? parent->Name() : "", reference);
  PutControl(to, copy->Id(), control);
  return copy->Id();
}

}  // namespace

bool IControllerDataset::IsEnabled() noexcept { return GetControl()->enabled; }

ComPtr<ITopology> IControllerDataset::GetTopology() {
  // A topology is its own; other controllers hold the id of theirs, and 0 or less means none.
  const int32_t id = Type() == DatasetType::Topology ? Id() : GetControl()->topology;
  return id > 0 ? OpenById<ITopology>(&Owner(), id) : nullptr;
}

ComPtr<ITable> IControllerDataset::GetClass(ClassRole role) { return OpenClassOf(&Owner(), *GetControl(), role); }

std::vector<ControllerClass> IControllerDataset::GetClasses() { return GetControl()->classes; }

// The namespace has to be named, because inside the class the plain name finds this method and
// hides the free function.
ControlPtr IControllerDataset::GetControl() { return kelvo::GetControl(&Owner(), Id()); }

ClassRole IControllerDataset::RoleOf(int64_t classId) noexcept {
  // Held in a local because `found` points into the control, which must live until the role has
  // been read.
  const ControlPtr control = GetControl();
  const ControllerClass* found = control->FindClass(classId);
  return found ? found->role : ClassRole::None;
}

ComPtr<ITable> OpenClassOf(IWorkspace* workspace, const Control& control, ClassRole role) {
  const ControllerClass* found = control.Find(role);
  return found ? workspace->OpenTable(found->classId) : nullptr;
}

void CopyController(IDataset* from, IWorkspace* to, const std::map<String, String>& classNames) {
  // Run as one unit, since a controller and the topology beneath it are written in several steps
  // that belong together.
  AllOrNothing(to, [&] { Copy(from, to, classNames); });
}

ComPtr<IControllerDataset> FindController(ITable* table, DatasetType type) {
  for (const int32_t id : ControllersOf(table)) {
    ComPtr<IControllerDataset> controller = OpenById<IControllerDataset>(table->GetWorkspace(), id);
    if (controller->Type() == type) return controller;
  }
  return nullptr;
}

Membership MembershipOf(ITable* table) {
  Membership membership;
  for (const int32_t id : ControllersOf(table)) {
    // A table may belong to two controllers. A plain membership is replaced by the next one, while
    // a more special role ends the search: plain in the first and Associations in the second gives
    // Associations. This relies on None and PlainMember coming before the special roles in
    // ClassRole.
    if (membership.role > ClassRole::PlainMember) break;
    const ControlPtr control = GetControl(table->GetWorkspace(), id);
    const ControllerClass* member = control->FindClass(table->Id());
    const TableInfoPtr info = table->Info();
    // The role is still None only on the first pass, so that pass takes the first controller's
    // type and a later one the second's. The order of ControllersOf has to agree with these two
    // fields.
    membership = {membership.role == ClassRole::None ? info->controller : info->controller2, member->role,
                  member->usageType, member->sourceType};
  }
  return membership;
}

int32_t SystemServiceId(ClassRole role) { return SystemLayerOf(role).id; }

std::string_view SystemLayerName(ClassRole role) { return SystemLayerOf(role).name; }

std::span<const Guid> ControllerLayerIds(DatasetType type) {
  // TraceNetwork stands at places 2 and 3, so it gets the two ids from place 2 on. For a type that
  // is not listed, the search ends behind the last entry and the count is 0, which gives an empty
  // span.
  const auto first = std::ranges::find(kKindsOfLayerIds, type) - std::begin(kKindsOfLayerIds);
  return std::span(IControllerLayer::kIids).subspan(first, std::ranges::count(kKindsOfLayerIds, type));
}

}  // namespace kelvo
