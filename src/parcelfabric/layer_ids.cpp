#include "parcelfabric/layer_ids.h"

#include "base/errors.h"

namespace orvane::parcelfabric {
namespace {

HRESULT ConvertLayerIDToClassName(const ServedTables& tables, String* layer) {
  const HRESULT mapped = MapLayerIDToClassName(tables, layer);
  if (mapped != E_NOTIMPL) return mapped;
  return RefuseWithDetail(Format("The layer with layerId='%d' does not exist.", LeadingInteger(*layer)));
}

HRESULT ConvertParcels(const ServedTables& tables, std::span<ParcelReference> parcels) {
  for (ParcelReference& parcel : parcels) RETURN_IF_FAILED(ConvertLayerIDToClassName(tables, &parcel.layer));
  return S_OK;
}

void ConvertFieldMap(const ServedTables& tables, std::span<FieldMapEntry> entries) {
  for (FieldMapEntry& entry : entries) {
    FieldMapEntry converted = entry;
    if (Readable(MapLayerIDToClassName(tables, &converted.sourceLayer)) &&
        Readable(MapLayerIDToClassName(tables, &converted.targetLayer)))
      entry = std::move(converted);
  }
}

}  // namespace

HRESULT MapLayerIDToClassName(const ServedTables& tables, String* layer) {
  const std::optional<int64_t> id = ParseInteger(*layer);
  if (!id || !std::in_range<int32_t>(*id)) return Refuse(DISP_E_TYPEMISMATCH, "A layer is named by its id.");
  ITable* const table = tables.Find(static_cast<int32_t>(*id));
  if (!table) return Refuse(E_NOTIMPL, Format("The map has no layer %d.", *id));
  *layer = table->Name();
  return S_OK;
}

HRESULT ConvertLayerIDsToClassNames(const ServedTables& tables, Parameters* parameters) {
  if (auto& parcel = parameters->transferParcelFeature)
    RETURN_IF_FAILED(ConvertLayerIDToClassName(tables, &parcel->layer));
  if (auto& sources = parameters->sourceParcelFeatures) RETURN_IF_FAILED(ConvertParcels(tables, *sources));
  RETURN_IF_FAILED(ConvertParcels(tables, parameters->parcels));
  RETURN_IF_FAILED(ConvertParcels(tables, parameters->clippingParcels));
  ConvertFieldMap(tables, parameters->parcelFieldMap);
  return parameters->targetParcelType ? ConvertLayerIDToClassName(tables, &*parameters->targetParcelType) : S_OK;
}

HRESULT RefuseWithDetail(std::string_view detail) {
  const HRESULT refusal = Refuse(E_INVALIDARG, ErrorText(E_INVALIDARG));
  AddErrorRecord(E_DETAIL, detail);
  return refusal;
}

}  // namespace orvane::parcelfabric
