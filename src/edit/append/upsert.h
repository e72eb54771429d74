#pragma once

#include <unordered_map>

#include "layer/edit_call.h"
#include "layer/graphic_feature_layer.h"
#include "module/data_object.h"
#include "sql/date_ways.h"

// Finds the stored row that a row of an append replaces.
namespace orvane {

// Tells the source rows that a layer has already from the new ones, with one search for each batch. Values are
// compared as the matching field stores them: texts as its column does, "7" as 7 in a number field, GUIDs in any
// spelling.
class UpsertMatcher {
 public:
  // Both must outlive it.
  UpsertMatcher(const GraphicFeatureLayer& layer, const EditOptions& options);
  ~UpsertMatcher();

  // An empty field stands for the object id, or with useGlobalIds for the global id.
  void Init(std::string_view matchingField);

  // Both lists keep the order of the batch and share its objects: an update gets the object id of its row, an insert
  // without a global id a new one. Of rows with the same value only the first is taken. A row without a value is new
  // where an id is matched, and else fails the batch.
  void Divide(const DataObjectArray& batch, DataObjectArray& updates, DataObjectArray& inserts);

 private:
  // Values from 0 on are the object ids of the rows found.
  static constexpr int64_t kNew = -1, kRepeated = -2;

  String ReadKey(const DataObject& row);
  void FindRows();
  void EnsureGlobalId(const DataObject& row) const;

  const GraphicFeatureLayer& m_layer;
  const EditOptions& m_options;
  const Field* m_field = nullptr;
  std::vector<DateWay> m_dates;

  std::unordered_map<String, size_t> m_positions;
  std::vector<int64_t> m_matches;
  String m_memory;
};

}  // namespace orvane
