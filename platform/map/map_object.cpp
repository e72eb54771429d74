/*
 * Builds the layers and tables of a map from its definition and answers questions that span them,
 * such as the common extent and which layer shows a dataset. The id maps own the layers, while the
 * lists in drawing order merely point to them. The system layers of a network are made when a
 * lookup first needs them and are kept apart from the lists. Data that cannot be opened is passed
 * over, so one broken layer does not stop the others.
 */
#include "map/map_object.h"

#include "com/error_info.h"
#include "json/vocabulary.h"
#include "map/controller_types.h"
#include "map/layer_entries.h"

namespace kelvo {
namespace {

// A layer whose data cannot be opened does not spoil the map: its failure is told to whoever asks for that data.
ComPtr<ITable> TableOrNone(IMapLayer* layer) {
  ComPtr<ITable> table;
  // The failure ends here, so its error text must go too, or it could be taken for that of a later
  // call.
  if (Failed(layer->GetTable(table.Out()))) ClearErrorInfo();
  return table;
}

// None for a network that cannot be opened.
std::vector<LayerDefinition> SystemLayersOf(IMapLayer* networkLayer) {
  std::vector<LayerDefinition> layers;
  std::vector<ControllerClass> classes;
  ComPtr<IControllerDataset> network;
  if (Failed(query<IControllerLayer>(networkLayer)->GetDataset(network.Out())) ||
      Failed(network->GetClasses(&classes))) {
    ClearErrorInfo();
  }
  for (const ControllerClass& member : classes) {
    ComPtr<ITable> table;
    // Skips classes whose role has no service id and those that the network does not give; S_FALSE
    // counts as not given.
    if (SystemServiceId(member.role) == 0 || network->GetClass(member.role, table.Out()) != S_OK) continue;
    // An entry is written and read back, so that system layers get their definitions in the same
    // way as those of a document.
    const ComPtr<IJSONObject> json = MakeJSONObject();
    json->Put(c_id, SystemServiceId(member.role));
    json->Put(c_name, SystemLayerName(member.role));
    json->Put("source", member.name);
    EntryReader entry(json, "");
    // A negative shape means a class without geometry, which becomes a table. The ids lie above
    // the usual limit, so it is lifted.
    const EntryPlace place = {
        .database = networkLayer->Definition().database, .isTable = table->Info()->shape < 0, .highestId = INT32_MAX};
    ReadLayerEntry(entry, place, &layers);
  }
  return layers;
}

}  // namespace

Map::Map(MapDefinition definition) : m_definition(std::move(definition)) {
  const auto add = [&](const LayerDefinition& layer) -> IMapLayer* { return m_byId[layer.info.id] = MakeLayer(layer); };
  for (const LayerDefinition& layer : m_definition.layers) {
    m_layers.push_back(add(layer));
    // A negative parent id marks a layer at the top.
    if (layer.info.parentId < 0) m_topLayers.push_back(m_layers.back());
  }
  for (const LayerDefinition& table : m_definition.tables) m_tables.push_back(add(table));
}

Map::~Map() {
  // Others may still hold layers when the map goes, so each must let go of it. value_or() takes
  // the system layers only if they were made; asking SystemLayers() would open the network during
  // destruction.
  for (const LayersById& layers : {m_byId, m_systemLayers.value_or(LayersById())}) {
    for (const auto& [id, layer] : layers) layer->LeaveMap();
  }
}

ComPtr<MapLayer> Map::MakeLayer(LayerDefinition layer) {
  // A layer's own zone wins over that of the map, and the same holds for the preferred one.
  if (layer.time.timeZone.empty()) layer.time.timeZone = m_definition.timeZone;
  if (layer.preferredTimeZone.empty()) layer.preferredTimeZone = m_definition.preferredTimeZone;
  return Make<MapLayer>(std::move(layer), m_databases, static_cast<LayerOwner*>(this));
}

const Map::LayersById& Map::SystemLayers() {
  if (m_systemLayers) return *m_systemLayers;
  // The empty map is stored before the search, so a map without a network, or with one that cannot
  // be opened, is not searched again at each question.
  LayersById& layers = m_systemLayers.emplace();
  const auto network = std::ranges::find_if(
      m_layers, [](IMapLayer* layer) { return HasSystemLayers(ControllerShownBy(layer->Info().type)); });
  if (network == m_layers.end()) return layers;
  for (LayerDefinition& layer : SystemLayersOf(*network)) {
    // The id is copied out before the definition is moved away.
    const int32_t id = layer.info.id;
    layers[id] = MakeLayer(std::move(layer));
  }
  return layers;
}

MapLayer* Map::Find(int32_t id) {
  // Ordinary ids do not touch the network. A parent id of -1 is looked up among them too and finds
  // nothing.
  const LayersById& layers = id > kHighestLayerId ? SystemLayers() : m_byId;
  const auto found = layers.find(id);
  return found == layers.end() ? nullptr : found->second.Get();
}

int32_t Map::IdOfLayerShowing(IDataset* dataset) {
  // The system layers are made before the search starts, even if an ordinary layer matches.
  // Ordinary layers are tried first, by rising id, so the lowest id wins when several show the
  // dataset.
  for (const LayersById* layers : {&std::as_const(m_byId), &SystemLayers()}) {
    for (const auto& [id, layer] : *layers) {
      const ComPtr<ITable> table = TableOrNone(layer);
      if (table && table->IsSame(dataset)) return id;
    }
  }
  return -1;
}

HRESULT Map::GetLayers(const Guid& kind, bool recursive, std::vector<ComPtr<IMapLayer>>* layers) noexcept {
  if (!layers) return E_POINTER;
  layers->clear();
  return Guarded([&] {
    for (IMapLayer* layer : recursive ? m_layers : m_topLayers) {
      // A layer is listed when it answers to the interface asked for.
      if (query<IUnknown>(layer, kind)) layers->push_back(layer);
    }
    return S_OK;
  });
}

HRESULT Map::GetParent(IMapLayer* layer, IMapLayer** parent) noexcept {
  if (!layer) return E_POINTER;
  const ComPtr<MapLayer> found = Find(layer->Info().parentId);
  RETURN_IF_FAILED(found.CopyTo(parent));
  return found ? S_OK : S_FALSE;
}

HRESULT Map::GetExtent(bool full, Envelope* extent) noexcept {
  if (!extent) return E_POINTER;
  return Guarded([&] {
    Envelope all = full ? Envelope() : m_definition.initialExtent;
    RETURN_IF_FAILED(GetSpatialReference(all.reference.Out()));
    // With an initial extent that is not empty, first(0) leaves nothing to loop over and that
    // extent is the answer. A full extent starts empty and so takes in the layers.
    for (IMapLayer* layer : all.IsEmpty() ? Layers() : Layers().first(0)) {
      const ComPtr<ITable> table = TableOrNone(layer);
      if (!table) continue;
      Envelope own;
      // A table that cannot be opened is skipped, but one that opens and then fails to tell its
      // extent fails the whole call.
      RETURN_IF_FAILED(table->GetExtent(&own));
      if (own.IsEmpty()) continue;
      RETURN_IF_FAILED(own.Project(all.reference));
      all.Union(own);
    }
    *extent = std::move(all);
    return S_OK;
  });
}

HRESULT Map::GetSpatialReference(ISpatialReference** reference) noexcept {
  RETURN_IF_FAILED(m_definition.reference.CopyTo(reference));
  if (*reference) return S_OK;
  for (IMapLayer* layer : m_layers) {
    const ComPtr<ITable> table = TableOrNone(layer);
    // The first answer other than S_FALSE ends the search, be it a reference or a failure. Without
    // a reference of its own, the map thus takes that of its first layer that has one.
    if (const HRESULT found = table ? table->GetSpatialReference(reference) : S_FALSE; found != S_FALSE) return found;
  }
  return S_FALSE;
}

HRESULT Map::GetTransformations(std::vector<ComPtr<IGeoTransformation>>* list) noexcept {
  if (!list) return E_POINTER;
  return Guarded([&] {
    *list = m_definition.transformations;
    return S_OK;
  });
}

}  // namespace kelvo
