/*
 * Checks the text searches of a request against the full-text index of the layer's table, adds
 * them to the query filter, and lists the searchable fields in the layer's JSON. Both paths start
 * from the same reading of the index. A refusal is thrown, and the filter is touched after the
 * last entry has passed, so a refused request leaves it as it was.
 */
#include "layer/full_text.h"

#include <algorithm>

#include "base/caller.h"
#include "geodatabase/table.h"
#include "json/document.h"
#include "layer/graphic_feature_layer.h"
#include "map/client_filter.h"
#include "module/log.h"

namespace orvane {
namespace {

constexpr std::string_view kKey = "fullText";

[[noreturn]] void RefuseSearch(Msg message, const auto&... arguments) {
  Fail(LogAndRefuse(E_FAIL, "GraphicOrvaneUtil::AddFullTextSearchExpressionToQueryFilter", message, arguments...));
}

struct IndexedFields {
  NameSet all;
  // In the order of the index.
  std::vector<String> visible;
};

// Empty without a table. A name that the index gives twice is kept once, because insert reports
// false the second time.
IndexedFields IndexedFieldsOf(const GraphicFeatureLayer& layer) {
  IndexedFields indexed;
  if (!layer.source.table) return indexed;
  const TableInfoPtr info = layer.source.table->Info();
  for (const int position : info->fullText) {
    const String& name = info->fields[position].name;
    if (indexed.all.insert(name).second && !layer.fields.invisibleFields.contains(name))
      indexed.visible.push_back(name);
  }
  return indexed;
}

void RestrictToVisibleFields(const GraphicFeatureLayer& layer, const IndexedFields& indexed, TextSearch& entry) {
  // With a condition, the list of fields is not consulted. Whatever goes wrong in reading it, the
  // client is told InvalidValue for "fullText".
  if (!entry.condition.IsEmpty()) {
    const HRESULT read = Guarded(
        [&] { entry.condition = ReadClientCondition(entry.condition, layer.fields.published, CurrentCaller().user); });
    if (Failed(read)) RefuseSearch(Msg::InvalidValue, kKey);
    return;
  }
  // Left to the table, both would mean the hidden fields too.
  if (entry.fields.empty() || entry.fields == std::vector<String>{"*"}) {
    entry.fields = indexed.visible;
    // Reached when the whole index is hidden; an empty list must not go on, as it would mean all
    // fields again.
    if (entry.fields.empty()) RefuseSearch(Msg::InvalidValue, kKey);
    return;
  }
  // A "*" beside other names is no wildcard: {"NAME", "*"} is refused at "*", which is not in the
  // index.
  for (const String& name : entry.fields) {
    if (!indexed.all.contains(name)) RefuseSearch(Msg::FieldNotFullTextIndexed, name);
    if (layer.fields.invisibleFields.contains(name)) RefuseSearch(Msg::InvalidIndexField, name);
  }
}

}  // namespace

void AddTextSearch(std::vector<TextSearch> entries, const GraphicFeatureLayer& layer, QueryFilter& filter) {
  const IndexedFields indexed = IndexedFieldsOf(layer);
  if (indexed.all.empty()) RefuseSearch(Msg::NoFullTextIndexes);
  for (TextSearch& entry : entries) RestrictToVisibleFields(layer, indexed, entry);
  std::ranges::move(entries, std::back_inserter(filter.text));
}

void AddFullTextSearchableFields(IJSONObject* json, const GraphicFeatureLayer& layer) {
  const ComPtr<IJSONArray> names = MakeJSONArray();
  for (const String& name : IndexedFieldsOf(layer).visible) names->Put(name);
  json->Put("fullTextSearchableFields", names);
}

}  // namespace orvane
