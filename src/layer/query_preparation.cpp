/*
 * Builds from a client's request the table and filter that a layer is searched with. PrepareQuery
 * finds what the service allows the user, refuses requests without criteria, checks the client's
 * texts, settles shape type and references, opens the table for the version and moment, and last
 * adds the limit on rows that mention features. The order matters: the transformation needs the
 * settled references, and the last limit needs the opened table. CheckCondition, CheckOrder and
 * PrepareOrderBy check single texts by themselves.
 */
#include "layer/query_preparation.h"

#include <algorithm>

#include "layer/membership.h"
#include "layer/versioned_table.h"
#include "map/client_filter.h"
#include "module/log.h"
#include "request/refusals.h"
#include "request/request_values.h"
#include "sql/expression.h"

namespace orvane {
namespace {

// An HResultError from the reader becomes E_INVALID_SQL, whatever its own code was; its text
// survives as the detail, so the client still learns what was wrong.
auto ReadWords(const auto& read) {
  try {
    return read();
  } catch (const HResultError& error) {
    FailWithDetail(Refuse(E_INVALID_SQL, "Invalid query"), error.text);
  }
}

RowAccess AccessOf(const GraphicFeatureLayer& layer, const QueryRules& rules, std::string_view userName) {
  // The user is the one named in the request, while isOwner is that of the current caller.
  const Caller caller{.user = String(userName), .isOwner = CurrentCaller().isOwner};
  RowAccess access;
  // A failure here ends the request, so no query runs with access that is only half known.
  if (Failed(Guarded([&] { access = GetRowAccess(layer.source.mapLayer, caller, rules.access); }))) {
    Fail(E_INVALID_SQL, rules.definitionOnlyIfEnforced ? "Failed to replace current user in Definition query."
                                                       : "Invalid layer definition");
  }
  // Only the definition is dropped; ownership still limits which rows an edit by id may reach.
  if (rules.definitionOnlyIfEnforced && !layer.settings.enforceDefinitionQueryDuringEdit) access.definition.clear();
  if (userName.empty() && !access.ownership.empty()) {
    LogStep(rules.method, "Feature-level access control is enabled; request on Layer: %s has no username.", layer.name);
  }
  return access;
}

// A client's words for the layer. Its time counts only where it has one.
ClientScope ScopeOf(const GraphicFeatureLayer& layer, const LayerQuery& query, Condition restriction) {
  const LayerTimeInfo& time = layer.time;
  ClientScope scope{.table = layer.source.table,
                    .published = layer.fields.published,
                    .user = query.userName,
                    .restriction = std::move(restriction),
                    .dates = time.dates};
  // For a layer without time the two names stay empty, while the dates are handed over in either
  // case.
  if (time.supportsTime) {
    scope.startField = time.startTimeFieldName;
    scope.endField = time.endTimeFieldName;
  }
  return scope;
}

bool HasEnd(ITimeValue* time) {
  Date end = 0;
  // One end is enough. Only S_OK counts, so another success code such as S_FALSE reads as an open
  // end.
  return time->GetStart(&end) == S_OK || time->GetEnd(&end) == S_OK;
}

// A time that the layer ignores lets a read through, but must not make an edit mean all rows.
bool HasQueryCriteria(const GraphicFeatureLayer& layer, const LayerQuery& query, Access access) {
  const QueryFilter& filter = query.filter;
  const auto searches = [](const TextSearch& search) { return !search.text.empty() || !search.condition.IsEmpty(); };
  // Blank texts, an empty id set and text searches without words or condition do not count.
  // Sub-fields, order and page are not looked at: a page alone still leaves every row open to the
  // query.
  return !filter.where.IsEmpty() || !Trim(query.definitionExpression).empty() ||
         (filter.ids && !filter.ids->IsEmpty()) || !filter.keys.empty() || filter.geometry ||
         (filter.time && (access == Access::Query || (layer.time.supportsTime && HasEnd(filter.time)))) ||
         std::ranges::any_of(filter.text, searches);
}

void SetShapeCriteria(const GraphicFeatureLayer& layer, std::string_view method, QueryFilter& filter) {
  if (layer.IsTable()) return;
  filter.geometryType = layer.geometry.geometryType;
  if (!IsUsable(filter.outputReference)) filter.outputReference = nullptr;
  // Coordinates without a known reference cannot be set against the data, so they are read as the
  // map's.
  if (filter.geometry && !IsUsable(filter.geometry->reference)) {
    LogStep(method, "Setting Map's Spatial Reference on Filter Geometry while performing Query on Layer: %s.",
            layer.name);
    filter.geometry->reference = MapReferenceOf(layer);
  }
}

// Rows that tell of features are as private as these. Empty for all rows.
String ReachOfMentions(const GraphicFeatureLayer& layer, const String& userName, const QueryRules& rules,
                       ITable* table) {
  if (!TellsOfFeatures(layer.membership.role)) return {};
  const Caller caller{.user = userName, .isOwner = CurrentCaller().isOwner};
  const String reach = GetMentionAccess(layer.source.mapLayer->Ownership(), table, caller, rules.access);
  // An empty reach stays empty, so a user without such a limit keeps all rows even when the
  // condition is lasting.
  return rules.isLasting && !reach.empty() ? "1 = 0" : reach;
}

}  // namespace

ComPtr<ICursor> PreparedQuery::Search() const { return table->Search(filter->Value()); }

PreparedQuery PrepareQuery(const GraphicFeatureLayer& layer, const LayerQuery& query, const QueryRules& rules) {
  if (!layer.source.table) Fail(E_POINTER);
  const Condition ofService = AccessOf(layer, rules, query.userName).Where();
  // What the service adds is no criterion of a delete: an empty form would take every row in the user's reach.
  const bool isNarrowed = !ofService.IsEmpty() && rules.access != Access::Delete;
  // A read without criteria still passes where ownership or a definition narrows the layer. A
  // delete in the same form is refused, unless needsCriteria is off.
  if (rules.needsCriteria && !isNarrowed && !HasQueryCriteria(layer, query, rules.access)) {
    LogStep(rules.method, "QueryFilter has no query criteria. Layer/ Table: %s.", layer.name);
    Fail(E_FAIL, MessageFormat(Msg::QueryCriteriaRequired));
  }

  QueryFilter filter = ReadWords(
      [&] { return ReadClientFilter(ScopeOf(layer, query, ofService), query.definitionExpression, query.filter); });
  SetShapeCriteria(layer, rules.method, filter);
  const PreferReference prefer = rules.prefersOutputReference ? PreferReference::OfOutput : PreferReference::OfGeometry;
  SetupGeoTransformation(layer, prefer, query.datumTransformation, filter);
  PreparedQuery prepared;
  {
    const TimedLine timer(kLogStep, rules.method, LogCode::Detail,
                          "Time to perform VersionedTableHelper::GetTableInVersionAndMoment()");
    prepared.table = GetTableInVersionAndMoment(layer, rules.method, query.gdbVersion, query.historicMoment);
  }
  const String reach = ReachOfMentions(layer, query.userName, rules, prepared.table);
  // Joined only after the client's texts were read, so this condition of the service's own does
  // not go through the check against the published fields.
  filter.where = And(reach, std::move(filter.where));
  prepared.filter = MakeFilter(std::move(filter));
  // StatisticsFit and EstimateRows rely on this flag: a narrowing left out here would let figures
  // for the whole table tell of hidden rows.
  prepared.isRestricted = !ofService.IsEmpty() || !Trim(query.definitionExpression).empty() || !reach.empty();
  return prepared;
}

Condition CheckCondition(const Condition& condition, const Fields& fields, std::string_view userName) {
  return ReadWords([&] { return ReadClientCondition(condition, fields, userName); });
}

String CheckOrder(std::string_view order, const Fields& fields) {
  return ReadWords([&] { return CleanOrderBy(order, fields); });
}

ComPtr<ISpatialReference> MapReferenceOf(const GraphicFeatureLayer& layer) {
  return layer.source.mapReference ? layer.source.mapReference : layer.geometry.spatialReference;
}

String PrepareOrderBy(const GraphicFeatureLayer& layer, std::string_view orderByFields) {
  // Only an SqlError is turned into a refusal of the parameter; other errors pass through
  // unchanged.
  try {
    return ReadClientOrder(orderByFields, layer.fields.published);
  } catch (const SqlError& error) {
    Fail(RefuseParameter(E_INVALIDARG, "orderByFields", error.text));
  }
}

bool IsInSubFields(std::string_view subFields, std::string_view name) {
  const std::vector<String> items = SplitFieldList(subFields);
  // Whole items are compared, so "AREA" is not found in "AREA_ID,NAME".
  return std::any_of(items.begin(), items.end(), [&](const String& item) { return EqualNoCase(item, name); });
}

void SetupGeoTransformation(const GraphicFeatureLayer& layer, PreferReference prefer, IGeoTransformation* given,
                            QueryFilter& filter) {
  ComPtr<ISpatialReference>* first = &filter.outputReference;
  ComPtr<ISpatialReference>* second = filter.geometry ? &filter.geometry->reference : nullptr;
  // From here on first is the reference that counts. If only the geometry has one, it leads even
  // under OfOutput.
  if (second && (prefer == PreferReference::OfGeometry || !*first)) std::swap(first, second);
  SetupGeoTransformation(layer, given, *first);
  // The other reference copies from the first, so it must wait until that has its transformation.
  if (second) *second = WithTransformationsOf(*first, *second);
}

void SetupGeoTransformation(const GraphicFeatureLayer& layer, IGeoTransformation* given,
                            ComPtr<ISpatialReference>& reference) {
  ISpatialReference* const data = layer.geometry.spatialReference;
  // With equal references and nothing given there is nothing to transform. A given transformation
  // is added even then.
  if (!IsUsable(data) || !IsUsable(reference) || (!given && data->IsEqual(reference))) return;
  AddTransformation(layer.source.mapServer->GetMap()->Transformations(), data, given, &reference);
}

}  // namespace orvane
