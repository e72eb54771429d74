/*
 * Takes a createReplica request from its raw parameters to one of its roads, or ends it with a
 * refusal. ReadRequest fills the parameters and the sync data options, ChooseDirection settles
 * which way edits flow, and TakeRoad picks extraction, registration or a new replica. They share
 * one ReplicaRequest, and each step reads what an earlier one has put there, so their order is
 * fixed. Refusals go through Fail, which does not return to its caller; the code after such a
 * check relies on that.
 */
#include "base/caller.h"
#include "com/work.h"
#include "geodatabase/versions.h"
#include "rest/authorization.h"
#include "service/graphic_orvane.h"
#include "sync/creation/extract.h"
#include "sync/creation/new_replica.h"
#include "sync/creation/registration.h"
#include "sync/creation/service_items.h"
#include "sync/handlers.h"
#include "sync/sync_permissions.h"

namespace orvane {
namespace {

constexpr char kCreateReplicaOperation[] = "GraphicOrvane::HandleREST_CreateReplicaOperation";

// A server that only uploads needs no history here, since nothing is ever sent back to it.
bool OnlyRegistersUploads(const ReplicaRequest& request) {
  // Reads the direction as the server asked for it. All three conditions must hold: a
  // bidirectional registration, or one from a workspace that is not multiuser, gets no exemption
  // in CheckReadiness.
  return request.call.server.data.workspaceKind == WorkspaceKind::Multiuser &&
         request.parameters.registerReplicaForServer && request.parameters.syncDirection == SyncDirection::Upload;
}

// Fills `request.parameters` and `request.data`, and refuses what would otherwise be passed over
// in silence and give the caller other data than it asked for.
void ReadRequest(ReplicaRequest& request) {
  const GraphicOrvane& service = request.call.server;
  ZRNSyncRESTParameters& parameters = request.parameters;
  // Guarded turns a throw into a result, so that the refusal below can still add the text that the
  // parser left in `errorText`.
  const HRESULT read = Guarded(
      [&] { parameters.ReadParameters(kCreateReplicaParameters, request.call.request.input, service.data.workspace); });
  if (Failed(read)) {
    Fail(request.reporter.RefuseWithCause(Format(
        "Parser error: Some parameters could not be recognized or have invalid values.%s.", parameters.errorText)));
  }
  CheckServiceTimeReference(request.reporter, service, parameters.timeReferenceUnknownClient);
  if (service.data.hasBranchVersionedData && !service.settings.allowBranchVersionedSync) {
    Fail(request.reporter.RefuseWithStatus(500, "Branch versioned data is not supported for sync."));
  }

  // Passed over, it would have the rows of one version delivered for those of another.
  if (!parameters.gdbVersion.empty() && !EqualNoCase(parameters.gdbVersion, service.data.versionName)) {
    Fail(request.reporter.RefuseWithStatus(
        400, "'gdbVersion' is not supported: replicas and extracts are taken from the published version."));
  }
  // Harmless elsewhere; here all fields would be handed out.
  for (const JSONMember& member : parameters.input->Members()) {
    String fields;
    // The key is matched without regard to case. An empty list and "*" with blanks around it ask
    // for nothing special and pass; "NAME,CITY" is refused.
    if (EqualAsciiNoCase(member.key, "outFields") && TakeListed(parameters.input, member.key, &fields) &&
        !fields.empty() && Trim(fields) != "*") {
      Fail(request.reporter.RefuseWithStatus(400, "'outFields' is not known here: 'layerQueries' has the fields."));
    }
  }
  if (!parameters.layerQueryFields.empty() && IsGeodatabase(parameters.dataFormat)) {
    Fail(request.reporter.RefuseWithStatus(
        400, "'fields' needs another 'dataFormat': a geodatabase has all that a layer shows."));
  }

  const SyncDataOptions offered(static_cast<uint64_t>(service.info.syncDataOptions));
  const SyncDataOptions asked(static_cast<uint64_t>(parameters.syncDataOptions));
  // Only what the service offers and the request asks for remains. Offered bits 0111 and asked
  // bits 0101 give 0101; a bit that only one side has is dropped without a refusal.
  request.data = offered.Bits() & asked.Bits();
  LogDetail("GraphicOrvane::GetSyncDataOptionForOfflineDownload",
            "Service sync data options: %s Request options: %s Download options: %s", offered.ToText(), asked.ToText(),
            request.data.ToText());
}

// A client gets what its rights allow, whatever it asks for; a server gets what it asks for, or a refusal.
void ChooseDirection(ReplicaRequest& request, const SyncPermissions& may) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  if (parameters.targetType == SyncTarget::Client) {
    // The direction that a client names is not looked at. Uploads need `canUpload` and one of
    // three more: an editable service, a scalable caller, or the setting. With `canUpload` alone
    // the replica becomes a download.
    const bool uploads = may.canUpload && (may.isEditable || IsScalableCaller() ||
                                           request.call.server.settings.allowSyncUploadToServiceOwner);
    request.direction = uploads ? SyncDirection::Bidirectional : SyncDirection::Download;
    return;
  }
  request.direction = parameters.syncDirection;
  // Tests the options after they were cut to what the service offers, so a server that asks for
  // the subset where none is offered is not refused here.
  if (request.data.Has(SyncDataOptions::UtilityNetworkSubset)) {
    Fail(request.reporter.RefuseWithStatus(500, "Utility Network is not supported with targetType: %s.",
                                           RestText(parameters.targetType)));
  }
  if (!may.canUpload && Uploads(request.direction)) {
    Fail(request.reporter.RefuseWithStatus(500, "The service capabilities do not allow syncDirection: %s.",
                                           RestText(request.direction)));
  }
}

// Goes from what the data rules out to what the settings and the request rule out, and ends with
// the direction. ChooseDirection must have run, because the last check reads `request.direction`.
void CheckRegistrationForServer(const ReplicaRequest& request) {
  const GraphicOrvane& service = request.call.server;
  const ZRNSyncRESTParameters& parameters = request.parameters;
  const ServerAndRestLogReporter& reporter = request.reporter;
  const bool isForServer = parameters.targetType == SyncTarget::Server;
  if (service.data.hasTraditionalVersionedData) {
    Fail(reporter.RefuseWithStatus(
        500, "Replica option : registerReplicaForServer is not supported with traditional versioned data."));
  }
  // Branch versioned data is accepted only where its workspace also has the interface for branch
  // sessions.
  if (service.data.hasBranchVersionedData && !query<IBranchSessions>(service.data.workspace)) {
    Fail(reporter.RefuseWithStatus(500,
                                   "Failed to create replica with registerReplicaForServer. Detected branch "
                                   "versioned data in a non-branch workspace."));
  }
  // Refuses only if both settings are off. Which of them the chosen direction needs is decided at
  // the end of the method.
  if (!service.settings.allowOneWayRegisterReplicaForServer &&
      !service.settings.allowBidirectionalRegisterReplicaForServer) {
    Fail(reporter.RefuseWithStatus(500, "Service does not allow register replica for server%s.",
                                   isForServer ? "" : " and targeType is not server"));
  }
  if (!isForServer) {
    Fail(reporter.RefuseWithStatus(400, "Register replica for server is not supported when targetType is not server."));
  }
  // A lookup that succeeds means that the id is taken. Registering it again would leave two
  // replicas under one id.
  if (Replica existing; Readable(FindReplica(service.data.workspace, parameters.refReplicaId, &existing))) {
    Fail(reporter.RefuseWithStatus(
        400, "Replica with ID: %s already exists; therefore, a replica with this ID cannot be registered.",
        parameters.refReplicaId));
  }
  // Upload and Download share the one-way setting; Bidirectional needs its own setting and the
  // service's support as well. With only the one-way setting on, a bidirectional request passes
  // the earlier check on both settings and is refused here.
  const bool isAllowed = request.direction == SyncDirection::Bidirectional
                             ? service.settings.allowBidirectionalRegisterReplicaForServer &&
                                   service.info.supportsBiDirectionalSyncForServer
                             : service.settings.allowOneWayRegisterReplicaForServer;
  if (!isAllowed) {
    Fail(reporter.RefuseWithStatus(400, "Service does not allow syncDirection: %s for register replica for server.",
                                   RestText(request.direction)));
  }
}

// Refuses a replica that the data could not keep in sync. The exemption of upload-only servers is
// applied to the two checks in different ways.
void CheckReadiness(const ReplicaRequest& request, const SyncPermissions& may) {
  const GraphicOrvane& service = request.call.server;
  const bool isExempt = OnlyRegistersUploads(request);
  // A scalable caller has to pass this check even when it only registers uploads. A missing right
  // is reported before unready data.
  if (!isExempt || IsScalableCaller()) {
    const char* const fault = !may.canSync ? "Invalid feature service capabilities configuration for sync."
                              : !service.info.mapDataSupportsSync ? "Service contains data that is not ready for sync."
                                                                  : nullptr;
    if (fault) Fail(request.reporter.RefuseWithText(500, fault, {.details = HowDataGetsReady(service)}));
  }
  const SyncModel model = request.parameters.syncModel;
  const bool isSupported =
      model == SyncModel::PerLayer ? service.info.supportsPerLayerSync : service.info.supportsPerReplicaSync;
  // Here the exemption ends with branch versioned data: an upload-only server must then name a
  // sync model that the service supports.
  if (!isSupported && (!isExempt || service.data.hasBranchVersionedData)) {
    const String text = Format("syncModel: %s is not supported with this feature service.", RestText(model));
    const SyncModel other = model == SyncModel::PerLayer ? SyncModel::PerReplica : SyncModel::PerLayer;
    Fail(request.reporter.RefuseWithText(
        400, text, {.details = {Format("The history of its data asks for syncModel=%s.", RestText(other))}}));
  }
}

// `text` is the last word on a step that has failed without an answer.
void Conclude(const ReplicaRequest& request, std::string_view text, const Work<void()>& step) {
  // Whatever the step throws ends here as a refusal, with 500 as the status to fall back on.
  if (const HRESULT done = Guarded(step); Failed(done))
    Fail(request.reporter.RefuseWithCause(text, StatusOfEdit(done, 500)));
}

void TakeRoad(ReplicaRequest& request, const SyncPermissions& may) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  // Only extracts and new replicas get a root document. It is made before either starts, so a
  // failure here ends the request before that work begins.
  if (!parameters.registerExistingData && !parameters.registerReplicaForServer) {
    Conclude(request, "Error in generating Root JSON.",
             [&] { request.rootDocument = GenerateReplicaRootJSON(request.call, parameters); });
  }
  if (parameters.syncModel == SyncModel::None) {
    // Any one of the three is enough: the right to sync, the right to extract, or owning the
    // service.
    if (!may.canSync && !may.canExtract && !CurrentCaller().isOwner) {
      Fail(request.reporter.RefuseWithStatus(500, "Invalid feature service capabilities configuration for sync."));
    }
    return Conclude(request, "Error in extracting data.", [&] { Extract(request); });
  }
  // Comes before the checks for servers and for readiness, which this road does not pass through.
  // It also wins when both registration flags are set.
  if (parameters.registerExistingData) return RegisterReplicaByReference(request);
  // Must precede CreateReplicaREST, so that a refused registration leaves no replica behind.
  if (parameters.registerReplicaForServer) CheckRegistrationForServer(request);
  CheckReadiness(request, may);
  Conclude(request, "Error in performing CreateReplica operation.", [&] { CreateReplicaREST(request); });
}

}  // namespace

void HandleREST_CreateReplicaOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kCreateReplicaOperation);
  OperationTimeLogger timer(kCreateReplicaOperation, kCreateReplicaOperation, LogCode::RestCreateReplicaBegin,
                            LogCode::RestCreateReplicaEnd);
  ReplicaRequest request{call, reporter};
  ReadRequest(request);
  // The route lets in whoever may extract; a replica needs more.
  if (request.parameters.syncModel != SyncModel::None) {
    AuthorizeOperation(call, "createReplica", HowDataGetsReady(call.server));
  }
  const SyncPermissions may = GetSyncPermissions(call);
  // Needs `request.data` from ReadRequest, and sets the direction that the checks in TakeRoad
  // read.
  ChooseDirection(request, may);
  TakeRoad(request, may);
  // Reached only if no step has failed, since a failure leaves the function earlier.
  timer.SetSuccessMessage();
}

}  // namespace orvane
