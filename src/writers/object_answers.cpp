/*
 * Writes data objects that are already in memory as JSON: one feature, a feature set, or related
 * records with or without groups. Each method makes an ObjectWriter over the serializer's own
 * writer, which adds fields, features and groups with one shape encoder. The JSON is written as a
 * stream, so the order of calls is the order of the members, and what is started must be ended.
 * The methods for sets and related records also set m_writtenCount to what they have written.
 */
#include <algorithm>

#include "geodatabase/json_requests.h"
#include "json/vocabulary.h"
#include "layer/fields.h"
#include "writers/cursor_answers.h"
#include "writers/feature_set_members.h"
#include "writers/json_serializer.h"

namespace orvane {

namespace {

constexpr char kGroupsKey[] = "relatedRecordGroups";

// Rows that were only counted are not there.
int64_t CountOf(const auto& set) { return std::max<int64_t>(set.counted, std::ssize(set.objects)); }

// Data objects of one layer, with one shape encoder for all of them.
class ObjectWriter {
 public:
  // Writer and layer are held by reference and must outlive this object. The encoder is made for
  // one spatial reference, so all shapes given to it must be in that one.
  ObjectWriter(JSONWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes,
               ISpatialReference* reference)
      : m_writer(writer), m_layer(layer), m_shapes(ShapeOutputFor(layer, shapes, reference)) {}

  // As the first object has them; nothing without one.
  void WriteDataObjectFields(const DataObjectArray& objects) {
    if (objects.empty()) return;
    m_writer.StartArray(c_fields);
    for (const NamedValue& attribute : Attributes(objects.front())) {
      // An attribute that the layer has no property for gets no entry among the fields, though
      // WriteFeature still writes its value.
      if (const PropertyInfo* info = FindPropertyInfo(m_layer, attribute.name)) WriteAnswerField(m_writer, *info);
    }
    m_writer.EndArray();
  }

  void WriteFeature(const JSONName& name, const DataObject& object) {
    m_writer.StartObject(name);
    // Without a shape the member is left out altogether, not written as null.
    if (object.IsFeature() && object.geometry) {
      m_shapes.Append(object.geometry->Get(), m_writer.Raw(c_geometry));
    }
    m_writer.StartObject(c_attributes);
    for (const NamedValue& attribute : Attributes(object)) WriteAttribute(attribute);
    m_writer.EndObject();
    if (object.assetMappings) WriteAssetMappings(m_writer, "assetMappings", *object.assetMappings);
    m_writer.EndObject();
  }

  void WriteFeatures(std::string_view key, const DataObjectArray& objects) {
    m_writer.StartArray(key);
    // The empty name is for elements of an array, which have no key.
    for (const DataObject& object : objects) WriteFeature({}, object);
    m_writer.EndArray();
  }

  void WriteRelatedRecordGroup(std::optional<int64_t> objectId, const DataObjectArray& records) {
    m_writer.StartObject();
    // Records that are not grouped by an object have no id to give.
    if (objectId) m_writer.Write(c_objectId, *objectId);
    WriteFeatures("relatedRecords", records);
    m_writer.EndObject();
  }

  void WriteRelatedCount(const DataObjectGroup& group) {
    m_writer.StartObject();
    m_writer.Write(c_objectId, group.groupId);
    // The larger of the two numbers counts: 12 counted rows without objects give 12, and 3 objects
    // with a count of 0 give 3.
    m_writer.Write("count", CountOf(group));
    m_writer.EndObject();
  }

 private:
  static std::span<const NamedValue> Attributes(const DataObject& object) {
    // An object without properties still gets its attributes member, as an empty object.
    return object.properties ? object.properties->Items() : std::span<const NamedValue>();
  }

  // Only a date is written in more than one way, so only a date needs its field.
  void WriteAttribute(const NamedValue& attribute) {
    const PropertyInfo* info = attribute.value.Type() == VT_DATE ? FindPropertyInfo(m_layer, attribute.name) : nullptr;
    // A date whose name the layer does not know is written like any other value.
    if (info) {
      m_writer.Write(attribute.name, ValueForJSON(attribute.value, info->type));
    } else {
      m_writer.Write(attribute.name, attribute.value);
    }
  }

  JSONWriter& m_writer;
  const GraphicFeatureLayer& m_layer;
  ShapeEncoder m_shapes;
};

void WriteSetHeader(JSONWriter& writer, const GraphicFeatureLayer& layer, const ShapeParameters& shapes,
                    const DataObjects& set) {
  // The kind of shape is taken from the objects themselves, not from the layer. A set without any
  // geometry gets no header.
  IGeometry* geometry = FirstGeometry(set.objects);
  if (!geometry || layer.IsTable()) return;
  WriteShapeKind(writer, WrittenGeometryType(geometry->Type(), shapes), set.spatialReference);
  WriteDatumTransformation(writer, shapes);
  WriteDimensions(writer, layer, shapes);
}

// Closes the object that the caller has started. The flag appears only when it is true.
void EndRelatedResult(JSONWriter& writer, bool exceeded) {
  if (exceeded) writer.Write(c_exceededTransferLimit, true);
  writer.EndObject();
}

}  // namespace

void JSONSerializerZRN::WriteFeature(const JSONName& name, const DataObject& object) {
  // There is no set here to name the spatial reference, so the shape's own is used.
  ISpatialReference* reference = object.geometry ? object.geometry->Get().reference.Get() : nullptr;
  ObjectWriter(m_writer, m_layer, m_options.shapes, reference).WriteFeature(name, object);
}

// Starts and ends no object of its own: the caller must have one open. The related results below
// open theirs.
void JSONSerializerZRN::WriteFeatureSet(const DataObjects& set) {
  ObjectWriter objects(m_writer, m_layer, m_options.shapes, set.spatialReference);
  WriteIdFieldNames(m_writer, m_layer);
  WriteSetHeader(m_writer, m_layer, m_options.shapes, set);
  objects.WriteDataObjectFields(set.objects);
  objects.WriteFeatures(c_features, set.objects);
  m_writtenCount = std::ssize(set.objects);
  if (set.exceeded) m_writer.Write(c_exceededTransferLimit, true);
}

void JSONSerializerZRN::WriteRelatedQueryResult(const DataObjects& set, bool countOnly) {
  // A count is a single thing written, however large its number is.
  m_writtenCount = countOnly ? 1 : std::ssize(set.objects);
  m_writer.StartObject();
  if (countOnly) {
    m_writer.Write("count", CountOf(set));
    return EndRelatedResult(m_writer, set.exceeded);
  }
  ObjectWriter objects(m_writer, m_layer, m_options.shapes, set.spatialReference);
  WriteSetHeader(m_writer, m_layer, m_options.shapes, set);
  objects.WriteDataObjectFields(set.objects);
  m_writer.StartArray(kGroupsKey);
  // The whole set stands as one group without an id, so that it has the same form as a grouped
  // answer. It is there even when no record is.
  objects.WriteRelatedRecordGroup(std::nullopt, set.objects);
  m_writer.EndArray();
  EndRelatedResult(m_writer, set.exceeded);
}

void JSONSerializerZRN::WriteRelatedQueryResult(const DataObjectGroups& groups, bool countOnly) {
  m_writtenCount = 0;
  ObjectWriter objects(m_writer, m_layer, m_options.shapes, groups.spatialReference);
  m_writer.StartObject();
  // Shape kind and fields are described once, from the first records, and hold for all groups. A
  // count needs neither.
  if (const DataObjectArray* first = FirstRecords(groups); first && !countOnly) {
    if (IGeometry* geometry = FirstGeometry(*first)) {
      WriteShapeKind(m_writer, WrittenGeometryType(geometry->Type(), m_options.shapes), groups.spatialReference);
      WriteDimensions(m_writer, m_layer, m_options.shapes);
      WriteDatumTransformation(m_writer, m_options.shapes);
    }
    objects.WriteDataObjectFields(*first);
  }
  m_writer.StartArray(kGroupsKey);
  for (const DataObjectGroup& group : groups.groups) {
    // A count is written for each group, also for an empty one, while an empty group of records is
    // left out. Groups of 2, 0 and 3 records give three counts and a written count of 3, or else
    // two groups and a written count of 5.
    if (countOnly) {
      objects.WriteRelatedCount(group);
      ++m_writtenCount;
    } else if (!group.objects.empty()) {
      objects.WriteRelatedRecordGroup(group.groupId, group.objects);
      m_writtenCount += std::ssize(group.objects);
    }
  }
  m_writer.EndArray();
  EndRelatedResult(m_writer, groups.exceeded);
}

}  // namespace orvane
