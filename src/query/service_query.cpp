#include "query/service_query.h"

#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/fields.h"
#include "layer/queries.h"
#include "layer/query_filter.h"
#include "query/execution.h"
#include "query/layer_definitions.h"
#include "query/layer_read.h"
#include "query/query_answers.h"
#include "query/request_checks.h"
#include "query/request_options.h"
#include "request/answers.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "rest/metering.h"
#include "rest/request_filter.h"
#include "service/graphic_orvane.h"
#include "writers/json_serializer.h"

namespace orvane {

struct ServiceQueryParameters : RequestParameters, PlaceCriteria, StateParameters, ShapeParameters {
  LayerDefinitions definitions;
  ComPtr<ITimeValue> time;
  int64_t resultOffset = 0, resultRecordCount = 0;
  bool returnGeometry = true, returnIdsOnly = false, returnCountOnly = false, returnExtentOnly = false;
  bool returnDistinctValues = false, timeReferenceUnknownClient = false;
  SqlFormat sqlFormat = SqlFormat::None;
};

namespace {

using Parameters = ServiceQueryParameters;

constexpr char kMethod[] = "GraphicOrvane::HandleREST_QueryFromServiceOperation";

// Where a request has both keys, the first counts.
HRESULT ReadOtherDefinitions(Parameters& parameters, std::string_view key) {
  return parameters.definitions.empty() ? Plain<&Parameters::definitions>(parameters, key) : S_OK;
}

constexpr ParameterKey<Parameters> kOwnKeys[] = {
    {"layerDefs", Plain<&Parameters::definitions>},
    {"layerDefinitions", ReadOtherDefinitions},
    {"time", Plain<&Parameters::time>},
    {"resultOffset", Plain<&Parameters::resultOffset>},
    {"resultRecordCount", Plain<&Parameters::resultRecordCount>},
    {"returnGeometry", Plain<&Parameters::returnGeometry>},
    {"returnIdsOnly", Plain<&Parameters::returnIdsOnly>},
    {"returnCountOnly", Plain<&Parameters::returnCountOnly>},
    {"returnExtentOnly", Plain<&Parameters::returnExtentOnly>},
    {"returnDistinctValues", Plain<&Parameters::returnDistinctValues>},
    {"timeReferenceUnknownClient", Plain<&Parameters::timeReferenceUnknownClient>},
    {"sqlFormat", Code<&Parameters::sqlFormat, sqlFormats, Case::Exact>, Need::Lenient},
};
constexpr auto kKeys = Joined(kOwnKeys, kPlaceKeys<Parameters>, kStateKeys<Parameters>, kProjectionKeys<Parameters>,
                              kShapeKeys<Parameters>);

HRESULT CreateQueryFilter(const GraphicOrvane& service, const LayerDefinition& definition,
                          const GraphicFeatureLayer& layer, const Parameters& parameters, QueryFilter* filter) {
  const bool wantsFeatures = !parameters.returnCountOnly && !parameters.returnIdsOnly && !parameters.returnExtentOnly;
  filter->where = definition.where;
  filter->distinct = parameters.returnDistinctValues;
  filter->timeReference = ClientTimeReference();
  if (layer.time.supportsTime && parameters.time) {
    filter->time = parameters.time;
    RETURN_IF_FAILED(filter->time->PutTimeReference(filter->timeReference));
  }
  if (!layer.IsTable() && wantsFeatures && parameters.returnGeometry && IsGiven(parameters.input, c_outSR)) {
    filter->outputReference = ChooseOutputReference(service, parameters.outSR, kMethod);
  }
  if (parameters.resultRecordCount > 0) {
    filter->offset = std::max<int64_t>(parameters.resultOffset, 0);
    filter->count = parameters.resultRecordCount;
    // Pages need an order, or rows would come twice or never.
    if (!filter->distinct && !layer.fields.oidPropName.empty()) filter->orderBy = QuoteName(layer.fields.oidPropName);
  }
  return wantsFeatures ? GetSubFieldsList(layer, definition.outFields, parameters.returnGeometry, &filter->subFields)
                       : S_OK;
}

// The answer, layer by layer.
class ServiceQuery {
 public:
  ServiceQuery(ServiceCall& call, const ServerAndRestLogReporter& reporter, const Parameters& parameters,
               const QueryFilter& place)
      : m_call(call), m_service(call.server), m_reporter(reporter), m_parameters(parameters), m_place(place) {}

  HRESULT Answer() {
    RETURN_IF_FAILED(RefreshVersion(m_service, m_parameters.gdbVersion, m_parameters.historicMoment));
    RETURN_IF_FAILED(GetMaxRecordCount(m_service, &m_budget));
    if (m_parameters.resultRecordCount > 0)
      m_budget = static_cast<int32_t>(std::min<int64_t>(m_parameters.resultRecordCount, INT32_MAX));

    m_writer.StartObject();
    m_writer.StartArray(c_layers);
    for (const auto& [id, definition] : m_parameters.definitions) {
      RETURN_IF_FAILED(WriteLayer(id, definition));
      if (m_exceeded) break;
    }
    m_writer.EndArray();
    if (m_exceeded) m_writer.Write(gExceededTransferLimitName, true);
    m_writer.EndObject();
    RETURN_IF_FAILED(AnswerDocument(m_call.response, m_writer));

    m_service.Meter().objects = m_answeredLayers;
    m_service.Meter().cost = m_cost;
    return ApplyETag({}, m_call.response);
  }

 private:
  HRESULT WriteLayer(int32_t id, const LayerDefinition& definition) {
    GraphicFeatureLayer* layer = nullptr;
    RETURN_IF_FAILED(GetDataTable(m_service, id, kMethod, &layer));
    LayerQuery query{RequestOfCaller(m_parameters.gdbVersion, m_parameters.historicMoment)};
    query.datumTransformation = m_parameters.datumTransformation;
    if (!layer->IsTable()) query.filter = m_place;
    RETURN_IF_FAILED(CreateQueryFilter(m_service, definition, *layer, m_parameters, &query.filter));
    if (m_parameters.returnCountOnly) return WriteCount(*layer, query);
    return m_parameters.returnIdsOnly ? WriteIds(*layer, query) : WriteFeatures(*layer, query);
  }

  HRESULT WriteCount(const GraphicFeatureLayer& layer, const LayerQuery& query) {
    int64_t count = 0;
    if (const HRESULT read = GetCount(layer, query, &count); Failed(read)) return AnswerError(m_call.response, read);
    StartLayer(layer);
    m_writer.Write("count", count);
    return EndLayer(kCostOfCount, 1);
  }

  HRESULT WriteIds(const GraphicFeatureLayer& layer, const LayerQuery& query) {
    std::vector<int64_t> ids;
    bool exceeded = false;
    RETURN_IF_FAILED(Reported(QueryIDs(layer, query, &ids, &exceeded)));
    StartLayer(layer);
    RETURN_IF_FAILED(JSONSerializerZRN(m_writer, layer).WriteObjectIds(ids));
    if (exceeded) m_writer.Write(gExceededTransferLimitName, true);
    return EndLayer(kCostOfObject, std::ssize(ids));
  }

  HRESULT WriteFeatures(const GraphicFeatureLayer& layer, const LayerQuery& query) {
    RETURN_IF_FAILED(RequireKnownTimeReference(m_reporter, layer, m_parameters.timeReferenceUnknownClient));
    if (IsBudgetSpent(m_budget, kMethod)) {
      m_exceeded = true;
      return S_OK;
    }
    DataObjects rows;
    RETURN_IF_FAILED(Reported(Query(layer, query, DataObjectOptionsOf(m_parameters, m_budget), &rows, &m_exceeded)));
    m_budget -= static_cast<int32_t>(rows.objects.size());

    JSONSerializerZRN serializer(m_writer, layer, FeatureOptionsOf(m_parameters));
    StartLayer(layer);
    if (Failed(serializer.WriteFeatureSet(rows, false))) {
      return m_reporter.RefuseWithStatus(500, "Error during feature serialzations.");
    }
    return EndLayer(kCostOfObject, serializer.WrittenCount());
  }

  HRESULT Reported(HRESULT read) const {
    return Failed(read) ? RefuseFailedRead(m_reporter, LogFailure(read, kMethod), "Unable to perform query.") : S_OK;
  }

  void StartLayer(const GraphicFeatureLayer& layer) {
    m_writer.StartObject();
    m_writer.Write(c_id, layer.id);
  }

  HRESULT EndLayer(std::string_view costKey, int64_t count) {
    m_writer.EndObject();
    ++m_answeredLayers;
    m_cost += GetCostUnits(m_service, costKey, count);
    return m_writer.Result();
  }

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const ServerAndRestLogReporter& m_reporter;
  const Parameters& m_parameters;
  const QueryFilter& m_place;
  JSONWriter m_writer;
  // The features that the remaining layers may still give.
  int32_t m_budget = 0;
  bool m_exceeded = false;
  int64_t m_answeredLayers = 0;
  double m_cost = 0;
};

}  // namespace

constinit const ParameterTable<ServiceQueryParameters> kServiceQueryParameters = TableOf<kKeys>;

HRESULT HandleREST_QueryFromServiceOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kMethod);
  RETURN_IF_FAILED(RefuseAmf(call, reporter));
  RETURN_IF_FAILED(RequireFormat(call));
  Parameters parameters;
  RETURN_IF_FAILED(kServiceQueryParameters.Read(call.request.input, &parameters));
  RETURN_IF_FAILED(RefuseNativeSql(parameters.sqlFormat, reporter));
  const QueryFilter place = SetupPlaceFilter(parameters, call.server.info->spatialReference);

  const HRESULT answered = ServiceQuery(call, reporter, parameters, place).Answer();
  return Failed(answered) ? RefuseFailedRead(reporter, answered, "Query request failed.") : S_OK;
}

}  // namespace orvane
