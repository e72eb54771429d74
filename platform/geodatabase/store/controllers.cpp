#include "geodatabase/controllers.h"

#include <algorithm>

#include "geodatabase/schema/control_rows.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/store/table_object.h"

namespace kelvo {
namespace {

// Only the workspace of a geodatabase has controllers.
Workspace& OwnWorkspace(IWorkspace* workspace) {
  Workspace* own = Workspace::From(workspace);
  if (!own) Fail(E_INVALIDARG, "The workspace is no geodatabase.");
  return *own;
}

DatasetEntryPtr EntryOf(IWorkspace* workspace, int32_t id) {
  DatasetEntryPtr entry = OwnWorkspace(workspace).GetStore().GetCatalogue()->Find(id);
  if (!entry) Fail(E_NOT_FOUND, Format("There is no dataset with the id %d.", id));
  return entry;
}

}  // namespace

const ControllerClass* Control::Find(ClassRole role) const {
  const auto found = std::ranges::find(classes, role, &ControllerClass::role);
  return found == classes.end() ? nullptr : &*found;
}

const ControllerClass* Control::FindClass(int64_t classId) const {
  const auto found = std::ranges::find(classes, classId, &ControllerClass::classId);
  return found == classes.end() ? nullptr : &*found;
}

ControlPtr GetControl(IWorkspace* workspace, int32_t id) {
  static const ControlPtr nothing = std::make_shared<Control>();
  const Workspace* own = Workspace::From(workspace);
  const DatasetEntryPtr entry = own ? own->GetStore().GetCatalogue()->Find(id) : nullptr;
  return entry && entry->control ? entry->control : nothing;
}

void PutControl(IWorkspace* workspace, int32_t id, const Control& control) {
  schema::SchemaChange change(OwnWorkspace(workspace));
  change.Start();
  schema::WriteControl(change.Connection(), EntryOf(workspace, id)->id, control);
  change.Commit();
}

std::vector<int32_t> ControllersOf(ITable* table) {
  Table* own = Table::From(table);
  return own ? own->Entry()->controllers : std::vector<int32_t>();
}

ComPtr<IDataset> OpenById(IWorkspace* workspace, int32_t id) {
  return OwnWorkspace(workspace).Open(EntryOf(workspace, id));
}

void AllOrNothing(IWorkspace* workspace, const Work<void()>& work) {
  AtomicChange change(OwnWorkspace(workspace).GetStore());
  change.Start();
  work();
  change.Commit();
}

DatasetPlace::DatasetPlace(IWorkspace* workspace, int32_t id, IDataset* object)
    : DatasetPlace(OwnWorkspace(workspace), EntryOf(workspace, id), object) {}

}  // namespace kelvo
