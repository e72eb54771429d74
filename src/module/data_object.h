#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/property_set.h"
#include "base/time.h"
#include "geodatabase/asset_mapping.h"
#include "geometry/geometry.h"
#include "geometry/reference.h"
#include "module/property_info.h"

// Features and rows as values.
namespace orvane {

// Whether a row is of a table or of a layer. A feature stays one when it has no geometry.
enum class ObjectState : int32_t { DataObject = 0, Feature = 1 };

// One row on its way from or to a client. Either pointer may be null; a copy shares what they point to.
struct DataObject {
  ObjectState state = ObjectState::DataObject;
  ComPtr<IPropertySet> properties;
  ComPtr<IGeometry> geometry;
  // Of a 3D feature, for which an empty list says that it has no files. Streams, XML and clones leave it out.
  std::optional<std::vector<AssetMapping>> assetMappings;

  bool IsFeature() const { return state == ObjectState::Feature; }
};
using DataObjectArray = std::vector<DataObject>;

// The same list as a class of its own, for callers who ask for features only.
struct GraphicFeatures : DataObjectArray {
  using DataObjectArray::DataObjectArray;
};

// Rows with the references that hold for all of them; these may be null.
struct DataObjects {
  DataObjectArray objects;
  ComPtr<ISpatialReference> spatialReference;
  ComPtr<ITimeReference> timeReference;
  // How many rows there are, where no more was asked.
  int64_t counted = 0;
  // Whether there are more than an answer may hold. Streams and XML leave it out.
  bool exceeded = false;
};

// The rows that are related to one object.
struct DataObjectGroup {
  int64_t groupId = -1;
  DataObjectArray objects;
  int64_t counted = 0;  // as in DataObjects
};
using DataObjectGroupArray = std::vector<DataObjectGroup>;

struct DataObjectGroups {
  DataObjectGroupArray groups;
  ComPtr<ISpatialReference> spatialReference;
  ComPtr<ITimeReference> timeReference;
  bool exceeded = false;  // as in DataObjects
};

// For the log: "(LayerOrTableID, OID) Array = [(0, 7), (0, -1)]".
String LayerOidArrayToString(int32_t layerId, std::string_view objectIdField, const DataObjectArray& objects);

}  // namespace orvane
