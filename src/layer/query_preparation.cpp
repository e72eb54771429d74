#include "layer/query_preparation.h"

#include <algorithm>

#include "geodatabase/time_transformer.h"
#include "geometry/unreadable_reference.h"
#include "layer/fields.h"
#include "layer/membership.h"
#include "layer/query_filter.h"
#include "layer/time_fields.h"
#include "layer/versioned_table.h"
#include "map/client_sql.h"
#include "module/log.h"
#include "sql/expression.h"

namespace orvane {
namespace {

HRESULT RefuseQuery() {
  if (const std::optional<ErrorInfo> reason = TakeErrorInfo()) {
    LogDetail("GraphicFeatureLayer::ValidateQueryFilter", ErrorInfoText(*reason));
  }
  return Refuse(E_INVALID_SQL, "Invalid query");
}

// Names as clients list them need no quotes, whatever they hold. False when one of them is no field.
bool QuoteFieldNames(std::string_view list, const Fields& fields, std::vector<String>* columns) {
  for (const String& name : SplitFieldList(list)) {
    const auto isNamed = [&](const Field& field) { return EqualNoCase(field.name, name); };
    const auto field = std::find_if(fields.begin(), fields.end(), isNamed);
    if (field == fields.end()) return false;
    columns->push_back(QuoteName(field->name));
  }
  return !columns->empty();
}

HRESULT QuoteSelectItems(std::string_view list, const Fields& fields, std::string_view userName,
                         std::vector<String>* columns) {
  String bound;
  std::vector<SelectItem> items;
  RETURN_IF_FAILED(BindUser(list, userName, &bound));
  RETURN_IF_FAILED(ParseFieldList(bound, fields, &items));
  columns->clear();
  for (const SelectItem& item : items) {
    const int plain = item.expression->PlainField();
    const bool isField = plain >= 0 && fields[plain].name == item.name;
    columns->push_back((isField ? "" : item.expression->Text() + " AS ") + QuoteName(item.name));
  }
  return S_OK;
}

HRESULT CheckSubFields(const Fields& fields, std::string_view userName, String* subFields) {
  std::vector<String> columns;
  if (const std::string_view list = Trim(*subFields); list.empty() || list == "*") {
    for (const Field& field : fields) columns.push_back(QuoteName(field.name));
  } else if (!QuoteFieldNames(list, fields, &columns)) {
    RETURN_IF_FAILED(QuoteSelectItems(list, fields, userName, &columns));
  }
  *subFields = Join(columns, ",");
  // No names at all would mean every column.
  return columns.empty() ? E_INVALID_SQL : S_OK;
}

HRESULT CheckFilter(const GraphicFeatureLayer& layer, std::string_view userName, QueryFilter* filter) {
  const Fields& published = layer.fields.published;
  ExpressionPtr condition;
  RETURN_IF_FAILED(ReadClientCondition(filter->where, published, userName, &condition, filter->read));
  filter->where = condition ? condition->Text() : String();
  filter->read = {.condition = std::move(condition)};
  RETURN_IF_FAILED(CheckSubFields(published, userName, &filter->subFields));
  RETURN_IF_FAILED(CheckOrder(filter->orderBy, published, &filter->orderBy));
  if (!filter->keyField.empty() || !filter->keys.empty())
    RETURN_IF_FAILED(CheckFieldName(published, &filter->keyField));
  if (filter->text.empty()) return S_OK;
  const TableInfoPtr info = layer.source.table->Info();
  for (TextSearch& search : filter->text) RETURN_IF_FAILED(CheckTextSearch(*info, published, userName, &search));
  return S_OK;
}

HRESULT AccessOf(const GraphicFeatureLayer& layer, const QueryRules& rules, std::string_view userName,
                 RowAccess* access) {
  const Caller caller{.user = String(userName), .isOwner = CurrentCaller().isOwner};
  if (Failed(GetRowAccess(layer.source.mapLayer, caller, rules.access, access))) {
    return Refuse(E_INVALID_SQL, rules.definitionOnlyIfEnforced ? "Failed to replace current user in Definition query."
                                                                : "Invalid layer definition");
  }
  if (rules.definitionOnlyIfEnforced && !layer.settings.enforceDefinitionQueryDuringEdit) access->definition.clear();
  if (userName.empty() && !access->ownership.empty()) {
    LogStep(rules.method, "Feature-level access control is enabled; request on Layer: %s has no username.", layer.name);
  }
  return S_OK;
}

HRESULT TimeClauseOf(const GraphicFeatureLayer& layer, const QueryFilter& filter, String* clause) {
  const LayerTimeInfo& time = layer.time;
  if (!filter.time || !time.supportsTime) return S_OK;
  ITimeReference* const zone = time.isTimeReferenceUnknown ? nullptr : time.timeReference.Get();
  return TimeClause(filter.time, layer.source.table, zone, time.startTimeFieldName, time.endTimeFieldName,
                    filter.timeRelation, clause);
}

// A time that the layer ignores lets a read through, but must not make an edit mean all rows.
bool HasQueryCriteria(const QueryFilter& filter, Access access) {
  const auto searches = [](const TextSearch& search) { return !search.text.empty() || !search.condition.empty(); };
  return !filter.where.empty() || (filter.ids && !filter.ids->IsEmpty()) || !filter.keys.empty() || filter.geometry ||
         (filter.time && access == Access::Query) || std::any_of(filter.text.begin(), filter.text.end(), searches);
}

void SetShapeCriteria(const GraphicFeatureLayer& layer, std::string_view method, QueryFilter* filter) {
  if (layer.IsTable()) return;
  filter->geometryType = layer.geometry.geometryType;
  if (!IsUsable(filter->outputReference)) filter->outputReference = nullptr;
  if (filter->geometry && !IsUsable(filter->geometry->reference)) {
    LogStep(method, "Setting Map's Spatial Reference on Filter Geometry while performing Query on Layer: %s.",
            layer.name);
    filter->geometry->reference = MapReferenceOf(layer);
  }
}

// A network's own rows are as private as the features that they name. Empty for all rows.
HRESULT FindReachOfMentions(const GraphicFeatureLayer& layer, const String& userName, const QueryRules& rules,
                            ITable* table, String* reach) {
  if (!IsWrittenByNetwork(layer)) return S_OK;
  const Caller caller{.user = userName, .isOwner = CurrentCaller().isOwner};
  RETURN_IF_FAILED(GetMentionAccess(layer.source.mapLayer->Ownership(), table, caller, rules.access, reach));
  if (rules.isLasting && !reach->empty()) *reach = "1 = 0";
  return S_OK;
}

}  // namespace

HRESULT PrepareQuery(const GraphicFeatureLayer& layer, const LayerQuery& query, const QueryRules& rules,
                     PreparedQuery* prepared) {
  if (!layer.source.table) return E_POINTER;
  QueryFilter filter = query.filter;
  RowAccess access;
  String requestDefinition, time;
  RETURN_IF_FAILED(AccessOf(layer, rules, query.userName, &access));
  RETURN_IF_FAILED(
      CheckCondition(query.definitionExpression, layer.fields.published, query.userName, &requestDefinition));
  if (Failed(CheckFilter(layer, query.userName, &filter))) return RefuseQuery();
  RETURN_IF_FAILED(TimeClauseOf(layer, filter, &time));

  const String ofService = access.Where();
  filter.where = And(And(requestDefinition, time), filter.where);
  // What the service adds is no criterion of a delete: an empty form would take every row in the user's reach.
  const bool isNarrowed = !ofService.empty() && rules.access != Access::Delete;
  if (rules.needsCriteria && !isNarrowed && !HasQueryCriteria(filter, rules.access)) {
    LogStep(rules.method, "QueryFilter has no query criteria. Layer/ Table: %s.", layer.name);
    return Refuse(E_FAIL, MessageFormat(Msg::QueryCriteriaRequired));
  }

  filter.read.text = filter.where = And(ofService, filter.where);
  filter.read.rest = And(ofService, And(requestDefinition, time));
  SetShapeCriteria(layer, rules.method, &filter);
  const PreferReference prefer = rules.prefersOutputReference ? PreferReference::OfOutput : PreferReference::OfGeometry;
  RETURN_IF_FAILED(SetupGeoTransformation(layer, filter, prefer, query.datumTransformation, &prepared->datum));
  {
    const TimedLine timer(kLogStep, rules.method, LogCode::Detail,
                          "Time to perform VersionedTableHelper::GetTableInVersionAndMoment()");
    RETURN_IF_FAILED(
        GetTableInVersionAndMoment(layer, rules.method, query.gdbVersion, query.historicMoment, prepared->table.Out()));
  }
  String reach;
  RETURN_IF_FAILED(FindReachOfMentions(layer, query.userName, rules, prepared->table, &reach));
  filter.read.text = filter.where = And(reach, filter.where);
  filter.read.rest = And(reach, filter.read.rest);
  EnterZoneOfDates(layer, &prepared->dates);
  prepared->filter = MakeFilter(std::move(filter));
  prepared->isRestricted = !ofService.empty() || !requestDefinition.empty() || !reach.empty();
  return S_OK;
}

HRESULT CheckCondition(std::string_view condition, const Fields& fields, std::string_view userName, String* checked) {
  ExpressionPtr parsed;
  if (Failed(ReadClientCondition(condition, fields, userName, &parsed))) return RefuseQuery();
  *checked = parsed ? parsed->Text() : String();
  return S_OK;
}

HRESULT CheckOrder(std::string_view order, const Fields& fields, String* checked) {
  String clean;
  if (!Trim(order).empty() && Failed(ParseOrderBy(order, fields, &clean))) return RefuseQuery();
  *checked = std::move(clean);
  return S_OK;
}

ComPtr<ISpatialReference> MapReferenceOf(const GraphicFeatureLayer& layer) {
  ComPtr<IMap> map;
  ComPtr<ISpatialReference> reference;
  // What cannot be read can only be shown as it is stored.
  if (!ReasonUnreadable(layer.geometry.spatialReference).empty()) return layer.geometry.spatialReference;
  const bool isKnown = layer.source.mapServer && layer.source.mapServer->GetMap(map.Out()) == S_OK &&
                       map->GetSpatialReference(reference.Out()) == S_OK && IsUsable(reference);
  return isKnown ? reference : layer.geometry.spatialReference;
}

}  // namespace orvane
