#pragma once

#include <map>

#include "map/map_layer.h"

namespace kelvo {

class Map : public Object<IMap>, private LayerOwner {
 public:
  explicit Map(MapDefinition definition);
  ~Map() override;

  const MapDefinition& Definition() const { return m_definition; }
  // Layers and tables.
  const std::map<int32_t, ComPtr<MapLayer>>& ById() const { return m_byId; }
  // Null for an unknown id.
  MapLayer* Find(int32_t id) const;
  int32_t IdOfLayerShowing(IDataset* dataset) override;

  std::span<IMapLayer* const> Children() const noexcept override { return m_topLayers; }
  HRESULT GetLayers(const Guid& kind, bool recursive, std::vector<ComPtr<IMapLayer>>* layers) noexcept override;
  HRESULT GetParent(IMapLayer* layer, IMapLayer** parent) noexcept override;

  const MapInfo& Info() const noexcept override { return m_definition.info; }
  HRESULT GetExtent(bool full, Envelope* extent) noexcept override;
  HRESULT GetSpatialReference(ISpatialReference** reference) noexcept override;
  std::span<IMapLayer* const> Layers() const noexcept override { return m_layers; }
  std::span<IMapLayer* const> Tables() const noexcept override { return m_tables; }
  HRESULT GetTransformations(std::vector<ComPtr<IGeoTransformation>>* list) noexcept override;

 private:
  MapDefinition m_definition;
  std::map<int32_t, ComPtr<MapLayer>> m_byId;
  std::vector<IMapLayer*> m_layers, m_topLayers, m_tables;
};

}  // namespace kelvo
