#pragma once

#include "versionmanagement/operation.h"

// The handlers of the version management server, by the file that has them.
namespace orvane::versions {

// resources.cpp
HRESULT HandleREST_RootResource(Call& call);
HRESULT HandleREST_VersionsResource(Call& call);
HRESULT HandleREST_VersionResource(Call& call);
HRESULT HandleREST_JobResource(Call& call);
HRESULT HandleREST_DiagnosticsResource(Call& call);
HRESULT HandleREST_DiagnosticsVerifyOperation(Call& call);

// catalogue.cpp
HRESULT HandleREST_CreateOperation(Call& call);
HRESULT HandleREST_DeleteOperation(Call& call);
HRESULT HandleREST_VersionInfosOperation(Call& call);
HRESULT HandleREST_AlterOperation(Call& call);

// locks.cpp
HRESULT HandleREST_LocksResource(Call& call);
HRESULT HandleREST_LockInfosOperation(Call& call);
HRESULT HandleREST_PurgeLockOperation(Call& call);

// session_operations.cpp
HRESULT HandleREST_StartReadingOperation(Call& call);
HRESULT HandleREST_StopReadingOperation(Call& call);
HRESULT HandleREST_StartEditingOperation(Call& call);
HRESULT HandleREST_StopEditingOperation(Call& call);
HRESULT HandleREST_DeleteForwardEditsOperation(Call& call);

// differences.cpp
HRESULT HandleREST_DifferencesOperation(Call& call);

// conflicts.cpp
HRESULT HandleREST_ConflictsOperation(Call& call);
HRESULT HandleREST_InspectConflictsOperation(Call& call);

// merging.cpp
HRESULT HandleREST_ReconcileOperation(Call& call);
HRESULT HandleREST_RestoreRowsOperation(Call& call);
HRESULT HandleREST_PostOperation(Call& call);
HRESULT HandleREST_PartialPostOperation(Call& call);

}  // namespace orvane::versions
