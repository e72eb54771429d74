#include "rest/request_filter.h"

#include <algorithm>

#include "base/caller.h"
#include "com/class_table.h"
#include "layer/fields.h"
#include "layer/full_text.h"
#include "layer/graphic_feature_layer.h"
#include "layer/query_filter.h"
#include "map/client_filter.h"
#include "map/describe.h"

namespace orvane {
namespace {

// Only published fields: a condition on a hidden one would give its values away, answer by answer.
HRESULT ReadCondition(const GraphicFeatureLayer& layer, QueryFilter& filter) {
  return ReadClientCondition(filter.where, layer.fields.published, CurrentCaller().user, &filter.where);
}

HRESULT BufferGeometry(const PlaceCriteria& criteria, ISpatialReference* fallback, QueryFilter& filter) {
  if (!filter.geometry) return S_OK;
  if (!IsUsable(filter.geometry->reference) && fallback) filter.geometry->reference = fallback;
  return criteria.distance == 0 ? S_OK : BufferFilter(&filter, criteria.distance, criteria.units);
}

HRESULT SetCriteria(const RowCriteria& criteria, const GraphicFeatureLayer& layer, ISpatialReference* fallback,
                    QueryFilter* filter) {
  *filter = FilterOf(criteria);
  RETURN_IF_FAILED(ReadCondition(layer, *filter));
  RETURN_IF_FAILED(BufferGeometry(criteria, fallback, *filter));
  filter->timeReference = ClientTimeReference();
  filter->time = criteria.time;
  if (filter->time) RETURN_IF_FAILED(filter->time->PutTimeReference(filter->timeReference));
  // The client's fault, and the error information has the words.
  const bool isSearchable = !criteria.fullText || Succeeded(AddTextSearch(*criteria.fullText, layer, filter));
  return isSearchable ? S_OK : E_INVALIDARG;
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
    filter.count = wanted > 0 ? std::min<int64_t>(wanted, maxRecordCount) : maxRecordCount;
  }
  if (filter.orderBy.empty() && !layer.fields.oidPropName.empty()) filter.orderBy = QuoteName(layer.fields.oidPropName);
}

HRESULT SetOutputReference(const QueryParameters& parameters, bool geoJsonOutput, ISpatialReference* fallback,
                           QueryFilter& filter) {
  filter.outputReference = parameters.outSR;
  if (filter.outputReference) return S_OK;
  if (geoJsonOutput) return FindReference(kWgs84, 0, filter.outputReference.Out());
  filter.outputReference = fallback;
  return S_OK;
}

HRESULT SetSubFields(const QueryParameters& parameters, const GraphicFeatureLayer& layer, QueryFilter& filter) {
  const bool idsOnly = parameters.returnIdsOnly && !parameters.returnCountOnly;
  if (!idsOnly && !parameters.returnExtentOnly) {
    const bool withGeometry = parameters.returnGeometry || parameters.returnCentroid || parameters.returnEnvelope;
    return GetSubFieldsList(layer, parameters.outFields, withGeometry, &filter.subFields);
  }
  filter.subFields = idsOnly || layer.IsTable() ? layer.fields.oidPropName : layer.geometry.geometryFieldName;
  return S_OK;
}

}  // namespace

ComPtr<ITimeReference> ClientTimeReference() {
  ComPtr<ITimeReference> utc;
  ThrowIfFailed(CreateObject(kTimeReferenceClass, utc.Out()));
  return utc;
}

HRESULT SetupQueryFilter(const QueryParameters& parameters, bool geoJsonOutput, const GraphicFeatureLayer& layer,
                         ISpatialReference* fallback, int32_t maxRecordCount, QueryFilter* filter) {
  RETURN_IF_FAILED(SetCriteria(parameters, layer, fallback, filter));
  RETURN_IF_FAILED(PrepareOrderBy(layer, parameters.orderByFields, &filter->orderBy));
  SetPage(parameters, layer, maxRecordCount, *filter);
  RETURN_IF_FAILED(SetOutputReference(parameters, geoJsonOutput, fallback, *filter));
  RETURN_IF_FAILED(SetSubFields(parameters, layer, *filter));
  filter->distinct = parameters.returnDistinctValues;
  return S_OK;
}

HRESULT SetupEditFilter(const RowCriteria& criteria, const GraphicFeatureLayer& layer, ISpatialReference* fallback,
                        QueryFilter* filter) {
  // The other criteria alone would edit more than was meant.
  if (criteria.time && !layer.time.supportsTime) return RefuseParameter(E_INVALIDARG, "time");
  return SetCriteria(criteria, layer, fallback, filter);
}

HRESULT SetupPlaceFilter(const PlaceCriteria& criteria, ISpatialReference* fallback, QueryFilter* filter) {
  *filter = FilterOf(criteria);
  return BufferGeometry(criteria, fallback, *filter);
}

}  // namespace orvane
