/*
 * Builds the JSON lists that describe a service's layers, tables and relationships.
 * WriteLayersAndTables runs through the map's layers and then its tables, looks each entry up by
 * its id in the service, and appends the result to one shared array. The system layers come last,
 * since they are found in the service's own tables and not in the map's lists. Relationships are
 * written separately, into an object that the caller owns.
 */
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
  // Both tests look at the type as it was read, so the change made here cannot affect the next
  // line. An entry without a type matches neither and stays as it is.
  if (EqualNoCase(type, c_SubTypeGroupLayer)) entry->Put(c_type, c_FeatureLayer);
  if (EqualNoCase(type, c_SubTypeGroupTable)) entry->Put(c_type, c_TableTypeName);
}

void WriteLayerEntries(const GraphicOrvane& service, IJSONArray* mapList, const DescriptionOptions& options,
                       IJSONArray* descriptions) {
  for (int32_t i = 0; mapList && i < mapList->Count(); ++i) {
    ComPtr<IJSONObject> entry;
    mapList->Get(i, &entry);
    const int32_t id = Member<int32_t>(entry, c_id).value_or(-1);
    // A controller layer goes out as the map's own entry, completed in place. There is no
    // description to make for it, so the check below passes over an id that GetLayer does not
    // know.
    if (const OrvaneControllerLayer* controller = service.layers.GetControllerLayer(id)) {
      WriteControllerInfo(*controller, options.capabilities, entry);
      descriptions->Put(entry);
    }
    const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
    if (!layer || (IsValidationErrorTable(*layer) && IsInPublishingTools())) continue;
    // Has to come before QueryJSONLayer, which takes the entry as the map's description.
    PresentGroupAsPlain(entry);
    const ComPtr<IJSONObject> description = QueryJSONLayer(service, *layer, entry, options);
    WriteMaxRecordCounts(service, *layer, description);
    descriptions->Put(description);
  }
}

// No list of the map has them. Where layers and tables are listed apart, each stands with its kind.
void WriteSystemLayers(const GraphicOrvane& service, bool withLayers, bool withTables,
                       const DescriptionOptions& options, IJSONArray* descriptions) {
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    // Each kind has its own switch: with layers wanted and tables not, a system table is passed
    // over and a system feature layer is listed.
    if (!IsSystemLayer(*layer) || !(layer->IsTable() ? withTables : withLayers)) continue;
    descriptions->Put(QueryJSONLayer(service, *layer, service.map.server->DescribeLayer(id), options));
  }
}

}  // namespace

ComPtr<IJSONArray> WriteLayersAndTables(const GraphicOrvane& service, IJSONArray* mapLayers, IJSONArray* mapTables,
                                        const DescriptionOptions& options) {
  ComPtr<IJSONArray> list = MakeJSONArray();
  WriteLayerEntries(service, mapLayers, options, list);
  WriteLayerEntries(service, mapTables, options, list);
  // Here the lists only serve as flags: a null list means that its kind is not wanted.
  WriteSystemLayers(service, mapLayers, mapTables, options, list);
  return list;
}

void WriteServiceRelationships(const GraphicOrvane& service, IJSONObject* json, bool includeAll) {
  const ComPtr<IJSONArray> list = MakeJSONArray();
  for (const auto& [id, relationship] : service.relationships.GetRelationships()) {
    if (!includeAll && LeadsToAssets(relationship)) continue;
    const ComPtr<IJSONObject> entry = MakeJSONObject();
    QueryRelationship(id, relationship, entry);
    list->Put(entry);
  }
  // Put even when the list is empty, so that a client finds [] and not a missing member.
  json->Put("relationships", list);
}

}  // namespace orvane
