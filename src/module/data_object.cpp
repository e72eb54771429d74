#include "module/data_object.h"

#include "base/text.h"

namespace orvane {

String LayerOidArrayToString(int32_t layerId, std::string_view objectIdField, const DataObjectArray& objects) {
  std::vector<String> pairs;
  for (const DataObject& object : objects) {
    pairs.push_back(Format("(%d, %lld)", layerId, Property<int64_t>(object.properties, objectIdField).value_or(-1)));
  }
  return Format("(LayerOrTableID, OID) Array = [%s]", Join(pairs, ", "));
}

}  // namespace orvane
