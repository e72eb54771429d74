/*
 * Describes the kinds of controller datasets in one table and links each controller layer to the
 * layers that show its classes. OpenControllerLayer finds the kind by the type of the dataset and
 * reads the classes. FindMemberLayers then fills `layerIds`, and has to run before LayerOf or
 * LayerOfClass can find anything. Both give -1 for what has no layer.
 */
#include "controllers/controller_layer.h"

#include <algorithm>

#include "layer/membership.h"

namespace orvane {
namespace {

using enum ClassRole;

// Each row pairs a key with the role of a class. LayerOf turns such a role into a layer id.
constexpr RoleKey kUtilityNetworkKeys[] = {
    {c_dirtyAreasLayerId, DirtyAreas},
    {c_lineErrorsLayerId, LineErrors, true},
    {c_pointErrorsLayerId, PointErrors, true},
    {c_polygonErrorsLayerId, PolygonErrors, true},
    {c_associationsTableId, Associations},
    {"subnetworksTableId", Subnetworks},
    {"rulesTableId", Rules},
    {c_diagramEdgeLayerId, DiagramEdges},
    {c_diagramJunctionLayerId, DiagramJunctions},
    {c_diagramContainerLayerId, DiagramContainers},
    {c_temporaryDiagramEdgeLayerId, TemporaryDiagramEdges},
    {c_temporaryDiagramJunctionLayerId, TemporaryDiagramJunctions},
    {c_temporaryDiagramContainerLayerId, TemporaryDiagramContainers},
    {"dirtyObjectsTableId", DirtyObjects, true},
};

// Unlike a utility network, this kind has no rows for polygon errors, subnetworks, rules or dirty
// objects, but has one for system junctions.
constexpr RoleKey kTraceNetworkKeys[] = {
    {c_dirtyAreasLayerId, DirtyAreas},
    {c_lineErrorsLayerId, LineErrors},
    {c_pointErrorsLayerId, PointErrors},
    {c_systemJunctionLayerId, SystemJunctions},
    {c_associationsTableId, Associations},
    {c_diagramEdgeLayerId, DiagramEdges},
    {c_diagramJunctionLayerId, DiagramJunctions},
    {c_diagramContainerLayerId, DiagramContainers},
    {c_temporaryDiagramEdgeLayerId, TemporaryDiagramEdges},
    {c_temporaryDiagramJunctionLayerId, TemporaryDiagramJunctions},
    {c_temporaryDiagramContainerLayerId, TemporaryDiagramContainers},
};

constexpr RoleKey kNetworkDatasetKeys[] = {{c_systemJunctionLayerId, SystemJunctions},
                                           {c_dirtyAreasLayerId, DirtyAreas}};

constexpr RoleKey kTopologyKeys[] = {
    {c_dirtyAreasLayerId, DirtyAreas},
    {c_pointErrorsLayerId, PointErrors},
    {c_lineErrorsLayerId, LineErrors},
    {c_polygonErrorsLayerId, PolygonErrors},
};

constexpr RoleKey kFabricKeys[] = {{"parcelRecordsLayerId", Records}};

// Roles whose classes must have a layer in the service; FindMemberLayers refuses the controller if
// one is missing. A role that the dataset has no class for is not demanded.
constexpr ClassRole kFindings[] = {PointErrors, LineErrors, PolygonErrors, DirtyAreas};
constexpr ClassRole kRecords[] = {Records};

}  // namespace

// The table is built on the first call and lives as long as the program, so pointers into it, such
// as `kind` of a controller layer, stay valid. A null info name turns off the trace lines of
// FindMemberLayers. Topologies have no required roles here, since AdmitTopologies reports their
// missing sublayers itself.
std::span<const ControllerKind> ControllerKinds() {
  static const ControllerKind kinds[] = {
      {DatasetType::UtilityNetwork, OrvaneLayerType::UtilityNetwork, "Utility Network",
       "GraphicOrvane::InitializeUtilityNetworkLayer", "GraphicOrvane::DoUtilityNetworkSpecificInitialization",
       "UtilityNetworkInfo", "Cannot add more than one Utility Network Layer to a Feature Service.",
       "Error adding utility network layer %ld: %s.", kUtilityNetworkKeys, kFindings},
      {DatasetType::NetworkDataset,
       OrvaneLayerType::NetworkDataset,
       "NetworkDataset",
       "GraphicOrvane::InitializeNetworkDatasetLayer",
       "GraphicOrvane::DoNetworkDatasetSpecificInitialization",
       "NetworkDatasetInfo",
       nullptr,
       "Error adding NetworkDataset layer %ld: %s.",
       kNetworkDatasetKeys,
       {}},
      {DatasetType::TraceNetwork, OrvaneLayerType::TraceNetwork, "Trace Network",
       "GraphicOrvane::InitializeTraceNetworkLayer", "GraphicOrvane::DoTraceNetworkSpecificInitialization",
       "TraceNetworkInfo", "Cannot add more than one Trace Network Layer to a Feature Service.",
       "Error adding trace network layer %ld: %s.", kTraceNetworkKeys, kFindings},
      {DatasetType::Topology,
       OrvaneLayerType::Topology,
       "Topology",
       "GraphicOrvane::InitializeTopologyLayer",
       "GraphicOrvane::DoTopologySpecificInitialization",
       nullptr,
       nullptr,
       Msg::TopologyNotAdded,
       kTopologyKeys,
       {}},
      {DatasetType::ParcelFabric, OrvaneLayerType::ParcelFabric, "Parcel Fabric",
       "GraphicOrvane::InitializeParcelLayer", "GraphicOrvane::DoParcelSpecificInitialization", "ParcelInfo",
       "Cannot add more than one Parcel Fabric Layer to a Feature Service.",
       "Error adding parcel fabric layer %ld: %s.", kFabricKeys, kRecords},
  };
  return kinds;
}

const ControllerKind* FindControllerKind(DatasetType type) {
  // The span is a temporary, but std::span is a borrowed range, so the iterator into the static
  // table outlives it. For the same reason the end of a second call can be compared with it.
  const auto found = std::ranges::find(ControllerKinds(), type, &ControllerKind::type);
  return found == ControllerKinds().end() ? nullptr : &*found;
}

int32_t OrvaneControllerLayer::LayerOfClass(int32_t classId) const {
  const auto found = layerIds.find(classId);
  return found == layerIds.end() ? -1 : found->second;
}

// Goes from the role to the first class that has it, and from its id to the layer. A role without
// a class and a class without a layer both give -1, so callers cannot tell them apart.
int32_t OrvaneControllerLayer::LayerOf(ClassRole role) const {
  const auto found = std::ranges::find(classes, role, &ControllerClass::role);
  return found == classes.end() ? -1 : LayerOfClass(found->classId);
}

OrvaneControllerLayer OpenControllerLayer(IMapLayer* mapLayer) {
  OrvaneControllerLayer layer;
  layer.dataset = query<IControllerLayer>(mapLayer)->GetDataset();
  // The dataset must be of a type listed in ControllerKinds(), because `kind` is used right below
  // to get the layer type.
  layer.kind = FindControllerKind(layer.dataset->Type());
  layer.id = mapLayer->Info().id;
  layer.name = mapLayer->Info().name;
  layer.type = layer.kind->layerType;
  layer.mapLayer = mapLayer;
  layer.classes = layer.dataset->GetClasses();
  return layer;
}

// Runs in two passes: the first records which layer shows which class, and the second looks for
// required classes that no layer shows. The second needs the complete map, so the passes cannot be
// merged.
void FindMemberLayers(OrvaneControllerLayer& controller, const DataLayers& layers) {
  const ControllerKind& kind = *controller.kind;
  for (const auto& [id, layer] : layers) {
    ITable* table = layer->source.table;
    if (controller.dataset->RoleOf(table->Id()) == None) continue;
    // If several layers show the same class, emplace keeps the first one met. AdmitTopologies
    // counts them itself and does not rely on this map.
    controller.layerIds.emplace(table->Id(), id);
    // Affects only the trace line; the layer is recorded by now, even if it is a table or a system
    // layer.
    if (!kind.infoName || layer->IsTable() || IsSystemLayer(*layer)) continue;
    LogTrace(kind.completeMethod, "Added entry %s %d to FeatureClassLayerIdPropertySet.", table->Name(), id);
  }
  for (const ControllerClass& member : controller.classes) {
    // A missing class matters only if its role is required. A utility network without a layer for
    // its line errors is refused, while one without its associations table passes and LayerOf
    // gives -1 for it.
    if (controller.layerIds.contains(member.classId) || std::ranges::count(kind.required, member.role) == 0) continue;
    Fail(LogAndRefuse(E_FAIL, kind.completeMethod, "The layer %s needs a sublayer for '%s'.", controller.Label(),
                      member.name));
  }
  if (kind.infoName) LogTrace(kind.completeMethod, "Populated %s.", kind.infoName);
}

}  // namespace orvane
