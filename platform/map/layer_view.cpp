/*
 * Opens a layer for one request and prepares both ends of a query on it. OpenLayerView gathers the
 * table, the published fields and the restriction, Narrow tightens that restriction, ChooseRows
 * makes a filter from it and the request's criteria, and MakeResultHook makes the function that
 * reworks the cells of the rows found. Narrow has to come before ChooseRows, which takes the
 * restriction as it stands at that moment.
 */
#include "map/layer_view.h"

#include "geodatabase/history.h"
#include "map/client_filter.h"
#include "map/row_access.h"
#include "sql/date_ways.h"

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
          .endField = time.end};
}

// The output rules have the first word. S_FALSE, from them or because there are none, leaves the
// field to this function, which then tells its dates. A field without dates can end up with an
// empty hook, which MakeResultHook skips.
RowHook MakeCellHook(const LayerView& view, const Field& field) {
  RowHook hook;
  const HRESULT made = *view.outputRules ? (*view.outputRules)(view.layer->Info().id, field, &hook) : S_FALSE;
  ThrowIfFailed(made);
  std::vector<DateWay> ways = FindDateWays({&field, 1}, view.dates, nullptr);
  if (made != S_FALSE || ways.empty()) return hook;
  return [ways = std::move(ways)](std::span<Cell> cells) {
    TellDates(ways, cells);
    return S_OK;
  };
}

}  // namespace

LayerView OpenLayerView(IMapServer* server, int32_t layerId, std::string_view version, Moment moment) {
  LayerView view;
  view.layer = server->GetLayer(layerId);
  const ComPtr<ITable> table = view.layer ? view.layer->GetTable() : nullptr;
  if (!table) Fail(E_NO_SUCH_LAYER, Format("The map has no layer %d with data.", layerId));

  // Clients name one version and moment for all layers of a map; those without are read as they are.
  const TableInfoPtr published = table->Info();
  if (!IsVersioned(published->registration)) version = {};
  if (published->historySince < 0) moment = -1;
  view.table = OpenTableAt(table, version, moment);
  view.outputRules = &server->GetOutputRules();
  // Read again from the opened table, since the earlier info describes the table before a version
  // or moment was chosen.
  const TableInfoPtr info = view.table->Info();
  view.dates = view.layer->GetDates();
  view.givenReference = server->GetMap()->ReferenceFor(view.table->GetSpatialReference());
  view.published = GetPublishedFields(view.layer, *info);
  const String reach = GetMentionAccess(view.layer->Ownership(), view.table, CurrentCaller(), Access::Query);
  view.restriction = And(reach, GetRowAccess(view.layer, CurrentCaller(), Access::Query).Where());
  // Set after both parts are joined, so that the whole condition shares the same dates.
  view.restriction.SetDates(view.dates);
  return view;
}

void Narrow(LayerView* view, std::string_view condition) {
  view->restriction =
      And(std::move(view->restriction), ReadClientCondition(condition, view->published, CurrentCaller().user));
}

QueryFilter ChooseRows(const LayerView& view, const RowCriteria& criteria) {
  QueryFilter filter = FilterOf(criteria, view.givenReference);
  filter.time = criteria.time;
  if (criteria.fullText) filter.text = *criteria.fullText;
  return ReadClientFilter(ScopeOf(view), {}, std::move(filter));
}

// Cell by cell, since several may show the same field.
RowHook MakeResultHook(const LayerView& view, std::span<const Field> shown) {
  std::vector<RowHook> hooks;
  for (const Field& field : shown) hooks.push_back(MakeCellHook(view, field));
  return [hooks = std::move(hooks)](std::span<Cell> cells) {
    for (size_t i = 0; i < hooks.size(); ++i) {
      // Hook i sees just cell i, so the cells of a row must stand in the order of the shown
      // fields.
      if (hooks[i]) RETURN_IF_FAILED(hooks[i](cells.subspan(i, 1)));
    }
    return S_OK;
  };
}

}  // namespace kelvo
