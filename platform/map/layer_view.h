#pragma once

#include "geodatabase/feature_writers.h"
#include "map/map_server.h"
#include "map/query_parameters.h"

// The one road to rows for the map service and the servers beside the feature service.
namespace kelvo {

// A layer as the caller may see it. Every read of the map service starts here, so that none gets round the layer's
// definition, its ownership rule or its hidden fields.
struct LayerView {
  ComPtr<IMapLayer> layer;
  // In the version and at the moment asked for.
  ComPtr<ITable> table;
  // What a request may name, with the map's aliases.
  Fields published;
  // The condition that all visible rows meet.
  Condition restriction;
  // How they are stored.
  DateZonePtr dates;
  // Of a geometry that names none.
  ComPtr<ISpatialReference> givenReference;
  // Of the server, which must outlive the view.
  const OutputRules* outputRules = nullptr;
};

LayerView OpenLayerView(IMapServer* server, int32_t layerId, std::string_view version, Moment moment);

// Refuses a condition that names a field the view does not show, then adds it to the restriction.
void Narrow(LayerView* view, std::string_view condition);

// The visible rows that a request's criteria choose.
QueryFilter ChooseRows(const LayerView& view, const RowCriteria& criteria);

// The rules of the feature service for rows whose cells show these fields of the view. Where it has none, dates come
// out in UTC all the same.
RowHook MakeResultHook(const LayerView& view, std::span<const Field> shown);

// Rows that have been chosen.
struct ChosenRows {
  LayerView view;
  ComPtr<IQueryFilter> filter;
  // The most that one answer holds.
  int32_t limit = 0;
};

}  // namespace kelvo
