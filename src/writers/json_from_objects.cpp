/*
 * Turns data objects already held in memory into feature JSON: one object, a feature set, or the
 * related records of a query, either flat or in groups. The serializer's methods make an
 * ObjectWriter that ties the writer, the layer and one shape encoder together, then call it for
 * the fields and the rows. Everything goes to the same writer in sequence, so the order of calls
 * is the order of the members in the answer. The written count is kept alongside for
 * WrittenCount().
 */
#include <algorithm>

#include "geodatabase/json_requests.h"
#include "json/vocabulary.h"
#include "layer/fields.h"
#include "writers/feature_set_members.h"
#include "writers/json_serializer.h"
#include "writers/row_layout.h"

namespace orvane {

namespace {

constexpr char kGroupsKey[] = "relatedRecordGroups";

// Rows that were only counted are not there.
int64_t CountOf(const auto& set) { return std::max<int64_t>(set.counted, std::ssize(set.objects)); }

// Data objects of one layer, with one shape encoder for all of them.
class ObjectWriter {
 public:
  // The encoder is made once from `reference`, so one ObjectWriter serves objects that share a
  // spatial reference. Writer and layer are kept as references and must outlive it.
  ObjectWriter(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureOptions& options,
               ISpatialReference* reference)
      : m_writer(writer), m_layer(layer), m_shapes(ShapeOutputFor(layer, options, reference)) {}

  // As the first object has them; nothing without one.
  void WriteDataObjectFields(const DataObjectArray& objects) {
    if (objects.empty()) return;
    m_writer.StartArray(gFieldsName);
    for (const NamedValue& attribute : Attributes(objects.front())) {
      // An attribute the layer has no field for gets no entry here, though WriteFeature still
      // writes its value.
      if (const PropertyInfo* info = FindPropertyInfo(m_layer, attribute.name)) WriteAnswerField(m_writer, *info);
    }
    m_writer.EndArray();
  }

  HRESULT WriteFeature(const JSONName& name, const DataObject& object) {
    m_writer.StartObject(name);
    // A row without a shape has no geometry member at all, not a null one.
    if (object.IsFeature() && object.geometry) {
      RETURN_IF_FAILED(m_shapes.Append(object.geometry->Get(), m_writer.Raw(gGeometryName)));
    }
    m_writer.StartObject(gAttributesName);
    for (const NamedValue& attribute : Attributes(object)) WriteAttribute(attribute);
    m_writer.EndObject();
    if (object.assetMappings) WriteAssetMappings(m_writer, gAssetMappings, *object.assetMappings);
    m_writer.EndObject();
    // Apart from the shape, the steps above are not checked one by one, so the writer's own result
    // is what tells the caller.
    return m_writer.Result();
  }

  HRESULT WriteFeatures(std::string_view key, const DataObjectArray& objects) {
    m_writer.StartArray(key);
    for (const DataObject& object : objects) RETURN_IF_FAILED(WriteFeature({}, object));
    m_writer.EndArray();
    return S_OK;
  }

  // Without an `objectId` the group holds only its records; the flat result uses that form.
  HRESULT WriteRelatedRecordGroup(std::optional<int64_t> objectId, const DataObjectArray& records) {
    m_writer.StartObject();
    if (objectId) m_writer.Write(c_objectId, *objectId);
    RETURN_IF_FAILED(WriteFeatures("relatedRecords", records));
    m_writer.EndObject();
    return S_OK;
  }

  void WriteRelatedCount(const DataObjectGroup& group) {
    m_writer.StartObject();
    m_writer.Write(c_objectId, group.groupId);
    m_writer.Write("count", CountOf(group));
    m_writer.EndObject();
  }

 private:
  // An object without properties yields an empty span, so its "attributes" is written as an empty
  // object.
  static std::span<const NamedValue> Attributes(const DataObject& object) {
    return object.properties ? object.properties->Items() : std::span<const NamedValue>();
  }

  // Only a date is written in more than one way, so only a date needs its field.
  void WriteAttribute(const NamedValue& attribute) {
    // A date whose name the layer does not know falls through to the plain write below.
    const PropertyInfo* info = attribute.value.Type() == VT_DATE ? FindPropertyInfo(m_layer, attribute.name) : nullptr;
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

// The first shape speaks for the whole set. A table, or a set in which no shape is found, gets
// none of these members.
void WriteSetHeader(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureOptions& options,
                    const DataObjects& set) {
  IGeometry* geometry = FirstGeometry(set.objects);
  if (!geometry || layer.IsTable()) return;
  WriteShapeKind(writer, WrittenGeometryType(geometry->Type(), options), set.spatialReference);
  WriteDatumTransformation(writer, options);
  WriteDimensions(writer, layer, options);
}

// The flag is written only when true, so a missing member means the limit was not exceeded.
HRESULT EndRelatedResult(JSONWriter& writer, bool exceeded) {
  if (exceeded) writer.Write(gExceededTransferLimitName, true);
  writer.EndObject();
  return writer.Result();
}

}  // namespace

HRESULT JSONSerializerZRN::WriteFeature(const JSONName& name, const DataObject& object) {
  // A single object brings no set with a reference, so its own shape supplies it; without a shape
  // it is null.
  ISpatialReference* reference = object.geometry ? object.geometry->Get().reference.Get() : nullptr;
  return ObjectWriter(m_writer, m_layer, m_options, reference).WriteFeature(name, object);
}

HRESULT JSONSerializerZRN::WriteFeatureSet(const DataObjects& set, bool exceeded) {
  ObjectWriter objects(m_writer, m_layer, m_options, set.spatialReference);
  WriteIdFieldNames(m_writer, m_layer);
  WriteSetHeader(m_writer, m_layer, m_options, set);
  objects.WriteDataObjectFields(set.objects);
  RETURN_IF_FAILED(objects.WriteFeatures(gFeaturesName, set.objects));
  m_writtenCount = std::ssize(set.objects);
  if (exceeded) m_writer.Write(gExceededTransferLimitName, true);
  return m_writer.Result();
}

HRESULT JSONSerializerZRN::WriteRelatedQueryResult(const DataObjects& set, bool countOnly, bool exceeded) {
  // A count is one answer whatever its size: 250 counted rows give "count": 250 and a written
  // count of 1.
  m_writtenCount = countOnly ? 1 : std::ssize(set.objects);
  m_writer.StartObject();
  if (countOnly) {
    m_writer.Write("count", CountOf(set));
    return EndRelatedResult(m_writer, exceeded);
  }
  ObjectWriter objects(m_writer, m_layer, m_options, set.spatialReference);
  WriteSetHeader(m_writer, m_layer, m_options, set);
  objects.WriteDataObjectFields(set.objects);
  m_writer.StartArray(kGroupsKey);
  // The flat result is one group without an object id, and it is there even when the set is empty.
  RETURN_IF_FAILED(objects.WriteRelatedRecordGroup(std::nullopt, set.objects));
  m_writer.EndArray();
  return EndRelatedResult(m_writer, exceeded);
}

HRESULT JSONSerializerZRN::WriteRelatedQueryResult(const DataObjectGroups& groups, bool countOnly, bool exceeded) {
  m_writtenCount = 0;
  ObjectWriter objects(m_writer, m_layer, m_options, groups.spatialReference);
  m_writer.StartObject();
  if (const DataObjectArray* first = FirstRecords(groups); first && !countOnly) {
    if (IGeometry* geometry = FirstGeometry(*first)) {
      WriteShapeKind(m_writer, WrittenGeometryType(geometry->Type(), m_options), groups.spatialReference);
      WriteDimensions(m_writer, m_layer, m_options);
      WriteDatumTransformation(m_writer, m_options);
    }
    objects.WriteDataObjectFields(*first);
  }
  m_writer.StartArray(kGroupsKey);
  for (const DataObjectGroup& group : groups.groups) {
    // Counted groups are written even at zero, while groups of rows are skipped when empty. Groups
    // of 2, 0 and 5 records give two groups and a written count of 7; with `countOnly` and the
    // same sizes they give three entries and a written count of 3.
    if (countOnly) {
      objects.WriteRelatedCount(group);
      ++m_writtenCount;
    } else if (!group.objects.empty()) {
      RETURN_IF_FAILED(objects.WriteRelatedRecordGroup(group.groupId, group.objects));
      m_writtenCount += std::ssize(group.objects);
    }
  }
  m_writer.EndArray();
  return EndRelatedResult(m_writer, exceeded);
}

}  // namespace orvane
