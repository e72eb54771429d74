/*
 * Turns the rows that an operation has just inserted, updated and deleted in one dataset into the
 * service's JSON. The dataset's name leads to its layer; a reader then steps through the three
 * kinds of change and sorts the rows by whether the layer's query condition holds for them. The
 * sorted rows are written as text and parsed into an object. The budget passes in and out, so one
 * limit can cover several datasets.
 */
#include "query/service_edits.h"

#include "base/time.h"
#include "geodatabase/edits.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "json/writer.h"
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

  // False when the budget is too small.
  bool Read(const GraphicFeatureLayer& layer, ITable& table) {
    m_query = PrepareQuery(layer, {RequestOfCaller({}, -1)}, {.needsCriteria = false});
    const QueryFilter& visible = m_query.filter->Value();
    const ExpressionPtr condition = ParseSql(visible.where.Text(), SqlKind::Where, m_query.table->Info()->fields);
    m_condition = InZone(condition, visible.dates);
    if (!Take(nullptr, GetEditedRows(table, Change::Insert).current)) return false;
    const kelvo::EditedRows updated = GetEditedRows(table, Change::Update);
    return Take(updated.original, updated.current) && Take(GetEditedRows(table, Change::Delete).original, nullptr);
  }

  const EditedRows& Rows() const { return m_rows; }
  int32_t Budget() const { return m_budget; }

 private:
  // Either cursor may be null. A pair takes one place.
  bool Take(ICursor* former, ICursor* current) {
    for (;;) {
      // Both cursors advance together, which pairs the nth former state with the nth current one.
      // Where one cursor is null, its side of the pair stays empty.
      ComPtr<IRow> before = former ? former->NextRow() : nullptr, after = current ? current->NextRow() : nullptr;
      if (!before && !after) return true;
      if (former && current && (!before || !after)) {
        Fail(E_FAIL, "The updated rows do not match their former states.");
      }
      // The two states are judged apart. Under a condition such as status = 1, an update from 1 to
      // 2 keeps just `before` and becomes a delete, 2 to 1 becomes an add, and 2 to 3 is passed
      // over without using the budget.
      if (!IsVisible(before)) before.Reset();
      if (!IsVisible(after)) after.Reset();
      if (!before && !after) continue;
      // Tested only with a visible row in hand: a budget of 2 is enough for exactly two visible
      // rows, and a third one makes the result false.
      if (m_budget < 1) return false;
      --m_budget;
      if (before && after) {
        m_rows.updates.emplace_back(std::move(before), std::move(after));
      } else {
        before ? m_rows.deletes.push_back(before) : m_rows.adds.push_back(after);
      }
    }
  }

  bool IsVisible(IRow* row) const {
    if (!row || !m_condition) return true;
    const TableInfoPtr info = m_query.table->Info();
    // Only the fields that the condition uses are filled. `memory` is sized beforehand and lives
    // as long as the cells, as a converted value may lie in it.
    std::vector<Cell> cells(info->fields.Count());
    std::vector<String> memory(cells.size());
    for (const int field : m_condition->UsedFields()) {
      // `field` counts in the table's list of fields, so the row's own position is looked up by
      // name.
      const Variant value = row->GetValue(row->GetFields().Find(info->fields[field].name));
      const auto cell = VariantToCell(value, info->fields[field].type, &memory[field]);
      if (!cell) Fail(E_FIELD_VALUE);
      cells[field] = *cell;
    }
    SqlEnvironment environment;
    return m_condition->Holds(cells.data(), environment);
  }

  int32_t m_budget;
  PreparedQuery m_query;
  ExpressionPtr m_condition;
  EditedRows m_rows;
};

String WrittenFeatures(const GraphicOrvane& service, const GraphicFeatureLayer& layer, const EditedRows& rows,
                       ISpatialReference* reference, int32_t multipatchOption) {
  EditedRowOptions options;
  options.applyScale = service.settings.applyScaleToFloatingPointFieldsInJSONServiceEdits;
  JSONWriter writer;
  writer.StartObject();
  if (!layer.IsTable()) {
    if (!IsUsable(reference)) {
      LogStep("GraphicOrvane::GetEditedFeatures2",
              "Null or invalid spatial reference in the input. Using published map's (i.e., service') Spatial "
              "Reference.");
      reference = service.info.spatialReference;
    }
    if (!IsUsable(reference)) reference = layer.geometry.spatialReference;
    // Set just when it differs from the layer's, so rows already in the wanted reference need no
    // projection. The JSON names the reference in either case.
    if (!SameReference(reference, layer.geometry.spatialReference)) options.spatialReference = reference;
    SetupGeoTransformation(layer, nullptr, options.spatialReference);
    AppendReference(reference, true, writer.Raw(c_spatialReference));
  }

  const ShapeParameters shapes{.returnZ = true,
                               .returnM = true,
                               .returnTrueCurves = true,
                               .multipatchOption = static_cast<MultipatchOption>(multipatchOption)};
  JSONSerializerZRN serializer(writer, layer, {.shapes = shapes});
  if (!rows.adds.empty()) serializer.WriteEditedRows("adds", rows.adds, options);
  serializer.WriteUpdatedRows("updates", rows.updates, options);
  if (!rows.deletes.empty()) serializer.WriteEditedRows("deletes", rows.deletes, options);
  writer.EndObject();
  writer.Finish();
  return writer.TakeText();
}

}  // namespace

// The name is put in lower case before the lookup, so the keys of the map have to be lower case
// too.
int32_t GetLayerIdOfDataset(const GraphicOrvane& service, IDataset* dataset) {
  const std::map<String, int32_t>& ids = service.data.featureClassLayerIds;
  const auto found = ids.find(ToLower(dataset->Name()));
  return found == ids.end() ? -1 : found->second;
}

std::optional<std::vector<ComPtr<IDataset>>> FilterEditedDatasets(const GraphicOrvane& service,
                                                                  std::span<const ComPtr<IDataset>> edited) {
  // No list means that the question can't be answered, an empty one that no edited dataset is
  // published. With nothing edited the list is empty in either case.
  if (service.data.multipleLayersPerFeatureClass && !edited.empty()) return std::nullopt;
  std::vector<ComPtr<IDataset>> published;
  for (const ComPtr<IDataset>& dataset : edited) {
    if (dataset && GetLayerIdOfDataset(service, dataset) >= 0) published.push_back(dataset);
  }
  return published;
}

ComPtr<IJSONObject> GetEditedFeatures(GraphicOrvane& service, IDataset* dataset, ISpatialReference* reference,
                                      int32_t& budget, bool& exceeded, int32_t multipatchOption) {
  exceeded = false;
  const GraphicFeatureLayer* layer = service.layers.GetLayer(GetLayerIdOfDataset(service, dataset));
  if (!layer) Fail(E_INVALIDARG);
  const auto table = query<ITable>(dataset);
  if (!table || table->Info()->registration == Registration::NotVersioned) Fail(E_POINTER);

  EditedRowReader reader(budget);
  exceeded = !reader.Read(*layer, *table);
  // Handed back before the early return, so the next dataset gets what is left: 5 with two visible
  // rows leaves 3. When a row is left over, the rows sorted so far are dropped.
  budget = reader.Budget();
  if (exceeded || reader.Rows().IsEmpty()) return nullptr;
  return ParseJSON(WrittenFeatures(service, *layer, reader.Rows(), reference, multipatchOption));
}

}  // namespace orvane
