/*
 * Writes the rows of a cursor as a JSON feature set or GeoJSON collection and reports failure
 * through HRESULT. LayOutRows supplies columns, limit and shape settings; the header goes out
 * first, then the features, then asset maps and the exceeded flag. The result of the last cursor
 * step is carried through the whole method, since it tells a row in hand, the end of the rows and
 * an error apart.
 */
#include "json/vocabulary.h"
#include "layer/asset_mappings.h"
#include "layer/fields.h"
#include "module/log.h"
#include "writers/feature_set_members.h"
#include "writers/json_serializer.h"
#include "writers/row_layout.h"

namespace orvane {

namespace {

void WriteFeatureSetHeader(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureOptions& options,
                           const FeatureFormat& format) {
  WriteIdFieldNames(writer, layer);
  if (layer.IsTable()) return;
  WriteShapeKind(writer, format.geometryType, format.shape.reference);
  WriteDimensions(writer, layer, options);
  WriteDatumTransformation(writer, options);
}

void WriteFeatureCollectionHeader(JSONWriter& writer, ISpatialReference* reference) {
  writer.Write(c_type, "FeatureCollection");
  // WGS84 is what GeoJSON implies, so it is not named.
  if (reference && reference->Code() != kWgs84) AppendCrs(reference, writer.Raw("crs"));
}

void WriteCursorFields(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureFormat& format) {
  writer.StartArray(gFieldsName);
  for (const auto& [position, name] : format.columns) {
    if (const PropertyInfo* info = FindPropertyInfo(layer, name)) WriteAnswerField(writer, *info);
  }
  writer.EndArray();
}

void WriteAssetMapFields(JSONWriter& writer, const Objects3D& objects) {
  writer.StartArray(gAssetMapFields);
  for (const Field& field : objects.AssetMapFields()) {
    writer.StartObject();
    writer.Write(gFieldName, field.name);
    writer.Write(gFieldType, GetFieldTypeName(field.type));
    writer.Write(gFieldAlias, field.alias);
    // Other types have no length worth telling.
    if (field.type == FieldType::String) writer.Write(gFieldLength, field.length);
    writer.EndObject();
  }
  writer.EndArray();
}

void WriteExceeded(JSONWriter& writer, const GraphicFeatureLayer& layer, int64_t limit, bool geoJson) {
  LogMessage(kLogEverything, "JSONSerializerZRN::WriteInnerJSONFromCursor", LogCode::Warning,
             "Result limit: %d reached; ignoring any remaining objects in the query result for %s: %s.", limit,
             layer.KindWord(), layer.name);
  // Comes after the features array, so a reader learns of the cut only at the end.
  writer.Write(gExceededTransferLimitName, true);
  if (!geoJson) return;
  writer.StartObject(gProperties);
  writer.Write(gExceededTransferLimitName, true);
  writer.EndObject();
}

}  // namespace

HRESULT JSONSerializerZRN::WriteInnerJSONFromCursor(ICursor* cursor, const QueryFilter& filter) {
  m_writtenCount = 0;
  RowLayout layout;
  // Nothing has been written yet, so a layout that fails leaves the text as it was.
  RETURN_IF_FAILED(LayOutRows(m_layer, cursor, filter, m_options, &layout));
  FeatureFormat& format = layout.format;
  Objects3D objects;
  if (m_options.objectClass) RETURN_IF_FAILED(objects.Init(m_options.objectClass));
  const bool writesAssetMaps = m_options.objectClass && !m_options.formatOf3DObjects.empty();
  format.collectGlobalIds = writesAssetMaps;
  // Changed before the header is written, so that "geometryType" names the envelope that stands in
  // for the multipatch.
  if (writesAssetMaps && format.geometryType == GeometryType::MultiPatch) format.geometryType = GeometryType::Envelope;
  if (m_options.geoJson) {
    format.shape.format = ShapeFormat::GeoJson;
    WriteFeatureCollectionHeader(m_writer, format.shape.reference);
  } else {
    WriteFeatureSetHeader(m_writer, m_layer, m_options, format);
  }
  if (format.shape.grid) AppendTransform(*format.shape.grid, m_writer.Raw(gTransform));

  const Cell* row = nullptr;
  // One step ahead of the loop, to know whether there are rows before "fields" is written.
  HRESULT stepped = cursor->Step(&row, nullptr);
  if (stepped == S_OK && format.recordLimit != 0 && !m_options.geoJson) {
    WriteCursorFields(m_writer, m_layer, format);
    if (m_options.objectClass) WriteAssetMapFields(m_writer, objects);
  }

  // A mark keeps the text from a stream, so it is only set where the features may have to be taken back.
  const bool mayDrop = !format.keepFeaturesWhenExceeded;
  const size_t mark = mayDrop ? m_writer.Mark() : 0;
  FeatureJSON features(m_writer, *format.presentedFields, format, std::move(layout.hook));
  m_writer.StartArray(gFeaturesName);
  // The step after the last written row is what reveals more rows. With a limit of 5 and six rows,
  // the loop stops after five with S_OK in `stepped`; with five rows the last step reports the end
  // instead.
  for (; stepped == S_OK && m_writtenCount != format.recordLimit; stepped = cursor->Step(&row, nullptr)) {
    // The cursor gets to turn the error of a failed write into the one that is returned.
    if (const HRESULT written = features.Write(row); Failed(written)) return cursor->Blame(written);
    ++m_writtenCount;
  }
  // The loop also ends on a failed step, which must not pass for the end of the rows.
  RETURN_IF_FAILED(stepped);
  m_writer.EndArray();

  if (writesAssetMaps) {
    std::vector<AssetMapping> mappings;
    RETURN_IF_FAILED(
        CollectAssetsForFeatures(m_layer, objects, m_options.formatOf3DObjects, features.GlobalIds(), &mappings));
    // The mappings are collected in full first, so a failure there leaves no half-written member.
    WriteAssetMappings(m_writer, gAssetMaps, mappings);
  }

  // S_OK here means that a row was read and not written, so the limit ended the loop.
  const bool exceeded = stepped == S_OK;
  // Rewinding needs the mark and so precedes its release; the flag below is written last to
  // survive it.
  if (mayDrop && exceeded) m_writer.Rewind(mark);
  if (mayDrop) m_writer.Release(mark);
  if (exceeded) WriteExceeded(m_writer, m_layer, format.recordLimit, m_options.geoJson);
  return m_writer.Result();
}

HRESULT JSONSerializerZRN::WriteObjectIds(std::span<const int64_t> ids) {
  const String& field = m_layer.fields.oidPropName;
  // An empty property name falls back to a fixed one, so the member is never blank.
  m_writer.Write("objectIdFieldName", field.empty() ? "OBJECTID" : field.c_str());
  m_writer.StartArray(c_objectIds);
  for (const int64_t id : ids) m_writer.Write({}, id);
  m_writer.EndArray();
  // Set here because no cursor loop counts these.
  m_writtenCount = std::ssize(ids);
  return m_writer.Result();
}

}  // namespace orvane
