#include "service/shown_rows.h"

#include "host/generations.h"
#include "layer/membership.h"
#include "map/row_access.h"
#include "service/graphic_orvane.h"

namespace orvane {

std::map<int32_t, Moment> NoteShownRows(const GraphicOrvane& service) {
  std::map<int32_t, String> shown;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    IMapLayer* const mapLayer = layer->source.mapLayer;
    // As an anonymous caller would see them. A table may get another name, but not another number.
    const String rows = GetRowAccess(mapLayer, {}, Access::Query).Where().Text();
    shown[id] = Format("%d: %s", layer->source.table->Info()->id, rows);
    // Such rows are seen with the features that they name.
    const OwnershipAccess& rule = mapLayer->Ownership();
    if (TellsOfFeatures(layer->membership.role) && rule.enabled && !rule.othersMayQuery)
      shown[id] += " of own features";
  }
  return kelvo::NoteShownRows(service.data.workspace, shown);
}

}  // namespace orvane
