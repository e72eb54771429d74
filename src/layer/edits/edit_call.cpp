/*
 * Reads the current edit moment of the workspace behind a table, and answers -1 where the table
 * records none or a step on the way fails.
 */
#include "layer/edits/edit_call.h"

#include "geodatabase/table.h"
#include "geodatabase/versions.h"
#include "geodatabase/workspace.h"
#include "layer/versioning.h"

namespace orvane {
namespace {

bool IsDefaultVersion(IWorkspace* workspace) {
  const auto version = query<IVersion>(workspace);
  VersionInfo info;
  return version && version->GetInfo(&info) == S_OK && info.isDefault;
}

}  // namespace

Moment GetEditMoment(ITable* table) {
  const Registration registration = table->Info()->registration;
  if (!RecordsEditMoments(registration)) return -1;
  ComPtr<IWorkspace> workspace;
  if (Failed(table->GetWorkspace(workspace.Out()))) return -1;
  // A branch-versioned table gets a moment from the default version alone; one opened in another
  // version reports -1.
  if (registration == Registration::BranchVersioned && !IsDefaultVersion(workspace)) return -1;
  Moment moment = -1;
  return workspace->GetMoment(&moment) == S_OK ? moment : -1;
}

}  // namespace orvane
