#include "writers/layer_lists.h"

#include "controllers/description.h"
#include "json/vocabulary.h"
#include "layer/membership.h"
#include "service/graphic_orvane.h"
#include "service/start/map_connection.h"

namespace orvane {

namespace {

// To a client a group of subtypes is one layer or table.
void PresentGroupAsPlain(IJSONObject* entry) {
  const String type = Member<String>(entry, c_type).value_or("");
  if (EqualNoCase(type, c_SubTypeGroupLayer)) entry->Put(c_type, c_FeatureLayer);
  if (EqualNoCase(type, c_SubTypeGroupTable)) entry->Put(c_type, c_TableTypeName);
}

HRESULT WriteLayerEntries(const GraphicOrvane& service, IJSONArray* mapList, const DescriptionOptions& options,
                          IJSONArray* descriptions) {
  for (int32_t i = 0; mapList && i < mapList->Count(); ++i) {
    ComPtr<IJSONObject> entry, description;
    RETURN_IF_FAILED(mapList->Get(i, entry.Out()));
    const int32_t id = Member<int32_t>(entry, c_id).value_or(-1);
    if (const OrvaneControllerLayer* controller = service.layers.GetControllerLayer(id)) {
      WriteControllerInfo(*controller, options.capabilities, entry);
      RETURN_IF_FAILED(descriptions->Add(entry));
    }
    const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
    if (!layer || (IsValidationErrorTable(*layer) && IsInPublishingTools())) continue;
    PresentGroupAsPlain(entry);
    RETURN_IF_FAILED(QueryJSONLayer(service, *layer, entry, options, description.Out()));
    RETURN_IF_FAILED(WriteMaxRecordCounts(service, *layer, description));
    RETURN_IF_FAILED(descriptions->Add(description));
  }
  return S_OK;
}

// No list of the map has them. Where layers and tables are listed apart, each stands with its kind.
HRESULT WriteSystemLayers(const GraphicOrvane& service, bool withLayers, bool withTables,
                          const DescriptionOptions& options, IJSONArray* descriptions) {
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    if (!IsSystemLayer(*layer) || !(layer->IsTable() ? withTables : withLayers)) continue;
    ComPtr<IJSONObject> ofMap, description;
    RETURN_IF_FAILED(service.map.server->DescribeLayer(id, ofMap.Out()));
    RETURN_IF_FAILED(QueryJSONLayer(service, *layer, ofMap, options, description.Out()));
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
  RETURN_IF_FAILED(WriteSystemLayers(service, mapLayers, mapTables, options, list));
  return list.CopyTo(descriptions);
}

HRESULT WriteServiceRelationships(const GraphicOrvane& service, IJSONObject* json, bool includeAll) {
  const ComPtr<IJSONArray> list = MakeJSONArray();
  for (const auto& [id, relationship] : service.relationships.GetRelationships()) {
    if (!includeAll && LeadsToAssets(relationship)) continue;
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    RETURN_IF_FAILED(QueryRelationship(id, relationship, entry));
    RETURN_IF_FAILED(list->Add(entry));
  }
  return json->Add("relationships", list);
}

}  // namespace orvane
