/*
 * Translates a layer, a cursor and a request into the format that the platform's encoders work
 * from. LayOutRows chooses the columns, presents the fields as the layer defines them, settles
 * limit, spatial reference and shape output, and makes the hook last. Columns are positions in the
 * cursor's fields, so the presented fields have to keep the cursor's order and number.
 */
#include "writers/row_layout.h"

#include <algorithm>

#include "base/text.h"
#include "geodatabase/objects3d.h"
#include "layer/fields.h"
#include "layer/output_encoding.h"
#include "map/query_parameters.h"

namespace orvane {

namespace {

// Works on its own copy of the fields and changes them in place, never adding or removing one. A
// field that the layer does not know keeps what the cursor says of it.
Fields PresentedFields(const GraphicFeatureLayer& layer, Fields fields) {
  for (Field& field : fields) {
    const PropertyInfo* info = FindPropertyInfo(layer, field.name);
    if (!info) continue;
    field.alias = info->alias;
    field.length = info->length;
    if (info->databaseType) field.type = info->type;
  }
  return fields;
}

// All fields come in the layer's order, named ones in the request's. A column that the table does not have is computed.
std::vector<std::pair<int, String>> PublishedColumns(const GraphicFeatureLayer& layer, const Fields& fields,
                                                     std::string_view subFields) {
  std::vector<std::pair<int, String>> columns;
  if (subFields.empty() || subFields == "*") {
    for (const PropertyInfo& info : layer.fields.propertyInfos) {
      // A published field that the cursor does not deliver is passed over.
      if (const int position = fields.Find(info.name); position >= 0) columns.emplace_back(position, info.name);
    }
    return columns;
  }
  const TableInfoPtr table = layer.source.table->Info();
  for (int i = 0; i < fields.Count(); ++i) {
    const String& name = fields[i].name;
    // What drops out is a column that the table has but the layer does not publish. Naming a
    // hidden field in a request therefore does not reveal it.
    if (layer.fields.published.Find(name) >= 0 || table->fields.Find(name) < 0) columns.emplace_back(i, name);
  }
  return columns;
}

// The row that a page reads beyond its end only tells that more is left.
int64_t RecordLimit(const QueryFilter& filter, int64_t resultLimit) {
  // A negative number means no limit, on either side. A count of 10 with a limit of 4 gives 4, 10
  // with -1 gives 10, and -1 with 4 gives 4.
  if (filter.count < 0) return resultLimit;
  return resultLimit < 0 ? filter.count : std::min(resultLimit, filter.count);
}

ISpatialReference* AnswerReference(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter) {
  if (layer.IsTable()) return nullptr;
  // A projector decides first, because the shapes leave in the reference it projects to, whatever
  // the filter or the layer says.
  if (cursor->GetProjector()) return cursor->GetProjector()->To();
  return filter.outputReference ? filter.outputReference : layer.geometry.spatialReference;
}

}  // namespace

GeometryType WrittenGeometryType(GeometryType stored, const FeatureOptions& options) {
  const MultipatchOption option{options.multipatchOption};
  const bool isFlat = option == MultipatchOption::XyFootprint || option == MultipatchOption::Extent;
  return stored == GeometryType::MultiPatch && isFlat ? GeometryType::Polygon : stored;
}

ShapeOutput ShapeOutputFor(const GraphicFeatureLayer& layer, const FeatureOptions& options,
                           ISpatialReference* reference) {
  ShapeOutput output;
  // Asking for z or m has no effect on a layer without them.
  output.z = options.returnZ && layer.geometry.hasZ;
  output.m = options.returnM && layer.geometry.hasM;
  output.curves = options.returnTrueCurves;
  output.decimals = options.geometryPrecision;
  output.multipatchOption = options.multipatchOption;
  output.reference = reference;
  return output;
}

// After a failure the layout may be half filled and is not to be used.
HRESULT LayOutRows(const GraphicFeatureLayer& layer, ICursor* cursor, const QueryFilter& filter,
                   const FeatureOptions& options, RowLayout* layout) {
  if (!cursor) return E_POINTER;
  const Fields& fields = cursor->GetFields();
  FeatureFormat& format = layout->format;
  format.columns = PublishedColumns(layer, fields, filter.subFields);
  // To the encoders no columns would mean all, the hidden ones too.
  if (format.columns.empty()) return Refuse(E_INVALIDARG, "The rows have no field of " + layer.name + ".");
  format.presentedFields = PresentedFields(layer, fields);
  format.objectIdField = layer.fields.oidPropName;
  format.globalIdField = layer.fields.globalIdPropName;
  // The bytes of assets have addresses of their own.
  format.writeBlobs = !IsAssetTable(layer.source.table);
  format.applyScale = true;
  format.recordLimit = RecordLimit(filter, options.resultLimit);
  format.keepFeaturesWhenExceeded = options.returnFeaturesIfExceededFlagSet;

  format.geometryType = WrittenGeometryType(layer.geometry.geometryType, options);
  format.writeGeometry = options.returnGeometry;
  format.writeCentroid = options.returnCentroid;
  format.writeEnvelope = options.returnEnvelope;
  // Sets the whole shape output anew, so the offset, grid and projector have to come after it.
  format.shape = ShapeOutputFor(layer, options, AnswerReference(layer, cursor, filter));
  format.shape.offset = options.maxAllowableOffset;
  format.shape.grid = options.quantization;
  format.shape.projector = cursor->GetProjector();
  return MakeOutputHook(layer, fields, filter.timeReference, &layout->hook);
}

}  // namespace orvane
