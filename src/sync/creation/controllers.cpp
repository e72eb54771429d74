/*
 * Decides which utility networks, parcel fabrics and topologies go into a replica, and which
 * layers and classes go with them. The choice rests on the SyncDataOptions bits and on the role
 * that a class has in its controller. Controllers must be recorded in the description before
 * AddUtilityNetworkDatasets runs, since it looks there to see whether the network was taken.
 * TakeWholeParcels in turn works on the datasets already described and changes the areas from
 * which their rows are chosen.
 */
#include "sync/creation/controllers.h"

#include <algorithm>

#include "map/analyses.h"
#include "networks/network.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

using enum ClassRole;
using enum SyncDataOptions::Bit;

constexpr char kGenerateControllerDatasets[] = "GraphicOrvane::GenerateDatasetsForReplication";

const OrvaneControllerLayer* NetworkOf(const GraphicOrvane& service) {
  return service.layers.LookupControllerLayer(DatasetType::UtilityNetwork);
}

// Errors and dirty areas: CheckSystemTableSyncOption leaves those of a network out, while
// AddLayersOfControllers brings those of a topology along with its fabric.
bool IsFinding(ClassRole role) { return IsErrorRole(role) || role == DirtyAreas; }
bool IsTableOfSubset(ClassRole role) { return role == Associations || role == Subnetworks || role == Rules; }
bool HoldsFeatures(ClassRole role) {
  return role == PlainMember || role == SystemJunctions || role == ServiceTerritory;
}

// By ascending id.
template <class Test>
std::vector<const GraphicFeatureLayer*> LayersOf(const GraphicOrvane& service, const OrvaneControllerLayer& controller,
                                                 const Test& isWanted) {
  std::vector<const GraphicFeatureLayer*> found;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    // None marks a class that does not belong to this controller.
    const ClassRole role = controller.dataset->RoleOf(layer->source.table->Id());
    if (role != None && isWanted(role)) found.push_back(layer);
  }
  return found;
}

// 0 when the dataset stands in no feature dataset.
int32_t FeatureDatasetOf(const OrvaneControllerLayer& layer) {
  const ComPtr<IFeatureDataset> parent = layer.dataset->GetParent();
  return parent ? parent->Id() : 0;
}

bool GoesWithFabric(const OrvaneControllerLayer& layer, const OrvaneControllerLayer& fabric) {
  if (layer.kind->type != DatasetType::Topology) return false;
  const int32_t parent = FeatureDatasetOf(fabric);
  // The test for 0 keeps a fabric and a topology that both lack a feature dataset from passing as
  // neighbours.
  return layer.id == fabric.topologyLayerId || (parent != 0 && FeatureDatasetOf(layer) == parent);
}

void CheckSyncVersion(const OrvaneControllerLayer& network) {
  if (query<INetwork>(network.dataset)->SchemaGeneration() >= kSyncGeneration) return;
  Fail(LogAndRefuse(E_FAIL, kGenerateControllerDatasets, Msg::NetworkTooOldForSync, kSyncGeneration));
}

// False when the options leave it out.
bool AdmitNetwork(const OrvaneControllerLayer& network, SyncDataOptions data, SyncDataFormat format) {
  // Comes before the options, so a network that is too old is refused even where they would leave
  // it out.
  CheckSyncVersion(network);
  // Without the whole network, the subset option alone decides, and the conditions below on
  // territory and format do not apply.
  if (!data.Has(UtilityNetwork)) return data.Has(UtilityNetworkSubset);
  if (data.Has(UtilityNetworkSubset))
    Fail(LogAndRefuse(E_FAIL, kGenerateControllerDatasets, Msg::WholeNetworkAndSubset));
  if (network.LayerOf(ServiceTerritory) < 0) {
    Fail(LogAndRefuse(E_FAIL, kGenerateControllerDatasets,
                      "Sync data option for utility network is set without a published service territory layer."));
  }
  if (format != SyncDataFormat::SqLite) {
    Fail(LogAndRefuse(E_FAIL, kGenerateControllerDatasets,
                      "Sync data option for utility network is set but data format is not sqlite."));
  }
  return true;
}

bool AdmitController(const OrvaneControllerLayer& layer, SyncDataOptions data, SyncDataFormat format) {
  const DatasetType type = layer.kind->type;
  if (type == DatasetType::UtilityNetwork) return AdmitNetwork(layer, data, format);
  // Other types are refused outright; a fabric or topology that the options do not include is
  // merely dropped, with a line in the log.
  if (type != DatasetType::ParcelFabric && type != DatasetType::Topology) {
    Fail(LogAndRefuse(E_FAIL, kGenerateControllerDatasets, "Layer %d is not part of the service.", layer.id));
  }
  if (data.Has(ParcelFabricAndTopology)) return true;
  LogTrace(kGenerateControllerDatasets,
           "Dropping %s Layer: %d, as syncDataOption to include Parcel Fabrics is not set.",
           type == DatasetType::Topology ? "Topology" : "Parcel", layer.id);
  return false;
}

bool HoldsRole(const GraphicOrvane& service, const ReplicaDataset& dataset, std::initializer_list<ClassRole> roles) {
  const GraphicFeatureLayer* layer = service.layers.GetLayer(dataset.layerId);
  // The attachment flag has to be tested, because the role is looked up by layer id and would
  // otherwise hold for the layer's attachment table too.
  return layer && !dataset.isAttachmentTable && std::ranges::count(roles, layer->membership.role) > 0;
}

// Of the rows that are taken of these classes.
Envelope ExtentOf(const GraphicOrvane& service, const ReplicaDescription& description,
                  std::initializer_list<ClassRole> roles) {
  std::vector<QueryFilter> filters;
  ThrowIfFailed(ChooseReplicaRows(service.data.workspace, description, &filters));
  Envelope extent;
  // filters[i] belongs to description.datasets[i]; the two lists must keep the same order.
  for (size_t i = 0; i < filters.size(); ++i) {
    const ReplicaDataset& dataset = description.datasets[i];
    if (!HoldsRole(service, dataset, roles)) continue;
    extent.Union(MeasureExtent(service.layers.GetLayer(dataset.layerId)->source.table, std::move(filters[i])));
  }
  return extent;
}

// Replaces the area of these datasets by the rectangle `area`; the other datasets keep theirs.
void TakeFrom(const GraphicOrvane& service, std::initializer_list<ClassRole> roles, const Envelope& area,
              ReplicaDescription& description) {
  for (ReplicaDataset& dataset : description.datasets) {
    if (HoldsRole(service, dataset, roles)) dataset.area = MakeGeometry(PolygonShape(area));
  }
}

}  // namespace

// Widens the areas so that the parcels taken are complete with their lines and points. If the
// polygons taken reach from x 0 to 100, lines and connections are taken from that extent; if one
// of those lines runs on to 120, points are taken from 0 to 120. The datasets must be in the
// description beforehand.
void TakeWholeParcels(const GraphicOrvane& service, ReplicaDescription& description) {
  if (!description.area || !description.data.Has(ParcelFabricAndTopology)) return;
  const Envelope parcels = ExtentOf(service, description, {ParcelPolygons});
  // No parcel is taken, so the areas stay as they were.
  if (parcels.IsEmpty()) return;
  const auto lines = {ParcelLines, Connections};
  // Must precede the second ExtentOf, which measures the lines chosen by this new area and not by
  // the old one.
  TakeFrom(service, lines, parcels, description);
  // A line may go on to a corner outside.
  Envelope corners = ExtentOf(service, description, lines);
  // Keeps the points of the parcels even when no line was taken.
  corners.Union(parcels);
  TakeFrom(service, {ParcelPoints}, corners, description);
}

// Extends `layerIds` in place, without doubling an id. A controller brings its layers only if its
// own id is listed and its option is set.
void AddLayersOfControllers(const GraphicOrvane& service, SyncDataOptions data, std::vector<int32_t>& layerIds) {
  const auto isListed = [&](int32_t id) { return std::ranges::count(layerIds, id) > 0; };
  const auto add = [&](int32_t id) {
    if (!isListed(id)) layerIds.push_back(id);
  };
  const auto addLayers = [&](const OrvaneControllerLayer& controller, bool (*isWanted)(ClassRole)) {
    for (const GraphicFeatureLayer* layer : LayersOf(service, controller, isWanted)) add(layer->id);
  };

  const OrvaneControllerLayer* fabric = service.layers.LookupControllerLayer(DatasetType::ParcelFabric);
  if (fabric && data.Has(ParcelFabricAndTopology) && isListed(fabric->id)) {
    // The fabric brings every class that has a role in it, while a topology below brings only its
    // findings.
    addLayers(*fabric, [](ClassRole) { return true; });
    for (const auto& [id, topology] : service.layers.controllers) {
      if (!GoesWithFabric(topology, *fabric)) continue;
      add(id);
      addLayers(topology, IsFinding);
    }
  }
  const OrvaneControllerLayer* network = NetworkOf(service);
  // Only the layers with features are added here; the system tables come in through
  // AddUtilityNetworkDatasets.
  if (network && data.Has(UtilityNetwork) && isListed(network->id)) addLayers(*network, HoldsFeatures);
}

void AddControllerReplicaDataset(const OrvaneControllerLayer& layer, SyncDataFormat format,
                                 ReplicaDescription& description) {
  // Admission is tested before the search for a duplicate, so its refusals are raised for a
  // controller that is already recorded too.
  if (!AdmitController(layer, description.data, format) ||
      std::ranges::count(description.controllers, layer.id, &Controller::layerId) > 0) {
    return;
  }
  description.controllers.push_back({.layerId = layer.id, .type = layer.kind->type, .name = layer.dataset->Name()});
}

// True takes the layer, false leaves it out silently, and anything else is refused. Layers outside
// the network and those with features are taken; dirty areas are left out; an associations table
// is taken with the subset option and refused without it.
bool CheckSystemTableSyncOption(const GraphicOrvane& service, const GraphicFeatureLayer& layer, SyncDataOptions data) {
  const OrvaneControllerLayer* network = NetworkOf(service);
  const ClassRole role = network ? network->dataset->RoleOf(layer.source.table->Id()) : None;
  if (role == None || HoldsFeatures(role)) return true;
  CheckSyncVersion(*network);
  if (IsFinding(role)) return false;
  if (IsTableOfSubset(role) && data.Has(UtilityNetworkSubset)) return true;
  Fail(LogAndRefuse(E_FAIL, kGenerateControllerDatasets, Msg::LayerNotInSyncDataOptions, layer.name, layer.id));
}

void AddUtilityNetworkDatasets(const GraphicOrvane& service, ReplicaDatasets& datasets,
                               ReplicaDescription& description) {
  const OrvaneControllerLayer* network = NetworkOf(service);
  if (!network) return;
  // `taken` points into description.controllers, so nothing may be added to that list while the
  // loop below uses it.
  const auto taken = std::ranges::find(description.controllers, network->id, &Controller::layerId);
  const bool isTaken = taken != description.controllers.end();
  const bool isWhole = isTaken && description.data.Has(UtilityNetwork);
  if (!isWhole && !description.data.Has(UtilityNetworkSubset | UtilityNetworkSystemTables)) return;
  CheckSyncVersion(*network);

  for (const ControllerClass& member : network->classes) {
    const GraphicFeatureLayer* layer = service.layers.GetLayer(network->LayerOfClass(member.classId));
    // Classes without a layer in the service are passed over, as are those that the request has
    // already brought in.
    if (!layer || datasets.Has(member.classId)) continue;
    // The whole network takes every class that holds no features, findings included; otherwise
    // only associations, subnetworks and rules are taken.
    if (!HoldsFeatures(member.role) && (isWhole || IsTableOfSubset(member.role))) {
      datasets.AddReplicaDataset(*layer, {.useGeometry = !layer->IsTable()});
    } else if (HoldsFeatures(member.role) && isTaken) {
      // A feature class that was not asked for is recorded with its published fields but no rows,
      // so a network with classes A and B of which only A is in `datasets` gets B as an empty
      // class.
      ReplicaDataset empty{.layerId = layer->id, .datasetName = member.name};
      for (const Field& field : layer->fields.published) empty.fields.push_back(field.name);
      taken->emptyClasses.push_back(std::move(empty));
    }
  }
}

}  // namespace orvane
