/*
 * Builds a controller step by step: first the dataset, inside its feature dataset if one is named,
 * then the user's classes, then those the controller makes for itself. The last two steps record
 * their result in the caller's `Control`, which serves both as the list of what is there already
 * and as the output; nothing here writes it back to the controller. Because each step looks before
 * it makes, the sequence can be run again on a controller that exists.
 */
#include "networks/making.h"

#include <algorithm>

#include "base/text.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

ComPtr<IDataset> EnsureDataset(IWorkspace* workspace, DatasetType type, std::string_view name, int32_t parent,
                               ISpatialReference* reference) {
  // A dataset that exists is opened as it stands: `parent` and `reference` count for a new one
  // only, so a controller is not moved to another feature dataset.
  if (workspace->FindDataset(name)) return workspace->OpenDataset(type, name);
  const ComPtr<IJSONObject> definition = MakeJSONObject();
  String text;
  AppendReference(reference, true, &text);
  definition->AddRaw(c_spatialReference, text);
  return workspace->CreateDataset(type, name, parent, definition);
}

// Where a controller's classes go.
struct Home {
  explicit Home(IControllerDataset* controller)
      : workspace(controller->GetWorkspace()), reference(controller->GetSpatialReference()) {
    const ComPtr<IFeatureDataset> dataset = controller->GetParent();
    parent = dataset ? dataset->Id() : 0;
  }

  ComPtr<IWorkspace> workspace;
  ComPtr<ISpatialReference> reference;
  int32_t parent = 0;
};

// Throws at the first reason found. It runs before TakeInClass touches the list or the table, so a
// refused class leaves both as they were.
void CheckMember(IControllerDataset* controller, const Home& home, ITable* table) {
  const auto refuse = [&](std::string_view reason) {
    Fail(E_INVALIDARG, Format("'%s' cannot be part of '%s': %s.", table->Name(), controller->Name(), reason));
  };
  if (table->Info()->registration != Registration::BranchVersioned) refuse("it needs the history 'branches'");
  const ComPtr<ISpatialReference> reference = table->GetSpatialReference();
  if (reference && !SameReference(reference, home.reference)) refuse("it has another spatial reference");
  // Only a fabric and its topology share classes: to a client each layer has one controller.
  for (const int32_t id : ControllersOf(table)) {
    const auto other = OpenById<IDataset>(home.workspace, id);
    // Putting the two types in order lets one comparison serve both directions, a fabric taking in
    // a class of a topology or the reverse. It relies on Topology having the smaller value of the
    // two.
    const bool isFabricAndTopology =
        std::minmax({other->Type(), controller->Type()}) == std::pair(DatasetType::Topology, DatasetType::ParcelFabric);
    // The controller's own id is passed over, so that a class it already holds can be taken in
    // again.
    if (id != controller->Id() && !isFabricAndTopology) refuse(Format("it is part of '%s'", other->Name()));
  }
}

}  // namespace

ComPtr<IControllerDataset> EnsureController(IWorkspace* workspace, DatasetType type, std::string_view name,
                                            std::string_view featureDataset, ISpatialReference* reference) {
  ComPtr<IDataset> parent;
  if (!featureDataset.empty())
    parent = EnsureDataset(workspace, DatasetType::FeatureDataset, featureDataset, 0, reference);
  auto controller =
      query<IControllerDataset>(EnsureDataset(workspace, type, name, parent ? parent->Id() : 0, reference));
  if (!controller) Fail(E_DATASET_TYPE);
  return controller;
}

void TakeInClass(IControllerDataset* controller, ITable* table, ControllerClass member, Control* control) {
  const Home home(controller);
  CheckMember(controller, home, table);
  member.classId = table->Id();
  member.name = table->Name();
  // A class is listed once. Taking it in again with the same role overwrites its entry in place,
  // so the order of the list stays; another role is refused.
  const auto listed = std::ranges::find(control->classes, member.classId, &ControllerClass::classId);
  if (listed != control->classes.end() && listed->role != member.role) {
    Fail(E_INVALIDARG, Format("'%s' has another role in '%s'.", table->Name(), controller->Name()));
  }
  (listed == control->classes.end() ? control->classes.emplace_back() : *listed) = std::move(member);
  // A class that is already in some feature dataset stays there, even if it is not the
  // controller's.
  if (table->Info()->parent > 0 || home.parent == 0) return;
  TableInfo moved = *table->Info();
  moved.parent = home.parent;
  home.workspace->ChangeClass(table, moved);
}

void EnsureSystemClass(IControllerDataset* controller, const SystemClass& wanted, Control* control) {
  if (control->Find(wanted.role)) return;
  const Home home(controller);
  TableInfo info;
  info.name = controller->Name() + String(wanted.suffix);
  info.parent = home.parent;
  info.registration = Registration::BranchVersioned;
  info.fields.Add({.name = "object_id", .type = FieldType::OID});
  if (wanted.shapes != GeometryType::None) {
    info.fields.Add({.name = "shape", .type = FieldType::Geometry, .geometryType = wanted.shapes});
  }
  info.fields.Add({.name = String(kGlobalIdColumn), .type = FieldType::GlobalID});
  for (const Field& field : wanted.fields) info.fields.Add(field);
  // An index refers to its field by position, so this must come after all fields are added, and
  // each name must be one of them.
  for (const std::string_view name : wanted.indexed) info.indexes.push_back({.fields = {info.fields.Find(name)}});
  const ComPtr<ITable> table = home.workspace->CreateClass(info, home.reference);
  control->classes.push_back({.classId = table->Id(), .name = table->Name(), .role = wanted.role});
}

}  // namespace kelvo
