#include "service/registry.h"

#include "base/text.h"
#include "geodatabase/objects3d.h"

namespace orvane {

void OrvaneLayers::AddLayer(ComPtr<GraphicFeatureLayer> layer) {
  const int32_t id = layer->id;
  if (id < 0) Fail(E_FAIL, Format("Invalid layer id %ld.", id));
  if (!m_all.emplace(id, layer).second) Fail(E_FAIL, Format("layer %ld already exists.", id));
  View& ofKind = layer->IsTable() ? m_tables : m_featureLayers;
  ofKind.emplace(id, std::move(layer));
}

void OrvaneLayers::RemoveLayer(int32_t id) {
  controllers.erase(id);
  for (View* view : {&m_all, &m_featureLayers, &m_tables}) view->erase(id);
}

void OrvaneLayers::Clear() {
  controllers.clear();
  for (View* view : {&m_all, &m_featureLayers, &m_tables}) view->clear();
}

GraphicFeatureLayer* OrvaneLayers::GetLayer(int32_t id) const {
  const auto found = m_all.find(id);
  return found == m_all.end() ? nullptr : found->second.Get();
}

const OrvaneControllerLayer* OrvaneLayers::GetControllerLayer(int32_t id) const {
  const auto found = controllers.find(id);
  return found == controllers.end() ? nullptr : &found->second;
}

const OrvaneControllerLayer* OrvaneLayers::LookupControllerLayer(DatasetType type) const {
  for (const auto& [id, layer] : controllers) {
    if (layer.kind->type == type) return &layer;
  }
  return nullptr;
}

bool LeadsToAssets(const RelationshipEntry& entry) { return IsAssetTable(entry.relationship->GetDestinationClass()); }

bool RelationshipRegistry::AddRelationship(int32_t id, RelationshipEntry entry) {
  if (!entry.relationship || m_entries.contains(id)) return false;
  if (!LeadsToAssets(entry)) m_identities.push_back({.id = id, .name = entry.relationship->Name()});
  m_entries.emplace(id, std::move(entry));
  return true;
}

const RelationshipEntry* RelationshipRegistry::Find(int32_t id) const {
  const auto found = m_entries.find(id);
  return found == m_entries.end() ? nullptr : &found->second;
}

int32_t RelationshipRegistry::FindByCatalogId(const Guid& catalogId) const {
  if (catalogId == kNullGuid) return -1;
  for (const auto& [id, entry] : m_entries) {
    if (entry.relationship->CatalogId() == catalogId) return id;
  }
  return -1;
}

}  // namespace orvane
