#pragma once

#include <map>

#include "map/map_layer.h"

// The object behind a map.
namespace kelvo {

class Map : public Object<IMap>, private LayerOwner {
 public:
  explicit Map(MapDefinition definition);
  ~Map() override;

  const MapDefinition& Definition() const { return m_definition; }
  // Layers and tables.
  const std::map<int32_t, ComPtr<MapLayer>>& ById() const { return m_byId; }
  // Null for an unknown id. This and the next know the system layers of a network too, which no list shows.
  MapLayer* Find(int32_t id);
  int32_t IdOfLayerShowing(IDataset* dataset) override;
  void PutOwnership(const OwnershipAccess& ownership) { m_ownership = ownership; }
  const OwnershipAccess& Ownership() const override { return m_ownership; }

  const MapInfo& Info() const noexcept override { return m_definition.info; }
  Envelope GetExtent(bool full) override;
  ComPtr<ISpatialReference> GetSpatialReference() override;
  std::span<IMapLayer* const> Layers() const noexcept override { return m_layers; }
  std::span<IMapLayer* const> Tables() const noexcept override { return m_tables; }
  ComPtr<IMapLayer> GetParent(IMapLayer* layer) override { return Find(layer->Info().parentId); }
  const std::vector<ComPtr<IGeoTransformation>>& Transformations() const noexcept override {
    return m_definition.transformations;
  }

 private:
  using LayersById = std::map<int32_t, ComPtr<MapLayer>>;

  ComPtr<MapLayer> MakeLayer(LayerDefinition layer);
  // Of the first utility or trace network; made at the first question.
  const LayersById& SystemLayers();

  MapDefinition m_definition;
  OwnershipAccess m_ownership;
  const std::shared_ptr<Databases> m_databases = std::make_shared<Databases>();
  std::optional<LayersById> m_systemLayers;
  LayersById m_byId;
  std::vector<IMapLayer*> m_layers, m_tables;
};

}  // namespace kelvo
