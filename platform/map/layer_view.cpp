#include "map/layer_view.h"

#include "com/error_info.h"
#include "geodatabase/history.h"
#include "geodatabase/time_transformer.h"
#include "map/client_filter.h"
#include "map/describe.h"
#include "map/row_access.h"

namespace kelvo {
namespace {

ClientScope ScopeOf(const LayerView& view) {
  const LayerTime& time = view.layer->Definition().time;
  return {.table = view.table,
          .published = view.published,
          .user = CurrentCaller().user,
          .restriction = view.restriction,
          .dates = view.dates,
          .startField = time.start,
          .endField = time.end,
          .timeZone = view.zone};
}

HRESULT AddDistance(const LayerView& view, const PlaceCriteria& place, QueryFilter* filter) {
  if (place.distance == 0 || !filter->geometry) return S_OK;
  if (!filter->geometry->reference)
    RETURN_IF_FAILED(view.table->GetSpatialReference(filter->geometry->reference.Out()));
  return BufferFilter(filter, place.distance, place.units);
}

// Time stamps of editor tracking may be stored in UTC already.
HRESULT MakeUtcHook(const LayerView& view, const Field& field, RowHook* hook) {
  const TableInfoPtr info = view.table->Info();
  const Tracking& tracking = info->tracking;
  const bool isStamp =
      !field.name.empty() && (EqualNoCase(field.name, tracking.created) || EqualNoCase(field.name, tracking.edited));
  if (!view.zone || field.type != FieldType::Date || (isStamp && tracking.utc)) return S_OK;
  constexpr int kOnlyColumn[] = {0};
  ComPtr<ITimeReference> utc;
  ComPtr<ITimeValueTransformer> transformer;
  RETURN_IF_FAILED(CreateTimeReference("UTC", utc.Out()));
  RETURN_IF_FAILED(CreateTimeTransformer(kOnlyColumn, view.zone, utc, transformer.Out()));
  if (transformer) *hook = [transformer](std::span<Cell> cells) { return transformer->Transform(cells); };
  return S_OK;
}

}  // namespace

HRESULT OpenLayerView(IMapServer* server, int32_t layerId, std::string_view version, Moment moment, LayerView* view) {
  ComPtr<ITable> table;
  RETURN_IF_FAILED(server->GetLayer(layerId, view->layer.Out()));
  if (view->layer) RETURN_IF_FAILED(view->layer->GetTable(table.Out()));
  if (!table) return Refuse(E_NO_SUCH_LAYER, Format("The map has no layer %d with data.", layerId));

  // Clients name one moment for all layers of a map; those without a history are read as they are.
  if (table->Info()->historySince < 0) moment = -1;
  RETURN_IF_FAILED(OpenTableAt(table, version, moment, view->table.Out()));
  RETURN_IF_FAILED(server->GetTimeReference(layerId, view->zone.Out()));
  view->outputRules = &server->GetOutputRules();
  const TableInfoPtr info = view->table->Info();
  view->dates = DateZone::Of(view->zone, UtcFields(info->tracking));
  RETURN_IF_FAILED(GetPublishedFields(view->layer, *info, &view->published));
  RowAccess access;
  RETURN_IF_FAILED(GetRowAccess(view->layer, CurrentCaller(), Access::Query, &access));
  view->restriction = access.Where();
  view->restriction.SetDates(view->dates);
  return S_OK;
}

HRESULT Narrow(LayerView* view, std::string_view condition) {
  Condition read;
  RETURN_IF_FAILED(ReadClientCondition(condition, view->published, CurrentCaller().user, &read));
  view->restriction = And(std::move(view->restriction), std::move(read));
  return S_OK;
}

HRESULT ChooseRows(const LayerView& view, const RowCriteria& criteria, QueryFilter* filter) {
  *filter = FilterOf(criteria);
  filter->time = criteria.time;
  if (criteria.fullText) filter->text = *criteria.fullText;
  RETURN_IF_FAILED(ReadClientFilter(ScopeOf(view), {}, filter));
  return AddDistance(view, criteria, filter);
}

// Cell by cell, since several may show the same field.
HRESULT MakeResultHook(const LayerView& view, std::span<const Field> shown, RowHook* hook) {
  std::vector<RowHook> hooks;
  for (const Field& field : shown) {
    // The feature service knows the zone of a date only by its field.
    const bool asksService = *view.outputRules && !(field.name.empty() && field.type == FieldType::Date);
    RowHook* ofCell = &hooks.emplace_back();
    const HRESULT made = asksService ? (*view.outputRules)(view.layer->Info().id, field, ofCell) : S_FALSE;
    RETURN_IF_FAILED(made == S_FALSE ? MakeUtcHook(view, field, ofCell) : made);
  }
  *hook = [hooks = std::move(hooks)](std::span<Cell> cells) {
    for (size_t i = 0; i < hooks.size(); ++i) {
      if (hooks[i]) RETURN_IF_FAILED(hooks[i](cells.subspan(i, 1)));
    }
    return S_OK;
  };
  return S_OK;
}

}  // namespace kelvo
