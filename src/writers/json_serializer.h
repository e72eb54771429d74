#pragma once

#include <span>
#include <string_view>
#include <utility>

#include "geodatabase/cursor.h"
#include "geodatabase/filter.h"
#include "json/writer.h"
#include "module/data_object.h"
#include "writers/edited_row_writer.h"
#include "writers/feature_options.h"

// Features as the JSON of the service's answers.
namespace orvane {

class GraphicFeatureLayer;

// A row as it was, and as it is.
using RowPair = std::pair<ComPtr<IRow>, ComPtr<IRow>>;

// Writes rows of one layer as members of the object that the caller has open in `writer`, which may pass them on to a
// stream. After a failure the document is of no use. Writer and layer must outlive it.
class JSONSerializerZRN {
 public:
  JSONSerializerZRN(JSONWriter& writer, const GraphicFeatureLayer& layer, FeatureOptions options = {})
      : m_writer(writer), m_layer(layer), m_options(std::move(options)) {}

  // A feature set, or with `geoJson` a feature collection, straight from the cursor's steps: see LayOutRows.
  void WriteInnerJSONFromCursor(ICursor* cursor, const QueryFilter& filter);

  // These write the values as the objects hold them, and change none.
  void WriteFeatureSet(const DataObjects& set);
  // One object; the name is `{}` for an element.
  void WriteFeature(const JSONName& name, const DataObject& object);
  // The layer is the related one. Both open and close the outer object themselves.
  void WriteRelatedQueryResult(const DataObjects& set, bool countOnly);
  void WriteRelatedQueryResult(const DataObjectGroups& groups, bool countOnly);

  // An array of features with all published fields; without rows E_FAIL.
  void WriteEditedRows(std::string_view key, std::span<const ComPtr<IRow>> rows, const EditedRowOptions& options);
  // An array of [former, current]; nothing without pairs.
  void WriteUpdatedRows(std::string_view key, std::span<const RowPair> pairs, const EditedRowOptions& options);

  // "objectIdFieldName" and "objectIds", which is there also when it is empty.
  void WriteObjectIds(std::span<const int64_t> ids);

  // The features, ids or counts of the last answer, also those dropped for the limit's sake. Edited rows do not count.
  int64_t WrittenCount() const { return m_writtenCount; }

 private:
  JSONWriter& m_writer;
  const GraphicFeatureLayer& m_layer;
  const FeatureOptions m_options;
  int64_t m_writtenCount = 0;
};

}  // namespace orvane
