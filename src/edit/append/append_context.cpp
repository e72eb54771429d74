#include "edit/append/append_context.h"

#include "json/parameters.h"
#include "json/vocabulary.h"

namespace orvane {

void ReadAppendFields(IJSONArray* appendFields, AppendContext& context) {
  if (!appendFields || appendFields->Count() == 0) return;
  for (int32_t i = 0; i < appendFields->Count(); ++i) {
    String name;
    if (!appendFields->Get(i, &name)) Fail(E_FAIL);
    context.appendFields.insert(std::move(name));
  }
  const LayerFields& fields = context.targetLayer->fields;
  // One slip would have rows appended that hold nothing.
  if (std::ranges::none_of(context.appendFields, [&](const String& name) { return fields.published.Find(name) >= 0; }))
    Fail(E_FAIL);
  for (const String& id : {fields.oidPropName, fields.globalIdPropName}) {
    if (!id.empty()) context.appendFields.insert(id);
  }
}

void ReadFieldMappings(IJSONArray* fieldMappings, AppendContext& context) {
  if (!fieldMappings) return;
  context.fieldMappings.clear();
  for (int32_t i = 0; i < fieldMappings->Count(); ++i) {
    ComPtr<IJSONObject> mapping;
    if (!fieldMappings->Get(i, &mapping)) Fail(E_FAIL);
    const std::optional<String> name = TextMember(mapping, "name"), source = TextMember(mapping, "source");
    if (!name || !source) Fail(E_FAIL);
    context.fieldMappings.emplace(*name, *source);
  }
}

void ReadLayerMapping(IJSONArray* layerMappings, AppendContext& context) {
  for (int32_t i = 0; layerMappings && i < layerMappings->Count(); ++i) {
    ComPtr<IJSONObject> mapping;
    int32_t id = 0;
    if (!layerMappings->Get(i, &mapping) || !mapping->Get(c_id, &id)) Fail(E_FAIL);
    if (id != context.targetLayerId) continue;
    // Passed over, it would have other rows or fields appended.
    const auto take = [&](std::string_view key, auto* value) {
      if (!TakeIfGiven(mapping, key, value)) Fail(E_FAIL);
    };
    ComPtr<IJSONArray> fieldMappings;
    take("sourceTableName", &context.sourceTableName);
    take("sourceId", &context.sourceId);
    take("fieldMappings", &fieldMappings);
    return ReadFieldMappings(fieldMappings, context);
  }
}

FieldMap BuildFieldMap(const AppendContext& context) {
  const GraphicFeatureLayer& layer = *context.targetLayer;
  FieldMap map;
  for (const PropertyInfo& field : layer.fields.propertyInfos) {
    if (!context.appendFields.empty() && !context.appendFields.contains(field.name)) continue;
    const auto mapping = context.fieldMappings.find(field.name);
    map.emplace(field.name, mapping == context.fieldMappings.end() ? field.name : mapping->second);
  }
  map.erase(layer.fields.lengthFieldName);
  map.erase(layer.fields.areaFieldName);
  if (const Tracking& tracking = layer.tracking.editorTrackingInfo; tracking.enabled) {
    for (const String& name : {tracking.creator, tracking.created, tracking.editor, tracking.edited}) map.erase(name);
  }
  return map;
}

}  // namespace orvane
