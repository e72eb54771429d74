/*
 * Writes the members that surround the features of a JSON answer and picks the first usable
 * geometry or record list from given objects. The writers append to an object that the caller has
 * open, so the order of calls is the order in the answer.
 */
#include "writers/feature_set_members.h"

#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "layer/description_members.h"
#include "layer/graphic_feature_layer.h"

namespace orvane {

void WriteIdFieldNames(JSONWriter& writer, const GraphicFeatureLayer& layer) {
  writer.Write("objectIdFieldName", layer.fields.oidPropName);
  writer.Write("globalIdFieldName", layer.fields.globalIdPropName);
}

void WriteShapeKind(JSONWriter& writer, GeometryType type, ISpatialReference* reference) {
  writer.Write(c_geometryType, TypeText(type));
  AppendReference(reference, false, writer.Raw(c_spatialReference));
}

void WriteDimensions(JSONWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes) {
  // The layer decides whether the member appears, the request decides its value: a layer with M
  // that is asked without it gives false.
  if (layer.geometry.hasM) writer.Write(c_hasM, shapes.returnM);
  if (layer.geometry.hasZ) writer.Write(c_hasZ, shapes.returnZ);
}

void WriteDatumTransformation(JSONWriter& writer, const ShapeParameters& shapes) {
  if (shapes.datumTransformation) AppendTransformation(shapes.datumTransformation, writer.Raw(c_datumTransformation));
}

void WriteAnswerField(JSONWriter& writer, const Field& field) {
  writer.StartObject();
  writer.Write(c_name, field.name);
  // A field without an alias shows its name, so the member is never missing.
  writer.Write(c_alias, field.alias.empty() ? field.name : field.alias);
  writer.Write(c_type, GetFieldTypeName(field.type));
  if (ShowsLength(field) && field.length > 0) writer.Write(c_length, field.length);
  writer.EndObject();
}

void WriteAssetMappings(JSONWriter& writer, const char* key, std::span<const AssetMapping> mappings) {
  writer.StartArray(key);
  for (const AssetMapping& mapping : mappings) WriteJSON(mapping, writer);
  writer.EndArray();
}

std::string_view GetFieldTypeName(FieldType type) { return TextOf(fieldTypes, static_cast<int32_t>(type)); }

IGeometry* FirstGeometry(const DataObjectArray& objects) {
  for (const DataObject& object : objects) {
    // Objects that are not features are passed over even when they hold a geometry.
    if (object.IsFeature() && object.geometry) return object.geometry;
  }
  return nullptr;
}

const DataObjectArray* FirstRecords(const DataObjectGroups& groups) {
  for (const DataObjectGroup& group : groups.groups) {
    // The result points into `groups` and is valid only as long as that is.
    if (!group.objects.empty()) return &group.objects;
  }
  return nullptr;
}

}  // namespace orvane
