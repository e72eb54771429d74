/*
 * Sets up the layers that control others, such as topologies, parcel fabrics and networks, in two
 * passes. First each such map layer is opened and entered in `service.layers.controllers` under
 * its id. Once they are all there, the second pass goes through them kind by kind, adds their
 * system layers, ties them to their member layers and decides which are admitted. Refusals gather
 * in one list that all kinds share, and the refused layers are removed only at the end.
 */
#include "controllers/admission.h"
#include "host/environment.h"
#include "map/controller_types.h"
#include "service/start/steps.h"

namespace orvane {
namespace {

constexpr char kDoControllerLayerSpecificInitializations[] = "GraphicOrvane::DoControllerLayerSpecificInitializations";

const char* NotFoundText(ClassRole role, bool isTrace) {
  // Relies on the order of ClassRole: roles from DiagramEdges on share this text for both types of
  // network, so the position of a new role matters.
  if (role >= ClassRole::DiagramEdges) return "System table not found in MapServer for Layer: %s.";
  return isTrace ? "Associations table not found in MapServer." : "System table not found in MapServer: %s.";
}

// The dirty objects have their id, but are not served.
void AddSystemLayer(GraphicOrvane& service, OrvaneControllerLayer& network, const ControllerClass& member,
                    WorkspaceCheck check) {
  const int32_t id = SystemServiceId(member.role);
  const std::string_view name = SystemLayerName(member.role);
  const bool isTrace = network.kind->type == DatasetType::TraceNetwork;
  const ComPtr<IMapLayer> mapLayer = service.map.server->GetLayer(id);
  if (!mapLayer) {
    Fail(LogAndRefuse(E_FAIL, network.kind->completeMethod, NotFoundText(member.role, isTrace), name));
  }
  const bool isTable = mapLayer->Info().isTable;
  if (member.role != ClassRole::DirtyObjects) {
    AddLayerOrTable(service, mapLayer, isTable ? OrvaneLayerType::Table : OrvaneLayerType::FeatureLayer, check);
  }
  // Recorded for the dirty objects too, and only after adding the layer has succeeded.
  network.layerIds[member.classId] = id;
  if (!isTable) {
    LogTrace(isTrace ? "GraphicOrvane::AddTNSystemLayer" : "GraphicOrvane::AddUNSystemLayer",
             "Added System Layer: %s with TableId: %d.", name, id);
  } else if (isTrace) {
    LogTrace("GraphicOrvane::AddTNAssociationsTable", "Added Associations System table with TableId: %d.", id);
  } else {
    LogTrace("GraphicOrvane::AddUNSystemTable", "Added System table: %s with TableId: %d.", name, id);
  }
}

// `several` also requires `include`: with `supportsMultipleTopologyLayers` true but
// `includeTopologyLayer` false, both come out false.
TopologyPolicy PolicyOf(const ServiceSettings& settings) {
  return {.include = settings.includeTopologyLayer,
          .several = settings.includeTopologyLayer && settings.supportsMultipleTopologyLayers,
          .leaveOutRefused = settings.leaveOutRefusedTopologies,
          .isFederated = CurrentDeployment().federated};
}

// False when the service cannot start with what is refused.
bool CompleteKind(GraphicOrvane& service, DatasetType type, WorkspaceCheck check, ControllerLayerErrorList& refused) {
  ControllerLayers& controllers = service.layers.controllers;
  const DataLayers& layers = service.layers.GetDataObjectTables();
  const TopologyPolicy policy = PolicyOf(service.settings);
  for (auto& [id, controller] : controllers) {
    if (controller.kind->type != type) continue;
    // A fabric that is not admitted gets no system layers, yet does not make this function return
    // false. The service can start without it.
    if (type == DatasetType::ParcelFabric && !AdmitFabric(controller, controllers, policy, refused)) continue;
    for (const ControllerClass& member : controller.classes) {
      // The id 0 marks a role without a system layer.
      if (SystemServiceId(member.role) != 0) AddSystemLayer(service, controller, member, check);
    }
    FindMemberLayers(controller, layers);
  }
  // Topologies are judged together, after the loop has found the members of each. The other kinds
  // report failure only by an exception.
  return type != DatasetType::Topology || AdmitTopologies(controllers, layers, policy, refused);
}

// Gives the reasons, one after the other.
String RemoveRefused(OrvaneLayers& layers, const ControllerLayerErrorList& refused, int32_t level) {
  std::vector<String> reasons;
  for (const auto& [id, refusals] : refused) {
    for (const LayerRefusal& refusal : refusals) {
      LogMessage(level, kDoControllerLayerSpecificInitializations, refusal.logCode, Msg::LayerDeleted, id,
                 refusal.text);
      // Every refusal is logged, but only those of controllers become reasons. The layer must
      // still be registered for this test, so RemoveLayer follows after its last refusal.
      if (layers.controllers.contains(id)) reasons.push_back(refusal.text);
    }
    layers.RemoveLayer(id);
  }
  return Join(reasons, " ");
}

}  // namespace

void InitializeControllerLayer(GraphicOrvane& service, IMapLayer* mapLayer) {
  // Dereferenced without a check: the caller must pass only layers whose type shows a controller.
  const ControllerKind& kind = *FindControllerKind(ControllerShownBy(mapLayer->Info().type));
  // `onlyOne` is both the condition and the message: where it is set, a second layer of that kind
  // ends the start with E_FAIL.
  if (kind.onlyOne && service.layers.LookupControllerLayer(kind.type)) Fail(E_FAIL, kind.onlyOne);
  const int32_t id = mapLayer->Info().id;
  try {
    service.layers.controllers.emplace(id, OpenControllerLayer(mapLayer));
  } catch (const HResultError& error) {
    // Keeps the original code and adds the layer's id to the text.
    Fail(error.code, kind.notAdded.With(id, error.text));
  }
  LogTrace(kind.makeMethod, "Initialization of Layer: %s succeeded.", mapLayer->Info().name);
}

void DoControllerLayerSpecificInitializations(GraphicOrvane& service, WorkspaceCheck check) {
  LogTrace(kDoControllerLayerSpecificInitializations, "Starting Controller Layer Specific Initialization.");
  ControllerLayerErrorList refused;
  bool hasFailed = false;
  String reasons;
  for (const ControllerKind& kind : ControllerKinds()) {
    if (!service.layers.LookupControllerLayer(kind.type)) continue;
    LogTrace(kDoControllerLayerSpecificInitializations, "Starting %s Specific Initialization.", kind.word);
    // Guarded turns an exception into a code, so one failing kind does not keep the others from
    // being completed and their reasons from being collected.
    const HRESULT completed = Guarded([&] { return CompleteKind(service, kind.type, check, refused) ? S_OK : E_FAIL; });
    LogTrace(kDoControllerLayerSpecificInitializations, "%s Specific Initialization %s.", kind.word,
             Failed(completed) ? "failed" : "is done");
    hasFailed |= Failed(completed);
    // The error information is taken after every kind, also a successful one, but its description
    // is used only after a failure.
    if (const std::optional<ErrorInfo> info = TakeErrorInfo(); info && Failed(completed))
      reasons += info->description + " ";
  }
  // Runs after all kinds, so each still found the refused layers in place. If only a fabric was
  // refused, `hasFailed` is false: the layer is logged as degraded and removed, and the start goes
  // on.
  reasons += RemoveRefused(service.layers, refused, hasFailed ? kLogFailure : kLogDegraded);
  LogTrace(kDoControllerLayerSpecificInitializations, "Controller Layer Specific Initialization is done.");
  if (hasFailed) {
    LogError("GraphicOrvane::Connect2", "Controller layer Specific Initializations failed.");
    Fail(E_FAIL, Trim(reasons));
  }
  LogTrace("GraphicOrvane::Connect2", "Controller layer Specific Initializations are done.");
}

}  // namespace orvane
