/*
 * Collects the tables behind a map's layers and finds them by layer id or dataset name. Read fills
 * two members that must hold the same ids: m_tables, sorted by id, and m_order, in the order of
 * the map. It ends by dropping the tables of other workspaces, so later lookups deal with one
 * workspace only.
 */
#include "sibling/served_tables.h"

#include "networks/controller.h"

namespace orvane {
namespace {

// Associations and subnetworks. No list of the map shows them.
constexpr ClassRole kNetworkTables[] = {ClassRole::Associations, ClassRole::Subnetworks};

}  // namespace

void ServedTables::Read(IMapServer* server, const MethodLog& log) {
  const ComPtr<IMap> map = log.Check([&] { return server->GetMap(); }, "Cannot get Map.");
  // The feature service leaves out a layer whose table is gone, and so do the others.
  const auto tryToAdd = [&](IMapLayer* layer) {
    if (const ComPtr<ITable> table = layer->TryTable()) Add(layer->Info().id, table);
  };
  for (const ComPtr<IMapLayer>& layer : map->GetLayers(IidOf<IFeatureLayer>())) tryToAdd(layer);
  for (IMapLayer* table : map->Tables()) tryToAdd(table);
  for (const ClassRole role : kNetworkTables) {
    IMapLayer* const layer = map->Find(SystemServiceId(role));
    // A map without this network layer is fine, but a layer that is there without its table fails
    // the whole read.
    if (!layer) continue;
    const ComPtr<ITable> table = layer->TryTable();
    if (!table) {
      Fail(log.Failure(
          E_FAIL, role == ClassRole::Subnetworks ? "Cannot get subnetworks table." : "Cannot get utility network."));
    }
    Add(layer->Info().id, table);
  }
  KeepToOneWorkspace();
}

void ServedTables::Add(int32_t layerId, ITable* table) {
  // Only a new id is appended, so a layer met twice gets the later table and keeps its first place
  // in m_order.
  if (m_tables.insert_or_assign(layerId, table).second) m_order.push_back(layerId);
}

// Tables are opened in a version by their names, which another file may use too.
void ServedTables::KeepToOneWorkspace() {
  if (m_tables.empty()) return;
  const ComPtr<IWorkspace> first = m_tables.begin()->second->GetWorkspace();
  // Walks a copy, because the loop erases from m_order. With ids 3, 0 and 7, layer 0 decides; if 3
  // lies elsewhere, 0 and 7 remain.
  for (const int32_t id : std::vector(m_order)) {
    if (SameObject(m_tables[id]->GetWorkspace(), first)) continue;
    m_tables.erase(id);
    std::erase(m_order, id);
  }
}

ITable* ServedTables::Find(int32_t layerId) const {
  const auto found = m_tables.find(layerId);
  return found == m_tables.end() ? nullptr : found->second.Get();
}

std::vector<int32_t> ServedTables::LayerIdsOf(std::string_view dataset) const {
  std::vector<int32_t> ids = m_order;
  // Find cannot give null here, since each id in m_order is also a key of m_tables.
  std::erase_if(ids, [&](int32_t id) { return !EqualNoCase(Find(id)->Name(), dataset); });
  return ids;
}

ComPtr<IWorkspace> ServedTables::GetWorkspace() const {
  if (m_tables.empty()) Fail(E_UNEXPECTED, "The map has no layer with data.");
  const ComPtr<IWorkspace> workspace = m_tables.begin()->second->GetWorkspace();
  workspace->Refresh();
  return workspace;
}

ComPtr<ITable> ServedTables::Open(int32_t layerId, IWorkspace* state) const {
  ITable* const published = Find(layerId);
  if (!published) Fail(E_NO_SUCH_LAYER, Format("The service has no layer %d.", layerId));
  return state->OpenTable(published->Name());
}

}  // namespace orvane
