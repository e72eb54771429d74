#include "rest/request_filter.h"

#include <algorithm>

#include "geodatabase/json_requests.h"
#include "layer/fields.h"
#include "layer/full_text.h"
#include "layer/graphic_feature_layer.h"
#include "layer/query_filter.h"
#include "map/describe.h"
#include "request/request_values.h"
#include "rest/rest_parameters.h"

namespace orvane {
namespace {

// Only published fields: a condition on a hidden one would give its values away, answer by answer.
HRESULT ReadCondition(const GraphicFeatureLayer& layer, QueryFilter& filter) {
  filter.read.text = filter.where;
  return ParseSql(filter.where, SqlKind::Where, layer.fields.published, &filter.read.condition);
}

// Pages need an order, or rows would come twice or never.
HRESULT SetPage(const ZRNRestParameters& parameters, const GraphicFeatureLayer& layer, int32_t maxRecordCount,
                QueryFilter& filter) {
  if (!parameters.isPaged) return S_OK;
  const int32_t wanted = parameters.resultRecordCount;
  filter.offset = std::max(parameters.resultOffset, 0);
  if (parameters.returnIdsOnly) {
    filter.count = wanted > 0 ? wanted : -1;
  } else {
    filter.count = wanted > 0 ? std::min(wanted, maxRecordCount) : maxRecordCount;
  }
  if (filter.orderBy.empty() && !layer.fields.oidPropName.empty()) filter.orderBy = QuoteName(layer.fields.oidPropName);
  return S_OK;
}

HRESULT SetGeometry(const ZRNRestParameters& parameters, ISpatialReference* fallback, QueryFilter& filter) {
  if (!filter.geometry) return S_OK;
  ISpatialReference* const inputReference = parameters.inSR ? parameters.inSR.Get() : fallback;
  if (!IsUsable(filter.geometry->reference) && inputReference) filter.geometry->reference = inputReference;
  return parameters.distance == 0 ? S_OK : BufferFilter(&filter, parameters.distance, parameters.units);
}

HRESULT SetOutputReference(const ZRNRestParameters& parameters, ISpatialReference* fallback, QueryFilter& filter) {
  if (parameters.geoJsonOutput) {
    return filter.outputReference ? S_OK : FindReference(kWgs84, 0, filter.outputReference.Out());
  }
  if (!IsUsable(filter.outputReference)) filter.outputReference = parameters.outSR ? parameters.outSR.Get() : fallback;
  return S_OK;
}

HRESULT SetTime(const ZRNRestParameters& parameters, QueryFilter& filter) {
  filter.timeReference = parameters.timeReference;
  filter.time = parameters.time;
  return filter.time ? filter.time->PutTimeReference(parameters.timeReference) : S_OK;
}

HRESULT SetSubFields(const ZRNRestParameters& parameters, const GraphicFeatureLayer& layer, QueryFilter& filter) {
  const bool idsOnly = parameters.returnIdsOnly && !parameters.returnCountOnly;
  if (!idsOnly && !parameters.returnExtentOnly) {
    const bool withGeometry = parameters.returnGeometry || parameters.returnCentroid || parameters.returnEnvelope;
    return GetSubFieldsList(layer, parameters.outFields, withGeometry, &filter.subFields);
  }
  filter.subFields = idsOnly || layer.IsTable() ? layer.fields.oidPropName : layer.geometry.geometryFieldName;
  return S_OK;
}

}  // namespace

HRESULT SetupQueryFilter(const ZRNRestParameters& parameters, const GraphicFeatureLayer& layer,
                         ISpatialReference* fallback, int32_t maxRecordCount, IQueryFilter** filter) {
  if (!parameters.input) return E_POINTER;
  ComPtr<IQueryFilter> made;
  RETURN_IF_FAILED(ReadFilter(parameters.input, made.Out()));
  QueryFilter& criteria = made->Value();
  RETURN_IF_FAILED(ReadCondition(layer, criteria));
  RETURN_IF_FAILED(PrepareOrderBy(layer, parameters.orderByFields, &criteria.orderBy));
  RETURN_IF_FAILED(SetPage(parameters, layer, maxRecordCount, criteria));
  RETURN_IF_FAILED(SetGeometry(parameters, fallback, criteria));
  RETURN_IF_FAILED(SetOutputReference(parameters, fallback, criteria));
  RETURN_IF_FAILED(SetTime(parameters, criteria));
  RETURN_IF_FAILED(SetSubFields(parameters, layer, criteria));
  // The client's fault, and the error information has the words.
  if (Failed(AddFullTextSearchExpressionToQueryFilter(parameters.input, layer, &criteria))) return E_INVALIDARG;
  criteria.distinct = parameters.returnDistinctValues;
  return made.CopyTo(filter);
}

HRESULT SetupEditFilter(const ZRNRestParameters& parameters, const GraphicFeatureLayer& layer,
                        ISpatialReference* fallback, QueryFilter* filter) {
  // The other criteria alone would edit more than was meant.
  if (parameters.time && !layer.time.supportsTime) return RefuseParameter(E_INVALIDARG, "time");
  ComPtr<IQueryFilter> made;
  RETURN_IF_FAILED(SetupQueryFilter(parameters, layer, fallback, 0, made.Out()));
  *filter = std::move(made->Value());
  filter->offset = 0;
  filter->count = -1;
  filter->distinct = false;
  return S_OK;
}

HRESULT SetupPlaceFilter(const ZRNRestParameters& parameters, ISpatialReference* fallback, QueryFilter* filter) {
  ComPtr<IQueryFilter> read;
  RETURN_IF_FAILED(ReadFilter(parameters.input, read.Out()));
  filter->geometry = std::move(read->Value().geometry);
  filter->relation = read->Value().relation;
  return SetGeometry(parameters, fallback, *filter);
}

}  // namespace orvane
