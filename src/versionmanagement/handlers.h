#pragma once

#include "versionmanagement/operation.h"

// The handlers of the version management server with the tables of their parameters, by the file that has them.
namespace orvane::versions {

struct ConflictsParameters;
struct DifferencesParameters;
struct EditingParameters;
struct InspectParameters;
struct LockFilter;
struct MergeParameters;
struct PurgeParameters;
struct VerifyParameters;
struct VersionListParameters;
struct VersionParameters;

// resources.cpp
extern const ParameterTable<VerifyParameters> kVerifyParameters;
HRESULT HandleREST_RootResource(Call& call);
HRESULT HandleREST_VersionsResource(Call& call);
HRESULT HandleREST_VersionResource(Call& call);
HRESULT HandleREST_JobResource(Call& call);
HRESULT HandleREST_DiagnosticsResource(Call& call);
HRESULT HandleREST_DiagnosticsVerifyOperation(Call& call);

// catalogue.cpp
extern const ParameterTable<VersionParameters> kCreateParameters, kDeleteParameters, kAlterParameters;
extern const ParameterTable<VersionListParameters> kVersionInfosParameters;
HRESULT HandleREST_CreateOperation(Call& call);
HRESULT HandleREST_DeleteOperation(Call& call);
HRESULT HandleREST_VersionInfosOperation(Call& call);
HRESULT HandleREST_AlterOperation(Call& call);

// locks.cpp
extern const ParameterTable<LockFilter> kLockInfosParameters;
extern const ParameterTable<PurgeParameters> kPurgeLockParameters;
HRESULT HandleREST_LocksResource(Call& call);
HRESULT HandleREST_LockInfosOperation(Call& call);
HRESULT HandleREST_PurgeLockOperation(Call& call);

// session_operations.cpp
extern const ParameterTable<EditingParameters> kSessionParameters, kStopEditingParameters,
    kDeleteForwardEditsParameters;
HRESULT HandleREST_StartReadingOperation(Call& call);
HRESULT HandleREST_StopReadingOperation(Call& call);
HRESULT HandleREST_StartEditingOperation(Call& call);
HRESULT HandleREST_StopEditingOperation(Call& call);
HRESULT HandleREST_DeleteForwardEditsOperation(Call& call);

// differences.cpp
extern const ParameterTable<DifferencesParameters> kDifferencesParameters;
HRESULT HandleREST_DifferencesOperation(Call& call);

// conflicts.cpp
extern const ParameterTable<ConflictsParameters> kConflictsParameters;
extern const ParameterTable<InspectParameters> kInspectConflictsParameters;
HRESULT HandleREST_ConflictsOperation(Call& call);
HRESULT HandleREST_InspectConflictsOperation(Call& call);

// merging.cpp
extern const ParameterTable<MergeParameters> kReconcileParameters, kRestoreRowsParameters, kPostParameters,
    kPartialPostParameters;
HRESULT HandleREST_ReconcileOperation(Call& call);
HRESULT HandleREST_RestoreRowsOperation(Call& call);
HRESULT HandleREST_PostOperation(Call& call);
HRESULT HandleREST_PartialPostOperation(Call& call);

}  // namespace orvane::versions
