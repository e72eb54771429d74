#include "geodatabase/controllers.h"

#include <algorithm>

#include "com/error_info.h"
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

HRESULT PutControl(IWorkspace* workspace, int32_t id, const Control& control) {
  return Guarded([&] {
    schema::SchemaChange change(OwnWorkspace(workspace));
    change.Start();
    schema::WriteControl(change.Connection(), EntryOf(workspace, id)->id, control);
    change.Commit();
  });
}

std::vector<int32_t> ControllersOf(ITable* table) {
  Table* own = Table::From(table);
  return own ? own->Entry()->controllers : std::vector<int32_t>();
}

HRESULT OpenById(IWorkspace* workspace, int32_t id, IDataset** dataset) {
  return GuardedOut(dataset, [&] {
    ComPtr<IDataset> opened;
    RETURN_IF_FAILED(OwnWorkspace(workspace).Open(EntryOf(workspace, id), &opened));
    return opened.CopyTo(dataset);
  });
}

HRESULT AllOrNothing(IWorkspace* workspace, const std::function<HRESULT()>& work) noexcept {
  return Guarded([&] {
    AtomicChange change(OwnWorkspace(workspace).GetStore());
    RETURN_IF_FAILED(change.Start());
    const HRESULT result = work();
    RETURN_IF_FAILED(result);
    RETURN_IF_FAILED(change.Commit());
    return result;
  });
}

DatasetPlace::DatasetPlace(IWorkspace* workspace, int32_t id, IDataset* object)
    : DatasetPlace(OwnWorkspace(workspace), EntryOf(workspace, id), object) {}

}  // namespace kelvo
