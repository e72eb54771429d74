#pragma once

#include <map>
#include <vector>

#include "geodatabase/workspace.h"
#include "map/map_server.h"
#include "sibling/method_log.h"

namespace orvane {

// The tables behind the layers of a map, as it publishes them. A sibling server works on one geodatabase, that of the
// lowest layer id; layers from others are unknown to it.
class ServedTables {
 public:
  // Takes in the feature layers, the standalone tables, and the associations and subnetworks of a network.
  void Read(IMapServer* map, const MethodLog& log);

  // By ascending layer id.
  const std::map<int32_t, ComPtr<ITable>>& ByLayerId() const { return m_tables; }
  // Null for an unknown id.
  ITable* Find(int32_t layerId) const;
  // The layers that show a dataset, in the order of the map; case is ignored.
  std::vector<int32_t> LayerIdsOf(std::string_view dataset) const;

  // With its present catalogue. E_UNEXPECTED for a map without data.
  ComPtr<IWorkspace> GetWorkspace() const;
  // The layer's table in a version or another state of that workspace. E_NO_SUCH_LAYER.
  ComPtr<ITable> Open(int32_t layerId, IWorkspace* state) const;

 private:
  void Add(int32_t layerId, ITable* table);
  void KeepToOneWorkspace();

  std::map<int32_t, ComPtr<ITable>> m_tables;
  std::vector<int32_t> m_order;
};

}  // namespace orvane
