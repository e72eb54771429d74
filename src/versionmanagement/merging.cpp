// Between a version and DEFAULT: reconcile brings DEFAULT's changes in, restoreRows gives up the version's own, and a
// post hands them to DEFAULT. All four run inside the client's edit session, which they leave open.

#include <map>

#include "base/errors.h"
#include "networks/topology.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"
#include "versionmanagement/restoring.h"

namespace orvane::versions {
namespace {

// The bit of "versionPosted".
constexpr uint64_t kPostedEvent = 64;

struct Parameters : SessionParameters {
  std::vector<LayerRows> rows;
  ConflictDetection detection = ConflictDetection::ByObject;
  bool abortIfConflicts = false, withPost = false, async = false;
};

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
  if (Succeeded(result)) return S_OK;
  return AnswerObject(operation.log.Failure(result, ErrorText(result)), {}, nullptr, operation.call.response);
}

HRESULT OpenLayer(const VersionOperation& operation, int32_t layerId, ITable** table) {
  const ServedTables& tables = operation.call.server.Tables();
  const HRESULT opened = tables.Open(layerId, operation.workspace, table);
  if (!tables.Find(layerId)) return operation.Check(opened, "Find dataset by layer id failure (layerId: %d)", layerId);
  return operation.Check(opened, "Open dataset failure (table name: %s, layerId: %d)", tables.Find(layerId)->Name(),
                         layerId);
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

// `name` begins the line of the log for a session that does not edit.
HRESULT PrepareVersionForPost(VersionOperation& operation, const Guid& sessionId, std::string_view name) {
  RETURN_IF_FAILED(operation.Open());
  RETURN_IF_FAILED(operation.Check(operation.session->Resume(sessionId, true),
                                   "ResumeServerSideSession failure (version name: %s, sessionID: %s)",
                                   operation.info.name, GuidText(sessionId)));
  return operation.RequireEditing(name);
}

// The rows with their attachments.
HRESULT BuildPostSelection(const VersionOperation& operation, const std::vector<LayerRows>& rows, std::string_view name,
                           std::vector<RowSet>* selection) {
  for (const auto& [layerId, ids] : GroupRowsByLayer(rows)) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(OpenLayer(operation, layerId, table.Out()));
    selection->push_back({table->Name(), ids});
    RowSet attachments;
    const HRESULT found = GetAttachmentsToPost(table, ids, &attachments);
    RETURN_IF_FAILED(operation.Check(found, "%s get attachments to post failure (layerId: %d)", name, layerId));
    if (found == S_OK) selection->push_back(std::move(attachments));
  }
  return S_OK;
}

HRESULT NotifyPostWebhook(SiblingServer& server, Moment moment) {
  RETURN_IF_FAILED(server.Webhooks().SetEditEvents({kPostedEvent}));
  return server.Webhooks().SendEventMessageToServerQueue({moment}, moment);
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

HRESULT HandleREST_ReconcileOperation(Call& call) {
  VersionOperation operation(call, "Reconcile");
  operation.log.Begin("Begin Reconcile");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kReconcileKeys>(&parameters));
  if (parameters.async) return operation.AnswerWithJob();
  RETURN_IF_FAILED(operation.Open(kVersionByGuidFailure));
  RETURN_IF_FAILED(operation.Resume(parameters.sessionId));
  RETURN_IF_FAILED(operation.RequireEditing("Reconcile"));

  EditGuard edit(operation.workspace);
  bool hasConflicts = false;
  RETURN_IF_FAILED(operation.Check(edit.Start(), "StartMultiuserEditing failure"));
  RETURN_IF_FAILED(CheckStep(operation, Reconcile(operation, parameters, &hasConflicts)));
  // A post that fails has undone itself; the reconcile is saved all the same.
  const bool posts = parameters.withPost && !hasConflicts;
  const HRESULT posted = posts ? CheckStep(operation, operation.version->Post(kDefaultVersionName)) : S_OK;
  Moment moment = 0;
  RETURN_IF_FAILED(CheckStep(operation, operation.workspace->GetMoment(&moment)));
  RETURN_IF_FAILED(operation.Check(edit.Commit(), "StopEditing failure"));
  RETURN_IF_FAILED(posted);
  operation.log.Trace("Returned moment: %f", static_cast<double>(moment));
  operation.log.Trace("End Reconcile");
  return operation.Answer({{c_hasConflicts, hasConflicts}, {c_moment, moment}, {c_didPost, posts}});
}

HRESULT HandleREST_RestoreRowsOperation(Call& call) {
  VersionOperation operation(call, "RestoreRows");
  operation.log.Trace("Begin RestoreRows");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kRestoreKeys>(&parameters));
  RETURN_IF_FAILED(operation.Open("GetVersion failure"));
  RETURN_IF_FAILED(operation.RefuseDefault());
  RETURN_IF_FAILED(operation.Resume(parameters.sessionId, "ResumeServerSideSession failure"));
  RETURN_IF_FAILED(operation.RequireEditing("RestoreRows "));

  EditTransaction edit(operation.version);
  RETURN_IF_FAILED(operation.Check(edit.Start(), "StartMultiuserEditing failure"));
  for (const auto& [layerId, ids] : parameters.rows) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(OpenLayer(operation, layerId, table.Out()));
    RETURN_IF_FAILED(operation.Check(RestoreCallersRows(call.server.Map(), layerId, table, ids),
                                     "RestoreRows failure (table name: %s, layerId: %d)", table->Name(), layerId));
  }
  Moment moment = 0;
  RETURN_IF_FAILED(operation.Check(edit.Commit(&moment), "StopEditing failure"));
  operation.log.Trace("End RestoreRows;Version Name:%s;Session ID:%s", operation.info.name,
                      GuidText(parameters.sessionId));
  return operation.Answer({{c_moment, moment}});
}

HRESULT HandleREST_PostOperation(Call& call) {
  VersionOperation operation(call, "Post");
  operation.log.Begin("Begin Post");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kPostKeys>(&parameters));
  RETURN_IF_FAILED(RefuseRowsOfTopologies(operation, parameters.rows));
  if (parameters.async) return operation.AnswerWithJob();
  RETURN_IF_FAILED(PrepareVersionForPost(operation, parameters.sessionId, "Post"));

  EditGuard edit(operation.workspace);
  std::vector<RowSet> selection;
  RETURN_IF_FAILED(StartPosting(operation, edit));
  RETURN_IF_FAILED(BuildPostSelection(operation, parameters.rows, "Partial post", &selection));
  const HRESULT posted =
      selection.empty() ? operation.version->Post(kDefaultVersionName) : operation.version->PostRows(selection);
  RETURN_IF_FAILED(operation.Check(posted, "Post failure (version name: %s)", operation.info.name));
  Moment moment = 0;
  RETURN_IF_FAILED(SavePost(operation, edit, &moment));
  RETURN_IF_FAILED(NotifyPostWebhook(call.server, moment));
  operation.log.Trace("End Post;Version Name:%s;Session ID:%s;Moment:%f", operation.info.name,
                      GuidText(parameters.sessionId), static_cast<double>(moment));
  return operation.Answer({{c_moment, moment}});
}

HRESULT HandleREST_PartialPostOperation(Call& call) {
  VersionOperation operation(call, "PartialPost");
  operation.log.Begin("Begin PartialPost");
  Parameters parameters;
  RETURN_IF_FAILED(operation.Read<kPartialPostKeys>(&parameters));
  if (parameters.async) return operation.AnswerWithJob();
  RETURN_IF_FAILED(PrepareVersionForPost(operation, parameters.sessionId, "PartialPost"));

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
  RETURN_IF_FAILED(NotifyPostWebhook(call.server, moment));

  bool hasConflicts = false;
  RETURN_IF_FAILED(operation.Check(Reconcile(operation, parameters, &hasConflicts),
                                   "PartialPost reconcile failure (version name: %s)", name));
  RETURN_IF_FAILED(SavePost(operation, edit, &moment));
  operation.log.Trace("End PartialPost;Version Name:%s;Session ID:%s;Moment:%f", name, GuidText(parameters.sessionId),
                      static_cast<double>(moment));
  return operation.Answer({{c_hasConflicts, hasConflicts}, {c_moment, moment}});
}

}  // namespace orvane::versions
