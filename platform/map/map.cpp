/*
 * Makes the layers and tables of a map from its definition and answers the questions that may take
 * more than one of them, such as lookups, extent and spatial reference. m_byId holds the counted
 * references, while m_layers and m_tables keep bare pointers to the same objects in the
 * definition's order. The system layers of a network are made at the first call that needs them
 * and kept apart in m_systemLayers.
 */
#include "map/map.h"

#include "geometry/unreadable_reference.h"
#include "json/vocabulary.h"
#include "map/controller_types.h"
#include "map/layer_entries.h"

namespace kelvo {
namespace {

// What cannot be opened does not spoil the map: the failure is told to whoever asks for that data.
template <class F>
auto OrNone(F&& open) -> decltype(open()) {
  // Just HResultError becomes an empty result; other exceptions go on to the caller.
  try {
    return open();
  } catch (const HResultError&) {
    return {};
  }
}

std::vector<LayerDefinition> SystemLayersOf(IMapLayer* networkLayer) {
  std::vector<LayerDefinition> layers;
  const auto network = OrNone([&] { return query<IControllerLayer>(networkLayer)->GetDataset(); });
  if (!network) return layers;
  for (const ControllerClass& member : network->GetClasses()) {
    if (SystemServiceId(member.role) == 0) continue;
    const auto table = OrNone([&] { return network->GetClass(member.role); });
    if (!table) continue;
    const ComPtr<IJSONObject> json = MakeJSONObject();
    json->Put(c_id, SystemServiceId(member.role));
    json->Put(c_name, SystemLayerName(member.role));
    json->Put("source", member.name);
    EntryReader entry(json, "");
    // The ids of system layers lie above kHighestLayerId, the default limit, so the limit is
    // raised. No folder is needed, as the entry names no database and takes the network layer's.
    const EntryPlace place = {
        .database = networkLayer->Definition().database, .isTable = table->Info()->shape < 0, .highestId = INT32_MAX};
    ReadLayerEntry(entry, place, &layers);
  }
  return layers;
}

}  // namespace

IMap::IMap(MapDefinition definition) : m_definition(std::move(definition)) {
  // An id must occur once over both lists: a second layer under it would take the first one's
  // place in m_byId, while m_layers kept a pointer to the first.
  const auto add = [&](const LayerDefinition& layer) -> IMapLayer* { return m_byId[layer.info.id] = MakeLayer(layer); };
  for (const LayerDefinition& layer : m_definition.layers) m_layers.push_back(add(layer));
  for (const LayerDefinition& table : m_definition.tables) m_tables.push_back(add(table));
}

// A layer is counted and can outlive the map, whose pointer it got in MakeLayer, so each one is
// told to leave before the map goes.
IMap::~IMap() {
  for (const LayersById& layers : {m_byId, m_systemLayers.value_or(LayersById())}) {
    for (const auto& [id, layer] : layers) layer->LeaveMap();
  }
}

ComPtr<IMapLayer> IMap::MakeLayer(LayerDefinition layer) {
  // With datesInUnknownTimeZone the map's zone replaces even one that the layer names.
  if (layer.time.timeZone.empty() || m_definition.datesInUnknownTimeZone) layer.time.timeZone = m_definition.timeZone;
  if (layer.preferredTimeZone.empty()) layer.preferredTimeZone = m_definition.preferredTimeZone;
  return Make<IMapLayer>(std::move(layer), m_databases, this);
}

const IMap::LayersById& IMap::SystemLayers() {
  if (m_systemLayers) return *m_systemLayers;
  // Stored before the search, so a map without a network keeps an empty list and is not searched
  // again.
  LayersById& layers = m_systemLayers.emplace();
  const auto network = std::ranges::find_if(
      m_layers, [](IMapLayer* layer) { return HasSystemLayers(ControllerShownBy(layer->Info().type)); });
  if (network == m_layers.end()) return layers;
  for (LayerDefinition& layer : SystemLayersOf(*network)) {
    const int32_t id = layer.info.id;
    layers[id] = MakeLayer(std::move(layer));
  }
  return layers;
}

IMapLayer* IMap::Find(int32_t id) {
  // An id up to 499,999 is looked up without making the system layers; 500,000 makes them.
  const LayersById& layers = id > kHighestLayerId ? SystemLayers() : m_byId;
  const auto found = layers.find(id);
  return found == layers.end() ? nullptr : found->second.Get();
}

int32_t IMap::IdOfLayerShowing(IDataset* dataset) {
  // Both maps are fetched before the loop starts, so SystemLayers() runs even if an ordinary layer
  // matches. Ids ascend within a map, which makes the first match the lowest.
  for (const LayersById* layers : {&std::as_const(m_byId), &SystemLayers()}) {
    for (const auto& [id, layer] : *layers) {
      const ComPtr<ITable> table = layer->TryTable();
      if (table && table->IsSame(dataset)) return id;
    }
  }
  return -1;
}

DateZonePtr IMap::GetDatesOf(ITable* table) {
  // In an ordinary map no rule of an edit should look through the tables.
  const auto namesZone = [](const auto& layer) { return !layer.second->Definition().time.timeZone.empty(); };
  if (!m_zoneOfService && std::ranges::none_of(m_byId, namesZone)) return nullptr;
  // No match gives -1, for which Find returns null; then the map's zone decides, and the service's
  // if the map names none.
  if (IMapLayer* layer = Find(IdOfLayerShowing(table))) return layer->GetDates();
  const String& ofMap = m_definition.timeZone;
  return DatesIn(ofMap.empty() ? m_zoneOfService : DateZone::Named(ofMap), table->Info()->tracking);
}

std::vector<ComPtr<IMapLayer>> IMap::GetLayers(const Guid& kind) const {
  std::vector<ComPtr<IMapLayer>> layers;
  for (IMapLayer* layer : Layers()) {
    if (query<IUnknown>(layer, kind)) layers.push_back(layer);
  }
  return layers;
}

Envelope IMap::GetExtent(bool full) {
  Envelope all = full ? Envelope() : m_definition.initialExtent;
  all.reference = GetSpatialReference();
  // An initial extent that is not empty stands alone: the loop then gets a span of no layers.
  for (IMapLayer* layer : all.IsEmpty() ? Layers() : Layers().first(0)) {
    std::optional<Envelope> own = layer->TryTable() ? layer->GetVisibleExtent() : std::nullopt;
    if (!own || own->IsEmpty()) continue;
    own->Project(all.reference);
    all.Union(*own);
  }
  return all;
}

ComPtr<ISpatialReference> IMap::GetSpatialReference() {
  if (m_definition.reference) return m_definition.reference;
  for (IMapLayer* layer : m_layers) {
    const ComPtr<ITable> table = layer->TryTable();
    if (ComPtr<ISpatialReference> ofTable = table ? table->GetSpatialReference() : nullptr) return ofTable;
  }
  return nullptr;
}

ComPtr<ISpatialReference> IMap::ReferenceFor(ISpatialReference* ofData) {
  // Data in an unreadable reference keeps it, even when the map has a usable one of its own.
  if (!ReasonUnreadable(ofData).empty()) return ofData;
  const ComPtr<ISpatialReference> own = GetSpatialReference();
  return IsUsable(own) ? own.Get() : ofData;
}

}  // namespace kelvo
