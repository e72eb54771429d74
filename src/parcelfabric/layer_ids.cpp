/*
 * Replaces the layer ids in a request with the names of the classes behind them, as the served
 * tables of the map give them. A text that is no id, or an id that the map lacks, is refused,
 * except in the field map, where it is left alone. The names overwrite the ids, so a request must
 * be converted only once: a class name such as 'Lots' would be refused as an id.
 */
#include "parcelfabric/layer_ids.h"

#include "base/errors.h"
#include "request/refusals.h"

namespace orvane::parcelfabric {
namespace {

std::optional<int32_t> IdOf(std::string_view layer) {
  const std::optional<int64_t> id = ParseInteger(layer);
  // A number too large for an id, such as 3000000000, counts as none instead of being cut down to
  // some other layer's.
  return id && std::in_range<int32_t>(*id) ? std::optional(static_cast<int32_t>(*id)) : std::nullopt;
}

int32_t RequireId(std::string_view layer) {
  const std::optional<int32_t> id = IdOf(layer);
  if (!id) Fail(DISP_E_TYPEMISMATCH, "A layer is named by its id.");
  return id.value();
}

void ConvertLayer(const ServedTables& tables, String& layer) {
  ITable* const table = tables.Find(RequireId(layer));
  // RefuseWithDetail does not return, so the table is there on the next line.
  if (!table) RefuseWithDetail(Format("The layer with layerId='%d' does not exist.", LeadingInteger(layer)));
  layer = table->Name();
}

void ConvertParcels(const ServedTables& tables, Parcels& parcels) {
  for (ParcelReference& parcel : parcels) ConvertLayer(tables, parcel.layer);
}

// What is no layer stays as it is, for the fabric to refuse.
void ConvertEntry(const ServedTables& tables, FieldMapEntry& entry) {
  for (String* layer : {&entry.sourceLayer, &entry.targetLayer}) {
    const std::optional<int32_t> id = IdOf(*layer);
    if (ITable* const table = id ? tables.Find(*id) : nullptr) *layer = table->Name();
  }
}

}  // namespace

String MapLayerIDToClassName(const ServedTables& tables, std::string_view layer) {
  const int32_t id = RequireId(layer);
  ITable* const table = tables.Find(id);
  if (!table) Fail(E_NOTIMPL, Format("The map has no layer %d.", id));
  return String(table->Name());
}

void ConvertLayerIDsToClassNames(const ServedTables& tables, Parameters& parameters) {
  if (parameters.transferParcelFeature) ConvertLayer(tables, parameters.transferParcelFeature->layer);
  if (parameters.sourceParcelFeatures) ConvertParcels(tables, *parameters.sourceParcelFeatures);
  ConvertParcels(tables, parameters.parcels);
  ConvertParcels(tables, parameters.clippingParcels);
  for (FieldMapEntry& entry : parameters.parcelFieldMap) ConvertEntry(tables, entry);
  if (parameters.targetParcelType) ConvertLayer(tables, *parameters.targetParcelType);
}

void RefuseWithDetail(std::string_view detail) {
  // The general text of the code stays the message, and the given text goes beside it as the
  // detail.
  FailWithDetail(Refuse(E_INVALIDARG, ErrorText(E_INVALIDARG)), detail);
}

}  // namespace orvane::parcelfabric
