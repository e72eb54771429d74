#include "base/caller.h"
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

constexpr char kMethod[] = "GraphicOrvane::HandleREST_CreateReplicaOperation";

// A server that only uploads needs no history here, since nothing is ever sent back to it.
bool OnlyRegistersUploads(const ReplicaRequest& request) {
  return request.call.server.data.workspaceKind == WorkspaceKind::Multiuser &&
         request.parameters.registerReplicaForServer && request.parameters.syncDirection == SyncDirection::Upload;
}

HRESULT ReadRequest(ReplicaRequest& request) {
  const GraphicOrvane& service = request.call.server;
  ZRNSyncRESTParameters& parameters = request.parameters;
  if (Failed(parameters.ReadParameters(kCreateReplicaParameters, request.call.request.input, service.data.workspace))) {
    return request.reporter.RefuseWithCause(Format(
        "Parser error: Some parameters could not be recognized or have invalid values.%s.", parameters.errorText));
  }
  RETURN_IF_FAILED(CheckServiceTimeReference(request.reporter, service, parameters.timeReferenceUnknownClient));
  if (service.data.hasBranchVersionedData && !service.settings.allowBranchVersionedSync) {
    return request.reporter.RefuseWithStatus(500, "Branch versioned data is not supported for sync.");
  }

  // Passed over, it would have the rows of one version delivered for those of another.
  if (!parameters.gdbVersion.empty() && !EqualNoCase(parameters.gdbVersion, service.data.versionName)) {
    return request.reporter.RefuseWithStatus(
        400, "'gdbVersion' is not supported: replicas and extracts are taken from the published version.");
  }

  const SyncDataOptions offered(static_cast<uint64_t>(service.info->syncDataOptions));
  const SyncDataOptions asked(static_cast<uint64_t>(parameters.syncDataOptions));
  request.data = offered.Bits() & asked.Bits();
  LogDetail("GraphicOrvane::GetSyncDataOptionForOfflineDownload",
            "Service sync data options: %s Request options: %s Download options: %s", offered.ToText(), asked.ToText(),
            request.data.ToText());
  return S_OK;
}

// A client gets what its rights allow, whatever it asks for; a server gets what it asks for, or a refusal.
HRESULT ChooseDirection(ReplicaRequest& request, const SyncPermissions& may) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  if (parameters.targetType == SyncTarget::Client) {
    const bool uploads = may.canUpload && (may.isEditable || IsScalableCaller() ||
                                           request.call.server.settings.allowSyncUploadToServiceOwner);
    request.direction = uploads ? SyncDirection::Bidirectional : SyncDirection::Download;
    return S_OK;
  }
  request.direction = parameters.syncDirection;
  if (request.data.Has(SyncDataOptions::UtilityNetworkSubset)) {
    return request.reporter.RefuseWithStatus(500, "Utility Network is not supported with targetType: %s.",
                                             RestText(parameters.targetType));
  }
  if (may.canUpload || !Uploads(request.direction)) return S_OK;
  return request.reporter.RefuseWithStatus(500, "The service capabilities do not allow syncDirection: %s.",
                                           RestText(request.direction));
}

HRESULT CheckRegistrationForServer(const ReplicaRequest& request) {
  const GraphicOrvane& service = request.call.server;
  const ZRNSyncRESTParameters& parameters = request.parameters;
  const ServerAndRestLogReporter& reporter = request.reporter;
  const bool isForServer = parameters.targetType == SyncTarget::Server;
  if (service.data.hasTraditionalVersionedData) {
    return reporter.RefuseWithStatus(
        500, "Replica option : registerReplicaForServer is not supported with traditional versioned data.");
  }
  if (service.data.hasBranchVersionedData && !query<IBranchSessions>(service.data.workspace)) {
    return reporter.RefuseWithStatus(500,
                                     "Failed to create replica with registerReplicaForServer. Detected branch "
                                     "versioned data in a non-branch workspace.");
  }
  if (!service.settings.allowOneWayRegisterReplicaForServer &&
      !service.settings.allowBidirectionalRegisterReplicaForServer) {
    return reporter.RefuseWithStatus(500, "Service does not allow register replica for server%s.",
                                     isForServer ? "" : " and targeType is not server");
  }
  if (!isForServer) {
    return reporter.RefuseWithStatus(400,
                                     "Register replica for server is not supported when targetType is not server.");
  }
  if (Replica existing; Readable(FindReplica(service.data.workspace, parameters.refReplicaId, &existing))) {
    return reporter.RefuseWithStatus(
        400, "Replica with ID: %s already exists; therefore, a replica with this ID cannot be registered.",
        parameters.refReplicaId);
  }
  if (request.direction != SyncDirection::Bidirectional || service.info->supportsBiDirectionalSyncForServer)
    return S_OK;
  return reporter.RefuseWithStatus(400, "Service does not allow syncDirection: %s for register replica for server.",
                                   RestText(request.direction));
}

// Nothing for data that can be synchronised.
std::vector<String> HowDataGetsReady(const GraphicOrvane& service) {
  if (service.info->mapDataSupportsSync) return {};
  return {
      "Every layer and table needs global ids and the same kind of history: 'orvane prepare' gives them these by a "
      "plan "
      "with \"history\". None may be a view. An extract (syncModel=none) needs neither."};
}

HRESULT CheckReadiness(const ReplicaRequest& request, const SyncPermissions& may) {
  const GraphicOrvane& service = request.call.server;
  const bool isExempt = OnlyRegistersUploads(request);
  if (!isExempt || IsScalableCaller()) {
    const char* const fault = !may.canSync ? "Invalid feature service capabilities configuration for sync."
                              : !service.info->mapDataSupportsSync ? "Service contains data that is not ready for sync."
                                                                   : nullptr;
    if (fault) return request.reporter.RefuseWithText(500, fault, {.details = HowDataGetsReady(service)});
  }
  const SyncModel model = request.parameters.syncModel;
  const bool isSupported =
      model == SyncModel::PerLayer ? service.info->supportsPerLayerSync : service.info->supportsPerReplicaSync;
  if (isSupported || (isExempt && !service.data.hasBranchVersionedData)) return S_OK;
  return request.reporter.RefuseWithStatus(400, "syncModel: %s is not supported with this feature service.",
                                           RestText(model));
}

// `text` is the last word on a road that has failed without an answer.
HRESULT Conclude(ReplicaRequest& request, HRESULT (*road)(ReplicaRequest&), std::string_view text) {
  return Failed(Guarded([&] { return road(request); })) ? request.reporter.RefuseWithCause(text, 500) : S_OK;
}

HRESULT TakeRoad(ReplicaRequest& request, const SyncPermissions& may) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  const bool delivers = !parameters.registerExistingData && !parameters.registerReplicaForServer;
  if (delivers && Failed(GenerateReplicaRootJSON(request.call, parameters, &request.rootDocument))) {
    return request.reporter.RefuseWithCause("Error in generating Root JSON.", 500);
  }
  if (parameters.syncModel == SyncModel::None) {
    if (may.canSync || may.canExtract || CurrentCaller().isOwner) {
      return Conclude(request, Extract, "Error in extracting data.");
    }
    return request.reporter.RefuseWithStatus(500, "Invalid feature service capabilities configuration for sync.");
  }
  if (parameters.registerExistingData) return RegisterReplicaByReference(request);
  if (parameters.registerReplicaForServer) RETURN_IF_FAILED(CheckRegistrationForServer(request));
  RETURN_IF_FAILED(CheckReadiness(request, may));
  return Conclude(request, CreateReplicaREST, "Error in performing CreateReplica operation.");
}

}  // namespace

HRESULT HandleREST_CreateReplicaOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kMethod);
  OperationTimeLogger timer(kMethod, kMethod, LogCode::RestCreateReplicaBegin, LogCode::RestCreateReplicaEnd);
  ReplicaRequest request{call, reporter};
  RETURN_IF_FAILED(ReadRequest(request));
  // The route lets in whoever may extract; a replica needs more.
  if (request.parameters.syncModel != SyncModel::None) {
    RETURN_IF_FAILED(AuthorizeOperation(call, "createReplica", HowDataGetsReady(call.server)));
  }
  const SyncPermissions may = GetSyncPermissions(call);
  RETURN_IF_FAILED(ChooseDirection(request, may));
  RETURN_IF_FAILED(TakeRoad(request, may));
  timer.SetSuccessMessage();
  return S_OK;
}

}  // namespace orvane
