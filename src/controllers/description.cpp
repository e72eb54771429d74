#include "controllers/description.h"

#include "json/vocabulary.h"
#include "module/service_capabilities.h"
#include "networks/network.h"

namespace orvane {
namespace {

constexpr RoleKey kAssociatedWithFabric[] = {
    {"parcelPointsLayerId", ClassRole::ParcelPoints},
    {"parcelConnectionsLayerId", ClassRole::Connections},
    {"parcelAdjustmentPointsLayerId", ClassRole::AdjustmentPoints},
    {"parcelAdjustmentLinesLayerId", ClassRole::AdjustmentLines},
    {"parcelAdjustmentVectorsLayerId", ClassRole::AdjustmentVectors},
};

ComPtr<IJSONObject> LayerIds(const OrvaneControllerLayer& layer, std::span<const RoleKey> keys) {
  ComPtr<IJSONObject> ids = MakeJSONObject();
  for (const RoleKey& key : keys) {
    if (const int32_t id = layer.LayerOf(key.role); id >= 0 || !key.isOptional) ids->Put(key.key, id);
  }
  return ids;
}

ComPtr<IJSONObject> AssociationTypeValues() {
  ComPtr<IJSONObject> values = MakeJSONObject();
  values->Put("connectivity", static_cast<int32_t>(AssociationType::Connectivity));
  values->Put("containment", static_cast<int32_t>(AssociationType::Containment));
  values->Put(c_attachment, static_cast<int32_t>(AssociationType::Attachment));
  return values;
}

// The large parcel types come last; one without any layer is left out.
void WriteFabricInfo(const OrvaneControllerLayer& fabric, IJSONObject* description) {
  struct TypeLayers {
    int32_t lines = -1, polygons = -1;
  };
  std::map<std::pair<bool, int32_t>, TypeLayers> types;
  for (const ControllerClass& member : fabric.classes) {
    const int32_t id = fabric.LayerOfClass(member.classId);
    if (member.parcelType == 0 || id < 0) continue;
    TypeLayers& type = types[{member.isLarge, member.parcelType}];
    (member.role == ClassRole::ParcelLines ? type.lines : type.polygons) = id;
  }
  const ComPtr<IJSONArray> lines = MakeJSONArray(), polygons = MakeJSONArray(), large = MakeJSONArray();
  for (const auto& [order, type] : types) {
    lines->Put(type.lines);
    polygons->Put(type.polygons);
    if (order.first && type.polygons >= 0) large->Put(type.polygons);
  }
  const ComPtr<IJSONObject> associated = LayerIds(fabric, kAssociatedWithFabric), groups = MakeJSONObject();
  associated->Put("parcelLineParcelTypes", lines);
  associated->Put("parcelPolygonParcelTypes", polygons);
  groups->Put("parcelLargePolygons", large);
  if (fabric.topologyLayerId >= 0) description->Put("parcelTopologyLayerId", fabric.topologyLayerId);
  description->Put("parcelSystemLayers", LayerIds(fabric, fabric.kind->systemLayers));
  description->Put("parcelAssociatedLayers", associated);
  description->Put("parcelLayerGroups", groups);
}

}  // namespace

void WriteControllerInfo(const OrvaneControllerLayer& layer, std::string_view capabilities, IJSONObject* description) {
  if (layer.kind->type == DatasetType::ParcelFabric) {
    WriteFabricInfo(layer, description);
  } else {
    description->Put("systemLayers", LayerIds(layer, layer.kind->systemLayers));
  }
  if (layer.kind->type == DatasetType::UtilityNetwork)
    description->Put("associationTypeValues", AssociationTypeValues());
  ServiceCapabilities left(capabilities);
  left.canQuery = left.canCreate = left.canUpdate = left.canDelete = left.editing = left.changeTracking = false;
  description->Put(c_capabilities, left.ToString());
}

}  // namespace orvane
