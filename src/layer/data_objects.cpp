#include "layer/data_objects.h"

#include <algorithm>

#include "geometry/overlay.h"
#include "layer/asset_mappings.h"
#include "layer/fields.h"
#include "layer/graphic_feature_layer.h"
#include "layer/output_encoding.h"
#include "layer/query_filter.h"
#include "module/log.h"
#include "request/request_values.h"

namespace orvane {
namespace {

HRESULT ReplaceMultipatch(MultipatchOption option, Shape* shape) {
  if (option == MultipatchOption::XyFootprint) {
    Shape footprint;
    RETURN_IF_FAILED(Footprint(*shape, &footprint));
    *shape = std::move(footprint);
  } else if (option == MultipatchOption::Extent) {
    *shape = PolygonShape(shape->Bounds());
  } else if (option == MultipatchOption::BoundingBoxMultipatch) {
    *shape = BoundingBox(*shape);
  }
  return S_OK;
}

HRESULT ProcessShape(const DataObjectOptions& options, Shape* shape) {
  if (shape->IsEmpty()) return S_OK;
  if (shape->type == GeometryType::MultiPatch) RETURN_IF_FAILED(ReplaceMultipatch(options.multipatchOption, shape));
  if (options.densifyTrueCurves && shape->HasArcs()) {
    Densify(shape, 0, std::max(options.maxAllowableOffset, TolerancesOf(shape->reference).xy));
  }
  if (options.maxAllowableOffset > 0 && !shape->HasArcs()) Generalise(shape, options.maxAllowableOffset);
  return S_OK;
}

// Gathers the objects of one array. It finds its columns once, in the first row.
class Collector {
 public:
  Collector(const GraphicFeatureLayer& layer, const DataObjectOptions& options) : m_layer(layer), m_options(options) {}

  HRESULT CheckOptions() const {
    const bool valid = IsValidMultipatchOption(m_layer.geometry.geometryType, m_options.multipatchOption);
    return valid && m_options.maxRecordCount >= 0 ? S_OK : E_INVALIDARG;
  }

  // S_FALSE when there is no room for the row.
  HRESULT Add(IRow* row) {
    if (std::ssize(m_objects) >= m_options.maxRecordCount) {
      LogWarning(m_options.method,
                 "MaxRecordCount limit reached; ignoring any remaining objects in the query result for %s.",
                 m_layer.DataSourceTypeAndName());
      m_exceeded = true;
      return S_FALSE;
    }
    if (m_objects.empty()) RETURN_IF_FAILED(FindColumns(row->GetFields()));
    DataObject& object = m_objects.emplace_back();
    object.state = m_layer.IsTable() ? ObjectState::DataObject : ObjectState::Feature;
    RETURN_IF_FAILED(ReadProperties(row, object));
    if (m_has3DObjects) RETURN_IF_FAILED(ReadAssetMappings(row, object));
    return m_readsShape ? ReadGeometry(row, object) : S_OK;
  }

  HRESULT HandOut(DataObjectArray* objects, bool* exceeded) {
    *objects = std::move(m_objects);
    *exceeded = m_exceeded;
    return S_OK;
  }

 private:
  struct Column {
    int position;
    const PropertyInfo* published;
    ITimeValueTransformer* time;
  };

  bool IsWanted(std::string_view name) const {
    return Trim(m_options.subFields) == "*" || IsInSubFields(m_options.subFields, name);
  }

  ITimeValueTransformer* TransformerOf(int position) const {
    for (ITimeValueTransformer* transformer : {m_time.timeAware.Get(), m_time.dateFields.Get()}) {
      if (!transformer) continue;
      const std::span<const int> columns = transformer->Columns();
      if (std::find(columns.begin(), columns.end(), position) != columns.end()) return transformer;
    }
    return nullptr;
  }

  HRESULT FindColumns(const Fields& fields) {
    RETURN_IF_FAILED(CreateTimeTransformers(m_layer, fields, m_options.timeReference, &m_time));
    for (int position = 0; position < fields.Count(); ++position) {
      const Field& field = fields[position];
      if (!IsWanted(field.name)) continue;
      if (field.type == FieldType::Geometry) {
        m_readsShape = !m_layer.IsTable();
      } else if (const PropertyInfo* published = FindPropertyInfo(m_layer, field.name)) {
        m_columns.push_back({position, published, TransformerOf(position)});
      }
    }
    return S_OK;
  }

  HRESULT ReadProperties(IRow* row, DataObject& object) const {
    RETURN_IF_FAILED(CreatePropertySet(object.properties.Out()));
    for (const Column& column : m_columns) {
      Variant value;
      RETURN_IF_FAILED(row->GetValue(column.position, &value));
      if (column.time && value.Type() == VT_DATE) {
        Date date = value.DateValue();
        RETURN_IF_FAILED(column.time->Transform(&date));
        value = Variant::FromDate(date);
      }
      RETURN_IF_FAILED(object.properties->SetProperty(column.published->name, value));
    }
    return S_OK;
  }

  HRESULT ReadGeometry(IRow* row, DataObject& object) const {
    Shape shape;
    if (const HRESULT read = row->GetShape(&shape); read != S_OK) return Failed(read) ? read : S_OK;
    RETURN_IF_FAILED(ProcessShape(m_options, &shape));
    return MakeGeometry(std::move(shape), object.geometry.Out());
  }

  // The row knows the state in which it was read, but need not show its global id.
  HRESULT ReadAssetMappings(IRow* row, DataObject& object) const {
    if (row->Id() < 0) return S_OK;
    ComPtr<ITable> table;
    ComPtr<IRow> whole;
    Variant globalId;
    Objects3D objects;
    RETURN_IF_FAILED(row->GetTable(table.Out()));
    if (const HRESULT opened = objects.Init(table); opened != S_OK) return Failed(opened) ? opened : S_OK;
    RETURN_IF_FAILED(table->GetRow(row->Id(), whole.Out()));
    RETURN_IF_FAILED(whole->GetValue(table->Info()->globalId, &globalId));
    const String owner(globalId.Text());
    const String format = m_options.formatOf3DObjects.empty() ? kAnyFormat : m_options.formatOf3DObjects;
    return CollectAssetsForFeatures(m_layer, objects, format, {&owner, 1}, &object.assetMappings.emplace());
  }

  const GraphicFeatureLayer& m_layer;
  const DataObjectOptions& m_options;
  const bool m_has3DObjects = Is3DObjectClass(m_layer.source.table);
  TimeTransformers m_time;
  std::vector<Column> m_columns;
  bool m_readsShape = false;
  DataObjectArray m_objects;
  bool m_exceeded = false;
};

}  // namespace

HRESULT ObtainDataObjectArray(const GraphicFeatureLayer& layer, ICursor* cursor, const DataObjectOptions& options,
                              DataObjectArray* objects, bool* exceeded) {
  Collector collector(layer, options);
  RETURN_IF_FAILED(collector.CheckOptions());
  HRESULT step = S_OK;
  while (step == S_OK) {
    ComPtr<IRow> row;
    step = cursor->Next(row.Out());
    if (step == S_OK) step = collector.Add(row);
  }
  RETURN_IF_FAILED(step);
  return collector.HandOut(objects, exceeded);
}

}  // namespace orvane
