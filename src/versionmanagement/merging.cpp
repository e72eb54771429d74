// Between a version and DEFAULT: reconcile brings DEFAULT's changes in, restoreRows gives up the version's own, and a
// post hands them to DEFAULT. All four run inside the client's edit session, which they leave open.

#include <map>

#include "base/errors.h"
#include "networks/topology.h"
#include "versionmanagement/handlers.h"
#include "versionmanagement/parameter_readers.h"

namespace orvane::versions {

// One type serves four tables. Each table fills only the members it has keys for, and the others
// keep these defaults. Because it derives from SessionParameters, Begin also copies the session's
// id into the operation, where Resume finds it.
struct MergeParameters : SessionParameters {
  std::vector<LayerRows> rows;
  ConflictDetection detection = ConflictDetection::ByObject;
  bool abortIfConflicts = false, withPost = false, async = false;
};

namespace {

// The bit of "versionPosted".
constexpr uint64_t kPostedEvent = 64;

// Need::Required alone would let through a list that is sent but chooses nothing: [{"layerId": 3,
// "objectIds": []}] comes out of TakeRows empty. A partial post needs rows to post, so that is a
// bad value here. The plain reader, Rows, accepts it.
void SomeRows(MergeParameters& parameters, std::string_view key) {
  parameters.rows = TakeRows(parameters.input, key);
  if (parameters.rows.empty()) Fail(E_PARAMETER_VALUE);
}

using Key = ParameterKey<MergeParameters>;
constexpr Key kSession = {c_sessionId, Plain<&MergeParameters::sessionId>, Need::Required};
constexpr Key kDetection = {"conflictDetection", Word<&MergeParameters::detection, conflictDetectionTypes>,
                            Need::Exact};
constexpr Key kAsync = {c_async, Plain<&MergeParameters::async>, Need::Exact};

constexpr Key kReconcileKeys[] = {kSession,
                                  {"abortIfConflicts", Plain<&MergeParameters::abortIfConflicts>, Need::Exact},
                                  kDetection,
                                  {"withPost", Plain<&MergeParameters::withPost>, Need::Exact},
                                  kAsync};
constexpr Key kRestoreKeys[] = {kSession, {c_rows, Rows<&MergeParameters::rows>, Need::Required, kRowNames}};
// Rows are optional for a post: with none chosen, the handler posts the whole version.
constexpr Key kPostKeys[] = {kSession, {c_rows, Rows<&MergeParameters::rows>, Need::Exact, kRowNames}, kAsync};
constexpr Key kPartialPostKeys[] = {
    kSession, {c_rows, Throwing<SomeRows>, Need::Required, kRowNames}, kDetection, kAsync};

// Whether there are conflicts.
bool Reconcile(const VersionOperation& operation, const MergeParameters& parameters) {
  // The last argument is true for detection by attribute and false for detection by object, which
  // is the default.
  return operation.version->Reconcile(kDefaultVersionName, parameters.abortIfConflicts,
                                      parameters.detection == ConflictDetection::ByAttribute);
}

// For steps whose line in the log is the code's own text.
auto CheckStep(const Operation& operation, auto&& step) {
  return Checked(step, [&](HRESULT failure) { return operation.ReportPlainly(failure, ErrorText(failure)); });
}

// What to log when a layer's table does not open.
String OpenFailure(const ServedTables& tables, int32_t layerId) {
  // Callers pass this text as an argument, so it is built before the table is opened and also when
  // opening succeeds. It therefore has to cope with a layer that has no table, and then names the
  // layer by its id alone.
  ITable* const table = tables.Find(layerId);
  return table ? Format("Open dataset failure (table name: %s, layerId: %d)", table->Name(), layerId)
               : Format("Find dataset by layer id failure (layerId: %d)", layerId);
}

// Elements that repeat a layer are joined, and the layers come out in ascending order of id. Sent
// as layer 5 with row 1, layer 3 with row 7 and layer 5 with row 9, the result is layer 3 with 7,
// then layer 5 with 1 and 9. A post thus opens each layer once.
std::map<int32_t, IdSet> GroupRowsByLayer(const std::vector<LayerRows>& rows) {
  std::map<int32_t, IdSet> byLayer;
  for (const LayerRows& ofLayer : rows) byLayer[ofLayer.layerId].AddAll(ofLayer.objectIds);
  return byLayer;
}

// Single rows would reach DEFAULT without the dirty areas and errors that belong to them.
void RefuseRowsOfTopologies(const Operation& operation, const std::vector<LayerRows>& rows) {
  for (const auto& [layerId, ids] : GroupRowsByLayer(rows)) {
    // A layer without a table is not refused here; opening it in BuildPostSelection reports that
    // with a message of its own. The first layer refused ends the check, and its id goes into the
    // details.
    ITable* const table = operation.call.server.Tables().Find(layerId);
    const char* const refusal = !table                        ? nullptr
                                : IsInTopology(table)         ? "The class cannot participate in a topology."
                                : IsTopologyErrorClass(table) ? "The class cannot be an error class of a topology."
                                                              : nullptr;
    if (refusal) Fail(operation.Report(E_IN_TOPOLOGY, refusal, std::to_string(layerId)));
  }
}

// The order matters. Open fills the version, its info and the session object, Resume joins the
// client's session through that object, and RequireEditing asks for the state of the session just
// joined.
void PrepareVersionForPost(VersionOperation& operation) {
  operation.Open();
  operation.Check([&] { operation.Resume(); }, "ResumeServerSideSession failure (version name: %s, sessionID: %s)",
                  operation.info.name, GuidText(operation.sessionId));
  operation.Check([&] { operation.RequireEditing(); }, kNotEditing, operation.name, operation.info.name);
}

// The rows with their attachments.
std::vector<RowSet> BuildPostSelection(const VersionOperation& operation, const std::vector<LayerRows>& rows,
                                       std::string_view name) {
  // Tables are opened in the version's workspace, not in the published one, so that rows and
  // attachments are those of the version. Each layer adds one set for its rows and, if it has
  // attachments to post, a second one right behind it. The name only changes the wording of the
  // log.
  const ServedTables& tables = operation.call.server.Tables();
  std::vector<RowSet> selection;
  for (const auto& [layerId, ids] : GroupRowsByLayer(rows)) {
    const ComPtr<ITable> table =
        operation.Check([&] { return tables.Open(layerId, operation.workspace); }, OpenFailure(tables, layerId));
    selection.push_back({table->Name(), ids});
    std::optional<RowSet> attachments =
        operation.Check([&] { return GetAttachmentsToPost(table, ids); },
                        "%s get attachments to post failure (layerId: %d)", name, layerId);
    if (attachments) selection.push_back(std::move(*attachments));
  }
  return selection;
}

void NotifyPostWebhook(const Operation& operation, Moment moment) {
  WebhooksHelper& webhooks = operation.call.server.Webhooks();
  webhooks.SetEditEvents({kPostedEvent});
  webhooks.SendEventMessageToServerQueue({moment}, moment);
}

void StartPosting(const VersionOperation& operation, EditGuard& edit) {
  operation.Check([&] { edit.Start(); }, "StartMultiuserEditing failure (version name: %s)", operation.info.name);
}

// The moment is read while the edit is still open, then the edit is committed. Both are one step
// to the log, so a failure to read the moment is also reported as a StopEditing failure.
Moment SavePost(const VersionOperation& operation, EditGuard& edit) {
  const auto save = [&] {
    const Moment moment = operation.workspace->GetMoment();
    edit.Commit();
    return moment;
  };
  return operation.Check(save, "StopEditing failure (version name: %s)", operation.info.name);
}

}  // namespace

constinit const ParameterTable<MergeParameters> kReconcileParameters = TableOf<kReconcileKeys>,
                                                kRestoreRowsParameters = TableOf<kRestoreKeys>,
                                                kPostParameters = TableOf<kPostKeys>,
                                                kPartialPostParameters = TableOf<kPartialPostKeys>;

void HandleREST_ReconcileOperation(Call& call) {
  VersionOperation operation(call);
  const MergeParameters parameters = operation.Begin(kReconcileParameters);
  // The job is answered before the version is opened or the session joined, so this call changes
  // nothing in the version.
  if (parameters.async) return operation.AnswerWithJob();
  operation.OpenByGuid();
  operation.CheckSession([&] { operation.Resume(); }, "ResumeServerSideSession");
  operation.CheckPlainly([&] { operation.RequireEditing(); }, kNotEditing, operation.name, operation.info.name);

  EditGuard edit(operation.workspace);
  operation.CheckPlainly([&] { edit.Start(); }, "StartMultiuserEditing failure");
  const bool hasConflicts = CheckStep(operation, [&] { return Reconcile(operation, parameters); });
  // A post that fails has undone itself; the reconcile is saved all the same.
  const bool posts = parameters.withPost && !hasConflicts;
  // CheckStep has reported a failed post by the time Guarded catches it. Without Guarded the
  // exception would pass over the Commit below and the reconcile would be lost.
  const HRESULT posted = Guarded([&] {
    if (posts) CheckStep(operation, [&] { operation.version->Post(kDefaultVersionName); });
  });
  const Moment moment = CheckStep(operation, [&] { return operation.workspace->GetMoment(); });
  operation.CheckPlainly([&] { edit.Commit(); }, "StopEditing failure");
  // This has to stand after Commit, which saves the reconcile, and before the webhook, which must
  // not announce a post that failed.
  ThrowIfFailed(posted);
  if (posts) NotifyPostWebhook(operation, moment);
  operation.log.Trace("Returned moment: %f", static_cast<double>(moment));
  operation.End();
  operation.Answer({{c_hasConflicts, hasConflicts}, {c_moment, moment}, {"didPost", posts}});
}

void HandleREST_RestoreRowsOperation(Call& call) {
  VersionOperation operation(call);
  const MergeParameters parameters = operation.Begin(kRestoreRowsParameters);
  operation.Open("GetVersion failure");
  // DEFAULT is the version the others are compared with, so it has no changes of its own to give
  // up.
  operation.RefuseDefault();
  operation.CheckPlainly([&] { operation.Resume(); }, "ResumeServerSideSession failure");
  operation.CheckPlainly([&] { operation.RequireEditing(); }, kNotEditing, "RestoreRows ", operation.info.name);

  const ServedTables& tables = call.server.Tables();
  // The transaction reports the failures of its own steps through this, in the same plain form as
  // the rest of the handler.
  const StepCheck check = [&](HRESULT result, std::string_view line) { operation.CheckPlainly(result, line); };
  EditTransaction edit(operation.version, check);
  // The rows are taken in the order sent and are not grouped, so a layer named twice is opened and
  // restored twice. A failure leaves the loop before Commit is reached, so layers restored earlier
  // are not committed either.
  for (const auto& [layerId, ids] : parameters.rows) {
    const ComPtr<ITable> table =
        operation.CheckPlainly([&] { return tables.Open(layerId, edit.Workspace()); }, OpenFailure(tables, layerId));
    operation.CheckPlainly([&] { RestoreCallersRows(call.server.Map(), layerId, table, ids); },
                           "RestoreRows failure (table name: %s, layerId: %d)", table->Name(), layerId);
  }
  const Moment moment = edit.Commit(check);
  operation.EndInSession();
  operation.Answer({{c_moment, moment}});
}

void HandleREST_PostOperation(Call& call) {
  VersionOperation operation(call);
  const MergeParameters parameters = operation.Begin(kPostParameters);
  // Done ahead of the answer with a job, so that an asynchronous caller also learns of the refusal
  // at once. Without rows it checks nothing.
  RefuseRowsOfTopologies(operation, parameters.rows);
  if (parameters.async) return operation.AnswerWithJob();
  PrepareVersionForPost(operation);

  EditGuard edit(operation.workspace);
  StartPosting(operation, edit);
  const std::vector<RowSet> selection = BuildPostSelection(operation, parameters.rows, "Partial post");
  operation.Check(
      [&] {
        // An empty selection stands for the whole version.
        selection.empty() ? operation.version->Post(kDefaultVersionName) : operation.version->PostRows(selection);
      },
      "Post failure (version name: %s)", operation.info.name);
  const Moment moment = SavePost(operation, edit);
  // Sent only once the commit has succeeded, with the moment that the caller gets too.
  NotifyPostWebhook(operation, moment);
  operation.EndInSession(";Moment:%f", static_cast<double>(moment));
  operation.Answer({{c_moment, moment}});
}

void HandleREST_PartialPostOperation(Call& call) {
  VersionOperation operation(call);
  const MergeParameters parameters = operation.Begin(kPartialPostParameters);
  if (parameters.async) return operation.AnswerWithJob();
  PrepareVersionForPost(operation);

  const String& name = operation.info.name;
  EditGuard edit(operation.workspace);
  StartPosting(operation, edit);
  const std::vector<RowSet> selection = BuildPostSelection(operation, parameters.rows, "PartialPost");
  operation.Check([&] { operation.version->PostRows(selection); }, "PartialPost failure (version name: %s)", name);
  // The rows are in DEFAULT for good, whatever becomes of the reconcile.
  NotifyPostWebhook(operation, operation.workspace->GetMoment());

  // The reconcile runs in the same edit, after the rows are posted. This table has no key for
  // abortIfConflicts, so it stays false, and conflicts are answered as hasConflicts rather than as
  // a failure.
  const bool hasConflicts = operation.Check([&] { return Reconcile(operation, parameters); },
                                            "PartialPost reconcile failure (version name: %s)", name);
  // The moment is read again after the reconcile, so the answer may have a later one than the
  // webhook was sent with.
  const Moment moment = SavePost(operation, edit);
  operation.EndInSession(";Moment:%f", static_cast<double>(moment));
  operation.Answer({{c_hasConflicts, hasConflicts}, {c_moment, moment}});
}

}  // namespace orvane::versions
