#pragma once

// Between the datasets of a replica and the layers of the service.

#include <deque>

#include "geodatabase/replicas.h"
#include "geometry/projection.h"
#include "module/platform.h"

namespace orvane {

class GraphicFeatureLayer;
class GraphicOrvane;

// The layer or table that shows this very dataset. Null for attachments and their relationships, which carry the id of
// their parent, and for what the service does not publish any more.
GraphicFeatureLayer* LayerShowing(const GraphicOrvane& service, const ReplicaDataset& dataset);

// The lowest layer or table that shows the table of that name, case ignored. Without its qualifiers a name counts only
// where it can mean nothing else. Null when there is none.
GraphicFeatureLayer* FindLayerOfTable(const GraphicOrvane& service, std::string_view name);

// While it lives, shapes pass between the replica's reference and that of each of its classes by the first of the
// replica's datum transformations that fits, else by the map's.
class SetupSyncGeoTransformations {
 public:
  HRESULT Init(const GraphicOrvane& service, const ReplicaDescription& description);

 private:
  std::deque<DatumScope> m_scopes;
};

}  // namespace orvane
