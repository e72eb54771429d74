#include "layer/query_preparation.h"

#include <algorithm>

#include "geometry/unreadable_reference.h"
#include "layer/membership.h"
#include "layer/query_filter.h"
#include "layer/versioned_table.h"
#include "map/client_filter.h"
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

// A client's words for the layer. Its time counts only where it has one.
ClientScope ScopeOf(const GraphicFeatureLayer& layer, const LayerQuery& query, Condition restriction) {
  const LayerTimeInfo& time = layer.time;
  ClientScope scope{.table = layer.source.table,
                    .published = layer.fields.published,
                    .user = query.userName,
                    .restriction = std::move(restriction),
                    .dates = time.dates};
  if (time.supportsTime) {
    scope.startField = time.startTimeFieldName;
    scope.endField = time.endTimeFieldName;
    if (!time.isTimeReferenceUnknown) scope.timeZone = time.timeReference;
  }
  return scope;
}

// A time that the layer ignores lets a read through, but must not make an edit mean all rows.
bool HasQueryCriteria(const GraphicFeatureLayer& layer, const LayerQuery& query, Access access) {
  const QueryFilter& filter = query.filter;
  const auto searches = [](const TextSearch& search) { return !search.text.empty() || !search.condition.IsEmpty(); };
  return !filter.where.IsEmpty() || !Trim(query.definitionExpression).empty() ||
         (filter.ids && !filter.ids->IsEmpty()) || !filter.keys.empty() || filter.geometry ||
         (filter.time && (access == Access::Query || layer.time.supportsTime)) ||
         std::ranges::any_of(filter.text, searches);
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
  RowAccess access;
  RETURN_IF_FAILED(AccessOf(layer, rules, query.userName, &access));
  const Condition ofService = access.Where();
  // What the service adds is no criterion of a delete: an empty form would take every row in the user's reach.
  const bool isNarrowed = !ofService.IsEmpty() && rules.access != Access::Delete;
  if (rules.needsCriteria && !isNarrowed && !HasQueryCriteria(layer, query, rules.access)) {
    LogStep(rules.method, "QueryFilter has no query criteria. Layer/ Table: %s.", layer.name);
    return Refuse(E_FAIL, MessageFormat(Msg::QueryCriteriaRequired));
  }

  QueryFilter filter = query.filter;
  if (Failed(ReadClientFilter(ScopeOf(layer, query, ofService), query.definitionExpression, &filter))) {
    return RefuseQuery();
  }
  SetShapeCriteria(layer, rules.method, &filter);
  const PreferReference prefer = rules.prefersOutputReference ? PreferReference::OfOutput : PreferReference::OfGeometry;
  RETURN_IF_FAILED(SetupGeoTransformation(layer, prefer, query.datumTransformation, &filter));
  {
    const TimedLine timer(kLogStep, rules.method, LogCode::Detail,
                          "Time to perform VersionedTableHelper::GetTableInVersionAndMoment()");
    RETURN_IF_FAILED(
        GetTableInVersionAndMoment(layer, rules.method, query.gdbVersion, query.historicMoment, prepared->table.Out()));
  }
  String reach;
  RETURN_IF_FAILED(FindReachOfMentions(layer, query.userName, rules, prepared->table, &reach));
  filter.where = And(reach, std::move(filter.where));
  prepared->filter = MakeFilter(std::move(filter));
  prepared->isRestricted = !ofService.IsEmpty() || !Trim(query.definitionExpression).empty() || !reach.empty();
  return S_OK;
}

HRESULT CheckCondition(const Condition& condition, const Fields& fields, std::string_view userName,
                       Condition* checked) {
  return Failed(ReadClientCondition(condition, fields, userName, checked)) ? RefuseQuery() : S_OK;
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
