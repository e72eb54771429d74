#include "query/service_edits.h"

#include "base/time.h"
#include "geodatabase/edits.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/query_filter.h"
#include "layer/query_preparation.h"
#include "module/log.h"
#include "query/layer_read.h"
#include "service/graphic_orvane.h"
#include "sql/conversions.h"
#include "sql/expression.h"
#include "writers/json_serializer.h"

namespace orvane {
namespace {

struct EditedRows {
  std::vector<ComPtr<IRow>> adds, deletes;
  std::vector<RowPair> updates;

  bool IsEmpty() const { return adds.empty() && updates.empty() && deletes.empty(); }
};

// Sorts the edited rows of a layer by what the caller can see of them. The deleted and the former ones are in no table
// any more, so the condition of a query is worked out here.
class EditedRowReader {
 public:
  explicit EditedRowReader(int32_t budget) : m_budget(budget) {}

  // S_FALSE when the budget is too small.
  HRESULT Read(const GraphicFeatureLayer& layer, IEditedDataset* dataset) {
    RETURN_IF_FAILED(PrepareQuery(layer, {RequestOfCaller({}, -1)}, {.needsCriteria = false}, &m_query));
    const QueryFilter& visible = m_query.filter->Value();
    RETURN_IF_FAILED(ParseSql(visible.where.Text(), SqlKind::Where, m_query.table->Info()->fields, &m_condition));
    m_condition = InZone(m_condition, visible.dates);
    ComPtr<ICursor> inserted, former, current, deleted;
    RETURN_IF_FAILED(dataset->GetInserted(inserted.Out()));
    if (const HRESULT taken = Take(nullptr, inserted); taken != S_OK) return taken;
    RETURN_IF_FAILED(dataset->GetUpdated(former.Out(), current.Out()));
    if (const HRESULT taken = Take(former, current); taken != S_OK) return taken;
    RETURN_IF_FAILED(dataset->GetDeleted(deleted.Out()));
    return Take(deleted, nullptr);
  }

  const EditedRows& Rows() const { return m_rows; }
  int32_t Budget() const { return m_budget; }

 private:
  // Either cursor may be null. A pair takes one place.
  HRESULT Take(ICursor* former, ICursor* current) {
    for (;;) {
      ComPtr<IRow> before, after;
      if (former) RETURN_IF_FAILED(former->Next(before.Out()));
      if (current) RETURN_IF_FAILED(current->Next(after.Out()));
      if (!before && !after) return S_OK;
      if (former && current && (!before || !after)) {
        return Refuse(E_FAIL, "The updated rows do not match their former states.");
      }
      RETURN_IF_FAILED(DropIfHidden(before));
      RETURN_IF_FAILED(DropIfHidden(after));
      if (!before && !after) continue;
      if (m_budget < 1) return S_FALSE;
      --m_budget;
      if (before && after) {
        m_rows.updates.emplace_back(std::move(before), std::move(after));
      } else {
        before ? m_rows.deletes.push_back(before) : m_rows.adds.push_back(after);
      }
    }
  }

  HRESULT DropIfHidden(ComPtr<IRow>& row) const {
    if (!row || !m_condition) return S_OK;
    const TableInfoPtr info = m_query.table->Info();
    std::vector<Cell> cells(info->fields.Count());
    std::vector<String> memory(cells.size());
    for (const int field : m_condition->UsedFields()) {
      Variant value;
      RETURN_IF_FAILED(row->GetValue(row->GetFields().Find(info->fields[field].name), &value));
      RETURN_IF_FAILED(VariantToCell(value, info->fields[field].type, &memory[field], &cells[field]));
    }
    SqlEnvironment environment;
    const HRESULT holds = m_condition->Holds(cells.data(), environment);
    if (holds == S_FALSE) row.Reset();
    return holds;
  }

  int32_t m_budget;
  PreparedQuery m_query;
  ExpressionPtr m_condition;
  EditedRows m_rows;
};

HRESULT WriteEditedFeatures(const GraphicOrvane& service, const GraphicFeatureLayer& layer, const EditedRows& rows,
                            ISpatialReference* reference, int32_t multipatchOption, JSONWriter& writer) {
  EditedRowOptions options;
  RETURN_IF_FAILED(CreateTimeReference("UTC", options.timeReference.Out()));
  options.applyScale = service.settings.applyScaleToFloatingPointFieldsInJSONServiceEdits;
  writer.StartObject();
  if (!layer.IsTable()) {
    if (!IsUsable(reference)) {
      LogStep("GraphicOrvane::GetEditedFeatures2",
              "Null or invalid spatial reference in the input. Using published map's (i.e., service') Spatial "
              "Reference.");
      reference = service.info->spatialReference;
    }
    if (!IsUsable(reference)) reference = layer.geometry.spatialReference;
    if (!SameReference(reference, layer.geometry.spatialReference)) options.spatialReference = reference;
    RETURN_IF_FAILED(SetupGeoTransformation(layer, nullptr, &options.spatialReference));
    AppendReference(reference, true, writer.Raw(gSpatialRefName));
  }

  FeatureOptions shapes;
  shapes.returnZ = shapes.returnM = shapes.returnTrueCurves = true;
  shapes.multipatchOption = multipatchOption;
  JSONSerializerZRN serializer(writer, layer, std::move(shapes));
  if (!rows.adds.empty()) RETURN_IF_FAILED(serializer.WriteEditedRows("adds", rows.adds, options));
  RETURN_IF_FAILED(serializer.WriteUpdatedRows("updates", rows.updates, options));
  if (!rows.deletes.empty()) RETURN_IF_FAILED(serializer.WriteEditedRows("deletes", rows.deletes, options));
  writer.EndObject();
  return writer.Finish();
}

}  // namespace

HRESULT GetLayerIdOfDataset(const GraphicOrvane& service, IDataset* dataset, int32_t* id) {
  if (!dataset || !id) return E_POINTER;
  const std::map<String, int32_t>& ids = service.data.featureClassLayerIds;
  const auto found = ids.find(ToLower(dataset->Name()));
  *id = found == ids.end() ? -1 : found->second;
  return *id < 0 ? S_FALSE : S_OK;
}

HRESULT FilterEditedDatasets(const GraphicOrvane& service, std::span<const ComPtr<IDataset>> edited,
                             std::vector<ComPtr<IDataset>>* published) {
  if (!published) return E_POINTER;
  published->clear();
  if (service.data.multipleLayersPerFeatureClass && !edited.empty()) return S_FALSE;
  std::vector<ComPtr<IDataset>> kept;
  for (const ComPtr<IDataset>& dataset : edited) {
    int32_t id = -1;
    RETURN_IF_FAILED(GetLayerIdOfDataset(service, dataset, &id));
    if (id >= 0) kept.push_back(dataset);
  }
  *published = std::move(kept);
  return S_OK;
}

HRESULT GetEditedFeatures(GraphicOrvane& service, IDataset* dataset, ISpatialReference* reference, int32_t* budget,
                          bool* exceeded, int32_t multipatchOption, IJSONObject** features) {
  if (!dataset || !budget || !exceeded || !features) return E_POINTER;
  *exceeded = false;
  *features = nullptr;
  int32_t id = -1;
  RETURN_IF_FAILED(GetLayerIdOfDataset(service, dataset, &id));
  const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
  if (!layer) return E_INVALIDARG;
  const auto edited = query<IEditedDataset>(dataset);
  if (!edited) return E_POINTER;

  EditedRowReader reader(*budget);
  const HRESULT taken = reader.Read(*layer, edited);
  RETURN_IF_FAILED(taken);
  const EditedRows& rows = reader.Rows();
  *budget = reader.Budget();
  *exceeded = taken == S_FALSE;
  if (*exceeded || rows.IsEmpty()) return S_FALSE;

  JSONWriter writer;
  RETURN_IF_FAILED(WriteEditedFeatures(service, *layer, rows, reference, multipatchOption, writer));
  return ParseJSON(writer.TakeText(), features);
}

}  // namespace orvane
