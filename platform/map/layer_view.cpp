#include "map/layer_view.h"

#include "base/request_errors.h"
#include "com/error_info.h"
#include "geodatabase/history.h"
#include "geodatabase/json_requests.h"
#include "geodatabase/time_transformer.h"
#include "map/describe.h"
#include "map/row_access.h"
#include "sql/expression.h"

namespace kelvo {
namespace {

HRESULT CheckCondition(const LayerView& view, std::string_view condition, String* bound) {
  ExpressionPtr parsed;
  RETURN_IF_FAILED(BindUser(condition, CurrentCaller().user, bound));
  return ParseSql(*bound, SqlKind::Where, view.published, &parsed);
}

HRESULT AddTime(const LayerView& view, IJSONObject* input, QueryFilter* filter) {
  const JSONKind kind = input->Kind("time");
  if (kind == JSONKind::absent || kind == JSONKind::null) return S_OK;
  ComPtr<IJSONArray> ends;
  if (input->Get("time", ends.Out()) != S_OK &&
      Failed(ParseJSON("[" + Member<String>(input, "time").value_or("") + "]", ends.Out()))) {
    return RefuseParameter(E_PARAMETER_VALUE, "time");
  }
  if (kind != JSONKind::object && ends->Kind(0) <= JSONKind::null && ends->Kind(1) <= JSONKind::null) return S_OK;
  ComPtr<ITimeValue> time;
  if (ReadTime(ends, time.Out()) != S_OK) return RefuseParameter(E_PARAMETER_VALUE, "time");
  const LayerTime& fields = view.layer->Definition().time;
  String clause;
  RETURN_IF_FAILED(TimeClause(time, view.table, view.zone, fields.start, fields.end, TimeRelation::kOverlaps, &clause));
  filter->where = And(filter->where, clause);
  return S_OK;
}

HRESULT AddDistance(const LayerView& view, IJSONObject* input, QueryFilter* filter) {
  bool given = false;
  double distance = 0;
  String unit;
  RETURN_IF_FAILED(ReadDistance(input, &given, &distance, &unit));
  if (!given || !filter->geometry) return S_OK;
  if (!filter->geometry->reference)
    RETURN_IF_FAILED(view.table->GetSpatialReference(filter->geometry->reference.Out()));
  return BufferFilter(filter, distance, unit);
}

HRESULT KeepToPublishedFields(const LayerView& view, TextSearch* search) {
  if (!search->condition.empty()) return CheckCondition(view, String(search->condition), &search->condition);
  if (search->fields.empty() || search->fields == std::vector<String>{"*"}) {
    const TableInfoPtr info = view.table->Info();
    search->fields.clear();
    for (const int field : info->fullText) {
      if (view.published.Find(info->fields[field].name) >= 0) search->fields.push_back(info->fields[field].name);
    }
  }
  const auto isPublished = [&](const String& field) { return view.published.Find(field) >= 0; };
  return !search->fields.empty() && std::ranges::all_of(search->fields, isPublished)
             ? S_OK
             : RefuseParameter(E_PARAMETER_VALUE, "fullText");
}

HRESULT AddTextSearch(const LayerView& view, IJSONObject* input, QueryFilter* filter) {
  String json = Member<String>(input, "fullText").value_or("");
  if (const auto entries = Member<ComPtr<IJSONArray>>(input, "fullText")) RETURN_IF_FAILED((*entries)->ToText(&json));
  if (json.empty()) return S_OK;
  RETURN_IF_FAILED(ReadTextSearch(json, &filter->text));
  for (TextSearch& search : filter->text) RETURN_IF_FAILED(KeepToPublishedFields(view, &search));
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
  view->dates.Init(view->zone, UtcFields(info->tracking));
  RETURN_IF_FAILED(GetPublishedFields(view->layer, *info, &view->published));
  RowAccess access;
  RETURN_IF_FAILED(GetRowAccess(view->layer, CurrentCaller(), Access::Query, &access));
  view->restriction = access.Where();
  return S_OK;
}

HRESULT Narrow(LayerView* view, std::string_view condition) {
  String bound;
  RETURN_IF_FAILED(CheckCondition(*view, condition, &bound));
  view->restriction = And(view->restriction, bound);
  return S_OK;
}

HRESULT ReadViewFilter(const LayerView& view, IJSONObject* input, IQueryFilter** filter) {
  ComPtr<IQueryFilter> read;
  RETURN_IF_FAILED(ReadFilter(input, read.Out()));
  QueryFilter& criteria = read->Value();
  String where;
  RETURN_IF_FAILED(CheckCondition(view, criteria.where, &where));
  criteria.where = And(view.restriction, where);
  RETURN_IF_FAILED(AddTime(view, input, &criteria));
  RETURN_IF_FAILED(AddDistance(view, input, &criteria));
  RETURN_IF_FAILED(AddTextSearch(view, input, &criteria));
  return read.CopyTo(filter);
}

}  // namespace kelvo
