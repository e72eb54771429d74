#pragma once

#include <map>

#include "controllers/controller_layer.h"
#include "layer/graphic_feature_layer.h"
#include "map/describe.h"
#include "module/table_descriptions.h"

// The layers and relationships of the service, by id.
namespace orvane {

// The layers and tables that the service publishes. It changes only while the service starts.
class OrvaneLayers {
 public:
  // By ascending id: `for (const auto& [id, layer] : service.layers.GetDataObjectTables())`.
  using View = DataLayers;

  // E_FAIL with the reason for a negative id and for one that is taken.
  void AddLayer(ComPtr<GraphicFeatureLayer> layer);
  void RemoveLayer(int32_t id);
  void Clear();

  // A feature layer or a table; null for an id that the service does not have.
  GraphicFeatureLayer* GetLayer(int32_t id) const;

  // Both kinds, the feature layers alone, the standalone tables alone.
  const View& GetDataObjectTables() const { return m_all; }
  const View& GetGraphicFeatureLayers() const { return m_featureLayers; }
  const View& GetTables() const { return m_tables; }

  // Null for an id that is no controller layer's.
  const OrvaneControllerLayer* GetControllerLayer(int32_t id) const;
  // The first of that kind; null when there is none.
  const OrvaneControllerLayer* LookupControllerLayer(DatasetType type) const;

  // Networks, topologies and fabrics. They have no rows, and stand in none of the views.
  ControllerLayers controllers;

 private:
  View m_all, m_featureLayers, m_tables;
};

using RelationshipEntry = RelationshipClassWithLayerIDs;

// Whether it ties 3D objects to their asset maps. Only "relationshipsFor3D" lists such a one.
bool LeadsToAssets(const RelationshipEntry& entry);

// The relationship classes whose both ends the service publishes.
class RelationshipRegistry {
 public:
  // False, and nothing changes, for an id that is taken or an entry without a class.
  bool AddRelationship(int32_t id, RelationshipEntry entry);

  // Null for an unknown id.
  const RelationshipEntry* Find(int32_t id) const;
  // -1 for an unknown one. A class outside the catalogue has none.
  int32_t FindByCatalogId(const Guid& catalogId) const;

  // By ascending id.
  const std::map<int32_t, RelationshipEntry>& GetRelationships() const { return m_entries; }
  // Ids and class names, in the order of adding.
  const TableIdentities& GetIdentities() const { return m_identities; }

 private:
  std::map<int32_t, RelationshipEntry> m_entries;
  TableIdentities m_identities;
};

}  // namespace orvane
