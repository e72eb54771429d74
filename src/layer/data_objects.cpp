/*
 * Turns the rows of a cursor into data objects with properties, geometry and 3D asset files.
 * ObtainDataObjectArray checks the options, then feeds a Collector row by row until the cursor
 * ends or the record limit is hit. The Collector settles its columns on the first row and reuses
 * them, so the rows must share one field layout. Shapes pass through ProcessShape before they
 * become geometries.
 */
#include "layer/data_objects.h"

#include <algorithm>

#include "geometry/overlay.h"
#include "layer/asset_mappings.h"
#include "layer/fields.h"
#include "layer/graphic_feature_layer.h"
#include "layer/output_encoding.h"
#include "layer/query_preparation.h"
#include "layer/time_fields.h"
#include "module/log.h"
#include "request/request_values.h"

namespace orvane {
namespace {

// Under other options the multipatch stays as it is.
void ReplaceMultipatch(MultipatchOption option, Shape& shape) {
  if (option == MultipatchOption::XyFootprint) {
    shape = Footprint(shape);
  } else if (option == MultipatchOption::Extent) {
    shape = PolygonShape(shape.Bounds());
  } else if (option == MultipatchOption::BoundingBoxMultipatch) {
    shape = BoundingBox(shape);
  }
}

void ProcessShape(const ShapeParameters& wanted, Shape& shape) {
  if (shape.IsEmpty()) return;
  // The replacement comes first, so that a footprint is densified and generalised like other
  // shapes.
  if (shape.type == GeometryType::MultiPatch) ReplaceMultipatch(wanted.Multipatch(), shape);
  if (!wanted.returnTrueCurves && shape.HasArcs()) {
    // The tolerance is the lower bound of the deviation: with a tolerance of 0.001, an offset of 0
    // gives 0.001 and an offset of 5 gives 5.
    Densify(&shape, 0, std::max(wanted.maxAllowableOffset, TolerancesOf(shape.reference).xy));
  }
  // Arcs are left at this point only if true curves were asked for; such a shape is not
  // generalised.
  if (wanted.maxAllowableOffset > 0 && !shape.HasArcs()) Generalise(&shape, wanted.maxAllowableOffset);
}

// Gathers the objects of one array. It finds its columns once, in the first row.
class Collector {
 public:
  Collector(const GraphicFeatureLayer& layer, const DataObjectOptions& options) : m_layer(layer), m_options(options) {}

  // False when there is no room for the row.
  bool Add(IRow* row) {
    // The row beyond the limit is what sets `exceeded`: with a limit of 2, two rows leave it false
    // and a third sets it.
    if (std::ssize(m_found.objects) >= m_options.maxRecordCount) {
      LogWarning(m_options.method,
                 "MaxRecordCount limit reached; ignoring any remaining objects in the query result for %s.",
                 m_layer.DataSourceTypeAndName());
      m_found.exceeded = true;
      return false;
    }
    // Must run before the object is added, as the empty array marks the first row. A second run
    // would enter the columns twice.
    if (m_found.objects.empty()) FindColumns(row->GetFields());
    DataObject& object = m_found.objects.emplace_back();
    object.state = m_layer.IsTable() ? ObjectState::DataObject : ObjectState::Feature;
    ReadProperties(row, object);
    if (m_has3DObjects) ReadAssetMappings(row, object);
    if (m_readsShape) ReadGeometry(row, object);
    return true;
  }

  DataObjects Take() { return std::move(m_found); }

 private:
  struct Column {
    int position;
    const PropertyInfo* published;
    // Null for one that is told as it is stored.
    const DateWay* dates;
  };

  bool IsWanted(std::string_view name) const {
    return Trim(m_options.subFields) == "*" || IsInSubFields(m_options.subFields, name);
  }

  void FindColumns(const Fields& fields) {
    // Columns keep pointers into `m_dates`, so it must not change after this.
    m_dates = FindDateWays(m_layer, fields, m_options.timeReference);
    for (int position = 0; position < fields.Count(); ++position) {
      const Field& field = fields[position];
      if (!IsWanted(field.name)) continue;
      if (field.type == FieldType::Geometry) {
        m_readsShape = !m_layer.IsTable();
      } else if (const PropertyInfo* published = FindPropertyInfo(m_layer, field.name)) {
        const auto dates = std::ranges::find(m_dates, position, &DateWay::column);
        m_columns.push_back({position, published, dates == m_dates.end() ? nullptr : &*dates});
      }
    }
  }

  void ReadProperties(IRow* row, DataObject& object) const {
    ThrowIfFailed(CreatePropertySet(object.properties.Out()));
    for (const Column& column : m_columns) {
      Variant value = row->GetValue(column.position);
      // A null in a date column is not VT_DATE and goes out unchanged.
      if (column.dates && value.Type() == VT_DATE) {
        value = Variant::FromDate(ToDate(column.dates->Tell(ToMoment(value.DateValue()))));
      } else if (value.Type() == VT_BSTR) {
        value = EncodeText(m_layer, *column.published, value.Text());
      }
      ThrowIfFailed(object.properties->SetProperty(column.published->name, value));
    }
  }

  void ReadGeometry(IRow* row, DataObject& object) const {
    std::optional<Shape> shape = row->GetShape();
    // Without a shape the object's geometry stays unset.
    if (!shape) return;
    ProcessShape(m_options.shapes, *shape);
    object.geometry = MakeGeometry(std::move(*shape));
  }

  // The row knows the state in which it was read, but need not show its global id.
  void ReadAssetMappings(IRow* row, DataObject& object) const {
    if (row->Id() < 0) return;
    const ComPtr<ITable> table = row->GetTable();
    Objects3D objects;
    const HRESULT opened = objects.Init(table);
    ThrowIfFailed(opened);
    // A success code other than S_OK leaves the object without asset mappings, whereas a failure
    // has already thrown.
    if (opened != S_OK) return;
    const ComPtr<IRow> whole = table->GetRow(row->Id());
    const String owner(whole->GetValue(table->Info()->globalId).Text());
    const String& format = m_options.shapes.formatOf3DObjects;
    // The span covers only `owner`, which lives until the call returns.
    object.assetMappings =
        CollectAssetsForFeatures(m_layer, objects, format.empty() ? kAnyFormat : format, {&owner, 1});
  }

  // Both references must outlive the collector.
  const GraphicFeatureLayer& m_layer;
  const DataObjectOptions& m_options;
  // Its initialiser reads `m_layer`, which must therefore stay declared above it.
  const bool m_has3DObjects = Is3DObjectClass(m_layer.source.table);
  std::vector<DateWay> m_dates;
  std::vector<Column> m_columns;
  bool m_readsShape = false;
  DataObjects m_found;
};

}  // namespace

DataObjects ObtainDataObjectArray(const GraphicFeatureLayer& layer, ICursor* cursor, const DataObjectOptions& options) {
  // Checked before the first row is read, so bad options fail on an empty cursor too.
  const bool isValid = IsValidMultipatchOption(layer.geometry.geometryType, options.shapes.Multipatch());
  if (!isValid || options.maxRecordCount < 0) Fail(E_INVALIDARG);
  Collector collector(layer, options);
  while (const ComPtr<IRow> row = cursor->NextRow()) {
    // The row that found no room has already been taken from the cursor.
    if (!collector.Add(row)) break;
  }
  return collector.Take();
}

}  // namespace orvane
