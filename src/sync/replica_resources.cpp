#include "geodatabase/replicas.h"
#include "host/host_log.h"
#include "json/in_place.h"
#include "request/answers.h"
#include "request/parameters.h"
#include "request/refusals.h"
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

struct UnregisterParameters : ChangingParameters {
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
Parameters ReadParameters(const ServiceCall& call, const ServerAndRestLogReporter& reporter,
                          const ParameterTable<Parameters>& keys) {
  Parameters parameters;
  const ComPtr<IJSONObject> input = TryParseJSONInPlace(call.request.input);
  if (!input) Fail(reporter.RefuseWithStatus(400, kUnreadable));
  keys.Read(input, &parameters);
  return parameters;
}

void AnswerFailure(const ServerAndRestLogReporter& reporter, HRESULT result) {
  if (Succeeded(result)) return;
  if (result == E_NO_SUCH_REPLICA) Fail(reporter.RefuseWithText(404, TakeFailureText(result)));
  if (result == E_NOT_OWNER) Fail(reporter.RefuseWithText(401, TakeFailureText(result)));
  if (result == E_NOT_UNREGISTERED) Fail(reporter.RefuseWithCause("Unregister replica with GUID : * failed."));
  Fail(reporter.RefuseWithCause("Can't process request.", StatusOfEdit(result, 500)));
}

void IgnoreVersions(ReplicaListParameters& parameters, std::string_view method) {
  constexpr char kNone[] = "Non-Versioned Archiving data.deos not have replicaVersion. %s is ignored.";
  if (!std::exchange(parameters.replicaVersion, {}).empty()) LogWarning(method, kNone, "replicaVersion in the query");
  if (std::exchange(parameters.returnVersion, false)) LogWarning(method, kNone, "returnVersion parameter");
}

ComPtr<IJSONObject> DescribeReplica(const GraphicOrvane& service, std::string_view id) {
  Replica replica;
  const HRESULT found = FindReplica(service.data.workspace, id, &replica);
  ThrowIfFailed(found == S_FALSE ? E_NO_SUCH_REPLICA : found);
  if (!MaySynchronize(replica, FeatureServiceUrl())) Fail(E_NOT_OWNER);
  ComPtr<IJSONObject> description;
  ThrowIfFailed(WriteReplica(replica, description.Out()));
  return description;
}

}  // namespace

constinit const ParameterTable<ReplicaListParameters> kReplicaListParameters = TableOf<kListKeys>;
constinit const ParameterTable<UnregisterParameters> kUnregisterParameters = TableOf<kUnregisterKeys>;

void HandleREST_ReplicasResource(ServiceCall& call) {
  constexpr char kReplicasResource[] = "GraphicOrvane::HandleREST_ReplicasResource";
  const ServerAndRestLogReporter reporter(call, kReplicasResource);
  const OperationTimeLogger timer(kReplicasResource, kReplicasResource, LogCode::RestReplicasBegin,
                                  LogCode::RestReplicasEnd);
  GraphicOrvane& service = call.server;
  service.Meter().category = "replicas";
  ReplicaListParameters parameters = ReadParameters(call, reporter, kReplicaListParameters);
  if (!service.data.hasVersionedData) IgnoreVersions(parameters, kReplicasResource);

  ComPtr<IJSONArray> list;
  AnswerFailure(reporter, WriteReplicas(service.data.workspace, FeatureServiceUrl(), parameters.returnVersion,
                                        parameters.returnLastSyncDate, parameters.replicaVersion, list.Out()));
  AnswerDocument(call.response, list->ToText());
}

void HandleREST_ReplicaResource(ServiceCall& call) {
  constexpr char kReplicaResource[] = "GraphicOrvane::HandleREST_ReplicaResource";
  const ServerAndRestLogReporter reporter(call, kReplicaResource);
  const OperationTimeLogger timer(kReplicaResource, kReplicaResource, LogCode::RestReplicaBegin,
                                  LogCode::RestReplicaEnd);
  call.server.Meter().category = "replica";
  ComPtr<IJSONObject> description;
  AnswerFailure(reporter,
                GuardedOut(&description, [&] { return DescribeReplica(call.server, ResourceId(call, "replicas")); }));
  AnswerDocument(call.response, description);
}

void HandleREST_UnregisterReplicaOperation(ServiceCall& call) {
  constexpr char kUnregisterReplicaOperation[] = "GraphicOrvane::HandleREST_UnregisterReplicaOperation";
  const ServerAndRestLogReporter reporter(call, kUnregisterReplicaOperation);
  const OperationTimeLogger timer(kUnregisterReplicaOperation, kUnregisterReplicaOperation,
                                  LogCode::RestUnregisterReplicaBegin, LogCode::RestUnregisterReplicaEnd);
  const GraphicOrvane& service = call.server;
  const String id = ReadParameters(call, reporter, kUnregisterParameters).replicaID;
  if (id.empty()) Fail(RefuseParameter(E_INVALIDARG, replica_keys::kReplicaId));

  AnswerFailure(reporter, UnregisterReplica(service.data.workspace, id, FeatureServiceUrl(),
                                            service.settings.ignoreServiceDomainForReferenceReplicaValidation));
  const auto answer = MakeJSONObject();
  answer->Put(c_success, true);
  AnswerDocument(call.response, answer);
}

}  // namespace orvane
