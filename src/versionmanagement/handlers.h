#pragma once

#include "versionmanagement/operation.h"

// The handlers of the version management server with the tables of their parameters, and the two steps that are files
// of their own; all by the file that has them.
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

// conflict_document.cpp
// The conflicts of the version's last reconcile as elements of the open array, one for each class: every row as the
// version, the common ancestor and DEFAULT have it. A state that the caller could not query is left out, and so is a
// conflict of which no state remains. `outputReference` may be null.
void ConflictResponse(const VersionOperation& operation, ISpatialReference* outputReference, JSONWriter& writer);

// merging.cpp
extern const ParameterTable<MergeParameters> kReconcileParameters, kRestoreRowsParameters, kPostParameters,
    kPartialPostParameters;
void HandleREST_ReconcileOperation(Call& call);
void HandleREST_RestoreRowsOperation(Call& call);
void HandleREST_PostOperation(Call& call);
void HandleREST_PartialPostOperation(Call& call);

// restoring.cpp
// Giving up a version's changes of rows is an edit of these rows, so the rules of the feature service hold for it.
// `table` is the layer's, in the version. E_NOT_BRANCH_VERSIONED for one without versions. E_ACCESSDENIED for a row
// that the caller may not update, or that would go and that he may not delete; the edit must then be undone.
void RestoreCallersRows(IMapServer* map, int32_t layerId, ITable* table, const IdSet& ids);

}  // namespace orvane::versions
