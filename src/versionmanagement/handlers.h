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
void HandleREST_RootResource(Call& call);
void HandleREST_VersionsResource(Call& call);
void HandleREST_VersionResource(Call& call);
void HandleREST_JobResource(Call& call);
void HandleREST_DiagnosticsResource(Call& call);
void HandleREST_DiagnosticsVerifyOperation(Call& call);

// catalogue.cpp
extern const ParameterTable<VersionParameters> kCreateParameters, kDeleteParameters, kAlterParameters;
extern const ParameterTable<VersionListParameters> kVersionInfosParameters;
void HandleREST_CreateOperation(Call& call);
void HandleREST_DeleteOperation(Call& call);
void HandleREST_VersionInfosOperation(Call& call);
void HandleREST_AlterOperation(Call& call);

// locks.cpp
extern const ParameterTable<LockFilter> kLockInfosParameters;
extern const ParameterTable<PurgeParameters> kPurgeLockParameters;
void HandleREST_LocksResource(Call& call);
void HandleREST_LockInfosOperation(Call& call);
void HandleREST_PurgeLockOperation(Call& call);

// session_operations.cpp
extern const ParameterTable<EditingParameters> kSessionParameters, kStopEditingParameters,
    kDeleteForwardEditsParameters;
void HandleREST_StartReadingOperation(Call& call);
void HandleREST_StopReadingOperation(Call& call);
void HandleREST_StartEditingOperation(Call& call);
void HandleREST_StopEditingOperation(Call& call);
void HandleREST_DeleteForwardEditsOperation(Call& call);

// differences.cpp
extern const ParameterTable<DifferencesParameters> kDifferencesParameters;
void HandleREST_DifferencesOperation(Call& call);

// conflicts.cpp
extern const ParameterTable<ConflictsParameters> kConflictsParameters;
extern const ParameterTable<InspectParameters> kInspectConflictsParameters;
void HandleREST_ConflictsOperation(Call& call);
void HandleREST_InspectConflictsOperation(Call& call);

// merging.cpp
extern const ParameterTable<MergeParameters> kReconcileParameters, kRestoreRowsParameters, kPostParameters,
    kPartialPostParameters;
void HandleREST_ReconcileOperation(Call& call);
void HandleREST_RestoreRowsOperation(Call& call);
void HandleREST_PostOperation(Call& call);
void HandleREST_PartialPostOperation(Call& call);

}  // namespace orvane::versions
