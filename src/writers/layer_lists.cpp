#include "writers/layer_lists.h"

#include "json/vocabulary.h"
#include "service/graphic_orvane.h"

namespace orvane {

namespace {

// To a client a group of subtypes is one layer or table.
void PresentGroupAsPlain(IJSONObject* entry) {
  const String type = Member<String>(entry, "type").value_or("");
  if (EqualNoCase(type, c_SubTypeGroupLayer)) entry->Put("type", c_FeatureLayer);
  if (EqualNoCase(type, c_SubTypeGroupTable)) entry->Put("type", c_TableTypeName);
}

HRESULT WriteLayerEntries(const GraphicOrvane& service, IJSONArray* mapList, const DescriptionOptions& options,
                          IJSONArray* descriptions) {
  for (int32_t i = 0; mapList && i < mapList->Count(); ++i) {
    ComPtr<IJSONObject> entry, description;
    RETURN_IF_FAILED(mapList->Get(i, entry.Out()));
    const GraphicFeatureLayer* layer = service.layers.GetLayer(Member<int32_t>(entry, "id").value_or(-1));
    if (!layer) continue;
    PresentGroupAsPlain(entry);
    RETURN_IF_FAILED(QueryJSONLayer(service, *layer, entry, options, description.Out()));
    RETURN_IF_FAILED(WriteMaxRecordCounts(service, *layer, description));
    RETURN_IF_FAILED(descriptions->Add(description));
  }
  return S_OK;
}

}  // namespace

HRESULT WriteLayersAndTables(const GraphicOrvane& service, IJSONArray* mapLayers, IJSONArray* mapTables,
                             const DescriptionOptions& options, IJSONArray** descriptions) {
  *descriptions = nullptr;
  const ComPtr<IJSONArray> list = MakeJSONArray();
  RETURN_IF_FAILED(WriteLayerEntries(service, mapLayers, options, list));
  RETURN_IF_FAILED(WriteLayerEntries(service, mapTables, options, list));
  return list.CopyTo(descriptions);
}

HRESULT WriteServiceRelationships(const GraphicOrvane& service, IJSONObject* json) {
  const ComPtr<IJSONArray> list = MakeJSONArray();
  for (const auto& [id, relationship] : service.relationships.GetRelationships()) {
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    RETURN_IF_FAILED(QueryRelationship(id, relationship, entry));
    RETURN_IF_FAILED(list->Add(entry));
  }
  return json->Add("relationships", list);
}

}  // namespace orvane
