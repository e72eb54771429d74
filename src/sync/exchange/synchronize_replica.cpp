/*
 * Answers a REST request to synchronise a replica: it checks the request, applies the client's
 * edits, collects the server's changes and writes them as JSON, as a file or as an address.
 * SynchronizeRequest runs these steps in a fixed order, since each relies on members that earlier
 * ones filled, first the parameters and direction, then the replica, then the options with their
 * layers. JSON edits are first turned into a delta, so that GeoDataServer sees one form of upload.
 * A refusal is thrown through Fail and ends the run at once.
 */
#include <algorithm>

#include "geodatabase/versions.h"
#include "host/host_log.h"
#include "module/logged_step.h"
#include "request/answers.h"
#include "request/refusals.h"
#include "rest/jobs.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"
#include "sync/exchange/download_document.h"
#include "sync/exchange/sync_layers.h"
#include "sync/handlers.h"
#include "sync/keys.h"
#include "sync/replica_answers.h"
#include "sync/replica_layers.h"
#include "sync/row_documents.h"
#include "sync/sync_permissions.h"

namespace orvane {
namespace {

using namespace replica_keys;

constexpr char kHandler[] = "GraphicOrvane::HandleREST_SynchronizeReplicaOperation";
constexpr char kSynchronizeReplica[] = "GraphicOrvane::SynchronizeReplica";
constexpr int32_t kInputLogCode = 90015;
// The placeholder is followed by a full stop, so text that is put there should not bring its own.
constexpr char kUnreadable[] = "Parser error: Some parameters could not be recognized.%s.";

// One request, from its checks to its answer.
class SynchronizeRequest {
 public:
  SynchronizeRequest(ServiceCall& call, const ServerAndRestLogReporter& reporter)
      : m_call(call), m_service(call.server), m_reporter(reporter) {}

  // The checks come before the branch for jobs, so a bad request is refused at once and not by a
  // job that fails later. The work itself is done in this call when the request is not
  // asynchronous, or when the process already is the job.
  void Run() {
    ReadRequest();
    CheckRights();
    FindOwnReplica();
    SetupSyncGeoTransformations(m_service, m_replica.description);
    SetOptions();
    CheckVersion();
    if (!Uploads(m_direction)) CheckNothingIsSent();
    // A job does its work whatever an uploaded request says.
    if (m_parameters.async == true && !m_service.inProcess) return ThrowIfFailed(ProcessAsyncOperation(m_call));

    // Lives until the answer is written, because the delta of uploaded edits and the result are
    // files made through it.
    ResultFiles files(m_service);
    PrepareUpload(files);
    Synchronize(files);
    AddEditedObjectCount(m_service, static_cast<int64_t>(m_parameters.editsUpload.size));
  }

 private:
  [[noreturn]] void RefuseParameters(HRESULT failure) const {
    // The failure's text is taken first, before a new refusal is made.
    const String detail = TakeFailureText(failure);
    Fail(m_reporter.RefuseWithText(400, Format(kUnreadable, m_parameters.errorText), {.details = {detail}}));
  }

  [[noreturn]] void RefuseUnknownReplica() const {
    ClearErrorInfo();
    LogError(kHandler, "Replica with GUID (%s) does not exist on the server.", m_parameters.replicaID);
    Fail(AnswerError(m_call.response, RestErrorKind::InvalidArgs, "Replica with this GUID does not exist on the server",
                     {.details = {"It was unregistered, or the server's data was replaced by a backup that is older. "
                                  "Take a new replica, and hand in the edits of the old copy for that one."}}));
  }

  void ReadRequest() {
    const HRESULT read = Guarded(
        [&] { m_parameters.ReadParameters(kSynchronizeParameters, m_call.request.input, m_service.data.workspace); });
    // The outcome of reading is judged only after this, so the input of a request that could not
    // be read is logged too, in redacted form.
    if (m_parameters.input && WillLog(kLogEverything)) {
      LogMessage(kLogEverything, kHandler, kInputLogCode, RedactedText(m_parameters.input));
    }
    if (read == E_NO_SUCH_REPLICA || read == E_NOINTERFACE) RefuseUnknownReplica();
    if (Failed(read)) RefuseParameters(read);
    m_direction = m_parameters.syncDirection;
    // Without synchronisation per layer, the direction of the request is final. Otherwise the
    // entries of "syncLayers" decide, and the result may be wider than any single one of them.
    if (!m_service.info.supportsPerLayerSync) return;
    const HRESULT settled = GuardedOut(&m_direction, [&] {
      return ReadLayerSyncDirection(m_parameters, m_service.settings.invalidLayerSyncDirectionPolicy);
    });
    if (Succeeded(settled)) return;
    String detail = TakeFailureText(settled);
    // The format ends with a full stop. "Failed to process Layer 3." would otherwise reach the
    // client with two.
    if (detail.ends_with('.')) detail.pop_back();
    Fail(m_reporter.RefuseWithStatus(400, kUnreadable, detail));
  }

  // Data without history can only be uploaded to, which needs no more than the right to each kind of edit.
  void CheckRights() const {
    const SyncPermissions may = GetSyncPermissions(m_call);
    const bool isPlain = IsNonVersionedWithoutChangeTracking(m_service);
    const ErrorDetails reason{.details = may.canSync ? std::vector<String>() : HowDataGetsReady(m_service)};
    // Without the right to sync, plain data refuses any direction that downloads, so Bidirectional
    // fails here. Other data refuses only a pure Download at this point, and a Bidirectional
    // request goes on to the check for uploads.
    if (!may.canSync && (isPlain ? Downloads(m_direction) : m_direction == SyncDirection::Download)) {
      Fail(AnswerError(m_call.response, RestErrorKind::CapabilityError, {}, reason));
    }
    CheckServiceTimeReference(m_reporter, m_service, m_parameters.timeReferenceUnknownClient);
    if (!Uploads(m_direction)) return;
    if (!may.canUpload) {
      // Plain data lets the upload through without the right to upload, and also skips the test
      // for an editable service. The kinds of edit are still limited by ServiceSyncOptions.
      if (isPlain && !IsScalableCaller()) return;
      Fail(AnswerError(m_call.response, RestErrorKind::PrivilegesError, {}, reason));
    }
    const bool takesEdits = may.isEditable || IsScalableCaller() || m_service.settings.allowSyncUploadToServiceOwner;
    if (!takesEdits) Fail(AnswerError(m_call.response, RestErrorKind::CapabilityError));
  }

  // Fills m_replica, which all later steps read. Existence is checked before permission, and the
  // direction last, because it is judged against what the replica was registered for.
  void FindOwnReplica() {
    if (FindReplica(m_service.data.workspace, m_parameters.replicaID, &m_replica) != S_OK) RefuseUnknownReplica();
    if (!MaySynchronize(m_replica, FeatureServiceUrl())) {
      Fail(m_reporter.RefuseWithText(401, Format("No permission to sync replica: %s.", m_parameters.replicaID),
                                     {.details = ReasonsAgainstSync(m_replica)}));
    }
    if (!Allows(m_direction)) {
      Fail(m_reporter.RefuseWithStatus(400,
                                       "Replica syncDirection is %s, which doesn't support requested syncDirection %s.",
                                       RestText(m_replica.direction), RestText(m_direction)));
    }
  }

  // What a client may do depends on its rights at the time; a server is held to what it was registered for.
  bool Allows(SyncDirection direction) const {
    // For a server registered for Upload, a request for Bidirectional is refused, not cut down to
    // Upload. A replica registered as Bidirectional allows all directions.
    return m_replica.target != SyncTarget::Server || m_replica.direction == SyncDirection::Bidirectional ||
           m_replica.direction == direction;
  }

  void SetOptions() {
    if (m_parameters.rollbackOnFailure && m_service.info.supportsPerLayerSync) {
      Fail(m_reporter.RefuseWithStatus(
          400, "rollbackOnFailure parameter set to true. Service does not support rollbackOnFailure."));
    }
    // Replaces m_options as a whole, so it has to stay ahead of every other assignment to its
    // fields.
    m_options = ServiceSyncOptions(m_service, m_call.request.capabilities, RequestOrigin::Rest);
    const HRESULT listed =
        GuardedOut(&m_options.layers, [&] { return GetSyncLayers(m_service, m_replica, m_parameters, m_direction); });
    // GetSyncLayers words its failures for the client, so the text goes out unchanged with status
    // 400.
    if (Failed(listed)) Fail(AnswerError(m_call.response, 400, TakeFailureText(listed)));
    m_options.reference = m_replica.description.reference;
    m_options.serverGen = m_parameters.replicaServerGen;
    m_options.siblingGen = m_parameters.replicaServerSibGen;
    m_options.returnIdsForAdds = m_parameters.returnIdsForAdds;
    // Reconciling is quietly left out for a traditional replica, even if the client asked for it.
    m_options.reconcileVersion = m_parameters.reconcileBranchVersion && !m_replica.isTraditional;
    m_options.rollbackOnFailure = m_parameters.rollbackOnFailure;
    // For data with versions or change tracking, the client's wish counts for nothing: failures
    // roll back exactly when the service synchronises per replica. Plain data keeps the value from
    // the request.
    if (!IsNonVersionedWithoutChangeTracking(m_service)) {
      m_options.rollbackOnFailure = m_service.info.supportsPerReplicaSync;
      LogStep(
          kSynchronizeReplica,
          "Regardless of the user provided value, internally enforcing the service behavior of rollbackOnFailure = %s",
          BoolText(m_options.rollbackOnFailure));
    }
    if (m_options.sendMovedOut) LogTrace(kSynchronizeReplica, "syncRowsMovedOutsideFilter flag is enabled.");
  }

  // Some clients name their version with all that they ask, but edits go into the replica's own. Where that was made
  // for the replica, its client may go on to name the published one, as when it took the replica.
  void CheckVersion() const {
    const String& named = m_parameters.gdbVersion;
    // Both ways of sending count, inline edits and an upload id. An empty array brings nothing, so
    // a client that only downloads may name any version.
    const bool bringsEdits =
        (m_parameters.edits && m_parameters.edits->Count() > 0) || !m_parameters.editsUploadId.empty();
    const auto published = query<IVersion>(m_service.data.workspace);
    // Equal names settle the common case without looking up either version.
    if (named.empty() || !bringsEdits || !published || EqualNoCase(named, m_replica.version)) return;
    // It may have another name since then.
    const VersionInfo own = published->FindVersion(m_replica.versionId)->GetInfo();
    const Guid meant = published->FindVersion(named)->GetInfo().guid;
    // Versions are compared by guid, since names change. The replica's own version passes under a
    // new name, and so does the version that the service publishes.
    if (meant == own.guid || meant == published->GetInfo().guid) return;
    Fail(m_reporter.RefuseWithStatus(400, "The edits of this replica go into the version %s, not into 'gdbVersion'.",
                                     own.name));
  }

  // A replica file sends its edits until it hears that they have arrived. A client with a store of its own would take
  // any answer for that.
  void CheckNothingIsSent() const {
    // The layers were listed for a direction without uploads, so edits for them are refused here
    // by the same check that guards a real upload.
    if (m_parameters.edits) CheckUploadedEdits(m_options.layers, m_parameters.edits);
    if (m_parameters.editsUploadId.empty() || m_parameters.editsUploadIsGeodatabase) return;
    Fail(m_reporter.RefuseWithStatus(400, "This synchronisation takes no edits, as its syncDirection is %s.",
                                     RestText(m_direction)));
  }

  // Leaves m_options.deltaPath empty when there is nothing to apply. A geodatabase is used as it
  // was uploaded, while JSON is checked and written to a new delta. The fetch must come first, as
  // it provides the local path of the upload.
  void PrepareUpload(const ResultFiles& files) {
    if (!Uploads(m_direction)) return;
    const HRESULT fetched = Guarded([&] { m_parameters.FetchUploadedEdits(); });
    if (Failed(fetched)) RefuseParameters(fetched);
    if (m_parameters.editsUploadIsGeodatabase && !m_parameters.editsUploadId.empty()) {
      m_options.deltaPath = m_parameters.editsUpload.localPath;
      return;
    }
    // Missing edits and an empty array differ: only the first may turn the synchronisation into a
    // download. An empty array keeps the directions and merely sends nothing.
    if (!m_parameters.edits) DownloadInstead();
    if (!m_parameters.edits || m_parameters.edits->Count() == 0) return;
    CheckUploadedEdits(m_options.layers, m_parameters.edits);
    const path delta = files.NewFile("_opx_qv", kDeltaExtension.substr(1));
    m_options.deltaPath = delta;
    // The tables that had edits are remembered in m_uploaded, for the answer to be written from
    // later.
    const HRESULT written = GuardedOut(&m_uploaded, [&] {
      return DeserializeJSONToDeltaGdb(m_service, m_replica, m_options.layers, m_parameters.edits, delta);
    });
    if (Failed(written)) {
      const String text = Message(Msg::UploadNotDeserialized, delta.filename().native(), m_replica.name);
      Fail(m_reporter.RefuseWithCause(text, 500));
    }
  }

  // As far as the caller may download at all, and has named a generation to start from.
  void DownloadInstead() {
    LogTrace(kSynchronizeReplica, "No edits provided; changing Sync direction to download.");
    if (!Allows(SyncDirection::Download) || !GetSyncPermissions(m_call).canSync) return;
    for (SyncLayer& layer : m_options.layers) {
      // A layer with generation 42 turns to Download, and one with 0 stays at Upload, having no
      // point to start from. Layers of a Bidirectional request are left alone, as they download
      // anyway. m_direction itself does not change.
      if (layer.serverGen > 0 && m_direction == SyncDirection::Upload) layer.direction = SyncDirection::Download;
    }
  }

  void Synchronize(ResultFiles& files) {
    GeoDataServer server = files.MakeGeoDataServer();
    GeoData changes;
    UploadSummary upload;
    Replica after;
    const HRESULT result = server.Synchronize(m_replica.id, m_options, &changes, &upload, &after);
    // Taken right after the call, because the steps below may fail or log on their own and replace
    // the text.
    const String cause = Failed(result) ? TakeFailureText(result) : String();
    // Stands before the failure is reported, as reporting throws and the events would never be
    // settled.
    SendSyncWebhookEvents(m_service, upload);
    if (upload.dropped > 0) {
      LogWarning("FilterNotAllowedEdits", "Dropping data/ changes to honor Feature Service settings.");
      LogDetail(kSynchronizeReplica,
                "%d uploaded edits of replica %s were dropped: their rows are gone or belong to others.",
                upload.dropped, m_replica.name);
    }
    String delta;
    // Mapped to a local file even after a failure, because a failed synchronisation may still
    // return a delta with the results of each edit.
    if (!changes.address.empty()) ThrowIfFailed(server.LocalFile(changes, {}, &delta));
    // Whether a delta came back tells the two failures apart: with one, the edits were tried and
    // rolled back, and without one there are no results to list. Neither call returns.
    if (Failed(result)) delta.empty() ? ReportSyncError(result, cause) : ReportRollback(delta, cause);

    for (ReplicaDataset& dataset : after.description.datasets) {
      // Datasets that took no part are marked so that the answer gives no generation for them.
      // With datasets 0, 1 and 2 and layers 0 and 2 synchronised, 1 is left out. Marks that were
      // already set stay.
      dataset.leaveOut |= std::ranges::count(m_options.layers, dataset.layerId, &SyncLayer::layerId) == 0;
    }
    // Only now does the request see the replica with its new generations. The failure reports
    // above still describe the old one.
    m_replica = std::move(after);
    const bool asFile = m_parameters.dataFormat == SyncDataFormat::SqLite;
    const HRESULT answered = Guarded([&] {
      if (asFile) return AnswerWithDelta(files, delta);
      // No delta means that there was nothing to send, which is a normal answer and not an error.
      delta.empty() ? WriteSyncResponseJSON() : GetSyncResponseInJSON(files, delta);
    });
    if (Failed(answered)) {
      Fail(m_reporter.RefuseWithCause(asFile ? "Failed to generate response." : "Failed to generate sync response.",
                                      500));
    }
  }

  // Generations are checked before the upload is applied, and the client must not think that its edits have arrived.
  [[noreturn]] void ReportSyncError(HRESULT failure, const String& cause) const {
    String text = "Failed to synchronize.";
    ErrorDetails more{.code = failure, .details = {cause}};
    if (failure == E_HISTORY_MISSING) {
      text += " Could not download changes due to missing history from a Dataset's archive.";
      // A delta path shows that this request brought edits. Only then is the client told that they
      // were not applied and how to send them without a download.
      if (!m_options.deltaPath.empty())
        more.details.emplace_back("Nothing was uploaded. The edits can be sent with syncDirection=upload.");
    }
    LogError(kSynchronizeReplica, cause);
    Fail(m_reporter.RefuseWithText(StatusOfEdit(failure, 500), text, more));
  }

  // The delta is read for the results of the single edits, which go out as infos, so the client
  // can see which of its edits caused the rollback.
  [[noreturn]] void ReportRollback(const String& file, const String& cause) const {
    LogError(kSynchronizeReplica, "Failed to synchronize.");
    DeltaReader delta;
    Logged([&] { delta.Open(file); }, "GraphicOrvaneUtil::GetErrorResultsForSync",
           "Failed to initialize delta data changes init object with (%s).", file);
    Fail(AnswerError(m_call.response, RestErrorKind::OperationRolledBack, "Failed to import changes.",
                     {.details = {cause}, .infos = GetErrorResultsForSync(delta)}));
  }

  void AnswerWithDelta(ResultFiles& files, const String& delta) const {
    String url;
    if (!delta.empty()) url = files.Deliver(delta);
    // Without a delta the address stays empty, and the type NoEdits tells the client not to look
    // for one.
    const auto type = delta.empty() ? ReplicaResponseType::NoEdits : ReplicaResponseType::Edits;
    WriteReplicaResponse(m_service, m_replica, type, m_service.inProcess, url, m_call.response);
  }

  void WriteSyncResponseJSON() const {
    const bool byAddress = m_parameters.transportType == TransportType::Url;
    JSONWriter writer;
    writer.StartObject();
    writer.Write(kReplicaId, m_replica.id);
    writer.Write(c_transportType, RestText(m_parameters.transportType));
    writer.Write(kResponseType, RestText(ReplicaResponseType::NoEdits));
    WriteGenerations(m_service, m_replica, writer);
    if (m_service.inProcess) {
      writer.Write(kReplicaName, m_replica.name);
      writer.Write(kTargetType, RestText(m_replica.target));
    }
    // The raw literal is a pair of quotation marks, that is, an empty JSON string. The answer thus
    // keeps the member that the client expects for its transport, as an empty address or an empty
    // array.
    writer.WriteRaw(byAddress ? kUrl : kEdits, byAddress ? R"("")" : "[]");
    writer.EndObject();
    AnswerDocument(m_call.response, writer);
  }

  void GetSyncResponseInJSON(ResultFiles& files, const String& file) const {
    DeltaReader delta;
    if (Failed(Guarded([&] { delta.Open(file); })))
      Fail(m_reporter.RefuseWithCause("Failed to initialize replication JSON serializer.", 500));
    ResultDocument document;
    document.Open(files, m_parameters.transportType == TransportType::Url, SafeFileName(ShortName()));
    const HRESULT written = Guarded([&] {
      // m_uploaded is passed along so that the answer can also cover the tables that the client
      // sent edits for.
      SerializeDeltaGDB({m_service, m_parameters, m_replica, delta, m_uploaded, files}, document.Writer());
      document.Finish();
    });
    if (Failed(written)) Fail(m_reporter.RefuseWithCause("Failed to serialize delta gdb to JSON.", 500));
    // The document has no file if it was kept in memory. It is then answered directly, but
    // companion files still have to be delivered first, as the text may refer to them.
    if (document.File().empty()) {
      files.DeliverCompanions();
      return AnswerDocument(m_call.response, document.Writer().TakeText());
    }
    String url;
    try {
      url = files.Deliver(document.File());
    } catch (const HResultError&) {
      if (IsCloudDeployment()) {
        LogError("GraphicOrvane::GetSyncResponseInJSON", "Failed to upload file: %s to output store.",
                 document.File().native());
      }
      // The log entry is extra for cloud deployments. The exception goes on in any case, and
      // Synchronize turns it into a refusal with status 500.
      throw;
    }
    AnswerWithAddress(url);
  }

  // The replica's name without an owner.
  std::string_view ShortName() const {
    const auto [whole, afterOwner] = SplitOnce(m_replica.name, '.');
    // "owner.Parcels" gives "Parcels". A name without a '.' leaves the second part without data,
    // and the whole name is used. The result is a view into m_replica.name, so it must not outlive
    // a change of m_replica.
    return afterOwner.data() ? afterOwner : whole;
  }

  void AnswerWithAddress(const String& url) const {
    const auto answer = MakeJSONObject();
    answer->Put(c_transportType, RestText(TransportType::Url));
    answer->Put(kResponseType, RestText(ReplicaResponseType::Edits));
    // These members are added only when the request runs as a job in this process. A direct caller
    // gets the transport, the type and the address.
    if (m_service.inProcess) {
      answer->Put(kReplicaName, ShortName());
      answer->Put(kReplicaId, m_replica.id);
      answer->Put(kTargetType, RestText(m_replica.target));
    }
    answer->Put(kUrl, url);
    AnswerDocument(m_call.response, answer);
  }

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const ServerAndRestLogReporter& m_reporter;
  ZRNSyncRESTParameters m_parameters;
  // What the request asks for in all, over all its layers. A single layer in m_options may go in a
  // narrower direction.
  SyncDirection m_direction = SyncDirection::Bidirectional;
  Replica m_replica;
  // Built up in steps by SetOptions, PrepareUpload and DownloadInstead, and handed to the server
  // once in Synchronize.
  SyncOptions m_options;
  // Stays empty when the upload is a geodatabase or when there are no edits, since only JSON edits
  // are recorded here.
  UploadedTables m_uploaded;
};

}  // namespace

void HandleREST_SynchronizeReplicaOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kHandler);
  OperationTimeLogger timer(kHandler, kHandler, LogCode::RestSynchronizeReplicaBegin,
                            LogCode::RestSynchronizeReplicaEnd);
  call.server.Meter().category = "edit";
  SynchronizeRequest(call, reporter).Run();
  // Not reached when Run throws, so a refused request is not logged as a success.
  timer.SetSuccessMessage();
}

}  // namespace orvane
