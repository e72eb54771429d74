/*
 * Makes a replica and delivers its data, or registers one whose generations the client gives. The
 * plan and the layer checks come first, so that nothing is made for a request that fails them, and
 * only then may the work go to a job. Otherwise the name and the version are prepared, and the
 * plan goes to the geodata server together with the steps that PrepareVersion was given. Failures
 * on the way become REST refusals, some with a status that depends on how the data is versioned.
 */
#include "sync/creation/new_replica.h"

#include "geodatabase/versions.h"
#include "host/host_log.h"
#include "request/refusals.h"
#include "rest/jobs.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"
#include "sync/creation/layer_checks.h"
#include "sync/creation/registration.h"
#include "sync/creation/replica_output.h"

namespace orvane {
namespace {

bool IsTraditional(const ReplicaRequest& request) { return request.call.server.data.hasTraditionalVersionedData; }

// The same faults of the data are the client's with traditional versions, and the server's with other data.
int32_t StatusOfFailure(const ReplicaRequest& request) { return IsTraditional(request) ? 400 : 500; }

// Two tables made of one class could send conflicting edits, so they may only download.
void AdmitSharedDatasets(const ReplicaRequest& request, ReplicaPlan& plan) {
  const GraphicOrvane& service = request.call.server;
  if (!HasLayersSharingDataset(service, plan.layerIds)) return;
  // Traditional versions and the setting are both needed; either one alone is refused.
  if (!IsTraditional(request) || !service.settings.allowMultiLayersPerFeatureClassForSync) {
    Fail(request.reporter.RefuseWithStatus(400, kLayersShareDataset));
  }
  if (request.direction != SyncDirection::Download) {
    Fail(request.reporter.RefuseWithStatus(404,
                                           "Multiple layers reference a feature class in the replica. Sync "
                                           "Direction: %s (derived from service capabilities) is not supported.",
                                           RestText(request.direction)));
  }
  LogTrace("GraphicOrvane::PrepareGPReplicaDescription",
           "Replica has multiple layers for atleast one feature class, but allowMultipleLayersPerFeatureClassForSync "
           "is true, therefore, will allow it.");
  // The permission travels in the options to CreateReplica or RegisterReplica, which is why the
  // plan can be changed here.
  plan.options.manyLayersPerClass = true;
}

ReplicaPlan PlanAndCheck(const ReplicaRequest& request) {
  const GraphicOrvane& service = request.call.server;
  // Runs a step under guard and refuses with the text of its failure. The given status goes to
  // StatusOfEdit together with the failure's code. E_ANSWERED is passed on untouched, so that a
  // refusal already written is not followed by another.
  const auto answerFailure = [&](int32_t status, const auto& step) {
    const HRESULT done = Guarded(step);
    if (done == E_ANSWERED) Fail(done);
    if (Failed(done)) Fail(request.reporter.RefuseWithText(StatusOfEdit(done, status), TakeFailureText(done)));
  };
  ReplicaPlan plan;
  answerFailure(400, [&] { plan = PlanReplica(request); });
  // This one stands outside answerFailure because it refuses through the reporter itself.
  AdmitSharedDatasets(request, plan);
  // The order decides which fault the client hears of when there are several: tracking fields,
  // then the data of the layers, then the keys of relationships.
  answerFailure(400, [&] { CheckEditorTrackingFieldsVisibility(service, plan.layerIds); });
  answerFailure(StatusOfFailure(request),
                [&] { ValidateDatasets(service, plan.layerIds, plan.description, plan.options.returnAttachments); });
  answerFailure(400, [&] { CheckRelationshipKeyFieldsVisibility(service, plan.layerIds); });
  return plan;
}

void RequireDefaultVersion(const ReplicaRequest& request) {
  const DataFacts& data = request.call.server.data;
  // Only a service with branch versioned data is held to the default version, and the case of the
  // name does not matter.
  if (!data.hasBranchVersionedData || EqualNoCase(data.versionName, kDefaultVersionName)) return;
  Fail(request.reporter.RefuseWithStatus(
      500, "Published version %s is not the default version. Failed to create replica.", data.versionName));
}

[[noreturn]] void RefuseCreation(const ReplicaRequest& request, HRESULT failure) {
  if (failure != E_REPLICA_EXISTS) {
    Fail(
        request.reporter.RefuseWithCause("Failed to create replica.", StatusOfEdit(failure, StatusOfFailure(request))));
  }
  // The refusal below has words of its own, so the text of the failure is dropped instead of being
  // added as a cause.
  ClearErrorInfo();
  Fail(request.reporter.RefuseWithStatus(StatusOfFailure(request), "Replica with same name already exists."));
}

// Layers that the request gives no generations for have those of the replica.
void ParseGenNumsForRegisterReplicaForServer(const ZRNSyncRESTParameters& parameters, ReplicaDescription& description) {
  // A list that is absent and one that is empty mean the same: each dataset takes the numbers of
  // the replica.
  const auto given = parameters.refLayerServerGens.value_or(std::vector<LayerGenerations>());
  if (given.empty()) {
    LogTrace("GraphicOrvaneRestParameters::ZRNSyncRESTParameters::ParseGenNumsForRegisterReplicaForServer",
             "No Generation numbers were parsed from layer-level generation numbers, adding replica level generation "
             "numbers.");
  }
  // With 30 and 10 for the replica, and 40 and 12 for layer 2, the dataset of layer 2 gets 40 and
  // 12 and the others get 30 and 10. Both numbers come from the same place and are never mixed.
  for (ReplicaDataset& dataset : description.datasets) {
    const auto own = std::ranges::find(given, dataset.layerId, &LayerGenerations::id);
    dataset.serverGen = own == given.end() ? parameters.refReplicaServerGen : own->serverGen;
    dataset.siblingGen = own == given.end() ? parameters.refReplicaServerSibGen : own->serverSibGen;
  }
}

void RegisterForServer(const ReplicaRequest& request, ReplicaPlan& plan, std::string_view version,
                       const ReplicaSteps& steps) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  plan.options.registerForServer = true;
  // Such data keeps no record of changes that could be sent down. The data alone sets this option,
  // and a request for Download or Bidirectional is then refused.
  plan.options.uploadOnly = IsNonVersionedWithoutChangeTracking(request.call.server);
  if (plan.options.uploadOnly && request.direction != SyncDirection::Upload) {
    Fail(request.reporter.RefuseWithStatus(400, "With Non-versioned data, only upload direction is supported."));
  }
  // Must come before RegisterReplica, which takes the description with the generations set here.
  ParseGenNumsForRegisterReplicaForServer(parameters, plan.description);

  ResultFiles files(request.call.server);
  String id;
  const HRESULT registered = files.MakeGeoDataServer().RegisterReplica(
      version, parameters.replicaName, parameters.refReplicaId, plan.description, plan.options,
      parameters.refReplicaServerGen, parameters.refReplicaServerSibGen, &id, steps);
  // RefuseCreation does not return, so the id is used only after a registration that succeeded.
  if (Failed(registered)) RefuseCreation(request, registered);
  AnswerRegistration(request, id, files);
}

// Takes the steps by value, since it adds a complete step of its own to those of the version.
void CreateAndDeliver(const ReplicaRequest& request, const ReplicaPlan& plan, std::string_view version,
                      ReplicaSteps steps) {
  ResultFiles files(request.call.server);
  ReplicaOutput output(request, files);
  // The step points to output, which has to live until CreateReplica is done.
  steps.complete = std::bind_front(&ReplicaOutput::Complete, &output);
  Replica replica;
  GeoData copy;
  const HRESULT created = files.MakeGeoDataServer().CreateReplica(
      version, request.parameters.replicaName, plan.description, plan.options, {}, &replica, &copy, steps);
  if (Failed(created)) RefuseCreation(request, created);

  // The replica exists from here on. Keep is reached only after the answer is written, so a
  // failure in delivery leaves the guard without it, and a client that got no answer is not meant
  // to have a replica.
  RegistrationGuard registration(request.call.server, replica.id);
  LogTrace("GraphicOrvane::CreateSyncReplicaREST", "Generating JSON response for replicated data.");
  const path file = output.FindFile(copy);
  String url;
  // An empty path skips the delivery and leaves the address empty. A failed delivery is refused
  // here in words of its own, and not as a failed creation.
  if (!file.empty() && Failed(GuardedOut(&url, [&] { return files.Deliver(file); }))) {
    Fail(request.reporter.RefuseWithCause("Failed to generate json response for replica data.",
                                          StatusOfFailure(request)));
  }
  output.Answer(url);
  registration.Keep();
}

}  // namespace

void CreateReplicaREST(ReplicaRequest& request) {
  ReplicaPlan plan = PlanAndCheck(request);
  // The checks above have run by now, so the client hears of bad layers at once. Name and version
  // are left to the request that does the work.
  if (request.WantsJob()) return ThrowIfFailed(ProcessAsyncOperation(request.call));

  SetDefaultReplicaName(request);
  // Stands before PrepareVersion, so that no version is prepared for a service that is refused
  // here.
  RequireDefaultVersion(request);
  ReplicaSteps steps;
  const String version = PrepareVersion(request, steps);
  // This road copies no data: its answer tells only of the registration.
  if (request.parameters.registerReplicaForServer) return RegisterForServer(request, plan, version, steps);
  CreateAndDeliver(request, plan, version, std::move(steps));
}

}  // namespace orvane
