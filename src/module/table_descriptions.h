#pragma once

#include <optional>
#include <vector>

#include "geometry/geometry.h"
#include "module/platform.h"

// The ways in which a layer or table of the service is named to and by clients.
namespace orvane {

// An entry of the service's description. Streams and XML hold only the id and the name.
struct TableIdentity {
  int32_t id = -1;
  String name;
  int32_t parentLayerId = -1;
  bool defaultVisibility = false;
  std::optional<std::vector<int32_t>> subLayerIds;
  double minScale = -1, maxScale = -1;
  String layerType;
  GeometryType geometryType{};
};
using TableIdentities = std::vector<TableIdentity>;

// A layer that a request means, and which of its rows.
struct ZRNTableDescription {
  int32_t id = -1;
  String definitionExpression;
};
using ZRNTableDescriptions = std::vector<ZRNTableDescription>;

enum class ModelType : int32_t { Simple = 1, FullGeodatabase = 2 };

struct ZRNReplicaDescription {
  std::optional<ZRNTableDescriptions> tableDescriptions;
  // May be null.
  ComPtr<IGeometry> queryGeometry;
  bool singleGeneration = false;
  ModelType modelType = ModelType::Simple;
};

// The dataset behind a layer.
struct GFLayerTableDataMapping {
  String datasetName;
  String layerOrTableName;
  int32_t layerOrTableId = -1;
};
using GFLayerTableDataMappings = std::vector<GFLayerTableDataMapping>;

// The layer objects themselves, as COM and SOAP callers get them: the first list takes layers and tables alike.
struct DataObjectTables : std::vector<ComPtr<IUnknown>> {
  using vector::vector;
};
struct GraphicFeatureLayers : std::vector<ComPtr<IUnknown>> {
  using vector::vector;
};

}  // namespace orvane
