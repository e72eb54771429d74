/*
 * Writes feature sets and related record sets as typed AMF objects. StartObject declares the
 * members of a class, and their values must then follow in exactly that order, without names.
 * Members that are not declared, such as the transfer limit flag, come last and carry their names.
 * WriteHeader has to run before the features, because it puts the spatial reference into the shape
 * options that the encoder is made from. The class indices are kept between calls, so a serializer
 * belongs to one writer.
 */
#include "writers/amf_serializer.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "json/vocabulary.h"
#include "layer/graphic_feature_layer.h"
#include "writers/cursor_answers.h"
#include "writers/feature_set_members.h"

namespace orvane {

namespace {

// A length is told for these types and only if it is positive. A String field of length 50 gives
// 50; a numeric field gives null even if its record has a length.
bool TellsLength(const Field& field) {
  constexpr FieldType kTypes[] = {FieldType::String, FieldType::Date, FieldType::GUID, FieldType::GlobalID,
                                  FieldType::XML};
  return field.length > 0 && std::ranges::count(kTypes, field.type) > 0;
}

}  // namespace

// The spatial reference is not known yet; WriteHeader sets it for each set. m_pieces writes to the
// same writer, so its output and the serializer's own form one stream.
AMFSerializerZRN::AMFSerializerZRN(AMFWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes)
    : m_writer(writer), m_layer(layer), m_shapeOutput(ShapeOutputFor(layer, shapes, nullptr)), m_pieces(writer) {}

void AMFSerializerZRN::WriteFeatureSet(const DataObjects& set) {
  m_writer.StartObject(
      "com.kelvo.opx.tasks.FeatureSet",
      {"objectIdFieldName", "globalIdFieldName", c_geometryType, c_spatialReference, c_fields, c_features}, true,
      &m_featureSetClass);
  m_writer.WriteString(m_layer.fields.oidPropName);
  m_writer.WriteString(m_layer.fields.globalIdPropName);
  // Supplies three of the declared values: geometry type, spatial reference and fields.
  // WriteFeatures supplies the last one, so neither call can be moved or left out.
  WriteHeader(set.objects, set.spatialReference);
  WriteFeatures(set.objects);
  EndSet(set.objects, set.exceeded);
}

// Records without grouping become a single group whose objectId is null, so clients read both
// forms in the same way.
void AMFSerializerZRN::WriteRelatedRecordSet(const DataObjects& set) {
  StartRelatedRecordSet();
  WriteHeader(set.objects, set.spatialReference);
  m_writer.StartArray(1);
  WriteRelatedRecordGroup(std::nullopt, set.objects);
  m_writer.EndArray();
  EndSet(set.objects, set.exceeded);
}

// Groups without records are left out. Type, reference and fields are taken from the first records
// found and stand for all groups. If there are none, the empty array makes all three null and the
// list of groups is empty.
void AMFSerializerZRN::WriteRelatedRecordSet(const DataObjectGroups& groups) {
  const auto hasRecords = [](const DataObjectGroup& group) { return !group.objects.empty(); };
  const DataObjectArray none;
  const DataObjectArray* found = FirstRecords(groups);
  const DataObjectArray& first = found ? *found : none;
  StartRelatedRecordSet();
  WriteHeader(first, groups.spatialReference);
  // The array's length is written ahead of its elements, so the count and the loop must use the
  // same test.
  m_writer.StartArray(static_cast<int32_t>(std::ranges::count_if(groups.groups, hasRecords)));
  for (const DataObjectGroup& group : groups.groups) {
    if (hasRecords(group)) WriteRelatedRecordGroup(group.groupId, group.objects);
  }
  m_writer.EndArray();
  EndSet(first, groups.exceeded);
}

// The values of geometry type, spatial reference and fields. The shapes that follow are in that reference.
void AMFSerializerZRN::WriteHeader(const DataObjectArray& objects, ISpatialReference* reference) {
  // Set even if there is no geometry, so that the reference of an earlier set does not remain.
  m_shapeOutput.reference = reference;
  IGeometry* geometry = FirstGeometry(objects);
  m_writer.WriteVariant(geometry ? Variant(TypeText(geometry->Type())) : Variant::Null());
  m_pieces.WriteSpatialReference(geometry ? reference : nullptr);
  WriteFields(objects);
}

// Describes the layer's fields that the first object has as properties, in the layer's order. If
// the layer has five fields and the query returned two of them, two are written. Without objects
// the value is null; a first object without properties gives an empty array.
void AMFSerializerZRN::WriteFields(const DataObjectArray& objects) {
  if (objects.empty()) return m_writer.WriteNull();
  IPropertySet* attributes = objects.front().properties;
  const auto isThere = [&](const PropertyInfo& info) { return attributes && attributes->Find(info.name); };
  m_writer.StartArray(static_cast<int32_t>(std::ranges::count_if(m_layer.fields.propertyInfos, isThere)));
  for (const PropertyInfo& info : m_layer.fields.propertyInfos) {
    if (!isThere(info)) continue;
    m_pieces.StartField();
    m_writer.WriteString(info.name);
    m_writer.WriteString(info.alias.empty() ? info.name : info.alias);
    m_writer.WriteString(GetFieldTypeName(info.type));
    m_writer.WriteVariant(TellsLength(info) ? Variant(info.length) : Variant::Null());
    m_writer.EndObject();
  }
  m_writer.EndArray();
}

void AMFSerializerZRN::WriteFeatures(const DataObjectArray& objects) {
  // One encoder serves all features of the array. It is created here, after WriteHeader has set
  // the reference in m_shapeOutput.
  ShapeEncoder shapes(m_shapeOutput);
  m_writer.StartArray(static_cast<int32_t>(objects.size()));
  for (const DataObject& object : objects) WriteFeature(object, shapes);
  m_writer.EndArray();
}

void AMFSerializerZRN::WriteFeature(const DataObject& object, ShapeEncoder& shapes) {
  m_pieces.StartFeature();
  // The attributes form a class without a name or declared members, so each value is preceded by
  // its name. An object without properties still gets an empty one, which keeps the feature's
  // values in order.
  m_writer.StartObject("", {}, true, &m_attributesClass);
  for (const auto& [name, value] : object.properties ? object.properties->Items() : std::span<const NamedValue>()) {
    // Object references and byte values are not written as attributes. The test comes before
    // WriteMemberName, because a name without a value would spoil the stream.
    if (value.Type() == VT_UNKNOWN || value.IsBytes()) continue;
    m_writer.WriteMemberName(name);
    m_writer.WriteVariant(value);
  }
  m_writer.EndObject();
  // A row without geometry passes null, but WriteGeometry is still called, since the feature's
  // geometry value must be filled.
  const Shape* shape = object.IsFeature() && object.geometry ? &object.geometry->Get() : nullptr;
  m_pieces.WriteGeometry(shape, shapes);
  m_writer.EndObject();
}

void AMFSerializerZRN::StartRelatedRecordSet() {
  m_writer.StartObject("com.kelvo.opx.tasks.RelatedRecordSet",
                       {c_geometryType, c_spatialReference, c_fields, "relatedRecordGroups"}, true, &m_recordSetClass);
}

void AMFSerializerZRN::WriteRelatedRecordGroup(std::optional<int64_t> objectId, const DataObjectArray& records) {
  // Ids are written as 32-bit integers, so 3000000000, which exceeds 2147483647, fails instead of
  // being cut off. The header and earlier groups are already in the writer by then, so its content
  // is incomplete after this failure.
  if (objectId && !std::in_range<int32_t>(*objectId)) {
    LogOIDConversionError(*objectId);
    Fail(E_ID_TOO_LARGE);
  }
  m_writer.StartObject("com.kelvo.opx.tasks.RelatedRecordGroup", {"objectId", "relatedRecords"}, false, &m_groupClass);
  m_writer.WriteVariant(objectId ? Variant(static_cast<int32_t>(*objectId)) : Variant::Null());
  WriteFeatures(records);
  m_writer.EndObject();
}

// Adds the undeclared members and closes the set, so it must come after all declared values. The
// limit flag appears only when it is true, and the Z and M flags only when there is a geometry.
void AMFSerializerZRN::EndSet(const DataObjectArray& objects, bool exceeded) {
  if (exceeded) {
    m_writer.WriteMemberName(c_exceededTransferLimit);
    m_writer.WriteBoolean(true);
  }
  if (FirstGeometry(objects)) m_pieces.WriteZMFlags(m_shapeOutput.z, m_shapeOutput.m);
  m_writer.EndObject();
}

}  // namespace orvane
