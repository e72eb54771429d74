#include "geodatabase/replicas.h"
#include "host/host_log.h"
#include "request/answers.h"
#include "request/parameters.h"
#include "rest/errors.h"
#include "service/graphic_orvane.h"
#include "sync/handlers.h"
#include "sync/keys.h"
#include "sync/sync_permissions.h"

namespace orvane {

struct ReplicaListParameters : RequestParameters {
  bool returnVersion = false, returnLastSyncDate = false;
  String replicaVersion;
};

struct UnregisterParameters : RequestParameters {
  String replicaID;
};

namespace {

constexpr char kUnreadable[] = "Parser error: Some parameters could not be recognized.";

constexpr ParameterKey<ReplicaListParameters> kListKeys[] = {
    {"returnVersion", Plain<&ReplicaListParameters::returnVersion>},
    {"returnLastSyncDate", Plain<&ReplicaListParameters::returnLastSyncDate>},
    {"replicaVersion", Plain<&ReplicaListParameters::replicaVersion>},
};
constexpr ParameterKey<UnregisterParameters> kUnregisterKeys[] = {
    {replica_keys::kReplicaId, Plain<&UnregisterParameters::replicaID>}};

// With words of its own for what is no JSON.
template <class Parameters>
HRESULT ReadParameters(const ServiceCall& call, const ServerAndRestLogReporter& reporter,
                       const ParameterTable<Parameters>& keys, Parameters* parameters) {
  const HRESULT read = keys.Read(call.request.input, parameters);
  return Failed(read) && !parameters->input ? reporter.RefuseWithStatus(400, kUnreadable) : read;
}

HRESULT RefuseForRegistry(const ServerAndRestLogReporter& reporter, HRESULT failure) {
  if (failure == E_NO_SUCH_REPLICA) return reporter.RefuseWithText(404, TakeFailureText(failure));
  if (failure == E_NOT_OWNER) return reporter.RefuseWithText(401, TakeFailureText(failure));
  if (failure == E_NOT_UNREGISTERED) return reporter.RefuseWithCause("Unregister replica with GUID : * failed.");
  return reporter.RefuseWithCause("Can't process request.", 500);
}

void IgnoreVersions(ReplicaListParameters& parameters, std::string_view method) {
  constexpr char kNone[] = "Non-Versioned Archiving data.deos not have replicaVersion. %s is ignored.";
  if (!std::exchange(parameters.replicaVersion, {}).empty()) LogWarning(method, kNone, "replicaVersion in the query");
  if (std::exchange(parameters.returnVersion, false)) LogWarning(method, kNone, "returnVersion parameter");
}

HRESULT DescribeReplica(const GraphicOrvane& service, std::string_view id, IJSONObject** description) {
  Replica replica;
  const HRESULT found = FindReplica(service.data.workspace, id, &replica);
  if (found != S_OK) return found == S_FALSE ? E_NO_SUCH_REPLICA : found;
  return MaySynchronize(replica, FeatureServiceUrl()) ? WriteReplica(replica, description) : E_NOT_OWNER;
}

}  // namespace

constinit const ParameterTable<ReplicaListParameters> kReplicaListParameters = TableOf<kListKeys>;
constinit const ParameterTable<UnregisterParameters> kUnregisterParameters = TableOf<kUnregisterKeys>;

HRESULT HandleREST_ReplicasResource(ServiceCall& call) {
  constexpr char kMethod[] = "GraphicOrvane::HandleREST_ReplicasResource";
  const ServerAndRestLogReporter reporter(call, kMethod);
  const OperationTimeLogger timer(kMethod, kMethod, LogCode::RestReplicasBegin, LogCode::RestReplicasEnd);
  GraphicOrvane& service = call.server;
  service.Meter().category = "replicas";
  ReplicaListParameters parameters;
  RETURN_IF_FAILED(ReadParameters(call, reporter, kReplicaListParameters, &parameters));
  if (!service.data.hasVersionedData) IgnoreVersions(parameters, kMethod);

  ComPtr<IJSONArray> list;
  const HRESULT listed = WriteReplicas(service.data.workspace, FeatureServiceUrl(), parameters.returnVersion,
                                       parameters.returnLastSyncDate, parameters.replicaVersion, list.Out());
  if (Failed(listed)) return RefuseForRegistry(reporter, listed);
  String text;
  RETURN_IF_FAILED(list->ToText(&text));
  return AnswerDocument(call.response, std::move(text));
}

HRESULT HandleREST_ReplicaResource(ServiceCall& call) {
  constexpr char kMethod[] = "GraphicOrvane::HandleREST_ReplicaResource";
  const ServerAndRestLogReporter reporter(call, kMethod);
  const OperationTimeLogger timer(kMethod, kMethod, LogCode::RestReplicaBegin, LogCode::RestReplicaEnd);
  call.server.Meter().category = "replica";
  ComPtr<IJSONObject> description;
  const HRESULT described = DescribeReplica(call.server, ResourceId(call, "replicas"), description.Out());
  return Failed(described) ? RefuseForRegistry(reporter, described) : AnswerDocument(call.response, description);
}

HRESULT HandleREST_UnregisterReplicaOperation(ServiceCall& call) {
  constexpr char kMethod[] = "GraphicOrvane::HandleREST_UnregisterReplicaOperation";
  const ServerAndRestLogReporter reporter(call, kMethod);
  const OperationTimeLogger timer(kMethod, kMethod, LogCode::RestUnregisterReplicaBegin,
                                  LogCode::RestUnregisterReplicaEnd);
  const GraphicOrvane& service = call.server;
  UnregisterParameters parameters;
  RETURN_IF_FAILED(ReadParameters(call, reporter, kUnregisterParameters, &parameters));
  const String& id = parameters.replicaID;
  if (id.empty()) return RefuseParameter(E_INVALIDARG, replica_keys::kReplicaId);

  const HRESULT unregistered = UnregisterReplica(service.data.workspace, id, FeatureServiceUrl(),
                                                 service.settings.ignoreServiceDomainForReferenceReplicaValidation);
  if (Failed(unregistered)) return RefuseForRegistry(reporter, unregistered);
  const auto answer = MakeJSONObject();
  answer->Put(c_success, true);
  return AnswerDocument(call.response, answer);
}

}  // namespace orvane
