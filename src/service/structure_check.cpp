#include "service/structure_check.h"

namespace orvane {

void CheckStructure(IWorkspace& workspace, KnownStructure& known) {
  const HRESULT refreshed = Guarded([&] { workspace.Refresh(); });
  if (refreshed == E_DATA_LOCKED) {
    // A new service would meet the same lock; the request waits for it by itself.
    return ClearErrorInfo();
  }
  ThrowIfFailed(refreshed);
  if (known.HasChanged(workspace)) Fail(E_FAIL, "The structure of the database has changed.");
}

}  // namespace orvane
