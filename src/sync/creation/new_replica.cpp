#include "sync/creation/new_replica.h"

#include "geodatabase/versions.h"
#include "host/host_log.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"
#include "sync/creation/layer_checks.h"
#include "sync/creation/registration.h"
#include "sync/creation/replica_output.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::CreateSyncReplicaREST";

bool IsTraditional(const ReplicaRequest& request) { return request.call.server.data.hasTraditionalVersionedData; }

// The same faults of the data are the client's with traditional versions, and the server's with other data.
int32_t StatusOfFailure(const ReplicaRequest& request) { return IsTraditional(request) ? 400 : 500; }

// Two tables made of one class could send conflicting edits, so they may only download.
HRESULT AdmitSharedDatasets(const ReplicaRequest& request, ReplicaPlan& plan) {
  const GraphicOrvane& service = request.call.server;
  if (!HasLayersSharingDataset(service, plan.layerIds)) return S_OK;
  if (!IsTraditional(request) || !service.settings.allowMultiLayersPerFeatureClassForSync) {
    return request.reporter.RefuseWithStatus(400, kLayersShareDataset);
  }
  if (request.direction != SyncDirection::Download) {
    return request.reporter.RefuseWithStatus(404,
                                             "Multiple layers reference a feature class in the replica. Sync "
                                             "Direction: %s (derived from service capabilities) is not supported.",
                                             RestText(request.direction));
  }
  LogTrace("GraphicOrvane::PrepareGPReplicaDescription",
           "Replica has multiple layers for atleast one feature class, but allowMultipleLayersPerFeatureClassForSync "
           "is true, therefore, will allow it.");
  plan.options.manyLayersPerClass = true;
  return S_OK;
}

HRESULT PlanAndCheck(const ReplicaRequest& request, ReplicaPlan& plan) {
  const GraphicOrvane& service = request.call.server;
  const auto answer = [&](HRESULT checked, int32_t status) {
    return Failed(checked) ? request.reporter.RefuseWithText(status, TakeFailureText(checked)) : S_OK;
  };
  RETURN_IF_FAILED(answer(PlanReplica(request, &plan), 400));
  RETURN_IF_FAILED(AdmitSharedDatasets(request, plan));
  RETURN_IF_FAILED(answer(CheckEditorTrackingFieldsVisibility(service, plan.layerIds), 400));
  RETURN_IF_FAILED(answer(ValidateDatasets(service, plan.layerIds, plan.description, plan.options.returnAttachments),
                          StatusOfFailure(request)));
  return answer(CheckRelationshipKeyFieldsVisibility(service, plan.layerIds), 400);
}

HRESULT RequireDefaultVersion(const ReplicaRequest& request) {
  const DataFacts& data = request.call.server.data;
  if (!data.hasBranchVersionedData || EqualNoCase(data.versionName, kDefaultVersionName)) return S_OK;
  return request.reporter.RefuseWithStatus(
      500, "Published version %s is not the default version. Failed to create replica.", data.versionName);
}

HRESULT RefuseCreation(const ReplicaRequest& request, HRESULT failure) {
  if (failure != E_REPLICA_EXISTS) {
    return request.reporter.RefuseWithCause("Failed to create replica.", StatusOfFailure(request));
  }
  ClearErrorInfo();
  return request.reporter.RefuseWithStatus(StatusOfFailure(request), "Replica with same name already exists.");
}

// Layers that the request gives no generations for have those of the replica.
void ParseGenNumsForRegisterReplicaForServer(const ZRNSyncRESTParameters& parameters, ReplicaDescription& description) {
  const auto given = parameters.refLayerServerGens.value_or(std::vector<LayerGenerations>());
  if (given.empty()) {
    LogTrace("GraphicOrvaneRestParameters::ZRNSyncRESTParameters::ParseGenNumsForRegisterReplicaForServer",
             "No Generation numbers were parsed from layer-level generation numbers, adding replica level generation "
             "numbers.");
  }
  for (ReplicaDataset& dataset : description.datasets) {
    const auto own = std::ranges::find(given, dataset.layerId, &LayerGenerations::id);
    dataset.serverGen = own == given.end() ? parameters.refReplicaServerGen : own->serverGen;
    dataset.siblingGen = own == given.end() ? parameters.refReplicaServerSibGen : own->serverSibGen;
  }
}

HRESULT RegisterForServer(const ReplicaRequest& request, ReplicaPlan& plan, std::string_view version,
                          const ReplicaSteps& steps) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  plan.options.registerForServer = true;
  plan.options.uploadOnly = IsNonVersionedWithoutChangeTracking(request.call.server);
  if (plan.options.uploadOnly && request.direction != SyncDirection::Upload) {
    return request.reporter.RefuseWithStatus(400, "With Non-versioned data, only upload direction is supported.");
  }
  ParseGenNumsForRegisterReplicaForServer(parameters, plan.description);

  ResultFiles files(request.call.server);
  String id;
  const HRESULT registered = files.MakeGeoDataServer().RegisterReplica(
      version, parameters.replicaName, parameters.refReplicaId, plan.description, plan.options,
      parameters.refReplicaServerGen, parameters.refReplicaServerSibGen, &id, steps);
  return Failed(registered) ? RefuseCreation(request, registered) : AnswerRegistration(request, id, files);
}

HRESULT CreateAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, std::string_view version,
                         ReplicaSteps steps) {
  ResultFiles files(request.call.server);
  ReplicaOutput output(request, files);
  steps.complete = std::bind_front(&ReplicaOutput::Complete, &output);
  Replica replica;
  GeoData copy;
  const HRESULT created = files.MakeGeoDataServer().CreateReplica(
      version, request.parameters.replicaName, plan.description, plan.options, {}, &replica, &copy, steps);
  if (Failed(created)) return RefuseCreation(request, created);

  RegistrationGuard registration(request.call.server, replica.id);
  LogTrace(kMethod, "Generating JSON response for replicated data.");
  path file;
  String url;
  RETURN_IF_FAILED(output.FindFile(copy, &file));
  if (!file.empty() && Failed(files.Deliver(file, &url))) {
    return request.reporter.RefuseWithCause("Failed to generate json response for replica data.",
                                            StatusOfFailure(request));
  }
  RETURN_IF_FAILED(output.Answer(url));
  registration.Keep();
  return S_OK;
}

}  // namespace

HRESULT CreateReplicaREST(ReplicaRequest& request) {
  ReplicaPlan plan;
  RETURN_IF_FAILED(PlanAndCheck(request, plan));
  if (request.WantsJob()) return ProcessAsyncOperation(request.call);

  SetDefaultReplicaName(request);
  String version;
  ReplicaSteps steps;
  RETURN_IF_FAILED(RequireDefaultVersion(request));
  RETURN_IF_FAILED(PrepareVersion(request, &version, &steps));
  if (request.parameters.registerReplicaForServer) return RegisterForServer(request, plan, version, steps);
  return CreateAndDeliver(request, plan, version, std::move(steps));
}

}  // namespace orvane
