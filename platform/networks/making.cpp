#include "networks/making.h"

#include <algorithm>

#include "base/text.h"
#include "com/error_info.h"
#include "geometry/encoding.h"
#include "json/document.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

HRESULT EnsureDataset(IWorkspace* workspace, DatasetType type, std::string_view name, int32_t parent,
                      ISpatialReference* reference, IDataset** dataset) {
  if (const HRESULT opened = workspace->OpenDataset(type, name, dataset); opened != E_NOT_FOUND) return opened;
  ClearErrorInfo();
  const ComPtr<IJSONObject> definition = MakeJSONObject();
  String text;
  AppendReference(reference, true, &text);
  RETURN_IF_FAILED(definition->AddRaw(gSpatialReference, text));
  return workspace->CreateDataset(type, name, parent, definition, dataset);
}

// Where a controller's classes go.
struct Home {
  HRESULT Find(IControllerDataset* controller) {
    ComPtr<IFeatureDataset> dataset;
    RETURN_IF_FAILED(controller->GetWorkspace(workspace.Out()));
    RETURN_IF_FAILED(controller->GetSpatialReference(reference.Out()));
    RETURN_IF_FAILED(controller->GetParent(dataset.Out()));
    parent = dataset ? dataset->Id() : 0;
    return S_OK;
  }

  ComPtr<IWorkspace> workspace;
  ComPtr<ISpatialReference> reference;
  int32_t parent = 0;
};

HRESULT CheckMember(IControllerDataset* controller, const Home& home, ITable* table) {
  const auto refuse = [&](std::string_view reason) {
    return Refuse(E_INVALIDARG, Format("'%s' cannot be part of '%s': %s.", table->Name(), controller->Name(), reason));
  };
  if (table->Info()->registration != Registration::BranchVersioned) return refuse("it needs the history 'branches'");
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(table->GetSpatialReference(reference.Out()));
  if (reference && !SameReference(reference, home.reference)) return refuse("it has another spatial reference");
  // Only a fabric and its topology share classes: to a client each layer has one controller.
  for (const int32_t id : ControllersOf(table)) {
    ComPtr<IDataset> other;
    RETURN_IF_FAILED(OpenById(home.workspace, id, other.Out()));
    const bool isFabricAndTopology =
        std::minmax({other->Type(), controller->Type()}) == std::pair(DatasetType::Topology, DatasetType::ParcelFabric);
    if (id != controller->Id() && !isFabricAndTopology) return refuse(Format("it is part of '%s'", other->Name()));
  }
  return S_OK;
}

}  // namespace

HRESULT EnsureController(IWorkspace* workspace, DatasetType type, std::string_view name,
                         std::string_view featureDataset, ISpatialReference* reference,
                         ComPtr<IControllerDataset>* controller) {
  ComPtr<IDataset> parent, dataset;
  if (!featureDataset.empty()) {
    RETURN_IF_FAILED(EnsureDataset(workspace, DatasetType::FeatureDataset, featureDataset, 0, reference, parent.Out()));
  }
  RETURN_IF_FAILED(EnsureDataset(workspace, type, name, parent ? parent->Id() : 0, reference, dataset.Out()));
  *controller = query<IControllerDataset>(dataset);
  return *controller ? S_OK : E_DATASET_TYPE;
}

HRESULT TakeInClass(IControllerDataset* controller, ITable* table, ControllerClass member, Control* control) {
  Home home;
  RETURN_IF_FAILED(home.Find(controller));
  RETURN_IF_FAILED(CheckMember(controller, home, table));
  member.classId = table->Id();
  member.name = table->Name();
  const auto listed = std::ranges::find(control->classes, member.classId, &ControllerClass::classId);
  if (listed != control->classes.end() && listed->role != member.role) {
    return Refuse(E_INVALIDARG, Format("'%s' has another role in '%s'.", table->Name(), controller->Name()));
  }
  (listed == control->classes.end() ? control->classes.emplace_back() : *listed) = std::move(member);
  if (table->Info()->parent > 0 || home.parent == 0) return S_OK;
  TableInfo moved = *table->Info();
  moved.parent = home.parent;
  return home.workspace->ChangeClass(table, moved);
}

HRESULT EnsureSystemClass(IControllerDataset* controller, const SystemClass& wanted, Control* control) {
  if (control->Find(wanted.role)) return S_OK;
  Home home;
  RETURN_IF_FAILED(home.Find(controller));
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
  for (const std::string_view name : wanted.indexed) info.indexes.push_back({.fields = {info.fields.Find(name)}});
  ComPtr<ITable> table;
  RETURN_IF_FAILED(home.workspace->CreateClass(info, home.reference, table.Out()));
  control->classes.push_back({.classId = table->Id(), .name = table->Name(), .role = wanted.role});
  return S_OK;
}

}  // namespace kelvo
