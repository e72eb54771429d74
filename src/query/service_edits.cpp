#include "query/service_edits.h"

#include "base/time.h"
#include "geodatabase/edits.h"
#include "geometry/encoding.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/query_filter.h"
#include "module/log.h"
#include "service/graphic_orvane.h"
#include "writers/json_serializer.h"

namespace orvane {
namespace {

using Rows = std::vector<ComPtr<IRow>>;

struct EditedRows {
  Rows adds, deletes;
  std::vector<RowPair> updates;

  bool IsEmpty() const { return adds.empty() && updates.empty() && deletes.empty(); }
};

// S_FALSE when a row is left that the budget has no place for. The cursor may be null.
HRESULT TakeRows(ICursor* cursor, int32_t* budget, Rows* rows) {
  while (cursor) {
    ComPtr<IRow> row;
    const HRESULT read = cursor->Next(row.Out());
    if (read != S_OK) return Failed(read) ? read : S_OK;
    if (*budget < 1) return S_FALSE;
    --*budget;
    rows->push_back(std::move(row));
  }
  return S_OK;
}

HRESULT TakeUpdates(IEditedDataset* dataset, int32_t* budget, std::vector<RowPair>* pairs) {
  ComPtr<ICursor> formerCursor, currentCursor;
  RETURN_IF_FAILED(dataset->GetUpdated(formerCursor.Out(), currentCursor.Out()));
  // A pair takes one place, so each side is read under the same budget.
  int32_t budgetOfFormer = *budget;
  Rows former, current;
  if (const HRESULT taken = TakeRows(currentCursor, budget, &current); taken != S_OK) return taken;
  const HRESULT taken = TakeRows(formerCursor, &budgetOfFormer, &former);
  RETURN_IF_FAILED(taken);
  if (taken != S_OK || former.size() != current.size()) {
    return Refuse(E_FAIL, "The updated rows do not match their former states.");
  }
  for (size_t i = 0; i < current.size(); ++i) pairs->emplace_back(std::move(former[i]), std::move(current[i]));
  return S_OK;
}

// S_FALSE when the budget is too small.
HRESULT TakeEditedRows(IEditedDataset* dataset, int32_t* budget, EditedRows* rows) {
  ComPtr<ICursor> inserted, deleted;
  RETURN_IF_FAILED(dataset->GetInserted(inserted.Out()));
  if (const HRESULT taken = TakeRows(inserted, budget, &rows->adds); taken != S_OK) return taken;
  if (const HRESULT taken = TakeUpdates(dataset, budget, &rows->updates); taken != S_OK) return taken;
  RETURN_IF_FAILED(dataset->GetDeleted(deleted.Out()));
  return TakeRows(deleted, budget, &rows->deletes);
}

HRESULT WriteEditedFeatures(const GraphicOrvane& service, const GraphicFeatureLayer& layer, const EditedRows& rows,
                            ISpatialReference* reference, int32_t multipatchOption, JSONWriter& writer) {
  EditedRowOptions options;
  RETURN_IF_FAILED(CreateTimeReference("UTC", options.timeReference.Out()));
  options.applyScale = service.settings.applyScaleToFloatingPointFieldsInJSONServiceEdits;
  DatumScope datum;
  writer.StartObject();
  if (!layer.IsTable()) {
    if (!IsUsable(reference)) reference = service.info->spatialReference;
    if (!IsUsable(reference)) reference = layer.geometry.spatialReference;
    RETURN_IF_FAILED(SetupGeoTransformation(layer, layer.geometry.spatialReference, reference, nullptr, &datum));
    if (!SameReference(reference, layer.geometry.spatialReference)) options.spatialReference = reference;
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

  EditedRows rows;
  int32_t remaining = *budget;
  const HRESULT taken = TakeEditedRows(edited, &remaining, &rows);
  RETURN_IF_FAILED(taken);
  *budget = remaining;
  *exceeded = taken == S_FALSE;
  if (*exceeded || rows.IsEmpty()) return S_FALSE;

  JSONWriter writer;
  RETURN_IF_FAILED(WriteEditedFeatures(service, *layer, rows, reference, multipatchOption, writer));
  return ParseJSON(writer.TakeText(), features);
}

}  // namespace orvane
