/*
 * Finds the control record of a dataset in the catalogue by its id, writes it back within a schema
 * change, and runs a piece of work as one atomic change. Opening or writing fails for an unknown
 * id, while reading answers with an empty record.
 */
#include "geodatabase/controllers.h"

#include <algorithm>

#include "geodatabase/schema/control_rows.h"
#include "geodatabase/schema/schema_change.h"
#include "geodatabase/table.h"

namespace kelvo {
namespace {

DatasetEntryPtr EntryOf(IWorkspace* workspace, int32_t id) {
  DatasetEntryPtr entry = workspace->GetStore().GetCatalogue()->Find(id);
  if (!entry) Fail(E_NOT_FOUND, Format("There is no dataset with the id %d.", id));
  return entry;
}

}  // namespace

// The first class in that role, or null. The pointer leads into `classes` and is good only as long
// as that stays unchanged.
const ControllerClass* Control::Find(ClassRole role) const {
  const auto found = std::ranges::find(classes, role, &ControllerClass::role);
  return found == classes.end() ? nullptr : &*found;
}

const ControllerClass* Control::FindClass(int64_t classId) const {
  const auto found = std::ranges::find(classes, classId, &ControllerClass::classId);
  return found == classes.end() ? nullptr : &*found;
}

ControlPtr GetControl(IWorkspace* workspace, int32_t id) {
  // One empty record answers for every miss, so callers need no null check.
  static const ControlPtr nothing = std::make_shared<Control>();
  const DatasetEntryPtr entry = workspace->GetStore().GetCatalogue()->Find(id);
  return entry && entry->control ? entry->control : nothing;
}

void PutControl(IWorkspace* workspace, int32_t id, const Control& control) {
  schema::SchemaChange change(*workspace);
  change.Start();
  schema::WriteControl(change.Connection(), EntryOf(workspace, id)->id, control);
  change.Commit();
}

std::vector<int32_t> ControllersOf(ITable* table) {
  return table ? table->Entry()->controllers : std::vector<int32_t>();
}

ComPtr<IDataset> OpenById(IWorkspace* workspace, int32_t id) { return workspace->Open(EntryOf(workspace, id)); }

void AllOrNothing(IWorkspace* workspace, const Work<void()>& work) {
  AtomicChange change(workspace->GetStore());
  change.Start();
  // If the work throws, Commit is never reached.
  work();
  change.Commit();
}

}  // namespace kelvo
