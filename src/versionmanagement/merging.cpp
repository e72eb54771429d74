// Between a version and DEFAULT: reconcile brings DEFAULT's changes in, restoreRows gives up the version's own, and a
// post hands them to DEFAULT. All four run inside the client's edit session, which they leave open.

#include <map>

#include "base/errors.h"
#include "networks/topology.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"
#include "versionmanagement/restoring.h"

namespace orvane::versions {

struct MergeParameters : SessionParameters {
  std::vector<LayerRows> rows;
  ConflictDetection detection = ConflictDetection::ByObject;
  bool abortIfConflicts = false, withPost = false, async = false;
};

namespace {

using Parameters = MergeParameters;

// The bit of "versionPosted".
constexpr uint64_t kPostedEvent = 64;

HRESULT SomeRows(Parameters& parameters, std::string_view key) {
  RETURN_IF_FAILED(TakeRows(parameters.input, key, &parameters.rows));
  return parameters.rows.empty() ? E_PARAMETER_VALUE : S_OK;
}

using Key = ParameterKey<Parameters>;
constexpr Key kSession = {c_sessionId, Plain<&Parameters::sessionId>, Need::Required};
constexpr Key kDetection = {c_conflictDetection, Word<&Parameters::detection, conflictDetectionTypes>, Need::Exact};
constexpr Key kAsync = {c_async, Plain<&Parameters::async>, Need::Exact};

constexpr Key kReconcileKeys[] = {kSession,
                                  {c_abortIfConflicts, Plain<&Parameters::abortIfConflicts>, Need::Exact},
                                  kDetection,
                                  {c_withPost, Plain<&Parameters::withPost>, Need::Exact},
                                  kAsync};
constexpr Key kRestoreKeys[] = {kSession, {c_rows, Rows<&Parameters::rows>, Need::Required}};
constexpr Key kPostKeys[] = {kSession, {c_rows, Rows<&Parameters::rows>, Need::Exact}, kAsync};
constexpr Key kPartialPostKeys[] = {kSession, {c_rows, SomeRows, Need::Required}, kDetection, kAsync};

HRESULT Reconcile(const VersionOperation& operation, const Parameters& parameters, bool* hasConflicts) {
  return operation.version->Reconcile(kDefaultVersionName, parameters.abortIfConflicts,
                                      parameters.detection == ConflictDetection::ByAttribute, hasConflicts);
}

// For steps whose line in the log is the code's own text.
HRESULT CheckStep(const Operation& operation, HRESULT result) {
  return Failed(result) ? operation.ReportPlainly(result, ErrorText(result)) : S_OK;
}

// What to log when a layer's table does not open.
String OpenFailure(const ServedTables& tables, int32_t layerId) {
  ITable* const table = tables.Find(layerId);
  return table ? Format("Open dataset failure (table name: %s, layerId: %d)", table->Name(), layerId)
               : Format("Find dataset by layer id failure (layerId: %d)", layerId);
}

std::map<int32_t, IdSet> GroupRowsByLayer(const std::vector<LayerRows>& rows) {
  std::map<int32_t, IdSet> byLayer;
  for (const LayerRows& ofLayer : rows) byLayer[ofLayer.layerId].AddAll(ofLayer.objectIds);
  return byLayer;
}

// Single rows would reach DEFAULT without the dirty areas and errors that belong to them.
HRESULT RefuseRowsOfTopologies(const Operation& operation, const std::vector<LayerRows>& rows) {
  for (const auto& [layerId, ids] : GroupRowsByLayer(rows)) {
    ITable* const table = operation.call.server.Tables().Find(layerId);
    const char* const refusal = !table                        ? nullptr
                                : IsInTopology(table)         ? "The class cannot participate in a topology."
                                : IsTopologyErrorClass(table) ? "The class cannot be an error class of a topology."
                                                              : nullptr;
    if (refusal) return operation.Report(E_IN_TOPOLOGY, refusal, std::to_string(layerId));
  }
  return S_OK;
}

HRESULT PrepareVersionForPost(VersionOperation& operation) {
  RETURN_IF_FAILED(operation.Open());
  RETURN_IF_FAILED(operation.Check(operation.Resume(),
                                   "ResumeServerSideSession failure (version name: %s, sessionID: %s)",
                                   operation.info.name, GuidText(operation.sessionId)));
  return operation.Check(operation.IsEditing(), kNotEditing, operation.name, operation.info.name);
}

// The rows with their attachments.
HRESULT BuildPostSelection(const VersionOperation& operation, const std::vector<LayerRows>& rows, std::string_view name,
                           std::vector<RowSet>* selection) {
  const ServedTables& tables = operation.call.server.Tables();
  for (const auto& [layerId, ids] : GroupRowsByLayer(rows)) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(
        operation.Check(tables.Open(layerId, operation.workspace, table.Out()), OpenFailure(tables, layerId)));
    selection->push_back({table->Name(), ids});
    RowSet attachments;
    const HRESULT found = GetAttachmentsToPost(table, ids, &attachments);
    RETURN_IF_FAILED(operation.Check(found, "%s get attachments to post failure (layerId: %d)", name, layerId));
    if (found == S_OK) selection->push_back(std::move(attachments));
  }
  return S_OK;
}

// The post stands whatever becomes of its message, and the client must not take it for failed.
void NotifyPostWebhook(const Operation& operation, Moment moment) {
  WebhooksHelper& webhooks = operation.call.server.Webhooks();
  HRESULT sent = webhooks.SetEditEvents({kPostedEvent});
  if (Succeeded(sent)) sent = webhooks.SendEventMessageToServerQueue({moment}, moment);
  if (Failed(sent)) Ignore(LogFailure(sent, operation.log.Method()));
}

HRESULT StartPosting(const VersionOperation& operation, EditGuard& edit) {
  return operation.Check(edit.Start(), "StartMultiuserEditing failure (version name: %s)", operation.info.name);
}

HRESULT SavePost(const VersionOperation& operation, EditGuard& edit, Moment* moment) {
  HRESULT saved = operation.workspace->GetMoment(moment);
  if (Succeeded(saved)) saved = edit.Commit();
  return operation.Check(saved, "StopEditing failure (version name: %s)", operation.info.name);
}

}  // namespace

constinit const ParameterTable<MergeParameters> kReconcileParameters = TableOf<kReconcileKeys>,
                                                kRestoreRowsParameters = TableOf<kRestoreKeys>,
                                                kPostParameters = TableOf<kPostKeys>,
                                                kPartialPostParameters = TableOf<kPartialPostKeys>;

HRESULT HandleREST_ReconcileOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kReconcileParameters, &parameters));
  if (parameters.async) return operation.AnswerWithJob();
  RETURN_IF_FAILED(operation.OpenByGuid());
  RETURN_IF_FAILED(operation.CheckSession(operation.Resume(), "ResumeServerSideSession"));
  RETURN_IF_FAILED(operation.CheckPlainly(operation.IsEditing(), kNotEditing, operation.name, operation.info.name));

  EditGuard edit(operation.workspace);
  bool hasConflicts = false;
  RETURN_IF_FAILED(operation.CheckPlainly(edit.Start(), "StartMultiuserEditing failure"));
  RETURN_IF_FAILED(CheckStep(operation, Reconcile(operation, parameters, &hasConflicts)));
  // A post that fails has undone itself; the reconcile is saved all the same.
  const bool posts = parameters.withPost && !hasConflicts;
  const HRESULT posted = posts ? CheckStep(operation, operation.version->Post(kDefaultVersionName)) : S_OK;
  Moment moment = 0;
  RETURN_IF_FAILED(CheckStep(operation, operation.workspace->GetMoment(&moment)));
  RETURN_IF_FAILED(operation.CheckPlainly(edit.Commit(), "StopEditing failure"));
  RETURN_IF_FAILED(posted);
  if (posts) NotifyPostWebhook(operation, moment);
  operation.log.Trace("Returned moment: %f", static_cast<double>(moment));
  operation.End();
  return operation.Answer({{c_hasConflicts, hasConflicts}, {c_moment, moment}, {c_didPost, posts}});
}

HRESULT HandleREST_RestoreRowsOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kRestoreRowsParameters, &parameters));
  RETURN_IF_FAILED(operation.Open("GetVersion failure"));
  RETURN_IF_FAILED(operation.RefuseDefault());
  RETURN_IF_FAILED(operation.CheckPlainly(operation.Resume(), "ResumeServerSideSession failure"));
  RETURN_IF_FAILED(operation.CheckPlainly(operation.IsEditing(), kNotEditing, "RestoreRows ", operation.info.name));

  const ServedTables& tables = call.server.Tables();
  EditTransaction edit(operation.version);
  if (const HRESULT started = edit.Start(); Failed(started)) return operation.ReportPlainly(started, edit.Failure());
  for (const auto& [layerId, ids] : parameters.rows) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(
        operation.CheckPlainly(tables.Open(layerId, edit.Workspace(), table.Out()), OpenFailure(tables, layerId)));
    RETURN_IF_FAILED(operation.CheckPlainly(RestoreCallersRows(call.server.Map(), layerId, table, ids),
                                            "RestoreRows failure (table name: %s, layerId: %d)", table->Name(),
                                            layerId));
  }
  Moment moment = 0;
  if (const HRESULT saved = edit.Commit(&moment); Failed(saved)) return operation.ReportPlainly(saved, edit.Failure());
  operation.EndInSession();
  return operation.Answer({{c_moment, moment}});
}

HRESULT HandleREST_PostOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kPostParameters, &parameters));
  RETURN_IF_FAILED(RefuseRowsOfTopologies(operation, parameters.rows));
  if (parameters.async) return operation.AnswerWithJob();
  RETURN_IF_FAILED(PrepareVersionForPost(operation));

  EditGuard edit(operation.workspace);
  std::vector<RowSet> selection;
  RETURN_IF_FAILED(StartPosting(operation, edit));
  RETURN_IF_FAILED(BuildPostSelection(operation, parameters.rows, "Partial post", &selection));
  const HRESULT posted =
      selection.empty() ? operation.version->Post(kDefaultVersionName) : operation.version->PostRows(selection);
  RETURN_IF_FAILED(operation.Check(posted, "Post failure (version name: %s)", operation.info.name));
  Moment moment = 0;
  RETURN_IF_FAILED(SavePost(operation, edit, &moment));
  NotifyPostWebhook(operation, moment);
  operation.EndInSession(";Moment:%f", static_cast<double>(moment));
  return operation.Answer({{c_moment, moment}});
}

HRESULT HandleREST_PartialPostOperation(Call& call) {
  VersionOperation operation(call);
  Parameters parameters;
  RETURN_IF_FAILED(operation.Begin(kPartialPostParameters, &parameters));
  if (parameters.async) return operation.AnswerWithJob();
  RETURN_IF_FAILED(PrepareVersionForPost(operation));

  const String& name = operation.info.name;
  EditGuard edit(operation.workspace);
  std::vector<RowSet> selection;
  Moment moment = 0;
  RETURN_IF_FAILED(StartPosting(operation, edit));
  RETURN_IF_FAILED(BuildPostSelection(operation, parameters.rows, "PartialPost", &selection));
  RETURN_IF_FAILED(
      operation.Check(operation.version->PostRows(selection), "PartialPost failure (version name: %s)", name));
  // The rows are in DEFAULT for good, whatever becomes of the reconcile.
  RETURN_IF_FAILED(operation.workspace->GetMoment(&moment));
  NotifyPostWebhook(operation, moment);

  bool hasConflicts = false;
  RETURN_IF_FAILED(operation.Check(Reconcile(operation, parameters, &hasConflicts),
                                   "PartialPost reconcile failure (version name: %s)", name));
  RETURN_IF_FAILED(SavePost(operation, edit, &moment));
  operation.EndInSession(";Moment:%f", static_cast<double>(moment));
  return operation.Answer({{c_hasConflicts, hasConflicts}, {c_moment, moment}});
}

}  // namespace orvane::versions
