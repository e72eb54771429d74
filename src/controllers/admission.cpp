/*
 * Checks the topologies and parcel fabrics of a service against its layers and its policy, and
 * collects the reasons against them under their layer ids. AdmitTopologies makes an Inspection for
 * each topology that the policy includes; its constructor gathers the faults, and the policy
 * decides which of them are reported. AdmitFabric passes over topologies that are already in the
 * list of refusals, so it has to run after AdmitTopologies and with the same list.
 */
#include "controllers/admission.h"

#include "layer/versioning.h"
#include "networks/topology.h"

namespace orvane {
namespace {

// The log codes of these messages follow their ids.
constexpr int32_t kLogCodeOffset = 10004;

// A message with the id 5 would get the log code 10009.
LayerRefusal RefusalOf(Msg message, const auto&... arguments) {
  return {static_cast<int32_t>(message) + kLogCodeOffset, Message(message, arguments...)};
}

String LabelOf(const GraphicFeatureLayer& layer) { return Format("[%ld]%s", layer.id, layer.name); }

// Empty when clients can see and set it.
String WhySubtypeFieldIsUnusable(const GraphicFeatureLayer& layer) {
  const TableInfoPtr info = layer.source.table->Info();
  // A negative index means that the table has no subtype field, so there is nothing to object to.
  if (info->subtypeField < 0) return {};
  const MapFields* fields = layer.source.mapLayer->GetFields();
  if (!fields) return Message(Msg::MapFieldsMissing);
  // The index belongs to the table, whose fields may differ from those of the map layer, so the
  // field is looked up by name.
  const MapField* field = fields->FindAny(info->fields[info->subtypeField].name);
  if (!field) return Message(Msg::SubtypeFieldMissing);
  std::vector<String> reasons;
  if (!field->visible) reasons.push_back(Message(Msg::FieldNotVisible));
  if (!field->editable) reasons.push_back(Message(Msg::FieldNotEditable));
  return Join(reasons, ", ");
}

// Looks at one topology.
class Inspection {
 public:
  // The whole inspection happens here. Faults of single layers go straight to `faults`, while
  // those that are reported as one list per topology wait in `m_lists` until AddListedFaults is
  // called.
  Inspection(const OrvaneControllerLayer& topology, const DataLayers& layers) : m_topology(topology), m_layers(layers) {
    for (const ControllerClass& member : topology.classes) {
      SublayerType(member.role) > 0 ? InspectSublayer(member) : InspectClass(member);
    }
  }

  // What is wrong with single layers.
  std::vector<LayerRefusal> faults;
  std::vector<const GraphicFeatureLayer*> sublayers;

  // Makes one refusal per message, with its items joined by commas. `m_lists` is not emptied, so a
  // second call would repeat them.
  void AddListedFaults() {
    for (const auto& [message, items] : m_lists)
      faults.push_back(RefusalOf(message, m_topology.Label(), Join(items, ", ")));
  }

 private:
  std::vector<const GraphicFeatureLayer*> LayersOf(const ControllerClass& member) const {
    std::vector<const GraphicFeatureLayer*> found;
    for (const auto& [id, layer] : m_layers) {
      if (layer->source.table->Id() == member.classId) found.push_back(layer);
    }
    return found;
  }

  void InspectSublayer(const ControllerClass& member) {
    // The size before the loop shows afterwards whether this member added a sublayer of its own.
    const size_t before = sublayers.size();
    for (const GraphicFeatureLayer* layer : LayersOf(member)) {
      // The same class may also be shown elsewhere in the map; only a layer directly below this
      // topology counts as its sublayer.
      if (layer->source.mapLayer->Info().parentId != m_topology.id) continue;
      sublayers.push_back(layer);
      if (!IsBranched(*layer)) m_lists[Msg::TopologySublayersNotBranchVersioned].push_back(std::to_string(layer->id));
    }
    if (sublayers.size() == before)
      m_lists[Msg::TopologySublayersMissing].push_back(SublayerName(SublayerType(member.role)));
  }

  // A class must be shown by exactly one layer. None or several end the inspection of this class,
  // because the later tests need a single layer to look at. Several are listed with their ids, as
  // in "Parcels{3, 7}".
  void InspectClass(const ControllerClass& member) {
    const std::vector<const GraphicFeatureLayer*> found = LayersOf(member);
    if (found.empty()) return m_lists[Msg::TopologyClassesMissing].push_back(member.name);
    if (found.size() > 1) {
      std::vector<String> ids;
      for (const GraphicFeatureLayer* layer : found) ids.push_back(std::to_string(layer->id));
      return m_lists[Msg::TopologyClassesReferencedTwice].push_back(Format("%s{%s}", member.name, Join(ids, ", ")));
    }
    const GraphicFeatureLayer& layer = *found.front();
    if (!IsBranched(layer)) m_lists[Msg::TopologyClassesNotBranchVersioned].push_back(std::to_string(layer.id));
    if (const String reason = WhySubtypeFieldIsUnusable(layer); !reason.empty()) {
      faults.push_back(RefusalOf(Msg::TopologySubtypeFieldUnusable, m_topology.Label(), LabelOf(layer), reason));
    }
    // A definition expression hides rows from clients, so they would not see the class whole.
    if (!layer.source.definitionExpression.empty()) {
      faults.push_back(RefusalOf(Msg::TopologyClassHasQuery, m_topology.Label(), LabelOf(layer)));
    }
  }

  const OrvaneControllerLayer& m_topology;
  const DataLayers& m_layers;
  std::map<Msg, std::vector<String>> m_lists;
};

}  // namespace

bool AdmitTopologies(const ControllerLayers& controllers, const DataLayers& layers, const TopologyPolicy& policy,
                     ControllerLayerErrorList& refused) {
  bool hasAdmitted = false, hasFailed = false;
  for (const auto& [id, topology] : controllers) {
    if (topology.kind->type != DatasetType::Topology) continue;
    if (!policy.include) {
      refused[id].push_back(RefusalOf(Msg::TopologyNotIncluded, topology.Label()));
      continue;
    }
    Inspection inspection(topology, layers);
    // A topology that lacks federation, or is one too many, goes for that reason, so the listed
    // faults are not added to it. Those of single layers are in `faults` already and are reported
    // with it.
    if (!policy.isFederated) {
      inspection.faults.push_back(RefusalOf(Msg::TopologyNeedsFederation, topology.Label()));
    } else if (hasAdmitted && !policy.several) {
      inspection.faults.push_back(RefusalOf(Msg::TopologyExtra, topology.Label()));
    } else {
      inspection.AddListedFaults();
    }
    // Only a topology without faults takes the single place. If the first is refused, the next can
    // still be admitted.
    hasAdmitted |= inspection.faults.empty();
    if (inspection.faults.empty()) continue;
    refused[id] = std::move(inspection.faults);
    // Faults are recorded even for a topology that is left out, but they neither fail the service
    // nor touch its sublayers.
    if (policy.leaveOutRefused) continue;
    hasFailed = true;
    // The sublayers are of no use without their topology, so each gets a refusal under its own id
    // that names the topology.
    for (const GraphicFeatureLayer* sublayer : inspection.sublayers) {
      refused[sublayer->id].push_back(RefusalOf(Msg::TopologySublayerRefused, LabelOf(*sublayer), topology.Label()));
    }
  }
  return !hasFailed;
}

bool AdmitFabric(OrvaneControllerLayer& fabric, const ControllerLayers& controllers, const TopologyPolicy& policy,
                 ControllerLayerErrorList& refused) {
  ComPtr<ITopology> own;
  const HRESULT opened = GuardedOut(&own, [&] { return fabric.dataset->GetTopology(); });
  // A fabric without a topology is refused like one whose topology cannot be opened. The error
  // info is taken at once, before another call can replace it.
  if (Failed(opened) || !own) {
    const String reason = ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo()));
    refused[fabric.id].push_back(RefusalOf(Msg::ParcelTopologyMissing, fabric.Label(), reason));
    return false;
  }
  bool hasAnother = false;
  for (const auto& [id, layer] : controllers) {
    if (layer.kind->type != DatasetType::Topology || refused.contains(id)) continue;
    hasAnother = true;
    // Sets the layer id as a side effect, whatever the policy says about several topologies.
    if (layer.dataset->IsSame(own)) fabric.topologyLayerId = id;
  }
  // Passes when the service has no admitted topology, when one of them is the fabric's own, or
  // when several are allowed. What remains is a service whose one place is taken by a topology
  // foreign to the fabric.
  if (!hasAnother || fabric.topologyLayerId >= 0 || policy.several) return true;
  refused[fabric.id].push_back(RefusalOf(Msg::ParcelTopologyExtra, fabric.Label()));
  return false;
}

}  // namespace orvane
