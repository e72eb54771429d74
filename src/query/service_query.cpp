/*
 * Answers one query over several layers with counts, ids or features. The parameters are read
 * through a table of keys, and the place to search is worked out once and copied into the filter
 * of each layer that has shapes. A ServiceQuery then walks the layer definitions and appends to
 * one JSON writer, reading a layer's data before it opens that layer's object. Features draw on a
 * budget common to all layers; when it runs out, the walk ends and the answer as a whole is marked
 * as exceeded.
 */
#include "geodatabase/snapshot.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "layer/fields.h"
#include "layer/queries.h"
#include "layer/query_preparation.h"
#include "query/handlers.h"
#include "query/layer_definitions.h"
#include "query/layer_read.h"
#include "query/query_answers.h"
#include "request/answers.h"
#include "rest/metering.h"
#include "service/cost_keys.h"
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

constexpr char kQueryFromServiceOperation[] = "GraphicOrvane::HandleREST_QueryFromServiceOperation";

// Where a request has both keys, the first counts.
bool ReadOtherDefinitions(ServiceQueryParameters& parameters, std::string_view key) {
  // True without reading leaves the definitions as they are. This works only when "layerDefs" has
  // been read already, so its entry has to stay before this one. An empty "layerDefs" leaves room
  // for the other key.
  return !parameters.definitions.empty() || Plain<&ServiceQueryParameters::definitions>(parameters, key);
}

constexpr ParameterKey<ServiceQueryParameters> kOwnServiceQueryKeys[] = {
    {"layerDefs", Plain<&ServiceQueryParameters::definitions>},
    {"layerDefinitions", ReadOtherDefinitions},
    {"time", Plain<&ServiceQueryParameters::time>},
    {"resultOffset", Plain<&ServiceQueryParameters::resultOffset>},
    {"resultRecordCount", Plain<&ServiceQueryParameters::resultRecordCount>},
    {"returnGeometry", Plain<&ServiceQueryParameters::returnGeometry>},
    {"returnIdsOnly", Plain<&ServiceQueryParameters::returnIdsOnly>},
    {"returnCountOnly", Plain<&ServiceQueryParameters::returnCountOnly>},
    {"returnExtentOnly", Plain<&ServiceQueryParameters::returnExtentOnly>},
    {"returnDistinctValues", Plain<&ServiceQueryParameters::returnDistinctValues>},
    {"timeReferenceUnknownClient", Plain<&ServiceQueryParameters::timeReferenceUnknownClient>},
    kSqlFormat<ServiceQueryParameters>,
};
constexpr auto kServiceQueryKeys =
    Joined(kOwnServiceQueryKeys, kPlaceKeys<ServiceQueryParameters>, kStateKeys<ServiceQueryParameters>,
           kProjectionKeys<ServiceQueryParameters>, kShapeKeys<ServiceQueryParameters>);

// `filter` has the place of all layers already.
void AddCriteria(const GraphicOrvane& service, const LayerDefinition& definition, const GraphicFeatureLayer& layer,
                 const ServiceQueryParameters& parameters, QueryFilter& filter) {
  const bool wantsFeatures = !parameters.returnCountOnly && !parameters.returnIdsOnly && !parameters.returnExtentOnly;
  filter.where = definition.where;
  filter.distinct = parameters.returnDistinctValues;
  if (layer.time.supportsTime) filter.time = parameters.time;
  if (!layer.IsTable() && wantsFeatures && parameters.returnGeometry && IsGiven(parameters.input, c_outSR)) {
    filter.outputReference = ChooseOutputReference(service, parameters.outSR, kQueryFromServiceOperation);
  }
  // An offset counts only together with a record count: resultOffset=20 alone has no effect. A
  // negative offset becomes 0.
  if (parameters.resultRecordCount > 0) {
    filter.offset = std::max<int64_t>(parameters.resultOffset, 0);
    filter.count = parameters.resultRecordCount;
    // Pages need an order, or rows would come twice or never.
    if (!filter.distinct && !layer.fields.oidPropName.empty()) filter.orderBy = QuoteName(layer.fields.oidPropName);
  }
  if (wantsFeatures) filter.subFields = GetSubFieldsList(layer, definition.outFields, parameters.returnGeometry);
}

// What clients may ask for at most: as many rows as the map gives anybody.
int32_t LargestPage(const GraphicOrvane& service) {
  return std::max(GetMaxRecordCount(service), service.map.server->GetMaxRecordCount(kTileResult));
}

// The answer, layer by layer.
class ServiceQuery {
 public:
  // The object keeps references, so the call, reporter, parameters and place must outlive it. The
  // shape settings are its own copy and can be changed here.
  ServiceQuery(ServiceCall& call, const ServerAndRestLogReporter& reporter, const ServiceQueryParameters& parameters,
               const QueryFilter& place)
      : m_call(call), m_service(call.server), m_reporter(reporter), m_parameters(parameters), m_place(place) {
    // Here the features are given out without a word on it.
    m_shapes.datumTransformation = nullptr;
  }

  void Answer() {
    RefreshVersion(m_service, m_parameters.gdbVersion, m_parameters.historicMoment);
    // An edit of several layers is seen in all of them or in none.
    Snapshot snapshot;
    // Taken after the refresh, so it holds the refreshed state, and kept until the method returns,
    // so it spans the reads of all layers.
    snapshot.Take(m_service.data.workspace);
    const int64_t wanted = m_parameters.resultRecordCount;
    // The smaller value is taken in 64 bits before the cast, so a huge request can't wrap around:
    // 5000000000 against a largest page of 2000 gives 2000. Zero or less means the usual limit.
    m_budget = wanted > 0 ? static_cast<int32_t>(std::min<int64_t>(wanted, LargestPage(m_service)))
                          : GetMaxRecordCount(m_service);

    m_writer.StartObject();
    m_writer.StartArray(c_layers);
    for (const auto& [id, definition] : m_parameters.definitions) {
      WriteLayer(id, definition);
      // The layers after this one are left out of the answer altogether; the flag behind the array
      // tells the client that something is missing.
      if (m_exceeded) break;
    }
    m_writer.EndArray();
    if (m_exceeded) m_writer.Write(c_exceededTransferLimit, true);
    m_writer.EndObject();
    AnswerDocument(m_call.response, m_writer);

    m_service.Meter().objects = m_answeredLayers;
    m_service.Meter().cost = m_cost;
    ApplyETag({}, m_call.response);
  }

 private:
  template <class Read>
  auto Reported(Read&& read) const {
    // The inner wrapper sees a failure first and logs it, then the outer one turns it into the
    // answer to the client.
    return AnsweringFailure(m_reporter, "Unable to perform query.",
                            [&] { return LoggingFailure(kQueryFromServiceOperation, read); });
  }

  void WriteLayer(int32_t id, const LayerDefinition& definition) {
    const GraphicFeatureLayer& layer = GetDataTable(m_service, id, kQueryFromServiceOperation);
    LayerQuery query{RequestOfCaller(m_parameters.gdbVersion, m_parameters.historicMoment)};
    query.datumTransformation = m_parameters.datumTransformation;
    // Each layer starts from a fresh copy of the place, so the criteria of one layer don't reach
    // the next. A table has no shapes and gets no place.
    if (!layer.IsTable()) query.filter = m_place;
    AddCriteria(m_service, definition, layer, m_parameters, query.filter);
    if (m_parameters.returnCountOnly) {
      WriteCount(layer, query);
    } else if (m_parameters.returnIdsOnly) {
      WriteIds(layer, query);
    } else {
      WriteFeatures(layer, query);
    }
  }

  void WriteCount(const GraphicFeatureLayer& layer, const LayerQuery& query) {
    int64_t count = 0;
    // Read before StartLayer, and a failure is answered with its own error code instead of the
    // common text that Reported gives.
    if (const HRESULT read = GuardedOut(&count, [&] { return GetCount(layer, query); }); Failed(read)) {
      Fail(AnswerError(m_call.response, read));
    }
    StartLayer(layer);
    m_writer.Write("count", count);
    EndLayer(kCostOfCount, 1);
  }

  void WriteIds(const GraphicFeatureLayer& layer, const LayerQuery& query) {
    const IdPage page = Reported([&] { return QueryIDs(layer, query); });
    StartLayer(layer);
    JSONSerializerZRN(m_writer, layer).WriteObjectIds(page.ids);
    // The flag belongs to this layer's list. Ids don't touch the common budget or m_exceeded, so
    // the next layers are still answered.
    if (page.exceeded) m_writer.Write(c_exceededTransferLimit, true);
    EndLayer(kCostOfObject, std::ssize(page.ids));
  }

  void WriteFeatures(const GraphicFeatureLayer& layer, const LayerQuery& query) {
    RequireKnownTimeReference(m_reporter, layer, m_parameters.timeReferenceUnknownClient);
    // Reached when earlier layers have used up the budget exactly. Even a layer without matches
    // then counts as exceeded, since it is not queried any more.
    if (IsBudgetSpent(m_budget, kQueryFromServiceOperation)) {
      m_exceeded = true;
      return;
    }
    DataObjects rows = Reported([&] { return Query(layer, query, {.maxRecordCount = m_budget, .shapes = m_shapes}); });
    // Cleared in the rows so that the serializer doesn't mark the single layer; Answer writes the
    // flag once for all.
    m_exceeded = std::exchange(rows.exceeded, false);
    m_budget -= static_cast<int32_t>(rows.objects.size());

    JSONSerializerZRN serializer(m_writer, layer, {.shapes = m_shapes});
    StartLayer(layer);
    if (Failed(Guarded([&] { serializer.WriteFeatureSet(rows); }))) {
      Fail(m_reporter.RefuseWithStatus(500, "Error during feature serialzations."));
    }
    EndLayer(kCostOfObject, serializer.WrittenCount());
  }

  void StartLayer(const GraphicFeatureLayer& layer) {
    m_writer.StartObject();
    m_writer.Write(c_id, layer.id);
  }

  // Closes the object that StartLayer opened and counts the layer for metering, so the two have to
  // come in pairs.
  void EndLayer(std::string_view costKey, int64_t count) {
    m_writer.EndObject();
    ++m_answeredLayers;
    m_cost += GetCostUnits(m_service, costKey, count);
  }

  ServiceCall& m_call;
  GraphicOrvane& m_service;
  const ServerAndRestLogReporter& m_reporter;
  const ServiceQueryParameters& m_parameters;
  const QueryFilter& m_place;
  // Copies the ShapeParameters part of m_parameters, which must therefore stay declared before
  // this member.
  ShapeParameters m_shapes = m_parameters;
  JSONWriter m_writer;
  // The features that the remaining layers may still give.
  int32_t m_budget = 0;
  bool m_exceeded = false;
  int64_t m_answeredLayers = 0;
  double m_cost = 0;
};

}  // namespace

constinit const ParameterTable<ServiceQueryParameters> kServiceQueryParameters = TableOf<kServiceQueryKeys>;

void HandleREST_QueryFromServiceOperation(ServiceCall& call) {
  const ServerAndRestLogReporter reporter(call, kQueryFromServiceOperation);
  RefuseAmf(call, reporter);
  RequireFormat(call);
  ServiceQueryParameters parameters;
  kServiceQueryParameters.Read(call.request.input, &parameters);
  const QueryFilter place = FilterOf(parameters, call.server.info.spatialReference);

  AnsweringFailure(reporter, "Query request failed.",
                   [&] { ServiceQuery(call, reporter, parameters, place).Answer(); });
}

}  // namespace orvane
