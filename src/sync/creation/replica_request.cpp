#include "sync/creation/replica_request.h"

#include "base/caller.h"
#include "geodatabase/following.h"
#include "geometry/encoding.h"
#include "host/host_log.h"
#include "service/graphic_orvane.h"
#include "sync/creation/controllers.h"
#include "sync/creation/datasets.h"
#include "sync/creation/replica_version.h"
#include "sync/sync_permissions.h"

namespace orvane {
namespace {

// Clients know the refusals of the two kinds of replica by their own words.
struct Wording {
  const char *method, *badInputReference, *badReplicaReference, *badDatasets;
};

constexpr Wording kOfSyncReplica = {"GraphicOrvane::CreateSyncReplicaREST", "Failed to create inSR from input JSON.",
                                    "Failed to create replicaSR from input JSON.",
                                    "Failed to create table descriptions from input. %s"};
constexpr Wording kOfExtractOrTraditional = {
    "GraphicOrvane::PrepareGPReplicaDescription", "Failed to create spatial reference from input JSON",
    "Failed to create replicaSR from input JSON", "Failed to create table descriptions from input JSON. %s"};

constexpr char kInputReference[] = "inSR";

// `otherwise` for none and for the unknown one.
ComPtr<ISpatialReference> ReadReplicaSpatialReference(const ReplicaRequest& request, std::string_view key,
                                                      std::string_view refusal) {
  IJSONObject* const input = request.parameters.input;
  ComPtr<ISpatialReference> reference;
  const auto read = [&] { return ReadReference(input->GetVariant(key)); };
  if (IsGiven(input, key) && Failed(GuardedOut(&reference, read))) Fail(E_INVALIDARG, refusal);
  return IsUsable(reference) ? reference : request.call.server.info.spatialReference;
}

ComPtr<IGeometry> ReadArea(const ReplicaRequest& request, const Wording& wording, ISpatialReference* inputReference) {
  const ZRNSyncRESTParameters& parameters = request.parameters;
  const bool isOptional =
      parameters.syncModel == SyncModel::None || request.call.server.layers.GetGraphicFeatureLayers().empty();
  if (isOptional && !IsGiven(parameters.input, c_geometry)) return nullptr;

  Shape shape;
  try {
    shape = ReadShapeParameter(parameters.input, c_geometry, parameters.geometryType);
  } catch (const HResultError&) {
    const bool isMissing = !IsGiven(parameters.input, c_geometry);
    Fail(E_INVALIDARG,
         Format("Failed to parse geometry from input JSON%s", isMissing ? ": 'geometry' is missing." : ""));
  }
  const bool hasInputReference = IsGiven(parameters.input, kInputReference);
  if (IsUsable(shape.reference)) {
    LogTrace(wording.method, "Geometry has spatial reference.%s",
             hasInputReference ? " The provided value of the parameter inSR is being ignored." : "");
  } else {
    LogTrace(wording.method, "Geometry does not have Spatial Reference. Using %s",
             hasInputReference ? "the value of the parameter inSR." : "the service' spatial reference.");
    shape.reference = inputReference;
  }
  return MakeGeometry(std::move(shape));
}

// The word of a query, which others pass over in any case: here the copy would be in another reference.
void CheckOutSR(IJSONObject* input, ISpatialReference* ofCopy) {
  for (const JSONMember& member : input->Members()) {
    if (!EqualAsciiNoCase(member.key, c_outSR) || !IsGiven(input, member.key)) continue;
    ComPtr<ISpatialReference> asked;
    const auto read = [&] { return ReadReference(input->GetVariant(member.key)); };
    if (!Readable(GuardedOut(&asked, read)) || !SameReference(asked, ofCopy))
      Fail(E_INVALIDARG, "'outSR' is not known here: 'replicaSR' has the reference of the copy.");
  }
}

void ReadPlace(const ReplicaRequest& request, const Wording& wording, ReplicaDescription& description) {
  const GraphicOrvane& service = request.call.server;
  if (!service.info.spatialReference && !service.layers.GetGraphicFeatureLayers().empty()) {
    Fail(E_INVALIDARG, "Failed to create replica. Spatial reference is needed.");
  }
  const auto ofInput = ReadReplicaSpatialReference(request, kInputReference, wording.badInputReference);
  description.area = ReadArea(request, wording, ofInput);
  description.reference = ReadReplicaSpatialReference(request, "replicaSR", wording.badReplicaReference);
  if (!IsUsable(description.reference)) description.reference = nullptr;
  // KML knows no other, and the request's datum transformations are chosen by where they lead.
  if (request.parameters.dataFormat == SyncDataFormat::KML) description.reference = FindReference(kWgs84);
  if (description.reference) CheckOutSR(request.parameters.input, description.reference);
}

HRESULT RefuseVersion(const ServerAndRestLogReporter& reporter, HRESULT failure) {
  return reporter.RefuseWithText(failure == E_NO_PERMISSION ? 403 : 400, TakeFailureText(failure));
}

}  // namespace

bool ReplicaRequest::WantsJob() const { return parameters.async == true && !call.server.inProcess; }

ReplicaPlan PlanReplica(const ReplicaRequest& request) {
  const GraphicOrvane& service = request.call.server;
  const ZRNSyncRESTParameters& parameters = request.parameters;
  const bool isSyncReplica = parameters.syncModel != SyncModel::None && !service.data.hasTraditionalVersionedData;
  const Wording& wording = isSyncReplica ? kOfSyncReplica : kOfExtractOrTraditional;

  ReplicaPlan plan;
  ReplicaDescription& description = plan.description;
  description.transformations = parameters.datumTransformations;
  description.direction = request.direction;
  description.target = parameters.targetType;
  description.data = request.data;
  description.serviceUrl = FeatureServiceUrl();
  description.user = CurrentCaller().user;
  plan.options.model = parameters.syncModel;
  ReadPlace(request, wording, description);

  const HRESULT chosen = GuardedOut(
      &plan.layerIds, [&] { return GenerateDatasetsForReplication(service, parameters, description, plan.options); });
  if (Failed(chosen)) {
    const String reason = TakeFailureText(chosen);
    // What is missing may only be away.
    CheckAllIsWhole(service.data.workspace);
    Fail(chosen, Format(wording.badDatasets, reason));
  }
  if (plan.layerIds.empty()) {
    Fail(request.reporter.RefuseWithText(
        400, "Failed to create replica. Input layer list is empty.",
        {.details = {"The service has none of these layers, or they come only with one of the syncDataOptions."}}));
  }
  SetupSyncGeoTransformations(service, description);
  TakeWholeParcels(service, description);
  return plan;
}

void SetDefaultReplicaName(ReplicaRequest& request) {
  String& name = request.parameters.replicaName;
  const bool isReserved = EqualNoCase(name, c_reservedReplicaPrefix);
  if (request.parameters.replicaNameGiven && !isReserved) return;
  const char* prefix = isReserved ? c_reservedReplicaPrefix : c_defaultReplicaPrefix;
  if (!Readable(UniqueReplicaName(request.call.server.data.workspace, prefix, &name))) name = prefix;
  LogTrace(kOfSyncReplica.method, "Replica Name is missing in the user input. Generated a unique replica name: '%s'.",
           name);
}

String PrepareVersion(const ReplicaRequest& request, ReplicaSteps& steps) {
  ReplicaVersion version;
  const HRESULT found =
      GuardedOut(&version, [&] { return GetVersionNameForReplica(request.call.server, request.direction); });
  if (Failed(found)) Fail(RefuseVersion(request.reporter, found));
  if (version.isWanted) {
    steps.makeVersion = [&request](IWorkspace* parent, Moment generation, String* name) {
      const HRESULT made =
          GuardedOut(name, [&] { return CreateReplicaVersion(request.call.server, parent, generation); });
      return Failed(made) ? RefuseVersion(request.reporter, made) : S_OK;
    };
  }
  return version.source;
}

RegistrationGuard::RegistrationGuard(const GraphicOrvane& service, String replicaId)
    : m_service(service), m_replicaId(std::move(replicaId)) {}

RegistrationGuard::~RegistrationGuard() {
  if (m_replicaId.empty()) return;
  const HRESULT undone =
      Guarded([&] { return UnregisterReplica(m_service.data.workspace, m_replicaId, FeatureServiceUrl(), true); });
  if (Failed(undone)) Ignore(LogFailure(undone, "GraphicOrvane::UnregisterReplica"));
  ClearErrorInfo();
}

}  // namespace orvane
