#pragma once

#include "map/map_layer.h"

// A map, as server objects see it.
namespace kelvo {

class IMap final : public ClassObject<IMap> {
 public:
  static constexpr Guid kIids[] = {
      "76507496-6454-4DB0-BDB3-9BA2CAD1CB5D"_guid, "012A4036-5C4D-4677-BB19-ED4E3DED3D75"_guid,
      "9211306C-970E-420A-B1A6-B79BF4B49676"_guid, "DD9D66F4-7395-4ED8-976A-F8FEF0E48817"_guid};

  explicit IMap(MapDefinition definition);
  ~IMap() override;

  const MapInfo& Info() const { return m_definition.info; }
  const MapDefinition& Definition() const { return m_definition; }
  // The full or the initial extent, in the map's reference; empty for a map without rows. Where the definition names
  // no initial one, both go round the rows that the caller sees.
  Envelope GetExtent(bool full);
  // Null for a map without.
  ComPtr<ISpatialReference> GetSpatialReference();
  // What the shapes of a layer are in where a client names no reference: the map's, if there is one. What cannot be
  // read can only be shown as it is stored.
  ComPtr<ISpatialReference> ReferenceFor(ISpatialReference* ofData);
  // In order of preference.
  const std::vector<ComPtr<IGeoTransformation>>& Transformations() const { return m_definition.transformations; }

  // All layers, groups included, each parent before its children. Ids are unique over layers and tables.
  std::span<IMapLayer* const> Layers() const { return m_layers; }
  std::span<IMapLayer* const> Tables() const { return m_tables; }
  // Both, by their ids.
  const std::map<int32_t, ComPtr<IMapLayer>>& ById() const { return m_byId; }
  // Those of the layers that answer the interface `kind`.
  std::vector<ComPtr<IMapLayer>> GetLayers(const Guid& kind) const;
  // Null for an unknown id. This and the next know the system layers of a network too, which no list shows.
  IMapLayer* Find(int32_t id);
  // The lowest id of a layer or table that shows the dataset; -1 for none.
  int32_t IdOfLayerShowing(IDataset* dataset);
  // Null at the top.
  IMapLayer* GetParent(IMapLayer* layer) { return Find(layer->Info().parentId); }

  void PutOwnership(const OwnershipAccess& ownership) { m_ownership = ownership; }
  const OwnershipAccess& Ownership() const { return m_ownership; }
  // For layers that name no zone, in a map that names none.
  void PutZoneOfService(DateZonePtr zone) { m_zoneOfService = std::move(zone); }
  const DateZonePtr& ZoneOfService() const { return m_zoneOfService; }
  // By the first layer that shows the table.
  DateZonePtr GetDatesOf(ITable* table);

 private:
  using LayersById = std::map<int32_t, ComPtr<IMapLayer>>;

  ComPtr<IMapLayer> MakeLayer(LayerDefinition layer);
  // Of the first utility or trace network; made at the first question.
  const LayersById& SystemLayers();

  MapDefinition m_definition;
  OwnershipAccess m_ownership;
  DateZonePtr m_zoneOfService;
  const std::shared_ptr<Databases> m_databases = std::make_shared<Databases>();
  std::optional<LayersById> m_systemLayers;
  LayersById m_byId;
  std::vector<IMapLayer*> m_layers, m_tables;
};

}  // namespace kelvo
