/*
 * Builds the QueryFilter that chooses rows for a query or an edit. Both start from
 * FilterWithCriteria, which turns the criteria into a filter, checks the client's condition, and
 * adds time and full text. A query goes on to set order, output reference, fields, distinct and
 * page, while an edit stops at the criteria.
 */
#include "rest/request_filter.h"

#include <algorithm>

#include "base/caller.h"
#include "layer/fields.h"
#include "layer/full_text.h"
#include "layer/graphic_feature_layer.h"
#include "layer/query_preparation.h"
#include "map/client_filter.h"

namespace orvane {
namespace {

// Only published fields: a condition on a hidden one would give its values away, answer by answer.
void ReadCondition(const GraphicFeatureLayer& layer, QueryFilter& filter) {
  filter.where = ReadClientCondition(filter.where, layer.fields.published, CurrentCaller().user);
}

QueryFilter FilterWithCriteria(const RowCriteria& criteria, const GraphicFeatureLayer& layer) {
  QueryFilter filter = FilterOf(criteria, MapReferenceOf(layer));
  // Comes before the text search, so the check sees the client's condition without what
  // AddTextSearch adds to the filter.
  ReadCondition(layer, filter);
  filter.time = criteria.time;
  // Its failure is the client's fault.
  if (criteria.fullText && Failed(Guarded([&] { AddTextSearch(*criteria.fullText, layer, filter); }))) {
    Fail(E_INVALIDARG);
  }
  return filter;
}

// Pages need an order, or rows would come twice or never.
void SetPage(const QueryParameters& parameters, const GraphicFeatureLayer& layer, int32_t maxRecordCount,
             QueryFilter& filter) {
  if (!parameters.IsPaged()) return;
  const int64_t wanted = parameters.Count();
  filter.offset = parameters.Offset();
  if (parameters.returnIdsOnly) {
    filter.count = wanted > 0 ? wanted : -1;
  } else {
    // With a maxRecordCount of 2000, a wanted 5000 becomes 2000, 10 stays 10, and 0 becomes 2000.
    // For ids alone the maximum does not count: 5000 stays 5000, and 0 becomes -1.
    filter.count = wanted > 0 ? std::min<int64_t>(wanted, maxRecordCount) : maxRecordCount;
  }
  // Distinct values without the id have none of their own; they come in their own order.
  const String& id = layer.fields.oidPropName;
  const bool hasId = !id.empty() && (!filter.distinct || IsInSubFields(filter.subFields, id));
  if (filter.orderBy.empty() && hasId) filter.orderBy = QuoteName(id);
}

ComPtr<ISpatialReference> OutputReference(const QueryParameters& parameters, bool geoJsonOutput,
                                          const GraphicFeatureLayer& layer) {
  // The client's outSR comes first, then WGS 84 for GeoJSON, then the reference of the map.
  if (parameters.outSR) return parameters.outSR;
  return geoJsonOutput ? FindReference(kWgs84) : MapReferenceOf(layer);
}

void SetSubFields(const QueryParameters& parameters, const GraphicFeatureLayer& layer, QueryFilter& filter) {
  // returnCountOnly outweighs returnIdsOnly here: with both set, the fields are chosen as if ids
  // had not been asked for.
  const bool idsOnly = parameters.returnIdsOnly && !parameters.returnCountOnly;
  if (!idsOnly && !parameters.returnExtentOnly) {
    const bool withGeometry = parameters.returnGeometry || parameters.returnCentroid || parameters.returnEnvelope;
    filter.subFields = GetSubFieldsList(layer, parameters.outFields, withGeometry);
  } else {
    // An extent needs only the geometry field. A table has none, so its id field is taken instead.
    const String& name = idsOnly || layer.IsTable() ? layer.fields.oidPropName : layer.geometry.geometryFieldName;
    // An empty name stays empty, as quoting it would make a field name out of nothing.
    filter.subFields = name.empty() ? name : QuoteName(name);
  }
}

}  // namespace

QueryFilter SetupQueryFilter(const QueryParameters& parameters, bool geoJsonOutput, const GraphicFeatureLayer& layer,
                             int32_t maxRecordCount) {
  QueryFilter filter = FilterWithCriteria(parameters, layer);
  filter.orderBy = PrepareOrderBy(layer, parameters.orderByFields);
  filter.outputReference = OutputReference(parameters, geoJsonOutput, layer);
  SetSubFields(parameters, layer, filter);
  filter.distinct = parameters.returnDistinctValues;
  // Has to be last: SetPage looks at orderBy, distinct and subFields to decide whether to order by
  // the id.
  SetPage(parameters, layer, maxRecordCount, filter);
  return filter;
}

QueryFilter SetupEditFilter(const RowCriteria& criteria, const GraphicFeatureLayer& layer) {
  // The other criteria alone would edit more than was meant.
  if (criteria.time && !layer.time.supportsTime) Fail(RefuseParameter(E_INVALIDARG, "time"));
  return FilterWithCriteria(criteria, layer);
}

}  // namespace orvane
