/*
 * Binds the keys of query, analytic and renderer requests to the members of their parameter
 * structs, and turns what was read into filters. The three tables are joined from shared pieces
 * for rows, state and pages plus each operation's own keys. The Take functions read the kinds of
 * value that need more than a plain conversion: id lists, times and text searches. The FilterOf
 * functions then carry place, ids and condition into a QueryFilter.
 */
#include "map/query_parameters.h"

#include "geodatabase/feature_writers.h"
#include "geodatabase/json_requests.h"
#include "map/describe.h"

namespace kelvo {
namespace {

using Q = QueryParameters;

// Lenient keys keep their default when the value cannot be read. The having clause is SQL and is
// taken as sent, so whoever uses it has to check it.
constexpr ParameterKey<Q> kQueryKeys[] = {
    {"outFields", Listed<&Q::outFields>},
    {"returnGeometry", Plain<&Q::returnGeometry>},
    {"returnCentroid", Plain<&Q::returnCentroid>},
    {"returnEnvelope", Plain<&Q::returnEnvelope>},
    {"returnIdsOnly", Plain<&Q::returnIdsOnly>},
    {"returnCountOnly", Plain<&Q::returnCountOnly>},
    {"returnExtentOnly", Plain<&Q::returnExtentOnly>},
    {"returnDistinctValues", Plain<&Q::returnDistinctValues>},
    {"outStatistics", Plain<&Q::outStatistics>},
    {"groupByFieldsForStatistics", Listed<&Q::groupByFieldsForStatistics>},
    {"having", Unchecked<&Q::having>},
    {"lod", Plain<&Q::lod>},
    {c_resultType, Code<&Q::resultType, queryResultTypes, Case::Ignored>, Need::Lenient},
    {"maxRecordCountFactor", Plain<&Q::maxRecordCountFactor>},
    {"returnExceededLimitFeatures", Plain<&Q::returnExceededLimitFeatures>},
    {"quantizationParameters", Plain<&Q::quantizationParameters>},
    {"featureEncoding", Code<&Q::featureEncoding, featureEncodings, Case::Ignored>, Need::Lenient},
    {"applyVCSProjection", Plain<&Q::applyVCSProjection>},
    {"timeReferenceUnknownClient", Plain<&Q::timeReferenceUnknownClient>},
    {"cacheHint", Plain<&Q::cacheHint>, Need::Lenient},
    kSqlFormat<Q>,
};
constexpr auto kAllQueryKeys =
    Joined(kRowKeys<Q>, kStateKeys<Q>, kPageKeys<Q>, kProjectionKeys<Q>, kShapeKeys<Q>, kQueryKeys);

using A = AnalyticParameters;

constexpr ParameterKey<A> kAnalyticKeys[] = {
    {"outFields", Listed<&A::outFields>},
    {"outAnalytics", Plain<&A::outAnalytics>},
    {"analyticWhere", Unchecked<&A::analyticWhere>},
    {c_async, Plain<&A::async>},
    kSqlFormat<A>,
};
constexpr auto kAllAnalyticKeys = Joined(kRowKeys<A>, kStateKeys<A>, kPageKeys<A>, kAnalyticKeys);

using R = RendererParameters;

constexpr ParameterKey<R> kRendererKeys[] = {{"classificationDef", Plain<&R::classificationDef>}};
// Unlike the other two, a renderer takes no page keys, as its struct has no such members.
constexpr auto kAllRendererKeys = Joined(kRowKeys<R>, kStateKeys<R>, kRendererKeys);

}  // namespace

// These must stay constinit: name lists for dynamic layers are built from them while another file
// initialises.
constinit const ParameterTable<QueryParameters> kQueryParameters = TableOf<kAllQueryKeys>;
constinit const ParameterTable<AnalyticParameters> kAnalyticParameters = TableOf<kAllAnalyticKeys>;
constinit const ParameterTable<RendererParameters> kRendererParameters = TableOf<kAllRendererKeys>;

int32_t ShapeParameters::Decimals() const {
  constexpr int32_t kAllDecimals = -2;
  // A given precision wins, whatever the offset. Without one, an offset above 0 decides; with 0 or
  // NaN all decimals are kept.
  return geometryPrecision.value_or(maxAllowableOffset > 0 ? DecimalsFor(maxAllowableOffset) : kAllDecimals);
}

MultipatchOption ShapeParameters::Multipatch() const {
  // With neither parameter given the answer is XyFootprint; any text in formatOf3DObjects makes it
  // EmbedMaterials, unless an option was named.
  return multipatchOption.value_or(formatOf3DObjects.empty() ? MultipatchOption::XyFootprint
                                                             : MultipatchOption::EmbedMaterials);
}

QueryFilter FilterOf(const PlaceCriteria& criteria, ISpatialReference* given) {
  QueryFilter filter;
  filter.relation = criteria.spatialRel;
  if (!criteria.geometry) return filter;
  Shape place = *criteria.geometry;
  // The order is the geometry's own reference, then inSR, then the caller's. It is settled before
  // the buffer is made, since BufferOf gets it through the shape alone. Work is done on a copy, so
  // the criteria stay as read.
  if (!IsUsable(place.reference)) place.reference = criteria.inSR ? criteria.inSR.Get() : given;
  filter.geometry = criteria.distance == 0 ? std::move(place) : BufferOf(place, criteria.distance, criteria.units);
  return filter;
}

QueryFilter FilterOf(const RowCriteria& criteria, ISpatialReference* given) {
  // The cast picks the overload for places; without it this function would call itself without
  // end.
  QueryFilter filter = FilterOf(static_cast<const PlaceCriteria&>(criteria), given);
  filter.where = criteria.where;
  filter.ids = criteria.objectIds;
  return filter;
}

bool Take(IJSONObject* input, std::string_view key, IdSet* value) {
  std::vector<int64_t> ids;
  const bool isTaken = Take(input, key, &ids);
  if (isTaken) value->AddAll(ids);
  return isTaken;
}

bool Take(IJSONObject* input, std::string_view key, ComPtr<ITimeValue>* value) {
  if (!IsGiven(input, key) || input->Kind(key) == JSONKind::object) return false;
  ComPtr<IJSONArray> ends;
  // Text gets brackets and is read as an array: "1714521600000,null" becomes [1714521600000,null],
  // and empty text an array without entries.
  if (!Take(input, key, &ends)) ends = TryParseJSON<IJSONArray>("[" + Member<String>(input, key).value_or("") + "]");
  if (!ends) return false;
  const bool isOpenAtBothEnds = ends->Kind(0) <= JSONKind::null && ends->Kind(1) <= JSONKind::null;
  // Two open ends are accepted but set no time: "null,null" returns true and leaves the value as
  // it was. Otherwise a time that ReadTime cannot make returns false.
  return isOpenAtBothEnds || (*value = ReadTime(ends));
}

bool Take(IJSONObject* input, std::string_view key, std::vector<TextSearch>* value) {
  if (!IsGiven(input, key) || input->Kind(key) == JSONKind::object) return false;
  String json = Member<String>(input, key).value_or("");
  // An array is turned back into text, so both ways of sending it go through the same reader. The
  // caller's value changes only on success.
  if (const auto entries = Member<ComPtr<IJSONArray>>(input, key)) json = (*entries)->ToText();
  auto read = ReadTextSearch(json);
  if (read) *value = std::move(*read);
  return read.has_value();
}

}  // namespace kelvo
