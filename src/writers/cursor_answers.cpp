/*
 * Lays out the rows of a cursor for a layer and a request, then writes them as JSON or PBF
 * features. LayOutRows does the work common to both formats, so that columns, record limit and
 * shape settings agree; each serializer then sets its own shape format. The JSON path writes the
 * header members, steps the cursor itself and keeps the row at which it stopped, which tells
 * whether the limit cut the result short. The PBF path hands cursor, format and hook to
 * FeaturePBF::Encode. A cursor is read once, from where it stands.
 */
#include "writers/cursor_answers.h"

#include <algorithm>

#include "base/text.h"
#include "geodatabase/each_row.h"
#include "geodatabase/objects3d.h"
#include "json/vocabulary.h"
#include "layer/asset_mappings.h"
#include "layer/fields.h"
#include "layer/output_encoding.h"
#include "module/log.h"
#include "writers/feature_set_members.h"
#include "writers/json_serializer.h"

namespace orvane {

namespace {

// Lays the layer's alias and length over the cursor's fields. Their order stays, so positions in
// the cursor remain valid, and a field that the layer does not know keeps its own values.
Fields PresentedFields(const GraphicFeatureLayer& layer, Fields fields) {
  for (Field& field : fields) {
    const PropertyInfo* info = FindPropertyInfo(layer, field.name);
    if (!info) continue;
    field.alias = info->alias;
    field.length = info->length;
  }
  return fields;
}

// All fields come in the layer's order, named ones in the request's. A column that the table does not have is computed.
std::vector<std::pair<int, String>> PublishedColumns(const GraphicFeatureLayer& layer, const Fields& fields,
                                                     std::string_view subFields) {
  // Each pair holds the position in the cursor's fields and the name to write.
  std::vector<std::pair<int, String>> columns;
  if (subFields.empty() || subFields == "*") {
    for (const PropertyInfo& info : layer.fields.propertyInfos) {
      // A published property that the cursor does not carry is passed over.
      if (const int position = fields.Find(info.name); position >= 0) columns.emplace_back(position, info.name);
    }
    return columns;
  }
  const TableInfoPtr table = layer.source.table->Info();
  for (int i = 0; i < fields.Count(); ++i) {
    const String& name = fields[i].name;
    // A named column is dropped if the table has it but the layer does not publish it. With a
    // hidden table column OWNER and a computed TOTAL, a request for both yields TOTAL alone.
    if (layer.fields.published.Find(name) >= 0 || table->fields.Find(name) < 0) columns.emplace_back(i, name);
  }
  return columns;
}

// The row that a page reads beyond its end only tells that more is left.
int64_t RecordLimit(const QueryFilter& filter, int64_t resultLimit) {
  // Below 0 stands for no limit on either side. A page of 10 under a limit of 2000 gives 10, a
  // count of -1 gives 2000, and a count of 50 with a limit of -1 gives 50.
  if (filter.count < 0) return resultLimit;
  return resultLimit < 0 ? filter.count : std::min(resultLimit, filter.count);
}

ISpatialReference* AnswerReference(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter) {
  if (layer.IsTable()) return nullptr;
  // The projector comes first because its target is what the shapes end up in; the filter's
  // reference and then the layer's own count only without one.
  if (cursor->GetProjector()) return cursor->GetProjector()->To();
  return filter.outputReference ? filter.outputReference : layer.geometry.spatialReference;
}

void WriteFeatureSetHeader(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureOptions& options,
                           const FeatureFormat& format) {
  WriteIdFieldNames(writer, layer);
  if (layer.IsTable()) return;
  // The type is taken from the format and not from the layer, since a multipatch may be written as
  // a polygon or an envelope.
  WriteShapeKind(writer, format.geometryType, format.shape.reference);
  WriteDimensions(writer, layer, options.shapes);
  WriteDatumTransformation(writer, options.shapes);
}

void WriteFeatureCollectionHeader(JSONWriter& writer, ISpatialReference* reference) {
  writer.Write(c_type, "FeatureCollection");
  // GeoJSON readers assume WGS84, so the member is needed only for another reference.
  if (reference && reference->Code() != kWgs84) AppendCrs(reference, writer.Raw("crs"));
}

void WriteCursorFields(JSONWriter& writer, const GraphicFeatureLayer& layer, const FeatureFormat& format) {
  writer.StartArray(c_fields);
  for (const auto& [position, name] : format.columns) {
    // A computed column has no property in the layer and so gets no entry here.
    if (const PropertyInfo* info = FindPropertyInfo(layer, name)) WriteAnswerField(writer, *info);
  }
  writer.EndArray();
}

void WriteAssetMapFields(JSONWriter& writer, const Objects3D& objects) {
  writer.StartArray("assetMapFields");
  for (const Field& field : objects.AssetMapFields()) {
    writer.StartObject();
    writer.Write(c_name, field.name);
    writer.Write(c_type, GetFieldTypeName(field.type));
    writer.Write(c_alias, field.alias);
    if (field.type == FieldType::String) writer.Write(c_length, field.length);
    writer.EndObject();
  }
  writer.EndArray();
}

void WriteExceeded(JSONWriter& writer, const GraphicFeatureLayer& layer, int64_t limit, bool geoJson) {
  LogMessage(kLogEverything, "JSONSerializerZRN::WriteInnerJSONFromCursor", LogCode::Warning,
             "Result limit: %d reached; ignoring any remaining objects in the query result for %s: %s.", limit,
             layer.KindWord(), layer.name);
  writer.Write(c_exceededTransferLimit, true);
  // GeoJSON carries the flag twice: at the top level and again inside "properties".
  if (!geoJson) return;
  writer.StartObject(c_properties);
  writer.Write(c_exceededTransferLimit, true);
  writer.EndObject();
}

}  // namespace

GeometryType WrittenGeometryType(GeometryType stored, const ShapeParameters& shapes) {
  const MultipatchOption option = shapes.Multipatch();
  const bool isFlat = option == MultipatchOption::XyFootprint || option == MultipatchOption::Extent;
  // Other stored types pass through whatever the option says: a point asked for as an extent stays
  // a point.
  return stored == GeometryType::MultiPatch && isFlat ? GeometryType::Polygon : stored;
}

ShapeOutput ShapeOutputFor(const GraphicFeatureLayer& layer, const ShapeParameters& shapes,
                           ISpatialReference* reference) {
  ShapeOutput output;
  output.z = shapes.returnZ && layer.geometry.hasZ;
  output.m = shapes.returnM && layer.geometry.hasM;
  output.curves = shapes.returnTrueCurves;
  output.decimals = shapes.Decimals();
  output.multipatchOption = static_cast<int32_t>(shapes.Multipatch());
  output.reference = reference;
  return output;
}

RowLayout LayOutRows(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                     const FeatureOptions& options) {
  const Fields& fields = cursor->GetFields();
  RowLayout layout{{}, MakeOutputHook(layer, fields, filter.timeReference)};
  FeatureFormat& format = layout.format;
  format.columns = PublishedColumns(layer, fields, filter.subFields);
  // To the encoders no columns would mean all, the hidden ones too.
  if (format.columns.empty()) Fail(E_INVALIDARG, "The rows have no field of " + layer.name + ".");
  format.presentedFields = PresentedFields(layer, fields);
  format.objectIdField = layer.fields.oidPropName;
  format.globalIdField = layer.fields.globalIdPropName;
  // The bytes of assets have addresses of their own.
  format.writeBlobs = !IsAssetTable(layer.source.table);
  format.applyScale = true;
  format.recordLimit = RecordLimit(filter, options.resultLimit);
  format.keepFeaturesWhenExceeded = options.returnFeaturesIfExceededFlagSet;

  format.geometryType = WrittenGeometryType(layer.geometry.geometryType, options.shapes);
  format.writeGeometry = options.returnGeometry;
  format.writeCentroid = options.returnCentroid;
  format.writeEnvelope = options.returnEnvelope;
  format.shape = ShapeOutputFor(layer, options.shapes, AnswerReference(layer, cursor, filter));
  // A negative offset counts as none: -1 becomes 0.
  format.shape.offset = std::max(options.shapes.maxAllowableOffset, 0.0);
  format.shape.grid = options.quantization;
  // The same projector decided the reference in AnswerReference, so the reference that is named
  // fits the coordinates.
  format.shape.projector = cursor->GetProjector();
  return layout;
}

void JSONSerializerZRN::WriteInnerJSONFromCursor(ICursor* cursor, const QueryFilter& filter) {
  m_writtenCount = 0;
  RowLayout layout = LayOutRows(m_layer, cursor, filter, m_options);
  FeatureFormat& format = layout.format;
  Objects3D objects;
  if (m_options.objectClass) ThrowIfFailed(objects.Init(m_options.objectClass));
  const bool writesAssetMaps = m_options.objectClass && !m_options.shapes.formatOf3DObjects.empty();
  // The global ids gathered while features are written are the key to their assets afterwards.
  format.collectGlobalIds = writesAssetMaps;
  // This has to follow LayOutRows, which sets the type, and precede the header, which names it. A
  // multipatch already turned into a polygon there stays one.
  if (writesAssetMaps && format.geometryType == GeometryType::MultiPatch) format.geometryType = GeometryType::Envelope;
  if (m_options.geoJson) {
    format.shape.format = ShapeFormat::GeoJson;
    WriteFeatureCollectionHeader(m_writer, format.shape.reference);
  } else {
    WriteFeatureSetHeader(m_writer, m_layer, m_options, format);
  }
  if (format.shape.grid) AppendTransform(*format.shape.grid, m_writer.Raw(c_transform));

  // The first row is read before "fields" is written, because an answer without rows, or with a
  // limit of 0, leaves that member out.
  const Cell* row = cursor->Next();
  if (row && format.recordLimit != 0 && !m_options.geoJson) {
    WriteCursorFields(m_writer, m_layer, format);
    if (m_options.objectClass) WriteAssetMapFields(m_writer, objects);
  }

  // A mark keeps the text from a stream, so it is only set where the features may have to be taken back.
  const bool mayDrop = !format.keepFeaturesWhenExceeded;
  const size_t mark = mayDrop ? m_writer.Mark() : 0;
  FeatureJSON features(m_writer, *format.presentedFields, format, std::move(layout.hook));
  m_writer.StartArray(c_features);
  // A limit below 0 never equals the count, so the rows run to their end. With a limit of 2 and
  // three rows, two are written and `row` is left at the third; with just two rows it ends null. A
  // limit of 0 writes nothing but still leaves the first row to mark the answer as exceeded.
  for (; row && m_writtenCount != format.recordLimit; row = cursor->Next()) {
    UsingCells(*cursor, [&] { features.Write(row); });
    ++m_writtenCount;
  }
  m_writer.EndArray();

  if (writesAssetMaps) {
    const String& wanted = m_options.shapes.formatOf3DObjects;
    // This must wait until the loop has ended, as GlobalIds() is complete only then.
    WriteAssetMappings(m_writer, c_assetMaps, CollectAssetsForFeatures(m_layer, objects, wanted, features.GlobalIds()));
  }

  // Takes back the features and any asset maps, as both came after the mark; header and "fields"
  // stay. The mark is released afterwards in either case, so that the text can move on.
  if (mayDrop && row) m_writer.Rewind(mark);
  if (mayDrop) m_writer.Release(mark);
  // Written after the rewind, which would otherwise remove the flag too.
  if (row) WriteExceeded(m_writer, m_layer, format.recordLimit, m_options.geoJson);
}

void JSONSerializerZRN::WriteObjectIds(std::span<const int64_t> ids) {
  const String& field = m_layer.fields.oidPropName;
  // A layer without an object id property still needs a name here, so a customary one stands in.
  m_writer.Write("objectIdFieldName", field.empty() ? "OBJECTID" : field.c_str());
  m_writer.StartArray(c_objectIds);
  for (const int64_t id : ids) m_writer.Write({}, id);
  m_writer.EndArray();
  m_writtenCount = std::ssize(ids);
}

String PBFSerializerZRN::Encode(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                                const FeatureOptions& options) {
  RowLayout layout = LayOutRows(layer, cursor, filter, options);
  // LayOutRows leaves the shape format to its caller, so it must be set before encoding.
  layout.format.shape.format = options.compactShapes ? ShapeFormat::Compact : ShapeFormat::Pbf;
  return FeaturePBF::Encode(cursor, layout.format, std::move(layout.hook));
}

}  // namespace orvane
